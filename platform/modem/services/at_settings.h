// What hosts set with AT commands, by the command's name. It holds for all channels and is kept
// over a restart.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

namespace modem {

std::uint32_t at_setting(
    std::string_view name);  // 0 when nobody has set it and it has no other start

// All of them, or none: false when they cannot be stored.
using AtSettings = std::vector<std::pair<std::string_view, std::uint32_t>>;
bool set_at_settings(const AtSettings& changes);
inline bool set_at_setting(std::string_view name, std::uint32_t value) {
    return set_at_settings({{name, value}});
}

}  // namespace modem
