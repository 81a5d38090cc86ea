// How long each thread has run, kept in the thread's own block.
#include "core/kernel/results.h"
#include "core/kernel/threads.h"

namespace {

enum Stamp { kSwitchedIn, kRunTime, kReset };

constexpr std::uint64_t kNoThread = static_cast<std::uint64_t>(std::int64_t{kKronBadArgument});

kron_thread_t g_running = nullptr;

}  // namespace

void kron_thread_switch_hook() {
    const kron_thread_t incoming = kernel::current();
    if (incoming == g_running) return;
    const std::uint64_t now = kron_sysclock_get_ticks();
    if (g_running != nullptr && g_running->stamps[kSwitchedIn] != 0) {
        g_running->stamps[kRunTime] += now - g_running->stamps[kSwitchedIn];
    }
    if (incoming != nullptr) incoming->stamps[kSwitchedIn] = now;
    g_running = incoming;
}

std::uint64_t kron_thread_runtime_reset(kron_thread_t thread) {
    if (thread == nullptr) return kNoThread;
    thread->stamps[kReset] = kron_sysclock_get_ticks();
    thread->stamps[kRunTime] = 0;
    return kKronOk;
}

std::uint64_t kron_thread_runtime_get(kron_thread_t thread) {
    return thread == nullptr ? kNoThread : thread->stamps[kRunTime];
}

std::uint64_t kron_thread_elapsed(kron_thread_t thread) {
    return thread == nullptr ? kNoThread : kron_sysclock_get_ticks() - thread->stamps[kReset];
}

std::uint64_t kron_thread_runtime_reset_current() {
    return kron_thread_runtime_reset(kernel::current());
}

std::uint64_t kron_thread_runtime_get_current() {
    return kron_thread_runtime_get(kernel::current());
}

std::uint64_t kron_thread_elapsed_current() { return kron_thread_elapsed(kernel::current()); }
