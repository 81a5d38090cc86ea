/*
 * Reads text from the front through a view that the taking functions shorten by what they
 * consumed, so calls can follow one another on the same view. The whole-text functions copy the
 * view and refuse leftovers.
 */
#include "m2m/lwm2m/core/scan.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace lwm2m {

namespace {

constexpr std::string_view kBlanks = " \t";

// Text of blanks alone gives `npos`, which the minimum turns into the full size.
void skip_blanks(std::string_view* text) {
    text->remove_prefix(std::min(text->find_first_not_of(kBlanks), text->size()));
}

}  // namespace

std::string text_of(const char* format, ...) {
    std::va_list arguments, again;
    va_start(arguments, format);
    // The first `vsnprintf` uses up its list, so a second pass needs a copy.
    va_copy(again, arguments);
    char usual[64];
    // The result is the full length even when cut: 64 characters leave 63 here and cause the
    // second pass. An error counts as 0.
    const std::size_t length = std::max(0, std::vsnprintf(usual, sizeof usual, format, arguments));
    std::string text(usual, std::min(length, sizeof usual - 1));
    if (length != text.size()) {
        text.resize(length);
        std::vsnprintf(text.data(), length + 1, format, again);
    }
    va_end(again);
    va_end(arguments);
    return text;
}

std::string_view take_line(std::string_view* text) {
    std::string_view line = text->substr(0, text->find('\n'));
    text->remove_prefix(std::min(line.size() + 1, text->size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

bool take(std::string_view* text, std::string_view expected) {
    if (!text->starts_with(expected)) return false;
    text->remove_prefix(expected.size());
    return true;
}

std::optional<std::int64_t> take_number(std::string_view* text) {
    skip_blanks(text);
    // `from_chars` knows no plus. In `+-5` it is left standing, so the number is refused.
    if (!text->starts_with("+-")) take(text, "+");
    std::int64_t number = 0;
    const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), number);
    text->remove_prefix(end - text->data());
    if (error != std::errc{}) return std::nullopt;
    return number;
}

std::string_view trimmed(std::string_view text) {
    skip_blanks(&text);
    // For blanks alone `npos + 1` wraps to 0 and the result is empty.
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

std::optional<std::int64_t> whole_number(std::string_view text) {
    const auto number = take_number(&text);
    return trimmed(text).empty() ? number : std::nullopt;
}

std::optional<double> finite_float(std::string_view text) {
    // `strtod` needs a terminator, which a view doesn't promise.
    const std::string terminated(trimmed(text));
    char* end = nullptr;
    const double number = std::strtod(terminated.c_str(), &end);
    if (terminated.empty() || *end != '\0' || !std::isfinite(number)) return std::nullopt;
    return number;
}

int copy_text(std::string_view text, char* out, std::size_t size) {
    if (size == 0) return 0;
    const std::size_t length = text.copy(out, size - 1);
    out[length] = '\0';
    return static_cast<int>(length);
}

}  // namespace lwm2m
