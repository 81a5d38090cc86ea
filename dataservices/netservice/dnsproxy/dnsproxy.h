// The name server for the tethered host, on UDP port 53. It answers questions for one address: from
// its own table (names.cpp), or when the DNS client has found it, or that there is none
// (proxy.cpp). To other questions it says that it does not serve them, as a host would wait for
// silence to end.
//
// Names are compared without regard to case. Any thread may call.
#pragma once

#include <cstdint>
#include <string_view>

#include "dataservices/netservice/dns/servers.h"

inline constexpr std::string_view kDnsProxyOwnName = "nx510";

// Questions for that family's addresses are answered from now on, by these servers on that row of
// the DNS client, or by the row's own; or no longer. Both are off at the start. While only one is
// on, names have no address of the other.
void dns_proxy_enable(sock::Family family, unsigned row, const dns::Servers& servers = {});
void dns_proxy_disable(sock::Family family);

// ---- The table of five local names

// Empty at the start. At most 63 characters are taken; names that are known already keep theirs.
void dns_proxy_set_domain(std::string_view domain);
std::string_view dns_proxy_domain();

// The entry with that host name or that address gets the address; else a free one gets both.
void dns_proxy_learn(const char* host, std::uint32_t length, ip_addr address);

enum dns_proxy_operation { kDnsProxyAdd = 1, kDnsProxyDelete = 2 };
// `address` has 4 or 16 bytes, and is not read for a deletion. 0, or -1 when there is no room.
int dns_proxy_set(const char* host, dns_proxy_operation operation, sock::Family family,
                  const void* address);

// 1 for names by which hosts look for their configuration, and which no client may take.
int dns_proxy_blocked(const char* host, std::uint32_t length);

// ---- For the stack's table of hooks

int dns_proxy_start();  // 0 or -22
void dns_proxy_stop();
void dns_proxy_task();  // returns when no question is left

void dns_proxy_enter_hooks();
