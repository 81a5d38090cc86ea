// The lock object of the power framework: a mutex, or no lock at all. In lockless mode every lock
// and unlock is skipped: the sleep code, which runs alone with interrupts masked, works so.
#pragma once

#include <cstdint>

struct core_mutex {
    void* implementation;
    const struct core_mutex_operations* operations;
    std::uint8_t type;
};

inline constexpr std::uint32_t kCoreMutexPlain = 0;
inline constexpr std::uint32_t kCoreMutexNoLock = 1;  // one object, shared by all

// The owner may lock again. Attribute bit 1 is refused; that and a lack of memory are fatal.
core_mutex* core_mutex_create(std::uint32_t type, std::uint32_t attributes);
int core_mutex_lock(core_mutex* mutex);
int core_mutex_try_lock(core_mutex* mutex);  // 0, or what the mutex below says
int core_mutex_unlock(core_mutex* mutex);
void core_mutex_destroy(core_mutex* mutex);

void core_mutex_set_lockless(bool on);

class CoreLock {
  public:
    explicit CoreLock(core_mutex* mutex) : mutex_(mutex) { core_mutex_lock(mutex_); }
    ~CoreLock() { core_mutex_unlock(mutex_); }
    CoreLock(const CoreLock&) = delete;
    CoreLock& operator=(const CoreLock&) = delete;

  private:
    core_mutex* mutex_;
};
