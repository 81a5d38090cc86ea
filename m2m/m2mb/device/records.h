// Requests of customer modules that the pins and the two buses share. The response's word is the
// call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_DEVICE_SUBFUNCTION : std::uint16_t {
    M2MB_DEVICE_OPEN = 0,
    M2MB_DEVICE_CLOSE = 1,  // M2MB_REQUEST_T
    M2MB_DEVICE_IOCTL = 2,
    M2MB_DEVICE_READ = 3,
    M2MB_DEVICE_WRITE = 4,
    M2MB_DEVICE_WRITE_READ = 5,  // SPI only
};

struct M2MB_DEVICE_OPEN_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t unused_8;
    const char* name;
    std::uint32_t unused_16[2];
};
static_assert(sizeof(M2MB_DEVICE_OPEN_T) == 24 && offsetof(M2MB_DEVICE_OPEN_T, name) == 12);

struct M2MB_DEVICE_IOCTL_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t command;
    std::uint32_t unused_12;
    void* argument;  // where a pin's command sets one value: that value
};
static_assert(sizeof(M2MB_DEVICE_IOCTL_T) == 20);

// Of a bus: a read or a write.
struct M2MB_DEVICE_TRANSFER_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t length;
    void* buffer;
};
static_assert(sizeof(M2MB_DEVICE_TRANSFER_T) == 16);

struct M2MB_DEVICE_EXCHANGE_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t length;  // of both
    const void* data;
    void* buffer;
};
static_assert(sizeof(M2MB_DEVICE_EXCHANGE_T) == 20);

// Of a pin.
struct M2MB_DEVICE_GET_LEVEL_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t* out;
};
struct M2MB_DEVICE_SET_LEVEL_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t level;
};
static_assert(sizeof(M2MB_DEVICE_GET_LEVEL_T) == 12 && sizeof(M2MB_DEVICE_SET_LEVEL_T) == 12);
