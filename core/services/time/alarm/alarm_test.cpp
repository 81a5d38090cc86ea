#include "core/services/time/alarm/alarm.h"

#include <gtest/gtest.h>

#include "core/mproc/pcx/testing.h"
#include "core/systemdrivers/pm/rtc.h"

namespace {

using testing_pcx::log_of;

constexpr char kSet[] = "modem: rtc answers 0x20: 0208000000000001000000\n";
constexpr char kRefused[] = "modem: rtc answers 0x20: 02080000000000ffffffff\n";
constexpr char kExpired[] = "modem: rtc indicates 0x02: 010c00000000000000000003000000\n";

void run(std::function<void()> body) {
    testing_pcx::run([&] {
        pm_init();
        pcx_rtc_service_start();
        testing_kernel::sleep_ms(50);
        body();
    });
}

TEST(Alarm, TheLastOneExpiresOnce) {
    run([] {
        EXPECT_EQ(log_of("request rtc 0x20 01040002000000", 100), kSet);
        EXPECT_EQ(log_of("request rtc 0x20 01040005000000", 4000), kSet);
        EXPECT_EQ(log_of("", 2000), kExpired);
        EXPECT_EQ(log_of("", 10'000), "");
    });
}

TEST(Alarm, ExpiresWhileItsClientAsksOnAndTheChipHasAnother) {
    run([] {
        EXPECT_EQ(log_of("request rtc 0x20 01040003000000", 100), kSet);
        pm_rtc_julian tomorrow;
        EXPECT_EQ(pm_rtc_rw_in_mode(kRtc24Hours, kRtcRead, &tomorrow), kPmOk);
        ++tomorrow.day;
        EXPECT_EQ(pm_rtc_alarm_rw_in_mode(kRtc24Hours, kRtcWrite, 1, &tomorrow), kPmOk);
        std::string log;
        for (int i = 0; i < 10; ++i) log += log_of("request rtc 0x22", 500);
        EXPECT_NE(log.find(kExpired), log.npos) << log;
    });
}

TEST(Alarm, WhatIsRefusedOrDeletedDoesNotExpire) {
    run([] {
        EXPECT_EQ(log_of("request rtc 0x20 01040000000000", 3000), kRefused);
        EXPECT_EQ(log_of("request rtc 0x20 010400000000f0", 3000), kRefused);
        EXPECT_EQ(log_of("request rtc 0x20 01040002000000", 100), kSet);
        EXPECT_EQ(log_of("request rtc 0x21", 5000),
                  "modem: rtc answers 0x21: 0208000000000002000000\n");
        EXPECT_EQ(log_of("request rtc 0x22", 100), "modem: rtc answers 0x22: 01040000000000\n");
    });
}

}  // namespace
