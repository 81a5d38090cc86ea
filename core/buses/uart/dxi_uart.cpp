// The road through the calls of dxi_uart.h. One deferred routine a port moves the bytes and calls
// back.
#include "core/buses/uart/dxi_uart.h"

#include <array>
#include <utility>

#include "core/buses/dsr/routine.h"
#include "core/buses/uart/port.h"
#include "platform/hw/uart/uart.h"
#include "platform/kernel/kernel.h"

namespace {

using uart::Port;

constexpr std::uint32_t kCallPorts = 2;  // not the module debugger's
constexpr std::uint32_t kPortBits = 8;   // of a handle; above them the number of the opening

// A transmit advances next and left with each part; a receive ends with its first bytes and sets
// only moved. The default value means that nothing is under way.
struct Transfer {
    std::uint8_t* next = nullptr;
    std::uint32_t left = 0;
    std::uint32_t moved = 0;
    void* argument = nullptr;
    bool active = false;
};

// One for each port, used again by every opening. The number of the opening outlives a close, so
// that the next handle differs from the last.
struct Session {
    Port* port = nullptr;  // null: closed
    std::uint32_t opening = 0;
    bool powered = false;
    dxi_uart_callback transmitted = nullptr;
    dxi_uart_callback received = nullptr;
    Transfer transmit;
    Transfer receive;

    DsrRoutine routine;

    dxi_uart_handle handle(std::uint32_t number) const { return opening << kPortBits | number; }
};
std::array<Session, kCallPorts> sessions;

Session* find(dxi_uart_handle handle) {
    const std::uint32_t number = handle & ((1u << kPortBits) - 1);
    if (number >= kCallPorts) return nullptr;
    Session& session = sessions[number];
    // The whole handle is compared: with opening 3 on port 1 the handle is 3 << 8 | 1 = 0x301, and
    // the older 0x201 is refused.
    return session.port != nullptr && session.handle(number) == handle ? &session : nullptr;
}
Session* find_powered(dxi_uart_handle handle) {
    Session* session = find(handle);
    return session != nullptr && session->powered ? session : nullptr;
}

void finish(Transfer& transfer, dxi_uart_callback callback) {
    // Emptied before the callback runs: the callback may start the next transfer in the same
    // place, which must neither be refused as active nor be wiped afterwards.
    const Transfer done = std::exchange(transfer, {});
    if (callback != nullptr) callback(done.moved, done.argument);
}

// The port may take only a part: if it takes 4 of 10 bytes, next moves by 4, left is 6 and moved
// is 4. The rest goes when a change of the port requests the routine again, and the callback waits
// until left is 0.
void send(Session& session) {
    Transfer& transmit = session.transmit;
    if (!session.powered || !transmit.active) return;
    const auto count =
        static_cast<std::uint32_t>(session.port->write({transmit.next, transmit.left}));
    transmit.next += count;
    transmit.left -= count;
    transmit.moved += count;
    if (transmit.left == 0) finish(transmit, session.transmitted);
}

void receive(Session& session) {
    Transfer& receive = session.receive;
    if (!session.powered || !receive.active) return;
    // One read is enough to finish, however few bytes came. With none the receive stays active,
    // and the port has asked for an interrupt.
    receive.moved = static_cast<std::uint32_t>(session.port->read({receive.next, receive.left}));
    if (receive.moved != 0) finish(receive, session.received);
}

// Callbacks may start the next transfer, close the port and wait.
void move_bytes(void* context, std::uint32_t) {
    auto& session = *static_cast<Session*>(context);
    // The callback of the transmit may close the port, so receive looks at the power afresh.
    send(session);
    receive(session);
}

dxi_uart_handle begin(Session& session, Port& port, const dxi_uart_config& config) {
    session.port = &port;
    // Runs from 1 to 0xFFFF and then from 1 again: 0xFFFF % 0xFFFF + 1 = 1. As it is never 0 and
    // fills only 16 bits above the port's 8, no handle is 0 or -1.
    session.opening = session.opening % 0xFFFF + 1;
    session.transmitted = config.transmitted;
    session.received = config.received;
    return session.handle(port.number());
}

void end_transfers(Session& session) {
    session.transmit = session.receive = {};
    session.powered = false;
}

bool is_on_or_off(std::uint32_t value) { return value <= 1; }

// The steps that can refuse come before the switches, so a refused configuration changes neither
// flow control nor loopback.
bool apply(Port& port, const dxi_uart_config& config) {
    if (!is_on_or_off(config.flow_control) || !is_on_or_off(config.loopback)) return false;
    for (std::uint32_t i = 0; i < 3; ++i) {
        if (!port.set_format(i, config.format[i])) return false;
    }
    if (!port.set_rate(config.baud_rate)) return false;
    port.set_flow_control(config.flow_control != 0);
    port.set_loopback(config.loopback != 0);
    return true;
}

// Once a level is known it never becomes unknown again, as negative ones are left out.
struct {
    std::int32_t level = -1;
    dxi_uart_level_query query = nullptr;
} functional;

}  // namespace

int dxi_UART_Open(dxi_uart_handle* out, std::uint32_t number, const dxi_uart_config* config) {
    if (out == nullptr || config == nullptr || number >= kCallPorts) return -1;
    Port* port = uart::port_of(number);
    if (port == nullptr) return -1;
    Session& session = sessions[number];
    // Claimed before it is configured, so that an open port keeps the settings of its owner. The
    // callback captures nothing and finds the session by the port's number.
    if (!port->claim([](Port& changed) { sessions[changed.number()].routine.request(); })) {
        return DXI_UART_ALREADY_OPEN;
    }
    if (!apply(*port, *config) || !session.routine.create(move_bytes, &session)) {
        port->release();
        return -1;
    }
    *out = begin(session, *port, *config);
    return 0;
}

int dxi_UART_Close(dxi_uart_handle handle) {
    Session* session = find(handle);
    if (session == nullptr) return -1;
    end_transfers(*session);
    // The session is closed before the port is released and can be claimed anew.
    std::exchange(session->port, nullptr)->release();
    return 0;
}

int dxi_uart_take_over(dxi_uart_handle from, dxi_uart_handle* out, const dxi_uart_config* config) {
    Session* session = find(from);
    if (session == nullptr) return -1;
    // Comes before the configuration is tried, so power and transfers are gone even if it is
    // refused. The port is not released, so a claim by others fails throughout; on success the new
    // opening makes the old handle invalid.
    end_transfers(*session);
    if (!apply(*session->port, *config)) return -1;
    *out = begin(*session, *session->port, *config);
    return 0;
}

int dxi_UART_Transmit(dxi_uart_handle handle, const void* buffer, std::uint32_t length,
                      void* argument) {
    Session* session = find_powered(handle);
    if (session == nullptr || buffer == nullptr || length == 0) return -1;
    if (session->transmit.active) return -1;
    auto* bytes = static_cast<std::uint8_t*>(const_cast<void*>(buffer));
    session->transmit = {bytes, length, 0, argument, true};
    session->routine.request();
    return 0;
}

int dxi_UART_Receive(dxi_uart_handle handle, void* buffer, std::uint32_t size, void* argument) {
    Session* session = find_powered(handle);
    if (session == nullptr || buffer == nullptr || size == 0) return -1;
    session->receive = {static_cast<std::uint8_t*>(buffer), size, 0, argument, true};
    session->routine.request();
    return 0;
}

int dxi_UART_Power_On(dxi_uart_handle handle) {
    Session* session = find(handle);
    if (session == nullptr) return -1;
    session->powered = true;
    // Transfers that were halted by a power off are still there and need a run of the routine to
    // go on.
    session->routine.request();
    return 0;
}

int dxi_UART_Power_Off(dxi_uart_handle handle) {
    Session* session = find(handle);
    if (session == nullptr) return -1;
    session->powered = false;
    return 0;
}

int dxi_UART_Get_Power_State(dxi_uart_handle handle, std::uint32_t* on) {
    const Session* session = find(handle);
    if (session == nullptr || on == nullptr) return -1;
    *on = session->powered;
    return 0;
}

int dxi_UART_Ioctl(dxi_uart_handle handle, std::uint32_t command, std::uint32_t* argument) {
    const Session* session = find_powered(handle);
    if (session == nullptr || argument == nullptr) return -1;
    Port& port = *session->port;
    switch (command) {
        case DXI_UART_SET_FLOW_CONTROL:
            if (!is_on_or_off(*argument)) return -1;
            port.set_flow_control(*argument != 0);
            return 0;
        case DXI_UART_SET_BAUD_RATE:
            return port.set_rate(*argument) ? 0 : -1;
        case DXI_UART_GET_FLOW_CONTROL:
            *argument = port.settings().flow_control;
            return 0;
        case DXI_UART_GET_BAUD_RATE:
            *argument = port.settings().rate;
            return 0;
        case DXI_UART_SET_FORMAT_1:
        case DXI_UART_SET_FORMAT_2:
        case DXI_UART_SET_FORMAT_3:
            // Command 5 gives 5 - 4 = 1, the index of the second format.
            return port.set_format(command - DXI_UART_SET_FORMAT_1, *argument) ? 0 : -1;
        case DXI_UART_SET_LOOPBACK:
            if (!is_on_or_off(*argument)) return -1;
            port.set_loopback(*argument != 0);
            return 0;
        case DXI_UART_IS_TRANSMITTING:
            *argument = session->transmit.active;
            return 0;
        case DXI_UART_GET_CTS:
            *argument = (uart_get_lines(port.number()) & UART_CTS) != 0;
            return 0;
        case DXI_UART_GET_DEVICE:
            *argument = port.number();
            return 0;
        default:
            return -1;
    }
}

std::uint32_t dxi_uart_cancel_transmit(dxi_uart_handle handle) {
    Session* session = find(handle);
    // Works without power too. After 4 of 10 bytes the answer is 4, and the emptied transfer lets
    // a new transmit start.
    return session != nullptr ? std::exchange(session->transmit, {}).moved : 0;
}

int dxi_UART_Get_Op_Mode(dxi_uart_handle handle, std::uint32_t* level) {
    if (find(handle) == nullptr || level == nullptr) return -1;
    // The answer goes the way of a change, which drops a negative level; hence the second look
    // below.
    if (functional.level < 0 && functional.query != nullptr) {
        std::uint32_t now, dtr;
        if (functional.query(&now, &dtr) == 0) dxi_uart_level_changed(std::int32_t(now), dtr);
    }
    if (functional.level < 0) return -1;
    *level = static_cast<std::uint32_t>(functional.level);
    return 0;
}

void dxi_uart_level_changed(std::int32_t level, std::uint32_t) {
    if (level >= 0) functional.level = level;
}
void dxi_uart_set_level_query(dxi_uart_level_query query) { functional.query = query; }
