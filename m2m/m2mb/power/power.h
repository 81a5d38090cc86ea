// Switches the module off or restarts it, and tells why it was switched on. The calls answer
// `m2mb::kDone`, `kFailed` or `kInvalid`.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_POWER_T;
using M2MB_POWER_CALLBACK = void (*)(M2MB_POWER_T* handle, std::uint32_t event, std::uint16_t size,
                                     void* data, void* user_data);

enum M2MB_POWER_MODE : std::uint8_t {
    M2MB_POWER_REBOOT = 0,
    M2MB_POWER_SHUTDOWN = 1,
};
inline constexpr int M2MB_POWER_NO_SUCH_MODE = 255;

// `*out` must be null. Fails when there is a handle with this callback and user data already; a
// customer module has one at a time, whatever they are. No event is sent.
int m2mb_power_init(M2MB_POWER_T** out, M2MB_POWER_CALLBACK callback, void* user_data);
int m2mb_power_deinit(M2MB_POWER_T* handle);
// The system goes down in order. Fails when it does already, or the handle is unknown; may also
// answer M2MB_POWER_NO_SUCH_MODE.
int m2mb_power_turn_off(M2MB_POWER_T* handle, std::uint8_t mode);

// The firmware's own. The handle may be null.
int m2mb_power_reboot(M2MB_POWER_T* handle);
// Each byte is 1 or 0: the clock's alarm, the supply, a reset, anything else.
int m2mb_power_get_pon_reason(M2MB_POWER_T* handle, std::uint8_t (*out)[4]);
