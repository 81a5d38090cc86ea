// Locks, clock, tasks, signals and memory, over the kernel layer.
#include <algorithm>
#include <array>
#include <cstring>

#include "core/kernel/mutexes.h"
#include "core/kernel/results.h"
#include "core/kernel/start_thread.h"
#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"
#include "core/services/timer/timer.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/port/port.h"

namespace {

constexpr std::uint32_t kPosted = 1;

struct Resource {
    kron_mutex_t* mutex;
    kron_thread_t owner;
    std::uint32_t depth;
};

std::array<Resource, net::kLocks> resources;
std::array<net_sig*, static_cast<unsigned>(net::Signal::kCount)> signals;

bool is_lock(int index) { return index >= 0 && index < net::kLocks; }

std::uint64_t counts_of(std::int32_t timeout) {
    if (timeout < 0) return kKronForever;
    if (timeout == 0) return 0;
    return std::max<std::uint64_t>(timeout * net::kCountsPerStackTick, kernel::kCountsPerTick);
}

bool take(kron_mutex_t* mutex, std::int32_t timeout) {
    if (timeout == net::kForever) return kron_pimutex_lock(mutex) == 0;
    if (timeout == net::kNoWait) return kron_pimutex_try_lock(mutex) == kKronOk;
    return kron_pimutex_lock_timed(mutex, counts_of(timeout)) == kKronOk;
}

}  // namespace

int net_resource_lock(int index, std::int32_t timeout) {
    if (!is_lock(index) || resources[index].mutex == nullptr) return net::kFailed;
    Resource& resource = resources[index];
    if (!take(resource.mutex, timeout)) return net::kLockBusy;
    resource.owner = kron_thread_get_id();
    ++resource.depth;
    return net::kOk;
}

int net_resource_unlock(int index) {
    if (!is_lock(index)) return index;
    Resource& resource = resources[index];
    if (!net::holds_lock(index)) return net::kFailed;
    --resource.depth;
    kron_pimutex_unlock(resource.mutex);
    return net::kOk;
}

std::uint32_t net_cticks() { return static_cast<std::uint32_t>(net::long_ticks()); }

int net_sysclk_read(std::uint32_t (&words)[2]) {
    const std::uint64_t counts = kron_sysclock_get_ticks();
    words[0] = static_cast<std::uint32_t>(counts);
    words[1] = static_cast<std::uint32_t>(counts >> 32);
    return net::kOk;
}

void net_sleep_ticks(std::uint32_t counts) { net_sleep_ms(counts / kKronCountsPerMs); }
void net_sleep_ms(std::uint32_t ms) { timer_sleep_ms(ms); }

int net_task_create(void (*entry)(void* argument), std::uint32_t stack_bytes, const char* name,
                    std::uint16_t priority, std::uint32_t, void* argument, net_task* out) {
    const int result = start_thread(out, name, priority, stack_bytes, entry, argument);
    return result == kKronOk ? net::kOk : net::kFailed;
}

int net_task_suspend(net_task task) {
    return kron_thread_suspend(task != nullptr ? task : kron_thread_get_id());
}

int net_task_resume(net_task task) { return kron_thread_resume(task); }

int net_task_exit(net_task task) {
    if (task != nullptr) return net::kFailed;
    kron_thread_exit();
    return net::kOk;
}

void net_task_yield() { kron_thread_yield(); }

net_sig* net_sig_alloc() {
    auto* signal = static_cast<net_sig*>(net_calloc(sizeof(net_sig)));
    if (signal != nullptr) kron_signal_init(signal);
    return signal;
}

void net_sig_free(net_sig* signal) {
    kron_signal_destroy(signal);
    net_free(signal);
}

int net_sig_create(net_sig* signal, const net_sig* like) {
    if (kron_signal_init(signal) != 0) return net::kFailed;
    if (like != nullptr) std::ranges::copy(like->reserved, signal->reserved);
    return net::kOk;
}

int net_sig_delete(net_sig* signal) {
    kron_signal_destroy(signal);
    return net::kOk;
}

int net_sig_wait(net_sig* signal, std::int32_t timeout) {
    const int result =
        kron_signal_wait_timed(signal, kPosted, kSignalClear, nullptr, counts_of(timeout));
    if (result == kKronTimeout) return net::kTimedOut;
    return result == kKronOk ? net::kOk : net::kFailed;
}

void net_sig_set(net_sig* signal, std::uint32_t bits) { kron_signal_set(signal, bits); }
void net_sig_post(net_sig* signal) { kron_signal_set(signal, kPosted); }

void* net_calloc(std::uint32_t size) { return heap::calloc(size / 4 + (size % 4 != 0), 4); }
void net_free(void* block) { heap::free(block); }

void net_memcpy(void* to, const void* from, std::uint32_t size) {
    if (size != 0) std::memcpy(to, from, size);
}

namespace net {

Hooks hooks;
ULogHandle sent_log;
ULogHandle received_log;

std::uint64_t long_ticks() { return kron_sysclock_get_ticks() / net::kCountsPerStackTick; }

bool holds_lock(int index) {
    return is_lock(index) && resources[index].depth != 0 &&
           resources[index].owner == kron_thread_get_id();
}

net_sig* signal_of(Signal signal) { return signals[static_cast<unsigned>(signal)]; }
void wake(Signal signal) { net_sig_post(signal_of(signal)); }

void create_locks() {
    for (Resource& resource : resources) {
        if (resource.mutex != nullptr) continue;
        auto* mutex = static_cast<kron_mutex_t*>(net_calloc(sizeof(kron_mutex_t)));
        if (mutex == nullptr || kron_pimutex_init(mutex) != 0) kron_abort_entry("mutex");
        resource.mutex = mutex;
    }
    pk_set_guard([] { kron_pimutex_lock(resources[kPoolLock].mutex); },
                 [] { kron_pimutex_unlock(resources[kPoolLock].mutex); });
}

bool create_signals() {
    for (net_sig*& signal : signals) {
        if (signal == nullptr) signal = net_sig_alloc();
        if (signal == nullptr) return false;
    }
    return true;
}

}  // namespace net
