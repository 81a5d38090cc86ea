// Satellite positions. A handle has two services, which are enabled one by one and then started and
// stopped together.
//
//     m2mb_gnss_init(&gnss, on_event, nullptr);
//     m2mb_gnss_enable(gnss, M2MB_GNSS_SERVICE_POSITION_REPORT);
//     m2mb_gnss_start(gnss);
//
// All calls answer 1 or 0. One fails while another task is in a call for the same handle.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_GNSS_T;

// Each number is also that of the service's event.
enum M2MB_GNSS_SERVICE : std::uint8_t {
    M2MB_GNSS_SERVICE_POSITION_REPORT = 0,  // an M2MB_GNSS_POSITION_T every three seconds
    M2MB_GNSS_SERVICE_NMEA_REPORT = 1,      // each sentence, at most 299 characters and a NUL
};

// Degrees, metres, metres a second.
struct M2MB_GNSS_POSITION_T {
    std::uint8_t latitude_valid;
    alignas(8) double latitude;
    std::uint8_t longitude_valid;
    alignas(8) double longitude;
    std::uint8_t altitude_valid;
    alignas(8) double altitude;  // above mean sea level
    std::uint8_t uncertainty_valid;
    alignas(8) double uncertainty;  // circular, horizontal
    std::uint8_t speed_valid;
    alignas(8) std::uint32_t speed_kind;  // 0
    alignas(8) double speed;
    double heading;
    std::uint8_t time_valid;
    alignas(8) std::uint64_t utc_ms;  // since 1970
    std::uint8_t velocity_valid;
    alignas(8) double horizontal_speed;
    double vertical_speed;
    double third_component;  // 0
};
static_assert(sizeof(M2MB_GNSS_POSITION_T) == 144 && offsetof(M2MB_GNSS_POSITION_T, utc_ms) == 104);

// `data` is good for the call. In the firmware it runs in a task that others share, and should not
// wait; its service cannot be disabled meanwhile, nor its handle closed.
using M2MB_GNSS_CALLBACK = void (*)(M2MB_GNSS_T* handle, std::uint32_t event, std::uint32_t size,
                                    const void* data, void* user_data);

int m2mb_gnss_init(M2MB_GNSS_T** out, M2MB_GNSS_CALLBACK callback, void* user_data);
int m2mb_gnss_deinit(M2MB_GNSS_T* handle);  // disables what is enabled

int m2mb_gnss_enable(M2MB_GNSS_T* handle, std::uint8_t service);
int m2mb_gnss_disable(M2MB_GNSS_T* handle, std::uint8_t service);  // stops it, too

int m2mb_gnss_start(M2MB_GNSS_T* handle);  // 0 also when no service is enabled
int m2mb_gnss_stop(M2MB_GNSS_T* handle);

// For the firmware: a deinit that waits for calls and callbacks, and needs no answer of the modem.
void m2mb_gnss_release(M2MB_GNSS_T* handle);
