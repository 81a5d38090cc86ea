#include "m2m/lwm2m/objects/cellular/cellular.h"

#include "m2m/lwm2m/objects/apn/apn.h"
#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;

bool is_radio_on() {
    lwm2m::OperatingMode mode{};
    EXPECT_EQ(0, brant_lwm2m_utils_get_operating_mode(nullptr, &mode));
    return mode.mode == 0;
}

std::string link(std::uint16_t object, std::uint16_t instance) {
    return raw(lwm2m::ObjectLink{object, instance});
}

TEST(CellularObject, TakesSettingsWithinTheirRanges) {
    run([] {
        const Agent agent({OBJECT(CellNetConn)});
        for (const auto& [path, value] : {std::pair{"/10/0/4", "600"},
                                          {"/10/0/4", "0"},
                                          {"/10/0/5", "1860"},
                                          {"/10/0/5", "2"},
                                          {"/10/0/0", "+491710760000"}}) {
            EXPECT_EQ("204", agent.write(path, value)) << path;
            EXPECT_EQ(std::string("205 ") + value, agent.get(path));
        }
        agent.expect_refusals(10, 0,
                              {{4, raw(599), 500},
                               {4, raw(85'708'801), 500},
                               {4, raw(std::int64_t{1} << 32 | 600), 500},
                               {5, raw(1), 500},
                               {5, raw(1861), 500},
                               {5, "abc", 500},
                               {1, raw(65536), 500},
                               {1, raw(-1), 500},
                               {0, std::string(22, '1'), 500},
                               {8, "", 500},
                               {9, "ab", 500},
                               {13, raw(1), 500}});
        script("fail dms 96 23");
        EXPECT_EQ("(500)", agent.value(10, 0, 5));
    });
}

TEST(CellularObject, ARestartKeepsWhatTheHostHasChangedSinceTheServer) {
    run([] {
        {
            const Agent agent({OBJECT(ApnConnProfile), OBJECT(CellNetConn)});
            EXPECT_EQ("204", agent.write("/11/3/0", "Fleet"));
            EXPECT_EQ("204", agent.write("/11/3/1", "servers"));
            EXPECT_EQ("204", agent.write("/10/0/4", "600"));
            EXPECT_EQ(0, brant_lwm2m_utils_set_apnname_by_cid(3, "hosts"));
            EXPECT_EQ(0, brant_lwm2m_utils_psm_set_periodic_timer(1200));
        }
        const Agent agent({OBJECT(ApnConnProfile), OBJECT(CellNetConn)});
        EXPECT_EQ("205 Fleet", agent.get("/11/3/0"));
        EXPECT_EQ("205 hosts", agent.get("/11/3/1"));
        EXPECT_EQ("205 1200", agent.get("/10/0/4"));
    });
}

TEST(CellularObject, PowerSavingFollowsTheTechnology) {
    run([] {
        const Agent agent({OBJECT(CellNetConn)});
        EXPECT_EQ("205 3", agent.get("/10/0/13"));
        EXPECT_EQ(204, agent.set(10, 0, 8, "\x25"));
        EXPECT_EQ(204, agent.set(10, 0, 9, "\x13"));
        EXPECT_EQ("205 0", agent.get("/10/0/14")) << "a value enables nothing";
        for (const char* modes : {"2", "3", "1", "0"}) {
            EXPECT_EQ("204", agent.write("/10/0/14", modes));
            EXPECT_EQ(std::string("205 ") + modes, agent.get("/10/0/14"));
        }
        EXPECT_EQ("\x25\x13", agent.value(10, 0, 8) + agent.value(10, 0, 9));
        script("rat gsm");
        EXPECT_EQ("205 0", agent.get("/10/0/13"));
        EXPECT_EQ("404", agent.get("/10/0/14"));
        EXPECT_EQ("500", agent.write("/10/0/14", "1"));
        EXPECT_EQ(205, agent.read_whole("/10/0"));
    });
}

TEST(CellularObject, TheRadioPausesFourSecondsBehindTheAnswer) {
    run([] {
        const Agent agent({OBJECT(CellNetConn)});
        EXPECT_EQ("204", agent.write("/10/0/1", "5"));
        EXPECT_EQ(std::string::npos, ("\n" + agent.file("CUR/10_0")).find("\n1_0="));
        sleep_ms(3500);
        EXPECT_TRUE(is_radio_on());
        sleep_ms(1000);
        EXPECT_FALSE(is_radio_on());
        EXPECT_EQ("205 5", agent.get("/10/0/1"));
        sleep_ms(295'000);
        EXPECT_FALSE(is_radio_on());
        sleep_ms(20'000);
        EXPECT_TRUE(is_radio_on());

        EXPECT_EQ("204", agent.write("/10/0/1", "5"));
        sleep_ms(5000);
        EXPECT_EQ("204", agent.write("/10/0/1", "0"));
        EXPECT_TRUE(is_radio_on());
    });
}

TEST(CellularObject, APauseThatHasNotBegunEndsWithZeroOrWithTheInstance) {
    run([] {
        const Agent agent({OBJECT(ApnConnProfile), OBJECT(CellNetConn)});
        EXPECT_EQ("204", agent.write("/10/0/1", "5"));
        EXPECT_EQ("204", agent.write("/10/0/1", "0"));
        sleep_ms(10'000);
        EXPECT_TRUE(is_radio_on());

        EXPECT_EQ("204", agent.write("/10/0/1", "5"));
        agent.value(10, 0, 11);
        testing_agent::Trace trace;
        EXPECT_EQ("202", agent.remove("/10/0"));
        sleep_ms(10'000);
        EXPECT_TRUE(is_radio_on());
        EXPECT_FALSE(trace.had("_cb")) << "both timers are stopped";
    });
}

TEST(CellularObject, LinksTheProfilesThatAreUp) {
    run([] {
        {
            const Agent agent({OBJECT(CellNetConn)}, "CUSTOM");
            EXPECT_EQ(link(0, 0), agent.value(10, 0, 11));
            EXPECT_EQ(205, agent.read_whole("/10/0"));
        }
        const Agent agent({OBJECT(ApnConnProfile), OBJECT(CellNetConn)});
        EXPECT_EQ(205, agent.read_whole("/10/0/11"));
        agent.bring_context_up();
        EXPECT_EQ(link(11, 1), agent.value(10, 0, 11, 0)) << "nothing is left of the last read";
        testing_pdp::Client host;
        host.activate(3);
        EXPECT_EQ(link(0, 0), agent.value(10, 0, 11, 1)) << "of the same read";
        sleep_ms(5000);
        EXPECT_EQ(link(11, 3), agent.value(10, 0, 11, 1));
        EXPECT_EQ(link(0, 0), agent.value(10, 0, 11, 19));
        EXPECT_EQ("(500)", agent.value(10, 0, 11, 20));
        agent.expect_reads_take_nothing("/10", 100);
    });
}

}  // namespace
