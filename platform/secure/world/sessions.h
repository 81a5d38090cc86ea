// A session is a call that may have to wait. Then the firmware gets results that say for what, and
// a later call of its own lets the session go on.
#pragma once

#include <functional>

#include "platform/secure/protocol/link.h"

namespace world {

// ---- From outside a session. Each gives the body's results, or what the session waits for.

secure::Results session_start(std::function<secure::Results()> body);
secure::Results session_continue(std::uint32_t session);
secure::Results listener_answered(std::uint32_t listener, bool done,
                                  std::span<const std::uint8_t> buffer);

bool listener_register(std::uint32_t listener, std::uint32_t address, std::uint32_t size);
bool listener_deregister(std::uint32_t listener);

// ---- From inside

std::uint32_t session_id();

// Lets the firmware wait for the listener that holds the other session up.
void wait_behind(std::uint32_t session);

// False when the request does not fit or the firmware gives no answer.
bool ask_listener(std::uint32_t listener, std::span<const std::uint8_t> request,
                  std::span<std::uint8_t> response);

}  // namespace world
