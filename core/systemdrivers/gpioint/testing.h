// For tests of whatever uses interrupts of pins.
#pragma once

#include "core/power/npa/testing.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/gpioint/gpioint.h"
#include "core/systemdrivers/gpioint/mpmint.h"
#include "platform/hw/pins.h"

namespace testing_gpioint {

// Once the power framework runs, and the device access layer with the drivers of `run`.
inline void start() {
    gpioint_init();
    if (dxi_gpioint() != 1) std::abort();
    mpmint_init();
}

inline void run(std::function<void()> body, std::vector<testing_dal::Device> drivers = {}) {
    for (const auto* driver :
         {&gpioint_driver, &interrupt_controller_driver, &register_mapping_driver}) {
        drivers.push_back({nullptr, driver});
    }
    testing_npa::run(
        [&] {
            start();
            body();
        },
        drivers);
}

}  // namespace testing_gpioint
