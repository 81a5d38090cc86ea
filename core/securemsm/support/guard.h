// A mutex and its condition for state that may be used before any start-up row has run: both are
// created at their first use.
#pragma once

#include <utility>

#include "core/kernel/conditions.h"
#include "core/kernel/mutexes.h"
#include "platform/kernel/kernel.h"

namespace securemsm {

class Guard {
  public:
    bool create() {
        if (tried_) return created_;
        const kernel::InterruptLock masked;
        if (!std::exchange(tried_, true)) {
            created_ = kron_pimutex_init(&mutex_) == 0 && kron_cond_init(&changed_) == 0;
        }
        return created_;
    }
    kron_mutex_t& mutex() {
        create();
        return mutex_;
    }

    // Both with the mutex held, and held once.
    void wait() { kron_cond_wait(&changed_, &mutex_); }
    void wake_all() { kron_cond_broadcast(&changed_); }

  private:
    kron_mutex_t mutex_{};
    kron_cond_t changed_{};
    bool tried_ = false;
    bool created_ = false;
};

// Lets go of a mutex that is held, for a scope.
class Unlock {
  public:
    explicit Unlock(kron_mutex_t& mutex) : mutex_(mutex) { kron_pimutex_unlock(&mutex_); }
    ~Unlock() { kron_pimutex_lock(&mutex_); }
    Unlock(const Unlock&) = delete;
    Unlock& operator=(const Unlock&) = delete;

  private:
    kron_mutex_t& mutex_;
};

}  // namespace securemsm
