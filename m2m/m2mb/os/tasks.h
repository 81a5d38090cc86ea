// The record of a task. The kernel's control block lies in it and leads back to it.
#pragma once

#include "m2m/m2mb/os/handles.h"

struct M2MB_HWTMR_T;

namespace os {

struct Sleep {
    M2MB_HWTMR_T* timer;
    M2MB_OS_SEM_T* semaphore;
    M2MB_OS_RESULT_E result;
};
static_assert(sizeof(Sleep) == 12);

// Only who takes a sleep from `kAsleep` may touch it, and its semaphore is posted once. Tasks of a
// module are switched anywhere, so each step is one atomic operation.
enum class SleepState : std::uint8_t {
    kAwake,
    kPreparing,  // it has no timer yet
    kCutShort,   // woken while it prepared
    kAsleep,
    kWaking,  // somebody stops its timer
    kOver,
};

struct Sleeper {
    Sleep* sleep;  // during `m2mb_os_taskSleep`
    SleepState state;
};

}  // namespace os

struct M2MB_OS_TASK_T {
    static constexpr std::uint32_t kTag = os::tag("TASK");

    std::uint32_t tag;
    kernel::Thread thread;
    os::Sleeper sleeper;
    const char* label;
    std::uint32_t error;
    std::uint32_t result;
    bool owns_memory;  // the stack and this record came from the heap
    bool auto_start;
    std::uint32_t stack_size;
    void* stack;
    void (*entry)(void* argument);
    void* argument;
};

namespace os {

// Null for a thread that is not the thread of a task.
M2MB_OS_TASK_T* task_of(kernel::Thread* thread);

// The task has ended in its sleep: gives back what the sleep held.
void abandon_sleep(M2MB_OS_TASK_T& task);

}  // namespace os
