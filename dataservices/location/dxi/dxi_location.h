// Positions for customer modules, and for firmware that calls the same functions.
//
//     dxi_Loc_Init(&client, &callbacks);
//     dxi_Loc_Set_User_Buffer(client, buffer, sizeof buffer);
//     dxi_Loc_Start_Tracking(client, &options, &session);
//
// A call answers whether the request was taken; its outcome comes to the response callback under
// the id that the call has stored. Each report for a module is copied to the start of its buffer,
// and stays there until the callback has returned. One that does not fit is dropped.
#pragma once

#include <cstdint>

#include "dataservices/location/records/records.h"

enum dxi_loc_error : std::uint32_t {
    DXI_LOCATION_ERROR_SUCCESS = 0,
    DXI_LOCATION_ERROR_GENERAL_FAILURE = 1,
    DXI_LOCATION_ERROR_CALLBACK_MISSING = 2,
    DXI_LOCATION_ERROR_INVALID_PARAMETER = 3,
    DXI_LOCATION_ERROR_ID_UNKNOWN = 5,
    DXI_LOCATION_ERROR_NO_USER_BUFFER = 7,
    DXI_LOCATION_ERROR_NOT_SUPPORTED = 9,  // from `dxi_Loc_Init`: location is disabled in its file
    DXI_LOCATION_ERROR_TIMEOUT = 10,
    DXI_LOCATION_ERROR_DISABLED = 12,  // by the control client
    DXI_LOCATION_ERROR_BEST_AVAIL_POS_INVALID = 13,
};

struct dxi_loc_track_options {
    std::uint32_t size = 12;
    std::uint32_t min_interval_ms = 0;
    std::uint32_t min_distance = 0;  // metres; 0: a position in every interval
};

struct dxi_loc_single_shot_options {
    std::uint32_t size = 8;
    std::uint32_t power_level = 0;
};

struct dxi_loc_meta_data {
    std::uint32_t size = 16;
    std::uint32_t flags = 0;
    std::uint32_t backoff_ms = 0;
    std::uint32_t unused = 0;
};

// The first three are required. `Report<T>` is how a record arrives.
template <template <typename> typename Report>
struct dxi_loc_callback_table {
    std::uint32_t size = 48;  // what lies behind it counts as null
    void (*capabilities)(std::uint32_t mask) = nullptr;
    void (*response)(dxi_loc_error error, std::uint32_t id) = nullptr;
    void (*collective_response)(std::uint32_t count, const std::uint8_t* errors,
                                const std::uint32_t* ids) = nullptr;
    void (*tracking)(Report<dxi_loc_fix> fix) = nullptr;
    void (*batching)(std::uint32_t count, const dxi_loc_fix* fixes) = nullptr;
    void (*geofence_breach)(Report<dxi_loc_breach> breach) = nullptr;
    void (*single_shot)(Report<dxi_loc_fix> fix, dxi_loc_error error) = nullptr;
    void (*gnss_data)(Report<dxi_loc_gnss_data> data) = nullptr;
    void (*meta_data)(Report<dxi_loc_meta_data> data) = nullptr;
    void (*nmea)(Report<dxi_loc_nmea> sentence) = nullptr;  // needs a buffer of 224 bytes
    std::uint32_t unused = 0;
};
template <typename Record>
using dxi_loc_in_buffer = const Record*;
template <typename Record>
using dxi_loc_by_value = Record;

// A module's callbacks run in its callback thread, those of the firmware in the location task.
using dxi_loc_callbacks = dxi_loc_callback_table<dxi_loc_in_buffer>;
using dxi_loc_firmware_callbacks = dxi_loc_callback_table<dxi_loc_by_value>;
static_assert(sizeof(dxi_loc_callbacks) == 48);

enum dxi_loc_request : std::uint32_t {
    kDxiLocInit = 0x10000,
    kDxiLocDeinit,
    kDxiLocStartTracking,
    kDxiLocStopTracking,
    kDxiLocUpdateTrackingOptions,
    kDxiLocStartBatching,
    kDxiLocStopBatching,
    kDxiLocUpdateBatchingOptions,
    kDxiLocGetBatchedLocations,
    kDxiLocAddGeofences,
    kDxiLocRemoveGeofences,
    kDxiLocModifyGeofences,
    kDxiLocPauseGeofences,
    kDxiLocResumeGeofences,
    kDxiLocGetSingleShot,
    kDxiLocCancelSingleShot,
    kDxiLocSetUserBuffer,
    kDxiLocStartGetGnssData,
    kDxiLocStopGetGnssData,
    kDxiLocGetBackoffTime,
    kDxiLocGetBestAvailablePosition,
    kDxiLocGetSingleShotV2,
    kDxiLocStartMotionTracking,
    kDxiLocStopMotionTracking,
};

// For a module, which may have 32 clients; and for the firmware, in whatever thread.
dxi_loc_error dxi_Loc_Init(std::uint32_t* client, const dxi_loc_callbacks* callbacks);
dxi_loc_error dxi_Loc_Init(std::uint32_t* client, const dxi_loc_firmware_callbacks* callbacks);
// Ends all that the client has started.
dxi_loc_error dxi_Loc_Deinit(std::uint32_t client);
// Before all of the following. The buffer is used from its first multiple of 4 on.
dxi_loc_error dxi_Loc_Set_User_Buffer(std::uint32_t client, void* buffer, std::uint32_t length);

// A client with a session gets every position that the engine finds, for whomever.
dxi_loc_error dxi_Loc_Start_Tracking(std::uint32_t client, const dxi_loc_track_options* options,
                                     std::uint32_t* session);
dxi_loc_error dxi_Loc_Stop_Tracking(std::uint32_t client, std::uint32_t session);
dxi_loc_error dxi_Loc_Update_Tracking_Options(std::uint32_t client, std::uint32_t session,
                                              const dxi_loc_track_options* options);

// The engine collects positions until they are asked for, or until BATCH_SIZE are there.
dxi_loc_error dxi_Loc_Start_Batching(std::uint32_t client, const dxi_loc_track_options* options,
                                     std::uint32_t* session);
dxi_loc_error dxi_Loc_Stop_Batching(std::uint32_t client, std::uint32_t session);
dxi_loc_error dxi_Loc_Update_Batching_Options(std::uint32_t client, std::uint32_t session,
                                              const dxi_loc_track_options* options);
dxi_loc_error dxi_Loc_Get_Batched_Locations(std::uint32_t client, std::uint32_t session,
                                            std::uint32_t count);

// Both are answered by the collective response. The buffer must hold 5 x count + 5 bytes; `ids`
// gets the address of the new ids in it, as far as it holds them, and they stay until the next
// report.
dxi_loc_error dxi_Loc_Add_Geofences(std::uint32_t client, std::uint32_t count,
                                    const dxi_loc_fence_options* options,
                                    const dxi_loc_fence_area* areas, std::uint32_t** ids);
dxi_loc_error dxi_Loc_Remove_Geofences(std::uint32_t client, std::uint32_t count,
                                       const std::uint32_t* ids);

// Power level 0 starts the receiver; 1 takes what the engine knows, or what the cells tell.
dxi_loc_error dxi_Loc_Get_Single_Shot(std::uint32_t client, std::uint8_t power_level,
                                      std::uint32_t* session);
dxi_loc_error dxi_Loc_Get_Single_Shot_V2(std::uint32_t client,
                                         const dxi_loc_single_shot_options* options,
                                         std::uint32_t* session);
dxi_loc_error dxi_Loc_Cancel_Single_Shot(std::uint32_t client, std::uint32_t session);
dxi_loc_error dxi_Loc_Get_Best_Available_Position(std::uint32_t client,
                                                  std::uint32_t* request);  // to `single_shot`

dxi_loc_error dxi_Loc_Start_Get_Gnss_Data(std::uint32_t client, std::uint32_t* session);
dxi_loc_error dxi_Loc_Stop_Get_Gnss_Data(std::uint32_t client, std::uint32_t session);
dxi_loc_error dxi_Loc_Get_Backoff_Time(std::uint32_t client,
                                       std::uint32_t* request);  // to `meta_data`

// Not supported.
dxi_loc_error dxi_Loc_Modify_Geofences();
dxi_loc_error dxi_Loc_Pause_Geofences();
dxi_loc_error dxi_Loc_Resume_Geofences();
dxi_loc_error dxi_Loc_Start_Motion_Tracking(std::uint32_t client);
dxi_loc_error dxi_Loc_Stop_Motion_Tracking(std::uint32_t client);
