/*
 * Delivers positions over a modem client that belongs to the handle. Enabling allocates the buffer
 * and registers the event, and a start opens a periodic session; each final report is then
 * decoded, copied into the buffer under the list's mutex and handed to the callback outside it.
 * `events` and `session_runs` say what the handle wants, and a renewal asks a restarted service
 * for just that. They are therefore changed before a request is sent, and put back where it fails.
 */
#include <utility>

#include "m2m/m2mb/gnss/handle.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/loc.h"

TRACE_SOURCE("m2mb_gnss", TC_GNSS);

namespace gnss {
namespace {

constexpr std::uint32_t kAnswerWaitMs = 1000, kIntervalMs = 3000;
constexpr std::uint8_t kSession = 1;  // the modem numbers each client's sessions on their own

// Each condition stores the flag and copies the value only if the modem sent it; what is absent
// stays 0. The velocity is valid only with both speeds, so a report without a vertical speed still
// has `speed` but no velocity.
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
    // Membership is checked first, since the pointer may be that of a handle which is gone, and
    // must not be followed then.
    if (!handles.has(handle) || handle->position == nullptr || handle->callback == nullptr ||
        !handle->session_runs || report.status != kLocFinal || report.session != kSession) {
        return false;
    }
    *handle->position = position_of(report);
    // Set under the lock of the checks above, so that withdraw cannot free the buffer between them
    // and the callback.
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
    // Called without the mutex, so the callback may itself make calls that take it. A disable from
    // there sees the busy flag and fails.
    handle->callback(handle, M2MB_GNSS_SERVICE_POSITION_REPORT, sizeof *handle->position,
                     handle->position.get(), handle->user_data);
    handle->position_busy = false;
}

// Joins two kinds of failure: the request did not get through, or the modem answered with a
// refusal. The latter becomes kPcxFailed, so that `end` can tell it from a service that is away.
template <typename Request>
std::int32_t send(M2MB_GNSS_T& handle, std::uint32_t message, const Request& request) {
    pcx_result_resp response{};
    std::int32_t result = handle.client.ask(message, request, &response, kAnswerWaitMs);
    if (result == kPcxOk && !m2mb::is_success(response)) result = kPcxFailed;
    if (result != kPcxOk) TRACE(ERROR, "request %u failed: %d", unsigned(message), int(result));
    return result;
}

// The request carries the whole mask, not a change to it, so `events` must hold all that is to
// stay registered.
loc_register_events_req events_of(const M2MB_GNSS_T& handle) {
    loc_register_events_req request{};
    request.mask = handle.events;
    return request;
}

// Used by the start and by the renewal, so a renewed session is like the first. An optional field
// counts only with its `present` flag.
loc_start_session_req periodic_session() {
    constexpr std::uint32_t kPeriodic = 1, kNoIntermediateReports = 2;
    loc_start_session_req request{};
    request.session = kSession;
    request.recurrence_present = request.intermediate_present = request.interval_ms_present = 1;
    request.recurrence = kPeriodic;
    request.intermediate = kNoIntermediateReports;
    request.interval_ms = kIntervalMs;
    request.first_option_present = request.second_option_present = 1;
    request.first_option = request.second_option = 1;
    return request;
}

// At a service that is new, and knows nothing. Another task may be in a call for the handle.
void renew(void* data) {
    const auto& handle = *static_cast<M2MB_GNSS_T*>(data);
    // Held over check and request: a stop either clears the flag before, or comes after and
    // forgets what was asked for here.
    const Lock lock(handles.mutex);
    if (handle.events != 0) handle.client.insist(kLocRegisterEvents, events_of(handle));
    if (handle.session_runs) handle.client.insist(kLocStartSession, periodic_session());
}

// Answers whether the session ran before. One that is to end is no longer asked for by a renewal.
bool set_session(M2MB_GNSS_T& handle, bool runs) {
    const Lock lock(handles.mutex);
    if (!runs) handle.client.forget(kLocStartSession);
    return std::exchange(handle.session_runs, runs);
}

void set_events(M2MB_GNSS_T& handle, std::uint64_t events) {
    const Lock lock(handles.mutex);
    // A registration still being insisted on has the old mask, and would undo the new one if it
    // came through later.
    handle.client.forget(kLocRegisterEvents);
    handle.events = events;
}

// While the service is away, there is nothing to end.
template <typename Request>
bool end(M2MB_GNSS_T& handle, std::uint32_t message, const Request& request) {
    const std::int32_t result = send(handle, message, request);
    return result == kPcxOk || result == kPcxNoServer;
}

}  // namespace

bool open_client(M2MB_GNSS_T& handle) {
    // A service that is still away is met when it comes.
    return handle.client.open(M2MB_PCX_LOC, on_indication, &handle, renew) ||
           handle.client.open_early(M2MB_PCX_LOC, on_indication, &handle, renew);
}

bool enable_positions(M2MB_GNSS_T& handle) {
    const bool was_enabled = handle.position != nullptr;
    if (!provide(handle.position)) return false;
    set_events(handle, handle.events | kLocPositionEvent);
    if (send(handle, kLocRegisterEvents, events_of(handle)) == kPcxOk) return true;
    // An earlier enable still holds, so its buffer and event stay.
    if (was_enabled) return false;
    set_events(handle, handle.events & ~kLocPositionEvent);
    static_cast<void>(withdraw(handle.position, handle.position_busy));  // nobody has it yet
    return false;
}

bool disable_positions(M2MB_GNSS_T& handle) {
    // A busy callback is refused before anything changes, so its session runs on. Otherwise the
    // order is session, event, buffer: the buffer goes when no more reports are asked for.
    if (handle.position_busy || !stop_positions(handle)) return false;
    set_events(handle, handle.events & ~kLocPositionEvent);
    if (end(handle, kLocRegisterEvents, events_of(handle)) &&
        withdraw(handle.position, handle.position_busy))
        return true;
    // The service was not enabled, so there is no event to put back.
    if (handle.position == nullptr) return false;
    set_events(handle, handle.events | kLocPositionEvent);
    // The modem may have taken it all the same.
    handle.client.insist(kLocRegisterEvents, events_of(handle));
    return false;
}

// A session that runs is started anew.
bool start_positions(M2MB_GNSS_T& handle) {
    const bool had_session = set_session(handle, true);
    if (send(handle, kLocStartSession, periodic_session()) == kPcxOk) return true;
    // The older session stays wanted: if the service is only away, the renewal starts it again
    // although this call fails.
    if (had_session) return false;
    // The session may run all the same: then only the answer was lost.
    set_session(handle, false);
    end(handle, kLocStopSession, loc_session_req{kSession});
    return false;
}

bool stop_positions(M2MB_GNSS_T& handle) {
    // Cleared before the request: reports are dropped from here on, and a service that restarts
    // meanwhile is not asked for the session again.
    const bool had_session = set_session(handle, false);
    if (end(handle, kLocStopSession, loc_session_req{kSession})) return true;
    set_session(handle, had_session);
    // The session may have ended all the same.
    if (had_session) handle.client.insist(kLocStartSession, periodic_session());
    return false;
}

}  // namespace gnss
