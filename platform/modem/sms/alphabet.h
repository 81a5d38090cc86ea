// The default alphabet of 3GPP TS 23.038. Text is UTF-8.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace modem {

using Septets = std::vector<std::uint8_t>;

// Nothing when a character is not in the alphabet.
std::optional<Septets> to_septets(std::string_view text);
std::string from_septets(std::span<const std::uint8_t> septets);

// `skip` is the number of bits before the first septet. Nothing when the bytes end before them.
std::vector<std::uint8_t> pack(std::span<const std::uint8_t> septets);
std::optional<Septets> unpack(std::span<const std::uint8_t> bytes, std::size_t count,
                              std::size_t skip);

// UTF-16 as messages carry it, high byte first. Nothing when the text is not UTF-8.
std::optional<std::vector<std::uint8_t>> to_utf16(std::string_view text);

}  // namespace modem
