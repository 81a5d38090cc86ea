// The location requests of customer modules.
#include <cstring>

#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "dataservices/location/dxi/clients.h"
#include "dataservices/location/dxi/dxi.h"
#include "dataservices/location/task/os.h"

namespace {

using namespace dxi::arguments;

constexpr std::uint32_t kCallbacks = 10, kFirstCallbackId = 42;

struct TableWords {
    std::uint32_t size;
    std::uint32_t callbacks[kCallbacks];
    std::uint32_t unused;
};

bool read_table(TableWords& table, const void* given) {
    std::uint32_t size = 0;
    return kron_copy_from_user(&size, sizeof size, given, sizeof size) == 0 && size % 4 == 0 &&
           kron_copy_from_user(&table, sizeof table, given, size) == 0;
}

dxi_loc_error init(std::uint32_t* client, const void* callbacks, const void* dispatcher) {
    TableWords table{};
    if (!read_table(table, callbacks)) return DXI_LOCATION_ERROR_GENERAL_FAILURE;
    for (std::uint32_t i = 0; i < kCallbacks; ++i) {
        std::uint32_t& function = table.callbacks[i];
        if (function != 0 && kron_module_callback_register(kFirstCallbackId + i, 0, 0, function,
                                                           dxi::to_word(dispatcher), &function,
                                                           dxi_loc::Mailbox::returned) != 0) {
            return DXI_LOCATION_ERROR_GENERAL_FAILURE;
        }
    }
    dxi_loc_firmware_callbacks made;
    std::memcpy(static_cast<void*>(&made), &table, sizeof table);
    return dxi_loc::add_client(kron_current_module().id, made, client);
}

dxi_loc_error deinit(std::uint32_t client) {
    return dxi_loc::remove_client(kron_current_module().id, client);
}

void remove_clients_of(std::uint32_t module) {
    const auto is_its = [=](const dxi_loc_client& one) { return one.module == module; };
    while (const dxi_loc_client* client = dxi_loc::find_client(is_its))
        dxi_loc::remove_client(module, client->id);
}

// A call whose first argument is a client. That of anybody else becomes 0, which nobody has: so it
// is refused where an unknown one is.
template <auto kCall>
struct Own;
template <typename... Rest, dxi_loc_error (*kCall)(std::uint32_t, Rest...)>
struct Own<kCall> {
    static dxi_loc_error call(std::uint32_t id, Rest... rest) {
        const Lock lock(dxi_loc::service_mutex());
        const auto is_it = [id, module = kron_current_module().id](const dxi_loc_client& one) {
            return one.id == id && one.module == module;
        };
        return kCall(dxi_loc::find_client(is_it) != nullptr ? id : 0, rest...);
    }
};

template <auto kCall, typename... Arguments>
consteval dxi::Row of_client(dxi_loc_request id, Arguments... rest) {
    return dxi::row<Own<kCall>::call>(id, value, rest...);
}

// Null is left to the calls, which refuse it in their own order.
constexpr dxi::Argument kRecord = in.or_null(), kResult = out.or_null();
template <typename Element>
constexpr dxi::Argument kArray = reads(1).each(sizeof(Element)).copied().or_null();

constexpr dxi::Row kRows[] = {
    dxi::row<init>(kDxiLocInit, out, opaque, opaque).or_else(DXI_LOCATION_ERROR_GENERAL_FAILURE),
    dxi::row<deinit>(kDxiLocDeinit, value),
    of_client<dxi_Loc_Start_Tracking>(kDxiLocStartTracking, kRecord, kResult),
    of_client<dxi_Loc_Stop_Tracking>(kDxiLocStopTracking, value),
    of_client<dxi_Loc_Update_Tracking_Options>(kDxiLocUpdateTrackingOptions, value, kRecord),
    of_client<dxi_Loc_Start_Batching>(kDxiLocStartBatching, kRecord, kResult),
    of_client<dxi_Loc_Stop_Batching>(kDxiLocStopBatching, value),
    of_client<dxi_Loc_Update_Batching_Options>(kDxiLocUpdateBatchingOptions, value, kRecord),
    of_client<dxi_Loc_Get_Batched_Locations>(kDxiLocGetBatchedLocations, value, value),
    of_client<dxi_Loc_Add_Geofences>(kDxiLocAddGeofences, value, kArray<dxi_loc_fence_options>,
                                     kArray<dxi_loc_fence_area>, kResult),
    of_client<dxi_Loc_Remove_Geofences>(kDxiLocRemoveGeofences, value, kArray<std::uint32_t>),
    dxi::row<dxi_Loc_Modify_Geofences>(kDxiLocModifyGeofences),
    dxi::row<dxi_Loc_Pause_Geofences>(kDxiLocPauseGeofences),
    dxi::row<dxi_Loc_Resume_Geofences>(kDxiLocResumeGeofences),
    of_client<dxi_Loc_Get_Single_Shot>(kDxiLocGetSingleShot, value, kResult),
    of_client<dxi_Loc_Cancel_Single_Shot>(kDxiLocCancelSingleShot, value),
    of_client<dxi_Loc_Set_User_Buffer>(kDxiLocSetUserBuffer, writes(2), value),
    of_client<dxi_Loc_Start_Get_Gnss_Data>(kDxiLocStartGetGnssData, kResult),
    of_client<dxi_Loc_Stop_Get_Gnss_Data>(kDxiLocStopGetGnssData, value),
    of_client<dxi_Loc_Get_Backoff_Time>(kDxiLocGetBackoffTime, kResult),
    of_client<dxi_Loc_Get_Best_Available_Position>(kDxiLocGetBestAvailablePosition, kResult),
    of_client<dxi_Loc_Get_Single_Shot_V2>(kDxiLocGetSingleShotV2, kRecord, kResult),
    dxi::row<dxi_Loc_Start_Motion_Tracking>(kDxiLocStartMotionTracking, value),
    dxi::row<dxi_Loc_Stop_Motion_Tracking>(kDxiLocStopMotionTracking, value),
};
constexpr dxi::Block kBlock{.rows = kRows,
                            .refused = DXI_LOCATION_ERROR_INVALID_PARAMETER,
                            .unknown = DXI_LOCATION_ERROR_GENERAL_FAILURE};

// A module that asks faster than the modem answers waits here, and does not fill the heap.
std::int32_t dxi_loc_dispatcher(const dxi::Request& request) {
    constexpr std::uint32_t kMostPending = 64, kLookAgainMs = 10;
    while (LocationAPI::pendingMessages() > kMostPending) {
        if (dxi_caller_is_ending()) return DXI_LOCATION_ERROR_GENERAL_FAILURE;
        loc_sleep_ms(kLookAgainMs);
    }
    const dxi_loc::Mailbox::Pause pause(kron_current_module().id, request.words[0]);
    return kBlock(request);
}

}  // namespace

void init_location_hal_test() {
    kron_dxi_register(dxi::kLocationIds, dxi::handler<dxi_loc_dispatcher>);
    kron_module_on_end(remove_clients_of);
}
