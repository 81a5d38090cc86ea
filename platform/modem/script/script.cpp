#include "platform/modem/script/script.h"

#include <cctype>
#include <charconv>
#include <cmath>
#include <map>
#include <memory>
#include <utility>

#include "platform/modem/node/timer.h"
#include "platform/modem/script/follow.h"

namespace modem {
namespace {

constexpr std::string_view kBlanks = " \t\r";
constexpr double kLongestWaitS = 4e6;

std::string_view trimmed(std::string_view text) {
    const std::size_t begin = text.find_first_not_of(kBlanks);
    if (begin == std::string_view::npos) return {};
    return text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

int digit(char character) {
    if (std::isdigit(static_cast<unsigned char>(character))) return character - '0';
    const int letter = std::tolower(static_cast<unsigned char>(character));
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

using Steps = std::map<std::string, ReadStep, std::less<>>;

Steps& settings() {
    static Steps all;
    return all;
}

Action read_setting(Words& words) {
    const auto found = settings().find(words.word());
    return found == settings().end() ? Action{} : found->second(words);
}

Steps& steps() {
    static Steps all{{"set", read_setting}, {"follow", read_follow}};
    return all;
}

struct Line {
    std::uint64_t ms = 0;
    Action action;
};

// The fault; empty when the line is right.
std::string read(std::string_view text, Line& line) {
    Words words(text);
    if (words.is("at")) {
        line.ms = static_cast<std::uint64_t>(std::llround(words.real(0, kLongestWaitS) * 1000));
        if (!words.ok()) return "no time in seconds behind \"at\"";
    }
    const std::string name(words.word());
    const auto step = steps().find(name);
    if (step == steps().end()) return "no such step: " + name;
    line.action = step->second(words);
    if (!line.action || !words.ok() || !words.at_end()) return "wrong or missing words: " + name;
    return {};
}

}  // namespace

bool Words::at_end() const { return left_.find_first_not_of(kBlanks) == std::string_view::npos; }

std::string_view Words::word() {
    left_ = trimmed(left_);
    const std::string_view taken = left_.substr(0, left_.find_first_of(kBlanks));
    left_.remove_prefix(taken.size());
    ok_ &= !taken.empty();
    return taken;
}

std::int64_t Words::number(std::int64_t least, std::int64_t most) {
    std::string_view digits = word();
    const bool negative = digits.starts_with('-');
    if (negative) digits.remove_prefix(1);
    const bool hexadecimal = digits.starts_with("0x");
    if (hexadecimal) digits.remove_prefix(2);
    std::int64_t value = 0;
    const char* end = digits.data() + digits.size();
    const auto read = std::from_chars(digits.data(), end, value, hexadecimal ? 16 : 10);
    if (negative) value = -value;
    ok_ &= read.ec == std::errc{} && read.ptr == end && !digits.starts_with('-') &&
           value >= least && value <= most;
    return ok_ ? value : least;
}

double Words::real(double least, double most) {
    const std::string_view text = word();
    double value = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, value);
    ok_ &= read.ec == std::errc{} && read.ptr == end && value >= least && value <= most;
    return ok_ ? value : least;
}

std::vector<std::uint8_t> Words::hex() {
    const std::string_view digits = word();
    std::vector<std::uint8_t> bytes;
    ok_ &= digits.size() % 2 == 0;
    for (std::size_t i = 0; ok_ && i < digits.size(); i += 2) {
        const int high = digit(digits[i]), low = digit(digits[i + 1]);
        ok_ = high >= 0 && low >= 0;
        bytes.push_back(static_cast<std::uint8_t>(high << 4 | low));
    }
    return bytes;
}

std::string Words::rest() {
    const std::string_view taken = trimmed(std::exchange(left_, {}));
    ok_ &= !taken.empty();
    return std::string(taken);
}

bool Words::is(std::string_view text) {
    Words ahead = *this;
    if (ahead.word() != text) return false;
    *this = ahead;
    return true;
}

void add_step(std::string_view name, ReadStep read) {
    steps().insert_or_assign(std::string(name), std::move(read));
}

void add_setting(std::string_view name, ReadStep read) {
    settings().insert_or_assign(std::string(name), std::move(read));
}

bool run_script(std::string_view text, std::string* fault) {
    std::vector<Line> lines;
    for (unsigned number = 1; !text.empty(); ++number) {
        const std::size_t length = std::min(text.find('\n'), text.size());
        const std::string_view line = trimmed(text.substr(0, length));
        text.remove_prefix(std::min(length + 1, text.size()));
        if (line.empty() || line.starts_with('#')) continue;
        const std::string wrong = read(line, lines.emplace_back());
        if (wrong.empty()) continue;
        *fault = "line " + std::to_string(number) + ": " + wrong;
        return false;
    }
    // Kept to the end of the process, as the modem is.
    static auto& waiting = *new std::vector<std::unique_ptr<Timer>>;
    for (Line& line : lines) {
        if (line.ms == 0) {
            line.action();
        } else {
            waiting.push_back(std::make_unique<Timer>(std::move(line.action)));
            waiting.back()->start(line.ms);
        }
    }
    return true;
}

}  // namespace modem
