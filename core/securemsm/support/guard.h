// A mutex and its condition for state that may be used before any start-up row has run: both are
// created at their first use.
#pragma once

#include <utility>

#include "core/kernel/conditions.h"
#include "core/kernel/static_mutex.h"

namespace securemsm {

class Guard {
  public:
    kron_mutex_t& mutex() { return mutex_; }

    // Both with the mutex held, and held once.
    void wait() { kron_cond_wait(&changed(), &mutex()); }
    void wake_all() { kron_cond_broadcast(&changed()); }

  private:
    kron_cond_t& changed() {
        if (!std::exchange(is_made_, true)) kron_cond_init(&changed_);
        return changed_;
    }

    StaticMutex mutex_;
    kron_cond_t changed_{};
    bool is_made_ = false;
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
