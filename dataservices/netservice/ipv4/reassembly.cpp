#include <new>

#include "dataservices/netservice/ipv4/inner.h"
#include "dataservices/netservice/port/fragments.h"

namespace {

using net::Ip4Header;

constexpr std::uint32_t kLongestDatagram = 0xFFFF;

// What is counted beside the fragments' buffers.
constexpr std::uint32_t kBudgetBytes = 0x60000;
constexpr std::uint32_t kEntryBytes = 132;
constexpr std::uint32_t kNodeBytes = 104;  // for every further 16 fragments
constexpr std::uint32_t kFragmentsOfANode = 16;

struct ip_reasm {
    ip_reasm* next = nullptr;
    Ip4Header first_seen;
    std::uint32_t expiry = 0;
    net::Fragments data;
    // Of the fragment at offset 0, with its options.
    std::array<std::uint8_t, Ip4Header::kLongest> header{};
    std::uint32_t header_size = 0;
};
ip_reasm* entries;

bool belongs_to(const ip_reasm& entry, const Ip4Header& header) {
    const Ip4Header& known = entry.first_seen;
    return known.source == header.source && known.destination == header.destination &&
           known.protocol == header.protocol && known.id == header.id;
}

ip_reasm* find(const Ip4Header& header) {
    ip_reasm* entry = entries;
    while (entry != nullptr && !belongs_to(*entry, header)) entry = entry->next;
    return entry;
}

ip_reasm* create(const Ip4Header& header) {
    void* block = net_calloc(sizeof(ip_reasm));
    if (block == nullptr) return nullptr;
    auto* entry = new (block) ip_reasm;
    entry->first_seen = header;
    entry->expiry = net_cticks() + net::ticks_of_ms(ip_mib.ipReasmTimeout);
    entry->next = entries;
    entries = entry;
    net::wake(net::Signal::kFragmentTick);
    return entry;
}

void destroy(ip_reasm* entry) {
    ip_reasm** link = &entries;
    while (*link != entry) link = &(*link)->next;
    *link = entry->next;
    entry->data.clear();
    net_free(entry);
}

int give_up(ip_reasm* entry, int result) {
    if (entry != nullptr) destroy(entry);
    ++ip_mib.ipReasmFails;
    return result;
}

// The oldest datagrams give way before everybody else runs out of buffers.
void make_room() {
    while (entries != nullptr) {
        ip_reasm* oldest = entries;
        while (oldest->next != nullptr) oldest = oldest->next;
        if (pk_free_count() >= net::buffers_to_leave(oldest->expiry)) return;
        give_up(oldest, net::kNoEntry);
    }
}

std::uint32_t bytes_in_use() {
    std::uint32_t bytes = 0;
    for (const ip_reasm* entry = entries; entry != nullptr; entry = entry->next) {
        const std::uint32_t nodes = (std::max(entry->data.count(), 1u) - 1) / kFragmentsOfANode;
        bytes += kEntryBytes + nodes * kNodeBytes + entry->data.buffer_bytes();
    }
    return bytes;
}

bool is_sound(const Ip4Header& header) {
    const std::uint32_t length = header.total_length - header.size();
    if (header.offset() + header.total_length > kLongestDatagram) return false;
    return !header.more_fragments() || (length != 0 && length % 8 == 0);
}

net_pkt* with_header(const ip_reasm& entry, net_pkt* data) {
    net_pkt* packet = data != nullptr ? net::prepend(data, entry.header_size) : nullptr;
    net_pkt_copy_in(packet, 0, entry.header.data(), entry.header_size);
    return packet;
}

int complete(ip_reasm* entry) {
    net_pkt* packet = with_header(*entry, entry->data.take_all());
    if (packet == nullptr) return give_up(entry, net::kNoBuffer);
    if (packet->total_length > kLongestDatagram) {
        return give_up(entry, net::drop(packet, net::kBadArgument));
    }
    destroy(entry);
    auto header = Ip4Header::of(packet);
    header.total_length = static_cast<std::uint16_t>(packet->total_length);
    header.fragment &= ~(Ip4Header::kMoreFragments | Ip4Header::kOffsetBits);
    net::store_header(packet, header);
    ++ip_mib.ipReasmOKs;
    return ip_demux(packet);
}

void expire(ip_reasm* entry) {
    if (entry->first_seen.offset() == 0) {
        const net::Packet first(with_header(*entry, entry->data.take_first()));
        if (first != nullptr) icmp_time_exceeded(first.get(), net::kExceededInReassembly);
    }
    give_up(entry, net::kTimedOut);
}

}  // namespace

int net::reassemble(net_pkt* packet, const Ip4Header& header) {
    make_room();
    ip_reasm* entry = find(header);
    if (!is_sound(header)) return give_up(entry, drop(packet, kBadArgument));
    if (entry == nullptr) entry = create(header);
    if (entry == nullptr) return give_up(entry, drop(packet, kNoEntry));

    const bool brings_header = header.offset() == 0 && entry->header_size == 0;
    if (brings_header) entry->header_size = header.size();
    packet =
        net_pkt_trim_head(packet, header.size(), brings_header ? entry->header.data() : nullptr);
    if (!entry->data.add(packet, header.offset(), !header.more_fragments(),
                         Fragments::Prefer::kHeld)) {
        return give_up(entry, kBadArgument);
    }
    if (bytes_in_use() > kBudgetBytes) return give_up(entry, kNoEntry);
    return entry->data.is_complete() ? complete(entry) : kOk;
}

bool net::age_fragments() {
    const std::uint32_t now = net_cticks();
    for (ip_reasm* entry = entries; entry != nullptr;) {
        ip_reasm* next = entry->next;
        if (is_due(entry->expiry, now)) expire(entry);
        entry = next;
    }
    make_room();
    return entries != nullptr;
}
