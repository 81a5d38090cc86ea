// What each event does.
#include <algorithm>
#include <iterator>

#include "dataservices/iot_app/psm/daemon/core.h"
#include "dataservices/iot_app/psm/daemon/list.h"
#include "dataservices/iot_app/psm/daemon/modem.h"

namespace {

using Event = psm_core_event;

using psm::kHealthCheckMs;

void tell(std::int32_t client, psm_status status, psm_reason reason = kPsmNoReason,
          const char* function = __builtin_FUNCTION()) {
    if (psm_core_send_psm_status(client, status, reason) == 0) return;
    psm::log(function, "failed to send psm status to client with fd - %d", client);
}

bool decide(const char* function = __builtin_FUNCTION()) {
    const bool goes_on = psm_core_check_if_enter_psm_ready() == 0;
    if (!goes_on) psm::log(function, "Not yet ready to enter PSM mode");
    return goes_on;
}

void check_asked(int result, const char* function = __builtin_FUNCTION()) {
    if (result != 0) psm::log(function, "Failed to send Ready to enter PSM mode request to modem");
}

// False: it did not run.
bool cancel_active_timer(const char* function = __builtin_FUNCTION()) {
    if (!psm::exists(psm_core.active_timer)) return false;
    psm::log(function, "Cancel PSM active timer");
    psm_os_timer_delete(&psm_core.active_timer);
    return true;
}

void psm_core_healthcheck_timer_cb(std::uint32_t) {
    if (psm_queue_event(psm::kHealthCheckEvent, -1)) return;
    psm_os_timer_restart(&psm_core.health_timer, kHealthCheckMs);  // the pipe is full
}

// ---- Requests of clients

void psm_core_handle_register_request(const Event& event) {
    const std::int32_t client = event.value;
    const bool is_first = psm_list_get_number_of_clients() == 0;
    if (psm_list_add_newclient(client) == 0 && is_first) {
        PSM_LOG("Atleast one client registered. Request to stop inactivity timer");
        psm_core_stop_inactivity_timer();
    }
    if (!psm::exists(psm_core.health_timer)) psm_core_start_health_check();
    if (!psm_pcx_is_psm_supported()) tell(client, kPsmReject, kPsmNotEnabled);
    if (!psm_core.is_modem_loaded) return tell(client, kPsmModemNotLoaded);
    tell(client, kPsmModemLoaded);
    if (const psm_status network = psm_pcx_get_last_network_status()) tell(client, network);
}

void psm_core_handle_unregister_request(const Event& event) {
    cancel_active_timer();
    if (psm_list_remove_client(event.value) != 0) PSM_LOG("Failed to remove client");
    if (psm_list_get_number_of_clients() == 0) {
        PSM_LOG("No clients left. Start inactivity timer.");
        psm_core_start_inactivity_timer();
    }
    if (psm_core_check_if_enter_psm_ready() != 0) PSM_LOG("Not ready to enter PSM mode");
}

void psm_core_handle_ready_request(const Event& event) {
    const std::int32_t client = event.value;
    PSM_WRITE("CORE %s: Ready request entered");
    psm_list_client_healthcheck(client);  // who votes is not silent
    if (!psm_pcx_is_psm_supported()) return tell(client, kPsmReject, kPsmNotEnabled);
    const auto& vote = *static_cast<const psm_daemon_request*>(event.payload);
    PSM_LOG("Start PSM time - %d End PSM time %d", vote.start, vote.end);
    if (vote.start < 0 || vote.end < 0 || vote.start < vote.active_time) {
        return tell(client, kPsmReject, kPsmTooShort);
    }
    if (psm_list_check_client_voted(client)) {
        PSM_TELL("CORE", "Client with fd: %d already voted with valid time. Exiting", client);
        return tell(client, kPsmReject, kPsmIncorrectUsage);
    }
    if (psm_list_update_info(client, vote.active_time, vote.start, vote.end, vote.needs_modem) ==
        0) {
        decide();
    }
}

void psm_core_handle_not_ready_request(const Event& event) {
    PSM_LOG("reset PSM time info as application is not ready to enter PSM");
    psm_list_reset_timeinfo(event.value);
    psm_list_client_healthcheck(event.value);
    if (cancel_active_timer()) psm_core_set_psm_ready();  // which tells all that it is off
}

void psm_core_handle_backoff_request(const Event& event) {
    if (!psm_pcx_is_psm_supported()) return PSM_LOG("PSM not enabled. Not handling backoff");
    if (psm_list_healthcheck_failure(event.value) == 0) decide();
}

void psm_core_handle_load_modem_request(const Event& event) {
    PSM_LOG("client with fd - %d has requested for modem", event.value);
    psm::BootType type = psm::BootType::kAfterPowerSaving;
    psm_pcx_get_boot_type(&type);
    // Only the boot loader can load it; when it comes, all are told.
    if (psm_core.is_modem_loaded) tell(event.value, kPsmModemLoaded);
}

void psm_core_handle_client_health_check_request(const Event& event) {
    PSM_LOG("health check from client with fd - %d", event.value);
    psm_list_client_healthcheck(event.value);
}

// ---- Timers and the modem

// Without power saving nobody is voted for: a refused client is not even asked.
void psm_core_handle_server_health_check_request(const Event&) {
    std::uint64_t pause_ms = kHealthCheckMs;
    if (psm_pcx_is_psm_supported()) {
        if (psm_list_handle_healthcheck() != 0 && decide()) {
            // The module is about to sleep. A client or the modem may still prevent it; then the
            // silent ones need another vote as soon as this one has expired.
            pause_ms = std::uint64_t{1000} * psm_pcx_get_oos_duration();
        } else {
            if (psm_core.awaits_somebody) decide();
            psm_list_reset_healthcheck_flag();
        }
    }
    psm_os_timer_restart(&psm_core.health_timer, pause_ms);
}

void psm_core_handle_auto_ready(const Event& event) {
    if (event.payload == nullptr) return PSM_LOG("Ready indication payload is NULL");
    auto report = *static_cast<const psm::ModemReady*>(event.payload);
    if (psm::modem_controls()) report = {true, UINT32_MAX, report.is_automatic};  // without a limit
    if (!report.has_timer && report.is_automatic) {
        return void(PSM_TELL("CORE", "Autoready recieved without Periodic Update Timer. Exiting"));
    }
    PSM_LOG("Deleting Inactivity Timer since READY/AUTOREADY Recieved");
    psm_list_end_active_times();
    psm_core_stop_inactivity_timer();
    if (report.has_timer) {
        PSM_LOG("tau timer - %d", int(report.timer_s));
        PSM_WRITE("CORE %s: tau timer: %d", report.timer_s);
        psm_list_add_auto_ready_info(report.timer_s);
        psm_pcx_update_periodic_timer_info(report.timer_s);
        PSM_LOG("Updated the tau timer in the backup");
    }
    check_asked(psm_core_set_psm_ready());
}

void psm_core_handle_event_active_timer_expiry(const Event&) {
    if (psm::exists(psm_core.active_timer)) return;  // somebody has voted anew meanwhile
    psm_list_end_active_times();
    check_asked(psm_core_set_psm_ready());
}

// A client may have come, or power saving have gone, while the event was on its way.
void psm_core_handle_inactivity_timer_expiry(const Event&) {
    if (psm_list_get_number_of_clients() != 0 || !psm_pcx_is_psm_supported()) {
        return void(psm_core_stop_inactivity_timer());
    }
    const int result = psm_core_set_no_client_oos(psm_core.is_modem_loaded);
    check_asked(result);
    if (result != 0) psm_core_start_inactivity_timer();  // nobody else would ask again
}

constexpr struct Row {
    std::uint32_t event;
    void (*handle)(const Event& event);
} kHandlers[] = {
    {psm::kRegisterEvent, psm_core_handle_register_request},
    {psm::kVoteEvent, psm_core_handle_ready_request},
    {psm::kCancelEvent, psm_core_handle_not_ready_request},
    {psm::kUnregisterEvent, psm_core_handle_unregister_request},
    {psm::kLoadModemEvent, psm_core_handle_load_modem_request},
    {psm::kAcknowledgeEvent, psm_core_handle_client_health_check_request},
    {psm::kHealthCheckEvent, psm_core_handle_server_health_check_request},
    {psm::kIndicationEvent, psm_pcx_handle_indication},
    {psm::kModemReadyEvent, psm_core_handle_auto_ready},
    {psm::kActiveTimeEvent, psm_core_handle_event_active_timer_expiry},
    {psm::kBackOffEvent, psm_core_handle_backoff_request},
    {psm::kInactivityEvent, psm_core_handle_inactivity_timer_expiry},
    {psm::kModemUpEvent, psm_pcx_handle_modem_up},
    {psm::kSettingsEvent, psm_pcx_handle_settings},
    {psm::kVersionEvent, psm_pcx_handle_version},
    {psm::kFarewellEvent, [](const Event&) { psm_core_end_farewell(); }},
};

}  // namespace

void psm_core_start_health_check() {
    psm_os_timer_start(&psm_core.health_timer, psm_core_healthcheck_timer_cb, 0, kHealthCheckMs);
}

void psm_core_process_event(const psm_core_event& event) {
    const psm::Call call;
    PSM_LOG("Processing event %d", int(event.id));
    const Row* row = std::ranges::find(kHandlers, event.id, &Row::event);
    if (row != std::end(kHandlers)) row->handle(event);
}
