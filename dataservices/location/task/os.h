// The threads, mutexes and condition variables of the location services. Mutexes inherit priority
// and are held with `Lock`.
#pragma once

#include <cstdint>

#include "core/kernel/conditions.h"
#include "core/kernel/threads.h"

class LocMutex {
  public:
    LocMutex() { kron_pimutex_init(&mutex_); }
    ~LocMutex() { kron_pimutex_destroy(&mutex_); }
    LocMutex(const LocMutex&) = delete;
    LocMutex& operator=(const LocMutex&) = delete;

    operator kron_mutex_t&() { return mutex_; }

  private:
    kron_mutex_t mutex_{};
};

class LocCondition {
  public:
    LocCondition() { kron_cond_init(&condition_); }
    ~LocCondition() { kron_cond_destroy(&condition_); }
    LocCondition(const LocCondition&) = delete;
    LocCondition& operator=(const LocCondition&) = delete;

    void signal() { kron_cond_signal(&condition_); }
    void broadcast() { kron_cond_broadcast(&condition_); }
    // The caller holds the mutex, once, before and after.
    void wait(kron_mutex_t& mutex) { kron_cond_wait(&condition_, &mutex); }
    [[nodiscard]] bool wait(kron_mutex_t& mutex, std::uint32_t timeout_ms);  // false: not in time

  private:
    kron_cond_t condition_{};
};

class LocRunnable {
  public:
    virtual ~LocRunnable() = default;
    virtual bool run() = 0;  // one step; false ends the thread
};

// 0 and null: "location", the priority of that start-up row or 121, and 20480 bytes.
struct LocThreadAttributes {
    const char* name = nullptr;
    std::uint16_t priority = 0;
    std::uint32_t stack_size = 0;
};

class LocThread {
  public:
    [[nodiscard]] bool start(LocRunnable& runnable, const LocThreadAttributes& attributes = {});
    // Waits until the runnable has ended its thread.
    void join();

    bool isRunning() const { return running_; }
    bool isCurrent() const { return running_ && thread_ == kron_thread_get_id(); }

  private:
    LocRunnable* runnable_ = nullptr;
    kron_thread_t thread_ = nullptr;
    bool running_ = false;
};

void loc_sleep_ms(std::uint32_t ms);
