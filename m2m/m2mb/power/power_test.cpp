#include "m2m/m2mb/power/power.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/debugtools/sys_m/sys_m.h"
#include "m2m/m2mb/os/testing.h"
#include "platform/testing/fatal.h"

namespace {

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        testing_os::start();
        body();
    });
}

TEST(Power, GoesDownOnce) {
    run([] {
        testing_kernel::spawn("sys_m", 200, [] { sys_m_task(0); });
        testing_kernel::sleep_ms(10);
        M2MB_POWER_T* power = nullptr;
        EXPECT_EQ(-1, m2mb_power_init(nullptr, nullptr, nullptr));
        ASSERT_EQ(1, m2mb_power_init(&power, nullptr, nullptr));
        EXPECT_EQ(-1, m2mb_power_init(&power, nullptr, nullptr)) << "it is one already";
        M2MB_POWER_T* same = nullptr;
        EXPECT_EQ(0, m2mb_power_init(&same, nullptr, nullptr));

        EXPECT_EQ(0, m2mb_power_turn_off(nullptr, M2MB_POWER_REBOOT));
        EXPECT_EQ(255, m2mb_power_turn_off(power, 2));
        EXPECT_EQ(1, m2mb_power_turn_off(power, M2MB_POWER_SHUTDOWN));
        EXPECT_EQ(0, m2mb_power_turn_off(power, M2MB_POWER_REBOOT));

        EXPECT_EQ(1, m2mb_power_deinit(power));
        EXPECT_EQ(0, m2mb_power_deinit(power));
        power = nullptr;
        ASSERT_EQ(1, m2mb_power_init(&power, nullptr, nullptr));
        EXPECT_EQ(0, m2mb_power_turn_off(power, M2MB_POWER_REBOOT)) << "it still goes down";
    });
}

TEST(Power, Reboots) {
    EXPECT_FATAL(run([] {
                     testing_kernel::spawn("sys_m", 20, [] { sys_m_task(0); });
                     M2MB_POWER_T* power = nullptr;
                     m2mb_power_init(&power, nullptr, nullptr);
                     m2mb_power_turn_off(power, M2MB_POWER_REBOOT);
                     testing_kernel::sleep_ms(60'000);
                 }),
                 "reset: requested");
}

TEST(Power, TellsWhyItIsOn) {
    run([] {
        std::uint8_t reason[4];
        EXPECT_EQ(0, m2mb_power_get_pon_reason(nullptr, &reason)) << "not known yet";
        sys_m_init();
        ASSERT_EQ(1, m2mb_power_get_pon_reason(nullptr, &reason));
        EXPECT_EQ("0100", std::to_string(reason[0]) + std::to_string(reason[1]) +
                              std::to_string(reason[2]) + std::to_string(reason[3]));
    });
}

}  // namespace
