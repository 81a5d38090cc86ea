/*
 * Checks the texts of AT parameters against sets of allowed characters, strips leading zeros,
 * quotes and escapes, and converts between hexadecimal text and bytes. The checks see a null text
 * as an empty one, through `view`, and rest on `consists_of`, which refuses both. Several
 * conversions may work in place because they never write ahead of what they have yet to read.
 */
#include "m2m/at/param/param.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

constexpr std::string_view kDigits = "0123456789";
// The order matters: positions 0 to 15 are the digits' values and give upper case on output, and
// the lower-case letters follow at 16 to 21.
constexpr std::string_view kHexDigits = "0123456789ABCDEFabcdef";
constexpr std::uint32_t kEscapeLength = 3;

std::string_view view(const char* text) { return text != nullptr ? text : std::string_view(); }

bool consists_of(std::string_view text, std::string_view allowed) {
    // Refusing the empty text here also refuses a lone sign, once `at_param_is_decimal` has taken
    // it off.
    return !text.empty() && text.find_first_not_of(allowed) == text.npos;
}

// The escape's byte, or -1 when there is none.
int decode_escape(std::string_view text, std::uint32_t kind) {
    // The text begins at the backslash. The length is tested first because `substr` and the
    // indexes below rely on it.
    if (text.size() < kEscapeLength || !consists_of(text.substr(1, 2), kHexDigits)) return -1;
    const int value = at_hex_digit(text[1]) << 4 | at_hex_digit(text[2]);
    switch (kind) {
        case 0:
        case 3:
        case 4:
            if (value > 0x7F) return -1;
            // A zero byte would end the C string early, so this kind puts 0xFF in its place. As an
            // int, 0xFF stays distinct from the -1 of a refusal.
            return kind == AT_ESCAPE_NO_ZERO && value == 0 ? 0xFF : value;
        case AT_ESCAPE_PRINTABLE:
            return value >= 0x20 && value <= 0x7E ? value : -1;
        default:
            return value;
    }
}

}  // namespace

bool at_param_is_present(const char* text) { return !view(text).empty(); }

bool at_param_is_digit_or_empty(const char* text) {
    return view(text).empty() || (view(text).size() == 1 && at_param_is_unsigned(text));
}

bool at_param_is_decimal(const char* text, bool allow_plus) {
    std::string_view digits = view(text);
    if (digits.starts_with('-') || (allow_plus && digits.starts_with('+'))) digits.remove_prefix(1);
    return consists_of(digits, kDigits);
}

bool at_param_is_unsigned(const char* text) { return consists_of(view(text), kDigits); }

bool at_param_is_hex(const char* text) { return consists_of(view(text), kHexDigits); }

bool at_param_is_digits_or_signs(const char* text) {
    return consists_of(view(text), "0123456789+-");
}

bool at_param_is_quoted(const char* text, bool without) {
    const std::uint32_t quotes = at_count(text, '"');
    if (quotes == 0) return without;
    // The count excludes a single quote character, which would both start and end the text.
    return quotes == 2 && view(text).starts_with('"') && view(text).ends_with('"');
}

bool at_param_check_number(char* text, std::uint32_t kind, std::uint32_t longest, bool allow_plus) {
    if (kind == AT_PARAM_DECIMAL && !at_param_is_decimal(text, allow_plus)) return false;
    if (kind == AT_PARAM_UNSIGNED && !at_param_is_unsigned(text)) return false;
    if (kind == AT_PARAM_HEX && !at_param_is_hex(text)) return false;
    // The text is changed even if it then proves too long. A null text gets this far only with a
    // kind outside the three, and passes with length 0.
    if (text != nullptr) at_param_remove_zeros(text);
    // Zeros no longer count, but a sign does, and zeros behind a sign stay: "-05" has 3
    // characters.
    return view(text).size() <= longest;
}

void at_param_remove_zeros(char* text) {
    const std::string_view all = text;
    if (all.empty()) return;
    // "0005" loses 3 characters. For "000" the search finds nothing, and the minimum becomes 2,
    // which keeps the last zero.
    const std::size_t zeros = std::min(all.find_first_not_of('0'), all.size() - 1);
    // The ranges overlap, so `memcpy` would not do. The 1 is for the NUL.
    std::memmove(text, text + zeros, all.size() - zeros + 1);
}

char* at_param_unquote(char* output, const char* input, std::uint32_t mode, std::uint32_t kind) {
    if (output == nullptr || input == nullptr) return nullptr;
    // Settled before the first write, which may already overwrite the input.
    const bool quoted = at_param_is_quoted(input, false);
    if (mode == AT_ESCAPE_QUOTED && !quoted) return nullptr;
    char* to = output;
    for (std::string_view left = input; !left.empty();) {
        if (left[0] == '\\' && mode != AT_ESCAPE_NONE) {
            const int value = quoted ? decode_escape(left, kind) : -1;
            // The output may be partly written by now and has no NUL of its own.
            if (value == -1) return nullptr;
            *to++ = static_cast<char>(value);
            // Three characters were read for one written. An escaped quote, \22, is kept, since it
            // doesn't pass the test below that drops plain ones.
            left.remove_prefix(kEscapeLength);
            continue;
        }
        if (left[0] != '"') *to++ = left[0];
        left.remove_prefix(1);
    }
    *to = '\0';
    return output;
}

bool at_param_unquote_checked(const char* input, char* output, std::uint32_t mode,
                              std::uint32_t kind) {
    return at_param_is_quoted(input, true) &&
           at_param_unquote(output, input, mode, kind) != nullptr;
}

std::uint8_t at_hex_digit(char character) {
    const std::size_t at = kHexDigits.find(character);
    if (at == kHexDigits.npos) return 0;
    // 'a' stands at 16 and becomes 10, 'f' at 21 becomes 15.
    return static_cast<std::uint8_t>(at < 16 ? at : at - 6);
}

std::uint32_t at_hex_to_bytes(const char* text, std::uint8_t* output) {
    // The last character of an odd length is ignored: "ABC" gives one byte.
    const std::uint32_t count = view(text).size() / 2;
    for (std::uint32_t i = 0; i < count; ++i) {
        output[i] = at_hex_digit(text[2 * i]) << 4 | at_hex_digit(text[2 * i + 1]);
    }
    return count;
}

void at_hex_to_bytes_in_place(char* text, std::uint16_t* length) {
    *length /= 2;
    for (std::uint32_t i = 0; i < *length; ++i) {
        // Byte i comes from characters 2i and 2i + 1, which no earlier step has overwritten. No
        // NUL is added; the new length marks the end.
        text[i] = static_cast<char>(at_hex_digit(text[2 * i]) << 4 | at_hex_digit(text[2 * i + 1]));
    }
}

// The output needs room for 2 * count + 1 characters.
void at_bytes_to_hex(char* output, const std::uint8_t* bytes, std::uint32_t count) {
    for (std::uint32_t i = 0; i < count; ++i) {
        *output++ = kHexDigits[bytes[i] >> 4];
        *output++ = kHexDigits[bytes[i] & 0x0F];
    }
    *output = '\0';
}

std::uint32_t at_count_without_quotes(const char* text) {
    return view(text).size() - at_count(text, '"');
}

std::uint32_t at_count(const char* text, char character) {
    return static_cast<std::uint32_t>(std::ranges::count(view(text), character));
}
