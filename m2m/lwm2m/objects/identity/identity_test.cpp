#include "m2m/lwm2m/objects/identity/identity.h"

#include "m2m/lwm2m/objects/testing/testing.h"
#include "m2m/m2mb/info/identity.h"

namespace {

using namespace testing_agent_objects;

TEST(HostObjects, WhatThePortfolioIsGivenIsTheHostsAfterARestart) {
    run([] {
        {
            const Agent agent({OBJECT(Portfolio)}, "ATT");
            int element = 0;
            for (const char* text : {"unique", "Maker", "Model", "1.2"}) {
                EXPECT_EQ("204", agent.write_element("/16/1", 0, element++, text));
            }
            EXPECT_EQ("204", agent.write_element("/16/0", 0, 1, "First"));
            agent.expect_refusals(16, 1, {{0, "x", 500, 4}, {0, std::string(255, 'x'), 500, 1}});
        }
        ASSERT_EQ(0, brant_lwm2m_utils_delete_new_dirs("lwm2m/BRN/")) << "the modem keeps them";
        EXPECT_EQ("Maker", Agent({OBJECT(Portfolio)}, "ATT").value(16, 1, 0, 1));
        {
            const Agent agent({OBJECT(HostDevInfo)}, "CUSTOM");
            EXPECT_EQ("205 Maker", agent.get("/10241/1/5905"));
            EXPECT_EQ("205 Model", agent.get("/10241/1/5906"));
            EXPECT_EQ("205 unique", agent.get("/10241/1/5907"));
            EXPECT_EQ("205 1.2", agent.get("/10241/1/5908"));
            agent.expect_refusals(10241, 1, {{5905, "x", 405}});
            agent.expect_reads_take_nothing("/10241", 30);
        }
    });
}

TEST(HostObjects, EachOperatorHasItsOwnInstancesAndRights) {
    run([] {
        const struct {
            const char *operator_name, *settings;
            int instances;
            const char* identity;
            int write;
        } cases[] = {
            {"CUSTOM", "", 0, "(404)", 404},
            {"TESTFEST", "", 1, "(404)", 404},
            {"CUSTOM", "ACL_TEST_ACTIVE=1", 2, "", 500},
            {"ATT", "", 2, "", 204},
        };
        for (const auto& [operator_name, settings, instances, identity, write] : cases) {
            const Agent agent({OBJECT(Portfolio)}, operator_name, settings);
            EXPECT_EQ(instances, Lwm2mCore_GetObjectNumInstances(agent.core(), 16))
                << operator_name;
            EXPECT_EQ(identity, agent.value(16, 0, 0, 1));
            EXPECT_EQ(write, agent.set(16, 0, 0, "Maker", 1));
        }
        const Agent agent({OBJECT(HostDevInfo)}, "VZW");
        EXPECT_EQ("205 Maker", agent.get("/10255/0/0"));
        EXPECT_EQ(1, Lwm2mCore_GetObjectNumInstances(agent.core(), 10255));
        ASSERT_EQ(0, TarnStaticClient_AddInstance(agent.client, 10255, 3));
        EXPECT_EQ("205", agent.get("/10255/3/0")) << "no such host";
    });
}

TEST(IdsObject, HasASerialNumberOnlyWhenTheImeiWasChanged) {
    run([] {
        std::string record = testing_info::record(3);
        record.replace(99, 32, std::string("490154203237518") + std::string(15, 0) + "\x5A\xA5");
        testing_info::install(record);
        const Agent agent({OBJECT(IDs)});
        EXPECT_EQ(std::string("205 ") + _m2mb_info_getDerivedId(), agent.get("/33207/0/0"));
        EXPECT_EQ("205", agent.get("/33207/0/3"));
        script("set imei 356938035643809");
        EXPECT_EQ("205 490154203237518", agent.get("/33207/0/2"));
        EXPECT_EQ("205 356938035643809", agent.get("/33207/0/3"));
        EXPECT_EQ("405", agent.remove("/33207/0"));
        agent.expect_refusals(33207, 0, {{1, "x", 405}});
        agent.expect_reads_take_nothing("/33207/0", 30);
    });
}

}  // namespace
