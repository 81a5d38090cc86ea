// The modem's operating mode. Requests return at once; their answers, and changes that the modem
// reports by itself, come to the handle's callback.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_SYS_T;

enum M2MB_SYS_MODE : std::uint16_t {
    M2MB_SYS_ONLINE = 0,
    M2MB_SYS_LOW_POWER = 1,
    M2MB_SYS_FACTORY_TEST = 2,
    M2MB_SYS_OFFLINE = 3,
    // Only reported
    M2MB_SYS_OTHER_MODE = 4,
    M2MB_SYS_PERSISTENT_LOW_POWER = 0x101,
};

enum M2MB_SYS_EVENT : std::uint32_t {
    M2MB_SYS_NO_RESPONSE = 0,   // no data
    M2MB_SYS_GOT_MODE = 1,      // M2MB_SYS_GOT_T
    M2MB_SYS_SET_MODE = 2,      // M2MB_SYS_SET_T
    M2MB_SYS_MODE_CHANGED = 3,  // M2MB_SYS_MODE
};

struct [[gnu::packed]] M2MB_SYS_GOT_T {
    std::uint8_t failed;
    std::uint16_t mode;
};
static_assert(sizeof(M2MB_SYS_GOT_T) == 3);

struct M2MB_SYS_SET_T {
    std::uint8_t failed;
    std::uint8_t is_set;
};

// Runs in the message framework's thread: it must not wait. `data` is good during the call.
using M2MB_SYS_CALLBACK = void (*)(M2MB_SYS_T* handle, std::uint32_t event, std::uint16_t size,
                                   const void* data, void* user_data);

// All answer 1 or 0.
int m2mb_sys_init(M2MB_SYS_T** out, M2MB_SYS_CALLBACK callback, void* user_data);
int m2mb_sys_deinit(M2MB_SYS_T* handle);  // what is still on its way calls nobody
int m2mb_sys_get_opmode(M2MB_SYS_T* handle);
// `persistent` 1 keeps low power over a restart. -1: with another mode, or a mode above 4.
int m2mb_sys_set_opmode(M2MB_SYS_T* handle, std::uint32_t mode, std::uint32_t persistent);
