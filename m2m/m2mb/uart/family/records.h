// Requests of customer modules. The response's word is the call's result, and an indication's event
// an M2MB_UART_EVENT.
#pragma once

#include "m2m/m2mb/rm/records.h"

enum M2MB_UART_SUBFUNCTION : std::uint16_t {
    M2MB_UART_OPEN = 0,
    M2MB_UART_CLOSE = 1,  // M2MB_REQUEST_T
    M2MB_UART_IOCTL = 2,
    M2MB_UART_READ = 3,
    M2MB_UART_WRITE = 4,
};

struct M2MB_UART_OPEN_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t unused_8;
    const char* path;
    std::uint32_t context;
    std::uint32_t unused_20;
};
static_assert(sizeof(M2MB_UART_OPEN_T) == 24 && offsetof(M2MB_UART_OPEN_T, path) == 12);

struct M2MB_UART_IOCTL_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t request;  // up to M2MB_UART_SET_CALLBACK
    std::uint32_t unused_12;
    void* address;        // of a record, or for the result of a GET
    std::uint32_t value;  // of a SET; for a callback: whether there is one
};
static_assert(sizeof(M2MB_UART_IOCTL_T) == 24 && offsetof(M2MB_UART_IOCTL_T, address) == 16);

struct M2MB_UART_TRANSFER_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    std::uint32_t length;
    void* buffer;
};
static_assert(sizeof(M2MB_UART_TRANSFER_T) == 16);
