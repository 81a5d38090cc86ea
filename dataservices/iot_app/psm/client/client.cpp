/*
 * Keeps a table of the clients of power saving and carries messages both ways between them and the
 * daemon. Requests are checked in the caller's task and put into the daemon's pipe; statuses come
 * back through a second pipe, which `psm_client_callback_entry` empties, calling the client's
 * callback. Clients know themselves by their index in `g_slots`, while the pipes carry a number
 * that changes with each registration, so that a late status for a former owner finds nobody. A
 * timer per slot feeds health checks into the same status pipe.
 */
#include "dataservices/iot_app/psm/client/client.h"

#include <algorithm>
#include <tuple>

#include "core/kernel/dxi/places.h"
#include "core/kernel/module/module.h"
#include "core/kernel/rcinit/rcinit.h"
#include "dataservices/iot_app/psm/client/requests.h"
#include "dataservices/iot_app/psm/daemon/daemon.h"
#include "dataservices/iot_app/psm/rtc.h"
#include "dataservices/iot_app/psm/support/log.h"
#include "dataservices/iot_app/psm/support/os.h"

namespace {

constexpr std::uint32_t kHealthCheckMs = 5000;
constexpr dxi::Places kOfModules{.of_all = 16, .for_newcomers = 4};  // of the twenty

// A slot is looked for and taken without a wait between, so the table needs no lock.
struct Slot {
    enum { kFree, kUsed, kLeaving } state;  // leaving until the daemon has been told
    timer_type health_timer;
    psm_client_callback callback;  // null once its module has ended
    std::uint32_t module;          // 0: the firmware
    psm_daemon_status* message;    // may be null
    std::int32_t number;           // the daemon's, see `kPsmPlaces`

    // Nobody speaks for it any more.
    bool is_left() const { return state == kUsed && callback == nullptr; }
};
Slot g_slots[20];
// `find_number` gets the index back as `number % kPsmPlaces`, so the table may not be longer than
// that.
static_assert(std::ssize(g_slots) <= kPsmPlaces);

Slot* find(std::int32_t id) {
    const bool is_known = id >= 0 && id < std::ssize(g_slots) && g_slots[id].state == Slot::kUsed;
    return is_known ? &g_slots[id] : nullptr;
}

// Null: that client has left.
Slot* find_number(std::int32_t number) {
    Slot* slot = find(number % kPsmPlaces);
    return slot != nullptr && slot->number == number ? slot : nullptr;
}

// Counts the registrations of a slot above its index: slot 3 gets `kPsmPlaces + 3`, then `2 *
// kPsmPlaces + 3`. The mask brings an overflow back to a number that is not negative, and the
// remainder survives this as long as `kPsmPlaces` is a power of two.
std::int32_t next_number(const Slot& slot) {
    constexpr std::uint32_t kPositive = INT32_MAX;
    const std::uint32_t runs = slot.number / kPsmPlaces + 1;
    return std::int32_t((runs * kPsmPlaces + (&slot - g_slots)) & kPositive);
}

template <typename Condition>
Slot* first(Condition condition) {
    const auto found = std::ranges::find_if(g_slots, condition);
    return found != std::end(g_slots) ? &*found : nullptr;
}

bool gets_another(std::uint32_t module) {
    // A slot without a callback counts for no module, so what a module left at its end does not
    // use up its share.
    const auto speaker = [](const Slot& slot) {
        return slot.callback != nullptr ? slot.module : 0;
    };
    return kOfModules.has_room_for(module, g_slots, speaker);
}

// A place that a module has left at its end is its own again, or somebody's who finds no other.
Slot* place_for(std::uint32_t module) {
    const auto is_left = [](const Slot& slot) { return slot.is_left(); };
    // Own places come before the limits: a module that starts again would otherwise take new ones
    // and leave the old ones behind.
    Slot* own = first([=](const Slot& slot) { return is_left(slot) && slot.module == module; });
    if (own != nullptr) return own;
    if (!gets_another(module)) return nullptr;
    // Unlike the share above, this counts left and leaving slots too. Once 16 belong to modules, a
    // module gets no free slot but may still take over one that is left; the rest stay for the
    // firmware.
    const std::uint32_t of_modules = std::ranges::count_if(
        g_slots, [](const Slot& slot) { return slot.state != Slot::kFree && slot.module != 0; });
    Slot* free = module == 0 || of_modules < kOfModules.of_all
                     ? first([](const Slot& slot) { return slot.state == Slot::kFree; })
                     : nullptr;
    return free != nullptr ? free : first(is_left);
}

// Takes an index in `client_id` and replaces it by the slot's number in its own copy. The index is
// used unchecked, so callers go through `find` first. It does not wait: a full pipe, or none,
// gives `kPsmNoRoom`.
psm_result psm_client_send_msg(psm_daemon_request message) {
    message.client_id = g_slots[message.client_id].number;
    const bool is_sent =
        psm::request_pipe != nullptr && psm_os_pipe_try_send(psm::request_pipe, &message) == 0;
    return is_sent ? kPsmOk : kPsmNoRoom;
}

// The default argument is evaluated where the call stands, so the log names the public function
// and not this one.
psm_result send_plain(std::int32_t id, psm_request request, psm_result unknown = kPsmNotRegistered,
                      const char* function = __builtin_FUNCTION()) {
    psm::Call call(function);
    if (find(id) != nullptr) return call.ends(psm_client_send_msg({id, request}));
    psm::log(function, "application not registered");
    return call.ends(unknown);
}

// Returns `kPsmOk`, which is zero, for a good vote, so callers can test the refusal directly. An
// unknown id is reported before a null vote, and a negative active time before the ranges are
// asked.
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
std::int32_t seconds_of(const psm_moment& moment, const psm::Clocks& now) {
    if (moment.format != kPsmCalendar) return moment.seconds;
    return psm::seconds_until(moment.calendar, now).value_or(-1);
}

// The check goes into the status pipe and not straight to the client, so callbacks run only in the
// task that empties that pipe. It carries the slot's number, so it is dropped if the slot changes
// hands before it is read.
void psm_healthcheck_timer_cb(std::uint32_t id) {
    PSM_LOG("Health Check timer expired");
    if (find(id) == nullptr) return;
    const psm_daemon_status message{g_slots[id].number, kPsmHealthCheck, kPsmNoReason};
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
    Slot* slot = find_number(message.client_id);
    if (slot == nullptr) return;
    // The daemon's number becomes the index that the client got at registration. Module callbacks
    // get both, since `hand_over` needs the number.
    message.client_id = slot - g_slots;
    adapt_health_check(*slot, message);
    if (slot->callback == nullptr) return;
    const psm_client_callback callback = slot->callback;
    if (slot->module != 0) {
        using Callable =
            void (*)(psm_daemon_status*, std::int32_t, psm_status, psm_reason, std::int32_t);
        // The order has to agree with `hand_over`, which reads the id at 1, the status at 2, the
        // reason at 3 and the number at 4.
        reinterpret_cast<Callable>(dxi::to_word(callback))(
            slot->message, message.client_id, message.status, message.reason, slot->number);
    } else {
        callback(slot->message != nullptr ? &(*slot->message = message) : &message);
    }
    PSM_LOG("Client CB - %x", dxi::to_word(callback));
}

// The slot and its vote stay: the daemon's health check is there for this.
void on_module_end(std::uint32_t module) {
    for (Slot& slot : g_slots) {
        if (slot.state != Slot::kUsed || slot.module != module) continue;
        slot.callback = nullptr;
        psm_os_timer_delete(&slot.health_timer);
    }
}

}  // namespace

// The slot is looked up by number once more, as the client may have left since the status was
// sent. The buffer is the one kept at registration, not the first word, and only the module that
// owns the slot gets it filled.
bool psm::hand_over(const std::uint32_t (&words)[5]) {
    const psm_daemon_status message{std::int32_t(words[1]), psm_status(words[2]),
                                    psm_reason(words[3])};
    const Slot* slot = find_number(std::int32_t(words[4]));
    return slot != nullptr && slot->module == modules::current() &&
           kron_copy_to_module(slot->module, slot->message, sizeof message, &message,
                               sizeof message) == 0;
}

// `find` accepts any used index, so this keeps one module from speaking for another's client.
bool psm::is_callers(std::int32_t id) {
    const Slot* slot = find(id);
    return slot != nullptr && slot->module == modules::current();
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
    // The address of `id` tells a module from the firmware. A module has to bring a buffer,
    // because statuses reach it by a copy into its own memory.
    const bool is_module = modules::is_module_memory(dxi::to_word(id));
    if (id == nullptr || callback == nullptr || (is_module && message == nullptr)) {
        return call.ends(kPsmWrongValues);
    }
    const std::uint32_t module = is_module ? modules::current() : 0;
    Slot* slot = place_for(module);
    if (slot == nullptr) return call.ends(kPsmNoRoom);
    const std::int32_t index = slot - g_slots;
    // The slot may be one that an ended module left, still known to the daemon by its old number.
    // A failure below puts this state back, so the slot is left or free as before; its callback
    // was null in both cases.
    const auto before = std::tuple(slot->state, slot->module, slot->number);
    const auto give_back = [&] {
        psm_os_timer_delete(&slot->health_timer);
        slot->callback = nullptr;
        std::tie(slot->state, slot->module, slot->number) = before;
        return kPsmNoRoom;
    };
    slot->state = Slot::kUsed;
    slot->callback = callback;
    slot->module = module;
    slot->message = message;
    slot->number = next_number(*slot);
    if (!start_health_check(*slot)) return call.ends(give_back());
    if (is_module) {
        PSM_LOG("Copy return: %d", kron_copy_to_user(id, sizeof *id, &index, sizeof index));
    } else {
        *id = index;
        if (message != nullptr) *message = {};
    }
    // Sent last: the answer can reach the callback before this call returns, and by then `id` and
    // the buffer must be ready. A full pipe undoes the registration.
    if (psm_client_send_msg({index, kPsmRegister}) != kPsmOk) return call.ends(give_back());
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
    // Sending may wait, so other tasks can run before the slot is free. In this state `find` does
    // not know it and `place_for` does not give it away.
    slot->state = Slot::kLeaving;
    slot->callback = nullptr;
    psm_os_timer_delete(&slot->health_timer);
    // The daemon must hear of this, and before it hears of the slot's next owner.
    const psm_daemon_request message{slot->number, kPsmUnregister};
    if (psm::request_pipe != nullptr) psm_os_pipe_send(psm::request_pipe, &message);
    // `number` keeps its value, for `next_number` counts on from it.
    slot->state = Slot::kFree;
    PSM_LOG("PSM Unregistered successfully..");
    return call.ends(kPsmOk);
}

psm_result psm_client_enter_power_save(std::int32_t id, const psm_vote_times* times) {
    psm::Call call;
    if (const psm_result refusal = check_vote(id, times)) return call.ends(refusal);
    const std::int32_t seconds = seconds_of(times->wake_up, {});
    PSM_LOG("active time - %d psm time - %d wake up type - %d", times->active_time, seconds,
            int(times->needs_modem));
    // One moment serves as both start and end of the window. `kPsmOk` means only that the request
    // is in the pipe; the daemon's verdict comes as a status.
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
        // Both ends are counted from the same `now`, or the gap between them could shift.
        const psm::Clocks now;
        start.seconds = seconds_of(start, now);
        end.seconds = seconds_of(end, now);
        // Such a vote would keep everybody awake until it expires. A negative moment has passed, or
        // is none; the daemon refuses it.
        const std::int32_t first = start.seconds, last = end.seconds;
        // With a start of 300 and an end of 200 seconds the vote stops here; with an end of -1 it
        // goes on to the daemon.
        if (last >= 0 && last < first) return call.ends(kPsmBadInterval);
    }
    const std::uint8_t needs_modem = window->needs_modem;
    PSM_LOG("Req msg active time - %u start psm time - %u  end psm time %u wake up type - %u",
            unsigned(window->active_time), start.seconds, end.seconds, needs_modem);
    return call.ends(psm_client_send_msg({id, kPsmVote, needs_modem, window->active_time,
                                          std::int32_t(start.seconds), std::int32_t(end.seconds)}));
}

void psm_client_announce(const psm_vote_window* window) {
    // This voter has no slot, so the message goes out directly: `psm_client_send_msg` would take
    // `kPsmAbsentVoter` for an index.
    psm_daemon_request message{kPsmAbsentVoter, kPsmUnregister};
    if (window != nullptr) {
        message = {kPsmAbsentVoter,
                   kPsmVote,
                   window->needs_modem,
                   0,
                   std::int32_t(window->start.seconds),
                   std::int32_t(window->end.seconds)};
    }
    if (psm::request_pipe == nullptr || psm_os_pipe_try_send(psm::request_pipe, &message) != 0)
        PSM_LOG("The daemon does not hear of the absent client");
}

psm_result psm_client_enter_backoff(std::int32_t id) {
    return send_plain(id, kPsmBackOff, kPsmWrongValues);
}
psm_result psm_cancel_power_save(std::int32_t id) { return send_plain(id, kPsmCancel); }
psm_result psm_client_load_modem(std::int32_t id) { return send_plain(id, kPsmLoadModem); }
psm_result psm_client_health_check_ack(std::int32_t id) { return send_plain(id, kPsmAcknowledge); }

int psm_client_is_active_time_compliant(std::int32_t seconds) {
    // Each range ends at 31 of its steps, and its least value is a multiple of the step, so a
    // plain remainder is enough. 62 fits, 63 is off the step, 64 lies in the gap before 120, and
    // 11520 is a multiple of 360 but too long.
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
