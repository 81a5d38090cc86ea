// Requests of customer modules. The response's word is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_RTC_SUBFUNCTION : std::uint16_t {
    M2MB_RTC_OPEN = 0,
    M2MB_RTC_CLOSE = 1,  // M2MB_REQUEST_T
    M2MB_RTC_IOCTL = 2,
};

struct M2MB_RTC_OPEN_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t unused_8;
    const char* path;
    std::uint32_t flags;
    std::uint32_t unused_20;
};
static_assert(sizeof(M2MB_RTC_OPEN_T) == 24 && offsetof(M2MB_RTC_OPEN_T, path) == 12);

struct M2MB_RTC_IOCTL_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t request;
    std::uint32_t unused_12;
    void* record;
    std::uint32_t flag;
    std::uint32_t unused_24[3];
};
static_assert(sizeof(M2MB_RTC_IOCTL_T) == 36 && offsetof(M2MB_RTC_IOCTL_T, record) == 16);
