#include "core/wiredconnectivity/hsusb/os/timers.h"

#include <array>
#include <utility>

#include "core/services/timer/timer.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/task.h"

namespace {

struct Slot {
    std::uint8_t id;
    std::uint32_t flags;
    void (*callback)(void* argument);
    void* argument;
    std::uint32_t references;  // 0: free
    bool is_running;
    bool has_expired;
    timer_type timer;
};
std::array<Slot, 72> slots;  // the first is never used

Slot& slot_of(const hsu_timer& timer) {
    HSU_ASSERT(timer.slot != 0 && timer.slot < slots.size());
    return slots[timer.slot];
}

void call(void* argument) {
    auto& slot = *static_cast<Slot*>(argument);
    if (!std::exchange(slot.has_expired, false)) return;
    slot.is_running = false;
    slot.callback(slot.argument);
}

void hsu_timer_expired(std::uint32_t index) {
    Slot& slot = slots[index];
    HSU_ASSERT(slot.callback != nullptr);
    slot.has_expired = true;
    if ((slot.flags & (kHsuTimerLocked | kHsuTimerUnlocked)) == 0) {
        HSU_LOG(kEngineering, "%s, timer_id %u", slot.id);
        return call(&slot);
    }
    if (hsu_al_task_enqueue_cmd(call, &slot, (slot.flags & kHsuTimerLocked) != 0)) return;
    timer_set(&slot.timer, 1, 0, units::kMilliseconds);  // until the queue has room
}

}  // namespace

hsu_timer hsu_timer_init(std::uint8_t id, std::uint32_t flags, void (*callback)(void* argument),
                         void* argument) {
    HSU_ASSERT((flags & 1) == 0);
    for (std::uint32_t index = 1;; ++index) {
        HSU_ASSERT(index < slots.size());
        Slot& slot = slots[index];
        if (slot.references == 0) {
            slot = {id, flags, callback, argument, 1, false, false, {}};
            timer_def_osal(&slot.timer, &timer_non_deferrable_group, kTimerNotifyFunc1,
                           hsu_timer_expired, index);
            return {index};
        }
        if (slot.id == id && slot.callback == callback && slot.argument == argument) {
            ++slot.references;
            return {index};
        }
    }
}

void hsu_timer_set(hsu_timer* timer, std::uint32_t ms) {
    Slot& slot = slot_of(*timer);
    HSU_ASSERT((slot.flags & kHsuTimerNoRestart) == 0 || !slot.is_running);
    timer->period = ms;
    slot.is_running = true;
    slot.has_expired = false;
    timer_set(&slot.timer, ms, 0, units::kMilliseconds);
}

void hsu_timer_cancel(hsu_timer* timer) {
    if (timer->slot == 0) return HSU_LOG(kFailures, "%s, uninitialized_handle");
    Slot& slot = slot_of(*timer);
    if (!std::exchange(slot.is_running, false)) return;
    timer_clr(&slot.timer, units::kMilliseconds);
    slot.has_expired = false;
    timer->period = 0;
}

bool hsu_timer_is_running(const hsu_timer& timer) { return slot_of(timer).is_running; }

std::uint32_t hsu_timer_remaining(const hsu_timer& timer) {
    return timer_get_remaining(&slot_of(timer).timer, units::kMilliseconds);
}
