// Device 0x20000AD: the chip's temperature sensors, in whole degrees Celsius.
//
// Three clients can have thresholds; a client gets such a place at its attach, if one is free. The
// first place is kept for the firmware, and no module gets both of the others.
#pragma once

#include "core/systemdrivers/dal/driver.h"
#include "core/systemdrivers/tsens/dxi_tsens.h"

inline constexpr std::uint32_t kTsensId = 0x20000AD;
inline constexpr std::uint32_t kTsensVersion = 0x30000;

// Results besides 0.
inline constexpr int kTsensBadParameter = 3;
inline constexpr int kTsensNotSupported = 4;  // no such sensor, or a client without a place

struct TsensRange {
    std::int32_t least, most;
};

struct TsensInterface {
    DalDeviceInterface common;
    int (*get_temperature)(DalDeviceHandle*, std::uint32_t sensor, std::int32_t* degrees);
    int (*get_range)(DalDeviceHandle*, std::uint32_t sensor, TsensRange* range);
    // `degrees` lies in the range or is `kTsensNoThreshold`. The callback runs in the interrupt.
    int (*set_threshold)(DalDeviceHandle*, std::uint32_t sensor, std::uint32_t kind,
                         std::int32_t degrees, dxi_TSENS_Callback callback, void* data);
    // For this client's thresholds of that sensor, also for those that it sets later.
    int (*enable_thresholds)(DalDeviceHandle*, std::uint32_t sensor);
    int (*is_enabled)(DalDeviceHandle*, std::uint32_t sensor);
    int (*has_reading)(DalDeviceHandle*, std::uint32_t sensor);
    int (*get_sensor_count)(DalDeviceHandle*, std::uint32_t* count);
};
static_assert(offsetof(TsensInterface, has_reading) == 14 * sizeof(void*));

extern const DalDriverInfo tsens_driver;
