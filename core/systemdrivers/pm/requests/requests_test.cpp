#include "core/systemdrivers/pm/requests/requests.h"

#include <gtest/gtest.h>

#include "core/kernel/module/testing.h"
#include "platform/hw/pmic.h"

namespace {

using testing_module::Guest;

pm_rtc_julian at_hour(std::uint16_t hour) { return {2030, 5, 17, hour, 0, 0, 0}; }

int hour_seen_by(Guest& guest) {
    auto* record = guest.put(pm_rtc_julian{});
    const int result = guest.ask(66639, record);
    return result == 0 ? record->hour : result;
}

bool is_alarm_armed() {
    std::uint8_t control = 0;
    pm_comm_read_byte(hw::kPmicSlave, hw::kPmicRtc + hw::kRtcAlarmControl, &control);
    return (control & hw::kRtcEnable) != 0;
}

TEST(RtcRequests, AModulesModeHoldsForItsOwnRecordsOnly) {
    testing_kernel::run([] {
        testing_module::start({{dxi::kPmicClockIds, dxi_rtc_request}});
        Guest guest, other;
        EXPECT_EQ(hour_seen_by(guest), -8);
        EXPECT_EQ(guest.ask(66638, 0), -8);
        pm_init();
        EXPECT_EQ(hour_seen_by(guest), -1) << "nobody has set a mode";
        pm_set_rtc_display_mode(kRtc24Hours);
        pm_rtc_julian record = at_hour(13);
        ASSERT_EQ(pm_rtc_rw_cmd(kRtcWrite, &record), kPmOk);

        for (const int mode : {0, 1, 0}) {
            ASSERT_EQ(guest.ask(66638, mode), 0);
            EXPECT_EQ(hour_seen_by(guest), mode == 0 ? 21 : 13);
        }
        EXPECT_EQ(guest.ask(66638, 2), -1);
        EXPECT_EQ(hour_seen_by(other), 13);

        EXPECT_EQ(guest.ask(66640, 0, 1, guest.put(at_hour(15))), -1);
        ASSERT_EQ(guest.ask(66640, 0, 1, guest.put(at_hour(23))), 0);
        pm_rtc_alarm_rw_cmd(kRtcRead, 1, &record);
        EXPECT_EQ(record.hour, 15);
        auto* shown = guest.put(pm_rtc_julian{});
        EXPECT_EQ(guest.ask(66640, 1, 1, shown), 0);
        EXPECT_EQ(shown->hour, 23);
        EXPECT_EQ(guest.ask(66640, 1, 2, shown), -1);
        EXPECT_EQ(guest.ask(66640, 1, 1, &record), -2);
        EXPECT_EQ(guest.ask(66640, 1, 1, guest.memory->routine), -2);
        EXPECT_EQ(guest.ask(66639, 0), -2);
        EXPECT_EQ(guest.ask(66636), -1);
        EXPECT_TRUE(is_alarm_armed());
        EXPECT_EQ(guest.ask(66637), 0);
        EXPECT_FALSE(is_alarm_armed());

        guest.stop();
        guest.start();
        EXPECT_EQ(hour_seen_by(guest), 13);
    });
}

}  // namespace
