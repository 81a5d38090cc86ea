#include "dataservices/iot_app/dss/requests.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/netservice/regions/regions.h"

namespace {

int release_handle(dss_handle handle) {
    const int result = dxi_DSS_Rel_Data_Srvc_Hndl(handle);
    if (result != kDssOk) return result;
    net_utils_del_shm_region(handle, net::kRegionDataCall);
    return kDssOk;
}

int set_parameter(dss_handle handle, std::uint8_t parameter, const dss_value* value) {
    const bool is_text =
        parameter == kDssApn || parameter == kDssUserName || parameter == kDssPassword;
    if (!is_text || value->number <= 0)
        return dxi_DSS_Set_Data_Call_Param(handle, parameter, value);
    if (!dxi_module_may_read(value->text, value->number)) return kDssBadParameter;
    char text[151];  // a longer one is refused by its length alone
    std::memcpy(text, value->text, std::min<std::size_t>(value->number, sizeof text));
    const dss_value copy{text, value->number};
    return dxi_DSS_Set_Data_Call_Param(handle, parameter, &copy);
}

constexpr dxi::Owned kHandles{[](std::uint32_t handle) { release_handle(handle); }};

// An event on its way through the module's callback thread, which may be busy for long.
using EventWords = std::uint32_t[5];
enum : std::uint8_t { kHandleWord = 0, kPayloadWord = 3 };

void release_payload(const EventWords& words) {
    const std::uint32_t module = dxi_calling_module();
    auto* record = reinterpret_cast<dss_payload*>(words[kPayloadWord]);
    dss_payload payload{};
    if (record == nullptr || kron_copy_from_module(module, &payload, record, sizeof payload) != 0) {
        return;
    }
    if (payload.data != nullptr) kron_module_release(module, payload.data);
    kron_module_release(module, record);
}

bool has_handle(const EventWords& words) {
    if (kHandles.is_own(words[kHandleWord])) return true;
    release_payload(words);
    return false;
}

int get_handle(std::uint32_t function, void* user_data, dss_handle* out, std::uint32_t dispatcher) {
    if (function == 0 || dispatcher == 0) return kDssFailed;
    const std::uint32_t callable = kron_module_callable({.function = function,
                                                         .dispatcher = dispatcher,
                                                         .clean_up = nullptr,
                                                         .is_wanted = has_handle});
    if (callable == 0) return kDssFailed;
    return dxi_DSS_Get_Data_Srvc_Hndl(reinterpret_cast<dss_callback>(callable), user_data, out);
}

using namespace dxi::arguments;
constexpr dxi::Argument handle = own(kHandles).or_null();
constexpr dxi::Argument name = writes(2).copied();

constexpr dxi::Row kRows[] = {
    dxi::row<dxi_DSS_Init>(kDxiDssInit, value),
    dxi::row<dxi_DSS_Release>(kDxiDssRelease, value),
    dxi::row<get_handle>(kDxiDssGetHandle, value, opaque, opens(kHandles), value),
    dxi::row<release_handle>(kDxiDssReleaseHandle, closes(kHandles).or_null()),
    dxi::row<set_parameter>(kDxiDssSetParameter, handle, value, in),
    dxi::row<dxi_DSS_Start_Data_Call>(kDxiDssStart, handle),
    dxi::row<dxi_DSS_Stop_Data_Call>(kDxiDssStop, handle),
    dxi::row<dxi_DSS_Get_Pkt_Stats>(kDxiDssGetStatistics, handle, out),
    dxi::row<dxi_DSS_Reset_Pkt_Stats>(kDxiDssResetStatistics, handle),
    dxi::row<dxi_DSS_Get_Call_End_Reason>(kDxiDssGetEndReason, handle, out, value),
    dxi::row<dxi_DSS_Get_Call_Tech>(kDxiDssGetCallTechnology, handle, out),
    dxi::row<dxi_DSS_Get_Current_Data_Bearer_Tech>(kDxiDssGetBearer, handle, out),
    dxi::row<dxi_DSS_Get_Device_Name>(kDxiDssGetDeviceName, handle, name, value),
    dxi::row<dxi_DSS_Get_Pcx_Port_Name>(kDxiDssGetPortName, handle, name, value),
    dxi::row<dxi_DSS_Get_IP_Addr_Count>(kDxiDssGetAddressCount, handle, out),
    dxi::row<dxi_DSS_Get_IP_Addr>(kDxiDssGetAddresses, handle,
                                  writes(2).each(sizeof(netmgr_addr_info)).copied(), value),
    dxi::row<dxi_DSS_Get_Link_Mtu>(kDxiDssGetMtu, handle, out),
    dxi::row<dxi_DSS_Get_IP_Addr_per_family>(kDxiDssGetAddressOfFamily, handle, out, value),
    dxi::row<dxi_DSS_Nipd_Send>(kDxiDssNipdSend, handle, reads(2).copied(), value, value),
    dxi::row<dxi_DSS_Add_MO_Exception_IPdata_Filters>(kDxiDssAddFilters, handle, in, out),
    dxi::row<dxi_DSS_Remove_MO_Exception_IPdata_Filters>(kDxiDssRemoveFilters, handle, in),
    dxi::row<dxi_DSS_Set_Data_Transfer_Status>(kDxiDssSetTransferStatus, handle, value),
    dxi::row<dxi_DSS_Get_Link_Mtu_per_family>(kDxiDssGetMtuOfFamily, handle, value, out),
};

std::int32_t refusal(dxi::Refusal why) {
    if (why == dxi::Refusal::kPointer) return kDssBadParameter;
    return why == dxi::Refusal::kHeapFull ? kDssNoMemory : kDssFailed;
}

constexpr dxi::Block kBlock{.rows = kRows, .answer = refusal, .unknown = kDssOk};

}  // namespace

const kron_dxi_handler dxi_DSS_Handler = dxi::handler<kBlock>;

bool dss_is_foreign_handle(std::uint32_t given) {
    return dxi_calling_module() != 0 && kHandles.owner(given) && !kHandles.is_own(given);
}
