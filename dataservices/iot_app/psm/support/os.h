// Power saving's view of the kernel. Results are the kernel's: 0 for a success.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "core/kernel/pipes.h"
#include "core/kernel/signals.h"
#include "core/services/timer/timer.h"

// The text is always ended.
[[gnu::format(printf, 3, 4)]] int psm_os_snprintf(char* buffer, int size, const char* format, ...);

void psm_os_sleep_ms(std::uint64_t ms);

int psm_os_mutex_init(kron_mutex_t* mutex);
int psm_os_mutex_destroy(kron_mutex_t* mutex);
int psm_os_mutex_lock(kron_mutex_t* mutex);
int psm_os_mutex_unlock(kron_mutex_t* mutex);

// A signal that nobody waits for is kept for the next wait. The mutex is let go meanwhile.
int psm_os_cond_init(kron_signal_t* signal);
int psm_os_cond_destroy(kron_signal_t* signal);
int psm_os_cond_signal(kron_signal_t* signal);
std::uint32_t psm_os_cond_wait(kron_signal_t* signal, kron_mutex_t* mutex);  // gives the bits
int psm_os_cond_timedwait(kron_signal_t* signal, kron_mutex_t* mutex, std::uint32_t ms);

inline constexpr auto psm_os_pipe_attr_init = kron_pipe_attr_init;
inline constexpr auto psm_os_pipe_attr_set_elements = kron_pipe_attr_set_elements;
inline constexpr auto psm_os_pipe_attr_set_element_size = kron_pipe_attr_set_element_size;
inline constexpr auto psm_os_pipe_create = kron_pipe_create;
inline constexpr auto psm_os_pipe_receive = kron_pipe_receive;
inline constexpr auto psm_os_pipe_send = kron_pipe_send;  // waits for room
inline constexpr auto psm_os_pipe_try_send = kron_pipe_try_send;

// Timers fire once, also in sleep, and exist from their start to their delete. A record is zeroed
// at first. One that runs for a customer module keeps a place of the modules' share, and does not
// start when there is none.
int psm_os_timer_start(timer_type* timer, timer_func1 callback, std::uint32_t argument,
                       std::uint64_t ms, std::uint32_t module = 0);
int psm_os_timer_restart(timer_type* timer, std::uint64_t ms);
int psm_os_timer_stop(timer_type* timer);
int psm_os_timer_delete(timer_type* timer);

namespace psm {

bool exists(const timer_type& timer);

}  // namespace psm
