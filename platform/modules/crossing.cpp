#include "platform/modules/crossing.h"

#include <signal.h>
#include <ucontext.h>

#include <cstddef>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/hw/host_ticks.h"
#include "platform/kernel/host_signals.h"
#include "platform/modules/window.h"

using modules::Side;

namespace {

// Between the handler of a signal and ordinary code, in both directions. No thread is switched
// while it is on its way.
struct {
    Side* side;
    modules::Trap trap;
} passing;

}  // namespace

extern "C" {

// Whose module code runs; null while firmware code does.
[[gnu::visibility("hidden")]] Side* volatile module_side = nullptr;

[[gnu::visibility("hidden")]] std::uint32_t module_enter(Side* side, std::uint32_t function);
[[gnu::visibility("hidden")]] void module_return();
[[gnu::visibility("hidden"), noreturn]] void module_abandon(Side* side);
[[gnu::visibility("hidden")]] void module_call();
[[gnu::visibility("hidden")]] void module_interrupted();
[[gnu::visibility("hidden")]] void module_trapped();
[[gnu::visibility("hidden")]] void module_goes_on();
[[gnu::visibility("hidden")]] void module_return_trap();

[[gnu::visibility("hidden")]] std::uint32_t module_serve(Side* side, std::uint32_t id,
                                                         std::uint32_t p0, std::uint32_t p1,
                                                         std::uint32_t p2) {
    return modules::serve_call(*side, id, p0, p1, p2);
}
[[gnu::visibility("hidden")]] void module_pause(Side* side) { modules::pause_module(*side); }
[[gnu::visibility("hidden")]] void module_stop() {
    auto own = passing;
    modules::serve_trap(*own.side, own.trap);
    if (own.side->fault != nullptr) module_abandon(own.side);
    passing = own;
}

}  // extern "C"

static_assert(offsetof(Side, firmware_sp) == 0 && offsetof(Side, module_sp) == 4);

// Each piece finds `module_side` relative to itself. It is set last on the way into the module and
// cleared first on the way out; an invalid access in between counts as the module's, because only
// its stack can be the reason.
//
// Firmware code finds string instructions and arithmetic as it expects them, whatever the module
// has changed or was in the middle of: threads are switched without that state.
//
// A trap keeps nothing on the module's stack, where a debugger builds its calls. Only the return
// from a signal can set all registers at once, so the way back is one more trap.
//
// A module finds no address of the firmware in a register: stray code would write there.
asm(R"(
.macro usual_arithmetic
    push $0x1F80
    ldmxcsr (%esp)
    add $4, %esp
.endm

.pushsection .text

module_enter:
    push %ebp
    push %ebx
    push %esi
    push %edi
    mov 20(%esp), %eax
    mov 24(%esp), %edx
    call 1f
1:  pop %ecx
    mov %esp, (%eax)
    mov %eax, module_side-1b(%ecx)
    mov 4(%eax), %esp
    xor %eax, %eax
    xor %ebx, %ebx
    xor %ecx, %ecx
    xor %esi, %esi
    xor %edi, %edi
    xor %ebp, %ebp
    jmp *%edx

module_return:
    call 1f
1:  pop %ecx
    mov module_side-1b(%ecx), %edx
    movl $0, module_side-1b(%ecx)
    mov (%edx), %esp
    cld
    fninit
    usual_arithmetic
    pop %edi
    pop %esi
    pop %ebx
    pop %ebp
    ret

module_abandon:
    mov 4(%esp), %edx
    mov (%edx), %esp
    pop %edi
    pop %esi
    pop %ebx
    pop %ebp
    ret

module_call:
    push %ebp
    push %ebx
    push %esi
    push %edi
    call 1f
1:  pop %ecx
    mov 20(%esp), %eax
    mov 24(%esp), %edx
    mov 28(%esp), %esi
    mov 32(%esp), %edi
    mov module_side-1b(%ecx), %ebx
    push %ecx
    stmxcsr (%esp)
    movl $0, module_side-1b(%ecx)
    mov %esp, 4(%ebx)
    mov (%ebx), %esp
    cld
    usual_arithmetic
    and $-16, %esp
    sub $12, %esp
    push %edi
    push %esi
    push %edx
    push %eax
    push %ebx
    call module_serve
    call 2f
2:  pop %ecx
    mov %ebx, module_side-2b(%ecx)
    mov 4(%ebx), %esp
    ldmxcsr (%esp)
    xor %edx, %edx
    pop %ecx
    pop %edi
    pop %esi
    pop %ebx
    pop %ebp
    ret

module_interrupted:
    pushfl
    pushal
    cld
    call 1f
1:  pop %ecx
    mov module_side-1b(%ecx), %ebx
    movl $0, module_side-1b(%ecx)
    mov %esp, 4(%ebx)
    mov (%ebx), %esp
    sub $512, %esp
    and $-16, %esp
    fxsave (%esp)
    mov %esp, %esi
    fninit
    usual_arithmetic
    sub $12, %esp
    push %ebx
    call module_pause
    fxrstor (%esi)
    call 2f
2:  pop %ecx
    mov %ebx, module_side-2b(%ecx)
    mov 4(%ebx), %esp
    popal
    popfl
    ret

module_trapped:
    sub $512, %esp
    and $-16, %esp
    fxsave (%esp)
    fninit
    usual_arithmetic
    call module_stop
    fxrstor (%esp)
    int3
module_goes_on:

module_return_trap:
    int3
    ud2

.popsection
)");

namespace modules {
namespace {

std::uint32_t word(void (*function)()) { return reinterpret_cast<std::uint32_t>(function); }

constexpr int kFaults[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP};
struct sigaction before[NSIG];

void hand_on(int signal, siginfo_t* info, void* context) {
    const struct sigaction& action = before[signal];
    if ((action.sa_flags & SA_SIGINFO) != 0) {
        action.sa_sigaction(signal, info, context);
    } else if (action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN) {
        action.sa_handler(signal);
    } else {
        ::signal(signal, SIG_DFL);  // and the same happens again
    }
}

greg_t* registers_of(void* context) { return static_cast<ucontext_t*>(context)->uc_mcontext.gregs; }

// The signal goes on there, with the firmware's stack and usual flags.
void enter_firmware(const Side& side, greg_t* registers, void (*code)()) {
    constexpr greg_t kNoFlags = 0x202;
    registers[REG_EFL] = kNoFlags;
    registers[REG_ESP] = static_cast<greg_t>(side.firmware_sp);
    registers[REG_EIP] = static_cast<greg_t>(word(code));
}

// As if the module's function had returned.
void leave_module(Side& side, greg_t* registers, const char* what, const void* address) {
    side.fault = what;
    side.fault_address = reinterpret_cast<std::uint32_t>(address);
    side.fault_pc = static_cast<std::uint32_t>(registers[REG_EIP]);
    enter_firmware(side, registers, module_return);
}

bool diverts_traps;

// In the order of `Registers`. The host takes the stack pointer from REG_ESP, not REG_UESP.
constexpr int kHostRegisters[kRegisterCount] = {
    REG_EAX, REG_ECX, REG_EDX, REG_EBX, REG_ESI, REG_EDI, REG_EFL, REG_CS,
    REG_SS,  REG_DS,  REG_ES,  REG_EBP, REG_FS,  REG_ESP, REG_GS,  REG_EIP,
};
constexpr bool is_segment(unsigned index) {
    return (index >= kCs && index <= kEs) || index == kFs || index == kGs;
}

void divert(Side& side, greg_t* registers, const char* name, bool is_jump) {
    passing = {&side, {{}, name, is_jump}};
    for (unsigned i = 0; i < kRegisterCount; ++i) {
        const auto value = static_cast<std::uint32_t>(registers[kHostRegisters[i]]);
        passing.trap.registers[i] = is_segment(i) ? value & UINT16_MAX : value;
    }
    module_side = nullptr;
    enter_firmware(side, registers, module_trapped);
}

void go_on(greg_t* registers) {
    for (unsigned i = 0; i < kRegisterCount; ++i) {
        if (is_segment(i)) continue;
        registers[kHostRegisters[i]] = static_cast<greg_t>(passing.trap.registers[i]);
    }
    module_side = passing.side;
}

void fault(int signal, siginfo_t* info, void* context) {
    greg_t* registers = registers_of(context);
    const auto pc = static_cast<std::uint32_t>(registers[REG_EIP]);
    const bool is_jump = signal == SIGSEGV && reinterpret_cast<std::uint32_t>(info->si_addr) == pc;
    Side* side = module_side;
    if (side == nullptr) {
        signal == SIGTRAP&& pc == word(module_goes_on) ? go_on(registers)
                                                       : hand_on(signal, info, context);
    } else if (diverts_traps && (signal == SIGTRAP || is_jump)) {
        divert(*side, registers, kernel::fault_name(signal), is_jump);
    } else {
        leave_module(*side, registers, kernel::fault_name(signal), info->si_addr);
    }
}

bool is_kind(std::uint32_t address, std::uint32_t size, Page kind) {
    const Window* window = window_at(address);
    return window != nullptr && window->all(address, size, [=](Page page) { return page == kind; });
}

volatile std::uint32_t ticks;

// The host's signal comes for each alarm, too.
void count_tick() {
    static std::uint64_t last;
    const std::uint64_t now = hw::clock_now() / kernel::kCountsPerTick;
    if (std::exchange(last, now) != now) ticks = ticks + 1;
}

// As if the module called the firmware where it stands. Not when it is at the border already.
void interrupt(void* context, bool is_tick) {
    if (is_tick) count_tick();
    Side* side = module_side;
    greg_t* registers = registers_of(context);
    const auto pc = static_cast<std::uint32_t>(registers[REG_EIP]);
    if (side == nullptr || !is_kind(pc, 1, Page::kCode)) return;
    // A step would go on in the firmware's code.
    if ((registers[REG_EFL] & kTrapFlag) != 0) return;

    constexpr std::uint32_t kFrame = 11 * 4;  // the return address, flags and registers
    std::uint32_t sp = static_cast<std::uint32_t>(registers[REG_ESP]);
    if (!is_kind(sp - kFrame, kFrame, Page::kData)) {
        leave_module(*side, registers, "no stack", reinterpret_cast<const void*>(sp));
        return;
    }
    sp -= sizeof pc;
    *reinterpret_cast<std::uint32_t*>(sp) = pc;
    registers[REG_ESP] = static_cast<greg_t>(sp);
    registers[REG_EIP] = static_cast<greg_t>(word(module_interrupted));
}

}  // namespace

std::uint32_t enter_module(Side& side, std::uint32_t function) {
    side.fault = nullptr;
    return module_enter(&side, function);
}

void abandon_module(Side& side) {
    side.fault = "ended";
    module_abandon(&side);
}

std::uint32_t return_address() { return word(module_return); }
std::uint32_t kernel_call_address() { return word(module_call); }

void catch_module_signals() {
    kernel::provide_signal_stack();
    struct sigaction action {};
    action.sa_sigaction = hw::host_handler<fault>;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (const int signal : kFaults) ::sigaction(signal, &action, &before[signal]);
    hw::host_tick_hook(interrupt);
}

std::uint32_t host_ticks() { return ticks; }

void divert_traps() { diverts_traps = true; }

std::uint32_t return_trap_address() { return word(module_return_trap); }

}  // namespace modules
