// Pings, for the firmware and for customer modules. Each call sends one echo request and waits for
// its outcome.
#pragma once

#include <cstdint>

#include "dataservices/netservice/port/addresses.h"

// Which fields of a request with options count. The defaults are 64 bytes, 1000 ms, and a TTL of 64
// or a hop limit of 255.
enum : std::uint32_t {
    kPingHasDestination = 0x01,
    kPingHasSource = 0x02,
    kPingHasSize = 0x04,
    kPingHasTimeout = 0x08,
    kPingHasTtl = 0x10,
    kPingHasHopLimit = 0x20,
};

// A source of zeros: any. A size of 0 is 64 bytes, a time-out of 0 is 19200 ms.
struct dxi_ping4 {
    ip_addr destination, source;
    std::uint32_t size, timeout_ms;
};
struct dxi_ping6 {
    ip6_addr destination, source;
    std::uint32_t size, timeout_ms;
    const char* interface_name;  // for a link-local destination; may be null
};
struct dxi_ping4_options {
    std::uint32_t flags;  // the destination's must be set
    dxi_ping4 ping;
    std::uint32_t ttl;
};
struct dxi_ping6_options {
    std::uint32_t flags;  // the destination's and the source's must be set
    dxi_ping6 ping;
    std::uint32_t hop_limit;
};
static_assert(sizeof(dxi_ping4_options) == 24 && sizeof(dxi_ping6_options) == 52);

// Type and code are those of the reply, with the text "Ping Reply". Without one both are -1,
// "Request timeout"; -2, "Bind Failure"; or -20022, "Interface not found".
struct dxi_ping_result {
    std::int32_t type, code;
    char text[128];
};
struct dxi_ping_long_result : dxi_ping_result {
    std::uint32_t ttl;  // or hop limit, of the reply
};
static_assert(sizeof(dxi_ping_result) == 136 && sizeof(dxi_ping_long_result) == 140);

// All answer -20021 for an IPv4 address that no single host can have.

// 0 for a reply, 1 after a second without one, else -1.
int dxi_Net_Ping(ip_addr destination, std::uint32_t size);
int dxi_Net_Ping6(const char* interface_name, const ip6_addr* destination, std::uint32_t size);

// 0 for a reply, else -1.
int dxi_Net_Ping_Result(const dxi_ping4* request, dxi_ping_result* result);
int dxi_Net_Ping6_Result(const dxi_ping6* request, dxi_ping_result* result);
int dxi_Net_Ping_Options(const dxi_ping4_options* request, dxi_ping_long_result* result);
int dxi_Net_Ping6_Options(const dxi_ping6_options* request, dxi_ping_long_result* result);
