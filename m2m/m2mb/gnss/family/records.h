// Requests of customer modules. The response's byte is the call's result; an indication's event is
// an M2MB_GNSS_SERVICE.
#pragma once

#include "m2m/m2mb/rm/records.h"

// With an M2MB_REQUEST_T, unless the line says otherwise.
enum M2MB_GNSS_SUBFUNCTION : std::uint16_t {
    M2MB_GNSS_INIT = 0,
    M2MB_GNSS_DEINIT = 1,
    M2MB_GNSS_ENABLE = 2,   // M2MB_GNSS_SWITCH_T
    M2MB_GNSS_DISABLE = 3,  // likewise
    M2MB_GNSS_START = 4,
    M2MB_GNSS_STOP = 5,
};

#pragma pack(push, 1)
struct M2MB_GNSS_SWITCH_T {
    M2MB_REQUEST_T about;
    std::uint8_t service;
};
#pragma pack(pop)
static_assert(sizeof(M2MB_GNSS_SWITCH_T) == 9);
