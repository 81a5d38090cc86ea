// An AT instance: the line that is typed, the command that runs, and how its answer is framed.
//
// The way of a command through this folder:
//
//     task.cpp            hears that bytes wait at the port; all below runs in its task
//     collector.cpp       makes a line of them, and knows what follows when a command has ended
//     line.cpp            takes the next command from the line and starts it:
//       handler.cpp       ... one that is registered: what its handler calls, in a task of its own
//       modem_parser.cpp  ... every other one: there, and what comes back
//     results.cpp         writes to the port
//     host.cpp            knows which host has typed what
//     restart.cpp         ends all this when the instance has moved to another port
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "m2m/m2mb/atp/commands.h"

namespace atp {

inline constexpr std::uint32_t kLongestLine = 4096;
inline constexpr std::uint32_t kMostParameters = 32;

enum class State : std::uint8_t {
    kIdle = 0,
    kAfterA = 1,
    kAfterHash = 2,  // "AT#" may become "AT#/"
    kTyping = 3,
    kComplete = 4,  // never seen from outside of the collector
    kRunning = 5,   // a handler's command or the modem's
    kOnline = 6,    // input goes to the modem or to a handler
};

// What has happened to the command that ran. The numbers are those of the parser's messages.
enum class Answer : std::uint8_t {
    kNext = 0,     // done: the next one of the line
    kRunning = 1,  // somebody else will tell how it ends
    kAbort = 2,    // failed, and the host knows
    kOnline = 3,
    kEndOfLine = 4,
    kEndWithoutResult = 5,
    kCommandMode = 7,  // back from online
};
inline constexpr std::uint32_t kHighestAnswer = 8;

// What starts anew with the instance.
struct Progress {
    State state = State::kIdle;
    State old_state = State::kIdle;  // for the log
    // Half a line that goes on when the modem's command, which a module has forwarded, has ended.
    State interrupted = State::kIdle;
    bool after_backspace = false;
    std::uint32_t typed_length = 0;

    std::uint32_t length = 0;  // of the line
    std::uint32_t position = 0;
    bool runs_line = false;  // and not only a command that a module has forwarded

    bool lost_host = false;        // see host.h
    std::uint32_t left_input = 0;  // so many of the bytes that wait are of hosts that have gone

    std::uint32_t input_mode = M2MB_ATP_INPUT_LINES;
    bool prompt_open = false;
    bool is_released = false;  // by a handler that still asks the modem how to show its error
    bool echo = true;          // to be switched on again after online mode, too
    bool flow_control = false;

    bool response_started = false;  // its first line end was sent
    bool text_sent = false;
    bool suppress_final = false;  // the host has the result, or is to get none

    // The modem is done, but not all of its output has been passed on: what follows then.
    std::optional<Answer> after_output = {};
    // The modem drops what it gets, and its result is still to come: no line starts.
    bool modem_leaves_data = false;

    bool look_at_port = false;    // input may wait there
    bool waits_for_room = false;  // input or output waits until there is room for it

    bool restarts = false;        // see restart.h
    bool keeps_settings = false;  // then, too; else it gets the stored ones
    bool dtr_swing = false;
};

struct M2MB_ATP_INSTANCE_T : Progress {
    std::uint32_t number;
    std::uint32_t user_port;

    std::array<char, kLongestLine> typed;
    // The line that runs, or ran last: "A/" runs it once more.
    std::array<char, kLongestLine> line;

    M2MB_ATP_CMD_T* command;  // the latest that was registered
    M2MB_ATP_PARAM_T input;
    std::array<char, kLongestLine + 1> text;
    std::array<char, kLongestLine + 1> split;
    std::array<char*, kMostParameters> parameters;

    std::uint32_t hang_ups;  // see `m2mb_atp_hang_ups`

    std::string_view current_line() const { return {line.data(), length}; }
};

extern std::array<M2MB_ATP_INSTANCE_T, kAtpInstances> instances;
M2MB_ATP_INSTANCE_T* find_instance(std::uint32_t number);  // null: there is none

// Starts the instance anew at that port; the VSD_INIT of all ports. 1: attached.
int m2mb_atp_instance_init(std::uint32_t number, std::uint32_t user_port, std::uint32_t lower_port);

}  // namespace atp
