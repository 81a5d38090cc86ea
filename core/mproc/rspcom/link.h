// Between the link and the transport that carries its bytes.
#pragma once

#include <cstdint>
#include <span>

namespace rspcom {

// The transport's; the link calls it from any task. False when the bytes cannot be sent.
using Send = bool (*)(std::span<const std::uint8_t> bytes);

// The transport's task tells the link: a debugger has come (by `send` it is answered) or gone, ...
void connected(Send send);
void disconnected();
// ... and what it said.
void received(std::span<const std::uint8_t> bytes);

}  // namespace rspcom
