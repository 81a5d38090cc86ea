#include "core/systemdrivers/adc/adc.h"

#include <gtest/gtest.h>

#include <array>

#include "core/kernel/module/testing.h"
#include "core/systemdrivers/adc/requests.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/sensors.h"

namespace {

using testing_module::Guest;
using Name = std::array<char, 12>;

void run(const std::function<void(Guest&, std::uint32_t handle)>& body) {
    testing_kernel::run([&] {
        testing_dal::start({{nullptr, &adc_driver}});
        testing_module::start({{dxi::kAdcIds, dxi_adc_request}});
        Guest guest;
        auto* handle = guest.put<std::uint32_t>(0);
        ASSERT_EQ(guest.ask(66036, handle), 0);
        body(guest, *handle);
    });
}

TEST(AdcRequests, InputsAreFoundByNameAndRead) {
    struct Case {
        Name name;
        std::uint32_t length;
        std::int32_t physical;
        std::uint32_t microvolts;
    };
    static constexpr Case kCases[] = {
        {{"VBATT"}, 6, 3800, 3'800'000},  {{"VBATTERY"}, 5, 3800, 3'800'000},
        {{"PA_THERM"}, 12, 25'000, 0},    {{"PA_THERM1"}, 9, -7000, 0},
        {{"XO_THERM"}, 9, 25'000'000, 0},
    };
    run([](Guest& guest, std::uint32_t handle) {
        hw::adc_set(3, -7000);
        auto* properties = guest.put(AdcInputProperties{});
        auto* result = guest.put(AdcResult{});
        for (const Case& one : kCases) {
            SCOPED_TRACE(one.name.data());
            ASSERT_EQ(guest.ask(66038, handle, guest.put(one.name), one.length, properties), 0);
            ASSERT_EQ(guest.ask(66039, handle, properties, result), 0);
            EXPECT_EQ(std::tie(result->status, result->physical, result->microvolts),
                      std::tuple(1u, one.physical, one.microvolts));
        }
    });
}

TEST(AdcRequests, WhatIsWrongIsRefused) {
    run([](Guest& guest, std::uint32_t handle) {
        static AdcResult firmware;
        const std::uint32_t foreign = dxi::to_word(&firmware);
        const std::uint32_t name = dxi::to_word(guest.put(Name{"VBATT"}));
        const std::uint32_t room = dxi::to_word(guest.put(AdcResult{}));
        const std::uint32_t no_channel = dxi::to_word(guest.put(AdcInputProperties{0, 5}));
        const std::pair<std::array<std::uint32_t, 5>, int> cases[] = {
            {{66036, 0}, -2},
            {{66036, foreign}, -1},
            {{66037, 0}, -2},
            {{66038, handle, name, 4, room}, -190017},
            {{66038, handle, name, 0, room}, -2},
            {{66038, handle, 0, 5, room}, -2},
            {{66038, handle, name, 5, 0}, -2},
            {{66038, handle, name, ~0u, room}, -1},
            {{66038, handle, foreign, 5, room}, -1},
            {{66038, room, name, 5, room}, -2},
            {{66039, handle, no_channel, room}, -2},
            {{66039, handle, room, foreign}, -1},
            {{66040}, -8},
            {{66042, handle, room}, -8},
            {{66044, handle, foreign}, -1},
            {{66045}, -1},
        };
        for (const auto& [w, answer] : cases) {
            EXPECT_EQ(guest.ask(w[0], w[1], w[2], w[3], w[4]), answer) << testing::PrintToString(w);
        }
        EXPECT_EQ(Guest().ask(66037, handle), -2);

        for (int i = 1; i < 8; ++i) ASSERT_EQ(guest.ask(66036, room), 0);
        EXPECT_EQ(guest.ask(66036, room), -3);
        EXPECT_EQ(guest.ask(66037, handle), 0);
        EXPECT_EQ(guest.ask(66037, handle), -2);
        EXPECT_EQ(guest.ask(66036, room), 0);
    });
}

}  // namespace
