/*
 * Turns calls that name a port by number into calls on its serial::Port. Every call but
 * HW_ASC_Init works on an open port only. The calls put bytes into a port's queues, take them out
 * or change its settings; the port's own routine exchanges the bytes with the device. A failure
 * comes back as a negative number, or as 0 from HW_ASC_GetDevHandle.
 */
#include "m2m/serial/hw_asc.h"

#include "m2m/serial/lines.h"
#include "m2m/serial/port.h"

namespace {

using serial::Line;
using serial::Port;

constexpr std::uint32_t kFirstChannel = 10;
constexpr std::uint32_t kLastChannel = 13;

// Null both for a number without a port and for a port that is not open, so callers need one test
// for the two.
Port* find_open(std::uint32_t number) {
    Port* port = serial::find_port(number);
    return port != nullptr && port->is_open() ? port : nullptr;
}

// Runs the action at once, in the caller's task. Its result is lost, so a call whose action can
// fail, such as HW_ASC_SetFlowControl, does not go through here.
template <class Action>
int on_port(std::uint32_t number, Action action) {
    Port* port = find_open(number);
    if (port == nullptr) return -1;
    action(*port);
    return 0;
}

int send(std::uint32_t number, const void* data, std::uint32_t length, bool report) {
    Port* port = find_open(number);
    // Null data passes only with length 0, when there is nothing to read through it.
    if (port == nullptr || (data == nullptr && length != 0)) return -1;
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    return static_cast<int>(port->send({bytes, length}, report));
}

}  // namespace

int HW_ASC_Init(std::uint32_t number) {
    // The channels get 0 without a Port behind them. The look-up knows 1 to 4 only, so every other
    // call for 10 to 13 fails.
    if (number >= kFirstChannel && number <= kLastChannel) return 0;
    // Not find_open: at the first call the port is still closed.
    Port* port = serial::find_port(number);
    return port != nullptr && port->open() ? 0 : -1;
}

int HW_ASC_Tx(std::uint32_t port, const void* data, std::uint32_t length) {
    return send(port, data, length, false);
}

int HW_ASC_Write(std::uint32_t port, const void* data, std::uint32_t length) {
    const int count = send(port, data, length, true);
    // A count of 0 is no failure: the queue was full, or the length was 0.
    return count < 0 ? -2 : count;
}

int HW_ASC_TxFreeSpace(std::uint32_t number) {
    const Port* port = find_open(number);
    // Room in the queue alone. Up to 4096 bytes that the port has taken out for the device no
    // longer count, so 8192 does not mean that everything has left.
    return port == nullptr ? -1 : static_cast<int>(port->room());
}

int HW_ASC_TxFlush(std::uint32_t number) {
    return on_port(number, [](Port& port) { port.discard(); });
}

int HW_ASC_TxSuspend(std::uint32_t number) {
    return on_port(number, [](Port& port) { port.suspend(true); });
}

int HW_ASC_TxResume(std::uint32_t number) {
    return on_port(number, [](Port& port) { port.suspend(false); });
}

int HW_ASC_TxIsSuspended(std::uint32_t number, std::uint32_t* suspended) {
    if (suspended == nullptr) return -1;
    return on_port(number, [=](const Port& port) { *suspended = port.suspended(); });
}

int HW_ASC_Rx(std::uint32_t number, void* buffer, std::uint32_t maximum) {
    Port* port = find_open(number);
    if (port == nullptr || (buffer == nullptr && maximum != 0)) return -1;
    return static_cast<int>(port->receive({static_cast<std::uint8_t*>(buffer), maximum}));
}

int HW_ASC_RxPending(std::uint32_t number) {
    const Port* port = find_open(number);
    return port == nullptr ? -1 : static_cast<int>(port->waiting());
}

int HW_ASC_Rx_Resume(std::uint32_t number) {
    return on_port(number, [](Port& port) { port.resume(); });
}

int HW_ASC_SetRxCallback(std::uint32_t number, hw_asc_callback callback) {
    return on_port(number, [=](Port& port) { port.set_callback(callback); });
}

int HW_ASC_SetRxEventChar(std::uint32_t number, std::uint32_t mode, std::uint8_t character) {
    return on_port(number, [=](Port& port) { port.set_event_character(mode != 0, character); });
}

int HW_ASC_SetFlowControl(std::uint32_t number, std::uint8_t, std::uint8_t, std::uint32_t mode,
                          std::uint32_t) {
    Port* port = find_open(number);
    return port != nullptr && port->set_flow(mode) ? 0 : -1;
}

int HW_ASC_GetConfig(std::uint32_t number, hw_asc_config* config) {
    if (config == nullptr) return -1;
    return on_port(number, [=](const Port& port) { *config = port.config(); });
}

int HW_ASC_SetMode(std::uint32_t number, std::uint32_t online) {
    return on_port(number, [=](Port& port) { port.set_online(online != 0); });
}

int HW_ASC_SetPrompt(std::uint32_t number, std::uint32_t open) {
    return on_port(number, [=](Port& port) { port.set_prompt(open != 0); });
}

int HW_ASC_SetLineState(std::uint32_t number, std::uint32_t dsr, std::uint32_t cts,
                        std::uint32_t cd, std::uint32_t ri) {
    // The lines are driven by number, without the Port, so the test for an open port has to stand
    // here.
    if (find_open(number) == nullptr) return -1;
    const struct {
        Line line;
        std::uint32_t state;
    } kStates[] = {{Line::kDsr, dsr}, {Line::kCts, cts}, {Line::kCd, cd}, {Line::kRi, ri}};
    for (const auto& one : kStates) {
        // With dsr 1, cts 0, cd 9 and ri 1, DSR and RI go on, CTS goes off and CD stays as it is.
        if (one.state <= 1) serial::drive_line(number, one.line, one.state == 1);
    }
    return 0;
}

int HW_ASC_GetDtr(std::uint32_t number) {
    return find_open(number) == nullptr ? -1 : serial::dtr_is_on(number);
}

int HW_ASC_HasHungUp(std::uint32_t number) {
    const Port* port = find_open(number);
    return port == nullptr ? -1 : port->has_hung_up();
}

int HW_ASC_Ioctl(std::uint32_t number, std::uint32_t request, std::uint32_t count,
                 std::uint32_t* value) {
    Port* port = find_open(number);
    if (port == nullptr || count != 1 || value == nullptr) return -1;
    // The driver takes its other requests through the same entry, among them the one that sets the
    // callback. A user who reached that one would cut the port off from its events.
    if (request < HW_ASC_SET_POWER || request > HW_ASC_GET_CTS) return -1;
    const bool sets = request == HW_ASC_SET_POWER;
    // The driver gets one 32-bit argument: the new power state itself, or the address for its
    // answer. The cast needs pointers of 32 bits.
    if (!port->ioctl(request, sets ? *value : reinterpret_cast<std::uint32_t>(value))) return -1;
    if (sets) port->look_again();  // what was refused without power
    return 0;
}

std::uint32_t HW_ASC_GetDevHandle(std::uint32_t number) {
    const Port* port = find_open(number);
    return port == nullptr ? 0 : port->device_handle();
}
