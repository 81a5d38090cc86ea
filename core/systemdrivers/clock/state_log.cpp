// All clocks and power domains as rows of text.
#include "core/debugtrace/writers/writers.h"
#include "core/systemdrivers/clock/nodes.h"

namespace {

// What a clock or power domain cannot tell.
constexpr std::uint32_t kUnknown = ~0u;

// A control without this function cannot answer, which gives kUnknown; %d prints that as -1.
// Otherwise the answer is 0 or 1.
template <typename Hardware, typename Control>
std::uint32_t ask(const Hardware& hardware, bool (*Control::*question)(const Hardware&)) {
    if (hardware.control->*question == nullptr) return kUnknown;
    return (hardware.control->*question)(hardware);
}

// Writes one row. Frequency, corner and source belong to the domain, so clocks that share a domain
// show the same values there. A frequency that cannot be had is shown as 0, a missing source as
// -1.
int log_clock(ULogHandle log, const ClockNode& clock, bool measured) {
    const ClockDomainNode& domain = *clock.domain;
    std::uint32_t hz = 0;
    if (clock_domain_hz(domain, &hz) != kClockOk) hz = 0;
    const std::uint32_t is_on = ask(*clock.hal, &HalClockControl::is_on);
    const std::uint32_t is_enabled = ask(*clock.hal, &HalClockControl::is_enabled);
    const std::uint32_t is_reset = ask(*clock.hal, &HalClockControl::is_reset);
    const std::uint32_t corner = domain.vote.corner;
    const std::uint32_t source = domain.source != nullptr ? domain.source->id : kUnknown;
    // The position in the driver's array identifies the clock in the trace event, which carries no
    // name.
    const std::uint32_t number = &clock - clock_driver_context.all_clocks().data();
    tracer_swevent_data(kTracerClockState, {number, is_on, clock.references, hz});
    // Measuring needs a debug input. Without one, or when not asked for, the row carries a fixed
    // -1 in that column, so that the columns still match the heading.
    if (measured && clock.hal->debug_input != 0) {
        return ulog_print(log, ",%s,%d,%d,%d,%d,%u,%u,%d,%d", clock.name, is_on, is_enabled,
                          is_reset, clock.references, hz, hal_measure(*clock.hal), corner, source);
    }
    return ulog_print(log, ",%s,%d,%d,%d,%d,%u,-1,%d,%d", clock.name, is_on, is_enabled, is_reset,
                      clock.references, hz, corner, source);
}

}  // namespace

// Prints the clocks, then the power domains. The first print that fails stops all further output,
// trace events included, and the result becomes kClockFailed.
int clock_log_state(ULogHandle log, bool measured) {
    int result =
        ulog_print(log, ",CLOCK,ON,ENABLED,RESET,REF COUNT,FREQ CONFIG,FREQ CALC,VOLTAGE,SOURCE");
    for (const ClockNode& clock : clock_driver_context.all_clocks()) {
        // After a failure the loop runs on but does nothing.
        if (result == kULogOk) result = log_clock(log, clock, measured);
    }
    for (const char* line : {"", "", ",POWER DOMAIN,ON,ENABLED,REF COUNT"}) {
        if (result == kULogOk) result = ulog_print(log, line);
    }
    for (const ClockPowerDomainNode& domain : clock_driver_context.all_power_domains()) {
        if (result != kULogOk) break;
        const std::uint32_t number = &domain - clock_driver_context.all_power_domains().data();
        const std::uint32_t is_on = ask(*domain.hal, &HalPowerDomainControl::is_on);
        tracer_swevent_data(kTracerPowerDomainState, {number, is_on, domain.references});
        result =
            ulog_print(log, ",%s,%d,%d,%d", domain.name, is_on,
                       ask(*domain.hal, &HalPowerDomainControl::is_enabled), domain.references);
    }
    return result == kULogOk ? kClockOk : kClockFailed;
}
