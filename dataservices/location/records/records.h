// The records that travel from the location engine to its clients unchanged, as customer modules
// see them. Degrees, metres, metres a second; times are milliseconds since 1970.
#pragma once

#include <cstddef>
#include <cstdint>

enum dxi_loc_fix_flag : std::uint16_t {
    DXI_LOCATION_HAS_LAT_LONG_BIT = 0x0001,
    DXI_LOCATION_HAS_ALTITUDE_BIT = 0x0002,
    DXI_LOCATION_HAS_SPEED_BIT = 0x0004,
    DXI_LOCATION_HAS_BEARING_BIT = 0x0008,
    DXI_LOCATION_HAS_ACCURACY_BIT = 0x0010,
    DXI_LOCATION_HAS_VERTICAL_ACCURACY_BIT = 0x0020,
    DXI_LOCATION_HAS_SPEED_ACCURACY_BIT = 0x0040,
    DXI_LOCATION_HAS_BEARING_ACCURACY_BIT = 0x0080,
    DXI_LOCATION_HAS_ALTITUDE_MSL_BIT = 0x0100,
    DXI_LOCATION_BEST_AVAIL_POS_BIT = 0x0200,  // what the engine last knew, not a fresh fix
};

struct alignas(8) dxi_loc_fix {
    std::uint32_t size = 72;
    std::uint16_t flags = 0;
    std::uint16_t unused = 0;
    std::uint64_t timestamp = 0;
    double latitude = 0, longitude = 0;
    double altitude = 0;  // above the ellipsoid
    double altitude_msl = 0;
    float speed = 0, bearing = 0;
    float accuracy = 0, vertical_accuracy = 0, speed_accuracy = 0, bearing_accuracy = 0;
};
static_assert(sizeof(dxi_loc_fix) == 72 && offsetof(dxi_loc_fix, latitude) == 16);

enum dxi_loc_breach_mask : std::uint16_t {
    DXI_GEOFENCE_ENTER_BIT = 0x1,
    DXI_GEOFENCE_EXIT_BIT = 0x2,
    DXI_GEOFENCE_DWELL_IN_BIT = 0x4,
    DXI_GEOFENCE_DWELL_OUT_BIT = 0x8,
};

struct dxi_loc_fence_options {
    std::uint32_t size = 16;
    std::uint16_t breach_mask = 0;
    std::uint32_t responsiveness_ms = 0;
    std::uint32_t dwell_time = 0;  // seconds
};
static_assert(sizeof(dxi_loc_fence_options) == 16);

struct dxi_loc_fence_area {
    std::uint32_t size = 32;
    alignas(8) double latitude = 0;
    double longitude = 0;
    double radius = 0;
};
static_assert(sizeof(dxi_loc_fence_area) == 32);

enum dxi_loc_breach_type : std::uint32_t {
    DXI_GEOFENCE_ENTER = 0,
    DXI_GEOFENCE_EXIT = 1,
    DXI_GEOFENCE_UNKNOWN = 4,
};

struct dxi_loc_breach {
    std::uint32_t size = 104;
    std::uint32_t count = 0;
    const std::uint32_t* ids = nullptr;
    std::uint32_t unused = 0;
    dxi_loc_fix fix = {};
    dxi_loc_breach_type type = DXI_GEOFENCE_UNKNOWN;
    std::uint32_t unused_too = 0;
    std::uint64_t timestamp = 0;
};
static_assert(sizeof(dxi_loc_breach) == 104 && offsetof(dxi_loc_breach, fix) == 16);

// Words 1, 3, 5 and 6 are measurements of the receiver's radio; the others are 0.
struct dxi_loc_gnss_data {
    std::uint32_t size = 32;
    std::uint32_t words[7] = {};
};
static_assert(sizeof(dxi_loc_gnss_data) == 32);

struct alignas(8) dxi_loc_nmea {
    std::uint32_t size = 24;
    std::uint32_t unused = 0;
    std::uint64_t timestamp = 0;
    const char* text = nullptr;  // with its checksum and line end
    std::uint32_t length = 0;
};
static_assert(sizeof(dxi_loc_nmea) == 24);
