// The UART requests of customer modules.
#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <utility>

#include "core/buses/uart/dxi_uart.h"
#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint32_t kFirstRequest = 66436;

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

// By handle; null when the calling module did not open it.
ModulePort* find(dxi_uart_handle handle) {
    const std::uint32_t module = dxi_calling_module();
    const auto found = std::ranges::find_if(ports, [=](const ModulePort& port) {
        return port.handle != 0 && port.handle == handle && port.module == module;
    });
    return found != ports.end() ? &*found : nullptr;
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

std::int32_t close(ModulePort& port) {
    const std::int32_t result = dxi_UART_Close(port.handle);
    port = {};
    return result;
}

void close_all_of(std::uint32_t module) {
    for (ModulePort& port : ports) {
        if (port.handle != 0 && port.module == module) close(port);
    }
}

template <typename T>
bool copy_from(std::uint32_t address, T& out) {
    if (!dxi_module_may_use(address, sizeof out, false)) return false;
    out = *reinterpret_cast<const T*>(address);
    return true;
}

bool make_callable(dxi_uart_callback& function) {
    auto address = reinterpret_cast<std::uint32_t>(function);
    if (!dxi_module_callable(&address)) return false;
    function = reinterpret_cast<dxi_uart_callback>(address);
    return true;
}

using Words = const std::uint32_t (&)[4];

std::int32_t open(Words words) {
    [[maybe_unused]] static const bool told = (dxi_on_module_end(close_all_of), true);
    dxi_uart_config config;
    if (!dxi_module_may_use(words[0], sizeof(dxi_uart_handle), true) ||
        !copy_from(words[2], config) || !make_callable(config.transmitted) ||
        !make_callable(config.received)) {
        return -1;
    }
    const dxi_uart_callback transmitted = std::exchange(config.transmitted, on_transmitted);
    const dxi_uart_callback received = std::exchange(config.received, on_received);
    dxi_uart_handle handle;
    const int result = dxi_UART_Open(&handle, words[1], &config);
    if (result != 0) return result;
    ModulePort& port = ports[words[1]];
    port.handle = handle;
    port.module = dxi_calling_module();
    port.transmitted = transmitted;
    port.received = received;
    *reinterpret_cast<dxi_uart_handle*>(words[0]) = handle;
    return 0;
}

std::int32_t close(Words words) { return close(*find(words[0])); }

std::int32_t transmit(Words words) {
    ModulePort& port = *find(words[0]);
    if (port.outgoing != nullptr || !dxi_module_may_use(words[1], words[2], false)) return -1;
    auto bytes = buffer(words[2]);
    if (bytes == nullptr) return -1;
    std::memcpy(bytes.get(), reinterpret_cast<const void*>(words[1]), words[2]);
    const kernel::InterruptLock until_noted;  // the driver may be through at once
    const int result = dxi_UART_Transmit(words[0], bytes.get(), words[2], &port);
    if (result != 0) return result;
    port.outgoing = std::move(bytes);
    port.transmit_argument = reinterpret_cast<void*>(words[3]);
    return 0;
}

std::int32_t receive(Words words) {
    ModulePort& port = *find(words[0]);
    if (!dxi_module_may_use(words[1], words[2], true)) return -1;
    const std::uint32_t size = std::min(words[2], kLargestReceive);
    auto bytes = buffer(size);
    if (bytes == nullptr) return -1;
    const kernel::InterruptLock until_noted;  // bytes may be there already
    const int result = dxi_UART_Receive(words[0], bytes.get(), size, &port);
    if (result != 0) return result;
    std::swap(port.incoming, bytes);  // only now does the driver leave the earlier one alone
    port.target = reinterpret_cast<void*>(words[1]);
    port.receive_argument = reinterpret_cast<void*>(words[3]);
    return 0;
}

std::int32_t power_state(Words words) {
    if (!dxi_module_may_use(words[1], sizeof(std::uint32_t), true)) return -1;
    return dxi_UART_Get_Power_State(words[0], reinterpret_cast<std::uint32_t*>(words[1]));
}

std::int32_t control(Words words) {
    if (!dxi_module_may_use(words[2], sizeof(std::uint32_t), true)) return -1;
    return dxi_UART_Ioctl(words[0], words[1], reinterpret_cast<std::uint32_t*>(words[2]));
}

constexpr std::int32_t (*kRequests[])(Words) = {
    open,
    close,
    transmit,
    receive,
    [](Words words) -> std::int32_t { return dxi_UART_Power_On(words[0]); },
    [](Words words) -> std::int32_t { return dxi_UART_Power_Off(words[0]); },
    power_state,
    control,
};

}  // namespace

std::int32_t dxi_uart_request(std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                              std::uint32_t w0, std::uint32_t w1, std::uint32_t, std::uint32_t,
                              std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                              std::uint32_t, std::uint32_t) {
    const std::uint32_t row = id - kFirstRequest;
    if (row >= std::size(kRequests)) return -1;
    if (kRequests[row] != open && find(p0) == nullptr) return -1;
    return kRequests[row]({p0, p1, w0, w1});
}
