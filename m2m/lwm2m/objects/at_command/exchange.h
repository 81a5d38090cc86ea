// One command and its answer. The agent's task sends, and the task of `lwm2m::defer` collects;
// both hold the common mutex.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "m2m/lwm2m/objects/framework/framework.h"

namespace lwm2m::at_command {

inline constexpr int kObject = 33206;
enum : int { kCommand = 0, kResponse = 1, kStatus = 2, kRun = 4 };

inline constexpr int kResponseSlots = 10;
inline constexpr std::size_t kSlotBytes = 512;

struct Exchange {
    bool skips_echo;
    bool is_running;
    bool is_online;      // the interface carries data now, and no commands any more
    bool has_timed_out;  // the last command
    bool is_wanted;      // what arrives is an answer to a Run
    char line[objects::kWriteLimit + 1];  // the command, and a CR once it has been sent
    std::size_t command_length;
    std::uint64_t heard_ms;  // when the command was sent, or has answered something
    std::size_t echo_left;   // how much of the line may still come back
    char response[kResponseSlots * kSlotBytes];
    std::size_t response_length;

    std::string_view command() const { return {line, command_length}; }
    void reset_responses();
};

bool begins_with_at(std::string_view text);

int brant_atcommand_send_cmd(TarnStaticClient* client, int instance);  // 0 or -1

}  // namespace lwm2m::at_command
