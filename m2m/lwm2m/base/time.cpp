#include "m2m/lwm2m/base/time.h"

#include <optional>

#include "core/services/time/time.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/m2mb/rtc/rtc.h"

using namespace lwm2m;

namespace {

std::optional<std::uint64_t> g_power_on_ms;  // the tick count at which the uptime was 0

}  // namespace

// Asks the time service itself: opening the clock device may wait for the modem, and may fail.
std::uint64_t Lwm2mCore_GetTickCountMs() {
    std::uint64_t uptime_ms = 0;
    time_get_uptime_ms(&uptime_ms);
    if (!g_power_on_ms) {
        std::uint64_t now_ms = 0;
        time_get_ms(&now_ms);
        // Another task may have come between.
        if (!g_power_on_ms) g_power_on_ms = kTimeEpochFrom1970 * 1000ull + now_ms - uptime_ms;
    }
    return *g_power_on_ms + uptime_ms;
}

void brant_lwm2m_time_now(TimeValue* out) {
    if (out == nullptr) return;
    const std::uint64_t ms = Lwm2mCore_GetTickCountMs();
    *out = {static_cast<std::uint32_t>(ms / 1000), static_cast<std::uint32_t>(ms % 1000)};
}

std::uint32_t brant_lwm2m_time_seconds(std::uint32_t* out) {
    const auto seconds = static_cast<std::uint32_t>(Lwm2mCore_GetTickCountMs() / 1000);
    if (out != nullptr) *out = seconds;
    return seconds;
}

int brant_lwm2m_utils_rtc_now_ms(std::uint64_t* out) {
    if (out == nullptr) return kBadArgument;
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    if (clock == m2mb::kDeviceError) return kFailed;
    M2MB_RTC_TIMEVAL_T now;
    const int result = m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIMEVAL, &now);
    m2mb_rtc_close(clock);
    if (result == m2mb::kDeviceError) return kFailed;
    *out = std::uint64_t{now.seconds} * 1000 + now.milliseconds;
    return 0;
}

int brant_lwm2m_utils_rtc_elapsed_ms(std::uint64_t start_ms, std::uint64_t* out) {
    const int result = brant_lwm2m_utils_rtc_now_ms(out);
    if (result == 0) *out = *out > start_ms ? *out - start_ms : 0;
    return result;
}
