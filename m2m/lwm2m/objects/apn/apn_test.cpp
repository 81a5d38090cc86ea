#include "m2m/lwm2m/objects/apn/apn.h"

#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;

int authentication_of(int cid) {
    std::uint8_t type = 99;
    brant_lwm2m_utils_get_pdp_authtype_by_cid(cid, &type);
    return type;
}

void define_context(int cid) {  // as the host does
    std::uint8_t profile = 0;
    EXPECT_EQ(1, m2mb_pdp_createProfile(nullptr, cid, &profile));
}

TEST(ApnObject, AnInstanceIsAContextsProfile) {
    run([] {
        const Agent agent({OBJECT(ApnConnProfile)});
        EXPECT_EQ(5, Lwm2mCore_GetObjectNumInstances(agent.core(), 11));
        for (const auto& [written, kept] : {std::pair{0, 1}, {1, 2}, {3, 0}}) {
            EXPECT_EQ("204", agent.write("/11/3/4", std::to_string(written)));
            EXPECT_EQ(kept, authentication_of(3));
            EXPECT_EQ(raw(written), agent.value(11, 3, 4));
        }
        EXPECT_EQ("204", agent.write("/11/3/1", "fleet"));
        EXPECT_EQ("205 fleet", agent.get("/11/3/1"));
        EXPECT_EQ("204", agent.write("/11/3/24", "2"));
        EXPECT_EQ("205 2", agent.get("/11/3/24"));
        EXPECT_EQ("404", agent.get("/11/5/24")) << "a context without IP";
        EXPECT_EQ("404", agent.get("/11/3/9"));
        agent.expect_refusals(11, 3,
                              {{4, raw(2), 500},
                               {4, raw(std::int64_t{1} << 32), 500},
                               {4, "", 500},
                               {24, raw(0), 500},
                               {0, std::string(33, 'n'), 500},
                               {1, std::string(64, 'a'), 500},
                               {3, raw(true), 500}});
        agent.expect_refusals(
            11, 1, {{1, "not the agent's own", 500}, {4, raw(0), 500}, {24, raw(2), 500}});
        EXPECT_EQ("204", agent.write("/11/1/4", "3")) << "as it is";
        ASSERT_EQ(0, brant_lwm2m_utils_set_pdp_type_by_cid(1, 0));
        EXPECT_EQ("204", agent.write("/11/1/24", "3")) << "what it has, and more";
        agent.expect_reads_take_nothing("/11", 100);
    });
}

TEST(ApnObject, ACreatedInstanceStandsForTheContextOfItsNumber) {
    run([] {
        const auto profile = [](int id) {
            return tlv_instance(
                id, tlv_resource(0, "Ninth") + tlv_resource(1, "nine") + tlv_resource(4, 1));
        };
        {
            const Agent agent({OBJECT(ApnConnProfile)});
            define_context(7);
            ASSERT_EQ(0, brant_lwm2m_utils_set_apnname_by_cid(7, "hosts"));
            EXPECT_EQ("500", agent.post("/11", profile(256 + 3))) << "is not context 3";
            EXPECT_EQ("500", agent.post("/11", profile(9))) << "has no profile yet";
            define_context(9);
            EXPECT_EQ("201 /11/9", agent.post("/11", profile(9)));
            EXPECT_EQ(2, authentication_of(9));
        }
        const Agent agent({OBJECT(ApnConnProfile)});
        EXPECT_EQ("205 Ninth", agent.get("/11/9/0"));
        EXPECT_EQ("205 nine", agent.get("/11/9/1"));
        EXPECT_EQ("205 admin", agent.get("/11/3/1"));
        EXPECT_EQ("204", agent.write("/11/9/1", "new"));
        char apn[64];
        EXPECT_EQ(0, brant_lwm2m_utils_get_apnname_by_cid(7, apn, sizeof apn));
        EXPECT_STREQ("hosts", apn);
    });
}

TEST(ApnObject, WaitsAtItsStartForWhatTheModemHas) {
    run([] {
        for (const char* mishap : {"lose wds 241", "fail wds 241 3", "down wds\nat 20 up wds"}) {
            script(mishap);
            const Agent agent({OBJECT(ApnConnProfile)});
            EXPECT_EQ(5, Lwm2mCore_GetObjectNumInstances(agent.core(), 11)) << mishap;
        }
    });
}

TEST(ApnObject, AContextWithoutAProfileDoesNotHideTheOthers) {
    run([] {
        const Agent agent({OBJECT(ApnConnProfile)});
        const int length = agent.get("/11", lwm2m::kTlv).size();
        ASSERT_EQ(0, TarnStaticClient_AddInstance(agent.client, 11, 6));
        EXPECT_EQ("404", agent.get("/11/6/4"));
        EXPECT_EQ(205, agent.read_whole("/11/6"));
        EXPECT_EQ(205, agent.read_whole("/11"));
        EXPECT_GT(agent.get("/11", lwm2m::kTlv).size(), length);
    });
}

TEST(ApnObject, AttSwitchesTheAgentsOwnContextAndOnlyNotesTheOthers) {
    run([] {
        const Agent agent({OBJECT(ApnConnProfile)}, "ATT");
        EXPECT_EQ(205, agent.read_whole("/11"));
        EXPECT_EQ("204", agent.write("/11/2/3", "1"));
        EXPECT_EQ("205 1", agent.get("/11/2/3"));
        EXPECT_EQ("204", agent.write("/11/1/3", "1"));
        sleep_ms(5000);
        EXPECT_FALSE(brant_lwm2m_utils_cid_active(2));
        EXPECT_EQ("205 1", agent.get("/11/1/3"));
        EXPECT_EQ(raw(0), agent.value(11, 1, 10));
        EXPECT_NE(raw(std::int64_t{0}), agent.value(11, 1, 9));
        EXPECT_EQ(raw(std::int64_t{0}), agent.value(11, 1, 12));
        agent.expect_refusals(11, 1, {{3, "\2", 500}, {3, raw(0), 500}});

        EXPECT_EQ("204", agent.write("/11/1/3", "0"));
        sleep_ms(5000);
        EXPECT_FALSE(brant_lwm2m_utils_cid_active(1));
        EXPECT_EQ("205 0", agent.get("/11/1/3"));
        EXPECT_EQ(raw(1) + raw(0), agent.value(11, 1, 11) + agent.value(11, 1, 11, 1));
        EXPECT_NE(raw(std::int64_t{0}), agent.value(11, 1, 12));
        EXPECT_EQ("(500)", agent.value(11, 1, 12, 2));
    });
}

TEST(ApnObject, TheOwnContextIsSwitchedByItsClass) {
    run([] {
        const Agent agent({OBJECT(ApnConnProfile)}, "ATT");
        brant_lwm2m_appconfig_get_config()->apn_class = 7;
        define_context(6);
        ASSERT_EQ(0, brant_lwm2m_utils_set_apnname_by_cid(6, "six"));
        ASSERT_EQ(0, TarnStaticClient_AddInstance(agent.client, 11, 6));
        EXPECT_EQ(204, agent.set(11, 6, 3, raw(true)));
        sleep_ms(5000);
        EXPECT_TRUE(brant_lwm2m_utils_cid_active(6));
    });
}

}  // namespace
