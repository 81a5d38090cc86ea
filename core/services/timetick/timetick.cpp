#include "core/services/timetick/timetick.h"

#include "core/debugtools/err.h"
#include "core/kernel/mutexes.h"
#include "core/services/timetick/system_timer.h"
#include "core/services/timetick/units.h"

namespace {

constexpr std::uint32_t kCountsPerSecond = 19'200'000;
constexpr std::uint32_t kCountsPerMs = 19'200;

DalDeviceHandle* timer;
kron_mutex_t mutex;

std::uint32_t low(std::uint64_t value) { return static_cast<std::uint32_t>(value); }

}  // namespace

void timetick_client_init() {
    if (timer != nullptr) return;
    if (DalSys_DeviceAttachByName("SystemTimer", &timer) != kDalOk) {
        ERR_FATAL("timetick.c", __LINE__, 0, 0, 0);
    }
    const std::uint32_t status = kron_pimutex_init(&mutex);
    if (status != kernel::kSuccess) ERR_FATAL("timetick.c", __LINE__, status, 0, 0);
}

std::uint64_t timetick_get_sclk64() {
    std::uint64_t count;
    dal_call(timer, &SystemTimerInterface::get_count, &count);
    return count / kCountsPerSclk;
}

std::uint32_t timetick_get() { return low(timetick_get_sclk64()); }

std::uint64_t timetick_get_ms() {
    Lock lock(mutex);
    return timetick_sclk_to_ms(timetick_get_sclk64());
}

std::uint32_t timetick_sclk_to_ms32(std::uint32_t sclk) { return low(timetick_sclk_to_ms(sclk)); }

std::uint64_t timetick_sclk_to_ms(std::uint64_t sclk) {
    return (sclk * kCountsPerSclk + kCountsPerMs / 2) / kCountsPerMs;
}

std::uint32_t timetick_ms_to_sclk(std::uint32_t ms) { return low(timetick_ms_to_sclk64(ms)); }

std::uint64_t timetick_ms_to_sclk64(std::uint64_t ms) {
    return units::scale(ms, kCountsPerMs, kCountsPerSclk);
}

std::uint32_t timetick_us_to_sclk(std::uint32_t us) { return low(timetick_us_to_sclk64(us)); }

std::uint64_t timetick_us_to_sclk64(std::uint64_t us) {
    return units::scale(us, 192, 10 * kCountsPerSclk);
}

std::uint64_t timetick_sclk_to_us(std::uint64_t sclk) {
    return units::scale(sclk, 10 * kCountsPerSclk, 192);
}

std::uint32_t timetick_cvt_to_sclk(std::uint32_t value, std::uint32_t unit) {
    return low(timetick_cvt_to_sclk64(value, unit));
}

std::uint64_t timetick_cvt_to_sclk64(std::uint64_t value, std::uint32_t unit) {
    switch (unit) {
        case units::kMicroseconds:
            return timetick_us_to_sclk64(value);
        case units::kMilliseconds:
            return timetick_ms_to_sclk64(value);
        case units::kSeconds:
            return units::scale(value, kCountsPerSecond, kCountsPerSclk);
        case units::kMinutes:
            return timetick_cvt_to_sclk64(value * 60, units::kSeconds);
        case units::kHours:
            return timetick_cvt_to_sclk64(value * 3600, units::kSeconds);
        default:
            return value;
    }
}

std::uint32_t timetick_cvt_from_sclk(std::uint32_t sclk, std::uint32_t unit) {
    return low(timetick_cvt_from_sclk64(sclk, unit));
}

std::uint64_t timetick_cvt_from_sclk64(std::uint64_t sclk, std::uint32_t unit) {
    switch (unit) {
        case units::kMicroseconds:
            return timetick_sclk_to_ms(sclk * 10) * 100;
        case units::kMilliseconds:
            return timetick_sclk_to_ms(sclk);
        case units::kSeconds:
        case units::kMinutes:
        case units::kHours:
            return units::from_counts(sclk * kCountsPerSclk, unit, kCountsPerSecond);
        default:
            return sclk;
    }
}

std::uint64_t timetick_cvt_from_usec(std::uint64_t us, std::uint32_t unit) {
    if (unit == units::kTicks) return timetick_us_to_sclk64(us);
    return unit <= units::kHours ? units::from_us(us, unit) : 0;
}

std::uint64_t timetick_cvt_to_usec(std::uint64_t value, std::uint32_t unit) {
    return unit == units::kTicks ? timetick_sclk_to_us(value) : units::to_us(value, unit);
}

std::uint32_t timetick_diff_cvt(std::uint32_t start, std::uint32_t end, std::uint32_t unit) {
    return timetick_cvt_from_sclk(end - start, unit);
}

std::uint32_t timetick_elapsed(std::uint32_t start, std::uint32_t unit) {
    return timetick_diff_cvt(start, timetick_get(), unit);
}
