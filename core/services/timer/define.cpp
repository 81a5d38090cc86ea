/*
 * Fills in, changes and wipes the clients' timer records, without arming anything. An entry is
 * taken later, on arming, and copies the record's group and notification; changes to a timer that
 * has one must therefore reach both. The record's origin and process id decide whether it is
 * charged to a module and where its expiries go. `timer_define` resets the process id of an image
 * timer, so a module is assigned after defining. A reservation keeps a place for a module's record
 * and ends when the record is defined again or undefined.
 */
#include <algorithm>

#include "core/debugtools/err.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/slave.h"

namespace {

constexpr std::uint32_t kParamsKey = 190;

// Types 2 and 16 pass the definition, but `arm` is fatal for them.
bool is_signal(std::uint32_t type) { return type == 1 || type == 2 || type == 16 || type == 32; }

bool is_known(std::uint32_t type) {
    return type == kTimerNotifyNone || type == kTimerNotifyFunc1 || type == kTimerNotifyFunc2 ||
           is_signal(type);
}

// The type decides whether the target word is read as a signal object or as one of two kinds of
// function. For kTimerNotifyNone the target and value are dropped and the rest stays zero.
timer_notification notification(std::uint32_t type, timer_target target, std::uint32_t value) {
    timer_notification made{};
    made.type = static_cast<std::uint8_t>(type);
    if (is_signal(type)) {
        made.sigs_obj = reinterpret_cast<kron_signal_t*>(target.word);
        made.sigs = value;
    } else if (type == kTimerNotifyFunc1) {
        made.func1 = reinterpret_cast<timer_func1>(target.word);
        made.data = value;
    } else if (type == kTimerNotifyFunc2) {
        made.func2 = reinterpret_cast<timer_func2>(target.word);
        made.data = value;
    }
    return made;
}

void end_reservation(const timer_type& timer) {
    if (timer_place* place = place_of(timer)) place->reserved = false;
}

}  // namespace

int timer_def_osal(timer_type* timer, timer_group_type* group, std::uint32_t notify_type,
                   timer_target target, std::uint32_t value) {
    return timer_define(timer, group, notify_type, target, value, 1);
}

int timer_define(timer_type* timer, timer_group_type* group, std::uint32_t notify_type,
                 timer_target target, std::uint32_t value, std::uint32_t use_slave) {
    if (timer == nullptr || use_slave > 1 || !is_known(notify_type)) return kTimerBadArgument;
    // A target of 0 goes with a value of 0 alone, whatever the type.
    if (target.word == 0 && value != 0) return kTimerBadArgument;

    Lock lock(timer_mutex);
    // `entry_of` checks that the entry points back to this record, so leftover bytes in a new
    // record do not pass for an armed timer.
    if (const timer_entry* entry = entry_of(*timer)) {
        // Having an entry but no list means paused, which is refused with a result. Redefining a
        // running timer is fatal, as its entry would go on with the old settings.
        if (entry->list == nullptr) {
            MSG_ERROR("a paused timer cannot be defined again");
            return kTimerPaused;
        }
        MSG_ERROR("an armed timer is defined again");
        ERR_FATAL("timer.c", __LINE__, timer, 0, 0);
    }

    end_reservation(*timer);
    // Without a slave the caller's group is ignored, even when one was given.
    if (use_slave == 0) group = &timer_internal_group;
    timer->group = group != nullptr ? group : &timer_default_group;
    timer->notify = notification(notify_type, target, value);
    // With -1, `entry_of` asks for index 0xFFFFFFFE, which is out of range and gives null.
    timer->handle = kTimerNoHandle;
    std::fill(std::begin(timer->cache), std::end(timer->cache), 0);
    timer->state = kTimerStateDefined;
    timer->slave_idx = use_slave != 0 ? kTimerFirstSlave : kTimerNoSlave;
    timer->use_slave = static_cast<std::uint8_t>(use_slave);
    // A module origin is set by the caller before defining and must survive it. All other records
    // become the image's, whatever they held.
    if (timer->origin != kTimerOriginModule) {
        timer->origin = kTimerOriginImage;
        timer->process_id = kTimerImageProcess;
    }
    return kTimerOk;
}

int timer_undef(timer_type* timer) {
    if (timer == nullptr) return kTimerBadArgument;
    // Defining and arming both set a group, so a record without one has nothing to stop.
    if (timer->group != nullptr) {
        Lock lock(timer_mutex);
        // Also withdraws a callback that was posted but has not begun. It has to happen before the
        // record is wiped, while the handle still leads to the entry.
        timer_stop(timer, 0, nullptr);
        end_reservation(*timer);
    }
    *timer = {};
    timer->state = kTimerStateUndefined;
    return kTimerOk;
}

void timer_for_module(timer_type* timer, std::uint32_t module) { timer->process_id = module; }

int timer_reserve_for_module(timer_type* timer, std::uint32_t module) {
    timer_for_module(timer, module);
    if (module == kTimerImageProcess) return kTimerOk;
    Lock lock(timer_mutex);
    timer_place* place = place_for(*timer);
    // The record stays assigned to the module even when no place is found.
    if (place == nullptr) return kTimerNoneFree;
    place->reserved = true;
    return kTimerOk;
}

int timer_get_params(const timer_type* timer, timer_params_type* out) {
    if (timer == nullptr || out == nullptr) return kTimerBadArgument;
    // Group, notification and state are copied under one lock, so they belong to the same moment.
    Lock lock(timer_mutex);
    *out = {timer->group, timer->notify, timer->state};
    return kTimerOk;
}

int timer_set_params(timer_type* timer, std::uint32_t key, const timer_params_type* params) {
    if (timer == nullptr || key != kParamsKey || params == nullptr) return kTimerBadArgument;
    // Tests bits, not whole values: 1, 16 and also 3 or 17 are refused, while 2 and 32 pass.
    if ((params->notify.type & (1 | 16)) != 0) return kTimerBadArgument;
    Lock lock(timer_mutex);
    timer->notify = params->notify;
    // Expiry reads the entry's copy; without this line an armed timer would keep its old
    // notification until it is armed again.
    if (timer_entry* entry = entry_of(*timer)) entry->notify = params->notify;
    return kTimerOk;
}
