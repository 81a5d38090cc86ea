#include "core/kernel/mutexes.h"

#include "core/debugtools/err.h"
#include "core/kernel/results.h"
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"

namespace {

std::uint32_t address(const kron_mutex_t* mutex) { return reinterpret_cast<std::uint32_t>(mutex); }

}  // namespace

std::uint32_t kron_pimutex_init(kron_mutex_t* mutex) {
    if (mutex == nullptr) return kernel::kNullArgument;
    return kernel::mutex_create(&mutex->mutex, "kron_pimutex", true, sizeof mutex->mutex);
}

void kron_pimutex_destroy(kron_mutex_t* mutex) {
    if (mutex == nullptr) return;
    kernel::mutex_delete(&mutex->mutex);
    *mutex = {};
}

std::uint32_t kron_pimutex_lock(kron_mutex_t* mutex) {
    if (mutex == nullptr) ERR_FATAL("kron_pimutex", 81, 0, 0, 0);
    if (kron_interrupts_masked()) {
        const kernel::Status status = kernel::mutex_get(&mutex->mutex, kernel::kNoWait);
        if (status != kernel::kSuccess) ERR_FATAL("kron_pimutex", 92, address(mutex), status, 0);
        return status;
    }
    if (kron_in_interrupt()) ERR_FATAL("kron_pimutex", 98, address(mutex), 0, 0);
    return kernel::mutex_get(&mutex->mutex, kernel::kForever);
}

std::uint32_t kron_pimutex_unlock(kron_mutex_t* mutex) {
    if (mutex == nullptr) return kernel::kNullArgument;
    return kernel::mutex_put(&mutex->mutex);
}

int kron_pimutex_try_lock(kron_mutex_t* mutex) {
    if (mutex == nullptr) return kKronBadArgument;
    const kernel::Status status = kernel::mutex_get(&mutex->mutex, kernel::kNoWait);
    return status == kernel::kSuccess ? kKronOk : kKronKernelFailure;
}

int kron_pimutex_lock_timed(kron_mutex_t* mutex, std::uint64_t timeout) {
    return kron_pimutex_lock_timed_ext(mutex, false, timeout);
}

int kron_pimutex_lock_timed_exact(kron_mutex_t* mutex, std::uint64_t timeout) {
    return kron_pimutex_lock_timed_ext(mutex, true, timeout);
}

int kron_pimutex_lock_timed_ext(kron_mutex_t* mutex, bool exact, std::uint64_t timeout) {
    if (mutex == nullptr) return kKronBadArgument;
    if (kron_interrupts_masked()) {
        const kernel::Status status = kernel::mutex_get(&mutex->mutex, kernel::kNoWait);
        if (status != kernel::kSuccess) ERR_FATAL("kron_pimutex", 128, address(mutex), status, 0);
        return kKronOk;
    }
    if (kron_in_interrupt()) ERR_FATAL("kron_pimutex", 134, address(mutex), 0, 0);

    const kernel::Status status =
        kernel::mutex_get(&mutex->mutex, kron_timeout_to_ticks(timeout, exact));
    if (status == kernel::kNotAvailable) return kKronTimeout;
    return status == kernel::kSuccess ? kKronOk : kKronKernelFailure;
}
