// For state that is there before anybody could make its mutex.
#pragma once

#include <utility>

#include "core/kernel/mutexes.h"

// Made when it is first locked: `const Lock lock(g.mutex);`
class StaticMutex {
  public:
    operator kron_mutex_t&() {
        if (!is_made_) make();
        return mutex_;
    }
    // For what no scope holds.
    void lock() { kron_pimutex_lock(&static_cast<kron_mutex_t&>(*this)); }
    void unlock() { kron_pimutex_unlock(&mutex_); }

  private:
    void make() {
        const kernel::InterruptLock first_user;
        if (!std::exchange(is_made_, true)) kron_pimutex_init(&mutex_);
    }

    kron_mutex_t mutex_{};
    bool is_made_ = false;
};
