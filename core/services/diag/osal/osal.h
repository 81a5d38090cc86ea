// The operating system as the diagnostic service uses it: threads with a signal word each, mutexes
// and timers.
//
// 0 success, 1 failure, 2 a null argument, where a line says nothing else.
#pragma once

#include <cstdint>

#include "core/kernel/atomics.h"
#include "core/kernel/mutexes.h"
#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "core/services/timer/timer.h"

struct osal_thread {  // its owner's, and zeroed
    kron_thread_t id;
    kron_signal_t signal;
    kron_mutex_t mutex;
};

struct osal_thread_params {
    std::uint32_t stack_size;
    void (*entry)(void* argument);
    void* argument;
    const char* name;
    std::uint32_t priority;
    const char* task_name;
    std::uint32_t reserved[2];
};

int osal_init_crit_sect(kron_mutex_t* section);
int osal_delete_crit_sect(kron_mutex_t* section);
int osal_enter_crit_sect(kron_mutex_t* section);
int osal_exit_crit_sect(kron_mutex_t* section);
int osal_init_mutex(kron_mutex_t* mutex);
int osal_delete_mutex(kron_mutex_t* mutex);
void osal_lock_mutex(kron_mutex_t* mutex);
void osal_unlock_mutex(kron_mutex_t* mutex);

// Setting, clearing and reading signals may be done from interrupts.
int osal_set_sigs(osal_thread* thread, std::uint32_t bits);
int osal_reset_sigs(osal_thread* thread, std::uint32_t bits);
int osal_get_sigs(osal_thread* thread, std::uint32_t* out);
// Wait for any bit of the mask; the signal word, 0 for a null thread. Nothing is cleared.
std::uint32_t osal_thread_wait(osal_thread* thread, std::uint32_t mask);
std::uint32_t osal_timed_wait(osal_thread* thread, std::uint32_t mask, timer_type* timer,
                              std::uint32_t ms);

// Timers fire once. At expiry they set bits, or call back.
int osal_def_timer(timer_type* timer, osal_thread* thread, std::uint32_t bits);
int osal_def_timer_cb(timer_type* timer, timer_func1 callback, std::uint32_t argument);
int osal_def_timer_grp(timer_type* timer, osal_thread* thread, std::uint32_t bits);
int osal_def_timer_grp_cb(timer_type* timer, timer_func1 callback, std::uint32_t argument);
int osal_set_timer(timer_type* timer, std::uint32_t ms);
int osal_reset_timer(timer_type* timer);  // also 0 when it is not running
int osal_delete_timer(timer_type* timer);
std::uint64_t osal_get_remaining_time(const timer_type* timer);  // milliseconds

int osal_create_thread(osal_thread* thread, const osal_thread_params* params);
int osal_register_thread(kron_thread_t id, osal_thread* thread);  // one that runs already
int osal_delete_thread(osal_thread* thread);
osal_thread* osal_thread_self();               // null for a thread that is not known here
int osal_wait_start_sig(osal_thread* thread);  // 2 when another signal came
void osal_thread_exit();
int osal_thread_join(kron_thread_t thread, int* status);
int osal_get_task_pri();
int osal_set_task_pri(std::uint32_t priority);  // returns the one before
void osal_set_thread_name(const char* name);
void osal_sleep_ms(std::uint32_t ms);

bool osal_is_interrupt_locked();
bool osal_in_interrupt_context();

int osal_atomic_compare_and_set(kron_atomic_t* word, std::uint32_t expected, std::uint32_t value);
void osal_atomic_set_bit(kron_atomic_t* words, std::uint32_t bit);
void osal_atomic_clear_bit(kron_atomic_t* words, std::uint32_t bit);
void osal_atomic_add(kron_atomic_t* word, std::uint32_t n);

// True when it failed.
bool osal_tls_create_key(int* key, void (*destructor)(void* value));
bool osal_tls_delete_key(int key);
std::uint32_t osal_tls_get(int key);
bool osal_tls_set(int key, std::uint32_t value);

std::uint32_t osal_last_error();  // of the latest timer operation that failed
