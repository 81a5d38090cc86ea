/*
 * Watches each registered sensor from a thread of its own and calls back clients whose window the
 * reading has left. A client's request is stored and the sensor's thread signalled; the thread
 * reads the sensor, ends the requests that are met, and then either hands the remaining common
 * window to the driver or sleeps until the next poll. One mutex guards the client list and is held
 * during callbacks. sensors_manager_init() must come first, as it prepares that mutex and the
 * signals.
 */
#include "core/power/thermal/sensors.h"

#include <algorithm>
#include <cstdio>
#include <list>
#include <utility>

#include "core/kernel/mutexes.h"
#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"
#include "core/power/thermal/common.h"

namespace thermal {

struct SensorClient {
    struct Sensor* sensor;
    // Empty while the client is registered but waits for nothing.
    std::optional<ThresholdRequest> request;
};

struct Sensor {
    const sensor_info* info;  // null: the place is free
    kron_signal_t signal;
    kron_thread_t thread;
    bool exits;
};

namespace {

constexpr std::uint32_t kLook = 1;
constexpr std::int32_t kDefaultIntervalMs = 10'000;

kron_mutex_t mutex;
Sensor sensors[12];
using Clients = std::list<SensorClient, heap::Allocator<SensorClient>>;
// A list keeps each client's address unchanged while others come and go, and that address is the
// caller's handle. The list is never destroyed.
Clients& clients = *new Clients;

Sensor* find(std::string_view name) {
    for (Sensor& sensor : sensors) {
        if (sensor.info != nullptr && sensor.info->name == name) return &sensor;
    }
    return nullptr;
}

std::optional<std::int32_t> read(const Sensor& sensor) {
    const sensor_info& info = *sensor.info;
    const auto reading = info.driver->read(info);
    if (reading) {
        log(kStats, "%s read ss_id %d %s, sensor_id %d, TEMP %d C", __func__,
            int(&sensor - sensors), info.name, info.channel, *reading / 1000);
    }
    return reading;
}

// What all requests have in common; nothing when there is none.
std::optional<Window> common_window(const Sensor& sensor) {
    // The narrowest window wins: highs of 70000 and 60000 give 60000, lows of 50000 and 55000 give
    // 55000, and the shortest interval is taken.
    std::optional<Window> all;
    for (const SensorClient& client : clients) {
        if (client.sensor != &sensor || !client.request) continue;
        const Window& own = client.request->window;
        if (!all) all = own;
        if (own.high) all->high = std::min(*own.high, all->high.value_or(INT32_MAX));
        if (own.low) all->low = std::max(*own.low, all->low.value_or(INT32_MIN));
        if (own.interval_ms) {
            all->interval_ms = std::min(*own.interval_ms, all->interval_ms.value_or(INT32_MAX));
        }
    }
    return all;
}

void tell_clients(const Sensor& sensor, std::int32_t reading) {
    for (SensorClient& client : clients) {
        if (client.sensor != &sensor || !client.request) continue;
        // Copied and cleared before the call, so a new request stored during the callback is not
        // wiped afterwards.
        const ThresholdRequest request = *client.request;
        // Both cannot be true, since sensors_manager_set_thresh_lvl() accepts only a low below the
        // high.
        const bool is_high = request.window.high && reading >= *request.window.high;
        const bool is_low = request.window.low && reading <= *request.window.low;
        if (!is_high && !is_low) continue;
        client.request.reset();
        request.callback(&client, is_high ? SensorEvent::kHigh : SensorEvent::kLow, reading,
                         request.data);
    }
}

// Gives how long to wait for the next look.
std::uint64_t look(const Sensor& sensor) {
    const Lock lock(mutex);
    // Without a request the sensor is not even read; the thread sleeps until signalled.
    if (!common_window(sensor)) return kKronForever;
    const auto reading = read(sensor);
    if (reading) tell_clients(sensor, *reading);

    // Computed again because tell_clients() has ended the requests that were met; their bounds
    // must not be armed or polled for any more.
    const auto window = common_window(sensor);
    if (!window) return kKronForever;
    const auto update_thresholds = sensor.info->driver->update_thresholds;
    // After a failed reading even a driver with thresholds is polled, so that the reading is tried
    // again.
    if (update_thresholds != nullptr && reading) {
        update_thresholds(*sensor.info, *window);
        return kKronForever;
    }
    constexpr std::int32_t kTickMs = 10;  // a shorter wait would be none
    // An interval of 250 waits 250 ms, one of 1 waits 10 ms, and none at all waits 10 s.
    return std::max(window->interval_ms.value_or(kDefaultIntervalMs), kTickMs) * kKronCountsPerMs;
}

void watch(void* argument) {
    Sensor& sensor = *static_cast<Sensor*>(argument);
    while (!sensor.exits) {
        std::uint32_t bits;
        // look() runs before the wait begins, as it supplies the timeout. Whether a signal or the
        // timeout ends the wait makes no difference: the loop checks `exits` and looks again.
        kron_signal_wait_timed(&sensor.signal, kLook, kSignalClear, &bits, look(sensor));
    }
}

void remove(Sensor& sensor) {
    // The flag must be set before the signal, or the woken thread could miss it and sleep again.
    sensor.exits = true;
    kron_signal_set(&sensor.signal, kLook);
    // Joined without the mutex: the thread may need it to finish look(), and holding it here would
    // deadlock.
    kron_thread_join(sensor.thread, nullptr);

    const Lock lock(mutex);
    clients.remove_if([&](const SensorClient& client) { return client.sensor == &sensor; });
    sensor.info->driver->shutdown(*sensor.info);
    sensor.info = nullptr;
}

}  // namespace

void sensors_manager_init() {
    kron_pimutex_init(&mutex);
    for (Sensor& sensor : sensors) kron_signal_init(&sensor.signal);
}

void sensors_manager_release() {
    for (Sensor& sensor : sensors) {
        if (sensor.info != nullptr) remove(sensor);
    }
}

int sensors_manager_add_sensor(const sensor_info& info) {
    // Held until the end, so the new thread's first look() waits until the place is fully set up.
    const Lock lock(mutex);
    // A null info marks a free place; the end means that all 12 are taken.
    Sensor* sensor = std::ranges::find(sensors, nullptr, &Sensor::info);
    if (sensor == std::end(sensors) || find(info.name) != nullptr) return bad_arguments(__func__);
    if (!info.driver->setup(info)) return kInvalid;
    sensor->info = &info;
    sensor->exits = false;
    char name[20];
    std::snprintf(name, sizeof name, "sensorMon%d", static_cast<std::uint8_t>(sensor - sensors));
    if (start_thread(&sensor->thread, name, kPriority, kStackBytes, watch, sensor) == 0) return 0;
    // Undoes setup() and frees the place when no thread could be started.
    info.driver->shutdown(info);
    sensor->info = nullptr;
    return kInvalid;
}

int sensors_manager_rm_sensor(const char* name) {
    Sensor* sensor = name != nullptr ? find(name) : nullptr;
    if (sensor == nullptr) return bad_arguments(__func__);
    remove(*sensor);
    return 0;
}

void sensors_manager_wake(const sensor_info& info) {
    // Found by address, not by name, so the caller must pass the same object that was added. No
    // mutex is taken, since an interrupt cannot wait for one.
    Sensor* sensor = std::ranges::find(sensors, &info, &Sensor::info);
    if (sensor != std::end(sensors)) kron_signal_set(&sensor->signal, kLook);
}

std::size_t sensors_manager_get_list(std::span<const char*> names) {
    const Lock lock(mutex);
    std::size_t count = 0;
    for (const Sensor& sensor : sensors) {
        if (sensor.info == nullptr) continue;
        if (count < names.size()) names[count] = sensor.info->name;
        ++count;
    }
    return count;
}

SensorClient* sensors_manager_reg_clnt(const char* name) {
    const Lock lock(mutex);
    Sensor* sensor = name != nullptr ? find(name) : nullptr;
    return sensor != nullptr ? &clients.emplace_back(SensorClient{sensor, {}}) : nullptr;
}

void sensors_manager_dereg_clnt(SensorClient* client) {
    const Lock lock(mutex);
    // Compares addresses only, so a null or unknown pointer removes nothing.
    clients.remove_if([=](const SensorClient& each) { return &each == client; });
}

std::optional<std::int32_t> sensors_manager_read(SensorClient* client) {
    const Lock lock(mutex);
    return client != nullptr ? read(*client->sensor) : std::nullopt;
}

int sensors_manager_set_thresh_lvl(SensorClient* client, const ThresholdRequest* request) {
    if (client == nullptr) return bad_arguments(__func__);
    const Lock lock(mutex);
    if (request == nullptr) {
        log(kDebug, "%s: %s clear threshold request", __func__, client->sensor->info->name);
        // The thread is not woken; if this was the last request, its next look finds no window and
        // sleeps.
        client->request.reset();
        return 0;
    }
    const Window& window = request->window;
    // A low at or above the high would make every reading an event. A missing interval counts as 1
    // and passes. On refusal the earlier request stays in force.
    if (request->callback == nullptr ||
        (window.low && window.high && *window.low >= *window.high) ||
        window.interval_ms.value_or(1) < 1) {
        return kBadValue;
    }
    client->request = *request;
    // Makes the thread compare the new window with a fresh reading now, not at its next poll.
    kron_signal_set(&client->sensor->signal, kLook);
    return 0;
}

}  // namespace thermal
