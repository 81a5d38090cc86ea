#include "m2m/lwm2m/objects/monitoring/monitoring.h"

#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;

TEST(MonitoringObject, TellsWhatTheModemHasNow) {
    run([] {
        const Agent agent({OBJECT(ConnMon)});
        EXPECT_EQ("0.0.0.0", agent.value(4, 0, 4));
        agent.bring_context_up();
        script("set rsrp -80\nset tac 4711\nset cell 99\nset mcc 262\nset mnc 03");
        const std::pair<const char*, const char*> cases[] = {
            {"/4/0/0", "205 6"},        {"/4/0/2", "205 -80"}, {"/4/0/3", "205 165"},
            {"/4/0/8", "205 99"},       {"/4/0/9", "205 3"},   {"/4/0/10", "205 262"},
            {"/4/0/28000", "205 4711"}, {"/4/0/30000", "404"},
        };
        for (const auto& [path, answer] : cases) EXPECT_EQ(answer, agent.get(path)) << path;
        EXPECT_EQ("10.0.2.15", agent.value(4, 0, 4));
        EXPECT_EQ(4u, agent.value(4, 0, 1, 1).size());
        EXPECT_EQ("(500)", agent.value(4, 0, 1, 2));
        std::string apns;
        for (int index = 0; index <= 6; ++index) apns += agent.value(4, 0, 7, index) + ',';
        EXPECT_EQ("internet,ims,admin,app,,nidd,(500),", apns);
        agent.expect_refusals(4, 0, {{2, raw(-50), 405}, {7, "other", 500}});
        agent.expect_reads_take_nothing("/4", 100);
    });
}

TEST(MonitoringObject, ALateAnswerIsAwaitedAndAFailedOneIsNoOldValue) {
    run([] {
        const Agent agent({OBJECT(ConnMon)});
        EXPECT_EQ("205 -95", agent.get("/4/0/2"));
        script("set rsrp -70\nlate nas 79 3000");
        EXPECT_EQ("205 -70", agent.get("/4/0/2"));
        script("fail nas 79 3");
        EXPECT_EQ("(500)", agent.value(4, 0, 2));
    });
}

TEST(MonitoringObject, CanBeObservedWholeWhereTheModemKnowsNoLinkQuality) {
    run([] {
        const Agent agent({OBJECT(ConnMon)});
        script("rat gsm");
        EXPECT_EQ("205 255", agent.get("/4/0/3"));
        script("fail nas 82 3");
        EXPECT_EQ(205, agent.ask(lwm2m::Method::kObserve, "/4/0", lwm2m::kTlv).code);
        script("fail nas 82 3\nset cell 99");
        TarnStaticClient_MarkAllChanged(agent.client);
        agent.run_for(2000);
        EXPECT_EQ(1u, wire().notified.size());
    });
}

TEST(MonitoringObject, VzwHasAScaleAndWritesTwoOfItsThreeApns) {
    run([] {
        const Agent agent({OBJECT(ConnMon)}, "VZW");
        for (const auto& [dbm, step] :
             {std::pair{-120, 0}, {-110, 1}, {-80, 31}, {-48, 63}, {-44, 64}}) {
            script("set rsrp " + std::to_string(dbm));
            EXPECT_EQ(raw(step), agent.value(4, 0, 2)) << dbm;
        }
        EXPECT_EQ("205 ims", agent.get("/4/0/7"));
        EXPECT_EQ("404", agent.get("/4/0/28000"));
        std::string apns;
        for (const int index : {0, 1, 2}) {
            EXPECT_EQ("204", agent.write_element("/4/0", 30000, index, "new"));
            apns += agent.value(4, 0, 30000, index) + ',';
        }
        EXPECT_EQ("ims,new,new,", apns);
        EXPECT_EQ(1, getTaskLwm2mApnProfileFlag(nullptr));
        agent.expect_refusals(4, 0, {{30000, "x", 500, 3}, {30000, std::string(64, 'x'), 500, 1}});
    });
}

TEST(MonitoringObject, CanBeReadWholeWithEachOperator) {
    run([] {
        for (const char* name : {"VZW", "ATT", "TMO", "BRANT", "TESTFEST", "CUSTOM"}) {
            EXPECT_EQ(205, Agent({OBJECT(ConnMon)}, name).read_whole("/4/0")) << name;
        }
    });
}

}  // namespace
