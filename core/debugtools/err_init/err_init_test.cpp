#include "core/debugtools/err_init/err_init.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/debugtools/crash_record.h"
#include "core/debugtools/dog_hw.h"
#include "core/debugtools/fatal_path.h"
#include "core/debugtools/sys_m/sys_m.h"
#include "core/securemsm/scm/scm.h"
#include "core/services/timer/testing.h"
#include "core/storage/efs/efs.h"
#include "core/systemdrivers/chip/chip_power.h"
#include "platform/flash/testing.h"
#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/registers.h"
#include "platform/hw/watchdog.h"
#include "platform/log/log.h"
#include "platform/secure/monitor/testing.h"
#include "platform/testing/fatal.h"

namespace {

constexpr char kAction[] = "/nv/item_files/dnt/err/err_fatal_action";

unsigned asked = 0;

void tell() {
    err_notices = {
        .trace = [](const err_fatal_rec& site, const std::uint32_t*) { log_line("%s", site.file); },
        .secure_world = [] { log_line("secure world"); },
        .modem_interrupt = [] { log_line("interrupt"); },
        .shared_log = [](const char* thread, std::uint32_t, const char* file,
                         std::uint16_t line) { log_line("log %s %s %u", thread, file, line); },
        .modem_word = [] { log_line("word, %s", sys_m_failure_reason()); },
        .modem_is_ready = [] { return ++asked == 4; },
        .download_cookie = [](std::uint32_t value) { log_line("write %x", value); },
    };
}

// What the reset leaves.
void show_end() {
    const err_crash_record_type& record = err_crash_record();
    std::fprintf(stderr, "cookie %x, %u asked, %llu ms, %s", hw::read32(hw::kDownloadCookie), asked,
                 (record.final_action - record.entered) / (hw::kCountsPerSecond / 1000),
                 record.reentrancy);
}

class ErrInit : public testing::Test {
    const testing_flash::Folder folder_;
};

// A fatal error in a system whose file says that action.
void fail(
    const char* action, void (*prepare)() = [] {}, const char* file = "demo.cpp") {
    if (*action != '\0') efs_put(kAction, action, 1, kEfsCreate | kEfsDirectories, 0777);
    std::at_quick_exit(show_end);
    testing_kernel::run([=] {
        testing_dal::start({{"SystemTimer", &system_timer_driver},
                            {nullptr, &interrupt_controller_driver},
                            {nullptr, &register_mapping_driver},
                            {nullptr, &chip_power_driver}});
        scm_init();
        if (err_init() != 1) return;  // and no reset follows
        prepare();
        err_fatal({12, kErrFatalFormat, file}, 1, 2, 3);
    });
}

TEST_F(ErrInit, EverybodyIsToldInOrder) {
    EXPECT_FATAL(fail("",
                      [] {
                          tell();
                          for (int i = 0; i < 10; ++i) {
                              err_crash_cb_register([] { std::fputs("called ", stderr); });
                          }
                      }),
                 "^demo.cpp\nfatal error: demo.cpp:12: .*\n"
                 "secure world\ninterrupt\nlog test demo.cpp 12\n"
                 "word, demo.cpp:12:Error Fatal, parameters: 1 2 3\n"
                 "called called called called called called called called called called "
                 "write 0\nreset: watchdog\ncookie 0, 4 asked, 300 ms, $");
}

TEST_F(ErrInit, AModemThatHangsIsLeftBehind) {
    EXPECT_FATAL(fail("0", [] { err_notices.modem_is_ready = [] { return ++asked == 0; }; }),
                 "cookie 0, 20 asked, 2000 ms, $");
}

TEST_F(ErrInit, AnInterruptMayFail) {
    EXPECT_FATAL(fail("0",
                      [] {
                          tell();
                          static hw::Alarm alarm{.fire = [](void*) {
                              err_fatal({14, "late", "irq.cpp"}, 0, 0, 0);
                          }};
                          hw::alarm_set(alarm, hw::clock_now() + 1);
                          testing_kernel::sleep_ms(20);
                      }),
                 "log none irq.cpp 14\n.*\nreset: watchdog\ncookie 0, 4 asked, 300 ms, $");
}

// The host's signal brings the bark, and the whole path runs in its handler.
TEST_F(ErrInit, AHungThreadIsReported) {
    EXPECT_FATAL(
        {
            hw::clock_mode(hw::ClockMode::kHost);
            hw::watchdog_hung_after(hw::kCountsPerSecond / 5);
            fail("0", [] {
                tell();
                hw::interrupt_register(
                    hw::kWatchdogLine,
                    [](void*) {
                        err_fatal({15, "bark", "dog.cpp"}, 0, 0, 0);
                    },
                    nullptr, hw::Trigger::kRisingEdge);
                hw::write32(kDogEnable, 1);
                for (volatile bool hung = true; hung;) {
                }
            });
        },
        "log .* dog.cpp 15\n.*\nreset: watchdog\ncookie 0, 4 asked");
}

TEST_F(ErrInit, ACallbackThatFailsIsNamed) {
    EXPECT_FATAL(
        fail("0",
             [] { err_crash_cb_register([] {
                      err_fatal({13, "again", "cb.cpp"}, 0, 0, 0);
                  }); }),
        "cb.cpp:13.*\nreset: watchdog\n.*ERR_FATAL reentrancy violation, remove cb until");
}

TEST_F(ErrInit, TheFileSaysWhatFollows) {
    EXPECT_FATAL(fail("1"), "download mode: .*\ncookie 10,");
    EXPECT_FATAL(fail("2", [] { hw::write32(hw::kDownloadCookie, 5); }), "cookie 5,");
}

TEST_F(ErrInit, WhatIsNoActionLeavesTheEarlierOne) {
    fatal_path::setup.action = fatal_path::kStayInDownload;
    EXPECT_FATAL(fail("7"), "download mode: .*\ncookie 10,");
}

TEST_F(ErrInit, AnActionThatCannotBeReadIsZero) {
    fatal_path::setup.action = fatal_path::kStayInDownload;
    EXPECT_FATAL(
        {
            efs_put((kAction + std::string("/in a directory")).c_str(), "", 0,
                    kEfsCreate | kEfsDirectories, 0777);
            fail("");
        },
        "err_fatal_action cannot be read.*demo.cpp:12.*cookie 0,");
}

TEST_F(ErrInit, TheCookieIsWrittenAgainAtTheEndUnlessTheSecureWorldDecides) {
    EXPECT_FATAL(fail("1", tell), "\nwrite 10\nreset");
    EXPECT_FATAL(fail("2", tell), "parameters: 1 2 3\nreset");
}

TEST_F(ErrInit, ALegacyMonitorIsToldWhoDecides) {
    testing_monitor::be_legacy([](const testing_monitor::Command& sent) {
        log_line("%u.%u: %u", sent.service, sent.command, ByteReader(sent.request).le32());
    });
    EXPECT_FATAL(fail("2"), "^254.3: 0\n254.3: 1\nfatal");
    EXPECT_FATAL(fail("1"), "^254.3: 0\nfatal.*cookie 10,");
    EXPECT_FATAL(fail("7"), "^254.3: 0\nfatal");
}

TEST_F(ErrInit, ALongNameLeavesTheReasonItsBounds) {
    static const std::string file(200, 'f');
    EXPECT_FATAL(fail(
                     "0",
                     [] {
                         err_notices.modem_word = [] {
                             std::fprintf(stderr, "%zu", std::strlen(sys_m_failure_reason()));
                         };
                     },
                     file.c_str()),
                 "\n79reset");
}

}  // namespace
