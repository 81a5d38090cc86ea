/*
 * Turns host signals for faults into a call of the firmware's handler. The signal handler records
 * the fault and rewrites the saved registers, so that its return resumes the thread in
 * enter_handler on a separate stack. A further fault from then on is logged and resets the device.
 */
#include <signal.h>
#include <ucontext.h>

#include <cstddef>
#include <cstdlib>

#include "platform/hw/reset.h"
#include "platform/kernel/host_signals.h"
#include "platform/kernel/scheduler.h"
#include "platform/log/log.h"

namespace kernel {
namespace {

constexpr std::size_t kSignalStackSize = 64 * 1024;
constexpr std::size_t kFatalStackSize = 256 * 1024;

void (*handler)(const Fault& fault);
// Static because the signal handler's frame is gone when enter_handler reads it. A second fault
// overwrites the first, so the log line there tells of the second.
Fault fault;
HostStack fatal_stack;
bool faulted;

bool is_guard(std::uint32_t address) {
    if (scheduler.running == nullptr) return false;
    const auto bottom = reinterpret_cast<std::uint32_t>(scheduler.running->stack.bottom);
    // With the bottom at 0x10010000, the guard reaches from 0x10000000 to 0x1000FFFF.
    return address < bottom && address >= bottom - kGuardSize;
}

// Runs in the place of the thread, on a stack that is known to be sound.
[[noreturn, gnu::force_align_arg_pointer]] void enter_handler() {
    if (faulted) {
        log_line("%s at 0x%08x, pc 0x%08x, while a fault was handled", fault.what, fault.address,
                 fault.pc);
        hw::reset(hw::ResetReason::kWatchdog);
    }
    faulted = true;
    handler(fault);
    // If the handler returns, this raises SIGABRT, which is caught like the others. As faulted is
    // already set, it ends in the reset above.
    std::abort();
}

// The host's signal ends at once: the handler is firmware, which does not run in signals.
void caught(int signal, siginfo_t* info, void* context) {
    greg_t* registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
    const auto value = [=](int index) { return static_cast<std::uint32_t>(registers[index]); };
    // An abort carries no address: that field is filled in only for faults of the processor.
    const auto address = signal == SIGABRT ? 0 : reinterpret_cast<std::uint32_t>(info->si_addr);
    fault = {
        .what = is_guard(address) ? "stack overflow" : fault_name(signal),
        .address = address,
        .pc = value(REG_EIP),
        .sp = value(REG_ESP),
        .registers = {value(REG_EAX), value(REG_EBX), value(REG_ECX), value(REG_EDX),
                      value(REG_ESI), value(REG_EDI), value(REG_EBP), value(REG_EFL)},
    };
    registers[REG_EIP] = reinterpret_cast<greg_t>(enter_handler);
    // Starts at the top each time. A second fault thus overwrites the first handler's frames,
    // which are not returned to.
    registers[REG_ESP] = reinterpret_cast<greg_t>(fatal_stack.bottom + fatal_stack.size - 64);
}

}  // namespace

void provide_signal_stack() {
    stack_t stack{};
    ::sigaltstack(nullptr, &stack);
    // The flag means that no signal stack is set; one that somebody else provided is kept.
    if (!(stack.ss_flags & SS_DISABLE)) return;
    static std::byte memory[kSignalStackSize];
    stack = {.ss_sp = memory, .ss_flags = 0, .ss_size = sizeof memory};
    ::sigaltstack(&stack, nullptr);
}

const char* fault_name(int signal) {
    switch (signal) {
        case SIGBUS:
            return "bus error";
        case SIGFPE:
            return "arithmetic fault";
        case SIGILL:
            return "invalid instruction";
        case SIGTRAP:
            return "breakpoint";
        case SIGABRT:
            return "abort";
        default:
            return "invalid access";
    }
}

void fault_handler(void (*wanted)(const Fault& fault)) {
    handler = wanted;
    // The stack is taken once; later calls replace the handler and keep it.
    if (!fatal_stack) fatal_stack = stack_take(kFatalStackSize);
    provide_signal_stack();

    struct sigaction action {};
    action.sa_sigaction = caught;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) {
        ::sigaction(signal, &action, nullptr);
    }
}

}  // namespace kernel
