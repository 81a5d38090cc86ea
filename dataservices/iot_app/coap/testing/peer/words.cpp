/*
 * Turns typed words into numbers, codes and bytes, and codes and payloads back into text. The
 * readers return nothing for a malformed word, so that the caller can refuse the line. take_word
 * shortens the caller's line as it goes, and what remains can serve as a value with blanks in it.
 */
#include "words.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <fstream>
#include <sstream>

namespace peer {
namespace {

std::optional<std::uint32_t> read_digits(std::string_view word, int base) {
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(word.begin(), word.end(), number, base);
    // Refuses an empty word, a sign, trailing characters and what exceeds 32 bits.
    if (error != std::errc{} || end != word.end()) return {};
    return number;
}

std::optional<std::string> read_hexadecimal(std::string_view digits) {
    if (digits.size() % 2 != 0) return {};
    std::string bytes;
    for (; !digits.empty(); digits.remove_prefix(2)) {
        const auto byte = read_digits(digits.substr(0, 2), 16);
        if (!byte) return {};
        bytes += static_cast<char>(*byte);
    }
    return bytes;
}

std::optional<std::string> read_file(const std::string& name) {
    const std::ifstream file(name, std::ios::binary);
    if (!file) return {};
    std::ostringstream content;
    // An empty file gives an empty text, not a failure.
    content << file.rdbuf();
    return content.str();
}

}  // namespace

std::string_view take_word(std::string_view& line) {
    const auto skip_blanks = [&] {
        line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    };
    skip_blanks();
    const std::string_view word = line.substr(0, line.find_first_of(" \t"));
    line.remove_prefix(word.size());
    skip_blanks();
    return word;
}

std::optional<std::uint32_t> read_number(std::string_view word, std::uint32_t most) {
    const auto number = read_digits(word, 10);
    // An empty optional compares less than any number, so a failed reading passes the test and is
    // returned as it is.
    return number <= most ? number : std::nullopt;
}

std::optional<std::uint8_t> read_code(std::string_view word) {
    if (word.size() != 4 || word[1] != '.') return {};
    const auto kind = read_number(word.substr(0, 1), 5), detail = read_number(word.substr(2), 31);
    if (!kind || !detail || *kind < 2) return {};
    // "4.12" becomes 4 * 32 + 12 = 140, or 0x8c.
    return *kind << 5 | *detail;
}

std::optional<std::string> read_value(std::string_view text) {
    if (text.starts_with("0x")) return read_hexadecimal(text.substr(2));
    if (text.starts_with('@')) return read_file(std::string(text.substr(1)));
    return std::string(text);
}

std::string show_code(std::uint8_t code) {
    char text[8];
    std::snprintf(text, sizeof text, "%d.%02d", code >> 5, code & 31);
    return text;
}

void print(const std::string& line, std::string_view payload) {
    std::string whole = payload.empty() ? line : line + ' ';
    // One byte outside printable ASCII, such as a line feed, turns the whole payload into digits,
    // so the output stays on one line.
    if (std::ranges::all_of(payload, [](char c) { return c >= ' ' && c <= '~'; })) {
        whole += payload;
    } else {
        whole += "0x";
        for (const unsigned char byte : payload) {
            whole += "0123456789abcdef"[byte >> 4];
            whole += "0123456789abcdef"[byte & 15];
        }
    }
    whole += '\n';
    std::fwrite(whole.data(), 1, whole.size(), stdout);
    std::fflush(stdout);
}

}  // namespace peer
