// AT groups from a table of commands, with a log, unsolicited lines and parameter parsers:
//
//     constexpr easy_at_cmd kCommands[] = {
//         {"#NTP", 3, on_ntp},
//         {"#NTPCFG", 3, on_ntpcfg},
//     };
//     easy_at_ctx* group = easy_at_init("NTP_AT", kCommands, std::size(kCommands));
#pragma once

#include <cstdint>

#include "m2m/at/task/atptask.h"

struct easy_at_ctx {
    char name[32];
    std::uint16_t instance;  // of the latest command; 0xFFFF: there was none
    M2MB_ATP_T* parser;
};

using easy_at_delegation = void (*)(M2MB_ATP_T* parser, std::uint16_t instance, std::uint8_t value,
                                    std::uint16_t value16, std::uint32_t value32);
struct easy_at_cmd {
    const char* name;
    std::uint16_t flags;  // as for `m2mb_atp_register`
    atptask_command command;
    easy_at_delegation delegation = nullptr;
    std::uint8_t quiet = 0;  // 1: the registration is not logged
};

// Null when a name is taken or memory is short; what was registered before stays.
easy_at_ctx* easy_at_init(const char* name, const easy_at_cmd* rows, std::uint32_t count);

[[gnu::format(printf, 5, 6)]] void easy_at_log(const easy_at_ctx* group, const char* file,
                                               std::uint32_t line, std::uint32_t level,
                                               const char* format, ...);

// To the instance of the latest command, else to all. -1 without a group or text.
int easy_at_send_urc(const easy_at_ctx* group, const char* text);

struct easy_at_command {
    M2MB_ATP_T* parser;
    std::uint16_t instance;
};
// Ends the command with a +CME ERROR; the text, of at most 60 characters, stands in place of the
// code's own. A null format: the code alone. -1 without a command.
[[gnu::format(printf, 4, 5)]] int easy_at_release_cme(const easy_at_ctx* group,
                                                      const easy_at_command* command,
                                                      std::int32_t code, const char* format, ...);

// The instance's echo, and the modem's +CMEE. 1, or a failure and the value 0.
int easy_at_get_echo(const easy_at_command* command, std::int32_t* out);
int easy_at_get_cmee(const easy_at_command* command, std::int32_t* out);

const char* easy_at_type_name(std::uint32_t type);  // "SET" ...; null: there is no such type

// ---- Parameters

enum easy_at_number_error : int {
    EASY_AT_OUT_OF_RANGE = -1,
    EASY_AT_NO_DIGITS = -2,
    EASY_AT_MISSING = -3,  // the text or `out`
    EASY_AT_BAD_CHARACTER = -4,
};
// 0, or an error that leaves `out` alone.
int easy_at_str_to_int(const char* text, std::int32_t* out);
int easy_at_str_to_uint(const char* text, std::uint32_t* out);
int easy_at_str_to_uint64(const char* text, std::uint64_t* out);
int easy_at_hex_to_uint(const char* text, std::uint32_t* out);
int easy_at_str_to_uint8(const char* text, std::uint8_t* out);  // the low 8 bits of any number
std::uint8_t easy_at_hex_digit(char character);                 // 0 for others
// In place: the first quote goes, and the text ends where the second one stood.
void easy_at_strip_quotes(char* text);
