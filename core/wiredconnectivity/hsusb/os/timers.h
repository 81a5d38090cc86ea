// One-shot timers of the USB layers, and the timer service of the device core.
#pragma once

#include <cstdint>

#include "platform/usb/os.h"

namespace hsu {

enum TimerId : std::uint8_t {
    kResumeTimer = 1,
    kFlushTimer = 2,
    kThrottleTimer = 3,
    kTxCompleteTimer = 3,
    kEscapeTimer = 4,
    kWakeupPinTimer = 9,
    kRemoteWakeupTimer = 10,
    kLpmEntryTimer = 11,
    kLpmReentryTimer = 12,
    kSpareBusTimer = 13,
    kEventTimer = 14,
};

}  // namespace hsu

// Without one of the last two the callback runs in the timer service's task.
enum hsu_timer_flag : std::uint32_t {
    kHsuTimerNoRestart = 2,  // setting it while it runs is fatal
    kHsuTimerLocked = 4,     // in the adaptation task, under the giant lock
    kHsuTimerUnlocked = 8,   // there, without it
};

struct hsu_timer {
    std::uint32_t slot = 0;    // 0: not initialised
    std::uint32_t period = 0;  // in ms, as it was last set
};

// There are 71, for good. The same id, callback and argument give the same timer again.
hsu_timer hsu_timer_init(std::uint8_t id, std::uint32_t flags, void (*callback)(void* argument),
                         void* argument);

// Both withdraw a callback that still waits for the adaptation task.
void hsu_timer_set(hsu_timer* timer, std::uint32_t ms);
void hsu_timer_cancel(hsu_timer* timer);

bool hsu_timer_is_running(const hsu_timer& timer);          // until its callback begins
std::uint32_t hsu_timer_remaining(const hsu_timer& timer);  // in ms

// ---- The core's timers. Their thread is the core's task.

int hsu_os_core_timers_start();
void hsu_os_core_timers_stop();
void hsu_os_core_timer_set(usb_core_timer* timer, std::uint32_t ms);  // from any thread
void hsu_os_core_timer_delete(usb_core_timer* timer);  // waits for a callback in another task
