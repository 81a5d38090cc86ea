#include "m2m/lwm2m/objects/location/location.h"

#include "dataservices/location/engine/testing.h"
#include "m2m/lwm2m/objects/management/management.h"
#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;

void report(const M2MB_GNSS_POSITION_T& fix) {
    brant_lwm2m_utils_gnss_cb(nullptr, 0, sizeof fix, &fix);
}

TEST(LocationObject, HasZerosUntilPositioningIsSwitchedOn) {
    const auto body = [] {
        const Agent agent({OBJECT(Location), OBJECT(ServiceMgmt)});
        script("fix 48.125 11.5 520");
        sleep_ms(10'000);
        EXPECT_EQ("205 0.000000", agent.get("/6/0/0"));
        EXPECT_EQ("205 0", agent.get("/6/0/5"));
        EXPECT_EQ(205, agent.read_whole("/6/0"));
        EXPECT_EQ(204, agent.set(33211, 0, 0, raw(true)));
        sleep_ms(10'000);
        EXPECT_EQ("205 48.125000", agent.get("/6/0/0"));
        EXPECT_EQ("205 11.500000", agent.get("/6/0/1"));
        EXPECT_EQ("205 520.000000", agent.get("/6/0/2"));
        agent.expect_refusals(6, 0, {{0, raw(1.0), 405}});
    };
    run(body, {testing_location::set_clock});
}

TEST(LocationObject, CodesTheLastVelocityThatWasValid) {
    run([] {
        const Agent agent({OBJECT(Location)});
        ASSERT_EQ(0, brant_lwm2m_utils_gnss_init());
        M2MB_GNSS_POSITION_T fix{};
        fix.latitude = 7;
        fix.speed_valid = fix.time_valid = fix.velocity_valid = 1;
        fix.heading = 300.4, fix.speed = 36.6;
        fix.horizontal_speed = 3, fix.vertical_speed = 4;
        fix.utc_ms = 1'700'000'000'999;
        report(fix);
        const std::string octets("\x01\x2C\x00\x25", 4);
        EXPECT_EQ(octets, agent.value(6, 0, 4));
        EXPECT_EQ("205 0.000000", agent.get("/6/0/0")) << "not valid";
        EXPECT_EQ("205 1700000000", agent.get("/6/0/5"));
        EXPECT_EQ("205 5.000000", agent.get("/6/0/6"));
        report({});
        EXPECT_EQ(octets, agent.value(6, 0, 4));
        fix.heading = 359.7, fix.speed = 1e9;
        report(fix);
        EXPECT_EQ(std::string("\0\0\xFF\xFF", 4), agent.value(6, 0, 4));
        fix.speed_kind = 1;
        report(fix);
        EXPECT_EQ("(500)", agent.value(6, 0, 4));
    });
}

TEST(CellLocationObject, KeepsValuesOfBothWidths) {
    run([] {
        const Agent agent({OBJECT(CellBasedLoc)});
        const struct {
            int resource;
            std::string written, kept;
        } cases[] = {
            {10, raw(45.5f), raw(45.5)},
            {11, raw(-9.25), raw(-9.25)},
            {12, raw(std::int64_t{-300}), raw(-300)},
            {13, raw(2), raw(2)},
            {14, raw(-1), raw(std::int64_t{-1})},
            {15, raw(60), raw(60)},
        };
        for (const auto& one : cases)
            EXPECT_EQ(204, agent.set(33209, 0, one.resource, one.written));
        for (const auto& one : cases) EXPECT_EQ(one.kept, agent.value(33209, 0, one.resource));
        agent.expect_refusals(33209, 0, {{10, "ab", 500}, {14, "ab", 500}, {12, "", 500}});
    });
}

}  // namespace
