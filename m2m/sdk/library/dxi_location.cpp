// The platform's location service.
#include "dataservices/location/dxi/dxi_location.h"

#include "m2m/sdk/library/module.h"

namespace {

template <typename... Arguments>
dxi_loc_error ask(dxi_loc_request id, Arguments... arguments) {
    return static_cast<dxi_loc_error>(module::request(id, arguments...));
}

}  // namespace

dxi_loc_error dxi_Loc_Init(std::uint32_t* client, const dxi_loc_callbacks* callbacks) {
    return ask(kDxiLocInit, client, callbacks, module::dispatch);
}

dxi_loc_error dxi_Loc_Deinit(std::uint32_t client) { return ask(kDxiLocDeinit, client); }

dxi_loc_error dxi_Loc_Set_User_Buffer(std::uint32_t client, void* buffer, std::uint32_t length) {
    return ask(kDxiLocSetUserBuffer, client, buffer, length);
}

dxi_loc_error dxi_Loc_Start_Tracking(std::uint32_t client, const dxi_loc_track_options* options,
                                     std::uint32_t* session) {
    return ask(kDxiLocStartTracking, client, options, session);
}

dxi_loc_error dxi_Loc_Stop_Tracking(std::uint32_t client, std::uint32_t session) {
    return ask(kDxiLocStopTracking, client, session);
}

dxi_loc_error dxi_Loc_Update_Tracking_Options(std::uint32_t client, std::uint32_t session,
                                              const dxi_loc_track_options* options) {
    return ask(kDxiLocUpdateTrackingOptions, client, session, options);
}

dxi_loc_error dxi_Loc_Start_Batching(std::uint32_t client, const dxi_loc_track_options* options,
                                     std::uint32_t* session) {
    return ask(kDxiLocStartBatching, client, options, session);
}

dxi_loc_error dxi_Loc_Stop_Batching(std::uint32_t client, std::uint32_t session) {
    return ask(kDxiLocStopBatching, client, session);
}

dxi_loc_error dxi_Loc_Update_Batching_Options(std::uint32_t client, std::uint32_t session,
                                              const dxi_loc_track_options* options) {
    return ask(kDxiLocUpdateBatchingOptions, client, session, options);
}

dxi_loc_error dxi_Loc_Get_Batched_Locations(std::uint32_t client, std::uint32_t session,
                                            std::uint32_t count) {
    return ask(kDxiLocGetBatchedLocations, client, session, count);
}

dxi_loc_error dxi_Loc_Add_Geofences(std::uint32_t client, std::uint32_t count,
                                    const dxi_loc_fence_options* options,
                                    const dxi_loc_fence_area* areas, std::uint32_t** ids) {
    return ask(kDxiLocAddGeofences, client, count, options, areas, ids);
}

dxi_loc_error dxi_Loc_Remove_Geofences(std::uint32_t client, std::uint32_t count,
                                       const std::uint32_t* ids) {
    return ask(kDxiLocRemoveGeofences, client, count, ids);
}

dxi_loc_error dxi_Loc_Get_Single_Shot(std::uint32_t client, std::uint8_t power_level,
                                      std::uint32_t* session) {
    return ask(kDxiLocGetSingleShot, client, power_level, session);
}

dxi_loc_error dxi_Loc_Get_Single_Shot_V2(std::uint32_t client,
                                         const dxi_loc_single_shot_options* options,
                                         std::uint32_t* session) {
    return ask(kDxiLocGetSingleShotV2, client, options, session);
}

dxi_loc_error dxi_Loc_Cancel_Single_Shot(std::uint32_t client, std::uint32_t session) {
    return ask(kDxiLocCancelSingleShot, client, session);
}

dxi_loc_error dxi_Loc_Get_Best_Available_Position(std::uint32_t client, std::uint32_t* request) {
    return ask(kDxiLocGetBestAvailablePosition, client, request);
}

dxi_loc_error dxi_Loc_Start_Get_Gnss_Data(std::uint32_t client, std::uint32_t* session) {
    return ask(kDxiLocStartGetGnssData, client, session);
}

dxi_loc_error dxi_Loc_Stop_Get_Gnss_Data(std::uint32_t client, std::uint32_t session) {
    return ask(kDxiLocStopGetGnssData, client, session);
}

dxi_loc_error dxi_Loc_Get_Backoff_Time(std::uint32_t client, std::uint32_t* request) {
    return ask(kDxiLocGetBackoffTime, client, request);
}

dxi_loc_error dxi_Loc_Modify_Geofences() { return ask(kDxiLocModifyGeofences); }

dxi_loc_error dxi_Loc_Pause_Geofences() { return ask(kDxiLocPauseGeofences); }

dxi_loc_error dxi_Loc_Resume_Geofences() { return ask(kDxiLocResumeGeofences); }

dxi_loc_error dxi_Loc_Start_Motion_Tracking(std::uint32_t client) {
    return ask(kDxiLocStartMotionTracking, client);
}

dxi_loc_error dxi_Loc_Stop_Motion_Tracking(std::uint32_t client) {
    return ask(kDxiLocStopMotionTracking, client);
}
