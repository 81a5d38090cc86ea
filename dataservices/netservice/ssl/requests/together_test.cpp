// The firmware's clients and customer modules with each other, while credentials change and
// somebody takes all that there is.
#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <random>

#include "core/kernel/module/testing.h"
#include "core/securemsm/random/random.h"
#include "core/securemsm/trix/trix.h"
#include "dataservices/netservice/socket/requests.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

namespace {

using namespace ssl;
using namespace testing_ssl;
using testing_inet::Task;
using testing_module::Guest;

// Has the secure world make an RSA key for signing and returns its result code. The key that lands
// in `room` is not used: the time it takes is what the test is about.
int make_long_key() {
    constexpr std::uint8_t kKey[] = {0xA4,
                                     0x18,
                                     km::kLabelAlgorithm,
                                     km::kRsa,
                                     0x18,
                                     km::kLabelPurpose,
                                     km::kSign,
                                     0x18,
                                     km::kLabelKeySize,
                                     0x19,
                                     0x10,
                                     0,
                                     0x18,
                                     km::kLabelPublicExponent,
                                     0x1A,
                                     0,
                                     1,
                                     0,
                                     1};
    const trix::Ref opener(client_env_get());
    const trix::Ref service(client_env_open_keymaster(opener.get()));
    // Static, to keep 8 KB off the stack of the task that calls this.
    static std::uint8_t room[8192];
    km::MutableBytes blob = room;
    return IKeyrix_generateKey(service.get(), kKey, &blob);
}

TEST(TlsTogether, TheNetworkGoesOnWhileALongKeyIsMade) {
    const auto body = [] {
        net::hooks.random = secure_random_u32;  // as in the image
        store_psk("keys", "id:01");
        const Object client(kClient, {{kPskTable, "keys"}}), server(kServer, {{kPskTable, "keys"}});
        const auto [ping, echo] = datagram_pair();
        const auto [sender, receiver] = testing_inet::connected_pair();
        bool is_made = false;
        // Another task makes the key, and the loop below goes on until `is_made` tells it to stop.
        const Task making([&] {
            EXPECT_EQ(make_long_key(), 0);
            is_made = true;
        });
        // Lets the making get under way before the first round.
        testing_kernel::sleep_ms(50);
        int rounds = 0;
        while (!is_made) {
            ping.send("ping");
            EXPECT_EQ(echo.receive(), "ping");
            sender.send("transfer");
            EXPECT_EQ(receiver.receive(), "transfer");
            Link link(client, server);
            link.client.set(kSessionLifetime, 0);
            EXPECT_EQ(link.shake_hands(), kAccepted);
            // A round counts only if the key is still unfinished at its end, so each counted round
            // ran wholly beside it.
            if (!is_made) ++rounds;
            testing_kernel::sleep_ms(10);
        }
        EXPECT_GE(rounds, 2);
    };
    // On the host's clock, because the key costs real computing time that the rounds have to fit
    // into.
    run(body, hw::ClockMode::kHost);
}

// The stored credentials of one server, and of those who connect to it.
class Service {
  public:
    Service() { renew(); }

    // Each call makes a new root, so the CA list and the server's certificate have to change
    // together. The server object is made anew as well, since an object keeps the credentials it
    // loaded.
    void renew() {
        const auto root = testing_tls::make({.name = "root", .is_authority = true});
        // The subject's own name matches none of the hosts that are asked for, so only the DNS
        // names and the address can.
        const auto own = testing_tls::make({.name = "another",
                                            .dns_names = {"srv.test", "*.srv.test"},
                                            .addresses = {{10, 0, 2, 2}}},
                                           &root);
        store_ca("ca", root.certificate);
        store_certificate("srv", own.chain, own.key);
        server_ = std::make_unique<Object>(
            kServer, std::initializer_list<Object::Credential>{{kCertificate, "srv"}});
    }

    int connect(const char* host) const {
        // A new client each time, so that it loads the CA list as it is now.
        const Object client(kClient, {{kCaList, "ca"}});
        Link link(client, *server_);
        EXPECT_EQ(dxi_Net_SSL_Expect_Host(link.client, host), 0);
        return link.shake_hands();
    }

    // The same connection made by a module, with requests alone; just the server's side is the
    // firmware's.
    int connect(Guest& guest, const char* host) const {
        const Socket listener = testing_inet::listening(0);
        const int s = guest.ask(kDxiSocket, 2, 1, 0);
        const dxi_sockaddr_in address{.port = sock::swap16(listener.name().port),
                                      .address = net::kLoopback};
        EXPECT_EQ(guest.ask(kDxiConnect, s, guest.put(address), sizeof address), 0);
        // The module's connect has already succeeded: the listener holds the connection until it
        // is accepted here.
        const Connection accepted(*server_, listener.accept());
        const Task accepting([&] { dxi_Net_SSL_Accept(accepted); });

        ssl_config config{};
        config.verify = {.checks_name = 1, .checks_time = 1, .sends_alert = 1, .match_name = ""};
        // Copies without a limit, so `host` must fit in `match_name` with its final zero.
        std::strcpy(config.verify.match_name, host);
        const int object = guest.ask(kDxiSslObjNew, kClient);
        EXPECT_EQ(guest.ask(kDxiSslCertLoad, object, kCaList, guest.put("ca")), 0);
        const int con = guest.ask(kDxiSslConNew, object, kTls);
        EXPECT_EQ(guest.ask(kDxiSslConfigure, con, guest.put(config)), 0);
        EXPECT_EQ(guest.ask(kDxiSslFdSet, con, s), 0);
        const int result = guest.ask(kDxiSslConnect, con);
        // Every handle goes back, as a module has only a small share and this runs many times. The
        // connection goes before its socket, so that close_notify can still be sent.
        guest.ask(kDxiSslShutdown, con);
        guest.ask(kDxiSslObjFree, object);
        guest.ask(kDxiSocketClose, s);
        return result;
    }

  private:
    std::unique_ptr<Object> server_;
};

// Keeps one object for the connections, then asks until both shares are used up. The handles are
// not noted, so only a stop of the module gives them back.
void take_all(Guest& greedy) {
    const int object = greedy.ask(kDxiSslObjNew, kClient);
    while (greedy.ask(kDxiSslObjNew, kClient) != 0) continue;
    while (greedy.ask(kDxiSslConNew, object, kTls) != 0) continue;
}

// A connection that stays, with a key that is replaced meanwhile.
struct Lasting {
    Lasting() : client(kClient, {{kPskTable, "keys"}}), server(kServer, {{kPskTable, "keys"}}) {
        // Built in place, since a `Connection` cannot be copied.
        link.emplace(client, server);
        EXPECT_EQ(link->shake_hands(), kAccepted);
    }
    void use() {
        EXPECT_EQ(link->client.write("still here"), 10);
        EXPECT_EQ(link->server.read(), "still here");
    }

    // The order of the members counts: `link` is last and is therefore destroyed first, which ends
    // the connections before their objects are freed.
    const Object client, server;
    std::optional<Link> link;
};

TEST(TlsTogether, AnyMixOfUsersAndMishapsLeavesEachItsConnections) {
    // Differs from run to run. The trace shows it on a failure, and setting it here repeats the
    // same steps.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    const auto body = [seed] {
        std::mt19937 random(seed);
        Service service;
        Guest user, greedy;
        store_psk("keys", "id:01");
        std::optional<Lasting> lasting(std::in_place);
        constexpr std::pair<const char*, int> kHosts[] = {{"srv.test", kAccepted},
                                                          {"a.srv.test", kAccepted},
                                                          {"10.0.2.2", kAccepted},
                                                          {"a.b.srv.test", kBadName},
                                                          {"10.0.2.3", kBadName}};
        std::string steps;
        for (int step = 0; step < 25; ++step) {
            const auto& [host, result] = kHosts[random() % std::size(kHosts)];
            // Adds a digit from 0 to 6 to the history and switches on it. Two digits each go to
            // the firmware's and the module's connections, so these come twice as often as each of
            // the mishaps.
            switch (steps += "0123456"[random() % 7]; steps.back()) {
                case '0':
                case '1':
                    EXPECT_EQ(service.connect(host), result) << host << " after " << steps;
                    break;
                case '2':
                case '3':
                    EXPECT_EQ(service.connect(user, host), result) << host << " after " << steps;
                    break;
                case '4':
                    service.renew();
                    break;
                case '5':
                    // A key from 10 to 99, always two digits. The old connection must still work
                    // after the change; only then is it replaced by one that uses the new key.
                    store_psk("keys", "id:" + std::to_string(random() % 90 + 10));
                    lasting->use();
                    lasting.emplace();
                    break;
                case '6':
                    // The stop releases what the last round took, and the restarted module takes
                    // its whole share again.
                    greedy.stop();
                    greedy.start();
                    take_all(greedy);
                    break;
            }
            // Whatever the step did, the lasting connection must still carry data both in and out
            // of the layer.
            lasting->use();
        }
    };
    testing_clock_vote::run([&] {
        testing_module::start({});
        start();
        body();
    });
}

}  // namespace
