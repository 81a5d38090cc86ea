/*
 * Runs the I2C driver against a simulated chip with eight registers. Each test starts the device
 * layer with this driver, attaches a client by device id and transfers through the interface, so
 * that results come from the driver's limits or from the chip's answers. Reading a register takes
 * two transfers: a one-byte write that selects it, then a read.
 */
#include "core/buses/i2c/i2c.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/i2c/i2c.h"

namespace {

constexpr std::uint32_t kBus = 0x2000022;
constexpr std::uint32_t kAddress = 18;

// A chip with registers: the first byte of a write selects one.
class Chip : public hw::I2cDevice {
  public:
    std::uint8_t registers[8] = {0, 1, 2, 3, 4, 5, 6, 0x77};

    bool write(std::span<const std::uint8_t> data) override {
        // The driver reports this refusal as kI2cNoAnswer.
        if (data[0] >= sizeof registers) return false;
        selected_ = data[0];
        // A second byte is the new value; further ones are ignored.
        if (data.size() > 1) registers[selected_] = data[1];
        return true;
    }
    bool read(std::span<std::uint8_t> to) override {
        to[0] = registers[selected_];
        return true;
    }

  private:
    std::uint8_t selected_ = 0;
};

int read_register(DalDeviceHandle* bus, std::uint8_t number, std::uint8_t* value) {
    const int result = dal_call(bus, &I2cInterface::write, kAddress, &number, 1);
    // A failed selection is returned as it is, without a read that would give the register
    // selected before.
    return result != 0 ? result : dal_call(bus, &I2cInterface::read, kAddress, value, 1);
}

TEST(I2c, RegistersOfAChip) {
    testing_kernel::run([] {
        testing_dal::start({{nullptr, &i2c_driver}});
        DalDeviceHandle *bus, *other;
        ASSERT_EQ(DalSys_DeviceAttachEx(nullptr, kBus, 0x10000, &bus), 0);
        ASSERT_EQ(DalSys_DeviceAttach(0x20000CB, &other), 0);
        std::uint8_t value = 0;
        // Nothing is attached at the address yet.
        EXPECT_EQ(read_register(bus, 7, &value), kI2cNoAnswer);

        Chip chip;
        hw::i2c_attach(kBus, kAddress, chip);
        EXPECT_EQ(read_register(bus, 7, &value), 0);
        EXPECT_EQ(value, 0x77);
        EXPECT_EQ(read_register(bus, 8, &value), kI2cNoAnswer) << "the chip refuses the number";
        EXPECT_EQ(read_register(other, 7, &value), kI2cNoAnswer) << "another bus";
        const std::uint8_t change[] = {3, 0xEE};
        EXPECT_EQ(dal_call(bus, &I2cInterface::write, kAddress, change, 2), 0);
        EXPECT_EQ(chip.registers[3], 0xEE);
        hw::i2c_detach(kBus, kAddress);
        EXPECT_EQ(read_register(bus, 7, &value), kI2cNoAnswer);
    });
}

TEST(I2c, LimitsOfATransfer) {
    testing_kernel::run([] {
        testing_dal::start({{nullptr, &i2c_driver}});
        Chip chip;
        hw::i2c_attach(kBus, kAddress, chip);
        DalDeviceHandle* bus;
        ASSERT_EQ(DalSys_DeviceAttach(kBus, &bus), 0);
        const std::uint8_t data[100] = {};
        const auto write = [&](std::uint32_t address, std::uint32_t length) {
            return dal_call(bus, &I2cInterface::write, address, data, length);
        };
        // 26 bytes and the address make 27 * 9 = 243 bits, 2430 us of the 2500 allowed.
        EXPECT_EQ(write(kAddress, 26), 0);
        EXPECT_EQ(write(kAddress, 27), kI2cTimeout) << "252 bits at 100 kHz";
        // The first value beyond 7 bits.
        EXPECT_EQ(write(0x80, 1), kDalFailure);
        EXPECT_EQ(write(kAddress, 0), kDalFailure);

        // The timeout keeps its default of 2500 us; 252 bits at 400 kHz need only 630.
        I2cConfig config{.frequency = 400};
        EXPECT_EQ(dal_call(bus, &I2cInterface::configure, &config), 0);
        EXPECT_EQ(write(kAddress, 27), 0);
        config.frequency = 0;
        EXPECT_EQ(dal_call(bus, &I2cInterface::configure, &config), kDalFailure);
    });
}

}  // namespace
