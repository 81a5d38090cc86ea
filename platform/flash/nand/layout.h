// Which partitions there are and how large they are.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace nand {

using Layout = std::map<std::string, std::uint32_t>;  // blocks by name

// The name as the layout has it: small letters, no "0:".
std::string plain_name(std::string_view name);

// The board's own, changed by what the file says. Its bad lines are logged and left out.
Layout read_layout(const std::string& file);

}  // namespace nand
