// The temperature sensors, each with a thread that tells its clients when a reading leaves their
// window. Temperatures are in millidegrees. Results are 0 or those of common.h.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace thermal {

struct Window {
    std::optional<std::int32_t> high, low;  // a reading at a bound has left it
    std::optional<std::int32_t> interval_ms;
};

enum class SensorEvent { kLow = 0, kHigh = 2 };

struct SensorClient;
struct sensor_info;

// A request ends with its event. The callback runs in the sensor's thread with the manager's mutex
// held, so that none comes after a client has left.
struct ThresholdRequest {
    Window window;
    void (*callback)(SensorClient* client, SensorEvent event, std::int32_t reading, void* data);
    void* data;
};

// A kind of sensor.
struct SensorDriver {
    bool (*setup)(const sensor_info& sensor);
    void (*shutdown)(const sensor_info& sensor);
    std::optional<std::int32_t> (*read)(const sensor_info& sensor);
    // Null: it is polled. Else it calls `sensors_manager_wake` when the window is left.
    void (*update_thresholds)(const sensor_info& sensor, const Window& window);
};

struct sensor_info {
    const char* name;
    const SensorDriver* driver;
    std::uint32_t channel;
    std::int32_t divisor = 1;
};

void sensors_manager_init();
void sensors_manager_release();
void add_board_sensors();

int sensors_manager_add_sensor(const sensor_info& sensor);  // which must live on
int sensors_manager_rm_sensor(const char* name);            // its clients go with it
void sensors_manager_wake(const sensor_info& sensor);       // also in an interrupt

// As many names as fit; the result is how many there are.
std::size_t sensors_manager_get_list(std::span<const char*> names);

SensorClient* sensors_manager_reg_clnt(const char* name);  // null when there is no such sensor
void sensors_manager_dereg_clnt(SensorClient* client);
std::optional<std::int32_t> sensors_manager_read(SensorClient* client);
int sensors_manager_set_thresh_lvl(SensorClient* client,
                                   const ThresholdRequest* request);  // null ends

}  // namespace thermal
