// What the setters, the parser and the serialiser share.
#pragma once

#include <algorithm>
#include <string_view>

#include "dataservices/iot_app/coap/message.h"

namespace coap {

inline constexpr std::uint8_t kVersion = 1;
inline constexpr std::size_t kLongestSegment = 255;
inline constexpr std::uint16_t kSmallestBlock = 16, kLargestBlock = 1024;

// An option's delta or length: a nibble below 13 is the number, 13 and 14 announce one and two
// bytes.
inline constexpr unsigned kOneByteNibble = 13, kTwoByteNibble = 14, kBadNibble = 15;
inline constexpr unsigned kOneByteBase = 13, kTwoByteBase = 269;

inline void mark(coap_message& message, std::uint32_t option) {
    if (option < 8 * sizeof message.present) message.present[option / 8] |= 1 << option % 8;
}

inline std::string_view text_at(const void* bytes, std::size_t length) {
    return {static_cast<const char*>(bytes), length};
}

// Takes the text up to the separator, and that.
inline std::string_view take_part(std::string_view& rest, char separator) {
    const std::string_view part = rest.substr(0, rest.find(separator));
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    return part;
}

bool parts_fit(std::string_view text, char separator);  // into the nodes of a list

}  // namespace coap
