/*
 * Checks the SPI calls inside the test kernel: data that loops back or meets an attached device,
 * counted power, descriptors in a row, and arguments that are refused. Each test opens its bus and
 * powers it before a transfer is expected to work; a chip select without a device gives back the
 * bytes sent. The last test also goes through the request handler, where the memory and the votes
 * of a module are checked.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "core/buses/spi/dxi_spi.h"
#include "core/kernel/testing.h"
#include "platform/hw/spi/spi.h"

namespace {

dxi_spim_config at_chip(std::uint8_t chip_select) {
    // The braces clear the settings that are not named. The frequency has to be set, since a
    // transfer at 0 Hz is refused.
    dxi_spim_config config{};
    config.chip_select = chip_select;
    config.frequency = 960'000;
    return config;
}

int transfer(dxi_spim_handle bus, const dxi_spim_config& config, const char* send, char* receive,
             std::uint32_t length) {
    const dxi_spim_descriptor descriptor = {send, receive, length};
    return dxi_SPIM_Full_Duplex(bus, &config, &descriptor, 1, nullptr, nullptr);
}

// Answers with the complement of each byte.
class Inverter : public hw::SpiDevice {
  public:
    void transfer(std::span<const std::uint8_t> out, std::span<std::uint8_t> in) override {
        std::transform(out.begin(), out.end(), in.begin(),
                       [](std::uint8_t byte) { return static_cast<std::uint8_t>(~byte); });
    }
};

TEST(Spi, LoopsAndDevices) {
    testing_kernel::run([] {
        dxi_spim_handle bus;
        ASSERT_EQ(dxi_SPIM_Open(24, &bus), 0);
        // The transfers fill four bytes, so the fifth stays the terminator that EXPECT_STREQ
        // needs.
        char in[5] = "....";
        EXPECT_EQ(transfer(bus, at_chip(0), "ping", in, 4), -1) << "no power";
        EXPECT_EQ(dxi_SPIM_Power_On(bus), 0);
        EXPECT_EQ(transfer(bus, at_chip(0), "ping", in, 4), 0);
        EXPECT_STREQ(in, "ping");
        EXPECT_EQ(transfer(bus, at_chip(0), nullptr, in, 4), 0);
        // Compared with a length, as a C string would end at the first zero.
        EXPECT_EQ(std::string(in, 4), std::string(4, '\0'));

        Inverter chip;
        hw::spi_attach(24, 2, chip);
        EXPECT_EQ(transfer(bus, at_chip(2), nullptr, in, 4), 0);
        // Zeros go out for the null buffer, and the device turns 0x00 into 0xFF.
        EXPECT_EQ(std::string(in, 4), std::string(4, '\xFF'));
        EXPECT_EQ(transfer(bus, at_chip(1), "ping", in, 4), 0);
        EXPECT_STREQ(in, "ping");
        EXPECT_EQ(transfer(bus, at_chip(2), "ping", nullptr, 4), 0);

        // Two users switch the power on, so both have to switch it off.
        EXPECT_EQ(dxi_SPIM_Power_On(bus), 0);
        // The count goes from 2 to 1 here and the bus still works; the next off makes it 0, and
        // one more is refused.
        EXPECT_EQ(dxi_SPIM_Power_Off(bus), 0);
        EXPECT_EQ(transfer(bus, at_chip(0), "ping", in, 4), 0);
        EXPECT_EQ(dxi_SPIM_Power_Off(bus), 0);
        EXPECT_EQ(transfer(bus, at_chip(0), "ping", in, 4), -1);
        EXPECT_EQ(dxi_SPIM_Power_Off(bus), -1);
    });
}

TEST(Spi, CompletionComesAfterTheCall) {
    testing_kernel::run([] {
        dxi_spim_handle bus;
        ASSERT_EQ(dxi_SPIM_Open(1, &bus), 0);
        dxi_SPIM_Power_On(bus);
        static int calls;
        char in[5] = {};
        const dxi_spim_config config = at_chip(0);
        const dxi_spim_descriptor parts[] = {{"ab", in, 2}, {"cd", in + 2, 2}};
        // Captures nothing, so that it converts to a plain function pointer; the counter travels
        // through the context.
        const auto done = [](std::uint32_t status, void* context) {
            EXPECT_EQ(status, 0u);
            ++*static_cast<int*>(context);
        };
        EXPECT_EQ(dxi_SPIM_Full_Duplex(bus, &config, parts, 2, done, &calls), 0);
        EXPECT_STREQ(in, "abcd");
        // Lets the driver's task run. One call for two descriptors shows that completion belongs
        // to the whole transfer.
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(calls, 1);
    });
}

TEST(Spi, Refusals) {
    testing_kernel::run([] {
        dxi_spim_handle bus;
        EXPECT_EQ(dxi_SPIM_Open(0, &bus), -1);
        EXPECT_EQ(dxi_SPIM_Open(25, &bus), -1);
        EXPECT_EQ(dxi_SPIM_Open(1, nullptr), -1);
        ASSERT_EQ(dxi_SPIM_Open(1, &bus), 0);
        EXPECT_EQ(dxi_SPIM_Power_On(bus + 1), -1) << "not open";
        dxi_SPIM_Power_On(bus);
        char in[4];
        EXPECT_EQ(transfer(bus, at_chip(0), nullptr, nullptr, 4), -1);
        EXPECT_EQ(transfer(bus, at_chip(0), "x", in, 0), -1);
        EXPECT_EQ(transfer(bus, {}, "x", in, 1), -1) << "no frequency";
        const dxi_spim_config config = at_chip(0);
        EXPECT_EQ(dxi_SPIM_Full_Duplex(bus, &config, nullptr, 1, nullptr, nullptr), -1);

        // From a module: a range that wraps around, and an unknown request.
        const dxi_spim_descriptor wraps = {reinterpret_cast<void*>(0xFFFFFFF0), in, 100};
        const auto word = [](const void* p) { return reinterpret_cast<std::uint32_t>(p); };
        // 0xFFFFFFF0 + 100 is 0x54 in 32 bits, so a check of the end address alone would take the
        // range for a low one.
        EXPECT_EQ(
            dxi_spi_request(66469, bus, word(&config), word(&wraps), 1, 0, 0, 0, 0, 0, 0, 0, 0),
            -1);
        EXPECT_EQ(dxi_spi_request(66470, bus, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0), -1);
        // The power was switched on by a direct call, so the module holds no vote that it could
        // give back.
        EXPECT_EQ(dxi_spi_request(66468, bus, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0), -1)
            << "the firmware keeps it on";
    });
}

}  // namespace
