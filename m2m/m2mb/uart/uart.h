// UARTs as devices "/dev/tty0" to "/dev/tty23".
//
// The module's serial layer holds the first two, opened with the context 0x80000000. Such a device
// can be borrowed: the next one to open it gets it, and its `m2mb_uart_close` gives it back, with
// what was not read. Until then every call with the lender's handle answers -1. While the lender's
// bytes wait for the host it cannot be borrowed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

// Makes the devices known to the serial layer and to the trace. Before the first port is opened.
void m2mb_uart_init();

enum M2MB_UART_EVENT : std::uint32_t {
    M2MB_UART_TRANSMITTED = 0,  // parameter: the number of bytes, 32 bits
    // Likewise. The next one comes only when all has been read: read until nothing is left.
    M2MB_UART_RECEIVED = 1,
    M2MB_UART_MODEM_LINE = 2,  // device 0 only; parameter: the line's value, 8 bits
};
// Runs in a task of the driver's; within the request that sets it when bytes wait already.
using M2MB_UART_CALLBACK = void (*)(int handle, std::uint32_t event, std::uint16_t size,
                                    void* parameter, void* user_data);

struct M2MB_UART_CFG_T {
    std::uint32_t baud_rate;
    std::uint8_t flow_control;  // 1: RTS and CTS, 0: none
    std::uint8_t format_1;      // character-format codes, 0 to 3
    std::uint8_t format_2;
    std::uint8_t format_3;
    std::uint8_t loopback;
    std::uint16_t write_timeout;  // in ms; 0: without limit
    std::uint16_t read_timeout;
    M2MB_UART_CALLBACK callback;
    void* user_data;
};
static_assert(sizeof(M2MB_UART_CFG_T) == 24 && offsetof(M2MB_UART_CFG_T, write_timeout) == 10 &&
              offsetof(M2MB_UART_CFG_T, callback) == 16);

// The argument of a SET is a value, that of a GET the address of 32 bits.
enum M2MB_UART_REQUEST : std::uint32_t {
    M2MB_UART_SET_CFG = 0,  // of an M2MB_UART_CFG_T, here and in the next; all of it or nothing
    M2MB_UART_GET_CFG = 1,
    M2MB_UART_SET_BAUD_RATE = 2,
    M2MB_UART_GET_BAUD_RATE = 3,
    M2MB_UART_SET_FLOW_CONTROL = 4,
    M2MB_UART_GET_FLOW_CONTROL = 5,
    M2MB_UART_SET_FORMAT_1 = 6,
    M2MB_UART_GET_FORMAT_1 = 7,
    M2MB_UART_SET_FORMAT_2 = 8,
    M2MB_UART_GET_FORMAT_2 = 9,
    M2MB_UART_SET_FORMAT_3 = 10,
    M2MB_UART_GET_FORMAT_3 = 11,
    M2MB_UART_SET_LOOPBACK = 12,
    M2MB_UART_GET_LOOPBACK = 13,
    M2MB_UART_SET_WRITE_TIMEOUT = 14,
    M2MB_UART_GET_WRITE_TIMEOUT = 15,
    M2MB_UART_SET_READ_TIMEOUT = 16,
    M2MB_UART_GET_READ_TIMEOUT = 17,
    M2MB_UART_SET_CALLBACK = 18,
    M2MB_UART_GET_CALLBACK = 19,
    M2MB_UART_SET_USER_DATA = 20,
    M2MB_UART_GET_USER_DATA = 21,
    M2MB_UART_SET_POWER = 22,
    M2MB_UART_GET_POWER = 23,
    M2MB_UART_GET_LEVEL = 24,  // the functional level (+CFUN)
    M2MB_UART_GET_CTS = 25,
    M2MB_UART_GET_MODEM_LINE = 26,  // inverted; -1 until the modem has told it
    M2MB_UART_GET_SERVICE = 27,     // the UART service's handle
};

// All answer -1 for a failure.
int m2mb_uart_open(const char* path, std::uint32_t context);  // a handle
int m2mb_uart_close(int handle);
int m2mb_uart_ioctl(int handle, std::uint32_t request, std::uint32_t argument);
// Bytes copied. Waits for the first one, up to the time-out, unless there is a callback.
int m2mb_uart_read(int handle, void* buffer, std::uint32_t size);
// Returns when the bytes have left, with their number; at the time-out with the number of those
// that have, and the rest is not sent. Tasks that write at once take turns. With a callback: 0 at
// once; the data stays in use until M2MB_UART_TRANSMITTED, and before that no other write begins.
int m2mb_uart_write(int handle, const void* data, std::uint32_t size);
