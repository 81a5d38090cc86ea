// The border between firmware and module code, which run on two stacks of the same thread.
#pragma once

#include <cstdint>

namespace modules {

// One for each thread that runs module code; the assembly knows the offsets.
struct Side {
    std::uint32_t firmware_sp = 0;  // while module code runs
    std::uint32_t module_sp = 0;    // while firmware code runs
    // The invalid access that ended module code.
    const char* fault = nullptr;
    std::uint32_t fault_address = 0;
    std::uint32_t fault_pc = 0;
};

// Jumps to `function` with the module's stack as `side.module_sp` tells: the return address is
// `kReturnAddress()`, the arguments follow. Returns what the function does; after an invalid access
// `side.fault` tells it.
std::uint32_t enter_module(Side& side, std::uint32_t function);
std::uint32_t return_address();

// From firmware code that module code was interrupted by, or has called: the function that was
// entered last ends where it stands, with `side.fault` set.
[[noreturn]] void abandon_module(Side& side);

// What modules get as their kernel call.
std::uint32_t kernel_call_address();

// From now on an invalid access in module code ends it, and the host's tick suspends it.
void catch_module_signals();
std::uint32_t host_ticks();  // that have come since

// ---- By the manager, called from the border in the module's thread

std::uint32_t serve_call(Side& side, std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                         std::uint32_t p2);
// The host's tick interrupted module code.
void pause_module(Side& side);

}  // namespace modules
