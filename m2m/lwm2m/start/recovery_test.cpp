// The agent's way back to a server, from all that a power cut, a full file system, a switch of
// servers or an outage can leave in its files; and its way out of outages of all kinds. For those
// SEED in the environment chooses other ones, and LONG_RUN asks for hours in place of minutes.
#include <filesystem>
#include <map>
#include <random>

#include "m2m/lwm2m/api/api.h"
#include "m2m/lwm2m/client/host.h"
#include "m2m/lwm2m/session/session.h"
#include "m2m/lwm2m/start/testing/testing.h"
#include "platform/dtls/testing.h"
#include "platform/flash/files.h"
#include "platform/flash/power_cut.h"

namespace {

using namespace lwm2m;
using namespace testing_start;
using testing_lwm2m::tlv_resource;

constexpr int kBootstrap = 5700, kManagement = 5683, kSecond = 5684;  // ports
constexpr double kHour = 3600;

double now() { return static_cast<double>(hw::clock_now()) / hw::kCountsPerSecond; }

std::string account(int port, bool is_bootstrap_server, int number) {
    return tlv_resource(0, "coap://10.0.2.2:" + std::to_string(port)) +
           tlv_resource(1, is_bootstrap_server) + tlv_resource(2, 3) + tlv_resource(9, "5551234") +
           tlv_resource(10, number);
}

// A bootstrap server and a management server.
class Servers {
  public:
    explicit Servers(Peer& peer) : peer_(peer) {}

    void serve(double seconds) {
        for (const double end = now() + seconds; now() < end;) {
            sleep_ms(250);
            while (!peer_.heard.empty()) take(peer_.take());
        }
    }
    // Until the count is above 0, but no longer.
    void serve_until(int Servers::*count, double seconds = kHour) {
        this->*count = 0;
        for (const double end = now() + seconds; now() < end && this->*count == 0;) serve(1);
    }

    // The agent's answer, as 204; -1 for none.
    int ask_agent(int port, coap_kit::Code code, const std::string& path,
                  const std::string& payload = "", int format = kTlv) {
        coap_kit::Message message{.code = code, .id = ++last_id_, .uri_path = path};
        if (!payload.empty()) {
            message.content_format = format;
            message.payload = testing_servers::bytes(payload);
        }
        answer_ = -1;
        awaited_ = message.id;
        peer_.send(testing_servers::encoded(message), port, agent_port_);
        for (int turn = 0; turn < 20 && answer_ < 0; ++turn) serve(0.25);
        return answer_;
    }
    int write_lifetime(int instance = 1) {
        return ask_agent(kManagement, coap_kit::kPut, "1/" + std::to_string(instance) + "/1", "600",
                         kPlainText);
    }

    void give_management_server(int instance = 1) {
        const std::string at = std::to_string(instance);
        EXPECT_EQ(204, ask_agent(kBootstrap, coap_kit::kPut, "0/" + at,
                                 account(kManagement, false, 101)));
        EXPECT_EQ(204, ask_agent(kBootstrap, coap_kit::kPut, "1/" + at,
                                 tlv_resource(0, 101) + tlv_resource(1, 300)));
    }
    void finish() { EXPECT_EQ(204, ask_agent(kBootstrap, coap_kit::kPost, "bs")); }

    std::function<void()> on_bootstrap = [this] {
        EXPECT_EQ(202, ask_agent(kBootstrap, coap_kit::kDelete, ""));
        give_management_server();
        finish();
    };
    bool is_management_silent = false, is_bootstrap_silent = false;
    int registrations = 0, bootstraps = 0;
    int registered_at = 0;  // the port
    std::string told;       // with the agent's last answer

  private:
    void take(const testing_servers::Datagram& datagram) {
        const coap_kit::Message message = datagram.message();
        if (!message.is_request()) {
            if (message.id == awaited_) answer_ = message.code / 32 * 100 + message.code % 32;
            told = datagram.payload();
            return;
        }
        agent_port_ = datagram.from_port;
        const std::string path = datagram.path();
        if (path == "bs") {
            ++bootstraps;
            if (is_bootstrap_silent) return;
            peer_.answer(datagram, 204);
            on_bootstrap();
        } else if (!is_management_silent) {
            registrations += path == "rd";
            if (path == "rd") registered_at = datagram.port;
            peer_.answer(datagram, message.code == coap_kit::kDelete ? 202
                                   : path == "rd"                    ? 201
                                                                     : 204);
        }
    }

    Peer& peer_;
    std::uint16_t last_id_ = 0x100;
    int agent_port_ = kFirstCoapPort, awaited_ = 0, answer_ = -1;
};

// At first it knows only its bootstrap server.
class Agent {
  public:
    explicit Agent(int attempts = 1) {
        testing_start::start();  // the services, and no agent yet
        register_coap_transport();
        register_server_steps();
        register_state_machine();
        testing_lwm2m::put_settings(
            kAgentBrn,
            "OPERATOR=CUSTOM\r\nAPN_CLASS=1\r\nEP_NAME=module\r\nEP_ID=1\r\n"
            "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=" +
                std::to_string(attempts) + "\r\n");
        testing_lwm2m::put_default(kAgentBrn, "0_0",
                                   "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
    }
    void start() {
        lwm2m_m2m_create_agent_task("lwm2m/BRN/lwm2m_BRN.ini", "BRN", &task_);
        sleep_ms(500);
    }
    void stop() const { EXPECT_EQ(0, lwm2m_m2m_stop_agent_task(task_)); }
    void restart() {
        stop();
        start();
    }

  private:
    Task task_ = nullptr;
};

void in_task(const std::function<void()>& body) { testing_agent::Task().run(body); }

// The management server moves, and only the bootstrap server knows.
void lose_management_server(Agent& agent, Servers& servers) {
    servers.serve(30);
    EXPECT_EQ(1, servers.registrations);
    servers.is_management_silent = true;
    const auto usual = std::exchange(servers.on_bootstrap, [] {});
    agent.restart();
    servers.serve_until(&Servers::bootstraps);
    EXPECT_GT(servers.bootstraps, 0);
    servers.is_management_silent = false;
    servers.on_bootstrap = usual;
}

struct State {
    const char* name;
    void (*leave)(Agent& agent, Servers& servers);
    int port = kManagement;  // where the agent registers in the end
};
void PrintTo(const State& state, std::ostream* out) { *out << state.name; }

const State kStates[] = {
    {"SwitchAndWrite",
     [](Agent& agent, Servers& servers) {
         agent.start();
         servers.serve(30);
         EXPECT_EQ("OK", ask("#LWM2MSTS=0,999,\"coap://10.0.2.2:5700\",1"));
         EXPECT_EQ(204, servers.write_lifetime());
         servers.bootstraps = 0;
         agent.restart();
         servers.serve(60);
         EXPECT_EQ(1, servers.bootstraps) << "the switch holds";
     }},
    {"SwitchOfInstance2",
     [](Agent& agent, Servers& servers) {
         put("lwm2m/BRN/DEF/object_list", "0_2\r\n1_2\r\n");
         put("lwm2m/BRN/DEF/0_2", "0_0=coap://10.0.2.2:5683\r\n1_0=0\r\n2_0=3\r\n10_0=101\r\n");
         put("lwm2m/BRN/DEF/1_2", "0_0=101\r\n1_0=200\r\n7_0=U\r\n");
         agent.start();
         servers.serve(10);
         EXPECT_EQ(kManagement, servers.registered_at);
         EXPECT_EQ("OK", ask("#LWM2MSTS=0,999,\"coap://10.0.2.2:5684\",0"));
     },
     kSecond},
    {"OutageAndWrite",
     [](Agent& agent, Servers& servers) {
         agent.start();
         servers.serve(30);
         servers.is_management_silent = servers.is_bootstrap_silent = true;
         servers.serve_until(&Servers::bootstraps);
         servers.serve(600);
         EXPECT_EQ("(none)", content("lwm2m/BRN/BST/object_list"));
         servers.is_management_silent = servers.is_bootstrap_silent = false;
         servers.serve_until(&Servers::registrations);
         EXPECT_EQ(204, servers.write_lifetime());
     }},
    {"ManagementServerAsInstance2",
     [](Agent& agent, Servers& servers) {
         servers.on_bootstrap = [&] { servers.give_management_server(2), servers.finish(); };
         agent.start();
         lose_management_server(agent, servers);
     }},
    {"ManagementServerAsInstance0",  // which is the bootstrap server's at first
     [](Agent& agent, Servers& servers) {
         servers.on_bootstrap = [&] {
             EXPECT_EQ(202, servers.ask_agent(kBootstrap, coap_kit::kDelete, "0"));
             servers.give_management_server(0), servers.finish();
         };
         agent.start();
         lose_management_server(agent, servers);
     }},
    {"BootstrapAccountWithANumber",
     [](Agent& agent, Servers& servers) {
         servers.on_bootstrap = [&] {
             EXPECT_EQ(204, servers.ask_agent(kBootstrap, coap_kit::kPut, "0/0",
                                              account(kBootstrap, true, 111)));
             servers.give_management_server(), servers.finish();
         };
         agent.start();
         lose_management_server(agent, servers);
     }},
    {"FullFlashAtTheFinish",
     [](Agent& agent, Servers& servers) {
         int files = 0;
         const auto name = [](int file) { return "fill" + std::to_string(file); };
         const auto usual = std::exchange(servers.on_bootstrap, [&] {
             servers.give_management_server();
             in_task([&] {
                 for (const int size : {200'000, 20'000, 1}) {
                     const std::string data(size, 'x');
                     while (replace_file(name(files).c_str(), data.data(), size)) ++files;
                 }
             });
             servers.finish();
         });
         agent.start();
         servers.serve(60);
         EXPECT_EQ(1, servers.registrations) << "memory has the account";
         EXPECT_EQ(500, servers.write_lifetime()) << "it could not be kept";
         in_task([&] {
             while (files-- > 0) brant_lwm2m_utils_files_removeFileFromEfs(name(files).c_str());
         });
         EXPECT_EQ(204, servers.write_lifetime());
         servers.on_bootstrap = usual;
     }},
};

class Recovery : public testing::TestWithParam<State> {};

TEST_P(Recovery, FindsAServerAfterARestart) {
    flash::file_capacity(2 << 20);
    run([](Peer& peer) {
        Servers servers(peer);
        Agent agent;
        GetParam().leave(agent, servers);
        agent.restart();
        servers.serve_until(&Servers::registrations);
        EXPECT_EQ(1, servers.registrations) << servers.bootstraps << " bootstraps";
        EXPECT_EQ(GetParam().port, servers.registered_at);
    });
}
INSTANTIATE_TEST_SUITE_P(, Recovery, testing::ValuesIn(kStates), testing::PrintToStringParamName());

// The agent's files as a power cut before each write would leave them.
using Files = std::map<std::string, std::string>;
std::vector<Files> g_cuts;

void note_files(std::size_t) {
    namespace fs = std::filesystem;
    const fs::path root = fs::path(hw::flash_folder()) / "files";
    Files files;
    for (const auto& entry : fs::recursive_directory_iterator(root / "lwm2m/BRN")) {
        if (entry.is_directory()) continue;
        files[fs::relative(entry.path(), root)] = testing_host::read_file(entry.path());
    }
    if (g_cuts.empty() || g_cuts.back() != files) g_cuts.push_back(files);
}

void restore(const Files& files) {
    in_task([] {
        for (const char* tree : {"DEF", "BST", "CUR", "BST.tmp", "CUR.tmp", "BST.old", "CUR.old"}) {
            const std::string path = std::string("lwm2m/BRN/") + tree;
            brant_lwm2m_utils_files_removeDirFromEfs(path.c_str());
        }
    });
    for (const auto& [name, text] : files) put(name, text);
}

// An agent that has ended keeps its socket, so a process has room for a few only.
constexpr int kProcesses = 6;
class Cuts : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(EverySixth, Cuts, testing::Range(0, kProcesses));

// A first bootstrap, an outage in which another one fails, and a server's write.
TEST_P(Cuts, LeaveAWayToAServer) {
    run([](Peer& peer) {
        Servers servers(peer);
        Agent agent;
        flash::watch_writes(note_files);
        agent.start();
        servers.serve(30);
        servers.is_management_silent = servers.is_bootstrap_silent = true;
        servers.serve_until(&Servers::bootstraps);
        servers.serve(600);
        servers.is_management_silent = servers.is_bootstrap_silent = false;
        servers.serve_until(&Servers::registrations);
        EXPECT_EQ(204, servers.write_lifetime());
        flash::watch_writes([](std::size_t) {});
        agent.stop();

        const int cuts = static_cast<int>(g_cuts.size());
        EXPECT_GT(cuts, 20);
        for (int cut = GetParam(); cut < cuts; cut += kProcesses) {
            restore(g_cuts[cut]);
            agent.start();
            servers.serve_until(&Servers::registrations);
            EXPECT_EQ(1, servers.registrations) << "after cut " << cut << " of " << cuts;
            agent.stop();
        }
    });
}

// Loading one value may write the files of others.
TEST(Restart, KeepsAllValuesWhereverItIsCut) {
    run([](Peer& peer) {
        Servers servers(peer);
        Agent agent;
        agent.start();
        servers.serve(30);
        EXPECT_EQ(204, servers.write_lifetime());
        in_task([] {
            const ResourcePath application_data{33205, 0, 0, 0};
            EXPECT_EQ(0, brant_lwm2m_set_custom(&application_data, "data", 4));
        });
        agent.restart();
        servers.serve(30);
        agent.stop();
        note_files(0);
        flash::watch_writes(note_files);
        agent.start();
        servers.serve(30);
        flash::watch_writes([](std::size_t) {});
        const Files before = g_cuts.front();
        EXPECT_TRUE(before.contains("lwm2m/BRN/custom/33205_0_0_0"));
        for (const Files& cut : g_cuts) {
            for (const auto& [name, text] : before) {
                EXPECT_EQ(text, cut.contains(name) ? cut.at(name) : "(none)") << name;
            }
        }
    });
}

// Each time it sleeps again before the second attempt.
TEST(Restart, LeadsToTheBootstrapServerWhenSeveralInARowFindNoOther) {
    run([](Peer& peer) {
        Servers servers(peer);
        Agent agent(2);
        agent.start();
        const auto bootstraps_at_start = [&](bool is_silent) {
            servers.is_management_silent = is_silent;
            servers.bootstraps = 0;
            agent.restart();
            servers.serve(55);
            return servers.bootstraps;
        };
        servers.serve(30);
        EXPECT_EQ(0, bootstraps_at_start(true));
        EXPECT_EQ(0, bootstraps_at_start(false)) << "which ends the row";
        EXPECT_EQ(0, bootstraps_at_start(true));
        EXPECT_EQ(1, bootstraps_at_start(true));
        EXPECT_EQ(0, bootstraps_at_start(true)) << "the new account has its own row";
        servers.is_bootstrap_silent = true;
        EXPECT_LT(0, bootstraps_at_start(true)) << "which nobody answers";
        servers.serve(240);
        EXPECT_NE("(none)", content("lwm2m/BRN/BST/object_list")) << "its attempts are not over";
    });
}

// ---- The host allows each session, and one ends before the agent has sent what it rang for

std::string serve_and_allow(Peer& server, int seconds) {
    std::string requests;
    for (int turn = 0; turn < seconds / 5; ++turn) {
        requests += server.serve(4);
        ask("#LWM2MACK=1", 1000);  // refused while it has not rung
    }
    return requests;
}

void enable_asking_agent(const char* default_account) {
    provision(kAgentBrn);
    if (default_account != nullptr) testing_lwm2m::put_default(kAgentBrn, "0_0", default_account);
    testing_start::start();
    EXPECT_EQ("OK", ask("#LWM2MENA=1,1,1"));
}

TEST(Asking, RingsAgainWhenTheNetworkWentBeforeTheAnswer) {
    run([](Peer& server) {
        enable_asking_agent(nullptr);
        EXPECT_EQ("POST rd", serve_and_allow(server, 30));
        EXPECT_EQ("", server.serve(180));  // it has rung for the update
        script("net none");
        server.serve(10);
        EXPECT_EQ("", serve_and_allow(server, 60));
        script("net home");
        EXPECT_EQ("POST rd/5a", serve_and_allow(server, 60));
        // It has another address now, so that was told without waiting for the next update.
        script("net none");
        EXPECT_EQ("", serve_and_allow(server, 30));
        script("net home");
        EXPECT_EQ("POST rd/5a", serve_and_allow(server, 60));
    });
}

TEST(Asking, EndsTheSessionWhenItsServerHasAnsweredOrIsGivenUp) {
    run([](Peer& server) {
        enable_asking_agent(nullptr);
        server.is_silent = true;
        ask("#LWM2MACK=1");
        server.serve(20);
        EXPECT_EQ("#LWM2MGETSTAT: 1,\"ACTIVE\"|OK", ask("#LWM2MSTAT"));
        server.serve(25);
        EXPECT_EQ("#LWM2MGETSTAT: 1,\"IDLE\"|OK", ask("#LWM2MSTAT"));
    });
}

TEST(Asking, UpdatesByTheLifetimeAlsoWithALongLead) {
    run([](Peer& server) {
        provision(kAgentBrn);
        testing_lwm2m::put_default(kAgentBrn, "1_1", "0_0=101\r\n1_0=60\r\n7_0=U\r\n");
        testing_start::start();
        EXPECT_EQ("OK", ask("#LWM2MENA=1,1,1,60,5"));
        EXPECT_EQ("POST rdPOST rd/5aPOST rd/5aPOST rd/5a", serve_and_allow(server, 60));
    });
}

TEST(Asking, RingsForEachBootstrap) {
    run([](Peer& server) {
        enable_asking_agent("0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
        server.is_silent = true;
        EXPECT_NE("", serve_and_allow(server, 60));
        EXPECT_EQ("", serve_and_allow(server, 60));
        server.is_silent = false;
        EXPECT_EQ("POST bs", serve_and_allow(server, 180));
    });
}

// The module maker's, which knows only its bootstrap server.
void enable_new_agent(int attempts) {
    provision(kAgentBrn, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=" + std::to_string(attempts) + "\r\n");
    testing_lwm2m::put_default(kAgentBrn, "0_0", "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
    testing_start::start();
    ask("#LWM2MENA=1");
}

// The last bootstrap before it gives up succeeds, as the others did.
TEST(Exit, LeavesTheAgentToBeEnabledAgain) {
    run([](Peer& peer) {
        Servers servers(peer);
        servers.is_management_silent = true;
        enable_new_agent(1);
        while (unasked().find("FORCE_EXIT") == std::string::npos && now() < kHour) servers.serve(5);
        EXPECT_EQ(3, servers.bootstraps);
        servers.serve(60);
        EXPECT_EQ("#LWM2MGETSTAT: 0,\"DIS\"|OK", ask("#LWM2MSTAT"));
        servers.is_management_silent = false;
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        servers.serve(60);
        EXPECT_EQ(1, servers.registrations);
    });
}

// Both servers were silent, and one is gone for good.
class Remaining : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(IsBootstrapServer, Remaining, testing::Bool());

TEST_P(Remaining, IsFoundWhenTheAgentIsEnabledAgain) {
    run([](Peer& peer) {
        Servers servers(peer);
        enable_new_agent(4);
        servers.serve(60);
        EXPECT_EQ(204, servers.write_lifetime());
        servers.is_management_silent = servers.is_bootstrap_silent = true;
        while (unasked().find("FORCE_EXIT") == std::string::npos && now() < 3 * kHour)
            servers.serve(5);
        servers.serve(60);
        (GetParam() ? servers.is_bootstrap_silent : servers.is_management_silent) = false;
        const auto count = GetParam() ? &Servers::bootstraps : &Servers::registrations;
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        servers.serve_until(count, 300);
        EXPECT_EQ(1, servers.*count);
        servers.serve(10);
        EXPECT_EQ(204, servers.write_lifetime());
    });
}

// Three attempts, and three more, which take it longer.
TEST(NewAgent, OutlastsAShortOutageWithoutAnotherBootstrap) {
    run([](Peer& peer) {
        Servers servers(peer);
        enable_new_agent(3);
        servers.serve(60);
        EXPECT_EQ(204, servers.write_lifetime());
        servers.is_management_silent = true;
        servers.serve_until(&Servers::bootstraps, 1500);
        EXPECT_EQ(0, servers.bootstraps);
    });
}

TEST(Exit, IsToldWhenTheAgentCanBeEnabledAgain) {
    run([](Peer& peer) {
        Servers servers(peer);
        servers.is_management_silent = true;
        provision(kAgentBrn, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=1\r\n");
        testing_start::start();
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        while (unasked().find("FORCE_EXIT") == std::string::npos && now() < kHour) servers.serve(1);
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
    });
}

// An operator's agent, which nobody could enable again. It knows only its bootstrap server.
void start_operators_agent() {
    script("set nv 50107 544D4F00");
    testing_lwm2m::put_settings(kAgentTmo,
                                "APN_CLASS=1\r\n[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=1\r\n");
    testing_lwm2m::put_default(kAgentTmo, "0_0", "0_0=coap://10.0.2.2:5700\r\n1_0=1\r\n2_0=3\r\n");
    testing_start::start();
}

// The accounts that it gave serve all the same.
TEST(UnfinishedBootstrap, LeavesTheModulesOwnObjectsWithTheirValues) {
    run([](Peer& peer) {
        Servers servers(peer);
        start_operators_agent();
        servers.serve(60);
        EXPECT_EQ(204,
                  servers.ask_agent(kManagement, coap_kit::kPut, "11/3/0", "mine", kPlainText));
        servers.is_management_silent = true;
        servers.on_bootstrap = [&] {
            EXPECT_EQ(202, servers.ask_agent(kBootstrap, coap_kit::kDelete, ""));
            servers.give_management_server();
            servers.is_management_silent = false;
        };
        servers.serve_until(&Servers::bootstraps);
        servers.serve_until(&Servers::registrations);
        EXPECT_EQ(205, servers.ask_agent(kManagement, coap_kit::kGet, "6/0"));
        EXPECT_EQ(205, servers.ask_agent(kManagement, coap_kit::kGet, "11/3/0"));
        EXPECT_TRUE(servers.told.ends_with("mine"));
    });
}

class Rest : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(IsBootstrapped, Rest, testing::Bool());

TEST_P(Rest, EndsWithAnHourOrAMessage) {
    run([](Peer& peer) {
        Servers servers(peer);
        const auto be_silent = [&](bool is_silent) {
            servers.is_bootstrap_silent = servers.is_management_silent = is_silent;
        };
        const auto registers_within = [&](double seconds) {
            be_silent(false);
            servers.serve_until(&Servers::registrations, seconds);
            servers.serve(10);
            EXPECT_TRUE(is_call_up());
            return servers.registrations == 1;
        };
        be_silent(!GetParam());
        start_operators_agent();
        servers.serve(60);
        EXPECT_EQ(GetParam(), servers.registrations);

        const auto rest = [&] {
            be_silent(true);
            for (const bool is_up : {true, false}) {
                while (is_call_up() != is_up && now() < 100 * kHour) servers.serve(30);
            }
            servers.bootstraps = 0;
            servers.serve(3400);
            EXPECT_EQ(0, servers.bootstraps);
            EXPECT_FALSE(is_call_up());
            EXPECT_EQ("#LWM2MR: 100|OK", ask("#LWM2MR=3,3,0,9,", 520));
            return testing_pdp::heaps_used();
        };
        rest();
        EXPECT_TRUE(registers_within(0.7 * kHour));
        const auto used = rest();
        EXPECT_EQ(used, rest());
        script("push 5551234 010603c4af9a40021237b13101310138");
        EXPECT_TRUE(registers_within(40));
    });
}

TEST_P(Rest, BeginsWhenTheThirdBootstrapLeadsToNoServerEither) {
    run([](Peer& peer) {
        Servers servers(peer);
        const auto give_accounts = servers.on_bootstrap;
        if (!GetParam()) servers.on_bootstrap = [&] { servers.finish(); };
        servers.is_management_silent = true;
        start_operators_agent();
        servers.serve(3600);
        EXPECT_EQ(3, servers.bootstraps);
        EXPECT_FALSE(is_call_up());

        for (int bootstrap = 0; bootstrap < 2; ++bootstrap) {
            servers.serve_until(&Servers::bootstraps, 1.5 * kHour);
        }
        servers.on_bootstrap = give_accounts;
        servers.is_management_silent = false;
        servers.serve_until(&Servers::registrations, 240);
        EXPECT_EQ(1, servers.registrations);
    });
}

// ---- What a server observes, whatever happens to it or to the network

struct Kind {
    const char* name;
    AgentId agent;
    const char* enable;  // the host's command; null: the agent runs by itself
    bool is_secure;
};
void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }

// It observes the battery's level, and the host answers each ring of the agent.
class Observer {
  public:
    Observer(Peer& network, bool is_secure, unsigned seed)
        : network_(network), port_(is_secure ? 5684 : 5683), random_(seed) {
        in_task([] {
            static m2mb_lwm2m_handle* host;
            m2mb_lwm2m_init(
                &host,
                [](m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void*, void*) {
                    has_rung_ |= event == M2MB_LWM2M_RING_IND;
                },
                nullptr);
        });
    }

    void serve(int seconds) {
        for (int turn = 0; turn < 2 * seconds; ++turn) {
            sleep_ms(500);
            for (const auto& datagram : std::exchange(network_.heard, {})) {
                agent_port_ = datagram.from_port;
                if (is_silent || is_lost()) continue;
                if (port_ == 5683) {
                    take(datagram);
                    continue;
                }
                end_->context.handle(testing_servers::bytes(datagram.data));
                for (const std::string& data : std::exchange(end_->read, {})) take({.data = data});
                send_records();
            }
            if (std::exchange(has_rung_, false)) ask("#LWM2MACK=1");
        }
    }
    // Answers the seconds that it took.
    int serve_until_told(int level, int limit) {
        int seconds = 0;
        for (; told != level && seconds < limit; ++seconds) serve(1);
        return seconds;
    }
    // Without its sessions.
    void restart(const char* known_identity = "me") {
        end_ = std::make_unique<testing_dtls::End>(known_identity);
    }

    bool is_silent = false, refuses = false;
    unsigned lost_percent = 0;
    int told = -1, notifications = 0;

  private:
    bool is_lost() { return random_() % 100 < lost_percent; }

    void send_records() {
        for (const std::string& record : std::exchange(end_->sent, {})) {
            if (!is_lost()) network_.send(record, port_, agent_port_);
        }
    }
    void send(const coap_kit::Message& message) {
        const std::string data = testing_servers::encoded(message);
        if (port_ != 5683) {
            end_->context.write(testing_servers::bytes(data));
            send_records();
        } else if (!is_lost()) {
            network_.send(data, port_, agent_port_);
        }
    }

    void take(const testing_servers::Datagram& datagram) {
        const coap_kit::Message& message = datagram.message();
        if (message.is_request()) return serve_request(message, datagram.path() == "rd");
        if (refuses) return;
        if (message.code == 69) told = std::stoi(datagram.payload());
        if (message.type != coap_kit::kConfirmable) return;
        ++notifications;
        send({.type = coap_kit::kAcknowledgement, .id = message.id});
    }
    void serve_request(const coap_kit::Message& request, bool is_new) {
        send({.type = coap_kit::kAcknowledgement,
              .code = std::uint8_t(refuses  ? 163
                                   : is_new ? 65
                                            : 68),
              .id = request.id,
              .token = request.token,
              .location_path = is_new && !refuses ? "rd/5a" : ""});
        if (refuses || !is_new) return;
        send({.code = coap_kit::kPut,
              .id = ++last_id_,
              .uri_path = "3/0/9",
              .uri_query = "pmin=60&pmax=600"});
        send({.code = coap_kit::kGet,
              .id = ++last_id_,
              .token = coap_kit::Token(testing_servers::bytes("tk")),
              .uri_path = "3/0/9",
              .observe = 0,
              .accept = kPlainText});
    }

    static inline bool has_rung_ = false;
    Peer& network_;
    const int port_;
    std::minstd_rand random_;
    std::unique_ptr<testing_dtls::End> end_ = std::make_unique<testing_dtls::End>();
    int agent_port_ = 0;
    std::uint16_t last_id_ = 0x100;
};

void start_with(const Kind& kind) {
    provision(kind.agent, kind.is_secure ? "EP_ID_NAME=1\r\nIDENTITY=me\r\n" : "");
    testing_lwm2m::put_default(kind.agent, "0_1",
                               kind.is_secure ? "0_0=coaps://10.0.2.2\r\n1_0=0\r\n2_0=0\r\n3_0=me"
                                                "\r\n5_0=736563726574\r\n10_0=101\r\n"
                                              : "0_0=coap://10.0.2.2\r\n1_0=0\r\n2_0=3\r\n"
                                                "10_0=101\r\n");
    testing_lwm2m::put_default(kind.agent, "1_1", "0_0=101\r\n1_0=86400\r\n7_0=U\r\n");
    script("set nv 50107 41545458");
    put("att_ag_flag", "");
    testing_start::start();
}

void set_level(int level) {
    in_task([=] {
        const ResourcePath path{3, 0, 9, 0};
        EXPECT_EQ(0, brant_lwm2m_set_custom(&path, &level, sizeof level));
    });
}

struct Mishap {
    const char* name;
    void (*begin)(Observer& server);
    void (*end)(Observer& server);
};
const Mishap kMishaps[] = {
    {"no network", [](Observer&) { script("net none"); }, [](Observer&) { script("net home"); }},
    {"a silent server", [](Observer& server) { server.is_silent = true; },
     [](Observer& server) { server.is_silent = false; }},
    {"a server that refuses all",
     [](Observer& server) { server.restart("nobody"), server.refuses = true; },
     [](Observer& server) { server.restart(), server.refuses = false; }},
    {"a lossy network", [](Observer& server) { server.lost_percent = 40; },
     [](Observer& server) { server.lost_percent = 0; }},
};

class Outages : public testing::TestWithParam<Kind> {};

TEST_P(Outages, LeaveWhatIsObservedToBeTold) {
    run([](Peer& peer) {
        const char* chosen = std::getenv("SEED");
        const unsigned seed = chosen != nullptr ? std::atoi(chosen) : 199;
        const int longest = std::getenv("LONG_RUN") != nullptr ? 180 : 16;
        std::minstd_rand random(seed);
        std::vector<Mishap> mishaps(std::begin(kMishaps), std::end(kMishaps));
        std::ranges::shuffle(mishaps, random);
        Observer server(peer, GetParam().is_secure, seed);
        int level = 50;
        start_with(GetParam());
        if (GetParam().enable != nullptr) ask(GetParam().enable);
        set_level(level);
        ASSERT_GT(60, server.serve_until_told(level, 60));
        for (const Mishap& mishap : mishaps) {
            const int minutes = 1 + random() % longest;
            SCOPED_TRACE(std::to_string(minutes) + " minutes of " + mishap.name);
            mishap.begin(server);
            server.serve(30 * minutes);
            set_level(++level);
            server.serve(30 * minutes);
            mishap.end(server);
            const int seconds = server.serve_until_told(level, 7200);
            EXPECT_GT(1200, seconds);

            server.notifications = 0;
            server.serve(620 + random() % 60);
            EXPECT_GE(server.notifications, 1) << "without a change";
            for (int change = 0; change < 2; ++change) {
                set_level(++level);
                EXPECT_GT(70, server.serve_until_told(level, 3600)) << "a change";
                server.serve(random() % 40);
            }
        }
    });
}
INSTANTIATE_TEST_SUITE_P(, Outages,
                         testing::Values(Kind{"Own", kAgentBrn, "#LWM2MENA=1", false},
                                         Kind{"Asking", kAgentBrn, "#LWM2MENA=1,1,1,30,5", false},
                                         Kind{"Operators", kAgentAtt, nullptr, false},
                                         Kind{"OperatorsSecure", kAgentAtt, nullptr, true}),
                         testing::PrintToStringParamName());

}  // namespace
