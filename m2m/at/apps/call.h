// Parameters and answers of the commands that run in the group's task.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "m2m/m2mb/atp/atp.h"

namespace at_apps {

struct Call {
    M2MB_ATP_T* parser;
    std::uint16_t instance;
    std::span<char*> parameters;
};

// Null when the instance runs another command by now: a channel of the multiplexer has started it
// anew.
const M2MB_ATP_PARAM_T* input_of(M2MB_ATP_T* parser, std::uint16_t instance, std::string_view name);

void sleep_ms(std::uint32_t ms);
// As `atptask_say`.
[[nodiscard]] bool send_line(const Call& call, std::string_view line);
[[nodiscard, gnu::format(printf, 2, 3)]] bool say(const Call& call, const char* format, ...);
void finish(M2MB_ATP_T* parser, std::uint16_t instance, bool success);

// Decimal digits and nothing else.
std::optional<std::uint32_t> number(std::string_view text, std::uint32_t most = UINT32_MAX);
char* delete_quote_from_file(char* name);  // in place

}  // namespace at_apps
