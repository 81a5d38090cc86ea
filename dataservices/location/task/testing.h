// For tests of what needs the location services' timers and clock.
#pragma once

#include <functional>

#include "core/kernel/testing.h"
#include "core/services/time/time.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/pm/rtc.h"

namespace testing_location {

inline void start_clocks() {
    testing_timer::start();
    pm_init();
    time_init();
    time_init_conf();
}

// Once a process.
inline void run_with_clocks(const std::function<void()>& body) {
    testing_kernel::run([&] {
        start_clocks();
        body();
    });
}

}  // namespace testing_location
