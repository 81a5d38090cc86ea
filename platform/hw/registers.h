// Registers are numbers for these functions, never pointers.
#pragma once

#include <cstdint>

namespace hw {

std::uint32_t read32(std::uint32_t address);
void write32(std::uint32_t address, std::uint32_t value);
std::uint8_t read8(std::uint32_t address);
void write8(std::uint32_t address, std::uint8_t value);

// A device model claims an address range for the life of the process. An address that nobody
// claims behaves as plain memory and says so once in the log. A range that overlaps this process's
// own memory ends the start with a message.
class Device {
  public:
    virtual std::uint32_t read(std::uint32_t offset) = 0;  // 32-bit words, offset a multiple of 4
    virtual void write(std::uint32_t offset, std::uint32_t value) = 0;

  protected:
    ~Device() = default;
};
void claim(std::uint32_t address, std::uint32_t size, Device& device);

}  // namespace hw
