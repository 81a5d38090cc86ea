// The platform's data calls.
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/iot_app/dss/requests.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

using module::request;

namespace {

// The payload lies in the module's region, and goes back there after the callback.
void dispatch_event(dss_callback callback, dss_handle handle, void* user_data, dss_event event,
                    dss_payload* payload) {
    void* const data = payload != nullptr ? payload->data : nullptr;
    callback(handle, user_data, event, payload);
    if (data != nullptr) kernel::byte_release(data);
    if (payload != nullptr) kernel::byte_release(payload);
}

}  // namespace

int dxi_DSS_Init(int mode) { return request(kDxiDssInit, mode); }

int dxi_DSS_Release(int mode) { return request(kDxiDssRelease, mode); }

int dxi_DSS_Get_Data_Srvc_Hndl(dss_callback callback, void* user_data, dss_handle* out) {
    return request(kDxiDssGetHandle, callback, user_data, out, dispatch_event);
}

int dxi_DSS_Rel_Data_Srvc_Hndl(dss_handle handle) { return request(kDxiDssReleaseHandle, handle); }

int dxi_DSS_Set_Data_Call_Param(dss_handle handle, std::uint8_t parameter, const dss_value* value) {
    return request(kDxiDssSetParameter, handle, parameter, value);
}

int dxi_DSS_Start_Data_Call(dss_handle handle) { return request(kDxiDssStart, handle); }

int dxi_DSS_Stop_Data_Call(dss_handle handle) { return request(kDxiDssStop, handle); }

int dxi_DSS_Get_Pkt_Stats(dss_handle handle, dss_statistics* out) {
    return request(kDxiDssGetStatistics, handle, out);
}

int dxi_DSS_Reset_Pkt_Stats(dss_handle handle) { return request(kDxiDssResetStatistics, handle); }

int dxi_DSS_Get_Call_End_Reason(dss_handle handle, dss_end_reason* out, std::uint8_t family) {
    return request(kDxiDssGetEndReason, handle, out, family);
}

int dxi_DSS_Get_Call_Tech(dss_handle handle, std::uint8_t* out) {
    return request(kDxiDssGetCallTechnology, handle, out);
}

int dxi_DSS_Get_Current_Data_Bearer_Tech(dss_handle handle, std::uint32_t* out) {
    return request(kDxiDssGetBearer, handle, out);
}

int dxi_DSS_Get_Device_Name(dss_handle handle, char* buffer, int length) {
    return request(kDxiDssGetDeviceName, handle, buffer, length);
}

int dxi_DSS_Get_Pcx_Port_Name(dss_handle handle, char* buffer, int length) {
    return request(kDxiDssGetPortName, handle, buffer, length);
}

int dxi_DSS_Get_IP_Addr_Count(dss_handle handle, std::uint32_t* out) {
    return request(kDxiDssGetAddressCount, handle, out);
}

int dxi_DSS_Get_IP_Addr(dss_handle handle, netmgr_addr_info* records, int count) {
    return request(kDxiDssGetAddresses, handle, records, count);
}

int dxi_DSS_Get_IP_Addr_per_family(dss_handle handle, netmgr_addr_info* record,
                                   std::uint8_t family) {
    return request(kDxiDssGetAddressOfFamily, handle, record, family);
}

int dxi_DSS_Get_Link_Mtu(dss_handle handle, std::uint32_t* out) {
    return request(kDxiDssGetMtu, handle, out);
}

int dxi_DSS_Get_Link_Mtu_per_family(dss_handle handle, std::uint8_t family, std::uint32_t* out) {
    return request(kDxiDssGetMtuOfFamily, handle, family, out);
}

int dxi_DSS_Nipd_Send(dss_handle handle, const void* data, std::uint32_t length,
                      std::uint8_t exception) {
    return request(kDxiDssNipdSend, handle, data, length, exception);
}

int dxi_DSS_Add_MO_Exception_IPdata_Filters(dss_handle handle, const dss_add_filters* filters,
                                            dss_added_filters* response) {
    return request(kDxiDssAddFilters, handle, filters, response);
}

int dxi_DSS_Remove_MO_Exception_IPdata_Filters(dss_handle handle,
                                               const dss_remove_filters* filters) {
    return request(kDxiDssRemoveFilters, handle, filters);
}

int dxi_DSS_Set_Data_Transfer_Status(dss_handle handle, std::uint32_t status) {
    return request(kDxiDssSetTransferStatus, handle, status);
}
