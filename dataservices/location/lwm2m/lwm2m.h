// The position of the platform's LwM2M client: it asks for fixes here, and reads its object 6 from
// the last one. Requests wait up to five seconds for their response, not for the fix.
#pragma once

#include <cstdint>

#include "core/kernel/signals.h"
#include "dataservices/location/records/records.h"

// Bits of the client's signal.
inline constexpr std::uint32_t kLocationFetchSignal = 0x4;          // a single shot has timed out
inline constexpr std::uint32_t kLocationReadIndSignal = 0x2000000;  // reads can be answered

// What the client lends. The functions run in the location task; each member may be null.
struct m2m_location_client {
    kron_signal_t* signal = nullptr;
    std::uint32_t (*state)() = nullptr;  // tracking updates the object while it is at most 3
    void (*lwm2m_location_cb)(const char* path) = nullptr;  // "/6/0/0" has a new value
    bool* single_shot_in_progress = nullptr;                // cleared by every answer
};
// `{}` withdraws it; when this returns, nothing of the old one is in use.
void m2m_location_register(const m2m_location_client& client);

int m2m_location_init();  // 1, also when it was initialised; 0: failed
void m2m_location_deinit();
bool m2m_location_is_initialised();

// An interval of 0 means a second. The session's id, or 0.
std::uint32_t m2m_location_start_tracking(std::uint32_t min_interval_ms,
                                          std::uint32_t min_distance);
void m2m_location_update_tracking(std::uint32_t min_interval_ms, std::uint32_t min_distance);
void m2m_location_stop_tracking(std::uint32_t session);
std::uint32_t m2m_location_tracking_session();  // 0: none

// The request's id, or 0.
std::uint32_t m2m_location_get_single_shot();
std::uint32_t m2m_location_get_best_available();
// From a single shot's time-out until a best available position was answered.
bool m2m_location_is_best_available_mode();

// What an earlier start has kept of its last fix, until there is a new one.
void m2m_location_restore(const dxi_loc_fix& fix);
void m2m_location_forget();  // as before the first fix
// The last fix, all zero before the first. The last two may be null.
void get_m2m_gps_data(dxi_loc_fix* fix, float* bearing, float* speed_accuracy);
