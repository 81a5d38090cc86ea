/*
 * Exercises both conventions through the public calls, on a test kernel with a monitor that can be
 * scripted or switched to legacy. Scripts record what arrives, count attempts or supply a status;
 * returning nullopt lets the normal answer through. The later tests use the secure world's own
 * process: they kill or stop it and check what callers, shared memory and register accesses see.
 */
#include "core/securemsm/scm/scm.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>

#include "core/kernel/testing.h"
#include "core/securemsm/support/scm_buffer.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"
#include "platform/secure/monitor/testing.h"

namespace {

using secure::Call;
using secure::Scripted;
using testing_kernel::run;

constexpr std::uint32_t kCookie = 0x0193D100;

int ask_version(std::uint32_t* version) {
    scm_desc desc{.arginfo = 1, .args = {10}};
    const int result = scm_call2(0x02000603, &desc);
    *version = desc.ret[0];
    return result;
}

int draw(std::uint32_t address, std::uint32_t length) {
    // 0x22 is a count of 2 in the low four bits, then type 2 for the address, a buffer, and type 0
    // for the length, a plain value.
    scm_desc desc{.arginfo = 0x22, .args = {address, length}};
    return scm_call2(0x02000A01, &desc);
}

TEST(Scm, RegistersAreReachedWithoutAWorldAndWithInterruptsMasked) {
    run([] {
        EXPECT_EQ(tz_set_dload_mode(0x10), 0);
        EXPECT_EQ(tz_io_read(kCookie), 0x10u);
        const kernel::InterruptLock masked;
        EXPECT_EQ(tz_io_write_atomic(kCookie, 7), 0);
        EXPECT_EQ(tz_io_read_atomic(kCookie), 7u);
        EXPECT_EQ(tz_boot_command(), 0);
        EXPECT_EQ(tz_syscall_unlocked(254, 2, nullptr, 0, nullptr, 0), -2);
        // Nothing above needed the secure world, so its process was not even started.
        EXPECT_EQ(secure::world_process(), 0);
    });
}

TEST(Scm, ArgumentsFromTheFourthOnTravelInABufferWhenThereAreMoreThanFour) {
    run([] {
        Call seen;
        secure::script_monitor([&](const Call& call) { return seen = call, std::nullopt; });
        EXPECT_EQ(tz_set_warm_boot_addr(0x8000, 5), 0);
        EXPECT_EQ(seen.id, 0x82000111u);
        // All six arrive in order although three went through the buffer, and each 64-bit mask
        // arrives as its low 32 bits.
        EXPECT_EQ(seen.args, (std::array{0x8000u, ~0u, ~0u, ~0u, ~0u, 5u, 0u, 0u, 0u, 0u}));

        // Five values under a count of four: the 5 must not arrive.
        scm_desc four{.arginfo = 4, .args = {1, 2, 3, 4, 5}};
        EXPECT_EQ(scm_call2(0x02001234, &four), -1);
        EXPECT_EQ(seen.args, (std::array{1u, 2u, 3u, 4u, 0u, 0u, 0u, 0u, 0u, 0u}));
    });
}

TEST(Scm, ABusyMonitorIsAsked68TimesAndAFastCallOnce) {
    run([] {
        // Without this the convention query would be the first call scripted: it would be counted,
        // and its -12 would select legacy.
        scm_armv8_check();
        int calls = 0;
        secure::script_monitor([&](const Call&) { return ++calls, Scripted{-12}; });
        const std::uint64_t before = hw::clock_now();
        scm_desc desc;
        EXPECT_EQ(scm_call2(0x02000603, &desc), -55);
        EXPECT_EQ(calls, 68);
        // 19,200 clock ticks are one millisecond, and 67 pauses of 30 ms make 2010. The last
        // attempt is not followed by a pause.
        EXPECT_EQ((hw::clock_now() - before) / 19'200, 2010u);
        EXPECT_EQ(scm_call2_atomic(0x02000603, &desc), -55);
        EXPECT_EQ(calls, 69);
    });
}

TEST(Scm, TheMonitorsAnswersAreTranslated) {
    run([] {
        scm_armv8_check();
        const std::pair<int, int> cases[] = {{-1, -1},  {-2, -16},  {-3, -18}, {-4, -4},
                                             {-5, -15}, {-55, -55}, {-9, -9}};
        for (const auto& c : cases) {
            int calls = 0;
            // The first answer, 1, means interrupted and makes kron_smc_call repeat the call at
            // once; the second carries the status under test.
            secure::script_monitor([&](const Call&) { return Scripted{calls++ ? c.first : 1}; });
            scm_desc desc;
            EXPECT_EQ(scm_call2(0x02000603, &desc), c.second);
        }
        EXPECT_EQ(scm_call2(0x02000603, nullptr), -16);
        scm_enabled = false;
        // The same null descriptor gave -16 above; now the disabled check comes first.
        EXPECT_EQ(scm_call2(0x02000603, nullptr), 0);
        EXPECT_EQ(tz_io_write(kCookie, 1), 0);
        EXPECT_EQ(hw::read32(kCookie), 0u);
    });
}

TEST(Scm, ALegacyCommandLiesInOneBuffer) {
    run([] {
        testing_monitor::be_legacy([](auto&) {});
        // scm_init has not run, so there is no command buffer yet.
        EXPECT_EQ(tz_syscall(1, 1, nullptr, 0, nullptr, 0), -15);
        ASSERT_EQ(scm_init(), 0);
        // The ARMv8 calls are refused under legacy, while register access works with both
        // conventions.
        EXPECT_EQ(tz_set_warm_boot_addr(0, 0), -4);
        EXPECT_EQ(tz_io_write(kCookie, 3), 0);
        EXPECT_EQ(tz_io_read(kCookie), 3u);

        std::vector<std::uint8_t> sent;
        int status = 0;
        secure::script_monitor([&](const Call& call) {
            sent.assign(call.buffer.begin(), call.buffer.end());
            // The one response byte is the last of the command: 18 + 12 = 30, in a buffer of 31.
            call.buffer.back() = 0x77;
            return Scripted{status};
        });
        std::uint8_t response = 0;
        EXPECT_EQ(tz_syscall(254, 3, "ab", 2, &response, 1), 0);
        // Little-endian words: total 31, request at 16, response at 18, then 254 << 10 | 3 =
        // 0x3F803, and the request itself. The response header and the response are still zero
        // when sent.
        std::vector<std::uint8_t> expected{31, 0, 0, 0, 16,   0, 0, 0,   18,
                                           0,  0, 0, 3, 0xF8, 3, 0, 'a', 'b'};
        expected.resize(31);
        EXPECT_EQ(sent, expected);
        EXPECT_EQ(response, 0x77);

        EXPECT_EQ(tz_boot_command(), 0);
        // Total 40, response at 16 + 8 = 24, and 1 << 10 | 9 = 0x409. The request is the words 1
        // and 0.
        expected = {40, 0, 0, 0, 16, 0, 0, 0, 24, 0, 0, 0, 9, 4, 0, 0, 1};
        expected.resize(40);
        EXPECT_EQ(sent, expected);

        const char request[171] = {};
        // With the 28 header bytes and one of response, 171 makes 200 and is refused; 170 makes
        // 199 and fits.
        EXPECT_EQ(tz_syscall(1, 1, request, 171, &response, 1), -15);
        EXPECT_EQ(tz_syscall(1, 1, request, 170, &response, 1), 0);
        status = -17;
        EXPECT_EQ(tz_syscall(1, 1, nullptr, 0, nullptr, 0), -17);
        // Not a status the legacy table knows, so it becomes the general error.
        status = -6;
        EXPECT_EQ(tz_syscall(1, 1, nullptr, 0, nullptr, 0), -1);
    });
}

TEST(Scm, ACookieThatCannotBeWrittenIsFatal) {
    EXPECT_EXIT(run([] {
                    // The -1 below must meet the write, not the convention query.
                    scm_armv8_check();
                    secure::script_monitor([](const Call&) { return Scripted{-1}; });
                    tz_set_dload_mode(0);
                }),
                testing::ExitedWithCode(hw::kResetStatus), "fatal error: scm");
}

TEST(Scm, OnlyMemoryOfOneRegionIsPassedOn) {
    run([] {
        static std::uint32_t elsewhere;
        EXPECT_EQ(draw(reinterpret_cast<std::uint32_t>(&elsewhere), 4), -16);
        std::uint32_t gone;
        {
            scm_buffer page(4096);
            ASSERT_EQ(create_scm_buffer(page), 0);
            gone = page.physical;
            // One byte too far: 4090 + 7 = 4097.
            EXPECT_EQ(draw(page.physical + 4090, 7), -16);
            // In 32 bits this end wraps round to the start of the page, so a check of the sum
            // alone would accept it.
            EXPECT_EQ(draw(page.physical + 1, ~0u), -16);
            // Ends exactly at 4096; the counts below show that just these 16 bytes were written.
            EXPECT_EQ(draw(page.physical + 4080, 16), 0);
            EXPECT_EQ(std::ranges::count(page.bytes().first(4080), 0), 4080);
            EXPECT_LT(std::ranges::count(page.bytes().last(16), 0), 16);
        }
        // The buffer went with its scope, and its old address is refused like foreign memory.
        EXPECT_EQ(draw(gone, 4), -16);
    });
}

TEST(Scm, ADeadWorldCostsOneLineAndFailsEveryCallThatNeedsIt) {
    run([] {
        std::uint32_t version;
        EXPECT_EQ(ask_version(&version), 0);
        EXPECT_EQ(version, 0x01401000u);

        std::string log;
        log_capture(&log);
        ::kill(secure::world_process(), SIGKILL);
        EXPECT_EQ(ask_version(&version), -1);
        EXPECT_EQ(ask_version(&version), -1);
        EXPECT_EQ(version, 0u);
        // Register access does not go through the dead process.
        EXPECT_EQ(tz_io_write(kCookie, 0), 0);
        log_capture(nullptr);
        EXPECT_EQ(std::ranges::count(log, '\n'), 1);
    });
}

TEST(Scm, TheAnswerToAThreadThatWasCutOffReachesNobodyElse) {
    // The test stops and wakes a real process, so time has to follow the host.
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        scm_buffer page(4096);
        ASSERT_EQ(create_scm_buffer(page), 0);
        // Starts the secure world, so there is a process to stop. Byte 100 lies outside the 16
        // bytes checked at the end.
        ASSERT_EQ(draw(page.physical + 100, 1), 0);

        ::kill(secure::world_process(), SIGSTOP);
        const auto victim = testing_kernel::spawn("victim", 50, [&] { draw(page.physical, 16); });
        scm_desc fast{.arginfo = 1, .args = {10}};
        // The victim's call is still open in the stopped world, so a fast call finds it busy,
        // while the register write below goes through.
        EXPECT_EQ(scm_call2_atomic(0x02000603, &fast), -55);
        EXPECT_EQ(tz_io_write_atomic(kCookie, 0), 0);
        kernel::thread_terminate(victim);
        testing_kernel::spawn("waker", 200, [] { ::kill(secure::world_process(), SIGCONT); });

        std::uint32_t version;
        // This thread has to get the lock the victim held, and its own answer instead of the one
        // still due to the victim.
        EXPECT_EQ(ask_version(&version), 0);
        EXPECT_EQ(version, 0x01401000u);
        // The draw of the terminated thread must not reach the page either.
        EXPECT_EQ(std::ranges::count(page.bytes().first(16), 0), 16);
    });
}

}  // namespace
