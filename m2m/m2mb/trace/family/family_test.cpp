/*
 * Checks how the trace family counts the openings of a port, with fake devices that take 100 ms to
 * open or close. The first test lets three tasks ask at once, the second lets one client stop
 * while another uses the same port. `devices` tells how many devices are open and `attempts` lets
 * a chosen opening fail; both outlive a test.
 */
#include "m2m/m2mb/trace/family/family.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "m2m/m2mb/rm/testing.h"
#include "m2m/m2mb/trace/family/records.h"
#include "m2m/m2mb/trace/trace.h"

namespace {

int devices;  // that are open
int attempts;

constexpr M2MB_TRACE_DEVICES_T kDevices = {
    .open =
        [](const char*, std::uint32_t) {
            // Decided before the sleep, so the first to ask is the one that fails even if others
            // come in meanwhile.
            const bool fails = ++attempts == 1;
            testing_kernel::sleep_ms(100);
            return fails ? -1 : ++devices;
        },
    .close =
        [](int) {
            testing_kernel::sleep_ms(100);
            --devices;
            return 0;
        },
    .write = nullptr,
};

// Opening and closing a device takes a while, in which other tasks ask for the same.
TEST(TraceFamily, TakesTasksThatOpenAPortOneByOne) {
    testing_kernel::run([] {
        m2mb_os_init();
        m2mb_trace_register();
        m2mb_rm_start();
        m2mb_trace_register_devices(TC_USB, &kDevices);
        testing_rm::Client client = testing_rm::new_client();
        const auto ask_thrice = [&](std::uint32_t subfunction) {
            int done = 0;
            for (int i = 0; i < 3; ++i) {
                testing_kernel::spawn("caller", 100, [&] {
                    M2MB_TRACE_CLASS_T request{sizeof request, 0, TC_USB, 1};
                    done += client.ask(M2MB_FAMILY_TRACE, subfunction, request).byte;
                });
            }
            // Longer than three device calls in a row; the tasks write to `done`, so they must end
            // before it goes away.
            testing_kernel::sleep_ms(1000);
            return done;
        };
        // The first task gets 0, the second opens the device and the third only raises the count:
        // 0 + 1 + 1.
        EXPECT_EQ(ask_thrice(M2MB_TRACE_INIT), 2) << "the first attempt fails";
        EXPECT_EQ(devices, 1);
        // The first close lowers the count from 2 to 1, the second closes the device and the third
        // finds no open port.
        EXPECT_EQ(ask_thrice(M2MB_TRACE_DEINIT), 2);
        EXPECT_EQ(devices, 0);
    });
}

// A module that has changed to another port keeps nothing of the first.
TEST(TraceFamily, AModuleThatStopsLeavesTheOthersTheirPort) {
    testing_kernel::run([] {
        m2mb_os_init();
        m2mb_trace_register();
        m2mb_rm_start();
        m2mb_trace_register_devices(TC_USB, &kDevices);
        // The next opening is then attempt 2, so none fails in this test.
        attempts = 1;
        testing_rm::Client one = testing_rm::new_client(), other = testing_rm::new_client();
        const auto ask = [](testing_rm::Client& client, std::uint32_t subfunction,
                            std::uint32_t port) {
            M2MB_TRACE_CLASS_T request{sizeof request, 0, TC_USB, port};
            return int{client.ask(M2MB_FAMILY_TRACE, subfunction, request).byte};
        };
        EXPECT_EQ(ask(one, M2MB_TRACE_INIT, 1), 1);
        // Another port is open, so the request closes that one and fails; the same request
        // succeeds when it is repeated.
        EXPECT_EQ(ask(one, M2MB_TRACE_INIT, 2), 0) << "closes the first";
        EXPECT_EQ(ask(one, M2MB_TRACE_INIT, 2), 1);
        EXPECT_EQ(ask(one, M2MB_TRACE_DEINIT, 2), 1);
        EXPECT_EQ(ask(other, M2MB_TRACE_INIT, 1), 1);
        EXPECT_EQ(ask(other, M2MB_TRACE_INIT, 1), 1);
        // What this client still has for port 1 belongs to an earlier opening, so the other's two
        // openings stay.
        testing_rm::release_all(one);
        EXPECT_EQ(devices, 1);
        // Gives back both openings, and the second one closes the device.
        testing_rm::release_all(other);
        EXPECT_EQ(devices, 0);
    });
}

}  // namespace
