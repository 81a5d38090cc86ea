#include "core/debugtools/err.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/debugtools/crash_record.h"
#include "core/kernel/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/testing/fatal.h"

namespace {

const err_fatal_rec kDemo{1234, "Error Fatal, parameters: %d %d %d", "demo.cpp"};

// The record is looked at when the image ends: a device's last word comes before the next start.
void at_reset(void (*look)()) { std::at_quick_exit(look); }

TEST(ErrFatal, KeepsWhoSaidWhatAndResets) {
    EXPECT_FATAL(
        testing_kernel::run([] {
            err_crash_cb_register([] { std::fputs("callback ran", stderr); });
            at_reset([] {
                const err_crash_record_type& record = err_crash_record();
                std::fprintf(stderr, "kept: %s:%u %s %u %u %u, thread %d, layout %u", record.file,
                             record.line, record.format, record.parameters[0], record.parameters[1],
                             record.parameters[2], record.thread == err_word(kernel::current()),
                             record.version);
            });
            err_fatal(kDemo, 1, 2, 3);
        }),
        "^fatal error: demo.cpp:1234: Error Fatal, parameters: 1 2 3, thread test\n"
        "reset: watchdog\n"
        "kept: demo.cpp:1234 Error Fatal, parameters: %d %d %d 1 2 3, thread 1, layout 1$");
}

TEST(ErrFatal, WorksBeforeTheKernelAndInAnInterrupt) {
    EXPECT_FATAL(err_fatal(kDemo, 1, 2, 3), "thread none");
    EXPECT_FATAL(testing_kernel::run([] {
                     hw::Alarm alarm{.fire = [](void*) { err_fatal(kDemo, 7, 8, 9); }};
                     hw::alarm_set(alarm, hw::clock_now() + 1);
                     testing_kernel::sleep_ms(20);
                 }),
                 "parameters: 7 8 9, thread none");
}

TEST(ErrFatal, CutsLongTexts) {
    static const std::string file(70, 'f'), format(100, 'x');
    EXPECT_FATAL(
        {
            at_reset([] {
                const err_crash_record_type& record = err_crash_record();
                std::fprintf(stderr, "%zu %zu", std::strlen(record.file),
                             std::strlen(record.format));
            });
            err_fatal({1, format.c_str(), file.c_str()}, 0, 0, 0);
        },
        "\n49 79$");
}

// The test starts itself again, as the image does.
TEST(ErrFatal, TheNextImageReadsTheRecord) {
    hw::kept_restore();
    if (const err_crash_record_type* last = err_last_crash()) {
        std::fprintf(stderr, "last crash: %s:%u", last->file, last->line);
        EXPECT_EQ(err_crash_record().line, 0u);
        EXPECT_EQ(err_crash_cb_register([] {}), 1);
        std::_Exit(HasFailure());
    }
    char name[] = "test", filter[] = "--gtest_filter=ErrFatal.TheNextImageReadsTheRecord";
    char* arguments[] = {name, filter, nullptr};
    EXPECT_EXIT(
        {
            hw::reset_in_place(2, arguments);
            for (int i = 0; i < 10; ++i) err_crash_cb_register([] {});
            err_fatal(kDemo, 1, 2, 3);
        },
        testing::ExitedWithCode(0), "last crash: demo.cpp:1234");
}

TEST(ErrFatal, ShowsTheTimeOfDay) {
    err_set_clock([]() -> std::uint64_t { err_fatal(kDemo, 4, 5, 6); });  // asked only once
    EXPECT_FATAL(err_fatal(kDemo, 1, 2, 3), "parameters: 4 5 6");
    err_set_clock([] { return std::uint64_t{0x123456789}; });
    EXPECT_FATAL(
        {
            at_reset([] { std::fprintf(stderr, "%llx", err_crash_record().time_of_day); });
            err_fatal(kDemo, 1, 2, 3);
        },
        "\n123456789$");
}

TEST(ErrFatal, TakesTenCallbacks) {
    for (int i = 0; i < 10; ++i) EXPECT_EQ(err_crash_cb_register([] {}), 1);
    EXPECT_EQ(err_crash_cb_register([] {}), 0);
}

err_log_entry entry(std::uint8_t index) {
    err_log_entry result;
    EXPECT_EQ(err_log_get_entry(index, &result), 0);
    return result;
}

std::string name(const err_log_entry& entry) {
    return {entry.name, strnlen(entry.name, sizeof entry.name)};
}

TEST(ErrLog, CountsAnErrorByFileAndLine) {
    err_log_put(7, "early.cpp");
    err_log_entry none;
    EXPECT_EQ(err_log_get_entry(0, &none), 1);
    err_log_init();
    err_log_put(7, "disabled.cpp");
    EXPECT_EQ(entry(0).count, 0);

    err_log_enable();
    for (int i = 0; i < 300; ++i) err_log_put(7, "core/x\\diagnostics.cpp");
    err_log_put(8, "core/x/diagnostics.h");
    EXPECT_EQ(name(entry(0)), "diagnost");
    EXPECT_EQ(entry(0).count, 255);
    EXPECT_EQ(entry(0).line, 7);
    EXPECT_EQ(entry(1).id, 1);
    EXPECT_EQ(entry(1).count, 1);
    EXPECT_EQ(err_log_get_counts().lost, 45u);
    EXPECT_EQ(err_log_get_entry(20, &none), 1);
}

TEST(ErrLog, AFatalErrorTakesThePlaceOfAnother) {
    err_log_init();
    err_log_enable();
    for (std::uint16_t line = 1; line <= 20; ++line) err_log_put_entry(line, "a.cpp", line == 1);
    EXPECT_FALSE(err_log_put_entry(21, "a.cpp", false));
    EXPECT_TRUE(err_log_put_entry(22, "a.cpp", true));
    EXPECT_EQ(entry(0).line, 1);
    EXPECT_EQ(entry(1).line, 22);
    EXPECT_EQ(entry(1).id, 1);
    EXPECT_EQ(err_log_get_counts().lost, 1u);

    EXPECT_EQ(err_log_clear(1), 0);
    EXPECT_EQ(entry(1).count, 0);
    EXPECT_EQ(entry(2).count, 1);
    EXPECT_EQ(err_log_clear(255), 0);
    EXPECT_EQ(entry(2).count, 0);
    EXPECT_EQ(err_log_clear(20), 1);
    err_log_disable();
    EXPECT_EQ(err_log_clear(255), 1);
}

TEST(ErrLog, EndsWithAFatalError) {
    EXPECT_FATAL(
        {
            err_log_init();
            err_log_enable();
            err_log_put(1, "before.cpp");
            at_reset([] {
                err_log_put(2, "after.cpp");
                std::fprintf(stderr, "%u logged", unsigned{err_log_get_counts().logged});
            });
            err_fatal(kDemo, 1, 2, 3);
        },
        "\n1 logged$");
}

}  // namespace
