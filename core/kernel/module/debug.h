// The kernel's side of the module debugger: the stopped thread, and its registers.
#pragma once

#include <cstdint>

#include "platform/modules/debug.h"

enum kron_debug_state : std::uint32_t { kKronDebugStopped = 2, kKronDebugRunning = 3 };
kron_debug_state kron_module_debug_state();

// Filled at each stop. The thread goes on with what stands here then.
extern modules::Registers kron_module_registers;
std::uint32_t kron_module_stop_address();

struct kron_module_debugger {
    void (*check_module)(const modules::Instance& instance);  // it wants to stop at its entry
    bool (*is_breakpoint)(std::uint32_t address);
    void (*stopped)();  // in the stopped thread
};
void kron_module_set_debugger(const kron_module_debugger& debugger);  // once

// A stop in the start thread leaves the module's other threads running; any other stops them all.
void kron_module_suspend_threads();
// Lets them run again; the stopped one for one instruction only, if it `steps`.
void kron_module_thread_hooks(bool steps);
