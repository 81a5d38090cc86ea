// The client against real servers, on the host's clock.
#include <gtest/gtest.h>

#include "core/services/time/time.h"
#include "dataservices/iot_app/coap/testing/testing.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"

namespace {

using namespace testing_client;
using testing_coap::Peer;
using testing_host::Server;
using testing_tls::make;
using testing_tls::Party;

// Runs the client against server processes and a scripted peer, over plain CoAP, DTLS with a key
// or certificates, IPv6, and a bearer without IP. Servers are started first, since their ports go
// into the client's configuration. `start` then launches the client inside `run_in_real_time`, and
// a test either polls the client's status and log or reads what the peer has received. The tests
// with two servers go through `run_beside_another`, which shortens the DTLS session timeout by
// wrapping a step of the engine.
constexpr char kKey[] = "0123456789abcdef";
// Resources of the security object: 2 is the mode, where 0 means a pre-shared key, 3 the identity
// and 5 the key. The key must stay equal to `kKey`, which the servers are given, or the handshake
// fails.
constexpr char kWithKey[] =
    R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"0123456789abcdef"})";
// Mode 2 means certificates. None is named here: the client finds them in the files which
// `preload` puts in place.
constexpr char kWithCertificate[] = R"({"n":"2","v":2})";
// Ends behind the endpoint name, so tests compare it with `starts_with` and leave the other
// parameters open.
constexpr char kRegistration[] = "device POST /rd?ep=urn:imei:490154203237518&";

// The servers are processes of their own and keep the host's time, so the client's timers have to
// run by the same clock.
void run_in_real_time(const std::function<void()>& body) { run(body, hw::ClockMode::kHost); }

std::string uri(const std::string& start, int port) { return start + ":" + std::to_string(port); }

// A state beyond STATE_REGISTERED ends the wait too, and the second comparison then makes the
// result false. A failure of that kind needn't use up the 60 seconds.
bool registers() {
    return within(60, [] { return status_of() >= STATE_REGISTERED; }) &&
           status_of() == STATE_REGISTERED;
}

// Needed before a test waits for lines of the peer. `ByName` does without it, as it waits in
// `registers()` alone.
void let_the_kernel_run(Peer& peer) {
    peer.pause = [] { testing_kernel::sleep_ms(10); };
}

// The key may stand in bootstrap.ini, where the test has put it, and neither in the log nor in
// another file below the folder.
void expect_key_nowhere(const std::string& folder) {
    const auto holds_key = [](const std::string& text) {
        // The second text is how the key begins in hexadecimal digits: '0' is 30, '9' is 39, 'a'
        // is 61. A dump of the bytes is thus found as well.
        return text.find(kKey) != text.npos || text.find("30313233343536373839616263") != text.npos;
    };
    EXPECT_FALSE(holds_key(log()));
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        // An equality, so it also fails when bootstrap.ini lacks the key. That shows that the
        // search can find it at all.
        EXPECT_EQ(holds_key(testing_host::read_file(entry)),
                  entry.path().filename() == "bootstrap.ini")
            << entry;
    }
}

TEST(Servers, AResourceDirectoryRefusesTheUpdateAndTakesTheNextRegistration) {
    const Server directory(testing_coap::server("coap-rd-notls -v 7"));
    run_in_real_time([&] {
        start({.uri = uri("coap://10.0.2.2", directory.port()), .lifetime = 12});
        ASSERT_TRUE(registers());
        EXPECT_TRUE(
            within(60, [] { return has_logged("Registration update failed for SSID[101]"); }));
        // Without this the success of the first registration, still in the log, would satisfy the
        // next wait.
        log().clear();
        EXPECT_TRUE(within(60, [] { return has_logged("Registration successful for SSID[101]"); }));
    });
    // What the directory itself has received. lt=12 is the lifetime given to `start`.
    EXPECT_NE(directory.log().find(
                  "[ Uri-Path:rd, Content-Format:application/link-format, "
                  "Uri-Query:ep=urn:imei:490154203237518, Uri-Query:lwm2m=1.0, "
                  "Uri-Query:sms=15550001111, Uri-Query:b=UQ, Uri-Query:lt=12 ] :: '</>;rt="),
              std::string::npos)
        << directory.log();
}

TEST(Servers, WithAKeyAtAResourceDirectory) {
    const Server directory(testing_coap::server(std::string("coap-rd-openssl -k ") + kKey));
    run_in_real_time([&] {
        // libcoap's servers take DTLS on the port after the plain one.
        start({.uri = uri("coaps://10.0.2.2", directory.port() + 1), .security = kWithKey});
        EXPECT_TRUE(registers());
        expect_key_nowhere(hw::flash_folder() + "/files");
    });
}

TEST(Servers, WithAKeyAtThePeerWhichTakesUpdates) {
    Peer peer({"--psk", kKey});
    let_the_kernel_run(peer);
    run_in_real_time([&] {
        // With a lifetime of 12 seconds the update falls due while the test waits for it.
        start({.uri = uri("coaps://10.0.2.2", peer.secure_port()),
               .lifetime = 12,
               .security = kWithKey});
        EXPECT_TRUE(peer.next_line("device").starts_with(kRegistration));
        EXPECT_EQ(peer.next_line("device"), "device POST /rd/5a");
    });
}

// Registered with a plain server, and over DTLS with one that needs a handshake after a silence of
// two seconds.
void run_beside_another(const std::function<void(Manager&, Peer&)>& body) {
    Peer peer({"--psk", kKey});
    let_the_kernel_run(peer);
    std::string secure = kSecureServer;
    // Puts the real port in place of the 1. The search includes the closing quote, but only two
    // characters are replaced, so the quote stays.
    secure.replace(secure.find(":1\""), 2, ":" + std::to_string(peer.secure_port()));
    secure.replace(secure.find("\"k\""), 3, "\"" + std::string(kKey) + "\"");
    run_in_real_time([&] {
        Manager server;
        // The lifetime of a day keeps updates that it would cause out of these tests. Those that
        // come have been provoked.
        start({.config = "ACK_TIMEOUT=3000;", .lifetime = 86400, .documents = secure});
        // Static for two reasons: the lambda below can use it without a capture, and it is set
        // only once, so a second run doesn't take the wrapper for the original step.
        static const auto connect = lwm2m_client::steps.connect_server;
        lwm2m_client::steps.connect_server = [](lwm2m_server* to, lwm2m_context* context) {
            cfg_info.session_timeout = 2;  // the file asks for a minute at least
            return connect(to, context);
        };
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        EXPECT_TRUE(peer.next_line("device").starts_with(kRegistration));
        body(server, peer);
    });
}

void update_after_a_silence() {
    // Three seconds exceed the session timeout of two, so the next message to the secure server
    // needs a handshake first.
    sleep_s(3);
    // The context belongs to the engine, whose thread is running, so it is touched only under the
    // lock.
    const lwm2m_client::EngineLock lock;
    registration_update(lwm2m_client::context(), 0, false);
}

TEST(Servers, HearOfAnUpdateAfterALongSilence) {
    run_beside_another([](Manager& server, Peer& peer) {
        update_after_a_silence();
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(peer.next_line("device"), "device POST /rd/5a");
        // Shows that the shortened timeout was in force, without which the silence would have
        // tested nothing.
        EXPECT_TRUE(has_logged("Session Resumption Timeout 2"));
    });
}

TEST(Servers, HearOfANewAddressBeforeAnyNotification) {
    run_beside_another([](Manager& server, Peer& peer) {
        EXPECT_EQ(peer.ask("observe /7/0/8"), "answer 2.05 0");
        testing_modem::run("call drop 0 36");
        // The plain server gets a whole new registration after the change of address, while the
        // peer below gets just an update.
        EXPECT_TRUE(server.next().starts_with("POST /rd?"));
        EXPECT_EQ(server.ask("put /7/0/8 0 9"), "2.04");
        // Read without a filter, so the order counts: the update has to arrive before the
        // notification that the write has made due.
        EXPECT_EQ(peer.next_line(), "device POST /rd/5a");
        EXPECT_EQ(peer.next_line(), "notify /7/0/8 9");
    });
}

// True stands for a change of address, false for a silence longer than the session timeout.
struct FallenSilent : testing::TestWithParam<bool> {};

TEST_P(FallenSilent, AServerDoesNotHoldUpTheOthers) {
    run_beside_another([](Manager& server, Peer& peer) {
        EXPECT_EQ(server.ask("observe /7/0/8"), "2.05 #1 0");
        // From here on the peer answers nothing, so whatever the client begins with it stays open.
        peer.freeze();
        if (GetParam()) {
            testing_modem::run("call drop 0 36");
            EXPECT_TRUE(server.next().starts_with("POST /rd?"));
        } else {
            update_after_a_silence();
        }
        EXPECT_EQ(server.ask("put /7/0/8 0 9"), "2.04");
        // Skips updates and registrations that are still coming in. An empty answer ends the loop
        // too, and then fails the comparison below.
        std::string news = "POST";
        while (news.starts_with("POST")) news = server.next(5);
        EXPECT_EQ(news, "2.05 #2 9");
        EXPECT_EQ(status_of(103), STATE_REGISTERED);
    });
}
INSTANTIATE_TEST_SUITE_P(Servers, FallenSilent, testing::Bool());

// A root, and two certificates signed by it: `own` for the device and `other` for the server. The
// order of the members matters, for they are made in that order: the paths need `folder`, and both
// certificates need `root`.
struct Certificates {
    explicit Certificates(const testing_tls::Wish& server) : other(make(server, &root)) {
        testing_host::write_file(both, other.certificate + other.key);
        testing_host::write_file(authority, root.certificate);
    }
    // The names begin with 101, the server these belong to. `chain_file` decides how the server is
    // checked: by a list of authorities, or by its own certificate. It has to be called before
    // `start`.
    void preload(const std::string& chain_file, const Party& chain) const {
        put("/datatx/ssl/101_cert.pem", own.certificate);
        put("/datatx/ssl/101_cert_key.pem", own.key);
        put("/datatx/ssl/" + chain_file, chain.certificate);
    }

    const testing_host::Folder folder;
    const std::string both = folder.path / "both.pem", authority = folder.path / "ca.pem";
    const Party root = make({.name = "root", .is_authority = true});
    const Party own = make({.name = "device"}, &root), other;
};

TEST(Servers, WithCertificatesThatAreGoneAfterwardsBeforeTheClockIsSet) {
    // The bytes are the address in the URI below, as no host name is used here. The validity
    // begins in 2025, long after the date set below.
    const Certificates made({.name = "server",
                             .addresses = {testing_bytes::from_hex("0a000202")},
                             .not_before = "20250101000000"});
    const Server directory(
        testing_coap::server("coap-rd-gnutls -c " + made.both + " -C " + made.authority));
    run_in_real_time([&] {
        const time_julian_type at_power_on{1980, 1, 6, 0, 0, 20, 0};
        EXPECT_TRUE(time_set_julian(&at_power_on));
        made.preload("lwm2m_ca_list.pem", made.root);
        start({.config = "ROOTCA_SUPPORT_MODE=2;",
               .uri = uri("coaps://10.0.2.2", directory.port() + 1),
               .security = kWithCertificate});
        EXPECT_TRUE(registers());
        // The files were only the way in: once registered, the client must have removed them, the
        // private key included.
        for (const char* name : {"101_cert.pem", "101_cert_key.pem", "lwm2m_ca_list.pem"})
            EXPECT_EQ(content(std::string("/datatx/ssl/") + name), "") << name;
    });
}

struct NameCase {
    const char *host, *config, *chain_file;
    bool registers;
};
struct ByName : testing::TestWithParam<NameCase> {};

TEST_P(ByName, TheCertificateMustBeThatOfTheNamedServer) {
    const NameCase& given = GetParam();
    const Certificates made({.name = "lwm2m.test", .uris = {"coaps://lwm2m.test:5684"}});
    Peer peer({"--cert", made.both, "--ca", made.authority});
    // Both names lead to the same peer, so the case of other.test can fail only by the check of
    // the name, not by the lookup.
    const Server names(testing_host::dnsmasq("--host-record=lwm2m.test,other.test,10.0.2.2"));
    run_in_real_time([&] {
        script("set dns " + std::to_string(names.port()));
        // With a configuration the file is a list of authorities and gets the root. Without one it
        // gets the server's own certificate.
        made.preload(given.chain_file, given.config[0] != '\0' ? made.root : made.other);
        start({.config = given.config,
               .uri = uri(std::string("coaps://") + given.host, peer.secure_port()),
               .security = kWithCertificate});
        EXPECT_EQ(registers(), given.registers);
        // Ties a refusal to its reason. A handshake that failed for something else would not pass.
        EXPECT_EQ(has_logged("the host name is not valid"), !given.registers);
    });
}
INSTANTIATE_TEST_SUITE_P(
    Servers, ByName,
    testing::Values(NameCase{"lwm2m.test", "ROOTCA_SUPPORT_MODE=3;", "101_ca_list.pem", true},
                    NameCase{"other.test", "ROOTCA_SUPPORT_MODE=3;", "101_ca_list.pem", false},
                    NameCase{"lwm2m.test", "", "101_server_cert.pem", true}),
    [](const auto& one) { return std::to_string(one.index); });

TEST(Servers, OverIpv6) {
    Peer peer;
    let_the_kernel_run(peer);
    run_in_real_time([&] {
        start({.config = "IP_FAMILY=v6;", .uri = uri("coap://[2001:db8:0:2::2]", peer.port())});
        EXPECT_TRUE(peer.next_line("device").starts_with(kRegistration));
        EXPECT_TRUE(registers());
    });
}

TEST(Servers, WithoutIp) {
    Peer peer;
    let_the_kernel_run(peer);
    run_in_real_time([&] {
        script("rat nb1\nset nonip " + std::to_string(peer.port()));
        // The URI names port 9, while the peer's port goes only to the script above. A
        // registration that reaches the peer has therefore not gone by the URI. The N in the
        // binding stands for non-IP, which came with version 1.1.
        start({.config = "VERSION=1.1;BINDINGS=nonip;APN=nidd;",
               .uri = "coap://10.0.2.2:9",
               .binding = "UN"});
        EXPECT_TRUE(peer.next_line("device").starts_with(kRegistration));
        EXPECT_TRUE(registers());
    });
}

}  // namespace
