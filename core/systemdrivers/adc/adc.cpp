#include "core/systemdrivers/adc/adc.h"

#include <algorithm>
#include <string_view>

#include "platform/hw/registers.h"
#include "platform/hw/sensors.h"

namespace {

constexpr std::uint32_t kOnlyDevice = 0;

int get_input_properties(DalDeviceHandle*, const char* name, std::uint32_t length,
                         AdcInputProperties* properties) {
    if (name == nullptr || properties == nullptr) return kAdcNullPointer;
    const std::string_view wanted(name, std::find(name, name + length, '\0'));
    const auto input = std::ranges::find(hw::kAdcInputs, wanted, &hw::AdcInput::name);
    if (input == std::end(hw::kAdcInputs)) return kAdcNoSuchInput;
    *properties = {kOnlyDevice, static_cast<std::uint32_t>(input - hw::kAdcInputs)};
    return kDalOk;
}

int read(DalDeviceHandle*, const AdcInputProperties* properties, AdcResult* result) {
    if (properties == nullptr || result == nullptr) return kAdcNullPointer;
    if (properties->device != kOnlyDevice) return kAdcBadDevice;
    if (properties->channel >= std::size(hw::kAdcInputs)) return kAdcBadChannel;
    const std::uint32_t sample = hw::read32(hw::adc_sample(properties->channel));
    const auto value = static_cast<std::int32_t>(sample);
    *result = hw::kAdcInputs[properties->channel].is_voltage
                  ? AdcResult{kAdcValid, value / 1000, sample}
                  : AdcResult{kAdcValid, value, 0};
    return kDalOk;
}

DalDriverContext<1> driver;
extern const AdcInterface kInterface;
constexpr AdcInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>, .info = dal_info<kAdcVersion>},
    .get_input_properties = get_input_properties,
    .read = read,
};
constexpr std::uint32_t kIds[] = {kAdcId};

}  // namespace

const DalDriverInfo adc_driver = {kInterface.common.attach, 1, kIds};
