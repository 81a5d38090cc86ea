// What a profile shows of the data calls that are made with it.
#include <cstdio>

#include "dataservices/iot_app/lwm2m/objects/apn.h"
#include "dataservices/netservice/iface/address.h"

IOTAPP_LOG_SOURCE("object_apn_connection");

using namespace lwm2m_client;
using namespace lwm2m_client::apn;

namespace {

enum : std::uint32_t { kSucceeded = 0, kFailed = 1 };
constexpr std::int32_t kHighestCause = 111, kUnknownCause = 255;

std::uint32_t unix_time() { return lwm2m_gettime() + kUnixTimeOffset; }
void* for_log(dss_handle handle) { return reinterpret_cast<void*>(handle); }

// One data call of a profile.
struct Call {
    dss_handle& handle() const {
        return family == lwm2m_client::kIpv6 ? profile.ipv6_call : profile.ipv4_call;
    }
    std::uint16_t entry() const { return family == lwm2m_client::kIpv6 ? 1 : 0; }

    // In its newest attempt.
    void note(Fact fact, std::uint32_t value) const {
        for (Attempt& attempt : each(profile.attempts)) {
            if (attempt.family == family) return attempt.set(fact, value);
        }
    }
    void show(AddressList list, const char* text) const {
        lwm2m_resinst_list_set_str(&profile.addresses[list], entry(), text);
    }
    void show_address(AddressList list, const void* bytes) const {
        char text[net::kIpv6TextSize];
        const int kind = family == lwm2m_client::kIpv6 ? +net::kIpv6 : +net::kIpv4;
        if (net::inet_ntop(kind, bytes, text, sizeof text) != nullptr) show(list, text);
    }
    void forget_addresses() const {
        for (lwm2m_resinst_str*& list : profile.addresses)
            lwm2m_resinst_list_remove(&list, entry());
    }

    Profile& profile;
    std::uint8_t family;
};

bool is_call_family(std::uint8_t family) {
    return family == lwm2m_client::kIpv4 || family == lwm2m_client::kIpv6 || family == kNonIp;
}

Profile* find_holder(const lwm2m_object& object, dss_handle handle, std::uint8_t family) {
    if (handle == 0 || !is_call_family(family)) return nullptr;
    for (Profile& profile : object.all<Profile>()) {
        if (Call{profile, family}.handle() == handle) return &profile;
    }
    return nullptr;
}

void on_attempt(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call attempted .");
    auto* const attempt = static_cast<Attempt*>(lwm2m_calloc(1, sizeof(Attempt)));
    if (attempt == nullptr) return;
    attempt->family = call.family;
    attempt->set(kStartTime, unix_time());
    for (Attempt& older : each(call.profile.attempts)) ++older.id;
    call.profile.attempts = lwm2m_idlist_add(call.profile.attempts, attempt);
    lwm2m_resinst_list_remove(&call.profile.attempts, cfg_info.connection_count);
}

void on_success(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call successful .");
    call.note(kResult, kSucceeded);
    if (call.family == kNonIp) {
        LWM2M_LOG(HIGH, "Non IP or dual IP family specified.");
        for (int list = 0; list < kAddressLists; ++list) call.show(AddressList(list), "");
        return;
    }
    const bool is_ipv6 = call.family == lwm2m_client::kIpv6;
    netmgr_addr_info info{};
    if (dxi_DSS_Get_IP_Addr_per_family(call.handle(), &info, is_ipv6 ? kDssIpv6 : kDssIpv4) != 0) {
        LWM2M_LOG(ERROR, "Failed to get the IP address statistics for hndl[%p]",
                  for_log(call.handle()));
        return;
    }
    if (info.interface.valid) call.show_address(kAddress, info.interface.bytes);
    if (info.gateway.valid) call.show_address(kGateway, info.gateway.bytes);
    if (info.primary_dns.valid) call.show_address(kPrimaryDns, info.primary_dns.bytes);
    if (info.secondary_dns.valid) call.show_address(kSecondaryDns, info.secondary_dns.bytes);

    char prefix[12] = "";
    if (is_ipv6) {
        std::snprintf(prefix, sizeof prefix, "%u", info.mask);
        call.show(kMask, "");
    } else {
        call.show_address(kMask, &info.mask);
    }
    call.show(kPrefix, prefix);
}

void on_stop(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call stopped .");
    call.note(kEndTime, unix_time());
    refresh_totals(call.profile);
    call.forget_addresses();
}

void on_failure(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call un-successful .");
    call.note(kResult, kFailed);
    call.note(kEndTime, unix_time());
    call.forget_addresses();
    const dss_family_index index = call.family == lwm2m_client::kIpv6 ? kDssIpv6Index
                                   : call.family == kNonIp            ? kDssNonIpIndex
                                                                      : kDssIpv4Index;
    dss_end_reason reason;
    if (dxi_DSS_Get_Call_End_Reason(call.handle(), &reason, index) != 0) {
        LWM2M_LOG(ERROR, "Failed to get the call end reason for hndl[%p]", for_log(call.handle()));
        return;
    }
    const bool is_known = reason.code >= 0 && reason.code <= kHighestCause;
    call.note(kRejectCause, is_known ? reason.code : kUnknownCause);
}

void on_release(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_De-Register event received for handle [0x%x]", call.handle());
    on_stop(call);
    call.handle() = 0;
}

void on_register(const lwm2m_object& object, dss_handle handle, std::uint16_t id,
                 std::uint8_t family) {
    LWM2M_LOG(HIGH, "DXI_Register event received for handle [0x%x]", handle);
    if (Profile* const holder = find_holder(object, handle, family)) on_release({*holder, family});
    Profile* const profile = object.find<Profile>(id);
    if (profile == nullptr) {
        LWM2M_LOG(ERROR, "DXI_Instance id %d not found ", id);
    } else if (is_call_family(family)) {
        Call{*profile, family}.handle() = handle;
    } else {
        LWM2M_LOG(ERROR, "Dual IP family specified.");
    }
}

}  // namespace

void apn::refresh_totals(Profile& profile) {
    const bool has_first = profile.pdn_type != kPdnIpv6;
    const bool has_ipv6 = profile.pdn_type == kPdnIpv6 || profile.pdn_type == kPdnIpv4v6;
    const dss_handle calls[] = {has_first ? profile.ipv4_call : 0,
                                has_ipv6 ? profile.ipv6_call : 0};
    if (calls[0] == 0 && calls[1] == 0) return;

    std::uint64_t bytes_sent = 0, packets_sent = 0, bytes_received = 0;
    for (const dss_handle call : calls) {
        if (call == 0) continue;
        dss_statistics statistics;
        if (dxi_DSS_Get_Pkt_Stats(call, &statistics) != 0) {
            LWM2M_LOG(ERROR, "Failed to get the packet statistics for hndl[%p]", for_log(call));
            return;
        }
        bytes_sent += statistics.bytes_sent;
        packets_sent += statistics.packets_sent;
        bytes_received += statistics.bytes_received;
    }
    profile.bytes_sent = bytes_sent;
    profile.packets_sent = packets_sent;
    profile.bytes_received = bytes_received;
}

void apn_conn_event_cb(dss_handle handle, std::uint16_t instance_id, std::uint8_t event,
                       std::uint8_t family) {
    const lwm2m_object* const object = find_object(kApnProfileObject);
    if (object == nullptr || object->instances == nullptr) {
        LWM2M_LOG(HIGH, context() == nullptr ? "LwM2M context is NULL."
                        : object == nullptr  ? "DXI_Object 11 not found."
                                             : "DXI_Object 11 has no instance.");
        return;
    }
    LWM2M_LOG(HIGH, "Handle [0x%x] event %d, family %d ", handle, event, family);
    if (event == kApnCallRegistered) {
        return on_register(*object, handle, instance_id != kNoId ? instance_id : 0, family);
    }
    Profile* const profile = find_holder(*object, handle, family);
    if (profile == nullptr) {
        LWM2M_LOG(ERROR, "DXI_Instance id not found ");
        return;
    }
    switch (const Call call{*profile, family}; event) {
        case kApnCallReleased:
            return on_release(call);
        case kApnCallAttempted:
            return on_attempt(call);
        case kApnCallConnected:
        case kApnCallReconfigured:
            return on_success(call);
        case kApnCallStopped:
            return on_stop(call);
        case kApnCallFailed:
            return on_failure(call);
    }
}
