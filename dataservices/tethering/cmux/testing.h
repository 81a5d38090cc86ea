// The host's side of both multiplexers, for tests and benchmarks. It shares no code with the
// module's.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace testing_cmux {

// "f9 03" as two bytes.
inline std::string hex(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); i += 3) {
        bytes += char(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
    }
    return bytes;
}

inline std::string frame(int address, int control, std::string_view information = {}) {
    const std::size_t length = information.size();
    std::string header{char(address), char(control), char(length << 1 | (length < 128))};
    if (length >= 128) header += char(length >> 7);
    std::uint8_t crc = 0xFF;
    for (const char octet : header) {
        crc ^= std::uint8_t(octet);
        for (int bit = 0; bit < 8; ++bit) crc = (crc & 1) != 0 ? crc >> 1 ^ 0xE0 : crc >> 1;
    }
    return '\xf9' + header + std::string(information) + char(~crc) + '\xf9';
}

inline constexpr int kReady = 0x0D, kStopped = 0x0F;  // V.24 statuses, the second with FC

inline std::string sabm(int dlci) { return frame(dlci << 2 | 3, 0x3F); }
inline std::string disc(int dlci) { return frame(dlci << 2 | 3, 0x53); }
inline std::string uih(int dlci, std::string_view data) { return frame(dlci << 2 | 3, 0xEF, data); }
inline std::string msc(int dlci, int status) {
    return uih(0, std::string{'\xe3', '\x05', char(dlci << 2 | 3), char(status)});
}

// Sorts what the module writes by channel. Its frames must follow each other.
struct Demultiplexer {
    void take(std::string_view bytes) {
        rest += bytes;
        std::string_view left = rest;
        while (left.size() >= 6 && is_sound) {
            const bool is_long = (left[3] & 1) == 0;
            const std::size_t length =
                std::uint8_t(left[3]) >> 1 | (is_long ? std::uint8_t(left[4]) << 7 : 0);
            if (left.size() < length + 6 + is_long) break;
            const std::string_view information = left.substr(4 + is_long, length);
            const int address = std::uint8_t(left[1]), control = std::uint8_t(left[2]);
            is_sound = left.starts_with(frame(address, control, information));
            if (is_sound) sort(address >> 2, information);
            left.remove_prefix(length + 6 + is_long);
        }
        rest.erase(0, rest.size() - left.size());
    }
    void sort(int dlci, std::string_view information) {
        if (information.empty()) return;
        data.at(dlci) += information;
        if (dlci == 0 && information[0] == '\xe3') {
            takes_data.at(information[2] >> 2) = (information[3] & 0x08) != 0;
        }
    }

    std::array<std::string, 5> data;
    std::array<bool, 5> takes_data{};  // the module's RTR
    bool is_sound = true;
    std::string rest;
};

}  // namespace testing_cmux
