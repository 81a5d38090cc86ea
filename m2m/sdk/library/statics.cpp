// Objects that are static in a function, when several tasks want them first.
#include <cstdint>

#include "platform/kernel/kernel.h"

namespace {

// As the compiler knows it: it asks only while `is_made` is 0.
struct Guard {
    volatile std::uint8_t is_made;
    std::uint8_t is_taken;
};

}  // namespace

// Whether the caller is to make it.
extern "C" int __cxa_guard_acquire(Guard* guard) {
    const kernel::InterruptLock masked;
    while (guard->is_taken) kernel::thread_sleep(1);
    if (guard->is_made) return 0;
    guard->is_taken = 1;
    return 1;
}

extern "C" void __cxa_guard_release(Guard* guard) {
    guard->is_made = 1;
    guard->is_taken = 0;
}

// An exception came out of it, in a module that brings what these need: the next task tries again.
extern "C" void __cxa_guard_abort(Guard* guard) { guard->is_taken = 0; }
