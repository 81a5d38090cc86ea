// The border between firmware and module code, which run on two stacks of the same thread.
#pragma once

#include <cstdint>

#include "platform/modules/debug.h"

namespace modules {

// One for each thread that runs module code; the assembly knows the offsets.
struct Side {
    std::uint32_t firmware_sp = 0;  // while module code runs
    std::uint32_t module_sp = 0;    // while firmware code runs
    // The invalid access that ended module code.
    const char* fault = nullptr;
    std::uint32_t fault_address = 0;
    std::uint32_t fault_pc = 0;
    std::uint32_t stepped_call = 0;  // where a kernel call returns to that a step has led into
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

// From now on a trap in module code, and a jump to what is no code, goes to `serve_trap`.
void divert_traps();

struct Trap {
    Registers registers;  // behind a trap instruction, the program counter has passed it
    const char* name;     // as a fault
    bool is_jump;
};
inline constexpr std::uint32_t kTrapFlag = 0x100;  // of the flags: a trap after each instruction

// A trap instruction of the firmware's that module code may return to, and then has passed.
std::uint32_t return_trap_address();

// ---- By the manager, called from the border in the module's thread

std::uint32_t serve_call(Side& side, std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                         std::uint32_t p2);
// The host's tick interrupted module code.
void pause_module(Side& side);
// Module code goes on with the registers that this leaves in `trap`, unless it sets `side.fault`.
void serve_trap(Side& side, Trap& trap);

}  // namespace modules
