#include "m2m/m2mb/sms/family/family.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>

#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/testing/lines.h"

namespace {

using Lines = std::vector<std::string>;
using testing_m2mb::script;

std::optional<testing_m2mb::Module> inbox;

void start_inbox() {
    inbox.emplace(INBOX_IMAGE);
    testing_kernel::sleep_ms(100);
}

void with_inbox(const std::function<void()>& body) {
    const testing_m2mb::Ground ground{
        .modem = true,
        .starts = {m2mb_sms_register, m2mb_hwTmr_register, m2mb_trace_register,
                   m2mb_trace_enableAll},
    };
    testing_m2mb::run(ground, [&] {
        testing_module::keep_lines();
        script("set sms passed");
        start_inbox();
        body();
        inbox.reset();
    });
}

Lines after(const std::string& steps) {
    script(steps);
    testing_kernel::sleep_ms(3000);
    return std::exchange(testing_module::lines, {});
}

TEST(SmsOfModule, EachMessageWaitsUnchangedForACallbackThatSleeps) {
    with_inbox([] {
        EXPECT_EQ(after("sms 1 s\nsms 22 b\nsms 333 c"),
                  (Lines{"message s", "message b", "message c", "acknowledged, last c",
                         "acknowledged, last c", "acknowledged, last c"}));
    });
}

TEST(SmsOfModule, OnlyItsOwnMemoryIsUsed) {
    with_inbox([] { EXPECT_EQ(after("sms 1 p"), Lines{"own 1 1 2, route 2 1 2; foreign 0 0 0"}); });
}

TEST(SmsOfModule, DeinitSucceedsOnceTheAnswerIsKnownToBeLost) {
    with_inbox([] {
        EXPECT_EQ(after("late wms 0x20 5000\nsms 1 q"), Lines{"sent 1, deinit 0"});
        EXPECT_EQ(after("down wms"), Lines{"lost, deinit 1"});
    });
}

TEST(SmsOfModule, NothingStaysOfAModuleThatStopsWithARequestUnderWay) {
    with_inbox([] {
        const auto round = [] {
            EXPECT_EQ(after("sms 1 a").size(), 2u);
            EXPECT_EQ(after("lose wms 0x20\nsms 1 q"), Lines{"sent 1, deinit 0"});
            inbox.reset();
            start_inbox();
            return testing_os::heap_in_use();
        };
        const auto before = round();
        EXPECT_EQ(round(), before);
    });
}

TEST(SmsOfModule, AHundredMessagesArriveAndLeaveTheHeapAsItWas) {
    with_inbox([] {
        after("sms 1 a");
        const auto before = testing_os::heap_in_use();
        std::string steps;
        for (int i = 0; i < 100; ++i) steps += "sms 1 a\n";
        const Lines lines = after(steps);
        EXPECT_EQ(std::ranges::count(lines, "message a"), 100);
        EXPECT_EQ(std::ranges::count(lines, "acknowledged, last a"), 100);
        EXPECT_NEAR(testing_os::heap_in_use(), before, 64) << "but for the heads of free pieces";
    });
}

}  // namespace
