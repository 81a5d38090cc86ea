// Which bytes of the configuration a command sets or gets.
#pragma once

#include <cstddef>
#include <iterator>

#include "m2m/m2mb/spi/spi.h"

namespace spi {

struct Field {
    std::uint8_t offset, size;
};

// Size 0: there is no such command.
constexpr Field field_of(std::uint32_t command) {
    using T = M2MB_SPI_CFG_T;
    constexpr Field kFields[] = {
        {0, sizeof(T)},
        {offsetof(T, setting_1), 4},
        {offsetof(T, setting_2), 4},
        {offsetof(T, setting_3), 4},
        {offsetof(T, setting_4), 1},
        {offsetof(T, callback), 4},
        {offsetof(T, user_data), 4},
        {offsetof(T, frequency), 4},
        {offsetof(T, setting_5), 1},
        {offsetof(T, setting_6), 1},
        {offsetof(T, setting_7), 1},
        {offsetof(T, setting_8), 1},
    };
    return command / 2 < std::size(kFields) ? kFields[command / 2] : Field{};
}

constexpr bool sets(std::uint32_t command) { return command % 2 == 0; }

}  // namespace spi
