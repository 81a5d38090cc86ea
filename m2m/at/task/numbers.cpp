#include <charconv>
#include <concepts>
#include <cstring>
#include <string_view>

#include "m2m/at/param/param.h"
#include "m2m/at/task/easy_at.h"

namespace {

constexpr std::string_view kDecimal = "0123456789";
constexpr std::string_view kHexadecimal = "0123456789abcdefABCDEF";

template <std::integral Number>
int parse(const char* text, std::string_view allowed, int base, Number* out) {
    if (text == nullptr || out == nullptr) return EASY_AT_MISSING;
    const std::string_view all = text;
    if (all.find_first_not_of(allowed) != all.npos) return EASY_AT_BAD_CHARACTER;
    Number value;
    const auto [stop, error] = std::from_chars(all.data(), all.data() + all.size(), value, base);
    if (error == std::errc::result_out_of_range) return EASY_AT_OUT_OF_RANGE;
    if (error != std::errc{}) return EASY_AT_NO_DIGITS;
    *out = value;
    return 0;
}

}  // namespace

int easy_at_str_to_int(const char* text, std::int32_t* out) {
    if (text == nullptr || out == nullptr) return EASY_AT_MISSING;
    // The library takes no plus sign; behind one there is a digit.
    if (text[0] == '+') {
        if (text[1] == '-' || text[1] == '+') return EASY_AT_NO_DIGITS;
        ++text;
    }
    return parse(text, "0123456789-+", 10, out);
}

int easy_at_str_to_uint(const char* text, std::uint32_t* out) {
    return parse(text, kDecimal, 10, out);
}

int easy_at_str_to_uint64(const char* text, std::uint64_t* out) {
    return parse(text, kDecimal, 10, out);
}

int easy_at_hex_to_uint(const char* text, std::uint32_t* out) {
    return parse(text, kHexadecimal, 16, out);
}

int easy_at_str_to_uint8(const char* text, std::uint8_t* out) {
    if (out == nullptr) return EASY_AT_MISSING;
    std::uint32_t value;
    const int error = easy_at_str_to_uint(text, &value);
    if (error == 0) *out = static_cast<std::uint8_t>(value);
    return error;
}

std::uint8_t easy_at_hex_digit(char character) { return at_hex_digit(character); }

void easy_at_strip_quotes(char* text) {
    char* first = std::strchr(text, '"');
    if (first == nullptr) return;
    char* second = std::strchr(first + 1, '"');
    if (second != nullptr) *second = '\0';
    std::memmove(first, first + 1, std::strlen(first + 1) + 1);
}
