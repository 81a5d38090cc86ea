#include "core/systemdrivers/tsens/tsens.h"

#include <algorithm>
#include <span>
#include <utility>

#include "core/kernel/dxi/module_access.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "platform/hw/registers.h"
#include "platform/hw/sensors.h"
#include "platform/kernel/kernel.h"

namespace {

struct Threshold {
    std::int32_t degrees = kTsensNoThreshold;
    dxi_TSENS_Callback callback = nullptr;
    void* data = nullptr;
};

struct Watch {
    bool is_enabled = false;
    Threshold thresholds[2];  // by kind

    bool waits(std::uint32_t kind) const {
        return is_enabled && thresholds[kind].degrees != kTsensNoThreshold;
    }
};

// The interrupt uses these, so threads change them with interrupts masked.
struct Place {
    DalDeviceHandle* client = nullptr;  // null: free
    std::uint32_t module = 0;
    Watch sensors[hw::kTemperatureSensors];
};
Place g_places[3];

DalDeviceHandle* g_controller;

Place* place_of(DalDeviceHandle* client) {
    const auto found = std::ranges::find(g_places, client, &Place::client);
    return found != std::end(g_places) ? found : nullptr;
}

std::int32_t temperature(std::uint32_t sensor) {
    return hw::read32(hw::temperature_sensor(sensor) + hw::kTemperatureNow);
}

// The sensor has one pair of limits: the nearest of all clients.
void program(std::uint32_t sensor) {
    std::int32_t lower = INT32_MIN, upper = INT32_MAX;
    for (const Place& place : g_places) {
        const Watch& watch = place.sensors[sensor];
        if (watch.waits(kTsensLower))
            lower = std::max(lower, watch.thresholds[kTsensLower].degrees);
        if (watch.waits(kTsensUpper))
            upper = std::min(upper, watch.thresholds[kTsensUpper].degrees);
    }
    hw::write32(hw::temperature_sensor(sensor) + hw::kTemperatureLower, lower);
    hw::write32(hw::temperature_sensor(sensor) + hw::kTemperatureUpper, upper);
}

void fire_if_reached(Place& place, std::uint32_t sensor, std::uint32_t kind) {
    Threshold& threshold = place.sensors[sensor].thresholds[kind];
    const std::int32_t now = temperature(sensor);
    const bool is_reached =
        kind == kTsensUpper ? now >= threshold.degrees : now <= threshold.degrees;
    if (!place.sensors[sensor].waits(kind) || !is_reached) return;
    const Threshold fired = std::exchange(threshold, {});
    fired.callback(fired.data, sensor, kind, now, reinterpret_cast<std::uint32_t>(place.client));
}

void on_interrupt(void*) {
    for (std::uint32_t sensor = 0; sensor < hw::kTemperatureSensors; ++sensor) {
        for (Place& place : g_places) {
            fire_if_reached(place, sensor, kTsensLower);
            fire_if_reached(place, sensor, kTsensUpper);
        }
        program(sensor);
    }
}

// ---- Operations

template <std::uint32_t Bit>
int has_status(DalDeviceHandle*, std::uint32_t sensor) {
    const bool has =
        sensor < hw::kTemperatureSensors &&
        (hw::read32(hw::temperature_sensor(sensor) + hw::kTemperatureStatus) & Bit) != 0;
    return has ? kDalOk : kTsensNotSupported;
}
constexpr auto is_enabled = has_status<hw::kSensorIsEnabled>;
constexpr auto has_reading = has_status<hw::kSensorHasReading>;

int get_temperature(DalDeviceHandle* client, std::uint32_t sensor, std::int32_t* degrees) {
    if (const int missing = has_reading(client, sensor)) return missing;
    if (degrees == nullptr) return kTsensBadParameter;
    *degrees = temperature(sensor);
    return kDalOk;
}

int get_range(DalDeviceHandle* client, std::uint32_t sensor, TsensRange* range) {
    if (const int missing = is_enabled(client, sensor)) return missing;
    if (range == nullptr) return kTsensBadParameter;
    *range = {hw::kColdest, hw::kHottest};
    return kDalOk;
}

int set_threshold(DalDeviceHandle* client, std::uint32_t sensor, std::uint32_t kind,
                  std::int32_t degrees, dxi_TSENS_Callback callback, void* data) {
    const kernel::InterruptLock masked;
    Place* place = place_of(client);
    if (place == nullptr || is_enabled(client, sensor) != kDalOk) return kTsensNotSupported;
    const bool is_in_range = degrees >= hw::kColdest && degrees <= hw::kHottest;
    if (kind > kTsensUpper || (!is_in_range && degrees != kTsensNoThreshold) ||
        callback == nullptr) {
        return kTsensBadParameter;
    }
    place->sensors[sensor].thresholds[kind] = {degrees, callback, data};
    program(sensor);
    return kDalOk;
}

int enable_thresholds(DalDeviceHandle* client, std::uint32_t sensor) {
    const kernel::InterruptLock masked;
    Place* place = place_of(client);
    if (place == nullptr || is_enabled(client, sensor) != kDalOk) return kTsensNotSupported;
    place->sensors[sensor].is_enabled = true;
    program(sensor);
    return kDalOk;
}

int get_sensor_count(DalDeviceHandle*, std::uint32_t* count) {
    if (count == nullptr) return kTsensBadParameter;
    *count = hw::kTemperatureSensors;
    return kDalOk;
}

// ---- Clients

DalDriverContext<1> driver;
extern const TsensInterface kInterface;

void take_place(DalDeviceHandle* client) {
    const std::uint32_t module = dxi_calling_module();
    if (module != 0 && std::ranges::count(g_places, module, &Place::module) != 0) return;
    for (Place& place : std::span(g_places).subspan(module != 0 ? 1 : 0)) {
        if (place.client != nullptr) continue;
        place.client = client;
        place.module = module;
        return;
    }
}

int attach(const char* name, std::uint32_t id, DalDeviceHandle** handle) {
    const int result = dal_client_attach(name, id, driver, kInterface.common, handle);
    if (result == kDalOk) take_place(*handle);
    return result;
}

int detach(DalDeviceHandle* client) {
    if (Place* place = place_of(client)) {
        const kernel::InterruptLock masked;
        *place = {};
        for (std::uint32_t sensor = 0; sensor < hw::kTemperatureSensors; ++sensor) program(sensor);
    }
    return dal_client_detach(client);
}

int init(DalDeviceHandle*) {
    if (DalSys_DeviceAttach(kInterruptControllerId, &g_controller) != kDalOk) return kDalFailure;
    return dal_call(g_controller, &InterruptControllerInterface::register_handler,
                    hw::kTemperatureLine, on_interrupt, nullptr, kTriggerHigh);
}

int deinit(DalDeviceHandle*) {
    if (g_controller == nullptr) return kDalOk;
    dal_call(g_controller, &InterruptControllerInterface::deregister, hw::kTemperatureLine);
    return DalSys_DeviceDetach(std::exchange(g_controller, nullptr));
}

constexpr TsensInterface kInterface = {
    .common = {.attach = attach,
               .detach = detach,
               .init = init,
               .deinit = deinit,
               .info = dal_info<kTsensVersion>},
    .get_temperature = get_temperature,
    .get_range = get_range,
    .set_threshold = set_threshold,
    .enable_thresholds = enable_thresholds,
    .is_enabled = is_enabled,
    .has_reading = has_reading,
    .get_sensor_count = get_sensor_count,
};
constexpr std::uint32_t kIds[] = {kTsensId};

}  // namespace

const DalDriverInfo tsens_driver = {attach, 1, kIds};
