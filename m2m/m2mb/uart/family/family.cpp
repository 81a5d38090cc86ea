#include "m2m/m2mb/uart/family/family.h"

#include "core/kernel/module/module.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/uart/family/records.h"
#include "m2m/m2mb/uart/uart.h"

namespace {

void forward(int handle, std::uint32_t event, std::uint16_t size, void* parameter, void* client) {
    m2mb_rm_event(M2MB_FAMILY_UART, static_cast<std::uint32_t>(handle), event, size, parameter,
                  client);
}

int open(const M2MB_UART_OPEN_T& request, M2MB_RM_CLIENT_T* client) {
    const int uart = m2mb_uart_open(request.path, request.context);
    if (uart == -1) return -1;
    const auto internal = static_cast<std::uint32_t>(uart);
    // Another task of the module may have closed one at this address and not yet forgotten it.
    m2mb_rm_handle_remove(client, M2MB_FAMILY_UART, M2MB_RM_BY_INTERNAL, internal);
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_UART, internal, request.handle) == 1) return uart;
    m2mb_uart_close(uart);
    return -1;
}

int close(int uart, std::uint32_t handle, M2MB_RM_CLIENT_T* client) {
    const int result = m2mb_uart_close(uart);
    if (result == 0) {
        m2mb_rm_handle_remove(client, M2MB_FAMILY_UART, M2MB_RM_BY_USER, handle);
    }
    return result;
}

// The module's callback stays in the module: its library gets the events.
int set_callback(int uart, bool wanted, M2MB_RM_CLIENT_T* client) {
    const auto word = [&](auto address) {
        return wanted ? reinterpret_cast<std::uint32_t>(address) : 0;
    };
    if (m2mb_uart_ioctl(uart, M2MB_UART_SET_USER_DATA, word(client)) != 0) return -1;
    return m2mb_uart_ioctl(uart, M2MB_UART_SET_CALLBACK, word(forward));
}

std::int32_t set_configuration(int uart, const void* address, M2MB_RM_CLIENT_T* client,
                               int& result) {
    M2MB_UART_CFG_T wanted;
    if (kron_copy_from_user(&wanted, sizeof wanted, address, sizeof wanted) != 0) {
        return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    }
    const bool has_callback = wanted.callback != nullptr;
    wanted.callback = has_callback ? forward : nullptr;
    wanted.user_data = has_callback ? client : nullptr;
    result = m2mb_uart_ioctl(uart, M2MB_UART_SET_CFG, reinterpret_cast<std::uint32_t>(&wanted));
    return M2MB_RESULT_SUCCESS;
}

std::int32_t get(int uart, const M2MB_UART_IOCTL_T& request, int& result) {
    M2MB_UART_CFG_T out{};
    result = m2mb_uart_ioctl(uart, request.request, reinterpret_cast<std::uint32_t>(&out));
    if (result != 0) return M2MB_RESULT_SUCCESS;
    out.callback = nullptr;
    out.user_data = nullptr;
    const std::uint32_t size =
        request.request == M2MB_UART_GET_CFG ? sizeof out : sizeof(std::uint32_t);
    return kron_copy_to_user(request.address, size, &out, size) == 0
               ? M2MB_RESULT_SUCCESS
               : M2MB_REQIND_ERROR_INVALID_PARAMETER;
}

std::int32_t control(int uart, const M2MB_UART_IOCTL_T& request, M2MB_RM_CLIENT_T* client,
                     int& result) {
    if (request.request > M2MB_UART_SET_CALLBACK) return M2MB_REQIND_NOT_SERVED;
    if (request.request == M2MB_UART_SET_CFG) {
        return set_configuration(uart, request.address, client, result);
    }
    if (request.request % 2 != 0) {
        if (request.address != nullptr) return get(uart, request, result);
        result = -1;
        return M2MB_RESULT_SUCCESS;
    }
    result = request.request == M2MB_UART_SET_CALLBACK
                 ? set_callback(uart, request.value != 0, client)
                 : m2mb_uart_ioctl(uart, request.request, request.value);
    return M2MB_RESULT_SUCCESS;
}

std::int32_t m2mb_uart_dispatcher_req_priv(std::uint32_t subfunction, void* request, void* response,
                                           M2MB_RM_CLIENT_T* client) {
    if (subfunction > M2MB_UART_WRITE) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    int& result = static_cast<M2MB_RESPONSE_T*>(response)->result;
    if (subfunction == M2MB_UART_OPEN) {
        result = open(*static_cast<const M2MB_UART_OPEN_T*>(request), client);
        return M2MB_RESULT_SUCCESS;
    }
    const std::uint32_t handle = static_cast<const M2MB_REQUEST_T*>(request)->handle;
    const int uart =
        static_cast<int>(m2mb_rm_handle_get(client, M2MB_FAMILY_UART, M2MB_RM_TO_INTERNAL, handle));
    const auto& transfer = *static_cast<const M2MB_UART_TRANSFER_T*>(request);
    switch (subfunction) {
        case M2MB_UART_CLOSE:
            result = close(uart, handle, client);
            return M2MB_RESULT_SUCCESS;
        case M2MB_UART_IOCTL:
            return control(uart, *static_cast<const M2MB_UART_IOCTL_T*>(request), client, result);
        case M2MB_UART_READ:
            result = m2mb_uart_read(uart, transfer.buffer, transfer.length);
            return M2MB_RESULT_SUCCESS;
        default:
            result = m2mb_uart_write(uart, transfer.buffer, transfer.length);
            return M2MB_RESULT_SUCCESS;
    }
}

constexpr std::uint16_t kSizes[] = {24, 8, 24, 16, 16};
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_UART_OPEN, offsetof(M2MB_UART_OPEN_T, path), M2MB_RM_TEXT},
    {M2MB_UART_READ, offsetof(M2MB_UART_TRANSFER_T, buffer), M2MB_RM_WRITE,
     m2mb_rm_size_in(offsetof(M2MB_UART_TRANSFER_T, length))},
    {M2MB_UART_WRITE, offsetof(M2MB_UART_TRANSFER_T, buffer), M2MB_RM_READ,
     m2mb_rm_size_in(offsetof(M2MB_UART_TRANSFER_T, length))},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .pointers = kPointers,
    .dispatch = m2mb_uart_dispatcher_req_priv,
    .release = [](std::uint32_t uart) { m2mb_uart_close(static_cast<int>(uart)); },
};

}  // namespace

void m2mb_uart_register() { m2mb_rm_register_family(M2MB_FAMILY_UART, kFamily); }
