// Bringing data calls up and down.
#include "dataservices/iot_app/lwm2m/connections/calls.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

ConnectionHooks lwm2m_client::connection_hooks;

namespace {

constexpr std::uint32_t kStopPauseMs = 2000;
// For the answer to a bootstrap's finish, once more if it is lost: the modem drops with a call what
// it has not sent yet.
constexpr std::uint32_t kLastAnswerMs = 4000;
constexpr std::size_t kMostNbIotApns = 2;

// ---- Callbacks. They take no lock, and make no kernel call between finding an entry and its
// change.

void note_event(const Leg& leg, iot_dss_status status) {
    switch (status) {
        case kIotDssConnected: {
            iot_dss_call* retiring = std::exchange(leg.retiring_call(), nullptr);
            const std::uint32_t bit = leg.connected_bit();
            leg.state() = kCallConnected;
            end_call(retiring);
            return raise(bit);
        }
        case kIotDssStopped:
        case kIotDssFailed:
            leg.state() = status == kIotDssStopped ? kCallDisconnected : kCallFailed;
            return raise(leg.failed_bit());
        case kIotDssRetriesUsedUp:
            leg.state() = kCallExhausted;
            if (leg.is_primary()) raise(LWM2M_DATACALL_MAX_RETRY_IND);
            return;
        default:
            return;
    }
}

template <bool kIsPrimary, Family kVersion>
void on_event(iot_dss_call* call, void* owner, iot_dss_status status) {
    const std::uint16_t short_id = word(owner);
    LWM2M_LOG(HIGH, "%s APN datacall callback event for %s called with status[%d] for SSID[%d]\n",
              kIsPrimary ? "Primary" : "Secondary", kVersion == kIpv6 ? "IPv6" : "IPv4", status,
              short_id);
    if (status == kIotDssNoService) return raise(LWM2M_NO_SERVICE_IND);
    apn_cfg* const entry =
        context() != nullptr ? lwm2m_idlist_find(context()->apns, short_id) : nullptr;
    if (entry == nullptr) return;
    const Leg leg(entry, kVersion);
    if (leg.call() == call) note_event(leg, status);
}

// ---- The table of APNs in use

ActiveApn* slot_of(lwm2m_context* context, const apn_cfg& entry) {
    for (ActiveApn& slot : context->active_apns) {
        if (slot.uses != 0 && std::strcmp(slot.name, entry.apn) == 0) return &slot;
    }
    return nullptr;
}

// False when the network takes no further APN.
bool take_slot(lwm2m_context* context, const apn_cfg& entry) {
    ActiveApn* slot = slot_of(context, entry);
    if (slot == nullptr) {
        auto& slots = context->active_apns;
        const std::size_t used = std::size(slots) - std::ranges::count(slots, 0, &ActiveApn::uses);
        const bool is_nb_iot = iotapp_pcx_network().lte_mode == kBearerNbIot;
        if (used >= (is_nb_iot ? kMostNbIotApns : std::size(slots))) return false;
        slot = std::ranges::find(slots, 0, &ActiveApn::uses);
        std::strcpy(slot->name, entry.apn);
    }
    ++slot->uses;
    return true;
}

void leave_slot(lwm2m_context* context, const apn_cfg& entry) {
    ActiveApn* const slot = slot_of(context, entry);
    if (slot != nullptr && --slot->uses == 0) *slot = {};
}

// ---- Up

bool is_meant(const apn_cfg& entry, CallKind kind, OnlyServer only) {
    return entry.is_bootstrap == (kind == CallKind::kBootstrap) &&
           only.value_or(entry.id) == entry.id;
}

bool has_calls(const apn_cfg& entry) {
    return entry.ipv4_call != nullptr || entry.ipv6_call != nullptr;
}

void log_outcome(const Leg& leg, Leg::Outcome outcome) {
    const int id = leg.entry().id, family = leg.family();
    if (outcome == Leg::Outcome::kConnected && leg.is_ipv6()) {
        LWM2M_LOG(HIGH, "Primary IPv6 (Class-2) APN connected for SSID[%d]\n", id);
    } else if (outcome == Leg::Outcome::kConnected) {
        LWM2M_LOG(HIGH, "Primary IPv4/NON_IP (%d) APN connected for SSID[%d]\n", family, id);
    } else if (leg.is_ipv6()) {
        LWM2M_LOG(ERROR,
                  "Primary IPv6 (class-2) APN failed to get connected - retry the data call "
                  "bring-up for SSID[%d]\n",
                  id);
    } else {
        LWM2M_LOG(ERROR,
                  "Primary IPv4/NON_IP [%d] APN failed to get connected - retry the bring-up for "
                  "SSID[%d]\n",
                  family, id);
    }
}

// All secondary calls of a family share their bits too. Those stay for the main loop.
void await_secondary(const Leg& leg) {
    const EngineUnlock unlocked;
    const std::uint32_t mask = leg.connected_bit() | leg.failed_bit();
    std::uint32_t bits = 0;
    while (leg.state() == kCallIdle && (bits & kEndingBits) == 0) {
        bits |= kron_signal_wait(lwm2m_client_sig(), mask | kEndingBits, 0);
        kron_signal_clear(lwm2m_client_sig(), mask);
    }
    raise(bits & mask);
}

void try_secondary(const Leg& leg) {
    leg.attempt();
    await_secondary(leg);
    // Now: the main loop would first count the server as silent, and the module sleep.
    if (leg.state() != kCallFailed || !leg.leaves_profile()) return;
    leg.state() = kCallIdle;
    leg.tell_profile(kApnCallFailed);
}

enum class Result { kUp, kOpen, kExhausted, kCalledOff };  // open: the main loop will hear of it

// With `once` the first refusal is like the end of the retries. They go on with the next attempt.
Result bring_up(const Leg& leg, bool once = false) {
    const apn_cfg& entry = leg.entry();
    LWM2M_LOG(HIGH, "Start datacall for APN (%s) and family (%d), associated with SSID[%d]\n",
              entry.apn, leg.family(), entry.id);
    if (leg.call() == nullptr && !leg.register_call()) {
        LWM2M_LOG(ERROR,
                  leg.is_ipv6() ? "IPv6 DSS register error for SSID[%d]\n"
                                : "IPv4 DSS register error for SSID[%d]\n",
                  entry.id);
        return Result::kOpen;
    }
    leg.tell_profile(kApnCallRegistered);
    const WithoutNetwork waiting;  // also between the attempts
    if (!leg.is_primary()) return try_secondary(leg), Result::kOpen;
    for (;;) {
        leg.attempt();
        Leg::Outcome outcome = await({leg}).outcome;
        while (outcome == Leg::Outcome::kAttached && leg.is_ipv6()) outcome = await({leg}).outcome;
        if (outcome == Leg::Outcome::kAttached) return Result::kOpen;
        if (outcome == Leg::Outcome::kExhausted) return Result::kExhausted;
        if (outcome == Leg::Outcome::kCalledOff) return Result::kCalledOff;
        log_outcome(leg, outcome);
        const bool is_up = outcome == Leg::Outcome::kConnected;
        if (leg.state() == kCallConnected) leg.state() = kCallIdle;
        leg.tell_profile(is_up ? kApnCallConnected : kApnCallFailed);
        if (is_up) return Result::kUp;
        if (leg.leaves_profile()) return Result::kOpen;
        if (once) return Result::kExhausted;
    }
}

// Each of these is false when the client must end.
bool start_only(const Leg& leg) {
    const Result result = bring_up(leg);
    if (result != Result::kExhausted) return result != Result::kCalledOff;
    if (leg.is_ipv6()) {
        LWM2M_LOG(ERROR,
                  "Shutting down LwM2M client as maximum re-tries reached in bringing-up Primary "
                  "IPv6 (Class-2) APN for SSID[%d]\n",
                  leg.entry().id);
    } else {
        LWM2M_LOG(ERROR,
                  "Shutting LwM2M client as maximum re-tries reached in bringing-up Primary "
                  "IPv4/NON_IP (%d) APN for SSID[%d]\n",
                  leg.family(), leg.entry().id);
    }
    return false;
}

// Many a network has only one of them, and a module that may sleep does so before the retries are
// used up. So one is enough, and the main loop asks for the other.
bool start_either(const Leg& six, const Leg& four) {
    const Result first = bring_up(six, true);
    if (first == Result::kCalledOff) return false;
    const Result second = bring_up(four, true);
    if (second == Result::kCalledOff) return false;
    if (first == Result::kExhausted) six.attempt();
    if (second == Result::kExhausted) four.attempt();
    if (first != Result::kExhausted || second != Result::kExhausted) return true;
    const WithoutNetwork waiting;
    return outlast_refusals(six) && (kron_signal_get(lwm2m_client_sig()) & kEndingBits) == 0;
}

bool start_entry(apn_cfg& entry) {
    const Leg six(&entry, kIpv6), four(&entry, kIpv4);
    if (six.is_dual()) return start_either(six, four);
    return start_only(entry.transport_family == kIpv6 ? six : four);
}

// ---- Down

bool stays_up(lwm2m_context* context, const apn_cfg& entry) {
    if (!entry.is_bootstrap || entry.transport_family == kNonIp) return false;
    const bool is_shared = transport_check_factory_apn(context, &entry);
    LWM2M_LOG(HIGH,
              is_shared ? "Match found for bootstrap APN[%s] with the registration server(s) - "
                          "don't stop the data call\n"
                        : "No match found for bootstrap APN[%s] with any registration server(s) - "
                          "stopping the data call\n",
              entry.apn);
    return is_shared;
}

void take_down(const Leg& leg) {
    end_call(leg.retiring_call());
    if (leg.call() == nullptr) return;
    LWM2M_LOG(HIGH, "Stop data call for APN[%s], ip_family[%d], handle[%u]\n", leg.entry().apn,
              leg.family(), word(leg.call()));
    leg.tell_profile(kApnCallStopped);
    iot_dss_stop(leg.call());
    pause_ms(kStopPauseMs);
    leg.tell_profile(kApnCallReleased);
    iot_dss_release(std::exchange(leg.call(), nullptr));
    leg.state() = kCallIdle;
}

// For a server's own APN, the factory's; and for that, IP where the server prefers to do without.
bool has_substitute(const Leg& leg) {
    return leg.entry().apn_link != kFactoryApnLink ||
           (leg.family() == kNonIp && leg.entry().ip_allowed);
}

}  // namespace

int lwm2m_start_data_calls(lwm2m_context* context, CallKind kind, OnlyServer only) {
    if (context == nullptr) return LWM2M_LOG(ERROR, "Invalid start datacall input params!\n"), -1;
    call(connection_hooks.listen_to_network);
    if (const std::uint32_t bits = has_service() ? 0 : await_service()) {
        LWM2M_LOG(HIGH, "Got restart/request, exit start call\n");
        raise(bits);
        return -1;
    }
    LWM2M_LOG(HIGH, "Network service is available, starting data calls\n");
    iot_dss_init();
    apn_cfg* const selected = transport_select_bootstrap(context, only);
    if (selected == nullptr) {
        LWM2M_LOG(ERROR, "Updating APN connection configurating failed\n");
        // A single server may have left. The others go on.
        return only && context->apns != nullptr ? 0 : -1;
    }
    conn_m_update_apn_list(context);

    for (apn_cfg& entry : each(selected)) {
        if (!is_meant(entry, kind, only)) continue;
        if (!take_slot(context, entry)) break;
        if (!start_entry(entry)) {
            lwm2m_stop_data_call(context, kind, std::nullopt, false);
            return -1;
        }
        if (!has_calls(entry)) leave_slot(context, entry);
    }
    return 0;
}

void lwm2m_stop_data_call(lwm2m_context* context, CallKind kind, OnlyServer only,
                          bool keeps_shared) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    for (apn_cfg& entry : each(context->apns)) {
        if (!is_meant(entry, kind, only) || !has_calls(entry)) continue;
        leave_slot(context, entry);
        if (keeps_shared && stays_up(context, entry)) continue;
        if (keeps_shared) pause_ms(kLastAnswerMs);
        take_down(Leg(&entry, kIpv4));
        take_down(Leg(&entry, kIpv6));
    }
}

namespace lwm2m_client {

void register_connections() {
    hooks.store_credentials = lwm2m_ssl_security_store;
    hooks.has_profile_changed = transport_detect_profile_change;
    steps.start_data_calls = lwm2m_start_data_calls;
    steps.stop_data_calls = lwm2m_stop_data_call;
    steps.connect_server = lwm2m_begin_connection;
    steps.reconnect_server = lwm2m_reconnect_server;
}

void free_apns(lwm2m_context* context) {
    end_connecting();
    free_active_apns(context);
    lwm2m_idlist_free(std::exchange(context->carrier_apns, nullptr));  // they borrow their retries
}

std::uint32_t Leg::connected_bit() const {
    if (is_primary()) return is_ipv6_ ? LWM2M_PRI_V6_CONNECTED : LWM2M_PRI_V4_CONNECTED;
    return is_ipv6_ ? LWM2M_SEC_V6_CONNECTED : LWM2M_SEC_V4_CONNECTED;
}

std::uint32_t Leg::failed_bit() const {
    if (is_primary()) return is_ipv6_ ? LWM2M_PRI_V6_FAILED : LWM2M_PRI_V4_FAILED;
    return is_ipv6_ ? LWM2M_SEC_V6_FAILED : LWM2M_SEC_V4_FAILED;
}

bool Leg::register_call() const {
    constexpr iot_dss_callback kCallbacks[2][2] = {{on_event<false, kIpv4>, on_event<false, kIpv6>},
                                                   {on_event<true, kIpv4>, on_event<true, kIpv6>}};
    const auto given = [](const char* text) { return text[0] != '\0' ? text : nullptr; };
    const iot_dss_params params{.callback = kCallbacks[is_primary()][is_ipv6_],
                                .apn = entry_.apn,
                                .user_name = given(entry_.user_name),
                                .password = given(entry_.password),
                                .authentication = entry_.authentication,
                                .user_data = reinterpret_cast<void*>(std::uintptr_t{entry_.id}),
                                .retry_timeouts_s = entry_.retry_list,
                                .retry_count = entry_.retry_count,
                                .family = family()};
    state() = kCallIdle;
    call() = iot_dss_register(&params);
    return call() != nullptr;
}

void Leg::tell_profile(ApnEvent event) const {
    const lwm2m_server* const server = find_server(entry_.id);
    if (server == nullptr) {
        return LWM2M_LOG(HIGH, "Server instance associated with the SSID[%d] is not found",
                         entry_.id);
    }
    if (server->version == kVersion10) return;
    apn_conn_event_cb(iot_dss_get_dss_handle(call()), entry_.apn_link, event, family());
}

bool Leg::is_spare() const {
    std::uint32_t count;
    return is_dual() &&
           heap::Ptr<netmgr_addr_info>(iot_dss_get_ip_addrs(other().call(), &count)) != nullptr;
}

void Leg::revive_other() const {
    const Leg it = other();
    if (!is_dual() || it.state() != kCallExhausted) return;
    end_call(it.call());
    if (it.register_call()) it.attempt();
}

void Leg::attempt() const {
    tell_profile(kApnCallAttempted);
    iot_dss_start(call());
}

std::optional<Leg::Outcome> Leg::take_outcome() const {
    if (call() == nullptr) return std::nullopt;
    if (state() == kCallConnected) return Outcome::kConnected;
    if (state() == kCallExhausted) return Outcome::kExhausted;
    if (state() != kCallFailed && state() != kCallDisconnected) return std::nullopt;
    state() = kCallIdle;
    return Outcome::kFailed;
}

// All primary calls of a family share their bits, so the state tells whose event it was. Another
// call's state waits for the next pass of the main loop.
News await(std::initializer_list<Leg> legs) {
    std::uint32_t mask = LWM2M_DATACALL_MAX_RETRY_IND | LWM2M_ATTACH_IND;
    for (const Leg& leg : legs) mask |= leg.connected_bit() | leg.failed_bit();
    const EngineUnlock unlocked;
    for (;; kron_signal_wait(lwm2m_client_sig(), mask | kEndingBits, 0)) {
        const std::uint32_t bits = kron_signal_get(lwm2m_client_sig());
        if ((bits & kEndingBits) != 0) return {*legs.begin(), Leg::Outcome::kCalledOff};
        kron_signal_clear(lwm2m_client_sig(), bits & mask);
        const bool is_attached = (bits & LWM2M_ATTACH_IND) != 0 && attach();
        for (const Leg& leg : legs) {
            if (const auto outcome = leg.take_outcome()) return {leg, *outcome};
        }
        if (is_attached) return {*legs.begin(), Leg::Outcome::kAttached};
    }
}

std::optional<dss_end_reason> Leg::end_reason() const {
    dss_end_reason reason;
    const dss_family_index family = is_ipv6_ ? kDssIpv6Index : kDssIpv4Index;
    if (dxi_DSS_Get_Call_End_Reason(iot_dss_get_dss_handle(call()), &reason, family) != kDssOk)
        return std::nullopt;
    return reason;
}

bool Leg::leaves_profile() const {
    // The modem may not have made its profile yet, or a border was crossed.
    constexpr std::uint32_t kFirstPauseSeconds = 60, kPauseSeconds = 900;
    lwm2m_server* const server = find_server(entry_.id);
    if (server == nullptr || !has_substitute(*this)) return false;
    if ((is_dual() && is_ipv6_) || is_spare()) return false;  // one family is enough
    const auto reason = end_reason();
    if (!reason || !(reason->is_apn_refused() || (!is_dual() && reason->is_never_offered())))
        return false;
    LWM2M_LOG(ERROR, "The network refuses the APN of SSID[%d] (%d)\n", entry_.id, reason->code);
    const std::uint32_t pause_s =
        server->refused_apn.is_repeated ? kPauseSeconds : kFirstPauseSeconds;
    server->refused_apn = {.due = later(lwm2m_gettime(), pause_s),
                           .is_repeated = true,
                           .needs_ip = entry_.apn_link == kFactoryApnLink};
    server->changes |= kApnChanged | kUpdateNeeded;  // which shows whether it is reached
    raise(LWM2M_STEP_IND);
    return true;
}

void end_call(iot_dss_call*& call) {
    iot_dss_call* const ended = std::exchange(call, nullptr);
    iot_dss_stop(ended);
    iot_dss_release(ended);
}

void free_apn(apn_cfg* entry) {
    for (const Leg leg : {Leg(entry, kIpv4), Leg(entry, kIpv6)}) {
        end_call(leg.call());
        end_call(leg.retiring_call());
    }
    lwm2m_free(entry->retry_list);
    std::ranges::fill(entry->password, '\0');
    lwm2m_free(entry);
}

void free_active_apns(lwm2m_context* context) {
    for (apn_cfg* next = std::exchange(context->apns, nullptr); next != nullptr;) {
        free_apn(std::exchange(next, next->next));
    }
    std::ranges::fill(context->active_apns, ActiveApn{});
}

void rename_apn(lwm2m_context* context, apn_cfg& entry, const char* name) {
    leave_slot(context, entry);
    std::snprintf(entry.apn, sizeof entry.apn, "%s", name);
    take_slot(context, entry);
}

}  // namespace lwm2m_client
