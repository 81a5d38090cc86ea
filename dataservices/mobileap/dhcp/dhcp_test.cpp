#include "dataservices/mobileap/dhcp/dhcp.h"

#include "dataservices/mobileap/dhcp/testing.h"
#include "dataservices/netservice/dnsproxy/dnsproxy.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/start/testing_transport.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_net;

constexpr std::uint8_t kDiscover = 1, kRequest = 3, kDecline = 4, kAck = 5, kNak = 6, kRelease = 7;
const Bytes kList = {55, 1, 3};

constexpr ip_addr on_cable(std::uint8_t host) { return net::ipv4(192, 168, 225, host); }

Bytes asking_for(std::uint8_t host) { return join(Bytes{50, 4}, bytes_of(on_cable(host))); }

void set_pool(std::uint8_t first, std::uint8_t last) {
    ASSERT_EQ(dhcps_set_range(on_cable(1), net::ipv4(255, 255, 255, 0), on_cable(first),
                              on_cable(last), 43200),
              0);
}

struct Client : Host {
    Bytes ask(const Bytes& message) {
        send(udp4({0, 68}, {net::kBroadcast, 67}, message));
        const auto answers = take();
        if (answers.empty()) return {};
        EXPECT_EQ(part(answers[0], 16, 8), join(bytes_of(net::kBroadcast), be16(67), be16(68)));
        return part(answers[0], 28);
    }
    int offer_to(std::uint8_t client) {
        const Bytes offer = ask(dhcp_message(kDiscover, client));
        return offer.empty() ? -1 : offer[19];
    }
    int verdict(std::uint8_t client, const Bytes& options, ip_addr own = 0) {
        return ask(dhcp_message(kRequest, client, options, own)).at(242);
    }
};

void with_server(const std::function<void(Client&)>& body) {
    dhcps_enter_hooks();
    dns_proxy_enter_hooks();
    testing_inet::run([&] {
        Client client;
        client.addresses.emplace();
        EXPECT_EQ(client.offer_to(1), -1) << "it is off";
        set_pool(20, 60);
        body(client);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Dhcp, OffersTheseBytes) {
    with_server([](Client& client) {
        const Bytes server = {192, 168, 225, 1};
        EXPECT_EQ(client.ask(dhcp_message(kDiscover)),
                  join(Bytes{2, 1, 6, 0, 0xAB, 0xCD, 0x12, 0x34, 0, 0, 0x80, 0, 0, 0, 0, 0},
                       Bytes{192, 168, 225, 20}, server, Bytes{0, 0, 0, 0, 2, 0, 0, 0, 0, 1},
                       Bytes(202), Bytes{99, 130, 83, 99, 53, 1, 2, 1, 4, 255, 255, 255, 0, 54, 4},
                       server, Bytes{28, 4, 192, 168, 225, 255, 3, 4}, server,
                       Bytes{51, 4, 0, 0, 0xA8, 0xC0, 6, 4}, server, Bytes{15, 0, 255}));
        dns_proxy_set_domain("lan");
        EXPECT_EQ(part(client.ask(dhcp_message(kDiscover)), 279),
                  (Bytes{15, 3, 'l', 'a', 'n', 255}));
    });
}

TEST(Dhcp, GrantsOnlyTheClientsOwnLease) {
    with_server([](Client& client) {
        EXPECT_EQ(client.verdict(1, join(asking_for(20), kList)), kNak);
        EXPECT_EQ(client.offer_to(1), 20);
        EXPECT_EQ(client.verdict(1, join(Bytes{0}, asking_for(20), Bytes{0, 0, 0}, kList)), kAck);
        EXPECT_EQ(client.verdict(1, kList, on_cable(20)), kAck);
        EXPECT_EQ(client.verdict(1, asking_for(20)), kAck) << "a simple client sends no list";
        EXPECT_EQ(client.verdict(1, join(asking_for(21), kList)), kNak);
        EXPECT_EQ(client.verdict(1, join(Bytes{12, 200}, asking_for(20), kList)), kNak);

        client.ask(dhcp_message(kRelease, 1, {}, on_cable(20)));
        EXPECT_EQ(client.offer_to(1), 20);
        client.verdict(1, kList, on_cable(20));
        for (std::uint8_t n = 2; n <= 11; ++n) EXPECT_EQ(client.offer_to(n), 19 + n);
        EXPECT_EQ(client.verdict(10, join(asking_for(29), kList)), kAck);
        EXPECT_EQ(client.verdict(11, join(asking_for(30), kList)), kNak);

        set_pool(100, 100);
        EXPECT_EQ(client.offer_to(2), 100);
        client.ask(dhcp_message(kRelease, 2, {}, on_cable(100)));
        EXPECT_EQ(client.offer_to(3), 100);
    });
}

TEST(Dhcp, ServesAHostWithANewHardwareAddressAtEachPlug) {
    with_server([](Client& client) {
        for (std::uint8_t n = 1; n <= 10; ++n) EXPECT_EQ(client.offer_to(n), 19 + n);
        EXPECT_EQ(client.offer_to(11), 30);
        EXPECT_EQ(client.verdict(11, join(asking_for(30), kList)), kNak) << "all are there";
        dhcps_host_has_left();
        EXPECT_EQ(client.verdict(1, kList, on_cable(20)), kAck) << "this one is back";
        for (std::uint8_t n = 11; n <= 100; ++n) {
            const int offered = client.offer_to(n);
            EXPECT_TRUE(offered >= 21 && offered <= 29) << offered;
            EXPECT_EQ(client.verdict(n, join(asking_for(offered), kList)), kAck);
            if (n % 9 == 0) dhcps_host_has_left();
            EXPECT_EQ(client.verdict(1, kList, on_cable(20)), kAck);
        }

        set_pool(100, 101);
        for (std::uint8_t n = 1; n <= 20; ++n) {
            const int offered = client.offer_to(n);
            EXPECT_EQ(offered, n == 1 ? 100 : 101);
            client.ask(dhcp_message(kRelease, n, {}, on_cable(offered)));
            if (n != 1) dhcps_host_has_left();
            client.verdict(1, kList, on_cable(100));
        }
    });
}

// As on a bridge of the host's, whose own cable stays in.
TEST(Dhcp, ServesNewClientsInPlaceOfThoseWhoseLeasesHaveRunOut) {
    with_server([](Client& client) {
        constexpr std::uint32_t kHalfMs = 43200 * 1000 / 2;
        for (std::uint8_t n = 1; n <= 10; ++n) {
            EXPECT_EQ(client.offer_to(n), 19 + n);
            EXPECT_EQ(client.verdict(n, asking_for(19 + n)), kAck);
        }
        testing_kernel::sleep_ms(kHalfMs);
        EXPECT_EQ(client.verdict(1, kList, on_cable(20)), kAck);
        EXPECT_EQ(client.offer_to(11), 30);
        EXPECT_EQ(client.verdict(11, join(asking_for(30), kList)), kNak) << "all may be there";
        testing_kernel::sleep_ms(kHalfMs);
        EXPECT_EQ(client.offer_to(11), 21);
        EXPECT_EQ(client.verdict(11, join(asking_for(21), kList)), kAck);
        EXPECT_EQ(client.verdict(1, kList, on_cable(20)), kAck);
    });
}

TEST(Dhcp, ServesTenAtOnceWhenAllAddressesHaveBeenGivenBack) {
    with_server([](Client& client) {
        for (std::uint8_t n = 1; n <= 41; ++n) {
            EXPECT_EQ(client.offer_to(n), 19 + n);
            client.ask(dhcp_message(kRelease, n, {}, on_cable(19 + n)));
        }
        for (std::uint8_t n = 101; n <= 110; ++n) {
            const int offered = client.offer_to(n);
            EXPECT_EQ(client.verdict(n, join(asking_for(offered), kList)), kAck) << offered;
        }
    });
}

TEST(Dhcp, GivesWhatIsGivenBackToWhoHasAskedInVain) {
    with_server([](Client& client) {
        for (std::uint8_t n = 1; n <= 10; ++n) EXPECT_EQ(client.offer_to(n), 19 + n);
        for (int last = 30; last <= 60; ++last) EXPECT_EQ(client.offer_to(11), last);
        EXPECT_EQ(client.offer_to(11), -1);
        client.ask(dhcp_message(kRelease, 5, {}, on_cable(24)));
        EXPECT_EQ(client.offer_to(11), 24);
        EXPECT_EQ(client.verdict(11, join(asking_for(24), kList)), kAck);
        EXPECT_EQ(client.offer_to(5), -1);
    });
}

TEST(Dhcp, KeepsNoPlaceForLongForWhoOnlyLooksForServers) {
    with_server([](Client& client) {
        EXPECT_EQ(client.offer_to(1), 20);
        EXPECT_EQ(client.verdict(1, asking_for(20)), kAck);
        for (std::uint8_t n = 2; n <= 10; ++n) EXPECT_EQ(client.offer_to(n), 19 + n);
        testing_kernel::sleep_ms(5000);
        EXPECT_EQ(client.verdict(11, asking_for(client.offer_to(11))), kNak) << "they may yet ask";
        testing_kernel::sleep_ms(5000);
        for (std::uint8_t n = 11; n <= 19; ++n)
            EXPECT_EQ(client.verdict(n, asking_for(client.offer_to(n))), kAck);
        EXPECT_EQ(client.verdict(20, asking_for(client.offer_to(20))), kNak);
    });
}

TEST(Dhcp, KeepsThePlaceOfWhoWasSeenToUseItsAddress) {
    with_server([](Client& client) {
        client.addresses = {on_cable(20)};
        EXPECT_EQ(client.offer_to(1), 20);
        EXPECT_EQ(client.verdict(1, asking_for(20)), kNak);
        client.addresses.emplace();  // it sleeps
        for (std::uint8_t n = 1; n <= 9; ++n)
            EXPECT_EQ(client.verdict(n, asking_for(client.offer_to(n))), kAck);
        testing_kernel::sleep_ms(10'000);
        EXPECT_EQ(client.verdict(10, asking_for(client.offer_to(10))), kNak);
    });
}

TEST(Dhcp, AnswersWhoRenewsALeaseAndNamesTheGatewaysEarlierAddress) {
    with_server([](Client& client) {
        const Bytes earlier = {54, 4, 192, 168, 1, 1};
        EXPECT_EQ(client.verdict(1, earlier, on_cable(20)), kAck);
        EXPECT_EQ(client.verdict(2, earlier, net::ipv4(192, 168, 1, 20)), kNak);
    });
}

// A bridge of the host's may lead to a network with a DHCP server of its own.
TEST(Dhcp, LeavesClientsToAnotherServerWhoseOfferTheyTake) {
    with_server([](Client& client) {
        const Bytes elsewhere = {50, 4, 192, 168, 1, 50, 54, 4, 192, 168, 1, 1};
        for (std::uint8_t n = 1; n <= 50; ++n) {
            EXPECT_GE(client.offer_to(n), 20);
            EXPECT_EQ(client.ask(dhcp_message(kRequest, n, elsewhere)), Bytes());
        }
        const int offered = client.offer_to(51);
        EXPECT_EQ(client.verdict(51, asking_for(offered)), kAck) << "they hold no places";
    });
}

// Others on a bridge of the host's don't notice that the module restarts.
TEST(Dhcp, LetsClientsKeepTheirAddressesWhenItHasForgottenThem) {
    with_server([](Client& client) {
        EXPECT_EQ(client.verdict(2, kList, on_cable(21)), kAck);
        EXPECT_EQ(client.verdict(3, kList, on_cable(21)), kNak);
        EXPECT_EQ(client.verdict(3, kList, on_cable(61)), kNak);
        EXPECT_EQ(client.offer_to(3), 20);
        EXPECT_EQ(client.verdict(1, kList, on_cable(20)), kAck);
        EXPECT_EQ(client.verdict(3, join(asking_for(20), kList)), kNak);

        client.addresses = {on_cable(22)};  // of one who has yet to renew its lease
        EXPECT_EQ(client.offer_to(3), 22);
        EXPECT_EQ(client.verdict(3, join(asking_for(22), kList)), kNak);
        EXPECT_EQ(client.offer_to(3), 23);
        EXPECT_EQ(client.verdict(3, join(asking_for(23), kList)), kAck);
        client.addresses = {on_cable(23)};
        EXPECT_EQ(client.offer_to(3), 23);
        EXPECT_EQ(client.verdict(3, kList, on_cable(23)), kAck) << "it is its own";
    });
}

TEST(Dhcp, OffersAnotherAddressInPlaceOfOneThatIsTaken) {
    with_server([](Client& client) {
        for (int last = 20; last < 30; ++last) {
            EXPECT_EQ(client.offer_to(1), last);
            EXPECT_EQ(client.ask(dhcp_message(kDecline, 1, asking_for(last))), Bytes());
        }
        EXPECT_EQ(client.offer_to(2), 20) << "when no place is left";
        EXPECT_EQ(client.verdict(2, join(asking_for(20), kList)), kAck);
    });
}

TEST(Dhcp, OffersADeclinedAddressAgainOnlyInItsTurn) {
    with_server([](Client& client) {
        EXPECT_EQ(client.offer_to(1), 20);
        client.ask(dhcp_message(kDecline, 1, asking_for(20)));
        for (std::uint8_t n = 1; n <= 9; ++n) EXPECT_EQ(client.offer_to(n), 20 + n);
        dhcps_host_has_left();
        EXPECT_EQ(client.offer_to(10), 20) << "it may be free again";
        client.ask(dhcp_message(kDecline, 10, asking_for(20)));
        EXPECT_EQ(client.offer_to(10), 21);
    });
}

TEST(Dhcp, TakesTheOptionsInAnyOrder) {
    with_server([](Client& client) {
        client.offer_to(1);
        const Bytes options = {50,  4, 192, 168, 225, 20, 53, 1,  3, 54, 4,   192, 168,
                               225, 1, 55,  3,   1,   3,  6,  57, 2, 5,  192, 255};
        const Bytes request = join(part(dhcp_message(kRequest), 0, 240), options);
        EXPECT_EQ(part(client.ask(request), 240, 3), (Bytes{53, 1, kAck}));
    });
}

TEST(Dhcp, IgnoresWhatIsNoRequestFromTheCable) {
    with_server([](Client& client) {
        const Bytes good = dhcp_message(kDiscover);
        for (const auto& [at, value] :
             {std::pair{0, 2}, {236, 0}, {240, 61}, {241, 0}, {241, 9}, {242, 8}}) {
            Bytes bad = good;
            bad[at] = value;
            EXPECT_EQ(client.ask(bad), Bytes()) << at;
        }
        for (const std::size_t size : {1, 240, 242})
            EXPECT_EQ(client.ask(part(good, 0, size)), Bytes());
        Tap network;
        network.send(udp4({kGateway, 68}, {kModule, 67}, good));
        EXPECT_TRUE(network.take().empty());
    });
}

TEST(Dhcp, TellsTheProxyANameThatComesBeforeTheAddress) {
    with_server([](Client& client) {
        dns_proxy_enable(sock::kInet, 0);
        for (const auto& [name, is_known] : {std::pair{"WPADx", false}, {"phone", true}}) {
            client.offer_to(1);
            client.verdict(1, join(Bytes{12, 5}, text(name), asking_for(20), kList));
            client.addresses = {kHost};
            client.send(udp4({kHost, 4000}, {kModuleOnCable, 53},
                             join(be32(0x100), be16(1), Bytes(6), Bytes{5}, text(name), Bytes{0},
                                  be32(0x10001))));
            const auto answers = client.take();
            ASSERT_EQ(answers.size(), 1u) << name;
            EXPECT_EQ(part(answers[0], answers[0].size() - 4) == bytes_of(kHost), is_known) << name;
        }
    });
}

// An input is a message without the zeros between the client's address and the options.
TEST(Dhcp, MutatedRequestsGetOnlyAddressesOfThePool) {
    const auto sample = [](const Bytes& message) {
        const Bytes bytes = join(part(message, 0, 34), part(message, 236));
        return std::string(bytes.begin(), bytes.end());
    };
    const std::vector<std::string> samples = {
        sample(dhcp_message(kDiscover, 2, kList)),
        sample(dhcp_message(kRequest, 1, join(Bytes{12, 5}, text("phone"), asking_for(20), kList))),
        sample(dhcp_message(kRequest, 1, kList, on_cable(20))),
        sample(dhcp_message(kRelease, 1, {}, on_cable(20))),
    };
    with_server([&](Client& client) {
        dns_proxy_enable(sock::kInet, 0);
        const auto parse = [&](std::string_view input) {
            for (const int first : {21, 20}) set_pool(first, 60);  // the search begins anew
            client.offer_to(1);
            const Bytes bytes = join(input.substr(0, 1200));
            const Bytes answer = client.ask(join(part(bytes, 0, 34), Bytes(202), part(bytes, 34)));
            if (answer.empty() || answer.at(242) == kNak) return;
            EXPECT_EQ(part(answer, 16, 3), (Bytes{192, 168, 225}));
            EXPECT_TRUE(answer[19] >= 20 && answer[19] <= 60) << int{answer[19]};
        };
        testing_mutate::run(samples, parse, 1500);
    });
}

}  // namespace
