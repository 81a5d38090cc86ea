// The share of the 64 timers that customer modules may have. A module's timer holds a place while
// it is armed, reserved, or its callback waits or runs. The caller holds the timer mutex.
#pragma once

#include <cstdint>

#include "core/services/timer/timer.h"

struct timer_place {
    const timer_type* timer;  // only compared: the record may be gone while its callback runs
    std::uint32_t module;
    bool armed = false;
    bool reserved = false;
    std::uint8_t calls = 0;

    bool in_use() const { return armed || reserved || calls != 0; }
};

timer_place* place_of(const timer_type& timer);  // null when it holds none
// The one it holds, or a new one, which the caller marks as in use. Null: its module gets no more.
timer_place* place_for(const timer_type& timer);

// Free entries that no place may come back for.
std::uint32_t entries_unpromised();

// Whether a start would find an entry.
bool timer_has_room(const timer_type& timer);
