// What the module maker's service tells the firmware of the AT channels, and what it keeps.
#pragma once

#include <cstdint>

#include "platform/modem/idl/m2m.h"

namespace modem {

// AT channels are numbered 6 to 11, as the firmware's serial bridge numbers its ports.
inline constexpr std::uint32_t kFirstAtPort = 6;

void tell_parser_state(std::uint32_t port, m2m_parser_state state, std::uint32_t value = 0);
void tell_dtr(bool on);  // of the first channel

// The zone of the module's clock, in quarter hours, which is also an item of the firmware.
int module_zone();
bool set_module_zone(int quarters);  // false: it cannot be stored

}  // namespace modem
