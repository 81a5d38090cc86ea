/*
 * Drives the temperature sensor driver on simulated hardware, once through plain device handles
 * and otherwise through the numbered requests that a module makes. Each test body runs inside
 * `run`, which brings up the kernel, the devices and the module layer first. The threshold tests
 * then set temperatures and compare what the callbacks recorded with what was expected; the others
 * look at the answers to the requests alone.
 */
#include "core/systemdrivers/tsens/tsens.h"

#include <gtest/gtest.h>

#include "core/kernel/module/testing.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/dal/testing.h"
#include "core/systemdrivers/tsens/requests.h"
#include "platform/hw/sensors.h"

namespace {

using testing_module::Guest;

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        testing_dal::start({{nullptr, &tsens_driver}, {nullptr, &interrupt_controller_driver}});
        testing_module::start({{dxi::kSensorIds, dxi_tsens_request}});
        body();
    });
}

// The sleep gives the interrupt time to run, so a caller can check the callbacks right after this
// returns.
void reach(std::uint32_t sensor, std::int32_t degrees) {
    hw::temperature_set(sensor, degrees);
    testing_kernel::sleep_ms(10);
}

std::uint32_t open(Guest& guest) {
    auto* handle = guest.put<std::uint32_t>(0);
    EXPECT_EQ(guest.ask(66086, handle), 0);
    return *handle;
}

// Appends to one string, so the order of the callbacks is checked along with their values: 60
// reached from below and then -5 from above give ">60<-5".
void note(void* heard, std::uint32_t, std::uint32_t kind, std::int32_t degrees, std::uint32_t) {
    *static_cast<std::string*>(heard) +=
        (kind == kTsensUpper ? '>' : '<') + std::to_string(degrees);
}

// Four clients attach but there are three places, so the last one, clients[3], is told 4 when it
// sets a threshold.
TEST(Tsens, EachClientsThresholdFiresOnceWhenItIsReached) {
    run([] {
        DalDeviceHandle* clients[4];
        std::string heard[2];
        for (auto& client : clients) ASSERT_EQ(DalSys_DeviceAttach(kTsensId, &client), 0);
        const auto set = [&](int client, std::uint32_t kind, std::int32_t degrees) {
            return dal_call(clients[client], &TsensInterface::set_threshold, 2, kind, degrees, note,
                            &heard[client % 2]);
        };
        EXPECT_EQ(set(3, kTsensUpper, 60), 4) << "the fourth client";
        set(0, kTsensUpper, 60);
        set(0, kTsensLower, -5);
        set(1, kTsensUpper, 20);
        // Client 1 has its threshold of 20 set but not enabled, so 59 degrees must stay silent for
        // it; client 0 is enabled but waits for 60. The 100 degrees are on another sensor.
        dal_call(clients[0], &TsensInterface::enable_thresholds, 2);
        reach(3, 100);
        reach(2, 59);
        EXPECT_EQ(heard[0] + heard[1], "");

        // The sensor is already at 59, above the 20 that client 1 has set, so enabling alone
        // brings its ">59". The lower threshold of 0 is set and taken back, hence no call for
        // client 1 at -5.
        dal_call(clients[1], &TsensInterface::enable_thresholds, 2);
        set(1, kTsensUpper, 70);
        set(1, kTsensLower, 0);
        set(1, kTsensLower, kTsensNoThreshold);
        // 60 fires client 0, 71 fires client 1 and -5 fires client 0 again. 71 and -40 bring
        // client 0 nothing more, because a threshold that has fired is spent until it is set
        // again.
        for (const int degrees : {60, 25, 71, -5, -40}) reach(2, degrees);
        EXPECT_EQ(heard[0], ">60<-5");
        EXPECT_EQ(heard[1], ">59>71");
    });
}

TEST(TsensRequests, AModuleIsCalledUntilItCloses) {
    run([] {
        Guest guest;
        const std::uint32_t handle = open(guest);
        for (const std::uint32_t sensor : {3, 4}) {
            ASSERT_EQ(guest.ask(66090, handle, sensor, 0x101, 60, guest.memory->routine, 77), 0);
            ASSERT_EQ(guest.ask(66091, handle, sensor), 0);
        }
        auto* degrees = guest.put(0);
        guest.on_call = [&] {
            EXPECT_EQ(guest.request(66088, handle, 4, degrees), 0);
            EXPECT_EQ(guest.request(66092, handle), 0);
        };
        // No sleep here: both sensors are past 60 by the time the interrupt is looked at. The
        // first call closes the handle, so the second threshold must not bring another one.
        hw::temperature_set(4, 61);
        reach(3, 62);
        ASSERT_EQ(guest.calls.size(), 1u);
        // The words are the module's own 77, the sensor, the kind, the degrees and the handle. The
        // kind was given as 0x101 and arrives as 1.
        EXPECT_EQ(guest.calls[0], (dxi::Words{77, 3, 1, 62, handle}));
        EXPECT_EQ(*degrees, 61);
    });
}

TEST(TsensRequests, ModulesLeaveAPlaceToTheFirmwareAndGiveTheirsBack) {
    run([] {
        Guest greedy, second, third;
        // Opens a new handle each time, since a place is given out at the attach; setting a
        // threshold then shows whether the handle got one.
        const auto has_place = [](Guest& guest) {
            return guest.ask(66090, open(guest), 0, 1, 0x7FFFFFFF, guest.memory->routine, 0) == 0;
        };
        EXPECT_TRUE(has_place(greedy));
        // With the first handle these make eight, the most that one module may have open; the
        // ninth is refused with -3 below.
        for (int i = 1; i < 8; ++i) EXPECT_FALSE(has_place(greedy));
        EXPECT_EQ(greedy.ask(66086, greedy.put(0)), -3);
        EXPECT_TRUE(has_place(second));
        EXPECT_FALSE(has_place(third));

        DalDeviceHandle* firmware;
        ASSERT_EQ(DalSys_DeviceAttachEx(nullptr, kTsensId, 0x30000, &firmware), 0);
        EXPECT_EQ(dal_call(firmware, &TsensInterface::enable_thresholds, 0), 0);
        greedy.stop();
        EXPECT_TRUE(has_place(third));
    });
}

// A row with fewer than six words is filled up with zeros. Sensors 0 to 4 exist here. The row with
// sensor 5, kind 2 and no routine answers -8, so the sensor is judged before the rest. 126 and -41
// lie just outside the range, and addresses or handles of the other module are refused like
// invalid ones.
TEST(TsensRequests, WhatIsWrongIsRefused) {
    run([] {
        Guest guest, other;
        const std::uint32_t handle = open(guest), routine = guest.memory->routine;
        const std::pair<std::array<std::uint32_t, 6>, int> cases[] = {
            {{66087, handle, 4}, 0},
            {{66087, handle, 5}, -8},
            {{66089, handle, 4}, 0},
            {{66089, handle, ~0u}, -8},
            {{66091, handle, 5}, -8},
            {{66088, handle, 4, 0}, -1},
            {{66088, handle, 4, dxi::to_word(other.put(0))}, -1},
            {{66090, handle, 5, 2, 60, 0}, -8},
            {{66090, handle, 4, 2, 60, routine}, -2},
            {{66090, handle, 4, 1, 126, routine}, -2},
            {{66090, handle, 4, 0, -41u, routine}, -2},
            {{66090, handle, 4, 1, 60, 0}, -2},
            {{66090, handle, 4, 1, 60, other.memory->routine}, -1},
            {{66087, open(other), 4}, -2},
            {{66092, 0}, -2},
            {{66093, handle}, -1},
        };
        for (const auto& [w, answer] : cases) {
            EXPECT_EQ(guest.ask(w[0], w[1], w[2], w[3], w[4], w[5]), answer)
                << testing::PrintToString(w);
        }
    });
}

}  // namespace
