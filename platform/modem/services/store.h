// What the modem keeps over a restart: small files in the flash folder under `modem/`, each
// replaced whole or not at all. In a test without a flash folder nothing is kept.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace modem {

void keep(std::string_view name, std::span<const std::uint8_t> content);
std::optional<std::vector<std::uint8_t>> kept(std::string_view name);

}  // namespace modem
