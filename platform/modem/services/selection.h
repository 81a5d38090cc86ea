// Which networks the module may use, as +WS46 and #WS46 tell it. The same setting as the system
// selection preference of the network access service.
#pragma once

#include <cstdint>

namespace modem {

std::uint32_t ws46();                // 12 GSM, 22 UTRAN, 25 all, 28 E-UTRAN, 29 to 31 two of them
bool set_ws46(std::uint32_t value);  // false: there is no such value, or it cannot be stored

std::uint32_t lte_mode();  // 0 M1, 1 NB1, 2 both
bool set_lte_mode(std::uint32_t value);

// Leaves the packet domain, or enters it again.
void attach(bool wanted);

}  // namespace modem
