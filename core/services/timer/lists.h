// Lists of timers. A list has the layout of a group, whose own one holds its parked timers.
#pragma once

#include "core/services/timer/entries.h"

void list_append(timer_group_type& list, timer_entry& entry);
// By expiry, behind all that are due no later.
void list_insert(timer_group_type& list, timer_entry& entry);
void list_remove(timer_entry& entry);  // from whichever it is on
