// In real time, against programs that share no code with the firmware.
#include "dataservices/iot_app/coap/testing/testing.h"
#include "m2m/lwm2m/server/testing/testing.h"

namespace {

using namespace lwm2m;
using testing_coap::Peer;
using testing_lwm2m::put_default;
using testing_servers::Agent;

void run(const std::function<void()>& body) { testing_servers::run(body, hw::ClockMode::kHost); }

bool run_until(const Agent& agent, const std::function<bool()>& is_over, int seconds = 80) {
    const std::uint64_t end_ms = Lwm2mCore_GetTickCountMs() + seconds * 1000;
    while (!is_over() && Lwm2mCore_GetTickCountMs() < end_ms) agent.turn();
    return is_over();
}

bool registers(const Agent& agent, int seconds = 80) {
    return run_until(
        agent, [&] { return agent.is_registered(); }, seconds);
}

void provision_at(int port) {
    testing_lwm2m::put_settings(kAgentAtt);
    testing_lwm2m::put_server(kAgentAtt, 1, 101, port);
}

// Also a second time, while the server still has the first session. The identity comes from the
// server information record, the key from the account's file.
bool registers_securely(const std::string& program, const std::string& key, int seconds) {
    const testing_host::Server server(testing_coap::server(program + " -v 7 -k secret"));
    bool is_registered = false;
    run([&] {
        provision_at(0);
        testing_lwm2m::put(testing_lwm2m::ini_path_of(kAgentAtt),
                           "[GENERAL]\r\nAGENT_ID=2\r\nOPERATOR=ATT\r\nDTLS_ENABLED=1\r\n");
        put_default(kAgentAtt, "0_1",
                    "0_0=coaps://10.0.2.2:" + std::to_string(server.port() + 1) +
                        "\r\n1_0=0\r\n2_0=0\r\n5_0=" + testing_bytes::to_hex(key) +
                        "\r\n10_0=101\r\n");
        const Agent agent({.before_loading = [](TarnStaticClient* client) {
            ServerInformation information{};
            information.short_server_id = 101;
            std::strcpy(information.identity, "module-1");
            EXPECT_EQ(0, TarnStaticClient_ApplyFactoryBootstrap(client, &information, nullptr));
        }});
        is_registered = registers(agent, seconds);
        if (!is_registered) return;
        agent.server().state = Lwm2mRegistrationState::kRegister;
        is_registered = registers(agent, seconds);
    });
    return is_registered;
}

TEST(RealServers, AResourceDirectoryTakesTheRegistration) {
    const testing_host::Server server(testing_coap::server("coap-rd-notls -v 7"));
    run([&] {
        provision_at(server.port());
        const Agent agent;
        EXPECT_TRUE(registers(agent));
    });
    const std::string log = server.log();
    EXPECT_NE(log.npos, log.find("t:CON c:POST")) << log;
    EXPECT_NE(
        log.npos,
        log.find("[ Uri-Path:rd, Content-Format:application/link-format, Uri-Query:ep=module, "
                 "Uri-Query:lt=200, Uri-Query:b=U, Uri-Query:lwm2m=1.0, "
                 "Uri-Query:sms=15550001111 ] :: '</1/1>,</2>'"))
        << log;
}

TEST(RealServers, DtlsWithOpenSsl) {
    EXPECT_TRUE(registers_securely("coap-rd-openssl", "secret", 80));
}

TEST(RealServers, DtlsWithGnuTls) {
    EXPECT_TRUE(registers_securely("coap-rd-gnutls", "secret", 80));
}

TEST(RealServers, NoDtlsWithAWrongKey) {
    EXPECT_FALSE(registers_securely("coap-rd-openssl", "guess", 7));
}

TEST(RealServers, ThePeerReadsWritesAndObserves) {
    Peer peer;
    run([&] {
        provision_at(peer.port());
        const Agent agent;
        peer.pause = [&] { agent.turn(); };
        peer.say("reply late");
        ASSERT_TRUE(registers(agent));
        EXPECT_EQ("answer 2.05 200", peer.ask("observe /1/1/1 0"));
        EXPECT_EQ("answer 2.04", peer.ask("put /1/1/1 0 120"));
        EXPECT_EQ("notify /1/1/1 120", peer.next_line("notify"));
        EXPECT_EQ("device POST /rd/5a?lt=120", peer.next_line("device POST /rd/"));
    });
}

TEST(RealServers, ABootstrapLastsBeyondARestart) {
    Peer peer;
    const std::string uri = "coap://10.0.2.2:" + std::to_string(peer.port());
    using testing_lwm2m::tlv_resource;
    const auto hex = [](const std::string& tlv) {
        return " 11542 0x" + testing_bytes::to_hex(tlv);
    };
    run([&] {
        testing_lwm2m::put_settings(kAgentAtt);
        put_default(kAgentAtt, "0_0", "0_0=" + uri + "\r\n1_0=1\r\n2_0=3\r\n");
        {
            const Agent agent;
            peer.pause = [&] { agent.turn(); };
            EXPECT_EQ("device POST /bs?ep=module", peer.next_line("device"));
            EXPECT_EQ("answer 2.02", peer.ask("delete /"));
            EXPECT_EQ("answer 2.04",
                      peer.ask("put /0/1" +
                               hex(tlv_resource(0, uri) + tlv_resource(1, std::string(1, 0)) +
                                   tlv_resource(2, 3) + tlv_resource(10, 101))));
            EXPECT_EQ("answer 2.04",
                      peer.ask("put /1/1" + hex(tlv_resource(0, 101) + tlv_resource(1, 150) +
                                                tlv_resource(7, "U"))));
            EXPECT_EQ("answer 2.04", peer.ask("post /bs"));
            EXPECT_TRUE(peer.next_line("device").starts_with("device POST /rd?ep=module&lt=150"));
            EXPECT_TRUE(registers(agent));
        }
        const Agent restarted;
        peer.pause = [&] { restarted.turn(); };
        EXPECT_TRUE(peer.next_line("device").starts_with("device POST /rd?ep=module&lt=150"));
    });
}

}  // namespace
