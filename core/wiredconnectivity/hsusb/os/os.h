// The system as the USB layers and the device core see it: locks, one task, events and time.
//
//     timers.h    timers of the layers, and those of the core
//     task.h      the adaptation task, on which the layers meet their users
//     buffers.h   receive pools and chains
//     memory.h    uncached memory
//     records.h   counters and records for whoever analyses a crash
//
// Misuse is fatal.
#pragma once

#include <cstdint>

#include "platform/usb/usb.h"

// Once. Returns what `start_bus` answers; on success the caller holds the giant lock.
int hsu_os_init(int (*start_bus)());
void hsu_os_uninit();

// ---- The giant lock serialises the whole stack. Its owner may take it again. Not in interrupts.

void hsu_os_giant_lock(const char* file = __builtin_FILE(), std::uint32_t line = __builtin_LINE());
void hsu_os_giant_unlock();
bool hsu_os_giant_is_mine();

// The bus lock masks interrupts. Nothing may wait while it is held.
void hsu_os_bus_lock_enter();
void hsu_os_bus_lock_leave();

namespace hsu {

class GiantLock {
  public:
    explicit GiantLock(const char* file = __builtin_FILE(), std::uint32_t line = __builtin_LINE()) {
        hsu_os_giant_lock(file, line);
    }
    ~GiantLock() { hsu_os_giant_unlock(); }
    GiantLock(const GiantLock&) = delete;
    GiantLock& operator=(const GiantLock&) = delete;
};

// Lets go of the giant lock for a scope, however often the caller holds it.
class WithoutGiantLock {
  public:
    WithoutGiantLock();
    ~WithoutGiantLock();
    WithoutGiantLock(const WithoutGiantLock&) = delete;
    WithoutGiantLock& operator=(const WithoutGiantLock&) = delete;

  private:
    std::int32_t nesting_;
};

class BusLock {
  public:
    BusLock() { hsu_os_bus_lock_enter(); }
    ~BusLock() { hsu_os_bus_lock_leave(); }
    BusLock(const BusLock&) = delete;
    BusLock& operator=(const BusLock&) = delete;
};

}  // namespace hsu

// ---- The core's one task, "HS_USB_0" of the start-up table. It runs under the giant lock.

int hsu_os_task_create(void (*entry)(void* argument), void* argument, void** handle);
std::uint32_t hsu_os_current_task();  // 0 in an interrupt

// ---- Ten mutexes and two events, by index. For holders of the giant lock, which waits let go of.

int hsu_os_mutex_alloc(std::uint32_t* index);
void hsu_os_mutex_free(std::uint32_t index);
void hsu_os_mutex_lock(std::uint32_t index);
void hsu_os_mutex_unlock(std::uint32_t index);

inline constexpr int kHsuTimedOut = -110;

int hsu_os_event_alloc(std::uint32_t* index);  // `kUsbNoMemory`: none is left
void hsu_os_event_free(std::uint32_t index);
int hsu_os_event_wait(std::uint32_t index,
                      std::uint32_t timeout_ms);  // 0: no limit. Four may wait.
// From any thread. Wakes one waiter, or the next to come.
void hsu_os_event_signal(std::uint32_t index);

// ---- Time. A sleep lasts at least until the kernel's next tick.

void hsu_os_delay_ms(std::uint32_t ms);  // without the giant lock meanwhile
void hsu_os_sleep_ms(std::uint32_t ms);
void hsu_os_busy_wait_us(std::uint32_t us);
std::uint64_t hsu_os_time_ms();
usb_time hsu_os_time_of_day(std::uint32_t plus_ms = 0);
