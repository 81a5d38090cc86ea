// Mutexes with priority inheritance; the owner may lock again.
#pragma once

#include <cstdint>

#include "platform/kernel/kernel.h"

struct kron_mutex_t {
    kernel::Mutex mutex;
    std::uint32_t reserved[3];
};
static_assert(sizeof(kron_mutex_t) == 64);

// The kernel's status, but -4 and the like where the line says so. Waiting in an interrupt, or for
// a busy mutex with interrupts masked, is fatal.
std::uint32_t kron_pimutex_init(kron_mutex_t* mutex);
void kron_pimutex_destroy(kron_mutex_t* mutex);  // null is ignored
std::uint32_t kron_pimutex_lock(kron_mutex_t* mutex);
std::uint32_t kron_pimutex_unlock(kron_mutex_t* mutex);
int kron_pimutex_try_lock(kron_mutex_t* mutex);  // 0, -4 null, -7 busy
// Time-outs in counts of 19.2 MHz: 0, -4 null, -5 not in time, -7.
int kron_pimutex_lock_timed(kron_mutex_t* mutex, std::uint64_t timeout);
int kron_pimutex_lock_timed_exact(kron_mutex_t* mutex, std::uint64_t timeout);
int kron_pimutex_lock_timed_ext(kron_mutex_t* mutex, bool exact, std::uint64_t timeout);

// Holds a mutex for a scope.
class Lock {
  public:
    explicit Lock(kron_mutex_t& mutex) : mutex_(mutex) { kron_pimutex_lock(&mutex_); }
    ~Lock() { kron_pimutex_unlock(&mutex_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

  private:
    kron_mutex_t& mutex_;
};
