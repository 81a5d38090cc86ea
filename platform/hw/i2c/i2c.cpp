/*
 * Passes each transfer to the device attached at that bus and address, or fails it when there is
 * none. The map holds plain pointers and owns nothing, so a device must live until it is detached.
 */
#include "platform/hw/i2c/i2c.h"

#include <map>
#include <utility>

namespace hw {
namespace {

std::map<std::pair<std::uint32_t, std::uint32_t>, I2cDevice*> devices;  // by bus and address

I2cDevice* find(std::uint32_t bus, std::uint32_t address) {
    const auto found = devices.find({bus, address});
    return found == devices.end() ? nullptr : found->second;
}

}  // namespace

// A second device at the same address replaces the first.
void i2c_attach(std::uint32_t bus, std::uint32_t address, I2cDevice& device) {
    devices[{bus, address}] = &device;
}
// Does nothing for an address that is free.
void i2c_detach(std::uint32_t bus, std::uint32_t address) { devices.erase({bus, address}); }

bool i2c_write(std::uint32_t bus, std::uint32_t address, std::span<const std::uint8_t> data) {
    I2cDevice* device = find(bus, address);
    return device != nullptr && device->write(data);
}

bool i2c_read(std::uint32_t bus, std::uint32_t address, std::span<std::uint8_t> to) {
    I2cDevice* device = find(bus, address);
    return device != nullptr && device->read(to);
}

}  // namespace hw
