// What the modem keeps over a restart: small files in the flash folder under `modem/`, each
// replaced whole or not at all. In a test without a flash folder nothing is kept.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "platform/modem/idl/idl.h"

namespace modem {

// False, after a log line, when it is not stored: the caller refuses the change and keeps its old
// value. What the file holds already is not written again.
bool keep(std::string_view name, std::span<const std::uint8_t> content);
std::optional<std::vector<std::uint8_t>> kept(std::string_view name);

// What a service answers to a request that changes what is kept.
inline pcx_service_error answer_kept(bool is_kept) {
    return is_kept ? kPcxErrorNone : kPcxErrorRefused;
}

}  // namespace modem
