#include "core/systemdrivers/pm/battery/battery.h"

#include <algorithm>
#include <string_view>

#include "core/kernel/mutexes.h"
#include "core/systemdrivers/adc/adc.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/pm/battery/bus.h"
#include "platform/hw/pmic.h"

namespace {

enum Register : std::uint8_t {
    kProbe = 0x00,
    kFirstSetting = 0x06,
    kSecondSetting = 0x09,
    kCommand = 0x30,
    kInputStatus = 0x38,
    kChargeStatus = 0x39,
    kVoltageStatus = 0x3C,
    kFaultStatus = 0x3D,
    kThermalStatus = 0x3E,
};

constexpr std::int32_t kEmptyMv = 3200;
constexpr std::int32_t kFullMv = 4200;
constexpr std::int32_t kOverVoltageMv = 4400;
constexpr std::int32_t kLeastIdOhms = 6375;  // of the battery that the charger knows
constexpr std::int32_t kMostIdOhms = 8625;
constexpr std::uint8_t kModelThatReadsHigh = 36;
constexpr std::uint32_t kFamilyWithoutThermalState = 99;
constexpr int kDxiFailed = -1;

struct {
    kron_mutex_t mutex;
    DalDeviceHandle* adc;
    bool initialised, present, charging_enabled;
    // What was read last.
    std::int32_t millivolts;
    std::uint8_t percent, charger, input, fault, thermal;
} g;

int read_adc(std::string_view name, AdcResult* sample) {
    if (g.adc == nullptr && DalSys_DeviceAttachEx(nullptr, kAdcId, kAdcVersion, &g.adc) != kDalOk) {
        return kPmUtilsNoAdc;
    }
    AdcInputProperties input;
    if (dal_call(g.adc, &AdcInterface::get_input_properties, name.data(), name.size(), &input) !=
        kDalOk) {
        return kPmUtilsBadInput;
    }
    if (dal_call(g.adc, &AdcInterface::read, &input, sample) != kDalOk) return kPmUtilsAdcFailed;
    return sample->status == kAdcValid ? kPmUtilsOk : kPmUtilsBadInput;
}

int set_bits(Register number, std::uint8_t bits) {
    std::uint8_t value;
    if (const int failure = pm_utils_i2c_read_reg(number, &value)) return failure;
    return pm_utils_i2c_write_reg(number, value | bits);
}

int configure() {
    if (const int failure = set_bits(kCommand, 0x80)) return failure;
    AdcResult id;
    if (read_adc("BATT_ID", &id) == kPmUtilsOk && id.physical >= kLeastIdOhms &&
        id.physical <= kMostIdOhms) {
        if (const int failure = set_bits(kCommand, 0x02)) return failure;
    }
    if (const int failure = set_bits(kFirstSetting, 0x03)) return failure;
    if (const int failure = set_bits(kSecondSetting, 0x20)) return failure;

    std::uint8_t status;
    if (const int failure = pm_utils_i2c_read_reg(kChargeStatus, &status)) return failure;
    g.charging_enabled = (status & 0x10) == 0;
    return kPmUtilsOk;
}

// `measure` runs with the bus open and leaves its value in `last`.
template <typename Measure>
int query(std::uint8_t* out, const std::uint8_t& last, Measure measure) {
    const Lock lock(g.mutex);
    if (const int failure = pm_utils_charger_init()) return failure;
    if (out == nullptr) return kPmUtilsNullOutput;
    if (!g.present) return kPmUtilsNoCharger;
    if (const int failure = pm_utils_i2c_open()) return failure;
    const int result = measure();
    const int closed = pm_utils_i2c_close();
    if (result != kPmUtilsOk) return result;
    *out = last;
    return closed;
}

template <typename Decode>
int read_state(Register number, std::uint8_t& state, Decode decode) {
    std::uint8_t value;
    if (const int failure = pm_utils_i2c_read_reg(number, &value)) return failure;
    state = decode(value);
    return kPmUtilsOk;
}

int measure_battery() {
    AdcResult sample;
    if (const int failure = read_adc("VBATT", &sample)) return failure;
    std::int32_t millivolts = sample.microvolts / 1000;

    std::uint8_t model = 0;
    pm_comm_read_byte(hw::kPmicSlave, hw::kPmicModel, &model);
    if (model == kModelThatReadsHigh) {
        std::uint8_t status;
        if (const int failure = pm_utils_i2c_read_reg(kVoltageStatus, &status)) return failure;
        if ((status & 0x04) != 0) millivolts -= (millivolts - 2500) / 50 + 265;
    }
    g.millivolts = millivolts;
    g.percent = (std::clamp(millivolts, kEmptyMv, kFullMv) - kEmptyMv) * 100 / (kFullMv - kEmptyMv);
    return kPmUtilsOk;
}

std::uint8_t charger_state(std::uint8_t status) {
    switch (status & 0x54) {
        case 0x40:
            return 0;
        case 0x04:
            return 1;
        case 0x10:
            return 2;
        default:
            return 3;
    }
}

std::uint8_t input_state(std::uint8_t status) {
    const bool first = (status & 0x11) != 0;
    const bool second = (status & 0x44) != 0;
    if (first == second) return 2;
    return first ? 0 : 1;
}

std::uint8_t thermal_state(std::uint8_t status) {
    const std::uint8_t zone = status & 0x0F;
    if (zone == 1) return 0;
    return zone == 2 || zone == 3 ? 1 : 2;
}

int measure_thermal() {
    std::uint32_t family;
    if (!chip_info_read(&ChipInfoInterface::family, &family)) {
        g.thermal = 3;
        return kPmUtilsOk;
    }
    if (family == kFamilyWithoutThermalState) return kPmUtilsNoThermalState;
    return read_state(kThermalStatus, g.thermal, thermal_state);
}

}  // namespace

void pm_utils_init() { kron_pimutex_init(&g.mutex); }

int pm_utils_charger_init() {
    const Lock lock(g.mutex);
    if (g.initialised) return kPmUtilsOk;
    if (const int failure = pm_utils_i2c_open()) return failure;
    std::uint8_t any;
    g.present = pm_utils_i2c_read_reg(kProbe, &any) == kPmUtilsOk;
    const int configured = g.present ? configure() : kPmUtilsOk;
    const int closed = pm_utils_i2c_close();
    g.initialised = true;
    return configured != kPmUtilsOk ? configured : closed;
}

int pm_utils_get_battery_percent(std::uint8_t* percent) {
    return query(percent, g.percent, measure_battery);
}

int pm_utils_get_charger_state(std::uint8_t* state) {
    return query(state, g.charger,
                 [] { return read_state(kChargeStatus, g.charger, charger_state); });
}

int pm_utils_get_input_state(std::uint8_t* state) {
    return query(state, g.input, [] { return read_state(kInputStatus, g.input, input_state); });
}

int pm_utils_get_zero_state(std::uint8_t* state) {
    return query(state, 0, [] { return kPmUtilsOk; });
}

int pm_utils_get_fault_flag(std::uint8_t* fault) {
    const auto has_fault = [](std::uint8_t status) { return (status & 0x06) != 0; };
    return query(fault, g.fault, [&] { return read_state(kFaultStatus, g.fault, has_fault); });
}

int pm_utils_get_thermal_state(std::uint8_t* state) {
    return query(state, g.thermal, measure_thermal);
}

int dxi_pm_battery_level(std::uint8_t* percent) {
    const int result = pm_utils_get_battery_percent(percent);
    if (result == kPmUtilsNoCharger) return kDxiPmNoBattery;
    return result == kPmUtilsOk ? 0 : kDxiFailed;
}

int dxi_pm_status57(std::uint8_t* status) {
    const Lock lock(g.mutex);
    const int result = pm_utils_get_battery_percent(status);
    if (result == kPmUtilsNoCharger) {
        *status = kBatteryMissing;
    } else if (result != kPmUtilsOk) {
        return kDxiFailed;
    } else if (g.millivolts < kEmptyMv) {
        *status = kBatteryLowVoltage;
    } else {
        *status = g.millivolts > kOverVoltageMv ? kBatteryOverVoltage : kBatteryGood;
    }
    return 0;
}
