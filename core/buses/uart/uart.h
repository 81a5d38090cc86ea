// The chip's UARTs. Two roads lead to a port, one at a time: a stream on the SIO ports 0x0101 to
// 0x0103, and the calls of dxi_uart.h. This header is for what belongs to neither.
#pragma once

#include <cstdint>

// Start-up: registers the SIO ports and connects the interrupts.
void uart_init();

inline constexpr std::uint32_t kUartPorts = 3;  // the third is the module debugger's

enum uart_line : std::uint32_t {
    // The host's: on while a program has the port open.
    UART_DTR = 1 << 0,
    UART_CTS = 1 << 1,
    // The module's.
    UART_DSR = 1 << 2,
    UART_CD = 1 << 3,
    UART_RI = 1 << 4,
    UART_RTS = 1 << 5,
};

std::uint32_t uart_get_lines(std::uint32_t port);  // the host's
void uart_set_lines(std::uint32_t port, std::uint32_t lines, bool on);

// Called in a task with the host's lines whenever they have changed, whoever uses the port. One
// watcher a port; null removes it.
using uart_lines_callback = void (*)(std::uint32_t port, std::uint32_t lines);
void uart_watch_lines(std::uint32_t port, uart_lines_callback callback);
