#include "core/wiredconnectivity/hsusb/os/os.h"

#include <algorithm>
#include <cstdio>

#include "core/kernel/mutexes.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/time_counts.h"
#include "core/services/timetick/busywait.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/events.h"

namespace {

constexpr std::uint32_t kMutexRetryMs = 3;

struct {
    kron_mutex_t mutex;
    std::int32_t nesting;
    std::uint32_t owner;
    const char* file;  // of the outermost acquisition, for a debugger
    std::uint32_t line;
} giant;

struct {
    std::uint32_t nesting;
    kernel::Posture before;
} bus_lock;

struct {
    void (*entry)(void* argument);  // null: there is no task
    void* argument;
    char name[16];
} task;

struct Mutex {
    bool is_used;
    bool is_locked;
};
std::array<Mutex, 10> mutexes;

bool is_started = false;

Mutex& used_mutex(std::uint32_t index) {
    HSU_ASSERT(index < mutexes.size() && mutexes[index].is_used);
    return mutexes[index];
}

void run_task(std::uint32_t) {
    const hsu::GiantLock lock;
    task.entry(task.argument);
    task.entry = nullptr;
}

}  // namespace

int hsu_os_init(int (*start_bus)()) {
    if (is_started) return kUsbFailed;
    is_started = true;
    std::snprintf(task.name, sizeof task.name, "HS_USB_%u", 0u);
    kron_pimutex_init(&giant.mutex);
    hsu_os_giant_lock();
    const int result = start_bus();
    if (result != kUsbOk) {
        hsu_os_giant_unlock();
        hsu_os_uninit();
    }
    return result;
}

void hsu_os_uninit() {
    HSU_ASSERT(hsu::events_are_free());
    kron_pimutex_destroy(&giant.mutex);
    is_started = false;
}

void hsu_os_giant_lock(const char* file, std::uint32_t line) {
    HSU_ASSERT(!kron_in_interrupt());
    kron_pimutex_lock(&giant.mutex);
    if (giant.nesting++ != 0) return;
    giant.owner = hsu_os_current_task();
    giant.file = file;
    giant.line = line;
}

void hsu_os_giant_unlock() {
    HSU_ASSERT(!kron_in_interrupt() && giant.nesting != 0);
    if (--giant.nesting == 0) {
        giant.owner = giant.line = 0;
        giant.file = nullptr;
    }
    kron_pimutex_unlock(&giant.mutex);
}

bool hsu_os_giant_is_mine() { return giant.nesting != 0 && giant.owner == hsu_os_current_task(); }

void hsu_os_bus_lock_enter() {
    const kernel::Posture before = kernel::interrupts(kernel::Posture::kMasked);
    if (bus_lock.nesting++ == 0) bus_lock.before = before;
}

void hsu_os_bus_lock_leave() {
    HSU_ASSERT(bus_lock.nesting != 0);
    if (--bus_lock.nesting == 0) kernel::interrupts(bus_lock.before);
}

hsu::WithoutGiantLock::WithoutGiantLock() : nesting_(hsu_os_giant_is_mine() ? giant.nesting : 0) {
    for (std::int32_t i = 0; i < nesting_; ++i) hsu_os_giant_unlock();
}

hsu::WithoutGiantLock::~WithoutGiantLock() {
    for (std::int32_t i = 0; i < nesting_; ++i) hsu_os_giant_lock();
}

int hsu_os_task_create(void (*entry)(void* argument), void* argument, void** handle) {
    const rcinit_info* row = rcinit_lookup(task.name);
    HSU_ASSERT(!kron_in_interrupt() && task.entry == nullptr && row != nullptr);
    task.entry = entry;
    task.argument = argument;
    *handle = &task;
    if (rcinit_task_spawn(row, run_task) == 0) return kUsbOk;
    task.entry = nullptr;
    return kUsbNoMemory;
}

std::uint32_t hsu_os_current_task() { return err_word(kron_thread_get_id()); }

int hsu_os_mutex_alloc(std::uint32_t* index) {
    Mutex* mutex = std::ranges::find(mutexes, false, &Mutex::is_used);
    HSU_ASSERT(mutex != mutexes.end());
    mutex->is_used = true;
    *index = mutex - mutexes.begin();
    return kUsbOk;
}

void hsu_os_mutex_free(std::uint32_t index) {
    HSU_ASSERT(!used_mutex(index).is_locked);
    mutexes[index].is_used = false;
}

void hsu_os_mutex_lock(std::uint32_t index) {
    while (used_mutex(index).is_locked) hsu_os_delay_ms(kMutexRetryMs);
    mutexes[index].is_locked = true;
}

void hsu_os_mutex_unlock(std::uint32_t index) { used_mutex(index).is_locked = false; }

void hsu_os_delay_ms(std::uint32_t ms) {
    const hsu::WithoutGiantLock unlocked;
    hsu_os_sleep_ms(ms);
}

void hsu_os_sleep_ms(std::uint32_t ms) {
    kron_thread_sleep_ticks(std::max<std::uint64_t>(ms * kKronCountsPerMs, kernel::kCountsPerTick));
}

void hsu_os_busy_wait_us(std::uint32_t us) { busywait(us); }

std::uint64_t hsu_os_time_ms() { return kron_sysclock_get_ticks() / kKronCountsPerMs; }

usb_time hsu_os_time_of_day(std::uint32_t plus_ms) {
    const std::uint64_t ms = hsu_os_time_ms() + plus_ms;
    return {static_cast<std::uint32_t>(ms / 1000), static_cast<std::uint32_t>(ms % 1000 * 1000)};
}
