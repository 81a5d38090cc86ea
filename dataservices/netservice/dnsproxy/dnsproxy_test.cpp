#include "dataservices/netservice/dnsproxy/dnsproxy.h"

#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/start/testing_transport.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_net;
using namespace std::string_view_literals;
using testing_kernel::sleep_ms;
using Packets = std::vector<Bytes>;

constexpr ip_addr kFound = net::ipv4(198, 51, 100, 7);

// The labels come in wire form, each behind its length, as in "\3web\4test"; the closing zero is
// added here. A wrong length or a pointer thus reaches the proxy as written.
Bytes question(std::string_view labels, unsigned type = 1, unsigned flags = 0x100,
               unsigned additional = 0) {
    return join(be16(0x1234), be16(flags), be16(1), be32(0), be16(additional), text(labels),
                Bytes{0}, be16(type), be16(1));
}

// On link 1, the first server is silent or not; both know only names that begin with "web". Each is
// an alias. Nobody answers for those that begin with "x".
struct Ends {
    Ends() {
        dxi_Net_DNSc_Add_Server_on_iface("10.0.3.3", 0, "rmnet_data1");
        dxi_Net_DNSc_Add_Server_on_iface("10.0.3.4", 1, "rmnet_data1");
        dns_proxy_enable(sock::kInet, 1);
        network.on_packet = [this](const Bytes& query) {
            ++queries;
            const auto ip = header4(query);
            const bool is_first = ip.destination == address_on(1, 3);
            // Offsets count from the IP header: its 20 bytes and 8 of UDP put the message at 28,
            // the question at 40 and the first letter of the name at 41.
            if ((first_is_silent && is_first) || query.at(41) == 'x') return;
            last_server = ip.destination;
            const bool refuses = first_refuses && is_first;
            const bool knows = !refuses && part(query, 41, 3) == text("web");
            // The query ends in two bytes of type and two of class, so the low byte of the type is
            // third from the end; 28 asks for IPv6.
            const bool has_it = knows && !(knows_only_ipv4 && query.at(query.size() - 3) == 28);
            const Bytes real = join(text("\4real"), Bytes{0}),
                        in_a_minute = join(be16(1), be32(60));
            // The alias belongs to the name of the question (0xC00C points back to it) and leads
            // to "real"; only the record under that name has the address. An IPv6 query may get
            // the alias alone, which is a known name without data.
            const Bytes alias = join(be32(0xC00C0005), in_a_minute, be16(real.size()), real);
            const Bytes record = join(real, be16(1), in_a_minute, be16(4), bytes_of(kFound));
            // The low four bits are the code: 5 refuses, 0 is success, 3 says that there is no
            // such name.
            const unsigned flags = refuses ? 0x8185 : knows ? 0x8180 : 0x8183;
            const Bytes answer =
                join(part(query, 28, 2), be16(flags), be16(1), be16(knows + has_it), be32(0),
                     part(query, 40), knows ? alias : Bytes(), has_it ? record : Bytes());
            const auto port = static_cast<std::uint16_t>(query[20] << 8 | query[21]);
            network.send(udp4({ip.destination, 53}, {ip.source, port}, answer));
        };
    }
    // The answer, or nothing.
    Bytes ask(const Bytes& message, std::uint32_t wait_ms = 250) {
        host.send(udp4({kHost, 4000}, {kModuleOnCable, 53}, message));
        sleep_ms(wait_ms);
        // This takes everything that has arrived, late answers to earlier questions included, and
        // only the last one is returned, without its 28 bytes of headers.
        const Packets answers = host.take();
        return answers.empty() ? Bytes() : part(answers.back(), 28);
    }
    // Skips the header (12), the labels, the closing zero with type and class (5) and what
    // precedes the address in its record (12). For "\3web" the address starts at 12 + 4 + 5 + 12 =
    // 33.
    Bytes address_of(std::string_view labels, unsigned type = 1) {
        return part(ask(question(labels, type)), 12 + labels.size() + 5 + 12);
    }

    Tap first{0}, network{1};
    Host host;
    bool first_is_silent = false, first_refuses = false, knows_only_ipv4 = false;
    ip_addr last_server = 0;
    unsigned queries = 0;
};

// The pools are checked right after the body, while both ends still exist, so a body has to leave
// time for what it has started to come to its end.
void with_proxy(const std::function<void(Ends&)>& body) {
    dns_proxy_enter_hooks();
    testing_inet::run([&] {
        Ends ends;
        body(ends);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(DnsProxy, AnswersWhenTheClientHasTheAddressAndThenAtOnce) {
    with_proxy([](Ends& ends) {
        // One record under the name that was asked: the proxy does not pass the alias on. The last
        // bytes before the address are the low byte of the lifetime and the length, 4.
        const auto expected = [](std::uint8_t seconds) {
            return join(text("\x12\x34\x81\0\0\1\0\1\0\0\0\0\3web\4test\0\0\1\0\1"
                             "\xC0\x0C\0\1\0\1\0\0\0"sv),
                        Bytes{seconds}, text("\0\4\xC6\x33\x64\7"sv));
        };
        EXPECT_EQ(ends.ask(question("\3web\4test")), expected(60));
        sleep_ms(30'000);
        // 60 s less the 30.25 s that have passed leave 29 whole ones. Without any wait, the answer
        // can only be one that the module still has, hence the single query.
        EXPECT_EQ(ends.ask(question("\3web\4test"), 0), expected(29)) << "a host may keep it, too";
        EXPECT_EQ(ends.queries, 1u);
        EXPECT_EQ(ends.address_of("\5NX510"), bytes_of(kModule));
        EXPECT_EQ(ends.address_of("\7web_cam\5_own-"), bytes_of(kFound)) << "no host name";

        // The second server is asked after two seconds: nothing has come at 1.5 s, the answer has
        // at 2.7 s.
        ends.first_is_silent = true;
        EXPECT_EQ(ends.ask(question("\4web2"), 1500), Bytes());
        sleep_ms(1200);
        EXPECT_EQ(ends.host.take().size(), 1u) << "the second server";

        ends.first_is_silent = false;
        ends.first_refuses = true;
        EXPECT_EQ(ends.address_of("\4web3"), bytes_of(kFound)) << "the second server, at once";
    });
}

TEST(DnsProxy, TakesAnAnswerAsLateAsItsClientDoes) {
    with_proxy([](Ends& ends) {
        // Without a handler the queries stay in `network`, and the test can answer one of them
        // whenever it likes.
        const auto answer = std::exchange(ends.network.on_packet, nullptr);
        ends.ask(question("\3web"), 5000);
        // The same question finds its open place and moves the end from 6 s to 5 + 6 = 11 s. The
        // answer at 7 s is therefore still taken, and sent once, as both questions share the
        // place.
        EXPECT_EQ(ends.ask(question("\3web"), 2000), Bytes()) << "asked again";
        answer(ends.network.take().at(0));
        sleep_ms(250);
        EXPECT_EQ(ends.host.take().size(), 1u);
    });
}

TEST(DnsProxy, SaysAtOnceWhatItHasNoAddressFor) {
    with_proxy([](Ends& ends) {
        const std::pair<Bytes, unsigned> kCases[] = {
            {question("\3web", 28), 0x8180},  // IPv6 is off
            {question("\4none"), 0x8183},
            {question("\3web", 12), 0x8184},
            {question("\5nx510", 28), 0x8180},
        };
        // Each refusal to give an address has the identifier, the flags, one question, six zero
        // bytes for the other three counts, and the question itself. A type that is no address
        // gets code 4 without any query.
        for (const auto& [asked, flags] : kCases) {
            EXPECT_EQ(ends.ask(asked),
                      join(part(asked, 0, 2), be16(flags), be16(1), Bytes(6), part(asked, 12)));
        }
        // An empty name, type 41 and eight zero bytes make up the one additional record that a
        // question may carry.
        const Bytes offers_more =
            join(question("\3web", 1, 0x100, 1), Bytes{0}, be16(41), Bytes(8));
        EXPECT_EQ(part(ends.ask(offers_more), 33), bytes_of(kFound));
    });
}

TEST(DnsProxy, DropsWhatIsNoQuestion) {
    with_proxy([](Ends& ends) {
        std::string endless;
        // Five labels of the longest permitted length take 320 bytes, more than a DNS name may
        // have.
        for (int i = 0; i < 5; ++i) endless += '\x3F' + std::string(63, 'w');
        // In turn: a response, another opcode, two additional records, a label longer than the
        // message, a pointer in place of a label, a name too long, an empty one, a dot and a line
        // feed within a label, a message that ends before its class (12 + 4 + 1 + 2 = 19), and a
        // single byte.
        for (const Bytes& message :
             {question("\3web", 1, 0x8100), question("\3web", 1, 0x2800),
              question("\3web", 1, 0x100, 2), question("\x30web"), question("\3web\xC0\x0C"),
              question(endless), question(""), question("\5web.a"), question("\5web\na"),
              part(question("\3web"), 0, 19), Bytes{1}}) {
            EXPECT_EQ(ends.ask(message), Bytes());
        }
        // The module's own name would be answered from here without a server, so silence shows
        // that the link on which a question arrives decides first.
        ends.first.send(udp4({kGateway, 4000}, {kModule, 53}, question("\5nx510")));
        EXPECT_EQ(ends.first.take(), Packets{});
        EXPECT_EQ(ends.queries, 0u);
    });
}

// A C library asks for both families at once, and waits for both answers.
TEST(DnsProxy, ThirtyNamesAtOnceAreAnsweredWithinASecond) {
    with_proxy([](Ends& ends) {
        dns_proxy_enable(sock::kInet6, 1);
        ends.knows_only_ipv4 = true;
        ends.ask(question("\5nx510"));  // the host's link address is known afterwards
        for (std::uint16_t number = 10; number < 40; ++number) {
            const std::string labels = "\5web" + std::to_string(number);
            // Both questions have the same identifier and port; only the type keeps them apart in
            // the proxy's places.
            for (const unsigned type : {1, 28}) {
                ends.host.send(udp4({kHost, number}, {kModuleOnCable, 53}, question(labels, type)));
            }
        }
        // One client may have 48 names asked at a time, so the last 12 of these 60 wait for a
        // later poll.
        sleep_ms(1000);
        const Packets answers = ends.host.take();
        EXPECT_EQ(answers.size(), 60u);
        // Byte 35 is the low byte of the answer count, 28 + 7: the IPv4 half has a record, the
        // IPv6 half has none.
        EXPECT_EQ(std::ranges::count_if(answers, [](const Bytes& one) { return one.at(35) == 1; }),
                  30);
        EXPECT_EQ(ends.queries, 60u);
    });
}

TEST(DnsProxy, NamesThatNobodyAnswersKeepNoOtherWaiting) {
    with_proxy([](Ends& ends) {
        const auto ask_for_many = [&](std::uint16_t first, std::uint16_t end) {
            for (std::uint16_t number = first; number < end; ++number) {
                const std::string labels = "\4x" + std::to_string(number);
                ends.host.send(udp4({kHost, number}, {kModuleOnCable, 53}, question(labels)));
            }
            sleep_ms(250);
        };
        // These 40 stay open for 6 s, longer than the rest of the test takes, yet are below both
        // limits.
        ask_for_many(100, 140);
        EXPECT_EQ(ends.address_of("\3web"), bytes_of(kFound));
        const ip_addr other = net::ipv4(192, 168, 225, 21);
        std::uint16_t first = 140;
        // Up to 155 there are 55 open names, more than the 48 that may be asked; up to 240 they
        // also fill the 64 open places. Another client gets through both times, by the four places
        // kept for those with fewer questions.
        for (const std::uint16_t end : {155, 240}) {
            ask_for_many(std::exchange(first, end), end);
            const std::string labels = "\6web" + std::to_string(end);
            ends.host.send(udp4({other, end}, {kModuleOnCable, 53}, question(labels)));
            sleep_ms(250);
            EXPECT_EQ(ends.host.take().size(), 1u) << "of another client";
        }
    });
}

TEST(DnsProxy, AsksTheCallsOwnServersWhateverOthersHaveSet) {
    with_proxy([](Ends& ends) {
        EXPECT_EQ(ends.address_of("\3web"), bytes_of(kFound)) << "by another one";
        for (unsigned slot = 0; slot < 2; ++slot) {
            dxi_Net_DNSc_Del_Server_on_iface(slot, "rmnet_data1");
            dxi_Net_DNSc_Add_Server_on_iface(slot == 0 ? "192.0.2.1" : "192.0.2.2", slot,
                                             "rmnet_data1");
        }
        dns::Servers servers;
        // The first answer came from server 3, so seeing server 4 here proves that the name was
        // asked again and not taken from what the other servers had said.
        const ip_addr own = address_on(1, 4);
        servers.add(sock::kInet, &own);
        dns_proxy_enable(sock::kInet, 1, servers);
        EXPECT_EQ(ends.address_of("\3web"), bytes_of(kFound));
        EXPECT_EQ(ends.last_server, own);
    });
}

TEST(DnsProxy, WaitsForASilentServerOnlyOnce) {
    with_proxy([](Ends& ends) {
        dns::Servers servers;
        for (const std::uint8_t host : {3, 4}) {
            const ip_addr server = address_on(1, host);
            servers.add(sock::kInet, &server);
        }
        dns_proxy_enable(sock::kInet, 1, servers);
        ends.first_is_silent = true;
        EXPECT_EQ(ends.ask(question("\4web1"), 1500), Bytes());
        EXPECT_NE(ends.ask(question("\4web2"), 1200), Bytes()) << "this one is of the first name";
        EXPECT_EQ(ends.address_of("\4web3"), bytes_of(kFound)) << "the second server, at once";
        sleep_ms(1500);
        EXPECT_EQ(ends.host.take().size(), 1u) << "what was asked before goes on in turn";

        ends.first_is_silent = false;
        EXPECT_EQ(ends.address_of("\4web4"), bytes_of(kFound));
        EXPECT_EQ(ends.last_server, address_on(1, 4));
        sleep_ms(596'500);
        const auto answer = std::exchange(ends.network.on_packet, nullptr);
        EXPECT_EQ(ends.ask(question("\4late"), 3000), Bytes());
        answer(ends.network.take().at(0));
        ends.network.on_packet = answer;
        sleep_ms(250);
        EXPECT_EQ(ends.host.take().size(), 1u);
        EXPECT_EQ(ends.address_of("\4web5"), bytes_of(kFound));
        EXPECT_EQ(ends.last_server, address_on(1, 3)) << "it may know more";

        ends.first_refuses = true;  // as a private one does with names of the internet
        EXPECT_EQ(ends.address_of("\4web6"), bytes_of(kFound));
        ends.first_refuses = false;
        EXPECT_EQ(ends.address_of("\4web7"), bytes_of(kFound));
        EXPECT_EQ(ends.last_server, address_on(1, 3)) << "it is not silent";
    });
}

TEST(DnsProxy, WaitsForASilentServerOnlyOnceAlsoBesideOneThatRefuses) {
    with_proxy([](Ends& ends) {
        dns::Servers servers;
        for (const std::uint8_t host : {5, 3, 4}) {
            const ip_addr server = address_on(1, host);
            servers.add(sock::kInet, &server);
        }
        dns_proxy_enable(sock::kInet, 1, servers);
        ends.first_refuses = true;
        // Server 5 stays silent, 3 refuses and 4 knows the name. The lambda holds a copy of the
        // earlier handler, taken before it is replaced.
        ends.network.on_packet = [answer = ends.network.on_packet](const Bytes& query) {
            if (header4(query).destination != address_on(1, 5)) answer(query);
        };
        EXPECT_NE(ends.ask(question("\4web1"), 2500), Bytes());
        EXPECT_EQ(ends.address_of("\4web2"), bytes_of(kFound));
    });
}

TEST(DnsProxy, FindsWhatTheSecondServerKnowsAlsoWhereARefusalTakesLong) {
    with_proxy([](Ends& ends) {
        ends.first_refuses = true;
        const auto answer = std::exchange(ends.network.on_packet, nullptr);
        EXPECT_EQ(ends.ask(question("\4web1"), 2500), Bytes());
        const Packets queries = ends.network.take();
        ASSERT_EQ(queries.size(), 2u);
        // The refusal arrives at 2.5 s and the address at 4.5 s, just before the 4.6 s after which
        // a refusal would be passed on.
        answer(queries[0]);
        sleep_ms(2000);
        answer(queries[1]);
        sleep_ms(50);
        const Packets answers = ends.host.take();
        ASSERT_EQ(answers.size(), 1u);
        EXPECT_EQ(part(answers[0], answers[0].size() - 4), bytes_of(kFound));
    });
}

// A network may name its only server twice.
TEST(DnsProxy, TellsAtOnceThatTheOnlyServerRefuses) {
    with_proxy([](Ends& ends) {
        dns::Servers servers;
        const ip_addr only = address_on(1, 3);
        for (int i = 0; i < 2; ++i) servers.add(sock::kInet, &only);
        dns_proxy_enable(sock::kInet, 1, servers);
        ends.first_refuses = true;
        EXPECT_EQ(part(ends.ask(question("\3web")), 2, 2), be16(0x8185));
        EXPECT_EQ(ends.queries, 1u);
    });
}

TEST(DnsProxy, TellsThatAServerRefusesAlsoWhenTheOtherIsSilent) {
    with_proxy([](Ends& ends) {
        ends.first_refuses = true;
        ends.network.on_packet = [answer = ends.network.on_packet](const Bytes& query) {
            if (header4(query).destination == address_on(1, 3)) answer(query);
        };
        EXPECT_EQ(ends.ask(question("\3web"), 3500), Bytes()) << "a slow one may know the name";
        // Now at 4.9 s: past the 4.6 s of hope and one more poll. The client gets code 2, a server
        // failure.
        sleep_ms(1400);
        const Packets answers = ends.host.take();
        ASSERT_EQ(answers.size(), 1u);
        EXPECT_EQ(part(answers[0], 28 + 2, 2), be16(0x8182));
        sleep_ms(3000);
    });
}

TEST(DnsProxy, KnowsFiveLocalNamesWhole) {
    with_proxy([](Ends& ends) {
        dns_proxy_set_domain("lan");
        dns_proxy_enable(sock::kInet6, 1);
        std::uint8_t last = 20;
        // The table has five entries, so "sixth" is not kept. "lap" is the beginning of "laptop"
        // and must not be taken for it.
        for (const std::string_view name : {"laptop", "lap", "g", "h", "i", "sixth"}) {
            dns_proxy_learn(name.data(), name.size(), net::ipv4(192, 168, 225, last++));
        }
        EXPECT_EQ(ends.address_of("\6laptop"), (Bytes{192, 168, 225, 20}));
        EXPECT_EQ(ends.address_of("\3LAP\3lan"), (Bytes{192, 168, 225, 21}));
        EXPECT_EQ(ends.address_of("\5sixth"), Bytes());
        // A known host without an address of that family gets an empty answer, and no server is
        // asked.
        EXPECT_EQ(ends.address_of("\3lap", 28), Bytes());

        EXPECT_EQ(dns_proxy_set("sixth", kDnsProxyAdd, sock::kInet6, &kHost6), -1);
        EXPECT_EQ(dns_proxy_set("lap", kDnsProxyAdd, sock::kInet6, &kHost6), 0);
        EXPECT_EQ(ends.address_of("\3lap", 28), join(kHost6.bytes));
        // Deleting frees the entire entry, whichever family is given, and reads no address; that
        // makes room for "sixth".
        dns_proxy_set("g", kDnsProxyDelete, sock::kInet, nullptr);
        EXPECT_EQ(dns_proxy_set("sixth", kDnsProxyAdd, sock::kInet6, &kHost6), 0);
    });
}

TEST(DnsProxy, MutatedQuestionsAndHostNamesKeepNoLaterOneWaiting) {
    with_proxy([](Ends& ends) {
        dns_proxy_set_domain("lan");
        std::vector<std::string> samples = {"laptop"};
        for (const std::string_view labels : {"\3web\4test", "\6laptop\3lan", "\5NX510", "\1g"}) {
            const Bytes message = question(labels);
            samples.emplace_back(message.begin(), message.end());
        }
        // Each input serves as a host name and as a message, cut to 1400 bytes to fit one packet.
        // Whatever it does, the module's own name must be answered afterwards.
        const auto parse = [&](std::string_view input) {
            dns_proxy_learn(input.data(), input.size(), kHost);
            ends.ask(part(text(input), 0, 1400), 450);
            EXPECT_EQ(ends.address_of("\5nx510"), bytes_of(kModule));
        };
        testing_mutate::run(samples, parse, 500);
    });
}

}  // namespace
