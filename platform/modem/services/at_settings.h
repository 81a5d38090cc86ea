// What hosts set with AT commands, by the command's name. It holds for all channels and is kept
// over a restart.
#pragma once

#include <cstdint>
#include <string_view>

namespace modem {

std::uint32_t at_setting(
    std::string_view name);  // 0 when nobody has set it and it has no other start
void set_at_setting(std::string_view name, std::uint32_t value);

}  // namespace modem
