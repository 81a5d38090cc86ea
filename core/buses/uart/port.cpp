/*
 * Drives the board's UARTs for one owner each. A claim leaves a callback, which is called when an
 * interrupt or a switched setting may let bytes move; the owner then calls read or write, and
 * these ask for another interrupt when they come up short. Changes of the lines also go to a
 * watcher, which needs no claim and is told from a deferred call. uart_init has to run first,
 * since it creates those calls and registers the interrupts.
 */
#include "core/buses/uart/port.h"

#include <array>

#include "core/buses/dsr/dsr.h"
#include "core/buses/sio/bit_rates.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/uart/uart.h"

namespace uart {
namespace {

static_assert(kUartPorts == hw::kUarts);
// Lines pass between the two layers untranslated, so the bits have to agree.
static_assert(UART_DTR == int{hw::kUartDtr} && UART_CTS == int{hw::kUartCts} &&
              UART_DSR == int{hw::kUartDsr} && UART_CD == int{hw::kUartCd} &&
              UART_RI == int{hw::kUartRi} && UART_RTS == int{hw::kUartRts});

std::array<Port, kUartPorts> ports;

struct Watcher {
    uart_lines_callback callback;
    dsr_t call;
};
std::array<Watcher, kUartPorts> watchers;

void tell_watcher(void*, std::uint32_t number) {
    const uart_lines_callback callback = watchers[number].callback;
    if (callback != nullptr) callback(number, hw::uart_lines(number));
}

}  // namespace

// The place in the array is the number, so this holds only for a Port that is an element of it.
std::uint32_t Port::number() const { return static_cast<std::uint32_t>(this - ports.data()); }

bool Port::exists() const { return hw::uart_exists(number()); }

bool Port::claim(Changed changed) {
    if (changed_ != nullptr || !exists()) return false;
    changed_ = changed;
    return true;
}

void Port::release() {
    // Cleared first, or set_loopback would call the owner that is leaving.
    changed_ = nullptr;
    set_loopback(false);
    // Only the lines stay selected, as a watcher may look at a port that nobody has claimed.
    awaited_ = 0;
    wait_for(hw::kUartLines);
}

bool Port::set_rate(std::uint32_t rate) {
    if (sio_bit_rate_code(rate) == 0) return false;
    settings_.rate = rate;
    return true;
}

void Port::set_flow_control(bool on) {
    settings_.flow_control = on;
    if (changed_ != nullptr) changed_(*this);  // what was held back may go
}

void Port::set_loopback(bool on) {
    settings_.loopback = on;
    hw::uart_loop_back(number(), on);
    if (changed_ != nullptr) changed_(*this);
}

bool Port::set_format(std::uint32_t which, std::uint32_t code) {
    if (code > 3) return false;
    settings_.format[which] = static_cast<std::uint8_t>(code);
    return true;
}

void Port::wait_for(std::uint32_t events) {
    awaited_ |= events;
    hw::uart_select(number(), awaited_);
}

std::size_t Port::read(std::span<std::uint8_t> to) {
    const std::size_t count = hw::uart_read(number(), to.data(), to.size());
    // A full read asks for nothing, as more may be waiting already.
    if (count < to.size()) wait_for(hw::kUartReceived);
    return count;
}

// While the host's RTS is off, the change of the lines tells when it may go on.
std::size_t Port::write(std::span<const std::uint8_t> data) {
    if (settings_.flow_control && (hw::uart_lines(number()) & hw::kUartCts) == 0) return 0;
    const std::size_t count = hw::uart_write(number(), data.data(), data.size());
    if (count < data.size()) wait_for(hw::kUartRoom);
    return count;
}

// What was told is awaited again once somebody has looked.
void Port::on_interrupt() {
    const std::uint32_t events = hw::uart_events(number());
    // The events told are taken out and the lines stay: from received, room and lines, a received
    // event leaves room and lines. The interrupt is level-triggered and could come again at once
    // if bytes not yet read stayed selected.
    awaited_ &= ~events | hw::kUartLines;
    hw::uart_select(number(), awaited_);
    if ((events & hw::kUartLines) != 0) dsr_enqueue(watchers[number()].call, number());
    if (changed_ != nullptr) changed_(*this);
}

Port* port_of(std::uint32_t number) {
    return number < ports.size() && ports[number].exists() ? &ports[number] : nullptr;
}

}  // namespace uart

void uart_init() {
    for (uart::Port& port : uart::ports) {
        dsr_create(&uart::watchers[port.number()].call, uart::tell_watcher, nullptr, 1,
                   kDsrInterruptLevel);
        // The deferred call has to exist before the interrupt that enqueues it is registered.
        hw::interrupt_register(
            hw::kUartLine + port.number(),
            [](void* context) { static_cast<uart::Port*>(context)->on_interrupt(); }, &port,
            hw::Trigger::kHighLevel);
        port.release();
    }
    uart::sio_ports_init();
}

std::uint32_t uart_get_lines(std::uint32_t port) { return hw::uart_lines(port); }

void uart_set_lines(std::uint32_t port, std::uint32_t lines, bool on) {
    // Lines not named keep their state: with two driven, switching one off drives the other alone.
    const std::uint32_t others = hw::uart_driven_lines(port) & ~lines;
    hw::uart_drive_lines(port, on ? others | lines : others);
}

void uart_watch_lines(std::uint32_t port, uart_lines_callback callback) {
    if (port < kUartPorts) uart::watchers[port].callback = callback;
}
