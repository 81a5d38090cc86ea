// The client's thread. Each cycle is one life of the client.
#include "core/debugtools/sys_m/sys_m.h"
#include "core/kernel/start_thread.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/client/power.h"
#include "dataservices/iot_app/lwm2m/client/receive.h"
#include "dataservices/iot_app/lwm2m/client/run.h"
#include "dataservices/iot_app/lwm2m/client/sms.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/pcx/info_record.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

ClientHooks lwm2m_client::client_hooks;
Run lwm2m_client::run;

namespace {

constexpr std::uint16_t kPriority = 180;
constexpr std::uint32_t kStackSize = 16384;
constexpr std::uint32_t kRestartPauseMs = 2000;
constexpr std::uint32_t kUsualStepSeconds = 5;
constexpr std::uint8_t kInitialised = 1;

kron_thread_t client_thread;

bool is_enabled() {
    lwm2m_client_enabled = File(kEnableFile, kEfsRead).is_open();
    LWM2M_LOG(HIGH, lwm2m_client_enabled ? "lwm2m client is enabled through config file\n"
                                         : "lwm2m client is not enabled through config file\n");
    return lwm2m_client_enabled;
}

// ---- The start

std::uint32_t read_bootstrap_wait() {
    File file(kBootstrapWaitFile, kEfsRead);
    if (!file.is_open()) return LWM2M_LOG(ERROR, "Failed to open BS persistence file"), 0;
    std::uint8_t bytes[4];
    if (file.read(bytes) != File::Read::kWhole)
        return LWM2M_LOG(ERROR, "Failed to read BS persistence file"), 0;
    const std::uint32_t end = ByteReader(bytes).le32();
    // One that is further away stems from another clock.
    const std::uint32_t last = later(lwm2m_gettime(), cfg_info.wait_time_to_trigger_next_reg_cycle);
    return end <= last ? end : 0;
}

// A failed bootstrap waits for the client's turn when the clock starts the module for somebody
// else.
std::uint32_t wait_of_failed_bootstrap(const lwm2m_context& context) {
    lwm2m_server* const server = context.bootstrap_servers;
    if (server == nullptr || server->status != STATE_BS_FAILED || !has_clock_started_module())
        return 0;
    server->status = STATE_DEREGISTERED;  // so that the client votes for the end of this wait
    return lwm2m_client_data.next_turn;
}

bool is_rebootstrap_requested() {
    bool is_requested = false;
    if (client_hooks.load_rebootstrap_request == nullptr ||
        client_hooks.load_rebootstrap_request(&is_requested) == 0) {
        return is_requested;
    }
    LWM2M_LOG(ERROR, "Failed to load the application re-bootstrap information\n");
    return false;
}

void greet_applications(lwm2m_context* context) {
    const bool is_requested = is_rebootstrap_requested();
    {
        const Lock lock(application_mutex);
        lwm2m_client_data.applications.is_device_active = true;
    }
    lwm2m_apply_rebootstrap_request(context, is_requested);
    lwm2m_client_data.state = kInitialised;
    lwm2m_notify_state(LWM2M_EVENT_INITIAL);
    lwm2m_notify_state(LWM2M_EVENT_AWAKE);
}

bool is_called_off(std::uint32_t bits) {
    run.resets_to_factory = (bits & LWM2M_FACTORY_RESET_IND) != 0;
    run.restarts = (bits & LWM2M_RESTART_IND) != 0;
    if ((bits & kNewCycleBits) != 0) LWM2M_LOG(HIGH, "Get restart request, exit \n");
    return (bits & kNewCycleBits) != 0;
}

// False when a new cycle is asked for first.
bool await_start(lwm2m_context* context) {
    // First: until then the factory's keys lie in memory only, and the wait may end with the power.
    end_accounts(context);
    const bool waits_for_application = cfg_info.startup_mode == kStartByApplication;
    waits_for_application ? leave_power_saving() : join_power_saving();
    if (cfg_info.roaming_feat) await_home_network();
    listen_to_device(kInfoNetwork);
    if (waits_for_application) {
        LWM2M_LOG(HIGH, "Waiting Client Config command\n");
        if (is_called_off(await_bits(LWM2M_START_IND | kNewCycleBits))) return false;
        LWM2M_LOG(HIGH, "Get Start command, begin LwM2M \n");
        join_power_saving();
    }
    if (!has_service()) {
        if (is_called_off(await_service())) return false;
        LWM2M_LOG(HIGH, "LWM2M_LOG : Network service is available...\n");
        if (cfg_info.roaming_feat) await_home_network();  // only now the modem knows
    }
    // This is the client's turn, so the stored one is over. While a bootstrap is put off it stays:
    // the module may go off before the client has voted.
    if (lwm2m_gettime() >= context->bootstrap_wait_until) forget_next_turn();
    if (!waits_for_application) StartExtObjCreateWindow(context);
    return true;
}

// ---- Running

// A server that waits for a position may ask on when it has that.
void sleep_when_idle(lwm2m_server_status status) {
    if (status == STATE_REG_FAILED || lwm2m_client_data.is_asleep || q_cnt(&location_reads) != 0 ||
        lwm2m_gettime() < later(lwm2m_client_data.last_activity, cfg_info.ack_timeout)) {
        return;
    }
    LWM2M_LOG(HIGH, "Entering sleep state due to inactivity\n");
    lwm2m_client_data.is_asleep = true;
    lwm2m_notify_state(LWM2M_EVENT_SLEEP);
}

// First: a start that comes too early finishes the reset.
void delete_secrets(lwm2m_context* context) {
    if (!begin_accounts()) LWM2M_LOG(ERROR, "The factory reset cannot be noted\n");
    lwm2m_delete_server_credentials(lwm2m_idlist_find(context->objects, kSecurityObject));
    lwm2m_delete_object_secrets();
}

void reset_to_factory(lwm2m_context* context) {
    delete_secrets(context);
    registration_deregister(context);
    lwm2m_remove_persistence_files();
    run.exits = true;
    LWM2M_LOG(HIGH, "lwm2m handling the factory reset\n");
}

void take_turn(lwm2m_context* context) {
    join_power_saving();
    std::uint32_t timeout_s = kUsualStepSeconds;
    if (lwm2m_step(context, &timeout_s) == coap::kUnavailable) {
        LWM2M_LOG(ERROR, "503 No service availbale - exiting LwM2M\n");
        run.exits = true;
        // A step that was called off has left the reason for the main loop.
        run.has_given_up = (kron_signal_get(lwm2m_client_sig()) & kEndingBits) == 0;
        if (run.has_given_up) return;
    }
    const lwm2m_server_status status = get_current_regstatus(context);
    sleep_when_idle(status);
    lwm2m_main_loop(context, std::max(timeout_s, 1u));
    if (run.restarts || run.reboots) {
        LWM2M_LOG(HIGH, "lwm2m handling Reboot/Restart.......... \n ");
        run.exits = true;
    }
    if (run.resets_to_factory) return reset_to_factory(context);
    LWM2M_LOG(HIGH, "Current registration status %d and LWM2M sleep state %d \n", status,
              lwm2m_client_data.is_asleep);
}

// ---- The end

void stop_calls(lwm2m_context* context) {
    for (const CallKind kind : {CallKind::kBootstrap, CallKind::kRegistration})
        lwm2m_stop_data_call(context, kind, std::nullopt, false);
}

// The server that has ordered the restart waits for the module, which may come back with another
// address: the next start begins with an update.
void owe_updates(lwm2m_context* context) {
    for (lwm2m_server& server : each(context->servers)) {
        if (!is_registered(server)) continue;
        server.status = STATE_REGISTERED;  // also in the middle of an update
        server.changes |= kUpdateNeeded;
        persist_status(&server);
    }
    forget_next_turn();
}

void reboot(lwm2m_context* context) {
    LWM2M_LOG(HIGH, "Rebooting the device...\n");
    lwm2m_notify_state(LWM2M_EVENT_REBOOT);
    stop_calls(context);
    owe_updates(context);
    sys_m_request_reset();
}

void shut_down(lwm2m_context* context) {
    LWM2M_LOG(HIGH, "Shutting down LWM2M...\n");
    if (!run.restarts) lwm2m_deregister(context);
    stop_calls(context);
    release(context);
    LWM2M_LOG(HIGH, "LWM2M Shutdown complete\n");
}

void live(lwm2m_context* context) {
    lwm2m_client_data.context = context;
    context->bootstrap_wait_until =
        std::max(read_bootstrap_wait(), wait_of_failed_bootstrap(*context));
    greet_applications(context);
    if (!await_start(context)) {
        if (run.resets_to_factory) delete_secrets(context);
        return release(context);
    }
    note_activity();
    take_unread_sms(context);
    while (!run.exits) take_turn(context);
    lwm2m_psm_cancel_vote(context);
    lwm2m_psm_deinit(context);  // until its next life the module stays on
    run.reboots ? reboot(context) : shut_down(context);
}

// What has ended the client, such as a network that refuses data calls, may pass, or be left
// behind: a module that is awake all the same tries again after an hour. False when the client is
// to stay off.
bool outlasts_its_end() {
    constexpr std::uint32_t kRestSeconds = 3600;
    if (!run.has_given_up) return false;
    LWM2M_LOG(HIGH, "The client begins anew after %u sec", kRestSeconds);
    rest(kRestSeconds, std::max(cfg_info.wait_time_to_trigger_next_reg_cycle, kRestSeconds));
    return is_enabled();
}

// Whether another follows.
bool run_cycle() {
    run = {};
    log_build_time();
    timer_def_osal(&run.step_timer, &timer_group, kTimerNotifySignal, lwm2m_client_sig(),
                   LWM2M_STEP_TIMER_IND);
    kron_signal_clear(lwm2m_client_sig(), UINT32_MAX);
    lwm2m_context* const context = lwm2m_log_cfg();
    if (context != nullptr) {
        live(context);
    } else {
        LWM2M_LOG(ERROR, "Failed to initialize lwm2m \n");
        LWM2M_LOG(ERROR, "purge all persisent files for next restart\n");
        release(nullptr);
        lwm2m_remove_persistence_files();
    }
    timer_undef(&run.step_timer);

    const bool is_asked_for = run.resets_to_factory || run.restarts;
    const bool goes_on = is_asked_for || cfg_info.startup_mode == kStartByApplication;
    if (context == nullptr || run.reboots || (!goes_on && !outlasts_its_end())) return false;
    LWM2M_LOG(HIGH, is_asked_for ? "Factory reset or Restart was recevied, restarting LWM2M\n"
                                 : "restarting LWM2M\n");
    lwm2m_notify_state(run.resets_to_factory ? LWM2M_EVENT_FACTORY_RESET : LWM2M_EVENT_RESTART);
    if (run.resets_to_factory) lwm2m_remove_persistence_files();
    return true;
}

}  // namespace

int lwm2m_client_start() {
    call(client_hooks.claim_requests);
    register_connections();
    connection_hooks.on_packet = lwm2m_handle_packet;
    connection_hooks.listen_to_network = [] { listen_to_device(kInfoNetwork); };
    if (start_thread(&client_thread, "LWM2M", kPriority, kStackSize, lwm2m_client_init) != 0)
        LWM2M_LOG(ERROR, " Thread failed\n");
    return 0;
}

void lwm2m_client_init(void*) {
    if (is_enabled()) {
        const EngineLock lock;
        while (run_cycle()) {
            lwm2m_client_data = {};
            pause_ms(kRestartPauseMs);
        }
        lwm2m_client_data = {};
        if (!run.reboots) leave_power_saving();
    }
    client_thread = nullptr;
}

namespace lwm2m_client {

kron_thread_t thread() { return client_thread; }

lwm2m_client_state engine_state() {
    return context() != nullptr ? context()->state : STATE_INITIAL;
}

apn_cfg* active_apns() { return context() != nullptr ? context()->apns : nullptr; }

bool is_ready() {
    const bool is_ending = run.restarts || run.reboots || run.resets_to_factory ||
                           (kron_signal_get(lwm2m_client_sig()) & kEndingBits) != 0;
    return lwm2m_client_data.state == kInitialised && !is_ending;
}

std::uint8_t battery_level_threshold() {
    LWM2M_LOG(HIGH, "cfg_info.battery_level_threshold: %d\n", cfg_info.battery_level_threshold);
    return cfg_info.battery_level_threshold;
}

}  // namespace lwm2m_client
