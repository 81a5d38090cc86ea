// Threads of the Kron layer: what every service creates its tasks with.
#pragma once

#include <cstdint>

#include "platform/kernel/kernel.h"

// The address of the thread's control block. Threads that the Kron layer did not create have one
// too: identity, names, priorities, thread-local slots and signals work on them, joining does not.
using kron_thread_t = kernel::Thread*;

struct kron_thread_attr_t {
    char name[20];  // at most 19 characters are kept
    std::uint16_t priority;
    std::uint32_t stack_size;
    void* stack_address;  // written by `kron_thread_create`
};

int kron_thread_attr_init(kron_thread_attr_t* attr);
int kron_thread_attr_set_name(kron_thread_attr_t* attr, const char* name);
int kron_thread_attr_set_priority(kron_thread_attr_t* attr, std::uint16_t priority);
int kron_thread_attr_set_stack_size(kron_thread_attr_t* attr, std::uint32_t bytes);

// Control block and stack come from the default heap; the thread starts at once.
int kron_thread_create(kron_thread_t* out, kron_thread_attr_t* attr, void (*entry)(void* argument),
                       void* argument);
void kron_thread_exit();  // does not return to a thread that `kron_thread_create` made
int kron_thread_delete(kron_thread_t thread);  // ends and reclaims another thread
// Waits until the thread has ended. `status`, if given, gets 0.
int kron_thread_join(kron_thread_t thread, int* status);

kron_thread_t kron_thread_get_id();  // null in an interrupt
int kron_thread_get_priority(kron_thread_t thread);
int kron_thread_set_priority(kron_thread_t thread, std::uint32_t priority);
int kron_thread_get_name(char* name, std::uint32_t size);  // of the caller; the length stored
int kron_thread_suspend(kron_thread_t thread);
int kron_thread_resume(kron_thread_t thread);
void kron_thread_yield();

// Counts of the 19.2 MHz counter; less than half a tick does not sleep. The kernel's status.
std::uint32_t kron_thread_sleep_ticks(std::uint64_t counts);
std::uint32_t kron_thread_sleep_ticks_exact(std::uint64_t counts);
std::uint32_t kron_thread_sleep_ticks_ext(std::uint64_t counts, std::uint32_t ignored, bool exact);

// Thread-local values: 16 keys. Destructors are kept, never run.
void kron_tls_init();
int kron_tls_create_key(int* key, void (*destructor)(void* value));
int kron_tls_delete_key(int key);
int kron_tls_set_specific(int key, std::uint32_t value);
std::uint32_t kron_tls_get_specific(int key);  // or the negative result

// Run time in system counts. -4 for no thread.
std::uint64_t kron_thread_runtime_reset(kron_thread_t thread);
std::uint64_t kron_thread_runtime_reset_current();
std::uint64_t kron_thread_runtime_get(kron_thread_t thread);
std::uint64_t kron_thread_runtime_get_current();
std::uint64_t kron_thread_elapsed(kron_thread_t thread);
std::uint64_t kron_thread_elapsed_current();

// For the idle thread: the next inexact time-out in kernel ticks (all ones: none), and the release
// of threads that have ended.
std::uint64_t kron_thread_next_timeout();
void kron_thread_reap();

void kron_thread_switch_hook();  // the kernel's hook at every switch
void kron_thread_wake_joiner(kron_thread_t thread);

// The 64-bit system counter, 19.2 MHz.
std::uint64_t kron_sysclock_get_ticks();

bool kron_in_interrupt();
bool kron_interrupts_masked();

// A fatal stop with a text, interrupts masked.
[[noreturn]] void kron_abort_entry(const char* text);
