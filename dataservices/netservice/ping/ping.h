// The ping engine: the task "ping" sends each echo request at once, and tells its caller what
// became of it. dxi_ping.h has the calls that wait for that.
#pragma once

#include <cstdint>

#include "dataservices/netservice/ping/dxi_ping.h"
#include "dataservices/netservice/port/port.h"

// Who waits for a ping. The engine writes the result, sets one bit and then forgets the caller, who
// must call `ping_leave` when it waits no longer.
struct ping_caller {
    static constexpr std::uint32_t kNoReply = 1;
    static constexpr std::uint32_t kReply = 2;

    net_sig signal;
    dxi_ping_long_result result;  // type, code and TTL of a reply
};

inline constexpr int kPingBadSource = -2;

// The ping's id; `kPingBadSource` when the source is not ours; -1 for a set `reserved`, a scope
// index above 5, no address to send from, more data than a datagram holds, or no memory.
int ping_start(bool reserved, ip_addr destination, ip_addr source, std::uint32_t count,
               std::uint32_t size, std::uint32_t timeout_ms, std::uint32_t ttl,
               ping_caller* caller);
int ping6_start(bool reserved, const ip6_addr& destination, const ip6_addr* source,
                std::uint32_t scope_index, std::uint32_t count, std::uint32_t size,
                std::uint32_t timeout_ms, std::uint32_t hop_limit, ping_caller* caller);

void ping_leave(const ping_caller* caller);

bool ping_holds_id(std::uint16_t id);  // under the stack lock

// Give the result the text for its type and code. 0 for an echo reply, else -1.
int ping_reply_text(dxi_ping_result& result);
int ping6_reply_text(dxi_ping_result& result);

// ---- For the start-up

[[noreturn]] void ping_serve();  // the task's loop
// Takes a packet that begins with its IP header; the message is at `offset`. 0, or -1: dropped.
int ping_echo_reply_input(net_pkt* packet, std::uint32_t offset);

std::uint32_t ping_lost_count();  // pings that got no reply
