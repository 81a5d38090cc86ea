// A host's program at the diagnostic port of the running image.
#pragma once

#include "image/testing/module.h"

namespace testing_image {

inline std::string diag_frame(std::string packet) {
    std::uint16_t crc = 0xFFFF;
    for (const std::uint8_t byte : packet) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x8408 : 0);
    }
    packet += {static_cast<char>(~crc), static_cast<char>(~crc >> 8)};
    std::string frame;
    for (const char byte : packet) {
        const bool is_escaped = byte == '\x7D' || byte == '\x7E';
        frame +=
            is_escaped ? std::string{'\x7D', static_cast<char>(byte ^ 0x20)} : std::string{byte};
    }
    return frame + '\x7E';
}

// The answer as it is on the line.
inline std::string ask_diag(Line& line, const std::string& packet) {
    return line.talk_until(diag_frame(packet),
                           [](const std::string& text) { return text.ends_with('\x7E'); });
}

}  // namespace testing_image
