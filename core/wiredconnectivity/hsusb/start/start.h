// Brings the USB device up.
#pragma once

#include <cstdint>

void hsusb();  // start-up row; after `hsu_al_task`

// The device leaves the bus and comes back. That happens in the adaptation task, and so does the
// call of `done`, which may be null. False: the task is too busy to take it.
bool hsu_request_core_restart(std::uint32_t core, void (*done)());
