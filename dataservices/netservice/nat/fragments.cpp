#include <new>
#include <utility>

#include "dataservices/netservice/nat/inner.h"

namespace nat {
namespace {

// What counts against the limit: a record, each further 16 fragments of it, and their buffers.
constexpr std::uint32_t kMostBytes = 10240;
constexpr std::uint32_t kRecordBytes = 100;
constexpr std::uint32_t kExtensionBytes = 68;
constexpr std::uint32_t kSlots = 16;
constexpr std::uint32_t kLifeS = 120;

struct Holding {
    Holding* next = nullptr;
    net::Ip4Header key;
    std::optional<std::uint32_t> total;
    std::uint32_t seen = 0;
    std::uint32_t age_s = 0;
    std::optional<Verdict> verdict;  // once the first fragment has come
    net_q held{};
    std::uint32_t held_bytes = 0;
};

Holding* holdings = nullptr;
std::uint32_t bytes_in_use = 0;

net_q release_held(Holding& holding) {
    bytes_in_use -= std::exchange(holding.held_bytes, 0);
    return std::exchange(holding.held, {});
}

template <typename Matches>
void destroy_all(Matches matches) {
    for (Holding** link = &holdings; *link != nullptr;) {
        if (!matches(**link)) {
            link = &(*link)->next;
            continue;
        }
        net_q held = release_held(**link);
        net::free_all(held);
        bytes_in_use -= kRecordBytes;
        net_free(std::exchange(*link, (*link)->next));
    }
}

// The oldest give way, but for `kept`. False when that is not enough.
bool make_room(std::uint32_t bytes, const Holding* kept = nullptr) {
    while (bytes_in_use + bytes > kMostBytes) {
        const Holding* oldest = nullptr;
        for (const Holding* one = holdings; one != nullptr; one = one->next) {
            if (one != kept) oldest = one;
        }
        if (oldest == nullptr) return false;
        stats.fragments_dropped += oldest->held.length;
        destroy_all([=](const Holding& one) { return &one == oldest; });
    }
    return true;
}

Holding* holding_for(const net::Ip4Header& header) {
    for (Holding* one = holdings; one != nullptr; one = one->next) {
        if (one->key.id == header.id && one->key.protocol == header.protocol &&
            one->key.source == header.source && one->key.destination == header.destination) {
            return one;
        }
    }
    void* memory = make_room(kRecordBytes) ? net_calloc(sizeof(Holding)) : nullptr;
    if (memory == nullptr) return nullptr;
    auto* made = new (memory) Holding();
    made->key = header;
    made->next = std::exchange(holdings, made);
    bytes_in_use += kRecordBytes;
    net::wake(net::Signal::kArpNatTick);
    return made;
}

bool hold(Holding& holding, net_pkt* packet) {
    const std::uint32_t count = holding.held.length;
    std::uint32_t bytes = count != 0 && count % kSlots == 0 ? kExtensionBytes : 0;
    for (const net_pkt* one = packet; one != nullptr; one = one->next_segment) {
        bytes += one->buffer_size;
    }
    if (!make_room(bytes, &holding)) return false;
    bytes_in_use += bytes;
    holding.held_bytes += bytes;
    net_q_put(&holding.held, packet);
    return true;
}

}  // namespace

void take_fragment(Direction direction, net_pkt* packet, net_q& local) {
    const auto header = net::Ip4Header::of(packet);
    Holding* holding = holding_for(header);
    const bool is_first = header.offset() == 0;
    if (holding == nullptr || (!is_first && !holding->verdict && !hold(*holding, packet))) {
        ++stats.fragments_dropped;
        return pk_free(packet);
    }
    const std::uint32_t length = header.total_length - header.size();
    holding->seen += length;
    if (!header.more_fragments()) holding->total = header.offset() + length;
    if (is_first) holding->verdict = judge(direction, packet);
    if (!holding->verdict) return;

    const Verdict verdict = *holding->verdict;
    net_q held = release_held(*holding);
    if (holding->total && holding->seen >= *holding->total) {
        destroy_all([=](const Holding& one) { return &one == holding; });
    }
    for (; packet != nullptr; packet = net_q_get(&held))
        carry_out(verdict, direction, packet, local);
}

void forget_fragments_of(const nat_entry* entry) {
    destroy_all([=](const Holding& one) { return one.verdict && one.verdict->entry == entry; });
}

void age_fragments() {
    destroy_all([](Holding& one) { return ++one.age_s >= kLifeS; });
}

void clear_fragments() {
    destroy_all([](const Holding&) { return true; });
}

bool holds_fragments() { return holdings != nullptr; }

}  // namespace nat
