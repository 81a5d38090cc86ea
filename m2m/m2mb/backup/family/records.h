// Requests of customer modules. The response's word is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_BACKUP_SUBFUNCTION : std::uint16_t {
    M2MB_BACKUP_INIT = 0,  // M2MB_REQUEST_T, here and in the next
    M2MB_BACKUP_DEINIT = 1,
    M2MB_BACKUP_GET = 2,
    M2MB_BACKUP_SET = 3,
};

struct M2MB_BACKUP_SWITCH_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint8_t* value;
};
static_assert(sizeof(M2MB_BACKUP_SWITCH_T) == 12 && offsetof(M2MB_BACKUP_SWITCH_T, value) == 8);
