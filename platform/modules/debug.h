// What a debugger needs of the module manager: stops, steps, and the modules' memory. One thread of
// all modules is stopped at a time.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "platform/modules/modules.h"

namespace modules {

// Frame pointer, stack pointer and program counter have the numbers that they have on the target.
// clang-format off
enum Register : unsigned {
    kEax, kEcx, kEdx, kEbx, kEsi, kEdi, kFlags, kCs, kSs, kDs, kEs,
    kFramePointer, kFs, kStackPointer, kGs, kProgramCounter,
    kRegisterCount,
};
// clang-format on
using Registers = std::array<std::uint32_t, kRegisterCount>;

inline constexpr std::uint8_t kBreakpointByte = 0xCC;

struct Debugger {
    // For a module that wants to stop at its entry, before its threads run.
    void (*starts)(const Instance& instance);
    // A trap elsewhere is a fault. Where no code is, the jump to the address is the hit.
    bool (*is_breakpoint)(std::uint32_t address);
    // In the thread, which then waits for `resume`. Its program counter is at the breakpoint, or
    // behind the step. Another thread that meets a breakpoint meanwhile meets it again afterwards.
    void (*stopped)(const Registers& registers);
};
void set_debugger(const Debugger& debugger);  // once; without one, every trap is a fault

// ---- The stop

bool is_stopped();  // no longer when the thread's module has ended
bool stopped_in_start_thread();
// The other threads of its module run no module code either, until `resume`.
void hold_other_threads();
// Segment registers stay as they are. A program counter outside the module's code, a stack that is
// not its own, or flags that no arithmetic sets end the thread. A step is one instruction, and a
// whole kernel call; one that returns into the firmware does not stop.
void resume(const Registers& registers, bool steps);
void forget_step();  // one whose kernel call still waits

// ---- Modules that run

const Instance* instance_at(std::uint32_t record);  // null: that is no loaded module's
std::uint32_t module_at(std::uint32_t address);     // whose memory it is; 0: nobody's
std::uint32_t entry_of(const Instance& instance);

// False, and nothing is copied, unless all of it is one module's. Code can be written, too.
[[nodiscard]] bool peek(std::uint32_t address, std::span<std::uint8_t> bytes);
[[nodiscard]] bool poke(std::uint32_t address, std::span<const std::uint8_t> bytes);

}  // namespace modules
