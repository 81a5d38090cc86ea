#include "core/securemsm/random/random.h"
#include "core/services/time/time.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("LocOSIface");

namespace {

// A clock that nobody has set stays below this for three days and a half.
constexpr std::uint64_t kLeastValidMs = 315'360'000;

}  // namespace

std::uint64_t LocOSIface::timeOfDayMs() {
    const std::uint64_t ms = time_get_ms_u64();
    if (ms <= kLeastValidMs) LOC_LOG(MEDIUM, "suspicious time of day: %llu ms", ms);
    return ms;
}

std::uint32_t LocOSIface::timeOfDaySeconds() { return timeOfDayMs() / 1000; }

bool LocOSIface::isTimeValid() { return timeOfDayMs() > kLeastValidMs; }

time_julian_type LocOSIface::julianTime() {
    const std::uint32_t seconds = timeOfDaySeconds();
    time_julian_type now;
    time_jul_from_secs(seconds, &now);
    LOC_LOG(LOW, "julian time now: secs: 0x%x%x y %u m %u d %u h %u m %u s %u", 0, seconds,
            now.year, now.month, now.day, now.hour, now.minute, now.second);
    return now;
}

std::uint64_t LocOSIface::uptimeMs() {
    std::uint64_t ms = 0;
    time_get_uptime_ms(&ms);
    return ms;
}

std::uint32_t LocOSIface::rtcSeconds() { return time_get_rtc_secs(); }

bool LocOSIface::knowsAge(std::uint32_t storedSeconds) { return time_knows_age(storedSeconds); }

LocOSIface::UnixTime LocOSIface::unixTime() {
    const std::uint64_t ms = unixTimeMs();
    return {ms / 1000, static_cast<std::uint32_t>(ms % 1000 * 1000)};
}

std::uint64_t LocOSIface::unixTimeMs() { return timeOfDayMs() + kTimeEpochFrom1970 * 1000ull; }

std::uint32_t LocOSIface::randomBytes(void* buffer, std::uint32_t count) {
    if (secure_random_bytes(count, buffer) == 0) return count;
    LOC_LOG(ERROR, "no source for %u random bytes", count);
    return 0;
}
