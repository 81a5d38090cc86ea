// AT commands that the firmware runs itself: it registers their names, and the parser hands them
// over and waits for the answer.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "platform/modem/idl/at.h"

namespace modem {

struct ForwardedCommand {
    std::uint32_t port;  // 6 to 11
    at_operation operation;
    std::string_view name;  // upper case, with its sign: "+CMUX"
    std::vector<std::string_view> parameters;
};

bool is_forwarded(std::string_view name);
// One is handed over at a time; those of other ports wait their turn.
void forward(const ForwardedCommand& command);
void withdraw_forwarded(std::uint32_t port);  // nobody waits for its answer any more

// The parser's end. A text comes in pieces; `success` is only given with the last one.
struct ForwardingAnswers {
    std::function<void(std::uint32_t port, std::string_view text)> text;
    std::function<void(std::uint32_t port, bool success)> done;
    std::function<void(std::string_view text)> unsolicited;  // for every channel
};
void listen_to_forwarding(ForwardingAnswers answers);

}  // namespace modem
