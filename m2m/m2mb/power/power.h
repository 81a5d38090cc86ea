// Switches the module off or restarts it, and tells why it was switched on.
#pragma once

#include <cstdint>

struct M2MB_POWER_T;
using M2MB_POWER_CALLBACK = void (*)(M2MB_POWER_T* handle, std::uint32_t event, std::uint16_t size,
                                     void* data, void* user_data);

enum M2MB_POWER_MODE : std::uint8_t {
    M2MB_POWER_REBOOT = 0,
    M2MB_POWER_SHUTDOWN = 1,
};

// `*out` must be null: -1 otherwise. 1, or 0 when there is a handle with this callback and user
// data already. No event is sent yet.
int m2mb_power_init(M2MB_POWER_T** out, M2MB_POWER_CALLBACK callback, void* user_data);
int m2mb_power_deinit(M2MB_POWER_T* handle);  // 1 or 0
// 1: the system goes down in order. 0: it does already, or the handle is unknown. 255: no such
// mode.
int m2mb_power_turn_off(M2MB_POWER_T* handle, std::uint8_t mode);

// The firmware's own. The handle may be null.
int m2mb_power_reboot(M2MB_POWER_T* handle);  // 1
// 1, and each byte 1 or 0: the clock's alarm, the supply, a reset, anything else. Else 0.
int m2mb_power_get_pon_reason(M2MB_POWER_T* handle, std::uint8_t (*out)[4]);
