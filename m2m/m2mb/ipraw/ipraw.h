// Whole IP packets, headers included, at the address of a packet data context. While a handle is
// open it gets a copy of all that arrives there.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

inline constexpr std::uint32_t M2MB_IPRAW_DATA = 0;  // the one event

struct M2MB_IPRAW_T;
// Once a second, as long as `count` bytes wait. In the firmware it must not wait.
using M2MB_IPRAW_CALLBACK = void (*)(M2MB_IPRAW_T* handle, std::uint32_t event, std::uint16_t count,
                                     void* user_data);

int m2mb_ipraw_init(M2MB_IPRAW_T** out, M2MB_IPRAW_CALLBACK callback, void* user_data);  // 1 or 0
int m2mb_ipraw_deinit(M2MB_IPRAW_T* handle);                                             // 1 or 0

// `ip_type` is M2MB_PDP_IPV4 or M2MB_PDP_IPV6. `protocol` selects no packets: it is the number of
// seconds that a receive waits, 0 for ever. 1 or 0; -1 for a bad argument, and for a handle that
// has been opened before, even in vain.
int m2mb_ipraw_open(M2MB_IPRAW_T* handle, std::uint8_t ip_type, std::uint16_t protocol,
                    std::uint8_t cid);
// What it was opened with; each may be null. 1, or -1 when it is not open.
int m2mb_ipraw_get(M2MB_IPRAW_T* handle, std::uint8_t* ip_type, std::uint16_t* protocol,
                   std::uint8_t* cid);

// One packet. Its length, or -1.
int m2mb_ipraw_send(M2MB_IPRAW_T* handle, const void* packet, std::uint32_t length);
int m2mb_ipraw_recv(M2MB_IPRAW_T* handle, void* buffer, std::uint32_t length);
