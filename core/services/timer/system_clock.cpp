/*
 * Reads the counter and converts units through the device handle, which `timer_init` must have
 * attached before. Unit 0 means plain counts in the 64-bit forms, which return it unconverted, but
 * sleep-clock ticks in the 32-bit ones.
 */
#include "core/services/timer/system_clock.h"

#include "core/services/timetick/timetick.h"

DalDeviceHandle* timer_device;

std::uint64_t timer_now() {
    std::uint64_t now = 0;
    dal_call(timer_device, &SystemTimerInterface::get_count, &now);
    return now;
}

std::uint64_t timer_to_ticks(std::uint64_t value, std::uint32_t unit) {
    if (unit == 0) return value;
    std::uint64_t ticks = 0;
    dal_call(timer_device, &SystemTimerInterface::Timetick_CvtToTimetick64, value, unit, &ticks);
    return ticks;
}

std::uint64_t timer_from_ticks(std::uint64_t ticks, std::uint32_t unit) {
    if (unit == 0) return ticks;
    std::uint64_t value = 0;
    dal_call(timer_device, &SystemTimerInterface::Timetick_CvtFromTimetick64, ticks, unit, &value);
    return value;
}

std::uint64_t timer_to_ticks32(std::uint32_t value, std::uint32_t unit) {
    // Widened before the multiplication, so that a large 32-bit value does not wrap.
    return unit == 0 ? std::uint64_t{value} * kCountsPerSclk : timer_to_ticks(value, unit);
}

std::uint32_t timer_from_ticks32(std::uint64_t ticks, std::uint32_t unit) {
    // Part of a sleep-clock tick is dropped, and a result beyond 32 bits keeps only its low half.
    return static_cast<std::uint32_t>(unit == 0 ? ticks / kCountsPerSclk
                                                : timer_from_ticks(ticks, unit));
}
