/*
 * Supplies host stacks and starts and ends the contexts that run on them. A context that is
 * switched to for the first time enters begin, which completes the switch and calls its main
 * function. One that ends puts its stack in stack_left, and whoever arrives next gives it back to
 * the spare list, from which stack_take serves first.
 */
#include "platform/kernel/context.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#endif

namespace kernel {

HostStack stack_left;

namespace {

constexpr std::size_t kPage = 4096;

#ifdef __SANITIZE_ADDRESS__
constexpr std::size_t kStackSize = 1024 * 1024;

// What only an abandoned thread refers to is no leak.
void stack_used(const HostStack& stack) {
    __asan_unpoison_memory_region(stack.bottom, stack.size);
    __lsan_register_root_region(stack.bottom, stack.size);
}
void stack_unused(const HostStack& stack) {
    __lsan_unregister_root_region(stack.bottom, stack.size);
}
#else
constexpr std::size_t kStackSize = 256 * 1024;

void stack_used(const HostStack&) {}
void stack_unused(const HostStack&) {}
#endif

std::vector<HostStack>& spare() {
    static auto& all = *new std::vector<HostStack>;
    return all;
}

Context nowhere;  // takes the registers of a thread that has ended

// The library leaves the new stack 8 bytes off the alignment that vector instructions need.
[[gnu::force_align_arg_pointer]] void begin(fiber::transfer_t made) {
    context_arrive(made).main();
    std::abort();  // the library would end the process with status 0
}

}  // namespace

HostStack stack_take(std::size_t wanted) {
    // Rounds up to whole pages: 300,000 bytes become 74 pages, 303,104 bytes. Spare stacks are
    // reused only at exactly the same size.
    const std::size_t size = std::max(kStackSize, (wanted + kPage - 1) / kPage * kPage);
    const auto found = std::find_if(spare().begin(), spare().end(),
                                    [=](const HostStack& stack) { return stack.size == size; });
    HostStack stack{nullptr, size};
    if (found != spare().end()) {
        stack = *found;
        spare().erase(found);
    } else {
        void* memory = ::mmap(nullptr, kGuardSize + size, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
        if (memory == MAP_FAILED) return {};
        ::mprotect(memory, kGuardSize, PROT_NONE);
        // Stacks grow downwards, so the guard lies below the bottom, where an overflow runs into
        // it.
        stack.bottom = static_cast<std::byte*>(memory) + kGuardSize;
    }
    stack_used(stack);
    return stack;
}

void stack_give(HostStack stack) {
    stack_unused(stack);
    spare().push_back(stack);
}

void context_make(Context& context, HostStack stack, void (*main)()) {
    context = {};
    context.main = main;
    context.bounds = stack.bottom;
    context.bounds_size = stack.size;
    // The library wants the upper end of the stack, not its bottom.
    context.where = fiber::make_fcontext(stack.bottom + stack.size, stack.size, begin);
}

void context_leave(HostStack stack, Context& to) {
    // The stack cannot be given back here, because this function still runs on it and the switch
    // record below lies on it.
    stack_left = stack;
    // Null tells the address sanitiser that this context does not come back, so its fake stack is
    // freed.
    context_announce(nullptr, to);
    ContextSwitch made{nowhere, to};
    fiber::jump_fcontext(to.where, &made);
    __builtin_unreachable();
}

}  // namespace kernel
