// For tests of what votes for the crypto clocks.
#pragma once

#include "core/power/icb/icbarb.h"
#include "core/systemdrivers/clock/testing.h"

namespace testing_clock_vote {

// With the clocks and the bus arbiter.
inline void run(std::function<void()> body) {
    testing_clock::run([body = std::move(body)] {
        icbarb_init();
        body();
    });
}

inline int clocks_enabled() {
    DalDeviceHandle* driver;
    DalSys_DeviceAttach(kClockDeviceId, &driver);
    int count = 0;
    for (const char* name : {"gcc_crypto_axi_clk", "gcc_crypto_ahb_clk", "gcc_crypto_clk"}) {
        ClockNode* clock;
        std::uint32_t enabled = 0;
        dal_call(driver, &ClockInterface::Clock_GetClockId, name, &clock);
        dal_call(driver, &ClockInterface::Clock_IsClockEnabled, clock, &enabled);
        count += enabled != 0;
    }
    DalSys_DeviceDetach(driver);
    return count;
}

}  // namespace testing_clock_vote
