// Tries every clock once: each frequency of its plan, on, measured, off.
#include "core/services/timetick/busywait.h"
#include "core/systemdrivers/clock/nodes.h"

namespace {

ClockDriverCtxt& driver = clock_driver_context;

struct Verdict {
    std::uint32_t tests = 0;
    std::uint32_t failures = 0;

    template <typename... Arguments>
    void check(bool passed, const char* format, Arguments... arguments) {
        ++tests;
        if (passed) return;
        ++failures;
        ulog_print(driver.test_log, format, arguments...);
    }
};

bool is(const ClockNode& clock, bool (*HalClockControl::*question)(const HalClock&), bool wanted) {
    const auto ask = clock.hal->control->*question;
    return ask == nullptr || ask(*clock.hal) == wanted;
}

void check_rate(const ClockNode& clock, Verdict& verdict) {
    std::uint32_t wanted;
    if (clock.hal->debug_input == 0 || clock_domain_hz(*clock.domain, &wanted) != kClockOk) return;
    const std::uint32_t got = hal_measure(*clock.hal);
    verdict.check(hal_is_frequency(got, wanted),
                  "   Measured frequency mismatch -- wanted: %d Hz vs got: %d Hz", wanted, got);
}

void check_running(const ClockNode& clock, Verdict& verdict) {
    verdict.check(is(clock, &HalClockControl::is_enabled, true), "   %s is not enabled",
                  clock.name);
    verdict.check(is(clock, &HalClockControl::is_on, true), "   %s is not on", clock.name);
    check_rate(clock, verdict);
}

void run_once(ClockNode& clock, Verdict& verdict) {
    const bool enabled = clock_enable(clock) == kClockOk;
    verdict.check(enabled, "   %s cannot be enabled", clock.name);
    if (!enabled) return;
    check_running(clock, verdict);
    clock_disable(clock);
    std::uint32_t polls = 0;
    while (!is(clock, &HalClockControl::is_on, false) && polls < kHalPolls) {
        busywait(1);
        ++polls;
    }
    verdict.check(polls < kHalPolls, "   %s does not turn off", clock.name);
}

void run_plan(ClockNode& clock, Verdict& verdict) {
    const ClockMuxConfigType* before = clock.domain->config;
    for (const ClockMuxConfigType* entry = clock.domain->plan; entry->hz != 0; ++entry) {
        if (!chip_fits(entry->chips, driver.chip)) continue;
        std::uint32_t got = 0;
        clock_set_frequency(clock, entry->hz, kClockExact, &got);
        verdict.check(got == entry->hz, "   Frequency mismatch -- wanted: %d Hz vs got: %d Hz",
                      entry->hz, got);
        run_once(clock, verdict);
    }
    if (before != nullptr) clock_domain_switch(*clock.domain, *before);
}

void test(ClockNode& clock, Verdict& verdict) {
    ulog_print(driver.test_log, "Testing %s...", clock.name);
    if (hal(clock.hal->control, &HalClockControl::is_enabled, *clock.hal)) {
        check_running(clock, verdict);
    } else if (clock.domain->plan != nullptr && !clock.domain->references.any()) {
        run_plan(clock, verdict);
    } else {
        run_once(clock, verdict);
    }
}

}  // namespace

void clock_self_test() {
    ClockLock lock;
    if (driver.test_log == nullptr) {
        ULogFront_CreateLog(&driver.test_log, "Clock BIST Log", driver.test_log_bytes, 0, 0);
        ulog_header(driver.test_log, "Content-Type: text/tagged-log-1.0;");
    }
    Verdict verdict;
    for (ClockNode& clock : driver.all_clocks()) test(clock, verdict);
    if (verdict.failures == 0) {
        ulog_print(driver.test_log, "Clock BIST Passed!");
    } else {
        ulog_print(driver.test_log, "Clock BIST Failed %d out of %d tests!", verdict.failures,
                   verdict.tests);
    }
}
