// Checks and conversions for the parameters of AT commands. Texts are the caller's; a missing one
// is null.
#pragma once

#include <cstdint>

// ---- Checks

bool at_param_is_present(const char* text);  // and not empty
bool at_param_is_digit_or_empty(const char* text);
// Digits with a "-" before them, or a "+" where that is allowed.
bool at_param_is_decimal(const char* text, bool allow_plus);
bool at_param_is_unsigned(const char* text);
bool at_param_is_hex(const char* text);
bool at_param_is_digits_or_signs(const char* text);
// True for quotes at both ends and nowhere else; `without` for a text that has none.
bool at_param_is_quoted(const char* text, bool without);

enum at_param_kind : std::uint32_t {
    AT_PARAM_DECIMAL = 0,
    AT_PARAM_UNSIGNED = 1,
    AT_PARAM_HEX = 2,  // others: anything
};
// Removes leading zeros; at most `longest` characters may be left.
bool at_param_check_number(char* text, std::uint32_t kind, std::uint32_t longest,
                           bool allow_plus = false);
void at_param_remove_zeros(char* text);  // all but the last character

// ---- Quotes and escapes: a backslash and two digits

enum at_escape_mode : std::uint32_t {
    AT_ESCAPE_NONE = 0,      // a backslash is a character
    AT_ESCAPE_QUOTED = 1,    // the text must be quoted
    AT_ESCAPE_ACCEPTED = 2,  // escapes only in quoted text
};
enum at_escape_kind : std::uint32_t {
    AT_ESCAPE_7_BITS = 0,     // also 4
    AT_ESCAPE_PRINTABLE = 1,  // 0x20 to 0x7E
    AT_ESCAPE_NO_ZERO = 3,    // 7 bits; 0 becomes 0xFF
    AT_ESCAPE_ALL = 5,        // and all other numbers
};
// `output` may be `input`. Null: the text is refused.
char* at_param_unquote(char* output, const char* input, std::uint32_t mode, std::uint32_t kind);
// The same after a check of where the quotes stand. A text without quotes passes.
bool at_param_unquote_checked(const char* input, char* output, std::uint32_t mode,
                              std::uint32_t kind);

// Whether a server's text may hold the byte in a line for the host. Any other would let the server
// end the text, or the line, and write lines of its own.
constexpr bool at_may_be_quoted(std::uint8_t byte) {
    return byte >= ' ' && byte != '"' && byte != 0x7F;
}

// ---- Hexadecimal text

std::uint8_t at_hex_digit(char character);  // 0 for others
// Two characters make a byte; returns how many bytes there are.
std::uint32_t at_hex_to_bytes(const char* text, std::uint8_t* output);
void at_hex_to_bytes_in_place(char* text, std::uint16_t* length);  // halves the length
// In upper case, with a NUL behind it.
void at_bytes_to_hex(char* output, const std::uint8_t* bytes, std::uint32_t count);

std::uint32_t at_count_without_quotes(const char* text);
std::uint32_t at_count(const char* text, char character);
