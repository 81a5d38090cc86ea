#include "dataservices/location/orbd/items.h"

#include <algorithm>
#include <cstdio>

#include "dataservices/location/store/store.h"

namespace geon_orbd {
namespace {

struct Key {
    Key(const char* counter, const char* suffix) {
        std::snprintf(text, sizeof text, "%s%s", counter, suffix);
        std::ranges::replace(text, '=', '~');  // of a URL's query: it would end the key
    }
    char text[288] = "";
};

std::uint64_t today() { return LocOSIface::timeOfDayMs() / 86'400'000; }

}  // namespace

std::uint32_t OrbdNvItems::countToday(const char* counter) const {
    if (readTime(Key(counter, "_time").text) != today()) return 0;
    return readNumber(Key(counter, "_num").text, 0);
}

void OrbdNvItems::incrementToday(const char* counter) {
    const Key day(counter, "_time"), number(counter, "_num");
    const std::uint64_t now = today();
    if (readTime(day.text) == now) return saveNumber(number.text, readNumber(number.text, 0) + 1);
    saveNumber(day.text, now);
    saveNumber(number.text, 1);
}

}  // namespace geon_orbd
