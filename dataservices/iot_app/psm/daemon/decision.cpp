// From "all are ready" to the power-off.
#include <algorithm>

#include "core/debugtools/sys_m/sys_m.h"
#include "core/storage/efs/efs.h"
#include "core/systemdrivers/chip/chip_power.h"
#include "core/systemdrivers/pm/pon.h"
#include "dataservices/iot_app/psm/daemon/core.h"
#include "dataservices/iot_app/psm/daemon/list.h"
#include "dataservices/iot_app/psm/daemon/modem.h"
#include "dataservices/iot_app/psm/rtc.h"

namespace {

constexpr std::uint64_t kMsPerSecond = 1000;

// An orderly shutdown takes next to no time, and the clients have something to save.
constexpr std::uint64_t kFarewellMs = 100;
constexpr std::uint64_t kAskAgainMs = 60'000;

// Nothing else would come: when the pipe is full, the timer expires once more.
void queue_expiry(psm::Event event, timer_type& timer, timer_func1 callback) {
    constexpr std::uint64_t kPauseMs = 100;
    if (!psm_queue_event(event, 0)) psm_os_timer_start(&timer, callback, 0, kPauseMs);
}

void psm_active_timer_expiry_cb(std::uint32_t) {
    psm_os_timer_delete(&psm_core.active_timer);
    PSM_WRITE("CORE %s: Active timer expired");
    queue_expiry(psm::kActiveTimeEvent, psm_core.active_timer, psm_active_timer_expiry_cb);
}

void psm_core_inactivity_timer_expiry_cb(std::uint32_t) {
    PSM_WRITE("CORE %s: Inactivity timer expired");
    queue_expiry(psm::kInactivityEvent, psm_core.inactivity_timer,
                 psm_core_inactivity_timer_expiry_cb);
}

void psm_farewell_timer_expiry_cb(std::uint32_t) {
    queue_expiry(psm::kFarewellEvent, psm_core.farewell_timer, psm_farewell_timer_expiry_cb);
}

int start_active_timer(std::uint64_t ms) {
    return psm_os_timer_start(&psm_core.active_timer, psm_active_timer_expiry_cb, 0, ms);
}

std::int32_t boot_delay() {
    const std::int32_t modems = psm_pcx_get_nv_bootup_delay();
    if (modems >= 0) return modems;
    PSM_LOG("Bootup delay not in NV, fallback to EFS/Default values");
    return psm_core.config.boot_delay_s;
}

// Both are false when no time is left.
bool psm_core_adjust_psm_bootup_time(std::int64_t& seconds) {
    const std::int32_t delay = boot_delay();
    PSM_LOG("PSM time: %u, Bootup delay: %u, Adjusted PSM time: %u", unsigned(seconds),
            unsigned(delay), unsigned(seconds - delay));
    return (seconds -= delay) > 0;
}

bool psm_core_adjust_psm_randomization_time(std::int64_t& seconds) {
    const std::int32_t shift = psm_core.randomisation_s;
    PSM_LOG("PSM time: %u, Randomization time: %u, Adjusted PSM time: %u", unsigned(seconds),
            unsigned(shift), unsigned(seconds - shift));
    return (seconds -= shift) > 0;
}

void note_modem_need() {
    bool needs_modem = true;
    psm_list_get_psm_time(nullptr, &needs_modem);
    psm::log("psm_core_shutdown_device", "load modem at next boot  - %d", needs_modem);
    const char flag[] = {needs_modem ? '1' : '0', '\0'};
    efs_mkdir("/ril/psm", 0666);
    efs_put("/ril/psm/modem_flag", flag, sizeof flag, kEfsCreate, 0666);
}

void note_who_joined() {
    psm::modem_settings.joined = psm_list_count_joined();
    psm_pcx_backup_configuration_info();
}

// False: nothing would switch the module on again.
bool arrange_waking(std::uint32_t seconds) {
    // A modem that was not asked, or whose answer was lost, has no alarm.
    if (psm::modem_controls() && psm_rtc_has_modems_alarm()) {
        PSM_TELL("CORE", "Modem setting RTC:%d", int(seconds));
        return true;
    }
    PSM_WRITE("CORE %s: Set PMIC Alarm for %d seconds", seconds);
    if (psm_rtc_set_alarm(seconds, boot_delay()) == 0) return true;
    PSM_LOG("Failed to configure RTC alarm");
    return false;
}

void switch_off() {
    if (!psm_core.is_modem_loaded) {
        PSM_WRITE("CORE %s: Dal Init and shutdown. No modem.");
        if (DalDeviceHandle* chip = nullptr; DalSys_DeviceAttach(kChipPowerId, &chip) == kDalOk) {
            return void(dal_call(chip, &ChipPowerInterface::power_off, 0));
        }
    }
    PSM_WRITE("CORE %s: sys_m_shutdown Executed. PSMD exit");
    sys_m_request_shutdown();
}

// False: the module stays on.
bool psm_core_shutdown_device(std::uint32_t seconds) {
    const psm::Call call;
    note_modem_need();
    note_who_joined();
    PSM_LOG("Shutting down device");
    const bool hibernates = std::int64_t{seconds} <= psm_core.config.hibernation_threshold_s;
    if (!hibernates && !arrange_waking(seconds)) return false;
    if (psm_pcx_is_psm_supported()) {
        psm_core_gpio_set(false);
        psm::let_usb_wake(false);
    }
    if (hibernates) {
        PSM_TELL("CORE", "Within Hibernation threshold, Using RBSp");
        sys_m_hibernation(seconds * kMsPerSecond);
    } else {
        PSM_TELL("CORE", "Normal PSM Shutdown");
        switch_off();
    }
    PSM_WRITE("CORE %s: PSMD exit");
    return true;
}

// 0 when the votes give none.
std::uint32_t agreed_time(const char* function = __builtin_FUNCTION()) {
    std::uint32_t seconds = 0;
    if (psm_list_check_all_clients_ready() != 0) {
        psm::log(function, "some apps psm time might have been expired..");
    } else {
        const int result = psm_list_get_psm_time(&seconds, nullptr);
        PSM_WRITE("CORE %s: PSM Time: %u", seconds);
        if (result != 0) psm::log(function, "Failed to retrieve psm time");
    }
    return seconds;
}

// 0: it is to stay on.
std::uint32_t time_off(std::uint32_t modem_time_s) {
    if (psm_list_get_active_time_left() != 0) {
        PSM_LOG("Somebody has voted anew");
        return 0;
    }
    const std::uint32_t voted_s = agreed_time();
    if (voted_s == 0) return 0;
    std::int64_t seconds = voted_s;
    if (modem_time_s != 0 && modem_time_s < voted_s) {
        PSM_LOG("Updating psm time received in complete indication");
        seconds = modem_time_s;
    }
    if (!psm_core_adjust_psm_bootup_time(seconds)) {
        PSM_LOG("Failed to adjust psm bootup time");
    } else if (!psm_core_adjust_psm_randomization_time(seconds)) {
        PSM_LOG("Failed to adjust psm randomization time");
    } else {
        return std::min<std::int64_t>(seconds, UINT32_MAX);
    }
    return 0;
}

// Unless the module is going off by it.
void take_alarm_back() {
    if (psm::modem_controls() && psm_core.state != psm::State::kEntered && psm_rtc_has_lent_alarm())
        psm_rtc_enable_rtc();
}

void stay_on() {
    psm_core_set_psm_state(psm::State::kIdle);
    psm_list_send_psmstatus_to_allclients(kPsmNotReady);
    psm_core_ask_again_later();
}

}  // namespace

void psm_core_follow_settings() {
    psm_core.randomisation_s = psm_pcx_get_randomization_time();
    PSM_LOG("randomization time - %d", psm_core.randomisation_s);
    const bool is_on = psm_pcx_is_psm_supported();
    if (!is_on || psm::modem_controls()) {
        psm_core_stop_inactivity_timer();
    } else if (psm_list_get_number_of_clients() == 0) {
        psm_core_start_inactivity_timer();
    }
    if (!is_on) return take_alarm_back();
    psm::let_usb_wake(true);
    if (psm_core.is_modem_loaded) psm_core_gpio_set(true);
}

int psm_core_start_inactivity_timer() {
    const std::int32_t seconds = psm_core.config.inactivity_s;
    const bool is_used = seconds > 0 && !psm::modem_controls();
    if (!is_used || psm::exists(psm_core.inactivity_timer)) return -1;
    PSM_TELL("CORE", "Starting Inactivity timer for: %d", seconds);
    const int error = psm_os_timer_start(
        &psm_core.inactivity_timer, psm_core_inactivity_timer_expiry_cb, 0, seconds * kMsPerSecond);
    return error == 0 ? 0 : -1;
}

int psm_core_stop_inactivity_timer() {
    psm_list_remove_client(psm::kOutOfServiceVoter);
    if (!psm::exists(psm_core.inactivity_timer)) return -1;
    psm_os_timer_delete(&psm_core.inactivity_timer);
    PSM_LOG("Stopped/Deleted Inactivity timer.");
    PSM_WRITE("CORE %s: Stopped Inactivity timer");
    return 0;
}

int psm_core_set_no_client_oos(bool needs_modem) {
    psm_core_stop_inactivity_timer();
    psm_list_add_oos_info(psm_pcx_get_oos_duration(), needs_modem);
    return psm_core_set_psm_ready();
}

int psm_core_check_if_enter_psm_ready() {
    psm::Call call;
    if (psm_list_check_all_clients_ready() != 0) {
        PSM_LOG("One of the client or modem is not ready to enter PSM mode");
        return call.ends(-1);
    }
    PSM_WRITE("CORE %s: All clients ready to enter PSM");
    if (psm_list_send_psmstatus_to_allclients(kPsmReady) != 0) {
        PSM_LOG("Failed to send status to clients");
    }
    std::uint32_t active_s = 0;
    if (psm_list_get_max_active_time(&active_s) != 0) PSM_LOG("Failed to retrieve max active time");
    if (psm_core.is_modem_loaded && psm_pcx_set_psm_active_time(active_s) != 0) {
        PSM_LOG("Failed to set active time");
    }
    const std::uint32_t left_s = psm_list_get_active_time_left();
    PSM_WRITE("CORE %s: Active timer: %d", left_s);
    if (left_s == 0) {
        const int result = psm_core_set_psm_ready();
        if (result != 0) PSM_LOG("Failed to send Ready to enter PSM mode request to modem");
        return call.ends(result);
    }
    PSM_LOG("Start active timer");
    const int error = start_active_timer(left_s * kMsPerSecond);
    PSM_WRITE("CORE %s: Active timer started");
    return call.ends(error);
}

int psm_core_set_psm_ready() {
    psm::Call call;
    PSM_WRITE("CORE %s: Setting PSM ready");
    psm_os_timer_delete(&psm_core.active_timer);
    const std::uint32_t seconds = agreed_time();
    if (seconds == 0) {
        psm_list_send_psmstatus_to_allclients(kPsmNotReady);
        take_alarm_back();
        if (psm_core.state != psm::State::kModemReady || !psm::modem_controls())
            return call.ends(-1);
        PSM_TELL("CORE", "Sending Enter PSM with reject");
        psm_core_set_psm_state(psm::State::kRejected);
        return call.ends(psm_pcx_set_psm_ready(0, false));
    }
    if (!psm_core.is_modem_loaded) return call.ends(psm_core_check_if_ready_for_shutdown());
    const std::uint32_t asked_s = psm::modem_controls() ? psm_rtc_lend_alarm(seconds) : seconds;
    if (psm_pcx_set_psm_ready(asked_s, true) != 0) {
        PSM_LOG("Failed to send PSM READY to modem");
        psm_core_ask_again_later();
        return call.ends(-1);
    }
    PSM_WRITE(
        "CORE %s: Sent request to modem for entering PSM. Waiting for Complete indication: %d",
        asked_s);
    return call.ends(0);
}

void psm_core_ask_again_later() {
    take_alarm_back();
    if (psm::exists(psm_core.active_timer)) return;
    const bool is_alone = psm_list_get_number_of_clients() == 0;
    if (is_alone && psm_core_start_inactivity_timer() == 0) return;
    if (psm_list_check_all_clients_ready() == 0) start_active_timer(kAskAgainMs);
}

void psm_core_set_psm_state(psm::State state) {
    if (std::exchange(psm_core.state, state) != state && state == psm::State::kEntered) {
        psm_list_send_psmstatus_to_allclients(kPsmEntered);
    }
}

int psm_core_check_if_ready_for_shutdown(std::uint32_t modem_time_s) {
    psm::Call call;
    PSM_WRITE("CORE %s: Ready for shutdown function called");
    if (time_off(modem_time_s) == 0) {
        stay_on();
        return call.ends(-1);
    }
    psm_core.modem_time_s = modem_time_s;
    psm_core_set_psm_state(psm::State::kEntered);
    const int error =
        psm_os_timer_start(&psm_core.farewell_timer, psm_farewell_timer_expiry_cb, 0, kFarewellMs);
    if (error != 0) psm_core_end_farewell();
    return call.ends(0);
}

void psm_core_end_farewell() {
    const std::uint32_t seconds = time_off(psm_core.modem_time_s);
    if (seconds == 0 || !psm_core_shutdown_device(seconds)) stay_on();
}

void psm::let_usb_wake(bool wakes) {
    if (!psm_core.config.suppresses_usb)
        return PSM_LOG("USB PON Suppression set to FALSE. Skipping..");
    pm_pon_trigger_enable(0, kPonTriggerUsb, wakes);
    PSM_LOG("%s", wakes ? "Triggered USB PON api enable" : "Triggered USB PON api disable");
}
