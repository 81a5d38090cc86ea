// Texts and numbers. Views point into the text that was given.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "dataservices/location/task/list.h"

inline constexpr std::string_view kLocBlanks = " \t\r\n";

namespace loc {

inline std::string_view view(const List<char>& text) { return {text.begin(), text.size()}; }

}  // namespace loc

std::string_view loc_util_trim(std::string_view text);

// The first word behind `name` ("Content-Length:"), which begins a line of the header in any case.
std::optional<std::string_view> loc_util_http_header_value(std::string_view name,
                                                           std::string_view header);

// How many fields were filled; what does not fit is left out. -1 without room for any.
int loc_util_split_string(std::string_view text, std::span<std::string_view> fields,
                          char delimiter);

// These read at most 19 characters, and answer 0 when one of them is out of place.
std::uint64_t loc_util_string_to_uint64(std::string_view text);
double loc_util_string_to_double(std::string_view text);  // [sign] digits [. digits]
// Blanks, a "-" and up to 10 digits, as far as they go. Beyond 32 bits the number wraps.
std::int32_t loc_util_string_to_int(std::string_view text);

struct LocNumberText {
    char text[32];
};
LocNumberText loc_util_uint64_to_string(std::uint64_t number);
LocNumberText loc_util_double_to_string(double number);  // with 7 decimals

// 0; -1: it cannot be read; -3: no memory.
int loc_util_read_file(const char* path, loc::List<char>* content);

inline const char* loc_util_success_text(bool success) { return success ? "successful" : "failed"; }
