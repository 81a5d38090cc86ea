#include "core/kernel/conditions.h"

#include "core/kernel/results.h"
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"

namespace {

constexpr std::uint32_t kInitialised = 1;

bool usable(const kron_cond_t* condition) {
    return condition != nullptr && condition->initialised == kInitialised;
}

std::uint32_t waiters(const kron_cond_t* condition) {
    kernel::ObjectInfo info{};
    kernel::semaphore_info(&condition->semaphore, &info);
    return info.waiters;
}

// Keeps every other thread from running until the caller blocks or the scope ends.
class Unpreempted {
  public:
    Unpreempted() { kernel::thread_threshold_change(kernel::current(), 0, &before_); }
    ~Unpreempted() {
        std::uint32_t now = 0;
        kernel::thread_threshold_change(kernel::current(), before_, &now);
        // Somebody has given the thread another priority, and with it a threshold, in the meantime.
        if (now != 0) kernel::thread_threshold_change(kernel::current(), now, &now);
    }
    Unpreempted(const Unpreempted&) = delete;
    Unpreempted& operator=(const Unpreempted&) = delete;

  private:
    std::uint32_t before_ = 0;
};

// Gives the mutex back and waits as one step, so that no signal falls between the two.
kernel::Status unlock_and_wait(kron_cond_t* condition, kron_mutex_t* mutex, kernel::Ticks wait) {
    Unpreempted unpreempted;
    const std::uint32_t status = kron_pimutex_unlock(mutex);
    if (status != kernel::kSuccess) return static_cast<kernel::Status>(status);
    return kernel::semaphore_get(&condition->semaphore, wait);
}

}  // namespace

int kron_cond_init(kron_cond_t* condition) {
    if (condition == nullptr || condition->initialised == kInitialised) return kKronBadArgument;
    if (kernel::semaphore_create(&condition->semaphore, "csem", 0, sizeof condition->semaphore) !=
        kernel::kSuccess) {
        return kKronKernelFailure;
    }
    condition->initialised = kInitialised;
    return kKronOk;
}

int kron_cond_destroy(kron_cond_t* condition) {
    if (!usable(condition)) return kKronBadArgument;
    condition->initialised = 0;
    const kernel::Status status = kernel::semaphore_delete(&condition->semaphore);
    return status == kernel::kSuccess ? kKronOk : kKronKernelFailure;
}

int kron_cond_signal(kron_cond_t* condition) {
    if (!usable(condition)) return kKronBadArgument;
    // Counting and putting are one step: a put without a waiter would let a later wait through.
    kernel::InterruptLock masked;
    if (waiters(condition) == 0) return kKronOk;
    kernel::semaphore_prioritise(&condition->semaphore);
    const kernel::Status status = kernel::semaphore_put(&condition->semaphore);
    return status == kernel::kSuccess ? kKronOk : kKronKernelFailure;
}

int kron_cond_broadcast(kron_cond_t* condition) {
    if (!usable(condition)) return kKronBadArgument;
    kernel::InterruptLock masked;
    const std::uint32_t count = waiters(condition);
    if (count == 0) return kKronBadArgument;
    kernel::semaphore_prioritise(&condition->semaphore);
    for (std::uint32_t i = 0; i < count; ++i) {
        if (kernel::semaphore_put(&condition->semaphore) != kernel::kSuccess) {
            return kKronKernelFailure;
        }
    }
    return kKronOk;
}

int kron_cond_wait(kron_cond_t* condition, kron_mutex_t* mutex) {
    return kron_cond_wait_timed(condition, mutex, static_cast<std::uint32_t>(kKronForever));
}

int kron_cond_wait_timed(kron_cond_t* condition, kron_mutex_t* mutex, std::uint32_t timeout) {
    return kron_cond_wait_timed_ext(condition, mutex, timeout, false);
}

int kron_cond_wait_timed_exact(kron_cond_t* condition, kron_mutex_t* mutex, std::uint32_t timeout) {
    return kron_cond_wait_timed_ext(condition, mutex, timeout, true);
}

int kron_cond_wait_timed_ext(kron_cond_t* condition, kron_mutex_t* mutex, std::uint32_t timeout,
                             bool exact) {
    if (!usable(condition) || mutex == nullptr) return kKronBadArgument;
    if (unlock_and_wait(condition, mutex, kron_timeout_to_ticks(timeout, exact)) !=
        kernel::kSuccess) {
        return kKronKernelFailure;
    }
    kernel::semaphore_prioritise(&condition->semaphore);
    kron_pimutex_lock(mutex);
    return kKronOk;
}
