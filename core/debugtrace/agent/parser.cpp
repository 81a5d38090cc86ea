#include "core/debugtrace/agent/parser.h"

#include <algorithm>
#include <charconv>

namespace debug_agent {
namespace {

constexpr std::string_view kBlanks = " \t\n";

}  // namespace

Instruction::Instruction(std::string_view line) {
    while (ok()) {
        line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
        if (line.empty() || line.front() == '#') return;
        add(line);
    }
}

void Instruction::add(std::string_view& line) {
    if (count_ == words_.size()) {
        note(kError, "Agent max param cnt exceeded.");
        code_ = kBadFormat;
        return;
    }
    auto& word = words_[count_++];
    const bool is_quoted = line.front() == '"';
    if (is_quoted) line.remove_prefix(1);
    for (std::size_t length = 0; !line.empty(); ++length) {
        const bool is_escape = is_quoted && line.starts_with("\\\"");
        const char next = line[is_escape];
        line.remove_prefix(1 + is_escape);
        if (is_quoted ? next == '"' && !is_escape : kBlanks.find(next) != kBlanks.npos) return;
        if (length == word.size() - 1) {
            note(kError, "Agent max param len exceeded.");
            code_ = kBadFormat;
            return;
        }
        word[length] = next;
    }
}

const char* Instruction::word() {
    if (!ok()) return "";
    if (has_more()) return words_[next_++].data();
    note(kError, "Param missing.");
    code_ = kMissing;
    return "";
}

std::uint32_t Instruction::number(std::uint32_t most) {
    std::string_view text = word();
    const bool is_hex = text.starts_with("0x") || text.starts_with("0X");
    if (is_hex) text.remove_prefix(2);
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), value, is_hex ? 16 : 10);
    if (error != std::errc{} || end != text.end() || value > most) refuse();
    return value;
}

std::size_t Instruction::choice(std::initializer_list<std::string_view> keywords) {
    const auto found = std::ranges::find(keywords, std::string_view(word()));
    if (found != keywords.end()) return found - keywords.begin();
    refuse();
    return 0;
}

Code Instruction::refuse() {
    if (!ok()) return code_;
    note(kError, "Param is invalid: %s", words_[next_ - 1].data());
    return code_ = kNotSupported;
}

void Instruction::tell_error(Code code) const {
    if (code == kBadFormat) note(kError, "Instruction format error");
    if (code == kMissing) note(kError, "Instruction missing param #%d", int(next_ + 1));
    if (code == kNotSupported) {
        note(kError, "Instruction param%d not supported: %s", int(next_), words_[next_ - 1].data());
    }
    if (code == kFailed) note(kError, "Command failed");
}

Code match(Instruction& in, std::initializer_list<Keyword> table) {
    note(kTrace, "Parser param start");
    const char* word = in.word();
    if (!in.ok()) return in.code();
    for (const Keyword& row : table) {
        note(kTrace, "Table param: %s", row.text.data());
        if (row.text != word) continue;
        note(kTrace, "Param found: %s", word);
        note(kTrace, "Calling handler");
        return row.handler(in);
    }
    return in.refuse();
}

}  // namespace debug_agent
