#include "m2m/lwm2m/client/managed.h"
#include "m2m/lwm2m/testing/testing.h"

namespace {

using namespace lwm2m;
using namespace testing_lwm2m;

TEST(Client, StartsOnlyWhenItIsConfiguredAndIsFixedFromThenOn) {
    run([] {
        testing_agent::become(kAgentAtt);
        TarnStaticClient* client = TarnStaticClient_Create();
        EXPECT_EQ(4, TarnStaticClient_SetEndpoint(client, ""));
        EXPECT_EQ(4, TarnStaticClient_SetEndpoint(client, std::string(128, 'n').c_str()));
        EXPECT_EQ(0, TarnStaticClient_SetEndpoint(client, std::string(127, 'n').c_str()));
        EXPECT_EQ(4, TarnStaticClient_SetListenAddress(client, std::string(50, '1').c_str(), 1));
        EXPECT_EQ(0, TarnStaticClient_SetListenAddress(client, "0.0.0.0", 6001));
        EXPECT_EQ(34, TarnStaticClient_SetTraceLevel(4));
        EXPECT_EQ(33, TarnStaticClient_AddObject(client, 3, "Device", 1, 1));
        EXPECT_EQ(32, TarnStaticClient_SetApplicationContext(client, nullptr));
        EXPECT_EQ(-1, TarnStaticClient_Run(client));

        TarnStaticClient_SetBsUri(client, "coap://server");
        register_transport({});
        EXPECT_EQ(3, TarnStaticClient_SetApplicationContext(client, nullptr));
        register_transport(recording_transport());
        EXPECT_EQ(0, TarnStaticClient_SetApplicationContext(client, nullptr));
        EXPECT_EQ(9, TarnStaticClient_SetEndpoint(client, "late"));
        EXPECT_EQ(19, TarnStaticClient_AddObject(client, 3, "Device", 2, 1));
        EXPECT_EQ(3, TarnStaticClient_AddObject(client, 1, "Another", 1, 1));
        EXPECT_EQ(7, TarnStaticClient_SetObjectHandler(client, 3, TarnStaticClient_DataHandler));

        static BootstrapInformation applied;
        register_servers({.BootstrapInformation_Apply = [](auto*, const auto* record, auto*) {
            return applied = *record, 0;
        }});
        ServerInformation information{};
        EXPECT_EQ(31, TarnStaticClient_ApplyFactoryBootstrap(client, &information, nullptr));
        information = {7, "coaps://a", 0, "me", {1, 2}, 2, 300, 1, 60, 86400, 1, "UQ"};
        EXPECT_EQ(0, TarnStaticClient_ApplyFactoryBootstrap(client, &information, nullptr));
        EXPECT_STREQ("me", applied.identity);
        EXPECT_EQ(7, applied.server_id);
        EXPECT_EQ(60, applied.default_max_period);
        EXPECT_TRUE(Lwm2mCore_GetFactoryBootstrapFlag(client->core));
        EXPECT_EQ(1000, TarnStaticClient_Run(client));
        EXPECT_EQ(9, TarnStaticClient_ApplyFactoryBootstrap(client, &information, nullptr));

        TarnStaticClient_Release(&client);
        EXPECT_EQ(nullptr, brant_lwm2m_appconfig_get_client_info());
        brant_lwm2m_appconfig_remove_client_record();
    });
}

TEST(Client, APassTakesTheStepsOfItsState) {
    run([] {
        provision(kAgentAtt);
        const Agent agent({.is_registered = false});
        static std::string steps;
        register_servers({.Lwm2m_UpdateRegistrationState = [](auto*) { return steps += 'r', 0; },
                          .Lwm2m_BootstrapProcess = [](auto*) { steps += 'b'; }});
        for (int status = 0; status <= kStopped; ++status) {
            Lwm2mCore_SetBootstrapStatus(agent.core(), BootstrapStatus(status));
            agent.pass();
            steps += ' ';
        }
        register_session({.brant_lwm2m_sm_may_run = answers<false>});
        agent.pass();
        EXPECT_EQ("b b rb b b r b b ", steps);
    });
}

TEST(Client, RunsOutOfBootstrapsOrAlerts) {
    run([] {
        provision(kAgentAtt);
        const Agent agent({.is_registered = false});
        for (const bool has_run_out : {false, false, true}) {
            Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);
            EXPECT_EQ(has_run_out, TarnStaticClient_ClientRunOutState(agent.client));
        }
        TarnStaticClient_ClearRunOutCounters(agent.client);
        register_transport({.DtlsLevel_GetAlertCount = answers<12>});
        for (const auto& [limit, has_run_out] : {std::pair{13, false}, {12, true}, {0, false}}) {
            brant_lwm2m_appconfig_get_config()->dtls_max_alerts = limit;
            EXPECT_EQ(has_run_out, TarnStaticClient_ClientRunOutState(agent.client)) << limit;
        }
    });
}

TEST(Client, AShutdownFreesTheCoreBehindTheLastDeregistration) {
    run([] {
        provision(kAgentAtt);
        const Agent agent;
        ServerHooks hooks;
        hooks.Lwm2m_IsAnyServerActive = [](Lwm2mCoreContext* core, bool* is_active) {
            return *is_active = !Lwm2mServer_IsNotRegistered(core, 101), 0;
        };
        hooks.Lwm2m_UpdateRegistrationState = [](Lwm2mCoreContext* core) {
            return getTaskLwm2mRegistrationHook(nullptr)(core), 0;
        };
        register_servers(hooks);
        TarnStaticClient_Shutdown(agent.client);
        agent.pass();
        Server* server = Lwm2mServer_Find(agent.core(), 101);
        ASSERT_EQ(Lwm2mRegistrationState::kDeregister, server->state);
        server->state = Lwm2mRegistrationState::kNotRegistered;
        agent.pass();
        EXPECT_EQ(nullptr, agent.core());
        EXPECT_EQ(kClientDestroyed, getTaskLwm2mCurrentAction(nullptr));
        EXPECT_EQ(-1, TarnStaticClient_Run(agent.client));
    });
}

TEST(Client, TheAccessTestGuardsOnlyItsObject) {
    run([] {
        provision(kAgentAtt, "ACL_TEST_ACTIVE=1\r\n");
        put_server(kAgentAtt, 2, 102, 5690);
        const Agent agent;
        EXPECT_EQ(200, Lwm2mACL_CheckAccess(agent.core(), 101, kMayWrite, 16, 0));
        EXPECT_EQ(401, Lwm2mACL_CheckAccess(agent.core(), 101, kMayRead, 16, 1));
        EXPECT_EQ(200, Lwm2mACL_CheckAccess(agent.core(), 102, kMayWrite, 16, 1));
        EXPECT_EQ(200, Lwm2mACL_CheckAccess(agent.core(), 102, kMayWrite, 3, 0));
    });
}

TEST(Client, AnAccountsValuesHaveTheirLimits) {
    run([] {
        provision(kAgentAtt);
        const Agent agent;
        const auto write = [&](int resource, const std::string& value) {
            return TarnStaticClient_WriteValue(agent.client, 0, 1, resource, 0, value.data(),
                                               value.size());
        };
        for (const auto& [resource, limit] :
             {std::pair{0, 255}, {3, 64}, {4, 64}, {5, 129}, {7, 64}, {8, 64}, {9, 29}}) {
            EXPECT_EQ(0, write(resource, std::string(limit, '1'))) << resource;
            EXPECT_EQ(-1, write(resource, std::string(limit + 1, '2'))) << resource;
        }
        int descriptor, count = 1;
        EXPECT_TRUE(
            brant_lwm2m_sms_push_is_whitelisted(std::string(29, '1').c_str(), &descriptor, &count));
        EXPECT_EQ(0, write(5, "aBCd"));
        const Key& key = Lwm2mSecurity_FindAccount(agent.core(), 101)->secret_key;
        EXPECT_EQ("\xAB\xCD", std::string(key.bytes, key.bytes + key.length));
    });
}

TEST(Client, PlainMemoryIsNeverLeft) {
    run([] {
        provision(kAgentAtt);
        const Agent agent;
        static std::int64_t first, second;
        static void* pointers[] = {&first, &second};
        TarnStaticClient_AddObject(agent.client, 7, "Memory", 0, 1);
        TarnStaticClient_AddResourceDefinition(agent.client, 7, 0, "pair", kInteger, 0, 2,
                                               kReadWrite);
        EXPECT_EQ(19, TarnStaticClient_BindResourcePointers(agent.client, 7, 0, pointers, 0));
        EXPECT_EQ(0, TarnStaticClient_BindResourcePointers(agent.client, 7, 0, pointers, 8));
        TarnStaticClient_AddInstance(agent.client, 7, 0);
        EXPECT_EQ("400", agent.post("/7/0", tlv_multiple(0, tlv_element(60000, "\1"))));
        EXPECT_EQ("404", agent.get("/7/0/0", kTlv));
        EXPECT_EQ("204", agent.post("/7/0", tlv_multiple(0, tlv_element(1, "\xFF"))));
        EXPECT_EQ(-1, TarnStaticClient_WriteValue(agent.client, 7, 0, 0, 1, "0123456789", 10));
        EXPECT_EQ(-1, second);
    });
}

TEST(Managed, ARemovalThatLeadsBackIsDoneOnce) {
    run([] {
        provision(kAgentAtt);
        const Agent agent;
        const std::uint32_t before = testing_agent::free_heap();
        ASSERT_NE(nullptr, MGMTData_DefineObject(nullptr, 7, true, 2, kStaticObject));
        int count = 0;
        for (const int id : {4, 5}) {
            MGMTData_CreateInstance(agent.client, 7, id, &count, true)->data = m2mb_os_malloc(9);
        }
        EXPECT_EQ(nullptr, MGMTData_CreateInstance(agent.client, 7, 6, &count, true));
        EXPECT_EQ(2, count);
        const ManagedObject* object = MGMTData_DefineObject(nullptr, 7, true, 1, kDynamicObject);
        EXPECT_EQ(2, object->instance_limit);
        EXPECT_EQ(-1, MGMTData_IsDynamic(nullptr, 7));

        static std::vector<int> removed;
        static const TerminateFn remove = [](TarnStaticClient* client, int id, int instance) {
            removed.push_back(instance);
            return MGMTData_RemoveInstance(client, remove, id, instance);
        };
        addTerminateFn(nullptr, remove, 7);
        TerminateTask(nullptr);
        EXPECT_EQ((std::vector{4, 5}), removed);
        MGMTData_RemoveClientData(agent.client);
        EXPECT_EQ(before, testing_agent::free_heap());
    });
}

}  // namespace
