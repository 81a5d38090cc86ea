/*
 * Runs one agent from its settings to its end. The main function claims the agent in the shared
 * task table, opens the modem's services, builds the client and hands both to an object that takes
 * a turn each half second. A turn serves the queue through the state machine, decides from its
 * state whether the agent is in service, and then steps the client. Other tasks act on the agent
 * through that queue and the required action in the table. Table, queue and events must exist
 * before the loop, and the agent's place in the table is given up last.
 */
#include "m2m/lwm2m/start/task.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <utility>

#include "m2m/lwm2m/api/requests.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/objects/at_command/at_command.h"
#include "m2m/lwm2m/objects/firmware/firmware.h"
#include "m2m/lwm2m/objects/management/management.h"
#include "m2m/lwm2m/push/push.h"
#include "m2m/lwm2m/services/services.h"
#include "m2m/lwm2m/session/session.h"
#include "m2m/lwm2m/sms/sms.h"
#include "m2m/m2mb/os/system.h"
#include "platform/hw/entropy.h"

TRACE_SOURCE("lwm2m_main_task", TC_LWM2M);

using namespace lwm2m;

namespace {

// Every so many turns
constexpr unsigned kHandlesPeriod = 10, kNetworkPeriod = 12, kContextPeriod = 60, kLevelPeriod = 60,
                   kPackagePeriod = 120;
constexpr unsigned kShortestRest = 7200;  // turns; an hour, at half a second each
constexpr int kNewsPerTurn = 10;

// The period is asked for anew each time, so a change of it takes effect with the next turn.
void sleep_a_turn() { m2mb_os_taskSleep(m2mb_os_ms2ticks(brant_lwm2m_sm_loop_period())); }

// Logs and gives the failure code in one expression, so that a caller can return it directly or,
// with a comma, return null.
int fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kFailed;
}

// Sends a record to an agent's queue. The result is 0 or kFailed; running out of memory changes
// the message in the log but not what the caller gets.
template <typename Record>
int post(int agent, Primitive code, const Record& record, const char* no_memory,
         const char* not_sent) {
    const int result = send_copy(agent, code, record);
    return result == 0 ? 0 : fail(result == kOutOfMemory ? no_memory : not_sent);
}

// ---- The services that are open while the agent is in service

constexpr unsigned bit(Customization customization) { return 1u << customization; }
// A customization's value is used as a bit position, so a row of the table can name several at
// once.
constexpr unsigned kFromTmoOn = bit(kForTmo) | bit(kForBrant) | bit(kForTestfest) | bit(kForCustom);
constexpr unsigned kWithFirmwareObject =
    bit(kForVzw) | bit(kForBrant) | bit(kForTestfest) | bit(kForCustom);

// What to open and close for which customizations; ~0u means all of them. Each function gives 0
// for success. Opening and closing both go through the rows from top to bottom.
constexpr struct {
    unsigned customizations;
    int (*open)();
    int (*close)();
} kHandles[] = {
    {bit(kForBrant), Brant_ATCommand_Open, Brant_ATCommand_Close},
    {bit(kForBrant), open_xml_parser, brant_lwm2m_utils_xml_deinit},
    {kWithFirmwareObject, [] { return brant_lwm2m_utils_fota_init(Brant_FirmwareObject_Callback); },
     brant_lwm2m_utils_fota_deinit},
    {kFromTmoOn, brant_lwm2m_utils_sms_init, brant_lwm2m_utils_sms_deinit},
    {kFromTmoOn, brant_lwm2m_utils_psm_init, brant_lwm2m_utils_psm_deinit},
    {~0u, brant_lwm2m_utils_atp_init, brant_lwm2m_utils_atp_deinit},
};

// Until `*status` is 0.
void brant_lwm2m_handles(Customization customization, bool opens, int* status) {
    // The caller sets `*status` to kFailed to ask for a change, and calls again every few seconds
    // until it is done.
    if (*status == 0) return;
    AGENT_TRACE(LOG, opens ? "Initializing handles..." : "Deinitializing handles...");
    *status = 0;
    // A failure does not stop the loop, so one service that is not ready does not keep the others
    // closed. The next call goes through all rows again, including those that succeeded, so a
    // function here has to bear being repeated.
    for (const auto& row : kHandles) {
        if ((row.customizations & bit(customization)) == 0) continue;
        if ((opens ? row.open : row.close)() != 0) *status = kFailed;
    }
}

// ---- The start

bool claim(Config& config) {
    // Settings that do not say which agent they are for leave it to the name of the task.
    if (config.agent_id == kAgentUnset) {
        config.agent_id = getTaskLwm2mAgentIdByName(nullptr);
        AGENT_TRACE(LOG, "TaskID is undefined. New Value %d.", config.agent_id);
    }
    // The check and the entry below happen under one lock. Otherwise two tasks for the same agent
    // could both find it free.
    const Guard guard(brant_lwm2m_task_table_mutex());
    // Denied as well when the lock cannot be had, or when the settings have marked this agent as
    // run out.
    if (!guard || config.agent_run_out || !is_agent(config.agent_id)) {
        AGENT_TRACE(ERROR, "Activation of agent %d denied.", config.agent_id);
        return false;
    }
    // 0 means that it is running.
    if (brant_lwm2m_agent_is_running(config.agent_id) == 0) {
        AGENT_TRACE(ERROR, "Error activating agent %d. Already running. ", config.agent_id);
        return false;
    }
    brant_lwm2m_task_set_agent(nullptr, config.agent_id);
    setTaskLwm2mCurrentAction(nullptr, kRunning);
    setTaskLwm2mRequiredAction(nullptr, kRunning);
    return true;
}

// Null: this task is not to be an agent.
Config* activate(const char* ini_path) {
    // Marks the task as starting before its settings are read; claim() sets both actions to
    // running when the agent is its own.
    setTaskLwm2mRequiredAction(nullptr, kStarting);
    setTaskLwm2mCurrentAction(nullptr, kStarting);
    const brant_lwm2m_client_record* record = brant_lwm2m_appconfig_get_client_record();
    if (record == nullptr) return fail("Error retrieving application data."), nullptr;
    brant_lwm2m_appconfig_set_ini_path(ini_path);
    // The settings have to be loaded before claim(), which takes the agent's number from them.
    brant_lwm2m_appconfig_load(record->config, ini_path);
    if (!claim(*record->config)) return nullptr;
    // The entry that the events of the data context will find: the task they are for.
    if (setTaskLwm2mHandleData(nullptr, kPdpSlot, brant_lwm2m_task_self()) != 0) {
        return fail("Error Setting PDP context user data."), nullptr;
    }
    return record->config;
}

// The push descriptor comes before any account is loaded: each lists its server's number there.
void open_services() {
    if (const char* directory = getTaskLwm2mPersistencePath(nullptr)) {
        brant_lwm2m_utils_mkdirs(directory);
    }
    // The modem may come up later than this task, so the whole group is tried again until all
    // succeed or the patience is over. The result is not looked at: the task goes on either way.
    patiently(kModemPatienceMs, [] {
        bool are_open = true;
        for (const auto open :
             {brant_lwm2m_utils_info_init, brant_lwm2m_utils_net_init, brant_lwm2m_utils_nv_init,
              brant_lwm2m_utils_sys_init, brant_lwm2m_utils_pdp_init}) {
            // No short cut here: each service is opened in every attempt, even after one before it
            // has failed.
            are_open &= open() == 0;
        }
        return are_open;
    });
    // wait_for_enable() takes this event from the table, so it must be made before the agent runs.
    brant_lwm2m_task_event_create();
    // Stays -1 when the push service cannot be opened; the agent then runs without it.
    int descriptor = -1;
    if (brant_lwm2m_sms_push_open(&descriptor) == 0) set_task_push_descriptor(descriptor);
    AGENT_TRACE(LOG, "SMS handle #%d", descriptor);
}

TarnStaticClient* build_client(const Config& config) {
    char name[kEndpointNameSize];
    // The name may depend on what the modem knows, so it is asked for repeatedly. Without a name
    // there is no client, and the task ends.
    const auto has_name = [&] { return brant_lwm2m_endpoint_name(name, sizeof name) == 0; };
    if (!patiently(kModemPatienceMs, has_name)) return nullptr;
    const unsigned self = word(brant_lwm2m_task_self());
    TarnStaticClient* client = nullptr;
    // Filled while the client is made, and used right after to put the stored values into its
    // objects.
    ListHead value_files;
    if (brant_lwm2m_set_working_path(&client, name, getTaskLwm2mPersistencePath(nullptr),
                                     &value_files) != 0) {
        AGENT_TRACE(ERROR, "Failed to register lwm2m for task %x... ", self);
        return nullptr;
    }
    // Not fatal: the agent runs with the objects it has.
    if (brant_lwm2m_load_custom_config(config.agent_id, client, &value_files) != 0) {
        AGENT_TRACE(ERROR, "Failed to load custom configuration. TaskID %d [%X].", config.agent_id,
                    self);
    }
    return client;
}

// The settings of the host's enable, when the clock has ended a sleep that the agent is to outlast.
// The agent's servers hear from it without the host's word, since the host may sleep on.
std::optional<M2MB_LWM2M_SETTINGS_T> settings_before_sleep() {
    const FileContent file = read_whole_file(kEnabledFile);
    AGENT_TRACE(LOG, file ? "file lwm2m_enabled is present" : "file lwm2m_enabled is not present");
    if (!file) return std::nullopt;
    bool is_by_clock = false;
    // Both are needed: that the modem has answered, and that the answer is the clock.
    is_by_clock = brant_lwm2m_utils_get_pon_reason_rtc(&is_by_clock) == 0 && is_by_clock;
    AGENT_TRACE(LOG,
                is_by_clock ? "pon_reason is rtc" : "get_pon_reason_rtc FAILED or pon is not rtc");
    // Power saving that cannot be determined counts as on, so a modem that is slow to answer does
    // not cost the agent its enable. A clear "off" does.
    if (!is_by_clock || !is_power_saving_on().value_or(true)) return std::nullopt;
    // A number missing from the file stays 0. From "1,1,9,7" come class 1, request 9 s and release
    // 7 s; the second number is read to get past it and is not handed on.
    int apn_class = 0, ack_mode = 0, request_s = 0, release_s = 0;
    std::sscanf(file.data.get(), "%d,%d,%d,%d", &apn_class, &ack_mode, &request_s, &release_s);
    return M2MB_LWM2M_SETTINGS_T{0, std::uint8_t(apn_class), std::uint8_t(request_s),
                                 std::uint8_t(release_s)};
}

// ---- The agent

class Agent {
  public:
    // `config` is kept by reference and must outlive the agent. The customization and the agent
    // are separate questions: one decides whether to wait for the host, the other what happens
    // after giving up.
    Agent(const Config& config, TarnStaticClient* client)
        : config_(config),
          client_(client),
          is_brant_(config.customization == kForBrant),
          is_operators_(config.agent_id != kAgentBrn) {}

    void run() {
        if (is_brant_ && brant_lwm2m_appconfig_set_pdp_by_user(false) != 0) {
            fail("Failed to disable PdpUserActivatedStatus");
        }
        std::uint8_t cid = 0;
        brant_lwm2m_utils_apnclass2cid(config_.apn_class, &cid);
        setTaskLwm2mCid(nullptr, cid);
        setTaskLwm2mCidNotify(nullptr, 1);  // no event comes for a context that is up already
        // First, as this asks the modem: what the host says meanwhile must not be undone.
        const auto settings = is_brant_ ? settings_before_sleep() : std::nullopt;
        // An operator's agent may run from the start, the own one only after an enable. Requests
        // can arrive once the queue is made, which is why the stored settings have been read
        // before.
        if (brant_lwm2m_state_machine_init(client_, !is_brant_) != 0 ||
            brant_lwm2m_primitive_queue_init(config_.agent_id) != 0) {
            return;
        }
        // Goes through the agent's own queue like a request of the host, so a later disable by the
        // host is handled after it and wins.
        if (settings) {
            post(config_.agent_id, kEnableReq, EnableRequest{Asker::kNobody, *settings},
                 "Error sending enable request. HEAP ERR", "Error sending enable request");
        }
        lwm2m_sms_take_unread();
        // False when the task was told to end while it waited; no turn has been taken then.
        if (is_brant_ && !wait_for_enable()) return;
        for (; getTaskLwm2mCurrentAction(nullptr) != kTerminate; sleep_a_turn()) take_turn();
        // Messages that came during the last turn are still served, so that their senders are not
        // left waiting.
        serve_all();
    }

  private:
    // False: nothing is there.
    bool serve_one(int (*get)(int, Primitive*, void**) = brant_lwm2m_primitive_get) const {
        // `get` takes from the queue of requests or from that of news. True says that a message
        // was taken, not that the state machine accepted it.
        Primitive code = kMsgNone;
        void* record = nullptr;
        if (get(config_.agent_id, &code, &record) != 0) return false;
        const int result = brant_lwm2m_state_machine_update(code, record);
        AGENT_TRACE(DEBUG, "State machine returned %d", result);
        return true;
    }

    void serve_all() const {
        while (serve_one()) {
        }
    }

    // False: the task is to end.
    bool wait_for_enable() const {
        constexpr std::uint32_t kMask = kWakeForRequest | kWakeForEnable;
        auto* events = static_cast<M2MB_OS_EV_T*>(getTaskLwm2mHandle(nullptr, kWakeSlot));
        AGENT_TRACE(LOG, "Waiting for primitive! evtHndl=0x%X mask=0x%X", word(events),
                    unsigned{kMask});
        std::uint32_t bits = 0;
        // Both conditions are looked at before each wait, so an enable or an order to end that
        // came earlier is not slept through.
        while (!brant_lwm2m_sm_may_run()) {
            if (getTaskLwm2mRequiredAction(nullptr) == kTerminate) return false;
            if (brant_lwm2m_ev_wait(events, kMask, &bits) != 0) {
                fail("brant_lwm2m_utils_wait_resource_ready fail");
                // A wait that fails returns at once. The sleep keeps the loop from taking all the
                // processor's time, and the queue is served all the same.
                sleep_a_turn();
            }
            serve_all();
        }
        AGENT_TRACE(LOG, "Enable PRIM received (mask=0x%X)! Start the engine!", unsigned{bits});
        return true;
    }

    void take_turn() {
        // follow_session() sets the counter back to 0 on a change, so the turn after it does all
        // the periodic work at once instead of waiting for each period.
        const unsigned turn = turn_++;
        // Every 5 s at half a second a turn. It does nothing while the services already match
        // `is_in_service_`.
        if (turn % kHandlesPeriod == 0) {
            brant_lwm2m_handles(config_.customization, is_in_service_, &handle_status_);
        }
        if (brant_lwm2m_sm_may_run()) look_around(turn);
        // A module that is on for a minute has no time to lose when it has found its network.
        const bool has_network = brant_lwm2m_get_network_ready();
        // True in the one turn where the network has come back. It brings the look at the context
        // forward, which would otherwise be up to 60 turns away.
        const bool is_found = !std::exchange(had_network_, has_network) && has_network;
        brant_lwm2m_pdp_manage(task_, is_in_service_, is_found || turn % kContextPeriod == 0,
                               &context_tries_);
        // Has the services opened again at their next period.
        if (is_brant_ && Brant_ATCommand_Supervise() != 0) handle_status_ = kFailed;
        if (turn % kLevelPeriod == 0 && brant_lwm2m_utils_get_srxlev() != 0) {
            fail("error in updating srxlev!");
        }
        bool is_online = false;
        // A task that is to end takes no more requests here; run() serves what is left after the
        // loop.
        if (getTaskLwm2mRequiredAction(nullptr) == kRunning) {
            is_online = brant_lwm2m_utils_class_active(config_.apn_class);
            if (is_online) brant_lwm2m_poll_observations(client_);
            // Before follow_session(), so that a change made by a message takes effect in this
            // same turn.
            step_session();
            follow_session();
        }
        // Before the client's step, so that a client that has just been given up is not registered
        // anew by it.
        give_up_if_run_out();
        // Until the flag is cleared the sockets are not bound to the context.
        step_client(is_online && !getTaskLwm2mCidNotify(nullptr));
        // Looked at last, so the turn is complete before the loop in run() sees the change and
        // ends.
        if (getTaskLwm2mRequiredAction(nullptr) == kTerminate) {
            AGENT_TRACE(LOG, "Terminating task %x...", word(task_));
            setTaskLwm2mCurrentAction(nullptr, kTerminate);
        }
    }

    static void look_around(unsigned turn) {
        bool is_registered = false;
        // When the modem does not answer, the last known state stays.
        if (turn % kNetworkPeriod == 0 && brant_lwm2m_utils_get_net_status(&is_registered) == 0) {
            brant_lwm2m_set_net_registered(is_registered);
        }
        std::uint8_t has_package = 0;
        if (turn % kPackagePeriod == 0 && getTaskLwm2mDeltaPending(nullptr, &has_package) == 0 &&
            has_package && Brant_Firmware_DeltaCheck() != 0) {
            fail("DeltaCheck failed!");
        }
    }

    void step_session() {
        // The state machine is stepped in every turn, with an empty message when the queue has
        // none.
        if (!serve_one()) brant_lwm2m_state_machine_update(kMsgNone, nullptr);
        // All at once would be too much for a customer module.
        for (int told = 0; told < kNewsPerTurn && serve_one(brant_lwm2m_news_get);) ++told;
        if (brant_lwm2m_sm_force_dereg()) {
            AGENT_TRACE(LOG, "DEREGISTER to be forced!");
            TarnStaticClient_Deregister(client_);
        }
        // Once for each message: one that cannot be read yet would take every turn's place.
        const std::uint8_t pushes = brant_lwm2m_sms_push_count(task_push_descriptor());
        // Tells of an increase only, but remembers each count. From 1 to 2 it tells; while it
        // stays 2 it does not. step_client() lowers the remembered count after the client has
        // read, so that the next message is news again.
        if (pushes <= std::exchange(told_pushes_, pushes)) return;
        tell_session(kSmsPushInd);
        // With 0, `turn_ > rest_` holds at once, and follow_session() puts a resting operator's
        // agent back into service in this turn.
        rest_ = 0;
    }

    // When it has given up, the host can enable its agent again. An operator's has nobody for that,
    // and only rests.
    bool is_to_serve() const {
        // In service it stays until it has given up; out of service it counts its turns against
        // the rest.
        if (is_operators_) return is_in_service_ ? !has_given_up_ : turn_ > rest_;
        return brant_lwm2m_sm_may_run() && !brant_lwm2m_sm_dereg_pending();
    }

    void follow_session() {
        const bool is_in_service = is_to_serve();
        if (is_in_service == is_in_service_) return;
        AGENT_TRACE(LOG, "Task changed status... from %d to %d", is_in_service_, is_in_service);
        is_in_service_ = is_in_service;
        // Makes brant_lwm2m_handles() run again, now in the other direction.
        handle_status_ = kFailed;
        TarnStaticClient_ClearRunOutCounters(client_);
        // An operator's rest is counted from here too.
        turn_ = 0;
        has_given_up_ = false;
        // Nothing is sent on the way out of service: whoever ended the service has already seen to
        // the de-registration.
        if (is_in_service) TarnStaticClient_Register(client_);
    }

    // What a bootstrap server has just given an operator's agent may be better, and is tried first.
    bool tries_new_accounts() const {
        const Lwm2mCoreContext* core = TarnStaticClient_GetCore(client_);
        return is_operators_ && Lwm2mCore_GetBootstrapStatus(core) == kBootstrapped &&
               !Lwm2mCore_GetFactoryBootstrapFlag(core);
    }

    void give_up_if_run_out() {
        // Once given up, it is not asked again until follow_session() has cleared the mark.
        if (!is_in_service_ || has_given_up_) return;
        // The context comes first, since a client without a call cannot do anything about its
        // servers.
        if (context_tries_.are_over()) {
            AGENT_TRACE(ERROR,
                        "!!!CLIENT-CONTEXT CRITICAL CONDITION!!! Give up and stop the client after "
                        "%d attempts",
                        context_tries_.activations);
        } else if (tries_new_accounts() || !TarnStaticClient_ClientRunOutState(client_)) {
            return;
        } else {
            fail("!!!CLIENT CRITICAL CONDITION!!! Give up and stop the client");
        }
        // When the exit fails, the mark stays false and the next turn tries again.
        has_given_up_ = brant_lwm2m_force_exit(task_) == 0;
        if (!has_given_up_) fail("Error deactivating agent");
        // Matters to an operator's agent alone; the own one waits for the host.
        rest_ = hw::spread(kShortestRest);
    }

    void step_client(bool is_online) {
        const bool may_run = brant_lwm2m_sm_may_run();
        if (may_run && is_online) {
            if (TarnStaticClient_CheckSrvBootstrapStatus(client_) != 0) {
                fail("Check srv bs finished failed.");
            }
            TarnStaticClient_Run(client_);
            // The client may have read messages just now. Lowering the count here lets one that
            // arrives before the next look still be noticed.
            told_pushes_ =
                std::min(told_pushes_, brant_lwm2m_sms_push_count(task_push_descriptor()));
        } else if (brant_lwm2m_sm_dereg_pending()) {
            // The agent may no longer run, but its de-registration has to be finished. This needs
            // no check of the call, so that it also comes to an end without one.
            TarnStaticClient_RegistrationStep(client_);
        }
        // Holds in the one turn where the permission has gone. What is still under way is dropped,
        // and the host is told unless it asked for the disable itself.
        if (std::exchange(was_allowed_, may_run) && !may_run) {
            if (TarnStaticClient_ClearTransactions(true) != 0) {
                fail("Clear of transactions failed.");
            }
            if (!brant_lwm2m_sm_disabled_by_host()) tell_exit();
        }
    }

    // Not before: the host may enable the agent at once, which it refuses while it de-registers.
    static void tell_exit() {
        const ForcedLines forced;
        brant_lwm2m_utils_urc("FORCE_EXIT");
    }

    const Config& config_;
    TarnStaticClient* const client_;
    const Task task_ = brant_lwm2m_task_self();
    const bool is_brant_;  // it waits for the host's enable
    const bool is_operators_;
    unsigned turn_ = 0;
    // Begins as true, so the first turn sees no change and Register is not called for it. A
    // service that begins later does call it.
    bool is_in_service_ = true;
    bool was_allowed_ = true;
    bool had_network_ = true;
    bool has_given_up_ = false;
    unsigned rest_ = 0;  // turns; a short message ends it
    // As if a change were pending: the first turn opens the services.
    int handle_status_ = kFailed;
    ContextTries context_tries_;
    std::uint8_t told_pushes_ = 0;
};

int disable_own_agent() {
    return post(kAgentBrn, kDisableReq, ShortRequest{}, "Error sending disable request. HEAP ERR",
                "Error sending disable request");
}

// A failure to update the profile is logged and does not keep the agent from de-registering.
int deregister_operator(Task task, AgentId agent) {
    if (agent == kAgentVzw && getTaskLwm2mApnProfileFlag(task) == 0) {
        AGENT_TRACE(LOG, "Update APN profile.");
        if (brant_lwm2m_utils_update_apn_profile() != 0) fail("Error setting new APN profile.");
    }
    TarnStaticClient_Deregister(brant_lwm2m_appconfig_get_client_info());
    return 0;
}

}  // namespace

void brant_lwm2m_main_task(void* argument) {
    const auto* ini_path = static_cast<const char*>(argument);
    // The table must be ready before this task can look itself up in it.
    while (brant_lwm2m_task_table_init_pending()) {
        sleep_a_turn();
        AGENT_TRACE(LOG, "Waiting for task initialization... ");
    }
    // Measured before the settings are loaded, so that the reserve can shrink by what the start
    // takes.
    const std::uint32_t free_before = os::heap_free();
    const Config* config = activate(ini_path);
    if (config == nullptr) {
        AGENT_TRACE(ERROR, "Error activating agent...%s ", ini_path);
        // A task that is no agent leaves no record behind, and the heap reserve goes back to its
        // full size on this path as well.
        brant_lwm2m_appconfig_remove_client_record();
        os::heap_reserve = os::kHeapReserve;
        return;
    }
    os::shrink_heap_reserve(free_before);  // the next steps wait for the modem
    open_services();
    TarnStaticClient* client = build_client(*config);
    // Back to full size before the loop, also when there is no client.
    os::heap_reserve = os::kHeapReserve;
    if (client != nullptr) Agent(*config, client).run();
    // Its client and queue stay, but nobody is to wait for an answer from it, or to leave it
    // messages.
    brant_lwm2m_sms_push_close(task_push_descriptor());
    set_task_push_descriptor(-1);
    // Last, since from here on another task can claim this agent.
    brant_lwm2m_task_set_agent(nullptr, kAgentUnset);
}

// Asks the agent to stop and does not wait for it. The own agent gets a disable request in its
// queue, an operator's begins to de-register; 0 means that this was started. A task without an
// agent gives kFailed.
int brant_lwm2m_force_exit(Task task) {
    const AgentId agent = getTaskLwm2mAgentId(task);
    int result = kFailed;
    if (is_agent(agent)) {
        result = agent == kAgentBrn ? disable_own_agent() : deregister_operator(task, agent);
    }
    if (result != 0) AGENT_TRACE(ERROR, "Error deactivating TASK %X [%d]", word(task), agent);
    return result;
}

// Sends nothing to a server: it puts a notice into the queue of the task's agent as if the
// registration had ended, and the state machine acts on it in a later turn.
int brant_lwm2m_force_deregister(Task task) {
    return post(getTaskLwm2mAgentId(task), kDeregisteredInd, ServerNotice{kDeregisteredEvent, 0},
                "Error sending dereg request. HEAP ERR", "Error sending deregister request");
}
