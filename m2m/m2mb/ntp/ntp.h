// Asks a time server for the time (SNTP, RFC 4330). For the firmware only; there is one client at a
// time. The calls answer 1 or 0, and -1 for a null argument or another handle than that one.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum M2MB_NTP_RESULT : std::int32_t {
    M2MB_NTP_OK = 0,
    M2MB_NTP_UNKNOWN_SERVER = -5,
    M2MB_NTP_TIMEOUT = -8,
    M2MB_NTP_FAILED = -20,
};

struct M2MB_NTP_TIME_T {
    std::uint32_t seconds;  // since 1970-01-01
    std::uint32_t microseconds;
};

struct M2MB_NTP_QUERY_T {
    std::uint32_t timeout_ms;     // of the first of three attempts; at least 1000
    std::uint16_t port;           // 0: 123
    const char* server;           // 1023 characters of it count
    std::uint8_t authentication;  // not used
};

struct M2MB_NTP_T;
// Runs in the client's task. Without M2MB_NTP_OK there is no time, and the size is 0.
using M2MB_NTP_CALLBACK = void (*)(M2MB_NTP_T* handle, std::int32_t result, std::uint32_t size,
                                   const M2MB_NTP_TIME_T* time, void* user_data);

int m2mb_ntp_init(M2MB_NTP_T** out, M2MB_NTP_CALLBACK callback, void* user_data);
int m2mb_ntp_set_cid(M2MB_NTP_T* handle, std::uint8_t cid);  // else it is context 1
int m2mb_ntp_query(M2MB_NTP_T* handle, const M2MB_NTP_QUERY_T* query);

inline constexpr std::uint32_t M2MB_NTP_VERSION_SIZE = 12;
int m2mb_ntp_version(M2MB_NTP_T* handle, char* out);

// Waits for a query that runs, whose result then goes to nobody. Not from the callback.
int m2mb_ntp_deinit(M2MB_NTP_T* handle);
