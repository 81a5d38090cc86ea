#include "m2m/m2mb/uart/uart.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <new>
#include <string_view>
#include <utility>

#include "core/kernel/mutexes.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/uart/device.h"
#include "m2m/m2mb/uart/settings.h"
#include "m2m/serial/tal_io.h"

TRACE_SOURCE("m2mb_uart", TC_UART);

namespace {

using uart_family::changing;
using uart_family::Device;
using uart_family::kDevices;

std::array<Device*, kDevices> in_use;
std::array<Device*, kDevices> lenders;
int modem_line = -1;  // none told yet

Device* find(int handle) {
    auto* device = reinterpret_cast<Device*>(handle);
    return device != nullptr && std::ranges::find(in_use, device) != in_use.end() ? device
                                                                                  : nullptr;
}

int handle_of(const Device* device) { return reinterpret_cast<int>(device); }

int traced(const char* call, int line, int result) {
    TRACE(DEBUG, "%s@%d: return %d", call, line, result);
    return result;
}

// The device's number; `kDevices` for a path of another kind.
std::uint32_t parse(std::string_view path) {
    constexpr std::string_view kPrefixes[] = {"/dev/tty", "/dev/TTY"};
    for (const std::string_view prefix : kPrefixes) {
        if (!path.starts_with(prefix)) continue;
        const char* end = path.data() + path.size();
        std::uint32_t number = 0;
        const auto [stop, error] = std::from_chars(path.data() + prefix.size(), end, number);
        return error == std::errc::result_out_of_range ? kDevices : number;
    }
    return kDevices;
}

// ---- Opening and closing

Device* make_device(std::uint32_t index, std::uint32_t context) {
    void* block = m2mb_os_malloc(sizeof(Device));
    return block == nullptr ? nullptr : new (block) Device(index, context);
}

void destroy(Device* device) {
    device->~Device();
    m2mb_os_free(device);
}

// Takes the port from the device that holds it. Nothing that it sends is cut off.
bool borrow(Device& borrower, Device* lender) {
    const std::uint32_t index = borrower.index();
    TRACE(DEBUG, "_uart_open >>  open fail _uart_get_list_handle handle= %d index= %u",
          handle_of(lender), unsigned(index));
    if (lender == nullptr || !lender->is_lendable() || lenders[index] != nullptr) return false;
    std::uint32_t transmitting = 1;
    dxi_UART_Ioctl(lender->port(), DXI_UART_IS_TRANSMITTING, &transmitting);
    // No kernel call may come before the port is handed over: the end of a write that began there
    // would never be told.
    int status = -1;
    if (transmitting == 0) {
        lender->read_config();
        status = borrower.start(lender);
        if (status != 0) lender->start();
    }
    TRACE(DEBUG, "_uart_open create a backup >> is_tx_in_progress= %u ", unsigned(transmitting));
    if (status != 0) return false;
    lenders[index] = lender;
    TRACE(DEBUG, "_uart_open >>  backup  dev_id= %u uart_handle_backup[dev_id]= %d index=%u",
          unsigned(index), handle_of(lender), unsigned(index));
    return true;
}

bool start(Device& device) {
    const int status = device.start();
    if (status != DXI_UART_ALREADY_OPEN) return status == 0;
    return borrow(device, in_use[device.index()]);
}

int open(std::uint32_t index, std::uint32_t context) {
    TRACE(DEBUG, "_uart_open dev_id= %u ", unsigned(index));
    Device* device = make_device(index, context);
    if (device == nullptr) return m2mb::kDeviceError;
    if (!start(*device)) {
        destroy(device);
        return m2mb::kDeviceError;
    }
    in_use[index] = device;
    return handle_of(device);
}

// The lender, if there is one, has the port again.
int close(Device* device) {
    const std::uint32_t index = device->index();
    Device* lender = std::exchange(lenders[index], nullptr);
    TRACE(DEBUG, "m2mb_uart_close dev_id= %u uart_handle_backup[dev_id]= %d", unsigned(index),
          handle_of(lender));
    in_use[index] = lender;
    if (lender == nullptr) {
        device->stop();
        destroy(device);
        TRACE(DEBUG, "m2mb_uart_close >>  NO backup >> dxi_UART_Power_Off");
        TRACE(DEBUG, "m2mb_uart_close >>  remove list if no more item inside ");
        return m2mb::kDeviceOk;
    }
    TRACE(DEBUG, "m2mb_uart_close >>  restore  backup >> m2mb_getIndexHandleList");
    dxi_UART_Power_Off(device->port());
    lender->take_unread(*device);
    const int status = lender->start(device);
    destroy(device);
    if (status != 0) return m2mb::kDeviceError;
    TRACE(DEBUG, "m2mb_uart_close >>  restoring success ");
    return m2mb::kDeviceOk;
}

// ---- The line that the modem tells of

void on_modem_line(std::uint32_t, std::uint32_t value, std::uint32_t) {
    modem_line = static_cast<int>(value);
    auto byte = static_cast<std::uint8_t>(value);
    if (in_use[0] != nullptr) in_use[0]->tell(M2MB_UART_MODEM_LINE, sizeof byte, &byte);
}

// ---- Requests for the state of the port

int switch_power(Device& device, bool on) {
    const Device::Watch watch(device);
    const dxi_uart_handle port = device.port();
    TRACE(DEBUG, "%s@%d: switching %s UART...", __func__, __LINE__, on ? "on" : "off");
    const int result = on ? dxi_UART_Power_On(port) : dxi_UART_Power_Off(port);
    if (result != 0) return m2mb::kDeviceError;
    if (on && !watch.is_closed()) device.listen();
    TRACE(DEBUG, "%s@%d: SUCCESS", __func__, __LINE__);
    return m2mb::kDeviceOk;
}

int get_state(const Device& device, std::uint32_t request, std::uint32_t* out) {
    switch (request) {
        case M2MB_UART_GET_POWER:
            return dxi_UART_Get_Power_State(device.port(), out);
        case M2MB_UART_GET_LEVEL:
            return dxi_UART_Get_Op_Mode(device.port(), out);
        case M2MB_UART_GET_CTS:
            return dxi_UART_Ioctl(device.port(), DXI_UART_GET_CTS, out);
        case M2MB_UART_GET_MODEM_LINE:
            if (modem_line == -1) return m2mb::kDeviceError;
            *out = modem_line == 0;
            return m2mb::kDeviceOk;
        case M2MB_UART_GET_SERVICE:
            *out = device.port();
            return m2mb::kDeviceOk;
        default:
            return m2mb::kDeviceError;
    }
}

int control(Device& device, std::uint32_t request, std::uint32_t argument) {
    if (request == M2MB_UART_SET_POWER) return switch_power(device, argument != 0);
    if (request > M2MB_UART_SET_POWER) {
        auto* out = reinterpret_cast<std::uint32_t*>(argument);
        return out == nullptr ? m2mb::kDeviceError : get_state(device, request, out);
    }
    const Device::Watch watch(device);
    const bool had_callback = device.config().callback != nullptr;
    const int result = [&] {
        const Lock lock(changing);
        return watch.is_closed() ? m2mb::kDeviceError
                                 : uart_family::change_or_tell(device, request, argument);
    }();
    if (!had_callback && !watch.is_closed() && device.config().callback != nullptr) {
        device.tell_waiting();
    }
    return result;
}

}  // namespace

void m2mb_uart_init() {
    static constexpr tal_io_driver kSerialLayer = {
        .prefix = "/dev/tty",
        .open = m2mb_uart_open,
        .close = m2mb_uart_close,
        .ioctl = m2mb_uart_ioctl,
        .read = m2mb_uart_read,
        .write = m2mb_uart_write,
        .set_callback = M2MB_UART_SET_CALLBACK,
        .set_user_data = M2MB_UART_SET_USER_DATA,
        .get_device = M2MB_UART_GET_SERVICE,
        .set_flow = M2MB_UART_SET_FLOW_CONTROL,
        .received = M2MB_UART_RECEIVED,
        .transmitted = M2MB_UART_TRANSMITTED,
    };
    static constexpr M2MB_TRACE_DEVICES_T kTrace = {m2mb_uart_open, m2mb_uart_close,
                                                    m2mb_uart_write};
    kron_pimutex_init(&changing);
    TalIoRegister(&kSerialLayer);
    m2mb_trace_register_devices(TC_UART, &kTrace);
}

int m2mb_uart_open(const char* path, std::uint32_t context) {
    const Lock lock(changing);
    const std::uint32_t index = path != nullptr ? parse(path) : kDevices;
    const int handle = index < kDevices ? open(index, context) : m2mb::kDeviceError;
    if (handle != m2mb::kDeviceError && index == 0)
        m2m_pcx_at_cb_register(M2M_PCX_AT_DTR, on_modem_line);
    return traced(__func__, __LINE__, handle);
}

int m2mb_uart_close(int handle) {
    const Lock lock(changing);
    Device* device = find(handle);
    TRACE(DEBUG, "m2mb_uart_close fd= %d handle = %d", handle, handle_of(device));
    if (device == nullptr) {
        TRACE(WARNING, "m2mb_uart_close >>  ERRORR fd or handle ");
        return traced(__func__, __LINE__, m2mb::kDeviceError);
    }
    return traced(__func__, __LINE__, close(device));
}

int m2mb_uart_ioctl(int handle, std::uint32_t request, std::uint32_t argument) {
    Device* device = find(handle);
    return traced(__func__, __LINE__,
                  device == nullptr ? m2mb::kDeviceError : control(*device, request, argument));
}

int m2mb_uart_read(int handle, void* buffer, std::uint32_t size) {
    Device* device = find(handle);
    if (device == nullptr || buffer == nullptr) {
        return traced(__func__, __LINE__, m2mb::kDeviceError);
    }
    if (size == 0) return traced(__func__, __LINE__, 0);
    return traced(__func__, __LINE__, device->read({static_cast<std::uint8_t*>(buffer), size}));
}

int m2mb_uart_write(int handle, const void* data, std::uint32_t size) {
    TRACE(DEBUG, "m2mb_uart_write fd= %d buf=%d", handle, reinterpret_cast<int>(data));
    Device* device = find(handle);
    if (device == nullptr || data == nullptr) return traced(__func__, __LINE__, m2mb::kDeviceError);
    if (size == 0) return traced(__func__, __LINE__, 0);
    return traced(__func__, __LINE__,
                  device->write({static_cast<const std::uint8_t*>(data), size}));
}
