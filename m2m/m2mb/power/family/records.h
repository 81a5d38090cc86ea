// Requests of customer modules. The response's word is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_POWER_SUBFUNCTION : std::uint16_t {
    M2MB_POWER_INIT = 0,  // M2MB_REQUEST_T, here and in the next
    M2MB_POWER_DEINIT = 1,
    M2MB_POWER_TURN_OFF = 2,
};

#pragma pack(push, 1)
struct M2MB_POWER_TURN_OFF_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint8_t mode;  // M2MB_POWER_MODE
};
#pragma pack(pop)
static_assert(sizeof(M2MB_POWER_TURN_OFF_T) == 9);
