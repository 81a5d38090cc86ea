#include "m2m/m2mb/uart/settings.h"

#include <iterator>
#include <span>

namespace uart_family {
namespace {

constexpr std::uint32_t kNotForService = 0xFFFFFFFF;

struct Setting {
    std::uint32_t (*get)(const M2MB_UART_CFG_T& config);
    void (*set)(M2MB_UART_CFG_T& config, std::uint32_t value);
    std::uint32_t least = 0;
    std::uint32_t most = 0xFFFFFFFF;
    std::uint32_t command = kNotForService;

    bool allows(std::uint32_t value) const { return value >= least && value <= most; }
};

template <auto Member>
constexpr Setting setting(std::uint32_t least, std::uint32_t most,
                          std::uint32_t command = kNotForService) {
    return {
        [](const M2MB_UART_CFG_T& config) { return std::uint32_t(config.*Member); },
        [](M2MB_UART_CFG_T& config, std::uint32_t value) {
            config.*Member = std::remove_cvref_t<decltype(config.*Member)>(value);
        },
        least,
        most,
        command,
    };
}

using Config = M2MB_UART_CFG_T;

// In the order of the requests. Those for the service come first, in the order in which a whole
// configuration is set.
constexpr Setting kSettings[] = {
    setting<&Config::baud_rate>(1, 0xFFFFFFFF, DXI_UART_SET_BAUD_RATE),
    setting<&Config::flow_control>(0, 1, DXI_UART_SET_FLOW_CONTROL),
    setting<&Config::format_1>(0, 3, DXI_UART_SET_FORMAT_1),
    setting<&Config::format_2>(0, 3, DXI_UART_SET_FORMAT_2),
    setting<&Config::format_3>(0, 3, DXI_UART_SET_FORMAT_3),
    setting<&Config::loopback>(0, 0xFF, DXI_UART_SET_LOOPBACK),
    setting<&Config::write_timeout>(0, 0xFFFF),
    setting<&Config::read_timeout>(0, 0xFFFF),
    setting<&Config::callback>(0, 0xFFFFFFFF),
    setting<&Config::user_data>(0, 0xFFFFFFFF),
};
constexpr std::span kServiceSettings(kSettings, 6);

bool apply(const Device& device, const Setting& setting, const Config& config) {
    std::uint32_t value = setting.get(config);
    return dxi_UART_Ioctl(device.port(), setting.command, &value) == 0;
}

// What was set before a refusal is set back.
int set_all(Device& device, const Config& config) {
    for (const Setting& setting : kServiceSettings) {
        if (!setting.allows(setting.get(config))) return -1;
    }
    const Config before = device.read_config();
    for (std::size_t done = 0; done < kServiceSettings.size(); ++done) {
        if (apply(device, kServiceSettings[done], config)) continue;
        while (done-- > 0) apply(device, kServiceSettings[done], before);
        return -1;
    }
    device.config() = config;
    return 0;
}

int set_one(Device& device, const Setting& setting, std::uint32_t value) {
    if (!setting.allows(value)) return -1;
    if (setting.command != kNotForService &&
        dxi_UART_Ioctl(device.port(), setting.command, &value) != 0) {
        return -1;
    }
    setting.set(device.config(), value);
    return 0;
}

}  // namespace

int change_or_tell(Device& device, std::uint32_t request, std::uint32_t argument) {
    if (request == M2MB_UART_SET_CFG || request == M2MB_UART_GET_CFG) {
        auto* config = reinterpret_cast<Config*>(argument);
        if (config == nullptr) return -1;
        if (request == M2MB_UART_SET_CFG) return set_all(device, *config);
        *config = device.read_config();
        return 0;
    }
    const std::uint32_t index = request / 2 - 1;
    if (index >= std::size(kSettings)) return -1;
    const Setting& setting = kSettings[index];
    const bool sets = request % 2 == 0;
    if (sets) return set_one(device, setting, argument);
    auto* out = reinterpret_cast<std::uint32_t*>(argument);
    if (out == nullptr) return -1;
    *out = setting.get(device.read_config());
    return 0;
}

}  // namespace uart_family
