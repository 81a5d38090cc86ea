// For tests on literal bytes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace testing_bytes {

// Blanks between the pairs of digits mean nothing.
inline std::string from_hex(std::string_view digits) {
    std::string bytes;
    for (std::size_t at = 0; (at = digits.find_first_not_of(' ', at)) != digits.npos; at += 2) {
        bytes += static_cast<char>(std::stoi(std::string(digits.substr(at, 2)), nullptr, 16));
    }
    return bytes;
}

inline std::string to_hex(std::string_view bytes) {
    std::string digits;
    for (const std::uint8_t byte : bytes) {
        digits += "0123456789abcdef"[byte >> 4];
        digits += "0123456789abcdef"[byte & 15];
    }
    return digits;
}

}  // namespace testing_bytes
