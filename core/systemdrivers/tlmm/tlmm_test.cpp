#include "core/systemdrivers/tlmm/tlmm.h"

#include <gtest/gtest.h>

#include "core/debugtools/ulog/ulog.h"
#include "core/kernel/module/testing.h"
#include "core/systemdrivers/dal/testing.h"
#include "core/systemdrivers/tlmm/requests.h"
#include "platform/hw/pins.h"

namespace {

using testing_module::Guest;

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        testing_dal::start({{"TLMMPlatformIO_CDP", &tlmm_driver}});
        testing_module::start({{dxi::kPinIds, dxi_tlmm_request}});
        EXPECT_EQ(Guest().ask(65936, 0, 0), -1) << "before the start";
        ASSERT_EQ(dxi_tlmm(), 1);
        body();
    });
}

std::string log_text() {
    std::string text;
    const auto add = [](void* to, std::uint64_t, const char* line) {
        static_cast<std::string*>(to)->append(line).append("\n");
    };
    ulog_read(ulog_find("TLMM Log"), add, &text);
    return text;
}

TEST(Tlmm, TheConfigurationWord) {
    EXPECT_EQ(tlmm_word({5, 0, 1, 1, 2}), 0x2004C050u);
    EXPECT_EQ(tlmm_word({29, 0, 1, 3, 3}), 0x2007C1D0u);
}

TEST(Tlmm, DriversNeedNoIdAndTheBoardsPinsAreSetUp) {
    run([] {
        DalDeviceHandle *device, *variant;
        ASSERT_EQ(DalSys_DeviceAttach(0x200002B, &device), 0);
        ASSERT_EQ(DalSys_DeviceAttachByName("TLMMPlatformIO_CDP", &variant), 0);
        EXPECT_EQ(dal_call(device, &TlmmInterface::configure, 0x200044F0, 1), 0);
        EXPECT_EQ(dal_call(device, &TlmmInterface::drive, 0x200044F0, 1), 0);
        EXPECT_TRUE(hw::pin_is_high(79));
        EXPECT_EQ(dal_call(device, &TlmmInterface::configure, 0x200044F0, 0), 0);
        EXPECT_FALSE(hw::pin_is_high(79));
        EXPECT_EQ(dal_call(device, &TlmmInterface::drive, 0x20004500, 1), -1);

        EXPECT_TRUE(hw::pin_is_high(21)) << "the receiver's pull";
        std::uint16_t id = 0;
        EXPECT_EQ(dal_call(variant, &TlmmInterface::get_named_id, "blsp_uart_tx[1]", &id), 0);
        EXPECT_EQ(id, 0xEB00);
        EXPECT_EQ(dal_call(device, &TlmmInterface::get_named_id, "blsp_uart_tx[1]", &id), -1);
        EXPECT_EQ(id, 0);
        EXPECT_EQ(dal_call(device, &TlmmInterface::get_named_id, "other", &id), -1);
        EXPECT_EQ(log_text(),
                  "Content-Type: text/tagged-log-1.0;\n"
                  "TLMM_InitPlatformIO: No associated platform found.  Using default configs of "
                  "TLMMPlatformIO_IDP.\n"
                  "TLMM_GetGpioId:  GPIO ID for GPIO 20 is already allocated to another entity.\n");
    });
}

TEST(Tlmm, TheCounterNeverReachesThePinsHalfOfTheId) {
    run([] {
        const dxi_TLMM_Config pin{5};
        for (std::uint32_t i = 0; i < 600; ++i) {
            std::uint16_t id = 0;
            ASSERT_EQ(dxi_TLMM_Get_Gpio_ID(&pin, &id), 0);
            ASSERT_EQ(id, 0xFA00 | i % 256);
            ASSERT_EQ(dxi_TLMM_Release_Gpio_ID(&pin, id ^ 1), -2);
            ASSERT_EQ(dxi_TLMM_Release_Gpio_ID(&pin, id), 0);
        }
    });
}

TEST(TlmmRequests, AModuleDrivesOnlyItsOwnPinsAndLosesThemAtItsEnd) {
    run([] {
        Guest one, other;
        auto* config = one.put(dxi_TLMM_Config{5, 0, kTlmmOutput, 1, 2});
        auto* id = one.put<std::uint16_t>(0);
        ASSERT_EQ(one.ask(65936, config, id), 0);
        ASSERT_EQ(one.ask(65938, *id, config), 0);
        ASSERT_EQ(one.ask(65939, *id, 5, 1), 0);

        auto* same = other.put(*config);
        auto* word = other.put<std::uint32_t>(7);
        EXPECT_EQ(other.ask(65940, 0, 5, word), 0);
        EXPECT_EQ(*word, 1u);
        EXPECT_EQ(other.ask(65936, same, word), -2);
        EXPECT_EQ(other.ask(65937, same, *id), -2);
        EXPECT_EQ(other.ask(65938, *id, same), -2);
        EXPECT_EQ(other.ask(65939, *id, 5, 0), -1);
        for (const std::uint32_t pin : {6, 80, 1029}) {
            EXPECT_EQ(one.ask(65939, *id, pin, 0), -1) << pin;
            EXPECT_EQ(one.ask(65938, *id, one.put(dxi_TLMM_Config{pin})), -2) << pin;
            EXPECT_EQ(one.ask(65937, one.put(pin), *id), -2) << pin;
        }
        EXPECT_TRUE(hw::pin_is_high(5));
        EXPECT_EQ(one.ask(65939, *id, 5, 2), 0);
        EXPECT_FALSE(hw::pin_is_high(5));

        one.stop();
        EXPECT_EQ(other.ask(65936, same, word), 0);
        EXPECT_EQ(other.ask(65937, same, *word), 0);
        EXPECT_EQ(other.ask(65939, *word, 5, 1), -1);
    });
}

TEST(TlmmRequests, ForeignPointersAndPinsAreRefused) {
    run([] {
        Guest guest;
        static std::uint32_t firmware = 9;
        auto* word = guest.put<std::uint32_t>(9);
        for (std::uint32_t* foreign : {static_cast<std::uint32_t*>(nullptr), &firmware}) {
            EXPECT_EQ(guest.ask(65936, foreign, word), -2);
            EXPECT_EQ(guest.ask(65936, word, foreign), -2);
            EXPECT_EQ(guest.ask(65940, 0, 9, foreign), -2);
        }
        EXPECT_EQ(guest.ask(65936, guest.put(80), word), -2);
        EXPECT_EQ(guest.ask(65940, 0, 80, word), -2);
        EXPECT_EQ(guest.ask(65941, 0, 0), -1);
        EXPECT_EQ(guest.ask(65936, guest.put(9), word), 0) << "no refusal has taken it";
    });
}

}  // namespace
