// The processor's registers, for a crash record.
#pragma once

#include <cstdint>

namespace hw {

struct Registers {
    std::uint32_t general[13];  // what this processor has, then zeros
    std::uint32_t flags;
};
Registers read_registers();

}  // namespace hw
