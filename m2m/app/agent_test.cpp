#include "m2m/app/agent.h"

#include "m2m/lwm2m/start/testing/testing.h"

namespace {

using namespace testing_start;

void with_agent(const std::function<void(Peer&)>& body) {
    run([&](Peer& server) {
        provision(lwm2m::kAgentBrn);
        m2m_main::start_agent();
        sleep_ms(2000);
        body(server);
    });
}

TEST(MainTask, TellsTheHostWhenTheAgentWantsToTalk) {
    with_agent([](Peer& server) {
        EXPECT_EQ("OK|#LWM2MRING: \"REG\"", ask("#LWM2MENA=1,1,1"));
        EXPECT_EQ("", server.serve(2));
        EXPECT_EQ("OK", ask("#LWM2MACK=1"));
        EXPECT_EQ("POST rd", server.serve(4));
        EXPECT_EQ("", unasked());
        server.serve(4);
        EXPECT_EQ("#LWM2MEND: 0", unasked());
        EXPECT_EQ("#LWM2MGETSTAT: 1,\"IDLE\"|OK", ask("#LWM2MSTAT"));

        EXPECT_EQ("", server.serve(190));
        EXPECT_EQ("#LWM2MRING: \"UPD\"", unasked());
        ask("#LWM2MACK=1");
        EXPECT_TRUE(server.serve(20).starts_with("POST rd"));
        EXPECT_EQ("#LWM2MEND: 0", unasked());

        EXPECT_EQ("OK|#LWM2MRING: \"DRG\"", ask("#LWM2MENA=0"));
        EXPECT_EQ("", server.serve(40));
        ask("#LWM2MACK=1");
        EXPECT_EQ("DELETE rd/5a", server.serve(5));
        EXPECT_EQ("#LWM2MEND: 0", unasked());
    });
}

TEST(MainTask, EnablesTheAgentAfterItsOwnUpdate) {
    with_agent([](Peer& server) {
        put("FOTA_SUCCESS", "");
        m2m_main::resume_agent_after_update(15);
        put("FOTA_LWM2M_BRN", "");
        m2m_main::resume_agent_after_update(16);
        EXPECT_EQ("", server.serve(4));
        m2m_main::resume_agent_after_update(15);
        EXPECT_EQ("POST rd", server.serve(4));
    });
}

TEST(MainTask, EnablesTheAgentAfterItsUpdateAsSoonAsThereIsANetwork) {
    with_agent([](Peer& server) {
        put("FOTA_SUCCESS", "");
        put("FOTA_LWM2M_BRN", "");
        script("net none");
        m2m_main::resume_agent_after_update(15);
        EXPECT_EQ("", server.serve(300));
        script("net home");
        EXPECT_EQ("POST rd", server.serve(100));
    });
}

}  // namespace
