/*
 * Talks to the modem's DMS service and turns what it says into settings, events and messages to
 * the clients. When the connection opens, renew() registers for reports and asks for the version;
 * the mode and the settings are asked for by the callbacks it hands over. Callbacks run outside
 * the event task, so what they learn, except the operating mode, is queued and taken up by the
 * psm_pcx_handle_ functions, which update modem_settings, write the backup and let the core
 * follow. Requests go the other way through psm_pcx_set_psm_active_time() and
 * psm_pcx_set_psm_ready(), which wait for the answer.
 */
#include "dataservices/iot_app/psm/daemon/modem.h"

#include <cstring>
#include <utility>

#include "core/debugtools/sys_m/sys_m.h"
#include "core/memory/heap.h"
#include "core/mproc/pcx/lasting.h"
#include "dataservices/iot_app/psm/daemon/list.h"
#include "dataservices/iot_app/psm/rtc.h"
#include "platform/modem/idl/dms.h"

namespace {

using psm::modem_settings;

constexpr std::uint32_t kAnswerMs = 1000;
constexpr std::uint32_t kFirstWaitMs = 10'000;
constexpr std::uint32_t kDaemonDecides = 1, kModemDecides = 2;  // versions
constexpr std::int32_t kDmsIndex = 1;                           // of the indications' service

struct {
    // Never deleted, so it is not destroyed at exit while callbacks might still come.
    pcx::LastingClient& dms = *new pcx::LastingClient;
    // Until the modem has said something it passes for online, so requests are sent and not
    // skipped.
    bool is_offline = false;  // as it has said
    psm_status network = kPsmNone;
} g;

void take_mode(std::uint32_t mode) {
    PSM_TELL("PCX", "Modem oprt mode - %d", int(mode));
    g.is_offline = mode != kDmsOnline;
}

// ---- Its settings

void take_configuration(const dms_get_psm_config_resp& in) {
    psm::ModemSettings& own = modem_settings;
    if (in.threshold_s_present) {
        own.threshold_s = in.threshold_s;
        PSM_TELL("PCX", "psm threshold - %d", int(in.threshold_s));
    }
    if (in.randomisation_s_present) {
        own.window_s = in.randomisation_s;
        PSM_TELL("PCX", "randomization window - %d", int(in.randomisation_s));
    }
    if (in.boot_adjustment_s_present) {
        own.boot_s = in.boot_adjustment_s;
        PSM_TELL("PCX", "Bootup Adjustment - %d", int(in.boot_adjustment_s));
    }
    PSM_LOG("Duration due to OOS valid - %d", in.out_of_service_s_present);
    // Worked out after the threshold has been taken over, so that a new one counts at once. With a
    // threshold of 300 the least is 600: a reported 700 is kept, while 500, or no value at all,
    // becomes 600.
    const std::uint32_t least = 2 * own.threshold_s.value_or(0);
    if (in.out_of_service_s_present && in.out_of_service_s >= least) {
        own.out_of_service_s = in.out_of_service_s;
        PSM_LOG("Duration due to OOS - %d", int(in.out_of_service_s));
    } else {
        own.out_of_service_s = least;
        PSM_LOG("Update duration due to OOS to - %d", int(least));
    }
}

void take_enabled(bool is_enabled) {
    // Read before the new value is stored, or no change would ever show. A setting never received
    // counts as off, so a first report of "off" tells nobody.
    const bool was_enabled = psm_pcx_is_psm_supported();
    modem_settings.enabled = is_enabled;
    PSM_TELL("PCX", "psm enabled - %d", int{is_enabled});
    if (is_enabled == was_enabled) return;
    psm_list_send_psmstatus_to_allclients(is_enabled ? kPsmEnabled : kPsmDisabled);
    if (is_enabled) return;
    // Votes from before must not count once power saving is switched on again. The entries stay,
    // so clients need not join anew.
    psm_list_reset_all_clients_timeinfo();
    psm_os_timer_delete(&psm_core.active_timer);
}

void note_modem() {
    // Tested and set in one step: several events call this, but clients are told only once while
    // the flag stays set.
    if (std::exchange(psm_core.is_modem_loaded, true)) return;
    psm_list_send_psmstatus_to_allclients(kPsmModemLoaded);
}

void ask_settings(void* = nullptr) {
    g.dms.insist<dms_get_psm_config_resp>(kDmsGetPsmConfig, [](void*, const auto& answer) {
        // A refusal by the modem gives true at once; for a good answer the result of queuing it
        // decides. psm_pcx_handle_settings() reads the payload as this same type.
        return answer.result != 0 ||
               psm_queue_event(psm::kSettingsEvent, 0, &answer, sizeof answer);
    });
}

void ask_mode(void*) {
    g.dms.insist<dms_get_operating_mode_resp>(kDmsGetOperatingMode, [](void*, const auto& answer) {
        if (answer.result == 0) take_mode(answer.mode);
        return true;
    });
}

// In the thread of all lasting clients: what has consequences is an event.
void renew(void*) {
    constexpr std::uint32_t kPowerSaving = 2;
    // Queued before the requests below go out, so that none of their answers can be queued ahead
    // of it.
    psm_queue_event(psm::kModemUpEvent, 0);
    g.dms.watch(kDmsEventReport, dms_event_report_req{1, 1}, ask_mode);
    g.dms.insist<dms_get_capability_resp>(
        kDmsGetCapability, dms_get_capability_req{1, kPowerSaving}, [](void*, const auto& answer) {
            // A refusal or an answer without a version queues nothing, and the version known so
            // far stays in force.
            return answer.result != 0 || !answer.psm_version_present ||
                   psm_queue_event(psm::kVersionEvent, answer.psm_version);
        });
    g.dms.watch(kDmsRegisterIndications, dms_indication_register_req{1, 1, 1, 1}, ask_settings);
}

// ---- Indications

struct Indication {  // its elements follow
    pcx_client_handle client;
    std::uint32_t message;
};

template <typename Decoded>
void psm_pcx_decode_indication(const Indication& head, const void* buffer, std::uint32_t length,
                               void (*handle)(const Decoded&)) {
    // Zeroed first, so an element that decoding does not fill in reads as absent. The parameter of
    // the handler picks the type to decode, and the handler runs only on success.
    Decoded decoded{};
    const std::int32_t error = pcx::decode(head.client, head.message, buffer, length, &decoded);
    error == kPcxOk ? handle(decoded) : PSM_LOG("Failed to process pcx message w/%d", error);
}

void psm_pcx_handle_dms_modem_status_ind(const dms_event_report_ind& in) {
    if (in.operating_mode_present) take_mode(in.operating_mode);
}

void psm_pcx_unsol_ind_cb(pcx_client_handle client, std::uint32_t message, void* buffer,
                          std::uint32_t length, void*) {
    // In its order with the answer about the mode.
    if (message == kDmsEventReport) {
        return psm_pcx_decode_indication({client, message}, buffer, length,
                                         psm_pcx_handle_dms_modem_status_ind);
    }
    // Header and elements share one block, so that a single event carries both to the event task,
    // where they are decoded.
    const heap::Ptr<Indication> copy(
        static_cast<Indication*>(heap::malloc(sizeof(Indication) + length)));
    if (copy == nullptr) return PSM_LOG("malloc failed");
    *copy = {client, message};
    // Skipped when there is nothing to copy, since memcpy must not be given a null pointer even
    // for a length of 0.
    if (length != 0) std::memcpy(copy.get() + 1, buffer, length);
    psm_queue_event(psm::kIndicationEvent, kDmsIndex, copy.get(), sizeof(Indication) + length);
}

psm_reason psm_pcx_convert_reject_reason(std::uint32_t reason) {
    PSM_LOG("Modem reject reason - %d", int(reason));
    // The modem's numbers are taken over as they are, up to kPsmTooShort. A reason with a higher
    // number would come out as kPsmNoReason until this bound is moved.
    if (reason <= kPsmTooShort) return static_cast<psm_reason>(reason);
    PSM_LOG("Invalid reject reason - %d", int(reason));
    return kPsmNoReason;
}

// Clients take "not enabled" for the end of power saving: they neither vote nor answer health
// checks until it is switched on again. So they hear of a modem that is not ready: it has power
// saving switched on, and refuses just this request.
psm_reason reason_of_refusal(psm_reason reason) {
    if (reason != kPsmNotEnabled) return reason;
    ask_settings();  // it may have been switched off, and the report be late
    return kPsmModemNotReady;
}

// Here the element for a reject reason is an order, for experiments: to shut down, or to reset.
void on_entered(const dms_psm_status_ind& in) {
    constexpr std::uint32_t kShutDown = 3, kReset = 4;
    PSM_LOG("Modem entered PSM mode");
    const std::uint32_t seconds = in.periodic_timer_s_present ? in.periodic_timer_s : 0;
    if (in.periodic_timer_s_present) PSM_LOG("Updated time in complete indication - %u", seconds);
    if (in.reject_reason_present) {
        PSM_TELL("PCX", "Debug Usecase for Dadirivur is set: %d", int(in.reject_reason));
        // Done for any value, also for one that is neither order. Neither order returns early, so
        // the usual check for a shutdown follows in each case.
        psm::let_usb_wake(false);
        if (in.reject_reason == kShutDown) sys_m_request_shutdown();
        if (in.reject_reason == kReset) sys_m_request_reset();
    }
    psm_core_check_if_ready_for_shutdown(seconds);
}

void on_network_lost(psm_status status, psm_reason reason) {
    const bool is_out = status == kPsmOutOfService;
    PSM_LOG("%s", is_out ? "Network OOS" : "Network Limited service");
    g.network = status;
    psm_list_send_psmstatus_to_allclients(status, reason);
    // The daemon's own entries do not count here: without a client to react to the message, the
    // core has to deal with the loss itself.
    if (psm_list_get_number_of_clients() != 0) return;
    PSM_LOG("%s", is_out ? "No clients. Handle OOS" : "No clients. Handle Limited Service");
    psm_core_set_no_client_oos();
}

void psm_pcx_handle_auto_ready(const dms_psm_status_ind& in) {
    const psm::ModemReady report{in.periodic_timer_s_present != 0, in.periodic_timer_s,
                                 in.status == kDmsPsmAutoReady};
    psm_queue_event(psm::kModemReadyEvent, 0, &report, sizeof report);
}

void psm_pcx_handle_dms_psm_status_ind(const dms_psm_status_ind& in) {
    // A report that comes after power saving was switched off must not touch votes or state any
    // more.
    if (!psm_pcx_is_psm_supported())
        return PSM_LOG("PSM not enabled. Skipping indication handling");
    const psm_reason reason =
        in.reject_reason_present ? psm_pcx_convert_reject_reason(in.reject_reason) : kPsmNoReason;
    PSM_WRITE("PCX %s: psm status DMS indication rcvd: %d", in.status);
    switch (in.status) {
        case kDmsPsmEntered:
            return on_entered(in);
        case kDmsPsmRejected:
            PSM_LOG("Modem rejected PSM mode");
            // A modem in control that refuses loses its vote but keeps its entry, which holds back
            // psm_list_check_all_clients_ready() until it has a vote again.
            if (psm::modem_controls()) psm_list_reset_timeinfo(psm::kModemVoter);
            psm_core_ask_again_later();
            return void(
                psm_list_send_psmstatus_to_allclients(kPsmReject, reason_of_refusal(reason)));
        case kDmsPsmOutOfService:
            return on_network_lost(kPsmOutOfService, reason);
        case kDmsPsmLimited:
            return on_network_lost(kPsmLimitedService, reason);
        case kDmsPsmReady:
        case kDmsPsmAutoReady:
            PSM_LOG("Modem is ready to enter PSM mode");
            // The state changes at once, while the report itself takes another turn through the
            // queue.
            psm_core_set_psm_state(psm::State::kModemReady);
            return psm_pcx_handle_auto_ready(in);
        default:
            PSM_LOG("Invalid psm status");
    }
}

void psm_pcx_handle_dms_psm_cfg_change_ind(const dms_psm_config_ind& in) {
    if (in.enabled_present) PSM_LOG("psm_enabled - %d", in.enabled);
    // Values above 1 are ignored. A setting never received differs from both 0 and 1, so the first
    // such report is taken: for a 0 no client is told, as unknown already counted as off, but the
    // core follows and the settings are asked for.
    if (in.enabled_present && in.enabled <= 1 && modem_settings.enabled != in.enabled) {
        take_enabled(in.enabled);
        psm_core_follow_settings();
        ask_settings();
    }
    if (!in.enabled_present) ask_settings();  // it need not tell what has changed
    PSM_LOG("periodic_update_timer_valid - %d", in.periodic_timer_s_present);
    PSM_LOG("active_timer_valid - %d", in.active_timer_s_present);
}

void psm_pcx_handle_dms_indication(const Indication& head, std::uint32_t length) {
    PSM_LOG("pcx indication - 0x%x", head.message);
    switch (head.message) {
        case kDmsPsmStatus:
            // The elements are read from right behind head, so it must be the reference into the
            // event's payload. A copy of the header would have none after it.
            return psm_pcx_decode_indication(head, &head + 1, length,
                                             psm_pcx_handle_dms_psm_status_ind);
        case kDmsPsmConfigChanged:
            return psm_pcx_decode_indication(head, &head + 1, length,
                                             psm_pcx_handle_dms_psm_cfg_change_ind);
        default:
            PSM_LOG("Unhandled DMS indication - %d", int(head.message));
    }
}

}  // namespace

bool psm::modem_controls() {
    bool controls = false;
    return psm_pcx_is_modem_controlled_psm(&controls) == 0 && controls;
}

int psm_pcx_init() {
    psm::Call call;
    psm::map_boot_words();
    // Read before the connection opens, so that the modem's answers replace the stored values and
    // not the other way round.
    psm_pcx_fetch_backup_psm_configuration();
    const std::int32_t error =
        g.dms.open(kDmsService, {.opened = renew, .indication = psm_pcx_unsol_ind_cb});
    const bool is_up = error == kPcxOk && g.dms.wait_until_up(kFirstWaitMs);
    PSM_TELL("PCX", "The modem is there: %d", int{is_up});
    return call.ends(is_up ? 0 : -1);
}

void psm_pcx_handle_modem_up(const psm_core_event&) {
    note_modem();
    psm_core_ask_again_later();  // it knows of no request from before
}

void psm_pcx_handle_settings(const psm_core_event& event) {
    note_modem();  // the event for this may have been lost
    const auto& answer = *static_cast<const dms_get_psm_config_resp*>(event.payload);
    if (answer.enabled_present) take_enabled(answer.enabled);
    take_configuration(answer);
    psm_pcx_backup_configuration_info();
    // The core comes last, when the whole answer has been taken over and backed up.
    psm_core_follow_settings();
}

void psm_pcx_handle_version(const psm_core_event& event) {
    modem_settings.version = event.value;
    PSM_LOG("Modem PSM Version capability: %d", event.value);
    // An entry that is there is left alone, so a vote survives a repeated answer. A new one has no
    // vote yet and counts as undecided. If control goes back to the daemon,
    // psm_list_adjust_psm_time() drops the entry once its vote has lapsed.
    if (psm::modem_controls()) psm_list_add_newclient(psm::kModemVoter);
    psm_pcx_backup_configuration_info();
    psm_core_follow_settings();
}

bool psm_pcx_is_psm_supported() {
    PSM_WRITE("PCX %s: PSM Supported: %d", modem_settings.enabled.value_or(0));
    // An unset value is unequal to 1, so unknown is the same as off.
    return modem_settings.enabled == 1u;
}

int psm_pcx_is_modem_controlled_psm(bool* controls) {
    const std::uint32_t version = modem_settings.version.value_or(0);
    PSM_WRITE("PCX %s: Modem Control: %d", int{version == kModemDecides});
    // On failure *controls stays untouched, which is why psm::modem_controls() sets it to false
    // beforehand.
    if (version != kDaemonDecides && version != kModemDecides) return -1;
    *controls = version == kModemDecides;
    return 0;
}

int psm_pcx_set_psm_active_time(std::uint32_t seconds) {
    psm::Call call;
    psm::ModemSettings::Value& sent = modem_settings.active_s;
    PSM_LOG("previous active time  valid - %d, previous active time - %d", sent.has_value(),
            int(sent.value_or(0)));
    PSM_LOG("active time - %d, update decision - %d", int(seconds), sent != seconds);
    // For an offline modem the value is not noted either, so a later call sends it once the modem
    // is online.
    if (g.is_offline || sent == seconds) return call.ends(0);

    dms_set_psm_config_req request{};
    request.active_timer_s_present = 1;
    request.active_timer_s = seconds;
    pcx_result_resp out{};
    PSM_LOG("update modem with active time - %d", int(seconds));
    const std::int32_t error = g.dms.ask(kDmsSetPsmConfig, request, &out, kAnswerMs);
    PSM_TELL("PCX", "transport err - %d result - %d error - %d", error, int(out.result),
             int(out.error));
    // Noted only when the modem has accepted it; otherwise the next call with the same value would
    // be skipped as no news.
    if (error == kPcxOk && out.result == 0) {
        sent = seconds;
        psm_pcx_backup_configuration_info();
    }
    return call.ends(out.result == 0 ? 0 : -1);
}

int psm_pcx_set_psm_ready(std::uint32_t seconds, bool is_ready) {
    psm::Call call;
    // A modem in control is asked even when it is offline, because it is the one that sets the
    // alarm.
    if (g.is_offline && !psm::modem_controls()) {
        PSM_LOG("Modem is not ONLINE, shutdown device right away");
        psm_core_check_if_ready_for_shutdown();
        return call.ends(0);
    }
    PSM_TELL("PCX", "Posting Enter PSM with status: %d", int{is_ready});
    pcx_result_resp out{};
    const std::int32_t error =
        g.dms.ask(kDmsEnterPsm, dms_enter_psm_req{is_ready, seconds, 1, is_ready}, &out, kAnswerMs);
    PSM_TELL("PCX", "Enter PSM for - %u secs transport err - %d result - %d error - %d", seconds,
             error, int(out.result), int(out.error));
    return call.ends(error == kPcxOk && out.result == 0 ? 0 : -1);
}

void psm_pcx_update_periodic_timer_info(std::uint32_t seconds) {
    modem_settings.periodic_s = seconds;
    // The time of receipt is kept with the period, so that it can be told later how much of it has
    // passed.
    modem_settings.periodic_received = psm::now();
    psm_pcx_backup_configuration_info();
}

std::int32_t psm_pcx_get_randomization_time() {
    const std::uint32_t window = modem_settings.window_s.value_or(0);
    // A window of 0 must not reach the division. With a window of 60, clock 1000 gives 40, which
    // is even and stays 40; clock 1001 gives 41, which is odd and becomes -41. The result is
    // always less than one window away from 0, and the same second gives the same answer.
    const std::uint32_t shift = window != 0 ? psm::now() % window : 0;
    return static_cast<std::int32_t>(shift % 2 == 0 ? shift : 0u - shift);
}

std::uint32_t psm_pcx_get_oos_duration() { return modem_settings.out_of_service_s.value_or(0); }

std::int32_t psm_pcx_get_nv_bootup_delay() { return modem_settings.boot_s.value_or(-1); }

psm_status psm_pcx_get_last_network_status() { return g.network; }

void psm_pcx_handle_indication(const psm_core_event& event) {
    PSM_LOG("event - %d srv_index - %d", int(event.id), event.value);
    // The payload is the block built by psm_pcx_unsol_ind_cb(), which is never shorter than its
    // header, so the subtraction cannot wrap.
    psm_pcx_handle_dms_indication(*static_cast<const Indication*>(event.payload),
                                  event.length - sizeof(Indication));
}
