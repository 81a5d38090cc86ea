// LONG_RUN in the environment asks for a thousand reads, a hundred enables and an idle hour.
#include <map>

#include "core/debugtools/sys_m/sys_m.h"
#include "m2m/lwm2m/push/push.h"
#include "m2m/lwm2m/start/testing/testing.h"
#include "m2m/m2mb/info/identity.h"
#include "m2m/m2mb/os/system.h"

namespace {

using namespace lwm2m;
using namespace testing_start;

// The answer to #LWM2MSTAT from an agent that runs but is not enabled. The bar stands between the
// lines of an answer, so the tests can compare a whole answer as one string.
const std::string kDisabled = "#LWM2MGETSTAT: 0,\"DIS\"|OK";

// The call gives 0 for an agent that runs, as a result code and not as a truth value; hence the
// comparison.
bool runs(AgentId agent) { return brant_lwm2m_agent_is_running(agent) == 0; }

// Brings the module's own agent to its first registration. The settings must be in place before
// start(), and the enable is needed because this agent waits in wait_for_enable() until the host
// asks for it.
void register_own_agent(Peer& server) {
    provision(kAgentBrn);
    start();
    ASSERT_EQ("OK", ask("#LWM2MENA=1"));
    ASSERT_EQ("POST rd", server.serve(3));
}

// ---- Who starts

struct Files {
    const char* name;
    std::vector<const char*> flags;
    // What the flags should lead to: a running task for the own agent, and an operator's agent
    // that registers by itself.
    bool has_own, has_operators;
};
void PrintTo(const Files& files, std::ostream* out) { *out << files.name; }
class AgentStart : public testing::TestWithParam<Files> {};

TEST_P(AgentStart, FollowsTheFlagFiles) {
    run([](Peer& server) {
        // The NV item by which the operator's agent is chosen. Both agents get settings, so in
        // each case the flag files alone make the difference.
        script("set nv 50107 41545458");
        provision(kAgentBrn);
        provision(kAgentAtt);
        for (const char* flag : GetParam().flags) put(flag, "");
        start();
        EXPECT_EQ(GetParam().has_own, runs(kAgentBrn));
        // Nobody has sent an enable yet, so a registration here can come from the operator's agent
        // alone; the own agent is still waiting.
        EXPECT_EQ(GetParam().has_operators ? "POST rd" : "", server.serve(5));
        if (!GetParam().has_operators) return;
        // Both agents register with the same server. The port they send from tells them apart, and
        // must be kept before the own agent's request replaces `last`.
        const int operators_port = server.last.from_port;
        // The first number of a command picks the agent: 2 is the operator's here and 0 the own
        // one.
        EXPECT_EQ("#LWM2MR: \"Brant\"|OK", ask("#LWM2MR=2,3,0,0,"));
        EXPECT_EQ("3", ask("#LWM2MR=2,16,0,0,0"));
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_EQ("POST rd", server.serve(3));
        EXPECT_NE(operators_port, server.last.from_port);
    });
}
// The NV item without att_ag_flag starts no operator's agent, as NoFlag shows, and
// lwm2m_dont_start outweighs att_ag_flag and stops the own agent too.
INSTANTIATE_TEST_SUITE_P(, AgentStart,
                         testing::Values(Files{"Both", {"att_ag_flag"}, true, true},
                                         Files{"NoFlag", {}, true, false},
                                         Files{"None", {"att_ag_flag", "lwm2m_dont_start"}, 0, 0}),
                         testing::PrintToStringParamName());

// Two tasks are made for one agent. claim() lets the first have it, and the second must end
// without disturbing the first.
TEST(AgentTask, IsOneForEachAgentAndEndsWhenItIsAskedTo) {
    run([](Peer&) {
        start();
        provision(kAgentBrn);
        Task first = nullptr, second = nullptr;
        register_coap_transport();
        lwm2m_m2m_create_agent_task("lwm2m/BRN/lwm2m_BRN.ini", "BRN", &first);
        // The second of sleep gives this task time to claim the agent. Without it either of the
        // two could win, and the test would stop the wrong one.
        sleep_ms(1000);
        // Begun after the first task has started, so that the refusal found in it belongs to the
        // second.
        testing_agent::Trace trace;
        lwm2m_m2m_create_agent_task("lwm2m/BRN/lwm2m_BRN.ini", "BRN", &second);
        sleep_ms(1000);
        EXPECT_TRUE(trace.had("Error activating agent 0. Already running. "));
        // The first task still answers for the agent after the second was turned away.
        EXPECT_EQ(kDisabled, ask("#LWM2MSTAT"));
        // The push descriptor that the first task opened. Adding a number works while the task
        // lives and fails once its end has closed the descriptor.
        constexpr int kFirstPush = 0;
        EXPECT_EQ(0, brant_lwm2m_sms_push_add_number(kFirstPush, "15550001111"));
        EXPECT_EQ(0, lwm2m_m2m_stop_agent_task(first));
        // With the task gone the table has no such agent, so the command is refused rather than
        // answered with a state.
        EXPECT_EQ("3", ask("#LWM2MSTAT"));
        EXPECT_EQ(-1, brant_lwm2m_sms_push_add_number(kFirstPush, "15550001111"));
    });
}

TEST(AgentTask, StartsWhenModulesHaveTakenAllThatTheyGet) {
    run([](Peer& server) {
        provision(kAgentBrn);
        // For the length of the loop each allocation counts as a customer module's, so the loop
        // uses up what modules may have and no more. The old function must be back before start(),
        // or the agent itself would be refused memory.
        const auto serves_module = std::exchange(os::serves_module, [] { return true; });
        while (m2mb_os_malloc(1000) != nullptr) continue;
        os::serves_module = serves_module;
        start();
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_EQ("POST rd", server.serve(3));
    });
}

// ---- Names and keys

struct Identity {
    const char* name;
    // `settings` are lines below [GENERAL] in the agent's file; `script` is added to the commands
    // for the simulated modem.
    const char *settings, *script;
    const char* endpoint;  // null: derived
    // Null: not compared.
    const char* identity;
    // A key of four bytes or more is compared by its first four, a shorter one as a whole; an
    // empty string asks for no key at all. It is a std::string because a key is binary.
    std::string key;  // how it begins
};
void PrintTo(const Identity& one, std::ostream* out) { *out << one.name; }
class AgentIdentity : public testing::TestWithParam<Identity> {};

TEST_P(AgentIdentity, FollowsTheOperator) {
    run([](Peer&) {
        const Identity& one = GetParam();
        // Names and keys are derived from these two. In AttOther the key is the IMSI with two
        // digits to a byte: 310150123456789 begins 31 01 50 12.
        script(std::string("set imei 490154203237518\nset imsi 310150123456789\n") + one.script);
        // Constants that the cases draw on. SHA-256 of "abc" begins BA 78 16 BF, which is the key
        // in Vzw. DEFAULT_PSK has five digits, and the expected key is the two whole bytes C0 DE,
        // without the last digit.
        put(kFactoryFile,
            "[LWM2M]\nATT_IDENTITY_1=AA\nATT_PSK_1=0102\nVZW_BOOTSTRAP_TEXT=abc\nDEFAULT_PSK="
            "c0def\n");
        put("lwm2m/BRN/lwm2m_BRN.ini", std::string("[GENERAL]\n") + one.settings);
        // Account 0 is a bootstrap server (1_0=1) with a pre-shared key (2_0=0), so the client
        // needs an identity and a key for it.
        testing_lwm2m::put_default(kAgentBrn, "0_0", "0_0=coaps://10.0.2.2:5684\n1_0=1\n2_0=0\n");
        start();
        const brant_lwm2m_client_record* record = brant_lwm2m_agent_get_client(kAgentBrn);
        ASSERT_NE(nullptr, record);
        const ServerInformation& server = record->bootstrap_info;
        // The derived name is asked for at run time, since it cannot stand in the table as a
        // constant.
        const char* endpoint = one.endpoint != nullptr ? one.endpoint : _m2mb_info_getDerivedId();
        EXPECT_STREQ(endpoint, record->client_info->core->endpoint_name);
        EXPECT_STREQ("coaps://10.0.2.2:5684", server.uri);
        if (one.identity != nullptr) {
            EXPECT_STREQ(one.identity, server.identity);
        }
        // Built from pointer and length: the bytes are not a C string and may hold a zero.
        const std::string key(server.secret_key, server.secret_key + server.secret_key_length);
        EXPECT_EQ(one.key, key.substr(0, 4));
    });
}
// AttOther and TmoNamed set EP_NAME to show that these operators ignore it, while Custom and
// NoConstant take it. IDENTITY does count for Tmo. Custom's SECRET is hexadecimal: 6B 65 79 is
// "key".
INSTANTIATE_TEST_SUITE_P(
    , AgentIdentity,
    testing::Values(
        Identity{"Vzw", "OPERATOR=VZW\n", "", "urn:imei:490154203237518",
                 "urn:imei-msisdn:490154203237518-15550001111", "\xBA\x78\x16\xBF"},
        Identity{"AttModel", "OPERATOR=ATT\n", "set model NX510C1-WW", "490154203237518", "AA",
                 "\1\2"},
        Identity{"AttOther", "OPERATOR=ATT\nEP_NAME=unused\n", "", "490154203237518",
                 "490154203237518", "\x31\x01\x50\x12"},
        Identity{"Tmo", "OPERATOR=TMO\n", "", "Brant_Client", "Brant_Client", "\xC0\xDE"},
        Identity{"TmoNamed", "OPERATOR=TMO\nEP_NAME=e\nEP_ID=1\nEP_ID_NAME=1\nIDENTITY=i\n", "",
                 "Brant_Client", "i", "\xC0\xDE"},
        Identity{"Custom", "OPERATOR=CUSTOM\nEP_NAME=e\nIDENTITY=i\nSECRET=6B6579\n", "", "e", "i",
                 "key"},
        Identity{"CustomNameless", "OPERATOR=CUSTOM\n", "", nullptr, nullptr, "\xC0\xDE"},
        Identity{"NoConstant", "OPERATOR=BRANT\nEP_NAME=e\nEP_ID=1\n", "", "e", nullptr, ""}),
    testing::PrintToStringParamName());

// Here the key depends on the SIM, which is out when the agent starts. The agent must neither go
// on without a key nor give up; it connects once the SIM is there.
TEST(AgentKey, OfTheSimWaitsForALateOne) {
    run([](Peer& server) {
        script("set model NX510C1-E2\nset nv 50107 41545458\nsim out");
        put("att_ag_flag", "");
        put("lwm2m/ATT/lwm2m_ATT.ini", "[GENERAL]\nOPERATOR=ATT\nAPN_CLASS=1\n");
        testing_lwm2m::put_default(kAgentAtt, "0_0", "0_0=coaps://10.0.2.2:5684\n1_0=1\n2_0=0\n");
        start();
        sleep_ms(60'000);
        // A minute without a single datagram: no handshake is tried with a missing or wrong key.
        EXPECT_TRUE(server.heard.empty());
        script("sim in");
        sleep_ms(60'000);
        ASSERT_FALSE(server.heard.empty());
        // A DTLS record begins with its content type, and 22 is a handshake. The server needs no
        // key for this check.
        EXPECT_EQ(22, server.heard.front().data[0]) << "a handshake";
    });
}

// SECRET in the settings is meant for the first server. An account that a bootstrap server has
// stored must keep its own key when the settings are applied at the next start.
TEST(AgentKey, OfABootstrapServersAccountOutlivesTheSettings) {
    run([](Peer&) {
        put("lwm2m/BRN/lwm2m_BRN.ini",
            "[GENERAL]\nOPERATOR=VZW\nAPN_CLASS=1\nEP_ID_VALUE=1\nSECRET=0102\n");
        testing_lwm2m::put_default(kAgentBrn, "0_0", "0_0=coaps://10.0.2.2:5684\n1_0=1\n2_0=0\n");
        // The list names the stored instances to load: the security account 0_1 and the server
        // object 1_1. They belong together through the short server ID 102, in 10_0 of one and 0_0
        // of the other.
        put("lwm2m/BRN/BST/object_list", "0_1\n1_1\n");
        put("lwm2m/BRN/BST/0_1",
            "0_0=coaps://10.0.2.2\n2_0=0\n3_0=me\n5_0=736563726574\n10_0=102\n");
        put("lwm2m/BRN/BST/1_1", "0_0=102\n1_0=200\n7_0=U\n");
        start();
        const auto* record = brant_lwm2m_agent_get_client(kAgentBrn);
        ASSERT_NE(nullptr, record);
        // Looked up by short server ID. Its key was stored as 736563726574, the hexadecimal form
        // of "secret"; finding 01 02 instead would mean that the settings had replaced it.
        const Account* account = Lwm2mSecurity_FindAccount(record->client_info->core, 102);
        ASSERT_NE(nullptr, account);
        EXPECT_EQ("secret", std::string(account->secret_key.bytes,
                                        account->secret_key.bytes + account->secret_key.length));
    });
}

// ---- The data call

TEST(AgentLoop, BringsItsCallUpAndDownAndLeavesNothingBehind) {
    run([](Peer& server) {
        register_own_agent(server);
        // One disable and enable. It measures the heaps when the agent is registered again, so
        // that all measurements are taken in the same state.
        const auto round = [&] {
            EXPECT_EQ("OK", ask("#LWM2MENA=0", 600));
            // The context is looked after every 60 turns of half a second, which is 30 s. In 31 s
            // there is at least one such look after the de-registration, and it ends the call.
            EXPECT_EQ("DELETE rd/5a", server.serve(31));
            EXPECT_FALSE(is_call_up());
            EXPECT_EQ(kDisabled, ask("#LWM2MSTAT"));
            EXPECT_EQ("OK", ask("#LWM2MENA=1"));
            EXPECT_EQ("POST rd", server.serve(4));
            return testing_pdp::heaps_used();
        };
        // The first round may allocate what is then kept for good, so the second one gives the
        // reference.
        round();
        const auto used = round();
        const int rounds = std::getenv("LONG_RUN") != nullptr ? 100 : 3;
        for (int count = 0; count < rounds; ++count) round();
        // However many rounds have passed, the use must be near the reference; a leak of a few
        // bytes in each would show over a hundred rounds.
        EXPECT_NEAR(used.first, testing_pdp::heaps_used().first, 64);
        EXPECT_NEAR(used.second, testing_pdp::heaps_used().second, 64);
    });
}

TEST(AgentLoop, AnswersWithinATurnAndIdlesWithoutCost) {
    run([](Peer& server) {
        // Taken before the agent starts, so that the difference is what one registered agent
        // costs.
        const std::uint32_t without = testing_os::heap_in_use();
        register_own_agent(server);
        const std::uint32_t used = testing_os::heap_in_use();
        EXPECT_LT(used - without, 256 * 1024);
        const bool is_long = std::getenv("LONG_RUN") != nullptr;
        const int reads = is_long ? 1000 : 20;
        int late = 0;  // behind the agent's own notices of an update, which take turns too
        for (int count = 0; count < reads; ++count) {
            // A turn lasts 500 ms, so a request that is served in the next turn is answered within
            // 520 ms.
            std::string answer = ask("#LWM2MR=0,3,0,9,", 520);
            late += answer.empty();
            // A late answer gets two more seconds to arrive as an unasked line. A quarter of a
            // second is enough otherwise to acknowledge what the agent sent.
            server.serve(answer.empty() ? 2 : 0.25);
            // One of the two parts is empty, so the sum is the full answer whether it came in time
            // or late.
            ASSERT_EQ("#LWM2MR: 100|OK", answer + unasked());
        }
        // One in fifty may be late: 20 of 1000 in the long run, none of 20 in the short one.
        EXPECT_LE(late, reads / 50);
        // The time of the last write of each file in flash. Comparing two such maps shows a file
        // that was made, removed or written again.
        const auto files = [] {
            std::map<std::string, std::filesystem::file_time_type> all;
            for (const auto& one :
                 std::filesystem::recursive_directory_iterator(hw::flash_folder())) {
                // The log grows while the agent idles and would spoil the comparison.
                if (one.path().filename() != "log") all[one.path()] = one.last_write_time();
            }
            return all;
        };
        const auto before = files();
        // Updates of the registration go to rd/5a, the place the server gave it. The wait is long
        // enough for at least one, so idling is measured with its regular traffic.
        EXPECT_TRUE(server.serve(is_long ? 3600 : 220).starts_with("POST rd/5a"));
        EXPECT_TRUE(before == files());
        EXPECT_NEAR(used, testing_os::heap_in_use(), 64);
    });
}

TEST(AgentLoop, ASilentNameServerHoldsUpNeitherTheHostNorAnotherServer) {
    run([](Peer& server) {
        provision(kAgentBrn);
        // The second server has a numeric address and needs no name server. The account below
        // gives the first one a name that cannot be resolved for now.
        testing_lwm2m::put_server(kAgentBrn, 2, 102, 5693);
        testing_lwm2m::put_default(kAgentBrn, "0_1",
                                   "0_0=coap://silent.test\r\n1_0=0\r\n2_0=3\r\n10_0=101\r\n");
        server.knows_names = false;
        start();
        ASSERT_EQ("OK", ask("#LWM2MENA=1"));
        // Within 3 s, from the second server's account, although the lookup for the first is still
        // open.
        EXPECT_EQ("POST rd", server.serve(3));
        // Each answer has 600 ms, little more than a turn. A lookup that blocked the agent's task
        // would make one of them late.
        for (int i = 0; i < 10; ++i) EXPECT_TRUE(ask("#LWM2MSTAT", 600).ends_with("OK")) << i;
        server.knows_names = true;
        // The first server is tried again after a pause, so it gets up to 90 s.
        EXPECT_EQ("POST rd", server.serve(90));
    });
}

TEST(AgentLoop, ANameServerMayBeSilentForAQuarterOfAMinute) {
    run([](Peer& server) {
        provision(kAgentBrn);
        testing_lwm2m::put_default(kAgentBrn, "0_1",
                                   "0_0=coap://slow.test\r\n1_0=0\r\n2_0=3\r\n10_0=101\r\n");
        server.knows_names = false;
        start();
        ASSERT_EQ("OK", ask("#LWM2MENA=1"));
        // The lookup must still be alive after 14 s of silence: the registration has to follow
        // within 5 s of the name server's return, with no long pause between.
        EXPECT_EQ("", server.serve(14));
        server.knows_names = true;
        EXPECT_EQ("POST rd", server.serve(5));
    });
}

TEST(AgentLoop, ADisabledAgentLeavesTheHostsCallAlone) {
    run([](Peer& server) {
        provision(kAgentBrn);
        start();
        testing_pdp::Client host;
        // The host has its own call on the same context before the agent is enabled.
        host.activate(1);
        EXPECT_EQ("#LWM2MENA: 0|OK", ask("#LWM2MENA?"));
        // The agent has not been enabled yet and must neither use the call nor end it.
        EXPECT_EQ("", server.serve(65));
        EXPECT_TRUE(is_call_up());
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_EQ("POST rd", server.serve(3));
        ask("#LWM2MENA=0");
        // The agent now takes its turns out of service. 65 s hold two of its looks at the context,
        // 30 s apart, and neither may end a call that the host still uses.
        EXPECT_EQ("DELETE rd/5a", server.serve(65));
        EXPECT_TRUE(is_call_up());
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_EQ("POST rd", server.serve(3));
        // The reverse case: the host lets go while the agent is registered, and the call has to
        // stay up for the agent.
        EXPECT_EQ(m2mb_pdp_deactivate(host, 1), 1);
        server.serve(10);
        EXPECT_TRUE(is_call_up()) << "the agent holds it as well";
    });
}

TEST(AgentLoop, LeavesTheCallToAUserWhoManagesIt) {
    run([](Peer& server) {
        provision(kAgentBrn);
        start();
        // Hands the call to the user. It follows start() because the agent's run() sets this back
        // to false when it begins.
        EXPECT_EQ("OK", ask("#LWM2MW=0,33211,0,0,2,1"));
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        // 35 s include a look at the context, at which the agent would otherwise have dialled.
        EXPECT_EQ("", server.serve(35));
        testing_pdp::Client host;
        host.activate(1);
        // The agent notices the host's call by itself and registers over it, without a second
        // enable.
        EXPECT_EQ("POST rd", server.serve(3));
        ask("#LWM2MENA=0");
        EXPECT_EQ("DELETE rd/5a", server.serve(65));
        EXPECT_TRUE(is_call_up());
    });
}

TEST(AgentLoop, AnOperatorsRestsWhenItsCallIsAlwaysRefused) {
    run([](Peer& server) {
        testing_pdp::Client host;
        EXPECT_EQ(1, m2mb_pdp_type_set(host, 1, 0));  // IPv4: one request for each call
        const auto refuse_for = [&](int seconds) {
            // Set again each second, so that a refusal is ready whenever the agent dials, however
            // long its pauses have become.
            for (; seconds > 0; --seconds) script("fail wds 0x20 14"), sleep_ms(1000);
        };
        script("set nv 50107 544D4F00\nfail wds 0x20 14");
        provision(kAgentTmo);
        start();
        refuse_for(4900);  // ever less often
        // Begun late on purpose: the agent must give up between 4900 and 5200 s, not earlier.
        testing_agent::Trace trace;
        refuse_for(300);
        EXPECT_TRUE(trace.had("Give up and stop the client after 21 attempts"));
        // The shortest rest is 7200 turns, an hour. It began at most 300 s ago, so at least 3300 s
        // are left and the next 3000 must be silent.
        EXPECT_EQ("", server.serve(3000));
        // After its rest the operator's agent comes back without anybody's enable. Other requests
        // may follow the first, so just the beginning is compared.
        EXPECT_EQ("POST rd", server.serve(2500).substr(0, 7));
    });
}

TEST(AgentLoop, DialsEverLessOftenWhereTheNetworkEndsEachCallAtOnce) {
    run([](Peer& server) {
        register_own_agent(server);
        int calls = 0;
        for (int second = 0; second < 3600; ++second) {
            // Looks once a second and ends any call it finds, counting them. Each dial succeeds
            // here, so the pauses must grow although no attempt as such has failed.
            if (is_call_up()) script("call drop 0 36"), ++calls;
            sleep_ms(1000);
        }
        // At least 12 calls in the hour show that the agent keeps trying, and at most 20 that its
        // pauses grow: that is one in three minutes on average.
        EXPECT_GE(calls, 12);
        EXPECT_LE(calls, 20);
        EXPECT_TRUE(server.serve(400).starts_with("POST rd"));
    });
}

TEST(AgentLoop, RegistersAgainOverANewCall) {
    run([](Peer& server) {
        register_own_agent(server);
        script("call drop 0 36");
        // Time for the agent to notice the loss and to dial again after its pause; the
        // registration is checked separately below.
        server.serve(130);
        EXPECT_TRUE(is_call_up());
        EXPECT_TRUE(server.serve(100).starts_with("POST rd"));
    });
}

TEST(AgentLoop, TellsItsServerOfANewAddressAtOnce) {
    run([](Peer& server) {
        register_own_agent(server);
        script("net none");
        server.serve(20);
        script("net home");
        // An update at rd/5a and not a new registration: the server still knows the agent and only
        // has to learn where it is now.
        EXPECT_EQ("POST rd/5a", server.serve(30));
    });
}

TEST(AgentLoop, AsksASilentServerAtOnceOverANewCall) {
    run([](Peer& server) {
        provision(kAgentBrn);
        start();
        server.is_silent = true;
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        server.serve(1000);  // its pauses have some ten minutes by then
        script("net none");
        server.serve(20);
        server.is_silent = false;
        script("net home");
        // 30 s are far less than the pause the client had reached, so the new call must have cut
        // that pause short.
        EXPECT_EQ("POST rd", server.serve(30));
    });
}

TEST(AgentLoop, RegistersAsSoonAsThereIsANetwork) {
    run([](Peer& server) {
        provision(kAgentBrn);
        // The network comes at 42 s, between two regular looks at the context at about 30 and 60
        // s. Registering within 50 s needs the extra look that take_turn() makes when the network
        // is found.
        script("net none\nat 42 net home");
        start();
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_EQ("POST rd", server.serve(50));
    });
}

TEST(AgentLoop, IsDisabledWithoutANetwork) {
    run([](Peer& server) {
        register_own_agent(server);
        script("net none");
        server.serve(10);
        EXPECT_EQ("OK", ask("#LWM2MENA=0"));
        // The de-registration cannot reach the server. The agent has to stop waiting for it and
        // become disabled all the same.
        server.serve(150);
        EXPECT_EQ(kDisabled, ask("#LWM2MSTAT"));
    });
}

TEST(AgentLoop, GivesUpOnASilentBootstrapServer) {
    run([](Peer& server) {
        testing_lwm2m::put_settings(kAgentBrn, "APN_CLASS=1\r\n");
        // The only account is a bootstrap server without security (2_0=3), so there is nothing
        // else to try when it is silent.
        testing_lwm2m::put_default(kAgentBrn, "0_0", "0_0=coap://10.0.2.2:5693\n1_0=1\n2_0=3\n");
        start();
        server.is_silent = true;
        ask("#LWM2MENA=1");
        EXPECT_TRUE(server.serve(5).starts_with("POST bs"));
        EXPECT_EQ(5693, server.last.port);
        // Starts at 5 for the seconds already served above.
        int seconds = 5;
        // The steps of 5 s set how exactly the time is known; the limit of 600 keeps the test
        // finite when the notice never comes.
        for (; seconds < 600 && unasked().find("LWM2M-BRN:\"FORCE_EXIT\"") == std::string::npos;
             seconds += 5) {
            server.serve(5);
        }
        // The client's attempts run out after about six and a half minutes.
        EXPECT_NEAR(390, seconds, 30);
        server.serve(5);
        // The notice comes after the end of the service, so the state must be settled by now and
        // the call down.
        EXPECT_EQ(kDisabled, ask("#LWM2MSTAT"));
        EXPECT_FALSE(is_call_up());
    });
}

TEST(AgentLoop, BootstrapsAgainAfterARestartWhenNoServerAnswers) {
    run([](Peer& server) {
        // One attempt for each server, so that the agent runs out of them within the ten minutes
        // below.
        testing_lwm2m::put_settings(kAgentBrn,
                                    "APN_CLASS=1\r\n[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=1\r\n");
        // What an earlier bootstrap left: the bootstrap server on port 5693 and the server it
        // gave, 101 on port 5683. A restart loads both and tries 101 first.
        put("lwm2m/BRN/BST/object_list", "0_0\r\n0_1\r\n1_1\r\n");
        put("lwm2m/BRN/BST/0_0", "0_0=coap://10.0.2.2:5693\r\n1_0=1\r\n2_0=3\r\n10_0=0\r\n");
        put("lwm2m/BRN/BST/0_1", "0_0=coap://10.0.2.2:5683\r\n1_0=0\r\n2_0=3\r\n10_0=101\r\n");
        put("lwm2m/BRN/BST/1_1", "0_0=101\r\n1_0=200\r\n7_0=U\r\n");
        start();
        server.is_silent = true;
        ask("#LWM2MENA=1");
        std::string requests;
        // Serves a minute at a time until the last request is one for a bootstrap; `requests`
        // holds that minute alone.
        for (int minute = 0; minute < 10 && !requests.ends_with("POST bs"); ++minute) {
            requests = server.serve(60);
        }
        EXPECT_TRUE(requests.ends_with("POST bs")) << requests;
        EXPECT_EQ(5693, server.last.port);
    });
}

// ---- Power saving

struct Wake {
    const char* name;
    const char* script;
    // Whether the module has been woken by its clock or has started in another way.
    bool is_by_clock;
    // `requests` is what the server hears in 20 s, and `file` what lwm2m_enabled holds afterwards,
    // "(none)" when it is gone.
    const char *requests, *file;
};
void PrintTo(const Wake& wake, std::ostream* out) { *out << wake.name; }
class AgentWake : public testing::TestWithParam<Wake> {};

TEST_P(AgentWake, GoesOnOnlyAfterTheClock) {
    run([](Peer& server) {
        script(GetParam().script);
        if (GetParam().is_by_clock) {
            const std::string folder = hw::flash_folder();
            // This mark has to be in flash before sys_m_init(), which comes after it.
            testing_host::write_file(folder + "/woken", "0");
            hw::flash_folder(folder);
        }
        sys_m_init();
        provision(kAgentBrn);
        // The host's last enable, as stored: APN class 1, acknowledge mode 1, and 9 and 7 s.
        // settings_before_sleep() reads it back.
        put("lwm2m_enabled", "1,1,9,7");
        start();
        EXPECT_EQ(GetParam().requests, server.serve(20));
        EXPECT_EQ(GetParam().file, content("lwm2m_enabled"));
        if (*GetParam().requests == '\0') return;
        // The class and the two times are those from the file, though no host has sent an enable
        // since the start.
        EXPECT_EQ("#LWM2MENA: 1,1,0,9,7,\"ACTIVE\"|OK", ask("#LWM2MENA?"));
    });
}
// Refusal and Late have a modem that fails a request or comes up at 8 s; the agent has to ask
// again rather than take that for a no. NoSaving drops the stored enable, while Otherwise keeps it
// for a later waking.
INSTANTIATE_TEST_SUITE_P(
    , AgentWake,
    testing::Values(Wake{"Clock", "set psm 1", true, "POST rd", "1,1,9,7"},
                    Wake{"Refusal", "set psm 1\nfail dms 96 3", true, "POST rd", "1,1,9,7"},
                    Wake{"Late", "set psm 1\ndown dms\nat 8 up dms", true, "POST rd", "1,1,9,7"},
                    Wake{"Otherwise", "set psm 1", false, "", "1,1,9,7"},
                    Wake{"NoSaving", "set psm 0", true, "", "(none)"}),
    testing::PrintToStringParamName());

TEST(AgentPowerSaving, AWakingLeavesTheHostsDisableAlone) {
    run([](Peer& server) {
        script("set psm 1");
        const std::string folder = hw::flash_folder();
        testing_host::write_file(folder + "/woken", "0");
        hw::flash_folder(folder);
        sys_m_init();
        provision(kAgentBrn);
        put("lwm2m_enabled", "1,0,5,5");
        // In a task of its own, so that the test can send its disable while the agents are still
        // starting.
        testing_agent::Task().run(lwm2m_m2m_main);
        script("fail dms 96 3");  // so that the agent asks again, after some seconds
        while (ask("#LWM2MENA=0", 100) == "3") continue;  // it takes no requests yet
        server.serve(10);
        // Takes away lines that came meanwhile, so that they do not mix with the next answer.
        unasked();
        // The stored enable must not undo the host's later word, whichever of them is handled
        // first.
        EXPECT_EQ("#LWM2MENA: 0|OK", ask("#LWM2MENA?"));
    });
}

// ---- Described objects

TEST(AgentObjects, AreThoseThatTheListNames) {
    run([](Peer& server) {
        // Writes a description of an object with a single instance and one resource, number 1,
        // that can be executed.
        const auto describe = [](const std::string& folder, const std::string& id,
                                 const std::string& version = "1.0") {
            put(folder + id + ".xml",
                "<LWM2M><Object "
                "ObjectType=\"MODefinition\"><Name>n</Name><Description1/><ObjectID>" +
                    id + "</ObjectID><ObjectURN/><LWM2MVersion>" + version +
                    "</LWM2MVersion><MultipleInstances>Single</MultipleInstances>"
                    "<Mandatory>Optional</Mandatory><Resources><Item ID=\"1\"><Name>r</Name>"
                    "<Operations>E</Operations><MultipleInstances>Single</MultipleInstances>"
                    "<Mandatory>Optional</Mandatory><Type/><RangeEnumeration/><Units/>"
                    "<Description/></Item></Resources><Description2/></Object></LWM2M>");
        };
        // The folder common to all agents has no list, so each description in it is tried, and the
        // file that is no XML must be passed over.
        describe("lwm2m/XML/", "9001");
        describe("lwm2m/XML/", "9004", "1.1");
        put("lwm2m/XML/readme", "no XML");
        describe("lwm2m/BRN/XML/", "9002");
        describe("lwm2m/BRN/XML/", "9003");
        // With a list, only the files it names are taken. A missing file, an empty line and blanks
        // around a name must not stop the reading; 9002 is there but not named.
        put("lwm2m/BRN/XML/white_listed", "missing.xml\r\n\r\n  9003.xml ");
        register_own_agent(server);
        EXPECT_EQ("OK", ask("#LWM2MNEWINST=0,9001,0"));
        // The description allows a single instance, so number 1 is refused.
        EXPECT_EQ("3", ask("#LWM2MNEWINST=0,9001,1"));
        EXPECT_EQ("3", ask("#LWM2MNEWINST=0,9002,0"));
        EXPECT_EQ("3", ask("#LWM2MNEWINST=0,9004,0")) << "this agent speaks LwM2M 1.0";
        EXPECT_EQ("OK", ask("#LWM2MNEWINST=0,9003,0"));
        EXPECT_EQ("OK", ask("#LWM2ME=0,9003,0,1,"));
        EXPECT_EQ("OK", ask("#LWM2MSET=0,3,0,9,0,55"));
        // Each value has a file named by its path. The number 55 is stored as four bytes, lowest
        // first: 37 00 00 00 in hexadecimal, and 37 is the character 7.
        EXPECT_EQ(std::string("7\0\0\0", 4), content("lwm2m/custom/3_0_9_0"));
    });
}

}  // namespace
