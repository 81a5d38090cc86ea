/*
 * Converts between time units and counts at the fixed rate hw::kCountsPerSecond, so it needs no
 * timer device; 2 milliseconds make 38,400 counts at 19.2 MHz.
 */
#include "core/services/timetick/sysclock.h"

#include "core/services/timetick/units.h"
#include "platform/hw/clock.h"

std::uint64_t kron_sysclock_units_to_ticks(std::uint64_t value, std::uint32_t unit) {
    if (unit > units::kSeconds) return kSysclockBadUnit;
    return units::to_counts(value, unit, hw::kCountsPerSecond);
}

std::uint64_t kron_sysclock_ticks_to_units(std::uint64_t ticks, std::uint32_t unit) {
    if (unit > units::kSeconds) return kSysclockBadUnit;
    return units::from_counts(ticks, unit, hw::kCountsPerSecond);
}
