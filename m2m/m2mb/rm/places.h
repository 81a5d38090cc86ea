// The events on their way to modules, a place for each. The first of each module and lane is always
// its own, whatever the others do; what a module has beyond that comes from a common stock of four.
// Timers have a lane, since they must reach a module while its callbacks sleep.
#pragma once

#include <array>
#include <cstdint>

#include "m2m/m2mb/rm/rm.h"

namespace rm {

enum class Lane : std::uint8_t { kEvents, kTimers };

struct Place {
    std::uint32_t owner;  // a module, or a client of the firmware; 0: the place is free
    Lane lane;
    bool is_shared;              // out of the common stock
    const M2MB_RM_LATE_T* late;  // whose event it carries, if any
};

inline constexpr std::size_t kPlaces = 64;

// No other task runs meanwhile. Null: there is none for that owner now.
Place* try_place(std::uint32_t owner, Lane lane);
void give_back(Place& place);

Place* place_of(const M2MB_RM_LATE_T* late);       // null: no event of it is on its way
std::uint32_t owner_of(M2MB_RM_CLIENT_T* client);  // 0: it has ended, or never was

}  // namespace rm
