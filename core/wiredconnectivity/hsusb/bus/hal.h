// The controller's wrapper registers, and the table of operations on them. Callers hold the giant
// lock, and see to it that the controller is awake.
#pragma once

#include <cstdint>

namespace hsu::hal {

inline constexpr std::uint32_t kCores = 3;  // only the first has registers

enum class Result : std::uint8_t { kOk, kNotSupported, kNoSuchPort, kWrongPort, kTimeOut };

// The slots that have a meaning in this system.
enum Slot : std::uint32_t {
    kUlpiRead = 2,   // (port, register): its value
    kUlpiWrite = 3,  // (port, register, value)
    kGetBypass = 20,
    kSetBypass = 21,
    kSetBamDisabled = 43,
};

void init();  // again it changes nothing
std::uint32_t revision();

// Slots 1 to 112. An operation that fails answers 0.
std::uint32_t call(std::uint32_t slot, std::uint32_t core, std::uint32_t a = 0, std::uint32_t b = 0,
                   std::uint32_t c = 0);
Result result(std::uint32_t core);  // of the last call

// ---- By offset in the core's window. Changes are atomic against interrupts.

std::uint32_t read(std::uint32_t core, std::uint32_t offset, std::uint32_t bytes = 4);
void write(std::uint32_t core, std::uint32_t offset, std::uint32_t value, std::uint32_t bytes = 4);
std::uint32_t test(std::uint32_t core, std::uint32_t offset, std::uint32_t mask);
void set_bits(std::uint32_t core, std::uint32_t offset, std::uint32_t mask);
void clear_bits(std::uint32_t core, std::uint32_t offset, std::uint32_t mask);
void write_field(std::uint32_t core, std::uint32_t offset, std::uint32_t mask, std::uint32_t value);

}  // namespace hsu::hal
