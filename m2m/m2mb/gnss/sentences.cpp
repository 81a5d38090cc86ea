#include <algorithm>
#include <utility>

#include "dataservices/location/dxi/dxi.h"
#include "m2m/m2mb/gnss/handle.h"

namespace {

using gnss::handles;

constexpr dxi_loc_error kSuccess = DXI_LOCATION_ERROR_SUCCESS;
constexpr dxi_loc_track_options kEverySecond{.size = 16, .min_interval_ms = 1000};

// Every running handle has a client of its own, and takes only that one's sentences.
M2MB_GNSS_T* begin_delivery(std::uint32_t client) {
    const Lock lock(handles.mutex);
    M2MB_GNSS_T* handle = handles.find(
        [=](const M2MB_GNSS_T& one) { return one.nmea_running && one.engine_client == client; });
    if (handle == nullptr || handle->callback == nullptr || handle->sentence == nullptr)
        return nullptr;
    handle->nmea_busy = true;
    return handle;
}

void on_sentence(dxi_loc_nmea sentence) {
    M2MB_GNSS_T* handle = begin_delivery(dxi_loc_reported_client());
    if (handle == nullptr) return;
    auto& text = handle->sentence->text;
    const std::uint32_t length = std::min<std::uint32_t>(sentence.length, sizeof text - 1);
    *std::copy_n(sentence.text, length, text) = '\0';
    handle->callback(handle, M2MB_GNSS_SERVICE_NMEA_REPORT, length, text, handle->user_data);
    handle->nmea_busy = false;
}

constexpr dxi_loc_firmware_callbacks kCallbacks{
    .capabilities = [](std::uint32_t) {},
    .response = [](dxi_loc_error, std::uint32_t) {},
    .collective_response = [](std::uint32_t, const std::uint8_t*, const std::uint32_t*) {},
    .tracking = [](dxi_loc_fix) {},
    .nmea = on_sentence,
};

int end_client(M2MB_GNSS_T& handle) {
    handle.nmea_running = false;
    const dxi_loc_error error = dxi_Loc_Deinit(std::exchange(handle.engine_client, 0));
    handle.engine_buffer.reset();
    return m2mb::done_if(error == kSuccess);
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
        dxi_Loc_Start_Tracking(client, &kEverySecond, &handle->tracking_session) == kSuccess) {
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
