/*
 * Runs handles against a modem whose faults are scripted and compares the events that the callback
 * noted with the expected lists. The first test follows requests, lost answers and a service that
 * goes away and returns; the second checks that closed handles hear nothing and give back their
 * memory. Both collect through `events`, which soon() empties after a wait.
 */
#include "m2m/m2mb/sys/sys.h"

#include <gtest/gtest.h>

#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_m2mb::script;
using Events = std::vector<std::vector<int>>;  // each: its number, then the bytes of its data

Events events;

// The mode's two bytes come low byte first, so mode 1 is noted as 1, 0 and mode 0x101 as 1, 1. An
// event without data has size 0 and adds its number alone.
void note(M2MB_SYS_T*, std::uint32_t event, std::uint16_t size, const void* data, void*) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    events.push_back({int(event)});
    events.back().insert(events.back().end(), bytes, bytes + size);
}

Events soon() {
    testing_kernel::sleep_ms(2000);
    // Emptying the list lets each expectation cover just what came since the last one.
    return std::exchange(events, {});
}

TEST(Sys, SetsReadsAndReportsTheMode) {
    testing_atp::run([](M2MB_ATP_T*) {
        M2MB_SYS_T* sys = nullptr;
        ASSERT_EQ(m2mb_sys_init(&sys, note, nullptr), 1);
        EXPECT_EQ(m2mb_sys_set_opmode(sys, 2, 1), -1);
        EXPECT_EQ(m2mb_sys_set_opmode(sys, 5, 0), -1);
        EXPECT_EQ(m2mb_sys_set_opmode(sys, 4, 0), 0);
        // The three calls above are refused before anything is sent, so no event follows.
        EXPECT_EQ(soon(), Events{});

        testing_atp::host.talk("AT+CFUN=4\r");
        EXPECT_EQ(soon(), (Events{{3, 1, 0}}));
        EXPECT_EQ(m2mb_sys_set_opmode(sys, 1, 1), 1);
        // The answer to the request, not failed and set, comes before the report of the new mode.
        EXPECT_EQ(soon(), (Events{{2, 0, 1}, {3, 1, 1}}));
        EXPECT_EQ(m2mb_sys_get_opmode(sys), 1);
        EXPECT_EQ(soon(), (Events{{1, 0, 1, 1}})) << "257";

        script("fail dms 45 3\nfail dms 46 3");
        EXPECT_EQ(m2mb_sys_get_opmode(sys), 1);
        EXPECT_EQ(m2mb_sys_set_opmode(sys, 0, 0), 1);
        // Failed answers: the first has `failed` 1 and mode 0 in two bytes, the second `failed` 1
        // and `is_set` 0.
        EXPECT_EQ(soon(), (Events{{1, 1, 0, 0}, {2, 1, 0}}));

        script("lose dms 45\nat 1 down dms");
        EXPECT_EQ(m2mb_sys_get_opmode(sys), 1);
        EXPECT_EQ(soon(), (Events{{0}}));
        script("fail dms 1 93\nup dms");
        testing_kernel::sleep_ms(1100);
        // Drops what was noted while the service returned, so that the next check sees the new
        // change alone.
        soon();
        testing_atp::host.talk("AT+CFUN=1\r");
        EXPECT_EQ(soon(), (Events{{3, 0, 0}})) << "the modem was asked again";
        script("down dms");
        testing_atp::host.talk("AT+CFUN=4\r");
        script("up dms");
        // The last mode told was 0 and the modem now answers 1, so catch_up tells the difference.
        EXPECT_EQ(soon(), (Events{{3, 1, 0}})) << "what changed meanwhile";
        script("down dms\nfail dms 1 93\nup dms");
        testing_kernel::sleep_ms(500);
        testing_atp::host.talk("AT+CFUN=1\r");
        EXPECT_EQ(soon(), (Events{{3, 0, 0}})) << "before the modem agreed to report it";
    });
}

TEST(Sys, NothingStaysOfAHandleThatEnds) {
    testing_m2mb::run({.modem = true}, [] {
        const auto free_bytes = [] {
            std::uint32_t bytes = 0;
            m2mb_os_getMemInfo(1, &bytes);
            return bytes;
        };
        // Compared again at the end, after a failed start, a late answer and a handle closed from
        // its callback.
        const std::uint32_t before = free_bytes();
        M2MB_SYS_T* sys = nullptr;
        script("fail dms 1 3");
        EXPECT_EQ(m2mb_sys_init(&sys, note, nullptr), 0);

        ASSERT_EQ(m2mb_sys_init(&sys, note, nullptr), 1);
        script("late dms 45 500");
        EXPECT_EQ(m2mb_sys_get_opmode(sys), 1);
        EXPECT_EQ(m2mb_sys_deinit(sys), 1);
        EXPECT_EQ(m2mb_sys_get_opmode(sys), 0);
        // The wait is longer than the 500 ms delay, so the late answer has come by now and found
        // no handle.
        EXPECT_EQ(soon(), Events{});

        // Closes the handle from within its own callback and notes the result, 1 when it was still
        // open.
        const auto end = [](M2MB_SYS_T* own, auto...) { events.push_back({m2mb_sys_deinit(own)}); };
        ASSERT_EQ(m2mb_sys_init(&sys, end, nullptr), 1);
        script("late dms 45 500");
        EXPECT_EQ(m2mb_sys_get_opmode(sys), 1);
        EXPECT_EQ(m2mb_sys_get_opmode(sys), 1);
        EXPECT_EQ(soon(), (Events{{1}})) << "the first answer closes it";
        EXPECT_EQ(free_bytes(), before);
    });
}

}  // namespace
