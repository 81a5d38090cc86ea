// The road to the modem's own parser: one channel an instance, which carries command lines and data
// there and everything that the modem writes back.
#pragma once

#include <cstdint>
#include <string_view>

#include "m2m/m2mb/atp/instance.h"

namespace atp {

// Told to the parser's task beside the modem's own states, around the end of data mode.
inline constexpr std::uint32_t kModemLeavesData = 0x100;
inline constexpr std::uint32_t kModemTakesLines = 0x101;

// Sends "AT", the text and a carriage return. False: the modem cannot take all of it, and gets
// nothing.
bool forward_command(std::uint32_t instance, std::string_view text);

// Text for the modem's prompt, or data. False: nothing was sent, there is no room yet.
inline constexpr std::uint32_t kLargestPiece = 4096;
bool modem_has_room(std::uint32_t instance);  // for the largest piece
void forward_data(std::uint32_t instance, std::string_view data);

// Writes what the modem has sent to the instance's port. True: nothing is left.
bool _extatp_tx_data(M2MB_ATP_INSTANCE_T& instance);

bool modem_runs_command(std::uint32_t instance);
bool is_multiplexed(std::uint32_t instance);  // the modem runs a multiplexer on its channel

void set_modem_flow_control(const M2MB_ATP_INSTANCE_T& instance);

}  // namespace atp
