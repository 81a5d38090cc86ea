#include <algorithm>
#include <memory>

#include "dataservices/netservice/ipv6/inner.h"
#include "dataservices/netservice/port/fragments.h"

using ip6::FragmentHeader;
using net::Ip6Header;

namespace {

constexpr std::uint32_t kSlots = 4;
constexpr std::uint32_t kTimeout = net::ticks_of_ms(net::kReassemblyMs);
constexpr std::uint8_t kExceededInReassembly = 1;

struct Slot {
    net_if* iface = nullptr;  // null: free
    std::uint32_t expiry = 0;
    // Of the fragment at offset 0, once that is there; before, of the one that came first.
    Ip6Header header;
    FragmentHeader fragment;
    net::Fragments data;
};
std::span<Slot> slots;

Slot* find(const Ip6Header& header, std::uint32_t id) {
    const auto found = std::ranges::find_if(slots, [&](const Slot& slot) {
        return slot.iface != nullptr && slot.fragment.id == id &&
               slot.header.source == header.source && slot.header.destination == header.destination;
    });
    return found != slots.end() ? &*found : nullptr;
}

void release(Slot& slot) {
    slot.data.clear();
    slot = {};
}

void give_up(Slot& slot) {
    ++slot.iface->ipv6.stats.reassembly_failures;
    release(slot);
}

// The one that was claimed first; null when all are free.
Slot* oldest() {
    Slot* first = nullptr;
    for (Slot& slot : slots) {
        if (slot.iface == nullptr) continue;
        if (first == nullptr || static_cast<std::int32_t>(slot.expiry - first->expiry) < 0)
            first = &slot;
    }
    return first;
}

Slot& claim(net_if* iface, const Ip6Header& header, const FragmentHeader& fragment) {
    const auto free = std::ranges::find(slots, nullptr, &Slot::iface);
    Slot& slot = free != slots.end() ? *free : *oldest();
    if (slot.iface != nullptr) give_up(slot);
    slot = {iface, net_cticks() + kTimeout, header, fragment, {}};
    net::wake(net::Signal::kFragmentTick);
    return slot;
}

// The oldest datagrams give way before everybody else runs out of buffers.
void make_room() {
    for (Slot* slot; (slot = oldest()) != nullptr; give_up(*slot)) {
        if (pk_free_count() >= net::buffers_to_leave(slot->expiry)) return;
    }
}

// Null without a buffer, and for no packet.
net_pkt* with_header(net_pkt* packet, Ip6Header header, std::uint8_t next_header) {
    if (packet == nullptr) return nullptr;
    header.next_header = next_header;
    header.payload_length = static_cast<std::uint16_t>(packet->total_length);
    packet = net::prepend(packet, Ip6Header::kSize);
    if (packet != nullptr) net::write_first(packet, header);
    return packet;
}

void report_timeout(Slot& slot) {
    net_pkt* first = slot.header.destination.is_multicast() ? nullptr : slot.data.take_first();
    if (first != nullptr) first = net::prepend(first, FragmentHeader::kSize);
    if (first != nullptr) net::write_first(first, slot.fragment);
    const net::Packet quoted(with_header(first, slot.header, ip6::kFragment));
    if (quoted != nullptr)
        icmp6_error(quoted.get(), net::kIcmp6TimeExceeded, kExceededInReassembly, 0);
}

}  // namespace

net_pkt* ip6::reassemble(net_pkt* packet, const Ip6Header& header, const FragmentHeader& fragment,
                         std::uint32_t fragment_offset, int* result) {
    make_room();
    Slot* slot = find(header, fragment.id);
    if (slot == nullptr) slot = &claim(packet->iface, header, fragment);
    if (fragment.offset == 0) {
        slot->header = header;
        slot->fragment = fragment;
    }
    packet = net_pkt_trim_head(packet, fragment_offset + FragmentHeader::kSize);
    if (!slot->data.add(packet, fragment.offset, !fragment.more, net::Fragments::Prefer::kNew)) {
        give_up(*slot);
        *result = net::kBadArgument;
        return nullptr;
    }
    if (!slot->data.is_complete()) return nullptr;

    net_pkt* whole = with_header(slot->data.take_all(), slot->header, slot->fragment.next_header);
    if (whole == nullptr) {
        give_up(*slot);
        *result = net::kNoBuffer;
        return nullptr;
    }
    ++slot->iface->ipv6.stats.reassembled;
    release(*slot);
    return whole;
}

void ip6::drop_reassembly(const Ip6Header& header, std::uint32_t id) {
    if (Slot* slot = find(header, id)) give_up(*slot);
}

bool ip6::create_reassembly_slots() {
    if (!slots.empty()) return true;
    auto* block = static_cast<Slot*>(net_calloc(kSlots * sizeof(Slot)));
    if (block == nullptr) return false;
    std::uninitialized_value_construct_n(block, kSlots);
    slots = {block, kSlots};
    return true;
}

bool net::age_fragments6() {
    const std::uint32_t now = net_cticks();
    for (Slot& slot : slots) {
        if (slot.iface == nullptr || !is_due(slot.expiry, now)) continue;
        report_timeout(slot);
        give_up(slot);
    }
    make_room();
    return std::ranges::any_of(slots, [](const Slot& slot) { return slot.iface != nullptr; });
}
