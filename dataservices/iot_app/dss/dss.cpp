/*
 * Stands between the users of data calls and the netmgr service: arguments are checked here, the
 * work is done there, and the answer comes back as a `dss_result`. A null pointer or a zero handle
 * is refused with kDssBadParameter before the manager is asked, and a refusal by the manager
 * becomes kDssFailed with a line in the log. No state is kept between calls, since the handle
 * belongs to the manager; the one allocation is the client record that goes along with the request
 * for a handle. The `dss_wrap_` functions call the checked ones, drop their result and return the
 * value itself, with 0 as their starting value.
 */
#include "dataservices/iot_app/dss/dss.h"

#include "core/memory/heap.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/netmgr/calls/netmgr.h"

IOTAPP_LOG_SOURCE("dxi_dss");

namespace {

// The highest status that is passed on: 0, 1 and 2 go to the manager, while 3 is answered with
// kDssBadParameter.
constexpr std::uint32_t kLastTransferStatus = 2;

// `result` is the manager's.
int outcome(int result, const char* failure) {
    // Whatever the manager's number is, only zero or not zero survives this. A caller who needs
    // one particular number has to keep it and look at it himself, as dxi_DSS_Nipd_Send does.
    if (result == 0) return kDssOk;
    IOTAPP_LOG(ERROR, "%s", failure);
    return kDssFailed;
}

}  // namespace

int dxi_DSS_Init(int) { return kDssOk; }

int dxi_DSS_Release(int) { return kDssOk; }

int dxi_DSS_Get_Data_Srvc_Hndl(dss_callback callback, void* user_data, dss_handle* out) {
    // Both pointers are checked before the allocation, so this way out has nothing to free.
    if (callback == nullptr || out == nullptr) return kDssBadParameter;
    // The record must exist before the request, which carries it to the manager. The handle starts
    // at 0 so that one which was never filled in can be told below.
    netmgr_handle_request request{
        static_cast<dss_client_rec*>(heap::malloc(sizeof(dss_client_rec))), 0};
    if (request.client == nullptr) return kDssNoMemory;
    *request.client = {0, callback, user_data, nullptr, nullptr};
    // A handle of 0 counts as a failure even if the manager answers 0, because the other functions
    // here refuse it as a parameter.
    if (netmgr_service_get_data_srvc_hndl(&request) != 0 || request.handle == 0) {
        // Only a failed request gives the record back here; after a success it stays allocated
        // behind the handle. `*out` is left as it was, which dss_wrap_get_data_srvc_hndl relies
        // on.
        heap::free(request.client);
        IOTAPP_LOG(ERROR, "netmgr_service_get_data_srvc_hndl() failed.");
        return kDssFailed;
    }
    *out = request.handle;
    IOTAPP_LOG(MEDIUM, "dxi_DSS_Get_Data_Srvc_Hndl(): generated handle [%p]",
               reinterpret_cast<void*>(request.handle));
    return kDssOk;
}

int dxi_DSS_Rel_Data_Srvc_Hndl(dss_handle handle) {
    if (handle == 0) return kDssBadParameter;
    const int result = outcome(netmgr_service_rel_data_srvc_hndl(handle),
                               "netmgr_service_rel_data_srvc_hndl() failed");
    if (result != kDssOk) return result;
    // The handle is gone by now, and is only printed as a number.
    IOTAPP_LOG(MEDIUM, "De-allocate DSS store information[%p] ", reinterpret_cast<void*>(handle));
    return kDssOk;
}

// The number of the parameter is not checked here but by the manager. So an unknown one such as 11
// gives kDssFailed, whereas a null `value` gives kDssBadParameter.
int dxi_DSS_Set_Data_Call_Param(dss_handle handle, std::uint8_t parameter, const dss_value* value) {
    if (handle == 0 || value == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_set_data_call_param(handle, parameter, value),
                   "netmgr_service_set_data_call_param() failed");
}

int dxi_DSS_Start_Data_Call(dss_handle handle) {
    if (handle == 0) return kDssBadParameter;
    // kDssOk says only that the start was accepted. Whether the call comes up is told later,
    // through the callback.
    return outcome(netmgr_service_start_data_call(handle),
                   "netmgr_service_start_data_call() failed.");
}

int dxi_DSS_Stop_Data_Call(dss_handle handle) {
    if (handle == 0) return kDssBadParameter;
    return outcome(netmgr_service_stop_data_call(handle), "netmgr_service_stop_data_call() failed");
}

int dxi_DSS_Get_Pkt_Stats(dss_handle handle, dss_statistics* out) {
    if (handle == 0 || out == nullptr) return kDssBadParameter;
    *out = {};
    // The counts have been cleared before the question, so old numbers of the caller do not pass
    // for an answer when it fails.
    return outcome(netmgr_service_get_pkt_stats(handle, out),
                   "netmgr_service_get_pkt_stats() failed.");
}

int dxi_DSS_Reset_Pkt_Stats(dss_handle handle) {
    if (handle == 0) return kDssBadParameter;
    return outcome(netmgr_service_reset_pkt_stats(handle),
                   "netmgr_service_reset_pkt_stats() failed");
}

int dxi_DSS_Get_Call_End_Reason(dss_handle handle, dss_end_reason* out, std::uint8_t family) {
    if (handle == 0 || out == nullptr) return kDssBadParameter;
    // The reason starts out empty. A non-IP index is replaced by that of IPv4, and other values go
    // to the manager unchecked.
    netmgr_reason_request request{{}, family == kDssNonIpIndex ? unsigned{kDssIpv4Index} : family};
    // The result is held back until the reason is copied, so `*out` is overwritten after a failure
    // too.
    const int result = netmgr_service_get_call_end_reason(handle, &request);
    *out = request.reason;
    return outcome(result, "netmgr_service_get_call_end_reason() failed");
}

int dxi_DSS_Get_Call_Tech(dss_handle handle, std::uint8_t* out) {
    if (handle == 0 || out == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_get_call_tech(handle, out),
                   "netmgr_service_get_call_tech() failed");
}

int dxi_DSS_Get_Current_Data_Bearer_Tech(dss_handle handle, std::uint32_t* out) {
    if (handle == 0 || out == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_get_current_data_bearer_tech(handle, out),
                   "netmgr_service_get_current_data_bearer_tech() failed");
}

int dxi_DSS_Get_Device_Name(dss_handle handle, char* buffer, int length) {
    // The length is signed, so this refuses negative numbers as well as an empty buffer.
    if (handle == 0 || buffer == nullptr || length < 1) return kDssBadParameter;
    return outcome(netmgr_service_get_device_name(handle, buffer, length),
                   "netmgr_service_get_device_name() failed");
}

int dxi_DSS_Get_Pcx_Port_Name(dss_handle handle, char* buffer, int length) {
    if (handle == 0 || buffer == nullptr || length < 1) return kDssBadParameter;
    return outcome(netmgr_service_get_pcx_port_name(handle, buffer, length),
                   "netmgr_service_get_pcx_port_name() failed");
}

int dxi_DSS_Get_IP_Addr_Count(dss_handle handle, std::uint32_t* out) {
    if (handle == 0 || out == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_get_ip_addr_count(handle, out),
                   "netmgr_service_get_ip_addr_count() failed");
}

int dxi_DSS_Get_IP_Addr(dss_handle handle, netmgr_addr_info* records, int count) {
    if (handle == 0 || records == nullptr || count < 1) return kDssBadParameter;
    return outcome(netmgr_service_get_ip_addr(handle, records, count),
                   "netmgr_service_get_ip_addr() failed");
}

int dxi_DSS_Get_IP_Addr_per_family(dss_handle handle, netmgr_addr_info* record,
                                   std::uint8_t family) {
    if (handle == 0 || record == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_get_ip_addr_per_family(handle, record, family),
                   "netmgr_service_get_ip_addr_per_family() failed");
}

int dxi_DSS_Get_Link_Mtu(dss_handle handle, std::uint32_t* out) {
    if (handle == 0 || out == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_get_link_mtu(handle, out),
                   "netmgr_service_get_link_mtu() failed");
}

int dxi_DSS_Get_Link_Mtu_per_family(dss_handle handle, std::uint8_t family, std::uint32_t* out) {
    if (handle == 0 || out == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_get_link_mtu_per_family(handle, family, out),
                   "dxi_DSS_Get_Link_Mtu_per_family() failed");
}

int dxi_DSS_Nipd_Send(dss_handle handle, const void* data, std::uint32_t length,
                      std::uint8_t exception) {
    // Only the lower end of the length is checked here; data longer than the link takes is refused
    // by the manager.
    if (handle == 0 || data == nullptr || length == 0) return kDssBadParameter;
    const int sent = netmgr_service_nipd_send(handle, data, length, exception);
    const int result = outcome(sent, "netmgr_service_nipd_send() failed");
    // outcome() has turned a suspended flow into kDssFailed and logged it, so the manager's own
    // number is compared once more. This lets the caller tell "try later" from a real failure.
    return sent == kNetmgrFlowSuspended ? kDssFlowSuspended : result;
}

int dxi_DSS_Add_MO_Exception_IPdata_Filters(dss_handle handle, const dss_add_filters* request,
                                            dss_added_filters* response) {
    if (handle == 0 || request == nullptr || response == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_add_mo_exception_ipdata_filters(handle, request, response),
                   "netmgr_service_add_mo_exception_ipdata_filters() failed");
}

int dxi_DSS_Remove_MO_Exception_IPdata_Filters(dss_handle handle,
                                               const dss_remove_filters* request) {
    if (handle == 0 || request == nullptr) return kDssBadParameter;
    return outcome(netmgr_service_remove_mo_exception_ipdata_filters(handle, request),
                   "netmgr_service_remove_mo_exception_ipdata_filters() failed");
}

int dxi_DSS_Set_Data_Transfer_Status(dss_handle handle, std::uint32_t status) {
    if (handle == 0) return kDssBadParameter;
    // The status is unsigned, so one comparison covers both ends of the range.
    if (status > kLastTransferStatus) {
        IOTAPP_LOG(ERROR, "Invalid status \n ");
        return kDssBadParameter;
    }
    return outcome(netmgr_service_set_data_transfer_status(handle, status),
                   "netmgr_service_set_data_transfer_status() failed");
}

int dxi_DSS_Nipd_Register_Callback(dss_handle handle, void* user_data, dss_callback callback) {
    if (handle == 0 || callback == nullptr) return kDssBadParameter;
    // The manager takes the callback before the user data, the other way round than this function.
    return outcome(netmgr_nipd_register_callback(handle, callback, user_data),
                   "netmgr_nipd_register_callback() failed.");
}

dss_handle dss_wrap_get_data_srvc_hndl(dss_callback callback, void* user_data) {
    dss_handle handle = 0;
    // The result may be dropped, since `handle` is written only on success and otherwise remains
    // 0.
    dxi_DSS_Get_Data_Srvc_Hndl(callback, user_data, &handle);
    return handle;
}

std::uint8_t dss_wrap_get_bearer_tech(dss_handle handle) {
    std::uint32_t bearer = 0;
    dxi_DSS_Get_Current_Data_Bearer_Tech(handle, &bearer);
    // Only the low eight bits are kept: 14 stays 14, but 0x10E would become 14 too.
    return static_cast<std::uint8_t>(bearer);
}

std::uint32_t dss_wrap_get_ip_addr_count(dss_handle handle) {
    std::uint32_t count = 0;
    dxi_DSS_Get_IP_Addr_Count(handle, &count);
    // A 0 stands for a failed question as well as for a call without addresses.
    return count;
}
