/*
 * Serves two register blocks, ADC samples and temperature sensors, from arrays that adc_set() and
 * temperature_set() fill from outside. Each change of a temperature or write to the sensor block
 * works out the shared interrupt line anew. claim_sensors() puts both devices at their addresses.
 */
#include "platform/hw/sensors.h"

#include <algorithm>
#include <array>
#include <optional>

#include "platform/hw/board.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/registers.h"

namespace hw {
namespace {

// An input without a value here reads as its at_start from kAdcInputs.
std::array<std::optional<std::int32_t>, std::size(kAdcInputs)> samples;

class Adc : public Device {
  public:
    std::uint32_t read(std::uint32_t offset) override {
        return samples[offset / 4].value_or(kAdcInputs[offset / 4].at_start);
    }
    void write(std::uint32_t, std::uint32_t) override {}
};

struct Sensor {
    std::int32_t degrees = 25;
    // The extreme limits keep a sensor quiet until somebody writes real ones.
    std::int32_t lower = INT32_MIN;
    std::int32_t upper = INT32_MAX;

    bool is_beyond() const { return degrees <= lower || degrees >= upper; }
};
std::array<Sensor, kTemperatureSensors> sensors;

// Looks at all sensors, because they share the line: one that returns to its range mustn't lower
// it while another is still beyond a limit.
void settle_line() {
    if (std::ranges::any_of(sensors, &Sensor::is_beyond)) {
        interrupt_raise(kTemperatureLine);
    } else {
        interrupt_lower(kTemperatureLine);
    }
}

class Sensors : public Device {
  public:
    static constexpr std::uint32_t kStride = temperature_sensor(1) - temperature_sensor(0);

    std::uint32_t read(std::uint32_t offset) override {
        const Sensor& sensor = sensors[offset / kStride];
        const std::int32_t words[] = {sensor.degrees, sensor.lower, sensor.upper,
                                      kSensorIsEnabled | kSensorHasReading};
        // With a stride of 0x10, offset 0x24 is sensor 2, word 1, its lower limit.
        return words[offset % kStride / 4];
    }

    void write(std::uint32_t offset, std::uint32_t value) override {
        Sensor& sensor = sensors[offset / kStride];
        if (offset % kStride == kTemperatureLower) sensor.lower = value;
        if (offset % kStride == kTemperatureUpper) sensor.upper = value;
        // A new limit can raise or lower the line without any change of temperature.
        settle_line();
    }
};

}  // namespace

void claim_sensors() {
    static Adc adc;
    static Sensors temperatures;
    claim(adc_sample(0), 4 * samples.size(), adc);
    claim(temperature_sensor(0), Sensors::kStride * sensors.size(), temperatures);
}

// at() throws for an input that doesn't exist, before anything is stored.
void adc_set(std::uint32_t input, std::int32_t sample) { samples.at(input) = sample; }

void temperature_set(std::uint32_t sensor, std::int32_t degrees) {
    sensors.at(sensor).degrees = degrees;
    settle_line();
}

}  // namespace hw
