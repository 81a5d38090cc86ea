/*
 * Lets customer modules use the calls with a handle. Each row of kRows ties a request to a
 * function and to the rules for its arguments, kHandles records which module owns which handle,
 * and refusal turns a broken rule into an answer of device_info.h. No request is served until
 * register_dxi_device_info_txm2 has run.
 */
#include "dataservices/iot_app/device_info/requests.h"

#include "core/kernel/dxi/block.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/netservice/regions/regions.h"

namespace {

constexpr std::uint8_t kCallbackId = 84;

int release(device_info_handle handle) {
    // The region is filed under the handle, so it goes while the number is still taken.
    net_utils_del_shm_region(handle, net::kRegionDeviceInfo);
    return dxi_Device_Info_Release2(handle);
}

// Also runs release for handles a module leaves open.
constexpr dxi::Owned kHandles{[](std::uint32_t handle) { release(handle); },
                              {.most = 5, .of_all = 20, .for_newcomers = 5}};

// Somebody else's handle is answered like one that does not exist, which depends on whether any is
// open.
device_info_handle own_or_none(device_info_handle handle) {
    return kHandles.is_own(handle) ? handle : 0;
}

// Takes any handle and lets Get2 judge it, so a module gets kInfoNotInitialised before anything is
// open.
int get(device_info_handle handle, std::uint8_t id, device_info_record* record) {
    return dxi_Device_Info_Get2(own_or_none(handle), id, record);
}

int set(device_info_handle handle, std::uint8_t id, std::uint32_t count,
        const std::uint32_t* values) {
    // A timer is the first value, so there must be one.
    const bool is_timer = id == kInfoPsmTimer || id == kInfoActiveTimer;
    // A null pointer is let through: device_info_write answers it with kInfoFailed.
    if (is_timer && count == 0 && values != nullptr) return kInfoBadParameter;
    return dxi_Device_Info_Set(own_or_none(handle), id, count, values);
}

using namespace dxi::arguments;
// In the last row, reads(2) takes the length from argument 2, the count, at four bytes each.
constexpr dxi::Row kRows[] = {
    dxi::row<dxi_Device_Info_Init2>(kDxiInfoInit, opens(kHandles)),
    dxi::row<get>(kDxiInfoGet, value, value, out.or_null()),
    dxi::row<release>(kDxiInfoRelease, closes(kHandles)),
    dxi::row<dxi_Device_Info_Set_Callback2>(kDxiInfoSetCallback, own(kHandles), value,
                                            callback_as(kCallbackId).or_null()),
    dxi::row<dxi_Device_Info_Reset>(kDxiInfoReset, own(kHandles)),
    dxi::row<set>(kDxiInfoSet, value, value, value,
                  reads(2).each(sizeof(std::uint32_t)).copied().or_null()),
};

std::int32_t refusal(dxi::Refusal why) {
    switch (why) {
        case dxi::Refusal::kHandle:
            return kInfoBadHandle;
        case dxi::Refusal::kCallback:
            return kInfoFailed;
        case dxi::Refusal::kTooMany:
            return kInfoNoFreeHandle;
        case dxi::Refusal::kHeapFull:
            return kInfoNoMemory;
        default:
            return kInfoBadParameter;
    }
}

constexpr dxi::Block kBlock{.rows = kRows, .answer = refusal};

}  // namespace

const kron_dxi_handler dxi_Device_Info_Handler = dxi::handler<kBlock>;

int register_dxi_device_info_txm2() {
    return kron_dxi_register(dxi::kDeviceInfoIds, dxi_Device_Info_Handler);
}
