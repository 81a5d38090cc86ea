/*
 * Runs the agent against a DTLS server end in virtual time and checks which sessions it keeps,
 * renews or refuses. Secure carries datagrams both ways: what the server end has sent goes into
 * the network, the agent runs, and what it sent goes to the server end or, for another port, into
 * elsewhere. Messages that reach the server end through the session gather in server->read, from
 * where answer takes the id and token it needs. A test calls provision before it makes a Secure,
 * since the agent starts with it.
 */
#include "m2m/lwm2m/server/testing/testing.h"
#include "platform/dtls/testing.h"

namespace {

using namespace lwm2m;
using namespace testing_servers;
using testing_bytes::from_hex;
using namespace std::string_literals;

constexpr int kSecurePort = 5684;

// Server 101 behind DTLS, in virtual time. Like most libraries it is deaf to a handshake from the
// port of a session that has not been closed.
struct Secure {
    explicit Secure(testing_lwm2m::Options options = {}) : agent(options) {}

    // Two turns for a second. Both queues are emptied by exchange before they are walked, so what
    // is added meanwhile waits for the next turn instead of disturbing the loop.
    void run_for(int seconds) {
        for (int turn = 0; turn < 2 * seconds; ++turn) {
            for (const std::string& datagram : std::exchange(server->sent, {})) {
                network.send(datagram, kSecurePort);
            }
            agent.run_for(1);
            for (const Datagram& datagram : std::exchange(network.heard, {})) {
                // Counts datagrams from the agent, to whatever port; those from the server still
                // arrive.
                if (lost > 0 && lost-- > 0) continue;
                if (datagram.port != kSecurePort) {
                    // Once connected, the server end is given only protected records, which makes
                    // it deaf to a new handshake until the session ends.
                    elsewhere.push_back(datagram);
                } else if (server->context.state() != dtls::kConnected || !is_plain(datagram)) {
                    server->context.handle(bytes(datagram.data));
                }
            }
        }
    }
    // Bytes 3 and 4 of a DTLS record are its epoch, which is 0 before the keys are in use. The
    // suffix s is needed: without it the literal would end at its first zero and compare as empty.
    static bool is_plain(const Datagram& record) { return record.data.substr(3, 2) == "\0\0"s; }
    Datagram accept_registration(int seconds) {
        run_for(seconds);
        return server->read.empty() ? Datagram{} : answer(65, "rd/5a");
    }
    // To the agent's last request.
    Datagram answer(std::uint8_t code, std::string_view location = {}) {
        const Datagram request{.data = server->read.back()};
        server->context.write(bytes(encoded({.type = coap_kit::kAcknowledgement,
                                             .code = code,
                                             .id = request.message().id,
                                             .token = request.message().token,
                                             .location_path = location})));
        run_for(2);
        return request;
    }
    // The whole queue is compared, so anything else the agent sends meanwhile makes this false
    // too.
    bool answers_ping() {
        server->read.clear();
        server->context.write(bytes(from_hex("40 00 1234")));
        run_for(2);
        return server->read == std::deque{from_hex("70 00 1234")};
    }

    // Declared before the agent, so it exists before the agent does and outlives it.
    Network network;
    Agent agent;
    std::unique_ptr<testing_dtls::End> server = std::make_unique<testing_dtls::End>();
    std::vector<Datagram> elsewhere;
    int lost = 0;
};

void provision(const std::string& dtls_enabled) {
    testing_lwm2m::provision(kAgentAtt);
    testing_lwm2m::put(testing_lwm2m::ini_path_of(kAgentAtt),
                       "[GENERAL]\r\nAGENT_ID=2\r\nOPERATOR=ATT\r\nDTLS_ENABLED=" + dtls_enabled);
    testing_lwm2m::put_default(
        kAgentAtt, "0_1",
        "0_0=coaps://10.0.2.2\r\n1_0=0\r\n2_0=0\r\n3_0=me\r\n5_0=736563726574\r\n10_0=101\r\n");
}

TEST(AgentDtls, ASessionOutlastsStrangersAndForgeriesButNotARestartOfItsServer) {
    run([] {
        provision("1");
        Secure one;
        for (int stranger = 0; stranger < 9; ++stranger) {
            testing_dtls::End end;
            end.context.connect();
            one.network.send(end.sent.front(), 7000 + stranger);
        }
        // With the core stopped, a datagram elsewhere would be an answer to one of the strangers.
        one.agent.core()->status = kStopped;
        one.run_for(6);
        EXPECT_TRUE(one.elsewhere.empty());

        one.agent.core()->status = kNotBootstrapped;
        one.lost = 1;
        one.accept_registration(14);
        ASSERT_TRUE(one.agent.is_registered());
        // Neither comes from the session, though both have the server's port: a made-up record and
        // a message in the clear. The ping below goes through the session, which must have
        // survived them.
        one.network.send(from_hex("15 fefd 0001 000000000009 0002 0228"), kSecurePort);
        one.network.send(from_hex("40 00 1234"), kSecurePort);
        one.run_for(2);
        EXPECT_TRUE(one.answers_ping());

        // The new end knows no session and opens one itself, which the agent has to accept in
        // place of the old.
        one.server = std::make_unique<testing_dtls::End>();
        one.server->context.connect();
        one.run_for(6);
        EXPECT_TRUE(one.answers_ping());
    });
}

TEST(AgentDtls, EachServerKeepsItsOwnSchemeWhateverTheSetting) {
    run([] {
        for (const char* setting : {"0", "1"}) {
            SCOPED_TRACE(setting);
            provision(setting);
            testing_lwm2m::put_server(kAgentAtt, 2, 102, kServerPort);
            Secure one;
            one.network.send(from_hex("40 00 1234"), kSecurePort);
            one.agent.core()->status = kStopped;
            // The agent runs by itself here, not through Secure, so that heard is not emptied
            // before the check.
            one.agent.run_for(2000);
            EXPECT_TRUE(one.network.heard.empty()) << "no answer in the clear";

            one.agent.core()->status = kNotBootstrapped;
            one.run_for(2);
            // Server 102 is on another port and without DTLS, so its registration is found
            // elsewhere and answered in the clear.
            one.network.answer(one.elsewhere.at(0), 201);
            one.accept_registration(8);
            EXPECT_TRUE(one.agent.is_registered());
            one.network.send(from_hex("40 00 1234"));
            one.run_for(2);
            EXPECT_EQ("70001234", one.elsewhere.back().hex());
        }
    });
}

TEST(AgentDtls, EveryRegisterHasANewHandshakeAndRoomForAllLinks) {
    run([] {
        provision("1");
        Secure one({.define = [](TarnStaticClient* client) {
            TarnStaticClient_AddObject(client, 3300, "Many", 0, 100);
            for (int id = 0; id < 100; ++id) TarnStaticClient_AddInstance(client, 3300, id);
        }});
        EXPECT_GT(one.accept_registration(8).payload().size(), 1010u);
        one.agent.server().state = Lwm2mRegistrationState::kRegister;
        one.accept_registration(8);
        EXPECT_TRUE(one.agent.is_registered());
        EXPECT_EQ(2, one.server->connections);
    });
}

TEST(SecureAgent, AServerThatHasLostItsSessionsGetsANewOne) {
    run([] {
        provision("1");
        Secure one;
        one.accept_registration(14);
        ASSERT_TRUE(one.agent.is_registered());
        // Far longer than the test, so that the unanswered notification, and not a regular update,
        // has to reveal the loss.
        one.agent.server().lifetime = 86400;
        one.server->context.write(bytes(encoded(
            {.code = coap_kit::kGet, .id = 1000, .uri_path = "1/1/5", .observe = 0, .accept = 0})));
        one.run_for(3);
        one.server = std::make_unique<testing_dtls::End>();
        TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 7);
        one.run_for(60);
        EXPECT_NE(0, one.server->connections);
    });
}

// The word that the old session ends is lost with all the others.
TEST(SecureAgent, AServerThatStillHasTheSessionIsReachedAfterAnOutage) {
    run([] {
        provision("1");
        Secure one;
        one.accept_registration(14);
        ASSERT_TRUE(one.agent.is_registered());
        one.agent.server().is_update_required = true;
        // Enough to lose whatever the agent sends in these 100 s. As long as the server end stays
        // connected, it takes only records of the old session afterwards.
        one.lost = INT_MAX;
        one.run_for(100);
        one.lost = 0;
        one.server->read.clear();
        one.run_for(40);
        EXPECT_FALSE(one.server->read.empty());
    });
}

TEST(SecureAgent, AServerThatStillHasTheSessionIsReachedAfterARestart) {
    run([] {
        provision("1");
        std::unique_ptr<testing_dtls::End> server;
        {
            Secure one;
            one.accept_registration(14);
            ASSERT_TRUE(one.agent.is_registered());
            // The server end keeps its session, while the first agent and its network go at the
            // end of the block.
            server = std::move(one.server);
        }
        Secure restarted;
        restarted.server = std::move(server);
        restarted.server->read.clear();
        restarted.agent.server().state = Lwm2mRegistrationState::kRegister;
        restarted.accept_registration(14);
        EXPECT_TRUE(restarted.agent.is_registered());
        EXPECT_EQ(2, restarted.server->connections);
    });
}

// It knows the agent by its address, and ends what a stranger tells it.
TEST(SecureAgent, AServerHearsOfANewAddressBeforeAnyNotification) {
    run([] {
        provision("1");
        Secure one;
        one.accept_registration(14);
        ASSERT_TRUE(one.agent.is_registered());
        one.server->context.write(bytes(encoded(
            {.code = coap_kit::kGet, .id = 1000, .uri_path = "1/1/5", .observe = 0, .accept = 0})));
        one.run_for(3);
        one.server->read.clear();
        TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 6);
        one.run_for(3);
        EXPECT_EQ("6", Datagram{.data = one.server->read.back()}.payload()) << "not acknowledged";
        one.server->read.clear();
        Lwm2mServer_CheckSession(one.agent.core(), 101);
        one.run_for(2);  // the handshake
        // The value changes while the update is still unanswered. Until answer(68), which is 2.04,
        // only the update to rd/5a may arrive; the 7 follows after it.
        TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 7);
        one.run_for(15);
        ASSERT_FALSE(one.server->read.empty());
        for (const std::string& data : one.server->read) {
            EXPECT_EQ("rd/5a", Datagram{.data = data}.path()) << "it has not been answered";
        }
        one.answer(68);
        one.run_for(1);
        EXPECT_EQ("7", Datagram{.data = one.server->read.back()}.payload());
    });
}

TEST(SecureAgent, AServerHearsOfANewAddressFirstAlsoBehindAnAnswerToTheOldOne) {
    run([] {
        provision("1");
        Secure one;
        one.accept_registration(14);
        one.server->context.write(bytes(encoded(
            {.code = coap_kit::kGet, .id = 1000, .uri_path = "1/1/5", .observe = 0, .accept = 0})));
        one.run_for(3);
        one.server->read.clear();
        one.agent.server().is_update_required = true;
        one.run_for(2);
        // The new call comes between the update and its answer, so that answer belongs to the old
        // address and must not release the notification. The second answer does.
        Lwm2mServer_NoteNewCall(one.agent.core(), true);
        TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 7);
        one.answer(68);
        one.run_for(8);
        EXPECT_EQ(2, one.server->connections);
        for (const std::string& data : one.server->read) {
            EXPECT_EQ("rd/5a", Datagram{.data = data}.path());
        }
        one.answer(68);
        EXPECT_EQ("7", Datagram{.data = one.server->read.back()}.payload());
    });
}

// It has sent a message because it could not reach the agent by the old one. The next messages,
// which have waited with the first, leave the new session alone.
TEST(SecureAgent, AServerThatWakesItGetsANewSessionAtOnce) {
    run([] {
        provision("1");
        Secure one;
        one.accept_registration(14);
        ASSERT_TRUE(one.agent.is_registered());
        one.run_for(60);
        // The new end has no session. The first of the three messages brings a handshake, and the
        // count stays at 1 for the other two.
        one.server = std::make_unique<testing_dtls::End>();
        for (int message = 0; message < 3; ++message) {
            Lwm2mServer_SetWakeUpTime(one.agent.core(), 1, Lwm2mCore_GetTickCountMs());
            one.agent.server().is_update_required = true;
            one.run_for(8);
            ASSERT_FALSE(one.server->read.empty());
            one.answer(68);
            EXPECT_TRUE(one.agent.is_registered());
            EXPECT_EQ(1, one.server->connections);
        }
    });
}

}  // namespace
