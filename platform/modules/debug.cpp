#include "platform/modules/debug.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/log/log.h"
#include "platform/modules/module.h"

namespace modules {
namespace {

constexpr std::uint32_t kArithmeticFlags = 0xCD5;  // and the direction
constexpr std::uint32_t kResumeFlag = 0x10000;     // the host's, after a fault

struct {
    Debugger debugger;
    const Thread* stopped;
    const Module* held;
    // How it goes on; a thread that has been resumed takes them before another one can stop.
    bool is_resumed, steps;
    Registers registers;
    const Thread* stepping;  // until its step ends, or another thread stops
    bool has_trap_flag;      // the next trap is the end of its instruction
} g;

void end_stop() {
    g.stopped = nullptr;
    g.held = nullptr;
    g.is_resumed = false;
    unpark_all();
}

template <typename Condition>
void wait_while(Thread& thread, Condition holds) {
    const kernel::InterruptLock masked;
    while (holds() && !thread.ends) park(thread);
}

bool is_code(const Thread& thread, std::uint32_t address) {
    return may_access(thread.module, address, 1, Access::kExecute);
}

void fail(Thread& thread, const char* what, std::uint32_t address, std::uint32_t pc) {
    thread.fault = what;
    thread.fault_address = address;
    thread.fault_pc = pc;
}

// The call returns to a trap of the firmware's, which only this thread meets.
void step_over_call(Thread& thread, const Registers& registers) {
    const std::uint32_t sp = registers[kStackPointer];
    if (!may_access(thread.module, sp, sizeof sp, Access::kWrite)) return;
    auto& way_back = *reinterpret_cast<std::uint32_t*>(sp);
    if (!is_code(thread, way_back)) return;
    thread.stepped_call = std::exchange(way_back, return_trap_address());
}

enum class Reason { kNone, kFault, kBreakpoint, kStep };

// Leaves the program counter where the thread goes on.
Reason reason_for(Thread& thread, Trap& trap) {
    std::uint32_t& pc = trap.registers[kProgramCounter];
    const bool steps = std::exchange(g.has_trap_flag, false) && g.stepping == &thread;
    if (trap.is_jump) return g.debugger.is_breakpoint(pc) ? Reason::kBreakpoint : Reason::kFault;
    if (steps) {
        if (pc == kernel_call_address()) step_over_call(thread, trap.registers);
        return is_code(thread, pc) ? Reason::kStep : Reason::kNone;
    }
    if (pc - 1 == return_trap_address() && thread.stepped_call != 0) {
        pc = std::exchange(thread.stepped_call, 0);
        return g.stepping == &thread ? Reason::kStep : Reason::kNone;
    }
    if (!g.debugger.is_breakpoint(pc - 1)) return Reason::kFault;
    --pc;
    return Reason::kBreakpoint;
}

void take_registers(Thread& thread, Registers& registers) {
    const std::uint32_t pc = g.registers[kProgramCounter], sp = g.registers[kStackPointer];
    if (!is_code(thread, pc)) return fail(thread, "no code", pc, pc);
    if (!may_access(thread.module, sp - sizeof sp, sizeof sp, Access::kWrite)) {
        return fail(thread, "no stack", sp, pc);
    }
    if (((g.registers[kFlags] ^ registers[kFlags]) & ~kArithmeticFlags) != 0) {
        return fail(thread, "odd flags", g.registers[kFlags], pc);
    }
    registers = g.registers;
}

void stop(Thread& thread, Registers& registers) {
    g.stopped = &thread;
    g.stepping = nullptr;
    g.debugger.stopped(registers);
    wait_while(thread, [] { return !g.is_resumed; });
    if (!thread.ends) take_registers(thread, registers);
    if (g.steps) g.stepping = &thread;
    end_stop();
}

Module* running_at(std::uint32_t address, std::uint32_t size) {
    for (const auto& module : all_modules()) {
        if (module->state != Module::State::kRunning) continue;
        if (may_access(*module, address, size, Access::kRead)) return module.get();
    }
    return nullptr;
}

}  // namespace

void set_debugger(const Debugger& debugger) {
    g.debugger = debugger;
    divert_traps();
}

void tell_debugger(Module& module) {
    if (g.debugger.starts == nullptr) return;
    log_line("module %s: its instance record is at 0x%08x", module.file_name.c_str(),
             reinterpret_cast<std::uint32_t>(module.instance));
    if ((module.settings.flags & kStopsAtEntry) != 0) g.debugger.starts(*module.instance);
}

void serve_trap(Side& side, Trap& trap) {
    auto& thread = static_cast<Thread&>(side);
    Registers& registers = trap.registers;
    registers[kFlags] &= ~(kTrapFlag | kResumeFlag);
    const Reason reason = reason_for(thread, trap);
    if (reason == Reason::kNone) return;
    if (reason == Reason::kFault) {
        return fail(thread, trap.name, registers[kProgramCounter], registers[kProgramCounter]);
    }

    const kernel::Posture posture = kernel::interrupts(kernel::Posture::kOpen);
    if (g.stopped == nullptr) {
        stop(thread, registers);
    } else {
        wait_while(thread, [] { return g.stopped != nullptr; });
    }
    kernel::interrupts(posture);
    wait_while_held(thread);
    if (thread.ends) thread.fault = "ended";
    if (g.stepping != &thread || thread.fault != nullptr) return;
    g.has_trap_flag = true;
    registers[kFlags] |= kTrapFlag;
}

void wait_while_held(Thread& thread) {
    if (g.held == &thread.module) wait_while(thread, [&] { return g.held == &thread.module; });
}

void forget_stop(const Thread& thread) {
    if (g.stepping == &thread) g.stepping = nullptr;
    if (g.stopped == &thread) end_stop();
}

bool is_stopped() { return g.stopped != nullptr && !g.is_resumed && !g.stopped->ends; }

bool stopped_in_start_thread() {
    return is_stopped() && g.stopped == g.stopped->module.start_thread.get();
}

void hold_other_threads() {
    if (is_stopped()) g.held = &g.stopped->module;
}

void resume(const Registers& registers, bool steps) {
    if (g.stopped == nullptr) return;
    if (has_ended(*g.stopped)) return end_stop();
    g.registers = registers;
    g.steps = steps;
    g.is_resumed = true;
    unpark_all();
}

void forget_step() { g.stepping = nullptr; }

const Instance* instance_at(std::uint32_t record) {
    for (const auto& module : all_modules()) {
        if (reinterpret_cast<std::uint32_t>(module->instance) == record) return module->instance;
    }
    return nullptr;
}

std::uint32_t module_at(std::uint32_t address) {
    const Module* module = running_at(address, 1);
    return module != nullptr ? module->id : 0;
}

std::uint32_t entry_of(const Instance& instance) {
    const Module* module = find_module(instance.id);
    return module != nullptr ? instance.memory + module->object.entry : 0;
}

bool peek(std::uint32_t address, std::span<std::uint8_t> bytes) {
    if (running_at(address, bytes.size()) == nullptr) return false;
    std::memcpy(bytes.data(), reinterpret_cast<const void*>(address), bytes.size());
    return true;
}

bool poke(std::uint32_t address, std::span<const std::uint8_t> bytes) {
    const Module* module = running_at(address, bytes.size());
    if (module == nullptr) return false;
    while (!bytes.empty()) {
        const std::uint32_t offset = address % Window::kPageSize, page = address - offset;
        const std::size_t count = std::min(bytes.size(), Window::kPageSize - offset);
        const Page kind = module->window->page(page);
        module->window->protect(page, Window::kPageSize, Page::kData);
        std::memcpy(reinterpret_cast<void*>(address), bytes.data(), count);
        module->window->protect(page, Window::kPageSize, kind);
        address += count;
        bytes = bytes.subspan(count);
    }
    return true;
}

}  // namespace modules
