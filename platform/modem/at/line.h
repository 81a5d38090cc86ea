// A command line, taken apart from left to right.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/modem/idl/at.h"

namespace modem {

struct ParsedCommand {
    at_operation operation = kAtNameOnly;
    std::string name;  // upper case
    std::vector<std::string_view> parameters;
};

// Takes the next command from `line`, which begins behind AT. False when there is none that is well
// formed.
bool take_command(std::string_view& line, ParsedCommand& out);

}  // namespace modem
