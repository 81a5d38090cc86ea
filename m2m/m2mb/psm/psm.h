// The settings of the modem's power saving mode. Requests return at once; the answer comes to the
// handle's callback.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_PSM_T;

enum M2MB_PSM_EVENT : std::uint32_t {
    M2MB_PSM_FAILED = 0,   // no record
    M2MB_PSM_ENABLED = 1,  // M2MB_PSM_FLAG_T, as all that end in SET
    M2MB_PSM_ENABLED_SET = 2,
    M2MB_PSM_ACTIVE_TIMER = 3,  // M2MB_PSM_TIMER_T
    M2MB_PSM_ACTIVE_TIMER_SET = 4,
    M2MB_PSM_PERIODIC_TIMER = 5,  // M2MB_PSM_TIMER_T
    M2MB_PSM_PERIODIC_TIMER_SET = 6,
};

enum M2MB_PSM_STATUS : std::uint8_t {
    M2MB_PSM_SUCCESS = 0,
    M2MB_PSM_NO_VALUE = 1,
    M2MB_PSM_REFUSED = 2,
};

struct M2MB_PSM_FLAG_T {
    M2MB_PSM_STATUS status;
    std::uint8_t value;
};
struct M2MB_PSM_TIMER_T {
    M2MB_PSM_STATUS status;
    std::uint32_t value;  // seconds
};
static_assert(sizeof(M2MB_PSM_FLAG_T) == 2 && sizeof(M2MB_PSM_TIMER_T) == 8);

// Runs in the message framework's thread: it must not wait. `record` is good during the call.
using M2MB_PSM_CALLBACK = void (*)(M2MB_PSM_T* handle, std::uint32_t event, std::uint16_t size,
                                   const void* record, void* user_data);

// All answer 1 or 0, and -1 for a null handle.
int m2mb_psm_init(M2MB_PSM_T** out, M2MB_PSM_CALLBACK callback, void* user_data);
// What is still on its way calls nobody. 1 also for an unknown handle.
int m2mb_psm_deinit(M2MB_PSM_T* handle);

int m2mb_psm_get_psm_enabled(M2MB_PSM_T* handle);
int m2mb_psm_get_active_timer(M2MB_PSM_T* handle);
int m2mb_psm_get_periodic_timer(M2MB_PSM_T* handle);

int m2mb_psm_set_psm_enabled(M2MB_PSM_T* handle, std::uint32_t enabled);  // -1 unless 0 or 1
int m2mb_psm_set_active_timer(M2MB_PSM_T* handle, std::uint32_t seconds);
int m2mb_psm_set_periodic_timer(M2MB_PSM_T* handle, std::uint32_t seconds);
