// Requests of customer modules to the AT interface. The response's byte is the call's result, its
// word that of M2MB_ATI_REQ_RECEIVE; an indication's event is an M2MB_ATI_EVENT.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_ATI_SUBFUNCTION : std::uint16_t {
    M2MB_ATI_REQ_INIT = 0,  // M2MB_ATI_INIT_T, here and in the next
    M2MB_ATI_REQ_DEINIT = 1,
    M2MB_ATI_REQ_SEND = 2,  // M2MB_ATI_TRANSFER_T, here and in the next
    M2MB_ATI_REQ_RECEIVE = 3,
};

struct M2MB_ATI_INIT_T {
    std::uint16_t size;
    std::int16_t instance;
    std::uint32_t handle;
    std::uint32_t unused[2];
};
static_assert(sizeof(M2MB_ATI_INIT_T) == 16 && offsetof(M2MB_ATI_INIT_T, instance) == 2);

struct M2MB_ATI_TRANSFER_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    void* buffer;
    std::uint32_t length;
};
static_assert(sizeof(M2MB_ATI_TRANSFER_T) == 16 && offsetof(M2MB_ATI_TRANSFER_T, buffer) == 8);
