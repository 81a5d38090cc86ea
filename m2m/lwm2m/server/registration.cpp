// What is due for each server, by its state and the time since its last request.
#include <algorithm>

#include "m2m/fota/api/awake.h"
#include "m2m/lwm2m/server/requests.h"
#include "m2m/lwm2m/server/server.h"
#include "m2m/lwm2m/services/urc.h"
#include "platform/hw/entropy.h"

TRACE_SOURCE("lwm2m_registration", TC_LWM2M);

using namespace lwm2m;

namespace {

using Milliseconds = std::int64_t;

constexpr Milliseconds kShortestRetryWaitMs = 60'000, kLongestRetryWaitMs = 3'600'000;
constexpr Milliseconds kPromptAnswerMs = 3'000;
constexpr Milliseconds kDeregisterTimeoutMs = 10'000;
constexpr Milliseconds kUpdateTimeoutMs = 60'000, kLongestUpdatePauseMs = 600'000;
constexpr Milliseconds kLastMinutesMs = 300'000;  // of a lifetime
constexpr Milliseconds kWokenUpdateTimeoutMs = 30'000;
constexpr Milliseconds kWakeUpWindowMs = 120'000;
constexpr Milliseconds kActionWindowMs = 10'000;
constexpr std::int32_t kResumeEarlyS = 2;

// What the operator VZW's bootstrap server gives its management server.
constexpr int kVzwManagementServer = 102;
constexpr std::int32_t kVzwBootstrapLifetimeS = 2'592'000;

Milliseconds update_interval(Milliseconds lifetime_s) {
    if (lifetime_s <= 60) return lifetime_s * 500;
    if (lifetime_s <= 250) return lifetime_s * 1000 - 30'000;
    if (lifetime_s <= 3600) return lifetime_s * 920;
    return lifetime_s * 1000 - 300'000;
}

Milliseconds attempt_timeout() {
    const Milliseconds setting = brant_lwm2m_appconfig_get_dm_attempt_timeout();
    return setting < 1000 ? setting * 1000 : setting;
}

ServerEvent coming_event(State state) {
    switch (state) {
        case State::kRegister:
            return kRegisteringEvent;
        case State::kRegistered:
        case State::kUpdateRetry:
            return kUpdateDueEvent;
        case State::kDeregister:
            return kDeregisteringEvent;
        case State::kSuspend:
            return kSuspendingEvent;
        case State::kSuspended:
            return kReregisterEvent;
        default:
            return kNoServerEvent;
    }
}

// Tells the state machine of a request that is due in `left_ms`, as early as it wants to know.
bool Lwm2m_PrepareToSendEvent(Server& server, Milliseconds left_ms) {
    const auto fail = [&](const char* why) {
        AGENT_TRACE(DEBUG, "Lwm2m_PrepareToSendEvent failed for SSHID %d with RegStatus %d. %s",
                    server.short_server_id, static_cast<int>(server.state), why);
        return false;
    };
    if (!session().brant_lwm2m_sm_exists()) return fail("SM-ERR");
    int lead_s = 0;
    if (session().brant_lwm2m_sm_get_param(kSessionLeadSeconds, &lead_s) != 0) {
        return fail("SM-GET-ERR");
    }
    const ServerEvent event = coming_event(server.state);
    if (event == kNoServerEvent) return fail("UNK-EVT");
    if (server.is_event_announced || left_ms > Milliseconds{lead_s} * 1000) return true;
    if (session().brant_lwm2m_send_srv_info(&server, event) != 0) return fail("SRVINFO-EVT");
    server.is_event_announced = true;
    if (event == kUpdateDueEvent) server.is_update_required = true;
    return true;
}

// A module that sleeps again before an attempt has failed would never get as far as its bootstrap
// server. Each fifth start in a row without a registration lasts that long.
void stay_awake_for_bootstrap(Lwm2mCoreContext* context) {
    constexpr int kStarts = 5, kPatienceS = 30;
    if (context->status == kTryExistingServers &&
        Lwm2mSecurity_FindAccount(context, kBootstrapServerId) != nullptr &&
        Lwm2mCore_CountFailedStart(context) % kStarts == 0) {
        fota::stay_awake(kPatienceS);
    }
}

// One server's turn.
class Step {
  public:
    Step(Lwm2mCoreContext* context, Server& server)
        : context_(context), server_(server), elapsed_(now_ - server.last_attempt_ms) {}

    void run() {
        switch (server_.state) {
            case State::kNotRegistered:
                return;
            case State::kRegisterFailed:
                return try_once_more();
            case State::kRegister:
                return begin_registration();
            case State::kRegistering:
                return await_registration();
            case State::kRegistered:
                return stay_registered();
            case State::kDeregister:
            case State::kSuspend:
                return begin_leaving();
            case State::kDeregistering:
            case State::kSuspending:
                return await_leaving();
            case State::kRegisterFailedRetry:
                return await_retry();
            case State::kUpdatingRegistration:
                return await_update();
            case State::kUpdateRetry:
                return repeat_update();
            case State::kSuspended:
                return await_resumption();
        }
        AGENT_TRACE(WARNING, "WARNING: Lwm2mRegistrationState UNKNOWN (%d) for server %d",
                    static_cast<int>(server_.state), server_.short_server_id);
    }

  private:
    void announce(Milliseconds left_ms = 0) {
        if (Lwm2m_PrepareToSendEvent(server_, left_ms)) return;
        AGENT_TRACE(DEBUG, "PrepareToSendEvent failed for SSHID %d with RegStatus %d.",
                    server_.short_server_id, static_cast<int>(server_.state));
    }

    // The announcement has served then.
    bool may_send() {
        if (!session().brant_lwm2m_sm_can_transmit()) return false;
        server_.is_event_announced = false;
        return true;
    }

    // Where the server is now: its name is looked up meanwhile.
    bool may_send_anew() {
        return session().brant_lwm2m_sm_can_transmit() &&
               !Lwm2mSecurity_IsLookingUp(context_, server_.short_server_id) && may_send();
    }

    bool is_woken_up() const {
        return is_for(kForVzw) && server_.last_wake_up_ms != 0 &&
               now_ - server_.last_wake_up_ms <= kWakeUpWindowMs;
    }

    bool has_update_timed_out() const {
        return elapsed_ >= (is_woken_up() ? kWokenUpdateTimeoutMs : kUpdateTimeoutMs);
    }

    bool is_pause_over() const {
        return elapsed_ >= std::max<Milliseconds>(server_.retry_wait_ms, kShortestRetryWaitMs);
    }

    // After a new data call: the silence may have been that of the last one.
    bool is_worth_an_early_attempt() const {
        return !server_.has_refused && (server_.update_content & kUpdateAddress) != 0;
    }

    void begin_registration() {
        if (!brant_lwm2m_get_network_ready()) return;
        announce();
        if (!may_send_anew()) return;
        send_register(context_, server_);
        // An early attempt does not count, and the pause goes on while its answer may come: where
        // calls are short, the agent would else soon give up, or never get that far.
        if (server_.attempts != 0 && !is_pause_over()) return enter_retry(server_);
        server_.last_attempt_ms = now_;
        const Milliseconds attempts = ++server_.attempts;
        server_.retry_wait_ms = std::min<Milliseconds>(
            server_.retry_wait_ms + hw::spread(attempt_timeout() * attempts * attempts),
            kLongestRetryWaitMs);
    }

    void await_registration() {
        if (elapsed_ >= kPromptAnswerMs) stay_awake_for_bootstrap(context_);
        if (elapsed_ < attempt_timeout()) return;
        AGENT_TRACE(WARNING, "Registration attempt to SSHID %d timed out.",
                    server_.short_server_id);
        enter_retry(server_);
    }

    void await_retry() {
        if (server_.attempts >= brant_lwm2m_appconfig_get_dm_max_attempts()) {
            enter(server_, State::kRegisterFailed);
        } else if (is_pause_over() || is_worth_an_early_attempt()) {
            server_.state = State::kRegister;
        }
    }

    // Others answer, or all would begin again. An outage may have ended earlier for them.
    void try_once_more() {
        if (elapsed_ < kLongestRetryWaitMs && !is_worth_an_early_attempt()) return;
        server_.state = State::kRegister;
    }

    void shorten_vzw_lifetime() {
        const Config* config = brant_lwm2m_appconfig_get_config();
        if (!is_for(kForVzw) || config->force_dm_lifetime != 1 ||
            server_.short_server_id != kVzwManagementServer ||
            server_.lifetime != kVzwBootstrapLifetimeS) {
            return;
        }
        AGENT_TRACE(LOG, "High Lifetime after BS: Force DM lifetime to configured one: %d",
                    config->dm_lifetime);
        // Written like any value, so that an update tells the server.
        const std::int32_t lifetime = config->dm_lifetime;
        Lwm2mCore_WriteResourceValue(context_, kServerObject, server_.instance, server::kLifetime,
                                     0, &lifetime, sizeof lifetime);
    }

    void stay_registered() {
        if (context_->status == kTryExistingServers) {
            Lwm2mCore_SetBootstrapStatus(context_, kBootstrapped);
        }
        Lwm2mCore_ResetBootstrapCounters(context_);
        const Milliseconds interval_ms = update_interval(server_.lifetime);
        const Milliseconds left_ms = interval_ms - elapsed_;
        shorten_vzw_lifetime();
        server_.attempts = 0;
        server_.retry_wait_ms = attempt_timeout();
        server_.update_wait_ms = 0;
        server_.is_back = false;

        if (!brant_lwm2m_get_network_ready()) return;
        const bool is_due = server_.is_update_required || left_ms <= 0;
        // An announced update leaves at once, so a long lead would bring one after the other.
        if (is_due || left_ms < interval_ms / 2) announce(is_due ? 0 : left_ms);
        if (!is_due || !may_send()) return;
        update();
        server_.state = State::kUpdatingRegistration;
    }

    void update() {
        send_update(context_, server_);
        server_.last_attempt_ms = now_;
        server_.is_update_required = false;
    }

    void await_update() {
        if (!has_update_timed_out()) return;
        AGENT_TRACE(WARNING, "RegUpdate attempt of SSID %d timed out.", server_.short_server_id);
        enter(server_, State::kUpdateRetry);
    }

    // Each time with a handshake, so ever less often, but every minute before the lifetime ends.
    void repeat_update() {
        if (!has_update_timed_out()) return;
        const Milliseconds left_ms = server_.lifetime_left_ms(now_);
        const bool is_over = left_ms < 0 || is_woken_up();
        const bool is_urgent = is_over || server_.is_update_required || left_ms <= kLastMinutesMs;
        if (!is_urgent && elapsed_ < server_.update_wait_ms) return;
        AGENT_TRACE(WARNING,
                    "******* UpdatingRegistration timed out at %lld. Last Reg on %lld *******",
                    now_, server_.last_registration_ms);
        if (is_over) {
            AGENT_TRACE(WARNING, "******* Lifetime expired: go to re-register *******");
            return enter(server_, State::kRegister);
        }
        if (!brant_lwm2m_get_network_ready()) return;
        announce();
        if (!may_send_anew()) return;
        update();
        const Milliseconds last_ms =
            std::max<Milliseconds>(server_.update_wait_ms, kUpdateTimeoutMs);
        server_.update_wait_ms = std::min(hw::spread(2 * last_ms), kLongestUpdatePauseMs);
    }

    void begin_leaving() {
        const bool is_for_good = server_.state == State::kDeregister;
        if (server_.location[0] == '\0') {  // perhaps only to us: its answer may have been lost
            AGENT_TRACE(LOG, "Status NotRegistered. SSID %d", server_.short_server_id);
            server_.last_attempt_ms = now_;
            return enter(server_, is_for_good ? State::kNotRegistered : State::kSuspended);
        }
        announce();
        if (!may_send()) return;
        tell_host(is_for_good ? "DEREGISTERING" : "SUSPENDING", server_);
        AGENT_TRACE(LOG, "%s server. SSID %d", is_for_good ? "Deregister" : "Suspend",
                    server_.short_server_id);
        send_deregister(context_, server_);
        server_.last_attempt_ms = now_;
        server_.is_update_required = false;
    }

    void await_leaving() {
        if (elapsed_ < kDeregisterTimeoutMs) return;
        if (server_.state == State::kDeregistering) {
            AGENT_TRACE(WARNING, "Deregister attempt timed out. Forcing status to NotRegistered");
            enter(server_, State::kNotRegistered);
            tell_host("DEREGISTERED", server_);
        } else {
            AGENT_TRACE(WARNING, "Suspend attempt timed out. Forcing status to Suspended");
            enter(server_, State::kSuspended);
            tell_host("SUSPENDED", server_);
        }
        set_registration_field(context_, server_, false);
    }

    void await_resumption() {
        const Milliseconds left_ms =
            (Milliseconds{server_.disable_timeout} - kResumeEarlyS) * 1000 - elapsed_;
        announce(left_ms);
        if (may_send() && left_ms <= 0) server_.state = State::kRegister;
    }

    Lwm2mCoreContext* const context_;
    Server& server_;
    const std::uint64_t now_ = Lwm2mCore_GetTickCountMs();
    const Milliseconds elapsed_;
};

// Otherwise the agent is ending, and waits for its servers to be left.
bool is_agent_at_work(const Lwm2mCoreContext* context) {
    const Milliseconds since_action =
        Lwm2mCore_GetTickCountMs() - getTaskLwm2mCurrentActionTime(nullptr);
    return getTaskLwm2mCurrentAction(nullptr) == kRunning ||
           (Lwm2m_GetRegistrationStatus(context) == kStatusRegistered &&
            since_action < kActionWindowMs);
}

// A module that soon sleeps again has no time for all attempts: its starts count instead.
bool has_failed_at_starts(Lwm2mCoreContext* context) {
    return context->status == kTryExistingServers &&
           Lwm2mCore_HasFailedAtStarts(context, brant_lwm2m_appconfig_get_dm_max_attempts());
}

void start_over(Lwm2mCoreContext* context, int servers) {
    if (context->status != kTryExistingServers) {
        Lwm2mCore_SetBootstrapStatus(context, kNotBootstrapped);
        return;
    }
    AGENT_TRACE(
        WARNING, "%s",
        servers == 0 ? "No servers are defined." : "Bootstrap from existing server entry failed.");
    Lwm2mCore_SetBootstrapStatus(context, kBootstrapRequired);
}

}  // namespace

void lwm2m::register_server_steps() {
    register_servers({
        .Lwm2m_UpdateRegistrationState = Lwm2m_UpdateRegistrationState,
        .Lwm2m_BootstrapProcess = Lwm2m_BootstrapProcess,
        .Lwm2m_IsAnyServerActive = Lwm2m_IsAnyServerActive,
        .Lwm2m_RegisterBootstrapEndpoint = Lwm2m_RegisterBootstrapEndpoint,
        .BootstrapInformation_Apply = BootstrapInformation_Apply,
        .brant_lwm2m_utils_urc_srv = brant_lwm2m_utils_urc_srv,
    });
}

int Lwm2m_UpdateRegistrationState(Lwm2mCoreContext* context) {
    if (context == nullptr) return 0;
    bool is_settled = true;
    if (Lwm2mCore_GetBsConfigStatus(context, &is_settled) != 0) {
        AGENT_TRACE(WARNING,
                    "Warning! not able to retrieve the bs config status info. Using default value "
                    "(true). ");
    }
    int counted = 0, failed = 0, waiting = 0;
    for (Server& server : entries<Server>(context->servers)) {
        if (!server.has_server()) continue;
        ++counted;
        if (!is_settled) continue;
        failed += server.state == State::kRegisterFailed;
        waiting += server.state == State::kRegisterFailedRetry;
        Step(context, server).run();
    }

    if (is_agent_at_work(context)) {
        if (failed >= counted || (failed + waiting >= counted && has_failed_at_starts(context))) {
            start_over(context, counted);
        }
    } else if (const DestroyCallback hook = getTaskLwm2mRegistrationHook(nullptr)) {
        hook(context);
    }
    if (counted == 0) {
        AGENT_TRACE(WARNING, "Empty serverList. Retry Bootstrap");
        Lwm2mCore_SetBootstrapStatus(context, kBootstrapRequired);
    }
    return 0;
}

RegistrationStatus Lwm2m_GetRegistrationStatus(const Lwm2mCoreContext* context) {
    RegistrationStatus status = kStatusNoServer;
    if (context == nullptr) return status;
    for (const Server& server : entries<Server>(context->servers)) {
        if (!server.has_server() || server.state >= State::kUpdateRetry) continue;
        if (server.is_registered()) return kStatusRegistered;
        const State state = server.state;
        const bool has_failed =
            state == State::kRegisterFailed || state == State::kRegisterFailedRetry;
        const bool is_trying = state == State::kRegister || state == State::kRegistering;
        status = std::max(status, has_failed  ? kStatusFailed
                                  : is_trying ? kStatusRegistering
                                              : kStatusNotRegistered);
    }
    return status;
}

int Lwm2m_IsAnyServerActive(Lwm2mCoreContext* context, bool* is_active) {
    if (context == nullptr || is_active == nullptr) return kBadArgument;
    *is_active = find_entry<Server>(context->servers, [](const Server& server) {
                     return server.has_server() && server.state != State::kNotRegistered;
                 }) != nullptr;
    return Lwm2mCore_GetServerCount(context) != 0 ? 0 : kFailed;
}
