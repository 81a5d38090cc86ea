// Requests of customer modules. The response's word is the call's result, and an indication's event
// an M2MB_USB_EVENT.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_USB_SUBFUNCTION : std::uint16_t {
    M2MB_USB_OPEN = 0,
    M2MB_USB_CLOSE = 1,  // M2MB_REQUEST_T
    M2MB_USB_IOCTL = 2,
    M2MB_USB_READ = 3,
    M2MB_USB_WRITE = 4,
};

struct M2MB_USB_OPEN_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t unused_8;
    const char* path;
    std::uint32_t context;
    std::uint32_t unused_20;
};
static_assert(sizeof(M2MB_USB_OPEN_T) == 24 && offsetof(M2MB_USB_OPEN_T, path) == 12);

struct M2MB_USB_IOCTL_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t request;  // only those that set the callback act; the others are the library's
    std::uint32_t unused_12;
    const void* argument;
};
static_assert(sizeof(M2MB_USB_IOCTL_T) == 20);

struct M2MB_USB_TRANSFER_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t length;
    void* buffer;
};
static_assert(sizeof(M2MB_USB_TRANSFER_T) == 16);
