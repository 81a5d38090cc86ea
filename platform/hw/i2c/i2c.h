// The I2C buses, named by the ids of their controllers. Nobody answers on them until a device model
// is attached.
#pragma once

#include <cstdint>
#include <span>

namespace hw {

class I2cDevice {
  public:
    // False: a byte is not acknowledged.
    virtual bool write(std::span<const std::uint8_t> data) = 0;
    virtual bool read(std::span<std::uint8_t> to) = 0;

  protected:
    ~I2cDevice() = default;
};

// Addresses have 7 bits.
void i2c_attach(std::uint32_t bus, std::uint32_t address, I2cDevice& device);
void i2c_detach(std::uint32_t bus, std::uint32_t address);

// False: nobody answers at that address, or not to every byte.
bool i2c_write(std::uint32_t bus, std::uint32_t address, std::span<const std::uint8_t> data);
bool i2c_read(std::uint32_t bus, std::uint32_t address, std::span<std::uint8_t> to);

}  // namespace hw
