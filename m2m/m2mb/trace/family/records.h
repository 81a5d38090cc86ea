// Requests of customer modules. The response's byte is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_TRACE_SUBFUNCTION : std::uint16_t {
    M2MB_TRACE_INIT = 0,  // M2MB_TRACE_CLASS_T, here and in the next; the class does not count
    M2MB_TRACE_DEINIT = 1,
    M2MB_TRACE_ENABLE = 2,
    M2MB_TRACE_DISABLE = 3,
    M2MB_TRACE_PRINT = 4,
};

struct M2MB_TRACE_CLASS_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t trace_class;
    std::uint32_t port;  // 1 to 3; 0: the log
};
static_assert(sizeof(M2MB_TRACE_CLASS_T) == 12);

struct M2MB_TRACE_PRINT_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t trace_class;
    std::uint32_t level;
    std::uint32_t port;
    std::uint32_t unused_16;
    const char* file;
    std::uint32_t line;
    char* text;  // behind as many free bytes as the prefix has
};
static_assert(sizeof(M2MB_TRACE_PRINT_T) == 32 && offsetof(M2MB_TRACE_PRINT_T, file) == 20);

inline constexpr std::uint32_t M2MB_TRACE_PREFIX = 13;
