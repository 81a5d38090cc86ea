/*
 * Drives the clock device through its public interface on simulated hardware, then compares the
 * answers with registers, with the driver's own nodes and with what reached the power manager. The
 * small helpers wrap one operation each and go through call; most tests run their body inside
 * testing_clock::run, which provides the started driver. Frequency selection and the UART ratio
 * are plain functions and are tested without it. Faults and register watches are set in the middle
 * of a body, so the order of its steps matters.
 */
#include "core/systemdrivers/clock/clock.h"

#include <gtest/gtest.h>

#include "core/systemdrivers/clock/board.h"
#include "core/systemdrivers/clock/nodes.h"
#include "core/systemdrivers/clock/selection.h"
#include "core/systemdrivers/clock/testing.h"
#include "core/systemdrivers/clock/uart_clock.h"
#include "platform/hw/clock_controller.h"
#include "platform/hw/registers.h"
#include "platform/hw/rpm.h"
#include "platform/testing/fatal.h"

namespace {

using testing_clock::run;
using Interface = ClockInterface;

// Attaches and detaches around each operation; counts and frequencies live in the driver and
// outlast the handle. type_identity_t keeps the arguments out of deduction, so the member pointer
// alone fixes the types, and nullptr or a plain 0 converts to what the operation takes.
template <typename... Parameters>
int call(int (*Interface::*operation)(DalDeviceHandle*, Parameters...),
         std::type_identity_t<Parameters>... arguments) {
    DalDeviceHandle* clocks;
    EXPECT_EQ(DalSys_DeviceAttach(kClockDeviceId, &clocks), kDalOk);
    const int result = dal_call(clocks, operation, arguments...);
    DalSys_DeviceDetach(clocks);
    return result;
}

// An unknown name marks the test as failed but still returns null.
ClockNode* find(const char* name) {
    ClockNode* clock = nullptr;
    EXPECT_EQ(call(&Interface::Clock_GetClockId, name, &clock), kClockOk) << name;
    return clock;
}

int enable(ClockNode* clock) { return call(&Interface::Clock_EnableClock, clock); }
int disable(ClockNode* clock) { return call(&Interface::Clock_DisableClock, clock); }

int set(ClockNode* clock, std::uint32_t frequency, std::uint32_t match,
        std::uint32_t* result = nullptr) {
    return call(&Interface::Clock_SetClockFrequency, clock, frequency, match, result);
}

// Starts from all ones, so an operation that succeeds without writing its answer shows up.
std::uint32_t read(int (*Interface::*question)(DalDeviceHandle*, ClockNode*, std::uint32_t*),
                   ClockNode* clock) {
    std::uint32_t answer = ~0u;
    EXPECT_EQ(call(question, clock, &answer), kClockOk);
    return answer;
}

// Bit 31 of a source's register tells that it runs.
bool runs(std::uint32_t source) { return hw::read32(hw::clock_source(source)) >> 31 != 0; }

// The supply level as the power manager has received it for that set; 0 also when it has none.
std::uint64_t rail(std::uint32_t set = kRpmActiveSet) {
    return hw::rpm_value(set, rpm_name("smpa"), 3, rpm_name("vlvl")).value_or(0);
}

// What the driver has worked out that it needs, whether or not it was sent. Compare with rail,
// which shows what arrived.
std::uint32_t asked_corner(ClockNeed need) {
    const ClockDriverCtxt& driver = clock_driver_context;
    return (need == ClockNeed::kRequired ? driver.required : driver.suppressible).corner;
}

TEST(Selection, FollowsTheMatchMode) {
    constexpr ClockMuxConfigType kPlan[] = {
        {120, {}, 0}, {80, {}, 0}, {200, {}, 0}, {}};  // in no order
    // For 100, both 80 and 120 are 20 away and the lower one wins; 101 is 21 from 80 but 19 from
    // 120. Match 4 is none of the modes, so nothing is chosen even though rows exist.
    constexpr struct {
        std::uint32_t hz, match, chosen;  // 0: none
    } kCases[] = {
        {100, kClockAtLeast, 120}, {100, kClockAtMost, 80},   {100, kClockClosest, 80},
        {101, kClockClosest, 120}, {100, kClockExact, 0},     {120, kClockExact, 120},
        {201, kClockAtLeast, 0},   {201, kClockClosest, 200}, {79, kClockAtMost, 0},
        {79, kClockClosest, 80},   {120, kClockAtMost, 120},  {100, 4, 0},
    };
    for (const auto& test : kCases) {
        // The two functions tell an entry's frequency and whether it may be used; here every row
        // may.
        const ClockMuxConfigType* entry = clock_select(
            kPlan, test.hz, test.match, [](const auto& each) { return each.hz; },
            [](const auto&) { return true; });
        EXPECT_EQ(entry != nullptr ? entry->hz : 0, test.chosen) << test.hz << " " << test.match;
    }
}

TEST(UartRatio, IsExactOrNearlySo) {
    constexpr struct {
        std::uint32_t baud, source, divider;
    } kCases[] = {{115'200, 800'000'000, 0},
                  {1200, 800'000'000, 0},
                  {3'000'000, 800'000'000, 2},
                  {57'600, 400'000'000, 8},
                  {921'600, 19'200'000, 1}};
    for (const auto& test : kCases) {
        const auto ratio = clock_uart_ratio(test.baud, test.source, test.divider);
        ASSERT_TRUE(ratio.has_value()) << test.baud;
        // Dividers count halves, and up to 2 they divide by nothing: 400 MHz with 8 feeds 100 MHz.
        // After m/n and the sixteen periods of a bit, the rate may be off by 0.01 percent.
        const double fed = test.source / (test.divider > 2 ? test.divider / 2.0 : 1);
        EXPECT_NEAR(fed * ratio->m / ratio->n / 16 / test.baud, 1, 0.0001) << test.baud;
    }
    // 300 baud needs 4,800 Hz, about 1/166,667 of the source, and is refused. 2,000,000 baud needs
    // 32 MHz, more than the 19.2 MHz fed in, and the counter can only lower a frequency.
    EXPECT_FALSE(clock_uart_ratio(300, 800'000'000, 0));
    EXPECT_FALSE(clock_uart_ratio(2'000'000, 19'200'000, 0));
    EXPECT_FALSE(clock_uart_ratio(0, 19'200'000, 0));
}

// As the USB driver does it.
TEST(Clock, SourceRunsWhileAClockNeedsIt) {
    run([] {
        ClockNode* usb = find("gcc_usb_hs_system_clk");
        ClockNode* crypto = find("gcc_crypto_clk");
        std::uint32_t mhz = 0;
        EXPECT_EQ(set(usb, 133, kClockMHz | kClockAtLeast, &mhz), kClockOk);
        EXPECT_GE(mhz, 133u);
        // Setting a frequency on a clock that is off does not start its source; enable does.
        EXPECT_FALSE(runs(kPll0));
        EXPECT_EQ(enable(usb), kClockOk);
        EXPECT_TRUE(runs(kPll0));
        EXPECT_EQ(read(&Interface::Clock_IsClockOn, usb), 1u);
        EXPECT_EQ(read(&Interface::Clock_GetClockFrequency, usb), 133'333'333u);
        EXPECT_NEAR(read(&Interface::Clock_CalcClockFrequency, usb), 133'333'333, 1000);

        EXPECT_EQ(set(crypto, 100'000, kClockKHz | kClockExact), kClockOk);
        EXPECT_EQ(enable(crypto), kClockOk);
        EXPECT_EQ(enable(crypto), kClockOk);
        // With usb off and one of crypto's two enables left, the PLL must go on running for crypto
        // alone.
        EXPECT_EQ(disable(usb), kClockOk);
        EXPECT_EQ(disable(crypto), kClockOk);
        EXPECT_TRUE(runs(kPll0));
        EXPECT_EQ(read(&Interface::Clock_IsClockOn, usb), 0u);
        // Changing to the crystal while the clock runs gives the PLL back, and nobody else needs
        // it.
        EXPECT_EQ(set(crypto, 19'200'000, kClockExact), kClockOk);  // from the crystal
        EXPECT_FALSE(runs(kPll0));
        EXPECT_EQ(read(&Interface::Clock_IsClockOn, crypto), 1u);
        EXPECT_EQ(disable(crypto), kClockOk);
        EXPECT_EQ(disable(crypto), kClockOk);  // never below none
        // Had the extra disable brought the count to -1, this enable would only reach 0 and the
        // clock would stay off.
        EXPECT_EQ(enable(crypto), kClockOk);
        EXPECT_EQ(read(&Interface::Clock_IsClockOn, crypto), 1u);
    });
}

TEST(Clock, StartsFromWhatTheBootLoaderLeft) {
    run([] {
        EXPECT_EQ(testing_npa::log_text("Clock Log").find("Unable"), std::string::npos)
            << testing_npa::log_text("Clock Log");
        // Each domain must show a known frequency without having been set, and none is slower than
        // the crystal.
        for (const ClockDomainNode& domain : clock_driver_context.all_domains()) {
            std::uint32_t hz = 0;
            EXPECT_EQ(clock_domain_hz(domain, &hz), kClockOk) << domain.hal->clocks[0].name;
            EXPECT_GE(hz, 19'200'000u);
        }
    });
}

TEST(Clock, RefusesWhatItCannotDo) {
    run([] {
        ClockNode* clock = nullptr;
        EXPECT_EQ(call(&Interface::Clock_GetClockId, "none", &clock), kClockUnknownName);
        EXPECT_EQ(call(&Interface::Clock_GetClockId, nullptr, &clock), kClockBadArgument);
        ClockNode* usb = find("gcc_usb_hs_system_clk");
        const std::uint32_t before = read(&Interface::Clock_GetClockFrequency, usb);
        // The USB plan has 80 and 133.3 MHz, but nothing at exactly 100.
        EXPECT_EQ(set(usb, 100'000'000, kClockExact), kClockNotSupported);
        // 5,000,000,000 Hz is more than 32 bits hold and more than the plan's fastest row. After
        // both refusals the old frequency must still stand.
        EXPECT_EQ(set(usb, 5000, kClockMHz | kClockAtLeast), kClockNotSupported);
        EXPECT_EQ(read(&Interface::Clock_GetClockFrequency, usb), before);
        // The bus clocks sit in a fixed domain without a plan, so even a request that the present
        // 100 MHz meets is refused.
        EXPECT_EQ(set(find("gcc_crypto_ahb_clk"), 1, kClockAtLeast), kClockNotSupported);
        EXPECT_EQ(read(&Interface::Clock_GetClockFrequency, find("gcc_crypto_ahb_clk")),
                  100'000'000u);
        EXPECT_EQ(call(&Interface::configure_clock, usb, 0), kClockBadConfiguration);
        EXPECT_EQ(call(&Interface::configure_clock, usb, 11), kClockOk);
        EXPECT_EQ(call(&Interface::Clock_InvertClock, find("gcc_crypto_clk"), 1),
                  kClockNotSupported);
        // Inputs go from 0 to 3, so 4 is the first that does not exist.
        EXPECT_EQ(call(&Interface::select_external_source, usb, 1, 4, 0, 0, 0, 0),
                  kClockBadArgument);

        EXPECT_EQ(call(&Interface::set_uart_clock, find("gcc_serial_ahb_clk"), 0, 9600, nullptr),
                  kClockFailed);  // the power manager's

        // kClockFlags marks this clock kClockInternal, which closes it to callers of the
        // interface.
        ClockNode* cpu = find(kCpuClock);
        EXPECT_EQ(enable(cpu), kClockError);
        EXPECT_EQ(set(cpu, 800, kClockMHz), kClockError);
    });
}

TEST(Clock, OneThatStaysOffIsLoggedOnly) {
    run([] {
        // Block 2, clock 0 is gcc_usb_hs_system_clk in the board's tables. Enable still answers
        // kClockOk, so the log is the only trace.
        hw::clock_fault(hw::clock_branch(2, 0), hw::ClockFault::kStaysOff);
        EXPECT_EQ(enable(find("gcc_usb_hs_system_clk")), kClockOk);
        EXPECT_NE(testing_npa::log_text("Clock Log")
                      .find("WARNING:Unable to turn ON clock: gcc_usb_hs_system_clk."),
                  std::string::npos);
    });
}

TEST(Clock, HardwareThatDoesNotFollowIsFatal) {
    // The frequency is set before the fault, so only switching meets it. A source that stays off
    // stops the enable; a root that stays on shows only when the disable turns it off, which is
    // why both calls are needed.
    const auto use = [](std::uint32_t address, hw::ClockFault fault) {
        run([=] {
            ClockNode* usb = find("gcc_usb_hs_system_clk");
            set(usb, 133, kClockMHz);
            hw::clock_fault(address, fault);
            enable(usb);
            disable(usb);
        });
    };
    EXPECT_FATAL(use(hw::clock_source(kPll0), hw::ClockFault::kStaysOff), "ClockDriver");
    EXPECT_FATAL(use(hw::clock_root(2), hw::ClockFault::kStaysOn), "ClockDriver");
}

TEST(Clock, FlagsKeepClocksOnWhileCountsFall) {
    run([] {
        ClockNode* usb = find("gcc_usb_hs_system_clk");
        set(usb, 133, kClockMHz);
        // With this flag the count still falls to 0, but clock and source keep running.
        clock_driver_context.flags |= kClocksNeverOff;
        enable(usb);
        disable(usb);
        EXPECT_EQ(usb->references, 0u);
        EXPECT_EQ(read(&Interface::Clock_IsClockOn, usb), 1u);
        EXPECT_TRUE(runs(kPll0));
        clock_driver_context.flags &= ~kClocksNeverOff;
        // A fresh pair is needed after clearing the flag: the disable that reaches 0 does the
        // switching off.
        enable(usb);
        disable(usb);
        EXPECT_FALSE(runs(kPll0));
    });
}

TEST(Voltage, FollowsTheHighestOfEachKind) {
    run([] {
        ClockNode* usb = find("gcc_usb_hs_system_clk");
        ClockNode* crypto = find("gcc_crypto_clk");
        crypto->flags |= kClockSuppressible;
        set(usb, 133, kClockMHz);
        set(crypto, 160, kClockMHz);
        // Frequencies alone ask for no voltage; only clocks that are on count.
        EXPECT_EQ(asked_corner(ClockNeed::kRequired), kCornerOff);

        enable(crypto);
        EXPECT_EQ(asked_corner(ClockNeed::kSuppressible), kCornerTurbo);  // the processor's
        enable(usb);
        EXPECT_EQ(asked_corner(ClockNeed::kRequired), kCornerLowPlus);
        // The sleep set gets the required corner only, low plus for 133 MHz, and not the
        // processor's turbo, which is suppressible.
        EXPECT_EQ(rail(kRpmSleepSet), kCornerRpmLevels[kCornerLowPlus]);

        clock_voltage_defer();
        set(usb, 177, kClockMHz);
        // 177 MHz selects the row of 177,777,777 Hz at nominal. The driver's own figure moves at
        // once, while the supply keeps its old level until the resume sends the new one.
        EXPECT_EQ(asked_corner(ClockNeed::kRequired), kCornerNominal);
        EXPECT_EQ(rail(kRpmSleepSet), kCornerRpmLevels[kCornerLowPlus]);
        clock_voltage_resume(true);
        EXPECT_EQ(rail(kRpmSleepSet), kCornerRpmLevels[kCornerNominal]);

        // Lets earlier messages finish, so that the one found in flight below belongs to the
        // disable.
        testing_kernel::sleep_ms(10);
        disable(usb);
        EXPECT_EQ(asked_corner(ClockNeed::kRequired), kCornerOff);
        EXPECT_NE(rpm_message_in_flight(), 0u);  // lowering does not wait
    });
}

TEST(Source, TurnsFromSuppressibleToRequiredWithoutASwitch) {
    run([] {
        ClockSourceNode* pll;
        ASSERT_EQ(call(&Interface::Clock_GetSourceId, "gpll0", &pll), kClockOk);
        // Gives an optional, and an empty one equals neither 0 nor 1, so the checks also prove
        // that a value was sent.
        const auto crystal_in_sleep = [] {
            return hw::rpm_value(kRpmSleepSet, rpm_name("clk0"), 0, rpm_name("Enab"));
        };
        ClockNode* crypto = find("gcc_crypto_clk");
        crypto->flags |= kClockSuppressible;
        set(crypto, 100, kClockMHz);
        enable(crypto);
        EXPECT_TRUE(runs(kPll0));
        EXPECT_EQ(crystal_in_sleep(), 0u);

        // Static, because the watch function has no captures.
        static int writes;
        hw::clock_watch([](std::uint32_t address) { writes += address == hw::kSourceVotes; });
        // A direct enable counts as required, so the crystal must now stay on in sleep although
        // crypto itself could do without.
        EXPECT_EQ(call(&Interface::Clock_EnableSource, pll), kClockOk);
        EXPECT_EQ(crystal_in_sleep(), 1u);
        EXPECT_EQ(pll->vote.need, ClockNeed::kRequired);
        EXPECT_EQ(call(&Interface::Clock_DisableSource, pll), kClockOk);
        // The source's own count is already 0; this extra call must not take away the hold that
        // crypto has on it.
        EXPECT_EQ(call(&Interface::Clock_DisableSource, pll), kClockOk);  // not the clock's
        EXPECT_EQ(crystal_in_sleep(), 0u);
        EXPECT_EQ(pll->vote.need, ClockNeed::kSuppressible);
        // The PLL ran throughout, so changing the kind of need must not touch the vote register.
        // The one write comes when crypto, the last user, lets go.
        EXPECT_EQ(writes, 0);
        disable(crypto);
        EXPECT_EQ(writes, 1);
        EXPECT_FALSE(runs(kPll0));
    });
}

TEST(Source, ChangesItsFrequencyWhileItRuns) {
    run([] {
        ClockSourceNode* pll;
        std::uint32_t mhz = 0;
        ASSERT_EQ(call(&Interface::Clock_GetSourceId, "cpu_pll", &pll), kClockOk);
        EXPECT_EQ(
            call(&Interface::set_source_frequency, pll, 1100, kClockMHz | kClockAtLeast, &mhz),
            kClockOk);
        // The first row of at least 1100 MHz is 1,190.4 MHz, and the result is cut to whole MHz.
        EXPECT_EQ(mhz, 1190u);
        // The processor is fed from this PLL undivided, so its clock follows.
        EXPECT_NEAR(read(&Interface::Clock_CalcClockFrequency, find(kCpuClock)), 1'190'400'000,
                    1000);
        ASSERT_EQ(call(&Interface::Clock_GetSourceId, "gpll0", &pll), kClockOk);
        // The only frequency of gpll0 is 800 MHz, so nothing is at most 1 MHz.
        EXPECT_EQ(call(&Interface::set_source_frequency, pll, 1, kClockMHz | kClockAtMost, &mhz),
                  kClockNotSupported);
    });
}

TEST(Uart, GetsSixteenPeriodsABit) {
    run([] {
        ClockNode* uart = find("gcc_uart1_clk");
        set(uart, 48, kClockMHz);
        enable(uart);
        std::uint32_t hz = 0;
        EXPECT_EQ(call(&Interface::set_uart_clock, uart, 0, 115'200, &hz), kClockOk);
        EXPECT_EQ(hz, 115'200u * 16);
        EXPECT_NEAR(read(&Interface::Clock_CalcClockFrequency, uart), 115'200 * 16, 1000);
        // 4,000,000 x 16 = 64 MHz. That is above the last row of kUartCorners, 48 MHz, and needs
        // nominal.
        EXPECT_EQ(call(&Interface::set_uart_clock, uart, 0, 4'000'000, &hz), kClockOk);
        EXPECT_EQ(uart->domain->vote.corner, kCornerNominal);
        // The clock is on while it moves to the external input, so the PLL loses its last user;
        // the answer is the 5 MHz stated by the caller. Going back to 48 MHz must start the PLL
        // again.
        EXPECT_EQ(call(&Interface::select_external_source, uart, 5'000'000, 1, 0, 0, 0, 0),
                  kClockOk);
        EXPECT_EQ(read(&Interface::Clock_GetClockFrequency, uart), 5'000'000u);
        EXPECT_FALSE(runs(kPll0));
        EXPECT_EQ(set(uart, 48, kClockMHz), kClockOk);
        EXPECT_TRUE(runs(kPll0));
    });
}

TEST(Clock, ResetsDividesAndInverts) {
    run([] {
        ClockNode* usb = find("gcc_usb_hs_system_clk");
        enable(usb);
        static std::vector<std::uint32_t> held;
        // Notes the block's reset register after each write: a pulse must give 1 and then 0.
        hw::clock_watch([](std::uint32_t address) {
            if (address == hw::clock_block(2)) held.push_back(hw::read32(address));
        });
        EXPECT_EQ(call(&Interface::Clock_ResetClock, usb, kClockPulse), kClockOk);
        EXPECT_EQ(held, (std::vector<std::uint32_t>{1, 0}));
        EXPECT_EQ(call(&Interface::Clock_ResetClock, usb, kClockPulse + 1), kClockBadArgument);
        EXPECT_EQ(call(&Interface::Clock_SetClockDivider, usb, 4), kClockOk);
        EXPECT_EQ(call(&Interface::Clock_InvertClock, usb, 1), kClockOk);
        // The clock still has the crystal's 19.2 MHz, and 19.2 / 4 = 4.8. This divider counts
        // whole steps, unlike the halves in the board's plans.
        EXPECT_EQ(read(&Interface::Clock_CalcClockFrequency, usb), 4'800'000u);
        EXPECT_NE(hw::read32(hw::clock_branch(2, 0)) & hw::kBranchInvert, 0u);

        ClockPowerDomainNode* supply;
        ASSERT_EQ(call(&Interface::Clock_GetPowerDomainId, "VDD_USB_HS", &supply), kClockOk);
        EXPECT_EQ(call(&Interface::Clock_EnablePowerDomain, supply), kClockOk);
        EXPECT_EQ(call(&Interface::Clock_EnablePowerDomain, supply), kClockOk);
        EXPECT_EQ(call(&Interface::Clock_DisablePowerDomain, supply), kClockOk);
        // One of two enables is left, so the domain is still on, with bits 0 and 31 set; the last
        // disable clears both.
        EXPECT_EQ(hw::read32(hw::power_domain(0)), 1u | 1u << 31);
        EXPECT_EQ(call(&Interface::Clock_DisablePowerDomain, supply), kClockOk);
        EXPECT_EQ(hw::read32(hw::power_domain(0)), 0u);
    });
}

TEST(Clock, TellsItsState) {
    run([] {
        ClockNode* usb = find("gcc_usb_hs_system_clk");
        set(usb, 133, kClockMHz);
        enable(usb);
        ULogHandle log;
        ULogFront_CreateLog(&log, "state", 8192, 0, 0);
        EXPECT_EQ(call(&Interface::Clock_LogState, log, 0), kClockOk);
        const std::string text = testing_npa::log_text("state");
        // The usb row reads by the header's columns: on, enabled, not in reset, one reference,
        // 133,333,333 Hz configured. The calculated frequency is -1 because flag bit 0, which asks
        // for measuring, is not set.
        for (const char* line :
             {",CLOCK,ON,ENABLED,RESET,REF COUNT,FREQ CONFIG,FREQ CALC,VOLTAGE,SOURCE\n",
              ",gcc_usb_hs_system_clk,1,1,0,1,133333333,-1,6,2\n",
              "\n\n\n,POWER DOMAIN,ON,ENABLED,REF COUNT\n,VDD_USB_HS,0,0,0\n"}) {
            EXPECT_NE(text.find(line), std::string::npos) << line << text;
        }
        EXPECT_EQ(call(&Interface::Clock_LogState, nullptr, 0), kClockBadArgument);
    });
}

TEST(SelfTest, FindsTheClockThatStaysOff) {
    run([] {
        clock_self_test();
        EXPECT_NE(testing_npa::log_text("Clock BIST Log").find("Clock BIST Passed!"),
                  std::string::npos)
            << testing_npa::log_text("Clock BIST Log");
        // Block 9, clock 0 is gcc_i2c_clk; the test has to name the one clock that fails.
        hw::clock_fault(hw::clock_branch(9, 0), hw::ClockFault::kStaysOff);
        clock_self_test();
        EXPECT_NE(testing_npa::log_text("Clock BIST Log").find("gcc_i2c_clk is not on"),
                  std::string::npos);
    });
}

TEST(RandomGenerator, HasItsClockBeforeAndAfterTheStart) {
    // Uses the power manager's runner with the clock devices listed, because the driver must not
    // be started yet: the body does that itself, half way through.
    testing_rpm::run(
        [] {
            // Here a clear bit 31 means that the clock is on.
            const auto is_on = [] { return hw::read32(0x1813004) >> 31 == 0; };
            ASSERT_EQ(busywait_init(), 0);
            // Bit 0 stands for a vote that is already there. Enabling must add bit 8 and keep it,
            // which gives 0x101.
            hw::write32(0x1845004, 1);
            EXPECT_EQ(clock_prng_enable(), 0);
            EXPECT_EQ(clock_prng_enable(), 0);
            EXPECT_EQ(hw::read32(0x1845004), 0x101u);
            EXPECT_EQ(clock_prng_disable(), 0);
            EXPECT_TRUE(is_on());
            // One of the two early enables is still open. The driver has to take it over: the
            // clock stays on through the start and through another pair, and goes off only with
            // the disable that closes the early one.
            clk_regime_init();
            EXPECT_TRUE(is_on());
            EXPECT_EQ(clock_prng_enable(), 0);
            EXPECT_EQ(clock_prng_disable(), 0);
            EXPECT_TRUE(is_on());
            EXPECT_EQ(clock_prng_disable(), 0);
            EXPECT_FALSE(is_on());
        },
        testing_clock::kDevices);
}

}  // namespace
