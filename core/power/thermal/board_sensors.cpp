// The chip's own sensors, which interrupt, and the thermistors at the ADC, which are polled.
#include <algorithm>
#include <cstring>
#include <utility>

#include "core/power/thermal/common.h"
#include "core/power/thermal/sensors.h"
#include "core/systemdrivers/adc/adc.h"
#include "core/systemdrivers/tsens/tsens.h"

namespace thermal {
namespace {

// A device that is attached once for all its sensors.
struct Shared {
    // Only the first sensor attaches; the others find the handle set. The setup functions count a
    // user only once everything has succeeded.
    bool attach(std::uint32_t id, std::uint32_t version) {
        return handle != nullptr || DalSys_DeviceAttachEx(nullptr, id, version, &handle) == kDalOk;
    }
    void leave() {
        // The last user detaches. Clearing the handle lets a later `attach` start afresh.
        if (--users == 0) DalSys_DeviceDetach(std::exchange(handle, nullptr));
    }
    // Both fields start as zero, because the objects have static storage.
    DalDeviceHandle* handle;
    unsigned users;
} tsens, adc;

// Filled at setup and read later without a further check, so a channel in `kSensors` must be below
// 5 here and below 3 for the ADC inputs.
TsensRange ranges[5];          // by channel
AdcInputProperties inputs[3];  // likewise

template <typename... Arguments>
bool refuse(const char* format, Arguments... arguments) {
    // Returns false so that a setup function can log and fail in one statement.
    log(kError, format, arguments...);
    return false;
}

bool works(const sensor_info& sensor, const char* operation, int result) {
    return result == kDalOk || refuse("%s: %s error %d", sensor.name, operation, result);
}

// ---- The chip's

bool tsens_setup(const sensor_info& sensor) {
    if (!tsens.attach(kTsensId, kTsensVersion)) return refuse("FAILED to attach to TSENS DAL");
    std::uint32_t count;
    if (dal_call(tsens.handle, &TsensInterface::get_sensor_count, &count) != kDalOk) {
        return refuse("FAILED to get number of TSENS sensors");
    }
    // Checked before the channel serves as an index into `ranges`.
    if (sensor.channel >= count) return refuse("Invalid sensor number %d", sensor.channel);
    if (dal_call(tsens.handle, &TsensInterface::get_range, sensor.channel,
                 &ranges[sensor.channel]) != kDalOk) {
        return refuse("%s: can't get temp range", sensor.name);
    }
    ++tsens.users;
    return true;
}

std::optional<std::int32_t> tsens_read(const sensor_info& sensor) {
    std::int32_t degrees;
    const int result =
        dal_call(tsens.handle, &TsensInterface::get_temperature, sensor.channel, &degrees);
    if (!works(sensor, "get_temperature", result)) return {};
    // The sensor gives whole degrees; windows and readings are in thousandths.
    return degrees * 1000;
}

// Division truncates towards zero, so a negative remainder needs one more step down: -1500 gives
// -2, 1500 gives 1.
std::int32_t degrees_down(std::int32_t milli) { return milli / 1000 - (milli % 1000 < 0 ? 1 : 0); }
// The counterpart: 1500 gives 2, -1500 gives -1.
std::int32_t degrees_up(std::int32_t milli) { return milli / 1000 + (milli % 1000 > 0 ? 1 : 0); }

void reached(void* sensor, std::uint32_t, std::uint32_t, std::int32_t, std::uint32_t) {
    sensors_manager_wake(*static_cast<const sensor_info*>(sensor));
}

// An interrupt at a reading that is still inside the window would come again and again. So bounds
// are rounded outwards, and one that the sensor cannot reach is left out.
void tsens_update(const sensor_info& sensor, const Window& window) {
    const TsensRange& range = ranges[sensor.channel];
    // A missing bound becomes the extreme of the type, 2,147,484 degrees after rounding, which
    // lies beyond the range and so sets no threshold.
    const std::int32_t upper = degrees_up(window.high.value_or(INT32_MAX));
    const std::int32_t lower = degrees_down(window.low.value_or(INT32_MIN));
    const auto set = [&](std::uint32_t kind, std::int32_t degrees, bool is_reachable) {
        // `is_reachable` covers one side, the clamp the other: an upper bound below the range is
        // raised to `range.least`.
        degrees = is_reachable ? std::clamp(degrees, range.least, range.most) : kTsensNoThreshold;
        // The sensor travels as the callback's context, which is not const; `reached` turns it
        // back into a const one.
        works(sensor, "set_threshold",
              dal_call(tsens.handle, &TsensInterface::set_threshold, sensor.channel, kind, degrees,
                       reached, const_cast<sensor_info*>(&sensor)));
    };
    set(kTsensUpper, upper, upper <= range.most);
    set(kTsensLower, lower, lower >= range.least);
    // Only after both thresholds are set, so that no old one is enabled along with a new one.
    works(sensor, "enable_thresholds",
          dal_call(tsens.handle, &TsensInterface::enable_thresholds, sensor.channel));
}

// ---- The ADC's

bool adc_setup(const sensor_info& sensor) {
    if (!adc.attach(kAdcId, kAdcVersion)) return refuse("FAILED to attach to ADC DAL");
    // Looks the input up by the sensor's name, so the names of ADC sensors in `kSensors` must
    // match those the ADC knows. The result is kept for `adc_read`.
    if (dal_call(adc.handle, &AdcInterface::get_input_properties, sensor.name,
                 std::strlen(sensor.name), &inputs[sensor.channel]) != kDalOk) {
        return refuse("%s:FAILED to get channel propertiess", sensor.name);
    }
    ++adc.users;
    return true;
}

std::optional<std::int32_t> adc_read(const sensor_info& sensor) {
    AdcResult sample;
    const int result = dal_call(adc.handle, &AdcInterface::read, &inputs[sensor.channel], &sample);
    if (!works(sensor, "read", result)) return {};
    // A divisor of 0 yields 0 instead of a division by zero. The quotient is truncated: 37,500 by
    // 1000 gives 37.
    return sensor.divisor != 0 ? sample.physical / sensor.divisor : 0;
}

// The lambdas adapt `leave`, a member without a sensor parameter, to the driver's plain function
// pointer.
constexpr SensorDriver kTsens = {tsens_setup, [](const sensor_info&) { tsens.leave(); }, tsens_read,
                                 tsens_update};
// No update function: these sensors are polled and have no thresholds to set.
constexpr SensorDriver kAdc = {adc_setup, [](const sensor_info&) { adc.leave(); }, adc_read,
                               nullptr};

// The number after the driver is the channel, counted separately for each driver. The array is
// static because `tsens_update` passes addresses of its entries to the interrupt callback.
constexpr sensor_info kSensors[] = {
    {"tsens_tz_sensor0", &kTsens, 0}, {"tsens_tz_sensor1", &kTsens, 1},
    {"tsens_tz_sensor2", &kTsens, 2}, {"tsens_tz_sensor3", &kTsens, 3},
    {"tsens_tz_sensor4", &kTsens, 4}, {"PA_THERM", &kAdc, 0},
    {"PA_THERM1", &kAdc, 1},          {"XO_THERM", &kAdc, 2, 1000},
};

}  // namespace

void add_board_sensors() {
    for (const sensor_info& sensor : kSensors) {
        // A sensor that cannot be added is logged, and the rest are still tried.
        if (sensors_manager_add_sensor(sensor) != 0) {
            log(kError, "%s: Error adding %s", __func__, sensor.name);
        }
    }
}

}  // namespace thermal
