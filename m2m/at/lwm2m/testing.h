// For tests that type the group's commands. Their TEST_NEEDS has
// `dataservices/tethering/hbx_bridge`.
#pragma once

#include <string>

#include "m2m/m2mb/atp/testing.h"

namespace testing_atlwm2m {

// With "|" between them, and without the echo. An error is its code.
inline std::string lines_of(std::string text) {
    std::string lines;
    for (std::size_t end; (end = text.find("\r\n")) != text.npos; text.erase(0, end + 2)) {
        std::string line = text.substr(0, end);
        if (line.starts_with("+CME ERROR: ")) line.erase(0, 12);
        if (!line.empty() && !line.starts_with("AT")) lines += (lines.empty() ? "" : "|") + line;
    }
    return lines;
}

// What has come when the time is over; two turns of the agent fit into the usual.
inline std::string ask(const std::string& command, std::uint32_t ms = 1200) {
    return lines_of(testing_atp::host.talk("AT" + command + '\r', ms));
}

}  // namespace testing_atlwm2m
