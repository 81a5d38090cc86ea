// The clock controller. Sources (the crystal, PLLs) feed roots, which divide them; behind each root
// are the clocks of the devices.
//
// The blocks of registers and the words in them, one for each:
//
//     clock_source(n)      source n, 1 to 22; 14 to 17 are inputs from outside
//     clock_root(n)        root n, 1 to 31
//     clock_branch(n, i)   clock i behind the root n, 0 to 14
//     power_domain(n)      supply of a group of devices
//
// A clock is on when it is enabled and its root has a source that runs.
#pragma once

#include <cstdint>

namespace hw {

inline constexpr std::uint32_t kClockController = 0x01800000;
inline constexpr std::uint32_t kClockControllerSize = 0x80000;

// ---- Sources

inline constexpr std::uint32_t kClockSources = 23;
constexpr std::uint32_t clock_source(unsigned source) {
    return kClockController + 0x20000 + 0x1000 * source;
}
enum ClockSourceWord : std::uint32_t {
    kSourceControl = 0x00,  // bit 0: on; bit 31: it runs
    kSourceL = 0x04,        // frequency = parent / pre * (L + M / N + fraction / 2^40) / post
    kSourceM = 0x08,
    kSourceN = 0x0C,         // 0: no M / N
    kSourceFraction = 0x10,  // its lower 32 bits; the upper 8 in the next word
    kSourceDividers = 0x18,  // bits 0 to 7 pre, 8 to 15 post, 16 to 23 the parent's number
    kSourceOutputs = 0x1C,   // bits 0 to 2: its outputs; bit 31: all of them
    kSourceUpdate = 0x20,    // any value: a running PLL moves to what the words above say
};
// Bit n: source n is on, whatever its own word says. Other processors have such words too.
inline constexpr std::uint32_t kSourceVotes = kClockController + 0x45000;

// ---- Roots and clocks

constexpr std::uint32_t clock_block(unsigned block) { return kClockController + 0x1000 * block; }
constexpr std::uint32_t clock_branch(unsigned block, unsigned clock) {
    return clock_block(block) + 0x04 + 4 * clock;
}
constexpr std::uint32_t clock_root(unsigned block) { return clock_block(block) + 0x40; }

// The first word of a block: bit i holds the devices behind clock i in reset. The word of a clock:
inline constexpr std::uint32_t kBranchEnable = 1 << 0;
inline constexpr std::uint32_t kBranchConfiguration = 0xF << 4;
inline constexpr std::uint32_t kBranchDivider = 0xF << 8;  // minus 1
inline constexpr std::uint32_t kBranchInvert = 1 << 12;
inline constexpr std::uint32_t kBranchOff = 1u << 31;  // status
enum ClockRootWord : std::uint32_t {
    kRootCommand = 0x0,        // bit 0: take the words below; bit 31: no clock of it runs
    kRootConfiguration = 0x4,  // bits 0 to 4 the divider, 8 to 12 the source (0: 1), 13: use M / N
    kRootM = 0x8,
    kRootN = 0xC,
    kRootD = 0x10,  // twice the length of the high phase
};
// Dividers of a root are (value + 1) / 2; 0 is 1.

// Clocks that other processors need too have a bit here, which is the only way to enable them.
inline constexpr std::uint32_t kClockVotes = kClockController + 0x45004;
struct VotedClock {
    unsigned bit, block, clock;
};
inline constexpr unsigned kBusBlock = 0x13;  // clocks of the bus between the devices
inline constexpr VotedClock kVotedClocks[] = {
    {0, kBusBlock, 3}, {1, kBusBlock, 4}, {2, 3, 0}, {8, kBusBlock, 0}};

// ---- Power domains: bit 0: on; bit 31: it has power

constexpr std::uint32_t power_domain(unsigned domain) {
    return kClockController + 0x40000 + 0x10 * domain;
}

// ---- Measuring. The counter counts a clock during some periods of the 19.2 MHz reference.

inline constexpr std::uint32_t kMeasureInput = kClockController + 0x74000;
inline constexpr std::uint32_t kMeasureProcessor = kClockController + 0x74004;  // input behind it
inline constexpr std::uint32_t kMeasureControl =
    kClockController + 0x74008;                                              // periods; bit 20 runs
inline constexpr std::uint32_t kMeasureStatus = kClockController + 0x7400C;  // count; bit 25: done
constexpr std::uint32_t measure_input(unsigned block, unsigned clock) { return block << 4 | clock; }
// The clocks of the processor's block are behind a multiplexer of their own, which is this input.
inline constexpr unsigned kProcessorBlock = 1;
inline constexpr std::uint32_t kProcessorInput = 0x1FF;

// ---- For tests

// What the source, root or clock with that register does, whatever it is told.
enum class ClockFault { kNone, kStaysOff, kStaysOn };
void clock_fault(std::uint32_t address, ClockFault fault);
// Called after every write to the controller; null: no longer.
void clock_watch(void (*written)(std::uint32_t address));

}  // namespace hw
