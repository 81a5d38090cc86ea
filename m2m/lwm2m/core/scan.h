// Taking texts apart from the front, and putting them together.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace lwm2m {

[[gnu::format(printf, 1, 2)]] std::string text_of(const char* format, ...);

// Without its LF or CR LF.
std::string_view take_line(std::string_view* text);
bool take(std::string_view* text, std::string_view expected);
// Decimal, with blanks and a sign before it. One beyond 64 bits is taken, and is nothing.
std::optional<std::int64_t> take_number(std::string_view* text);
std::string_view trimmed(std::string_view text);

// The whole text, but for blanks around it.
std::optional<std::int64_t> whole_number(std::string_view text);
std::optional<double> finite_float(std::string_view text);

// Cut to fit. Answers the length.
int copy_text(std::string_view text, char* out, std::size_t size);

}  // namespace lwm2m
