// What a profile shows of the data calls that are made with it.
#include <cstdio>
#include <utility>

#include "core/services/time/time.h"
#include "dataservices/iot_app/lwm2m/objects/apn.h"
#include "dataservices/netservice/iface/address.h"

// Turns the events of data calls into the attempts, addresses and counters that a profile shows.
// Every event enters at `apn_conn_event_cb`. A registration names the profile by its instance id
// and puts the call into `calls`; later events find the profile through that handle and family, so
// a call must be registered before its other events can have an effect. Each handler gets a
// `Call`, which bundles the profile with the handle and family and writes to the entry for that IP
// version.
IOTAPP_LOG_SOURCE("object_apn_connection");

using namespace lwm2m_client;
using namespace lwm2m_client::apn;

namespace {

enum : std::uint32_t { kSucceeded = 0, kFailed = 1 };
constexpr std::int32_t kHighestCause = 111, kUnknownCause = 255;

std::uint32_t unix_time() { return time_get_secs() + kUnixTimeOffset; }
void* for_log(dss_handle handle) { return reinterpret_cast<void*>(handle); }

// Non-IP calls share entry 0 with IPv4.
std::uint16_t entry_of(std::uint8_t family) { return family == lwm2m_client::kIpv6 ? 1 : 0; }

// One data call of a profile.
struct Call {
    std::uint16_t entry() const { return entry_of(family); }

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
        // Bound by reference because removing the first entry changes the head of the list. The
        // entry of the other IP version stays.
        for (lwm2m_resinst_str*& list : profile.addresses)
            lwm2m_resinst_list_remove(&list, entry());
    }

    Profile& profile;
    dss_handle handle;
    std::uint8_t family;
};

bool is_call_family(std::uint8_t family) {
    return family == lwm2m_client::kIpv4 || family == lwm2m_client::kIpv6 || family == kNonIp;
}

Profile* find_holder(const lwm2m_object& object, dss_handle handle, std::uint8_t family) {
    // Free places have the handle 0, so a search for 0 would match any of them.
    if (handle == 0) return nullptr;
    for (Profile& profile : object.all<Profile>()) {
        for (const KnownCall& call : profile.calls) {
            // The family is compared too, as IPv4 and IPv6 may run under one handle.
            if (call.handle == handle && call.family == family) return &profile;
        }
    }
    return nullptr;
}

void on_attempt(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call attempted .");
    auto* const attempt = static_cast<Attempt*>(lwm2m_calloc(1, sizeof(Attempt)));
    if (attempt == nullptr) return;
    attempt->family = call.family;
    attempt->set(kStartTime, unix_time());
    // The older ids move up before the new attempt comes in with 0 from `calloc`, so no id occurs
    // twice. With a `connection_count` of 3, the ids 0, 1, 2 become 1, 2, 3, the new one takes 0,
    // and the attempt with id 3 is removed.
    for (Attempt& older : each(call.profile.attempts)) ++older.id;
    call.profile.attempts = lwm2m_idlist_add(call.profile.attempts, attempt);
    lwm2m_resinst_list_remove(&call.profile.attempts, cfg_info.connection_count);
}

// False for a call that has none.
bool show_addresses(const Call& call) {
    if (call.family == kNonIp) {
        LWM2M_LOG(HIGH, "Non IP or dual IP family specified.");
        // Empty texts show that the call exists but has no addresses.
        for (int list = 0; list < kAddressLists; ++list) call.show(AddressList(list), "");
        return true;
    }
    const bool is_ipv6 = call.family == lwm2m_client::kIpv6;
    netmgr_addr_info info{};
    if (dxi_DSS_Get_IP_Addr_per_family(call.handle, &info, is_ipv6 ? kDssIpv6 : kDssIpv4) != 0) {
        LWM2M_LOG(ERROR, "Failed to get the IP address statistics for hndl[%p]",
                  for_log(call.handle));
        return false;
    }
    if (info.interface.valid) call.show_address(kAddress, info.interface.bytes);
    if (info.gateway.valid) call.show_address(kGateway, info.gateway.bytes);
    if (info.primary_dns.valid) call.show_address(kPrimaryDns, info.primary_dns.bytes);
    if (info.secondary_dns.valid) call.show_address(kSecondaryDns, info.secondary_dns.bytes);

    // `info.mask` is a prefix length for IPv6 and an address for IPv4. An IPv6 value of 64 is
    // shown as prefix "64" with an empty mask; for IPv4 the mask is shown and the prefix is empty.
    // Twelve characters hold any 32-bit number.
    char prefix[12] = "";
    if (is_ipv6) {
        std::snprintf(prefix, sizeof prefix, "%u", info.mask);
        call.show(kMask, "");
    } else {
        call.show_address(kMask, &info.mask);
    }
    call.show(kPrefix, prefix);
    return true;
}

// Also runs when a connected call is reconfigured, which renews its addresses.
void on_success(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call successful .");
    call.note(kResult, kSucceeded);
    show_addresses(call);
}

// Another server may still have its call.
void show_other_addresses(const Call& ended) {
    ended.forget_addresses();
    for (const auto& [handle, family] : ended.profile.calls) {
        // The ended call may still be among `calls`, so its handle is skipped. The others are
        // tried from the newest on until one can give its addresses.
        if (handle == 0 || handle == ended.handle || entry_of(family) != ended.entry()) continue;
        if (show_addresses({ended.profile, handle, family})) return;
    }
}

void on_stop(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call stopped .");
    call.note(kEndTime, unix_time());
    // Takes the final counters while the call still has its place in `calls`.
    refresh_totals(call.profile);
    show_other_addresses(call);
}

void on_failure(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_Data call un-successful .");
    call.note(kResult, kFailed);
    call.note(kEndTime, unix_time());
    show_other_addresses(call);
    const dss_family_index index = call.family == lwm2m_client::kIpv6 ? kDssIpv6Index
                                   : call.family == kNonIp            ? kDssNonIpIndex
                                                                      : kDssIpv4Index;
    dss_end_reason reason;
    // The end of the attempt is already noted, so without a reason it just lacks the reject cause.
    if (dxi_DSS_Get_Call_End_Reason(call.handle, &reason, index) != 0) {
        LWM2M_LOG(ERROR, "Failed to get the call end reason for hndl[%p]", for_log(call.handle));
        return;
    }
    // Causes from 0 to 111 are shown as they are; 200 or a negative code becomes 255.
    const bool is_known = reason.code >= 0 && reason.code <= kHighestCause;
    call.note(kRejectCause, is_known ? reason.code : kUnknownCause);
}

void on_release(const Call& call) {
    LWM2M_LOG(HIGH, "DXI_De-Register event received for handle [0x%x]", call.handle);
    // Must come before the place is freed, or `refresh_totals` could no longer ask this call for
    // its counters.
    on_stop(call);
    for (KnownCall& known : call.profile.calls) {
        if (known.handle == call.handle && known.family == call.family) known = {};
    }
}

// Puts the new call first and moves the others down as far as the first free place. A, B, free, C
// becomes new, A, B, C. If all eight places are taken, the oldest call drops out.
void add_call(Profile& profile, dss_handle handle, std::uint8_t family) {
    KnownCall next{handle, family};
    for (KnownCall& place : profile.calls) {
        std::swap(place, next);
        if (next.handle == 0) return;
    }
}

void on_register(const lwm2m_object& object, dss_handle handle, std::uint16_t id,
                 std::uint8_t family) {
    LWM2M_LOG(HIGH, "DXI_Register event received for handle [0x%x]", handle);
    // A call that is registered again leaves its former place first, so it belongs to one profile
    // at a time and is not listed twice.
    if (Profile* const holder = find_holder(object, handle, family))
        on_release({*holder, handle, family});
    Profile* const profile = object.find<Profile>(id);
    if (profile == nullptr) {
        LWM2M_LOG(ERROR, "DXI_Instance id %d not found ", id);
    } else if (is_call_family(family)) {
        add_call(*profile, handle, family);
        take_dialled_type(*profile, family);
    } else {
        LWM2M_LOG(ERROR, "Dual IP family specified.");
    }
}

}  // namespace

// All calls with one APN and family have the same counters.
void apn::refresh_totals(Profile& profile) {
    // Entry 0 counts for each type but IPv6, entry 1 for IPv6 and IPv4v6.
    const bool is_counted[] = {profile.pdn_type != kPdnIpv6,
                               profile.pdn_type == kPdnIpv6 || profile.pdn_type == kPdnIpv4v6};
    dss_statistics sums[2] = {};
    bool has_call[2] = {}, is_told[2] = {};
    for (const auto& [handle, family] : profile.calls) {
        const std::uint16_t entry = entry_of(family);
        // One answer per entry is enough, as adding a second call would count the same traffic
        // twice. After a failure the next call of that entry is asked.
        if (handle == 0 || !is_counted[entry] || is_told[entry]) continue;
        has_call[entry] = true;
        is_told[entry] = dxi_DSS_Get_Pkt_Stats(handle, &sums[entry]) == 0;
        if (!is_told[entry])
            LWM2M_LOG(ERROR, "Failed to get the packet statistics for hndl[%p]", for_log(handle));
    }
    if (!is_told[0] && !is_told[1]) return;
    // If one IP version has calls but none of them answers, the old totals stay. Half a sum would
    // make the counters appear to drop.
    if (has_call[0] != is_told[0] || has_call[1] != is_told[1]) return;
    const auto& [first, second] = sums;
    profile.bytes_sent = first.bytes_sent + second.bytes_sent;
    // Widened before the addition, so that the sum is made in 64 bits.
    profile.packets_sent = std::uint64_t{first.packets_sent} + second.packets_sent;
    profile.bytes_received = first.bytes_received + second.bytes_received;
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
        // A registration without an instance id goes to instance 0.
        return on_register(*object, handle, instance_id != kNoId ? instance_id : 0, family);
    }
    Profile* const profile = find_holder(*object, handle, family);
    if (profile == nullptr) {
        LWM2M_LOG(ERROR, "DXI_Instance id not found ");
        return;
    }
    // An event that is not listed here changes nothing.
    switch (const Call call{*profile, handle, family}; event) {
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
