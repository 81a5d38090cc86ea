/*
 * Turns the device core's notifications into bus-mode changes, low-power requests, counters and
 * reports, and decides when the host may see the device. The core gets its entry points from
 * hsu_os_bus_ops and reports through hsu_os_notify. Suspend, resume and remote wake-up share the
 * state in g: a suspend stamps the time, a wake-up measures against it and may leave the rest to a
 * timer, and a resume cancels that timer. Connecting to the host goes through one gate,
 * core_allow_enumeration, which the restart and network-port calls steer through flags.
 */
#include "core/wiredconnectivity/hsusb/bus/bus.h"

#include <utility>

#include "core/services/diag/event/event.h"
#include "core/wiredconnectivity/hsusb/bus/hal.h"
#include "core/wiredconnectivity/hsusb/bus/phy.h"
#include "core/wiredconnectivity/hsusb/bus/power.h"
#include "core/wiredconnectivity/hsusb/bus/state.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/task.h"

using namespace hsu;

namespace {

constexpr std::uint32_t kLeastSuspendMs = 10;  // before a remote wake-up
constexpr std::uint16_t kSuspendReport = 1413;
constexpr std::uint16_t kResumeReport = 1414;

struct {
    // While false, the opening of the network port is only remembered and starts no enumeration.
    bool stack_is_up;
    // Keeps the enumeration gate shut from hsu_os_bus_restart_pending until
    // hsu_os_bus_core_enabled.
    bool restart_is_pending;
    bool network_port_is_open;
    bool has_resumed;  // a suspend before the first resume is an idle line, not a suspend
    // Up from wake_host_in until the timer fires or the core resumes. A suspend that finds it up
    // does not arm the timer again.
    bool wakeup_is_pending;
    std::uint32_t suspended_at_ms;
    hsu_timer wakeup_timer;
} g;

// Only the low 32 bits are kept, so the count starts over after about 49.7 days; ms_since_suspend
// checks for that.
std::uint32_t now_ms() { return static_cast<std::uint32_t>(hsu_os_time_ms()); }

void report(std::uint16_t event, std::uint16_t flag) {
    event_report_payload(event, sizeof flag, &flag);
}

// ---- Remote wake-up

void wake_host_in(std::uint32_t ms) {
    // Set before the timer is armed, so that even an immediate expiry finds it.
    g.wakeup_is_pending = true;
    hsu_timer_set(&g.wakeup_timer, ms);
}

// Runs when the delay of wake_host_in is over. If a resume has cleared the flag and no delay is
// configured, nothing is left to do. Otherwise the device state picks the way: the core signals
// the resume itself in kWaking, and jslave_wakeup_host is used in any other state.
void hsu_os_bus_rm_wakeup_timer_cb(void*) {
    const bool was_pending = std::exchange(g.wakeup_is_pending, false);
    HSU_LOG(kBus, "%s, is_remote_wakeup_pending %u", was_pending);
    if (!was_pending && nv(Nv::kRemoteWakeupDelay) == 0) return;
    if (core_get_device_state(kPrimaryCore) == usb_device_state::kWaking) {
        core_signal_resume(kPrimaryCore);
    } else {
        jslave_wakeup_host(kPrimaryCore);
    }
}

// Also repairs the stamp. With a suspend at 4294967290 and now at 5, the clock has wrapped: the
// stamp becomes 5 and the answer is 0, so the caller waits the full minimum again rather than
// trusting a huge difference.
std::uint32_t ms_since_suspend() {
    const std::uint32_t now = now_ms();
    if (now < g.suspended_at_ms) {
        g.suspended_at_ms = now;
        HSU_LOG(
            kBus,
            "%s, suspend_to_remote_wakeup_elapsed_time, xcp_tick_wrapped_around, time_stamp %ums",
            now);
    }
    return now - g.suspended_at_ms;
}

// Ends low power first, then checks how old the suspend is. Suspended at 1000 and asked at 1004,
// it arms the timer for the remaining 6 ms and answers kUsbTryAgain; from 1010 on it counts the
// event and answers kUsbOk at once.
int on_remote_wakeup(std::uint32_t core) {
    if (!hsu_lpm_snps_is_remote_wakeup_allowed()) return kUsbFailed;
    // A scheduled entry left standing could put the controller back to sleep during the wake-up.
    hsu_os_bus_cancel_scheduled_lpm_entry(core);
    lpm.exits_for_remote_wakeup = true;
    hsu_os_bus_lpm_exit_req(core, kExitForWakeup);
    const std::uint32_t elapsed = ms_since_suspend();
    HSU_LOG(kBus, "%s, suspend_to_remote_wakeup_elaspsed_time %u", elapsed);
    if (elapsed >= kLeastSuspendMs) {
        count_event(kRemoteWakeupEvent);
        return kUsbOk;
    }
    HSU_LOG(kBus, "%s, remote_wakup_min_delay_timer_scheduled, remaining_time %u, min_delay %u",
            kLeastSuspendMs - elapsed, kLeastSuspendMs);
    wake_host_in(kLeastSuspendMs - elapsed);
    return kUsbTryAgain;
}

// ---- The other notifications

void on_connect(std::uint32_t core) {
    // Queued as a task command, so the logging does not hold up the connect notification.
    hsu_al_task_enqueue_cmd([](void*) { hsu_platform_log_xosd_and_vddmin_info(); }, nullptr);
    hsu_bus_mode_changed(core, hsu_bus_mode::kConnected);
}

// The controller is disconnected before low power is scheduled, and listeners hear of the new mode
// last.
void on_disconnect(std::uint32_t core) {
    stop_reentry_timer();
    core_disallow_enumeration(core);
    hsu_os_bus_schedule_lpm_entry(core);
    hsu_bus_mode_changed(core, hsu_bus_mode::kDisconnected);
}

// Acts once per resume: has_resumed is cleared here, so a second suspend in a row answers kUsbOk
// without a report, a mode change or a count.
int on_suspend(std::uint32_t core) {
    if (!g.has_resumed) return kUsbOk;
    const int result = hsu_os_bus_suspend(core, true);
    g.has_resumed = false;
    count_event(kSuspendEvent);
    return result;
}

void on_resume(std::uint32_t core) {
    hsu_os_bus_resume(core, true);
    g.has_resumed = true;
    count_event(kResumeEvent);
}

// Calls an optional entry of the controller's table. A missing controller or a null entry is
// skipped silently, and a result of the operation is dropped.
template <typename Operation, typename... Arguments>
void call_controller(std::uint32_t core, Operation usb_controller_ops::*operation,
                     Arguments... arguments) {
    const usb_controller_ops* controller = core_get_controller(core);
    if (controller != nullptr && controller->*operation != nullptr) {
        (controller->*operation)(arguments...);
    }
}

}  // namespace

int hsu_os_bus_init() {
    hal::init();
    init_schedule();
    g.wakeup_timer =
        hsu_timer_init(kRemoteWakeupTimer, kHsuTimerLocked, hsu_os_bus_rm_wakeup_timer_cb, nullptr);
    g.has_resumed = false;
    if (hsu_platform_get_info()->vdd_logging_pin == 0) {
        HSU_LOG(kBus, "%s, gpio_vdd_logging_not_configured");
    }
    return kUsbOk;
}

// The order matters: hsu_clkmgr_init finds the clocks and creates the clients that the later votes
// and clock calls use, and the bus is voted for before the clocks run. The PHY is tuned last, when
// all of them are on.
void hsu_os_bus_power_up() {
    hsu_clkmgr_init();
    hsu_vregmgr_init();
    hsu_vregmgr_turn_on(0);
    hsu_clkmgr_xo_init();
    hsu_clkmgr_bus_votes_on();
    hsu_clkmgr_system_clocks_on();
    hsu_phy_utils_tune(kPrimaryCore);
}

void hsu_os_bus_stack_is_up(std::uint32_t core) {
    require_core(core);
    g.stack_is_up = true;
}

// The table is static, so the reference stays valid for the whole run.
const usb_os_ops& hsu_os_bus_ops() {
    static constexpr usb_os_ops kOps = {
        .start_timer_thread = hsu_os_core_timers_start,
        .timer_set = hsu_os_core_timer_set,
        .register_isr = hsu_os_bus_register_isr,
        .notify = hsu_os_notify,
        .vote_low_power = hsu_os_bus_lpm_enter_req,
        .allow_enumeration = core_allow_enumeration,
        .remote_wakeup_cleared = hsu_lpm_gpio_log_clear_feature_for_remote_wakeup,
    };
    return kOps;
}

void hsu_os_bus_restart_pending(std::uint32_t core) {
    require_core(core);
    g.restart_is_pending = true;
}

void hsu_os_bus_core_stopped(std::uint32_t core) {
    // Low power is disabled before the exit is asked for, so that the controller cannot slip back
    // to sleep while it restarts.
    hsu_os_bus_lpm_enable(core, false);
    hsu_os_bus_lpm_exit_req(core, kUsbVoteBySoftware);
}

void hsu_os_bus_core_enabled(std::uint32_t core) {
    // Cleared first, so that an enumeration request from here on is no longer held back by the
    // restart.
    g.restart_is_pending = false;
    dispatch_core_isrs();  // the PHY's reset has dropped what was pending
    // With VBUS present the controller has to stay awake, so low power is neither enabled nor
    // asked for here.
    if (hsu_vregmgr_vbus_is_present()) return;
    hsu_os_bus_lpm_enable(core, true);
    hsu_os_bus_lpm_enter_req(core, kUsbVoteBySoftware);
}

// The low 16 bits of core_word are the core and the whole word goes into the record: 0x00020000 is
// core 0. Values past kUsbSpeedChange are refused before anything is recorded. Those without a
// case below are recorded and answered with kUsbOk; only suspend and remote wake-up give an answer
// of their own.
int hsu_os_notify(std::uint32_t notification, std::uint32_t core_word) {
    const std::uint32_t core = core_word & 0xFFFF;
    require_core(core);
    HSU_LOG(kBus, "%s, hsu_os_notify_entry, core_index %u", core);
    if (notification > kUsbSpeedChange) return kUsbInvalid;
    HSU_LOG(kController, "%s, %s", name_of(Names::kNotification, notification));
    record_event(notification, core_word);
    record_interval(notification);
    switch (notification) {
        case kUsbConnect:
            on_connect(core);
            break;
        case kUsbDisconnect:
            on_disconnect(core);
            break;
        case kUsbSuspend:
            return on_suspend(core);
        case kUsbResume:
            on_resume(core);
            break;
        case kUsbResumeComplete:
            report(kResumeReport, 1);
            hsu_bus_mode_changed(core, hsu_bus_mode::kResumed);
            break;
        case kUsbRemoteWakeup:
            return on_remote_wakeup(core);
        case kUsbConfigured:
            hsu_bus_mode_changed(core, hsu_bus_mode::kConfigured);
            break;
        case kUsbUnconfigured:
            hsu_bus_mode_changed(core, hsu_bus_mode::kUnconfigured);
            break;
        case kUsbReset:
            count_event(kResetEvent);
            hsu_bus_mode_changed(core, hsu_bus_mode::kReset);
            break;
    }
    return kUsbOk;
}

// With from_core false only the report, the mode change and the low-power schedule happen; the
// time stamp and the wake-up timer belong to suspends that the core has seen.
int hsu_os_bus_suspend(std::uint32_t core, bool from_core) {
    if (core != kPrimaryCore) return kUsbInvalid;
    stop_reentry_timer();
    if (from_core) {
        const std::uint32_t delay = nv(Nv::kRemoteWakeupDelay);
        // A configured delay makes the device wake the host by itself that long after the suspend,
        // unless a wake-up is already on its way.
        if (delay != 0 && !g.wakeup_is_pending) {
            HSU_LOG(kBus, "%s, explicit_remote_wakeup_delay %ums", delay);
            wake_host_in(delay);
        }
        g.suspended_at_ms = now_ms();
    }
    report(kSuspendReport, from_core);
    hsu_bus_mode_changed(core, hsu_bus_mode::kSuspended);
    hsu_os_bus_schedule_lpm_entry(core);
    return kUsbOk;
}

void hsu_os_bus_resume(std::uint32_t core, bool from_core) {
    HSU_LOG(kBus, "%s, os_bus_resume, core %u, dev_mode_b %u", core, from_core);
    hsu_os_bus_cancel_scheduled_lpm_entry(core);
    // Only a resume seen by the core makes a waiting wake-up pointless; any other leaves the timer
    // running.
    if (from_core) {
        hsu_timer_cancel(&g.wakeup_timer);
        g.wakeup_is_pending = false;
    }
    // The bus counts as resumed only later, when kUsbResumeComplete arrives.
    hsu_bus_mode_changed(core, hsu_bus_mode::kResuming);
}

// The lock is held over the checks and the connect, so callers that take it cannot interleave with
// them. A refused request is not stored: someone has to call again once VBUS, the network port or
// the restart allows it.
void core_allow_enumeration(std::uint32_t core) {
    if (core_get_controller(core) == nullptr) return;
    const GiantLock lock;
    if (!hsu_vregmgr_vbus_is_present()) return HSU_LOG(kBus, "%s, vbus_not_high");
    if (waits_for_network_port() && !g.network_port_is_open) {
        return HSU_LOG(kBus, "%s, stdECM_not_opened");
    }
    if (g.restart_is_pending) return;  // its end allows it
    HSU_LOG(kBus, "%s, core_number %u", core);
    call_controller(core, &usb_controller_ops::connect);
}

void core_disallow_enumeration(std::uint32_t core) {
    if (core_get_controller(core) == nullptr) return;
    const GiantLock lock;
    HSU_LOG(kBus, "%s, core_number %u", core);
    call_controller(core, &usb_controller_ops::disconnect);
}

void hsu_os_bus_network_port_opened(std::uint32_t core) {
    // Remembered even before the stack is up, so that a later core_allow_enumeration passes this
    // check.
    g.network_port_is_open = true;
    if (g.stack_is_up) core_allow_enumeration(core);
}

void core_dbm_init(std::uint32_t core) {
    HSU_LOG(kBam, "%s, core 0x%08X", core);
    call_controller(core, &usb_controller_ops::dbm_init);
}

void core_dbm_ep_init(std::uint32_t core, std::uint32_t endpoint) {
    HSU_LOG(kBam, "%s, dbm_ep_num %u", endpoint);
    call_controller(core, &usb_controller_ops::dbm_ep_init, endpoint);
}

void core_dbm_ep_reset(std::uint32_t core, std::uint32_t endpoint) {
    HSU_LOG(kBam, "%s, dbm_ep_num %u", endpoint);
    call_controller(core, &usb_controller_ops::dbm_ep_reset, endpoint);
}

void core_set_bam_pipe_params_for_dbm(std::uint32_t core, const void* connection) {
    HSU_LOG(kBam, "%s, connection 0x%08X", connection);
    call_controller(core, &usb_controller_ops::set_bam_pipe_params, connection);
}
