// The byte ports of the board: UART 1, UART 2 and the one of the module debugger.
//
// What a cable would connect is chosen at the start: this program's terminal, a pseudo-terminal or
// a TCP connection. The far end holds the bytes until they are read here, so nothing is ever lost;
// a host that nobody reads is held back. No bit rate slows them down.
#pragma once

#include <cstddef>
#include <cstdint>

namespace hw {

inline constexpr unsigned kUarts = 3;       // the last one is the module debugger's
inline constexpr unsigned kUartLine = 107;  // interrupt line of port 0; the others follow

// ---- The far end

// Ports 0 and 1: "stdio", "pty", "pty:LINK" or "none"; port 2: "pty", "pty:LINK" or "tcp:PORT",
// and the port does not exist without one. False: it is none of these. Before `uarts_start`.
bool uart_connect(unsigned port, const char* host);

// Opens the far ends, tells the names of pseudo-terminals, and moves the log to the file `log` in
// the flash folder when standard error is a terminal. False, after a log line, when one cannot be
// opened. After `reset_in_place`, before the kernel runs.
bool uarts_start();

// ---- Registers. Interrupts are level-triggered: a port's line is up while an event that is
// selected holds.

enum UartEvent : std::uint32_t {
    kUartReceived = 1 << 0,  // there may be bytes: until a read gets fewer than asked for
    kUartRoom = 1 << 1,      // a write gets on: until one is cut short
    kUartLines = 1 << 2,     // the host's lines changed: until `uart_events` has told it
};

bool uart_exists(unsigned port);
void uart_select(unsigned port, std::uint32_t events);
std::uint32_t uart_events(unsigned port);  // the selected ones that hold

// Return the number of bytes, which may be 0. What is written before the first program opens the
// port waits for room. It goes nowhere on a port that is connected to nothing, and between two
// programs at a pseudo-terminal; what the one that left has not read is dropped, too.
std::size_t uart_read(unsigned port, void* buffer, std::size_t size);
std::size_t uart_write(unsigned port, const void* data, std::size_t size);

enum UartLine : std::uint32_t {
    // The host's: on while a program has the port open.
    kUartDtr = 1 << 0,
    kUartCts = 1 << 1,  // the host's RTS
    // The module's.
    kUartDsr = 1 << 2,
    kUartCd = 1 << 3,
    kUartRi = 1 << 4,
    kUartRts = 1 << 5,
};
std::uint32_t uart_lines(unsigned port);                    // the host's
void uart_drive_lines(unsigned port, std::uint32_t lines);  // the module's
std::uint32_t uart_driven_lines(unsigned port);

// What is written comes back as received, and the host is cut off meanwhile.
void uart_loop_back(unsigned port, bool on);

}  // namespace hw
