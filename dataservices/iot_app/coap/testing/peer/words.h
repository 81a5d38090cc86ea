// What the user types and reads: numbers, values, codes and payloads as text.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace peer {

std::string_view take_word(std::string_view& line);  // and the blanks behind it

std::optional<std::uint32_t> read_number(std::string_view word, std::uint32_t most);
std::optional<std::uint8_t> read_code(std::string_view word);  // "4.12"
// A text, "0x" and pairs of digits, or "@" and the name of a file.
std::optional<std::string> read_value(std::string_view text);

std::string show_code(std::uint8_t code);
// One line, at once. The payload follows after a blank, in digits unless it is printable.
void print(const std::string& line, std::string_view payload = {});

}  // namespace peer
