/*
 * Keeps four logs in a table indexed by `LogLevel`, copies words that the logs point to into
 * storage that is never freed, and turns the chip's family into a small number.
 */
#include "core/power/thermal/common.h"

#include <algorithm>

#include "core/systemdrivers/chip/chip_info.h"

namespace thermal {
namespace {

struct Log {
    const char* name;
    const char* header;
    std::uint32_t bytes;
    ULogHandle handle = nullptr;
};
#define THERMAL_LOG(name, bytes) \
    { name, "Content-Type: text/tagged-log-1.0; title=" name, bytes }
// In the order of `LogLevel`, since `log_of` and `enable_logs` use the level as the index.
Log logs[] = {THERMAL_LOG("therm WarningError", 4096), THERMAL_LOG("therm Info", 2048),
              THERMAL_LOG("therm Debug", 2048), THERMAL_LOG("therm Stats", 2048)};

char words[2048];  // as many as the file can have
std::size_t words_used;

}  // namespace

void create_logs() {
    for (Log& each : logs) {
        ULogFront_CreateLog(&each.handle, each.name, 0, 0, 0);
        ulog_header(each.handle, each.header);
    }
}

int enable_logs(unsigned up_to) {
    if (up_to > kStats) return kBadValue;
    for (unsigned level = 0; level <= up_to; ++level) {
        ULogFront_CreateLog(&logs[level].handle, logs[level].name, logs[level].bytes, 0, 0);
    }
    return 0;
}

ULogHandle log_of(LogLevel level) { return logs[level].handle; }

const char* kept(std::string_view word) {
    word = word.substr(0, kNameLength);
    // The end mark needs a byte too: with 33 bytes left a word of 32 fits, with 32 left it gives
    // "?".
    if (word.size() >= sizeof words - words_used) return "?";
    char* copy = words + words_used;
    // `copy` writes no end mark, but the array starts as zeros and the skipped byte is still one.
    words_used += word.copy(copy, word.size()) + 1;
    return copy;
}

int bad_arguments(const char* function) {
    log(kError, "%s: Invalid args.", function);
    return kBadArguments;
}

std::uint32_t target_id() {
    static constexpr std::uint32_t kFamilies[] = {35, 45, 54, 65, 66, 99};
    std::uint32_t family;
    if (!chip_info_read(&ChipInfoInterface::family, &family)) return 0;
    // The position counted from 1: 35 gives 1, 54 gives 3 and 99 gives 6.
    const auto found = std::ranges::find(kFamilies, family);
    return found != std::end(kFamilies) ? found - kFamilies + 1 : 0;
}

}  // namespace thermal
