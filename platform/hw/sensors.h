// What the board measures: the inputs of the ADC, and the chip's temperature sensors.
#pragma once

#include <cstdint>

namespace hw {

// ---- The ADC. Each input has a word with its newest sample.

struct AdcInput {
    const char* name;
    bool is_voltage;  // in microvolts; else the sample is what the input measures, in its own unit
    std::int32_t at_start;
};
inline constexpr AdcInput kAdcInputs[] = {
    {"VBATT", true, 3'800'000},
    {"BATT_ID", false, 100'000},     // ohms
    {"PA_THERM", false, 25'000},     // thousandths of a degree
    {"PA_THERM1", false, 25'000},    // likewise
    {"XO_THERM", false, 25'000'000}  // millionths
};

constexpr std::uint32_t adc_sample(std::uint32_t input) { return 0x019A0000 + 4 * input; }

void adc_set(std::uint32_t input, std::int32_t sample);

// ---- The temperature sensors, in whole degrees Celsius

inline constexpr std::uint32_t kTemperatureSensors = 5;
inline constexpr std::int32_t kColdest = -40;
inline constexpr std::int32_t kHottest = 125;

constexpr std::uint32_t temperature_sensor(std::uint32_t sensor) {
    return 0x019A1000 + 0x10 * sensor;
}
enum TemperatureWord : std::uint32_t {
    kTemperatureNow = 0x0,  // read only
    kTemperatureLower = 0x4,
    kTemperatureUpper = 0x8,
    kTemperatureStatus = 0xC,  // read only
};
inline constexpr std::uint32_t kSensorIsEnabled = 1 << 0;
inline constexpr std::uint32_t kSensorHasReading = 1 << 1;

// A level: it is up while a sensor is at or beyond one of its two limits.
inline constexpr unsigned kTemperatureLine = 216;

void temperature_set(std::uint32_t sensor, std::int32_t degrees);

}  // namespace hw
