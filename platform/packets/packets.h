// The IP stack's packet buffers: fixed pools of up to three sizes. A packet that fits no buffer is
// a chain of them.
//
//     buffer           data                data + length     buffer + buffer_size
//       | room for headers | this segment's bytes | free               |
//
// Whoever is given a packet owns it, unless the call says otherwise. Any thread may allocate and
// free; an interrupt may not.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

struct net_if;
struct ip_moptions;
struct ip_socopts;

using ip_addr = std::uint32_t;  // in network order: the first byte of the address is the low byte

// Every buffer has this much in front of it and behind it, outside its size, so that a link's
// header and padding always fit.
inline constexpr std::uint32_t kPacketLinkRoom = 16;
inline constexpr std::uint32_t kPacketPaddingRoom = 4;

// Bits of `net_pkt::flags`.
inline constexpr std::uint32_t kPacketBroadcast = 0x01;  // goes to, or came to, the whole link
inline constexpr std::uint32_t kPacketMulticast = 0x02;
inline constexpr std::uint32_t kPacketLooped = 0x04;       // the stack has sent it to itself
inline constexpr std::uint32_t kPacketIp6Options = 0x800;  // `ip_options` is meant for IPv6
inline constexpr unsigned kPacketSenderShift = 24;  // from there on: a datagram's module, or this:
inline constexpr std::uint32_t kPacketForwarded = 0xFF000000;

struct net_pkt {
    net_pkt* next;  // in a queue
    net_pkt* prev_segment;
    net_pkt* next_segment;
    std::uint8_t* buffer;
    std::uint32_t buffer_size;
    std::uint8_t* data;          // the header of the layer that has the packet
    std::uint32_t total_length;  // of the whole chain; kept in its first buffer only
    std::uint32_t length;        // in this buffer

    // What follows counts in a chain's first buffer.
    std::uint32_t tag;     // its owner's word, copied with the packet
    net_if* iface;         // where it came from, or goes to
    ip_addr foreign_host;  // the source of what is received, the destination of what is sent
    ip_addr local_host;    // the other of the two
    std::uint16_t type;    // the link type, in host order
    std::uint16_t in_use;  // owners of this buffer: one more may be added, and frees it too
    std::uint32_t flags;
    // The sender's; read during the call that sends, never after it. Null: the defaults.
    const ip_moptions* multicast_options;
    const ip_socopts* ip_options;
    std::uint8_t ip6_next_hop[16];
    std::uint32_t path_mtu;  // room for IPv6 payload on the chosen path

    std::uint32_t id;  // the buffer's number + 100 x its class; 0xFFFFFFFF outside the pools

    std::span<std::uint8_t> bytes() const { return {data, length}; }  // of this buffer
};

struct pk_class {
    std::uint32_t count;
    std::uint32_t size;
};
static_assert(sizeof(pk_class) == 8);
inline constexpr unsigned kPacketClasses = 3;

// Adds a pool. -1 for a fourth one, a size or count of 0, and without memory.
int pk_init(std::uint32_t size, std::uint32_t count);
// What is called around every change of the pools.
void pk_set_guard(void (*lock)(), void (*unlock)());

// The smallest free buffer that holds `size` bytes; above the largest size, a chain. Null when
// there is none. Its `data` is at the buffer's start, and all lengths are 0.
net_pkt* pk_alloc(std::uint32_t size);
// One buffer outside the pools, for data that may wait long, and the same with the chain's bytes.
// Null without memory.
net_pkt* pk_alloc_apart(std::uint32_t size);
net_pkt* pk_copy_apart(const net_pkt* packet);
// The whole chain; null is ignored. A buffer returns to its pool when its last owner frees it.
void pk_free(net_pkt* packet);

std::uint32_t pk_largest_size();
std::uint32_t pk_free_count();  // of the largest size: what is meant by "free buffers"

struct pk_pool_state {
    char name[8];  // "Q0128"
    std::uint32_t size;
    std::uint32_t count;
    std::uint32_t free;
    std::uint32_t least_free;
};
pk_pool_state pk_pool(unsigned index);  // by rising size; all zero when there is none
std::uint32_t pk_failures();            // allocations that were refused

namespace net {

struct FreePacket {
    void operator()(net_pkt* packet) const { pk_free(packet); }
};
using Packet = std::unique_ptr<net_pkt, FreePacket>;

}  // namespace net
