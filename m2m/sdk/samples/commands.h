// What the samples share: AT commands as a table, their parameters, and lines for the host.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "m2m/m2mb/atp/atp.h"
#include "m2m/sdk/library/format.h"

namespace sample {

// ---- Parameters. False: it is not of that kind, or too long.

inline bool read_number(const char* parameter, std::uint32_t& number) {
    // Nine digits always fit in 32 bits, while ten could pass 4294967295. Without the check for an
    // empty parameter the loop would take it for 0.
    if (*parameter == '\0' || std::strlen(parameter) > 9) return false;
    for (number = 0; *parameter >= '0' && *parameter <= '9'; ++parameter) {
        number = number * 10 + (*parameter - '0');
    }
    return *parameter == '\0';
}

template <std::size_t kSize>
bool read_text(const char* parameter, char (&text)[kSize]) {  // in quotes
    const std::size_t length = std::strlen(parameter);
    // Two characters are quotes and one byte of `text` is for the terminator: a `char[128]` takes
    // a parameter of up to 129, thus 127 inside. A lone quote, which would pass as the first and
    // the last, is refused too.
    if (length < 2 || length > kSize + 1) return false;
    if (parameter[0] != '"' || parameter[length - 1] != '"') return false;
    std::memcpy(text, parameter + 1, length - 2);
    text[length - 2] = '\0';
    return true;
}

template <std::size_t kSize>
bool read_hex(const char* parameter, std::uint8_t (&bytes)[kSize], std::uint16_t& count) {
    const auto digit = [](char c) {
        if (c >= '0' && c <= '9') return c - '0';
        return (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
    };
    // Two digits for each byte and the terminator, so `read_text` already refuses what would not
    // fit into `bytes`.
    char text[2 * kSize + 1];
    if (!read_text(parameter, text)) return false;
    for (count = 0; text[2 * count] != '\0'; ++count) {
        // After an odd number of digits `low` comes from the terminator, gives -1 and is refused.
        // "4F" gives 4 << 4 | 15, which is 79.
        const int high = digit(text[2 * count]), low = digit(text[2 * count + 1]);
        if (high < 0 || low < 0) return false;
        bytes[count] = high << 4 | low;
    }
    return true;
}

// ---- Lines

class Line {
  public:
    template <typename... Values>
    Line& add(const char* format, Values... values) {
        used_ += module::print(text_ + used_, sizeof text_ - used_, format, values...);
        return *this;
    }
    Line& add_hex(const std::uint8_t* bytes, std::uint32_t count) {  // as one more parameter
        add(",%c", '"');
        for (std::uint32_t i = 0; i < count; ++i) add("%02X", bytes[i]);
        return add("%c", '"');
    }
    const char* text() const { return text_; }
    bool is_empty() const { return used_ == 0; }

  private:
    char text_[700] = "";
    std::uint32_t used_ = 0;
};

// One for all files that include this. `offer` fills it at its first call and later calls use it
// again.
inline M2MB_ATP_T* parser;

inline void announce(const Line& line) { m2mb_atp_unsolicited_broadcast(parser, line.text(), 1); }

// ---- Commands. They run in the thread of the `dxi` callbacks, so none can wait for one.

struct Command {
    const char* name;
    std::uint16_t parameters;                      // 0: it is typed without "="
    bool (*run)(char** parameters, Line& answer);  // false: ERROR
};

inline void on_command(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void* data,
                       void* row) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    const Command& command = *static_cast<const Command*>(row);
    const std::uint32_t form = command.parameters == 0 ? M2MB_ATP_EXECUTE : M2MB_ATP_SET;
    M2MB_ATP_PARAM_T* input = nullptr;
    Line answer;
    // The order matters: `input` is valid only after the first call has succeeded, and the count
    // must match before `run` indexes the parameters.
    const bool is_done = m2mb_atp_get_input_data(parser, instance, &input) == 1 &&
                         input->type == form && input->count == command.parameters &&
                         command.run(input->parameters, answer);
    if (!answer.is_empty()) m2mb_atp_msgout(parser, instance, answer.text());
    m2mb_atp_release(parser, instance, is_done ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

// The address of each row is registered and comes back to `on_command`, so the table must outlive
// the commands. At a failure the rows before it stay registered.
[[nodiscard]] inline bool offer(std::span<const Command> commands) {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    if (parser == nullptr && m2mb_atp_init(&parser, nullptr, nullptr) != 1) return false;
    for (const Command& command : commands) {
        void* row = const_cast<Command*>(&command);
        if (m2mb_atp_register(parser, command.name, kAlways, on_command, row) != 1) return false;
    }
    return true;
}

}  // namespace sample
