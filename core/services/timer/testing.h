// For tests of what uses service timers.
#pragma once

#include "core/kernel/testing.h"
#include "core/services/timer/expiry.h"
#include "core/services/timer/slave.h"
#include "core/services/timer/timer.h"
#include "core/services/timetick/system_timer.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/dal/testing.h"

namespace testing_timer {

// Inside `testing_kernel::run`, once, after `testing_dal::start` with at least the devices below.
inline void start_service() {
    timer_init();
    testing_kernel::spawn("tmr_slave1", 15, [] { slave_serve(0); });
    testing_kernel::spawn("timer", 11, [] { expiry_serve(0); });
}

// The same with the device access layer, which gets these devices besides.
inline void start(std::vector<testing_dal::Device> devices = {}) {
    devices.insert(devices.end(), {{"SystemTimer", &system_timer_driver},
                                   {nullptr, &interrupt_controller_driver},
                                   {nullptr, &register_mapping_driver}});
    testing_dal::start(devices);
    start_service();
}

}  // namespace testing_timer
