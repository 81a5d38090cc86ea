#include "platform/modem/at/line.h"

#include <algorithm>
#include <cctype>

namespace modem {
namespace {

constexpr std::string_view kExtendedSigns = "+#$%*^_";

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_letter(char c) { return std::isalpha(static_cast<unsigned char>(c)) != 0; }
bool is_name(char c) {
    return is_digit(c) || is_letter(c) ||
           std::string_view("!%-./:_").find(c) != std::string_view::npos;
}

std::string_view take(std::string_view& line, std::size_t count) {
    const std::string_view taken = line.substr(0, count);
    line.remove_prefix(taken.size());
    return taken;
}

template <class Test>
std::string_view take_while(std::string_view& line, Test test) {
    const auto end = std::ranges::find_if_not(line, test);
    return take(line, static_cast<std::size_t>(end - line.begin()));
}

std::string upper(std::string_view text) {
    std::string all(text);
    std::ranges::transform(all, all.begin(), [](unsigned char c) { return std::toupper(c); });
    return all;
}

// Up to a separator outside of quotes. False when quotes stay open.
bool take_parameter(std::string_view& line, std::string_view& parameter) {
    bool quoted = false;
    std::size_t length = 0;
    for (; length < line.size(); ++length) {
        if (line[length] == '"') quoted = !quoted;
        if (!quoted && (line[length] == ',' || line[length] == ';')) break;
    }
    parameter = take(line, length);
    while (parameter.starts_with(' ')) parameter.remove_prefix(1);
    while (parameter.ends_with(' ')) parameter.remove_suffix(1);
    return !quoted;
}

// What may stand behind a name: "?", "=?" or "=" and parameters.
bool take_operation(std::string_view& line, ParsedCommand& out) {
    if (line.starts_with('?')) {
        out.operation = kAtRead;
        take(line, 1);
    } else if (line.starts_with("=?")) {
        out.operation = kAtTest;
        take(line, 2);
    } else if (line.starts_with('=')) {
        out.operation = kAtSet;
        do {
            take(line, 1);  // the "=" or ","
            if (!take_parameter(line, out.parameters.emplace_back())) return false;
        } while (line.starts_with(','));
    }
    return true;
}

// A letter, or "&" and a letter, and a number: it ends where the number ends.
bool take_basic(std::string_view& line, ParsedCommand& out) {
    const std::size_t length = line.front() == '&' ? 2 : 1;
    if (line.size() < length || !is_letter(line[length - 1])) return false;
    out.name = upper(take(line, length));
    if (out.name == "D") {
        out.parameters.push_back(take(line, line.size()));
        return true;
    }
    const std::string_view number = take_while(line, is_digit);
    if (out.name == "S") {
        out.name += number;
        if (line.starts_with('?')) return take_operation(line, out);
        if (!line.starts_with('=')) return false;
        take(line, 1);
        out.operation = kAtSet;
        out.parameters.push_back(take_while(line, is_digit));
        return true;
    }
    if (!number.empty()) out.parameters.push_back(number);
    return true;
}

}  // namespace

bool take_command(std::string_view& line, ParsedCommand& out) {
    while (line.starts_with(' ') || line.starts_with(';')) take(line, 1);
    if (line.empty()) return false;
    if (kExtendedSigns.find(line.front()) == std::string_view::npos) return take_basic(line, out);
    out.name = upper(take(line, 1));
    out.name += upper(take_while(line, is_name));
    if (out.name.size() == 1 || !take_operation(line, out)) return false;
    while (line.starts_with(' ')) take(line, 1);
    return line.empty() || line.starts_with(';');
}

}  // namespace modem
