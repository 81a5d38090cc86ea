#include "platform/modem/sms/alphabet.h"

#include <algorithm>
#include <array>

namespace modem {
namespace {

constexpr std::uint8_t kEscape = 0x1B;

constexpr char32_t kAlphabet[] =
    U"@£$¥èéùìòÇ\nØø\rÅåΔ_ΦΓΛΩΠΨΣΘΞ\x1BÆæßÉ !\"#¤%&'()*+,-./0123456789:;<=>?"
    U"¡ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÑÜ§¿abcdefghijklmnopqrstuvwxyzäöñüà";
static_assert(std::size(kAlphabet) == 128 + 1);

// Behind the escape septet.
constexpr struct {
    char32_t character;
    std::uint8_t septet;
} kExtension[] = {
    {U'\f', 0x0A}, {U'^', 0x14}, {U'{', 0x28}, {U'}', 0x29}, {U'\\', 0x2F},
    {U'[', 0x3C},  {U'~', 0x3D}, {U']', 0x3E}, {U'|', 0x40}, {U'€', 0x65},
};

constexpr char32_t kWrong = 0xFFFFFFFF;

// Takes one character; `kWrong` when it is not well formed.
char32_t take(std::string_view& text) {
    const auto byte = [&](std::size_t i) -> std::uint8_t { return i < text.size() ? text[i] : 0; };
    const std::uint8_t first = byte(0);
    const std::size_t length = first < 0x80             ? 1
                               : (first & 0xE0) == 0xC0 ? 2
                               : (first & 0xF0) == 0xE0 ? 3
                               : (first & 0xF8) == 0xF0 ? 4
                                                        : 0;
    if (length == 0) return kWrong;
    char32_t character = length == 1 ? first : first & (0x7F >> length);
    for (std::size_t i = 1; i < length; ++i) {
        if ((byte(i) & 0xC0) != 0x80) return kWrong;
        character = character << 6 | (byte(i) & 0x3F);
    }
    text.remove_prefix(length);
    constexpr char32_t kLeast[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool surrogate = character >= 0xD800 && character < 0xE000;
    return character < kLeast[length] || character > 0x10FFFF || surrogate ? kWrong : character;
}

void put(std::string& text, char32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
    } else if (character < 0x800) {
        text += static_cast<char>(0xC0 | character >> 6);
        text += static_cast<char>(0x80 | (character & 0x3F));
    } else {
        text += static_cast<char>(0xE0 | character >> 12);
        text += static_cast<char>(0x80 | (character >> 6 & 0x3F));
        text += static_cast<char>(0x80 | (character & 0x3F));
    }
}

}  // namespace

std::optional<Septets> to_septets(std::string_view text) {
    Septets septets;
    while (!text.empty()) {
        const char32_t character = take(text);
        const auto* found = std::find(kAlphabet, kAlphabet + 128, character);
        if (found != kAlphabet + 128 && character != kEscape) {
            septets.push_back(static_cast<std::uint8_t>(found - kAlphabet));
            continue;
        }
        const auto extended =
            std::ranges::find(kExtension, character, [](const auto& row) { return row.character; });
        if (extended == std::end(kExtension)) return std::nullopt;
        septets.insert(septets.end(), {kEscape, extended->septet});
    }
    return septets;
}

std::string from_septets(std::span<const std::uint8_t> septets) {
    std::string text;
    for (std::size_t i = 0; i < septets.size(); ++i) {
        if (septets[i] != kEscape) {
            put(text, kAlphabet[septets[i] & 0x7F]);
            continue;
        }
        if (++i == septets.size()) break;
        const auto extended =
            std::ranges::find(kExtension, septets[i], [](const auto& row) { return row.septet; });
        put(text, extended != std::end(kExtension) ? extended->character : U' ');
    }
    return text;
}

std::vector<std::uint8_t> pack(std::span<const std::uint8_t> septets) {
    std::vector<std::uint8_t> bytes((septets.size() * 7 + 7) / 8);
    for (std::size_t i = 0; i < septets.size(); ++i) {
        const std::size_t at = i * 7 / 8, shift = i * 7 % 8;
        bytes[at] |= septets[i] << shift;
        if (shift > 1) bytes[at + 1] |= septets[i] >> (8 - shift);
    }
    return bytes;
}

std::optional<Septets> unpack(std::span<const std::uint8_t> bytes, std::size_t count,
                              std::size_t skip) {
    if (skip + count * 7 > bytes.size() * 8) return std::nullopt;
    Septets septets(count);
    for (std::size_t i = 0; i < count; ++i) {
        const std::size_t at = (skip + i * 7) / 8, shift = (skip + i * 7) % 8;
        unsigned bits = bytes[at] >> shift;
        if (shift > 1) bits |= bytes[at + 1] << (8 - shift);
        septets[i] = bits & 0x7F;
    }
    return septets;
}

std::optional<std::vector<std::uint8_t>> to_utf16(std::string_view text) {
    std::vector<std::uint8_t> bytes;
    const auto unit = [&](char32_t value) {
        bytes.push_back(static_cast<std::uint8_t>(value >> 8));
        bytes.push_back(static_cast<std::uint8_t>(value));
    };
    while (!text.empty()) {
        const char32_t character = take(text);
        if (character == kWrong) return std::nullopt;
        if (character < 0x10000) {
            unit(character);
        } else {
            unit(0xD800 | (character - 0x10000) >> 10);
            unit(0xDC00 | (character & 0x3FF));
        }
    }
    return bytes;
}

}  // namespace modem
