#include "m2m/lwm2m/services/services.h"

#include "core/debugtools/sys_m/sys_m.h"
#include "m2m/lwm2m/base/testing.h"

namespace {

using namespace lwm2m;
using testing_m2mb::script;

void run(const std::function<void()>& body) { testing_agent::run(body, {.modem = true}); }

TEST(AgentServices, PowerSavingIsOpenedForARequestAndReadBack) {
    run([] {
        EXPECT_EQ(-2, brant_lwm2m_utils_psm_set_psm_enabled(2));
        EXPECT_EQ(-2, brant_lwm2m_utils_psm_get_active_timer(nullptr));
        EXPECT_EQ(0, brant_lwm2m_utils_psm_set_psm_enabled(1));
        const std::uint32_t before = testing_agent::free_heap();
        EXPECT_EQ(0, brant_lwm2m_utils_psm_set_active_timer(60));
        EXPECT_EQ(0, brant_lwm2m_utils_psm_set_periodic_timer(7200));
        EXPECT_EQ(nullptr, getTaskLwm2mHandle(nullptr, kPsmSlot));
        EXPECT_EQ(before, testing_agent::free_heap());

        ASSERT_EQ(0, brant_lwm2m_utils_psm_init());
        for (const int parameter : {0, 1, 2}) setTaskLwm2mPSMHandleConfParam(nullptr, parameter, 0);
        std::uint8_t enabled = 0;
        std::uint32_t active = 0, periodic = 0;
        EXPECT_EQ(0, brant_lwm2m_utils_psm_get_psm_enabled(&enabled));
        EXPECT_EQ(0, brant_lwm2m_utils_psm_get_active_timer(&active));
        EXPECT_EQ(0, brant_lwm2m_utils_psm_get_periodic_timer(&periodic));
        EXPECT_EQ(std::tuple(1, 60u, 7200u), std::tuple(+enabled, active, periodic));
        EXPECT_NE(nullptr, getTaskLwm2mHandle(nullptr, kPsmSlot));

        script("fail dms 96 23\nfail dms 102 23");
        EXPECT_EQ(-1, brant_lwm2m_utils_psm_get_active_timer(&active));
        EXPECT_EQ(-1, brant_lwm2m_utils_psm_set_active_timer(1));
        script("lose dms 96\nat 1 down dms");
        EXPECT_EQ(-1, brant_lwm2m_utils_psm_get_psm_enabled(&enabled));
        EXPECT_EQ(0, brant_lwm2m_utils_psm_deinit());
    });
}

TEST(AgentServices, TwoTasksGetTheirOwnResults) {
    run([] {
        testing_agent::Task first, second;
        for (auto* task : {&first, &second}) task->run(brant_lwm2m_utils_psm_init);
        script("fail dms 102 23");
        first.begin([] { EXPECT_EQ(-1, brant_lwm2m_utils_psm_set_active_timer(1)); });
        second.begin([] {
            std::uint32_t seconds;
            EXPECT_EQ(0, brant_lwm2m_utils_psm_get_active_timer(&seconds));
        });
        first.wait();
        second.wait();
    });
}

TEST(AgentServices, TheModeIsSetThroughTheAgentsHandles) {
    run([] {
        testing_agent::Task agent;
        agent.run([] {
            testing_agent::become(kAgentAtt);
            ASSERT_EQ(0, brant_lwm2m_utils_sys_init());
        });
        const Task task = agent.handle();
        for (const OperatingMode wanted : {OperatingMode{1, 0}, {1, 1}, {0, 0}}) {
            OperatingMode mode{};
            EXPECT_EQ(0,
                      brant_lwm2m_utils_set_operating_mode(task, wanted.mode, wanted.persistent));
            EXPECT_EQ(0, brant_lwm2m_utils_get_operating_mode(task, &mode));
            EXPECT_EQ(wanted, mode);
        }
        EXPECT_EQ(kTaskRecords, peek_task_index()) << "the caller has used no record of its own";

        // Another task's change leaves this one a bit that is no answer.
        EXPECT_EQ(0, brant_lwm2m_utils_set_operating_mode(nullptr, 1, 0));
        script("fail dms 45 3");
        OperatingMode mode;
        EXPECT_EQ(-1, brant_lwm2m_utils_get_operating_mode(task, &mode));
    });
}

TEST(AgentServices, AModeInForceIsNotSetAgain) {
    run([] {
        script("fail dms 46 3");
        EXPECT_EQ(0, brant_lwm2m_utils_set_operating_mode(nullptr, 0, 0));
        EXPECT_EQ(-1, brant_lwm2m_utils_set_operating_mode(nullptr, 1, 0));
        EXPECT_EQ(-2, brant_lwm2m_utils_set_operating_mode(nullptr, 5, 0));
    });
}

TEST(AgentServices, ThePowerOnReasonNeedsTheSystemService) {
    run([] {
        bool by_clock = true;
        EXPECT_EQ(-2, brant_lwm2m_utils_get_pon_reason_rtc(&by_clock));
        brant_lwm2m_utils_sys_init();
        EXPECT_EQ(-1, brant_lwm2m_utils_get_pon_reason_rtc(&by_clock)) << "not read yet";
        sys_m_init();
        EXPECT_EQ(0, brant_lwm2m_utils_get_pon_reason_rtc(&by_clock));
        EXPECT_FALSE(by_clock);
    });
}

}  // namespace
