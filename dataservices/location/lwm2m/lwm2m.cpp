#include "dataservices/location/lwm2m/lwm2m.h"

#include <algorithm>
#include <cmath>

#include "core/kernel/static_mutex.h"
#include "core/kernel/time_counts.h"
#include "dataservices/location/dxi/dxi.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("iotapp_location");

namespace {

constexpr std::uint32_t kResponse = 0x1;  // bit of our own signal
constexpr std::uint32_t kResponseWaitMs = 5000, kUsualIntervalMs = 1000, kOptionsSize = 16;
constexpr std::uint32_t kLastUpdatingState = 3;
constexpr double kLeastChange = 1e-5;

struct {
    StaticMutex requests;  // they take turns, and so do the start and the end
    bool is_initialised = false;
    std::uint32_t client = 0;
    std::uint32_t session = 0;
    kron_signal_t signal{};
    alignas(4) std::uint8_t buffer[512] = {};

    StaticMutex lent;  // held while something of `user` is in use
    m2m_location_client user;

    dxi_loc_fix fix;
    bool has_timed_out = false;
} g;

// ---- The location object

// A number as the log shows it: "%d.%d".
struct Decimal {
    Decimal(double value) {
        const double shown = std::isnan(value) ? 0 : std::clamp(value, -1e9, 1e9);
        whole = static_cast<int>(shown);
        millionths = static_cast<int>(std::abs(shown - whole) * 1e6);
    }
    int whole, millionths;
};

void log_position(const dxi_loc_fix& fix) {
    const Decimal lat = fix.latitude, lon = fix.longitude, alt = fix.altitude,
                  msl = fix.altitude_msl, acc = fix.accuracy, speed = fix.speed,
                  bearing = fix.bearing;
    LOC_LOG(MEDIUM, "LAT: %d.%d LON: %d.%d ALT: %d.%d ALT_MSL: %d.%d ACC: %d.%d", lat.whole,
            lat.millionths, lon.whole, lon.millionths, alt.whole, alt.millionths, msl.whole,
            msl.millionths, acc.whole, acc.millionths);
    LOC_LOG(MEDIUM, "SPEED: %d.%d BEAR: %d.%d TIME: 0x%x%x FLAGS: %u", speed.whole,
            speed.millionths, bearing.whole, bearing.millionths, unsigned(fix.timestamp >> 32),
            unsigned(fix.timestamp), fix.flags);
}

// All is stored before the client hears of any: it may read the whole object then.
void update_common_gps_data(dxi_loc_fix now) {
    dxi_loc_fix& last = g.fix;
    // The engine may know neither, as indoors.
    if (now.timestamp == 0) now.timestamp = LocOSIface::unixTimeMs();
    if ((now.flags & DXI_LOCATION_HAS_ALTITUDE_BIT) == 0) now.altitude = last.altitude;
    const auto moves = [](double& kept, double value) {
        const bool differs = std::abs(kept - value) >= kLeastChange;
        if (differs) kept = value;
        return differs;
    };
    const auto differs = [](float kept, float value) {
        return std::abs(kept - value) > kLeastChange;
    };
    const bool has_new_accuracy = differs(last.accuracy, now.accuracy);
    const struct {
        const char *name, *path;
        bool has_changed;
    } resources[] = {
        {"latitude", "/6/0/0", moves(last.latitude, now.latitude)},
        {"longitude", "/6/0/1", moves(last.longitude, now.longitude)},
        {"altitude", "/6/0/2", moves(last.altitude, now.altitude)},
        {"radius", "/6/0/3", has_new_accuracy},
        {"timestamp", "/6/0/5", last.timestamp != now.timestamp},
        {"speed", "/6/0/6", differs(last.speed, now.speed)},
        {"velocity", "/6/0/4",
         differs(last.speed, now.speed) || differs(last.bearing, now.bearing)},
    };
    if (has_new_accuracy) last.accuracy = now.accuracy;
    last.flags = now.flags;
    last.timestamp = now.timestamp;
    last.speed = now.speed;
    last.bearing = now.bearing;
    last.speed_accuracy = now.speed_accuracy;
    for (const auto& resource : resources) {
        if (!resource.has_changed) continue;
        LOC_LOG(MEDIUM, "%s has changed", resource.name);
        if (g.user.lwm2m_location_cb != nullptr) g.user.lwm2m_location_cb(resource.path);
    }
}

// ---- Callbacks

void on_capabilities(std::uint32_t mask) {
    LOC_LOG(MEDIUM, "LOCATION CAPABILITIES CALLBACK 0x%X", mask);
}

void on_response(dxi_loc_error error, std::uint32_t id) {
    LOC_LOG(MEDIUM, "LOCATION RESPONSE CALLBACK err=%u id=%u", error, id);
    kron_signal_set(&g.signal, kResponse);
}

void on_collective_response(std::uint32_t count, const std::uint8_t* errors,
                            const std::uint32_t* ids) {
    LOC_LOG(MEDIUM, "LOCATION GEOFENCE RESPONSE CALLBACK");
    for (std::uint32_t i = 0; i < count; ++i) LOC_LOG(MEDIUM, "err=%u id=%u", errors[i], ids[i]);
}

void on_tracking(dxi_loc_fix fix) {
    log_position(fix);
    const Lock lock(g.lent);
    if (g.user.state == nullptr || g.user.state() <= kLastUpdatingState)
        update_common_gps_data(fix);
}

void on_single_shot(dxi_loc_fix fix, dxi_loc_error error) {
    const Lock lock(g.lent);
    if (g.user.single_shot_in_progress != nullptr) *g.user.single_shot_in_progress = false;
    std::uint32_t bit = kLocationReadIndSignal;
    if (error == DXI_LOCATION_ERROR_BEST_AVAIL_POS_INVALID) {
        LOC_LOG(HIGH, "DXI_LOCATION_ERROR_BEST_AVAIL_POS_INVALID");
        g.has_timed_out = false;
    } else if (error != DXI_LOCATION_ERROR_SUCCESS) {
        LOC_LOG(HIGH, "LOCATION SINGLE SHOT API TIMEDOUT");
        g.has_timed_out = true;
        bit = kLocationFetchSignal;
    } else {
        if ((fix.flags & DXI_LOCATION_BEST_AVAIL_POS_BIT) != 0) {
            LOC_LOG(MEDIUM, "DXI_LOCATION_BEST_AVAIL_POS_BIT set callback");
            g.has_timed_out = false;
        }
        // Before the signal: a more urgent client would answer its reads with the old position.
        update_common_gps_data(fix);
    }
    if (g.user.signal != nullptr) kron_signal_set(g.user.signal, bit);
}

constexpr dxi_loc_firmware_callbacks kCallbacks{.size = 44,
                                                .capabilities = on_capabilities,
                                                .response = on_response,
                                                .collective_response = on_collective_response,
                                                .tracking = on_tracking,
                                                .single_shot = on_single_shot};

// ---- Requests

constexpr char kWaitsForTracking[] = "Waiting on Callback...",
               kWaitsForFix[] = "Waiting for Response Callback...";

// Whether `request` was taken; only then a response comes.
template <typename Request>
bool ask(const char* waiting, Request request) {
    const Lock lock(g.requests);
    if (!g.is_initialised) return false;
    kron_signal_clear(&g.signal, kResponse);
    if (request() != DXI_LOCATION_ERROR_SUCCESS) return false;
    LOC_LOG(MEDIUM, "%s", waiting);
    std::uint32_t bits;
    kron_signal_wait_timed(&g.signal, kResponse, kSignalClear, &bits,
                           kResponseWaitMs * kKronCountsPerMs);
    return true;
}

// A request that is not taken gets no callback either, which would clear the client's flag.
template <typename Request>
std::uint32_t ask_for_fix(Request request) {
    std::uint32_t id = 0;
    if (ask(kWaitsForFix, [&] { return request(&id); })) return id;
    const Lock lock(g.lent);
    if (g.user.single_shot_in_progress != nullptr) *g.user.single_shot_in_progress = false;
    return 0;
}

dxi_loc_track_options options_of(std::uint32_t interval_ms, std::uint32_t distance) {
    if (interval_ms == 0)
        LOC_LOG(ERROR, "\nInvalid Parameter : minInterval %d \n", int(interval_ms));
    if (distance == 0) LOC_LOG(MEDIUM, "minDistance : %d\n", int(distance));
    return {kOptionsSize, interval_ms != 0 ? interval_ms : kUsualIntervalMs, distance};
}

bool make_client() {
    if (dxi_Loc_Init(&g.client, &kCallbacks) != DXI_LOCATION_ERROR_SUCCESS) return false;
    if (dxi_Loc_Set_User_Buffer(g.client, g.buffer, sizeof g.buffer) == DXI_LOCATION_ERROR_SUCCESS)
        return true;
    dxi_Loc_Deinit(g.client);
    return false;
}

}  // namespace

void m2m_location_register(const m2m_location_client& client) {
    const Lock lock(g.lent);
    g.user = client;
}

int m2m_location_init() {
    const Lock lock(g.requests);
    if (g.is_initialised) {
        LOC_LOG(HIGH, "\n Location services already initialized \n");
        return 1;
    }
    LOC_LOG(HIGH, "Location Init\n");
    kron_signal_init(&g.signal);
    if (!make_client()) {
        LOC_LOG(ERROR, "LwM2M : Location initialization failed\n");
        kron_signal_destroy(&g.signal);
        return 0;
    }
    LOC_LOG(HIGH, "LwM2M : Location initialization succeded!!ClientId = %d\n", int(g.client));
    g.is_initialised = true;
    return 1;
}

void m2m_location_deinit() {
    const Lock lock(g.requests);
    if (!g.is_initialised) return;
    if (g.session != 0) m2m_location_stop_tracking(g.session);
    dxi_Loc_Deinit(g.client);
    kron_signal_destroy(&g.signal);
    g.is_initialised = false;
}

bool m2m_location_is_initialised() { return g.is_initialised; }

std::uint32_t m2m_location_start_tracking(std::uint32_t min_interval_ms,
                                          std::uint32_t min_distance) {
    const dxi_loc_track_options options = options_of(min_interval_ms, min_distance);
    return ask(kWaitsForTracking,
               [&] { return dxi_Loc_Start_Tracking(g.client, &options, &g.session); })
               ? g.session
               : 0;
}

void m2m_location_update_tracking(std::uint32_t min_interval_ms, std::uint32_t min_distance) {
    const dxi_loc_track_options options = options_of(min_interval_ms, min_distance);
    LOC_LOG(HIGH, "LOCATION UPDATE TRACKING PARAMETERS minInterval=%u, minDistance=%u",
            options.min_interval_ms, options.min_distance);
    if (!ask(kWaitsForTracking,
             [&] { return dxi_Loc_Update_Tracking_Options(g.client, g.session, &options); })) {
        LOC_LOG(ERROR, "Location update tracking options failed\n");
    }
}

void m2m_location_stop_tracking(std::uint32_t session) {
    LOC_LOG(HIGH, "LOCATION STOP TRACKING id=%u", session);
    const Lock lock(g.requests);
    ask(kWaitsForTracking, [=] { return dxi_Loc_Stop_Tracking(g.client, session); });
    g.session = 0;
}

std::uint32_t m2m_location_tracking_session() { return g.session; }

std::uint32_t m2m_location_get_single_shot() {
    return ask_for_fix([](std::uint32_t* id) { return dxi_Loc_Get_Single_Shot(g.client, 0, id); });
}

std::uint32_t m2m_location_get_best_available() {
    return ask_for_fix(
        [](std::uint32_t* id) { return dxi_Loc_Get_Best_Available_Position(g.client, id); });
}

bool m2m_location_is_best_available_mode() { return g.has_timed_out; }

void m2m_location_restore(const dxi_loc_fix& fix) {
    const Lock lock(g.lent);
    if (g.fix.timestamp == 0) g.fix = fix;
}

void m2m_location_forget() {
    const Lock lock(g.lent);
    g.fix = {};
}

void get_m2m_gps_data(dxi_loc_fix* fix, float* bearing, float* speed_accuracy) {
    if (fix == nullptr)
        return LOC_LOG(ERROR, " In func :%s Invalid parameters Loc_data & loc_bearing\n", __func__);
    *fix = g.fix;
    if (bearing != nullptr) *bearing = g.fix.bearing;
    if (speed_accuracy != nullptr) *speed_accuracy = g.fix.speed_accuracy;
}
