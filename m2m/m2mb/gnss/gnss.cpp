#include "m2m/m2mb/gnss/gnss.h"

#include <utility>

#include "m2m/m2mb/gnss/handle.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_gnss", TC_GNSS);

m2mb::HandleList<M2MB_GNSS_T> gnss::handles;

namespace {

using gnss::handles;

// Makes the handle the caller's until `is_in_call` is cleared. A second caller does not wait: it
// may be a callback that the first one waits for.
bool enter(M2MB_GNSS_T* handle) {
    const Lock lock(handles.mutex);
    if (handles.has(handle) && !std::exchange(handle->is_in_call, true)) return true;
    TRACE(ERROR, "handle %p is unknown or in use", static_cast<void*>(handle));
    return false;
}

template <typename Operation>
int call(M2MB_GNSS_T* handle, Operation operation) {
    if (!enter(handle)) return m2mb::kFailed;
    const bool done = operation(*handle);
    handle->is_in_call = false;
    return m2mb::done_if(done);
}

bool is_busy(const M2MB_GNSS_T& handle) { return handle.position_busy || handle.nmea_busy; }

bool disable_sentences(M2MB_GNSS_T& handle) {
    if (handle.nmea_busy || (handle.nmea_running && !m2mb_gnss_location_stop(&handle)))
        return false;
    return gnss::withdraw(handle.sentence, handle.nmea_busy);
}

bool start(M2MB_GNSS_T& handle) {
    const bool has_positions = handle.position != nullptr, had_session = handle.session_runs;
    if (has_positions && !gnss::start_positions(handle)) return false;
    if (handle.sentence == nullptr) return has_positions;
    if (handle.nmea_running || m2mb_gnss_location_start(&handle)) return true;
    if (has_positions && !had_session) gnss::stop_positions(handle);
    return false;
}

bool stop(M2MB_GNSS_T& handle) {
    const bool had_session = handle.session_runs;
    if (handle.position != nullptr && !gnss::stop_positions(handle)) return false;
    // Sentences may have been enabled since, and not started.
    const bool has_ended = handle.position != nullptr && !handle.nmea_running;
    if (handle.sentence == nullptr || has_ended || m2mb_gnss_location_stop(&handle)) return true;
    if (had_session) gnss::start_positions(handle);
    return false;
}

// The modem ends the client's session with the client.
void destroy(M2MB_GNSS_T* handle) {
    handle->client.close();
    handle->~M2MB_GNSS_T();
    m2mb_os_free(handle);
}

}  // namespace

int m2mb_gnss_init(M2MB_GNSS_T** out, M2MB_GNSS_CALLBACK callback, void* user_data) {
    M2MB_GNSS_T* handle = out != nullptr ? m2mb::make<M2MB_GNSS_T>().release() : nullptr;
    if (handle == nullptr) return m2mb::kFailed;
    handle->callback = callback;
    handle->user_data = user_data;
    if (gnss::open_client(*handle)) {
        if (const Lock lock(handles.mutex); handles.add(handle)) {
            *out = handle;
            return m2mb::kDone;
        }
    }
    destroy(handle);
    return m2mb::kFailed;
}

int m2mb_gnss_deinit(M2MB_GNSS_T* handle) {
    if (!enter(handle)) return m2mb::kFailed;
    if (is_busy(*handle) || (handle->position != nullptr && !gnss::disable_positions(*handle)) ||
        !disable_sentences(*handle)) {
        handle->is_in_call = false;
        return m2mb::kFailed;
    }
    if (const Lock lock(handles.mutex); !handles.remove(handle)) return m2mb::kFailed;
    destroy(handle);
    return m2mb::kDone;
}

int m2mb_gnss_enable(M2MB_GNSS_T* handle, std::uint8_t service) {
    return call(handle, [=](M2MB_GNSS_T& own) {
        if (service == M2MB_GNSS_SERVICE_POSITION_REPORT) return gnss::enable_positions(own);
        return service == M2MB_GNSS_SERVICE_NMEA_REPORT && gnss::provide(own.sentence);
    });
}

int m2mb_gnss_disable(M2MB_GNSS_T* handle, std::uint8_t service) {
    return call(handle, [=](M2MB_GNSS_T& own) {
        if (service == M2MB_GNSS_SERVICE_POSITION_REPORT) return gnss::disable_positions(own);
        return service == M2MB_GNSS_SERVICE_NMEA_REPORT && disable_sentences(own);
    });
}

int m2mb_gnss_start(M2MB_GNSS_T* handle) { return call(handle, start); }

int m2mb_gnss_stop(M2MB_GNSS_T* handle) { return call(handle, stop); }

void m2mb_gnss_release(M2MB_GNSS_T* handle) {
    for (;; m2mb_os_taskSleep(1)) {
        const Lock lock(handles.mutex);
        if (!handles.has(handle)) return;
        if (!handle->is_in_call && !is_busy(*handle) && handles.remove(handle)) break;
    }
    if (handle->nmea_running) m2mb_gnss_location_stop(handle);
    destroy(handle);
}
