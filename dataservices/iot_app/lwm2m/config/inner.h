// What the readers of the two files share.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "core/memory/heap.h"

namespace lwm2m_client {

// Terminated, so a zero in the file ends its text. Null when it is missing, empty or unreadable.
heap::Ptr<char> read_text_file(const char* path);

std::string_view skip_blanks(std::string_view text);
// The digits that it begins with; nothing without any, with a minus, or beyond 32 bits.
std::optional<std::uint32_t> read_number(std::string_view text);
bool read_flag(std::string_view text);
std::uint8_t read_family(std::string_view text);

struct Bindings {
    bool ip, non_ip;
};
Bindings read_bindings(std::string_view text);  // neither for an unknown text

}  // namespace lwm2m_client
