/*
 * Opens serial ports for the module and keeps beside each the callback and user data that its
 * events need. Opening allocates a record whose address is the handle, tells the firmware of it
 * and registers a listener. From then on events come in through the listener and go to the stored
 * callback, while reads, writes and settings go out as requests that carry the handle. After a
 * successful close the handle is dead, since its memory has been freed.
 */
#include "m2m/m2mb/uart/uart.h"

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/uart/family/records.h"
#include "m2m/sdk/library/client.h"

namespace {

// The handle is its address. The callback stays here: the firmware only knows whether there is one.
struct Uart {
    // Registered from open to close, so the record has to stay where it is in between.
    module::Listener listener;
    M2MB_UART_CALLBACK callback;
    void* user_data;
};

Uart* of(int handle) { return reinterpret_cast<Uart*>(handle); }

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    const auto* uart = reinterpret_cast<const Uart*>(handle);
    // A port has no callback right after opening, and its events are dropped until one is set.
    if (uart->callback == nullptr) return;
    uart->callback(static_cast<int>(handle), event.event, event.data_size, event.data,
                   uart->user_data);
}

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_UART, subfunction, request, ~0u).result;
}

int control(int handle, std::uint32_t request, void* address, std::uint32_t value) {
    return ask(M2MB_UART_IOCTL, M2MB_UART_IOCTL_T{0, 0, static_cast<std::uint32_t>(handle), request,
                                                  0, address, value});
}

int transfer(std::uint32_t subfunction, int handle, const void* buffer, std::uint32_t size) {
    return ask(subfunction, M2MB_UART_TRANSFER_T{0, 0, static_cast<std::uint32_t>(handle), size,
                                                 const_cast<void*>(buffer)});
}

// Events may come before the answer does.
template <typename Set>
int set_callback(Uart& uart, M2MB_UART_CALLBACK callback, void* user_data, Set set) {
    // The new pair is in place before the request goes out, so an early event already finds the
    // new callback. A refusal puts back these two fields only: the listener is in use meanwhile
    // and must not be overwritten with an older copy.
    const Uart before = uart;
    uart.callback = callback;
    uart.user_data = user_data;
    const int result = set();
    if (result != 0) {
        uart.callback = before.callback;
        uart.user_data = before.user_data;
    }
    return result;
}

int get(std::uint32_t* out, const void* address) {
    if (out == nullptr) return m2mb::kDeviceError;
    *out = reinterpret_cast<std::uint32_t>(address);
    return 0;
}

}  // namespace

int m2mb_uart_open(const char* path, std::uint32_t context) {
    // The memory comes zeroed, so the callback starts as null, which `on_event` tests for.
    auto* uart = static_cast<Uart*>(m2mb_os_calloc(sizeof(Uart)));
    if (uart == nullptr) return m2mb::kDeviceError;
    const auto handle = reinterpret_cast<std::uint32_t>(uart);
    if (ask(M2MB_UART_OPEN, M2MB_UART_OPEN_T{0, 0, handle, 0, path, context, 0}) == -1) {
        // Nothing listens yet, so the memory is all there is to give back.
        m2mb_os_free(uart);
        return m2mb::kDeviceError;
    }
    uart->listener = {on_event, handle, nullptr};
    module::listen(uart->listener);
    return static_cast<int>(handle);
}

int m2mb_uart_close(int handle) {
    // A refused close leaves the record and its listener as they were. After a successful one the
    // listener goes before the memory that holds it; the other order would leave a registered
    // listener in freed memory.
    if (ask(M2MB_UART_CLOSE, module::about(of(handle))) != 0) return m2mb::kDeviceError;
    module::ignore(of(handle)->listener);
    m2mb_os_free(of(handle));
    return 0;
}

int m2mb_uart_ioctl(int handle, std::uint32_t request, std::uint32_t argument) {
    if (handle == -1 || handle == 0) return m2mb::kDeviceError;
    Uart& uart = *of(handle);
    auto* address = reinterpret_cast<void*>(argument);
    auto* out = reinterpret_cast<std::uint32_t*>(argument);
    auto* configuration = static_cast<M2MB_UART_CFG_T*>(address);
    switch (request) {
        case M2MB_UART_SET_CFG:
            if (configuration == nullptr) return m2mb::kDeviceError;
            return set_callback(uart, configuration->callback, configuration->user_data,
                                [=] { return control(handle, request, address, 0); });
        case M2MB_UART_GET_CFG: {
            const int result = control(handle, request, address, 0);
            if (result != 0) return result;
            // The callback and user data live in the record, so they are written over whatever the
            // request has left in these two fields.
            configuration->callback = uart.callback;
            configuration->user_data = uart.user_data;
            return 0;
        }
        case M2MB_UART_SET_CALLBACK:
            // The user data stay as they are. The request carries no address, just 1 for a
            // callback and 0 for null.
            return set_callback(uart, reinterpret_cast<M2MB_UART_CALLBACK>(argument),
                                uart.user_data,
                                [=] { return control(handle, request, nullptr, argument != 0); });
        case M2MB_UART_GET_CALLBACK:
            return get(out, reinterpret_cast<const void*>(uart.callback));
        case M2MB_UART_SET_USER_DATA:
            // This needs no request: the next event reads the new value from the record.
            uart.user_data = address;
            return 0;
        case M2MB_UART_GET_USER_DATA:
            return get(out, uart.user_data);
        default:
            return control(handle, request, address, argument);
    }
}

int m2mb_uart_read(int handle, void* buffer, std::uint32_t size) {
    return transfer(M2MB_UART_READ, handle, buffer, size);
}

int m2mb_uart_write(int handle, const void* data, std::uint32_t size) {
    return transfer(M2MB_UART_WRITE, handle, data, size);
}
