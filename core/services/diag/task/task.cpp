#include "core/services/diag/task/task.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "core/buses/rdm/rdm.h"
#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/services/diag/diagbuf/diagbuf.h"
#include "core/services/diag/diagcomm/diagcomm.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/forward/forward.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/log/log.h"
#include "core/services/diag/msg_service/msg_service.h"
#include "core/services/diag/stm/stm.h"
#include "core/services/diag/task/diag.h"
#include "core/services/msg/msg.h"

namespace {

constexpr std::uint16_t kStartEvent = 414;
constexpr std::uint32_t kReopenMs = 10'000;
constexpr unsigned kReopens = 5;
constexpr std::uint8_t kOnlyPreset = 1;

// A long drain ends for these.
constexpr std::uint32_t kUrgent = kDiagReceived | kDiagPortEvent | kDiagFlowOn | kDiagResponses;

bool uses_socket = false;
std::atomic<sio_port_id> wanted_port = 0;
timer_type reopen_timer;
unsigned reopens = 0;
void (*release_host)() = [] {};

// ---- One function a signal

void open_port() {
    diag_fwd_open();
    if (uses_socket ? diagcomm_udp_open() : diagcomm_sio_open(wanted_port)) {
        reopens = 0;
        diag_signal(kDiagResponses | kDiagDrain);
    } else if (reopens < kReopens) {
        ++reopens;
        osal_set_timer(&reopen_timer, kReopenMs);
    }
}

void close_port() {
    osal_reset_timer(&reopen_timer);
    diagcomm_sio_close();
}

void close_links() {
    diag_fwd_close();
    close_port();
}

// Without a host everything stays where it is, and nothing is held for it. A port that takes no
// more needs no processor either: a signal or the timer wakes this task.
void drain() {
    if (!diagbuf_get_port()->connected()) {
        if (diag_stm_is_enabled()) diagbuf_drain(kUrgent);
        return diag_sleep_vote(0, true);
    }
    diag_sleep_vote(0, false);
    constexpr int kMore = 1;
    const int ring = diagbuf_drain(kUrgent);
    event_drain();
    if (ring != kMore) diag_sleep_vote(0, true);
}

// Answers wait for the first host, and none is kept for the one after it.
bool host_left = false;

void send_responses() {
    if (host_left) {
        diagpkt_rsp_q_drop();
    } else {
        diagpkt_rsp_q_drain();
    }
}

void resume_sending() {
    send_responses();
    drain();
}

void host_came_or_went() {
    // Also when a host is there: it may be another one than before.
    release_host();
    diag::begin_anew();
    const bool is_here = diagcomm_sio_conn_changed();
    static bool was_here = false;
    if (std::exchange(was_here, is_here)) diagpkt_rsp_q_drop();
    host_left = !is_here;
    resume_sending();
}

void receive() {
    diag_sleep_vote(0, false);
    diag::receive();
    diag_sleep_vote(0, true);
}

void drain_periodically() {
    diag_drain_timer_expired();
    drain();
}

void tell_mask_changes() {
    constexpr struct {
        diag_mask_kind kind;
        const char* event;
    } kEvents[] = {{kDiagEventMasks, "diag:event_mask_change"},
                   {kDiagLogMasks, "diag:log_mask_change"},
                   {kDiagMsgMasks, "diag:msg_mask_change"}};
    const std::uint8_t changes = diag_take_mask_changes();
    for (const auto& [kind, event] : kEvents) {
        if ((changes & kind) == 0 || rcevt_signal_by_name(event) != nullptr) continue;
        MSG(kMsgHigh, "no memory to tell a change of masks, kind %u", kind);
        diag_masks_changed(kind);
    }
}

struct Service {
    std::uint32_t signal;
    void (*serve)();
};

// As below.
constexpr Service kInternalServices[] = {
    {kDiagSendFeatures, diagcomm_ctrl_send_feature_mask},
    {kDiagControlFlowOpen, diagcomm_ctrl_flow_opened},
    {kDiagTellMaskChange, tell_mask_changes},
    {kDiagStartDrainTimer, diag_start_drain_timer},
    {kDiagSendControlState, diagcomm_ctrl_send_state},
    {kDiagSendMasks, diagcomm_ctrl_send_masks},
    {kDiagMoreControl, diagcomm_ctrl_rx},
};

void serve_internal() {
    const std::uint32_t bits = diag_get_internal_sigs();
    const auto first = std::ranges::find_if(
        kInternalServices, [=](const Service& service) { return (bits & service.signal) != 0; });
    const bool is_known = first != std::end(kInternalServices);
    diag_clear_internal_sigs(is_known ? first->signal : bits);
    if (is_known) first->serve();
    if (diag_get_internal_sigs() != 0) diag_signal(kDiagInternal);
}

// The first one that waits is served in a turn.
constexpr Service kServices[] = {
    {kDiagLinksClose, close_links},
    {kDiagPortOpen, open_port},
    {kDiagPortEvent, host_came_or_went},
    {kDiagControlEvent, diagcomm_ctrl_rx},
    {kDiagPortClose, close_port},
    {kDiagReceived, receive},
    {kDiagResponses, send_responses},
    {kDiagInternal, serve_internal},
    {kDiagFlowOn, resume_sending},
    {kDiagPeriodicDrain, drain_periodically},
    {kDiagDrain, drain},
};
constexpr std::uint32_t kAllSignals = [] {
    std::uint32_t all = 0;
    for (const Service& service : kServices) all |= service.signal;
    return all;
}();

void serve_first(std::uint32_t signals) {
    for (const Service& service : kServices) {
        if ((signals & service.signal) == 0) continue;
        osal_reset_sigs(&diag_thread, service.signal);
        return service.serve();
    }
}

// ---- Idle work, from the first loss on

std::uint64_t lost_packets(const diagbuf_counts_type& counts) {
    return std::uint64_t{counts.log_failures} + counts.msg_failures;
}

// Reports losses once they pass a step of five percent.
void diag_drop_rate_report(std::uint32_t) {
    constexpr std::uint32_t kStep = 5;
    static std::uint32_t reported = 0;
    const diagbuf_counts_type counts = diagbuf_counts();
    const std::uint64_t lost = lost_packets(counts);
    const std::uint64_t all = lost + counts.log_allocations + counts.msg_allocations;
    const auto percentage = static_cast<std::uint32_t>(lost * 100 / all);
    if (percentage < reported + kStep) return;
    reported = percentage;
    diagcomm_report_drops(static_cast<std::uint8_t>(percentage), 1);
}

void watch_drop_rate() {
    static bool watched = false;
    if (watched || lost_packets(diagbuf_counts()) == 0) return;
    watched = diag_idle_processing_register(diag_drop_rate_report, 0);
}

// ---- The device mapper's side

void want_port(sio_port_id port, std::uint32_t) {
    wanted_port = port;
    diag_signal(kDiagPortOpen);
}
void give_port_up(sio_port_id port, std::uint32_t) {
    if (port == wanted_port) return diag_signal(kDiagPortClose);
    rdm_notify(kRdmDiag, 0);  // another one has taken its place long ago
}

// ---- For a compressed form, which no command switches on: its task never gets work.

osal_thread compress_thread;

void start_compress_task() {
    const osal_thread_params task{
        .stack_size = 2048,
        .entry =
            [](void*) {
                osal_wait_start_sig(&compress_thread);
                for (;;) osal_thread_wait(&compress_thread, ~0U);
            },
        .argument = nullptr,
        .name = "diag_compress_task",
        .priority = static_cast<std::uint32_t>(osal_get_task_pri()) + 2,
        .task_name = "DIAG_COMPRESS_TASK",
        .reserved = {},
    };
    if (osal_create_thread(&compress_thread, &task) != 0) ERR_FATAL("diag", __LINE__, 0, 0, 0);
}

}  // namespace

void diag_init() {
    diag_signals_init();
    diag_heaps_init();
    osal_def_timer_cb(
        &reopen_timer,
        [](std::uint32_t) { uses_socket ? diag_signal(kDiagPortOpen) : rdm_reopen(kRdmDiag); }, 0);
    diag::receive_init();
    diag::sleep_vote_init();
    diag::idle_init();
    diag::security_lock_init();
    diagpkt_set_filter([](const void* request, std::size_t) {
        return !diag_is_security_locked() || diag_cmd_allowed_when_locked(request);
    });
    diag::commands_register();
    diag_stm_init();

    diagbuf_init();
    msg_init();
    event_init();
    log_init();
    start_compress_task();
    diagcomm_sio_init();
    diag_fwd_init();
    if (uses_socket) return diag_signal(kDiagPortOpen);
    rdm_register_func_ext(kRdmDiag, want_port, give_port_up, 0);
}

std::uint32_t diag_wait(std::uint32_t mask) {
    for (;;) {
        const std::uint32_t signals = diag_signal_wait(kAllSignals | mask);
        watch_drop_rate();
        if ((signals & mask) == 0) serve_first(signals);
        diag_idle_processing_run();
        if ((signals & mask) != 0) return signals;
    }
}

void diag::serve() {
    diag_sleep_vote(0, false);
    // The port may open meanwhile; what comes from it is played last.
    while (diag_mask_files_process()) {
        serve_first(diag_signal_waits(kDiagPortOpen | kDiagPortEvent | kDiagPortClose));
    }
    event_report(kStartEvent);
    diag_sleep_vote(0, true);

    for (;;) diag_wait(0);
}

void diag_use_socket() { uses_socket = true; }

void diag_task() {
    diag_init();
    rcinit_task_ready();
    diag::serve();
}

void diag_on_host_left(void (*left)()) { release_host = left; }

int diag_set_preset_id(std::uint8_t id) {
    if (id != kOnlyPreset) {
        MSG(kMsgHigh, "there is no preset %u", id);
        return 1;
    }
    diagcomm_ctrl_announce_preset();
    return 0;
}
std::uint8_t diag_get_preset_id() { return kOnlyPreset; }
