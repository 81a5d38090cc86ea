#include "dataservices/iot_app/psm/client/client.h"

#include <algorithm>

#include "core/kernel/module/module.h"
#include "core/kernel/rcinit/rcinit.h"
#include "dataservices/iot_app/psm/client/requests.h"
#include "dataservices/iot_app/psm/daemon/daemon.h"
#include "dataservices/iot_app/psm/rtc.h"
#include "dataservices/iot_app/psm/support/log.h"
#include "dataservices/iot_app/psm/support/os.h"

namespace {

constexpr std::uint32_t kHealthCheckMs = 5000;

// A slot is looked for and taken without a wait between, so the table needs no lock.
struct Slot {
    enum { kFree, kUsed, kLeaving } state;  // leaving until the daemon has been told
    timer_type health_timer;
    psm_client_callback callback;  // null once its module has ended
    std::uint32_t module;          // 0: the firmware
    psm_daemon_status* message;    // may be null
};
Slot g_slots[20];

Slot* find(std::int32_t id) {
    const bool is_known = id >= 0 && id < std::ssize(g_slots) && g_slots[id].state == Slot::kUsed;
    return is_known ? &g_slots[id] : nullptr;
}

psm_result psm_client_send_msg(const psm_daemon_request& message) {
    const bool is_sent =
        psm::request_pipe != nullptr && psm_os_pipe_try_send(psm::request_pipe, &message) == 0;
    return is_sent ? kPsmOk : kPsmNoRoom;
}

psm_result send_plain(std::int32_t id, psm_request request, psm_result unknown = kPsmNotRegistered,
                      const char* function = __builtin_FUNCTION()) {
    psm::Call call(function);
    if (find(id) != nullptr) return call.ends(psm_client_send_msg({id, request}));
    psm::log(function, "application not registered");
    return call.ends(unknown);
}

template <typename Vote>
psm_result check_vote(std::int32_t id, const Vote* vote,
                      const char* function = __builtin_FUNCTION()) {
    if (find(id) == nullptr) return kPsmNotRegistered;
    if (vote == nullptr || vote->active_time < 0) {
        psm::log(function, "wrong arguments");
        return kPsmWrongValues;
    }
    if (psm_client_is_active_time_compliant(vote->active_time) == 0) return kPsmOk;
    psm::log(function, "Rejecting enter request. Unsupported Active time passed");
    return kPsmBadActiveTime;
}

// Negative, which the daemon refuses, for a moment that has passed or is none.
std::int32_t seconds_of(const psm_moment& moment, std::uint32_t now) {
    if (moment.format != kPsmCalendar) return moment.seconds;
    return psm::seconds_until(moment.calendar, now).value_or(-1);
}

void psm_healthcheck_timer_cb(std::uint32_t id) {
    PSM_LOG("Health Check timer expired");
    if (find(id) == nullptr) return;
    const psm_daemon_status message{std::int32_t(id), kPsmHealthCheck, kPsmNoReason};
    psm_os_pipe_try_send(psm::status_pipe, &message);
    psm_os_timer_restart(&g_slots[id].health_timer, kHealthCheckMs);
}

bool start_health_check(Slot& slot) {
    return psm_os_timer_start(&slot.health_timer, psm_healthcheck_timer_cb, &slot - g_slots,
                              kHealthCheckMs, slot.module) == 0;
}

// Who was refused is asked again as soon as it can vote: the daemon votes for whoever is silent.
void adapt_health_check(Slot& slot, const psm_daemon_status& message) {
    if (message.status == kPsmReject && message.reason == kPsmNotEnabled) {
        psm_os_timer_delete(&slot.health_timer);
    } else if (message.status == kPsmEnabled && slot.callback != nullptr &&
               !psm::exists(slot.health_timer)) {
        start_health_check(slot);
    }
}

void psm_client_handle_recv_msg(psm_daemon_status message) {
    Slot* slot = find(message.client_id);
    if (slot == nullptr) return;
    adapt_health_check(*slot, message);
    if (slot->callback == nullptr) return;
    const psm_client_callback callback = slot->callback;
    if (slot->module != 0) {
        using Callable = void (*)(psm_daemon_status*, std::int32_t, psm_status, psm_reason);
        reinterpret_cast<Callable>(dxi::to_word(callback))(slot->message, message.client_id,
                                                           message.status, message.reason);
    } else {
        callback(slot->message != nullptr ? &(*slot->message = message) : &message);
    }
    PSM_LOG("Client CB - %x", dxi::to_word(callback));
}

// The slot and its vote stay: the health check is there for this.
void on_module_end(std::uint32_t module) {
    for (Slot& slot : g_slots) {
        if (slot.module == module) slot.callback = nullptr;
    }
}

}  // namespace

bool psm::hand_over(const std::uint32_t (&words)[5]) {
    const psm_daemon_status message{std::int32_t(words[1]), psm_status(words[2]),
                                    psm_reason(words[3])};
    const Slot* slot = find(message.client_id);
    return slot != nullptr && slot->module == modules::current() &&
           dxi::to_word(slot->message) == words[0] &&
           kron_copy_to_module(slot->module, slot->message, sizeof message, &message,
                               sizeof message) == 0;
}

void psm_client_callback_entry() {
    kron_dxi_register(dxi::kPsmIds, dxi_PSM_Handler);
    kron_module_on_end(on_module_end);
    rcinit_task_ready();
    if (psm::status_pipe == nullptr) return;
    for (psm_daemon_status message{}; psm_os_pipe_receive(psm::status_pipe, &message) == 0;) {
        psm_client_handle_recv_msg(message);
    }
}

psm_result psm_client_register(std::int32_t* id, psm_client_callback callback) {
    return psm_client_register_with_msg(id, callback, nullptr);
}

psm_result psm_client_register_with_msg(std::int32_t* id, psm_client_callback callback,
                                        psm_daemon_status* message) {
    psm::Call call;
    const bool is_module = modules::is_module_memory(dxi::to_word(id));
    if (id == nullptr || callback == nullptr || (is_module && message == nullptr)) {
        return call.ends(kPsmWrongValues);
    }
    Slot* slot = std::ranges::find(g_slots, Slot::kFree, &Slot::state);
    if (slot == std::end(g_slots)) return call.ends(kPsmNoRoom);
    const std::int32_t index = slot - g_slots;
    slot->state = Slot::kUsed;
    slot->callback = callback;
    slot->module = is_module ? modules::current() : 0;
    slot->message = message;
    if (!start_health_check(*slot)) {
        slot->state = Slot::kFree;
        return call.ends(kPsmNoRoom);
    }
    if (is_module) {
        PSM_LOG("Copy return: %d", kron_copy_to_user(id, sizeof *id, &index, sizeof index));
    } else {
        *id = index;
        if (message != nullptr) *message = {};
    }
    if (psm_client_send_msg({index, kPsmRegister}) != kPsmOk) {
        psm_os_timer_delete(&slot->health_timer);
        slot->state = Slot::kFree;
        return call.ends(kPsmNoRoom);
    }
    PSM_LOG("PSM Registered successfully. client_id - %d", index);
    return call.ends(kPsmOk);
}

psm_result psm_client_unregister(std::int32_t id) {
    psm::Call call;
    Slot* slot = find(id);
    if (slot == nullptr) {
        PSM_LOG("invalid client_id - %d", id);
        return call.ends(kPsmNotRegistered);
    }
    slot->state = Slot::kLeaving;
    slot->callback = nullptr;
    psm_os_timer_delete(&slot->health_timer);
    // The daemon must hear of this, and before it hears of the slot's next owner.
    const psm_daemon_request message{id, kPsmUnregister};
    if (psm::request_pipe != nullptr) psm_os_pipe_send(psm::request_pipe, &message);
    slot->state = Slot::kFree;
    PSM_LOG("PSM Unregistered successfully..");
    return call.ends(kPsmOk);
}

psm_result psm_client_enter_power_save(std::int32_t id, const psm_vote_times* times) {
    psm::Call call;
    if (const psm_result refusal = check_vote(id, times)) return call.ends(refusal);
    const std::int32_t seconds = seconds_of(times->wake_up, psm::now());
    PSM_LOG("active time - %d psm time - %d wake up type - %d", times->active_time, seconds,
            int(times->needs_modem));
    return call.ends(psm_client_send_msg(
        {id, kPsmVote, times->needs_modem, times->active_time, seconds, seconds}));
}

psm_result psm_client_enter_psm_with_range(std::int32_t id, psm_vote_window* window) {
    psm::Call call;
    if (const psm_result refusal = check_vote(id, window)) return call.ends(refusal);
    psm_moment &start = window->start, &end = window->end;
    PSM_LOG("Start time - %d End time - %d  Active Time - %d", int(start.seconds), int(end.seconds),
            window->active_time);
    if (end.seconds < start.seconds) return call.ends(kPsmBadInterval);

    PSM_LOG("Start time format  %u end time format %u ", start.format, end.format);
    if (start.format == kPsmCalendar || end.format == kPsmCalendar) {
        PSM_LOG("Start/END time format in TM");
        if (start.format == kPsmCalendar) PSM_LOG("Start time format in TM");
        if (end.format == kPsmCalendar) PSM_LOG("End time format in TM");
        const std::uint32_t now = psm::now();
        start.seconds = seconds_of(start, now);
        end.seconds = seconds_of(end, now);
        // Such a vote would keep everybody awake until it expires. A negative moment has passed, or
        // is none; the daemon refuses it.
        const std::int32_t first = start.seconds, last = end.seconds;
        if (last >= 0 && last < first) return call.ends(kPsmBadInterval);
    }
    const std::uint8_t needs_modem = window->needs_modem;
    PSM_LOG("Req msg active time - %u start psm time - %u  end psm time %u wake up type - %u",
            unsigned(window->active_time), start.seconds, end.seconds, needs_modem);
    return call.ends(psm_client_send_msg({id, kPsmVote, needs_modem, window->active_time,
                                          std::int32_t(start.seconds), std::int32_t(end.seconds)}));
}

psm_result psm_client_enter_backoff(std::int32_t id) {
    return send_plain(id, kPsmBackOff, kPsmWrongValues);
}
psm_result psm_cancel_power_save(std::int32_t id) { return send_plain(id, kPsmCancel); }
psm_result psm_client_load_modem(std::int32_t id) { return send_plain(id, kPsmLoadModem); }
psm_result psm_client_health_check_ack(std::int32_t id) { return send_plain(id, kPsmAcknowledge); }

int psm_client_is_active_time_compliant(std::int32_t seconds) {
    constexpr struct {
        std::int32_t least, most, step;
    } kRanges[] = {{0, 62, 2}, {120, 1860, 60}, {2160, 11160, 360}};
    const bool fits = std::ranges::any_of(kRanges, [=](const auto& range) {
        return seconds >= range.least && seconds <= range.most && seconds % range.step == 0;
    });
    fits ? PSM_LOG("Valid Active time passed: %d", seconds)
         : PSM_LOG("Invalid Active time passed: %d", seconds);
    return fits ? 0 : -1;
}
