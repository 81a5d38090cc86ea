#include "dataservices/location/orbd/items.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdNvItems");

namespace geon_orbd {
namespace {

struct Key {
    Key(const char* counter, const char* suffix) {
        std::snprintf(text, sizeof text, "%s%s", counter, suffix);
        std::ranges::replace(text, '=', '~');  // of a URL's query: it would end the key
    }
    char text[288] = "";
};

std::uint64_t today() {
    constexpr std::uint32_t kDay = 86'400;
    return OrbdNvItems::seconds() / kDay;
}

}  // namespace

std::uint32_t OrbdNvItems::seconds() {
    return LocOSIface::isTimeValid() ? LocOSIface::timeOfDaySeconds() : LocOSIface::rtcSeconds();
}

std::uint32_t OrbdNvItems::countToday(const char* counter) const {
    const std::uint64_t now = today();
    std::uint32_t count = 0;
    if (readTime(Key(counter, "_time").text) == now)
        count = readNumber(Key(counter, "_num").text, 0);
    const Lock lock(mutex_);
    const Unsaved* unsaved = unsaved_.find(
        [=](const Unsaved& one) { return one.day == now && !std::strcmp(one.counter, counter); });
    return unsaved != nullptr ? std::max(count, unsaved->count) : count;
}

void OrbdNvItems::incrementToday(const char* counter) {
    const Key day(counter, "_time"), number(counter, "_num");
    Unsaved entry{.counter = "", .day = today(), .count = countToday(counter) + 1};
    // The number first: behind a power cut, that of an older day must not count for this one.
    if (saveNumber(number.text, entry.count) &&
        (readTime(day.text) == entry.day || saveNumber(day.text, entry.day))) {
        return;
    }
    std::string_view(counter).copy(entry.counter, sizeof entry.counter - 1);
    const Lock lock(mutex_);
    unsaved_.erase_if([&](const Unsaved& one) {
        return one.day != entry.day || !std::strcmp(one.counter, entry.counter);
    });
    if (!unsaved_.add(entry)) LOC_LOG(ERROR, "no memory to count %s", counter);
}

}  // namespace geon_orbd
