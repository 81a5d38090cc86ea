#include "m2m/m2mb/i2c/i2c.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "m2m/at/param/param.h"
#include "m2m/m2mb/device/device.h"
#include "m2m/m2mb/modem_at/modem_at.h"

namespace {

using m2mb::kDeviceError;

constexpr std::uint32_t kLongestAnswer = 32;
constexpr int kMostOpen = 128;  // a handle for every address would take the whole heap

struct I2c {
    std::uint16_t address;
    M2MB_I2C_CFG_T configuration;
    int descriptor;

    bool is_same(const I2c& other) const { return address == other.address; }
};

m2mb::Devices<I2c> g_devices;

using Command = char[256];

// Its length; 0: the handle is not open.
[[gnu::format(printf, 2, 0)]] std::uint32_t begin_command(Command& command, const char* format,
                                                          int handle, std::uint32_t length) {
    const Lock lock(g_devices.mutex());
    const I2c* i2c = g_devices.find(handle);
    if (i2c == nullptr) return 0;
    const M2MB_I2C_CFG_T& place = i2c->configuration;
    return std::snprintf(command, sizeof command, format, place.sda_pin, place.scl_pin,
                         i2c->address, place.register_id, int(length));
}

}  // namespace

int m2mb_i2c_open(const char* name) {
    if (!m2m_pcx_at_clnt()) return kDeviceError;
    I2c wanted{};
    wanted.address = static_cast<std::uint16_t>(
        m2mb::device_number(m2mb::name_behind(name, "/dev/I2C-", "/dev/i2c-"), UINT16_MAX));
    const Lock lock(g_devices.mutex());
    if (wanted.address == 0 || g_devices.count() == kMostOpen) return kDeviceError;
    const I2c* i2c = g_devices.open(wanted);
    return i2c != nullptr ? i2c->descriptor : kDeviceError;
}

int m2mb_i2c_close(int handle) {
    const Lock lock(g_devices.mutex());
    return g_devices.close(handle);
}

int m2mb_i2c_ioctl(int handle, std::uint32_t command, M2MB_I2C_CFG_T* configuration) {
    const Lock lock(g_devices.mutex());
    I2c* i2c = g_devices.find(handle);
    if (i2c == nullptr || configuration == nullptr) return kDeviceError;
    switch (command) {
        case M2MB_I2C_SET_CFG:
            i2c->configuration = *configuration;
            return m2mb::kDeviceOk;
        case M2MB_I2C_GET_CFG:
            *configuration = i2c->configuration;
            return m2mb::kDeviceOk;
        default:
            return kDeviceError;
    }
}

int m2mb_i2c_read(int handle, void* buffer, std::uint32_t length) {
    if (buffer == nullptr || length > INT32_MAX) return kDeviceError;
    Command command;
    if (begin_command(command, "at#i2crd=%d,%d,%x,%x,%d", handle, length) == 0) return kDeviceError;
    char answer[kLongestAnswer + 1] = "";
    if (m2m_pcx_at_send_cmd(command, answer, kLongestAnswer) != 0) return kDeviceError;

    const std::uint32_t usable = std::min<std::uint32_t>(2 * length, std::strlen(answer));
    answer[usable] = '\0';
    if (usable == 0 || usable % 2 != 0 || !at_param_is_hex(answer)) return kDeviceError;
    return static_cast<int>(at_hex_to_bytes(answer, static_cast<std::uint8_t*>(buffer)));
}

int m2mb_i2c_write(int handle, const void* data, std::uint32_t length) {
    Command command;
    const std::uint32_t used = begin_command(command, "at#i2cwr=%d,%d,%x,%x,%d,", handle, length);
    if (data == nullptr || used == 0) return kDeviceError;
    if (length > (sizeof command - 1 - used) / 2) return kDeviceError;
    at_bytes_to_hex(command + used, static_cast<const std::uint8_t*>(data), length);
    return m2m_pcx_at_send_cmd(command, nullptr, 0) == 0 ? static_cast<int>(length) : kDeviceError;
}
