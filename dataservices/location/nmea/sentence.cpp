#include "dataservices/location/nmea/sentence.h"

#include <cmath>
#include <cstdarg>
#include <cstdio>

#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("loc_nmea");

namespace nmea {

int whole(double value) {
    constexpr double kLargest = 999'999'999;
    return std::isnan(value) ? 0 : static_cast<int>(std::clamp(value, -kLargest, kLargest));
}

void Writer::put(const char* format, ...) {
    const std::size_t room = sizeof sentence_.text - sentence_.length;
    std::va_list arguments;
    va_start(arguments, format);
    const std::size_t added =
        std::vsnprintf(sentence_.text + sentence_.length, room, format, arguments);
    va_end(arguments);
    fits_ = fits_ && added < room;
    if (fits_) sentence_.length += added;
}

bool Writer::finish(NmeaSentences& out) {
    if (fits_ && loc_nmea_put_checksum(sentence_) != 0) return out.add(sentence_);
    LOC_LOG(ERROR, "NMEA Error in string formatting");
    return false;
}

}  // namespace nmea

std::uint32_t loc_nmea_put_checksum(NmeaSentence& sentence) {
    if (sentence.length == 0 || sentence.text[0] != '$') {
        LOC_LOG(ERROR, "NMEA Error invalid arguments.");
        return 0;
    }
    constexpr std::size_t kEndSize = sizeof "*00\r\n";
    if (sentence.length > sizeof sentence.text - kEndSize) return 0;
    std::uint8_t sum = 0;
    for (const char character : std::span(sentence.text + 1, sentence.length - 1)) sum ^= character;
    return sentence.length +=
           std::snprintf(sentence.text + sentence.length, kEndSize, "*%02X\r\n", sum);
}

bool loc_nmea_is_debug(std::string_view text) {
    constexpr std::size_t kShortest = 6, kLongest = 4096;
    return text.size() >= kShortest && text.size() <= kLongest && text.starts_with("$PKZ");
}
