// For tests of whatever votes on resources that the power manager owns.
#pragma once

#include "core/power/npa/testing.h"
#include "core/power/rpm/rpm.h"
#include "core/systemdrivers/chip/interrupt_controller.h"

namespace testing_rpm {

// `testing_npa::run` with the power manager's client started, and with more drivers if need be.
inline void run(std::function<void()> body, std::vector<testing_dal::Device> drivers = {}) {
    drivers.push_back({nullptr, &interrupt_controller_driver});
    testing_npa::run(
        [body = std::move(body)] {
            rpm_transport_init();
            rpm_init();
            body();
        },
        std::move(drivers));
}

}  // namespace testing_rpm
