// Deferred service routines: work that an interrupt or a timer hands to a task.
#pragma once

#include <cstdint>

using dsr_t = struct dsr_object*;
using dsr_callback = void (*)(void* context, std::uint32_t payload);

inline constexpr std::uint32_t kDsrInterruptLevel = 0;  // run by the tasks dsr_isr_0 to dsr_isr_3
inline constexpr std::uint32_t kDsrWorkLoop = 1;        // run by the tasks dsr_workloop_0 and _1

// Priority 0 (first) to 2. 1 on success, else 0. An object of another kind than these two is made,
// and its first enqueue is fatal.
int dsr_create(dsr_t* out, dsr_callback callback, void* context, std::uint32_t priority,
               std::uint32_t kind);

// From any thread or interrupt. First in, first out within a priority; an object that still waits
// keeps its place and takes the new payload. One whose callback runs waits until that has returned,
// so no callback runs in two tasks at once. 0 before the framework is up or for no object.
int dsr_enqueue(dsr_t object, std::uint32_t payload);

// Also from the object's own callback. A callback that has not started yet does not start any more;
// one that runs in another task is not waited for.
void dsr_destroy(dsr_t object);

void dsr_init();  // start-up entry `dsr`: starts the tasks

// The parts of `dsr_init`, for a kernel without start-up groups.
void dsr_open();                                  // from now on work is taken
[[noreturn]] void dsr_serve(std::uint32_t kind);  // the body of a task that runs it
