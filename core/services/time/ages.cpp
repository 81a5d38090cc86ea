// Where the chip's clock begins anew, the one for stored ages goes on behind every time that it has
// ever told.
#include "core/services/time/ages.h"

#include <algorithm>

#include "core/services/time/bases.h"
#include "core/services/time/items.h"
#include "core/services/time/time.h"

namespace {

constexpr char kItem[] = "rtc_beginnings";  // the last one in the lower half, the next in the upper
constexpr std::uint32_t kDay = 86'400;
constexpr std::uint32_t kFirst = 3650 * kDay;  // leaves room for what was long ago

std::uint32_t beginning, next_beginning;  // 0: the chip's clock has always gone on

}  // namespace

void ages_start() {
    std::int64_t kept = 0;
    item_read(kItem, &kept);
    beginning = static_cast<std::uint32_t>(kept);
    next_beginning = static_cast<std::uint32_t>(kept >> 32);
    if (is_rtc_new()) beginning = std::max(next_beginning, kFirst);
}

std::uint32_t time_get_rtc_secs() {
    std::uint64_t uptime_ms;
    time_get_uptime_ms(&uptime_ms);
    const std::uint64_t clock_ms = time_genoff_get_offset(kTimeBaseRtc) + uptime_ms;
    const std::uint32_t now = static_cast<std::uint32_t>(clock_ms / 1000) + beginning;
    // Half a day early, as writing takes its time. Some 46,000 beginnings lead to the wrap, behind
    // which it starts over.
    const auto left = static_cast<std::int32_t>(next_beginning - now);
    if (beginning != 0 && left < std::int32_t{kDay / 2}) {
        next_beginning = now + kDay;
        item_queue(kTimeBaseRtc, kItem, std::int64_t{next_beginning} << 32 | beginning);
    }
    return now;
}

bool time_knows_age(std::uint32_t rtc_secs) {
    return rtc_secs >= beginning && rtc_secs <= time_get_rtc_secs();
}
