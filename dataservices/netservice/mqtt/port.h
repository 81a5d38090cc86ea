// What the engine takes from the kernel layer. Times are counts of the 19.2 MHz counter.
#pragma once

#include <cstdint>
#include <source_location>

#include "core/kernel/mutexes.h"
#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "core/services/msg/msg.h"

// A line that begins with the name of the function.
#define MQTT_LOG(level, format, ...)                                   \
    do {                                                               \
        const char* const function_ = __func__;                        \
        MSG_TEXT(level, format, function_ __VA_OPT__(, ) __VA_ARGS__); \
    } while (false)

namespace mqtt {

inline constexpr std::int32_t kForever = -1;
inline constexpr int kMutexBusy = -2;

}  // namespace mqtt

kron_mutex_t* mqtt_mutex_create();  // null without memory
void mqtt_mutex_destroy(kron_mutex_t* mutex);
void mqtt_mutex_lock(kron_mutex_t* mutex, const char* file, int line);
void mqtt_mutex_unlock(kron_mutex_t* mutex, const char* file, int line);
// These two write no line. 0, `kMutexBusy`, or -1 for null; a time of 0 tries once.
int mqtt_mutex_lock_timed(kron_mutex_t* mutex, std::int32_t time);
int mqtt_mutex_unlock_plain(kron_mutex_t* mutex);

kron_signal_t* mqtt_sig_create();  // null without memory
void mqtt_sig_destroy(kron_signal_t* signal);
void mqtt_sig_set(kron_signal_t* signal, std::uint32_t bits);
// The result of `kron_signal_wait_timed`.
int mqtt_sig_wait(kron_signal_t* signal, std::uint32_t bits, bool all, bool clears,
                  std::int32_t time);
void mqtt_sig_post(kron_signal_t* signal);  // work has arrived
int mqtt_sig_wait_work(kron_signal_t* signal, std::int32_t time);

inline kron_thread_t mqtt_task_self() { return kron_thread_get_id(); }

namespace mqtt {

// Holds a mutex for a scope, and tells the log where.
class Locked {
  public:
    explicit Locked(kron_mutex_t* mutex, std::source_location at = std::source_location::current())
        : mutex_(mutex), at_(at) {
        mqtt_mutex_lock(mutex_, at_.file_name(), at_.line());
    }
    ~Locked() { mqtt_mutex_unlock(mutex_, at_.file_name(), at_.line()); }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

  private:
    kron_mutex_t* const mutex_;
    const std::source_location at_;
};

// Gives a mutex that is held once up for a scope.
class Unlocked {
  public:
    explicit Unlocked(kron_mutex_t* mutex) : mutex_(mutex) { mqtt_mutex_unlock_plain(mutex_); }
    ~Unlocked() { mqtt_mutex_lock_timed(mutex_, kForever); }
    Unlocked(const Unlocked&) = delete;
    Unlocked& operator=(const Unlocked&) = delete;

  private:
    kron_mutex_t* const mutex_;
};

}  // namespace mqtt
