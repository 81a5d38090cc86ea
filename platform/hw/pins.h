// The chip's pins: their registers, and the wires on the board.
#pragma once

#include <cstdint>

namespace hw {

inline constexpr std::uint32_t kPinCount = 80;

// ---- Registers, as offsets in the block. Its first page belongs to the modem's interrupt.

inline constexpr std::uint32_t kPinBlock = 0x01000000;

constexpr std::uint32_t pin_registers(std::uint32_t pin) { return 0x1000 + 0x10 * pin; }
enum PinWord : std::uint32_t {
    kPinSetting = 0x0,
    kPinLevel = 0x4,
    kPinInterrupt = 0x8,
    kPinStatus = 0xC,  // reads 1 while the interrupt is pending; write `kPinClear` or `kPinRaise`
};

// In `kPinSetting`. The pin is driven only as an output of function 0.
inline constexpr std::uint32_t kPinFunctionMask = 0xF;
inline constexpr std::uint32_t kPinIsOutput = 1 << 4;
inline constexpr unsigned kPinPullShift = 5;      // 2 bits: none, down, keep the level, up
inline constexpr unsigned kPinStrengthShift = 7;  // 4 bits
// In `kPinLevel`.
inline constexpr std::uint32_t kPinIsHigh = 1 << 0;  // read only
inline constexpr std::uint32_t kPinDrivesHigh = 1 << 1;
// In `kPinInterrupt`. An edge is remembered also while the interrupt is not enabled.
inline constexpr std::uint32_t kPinTriggerMask = 0x7;  // high, low, rising, falling, both edges
inline constexpr std::uint32_t kPinInterruptEnabled = 1 << 3;
inline constexpr unsigned kPinRouteShift = 4;  // 4 bits: the processor, or `kPinRouteDirect` + line
inline constexpr std::uint32_t kPinRouteDirect = 8;
// For `kPinStatus`.
inline constexpr std::uint32_t kPinClear = 0;
inline constexpr std::uint32_t kPinRaise = 1;

// Three words with a bit for each pin that holds the summary line up.
inline constexpr std::uint32_t kPinSummary = 0x1800;

inline constexpr std::uint32_t kApplicationProcessor = 4;
inline constexpr unsigned kPinSummaryLine = 240;
inline constexpr unsigned kPinDirectLine = 241;  // the first of them
inline constexpr unsigned kPinDirectLines = 8;

// ---- The board. Of `pin_hold` and `pin_wire` the later one counts; an output wins over both.

enum class PinHold { kOpen, kLow, kHigh };  // an open pin follows its pull, and is low without one
void pin_hold(std::uint32_t pin, PinHold hold);
void pin_wire(std::uint32_t from, std::uint32_t to);  // `to` is open while `from` is no output
void pin_watch(std::uint32_t pin);                    // each change is a line in the log
bool pin_is_high(std::uint32_t pin);

}  // namespace hw
