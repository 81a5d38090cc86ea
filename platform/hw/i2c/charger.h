// The battery's charger, at address 18 of the bus 0x2000022. A write names a register and may bring
// its value; a read gives the register that was named last.
#pragma once

#include <cstdint>

namespace hw {

void charger_fit(bool is_there);

constexpr bool charger_has_register(std::uint8_t number) {
    return number == 0x00 || number == 0x06 || number == 0x09 || number == 0x30 ||
           (number >= 0x38 && number <= 0x3E);
}
std::uint8_t& charger_register(std::uint8_t number);

}  // namespace hw
