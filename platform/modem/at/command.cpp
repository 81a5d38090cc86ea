#include "platform/modem/at/command.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>

namespace modem {

std::optional<std::uint32_t> Command::number(std::size_t i, std::uint32_t least,
                                             std::uint32_t most) const {
    if (!has(i)) return std::nullopt;
    const char* end = parameters[i].data() + parameters[i].size();
    std::uint32_t value;
    const auto read = std::from_chars(parameters[i].data(), end, value);
    if (read.ec != std::errc{} || read.ptr != end || value < least || value > most) {
        return std::nullopt;
    }
    return value;
}

std::optional<std::uint32_t> Command::number(std::size_t i, std::uint32_t least, std::uint32_t most,
                                             std::uint32_t otherwise) const {
    return has(i) ? number(i, least, most) : otherwise;
}

std::string Command::text(std::size_t i) const {
    if (!has(i)) return {};
    std::string_view text = parameters[i];
    if (text.size() >= 2 && text.front() == '"' && text.back() == '"') {
        text = text.substr(1, text.size() - 2);
    }
    return std::string(text);
}

void Command::say(const char* format, ...) const {
    char line[1024];
    std::va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    terminal.say({line, std::min<std::size_t>(length, sizeof line - 1)});
}

}  // namespace modem
