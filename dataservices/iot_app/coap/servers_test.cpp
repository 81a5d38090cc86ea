// Sessions of the firmware against the servers of libcoap, on the host's clock.
#include "dataservices/iot_app/coap/testing.h"
#include "dataservices/iot_app/coap/testing/testing.h"

namespace {

using namespace coap;
using testing_coap::Client;
using testing_coap::Heard;
using testing_host::Server;

// The host's clock runs here because the servers are real processes that keep their own time. The
// client lives inside the run, so it is gone before the function returns.
void run(const std::function<void(Client& client)>& body) {
    testing_coap::run(
        [&] {
            testing_net::open_link();
            Client client;
            body(client);
        },
        hw::ClockMode::kHost);
}

int count(const std::string& text, std::string_view part) {
    int found = 0;
    for (auto at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
    return found;
}

// Polls, because the server writes its log while the firmware runs. The count covers the log from
// its beginning, so a caller gives the total so far and not the number of new lines.
bool logs(const Server& server, std::string_view part, int times) {
    return testing_host::eventually([&] {
        testing_net::settle();
        return count(server.log(), part) >= times;
    });
}

TEST(Servers, AnswerAtOnceLaterAndAgain) {
    const Server server(testing_coap::server("coap-server-notls -v 7"));
    run([&](Client& client) {
        ASSERT_EQ(client.connect("10.0.2.2", server.port()), 0);
        client.request(kGet, "/.well-known/core");
        const Heard links = client.next_answer();
        EXPECT_EQ(links.code, kContent);
        EXPECT_TRUE(links.payload.starts_with("</>;title=\"General Info\"")) << links.payload;

        const double start = testing_inet::now_s();
        // The query asks the server to answer after 2 s. By then the request has had its empty
        // acknowledgement, so the response comes as a confirmable message of its own.
        client.request(kGet, "/async", "2");
        const Heard late = client.next_answer();
        EXPECT_EQ(late.type, kConfirmable);
        EXPECT_GT(late.at_s - start, 1.9);
        EXPECT_TRUE(logs(server, "t:ACK c:0.00", 2));  // the server's, and ours

        coap_message* const observe = client.make(kConfirmable, kGet, "/time");
        coap_set_observe(observe, 0);
        client.send(observe);
        const std::string token = client.next_answer().token;
        // The first response ends the request. Later notifications have its token but arrive as
        // messages, so no second answer may appear.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(client.next_message().token, token);
        EXPECT_TRUE(client.answers.empty());
    });
}

// Twice: after the resumption time the second makes a new handshake.
void register_with(const Server& server, Client& client, SecurityMode mode, std::uint16_t suite) {
    ssl_config config{};
    config.version = ssl::kDtls12;
    config.ciphers[0] = suite;
    config.max_fragment = 2048;
    const coap_credentials names{"own", "ca", "key", nullptr};
    coap_connection_request request{};
    request.security_mode = mode;
    // Shorter than the sleep of 5.1 s below, so the second request finds the connection too old
    // and the count of handshakes rises to 2.
    request.resumption_timeout_s = 4;
    request.security = &config;
    request.credentials = &names;
    request.no_close_notify = mode == kPreSharedKey;
    // The servers take DTLS on the port after the plain one.
    ASSERT_EQ(client.connect("10.0.2.2", server.port() + 1, request), 0) << server.log();

    for (const int handshakes : {1, 2}) {
        ASSERT_EQ(client.request(kPost, "/rd", "ep=x"), 0);
        const Heard answer = client.next_answer();
        EXPECT_EQ(answer.code, kCreated);
        EXPECT_TRUE(answer.location.starts_with("/rd/")) << answer.location;
        EXPECT_TRUE(logs(server, "DTLS: session connected", handshakes)) << server.log();
        testing_kernel::sleep_ms(5100);
    }
}

TEST(Servers, TakeARegistrationWithAKey) {
    const Server server(testing_coap::server("coap-rd-openssl -v 7 -k secret"));
    run([&](Client& client) {
        // Stored before the connection names it, and equal to the key that the server got by -k;
        // otherwise the handshake fails.
        testing_ssl::store_psk("key", "me:736563726574");
        register_with(server, client, kPreSharedKey, 0xC0A8);
    });
}

TEST(Servers, TakeARegistrationWithACertificate) {
    using testing_tls::make;
    const auto root = make({.name = "root", .is_authority = true});
    // One root signs both, so each side can check the other's certificate with the same authority.
    const auto own = make({.name = "device"}, &root), other = make({.name = "server"}, &root);
    auto recipe =
        testing_coap::server("coap-rd-gnutls -v 7 -c {folder}/both.pem -C {folder}/ca.pem");
    // The server reads its certificate and its key from one file, hence the joined text.
    recipe.files = {{"both.pem", other.certificate + other.key}, {"ca.pem", root.certificate}};
    const Server server(recipe);
    run([&](Client& client) {
        testing_ssl::store_ca("ca", root.certificate);
        testing_ssl::store_certificate("own", own.certificate, own.key);
        register_with(server, client, kCertificate, 0xC0AE);
    });
}

}  // namespace
