// The rule for a stock that customer modules share with the firmware: how many places one module
// gets, and how many all modules together, which leaves some for the firmware. The last of these
// only go to modules that have none yet.
#pragma once

#include <cstdint>

namespace dxi {

struct Places {
    std::uint32_t most = 256;
    std::uint32_t of_all = UINT32_MAX;
    std::uint32_t for_newcomers = 1;

    // For one more, when that module and all modules hold so many.
    constexpr bool has_room(std::uint32_t by_module, std::uint32_t by_all) const {
        return by_module < most && by_all < of_all - (by_module != 0 ? for_newcomers : 0);
    }
};

}  // namespace dxi
