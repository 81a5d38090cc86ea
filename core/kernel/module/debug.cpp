#include "core/kernel/module/debug.h"

modules::Registers kron_module_registers;

namespace {

std::uint32_t g_stop_address;
void (*g_stopped)();

void kron_module_breakpoint_trap(const modules::Registers& registers) {
    kron_module_registers = registers;
    g_stop_address = registers[modules::kProgramCounter];
    g_stopped();
}

}  // namespace

kron_debug_state kron_module_debug_state() {
    return modules::is_stopped() ? kKronDebugStopped : kKronDebugRunning;
}

std::uint32_t kron_module_stop_address() { return g_stop_address; }

void kron_module_set_debugger(const kron_module_debugger& debugger) {
    g_stopped = debugger.stopped;
    modules::set_debugger(
        {debugger.check_module, debugger.is_breakpoint, kron_module_breakpoint_trap});
}

void kron_module_suspend_threads() {
    if (!modules::stopped_in_start_thread()) modules::hold_other_threads();
}

void kron_module_thread_hooks(bool steps) { modules::resume(kron_module_registers, steps); }
