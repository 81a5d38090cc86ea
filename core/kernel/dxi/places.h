// The rule for a stock that customer modules share with the firmware: how many places one module
// gets, and how many all modules together, which leaves some for the firmware. The last of these
// only go to modules that have none yet.
#pragma once

#include <cstdint>
#include <functional>

namespace dxi {

struct Places {
    std::uint32_t most = 256;
    std::uint32_t of_all = UINT32_MAX;
    std::uint32_t for_newcomers = 1;

    // For one more, when that module and all modules hold so many.
    constexpr bool has_room(std::uint32_t by_module, std::uint32_t by_all) const {
        return by_module < most && by_all < of_all - (by_module != 0 ? for_newcomers : 0);
    }
    // The same for the stock itself. `module_of` answers whose a place is: 0 for the firmware,
    // which always has room, and for nobody.
    template <typename Stock, typename ModuleOf>
    constexpr bool has_room_for(std::uint32_t module, const Stock& stock,
                                ModuleOf module_of) const {
        if (module == 0) return true;
        std::uint32_t by_module = 0, by_all = 0;
        for (const auto& place : stock) {
            const std::uint32_t one = std::invoke(module_of, place);
            by_module += one == module;
            by_all += one != 0;
        }
        return has_room(by_module, by_all);
    }
};

}  // namespace dxi
