#include "m2m/m2mb/gnss/handle.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/loc.h"

TRACE_SOURCE("m2mb_gnss", TC_GNSS);

namespace gnss {
namespace {

constexpr std::uint32_t kAnswerWaitMs = 1000, kIntervalMs = 3000;

std::uint8_t g_next_session;

M2MB_GNSS_POSITION_T position_of(const loc_position_ind& in) {
    M2MB_GNSS_POSITION_T out{};
    if ((out.latitude_valid = in.latitude_present)) out.latitude = in.latitude;
    if ((out.longitude_valid = in.longitude_present)) out.longitude = in.longitude;
    if ((out.altitude_valid = in.sea_level_altitude_present)) out.altitude = in.sea_level_altitude;
    if ((out.uncertainty_valid = in.accuracy_present)) out.uncertainty = in.accuracy;
    if ((out.time_valid = in.utc_ms_present)) out.utc_ms = in.utc_ms;
    if ((out.speed_valid = in.speed_present)) {
        out.speed = in.speed;
        out.heading = in.heading;
    }
    if ((out.velocity_valid = in.speed_present && in.vertical_speed_present)) {
        out.horizontal_speed = in.speed;
        out.vertical_speed = in.vertical_speed;
    }
    return out;
}

bool begin_delivery(M2MB_GNSS_T* handle, const loc_position_ind& report) {
    const Lock lock(handles.mutex);
    if (!handles.has(handle) || handle->position == nullptr || handle->callback == nullptr ||
        !handle->session_runs || report.status != kLocFinal || report.session != handle->session) {
        return false;
    }
    *handle->position = position_of(report);
    return handle->position_busy = true;
}

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void* data) {
    if (message != kLocPosition) return;
    auto* handle = static_cast<M2MB_GNSS_T*>(data);
    const auto report = m2mb::make<loc_position_ind>();
    if (report == nullptr || pcx::decode(client, message, buffer, length, report.get()) != kPcxOk ||
        !begin_delivery(handle, *report)) {
        return;
    }
    handle->callback(handle, M2MB_GNSS_SERVICE_POSITION_REPORT, sizeof *handle->position,
                     handle->position.get(), handle->user_data);
    handle->position_busy = false;
}

template <typename Request>
std::int32_t send(M2MB_GNSS_T& handle, std::uint32_t message, const Request& request) {
    pcx_result_resp response{};
    const std::int32_t result = handle.client.ask(message, request, &response, kAnswerWaitMs);
    return result == kPcxOk && !m2mb::is_success(response) ? kPcxFailed : result;
}

loc_register_events_req events_of(const M2MB_GNSS_T& handle) {
    loc_register_events_req request{};
    request.mask = handle.events;
    return request;
}

// A client does not outlive a restart of its service, and neither does its session.
template <typename Request>
bool ask(M2MB_GNSS_T& handle, std::uint32_t message, const Request& request) {
    std::int32_t result = handle.client.is_open() ? send(handle, message, request) : kPcxNoServer;
    if (result == kPcxNoServer) {
        handle.client.close();
        if (open_client(handle) && send(handle, kLocRegisterEvents, events_of(handle)) == kPcxOk) {
            result = send(handle, message, request);
        }
    }
    if (result != kPcxOk) TRACE(ERROR, "request %u failed: %d", unsigned(message), int(result));
    return result == kPcxOk;
}

// The next number that no session has.
bool choose_session(M2MB_GNSS_T& handle) {
    const Lock lock(handles.mutex);
    for (int tried = 0; tried <= UINT8_MAX; ++tried) {
        const std::uint8_t number = g_next_session++;
        if (handles.find(
                [=](const M2MB_GNSS_T& one) { return one.session_runs && one.session == number; }))
            continue;
        handle.session = number;
        return handle.session_runs = true;
    }
    return false;
}

}  // namespace

bool open_client(M2MB_GNSS_T& handle) {
    return handle.client.open(M2MB_PCX_LOC, on_indication, &handle, on_reopened);
}

bool enable_positions(M2MB_GNSS_T& handle) {
    if (!provide(handle.position)) return false;
    handle.events |= kLocPositionEvent;
    return ask(handle, kLocRegisterEvents, events_of(handle));
}

bool disable_positions(M2MB_GNSS_T& handle) {
    if (handle.position_busy || !stop_positions(handle)) return false;
    handle.events &= ~kLocPositionEvent;
    if (ask(handle, kLocRegisterEvents, events_of(handle)) &&
        withdraw(handle.position, handle.position_busy))
        return true;
    if (handle.position != nullptr) handle.events |= kLocPositionEvent;
    return false;
}

// A session that runs is started anew under its number.
bool start_positions(M2MB_GNSS_T& handle) {
    constexpr std::uint32_t kPeriodic = 1, kNoIntermediateReports = 2;
    const bool had_session = handle.session_runs;
    if (!had_session && !choose_session(handle)) return false;
    loc_start_session_req request{};
    request.session = handle.session;
    request.recurrence_present = request.intermediate_present = request.interval_ms_present = 1;
    request.recurrence = kPeriodic;
    request.intermediate = kNoIntermediateReports;
    request.interval_ms = kIntervalMs;
    request.first_option_present = request.second_option_present = 1;
    request.first_option = request.second_option = 1;
    if (ask(handle, kLocStartSession, request)) return true;
    // It may run all the same: then only the answer was lost.
    if (!had_session && handle.client.is_open())
        send(handle, kLocStopSession, loc_session_req{handle.session});
    handle.session_runs = had_session;
    return false;
}

bool stop_positions(M2MB_GNSS_T& handle) {
    if (!ask(handle, kLocStopSession, loc_session_req{handle.session})) return false;
    handle.session_runs = false;
    return true;
}

bool resume_positions(M2MB_GNSS_T& handle) {
    if (handle.events == 0) return true;
    return ask(handle, kLocRegisterEvents, events_of(handle)) &&
           (!handle.session_runs || start_positions(handle));
}

}  // namespace gnss
