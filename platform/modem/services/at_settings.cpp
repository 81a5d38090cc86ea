#include "platform/modem/services/at_settings.h"

#include <map>
#include <sstream>
#include <string>

#include "platform/modem/services/store.h"

namespace modem {
namespace {

using Settings = std::map<std::string, std::uint32_t, std::less<>>;

constexpr char kFile[] = "at_settings";  // a line each: name, blank, value

Settings load() {
    Settings all{{"V", 1}, {"X", 1}, {"&C", 1}, {"&D", 2}};
    const auto content = kept(kFile).value_or(std::vector<std::uint8_t>{});
    std::istringstream lines(std::string(content.begin(), content.end()));
    std::string name;
    for (std::uint32_t value; lines >> name >> value;) all[name] = value;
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

void set_at_setting(std::string_view name, std::uint32_t value) {
    if (at_setting(name) == value) return;
    settings()[std::string(name)] = value;
    std::string content;
    for (const auto& [each, number] : settings()) {
        content += each + " " + std::to_string(number) + "\n";
    }
    keep(kFile, {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()});
}

}  // namespace modem
