#include <cstring>

#include "core/kernel/module/module.h"
#include "dataservices/location/dxi/clients.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("dxi_location");

namespace {

using Client = dxi_loc_client;
using Table = dxi_loc_firmware_callbacks;

constexpr dxi_loc_error kSuccess = DXI_LOCATION_ERROR_SUCCESS,
                        kFailure = DXI_LOCATION_ERROR_GENERAL_FAILURE;

// The callback that an operation reports through.
struct Needs {
    bool (*is_in)(const Table& table);
    const char* otherwise;
};
template <auto kCallback>
constexpr Needs needs(const char* otherwise) {
    return {[](const Table& table) { return table.*kCallback != nullptr; }, otherwise};
}
constexpr Needs kNoCallback = needs<&Table::response>("");
constexpr Needs kTracking = needs<&Table::tracking>("Tracking callback missing");
constexpr Needs kBatching = needs<&Table::batching>("Batching callback missing");
constexpr Needs kBreach = needs<&Table::geofence_breach>("Geofence breach callback missing");
constexpr Needs kSingleShot = needs<&Table::single_shot>("Singleshot callback missing");
constexpr Needs kGnssData = needs<&Table::gnss_data>("Gnss Data callback missing");
constexpr Needs kMetaData = needs<&Table::meta_data>("Metadata callback missing");

dxi_loc_error refuse(dxi_loc_error error, const char* why) {
    LOC_LOG(ERROR, "%s", why);
    return error;
}

dxi_loc_error invalid() {
    return refuse(DXI_LOCATION_ERROR_INVALID_PARAMETER, "Invalid parameter");
}

dxi_loc_error unknown(std::uint32_t id) {
    LOC_LOG(ERROR, "Client %u not found", id);
    return DXI_LOCATION_ERROR_ID_UNKNOWN;
}

Client* find(std::uint32_t id) {
    return dxi_loc::find_client([=](const Client& one) { return one.id == id; });
}

// The checks that all operations share, in their order; then `operation(client)`.
template <typename Operation>
dxi_loc_error serve(std::uint32_t id, const Needs& callback, bool has_arguments,
                    Operation operation) {
    const Lock lock(dxi_loc::service_mutex());
    if (!LocationAPI::isEnabled()) {
        return refuse(DXI_LOCATION_ERROR_DISABLED, "Location is not enabled by control client.");
    }
    if (!has_arguments) return invalid();
    Client* client = find(id);
    if (client == nullptr) return unknown(id);
    if (!callback.is_in(client->callbacks))
        return refuse(DXI_LOCATION_ERROR_CALLBACK_MISSING, callback.otherwise);
    if (client->buffer_length == 0)
        return refuse(DXI_LOCATION_ERROR_NO_USER_BUFFER, "No user buffer");
    return operation(*client);
}

// For an operation that answers a new id.
template <typename Start>
dxi_loc_error start(std::uint32_t id, const Needs& callback, bool has_arguments, std::uint32_t* out,
                    Start operation) {
    return serve(id, callback, has_arguments && out != nullptr, [&](Client& client) {
        *out = operation(*client.api);
        return *out != 0 ? kSuccess : refuse(kFailure, "The request got no id");
    });
}

// For one that is about an id. The adapter knows whose it is; without an adapter the client has
// none.
template <typename Method, typename... Arguments>
dxi_loc_error change(std::uint32_t id, Method method, const Arguments&... arguments) {
    return serve(id, kNoCallback, true, [&](Client& client) {
        return (client.api->*method)(arguments...) ? kSuccess
                                                   : refuse(kFailure, "The request was not posted");
    });
}

LocationOptions to_engine(const dxi_loc_track_options& options, std::uint32_t mode) {
    return {options.size, options.min_interval_ms, options.min_distance, mode};
}

dxi_loc_error hand_out_ids(const Client& client, const loc::List<std::uint32_t>& ids,
                           std::uint32_t** out) {
    // The collective response takes the bytes before them.
    constexpr std::uint32_t kPerResponse = 5;
    const std::uint32_t offset = kPerResponse * ids.size();
    if (client.buffer_length < offset + kPerResponse)
        return refuse(kFailure, "The user buffer is too small");
    std::uint8_t* place = client.pUserSpaceBuffer + offset;
    const std::uint32_t size =
        std::min<std::uint32_t>(std::span(ids).size_bytes(), client.buffer_length - offset);
    if (kron_copy_to_module(client.module, place, size, ids.begin(), size) != 0) return kFailure;
    *out = reinterpret_cast<std::uint32_t*>(place);
    for (const std::uint32_t id : ids) LOC_LOG(MEDIUM, "geofence id %u", id);
    return kSuccess;
}

dxi_loc_error get_single_shot(std::uint32_t client, std::uint32_t power_level,
                              std::uint32_t* session) {
    return start(client, kSingleShot, power_level <= 1, session,
                 [=](LocationAPI& api) { return api.getSingleShot(power_level); });
}

}  // namespace

dxi_loc_error dxi_Loc_Init(std::uint32_t* client, const dxi_loc_firmware_callbacks* callbacks) {
    if (client == nullptr || callbacks == nullptr) return invalid();
    return dxi_loc::add_client(0, *callbacks, client);
}

dxi_loc_error dxi_Loc_Deinit(std::uint32_t client) { return dxi_loc::remove_client(0, client); }

dxi_loc_error dxi_Loc_Set_User_Buffer(std::uint32_t id, void* buffer, std::uint32_t length) {
    if (buffer == nullptr || length == 0) return invalid();
    const std::uint32_t skipped = std::min(-reinterpret_cast<std::uint32_t>(buffer) % 4, length);
    const Lock lock(dxi_loc::service_mutex());
    Client* client = find(id);
    if (client == nullptr) return unknown(id);
    const kernel::InterruptLock masked;
    client->pUserSpaceBuffer = static_cast<std::uint8_t*>(buffer) + skipped;
    client->buffer_length = length - skipped;
    return kSuccess;
}

dxi_loc_error dxi_Loc_Start_Tracking(std::uint32_t client, const dxi_loc_track_options* options,
                                     std::uint32_t* session) {
    return start(client, kTracking, options != nullptr, session, [=](LocationAPI& api) {
        return api.startTracking(to_engine(*options, LocationAPI::config().mode));
    });
}

dxi_loc_error dxi_Loc_Stop_Tracking(std::uint32_t client, std::uint32_t session) {
    return change(client, &LocationAPI::stopTracking, session);
}

dxi_loc_error dxi_Loc_Update_Tracking_Options(std::uint32_t client, std::uint32_t session,
                                              const dxi_loc_track_options* options) {
    if (options == nullptr) return invalid();
    return change(client, &LocationAPI::updateTrackingOptions, session,
                  to_engine(*options, LocationAPI::config().mode));
}

dxi_loc_error dxi_Loc_Start_Batching(std::uint32_t client, const dxi_loc_track_options* options,
                                     std::uint32_t* session) {
    if (options == nullptr) return invalid();
    return start(client, kBatching, true, session,
                 [=](LocationAPI& api) { return api.startBatching(to_engine(*options, 0)); });
}

dxi_loc_error dxi_Loc_Stop_Batching(std::uint32_t client, std::uint32_t session) {
    return change(client, &LocationAPI::stopBatching, session);
}

dxi_loc_error dxi_Loc_Update_Batching_Options(std::uint32_t client, std::uint32_t session,
                                              const dxi_loc_track_options* options) {
    if (options == nullptr) return invalid();
    return change(client, &LocationAPI::updateBatchingOptions, session, to_engine(*options, 0));
}

dxi_loc_error dxi_Loc_Get_Batched_Locations(std::uint32_t client, std::uint32_t session,
                                            std::uint32_t count) {
    return change(client, &LocationAPI::getBatchedLocations, session, count);
}

dxi_loc_error dxi_Loc_Add_Geofences(std::uint32_t id, std::uint32_t count,
                                    const dxi_loc_fence_options* options,
                                    const dxi_loc_fence_area* areas, std::uint32_t** out) {
    return serve(
        id, kBreach, options != nullptr && areas != nullptr && out != nullptr, [=](Client& client) {
            for (std::uint32_t i = 0; i < count; ++i) {
                LOC_LOG(MEDIUM,
                        "geofence %u: lat %.0f lon %.0f radius %.0f mask 0x%x responsiveness %u "
                        "dwell %u",
                        i, areas[i].latitude, areas[i].longitude, areas[i].radius,
                        options[i].breach_mask, options[i].responsiveness_ms,
                        options[i].dwell_time);
            }
            const loc::List<std::uint32_t> ids = client.api->addGeofences(count, options, areas);
            return ids.empty() ? refuse(kFailure, "Failed to add geofences.")
                               : hand_out_ids(client, ids, out);
        });
}

dxi_loc_error dxi_Loc_Remove_Geofences(std::uint32_t id, std::uint32_t count,
                                       const std::uint32_t* ids) {
    return serve(id, kNoCallback, ids != nullptr, [=](Client& client) {
        for (const std::uint32_t one : std::span(ids, count))
            LOC_LOG(MEDIUM, "remove geofence id %u", one);
        return client.api->removeGeofences({ids, count})
                   ? kSuccess
                   : refuse(kFailure, "Failed to remove geofences.");
    });
}

dxi_loc_error dxi_Loc_Get_Single_Shot(std::uint32_t client, std::uint8_t power_level,
                                      std::uint32_t* session) {
    return get_single_shot(client, power_level, session);
}

dxi_loc_error dxi_Loc_Get_Single_Shot_V2(std::uint32_t client,
                                         const dxi_loc_single_shot_options* options,
                                         std::uint32_t* session) {
    if (options != nullptr && session != nullptr)
        return get_single_shot(client, options->power_level, session);
    LOC_LOG(ERROR, "Invalid Args %p %p", static_cast<const void*>(options),
            static_cast<void*>(session));
    return DXI_LOCATION_ERROR_INVALID_PARAMETER;
}

dxi_loc_error dxi_Loc_Cancel_Single_Shot(std::uint32_t client, std::uint32_t session) {
    return change(client, &LocationAPI::cancelSingleShot, session);
}

dxi_loc_error dxi_Loc_Get_Best_Available_Position(std::uint32_t client, std::uint32_t* request) {
    return start(client, kSingleShot, true, request,
                 [](LocationAPI& api) { return api.getBestAvailablePosition(); });
}

dxi_loc_error dxi_Loc_Start_Get_Gnss_Data(std::uint32_t client, std::uint32_t* session) {
    return start(client, kGnssData, true, session,
                 [](LocationAPI& api) { return api.startGnssData(); });
}

dxi_loc_error dxi_Loc_Stop_Get_Gnss_Data(std::uint32_t client, std::uint32_t session) {
    return change(client, &LocationAPI::stopGnssData, session);
}

dxi_loc_error dxi_Loc_Get_Backoff_Time(std::uint32_t client, std::uint32_t* request) {
    return start(client, kMetaData, true, request,
                 [](LocationAPI& api) { return api.getBackoffTime(); });
}

dxi_loc_error dxi_Loc_Modify_Geofences() {
    return refuse(DXI_LOCATION_ERROR_NOT_SUPPORTED, "dxi_Loc_Modify_Geofences() not supported.");
}

dxi_loc_error dxi_Loc_Pause_Geofences() {
    return refuse(DXI_LOCATION_ERROR_NOT_SUPPORTED, "dxi_Loc_Pause_Geofences() not supported.");
}

dxi_loc_error dxi_Loc_Resume_Geofences() {
    return refuse(DXI_LOCATION_ERROR_NOT_SUPPORTED, "dxi_Loc_Resume_Geofences() not supported.");
}

dxi_loc_error dxi_Loc_Start_Motion_Tracking(std::uint32_t client) {
    LOC_LOG(ERROR, "dxi_Loc_Start_Motion_Tracking clientId=%d (NOT YET SUPPORTED)", int(client));
    return DXI_LOCATION_ERROR_NOT_SUPPORTED;
}

dxi_loc_error dxi_Loc_Stop_Motion_Tracking(std::uint32_t client) {
    LOC_LOG(ERROR, "dxi_Loc_Stop_Motion_Tracking clientId=%d (NOT YET SUPPORTED)", int(client));
    return DXI_LOCATION_ERROR_NOT_SUPPORTED;
}
