// The clocks themselves, as clients see them.
#include <cstring>

#include "core/debugtrace/writers/writers.h"
#include "core/services/timetick/busywait.h"
#include "core/systemdrivers/clock/nodes.h"
#include "core/systemdrivers/clock/selection.h"

namespace {

ClockDriverCtxt& driver = clock_driver_context;

ClockNeed need_of(const ClockNode& clock) {
    const bool suppressible =
        (clock.flags & kClockSuppressible) != 0 || (clock.domain->flags & kDomainSuppressible) != 0;
    return suppressible ? ClockNeed::kSuppressible : ClockNeed::kRequired;
}

// Its place in the driver's table.
std::uint32_t number_of(const ClockNode& clock) { return &clock - driver.all_clocks().data(); }

void log_switch(const ClockNode& clock, const char* format) {
    clock_note((clock.flags & kClockLogEnable) != 0 || (driver.flags & kLogEnable) != 0, format,
               clock.name);
}

void wait_until_on(const ClockNode& clock) {
    if (clock.hal->control->is_on == nullptr) return;
    for (std::uint32_t polls = 0; !clock.hal->control->is_on(*clock.hal); ++polls) {
        if (polls == kHalPolls) {
            clock_note(true, "WARNING:Unable to turn ON clock: %s.", clock.name);
            return;
        }
        busywait(1);
    }
}

}  // namespace

ClockNode* clock_find(const char* name) {
    for (ClockNode& clock : driver.all_clocks()) {
        if (std::strcmp(clock.name, name) == 0) return &clock;
    }
    return nullptr;
}

int clock_enable(ClockNode& clock) {
    if (clock.references == 0) {
        if (clock_domain_enable(*clock.domain, need_of(clock)) != kClockOk) return kClockFailed;
        hal(clock.hal->control, &HalClockControl::enable, *clock.hal);
        wait_until_on(clock);
        log_switch(clock, "%s (Enabled: 1)");
        tracer_swevent_data(kTracerClockSwitched, {number_of(clock), 1, 1});
    }
    ++clock.references;
    return kClockOk;
}

void clock_disable(ClockNode& clock) {
    if (clock.references == 0 || --clock.references != 0) return;
    const bool keep = (clock.flags & kClockNeverOff) != 0 || (driver.flags & kClocksNeverOff) != 0;
    if (!keep) {
        hal(clock.hal->control, &HalClockControl::disable, *clock.hal);
        log_switch(clock, "%s (Enabled: 0)");
        tracer_swevent_data(kTracerClockSwitched, {number_of(clock), 0, 0});
    }
    clock_domain_disable(*clock.domain, need_of(clock), keep);
}

int clock_set_frequency(ClockNode& clock, std::uint32_t frequency, std::uint32_t match,
                        std::uint32_t* result) {
    const ClockWish wish(frequency, match);
    ClockDomainNode& domain = *clock.domain;
    const ClockMuxConfigType* config = clock_select(
        domain.plan, wish.hz, wish.match, [](const auto& entry) { return entry.hz; },
        [](const ClockMuxConfigType& entry) {
            const std::uint32_t source = entry.mux.source;
            return chip_fits(entry.chips, driver.chip) &&
                   (source < kExternalSource || source >= kExternalSource + kExternalSources);
        });
    if (config == nullptr) return kClockNotSupported;
    if (config != domain.config && clock_domain_switch(domain, *config) != kClockOk) {
        return kClockFailed;
    }
    if (result != nullptr) *result = config->hz / wish.unit;
    clock_note((clock.flags & kClockLogFrequency) != 0 || (driver.flags & kLogFrequency) != 0,
               "%s (Freq: %lu)", clock.name, config->hz);
    tracer_swevent_data(kTracerClockFrequency, {number_of(clock), config->hz});
    return kClockOk;
}
