#include "m2m/lwm2m/objects/management/management.h"

#include "m2m/lwm2m/objects/device/device.h"
#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;

TEST(ServicesObject, SwitchesTheAgentsServices) {
    run([] {
        const Agent agent({OBJECT(ServiceMgmt)});
        const auto in_force = [] {
            bool by_user = false;
            brant_lwm2m_appconfig_get_pdp_by_user(&by_user);
            return std::vector{getTaskLwm2mHandle(nullptr, lwm2m::kGnssSlot) != nullptr,
                               brant_lwm2m_urc_get_forced(), by_user};
        };
        std::vector<bool> expected = in_force();
        for (const int service : {0, 1, 2}) {
            for (const bool on : {true, true, false, false}) {
                EXPECT_EQ("204", agent.write_element("/33211/0", 0, service, raw(on)));
                expected[service] = on;
                EXPECT_EQ(expected, in_force());
                EXPECT_EQ(raw(on), agent.value(33211, 0, 0, service));
                EXPECT_EQ(raw(int{on}), agent.value(33211, 0, 1, service));
            }
        }
        agent.expect_reads_take_nothing("/33211/0", 100);
        EXPECT_EQ("405", agent.remove("/33211/0"));
        Lwm2mCore_SetBootstrapStatus(agent.core(), lwm2m::kBootstrapPending);
        agent.expect_refusals(33211, 0, {{0, raw(true), 400, 1}});
    });
}

TEST(ServicesObject, RefusesWhatMeansNothing) {
    run([] {
        const Agent agent({OBJECT(ServiceMgmt)});
        EXPECT_EQ("205 1800", agent.get("/33211/0/2"));
        EXPECT_EQ(204, agent.set(33211, 0, 3, "/3303/0/5700", 9));
        EXPECT_EQ("/3303/0/5700", agent.value(33211, 0, 3, 9));
        agent.expect_refusals(33211, 0,
                              {{0, "\2", 400},
                               {0, "", 400},
                               {0, std::string(255, 1), 500},
                               {0, "\1", 400, 3},
                               {1, "\1", 500},
                               {2, raw(1), 400},
                               {2, raw(-5), 400},
                               {2, raw(std::int64_t{1} << 32 | 60), 400},
                               {2, std::string(300, 1), 400},
                               {3, "/0/0/0", 400, 9},
                               {3, "/65535/0/0", 400, 9},
                               {3, "/3/65535/0", 400, 9},
                               {3, "/3/0/100000", 400, 9},
                               {3, "/3/-1/0", 400, 9},
                               {3, "/3/0", 400, 9},
                               {3, "/3/0/13", 400, 10}});
    });
}

TEST(Polling, CriticalValuesAreLookedAtEveryTwoSecondsAndTheOthersOnceAPeriod) {
    run([] {
        const Agent agent({OBJECT(Device), OBJECT(ServiceMgmt)});
        const auto notifications_in = [&](int seconds) {
            wire().notified.clear();
            for (int turn = 0; turn < 2 * seconds; ++turn) {
                brant_lwm2m_poll_observations(agent.client);
                agent.run_for(500);
            }
            return static_cast<int>(wire().notified.size());
        };
        EXPECT_EQ("204", agent.write("/33211/0/2", "20"));
        EXPECT_EQ("204", agent.write_element("/33211/0", 3, 0, "/3/0/13"));
        agent.observe("/3/0/13");
        EXPECT_NEAR(30, notifications_in(60), 1);
        EXPECT_EQ("204", agent.write("/3/0/13", "1000000000")) << "far back";
        EXPECT_NEAR(30, notifications_in(60), 1);
        EXPECT_EQ("204", agent.write_element("/33211/0", 3, 0, ""));
        EXPECT_EQ(3, notifications_in(60));
    });
}

TEST(TaskEvent, IsSignalledUntilItIsDeleted) {
    run([] {
        const Agent agent({});
        ASSERT_EQ(0, brant_lwm2m_task_event_create());
        brant_lwm2m_signal_all_tasks(4);
        std::uint32_t bits = 0;
        auto* events = static_cast<M2MB_OS_EV_T*>(getTaskLwm2mHandle(nullptr, lwm2m::kWakeSlot));
        EXPECT_EQ(0, brant_lwm2m_ev_wait(events, 4, &bits));
        EXPECT_EQ(0, brant_lwm2m_task_event_delete());
        EXPECT_EQ(nullptr, getTaskLwm2mHandle(nullptr, lwm2m::kWakeSlot));
    });
}

}  // namespace
