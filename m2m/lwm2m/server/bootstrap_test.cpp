#include "core/kernel/module/module.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/server/testing/testing.h"

namespace {

using namespace lwm2m;
using namespace testing_servers;

constexpr int kBootstrapPort = 5700;

void put_bootstrap_account(const std::string& uri = "coap://10.0.2.2:5700") {
    testing_lwm2m::put_settings(kAgentAtt);
    testing_lwm2m::put_default(kAgentAtt, "0_0", "0_0=" + uri + "\r\n1_0=1\r\n2_0=3\r\n");
}

// What the agent hears next is from the bootstrap server.
void accept_request(Network& network, Agent& agent) {
    network.answer(network.await(agent), 204);
    agent.run_for(1000);
    agent.port = kBootstrapPort;
}

// As the bootstrap server writes them: the account at the server 101, and its lifetime.
void give_account(const Agent& agent) {
    using testing_lwm2m::tlv_resource;
    const std::string account = tlv_resource(0, "coap://10.0.2.2:5683") + tlv_resource(10, 101);
    EXPECT_EQ("204", agent.write("/0/1", account, kTlv));
}
void give_server(const Agent& agent) {
    using testing_lwm2m::tlv_resource;
    give_account(agent);
    EXPECT_EQ("204", agent.write("/1/1", tlv_resource(0, 101) + tlv_resource(1, 300), kTlv));
}

TEST(AgentBootstrap, ASilentServerIsTriedAgainAfter180Seconds) {
    run([] {
        const std::string folder(200, 'f');
        put_bootstrap_account("coap://10.0.2.2:5700/" + folder);
        Network network;
        Agent agent;
        const Datagram first = network.await(agent);
        EXPECT_EQ(folder + "/bs", first.path());
        EXPECT_EQ("ep=module", first.query() + first.payload());
        agent.run_for(40'000);
        network.heard.clear();
        EXPECT_EQ(kBootstrapFailed, agent.core()->status);

        const Datagram second = network.await(agent, 150);
        EXPECT_NEAR(181, second.at_s - first.at_s, 1.1);
        network.answer(second, 204);
        EXPECT_NEAR(182, network.await(agent, 190).at_s - second.at_s, 1.6) << "it never finished";
    });
}

// An application that is done.
class Sleepy {
  public:
    Sleepy() {
        is_to_sleep = false;
        EXPECT_EQ(kPsmOk, psm_client_register(&voter_, [](psm_daemon_status* message) {
                      if (message->status == kPsmHealthCheck) psm_client_health_check_ack(voter_);
                      if (message->status != kPsmReady) return;
                      is_to_sleep = true;
                      psm_cancel_power_save(voter_);  // sleep would end the process
                  }));
        const psm_vote_times hours{0, 1, psm_in(36'000)};
        EXPECT_EQ(kPsmOk, psm_client_enter_power_save(voter_, &hours));
    }

    static inline bool is_to_sleep;

  private:
    static inline std::int32_t voter_;
};

TEST(AgentBootstrap, PowerSavingWaitsForASlowOneButNotForOneThatNeverFinishes) {
    run([] {
        testing_m2mb::script("set psm 1");
        testing_psm::start_tasks();
        put_bootstrap_account();
        Network network;
        Agent agent;
        accept_request(network, agent);
        const Sleepy application;
        for (int instance = 1; instance < 4; ++instance) {
            agent.run_for(20'000);
            EXPECT_EQ("204", agent.write("/0/" + std::to_string(instance),
                                         testing_lwm2m::tlv_resource(10, 100 + instance), kTlv));
        }
        EXPECT_FALSE(application.is_to_sleep);
        agent.run_for(45'000);
        EXPECT_TRUE(application.is_to_sleep);
    });
}

// Its server has gone, and only the bootstrap server knows the new one.
class ShortStarts : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(AgentBootstrap, ShortStarts, testing::Values(3, 4));

TEST_P(ShortStarts, LeadToTheBootstrapServerAtEachFifthThatFindsNoOther) {
    run([] {
        const bool is_fifth = GetParam() == 4;
        testing_m2mb::script("set psm 1");
        testing_psm::start_tasks();
        put_bootstrap_account();
        Network network;
        {
            Agent agent;
            accept_request(network, agent);
            give_server(agent);
            EXPECT_EQ("204", agent.post("/bs"));
            EXPECT_EQ("rd", network.await(agent).path());
            agent.run_for(40'000);  // so long the bootstrap keeps the module on
        }
        testing_lwm2m::put(testing_lwm2m::directory_of(kAgentAtt) + "failed_starts",
                           std::to_string(GetParam()));
        network.heard.clear();
        const Agent agent;
        EXPECT_EQ("rd", network.await(agent).path());
        agent.run_for(4000);
        const Sleepy application;
        agent.run_for(20'000);
        EXPECT_EQ(!is_fifth, application.is_to_sleep);
        if (!is_fifth) return;
        agent.run_for(10'000);
        while (network.heard.size() > 1) network.take();
        EXPECT_EQ("bs", network.take().path());
        EXPECT_FALSE(application.is_to_sleep);
    });
}

TEST(AgentBootstrap, OnlyTheBootstrapServerFinishesAndOnlyWhatIsPending) {
    run([] {
        put_bootstrap_account();
        Network network;
        Agent agent;
        const Datagram request = network.await(agent);
        agent.port = kBootstrapPort;
        EXPECT_EQ("400", agent.post("/bs"));
        network.answer(request, 204);
        agent.run_for(1000);
        give_account(agent);

        EXPECT_EQ("405", agent.remove("/bs"));
        agent.port = kServerPort;
        EXPECT_EQ("401", agent.post("/bs"));
        agent.port = kBootstrapPort;
        EXPECT_EQ("204", agent.post("/bs"));
        EXPECT_EQ(kBootstrapped, agent.core()->status);
    });
}

// They may have the short server id of one that is gone.
TEST(AgentBootstrap, ANewServerFindsNoAttributes) {
    run([] {
        put_bootstrap_account();
        Network network;
        Agent agent;
        accept_request(network, agent);
        give_server(agent);
        ASSERT_NE(nullptr, Lwm2mAttributes_Get(agent.core()->attributes, 101, {3}));
        EXPECT_EQ("204", agent.post("/bs"));
        agent.run_for(2000);
        EXPECT_TRUE(agent.core()->attributes->empty());
    });
}

TEST(AgentBootstrap, WhoWasAskedIsHeardWithoutAnAnswerAndWithANewAddress) {
    run([] {
        using testing_lwm2m::tlv_resource;
        put_bootstrap_account();
        Network network;
        Agent agent;
        network.await(agent);  // its answer is lost
        agent.port = kBootstrapPort;
        const std::string moved = tlv_resource(0, "coap://10.0.2.2:5701") + tlv_resource(1, 1);
        EXPECT_EQ("204", agent.write("/0/0", moved, kTlv));
        give_account(agent);
        EXPECT_EQ("204", agent.post("/bs"));
        EXPECT_EQ(kBootstrapped, agent.core()->status);
        EXPECT_EQ("401", agent.post("/bs")) << "from now on the new address counts";
    });
}

TEST(AgentBootstrap, ItsServerKnowsTheModuleByTheSimThatIsInNow) {
    struct Case {
        AgentId id;
        std::string identity, key;  // in the account
        std::string used_identity, used_key;
        std::string settings = "";
    };
    static const Case kCases[] = {
        {kAgentAtt, "me", "31041098765432", "me", "31041012345678"},
        {kAgentAtt, "me", "31041098765432ff", "me", "31041098765432ff"},  // no IMSI
        {kAgentVzw, "urn:imei-msisdn:49-5559876543", "01", "urn:imei-msisdn:49-5551234567", "01"},
        {kAgentAtt, "me", "31323334353637", "me", "31323334353637", "EP_ID_VALUE=1\r\n"},
        {kAgentVzw, "me", "31041098765432", "me", "31041098765432"},
    };
    run([] {
        testing_m2mb::script("set imsi 310410123456789\nset msisdn 15551234567");
        for (const Case& one : kCases) {
            testing_lwm2m::put_settings(one.id, one.settings);
            testing_lwm2m::put_default(one.id, "0_0", "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n");
            Network network;
            const Agent agent({.id = one.id});
            const std::string stored = testing_bytes::from_hex(one.key);
            TarnStaticClient_SetBootstrapCredentials(agent.client, one.identity.c_str(),
                                                     stored.data(), stored.size());
            network.await(agent);
            char identity[Key::kLimit + 1] = "";
            std::uint8_t key[Key::kLimit];
            int length = 0;
            Lwm2m_GetAllPSKInfo(agent.core(), kBootstrapServerId, identity, key, &length);
            EXPECT_EQ(one.used_identity, identity);
            EXPECT_EQ(one.used_key, testing_bytes::to_hex(std::string(key, key + length)));
        }
    });
}

// With all fields of an account, most of them empty, and resources of a newer version.
TEST(AgentBootstrap, ItsServerMayKnowMoreThanTheDevice) {
    run([] {
        using testing_bytes::from_hex;
        put_bootstrap_account();
        Network network;
        Agent agent;
        accept_request(network, agent);
        const std::string account = testing_lwm2m::tlv_resource(0, "coap://10.0.2.2:5683") +
                                    from_hex(
                                        "c10100 c10203 c003 c004 c005 c20600ff c007 c008 c009"
                                        "c10a7b c10b01 c10c00 c10d00 c8110474657374");
        const std::string server = from_hex("c1007b c201012c c10201 c10601 c10755 c11001 c11700");
        EXPECT_EQ("204", agent.write("/0/1", account, kTlv));
        EXPECT_EQ("204", agent.write("/1", from_hex("080016") + server, kTlv));
        EXPECT_EQ("400", agent.write("/1/0/23", from_hex("c11700"), kTlv));
        for (const auto& [minimum, maximum] : {std::pair{1, 60}, {300, 600}, {300, 0}}) {
            const std::string periods =
                testing_lwm2m::tlv_resource(2, minimum) + testing_lwm2m::tlv_resource(3, maximum);
            EXPECT_EQ("204", agent.write("/1/0", server + periods, kTlv)) << maximum;
        }
        EXPECT_EQ("204", agent.post("/bs"));
        EXPECT_EQ("ep=module&lt=300&b=U&lwm2m=1.0&sms=15550001111", network.await(agent).query());
    });
}

// Its message comes while the bootstrap server is asked in vain.
TEST(AgentBootstrap, AServerThatIsBackMeanwhileKeepsItsAccount) {
    run([] {
        put_bootstrap_account();
        Network network;
        Agent agent;
        accept_request(network, agent);
        give_server(agent);
        EXPECT_EQ("204", agent.post("/bs"));
        while (agent.core()->status != kBootstrapRequested) agent.run_for(1000);
        Lwm2mServer_SetWakeUpTime(agent.core(), 1, Lwm2mCore_GetTickCountMs());
        network.heard.clear();
        while (network.await(agent, 400).path() != "rd") continue;
        EXPECT_NE("(none)", agent.file("BST/object_list"));
    });
}

// The module maker's agent, with an account at the server 102 beside the bootstrap server's.
void put_bootstrapped_files() {
    testing_lwm2m::put_settings(kAgentBrn);
    const std::string tree = testing_lwm2m::directory_of(kAgentBrn) + "CUR/";
    testing_lwm2m::put(tree + "object_list", "0_0\r\n0_2\r\n1_2\r\n");
    testing_lwm2m::put(tree + "0_0", "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
    testing_lwm2m::put(tree + "0_2", "0_0=coap://10.0.2.2:5683\r\n10_0=102\r\n");
    testing_lwm2m::put(tree + "1_2", "0_0=102\r\n");
}

// An outage has ended between two requests for a bootstrap.
TEST(AgentBootstrap, BehindAFailedOneServersAreHeardUntilTheNext) {
    run([] {
        put_bootstrapped_files();
        Network network;
        Agent agent({.id = kAgentBrn});
        agent.server(102).state = Lwm2mRegistrationState::kRegisterFailed;
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);
        Lwm2mCore_SetBootstrapTime(agent.core(), Lwm2mCore_GetTickCountMs());
        agent.run_for(170'000);
        EXPECT_EQ("205 102", agent.get("/1/2/0"));
        EXPECT_EQ("bs", network.await(agent, 20).path());
    });
}

// By then the module maker's agent has them only in its files.
TEST(AgentBootstrap, OneBehindAFailedOneTakesAccountsAwayForGood) {
    run([] {
        put_bootstrapped_files();
        Network network;
        Agent agent({.id = kAgentBrn});
        EXPECT_EQ(102, agent.server(102).short_server_id);
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);
        accept_request(network, agent);
        EXPECT_EQ("202", agent.remove("/"));
        EXPECT_EQ("204", agent.post("/bs"));
        agent.run_for(3000);
        EXPECT_EQ(0, Lwm2mCore_GetServerCount(agent.core()));
        EXPECT_EQ("0_0\r\n", agent.file("CUR/object_list"));
    });
}

// The host may make one meanwhile.
TEST(AgentBootstrap, AFailedOneLeavesNoInstanceTheFileOfOthersRights) {
    run([] {
        testing_lwm2m::provision(kAgentBrn);
        testing_lwm2m::put_default(kAgentBrn, "2_1", "0_0=3\r\n1_0=0\r\n3_0=101\r\n");
        Agent agent({.id = kAgentBrn});
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);
        Lwm2m_BootstrapProcess(agent.core());
        EXPECT_EQ(2, Lwm2mACL_CreateInstance(agent.core(), 3303, 0, kInstanceRights, 101));
    });
}

void describe_sensor(TarnStaticClient* client) {
    const DynamicObjectDescription object{3303, "Temperature", 0, 2};
    Brant_DynamicObject_DefineObject(client, &object);
    const DynamicResourceDescription offset{3303, 1, kInteger, kReadWrite, "Offset"};
    Brant_DynamicObject_DefineResource(client, &offset);
    const DynamicResourceDescription value{3303, 2, kInteger, kRead, "Value"};
    Brant_DynamicObject_DefineResource(client, &value);
}

// A host makes its instances at its start where it finds none, which may be just then.
TEST(AgentBootstrap, ItsHostDoesNotReplaceAnInstanceThatComesBack) {
    run([] {
        testing_lwm2m::put_settings(kAgentBrn);
        const std::string tree = testing_lwm2m::directory_of(kAgentBrn) + "CUR/";
        const std::string rights = "0_0=3\r\n1_0=0\r\n2_0=1\r\n3_0=101\r\n";
        testing_lwm2m::put(tree + "object_list", "0_0\r\n2_1\r\n3303_0\r\n");
        testing_lwm2m::put(tree + "0_0", "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
        testing_lwm2m::put(tree + "2_1", rights);
        testing_lwm2m::put(tree + "3303_0", "1_0=7\r\n");
        Network network;
        Agent agent({.id = kAgentBrn, .define = describe_sensor});
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapRequired);
        accept_request(network, agent);
        EXPECT_EQ("202", agent.remove("/"));
        EXPECT_NE(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
        EXPECT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 1));
        EXPECT_EQ("204", agent.post("/bs"));
        agent.run_for(3000);
        EXPECT_EQ("1_0=7\r\n", agent.file("CUR/3303_0"));
        EXPECT_EQ(rights, agent.file("CUR/2_1"));
        EXPECT_EQ(kOk, Lwm2mACL_CheckAccess(agent.core(), 101, kMayWrite, 3303, 1));
        EXPECT_NE(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
    });
}

// The host has made its instances before, one of them before a restart, and a bootstrap has failed.
TEST(AgentBootstrap, TheFirstOneLeavesTheFactorysRightsForWhatItGivesNone) {
    run([] {
        testing_lwm2m::put_settings(kAgentBrn);
        const std::string rights = "0_0=3\r\n1_0=0\r\n2_0=1\r\n3_0=101\r\n";
        testing_lwm2m::put_default(kAgentBrn, "0_0",
                                   "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
        testing_lwm2m::put_default(kAgentBrn, "2_1", rights);
        const auto create = [](const Agent& agent, int instance) {
            EXPECT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, instance));
        };
        create(Agent({.id = kAgentBrn, .define = describe_sensor}), 0);
        Network network;
        Agent agent({.id = kAgentBrn, .define = describe_sensor});
        TarnStaticClient_Register(agent.client);
        create(agent, 1);
        for (const BootstrapStatus before : {kBootstrapRequired, kBootstrapFailed}) {
            Lwm2mCore_SetBootstrapStatus(agent.core(), before);
            network.heard.clear();
            network.answer(network.await(agent, 400), 204);
            agent.run_for(1000);
            agent.port = kBootstrapPort;
            EXPECT_EQ("202", agent.remove("/"));
        }
        EXPECT_EQ("204", agent.write("/2/7",
                                     testing_lwm2m::tlv_resource(0, 3303) +
                                         testing_lwm2m::tlv_resource(1, 0) +
                                         testing_lwm2m::tlv_resource(3, 102),
                                     kTlv));
        EXPECT_EQ("204", agent.post("/bs"));
        agent.run_for(3000);
        EXPECT_EQ(rights, agent.file("BST/2_1"));
    });
}

TEST(AgentBootstrap, CustomerModulesFindNoneOfItsKeys) {
    run([] {
        using testing_lwm2m::tlv_resource;
        const kron_module view = kron_current_module();
        const std::string_view shared(reinterpret_cast<const char*>(view.shared), view.shared_size);
        put_bootstrap_account();
        Network network;
        Agent agent;
        accept_request(network, agent);
        const std::string account = tlv_resource(0, "coaps://10.0.2.2:5683") + tlv_resource(2, 0) +
                                    tlv_resource(3, "module") + tlv_resource(5, "open sesame") +
                                    tlv_resource(10, 101);
        EXPECT_EQ("204", agent.write("/0/1", account, kTlv));
        EXPECT_EQ(shared.npos, shared.find("open sesame"));
        EXPECT_EQ("204", agent.post("/bs"));
        EXPECT_EQ(shared.npos, shared.find("open sesame"));
    });
}

TEST(AgentBootstrap, WithoutFilesTheFactoryRecordMakesTheNextAccountAndItsServer) {
    run([] {
        testing_lwm2m::put_settings(kAgentAtt);
        Network network;
        Agent agent({.before_loading = [](TarnStaticClient* client) {
            for (const int id : {1, 2}) TarnStaticClient_AddInstance(client, kSecurityObject, id);
            ServerInformation information{};
            information.short_server_id = 101;
            information.lifetime = 90;
            std::strcpy(information.uri, "coap://10.0.2.2:5683");
            std::strcpy(information.binding, "UQ");
            EXPECT_EQ(0, TarnStaticClient_ApplyFactoryBootstrap(client, &information, nullptr));
        }});
        const Datagram request = network.await(agent);
        EXPECT_EQ("ep=module&lt=90&b=UQ&lwm2m=1.0&sms=15550001111", request.query());
        EXPECT_EQ("</1/3>,</2>", request.payload());
        EXPECT_EQ(kBootstrapped, agent.core()->status);
    });
}

TEST(AgentBootstrap, AnAddressInPlaceOfTheFactorysIsForTheServerThatItNames) {
    run([] {
        testing_lwm2m::provision(kAgentAtt);
        testing_lwm2m::put("lwm2m/ATT/CUR/object_list", "0_1\r\n");
        testing_lwm2m::put("lwm2m/ATT/CUR/0_1", "0_0=coap://10.0.2.2:5683\r\n10_0=101\r\n");
        const std::pair<const char*, const char*> kCases[] = {
            {"1_0=0\r\n", "coap://10.0.2.2:5700"},
            {"1_0=1\r\n", "coap://10.0.2.2:5683"},  // which the bootstrap server has given
        };
        for (const auto& [flag, expected] : kCases) {
            testing_lwm2m::put("lwm2m/ATT/0_0_STS",
                               std::string("0_0=coap://10.0.2.2:5700\r\n") + flag);
            static std::string uri;
            const Agent agent({.before_loading = [](TarnStaticClient* client) {
                ServerInformation information{};
                information.short_server_id = 101;
                EXPECT_EQ(0, TarnStaticClient_ApplyFactoryBootstrap(client, &information, nullptr));
                char text[kUriSize] = "";
                Lwm2m_GetServerURI(client->core, 101, text, sizeof text);
                uri = text;
            }});
            EXPECT_EQ(expected, uri) << flag;
        }
    });
}

}  // namespace
