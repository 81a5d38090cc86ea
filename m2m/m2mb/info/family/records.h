// Requests of customer modules. The response's byte is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_INFO_SUBFUNCTION : std::uint16_t {
    M2MB_INFO_INIT = 0,    // M2MB_REQUEST_T
    M2MB_INFO_DEINIT = 1,  // M2MB_REQUEST_T
    M2MB_INFO_GET = 2,
};

struct M2MB_INFO_GET_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint8_t item;
    const char** out;
};
static_assert(sizeof(M2MB_INFO_GET_T) == 16 && offsetof(M2MB_INFO_GET_T, out) == 12);
