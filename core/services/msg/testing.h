// For tests of what says something in a message: its text, as the host's tool would show it.
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "core/services/msg/msg.h"

namespace testing_msg {

inline std::string* lines = nullptr;

inline void keep(const char* text) { (*lines += text) += '\n'; }

// Adds a line for each message to `text`, until it is given null.
inline void capture(std::string* text) {
    lines = text;
    msg::outlets.is_wanted = nullptr;
    if (text == nullptr) {
        msg::outlets.send = nullptr;
        msg::outlets.print = nullptr;
        return;
    }
    msg::outlets.send = [](const msg::Call& call) -> std::uint64_t {
        const char* format =
            call.kind == msg::Kind::kConst
                ? static_cast<const msg_const_rec*>(call.site)->fmt
                : std::strchr(static_cast<const msg_hash_rec*>(call.site)->text.address, ':') + 1;
        std::uint32_t w[kMsgArguments] = {};
        std::copy(call.words.begin(), call.words.end(), w);
        char text_[300];
        std::snprintf(text_, sizeof text_, format, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7],
                      w[8]);
        keep(text_);
        return 0;
    };
    msg::outlets.print = [](const msg::Call& call, std::va_list arguments) -> std::uint64_t {
        char text_[300];
        std::vsnprintf(text_, sizeof text_, static_cast<const msg_const_rec*>(call.site)->fmt,
                       arguments);
        keep(text_);
        return 0;
    };
}

}  // namespace testing_msg
