// The modem's diagnostic service, at the far end of platform/modem/idl/diag.h. It serves the
// commands 0 to 255 of subsystem 240, each answered by its own bytes, and keeps the masks that it
// is sent. The step `debug TEXT` is a message of subsystem 65 and level 8.
#pragma once

#include <cstdint>

namespace modem {

void diag_start();

// What it was sent last: the levels of a subsystem's messages, and whether an event or a log is on.
std::uint32_t diag_message_mask(std::uint16_t subsystem);
bool diag_event_is_on(std::uint16_t id);
bool diag_log_is_on(std::uint16_t code);
std::uint8_t diag_preset();  // 0 until it is told one

}  // namespace modem
