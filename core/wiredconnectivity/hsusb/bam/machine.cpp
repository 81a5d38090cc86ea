/*
 * Turns changes of the bus mode into work on the trace pipes. A bus callback or a host-ready
 * notice becomes an event, the adaptation task takes it up, and a table gives, for the current
 * state, the next state and the function to run on entry. The state just left is kept, so that an
 * entry function can tell where it came from. Configuring brings the pipes up and starts the
 * endless transfer, a disconnect takes them down, and a suspend leaves them as they are.
 */
#include <algorithm>
#include <utility>

#include "core/wiredconnectivity/hsusb/bam/bam.h"
#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/task.h"

using namespace hsu;

namespace {

constexpr auto kConfigured = FLOW_ENABLED_STATE;
constexpr auto kDisconnected = FLOW_DISABLED_FROM_FORCE_SHUTDOWN;
constexpr auto kConnected = ENUMERATION_WITH_AP;
constexpr auto kSuspended = FLOW_DISABLED_FROM_SUSPEND;

constexpr std::uint32_t kEntryEvents = 32;  // the health event of an entry is this plus the state
constexpr std::uint32_t kSettleUs = 100;

struct {
    hsu_bam_sm_state state = kDisconnected;
    hsu_bam_sm_state previous = kDisconnected;
    bool has_connection = false;
    void (*device_ready)(bool is_ready, void* argument) = nullptr;
    void* argument = nullptr;
} g;

void hsu_bam_sm_set_device_ready(bool is_ready) {
    if (g.device_ready == nullptr) return;
    g.device_ready(is_ready, g.argument);
    is_ready ? HSU_LOG(kBam, "%s, hi") : HSU_LOG(kBam, "%s, lo");
}

// The bus may have gone to sleep or away again while the event waited; its entry stays scheduled
// then.
void stay_awake() {
    const hsu_bus_mode mode = hsu_bus_mode_get(kPrimaryCore);
    if (mode == hsu_bus_mode::kSuspended || mode == hsu_bus_mode::kDisconnected) return;
    hsu_os_bus_cancel_scheduled_lpm_entry(kPrimaryCore);
}

void vote_for_sleep() { hsu_os_bus_lpm_enter_req(kPrimaryCore, kUsbVoteBySoftware); }

// ---- What the transitions do

void on_connect() {
    stay_awake();
    hsu_bam_sm_set_device_ready(true);
}

void on_early_disconnect() {
    vote_for_sleep();
    hsu_bam_sm_set_device_ready(false);
}

void on_disconnect() {
    // Of the two states that lead here, only the suspended one has had on_suspend schedule an
    // entry into low power.
    if (g.previous == kSuspended) stay_awake();
    // The peer feeds the controller's pipes, so the source stops before its sink. The vote for low
    // power waits until the work on the pipes is done.
    hsu_al_bam_utils_peer_all_pipe_disable();
    hsu_al_bam_utils_disable_all_pipe(true, true);
    hsu_bam_sm_set_device_ready(false);
    vote_for_sleep();
}

void on_configure() {
    stay_awake();
    if (g.previous == kConnected && !g.has_connection) return;
    // A suspend left the pipes enabled and their direction flags set, so no reset is needed here
    // and enable_all_pipes normally filters itself out.
    if (g.previous == kSuspended) {
        hsu_al_bam_utils_peer_all_pipe_enable();
        hsu_al_bam_utils_enable_all_pipes(true, true);
    } else {
        // After a disconnect or a bus reset the pipes start afresh. The reset must come before the
        // enabling, because it clears the flags that would filter it, and the peer comes last, so
        // that it sends into pipes that are ready.
        hsu_al_bam_utils_peer_all_pipe_disable();
        hsu_al_bam_reset();
        hsu_al_bam_utils_enable_all_pipes(true, true);
        hsu_al_bam_utils_peer_all_pipe_enable();
    }
    hsu_al_bam_enable_read_write_infinite_dbgss_bam_ep();
}

void on_suspend() {
    hsu_os_busy_wait_us(kSettleUs);
    hsu_os_bus_schedule_lpm_entry(kPrimaryCore);
}

void on_resume() {
    // No pipe has to be enabled, as on_suspend disabled none. The start below does nothing if the
    // transfer is already marked as running.
    stay_awake();
    hsu_al_bam_enable_read_write_infinite_dbgss_bam_ep();
}

// Every other event is discarded. A jump leads elsewhere than the others of its class.
struct Transition {
    hsu_bam_sm_state from;
    std::uint32_t event;
    hsu_bam_sm_state to;
    void (*enter)();
    bool is_jump = false;
};
constexpr Transition kTransitions[] = {
    {kDisconnected, HSU_HOST_READY_RISE_EVT, kConnected, on_connect},
    {kDisconnected, HSU_BUS_CONFIGURED_EVT, kConfigured, on_configure, true},
    {kConnected, HSU_HOST_READY_FALL_EVT, kDisconnected, on_early_disconnect},
    {kConnected, HSU_BUS_CONFIGURED_EVT, kConfigured, on_configure},
    {kConfigured, HSU_HOST_READY_FALL_EVT, kDisconnected, on_disconnect},
    {kConfigured, HSU_BUS_SUSPEND_EVT, kSuspended, on_suspend},
    {kConfigured, HSU_BUS_RESET_EVT, kDisconnected, nullptr, true},
    {kSuspended, HSU_HOST_READY_FALL_EVT, kDisconnected, on_disconnect},
    {kSuspended, HSU_BUS_RESUME_EVT, kConfigured, on_resume},
    {kSuspended, HSU_BUS_CONFIGURED_EVT, kConfigured, on_configure},
};

void hsu_bam_sm_transition(void* argument) {
    // The event number itself travels as the pointer, so nothing has to be allocated or freed. The
    // cast needs pointers of 32 bits.
    const auto event = reinterpret_cast<std::uint32_t>(argument);
    const Transition* found = std::ranges::find_if(kTransitions, [=](const Transition& one) {
        return one.from == g.state && one.event == event;
    });
    if (found == std::end(kTransitions)) return HSU_LOG(kBam, "%s, discarded_event");
    HSU_LOG(kBam, "%s, %s ", name_of(Names::kBamState, g.state));
    HSU_LOG(kBam, "%s, %s ", name_of(Names::kBamEvent, event & 0xFFFF));
    // Both fields change before the entry function runs, since on_configure and on_disconnect
    // choose by the previous state. A discarded event changes neither.
    g.previous = std::exchange(g.state, found->to);
    // The mark affects only the log: the entry function below runs for a jump too, if there is
    // one.
    if (found->is_jump) {
        HSU_LOG(kBam, "%s, skip_next_entry_func_due_to_atomic_jump, entry_func 0x%08X",
                found->enter);
        HSU_LOG(kBam, "%s, new_dest_state");
    }
    // Entering the suspended state, 7, counts event 39. A bus reset, which has no entry function,
    // still counts 35 for state 3.
    count_event(kEntryEvents + g.state);
    if (found->enter != nullptr) found->enter();
}

void on_bus_mode(hsu_bus_mode mode, void*) {
    constexpr std::pair<hsu_bus_mode, hsu_bam_sm_event> kEvents[] = {
        {hsu_bus_mode::kConnected, HSU_HOST_READY_RISE_EVT},
        {hsu_bus_mode::kDisconnected, HSU_HOST_READY_FALL_EVT},
        {hsu_bus_mode::kSuspended, HSU_BUS_SUSPEND_EVT},
        {hsu_bus_mode::kResumed, HSU_BUS_RESUME_EVT},
        {hsu_bus_mode::kReset, HSU_BUS_RESET_EVT},
        {hsu_bus_mode::kConfigured, HSU_BUS_CONFIGURED_EVT},
    };
    // Without a connection there are no pipes to renew. The machine stays configured, and the
    // configured event that follows is discarded there.
    if (mode == hsu_bus_mode::kReset && !g.has_connection) return;
    for (const auto& [cause, event] : kEvents) {
        if (cause == mode) hsu_bam_sm_post_event(event);
    }
}

}  // namespace

void hsu_no_ecm_bam_sm_init() {
    // The connection mark and the device-ready callback are left alone, so they may be set before
    // this call.
    g.state = g.previous = kDisconnected;
    HSU_ASSERT(hsu_bus_mode_register_core_cb(kPrimaryCore, on_bus_mode, nullptr) != 0);
}

void hsu_no_ecm_bam_sm_notify_host_ready(std::uint32_t ready) {
    // Any value but 1 counts as not ready. A rise may also come from on_bus_mode; whichever is
    // served second finds the state already moved on and is discarded.
    if (ready != 1) return hsu_bam_sm_post_event(HSU_HOST_READY_FALL_EVT);
    HSU_LOG(kBam, "%s, bam_sm_start_event_handler");
    core_allow_enumeration(kPrimaryCore);
    hsu_bam_sm_post_event(HSU_HOST_READY_RISE_EVT);
}

void hsu_bam_sm_post_event(std::uint32_t event) {
    hsu_al_task_enqueue_cmd(hsu_bam_sm_transition, reinterpret_cast<void*>(event));
}

void hsu_bam_sm_set_device_ready_cb(void (*callback)(bool is_ready, void* argument),
                                    void* argument) {
    g.device_ready = callback;
    g.argument = argument;
}

void hsu_bam_sm_note_connection() { g.has_connection = true; }

// Events that are posted but not yet served do not show in this state.
hsu_bam_sm_state hsu_bam_sm_get_state() { return g.state; }
