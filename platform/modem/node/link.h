// The firmware's end of the link to the other nodes: frames in both directions, each of which
// raises an interrupt at its receiver.
#pragma once

#include <cstdint>
#include <span>

namespace modem {

inline constexpr unsigned kFrameLine = 202;  // rising edge: a frame has come

void link_send(std::span<const std::uint8_t> frame);

// The oldest frame that has come, empty when there is none; valid until it is dropped.
std::span<const std::uint8_t> link_peek();
void link_drop();

}  // namespace modem
