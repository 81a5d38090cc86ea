/*
 * Drives the translator with whole packets from both ends and compares what comes out byte for
 * byte. A body runs inside with_nat, which enters the hooks, configures the interfaces and, once
 * the body is over, clears the mappings and demands every packet buffer back. Ends joins the two
 * ends: out() sends from the cable's host and takes what reached the network, and in() goes the
 * other way. The bodies build on state that grows from step to step, such as the next free port,
 * the sequence shift of an FTP connection and the time passed in sleep_ms, so the order of their
 * steps matters. Mappings get ports counted up from 1054, which is why the expected packets can
 * name them.
 */
#include "dataservices/netservice/nat/nat.h"

#include "core/memory/heap.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/inet/testing_mutated.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ping/dxi_ping.h"
#include "dataservices/netservice/start/testing_transport.h"

namespace {

using namespace testing_net;
using testing_inet::Socket;
using testing_kernel::sleep_ms;
using Packets = std::vector<Bytes>;

constexpr ip_addr kFar = net::ipv4(198, 51, 100, 7), kOther = net::ipv4(198, 51, 100, 8);
// Bits of the flags byte in a TCP header, so that kSyn | kAck is 18. Where an answer is judged by
// its flags alone, this byte is at 33 of the packet: 20 bytes of IP header and 13 into the TCP
// one.
constexpr std::uint8_t kFin = 1, kSyn = 2, kRst = 4, kAck = 16;
// kPublic is what kInside looks like from outside if its mapping is the first to take a port from
// the range. A test in which something else took a port before must expect 1055 or later.
constexpr At kInside{kHost, 5000}, kPublic{kModule, 1054}, kServer{kFar, 80};

struct Ends {
    Tap network;
    Host host;

    // The comma makes the sending come first and returns what the far end got. Packets that go
    // back to the sender, such as an error from the module, stay at the sending end until somebody
    // takes them there, so a test that goes on to look at that end has to empty it first.
    Packets out(const Bytes& packet) { return host.send(packet), network.take(); }
    Packets in(const Bytes& packet) { return network.send(packet), host.take(); }
};

// Interface 5 is the cable and interface 0 the data call. The body has to leave nothing in use
// that the clearing at the end doesn't free, or the check of the pools fails for it.
void with_nat(const std::function<void(Ends&)>& body) {
    nat_enter_hooks();
    testing_inet::run([&] {
        Ends ends;
        nat_config_ifaces(true, 5, 0);
        // Saved once for all the tests, and static so that the lambda below needs no capture.
        // Saving it anew each time could pick up a replacement that an earlier test had left in
        // the hook.
        static const auto numbers = net::hooks.random;
        // Gives 0 to the first caller and puts the saved function back in the same step, so one
        // draw alone is fixed. The first port is the range's first one plus the number drawn, thus
        // 1054 + 0.
        net::hooks.random = [] { return net::hooks.random = numbers, 0u; };  // it begins at 1054
        body(ends);
        nat_db_clear();
        ends.host.take();
        EXPECT_TRUE(pools_are_full());
    });
}

// The identifier is the upper half of the word after the checksum and the sequence number, here
// zero, the lower one: 9 becomes 0x00090000. Type 8 asks and type 0 answers.
Bytes echo(ip_addr from, ip_addr to, std::uint8_t type, std::uint16_t id = 9) {
    return ip4_packet(from, to, net::kIcmp, icmp(type, 0, id << 16, pattern(8)));
}

// Type 3 with code 3 says that a port can't be reached. The 28 bytes quoted by default are an IP
// header and 8 bytes more, just enough for the ports by which the mapping is found.
Bytes unreachable(ip_addr from, ip_addr to, const Bytes& about, std::size_t quoted = 28) {
    return ip4_packet(from, to, net::kIcmp, icmp(3, 3, 0, part(about, 0, quoted)));
}

// Cuts after 800 bytes of the IP payload. The first half has the bit for more fragments, and the
// second has the offset 100, which counts in units of 8 bytes. Ports and checksum are in the first
// half only, and that checksum is still the one of the whole datagram.
Packets halves(const Bytes& packet) {
    const auto ip = header4(packet);
    return {ip4_packet(ip.source, ip.destination, ip.protocol, part(packet, 20, 800), {0x2000}),
            ip4_packet(ip.source, ip.destination, ip.protocol, part(packet, 820), {100})};
}

TEST(Nat, TranslatesEachProtocolBothWaysAndNothingElse) {
    with_nat([](Ends& ends) {
        EXPECT_EQ(ends.out(tcp4(kInside, kServer, kSyn)), Packets{tcp4(kPublic, kServer, kSyn)});
        EXPECT_EQ(ends.in(tcp4(kServer, kPublic, kSyn | kAck)),
                  Packets{tcp4(kServer, kInside, kSyn | kAck)});
        // TCP and UDP ports are separate, so TCP's 1054 means nothing for a datagram. The module
        // answers this one itself, and the take() after it removes that answer.
        EXPECT_EQ(ends.in(udp4(kServer, kPublic)), Packets{}) << "the port is TCP's";
        ends.network.take();

        EXPECT_EQ(ends.out(udp4(kInside, kServer)), Packets{udp4({kModule, 1055}, kServer)});
        // The mapping was made by a datagram to kServer, yet another peer may use it too: for UDP
        // it belongs to the host's address and port and not to one peer.
        EXPECT_EQ(ends.in(udp4({kOther, 80}, {kModule, 1055})),
                  Packets{udp4({kOther, 80}, kInside)});
        EXPECT_EQ(ends.out(udp4(kInside, {kOther, 443})),
                  Packets{udp4({kModule, 1055}, {kOther, 443})})
            << "who hears of it from a third one finds the host there";
        // Bytes 26 and 27 are the UDP checksum, where zero means that there is none. It has to
        // stay zero, because an adjustment for the new address would turn it into a wrong
        // checksum.
        Bytes unchecked = udp4(kInside, kServer);
        unchecked[26] = unchecked[27] = 0;
        EXPECT_EQ(part(ends.out(unchecked).at(0), 26, 2), be16(0));

        const ip_addr second = net::ipv4(192, 168, 225, 21);
        // Both hosts use identifier 9 and both keep it, since they ask different servers. The
        // address of the server that answers decides whose reply it is.
        EXPECT_EQ(ends.out(echo(kHost, kFar, 8)), Packets{echo(kModule, kFar, 8)});
        ends.out(echo(second, kOther, 8));
        EXPECT_EQ(ends.in(echo(kFar, kModule, 0)), Packets{echo(kFar, kHost, 0)});
        EXPECT_EQ(ends.in(echo(kOther, kModule, 0)), Packets{echo(kOther, second, 0)});

        // A packet from the network that already names the host's own address is dropped and
        // counted, even though a mapping for that host exists.
        EXPECT_EQ(ends.in(udp4(kServer, kInside)), Packets{});
        EXPECT_EQ(nat_stats_get().aimed_inside, 1u);
        ends.host.send(echo(kHost, kModuleOnCable, 8));
        EXPECT_EQ(ends.host.take().size(), 1u);
    });
}

// All pings of a Windows host have the same identifier as those of the next one.
TEST(Nat, TellsApartWhoPingsTheSameServer) {
    with_nat([](Ends& ends) {
        const ip_addr second = net::ipv4(192, 168, 225, 21);
        const Bytes asked = echo(second, kFar, 8, 1);
        EXPECT_EQ(ends.out(echo(kHost, kFar, 8, 1)), Packets{echo(kModule, kFar, 8, 1)});
        // Identifier 1 towards kFar is taken by the first host, so the second one gets a number
        // from the port range. Asking twice shows that the mapping is found again; a new one would
        // come out as 1055.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(ends.out(asked), Packets{echo(kModule, kFar, 8, 1054)});
        EXPECT_EQ(ends.in(echo(kFar, kModule, 0, 1)), Packets{echo(kFar, kHost, 0, 1)});
        EXPECT_EQ(ends.in(echo(kFar, kModule, 0, 1054)), Packets{echo(kFar, second, 0, 1)});
        // The error comes from a router and not from the server that was pinged, so the mapping
        // must be found by the quoted packet. In the quote, identifier 1054 has to become 1 again.
        EXPECT_EQ(ends.in(unreachable(kOther, kModule, echo(kModule, kFar, 8, 1054))),
                  Packets{unreachable(kOther, second, asked)});
    });
}

TEST(Nat, TellsTheModulesPingsFromAHosts) {
    with_nat([](Ends& ends) {
        ends.out(echo(kHost, kFar, 8, 1));  // as the module's first one has
        int outcome = -1;
        testing_kernel::spawn("pinger", 120, [&] { outcome = dxi_Net_Ping(kFar, 8); });
        // Bytes 24 and 25 are the identifier. The module passes over 1, which the host's mapping
        // holds towards this server, and takes 2. In turn the host's own 2 is changed to 1054
        // below.
        EXPECT_EQ(part(ends.network.take().at(0), 24, 2), be16(2));
        EXPECT_EQ(ends.out(echo(kHost, kFar, 8, 2)), Packets{echo(kModule, kFar, 8, 1054)});
        EXPECT_EQ(ends.in(echo(kFar, kModule, 0, 2)), Packets{});
        // It was -1 until the ping returned, so 0 means that the reply with identifier 2 reached
        // the module and wasn't passed to the host.
        EXPECT_EQ(outcome, 0);
    });
}

TEST(Nat, GivesTheNextHostOtherPortsThanTheLastOneHasLeftOpen) {
    with_nat([](Ends& ends) {
        // The hook gives the same number in both rounds, so a fresh start from it would give 2000
        // twice. That the second round has 2001 shows that the count of ports goes on across
        // nat_db_clear(). A late answer for the former host then doesn't find the next one.
        net::hooks.random = [] { return 2000u - net::kFirstNatPort; };
        for (const std::uint16_t port : {2000, 2001}) {
            nat_config_ifaces(true, 5, 0);
            EXPECT_EQ(ends.out(udp4(kInside, kServer)), Packets{udp4({kModule, port}, kServer)});
            nat_db_clear();
        }
    });
}

TEST(Nat, GoesOnWhenTheNextCallHasTheSameAddress) {
    with_nat([](Ends& ends) {
        const Bytes push = tcp4(kServer, kPublic, kAck);
        ends.out(tcp4(kInside, kServer, kSyn));
        // A pause stops the translation but keeps the mappings. The configuration after it
        // compares the outside addresses: the same one lets the connection go on, and the one of
        // interface 1 empties the table.
        nat_pause();
        EXPECT_EQ(ends.in(push), Packets{});
        nat_config_ifaces(true, 5, 0);
        EXPECT_EQ(ends.in(push), Packets{tcp4(kServer, kInside, kAck)});
        nat_config_ifaces(true, 5, 1);
        EXPECT_EQ(nat_stats_get().entries, 0u) << "it has another one";
    });
}

TEST(Nat, ReachesThePeerWithTheLastAddressOfADataCallsSubnet) {
    with_nat([](Ends& ends) {
        // With this mask the subnet has 32 addresses, and the one ending in 31 would be its
        // broadcast address. On a data call it can be an ordinary peer, so the packet must be
        // translated and sent like any other.
        net_if_apply_ipv4("rmnet_data0", {kModule, net::ipv4(255, 255, 255, 224), kGateway, 1500});
        nat_config_ifaces(true, 5, 0);
        const At peer{address_on(0, 31), 80};
        EXPECT_EQ(ends.out(tcp4(kInside, peer, kSyn)), Packets{tcp4(kPublic, peer, kSyn)});
    });
}

TEST(Nat, LetsNothingOfTheHostsOutUntranslated) {
    with_nat([](Ends& ends) {
        // Three reasons for dropping: a source that isn't in the cable's network, a protocol that
        // has neither ports nor an identifier to map, and a pause. The host still reaches the
        // module itself during the pause.
        const ip_addr elsewhere = net::ipv4(172, 17, 0, 1);
        EXPECT_EQ(ends.out(udp4({elsewhere, 5000}, kServer)), Packets{});
        EXPECT_EQ(ends.out(ip4_packet(kHost, kFar, 50, pattern(20))), Packets{});
        nat_pause();
        EXPECT_EQ(ends.out(udp4(kInside, kServer)), Packets{}) << "by another call than its own";
        ends.host.send(echo(kHost, kModuleOnCable, 8));
        EXPECT_EQ(ends.host.take().size(), 1u);
    });
}

TEST(Nat, TakesNobodyOnTheCableForAServerOrForTheModule) {
    with_nat([](Ends& ends) {
        const Socket own(sock::kInet, sock::kDatagram);
        own.bind({{sock::kInet}, 5683});
        // The first round runs with translation on and the second during a pause, as a false
        // source must not get through in either. The server's own datagram after that also arrives
        // during the pause, since the module's traffic doesn't depend on the translation.
        for (int i = 0; i < 2; ++i) {
            for (const ip_addr from : {kFar, kModule, kModuleOnCable}) {
                for (const ip_addr to : {kModule, kModuleOnCable, net::kBroadcast})
                    ends.out(udp4({from, 80}, {to, 5683}, text("false")));
            }
            nat_pause();
        }
        ends.in(udp4(kServer, {kModule, 5683}, text("true")));
        // Datagrams are received in the order of their arrival, so a single "false" that had got
        // through would be read here instead.
        EXPECT_EQ(own.receive(), "true");

        const ip_addr behind_the_host = net::ipv4(172, 17, 0, 1);
        // The mask of all ones makes this a route to one address by way of the host. With it the
        // same kind of foreign source is accepted from the cable, because the module's answers
        // would go there as well.
        ip_route_add(behind_the_host, net::kBroadcast, kHost, net::kEcmIndex, net::kRouteLocal);
        ends.out(udp4({behind_the_host, 80}, {kModuleOnCable, 5683}, text("routed")));
        EXPECT_EQ(own.receive(), "routed");
    });
}

TEST(Nat, LetsNobodyOnTheCableComplainAboutTheModulesOwnTraffic) {
    with_nat([](Ends& ends) {
        const Socket own(sock::kInet, sock::kDatagram);
        own.bind({{sock::kInet}, 700});
        own.connect(testing_inet::at(kFar, kServer.port));
        own.send("question");
        const Bytes question = ends.network.take().at(0);
        // The quoted packet is one that the module did send, so only the side from which the
        // complaint comes gives it away. Were it believed, the connected socket could report an
        // error in place of the answer.
        for (const ip_addr to : {kModule, kModuleOnCable})
            ends.out(unreachable(kHost, to, question));
        ends.in(udp4(kServer, {kModule, 700}, text("answer")));
        EXPECT_EQ(own.receive(), "answer");
        // No mapping exists for port 700 of the host, so there is nothing to rewrite the quote
        // with.
        EXPECT_EQ(ends.out(unreachable(kHost, kFar, udp4(kServer, {kHost, 700}))), Packets{})
            << "the server would take it for the module's";
    });
}

// A host that keeps an address of the cable's earlier network asks everybody for it, and the DHCP
// server must tell it that this is over.
TEST(Nat, LetsAHostOfAnEarlierNetworkAskForItsAddress) {
    with_nat([](Ends& ends) {
        const Socket server(sock::kInet, sock::kDatagram);
        server.bind({{sock::kInet}, 67});
        const ip_addr earlier = net::ipv4(192, 168, 1, 20);
        // A source outside the cable's present network is dropped otherwise. A broadcast to the
        // DHCP server's port has to be let through.
        ends.out(udp4({earlier, 68}, {net::kBroadcast, 67}, text("request")));
        EXPECT_EQ(server.receive(), "request");
    });
}

TEST(Nat, SendsNothingOfTheHostsByOtherCalls) {
    with_nat([](Ends& ends) {
        Tap other(1);
        // This address is in the subnet of the second call, where plain routing would send the
        // ping. It has to leave by the configured call, and once that one has no address it must
        // not leave at all.
        const ip_addr near = address_on(1, 9);
        EXPECT_EQ(ends.out(echo(kHost, near, 8)), Packets{echo(kModule, near, 8)});
        net_if_clear_ipv4("rmnet_data0");
        EXPECT_EQ(ends.out(echo(kHost, kFar, 8)), Packets{});
        EXPECT_EQ(other.take(), Packets{});
    });
}

// As in a private network with 192.168.0.0/16, or with 192.168.225.0/24 alone.
TEST(Nat, ServesCallsWhoseAddressesLieInTheHostsNetwork) {
    with_nat([](Ends& ends) {
        Tap other(1);
        const ip_addr first = net::ipv4(192, 168, 225, 77), second = net::ipv4(192, 168, 225, 78);
        // Under either mask the two calls and the cable have overlapping subnets, so an address
        // alone doesn't tell which side a packet belongs to. The second round gets port 1054 again
        // because the outside address is the same and the mapping from the first round still
        // stands.
        for (const ip_addr mask : {net::ipv4(255, 255, 0, 0), net::ipv4(255, 255, 255, 0)}) {
            net_if_apply_ipv4("rmnet_data0", {first, mask, kModuleOnCable, 1500});
            net_if_apply_ipv4("rmnet_data1", {second, mask, kModuleOnCable, 1500});
            nat_config_ifaces(true, 5, 0);
            EXPECT_EQ(ends.out(udp4(kInside, kServer)), Packets{udp4({first, 1054}, kServer)});
            EXPECT_EQ(ends.in(udp4(kServer, {first, 1054})), Packets{udp4(kServer, kInside)});
        }

        const Socket own(sock::kInet, sock::kDatagram);
        own.bind({{sock::kInet}, 700});
        ends.in(udp4(kServer, {first, 700}, text("first")));
        // Without waiting, a datagram that went astray fails the comparison and doesn't hang the
        // test. Each call must deliver to the module under its own address.
        EXPECT_EQ(own.receive(sock::kDoNotWait), "first");
        other.send(udp4(kServer, {second, 700}, text("second")));
        other.take();
        EXPECT_EQ(own.receive(sock::kDoNotWait), "second");
        ends.in(udp4(kServer, {kModuleOnCable, 700}));
        EXPECT_EQ(nat_stats_get().aimed_inside, 1u) << "nobody outside reaches the cable's side";
    });
}

TEST(Nat, RewritesWhatAnErrorQuotes) {
    with_nat([](Ends& ends) {
        for (const Bytes& sent :
             {udp4(kInside, kServer), tcp4(kInside, kServer, kSyn), echo(kHost, kFar, 8)}) {
            const Bytes seen = ends.out(sent).at(0);
            // A quote of 28 bytes ends before TCP's checksum, which is at bytes 36 and 37, and one
            // of 40 includes it. Both must come back as the host had sent them, so the rewriting
            // may neither rely on the checksum being there nor leave it unchanged if it is.
            for (const std::size_t quoted : {28, 40}) {
                EXPECT_EQ(ends.in(unreachable(kOther, kModule, seen, quoted)),
                          Packets{unreachable(kOther, kHost, sent, quoted)});
            }
        }
        // In the other direction the quote holds the packet as the host received it. Its
        // destination must become the public address and port again, or the server wouldn't know
        // its own datagram. UDP was sent first above and so has port 1054.
        EXPECT_EQ(ends.out(unreachable(kHost, kFar, udp4(kServer, kInside))),
                  Packets{unreachable(kModule, kFar, udp4(kServer, kPublic))});
    });
}

TEST(Nat, TellsTheHostThePathsMtuOrFragments) {
    with_nat([](Ends& ends) {
        configure_link(0, 1000);
        // The packet has 1228 bytes and forbids fragments, while the link carries 1000. The host
        // must get type 3 with code 4, the size 1000 at byte 26 and its own packet quoted as it
        // was before translation. No mapping may remain for a packet that wasn't sent.
        const Bytes big = udp4(kInside, kServer, pattern(1200), {.fragment = 0x4000});
        EXPECT_EQ(ends.out(big), Packets{});
        const Bytes error = ends.host.take().at(0);
        EXPECT_EQ(header4(error).source, kModuleOnCable);
        EXPECT_EQ(part(error, 20, 2), (Bytes{3, 4}));
        EXPECT_EQ(part(error, 26, 30), join(be16(1000), part(big, 0, 28)));
        EXPECT_EQ(nat_stats_get().entries, 0u);
        // Without that bit the 1208 bytes after the header are split: 976 in the first fragment,
        // the largest multiple of 8 that fits into 980, and 232 in the second.
        EXPECT_EQ(ends.out(udp4(kInside, kServer, pattern(1200))).size(), 2u);
    });
}

TEST(Nat, HoldsAFragmentUntilTheFirstHasCome) {
    with_nat([](Ends& ends) {
        const Bytes data = pattern(1400);
        ends.in(udp4(kServer, {kModule, 9}));
        ends.network.take();
        const Packets sent = halves(udp4(kInside, kServer, data));
        // The second half has no ports and so can't be translated yet. When the first half
        // arrives, both go out, the first one ahead.
        EXPECT_EQ(ends.out(sent[1]), Packets{});
        EXPECT_EQ(ends.out(sent[0]), halves(udp4(kPublic, kServer, data)));
        ends.in(udp4(kServer, kPublic));  // the host's link address is known afterwards
        const Packets answer = halves(udp4(kServer, kPublic, data));
        EXPECT_EQ(ends.in(answer[1]), Packets{});
        EXPECT_EQ(ends.in(answer[0]), halves(udp4(kServer, kInside, data)));

        const Socket own(sock::kInet, sock::kDatagram);
        own.bind({{sock::kInet}, 700});
        // Fragments for the module's own socket take the same way in the wrong order and must
        // still be put together to 1400 bytes.
        const Packets for_module = halves(udp4(kServer, {kModule, 700}, data));
        ends.in(for_module[1]);
        ends.in(for_module[0]);
        EXPECT_EQ(own.receive().size(), data.size());

        for (std::uint16_t id = 0; id < 10; ++id) {
            ends.in(ip4_packet(kFar, kModule, net::kUdp, data, {.fragment = 100, .id = id}));
        }
        // None of the ten ever gets its first fragment. Six dropped means that four of them were
        // waiting, so fragments without a beginning can't use up the buffers.
        EXPECT_EQ(nat_stats_get().fragments_dropped, 6u);
        // Lone first fragments stop nobody else's datagrams.
        for (std::uint16_t id = 0; id < 110; ++id) {
            ends.in(ip4_packet(kFar, kModule, net::kUdp, data, {.fragment = 0x2000, .id = id}));
        }
        sleep_ms(300);
        ends.network.take();  // the complaints about them
        EXPECT_EQ(ends.out(sent[1]), Packets{});
        EXPECT_EQ(ends.out(sent[0]).size(), 2u);
        // By now the waiting time of whatever is still held must be over, as the pools have to be
        // full without any clearing.
        sleep_ms(122'000);
        EXPECT_TRUE(pools_are_full());
    });
}

constexpr At kFtp{kFar, 21};

TEST(Nat, RewritesFtpsPortCommandAndLetsTheServerCallBack) {
    with_nat([](Ends& ends) {
        // The last two numbers are the port: 19 * 256 + 137 is 5001, and in the rewritten text 4 *
        // 256 + 31 is 1055. The command shrinks from 28 bytes to 21, so from here on sequence
        // numbers outwards are 7 lower, and acknowledgements inwards 7 higher.
        const auto command = tcp4(kInside, kFtp, kAck, 100, 1, "PORT 192,168,225,20,19,137\r\n");
        const Packets rewritten = {tcp4(kPublic, kFtp, kAck, 100, 1, "PORT 10,0,2,15,4,31\r\n")};
        EXPECT_EQ(ends.out(command), rewritten);
        // This acknowledges only what came before the command, so it stays at 100. Shifting it as
        // well would acknowledge bytes that the server hasn't seen.
        EXPECT_EQ(ends.in(tcp4(kFtp, kPublic, kAck, 1, 100)),
                  Packets{tcp4(kFtp, kInside, kAck, 1, 100)});
        // A repeated command must give the same port and the same text, and its 7 bytes must not
        // be counted again. The next lines would show it: 121 has to become 128, and the host's
        // 128 has to go out as 121.
        EXPECT_EQ(ends.out(command), rewritten) << "sent again";
        EXPECT_EQ(ends.in(tcp4(kFtp, kPublic, kAck, 1, 121)),
                  Packets{tcp4(kFtp, kInside, kAck, 1, 128)});
        EXPECT_EQ(ends.out(tcp4(kInside, kFtp, kAck, 128, 1, "LIST\r\n")),
                  Packets{tcp4(kPublic, kFtp, kAck, 121, 1, "LIST\r\n")});

        const At data{kFar, 20}, announced{kModule, 1055}, listener{kHost, 5001};
        // The server opens this connection itself, which works only because the command has made a
        // mapping from 1055 to port 5001 of the host.
        EXPECT_EQ(ends.in(tcp4(data, announced, kSyn)), Packets{tcp4(data, listener, kSyn)});
        EXPECT_EQ(ends.out(tcp4(listener, data, kSyn | kAck)),
                  Packets{tcp4(announced, data, kSyn | kAck)});

        // A number above 255, too few numbers, none at all or a missing line end stops the whole
        // packet. They have taken no port and moved no sequence number: the good command after
        // them still goes from 134 to 127 and gets 1056, the next port.
        for (const char* bad : {"PORT 1,2,3,4,5,256\r\n", "PORT 1,2,3,4,5\r\n", "PORT 1,2,3,4,5,6",
                                "PORT 1,2,3,4,5,", "PORT \r\n"}) {
            EXPECT_EQ(ends.out(tcp4(kInside, kFtp, kAck, 134, 1, bad)), Packets{}) << bad;
        }
        // The address 1,2,3,4 in the text doesn't go out; the server reads the data call's address
        // there.
        EXPECT_EQ(ends.out(tcp4(kInside, kFtp, kAck, 134, 1, "PORT 1,2,3,4,5,6\r\n")),
                  Packets{tcp4(kPublic, kFtp, kAck, 127, 1, "PORT 10,0,2,15,4,32\r\n")});
    });
}

TEST(Nat, GivesTheDmzHostWhatIsNotTheModulesOwn) {
    with_nat([](Ends& ends) {
        nat_set_config(kHost, true);
        const At client{kFar, 4000}, ftp{kModule, 21}, server{kHost, 21};
        EXPECT_EQ(ends.in(tcp4(client, ftp, kSyn)), Packets{tcp4(client, server, kSyn)});
        ends.in(tcp4(client, ftp, kAck, 2, 2, "PASV\r\n"));
        // The reply to PASV names an address in the same form and is rewritten too. Its port is
        // 1054, the first of the range, since the connection itself came in on port 21 and goes on
        // under it.
        EXPECT_EQ(ends.out(tcp4(server, client, kAck, 2, 8, "227 Ok (192,168,225,20,19,137)\r\n")),
                  Packets{tcp4(ftp, client, kAck, 2, 8, "227 Ok (10,0,2,15,4,30)\r\n")});
        EXPECT_EQ(ends.in(udp4(client, {kModule, 9})), Packets{udp4(client, {kHost, 9})});

        // Ports on which the module listens or has a socket stay with the module, although a DMZ
        // host is set. The echo reply that nobody has asked for isn't passed to the host either.
        const Socket listener = testing_inet::listening(23), own(sock::kInet, sock::kDatagram);
        own.bind({{sock::kInet}, 700});
        EXPECT_EQ(ends.in(udp4(client, {kModule, 700}, text("mine"))), Packets{});
        EXPECT_EQ(own.receive(), "mine");
        EXPECT_EQ(ends.in(tcp4(client, {kModule, 23}, kSyn)), Packets{});
        EXPECT_EQ(ends.network.take().at(0).at(33), kSyn | kAck);
        // A reset, so that the half-open connection doesn't stay with the listener.
        ends.in(tcp4(client, {kModule, 23}, 4, 2));
        EXPECT_EQ(ends.in(echo(kFar, kModule, 0)), Packets{});

        // Plays the name server: it repeats the query's identifier and question, adds one address
        // record whose name points back to byte 12 of the message, and sends this to the port that
        // asked. That port is one of the module's resolver, so the DMZ host must not get the
        // answer.
        ends.network.on_packet = [&](const Bytes& query) {
            const Bytes answer =
                join(part(query, 28, 2), be16(0x8180), be32(0x10001), be32(0), part(query, 40),
                     be32(0xC00C0001), be16(1), be32(60), be16(4), bytes_of(kFar));
            const auto port = static_cast<std::uint16_t>(query[20] << 8 | query[21]);
            ends.network.send(udp4({kGateway, 53}, {kModule, port}, answer));
        };
        dxi_Net_DNSc_Add_Server("10.0.2.2", 0);
        dxi_ip_address found{.family = 2, .reserved = 0, .address = {}};
        EXPECT_EQ(dxi_Net_DNSc_Reshost("web.test", &found), 0);
    });
}

TEST(Nat, LetsTheDmzHostAnswerEachPeerFromThePortThatItHasAsked) {
    with_nat([](Ends& ends) {
        nat_set_config(kHost, true);
        const At server{kModule, 5000};
        // Both peers use port 4000 and talk to the same port of the host. The answers must come
        // from port 5000, which the peers have asked, and not from a new one of the range.
        for (const ip_addr peer : {kFar, kOther}) {
            const At client{peer, 4000};
            EXPECT_EQ(ends.in(tcp4(client, server, kSyn)), Packets{tcp4(client, kInside, kSyn)});
            EXPECT_EQ(ends.out(tcp4(kInside, client, kSyn | kAck)),
                      Packets{tcp4(server, client, kSyn | kAck)});
            EXPECT_EQ(ends.in(udp4(client, server)), Packets{udp4(client, kInside)});
            EXPECT_EQ(ends.out(udp4(kInside, client)), Packets{udp4(server, client)});
        }
        // Another host with the same source port gets 1054, so the DMZ host's sessions have used
        // up nothing of the range.
        const At second{net::ipv4(192, 168, 225, 21), 5000};
        EXPECT_EQ(ends.out(udp4(second, kServer)), Packets{udp4(kPublic, kServer)});
        EXPECT_EQ(ends.in(udp4(kServer, kPublic)), Packets{udp4(kServer, second)});
    });
}

TEST(Nat, KeepsAPeersConnectionToTheDmzHostWhenAnotherOfItsOwnEnds) {
    with_nat([](Ends& ends) {
        nat_set_config(kHost, true);
        const At server{kModule, 5000}, lasting{kFar, 4000}, brief{kFar, 4016};
        for (const At& client : {lasting, brief}) {
            ends.in(tcp4(client, server, kSyn));
            ends.out(tcp4(kInside, client, kSyn | kAck));
            ends.in(tcp4(client, server, kAck));
        }
        // Both sides close the brief connection, and it may be forgotten during the next minute.
        // The lasting one has the same peer address and the same port of the module, and must
        // still go out from port 5000 afterwards.
        ends.in(tcp4(brief, server, kFin | kAck));
        ends.out(tcp4(kInside, brief, kFin | kAck));
        sleep_ms(60'000);
        EXPECT_EQ(ends.out(tcp4(kInside, lasting, kAck)), Packets{tcp4(server, lasting, kAck)});
    });
}

// While the module's server starts again, its peers reach the DMZ host, which may be off.
TEST(Nat, TakesAPortBackFromTheDmzHostButForAConnectionThatStands) {
    with_nat([](Ends& ends) {
        nat_set_config(kHost, true);
        const At server{kModule, 5000}, caller{kFar, 4000}, earlier{kFar, 4001},
            refused{kFar, 4002}, connected{kFar, 4003};
        // Four stages of a connection: caller has only asked, earlier shows up in the middle
        // without an opening, refused was reset by the host, and connected has completed its
        // handshake. Once the module listens on the port, only the last of them stays with the DMZ
        // host.
        for (const At& peer : {caller, refused, connected}) ends.in(tcp4(peer, server, kSyn));
        ends.in(tcp4(earlier, server, kAck));
        ends.out(tcp4(kInside, refused, kRst | kAck));
        ends.out(tcp4(kInside, connected, kSyn | kAck));
        ends.in(tcp4(connected, server, kAck));

        const Socket listener = testing_inet::listening(server.port);
        // Peer, flags that it sends, and flags of the module's answer. The bare acknowledgement
        // gets a reset, because the module knows no such connection; this lets the peer start
        // again.
        const std::tuple<At, std::uint8_t, int> kCases[] = {
            {caller, kSyn, kSyn | kAck}, {refused, kSyn, kSyn | kAck}, {earlier, kAck, kRst}};
        for (const auto& [peer, sent, answer] : kCases) {
            EXPECT_EQ(ends.in(tcp4(peer, server, sent)), Packets{}) << peer.port;
            const auto answers = ends.network.take();
            ASSERT_EQ(answers.size(), 1u) << peer.port;
            EXPECT_EQ(answers[0].at(33), answer) << peer.port;
        }
        EXPECT_EQ(ends.in(tcp4(connected, server, kAck)), Packets{tcp4(connected, kInside, kAck)});
    });
}

TEST(Nat, LetsTheDmzHostAnswerAPeerWhomAnotherHostPings) {
    with_nat([](Ends& ends) {
        nat_set_config(kHost, true);
        const ip_addr second = net::ipv4(192, 168, 225, 21);
        ends.out(echo(second, kFar, 8));
        // Server and identifier are the same as in the other host's ping. Only the type tells them
        // apart: a request from outside is the DMZ host's, and a reply is for whoever asked. An
        // error that quotes the DMZ host's reply must therefore go back to that host.
        EXPECT_EQ(ends.in(echo(kFar, kModule, 8)), Packets{echo(kFar, kHost, 8)});
        const Bytes answer = echo(kHost, kFar, 0), seen = echo(kModule, kFar, 0);
        EXPECT_EQ(ends.out(answer), Packets{seen});
        EXPECT_EQ(ends.in(unreachable(kOther, kModule, seen)),
                  Packets{unreachable(kOther, kHost, answer)});
        EXPECT_EQ(ends.in(echo(kFar, kModule, 0)), Packets{echo(kFar, second, 0)});
    });
}

TEST(Nat, ForgetsAMappingByItsProtocolAndState) {
    with_nat([](Ends& ends) {
        // Each packet with the seconds that its mapping lasts if nothing follows. A lone
        // acknowledgement gets no more than a SYN, as the other side hasn't been heard yet.
        const std::pair<Bytes, unsigned> kCases[] = {{udp4(kInside, kServer), 120},
                                                     {tcp4(kInside, kServer, kSyn), 300},
                                                     {tcp4(kInside, kServer, kAck), 300},
                                                     {tcp4(kInside, kServer, kFin | kAck), 75},
                                                     {echo(kHost, kFar, 8), 30}};
        for (const auto& [packet, seconds] : kCases) {
            ends.out(packet);
            sleep_ms((seconds - 1) * 1000);
            EXPECT_EQ(nat_stats_get().entries, 1u) << seconds;
            // Some time is allowed beyond the limit, 3 seconds and a hundredth of it. For UDP that
            // means present after 119 seconds and gone after 123.2.
            sleep_ms(3000 + seconds * 10);
            EXPECT_EQ(nat_stats_get().entries, 0u) << seconds;
        }
        // A server that repeats its end has still closed one direction only.
        const Bytes sent = ends.out(tcp4(kInside, kServer, kAck)).at(0);
        // The cases before have used up several ports, so the public one is read from the packet:
        // bytes 20 and 21 are the source port.
        const At from{kModule, static_cast<std::uint16_t>(sent[20] << 8 | sent[21])};
        for (int i = 0; i < 2; ++i) ends.in(tcp4(kServer, from, kFin | kAck));
        // Within the 75 seconds that an end from one side leaves. Had the repeated FIN counted as
        // the other side's, the mapping would be gone already.
        sleep_ms(70'000);
        EXPECT_EQ(nat_stats_get().entries, 1u);
    });
}

// Leaves the heap at most a million bytes, so that the translator has to manage with less. The
// blocks are freed with the vector, and the caller must therefore keep it as long as the shortage
// should last.
std::vector<heap::Ptr<void>> take_most_of_the_heap() {
    std::vector<heap::Ptr<void>> taken;
    while (heap::record().usable - heap::record().used > 1'000'000) {
        taken.emplace_back(heap::malloc(50'000));
    }
    return taken;
}

TEST(Nat, KeepsSilentSessionsForTwoHoursBesideABrowser) {
    with_nat([](Ends& ends) {
        const At datagrams{kModule, 1055};
        // Asking isn't free of effect: the packet sent for it is traffic on the mapping, from
        // which its silence is counted anew.
        const auto has_tcp = [&] {
            return ends.in(tcp4(kServer, kPublic, kAck, 2, 2, "new mail")).size() == 1;
        };
        const auto has_udp = [&] { return ends.in(udp4(kServer, datagrams)).size() == 1; };
        ends.out(tcp4(kInside, kServer, kSyn));
        ends.out(udp4(kInside, kServer));
        ends.in(tcp4(kServer, kPublic, kSyn | kAck));
        ends.in(udp4(kServer, datagrams));
        EXPECT_TRUE(has_tcp() && has_udp());
        sleep_ms(7'400'000);
        EXPECT_EQ(ends.out(udp4(kInside, kServer)), Packets{udp4(datagrams, kServer)});
        EXPECT_TRUE(has_tcp() && has_udp());

        // 1100 datagram sessions, each from its own port and answered twice. Only about 500
        // entries remain after 400 seconds, and the TCP connection is among them although it has
        // been silent longer than they have.
        for (std::uint16_t i = 1; i <= 1100; ++i) {
            const At page{kModule, static_cast<std::uint16_t>(datagrams.port + i)};
            ends.out(udp4({kHost, i}, kServer));
            for (int answer = 0; answer < 2; ++answer) ends.in(udp4(kServer, page));
        }
        sleep_ms(400'000);
        EXPECT_NEAR(nat_stats_get().entries, 500, 1);
        EXPECT_TRUE(has_tcp());

        sleep_ms(400'000);
        const auto taken = take_most_of_the_heap();
        // With the heap short, a thousand new sessions need more room than there is, and now the
        // long silent connection has to go.
        for (std::uint16_t i = 2001; i <= 3000; ++i) ends.out(udp4({kHost, i}, kServer));
        sleep_ms(2000);
        EXPECT_FALSE(has_tcp()) << "others need the places";
        sleep_ms(200'000);
        ends.network.take();  // the module's answers

        const Bytes sent = ends.out(tcp4(kInside, kServer, kAck)).at(0);
        const At from{kModule, static_cast<std::uint16_t>(sent[20] << 8 | sent[21])};
        // The reset comes as a packet from the other side, but must not turn the mapping into an
        // answered session that is kept for hours.
        ends.in(tcp4(kServer, from, kRst | kAck));
        sleep_ms(310'000);
        EXPECT_EQ(nat_stats_get().entries, 0u) << "it has ended";
    });
}

TEST(Nat, LeavesOthersTheirPlacesBesideAHostThatTriesManyAddresses) {
    with_nat([](Ends& ends) {
        ends.out(tcp4(kInside, kServer, kSyn));
        ends.in(tcp4(kServer, kPublic, kSyn | kAck));
        sleep_ms(400'000);
        const auto taken = take_most_of_the_heap();
        // 64 pauses of one second, less than the 300 seconds that an unanswered TCP mapping lasts.
        // The places for the other host can't come from ageing, so they must be taken from the
        // host that fills the table. SYNs and lone acknowledgements are both tried.
        for (std::uint16_t port = 1; port <= 3200; ++port) {
            ends.host.send(tcp4({kHost, port}, kServer, port <= 2000 ? kSyn : kAck));
            if (port % 50 == 0) sleep_ms(1000);
        }
        ends.network.take();
        const At other{net::ipv4(192, 168, 225, 21), 5000};
        EXPECT_EQ(ends.out(tcp4(other, kServer, kSyn)).size(), 1u);

        // A name server answers all that it is asked.
        for (std::uint16_t port = 1; port <= 3200; ++port) {
            // A loop over the packets and not at(0), since under this shortage a datagram may not
            // get out. Here every session that does is answered, so being answered can't be enough
            // to keep its place.
            for (const Bytes& sent : ends.out(udp4({kHost, port}, kServer))) {
                const At from{kModule, static_cast<std::uint16_t>(sent[20] << 8 | sent[21])};
                ends.in(udp4(kServer, from));
            }
            if (port % 50 == 0) sleep_ms(1000);
        }
        EXPECT_EQ(ends.out(udp4(other, kServer)).size(), 1u);

        // The DMZ host answers all that is asked.
        nat_set_config(kHost, true);
        for (std::uint16_t port = 1; port <= 3200; ++port) {
            ends.in(tcp4({kFar, port}, {kModule, 80}, kSyn));
            ends.out(tcp4({kHost, 80}, {kFar, port}, kSyn | kAck));
            if (port % 50 == 0) sleep_ms(1000);
        }
        EXPECT_EQ(ends.out(tcp4(other, {kOther, 80}, kSyn)).size(), 1u);
        // The very first connection has been silent through all three floods and still has its
        // mapping.
        EXPECT_EQ(ends.in(tcp4(kServer, kPublic, kAck)), Packets{tcp4(kServer, kInside, kAck)});
    });
}

// A TCP header with one option, the largest segment that the sender accepts. 0x60 gives the
// header's length as six words, 24 bytes, which takes in the 4 bytes of the option; the zero word
// is for checksum and urgent pointer.
Bytes opening(At from, At to, std::uint8_t flags, std::uint16_t segment_size) {
    const Bytes rest = join(be32(1), be32(1), Bytes{0x60, flags}, be16(8192), be32(0), Bytes{2, 4},
                            be16(segment_size));
    return with_ports(from, to, net::kTcp, rest, 16, {});
}

TEST(Nat, ServersHearHowLongTheDataCallsPacketsMayBe) {
    with_nat([](Ends& ends) {
        net_if& call = *net_if_get_by_index(0);
        // The interface's size includes the link header, so IP packets may have 1400 bytes. Less
        // 20 for each of the two headers, 1360 remain for a segment, and the host's 1460 is
        // lowered to that.
        call.mtu = 1400 + call.link_header;
        EXPECT_EQ(ends.out(opening(kInside, kServer, kSyn, 1460)),
                  Packets{opening(kPublic, kServer, kSyn, 1360)});
        // What the server announces passes unchanged, and a value that is small enough, such as
        // 536, isn't raised.
        EXPECT_EQ(ends.in(opening(kServer, kPublic, kSyn | kAck, 1460)),
                  Packets{opening(kServer, kInside, kSyn | kAck, 1460)});
        EXPECT_EQ(ends.out(opening(kInside, kServer, kSyn, 536)),
                  Packets{opening(kPublic, kServer, kSyn, 536)});
        // The same four bytes as the option with 1460, but in the data of a SYN that has no
        // options. They must be left alone, so the search has to stop at the header's end.
        const Bytes data = tcp4(kInside, kServer, kSyn, 1, 1, "\x02\x04\x05\xB4 sent early");
        EXPECT_EQ(part(ends.out(data).at(0), 40), part(data, 40));
    });
}

TEST(Nat, SharesThePortsWithTheModuleHoweverManyTheHostTakes) {
    with_nat([](Ends& ends) {
        const Socket listener = testing_inet::listening(1054);
        EXPECT_EQ(ends.out(tcp4(kInside, kServer, kSyn)),
                  Packets{tcp4({kModule, 1055}, kServer, kSyn)});
        {
            // This mapping gets 1056, the next port after TCP's 1055. The module's socket then
            // binds the same port and wins: the server's datagram goes to it, and the host's next
            // one leaves from 1057.
            ends.out(udp4(kInside, kServer));
            const Socket own(sock::kInet, sock::kDatagram);
            own.bind({{sock::kInet}, 1056});
            EXPECT_EQ(ends.in(udp4(kServer, {kModule, 1056}, text("mine"))), Packets{});
            EXPECT_EQ(own.receive(), "mine");
            EXPECT_EQ(ends.out(udp4(kInside, kServer)), Packets{udp4({kModule, 1057}, kServer)});
        }
        ends.network.on_packet = [](const Bytes&) {};
        // Lets the mappings so far run out, so that the heap can be compared with this mark at the
        // end.
        sleep_ms(400'000);
        const std::uint32_t heap_before = heap::record().used;
        for (std::uint16_t port = 1; port <= 4000; ++port) {
            ends.host.send(udp4({kHost, port}, kServer));
        }
        // Even after 4000 sessions of the host the module must find ports for its own listeners,
        // and none that a mapping holds.
        for (int i = 0; i < 5; ++i) {
            const Socket own = testing_inet::listening(0);
            EXPECT_FALSE(nat_holds_port(own.name().port));
        }

        auto taken = take_most_of_the_heap();
        ends.out(udp4({kHost, 9999}, kServer));
        EXPECT_EQ(nat_stats_get().no_memory, 1u);
        // Longer than the 120 seconds of an unanswered datagram. The old mappings give their
        // memory back, and this is enough for a new one while the rest of the heap is still taken.
        sleep_ms(130'000);
        ends.out(udp4({kHost, 9999}, kServer));
        EXPECT_EQ(nat_stats_get().entries, 1u) << "although others have the heap";
        taken.clear();
        sleep_ms(130'000);
        EXPECT_EQ(heap::record().used, heap_before);
    });
}

// Whether its checksums hold. A fragment has only the header's.
bool is_sound(const Bytes& packet) {
    if (packet.at(0) >> 4 == 6) return true;
    const auto ip = header4(packet);
    const Bytes segment = part(packet, ip.size());
    if (checksum(part(packet, 0, ip.size())) != 0) return false;
    if (ip.is_fragment()) return true;
    if (ip.protocol == net::kIcmp) return checksum(segment) == 0;
    const bool has_none = ip.protocol == net::kUdp && part(segment, 6, 2) == be16(0);
    if (has_none || (ip.protocol != net::kUdp && ip.protocol != net::kTcp)) return true;
    return checksum(join(part(packet, 12, 8), be16(ip.protocol), be16(segment.size()), segment)) ==
           0;
}

TEST(Nat, MutatedPacketsComeOutSoundAndLeaveNoBufferBehind) {
    with_nat([](Ends& ends) {
        nat_set_config(kHost, true);
        const At data{kFar, 20}, announced{kModule, 1055}, client{kFar, 4000};
        const Packets sent = halves(udp4(kInside, kServer, pattern(1400)));
        const Packets answer = halves(udp4(kServer, kPublic, pattern(1400)));
        const auto parse = [&](std::string_view input) {
            // Each packet enters from both sides, whichever it was meant for, so that it also
            // meets the code for the wrong direction.
            for (const auto& [type, packet] : mended_packets(input, true)) {
                ends.network.send(packet);
                ends.host.cable.send(type, packet);
                Packets sent_on = ends.network.take();
                std::ranges::copy(ends.host.take(), std::back_inserter(sent_on));
                for (const Bytes& one : sent_on) {
                    // With both addresses unchanged the packet was only passed on, and a wrong
                    // checksum in it is the sender's. Whatever has other addresses was translated
                    // or made by the module and must be right.
                    const bool is_routed = part(one, 12, 8) == part(packet, 12, 8);
                    EXPECT_TRUE(is_routed || is_sound(one));
                }
            }
            // Fragments that still wait may hold buffers, so up to 200 seconds are given for these
            // to come back before it counts as a loss.
            for (int s = 0; s < 200 && !pools_are_full(); ++s) sleep_ms(1000);
            EXPECT_TRUE(pools_are_full());
        };
        testing_mutate::run(
            {row({tcp4(kInside, kFtp, kSyn), tcp4(kFtp, kPublic, kSyn | kAck),
                  tcp4(kInside, kFtp, kAck, 2, 2, "PORT 192,168,225,20,19,137\r\n"),
                  tcp4(data, announced, kSyn), tcp4(kInside, kFtp, kAck, 30, 2, "LIST\r\n")}),
             row({tcp4(client, {kModule, 21}, kSyn),
                  tcp4(client, {kModule, 21}, kAck, 2, 2, "PASV\r\n"),
                  tcp4({kHost, 21}, client, kAck, 2, 8, "227 Ok (192,168,225,20,19,137)\r\n")}),
             row({udp4(kInside, kServer), unreachable(kFar, kModule, udp4(kPublic, kServer)),
                  unreachable(kHost, kFar, tcp4(kServer, kInside, kSyn), 40)}),
             row({echo(kHost, kFar, 8), echo(kFar, kModule, 0), echo(kFar, kModule, 8)}),
             row({sent[1], sent[0], answer[1], answer[0]})},
            parse, 500);
    });
}

}  // namespace
