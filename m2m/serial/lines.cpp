/*
 * Drives and reads the modem lines by port number, through the UART functions for ports 1 and 2
 * and through sio ioctls for the others. Numbers are not checked here, so callers must pass 1 to
 * 4. DTR changes of both kinds of port end in one shared function pointer, which is given the
 * port's number.
 */
#include "m2m/serial/lines.h"

#include "core/buses/uart/uart.h"

namespace serial {
namespace {

constexpr std::uint32_t kUarts = 2;
constexpr sio_port_id kSioPorts[] = {kSioUart1, kSioUart2, kSioUsbModem1, kSioUsbModem2};

bool is_uart(std::uint32_t port) { return port <= kUarts; }

struct LineNames {
    std::uint32_t uart;
    std::uint32_t sio_on, sio_off;
};
constexpr std::uint32_t kNone = ~0U;  // USB has no such line
// Indexed by the value of Line, so the rows must keep its order. The host's CTS is the module's
// RTS, hence UART_RTS in the second row.
constexpr LineNames kLines[] = {
    {UART_DSR, kSioDtrOn, kSioDtrOff},
    {UART_RTS, kNone, kNone},
    {UART_CD, kSioCdOn, kSioCdOff},
    {UART_RI, kSioRiOn, kSioRiOff},
};

void (*dtr_changed)(std::uint32_t port);

}  // namespace

sio_port_id sio_port_of(std::uint32_t port) { return kSioPorts[port - 1]; }

void drive_line(std::uint32_t port, Line line, bool on) {
    const LineNames& names = kLines[static_cast<std::uint32_t>(line)];
    if (is_uart(port)) return uart_set_lines(port - 1, names.uart, on);
    const std::uint32_t command = on ? names.sio_on : names.sio_off;
    if (command != kNone) sio_port_ioctl(sio_port_of(port), command, nullptr);
}

bool dtr_is_on(std::uint32_t port) {
    if (is_uart(port)) return (uart_get_lines(port - 1) & UART_DTR) != 0;
    std::uint8_t on = 0;
    // A request that fails counts as DTR off.
    return sio_port_ioctl(sio_port_of(port), kSioDtrGet, &on) == 0 && on != 0;
}

void watch_dtr(std::uint32_t port, void (*changed)(std::uint32_t port)) {
    // Set before the registration below, since a change may be told from then on.
    dtr_changed = changed;
    if (is_uart(port)) {
        return uart_watch_lines(port - 1,
                                [](std::uint32_t uart, std::uint32_t) { dtr_changed(uart + 1); });
    }
    sio_line_callback callback{
        [](void* number) { dtr_changed(reinterpret_cast<std::uintptr_t>(number)); },
        reinterpret_cast<void*>(port)};
    sio_port_ioctl(sio_port_of(port), kSioDtrNotify, &callback);
}

}  // namespace serial
