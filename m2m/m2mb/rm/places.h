// Eight events can be on their way to modules at a time. Nobody gets all of these places: the last
// three go only to those that have none yet. A module counts as two, since its timers must reach it
// while one of its callbacks sleeps and its other events wait.
#pragma once

#include "m2m/m2mb/rm/clients.h"

namespace rm {

enum class Lane : std::uint8_t { kEvents, kTimers };

struct Place {
    std::uint32_t owner;  // a module, or a client of the firmware; 0: the place is free
    Lane lane;
    const M2MB_RM_LATE_T* late;  // whose event it carries, if any
    std::uint32_t since;         // ticks: when it was taken, or the owner's event before this ended
};

bool start_places();

// Null: there is none for that owner now. No other task runs meanwhile.
Place* try_place(std::uint32_t owner, Lane lane);
// Null: the client has ended, or none came free in ten seconds. Nor does anybody wait for a client
// that has not taken an event for so long: the thread that brings the modem's events serves all.
Place* wait_for_place(M2MB_RM_CLIENT_T* client);
void give_back(Place& place);

Place* place_of(const M2MB_RM_LATE_T* late);       // null: no event of it is on its way
std::uint32_t owner_of(M2MB_RM_CLIENT_T* client);  // 0: it has ended, or never was

}  // namespace rm
