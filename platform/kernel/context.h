// Host stacks and the switch between them.
#pragma once

#include <boost/context/detail/fcontext.hpp>
#include <cstddef>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace kernel {

namespace fiber = boost::context::detail;

// Larger than the stack that the firmware reserves, with a guard below it that faults.
inline constexpr std::size_t kGuardSize = 16 * 4096;

struct HostStack {
    std::byte* bottom = nullptr;
    std::size_t size = 0;

    explicit operator bool() const { return bottom != nullptr; }
};

// Empty when the host has no memory. Given back stacks are used again.
HostStack stack_take(std::size_t wanted);
void stack_give(HostStack stack);

struct Context {
    void* where = nullptr;  // its saved registers while another context runs
    void (*main)() = nullptr;
    // What the address sanitiser needs to follow a switch.
    void* fake_stack = nullptr;
    const void* bounds = nullptr;
    std::size_t bounds_size = 0;
};

// `main` runs when the context is first switched to, and never returns.
void context_make(Context& context, HostStack stack, void (*main)());

// Never returns: `stack`, on which the caller runs, is given back as soon as it is left.
[[noreturn]] void context_leave(HostStack stack, Context& to);

// What follows is inline because every return after a switch is one that the processor guesses
// wrong: the fewer, the better.

// Lies on the stack that is left, which stays as it is until somebody has arrived.
struct ContextSwitch {
    Context& from;
    Context& to;
};
extern HostStack stack_left;  // by a thread that has ended

#ifdef __SANITIZE_ADDRESS__
inline void context_announce(void** fake_stack, const Context& to) {
    __sanitizer_start_switch_fiber(fake_stack, to.bounds, to.bounds_size);
}
inline void context_arrived(void* fake_stack, Context& from) {
    __sanitizer_finish_switch_fiber(fake_stack, &from.bounds, &from.bounds_size);
}
#else
inline void context_announce(void**, const Context&) {}
inline void context_arrived(void*, Context&) {}
#endif

inline Context& context_arrive(fiber::transfer_t transfer) {
    const ContextSwitch& made = *static_cast<ContextSwitch*>(transfer.data);
    Context& here = made.to;
    made.from.where = transfer.fctx;
    context_arrived(here.fake_stack, made.from);
    if (stack_left) {
        stack_give(stack_left);
        stack_left = {};
    }
    return here;
}

// Returns when something switches back.
inline void context_switch(Context& from, Context& to) {
    context_announce(&from.fake_stack, to);
    ContextSwitch made{from, to};
    context_arrive(fiber::jump_fcontext(to.where, &made));
}

}  // namespace kernel
