/*
 * Delivers sentences through a client of the location services that exists from start to stop. The
 * engine's callbacks carry no handle, so it is looked up under the list's mutex by the number of
 * the reported client. A start opens the client, lends it a buffer, requests tracking and waits
 * for the first response; if a step fails, end_client undoes the rest.
 */
#include <algorithm>
#include <utility>

#include "core/kernel/dxi/waits.h"
#include "dataservices/location/dxi/dxi.h"
#include "m2m/m2mb/gnss/handle.h"

namespace {

using gnss::handles;

constexpr dxi_loc_error kSuccess = DXI_LOCATION_ERROR_SUCCESS;
constexpr dxi_loc_track_options kEverySecond{.size = 16, .min_interval_ms = 1000};
constexpr std::uint32_t kAnswered = 1, kAnswerWaitMs = 3000;

// Every running handle has a client of its own, and takes only that one's sentences.
M2MB_GNSS_T* begin_delivery(std::uint32_t client) {
    const Lock lock(handles.mutex);
    M2MB_GNSS_T* handle = handles.find(
        [=](const M2MB_GNSS_T& one) { return one.nmea_running && one.engine_client == client; });
    if (handle == nullptr || handle->callback == nullptr || handle->sentence == nullptr)
        return nullptr;
    // Set under the lock of the lookup, so that the text cannot be freed before the callback has
    // returned.
    handle->nmea_busy = true;
    return handle;
}

void on_sentence(dxi_loc_nmea sentence) {
    M2MB_GNSS_T* handle = begin_delivery(dxi_loc_reported_client());
    if (handle == nullptr) return;
    auto& text = handle->sentence->text;
    // Leaves room for the NUL: 400 characters are cut to 299, while 80 stay 80. The callback's
    // size does not count the NUL.
    const std::uint32_t length = std::min<std::uint32_t>(sentence.length, sizeof text - 1);
    *std::copy_n(sentence.text, length, text) = '\0';
    handle->callback(handle, M2MB_GNSS_SERVICE_NMEA_REPORT, length, text, handle->user_data);
    handle->nmea_busy = false;
}

// The first one is that to the start.
void on_response(dxi_loc_error error, std::uint32_t) {
    const std::uint32_t client = dxi_loc_reported_client();
    const Lock lock(handles.mutex);
    M2MB_GNSS_T* handle = handles.find([=](const M2MB_GNSS_T& one) {
        // Responses that come when nobody waits, such as that to a stop, match no handle.
        return one.start_answered != nullptr && one.engine_client == client;
    });
    if (handle == nullptr) return;
    handle->start_refused = error != kSuccess;
    // The signal is on the stack of `track`, which clears the pointer under this mutex before it
    // destroys the signal.
    kron_signal_set(handle->start_answered, kAnswered);
}

constexpr dxi_loc_firmware_callbacks kCallbacks{
    .capabilities = [](std::uint32_t) {},
    .response = on_response,
    .collective_response = [](std::uint32_t, const std::uint8_t*, const std::uint32_t*) {},
    .tracking = [](dxi_loc_fix) {},
    .nmea = on_sentence,
};

int end_client(M2MB_GNSS_T& handle) {
    // Cleared first, so that sentences arriving during the deinit are dropped. The buffer is freed
    // last, since the engine had it until then.
    handle.nmea_running = false;
    const dxi_loc_error error = dxi_Loc_Deinit(std::exchange(handle.engine_client, 0));
    handle.engine_buffer.reset();
    return m2mb::done_if(error == kSuccess);
}

// False when the engine refuses. One that is away answers when it is back: then the start counts.
bool track(M2MB_GNSS_T& handle) {
    kron_signal_t answered;
    kron_signal_init(&answered);
    // Both are set before the request, as the response may come before it returns.
    handle.start_refused = false;
    handle.start_answered = &answered;
    const bool is_taken = dxi_Loc_Start_Tracking(handle.engine_client, &kEverySecond,
                                                 &handle.tracking_session) == kSuccess;
    // Running out of time is no failure: after 3 s without an answer `start_refused` is still
    // false.
    if (is_taken) dxi::wait(&answered, kAnswered, kAnswerWaitMs * kKronCountsPerMs);
    {
        const Lock lock(handles.mutex);
        handle.start_answered = nullptr;
    }
    kron_signal_destroy(&answered);
    return is_taken && !handle.start_refused;
}

}  // namespace

int m2mb_gnss_location_start(M2MB_GNSS_T* handle) {
    if (dxi_Loc_Init(&handle->engine_client, &kCallbacks) != kSuccess) return m2mb::kFailed;
    // Before the request: the first sentences may come before it returns.
    handle->nmea_running = true;
    const std::uint32_t client = handle->engine_client;
    auto& buffer = handle->engine_buffer;
    if (gnss::provide(buffer) &&
        dxi_Loc_Set_User_Buffer(client, buffer.get(), sizeof *buffer) == kSuccess &&
        track(*handle)) {
        return m2mb::kDone;
    }
    end_client(*handle);
    return m2mb::kFailed;
}

int m2mb_gnss_location_stop(M2MB_GNSS_T* handle) {
    if (!handle->nmea_running) return m2mb::kFailed;
    // Should this be refused, the session ends with its client.
    dxi_Loc_Stop_Tracking(handle->engine_client, handle->tracking_session);
    return end_client(*handle);
}
