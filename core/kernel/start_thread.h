// A thread in one call, for those who need no more than a name, a priority and a stack.
#pragma once

#include "core/kernel/threads.h"

// The result of `kron_thread_create`.
inline int start_thread(kron_thread_t* out, const char* name, std::uint16_t priority,
                        std::uint32_t stack_size, void (*entry)(void* argument),
                        void* argument = nullptr) {
    kron_thread_attr_t attr;
    kron_thread_attr_init(&attr);
    kron_thread_attr_set_name(&attr, name);
    kron_thread_attr_set_priority(&attr, priority);
    kron_thread_attr_set_stack_size(&attr, stack_size);
    return kron_thread_create(out, &attr, entry, argument);
}
