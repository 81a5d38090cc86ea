// Brings the USB device up.
#pragma once

#include <cstdint>

#include "platform/usb/usb.h"

void hsusb();  // start-up row; after `hsu_al_task`

// The device leaves the bus and comes back. That happens in the adaptation task, and so does the
// call of `done`, which may be null. False: the task is too busy to take it.
bool hsu_request_core_restart(std::uint32_t core, void (*done)());

namespace hsu {

// What the other functions of the device bring, set before `hsusb`. An empty place is skipped.
struct Extensions {
    decltype(usb_function_class::initialise) serial_class, network;
    void (*start_bam)();
    void (*post_bam_event)(std::uint32_t event);
};
extern Extensions extensions;

}  // namespace hsu
