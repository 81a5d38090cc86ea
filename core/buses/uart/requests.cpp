// The UART requests of customer modules.
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "core/buses/uart/dxi_uart.h"
#include "core/kernel/dxi/block.h"
#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

namespace {

using namespace dxi::arguments;

// A port that a module has opened. The driver works in a task of its own, where the module may have
// ended or given up its buffer, so it gets copies.
struct ModulePort {
    dxi_uart_handle handle = 0;  // 0: no module's
    std::uint32_t module = 0;
    dxi_uart_callback transmitted = nullptr;
    dxi_uart_callback received = nullptr;

    heap::Ptr<std::uint8_t> outgoing;
    void* transmit_argument = nullptr;
    heap::Ptr<std::uint8_t> incoming;
    void* target = nullptr;
    void* receive_argument = nullptr;
};
std::array<ModulePort, 2> ports;

constexpr std::uint32_t kLargestReceive = 4096;  // of one call, which ends with the first bytes

// Of a handle that a module holds.
ModulePort& port_of(dxi_uart_handle handle) {
    return *std::ranges::find(ports, handle, &ModulePort::handle);
}

void on_transmitted(std::uint32_t count, void* context) {
    auto& port = *static_cast<ModulePort*>(context);
    port.outgoing.reset();
    if (port.transmitted != nullptr) port.transmitted(count, port.transmit_argument);
}

void on_received(std::uint32_t count, void* context) {
    auto& port = *static_cast<ModulePort*>(context);
    const auto bytes = std::move(port.incoming);
    const bool copied = dxi_copy_to_module(port.module, port.target, bytes.get(), count);
    if (copied && port.received != nullptr) port.received(count, port.receive_argument);
}

heap::Ptr<std::uint8_t> buffer(std::uint32_t size) {
    // Parts of the firmware cannot do without the heap, so a module gets only so much of it.
    constexpr std::uint32_t kLargest = 1 << 20;
    if (size > kLargest) return nullptr;
    return heap::Ptr<std::uint8_t>(static_cast<std::uint8_t*>(heap::malloc(size)));
}

int open_port(dxi_uart_handle* handle, std::uint32_t number, const dxi_uart_config* given) {
    dxi_uart_config config = *given;
    if (!dxi_module_callable(&config.transmitted) || !dxi_module_callable(&config.received)) {
        return dxi::kFailed;
    }
    const dxi_uart_callback transmitted = std::exchange(config.transmitted, on_transmitted);
    const dxi_uart_callback received = std::exchange(config.received, on_received);
    const int result = dxi_UART_Open(handle, number, &config);
    if (result != 0) return result;
    ModulePort& port = ports[number];
    port.handle = *handle;
    port.module = dxi_calling_module();
    port.transmitted = transmitted;
    port.received = received;
    return 0;
}

int close_port(dxi_uart_handle handle) {
    // Moved out first: another module may open the port as soon as it is closed.
    const ModulePort until_closed = std::exchange(port_of(handle), {});
    return dxi_UART_Close(handle);
}

int transmit(dxi_uart_handle handle, const void* data, std::uint32_t length, void* argument) {
    ModulePort& port = port_of(handle);
    if (port.outgoing != nullptr) return dxi::kFailed;
    auto bytes = buffer(length);
    if (bytes == nullptr) return dxi::kFailed;
    std::memcpy(bytes.get(), data, length);
    const kernel::InterruptLock until_noted;  // the driver may be through at once
    const int result = dxi_UART_Transmit(handle, bytes.get(), length, &port);
    if (result != 0) return result;
    port.outgoing = std::move(bytes);
    port.transmit_argument = argument;
    return 0;
}

int receive(dxi_uart_handle handle, void* target, std::uint32_t room, void* argument) {
    ModulePort& port = port_of(handle);
    const std::uint32_t size = std::min(room, kLargestReceive);
    auto bytes = buffer(size);
    if (bytes == nullptr) return dxi::kFailed;
    const kernel::InterruptLock until_noted;  // bytes may be there already
    const int result = dxi_UART_Receive(handle, bytes.get(), size, &port);
    if (result != 0) return result;
    std::swap(port.incoming, bytes);  // only now does the driver leave the earlier one alone
    port.target = target;
    port.receive_argument = argument;
    return 0;
}

constexpr dxi::Owned kPorts{[](std::uint32_t handle) { close_port(handle); }};

constexpr dxi::Row kRows[] = {
    dxi::row<open_port>(kDxiUartOpen, opens(kPorts), value, in),
    dxi::row<close_port>(kDxiUartClose, closes(kPorts)),
    dxi::row<transmit>(kDxiUartTransmit, own(kPorts), reads(2), value, opaque),
    dxi::row<receive>(kDxiUartReceive, own(kPorts), writes(2), value, opaque),
    dxi::row<dxi_UART_Power_On>(kDxiUartPowerOn, own(kPorts)),
    dxi::row<dxi_UART_Power_Off>(kDxiUartPowerOff, own(kPorts)),
    dxi::row<dxi_UART_Get_Power_State>(kDxiUartGetPowerState, own(kPorts), out),
    dxi::row<dxi_UART_Ioctl>(kDxiUartIoctl, own(kPorts), value, out),
};
constexpr dxi::Block kBlock{.rows = kRows};

}  // namespace

const kron_dxi_handler dxi_uart_request = dxi::handler<kBlock>;
