#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "core/services/timer/timer.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/mobileap/config/config.h"
#include "dataservices/mobileap/manager/inner.h"
#include "dataservices/netservice/port/port.h"

namespace mobap {

Policy policy;

namespace {

constexpr std::int32_t kFirstDelayS = 1;
constexpr std::int32_t kDoublesBelowS = 120;
// Behind a call that has lasted that long the retries begin anew: it was of use to the host. Some
// networks end each at once.
constexpr std::uint64_t kUsefulS = 30;
constexpr std::int32_t kLast3gppProfile = 1000;

constexpr struct {
    const char* name;
    std::int32_t number;
} kTechnologies[] = {{"AUTO", 0}, {"UMTS", 1}, {"LTE", 16}, {"CDMA", 2}};

enum State : std::uint8_t { DISABLE, ENABLE, WAN_CONNECTING, WAN_DISCONNECTING, WAN_CONNECTED };

struct Call {
    const mobap_family family;
    State state = DISABLE;
    dss_handle handle = 0;
    timer_type timer{};
    bool is_retrying = false;  // until the call is up, also while it waits for service
    std::int32_t delay_s = kFirstDelayS;
    std::uint64_t connected_at = 0;  // in `long_ticks`

    bool is_four() const { return family == kMobapIpv4; }
    int version() const { return is_four() ? kDssIpv4 : kDssIpv6; }
};

std::array<Call, 2> calls = {{{kMobapIpv4}, {kMobapIpv6}}};
timer_group_type timers;
bool disables = false;

Call* find(std::uint32_t family) {
    Call* call = std::ranges::find(calls, family, &Call::family);
    return call != calls.end() ? call : nullptr;
}

bool has_a_call() {
    return std::ranges::any_of(calls, [](const Call& call) { return call.state > ENABLE; });
}

void mobap_dss_net_cb_fcn(dss_handle handle, void*, dss_event event, dss_payload*) {
    mobap_send_cmd(MOBAP_DSS_IND_EVT, {handle, event}, 0);
}

void release(Call& call) {
    if (call.handle != 0) dxi_DSS_Rel_Data_Srvc_Hndl(std::exchange(call.handle, 0));
}

// ---- Retries

void start_timer(Call& call) {
    call.is_retrying = true;
    call.is_four()
        ? MSG(kMsgHigh, "V4 New Connect to backhaul request with start after %d sec ", call.delay_s)
        : MSG(kMsgHigh, "V6 New Connect to backhaul request with start after %d sec ",
              call.delay_s);
    timer_set(&call.timer, call.delay_s, 0, units::kSeconds);
    if (call.delay_s < kDoublesBelowS) call.delay_s *= 2;
}

void stop_timer(Call& call) {
    if (std::exchange(call.is_retrying, false)) timer_clr(&call.timer, units::kSeconds);
}

void begin_anew(Call& call) {
    stop_timer(call);
    call.delay_s = kFirstDelayS;
}

// Without service, the network's report brings the next try. Any other refusal has no event, so the
// timer goes on.
mobap_error try_to_connect(Call& call) {
    const mobap_error error = mobap_connect_backhaul(call.family).error;
    const bool is_idle = call.state == ENABLE && policy.autoconnect && !disables;
    if (is_idle && error == kMobapNoService) {
        call.is_retrying = true;
        report_serving_system(true);
    }
    if (is_idle && error != kMobapNoService) start_timer(call);
    return error;
}

// ---- Starting and stopping

void set_parameters(const Call& call) {
    const auto set = [&](dss_parameter parameter, std::int32_t number) {
        const dss_value value = {nullptr, number};
        dxi_DSS_Set_Data_Call_Param(call.handle, parameter, &value);
    };
    const std::int32_t profile = mobap_config.profile;
    if (profile > kLast3gppProfile) {
        set(kDssProfile3gpp2, profile - kLast3gppProfile);
    } else if (profile > 0) {
        set(kDssProfile, profile);
    }
    for (const auto& [name, number] : kTechnologies) {
        if (strcasecmp(mobap_config.tech, name) == 0) set(kDssTechnology, number);
    }
    set(kDssIpVersion, call.version());
}

Outcome bring_up_wwan(Call& call) {
    if (call.state == WAN_CONNECTED) {
        MSG(kMsgHigh, "MOBAP Backhaul already connected");
        return {kMobapNotNow, kMobapDisconnected};
    }
    if (call.state != ENABLE || disables) {
        MSG(kMsgHigh, "MOBAP has outstanding backhaul request");
        return {kMobapNotNow};
    }
    release(call);
    call.handle = dss_wrap_get_data_srvc_hndl(mobap_dss_net_cb_fcn, nullptr);
    if (call.handle == 0) return {kMobapWrongHandle};
    set_parameters(call);
    if (dxi_DSS_Start_Data_Call(call.handle) != kDssOk) return {kMobapInternal};
    call.state = WAN_CONNECTING;
    on_event(kConnecting, call.family);
    return {kMobapNoError, status_of(call.family, kMobapConnecting)};
}

Outcome bring_down_wwan(Call& call) {
    const Outcome under_way = {kMobapNoError, status_of(call.family, kMobapDisconnecting)};
    if (call.state == WAN_DISCONNECTING && disables) return under_way;
    if (call.state != WAN_CONNECTED && !(call.state == WAN_CONNECTING && disables)) {
        call.is_four() ? MSG(kMsgHigh, "MOBAP IPV4 WAN is not connected")
                       : MSG(kMsgHigh, "MOBAP IPV6 WAN is not connected");
        return {kMobapNotNow};
    }
    if (call.handle == 0) return {kMobapWrongHandle};
    call.state = WAN_DISCONNECTING;
    // A stop is refused when there is no call any more, and then no event need come.
    if (dxi_DSS_Stop_Data_Call(call.handle) != kDssOk) {
        mobap_dss_net_cb_fcn(call.handle, nullptr, DSS_EVT_NET_NO_NET, nullptr);
    }
    return under_way;
}

// ---- Events of the calls

void on_connected(Call& call) {
    if (call.state != ENABLE && call.state != WAN_CONNECTING) return;
    call.state = WAN_CONNECTED;
    call.connected_at = net::long_ticks();
    stop_timer(call);
    // The other family may still be waiting for service.
    if (std::ranges::none_of(calls, &Call::is_retrying)) report_serving_system(false);
    on_event(kConnected, call.family);
}

std::optional<dss_end_reason> end_reason(const Call& call) {
    dss_end_reason reason;
    const std::uint8_t index = call.is_four() ? kDssIpv4Index : kDssIpv6Index;
    if (dxi_DSS_Get_Call_End_Reason(call.handle, &reason, index) != kDssOk) return {};
    return reason;
}

void on_no_network(Call& call) {
    const State before = std::exchange(call.state, ENABLE);
    if (before == ENABLE) return on_event(kConnectingFailed, call.family);
    const bool has_lasted = before == WAN_CONNECTED && net::long_ticks() - call.connected_at >=
                                                           kUsefulS * net::kTicksPerSecond;
    if (before == WAN_DISCONNECTING || has_lasted) begin_anew(call);
    if (before != WAN_DISCONNECTING && policy.autoconnect && !disables) {
        report_serving_system(true);
        start_timer(call);
    }
    on_event(before == WAN_CONNECTING ? kConnectingFailed : kDisconnected, call.family,
             end_reason(call));
    if (disables) mobap_disable();
}

}  // namespace

void init_calls() {
    constexpr timer_func1 kExpired = [](std::uint32_t id) {
        mobap_send_cmd(static_cast<mobap_command_id>(id), {}, 0);
    };
    for (Call& call : calls) {
        timer_def_osal(&call.timer, &timers, kTimerNotifyFunc1, kExpired,
                       call.is_four() ? kMobapRetryIpv4 : kMobapRetryIpv6);
    }
}

bool is_enabled() { return calls[0].state != DISABLE; }
bool is_disabling() { return disables; }
dss_handle call_of(mobap_family family) { return find(family)->handle; }

mobap_error mobap_enable() {
    if (disables) {
        MSG(kMsgHigh, "mobap_enable fail because disable still in progress");
        return kMobapNotNow;
    }
    if (is_enabled()) {
        MSG(kMsgHigh, "mobap_enable : already enabled");
        return kMobapNoError;
    }
    if (!watch_network()) return kMobapInternal;
    for (Call& call : calls) call.state = ENABLE;
    MSG(kMsgHigh, "Enable: STATES V4 %d V6 %d", calls[0].state, calls[1].state);
    on_event(kEnabled);
    return kMobapNoError;
}

mobap_error mobap_disable() {
    if (!is_enabled()) {
        MSG(kMsgHigh, "Already disconnected...");
        return kMobapNotNow;
    }
    disables = has_a_call();
    for (Call& call : calls) {
        begin_anew(call);
        if (disables) mobap_disconnect_backhaul(call.family);
    }
    if (disables) return kMobapNoError;
    unwatch_network();
    for (Call& call : calls) {
        call.state = DISABLE;
        release(call);
    }
    on_event(kDisabled);
    return kMobapNoError;
}

Outcome mobap_connect_backhaul(std::uint32_t family) {
    if (!is_enabled()) return {kMobapWrongHandle};
    if (const mobap_error error = check_serving_system()) return {error};
    if (Call* call = find(family)) return bring_up_wwan(*call);
    MSG_ERROR("ConnectBackhaul() Invalid Call Type!!");
    return {kMobapWrongFamily};
}

Outcome mobap_disconnect_backhaul(std::uint32_t family) {
    if (!is_enabled()) return {kMobapWrongHandle};
    if (!has_a_call()) {
        MSG(kMsgHigh, "MOBAP WAN is not connected");
        return {kMobapNotNow};
    }
    Call* call = find(family);
    return call != nullptr ? bring_down_wwan(*call) : Outcome{kMobapWrongFamily};
}

void connect_idle_families(bool only_who_waits) {
    for (Call& call : calls) {
        const bool will_retry = only_who_waits && timer_is_running(&call.timer);
        if (call.state != ENABLE || disables || will_retry) continue;
        begin_anew(call);
        try_to_connect(call);
    }
}

void on_call_event(dss_handle handle, std::uint32_t event) {
    Call* call = std::ranges::find(calls, handle, &Call::handle);
    if (handle == 0 || call == calls.end()) return;  // it was released meanwhile
    if (event == DSS_EVT_NET_IS_CONN) on_connected(*call);
    if (event == DSS_EVT_NET_NO_NET) on_no_network(*call);
    if (event == DSS_EVT_NET_RECONFIGURED && call->state == WAN_CONNECTED) {
        on_event(kReconfigured, call->family);
    }
}

void on_retry_timer(mobap_family family) {
    Call& call = *find(family);
    if (!call.is_retrying || !policy.autoconnect) return;
    const mobap_error error = try_to_connect(call);
    if (error == kMobapNoError) {
        call.is_four() ? MSG(kMsgHigh, "Call to V4 Connect backhaul Success ")
                       : MSG(kMsgHigh, "Call to V6 Connect backhaul Success ");
    } else if (call.state == WAN_CONNECTING) {
        MSG(kMsgHigh, "MOBAP WAN Connecting Inprogress \n");
    } else {
        MSG(kMsgHigh, "MOBAP WAN Connecting Fail, ret_val %d mobap_errno %d\n", -1,
            static_cast<int>(error));
    }
}

}  // namespace mobap
