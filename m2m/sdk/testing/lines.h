// For tests of modules that print.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string>
#include <vector>

#include "core/services/msg/msg.h"

namespace testing_module {

// Grows until a test clears it.
inline std::vector<std::string> lines;  // that modules have printed

inline void keep_lines() {
    msg::outlets.print = [](const msg::Call& call, std::va_list arguments) -> std::uint64_t {
        // Longer lines are cut to 299 characters.
        char line[300];
        std::vsnprintf(line, sizeof line, static_cast<const msg_const_rec*>(call.site)->fmt,
                       arguments);
        const std::string text = line;
        // Keeps what follows the first colon: "PF[1]:hi" gives "hi". Without a colon, npos + 1
        // wraps to 0 and the whole text stays.
        if (text.starts_with("PF[")) lines.push_back(text.substr(text.find(':') + 1));
        return 0;
    };
}

}  // namespace testing_module
