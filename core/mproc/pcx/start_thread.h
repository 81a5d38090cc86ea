/*
 * Creates a thread with a stack size of 8192 and a null argument for `entry`, stores its handle in
 * `out`, and returns the result of the creation.
 */
#pragma once

#include "core/kernel/threads.h"

namespace pcx {

inline int start_thread(const char* name, std::uint16_t priority, void (*entry)(void*),
                        kron_thread_t* out) {
    kron_thread_attr_t attr;
    kron_thread_attr_init(&attr);
    kron_thread_attr_set_name(&attr, name);
    kron_thread_attr_set_priority(&attr, priority);
    kron_thread_attr_set_stack_size(&attr, 8192);
    return kron_thread_create(out, &attr, entry, nullptr);
}

}  // namespace pcx
