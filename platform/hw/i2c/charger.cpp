/*
 * Models the chip as 256 bytes and the number of the register named last. One static device is put
 * on the bus or taken off it, and keeps its values meanwhile; `charger_register` reaches them
 * without the bus.
 */
#include "platform/hw/i2c/charger.h"

#include <algorithm>

#include "platform/hw/i2c/i2c.h"

namespace hw {
namespace {

constexpr std::uint32_t kBus = 0x2000022;
constexpr std::uint32_t kAddress = 18;

struct Charger final : I2cDevice {
    bool write(std::span<const std::uint8_t> data) override {
        // Refused before anything changes, so `named` keeps its last accepted value.
        if (data.empty() || data.size() > 2 || !charger_has_register(data[0])) return false;
        named = data[0];
        if (data.size() == 2) registers[named] = data[1];
        return true;
    }
    bool read(std::span<std::uint8_t> to) override {
        // A longer read repeats the same register.
        std::ranges::fill(to, registers[named]);
        return true;
    }

    std::uint8_t registers[256] = {};
    std::uint8_t named = 0;
} charger;

}  // namespace

void charger_fit(bool is_there) {
    if (is_there) return i2c_attach(kBus, kAddress, charger);
    i2c_detach(kBus, kAddress);
}

std::uint8_t& charger_register(std::uint8_t number) { return charger.registers[number]; }

}  // namespace hw
