// For tests of whatever votes on "/clk/cpu" or needs a clock.
#pragma once

#include "core/power/rpm/testing.h"
#include "core/services/timetick/busywait.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/clock/clock.h"
#include "core/systemdrivers/vcs/vcs.h"

namespace testing_clock {

inline const std::vector<testing_dal::Device> kDevices = {{"VCS", &vcs_driver},
                                                          {nullptr, &clock_driver},
                                                          {nullptr, &chip_info_driver},
                                                          {nullptr, &platform_info_driver},
                                                          {nullptr, &register_mapping_driver}};

// `testing_rpm::run` with the rails and the clocks started, and with more drivers if need be.
inline void run(std::function<void()> body, std::vector<testing_dal::Device> drivers = {}) {
    drivers.insert(drivers.begin(), kDevices.begin(), kDevices.end());
    testing_rpm::run(
        [body = std::move(body)] {
            if (busywait_init() != 0) std::abort();
            vcs_init();
            clk_regime_init();
            body();
        },
        std::move(drivers));
}

}  // namespace testing_clock
