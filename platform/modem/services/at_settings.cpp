/*
 * Keeps the numbers that AT commands set in one map, which is read from the store at the first
 * use. A change is made in a copy, written out whole and taken over only when the store has
 * accepted it, so memory never runs ahead of what is kept.
 */
#include "platform/modem/services/at_settings.h"

#include <cstdlib>
#include <map>
#include <sstream>
#include <string>

#include "platform/modem/services/store.h"

namespace modem {
namespace {

using Settings = std::map<std::string, std::uint32_t, std::less<>>;

// A line each: name, blank, value. Names may have blanks, too.
constexpr char kFile[] = "at_settings";

Settings load() {
    // Start values; a stored line with the same name replaces its value.
    Settings all{{"V", 1}, {"X", 1}, {"S3", 13}, {"&C", 1}, {"&D", 2}};
    const auto content = kept(kFile).value_or(std::vector<std::uint8_t>{});
    std::istringstream lines(std::string(content.begin(), content.end()));
    for (std::string line; std::getline(lines, line);) {
        // The last blank divides the line: "A B 5" gives the name "A B" and the value 5. A line
        // without a blank is skipped.
        const std::size_t blank = line.rfind(' ');
        if (blank == std::string::npos) continue;
        all[line.substr(0, blank)] = std::strtoul(line.c_str() + blank, nullptr, 10);
    }
    return all;
}

Settings& settings() {
    static Settings all = load();
    return all;
}

}  // namespace

std::uint32_t at_setting(std::string_view name) {
    const auto found = settings().find(name);
    return found == settings().end() ? 0 : found->second;
}

bool set_at_settings(const AtSettings& changes) {
    Settings wanted = settings();
    for (const auto& [name, value] : changes) {
        // An unknown name reads as 0, so setting it to 0 adds no entry.
        if (at_setting(name) != value) wanted[std::string(name)] = value;
    }
    if (wanted == settings()) return true;
    std::string content;
    for (const auto& [name, value] : wanted) content += name + " " + std::to_string(value) + "\n";
    if (!keep(kFile, {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()})) {
        return false;
    }
    settings() = std::move(wanted);
    return true;
}

}  // namespace modem
