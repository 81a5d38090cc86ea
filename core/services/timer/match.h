// The compare interrupt, which wakes the task `timer` for the first expiry. The caller holds the
// timer mutex.
#pragma once

#include <cstdint>

#include "core/services/timer/timer.h"

// Who changes the match; seen in the history.
enum class MatchCaller : std::uint32_t {
    kExpiry = 1,
    kArm = 2,
    kSleepBegin = 3,
    kSleepEnd = 4,
    kGroupDisable = 5,
    kGroupEnable = 6,
    kStop = 7,
    kSleepMatch = 8,
};

void match_init();
std::uint64_t match_programmed();

// Programs the first expiry, unless the interrupt is due anyway or somebody who holds the match
// will program it later.
void match_update(MatchCaller caller);

// Around a pass of expiries, at whose end the interrupt is enabled again.
void match_begin_pass();
void match_end_pass();
