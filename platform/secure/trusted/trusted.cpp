/*
 * Computes SHA-256 digests as text and keeps a list of trusted ones with their names. The
 * constructor reads the store's file line by line through parse, which fills digest and name only
 * in a line of sha256sum's form. The text of a line is kept beside them, so that text() also gives
 * back lines that were not understood. Changes stay in memory until a caller writes out what
 * text() returns.
 */
#include "platform/secure/trusted/trusted.h"

#include <mbedtls/sha256.h>

#include <algorithm>
#include <cctype>
#include <fstream>

namespace secure {
namespace {

constexpr std::size_t kDigits = 64;
constexpr std::size_t kNameOffset = kDigits + 2;

}  // namespace

std::string digest_of(std::span<const std::uint8_t> image) {
    std::uint8_t digest[kDigits / 2];
    mbedtls_sha256_ret(image.data(), image.size(), digest, 0);
    std::string text;
    for (const std::uint8_t byte : digest) {
        for (const int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
    }
    return text;
}

// sha256sum puts a star in place of the second blank when it has read in binary mode.
TrustedList::Line TrustedList::parse(std::string text) {
    Line line{std::move(text)};
    const std::string_view view = line.text;
    // The first character that is no hex digit must be at 64, so both 63 and 65 digits are
    // refused.
    if (view.size() < kNameOffset || view.find_first_not_of("0123456789abcdefABCDEF") != kDigits ||
        (view.substr(kDigits, 2) != "  " && view.substr(kDigits, 2) != " *")) {
        return line;
    }
    // digest_of writes small digits, and has compares exactly.
    for (const char digit : view.substr(0, kDigits)) line.digest += std::tolower(digit);
    line.name = view.substr(kNameOffset);
    return line;
}

TrustedList::TrustedList(const std::string& store) {
    if (store.empty()) return;
    std::ifstream file(store + '/' + kTrustedFile);
    for (std::string text; std::getline(file, text);) lines_.push_back(parse(text));
}

bool TrustedList::has(std::string_view digest) const {
    return std::ranges::any_of(lines_, [=](const Line& line) { return line.digest == digest; });
}

bool TrustedList::has(std::string_view digest, std::string_view name) const {
    return std::ranges::any_of(
        lines_, [=](const Line& line) { return line.digest == digest && line.name == name; });
}

void TrustedList::set(std::string_view digest, std::string_view name) {
    // Removing first leaves one line for the name, and the new one goes to the end.
    remove(name);
    lines_.push_back(parse(std::string(digest).append("  ").append(name)));
}

bool TrustedList::remove(std::string_view name) {
    return std::erase_if(lines_, [=](const Line& line) { return line.name == name; }) != 0;
}

std::string TrustedList::text() const {
    std::string all;
    for (const Line& line : lines_) (all += line.text) += '\n';
    return all;
}

}  // namespace secure
