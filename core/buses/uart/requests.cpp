// The UART requests of customer modules.
#include <algorithm>
#include <array>
#include <iterator>

#include "core/buses/uart/dxi_uart.h"
#include "core/kernel/dxi/module_access.h"

namespace {

constexpr std::uint32_t kFirstRequest = 66436;

// A module reaches the ports that modules opened, not those of the firmware.
std::array<dxi_uart_handle, 2> opened;

bool is_opened(dxi_uart_handle handle) {
    return handle != 0 && std::ranges::find(opened, handle) != opened.end();
}

template <typename T>
bool copy_from(std::uint32_t address, T& out) {
    if (!dxi_module_may_use(address, sizeof out, false)) return false;
    out = *reinterpret_cast<const T*>(address);
    return true;
}

std::uint32_t word(dxi_uart_callback function) { return reinterpret_cast<std::uint32_t>(function); }

bool make_callable(dxi_uart_callback& function) {
    std::uint32_t address = word(function);
    if (!dxi_module_callable(&address)) return false;
    function = reinterpret_cast<dxi_uart_callback>(address);
    return true;
}

using Words = const std::uint32_t (&)[4];

std::int32_t open(Words words) {
    dxi_uart_config config;
    if (!dxi_module_may_use(words[0], sizeof(dxi_uart_handle), true) ||
        !copy_from(words[2], config) || !make_callable(config.transmitted) ||
        !make_callable(config.received)) {
        return -1;
    }
    dxi_uart_handle handle;
    const int result = dxi_UART_Open(&handle, words[1], &config);
    if (result != 0) return result;
    opened[words[1]] = handle;
    *reinterpret_cast<dxi_uart_handle*>(words[0]) = handle;
    return 0;
}

std::int32_t close(Words words) {
    std::ranges::replace(opened, words[0], 0u);
    return dxi_UART_Close(words[0]);
}

std::int32_t transmit(Words words) {
    if (!dxi_module_may_use(words[1], words[2], false)) return -1;
    return dxi_UART_Transmit(words[0], reinterpret_cast<const void*>(words[1]), words[2],
                             reinterpret_cast<void*>(words[3]));
}

std::int32_t receive(Words words) {
    if (!dxi_module_may_use(words[1], words[2], true)) return -1;
    return dxi_UART_Receive(words[0], reinterpret_cast<void*>(words[1]), words[2],
                            reinterpret_cast<void*>(words[3]));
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
    if (kRequests[row] != open && !is_opened(p0)) return -1;
    return kRequests[row]({p0, p1, w0, w1});
}
