// The firmware's end of the two pipes between the processors' data multiplexers. Any context.
#pragma once

#include <cstdint>
#include <span>

namespace modem {

// Rising edge: packets have come, or some of those sent were taken.
inline constexpr unsigned kMuxLine = 203;

// The modem reads the packet where it lies. It is the modem's until it is given back.
void mux_send(std::span<const std::uint8_t> packet);
// The oldest packet that the modem has finished with; empty when there is none.
std::span<const std::uint8_t> mux_take_back();

// The oldest packet that has come, empty when there is none; valid until it is dropped.
std::span<const std::uint8_t> mux_peek();
void mux_drop();

}  // namespace modem
