// Service timers: one-shot and periodic, for every task and driver. Up to 64 run at once.
//
// Times are given in a unit (`units::kMilliseconds` ...). A tick is a count of the 19.2 MHz
// counter, but in the 32-bit forms of the calls (those with a twin in _64) one of the 32.768 kHz
// sleep clock.
//
// Callbacks may call every function here; while one runs or sleeps, the others of its task wait.
// One expiry of a timer waits for its callback at a time, and a stop or a new start withdraws it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "core/services/timetick/units.h"

inline constexpr int kTimerOk = 0;
inline constexpr int kTimerBadArgument = 6;
inline constexpr int kTimerPaused = 8;
inline constexpr int kTimerNoneFree = 9;
inline constexpr int kTimerNotArmed = 14;

// What expiry does.
enum timer_notify_type : std::uint32_t {
    kTimerNotifyNone = 0,
    kTimerNotifySignal = 1,  // sets `value` in a Kron signal
    kTimerNotifyFunc1 = 4,   // calls (value)
    kTimerNotifyFunc2 = 8,   // calls (elapsed milliseconds, value)
};

using timer_func1 = void (*)(std::uint32_t data);
using timer_func2 = void (*)(std::uint32_t elapsed_ms, std::uint32_t data);

// What is notified: a signal or a function, as the notification type says.
struct timer_target {
    timer_target(std::nullptr_t) : word(0) {}
    timer_target(kron_signal_t* signal) : word(reinterpret_cast<std::uintptr_t>(signal)) {}
    timer_target(timer_func1 function) : word(reinterpret_cast<std::uintptr_t>(function)) {}
    timer_target(timer_func2 function) : word(reinterpret_cast<std::uintptr_t>(function)) {}
    explicit timer_target(std::uintptr_t address) : word(address) {}

    std::uintptr_t word;
};

// Timers of a group are disabled and enabled together. A deferrable group does not wake the system
// from sleep. A group is a zeroed static variable of its user, for ever.
struct timer_group_type {
    struct timer_entry* head;  // timers parked while the group is disabled
    struct timer_entry* tail;
    std::uint8_t disabled;
    std::uint8_t deferrable;
    timer_group_type* next;
};
static_assert(sizeof(timer_group_type) == 16);

extern timer_group_type timer_default_group;         // stands in for a null group
extern timer_group_type timer_non_deferrable_group;  // never deferrable

inline constexpr std::uint32_t kTimerStateUndefined = 0x0FEDCBA8;
inline constexpr std::uint32_t kTimerStateDefined = 0x0FEDCBA9;
inline constexpr std::uint32_t kTimerStateSet = 0x0FEDCBAA;
inline constexpr std::uint32_t kTimerStateExpired = 0x0FEDCBAB;
inline constexpr std::uint32_t kTimerStateCleared = 0x0FEDCBAC;
inline constexpr std::uint32_t kTimerStatePaused = 0x0FEDCBAD;
inline constexpr std::uint32_t kTimerStateResumed = 0x0FEDCBAE;

// What a timer does at its expiry; the fields that its type uses.
struct timer_notification {
    kron_signal_t* sigs_obj;
    std::uint32_t sigs;
    timer_func1 func1;
    timer_func2 func2;
    std::uint32_t data;
    std::uint8_t type;
};

// The client's record. It must stay where it is while the timer is armed; `timer_undef` ends its
// use. Only `state` is read by clients.
struct timer_type {
    timer_group_type* group;
    timer_notification notify;
    std::int32_t handle;
    std::uint32_t cache[4];
    std::uint32_t state;
    std::uint8_t slave_idx;
    std::uint8_t use_slave;
    std::uint32_t process_id;
    std::uint32_t origin;
};
static_assert(sizeof(timer_type) == 64);

// ---- Definition

// The usual form: callbacks run in the task `tmr_slave1`. A null group is the default group.
int timer_def_osal(timer_type* timer, timer_group_type* group, std::uint32_t notify_type,
                   timer_target target, std::uint32_t value);
// With `use_slave` 0 callbacks run in the task `timer` itself and hold up all other timers.
int timer_define(timer_type* timer, timer_group_type* group, std::uint32_t notify_type,
                 timer_target target, std::uint32_t value, std::uint32_t use_slave);
int timer_undef(timer_type* timer);  // stops it and clears the record

struct timer_params_type {
    timer_group_type* group;
    timer_notification notify;
    std::uint32_t state;
};
int timer_get_params(const timer_type* timer, timer_params_type* out);
// Replaces the notification; `key` is 190, and types 1 and 16 are refused.
int timer_set_params(timer_type* timer, std::uint32_t key, const timer_params_type* params);

// ---- Start and stop

// A reload of 0 fires once, else again and again with that period; a running timer starts anew.
int timer_set_64(timer_type* timer, std::uint64_t time, std::uint64_t reload, std::uint32_t unit);
int timer_set(timer_type* timer, std::uint32_t time, std::uint32_t reload, std::uint32_t unit);
// `timer_set_64` for those who can do without: when 64 others run it answers 9, the other forms
// are fatal then.
int timer_try_set_64(timer_type* timer, std::uint64_t time, std::uint64_t reload,
                     std::uint32_t unit);
int timer_set_absolute(timer_type* timer, std::uint64_t expiry);  // 19.2 MHz counter

// Stop the timer and return the time left: at least 1 if it was running, else 0.
std::uint64_t timer_clr_64(timer_type* timer, std::uint32_t unit);
std::uint32_t timer_clr(timer_type* timer, std::uint32_t unit);
// The same with a result: 14 when it was not running. `remaining` may be null.
int timer_stop(timer_type* timer, std::uint32_t unit, std::uint64_t* remaining);

// A paused timer keeps the time it had left, and goes on with it. 14 for one that is not running,
// or not paused.
int timer_pause(timer_type* timer);
int timer_resume(timer_type* timer);

// Stops every timer that this thread armed.
void timer_clr_task_timers(kron_thread_t thread);

// ---- Questions

bool timer_is_running(const timer_type* timer);
// At least 1 while the timer runs, else 0.
std::uint64_t timer_get_remaining_64(const timer_type* timer, std::uint32_t unit);
std::uint32_t timer_get_remaining(const timer_type* timer, std::uint32_t unit);
std::uint64_t timer_get_duration(const timer_type* timer, std::uint32_t unit);  // as it was set
std::uint64_t timer_get_expiry_64(const timer_type* timer,
                                  std::uint32_t unit);  // counter at expiry
std::uint32_t timer_get_expiry(const timer_type* timer, std::uint32_t unit);
std::uint64_t timer_get_reload_64(const timer_type* timer, std::uint32_t unit);
std::uint32_t timer_get_reload(const timer_type* timer, std::uint32_t unit);

std::uint32_t timer_armed_count();
std::uint32_t timer_paused_count();
std::uint32_t timer_free_count();

// ---- Groups

int timer_group_disable(timer_group_type* group);
int timer_group_enable(timer_group_type* group);  // what has come due expires at once
int timer_group_set_deferrable(timer_group_type* group, bool deferrable);

// ---- Sleeping

// Without a free timer, and in the task `timer`, the time is rounded up to kernel ticks.
void timer_sleep(std::uint64_t time, std::uint32_t unit, bool non_deferrable);
void timer_sleep_ms(std::uint32_t ms);

// ---- For the sleep subsystem: what the processor must wake for

inline constexpr std::uint64_t kTimerNever = 0x00FFFFFF'00000000;

// Counts until the first timer of a group that is not deferrable; 0 when due.
std::uint64_t timer_get_ticks_till_next();
std::uint64_t timer_get_first_non_deferrable_64(std::uint32_t unit);  // its expiry
std::uint32_t timer_get_first_non_deferrable(std::uint32_t unit);
// Sets signal bits whenever that expiry changes. At most 4; then 1.
int timer_register_change_notify(std::uint32_t type, kron_signal_t* signal, std::uint32_t mask);

void timer_set_match_after_64(std::uint64_t ticks);
void timer_set_match_after(std::uint32_t sleep_ticks);

// Around a power collapse: the first returns the counts until the first timer and keeps the match
// as it is until the second.
std::uint64_t timer_sleep_defer_begin();
void timer_sleep_defer_end();

// ---- For customer modules

// All modules together have this many of the 64 timers, and each gets another only while it holds
// fewer than are left: the first 16, the next 8.
inline constexpr std::uint32_t kTimerModuleShare = 32;

// For a timer that a service runs on a module's behalf, between its definition and its first start.
// Every start then draws from that share, and answers `kTimerNoneFree` when the module gets no
// more; a start while it runs, or from its own callback, needs no further place. Module 0 is the
// firmware.
void timer_for_module(timer_type* timer, std::uint32_t module);
// The same, but the place is taken now and kept until `timer_undef`, so that no start is refused.
[[nodiscard]] int timer_reserve_for_module(timer_type* timer, std::uint32_t module);

// A timer whose record says `kTimerOriginModule` when it is defined is the module's own: it keeps
// the module in `process_id` and draws from the share likewise, and its expiry goes to the
// notifier.
inline constexpr std::uint32_t kTimerOriginImage = 0x0E3E3E30;
inline constexpr std::uint32_t kTimerOriginModule = 0x0E3E3E31;
inline constexpr std::uint32_t kTimerImageProcess = 0;

// These run with the timers' mutex held, so that a stop finds an expiry either not yet come or with
// the notifier. It must live on.
struct timer_module_notifier {
    void (*armed)(const timer_type& timer);
    void (*expired)(const timer_type& timer);
    bool (*withdraw)(const timer_type& timer);  // false when no expiry of it waited
};
void timer_notify_modules(const timer_module_notifier& notifier);

// `timer_sleep` in a thread of that module. False when the module ends meanwhile.
[[nodiscard]] bool timer_sleep_for_module(std::uint32_t module, std::uint64_t time,
                                          std::uint32_t unit, bool non_deferrable);

// ---- Rows of the start-up table

void timer_init();
void timer_task();
void timer_slave1();
