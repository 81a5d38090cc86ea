// Data calls, for the firmware and for customer modules (`m2m/sdk` has the same calls).
//
//     const dss_handle call = dss_wrap_get_data_srvc_hndl(on_event, nullptr);
//     const dss_value apn{"internet", 8};
//     dxi_DSS_Set_Data_Call_Param(call, kDssApn, &apn);
//     dxi_DSS_Start_Data_Call(call);  // `on_event` hears DSS_EVT_NET_IS_CONN or DSS_EVT_NET_NO_NET
//
// The callbacks of the firmware run in the thread of the data-call manager and may call anything
// here. Handles with the same APN and family share one call, which ends with its last user. Every
// start ends in one of the two events; `dataservices/netmgr/calls` has the rules.
#pragma once

#include <cstdint>

#include "dataservices/netmgr/calls/records.h"

// Some networks accept each call of a SIM and end it at once, for example when its credit is used
// up. So who asks again by himself pauses behind calls that have not lasted that long.
inline constexpr std::uint32_t kDssLastingSeconds = 60;

// What the calls answer.
enum dss_result : std::int32_t {
    kDssOk = 0,
    kDssFailed = -1,        // also an unknown handle, and a question about a call that is not up
    kDssBadParameter = -2,  // null, or out of range
    kDssNoMemory = -3,
    kDssFlowSuspended = -20027,
};

// There is nothing to set up: both answer 0.
int dxi_DSS_Init(int mode);
int dxi_DSS_Release(int mode);

int dxi_DSS_Get_Data_Srvc_Hndl(dss_callback callback, void* user_data, dss_handle* out);
int dxi_DSS_Rel_Data_Srvc_Hndl(dss_handle handle);  // ends its call; no event follows

int dxi_DSS_Set_Data_Call_Param(dss_handle handle, std::uint8_t parameter, const dss_value* value);
int dxi_DSS_Start_Data_Call(dss_handle handle);
int dxi_DSS_Stop_Data_Call(dss_handle handle);

int dxi_DSS_Get_Pkt_Stats(dss_handle handle, dss_statistics* out);
int dxi_DSS_Reset_Pkt_Stats(dss_handle handle);  // for this handle; the others count on
// `family` is a `dss_family_index`; that of non-IP calls reads the reason of IPv4.
int dxi_DSS_Get_Call_End_Reason(dss_handle handle, dss_end_reason* out, std::uint8_t family);
int dxi_DSS_Get_Call_Tech(dss_handle handle, std::uint8_t* out);
int dxi_DSS_Get_Current_Data_Bearer_Tech(dss_handle handle, std::uint32_t* out);  // LTE is 14
int dxi_DSS_Get_Device_Name(dss_handle handle, char* buffer, int length);
int dxi_DSS_Get_Pcx_Port_Name(dss_handle handle, char* buffer, int length);

// One record for each family that is up, IPv4 first. `family` is a `dss_ip_version`.
int dxi_DSS_Get_IP_Addr_Count(dss_handle handle, std::uint32_t* out);
int dxi_DSS_Get_IP_Addr(dss_handle handle, netmgr_addr_info* records, int count);
int dxi_DSS_Get_IP_Addr_per_family(dss_handle handle, netmgr_addr_info* record,
                                   std::uint8_t family);
int dxi_DSS_Get_Link_Mtu(dss_handle handle, std::uint32_t* out);
int dxi_DSS_Get_Link_Mtu_per_family(dss_handle handle, std::uint8_t family, std::uint32_t* out);

// At most the link's MTU. `exception` is a `dss_exception`.
int dxi_DSS_Nipd_Send(dss_handle handle, const void* data, std::uint32_t length,
                      std::uint8_t exception);
int dxi_DSS_Add_MO_Exception_IPdata_Filters(dss_handle handle, const dss_add_filters* request,
                                            dss_added_filters* response);
int dxi_DSS_Remove_MO_Exception_IPdata_Filters(dss_handle handle,
                                               const dss_remove_filters* request);
int dxi_DSS_Set_Data_Transfer_Status(dss_handle handle, std::uint32_t status);  // 0 to 2

// ---- For the firmware only

// From now on non-IP data goes to this callback and not to that of the events.
int dxi_DSS_Nipd_Register_Callback(dss_handle handle, void* user_data, dss_callback callback);

// The value itself, 0 when it cannot be had.
dss_handle dss_wrap_get_data_srvc_hndl(dss_callback callback, void* user_data);
std::uint8_t dss_wrap_get_bearer_tech(dss_handle handle);
std::uint32_t dss_wrap_get_ip_addr_count(dss_handle handle);
