/*
 * Opens USB channels for the module and holds the configuration of each, callback included, on the
 * module's side. The address of a record allocated at opening serves as the handle in requests and
 * comes back with events, which is how `on_event` finds the callback. Changes of the configuration
 * or callback are stored first and then requested, and undone on refusal; the getters answer from
 * the record without a request. Closing frees the record, so its handle must not be used again.
 */
#include "m2m/m2mb/usb/usb.h"

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/usb/family/records.h"
#include "m2m/sdk/library/client.h"

namespace {

// The handle is its address. The callback stays here: the firmware only knows whether there is one.
struct Usb {
    // It lies inside the allocated record and stays registered until the close succeeds, so the
    // record cannot be moved or freed before.
    module::Listener listener;
    M2MB_USB_CFG_T config;
};

Usb* of(int handle) { return reinterpret_cast<Usb*>(handle); }

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    const M2MB_USB_CFG_T& config = reinterpret_cast<const Usb*>(handle)->config;
    // True from opening until a callback is set, as the record starts zeroed.
    if (config.callback == nullptr) return;
    config.callback(static_cast<int>(handle), event.event, event.data_size, event.data,
                    config.user_data);
}

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_USB, subfunction, request, ~0u).result;
}

int transfer(std::uint32_t subfunction, int handle, const void* buffer, std::uint32_t size) {
    return ask(subfunction, M2MB_USB_TRANSFER_T{0, 0, static_cast<std::uint32_t>(handle), size,
                                                const_cast<void*>(buffer)});
}

// Events may come before the answer does.
int configure(int handle, M2MB_USB_CFG_T wanted) {
    // The configuration came by value, so the request can point to `wanted` while the record
    // already holds the same content. An early event thus meets the new callback, and `before`
    // brings the old one back if the request fails.
    M2MB_USB_CFG_T& config = of(handle)->config;
    const M2MB_USB_CFG_T before = config;
    config = wanted;
    const int result = ask(
        M2MB_USB_IOCTL,
        M2MB_USB_IOCTL_T{0, 0, static_cast<std::uint32_t>(handle), M2MB_USB_SET_CFG, 0, &wanted});
    if (result != m2mb::kDeviceOk) config = before;
    return result;
}

template <typename Value>
int store(std::uint32_t address, Value value) {
    // The type of the value decides how much is written: the whole configuration for
    // M2MB_USB_GET_CFG, a single pointer for the other two getters. The caller's address must have
    // room for that.
    if (address == 0) return m2mb::kDeviceError;
    *reinterpret_cast<Value*>(address) = value;
    return m2mb::kDeviceOk;
}

}  // namespace

int m2mb_usb_open(const char* path, std::uint32_t context) {
    auto* usb = static_cast<Usb*>(m2mb_os_calloc(sizeof(Usb)));
    if (usb == nullptr) return m2mb::kDeviceError;
    const auto handle = reinterpret_cast<std::uint32_t>(usb);
    if (ask(M2MB_USB_OPEN, M2MB_USB_OPEN_T{0, 0, handle, 0, path, context, 0}) ==
        m2mb::kDeviceError) {
        // The listener is registered only after a successful opening, so here there is nothing to
        // take back but the memory.
        m2mb_os_free(usb);
        return m2mb::kDeviceError;
    }
    usb->listener = {on_event, handle, nullptr};
    module::listen(usb->listener);
    return static_cast<int>(handle);
}

int m2mb_usb_close(int handle) {
    if (ask(M2MB_USB_CLOSE, module::about(of(handle))) != m2mb::kDeviceOk)
        return m2mb::kDeviceError;
    // The listener is part of the record, so it has to be gone before the memory is. A refused
    // close returns above and keeps both.
    module::ignore(of(handle)->listener);
    m2mb_os_free(of(handle));
    return m2mb::kDeviceOk;
}

int m2mb_usb_ioctl(int handle, std::uint32_t request, std::uint32_t argument) {
    if (handle == m2mb::kDeviceError || handle == 0) return m2mb::kDeviceError;
    M2MB_USB_CFG_T& config = of(handle)->config;
    switch (request) {
        case M2MB_USB_SET_CFG:
            if (argument == 0) return m2mb::kDeviceError;
            return configure(handle, *reinterpret_cast<const M2MB_USB_CFG_T*>(argument));
        case M2MB_USB_SET_CALLBACK:
            // The request takes a whole configuration, so the new callback is joined with the
            // present user data. Null is accepted, and turns the delivery of events off.
            return configure(handle,
                             {reinterpret_cast<M2MB_USB_CALLBACK>(argument), config.user_data});
        case M2MB_USB_SET_USER_DATA:
            // The record alone changes, and the next event reads it there.
            config.user_data = reinterpret_cast<void*>(argument);
            return m2mb::kDeviceOk;
        case M2MB_USB_GET_CFG:
            return store(argument, config);
        case M2MB_USB_GET_CALLBACK:
            return store(argument, config.callback);
        case M2MB_USB_GET_USER_DATA:
            return store(argument, config.user_data);
        // Unknown requests end here, unlike in `m2mb_uart_ioctl`, which passes them on.
        default:
            return m2mb::kDeviceError;
    }
}

int m2mb_usb_read(int handle, void* buffer, std::uint32_t size) {
    return transfer(M2MB_USB_READ, handle, buffer, size);
}

int m2mb_usb_write(int handle, const void* data, std::uint32_t size) {
    return transfer(M2MB_USB_WRITE, handle, data, size);
}
