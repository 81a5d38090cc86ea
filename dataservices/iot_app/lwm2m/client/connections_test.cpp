// What the connections decide without a server: URIs, transports, credentials and shared calls.
#include "dataservices/iot_app/lwm2m/connections/connections.h"

#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/pcx/clients.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "platform/modem/services/profiles.h"

namespace {

using namespace testing_client;
using namespace std::string_view_literals;

TEST(Connections, AUriHasASchemeAHostAndAPort) {
    run([] {
        const std::pair<const char*, const char*> cases[] = {
            {"coap://10.0.2.2:5683", "10.0.2.2 5683"},
            {"coaps://[fd00::2]:5684", "fd00::2 5684"},
            {"coaps://lwm2m.test:1/", "lwm2m.test 1"},
            {"coap://host", ""},
            {"coap://host:", ""},
            {"coap://host:65536", ""},
            {"coap://:5683", ""},
            {"coap://[fd00::2]", ""},
            {"coap://[fd00::2:5683", ""},
            {"coap://[:5683", ""},
            {"http://host:80", ""},
            {"coap:/", ""},
        };
        lwm2m_object* const security = create_security_object();
        security_instance* const instance = security->add<security_instance>(0);
        for (const auto& [uri, parts] : cases) {
            lwm2m_free(std::exchange(instance->uri, lwm2m_strdup(uri)));
            char *host, *port;
            const bool is_parsed = lwm2m_parse_server_uri(security, 0, &host, &port) == 0;
            EXPECT_EQ(is_parsed ? host + std::string(" ") + port : "", parts) << uri;
            lwm2m_free(host);
            lwm2m_free(port);
        }
        lwm2m_client::free_object(security);
    });
}

// Meanwhile the network's other family may come.
TEST(Connections, ANameServerMayTakeTwentySeconds) {
    run([] {
        const auto offer = [](std::uint32_t type) {
            ASSERT_TRUE(modem::set_profile(1, {.pdp_type = type, .apn = "internet"}));
        };
        offer(kWdsPdpIpv4);
        const int names = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0);
        sockaddr_in own{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}}, from{};
        auto* const to_own = reinterpret_cast<sockaddr*>(&own);
        auto* const to_from = reinterpret_cast<sockaddr*>(&from);
        socklen_t size = sizeof own;
        EXPECT_EQ(::bind(names, to_own, size), 0);
        EXPECT_EQ(::getsockname(names, to_own, &size), 0);
        script("set dns " + std::to_string(ntohs(own.sin_port)));
        Scripted server;
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;",
               .uri = "coap://server.test:" + std::to_string(scripted_port)});

        std::string answer(512, 0);
        ssize_t asked = -1;
        const auto is_asked = [&] {
            if (asked <= 0)
                asked = ::recvfrom(names, answer.data(), answer.size(), 0, to_from, &size);
            return asked > 0;
        };
        ASSERT_TRUE(within(10, is_asked));
        offer(kWdsPdpIpv4v6);
        sleep_s(20);
        answer.resize(asked);
        answer[2] = '\x81', answer[3] = '\x80', answer[7] = 1;
        answer += "\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4\x0a\0\2\2"sv;  // 10.0.2.2
        ::sendto(names, answer.data(), answer.size(), 0, to_from, size);
        EXPECT_EQ(server.receive(5).path, "/rd");
        ::close(names);
    });
}

TEST(Connections, OnlyNbIotOffersAChoiceOfTransports) {
    run([] {
        iotapp_pcx_nas_init();
        iotapp_pcx_get_service_status();
        EXPECT_EQ(transport_select(8, 8, 8, false, 0), 1);
        script("rat nb1");
        iotapp_pcx_get_service_status();
        const struct {
            std::uint8_t bindings, preferred, pdn_type, asked_for, mode;
        } cases[] = {{9, 8, 9, 0, 8}, {9, 8, 1, 0, 1}, {9, 0, 9, 0, 1},
                     {9, 0, 8, 0, 8}, {1, 8, 8, 0, 1}, {9, 1, 9, 8, 8},
                     {1, 0, 9, 8, 1}, {8, 0, 9, 1, 1}, {9, 9, 1, 0, 0}};
        for (const auto& [bindings, preferred, pdn_type, asked_for, mode] : cases) {
            EXPECT_EQ(transport_select(bindings, preferred, pdn_type, asked_for != 0, asked_for),
                      mode)
                << +bindings << " " << +preferred << " " << +pdn_type << " " << +asked_for;
        }
    });
}

bool has_psk() { return dxi_Net_SSL_Cert_File_Exists("101_psk.bin", ssl::kPskTable) == 0; }

TEST(Connections, AnIdentityThatWouldChangeTheTableIsRefused) {
    run([] {
        const auto store = [](std::string_view name) {
            std::string identity(name), key = "key";
            const auto bytes = [](std::string& text) {
                return lwm2m_client::Bytes{reinterpret_cast<std::uint8_t*>(text.data()),
                                           static_cast<std::uint16_t>(text.size())};
            };
            security_instance instance{};
            instance.identity = bytes(identity);
            instance.secret_key = bytes(key);
            return lwm2m_ssl_security_store(&instance, 101);
        };
        for (const auto name : {""sv, "a|:00\n|b"sv, "a\rb"sv, "a\nb"sv, "a\0b"sv})
            EXPECT_EQ(store(name), -1) << name;
        EXPECT_FALSE(has_psk());
        EXPECT_EQ(store("urn:imei:1"), 0);
        EXPECT_TRUE(has_psk());
    });
}

// A start takes the certificates that a station has written. Where the power goes meanwhile, the
// next one does.
TEST(Connections, NoPowerCutLeavesTheKeyOfACertificateInItsFile) {
    constexpr char kKeyFile[] = "/datatx/ssl/101_cert_key.pem";
    const testing_tls::Party device = testing_tls::make({.name = "device"});
    const auto provide = [&] {
        put("/datatx/ssl/101_cert.pem", device.certificate);
        put(kKeyFile, device.key);
        put("/datatx/ssl/101_server_cert.pem", device.certificate);
    };
    const auto store = [&] {
        security_instance account{};
        account.mode = coap::kCertificate;
        EXPECT_EQ(lwm2m_ssl_security_store(&account, 101), 0);
        EXPECT_EQ(content(kKeyFile), "");
    };
    const testing_flash::Folder first, next;
    ASSERT_EQ(first.start([&] { live(provide); }), 0);
    int cuts = 0;
    const auto start_again = [&] {
        ++cuts;
        copy(first, next);
        EXPECT_EQ(next.start([&] { live(store); }), 0) << "cut " << cuts;
    };
    EXPECT_EQ(first.start_with_cuts([&] { live(store); }, start_again), 0);
    EXPECT_GT(cuts, 5);
}

TEST(Connections, AFactoryResetKeepsOnlyPreloadedKeys) {
    for (const bool is_preloaded : {true, false}) {
        const testing_flash::Folder life;
        EXPECT_EQ(life.start([=] {
            run([=] {
                script("net none");
                if (is_preloaded) put("/datatx/ssl/101_server.psk", "me:0a0b\n");
                start({.security =
                           is_preloaded
                               ? R"({"n":"2","v":0})"
                               : R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"k"})"});
                ASSERT_TRUE(within(5, has_psk));
                EXPECT_EQ(content("/datatx/ssl/101_server.psk"), "");
                lwm2m_client::raise(LWM2M_FACTORY_RESET_IND);
                sleep_s(1);
                EXPECT_EQ(has_psk(), is_preloaded);
            });
        }),
                  0);
    }
}

TEST(Connections, TheFactorysKeysAreStoredBeforeTheFirstWait) {
    run([] {
        script("net roaming");
        start({.security = R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"k"})"});
        EXPECT_TRUE(within(5, has_psk));
        EXPECT_TRUE(lwm2m_client_data.is_roaming);
        script("net home");
    });
}

// The bootstrap itself is not played: its server is marked, and the engine is told that it is over.
TEST(Connections, AServerOnTheBootstrapApnInheritsItsCall) {
    run([] {
        Scripted server;
        start(
            {.documents =
                 R"({"bn":"/0/1/","e":[{"n":"0","sv":"coap://10.0.2.2:9"},)"
                 R"({"n":"1","bv":true},{"n":"2","v":3},{"n":"10","v":100},{"n":"11","v":999}]})"});
        ASSERT_TRUE(within(5, [] { return lwm2m_client::engine_state() == STATE_BOOTSTRAPPING; }));
        EXPECT_EQ(lwm2m_client::active_apns()->id, 100);
        {
            const lwm2m_client::EngineLock lock;
            lwm2m_client::context()->bootstrap_servers->is_bootstrapped = true;
            lwm2m_client::context()->state = STATE_INITIAL;
        }
        EXPECT_EQ(server.serve(10).path, "/rd");
        EXPECT_TRUE(has_logged("Match found for bootstrap APN"));
        EXPECT_FALSE(has_logged("Stop data call for APN"));
        EXPECT_EQ(lwm2m_client::active_apns()->retiring_ipv4_call, nullptr);
    });
}

TEST(Connections, NbIotTakesOnlyTwoApns) {
    run([] {
        script("rat nb1");
        std::string entries, documents;
        for (const std::string n : {"1", "2", "3"}) {
            entries += "APN_NAME=apn" + n + "\nSHORT_SERVER_ID1=10" + n + "\nBINDINGS=ip\n;";
            if (n == "1") continue;
            documents += R"({"bn":"/0/)" + n + R"(/","e":[{"n":"0","sv":"coap://10.0.2.2:9"},)" +
                         R"({"n":"1","bv":false},{"n":"2","v":3},{"n":"10","v":10)" + n + "}]}\n" +
                         R"({"bn":"/1/)" + n + R"(/","e":[{"n":"0","v":10)" + n +
                         R"(},{"n":"1","v":100},{"n":"6","bv":true},{"n":"7","sv":"U"}]})" + "\n";
        }
        put(lwm2m_client::kCarrierFile, entries);
        start({.documents = documents});
        sleep_s(5);
        EXPECT_TRUE(has_logged("Start datacall for APN (apn2)"));
        EXPECT_FALSE(has_logged("Start datacall for APN (apn3)"));
        EXPECT_TRUE(has_logged("No IP found yet for short id 103"));
    });
}

TEST(Connections, ACarrierHoldsTheRegistrationOffAndMayChangeTheSecondApn) {
    run([] {
        Manager server;
        put(lwm2m_client::kCarrierFile, "APN_NAME=admin\nSHORT_SERVER_ID1=101\nAPN_CLASS=3\n;");
        const double started_s = now_s();
        start({.config = "CARRIER_TYPE=1;REG_UPDATE_ON_RECONNECT=1;",
               .server = R"(,{"n":"30000/1","v":20})"});
        EXPECT_NEAR(server.serve().at_s - started_s, 21, 1.5);
        const auto* const instance = lwm2m_client::find_object(1)->find<server_instance>(0);
        EXPECT_EQ(instance->carrier->id, lwm2m_client::kServerRegisteredEntry);
        EXPECT_EQ(instance->carrier->value, 1);

        ASSERT_TRUE(modem::set_profile(5, {.pdp_type = kWdsPdpIpv4, .apn = "old", .apn_class = 3}));
        script("fail wds 40 3");
        EXPECT_EQ(server.ask("put /4/0/30000/1 0 app"), "2.04");
        EXPECT_EQ(server.serve(40).path, "/rd/5a");
        EXPECT_TRUE(has_logged("associated with APN[app]"));
        EXPECT_EQ(modem::profiles().at(5).apn, "old");
        server.serve(100);
        EXPECT_EQ(modem::profiles().at(5).apn, "app") << "the modem was asked again";
    });
}

}  // namespace
