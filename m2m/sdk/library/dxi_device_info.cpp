// The platform's device information.
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/device_info/requests.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

using module::request;

namespace {

// The record lies in the module's region, and goes back there after the callback.
void dispatch_change(device_info_callback2 callback, device_info_handle handle,
                     device_info_record* record) {
    callback(handle, record);
    kernel::byte_release(record);
}

}  // namespace

int dxi_Device_Info_Init2(device_info_handle* out) { return request(kDxiInfoInit, out); }

int dxi_Device_Info_Get2(device_info_handle handle, std::uint8_t id, device_info_record* record) {
    return request(kDxiInfoGet, handle, id, record);
}

int dxi_Device_Info_Set(device_info_handle handle, std::uint8_t id, std::uint32_t count,
                        const std::uint32_t* values) {
    return request(kDxiInfoSet, handle, id, count, values);
}

int dxi_Device_Info_Set_Callback2(device_info_handle handle, std::uint8_t id,
                                  device_info_callback2 callback) {
    return request(kDxiInfoSetCallback, handle, id, callback, dispatch_change);
}

int dxi_Device_Info_Release2(device_info_handle handle) { return request(kDxiInfoRelease, handle); }

int dxi_Device_Info_Reset(device_info_handle handle) { return request(kDxiInfoReset, handle); }
