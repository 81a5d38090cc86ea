#include "m2m/lwm2m/services/services.h"
#include "m2m/lwm2m/testing/testing.h"
#include "m2m/m2mb/atp/testing.h"

namespace {

using namespace lwm2m;

TEST(AgentLines, NameTheAgentAndTheServer) {
    testing_atp::run([](M2MB_ATP_T*) {
        brant_lwm2m_task_mutexes_init();
        EXPECT_EQ(-1, brant_lwm2m_utils_urc("OUTSIDE"));
        testing_lwm2m::run_in_task([] {
            testing_lwm2m::provision(kAgentBrn);
            const testing_lwm2m::Agent agent({.id = kAgentBrn});
            ASSERT_EQ(0, brant_lwm2m_utils_atp_init());
            EXPECT_EQ(0, brant_lwm2m_utils_urc("SWITCHED OFF"));
            brant_lwm2m_urc_set_forced(true);
            EXPECT_EQ(0, brant_lwm2m_utils_urc("ON"));
            EXPECT_EQ(0, brant_lwm2m_utils_urc_srv("REGISTERED", 101));
        });
        const std::string heard = testing_atp::host.talk("");
        EXPECT_TRUE(
            heard.starts_with("\r\nLWM2M-BRN:\"ON\"\r\n"
                              "\r\nLWM2M-BRN:\"REGISTERED\",SSID=101,\"coap://10.0.2.2:5683\"\r\n"))
            << heard;
    });
}

}  // namespace
