// The record of a task. The kernel's control block lies in it and leads back to it.
#pragma once

#include "m2m/m2mb/os/handles.h"

struct M2MB_OS_TASK_T {
    static constexpr std::uint32_t kTag = os::tag("TASK");

    std::uint32_t tag;
    kernel::Thread thread;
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

}  // namespace os
