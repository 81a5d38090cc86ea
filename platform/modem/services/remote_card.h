// What the modem has last heard of a program that acts as its SIM.
#pragma once

#include <cstdint>
#include <vector>

namespace modem {

struct RemoteCard {
    bool is_in = false;
    std::uint8_t watchdog = 0;
    std::uint32_t answered = 0;  // the id of a command APDU
    std::vector<std::uint8_t> response;
};
const RemoteCard& remote_card();

}  // namespace modem
