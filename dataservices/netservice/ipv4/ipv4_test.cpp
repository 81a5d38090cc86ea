/*
 * Runs the IPv4 folder against simulated links and compares what comes out, mostly byte for byte.
 * A test sends packets in through a `Tap`, or frames through a `Cable`, and `take` returns what
 * has left by that link since the last call. Hooks are set before `run` starts the body. Many
 * tests end with `pools_are_full`, which fails if a packet was not given back on one of the paths
 * just used.
 */
#include "dataservices/netservice/ipv4/ipv4.h"

#include <gtest/gtest.h>

#include "dataservices/netservice/start/testing.h"

namespace {

using namespace testing_net;
using testing_kernel::sleep_ms;
using Packets = std::vector<Bytes>;

constexpr std::uint16_t kDf = 0x4000;
// Shares its field with the offset, which counts in units of eight bytes: `kMf | 100` is a piece
// from byte 800 on with more behind it.
constexpr std::uint16_t kMf = 0x2000;
constexpr std::uint8_t kForTrials = 253;  // a protocol
// On none of the links' subnets, so it is reached through a gateway.
constexpr ip_addr kFar = net::ipv4(192, 0, 2, 1);
constexpr ip_addr kAllOnes = 0xFFFFFFFF;

// Code, word and data do not depend on the type, so `echo(n, 0)` is exactly the answer that
// `echo(n)` should get.
Bytes echo(std::size_t size, std::uint8_t type = 8) {
    return icmp(type, 0, 0x12340001, pattern(size));
}

// `from` counts bytes of the ICMP message, its header included, and must be a multiple of 8: 2960
// goes into the field as 370. Source, destination, protocol and identification are the same each
// time, which makes the pieces one datagram.
Bytes fragment(const Bytes& payload, std::size_t from, std::size_t count, bool more = true) {
    const auto field = static_cast<std::uint16_t>(from / 8 | (more ? kMf : 0));
    return ip4_packet(kGateway, kModule, net::kIcmp, part(payload, from, count), {field});
}

// The data of fragments that were sent in their order, with every header checked.
Bytes joined(const Packets& fragments, std::size_t mtu) {
    Bytes payload;
    for (const Bytes& packet : fragments) {
        EXPECT_LE(packet.size(), mtu);
        // The sum over a header that includes its right checksum is 0.
        EXPECT_EQ(checksum(part(packet, 0, 20)), 0);
        EXPECT_EQ(header4(packet).total_length, packet.size());
        // Each offset must equal the number of bytes collected so far, which rules out gaps,
        // overlaps and a changed order in one comparison.
        EXPECT_EQ(header4(packet).offset(), payload.size());
        // Comparing addresses finds the last element, the one that must not announce more.
        EXPECT_EQ(header4(packet).more_fragments(), &packet != &fragments.back());
        payload = join(payload, part(packet, 20));
    }
    return payload;
}

Bytes only(const Packets& packets) {
    EXPECT_EQ(packets.size(), 1u);
    // An empty list has failed above already; the empty result lets the test go on without reading
    // a packet that is not there.
    return packets.empty() ? Bytes{} : packets.front();
}

Bytes arp(std::uint16_t operation, const net::MacAddress& mac, ip_addr sender,
          const net::MacAddress& target_mac, ip_addr target) {
    // The constant bytes say Ethernet, IPv4, and addresses of 6 and 4 bytes. The whole message has
    // 28 bytes.
    return join(Bytes{0, 1, 8, 0, 6, 4}, be16(operation), mac, bytes_of(sender), target_mac,
                bytes_of(target));
}

TEST(Ipv4, AnEchoRequestIsAnswered) {
    run([] {
        Tap network;
        network.send(ip4_packet(kGateway, kModule, net::kIcmp, icmp(8, 0, 0x12340001, {0xAB})));
        // Written out so that it does not depend on the helpers. The total length is 20 + 8 + 1 =
        // 29. The ICMP checksum pads the odd byte with 0: 0x1234 + 0x0001 + 0xAB00 = 0xBD35, whose
        // complement is 0x42CA.
        const Bytes expected = {0x45, 0,  0, 29, 0, 1, 0, 0,    64,   1,    0x62, 0xCF, 10, 0,   2,
                                15,   10, 0, 2,  2, 0, 0, 0x42, 0xCA, 0x12, 0x34, 0,    1,  0xAB};
        EXPECT_EQ(only(network.take()), expected);

        const struct {
            const char* name;
            ip_addr to;
            Bytes message;
            ip_addr answered_from;
            Bytes answer;
        } cases[] = {
            {"checksum 0", kModule, {8, 0, 0, 0, 0, 1, 0, 2}, kModule, icmp(0, 0, 0x10002, {})},
            {"broadcast", kAllOnes, echo(3), kModule, echo(3, 0)},
            {"the subnet's broadcast", address_on(0, 255), echo(3), kModule, echo(3, 0)},
            {"any .255", net::ipv4(9, 9, 9, 255), echo(3), net::ipv4(9, 9, 9, 255), echo(3, 0)},
            {"time stamp", kModule, echo(12, 13), kModule, echo(12, 14)},
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name);
            network.send(ip4_packet(kGateway, c.to, net::kIcmp, c.message));
            const Bytes answer = only(network.take());
            EXPECT_EQ(header4(answer).source, c.answered_from);
            EXPECT_EQ(part(answer, 20), c.answer);
        }
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ipv4, BadHeadersAreDroppedBeforeNat) {
    // The hook returns 1 and leaves the count at 0, so a packet that got this far would go on as
    // usual and the failure names the real cause.
    net::hooks.nat_input = [](net_pkt*, net_pkt**, int*) {
        ADD_FAILURE() << "NAT has seen it";
        return 1;
    };
    run([] {
        Tap network;
        const Bytes good = ip4_packet(kGateway, kModule, net::kIcmp, echo(8));
        // Replaces a field and computes the checksum anew, so that a packet is refused for that
        // field and not for its sum. `header` is the length that the sum covers: the case with
        // 0x44 claims four words, thus 16 bytes.
        const auto with = [&](std::size_t at, const Bytes& field, std::size_t header = 20) {
            Bytes packet = good;
            std::ranges::copy(field, packet.begin() + at);
            packet[10] = packet[11] = 0;
            return join(sealed(part(packet, 0, header), 10), part(packet, header));
        };
        Bytes wrong_sum = good;
        // Changes the TTL from 64 to 65 and leaves the checksum as it was.
        wrong_sum[8] ^= 1;
        const struct {
            const char* name;
            Bytes packet;
            // A reference, so that the loop sees the live counter before and after its packet.
            std::uint32_t& counter;
        } cases[] = {
            {"cut header", part(good, 0, 19), ip_mib.ipInHdrErrors},
            {"cut data", part(good, 0, 30), ip_mib.ipInHdrErrors},
            {"four words", with(0, {0x44}, 16), ip_mib.ipInHdrErrors},
            {"header beyond the total", with(0, {0x4F}), ip_mib.ipInHdrErrors},
            {"checksum", wrong_sum, ip_mib.ipInHdrErrors},
            {"length 0", with(2, {0, 0}), ip_mib.ipInAddrErrors},
            {"from all", with(12, bytes_of(kAllOnes)), ip_mib.ipInAddrErrors},
            {"from a loopback", with(12, bytes_of(net::kLoopback)), ip_mib.ipInAddrErrors},
            {"to the loopback", with(16, bytes_of(net::kLoopback)), ip_mib.ipInAddrErrors},
        };
        for (const auto& c : cases) {
            const std::uint32_t before = c.counter;
            network.send(c.packet);
            EXPECT_EQ(network.take(), Packets{}) << c.name;
            EXPECT_EQ(c.counter, before + 1) << c.name;
        }
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ipv4, AProtocolThatNobodyServesIsUnreachable) {
    run([] {
        Tap network;
        const Bytes packet = ip4_packet(kGateway, kModule, 99, pattern(30));
        network.send(packet);
        // The error quotes the header and eight bytes, 28 of the 50.
        EXPECT_EQ(part(only(network.take()), 20), icmp(3, 2, 0, part(packet, 0, 28)));
        // Neither of these two may be answered: the first went to everybody, and the second has a
        // protocol that is known though no handler is set.
        network.send(ip4_packet(kGateway, kAllOnes, 99, pattern(30)));
        network.send(ip4_packet(kGateway, kModule, net::kUdp, pattern(30)));  // an empty hook
        EXPECT_EQ(network.take(), Packets{});
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ipv4, FragmentsAreJoinedInAnyOrder) {
    run([] {
        Tap network;
        // The message has 3208 bytes with its ICMP header, which makes pieces of 1480, 1480 and
        // 248.
        const Bytes request = echo(3200);
        const Bytes last = fragment(request, 2960, 248, false);
        const auto piece = [&](std::size_t from, std::size_t count) {
            return fragment(request, from, count);
        };
        // In the overlapping case the pieces cover 0 to 1000, 800 to 2200, 2000 to 3000 and 2960
        // to 3208. In the covering one, two small pieces arrive first and lie wholly inside the
        // later 0 to 1480. Shared bytes are equal, so the result does not depend on which copy is
        // kept.
        const std::pair<const char*, Packets> cases[] = {
            {"in reverse", {last, piece(1480, 1480), piece(0, 1480)}},
            {"doubled", {piece(1480, 1480), piece(1480, 1480), last, last, piece(0, 1480)}},
            {"overlapping", {piece(800, 1400), piece(0, 1000), piece(2000, 1000), last}},
            {"covering", {piece(8, 8), piece(104, 16), piece(0, 1480), last, piece(1480, 1480)}},
        };
        for (const auto& [name, fragments] : cases) {
            SCOPED_TRACE(name);
            for (const Bytes& packet : fragments) network.send(packet);
            const Packets answer = network.take();
            // The reply is as long as the request and has to be split in the same way for an MTU
            // of 1500.
            EXPECT_EQ(answer.size(), 3u);
            EXPECT_EQ(joined(answer, 1500), echo(3200, 0));
            EXPECT_TRUE(pools_are_full());
        }
    });
}

TEST(Ipv4, AnIncompleteDatagramIsReportedOnlyByItsFirstFragment) {
    run([] {
        Tap network;
        const Bytes first = fragment(echo(3200), 0, 1480);
        network.send(first);
        // The two waits lie on either side of the time limit: nothing may come after 1.9 seconds,
        // and the report must be there after 2.1.
        sleep_ms(1900);
        EXPECT_EQ(network.take(), Packets{});
        sleep_ms(200);
        const Bytes report = only(network.take());
        EXPECT_EQ(header4(report).destination, kGateway);
        EXPECT_EQ(part(report, 20), icmp(11, 1, 0, part(first, 0, 28)));

        // Without the first fragment there is no transport header to quote, so the datagram ends
        // silently. It still counts as the second failure.
        network.send(fragment(echo(3200), 1480, 1480));
        sleep_ms(2200);
        EXPECT_EQ(network.take(), Packets{});
        EXPECT_EQ(ip_mib.ipReasmFails, 2u);
        EXPECT_TRUE(pools_are_full());
    });
}

// At 26 kbit/s.
TEST(Ipv4, FragmentsMayComeSlowly) {
    run([] {
        Tap network;
        network.send(fragment(echo(3200), 0, 1480));
        for (const int from : {1480, 2960}) {
            // About the time that 1500 bytes need at that rate: 12000 bits / 26000 = 0.46 seconds.
            // The whole datagram takes one second, well inside the limit.
            sleep_ms(500);
            network.send(fragment(echo(3200), from, 1480, from == 1480));
        }
        EXPECT_EQ(network.take().size(), 3u) << "the reply's fragments";
    });
}

TEST(Ipv4, ABadFragmentEndsItsDatagramAtOnce) {
    run([] {
        Tap network;
        const Bytes data = pattern(66000);
        // The first ends at 65528 + 100 = 65628. In the second, 13 bytes are followed by more,
        // which an offset in units of 8 cannot express. The third claims ends at 808 and at 408,
        // and the fourth has data at 800 though the end was at 408.
        const std::pair<const char*, Packets> cases[] = {
            {"past 65535", {fragment(data, 0, 8), fragment(data, 65528, 100, false)}},
            {"no multiple of 8", {fragment(data, 0, 8), fragment(data, 8, 13)}},
            {"two ends", {fragment(data, 800, 8, false), fragment(data, 400, 8, false)}},
            {"behind the end", {fragment(data, 400, 8, false), fragment(data, 800, 8)}},
        };
        for (const auto& [name, fragments] : cases) {
            for (const Bytes& packet : fragments) network.send(packet);
            // Nothing sleeps before these checks, so the buffers must come back without the help
            // of the time limit.
            EXPECT_EQ(network.take(), Packets{}) << name;
            EXPECT_TRUE(pools_are_full()) << name;
        }
    });
}

TEST(Ipv4, LoneFragmentsLeaveBuffersForOthers) {
    run([] {
        Tap network;
        // Every identification starts a datagram of its own that will not be completed, 200 in
        // all. After each tenth a ping has to be answered, which needs free buffers while the
        // fragments are waiting.
        for (std::uint16_t id = 100; id < 300; ++id) {
            network.send(ip4_packet(kFar, kModule, net::kUdp, pattern(8), {kMf, 64, id}));
            if (id % 10 != 0) continue;
            network.send(ip4_packet(kGateway, kModule, net::kIcmp, echo(8)));
            ASSERT_EQ(network.take().size(), 1u) << id;
        }
        // Too short for the time limit, so the buffers must have been given up earlier. The next
        // wait goes past the limit and has to free the rest.
        sleep_ms(300);
        EXPECT_GE(pk_free_count(), 20u) << "what has lost a fragment gives way first";
        sleep_ms(2000);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ipv4, ForwardingKeepsToTheMtuAndTheTtl) {
    run([] {
        Tap wide(0), narrow(1, 1280);
        const ip_addr target = address_on(1, 9);
        // With its header the packet has 1500 bytes, which fits the first link but not the second.
        const Bytes data = pattern(1480);
        const Bytes rigid = ip4_packet(kGateway, target, kForTrials, data, {kDf});
        wide.send(rigid);
        const Bytes refusal = only(wide.take());
        EXPECT_EQ(header4(refusal).source, kModule);
        // The word of the error carries the MTU of the link that was too narrow, not of the one
        // that the packet came in on.
        EXPECT_EQ(part(refusal, 20), icmp(3, 4, 1280, part(rigid, 0, 28)));
        EXPECT_EQ(narrow.take(), Packets{});

        wide.send(ip4_packet(kGateway, target, kForTrials, data));
        const Packets fragments = narrow.take();
        // Of the 1280 bytes 1260 are left for data, and 1256 is the largest multiple of 8 in them.
        // The second fragment gets the other 224.
        ASSERT_EQ(fragments.size(), 2u);
        EXPECT_EQ(joined(fragments, 1280), data);
        EXPECT_EQ(header4(fragments[1]).ttl, 63);

        // A fragment of a fragment keeps its place, and that more follows.
        wide.send(ip4_packet(kGateway, target, kForTrials, data, {kMf | 100}));
        // The second piece starts 1256 / 8 = 157 units after the first, at 100 + 157 = 257. It is
        // the last piece of this packet but not of the datagram, so `kMf` has to stay.
        EXPECT_EQ(header4(narrow.take().at(1)).fragment, kMf | (100 + 1256 / 8));

        const Bytes spent = ip4_packet(kGateway, target, kForTrials, pattern(8), {0, 1});
        wide.send(spent);
        // The packet has just 28 bytes and is therefore quoted whole.
        EXPECT_EQ(part(only(wide.take()), 20), icmp(11, 0, 0, spent));
        // The TTL runs out again, but this time the packet is itself an ICMP error.
        wide.send(ip4_packet(kGateway, target, net::kIcmp, icmp(11, 0, 0, spent), {0, 1}));
        EXPECT_EQ(wide.take(), Packets{}) << "no error about an error";
        EXPECT_EQ(narrow.take(), Packets{});
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ipv4, UnreachableReachesTheTransportWithWhatItQuotes) {
    // Static, because a hook is a plain function pointer and its lambda cannot capture.
    static std::vector<net::TransportError> errors;
    net::hooks.transport_error = [](const net::TransportError& error) { errors.push_back(error); };
    run([] {
        Tap network;
        const Bytes sent =
            ip4_packet(kModule, kFar, net::kTcp, join(be16(1024), be16(80), be32(77)));
        // Quotes 27 bytes, one less than a header and the eight behind it. It must be counted as
        // an error and must not reach the hook; the next message, with all 28, does.
        network.send(ip4_packet(kGateway, kModule, net::kIcmp, icmp(3, 1, 0, part(sent, 0, 27))));
        network.send(ip4_packet(kGateway, kModule, net::kIcmp, icmp(3, 3, 0, sent)));
        settle();
        EXPECT_EQ(icmp_mib.icmpInErrors, 1u);
        ASSERT_EQ(errors.size(), 1u);
        const net::TransportError& e = errors[0];
        EXPECT_EQ(std::tuple(e.code, e.protocol, e.local, e.remote, e.local_port, e.remote_port,
                             e.sequence),
                  std::tuple(3, 6, kModule, kFar, 1024, 80, 77u));
    });
}

TEST(Ipv4, OnlyTheNextHopMayRedirect) {
    run([] {
        Tap network;
        const ip_addr better = address_on(0, 9);
        const Bytes redirect =
            icmp(5, 1, 0x0A000209, ip4_packet(kModule, kFar, net::kUdp, pattern(8)));
        // The order matters. The better router speaks first, for itself, and is ignored because it
        // is not the next hop; then the gateway says the same and the route changes.
        for (const auto& [sender, expected] :
             {std::pair(better, kGateway), std::pair(kGateway, better)}) {
            network.send(ip4_packet(sender, kModule, net::kIcmp, redirect));
            settle();
            ip_addr next_hop = 0;
            ip_route_get_if(kFar, &next_hop);
            EXPECT_EQ(next_hop, expected);
        }
    });
}

// The interface by which a packet leaves, and its next hop.
std::pair<int, ip_addr> way(ip_addr source, ip_addr destination = kFar) {
    // The look-up leaves the packet with its caller, so `net::Packet` frees it at the end.
    const net::Packet packet(
        net::make_packet(0, ip4_packet(source, destination, net::kUdp, pattern(8))));
    ip_addr next_hop = 0;
    const net_if* iface = ip_route_get_if_pkt(packet.get(), &next_hop);
    return {iface->index(), next_hop};
}

TEST(Ipv4, APacketLeavesByTheCallWhoseAddressItHas) {
    run([] {
        Tap network, other(1);
        Cable cable;
        const ip_addr in_both = address_on(0, 77);  // a host of either network
        for (int turn = 0; turn < 2; ++turn) {      // the second one finds a route
            // The source belongs to the second call, so the packet takes that link and its
            // gateway, although the destination lies in the first link's own subnet.
            EXPECT_EQ(way(address_on(1, 15), in_both), std::pair(1, address_on(1, 2)));
            EXPECT_EQ(way(kModule, in_both), std::pair(0, in_both));
        }
        EXPECT_EQ(way(kModule, kHost), std::pair(net::kEcmIndex, kHost));
    });
}

TEST(Ipv4, ANeighbourIsNotRedirectedInHisOwnName) {
    run([] {
        Tap network;
        Cable cable;
        // The host is its own next hop and speaks on the right link, so just the test for a direct
        // neighbour stands against this redirect to 192.168.225.66.
        const Bytes about = ip4_packet(kModuleOnCable, kHost, net::kUdp, pattern(8));
        cable.send(net::kTypeIpv4,
                   ip4_packet(kHost, kModuleOnCable, net::kIcmp, icmp(5, 1, 0xC0A8E142, about)));
        settle();
        ip_addr next_hop = 0;
        ip_route_get_if(kHost, &next_hop);
        EXPECT_EQ(next_hop, kHost);
    });
}

TEST(Ipv4, TheWayOfACallsPacketsIsNotThatOfOthers) {
    run([] {
        Tap network, other(1);
        const ip_addr own = address_on(0, 16), in_both = address_on(0, 77);
        // Puts the second call into the subnet of the first. The subnet can then no longer tell
        // the links apart, only the packet's source can.
        const net_if_ipv4_config same{own, net::ipv4(255, 255, 255, 0), kGateway, 1500};
        EXPECT_EQ(net_if_apply_ipv4("rmnet_data1", same), 0);
        EXPECT_EQ(way(own, in_both), std::pair(1, in_both));
        // Without a source the first link keeps the destination.
        EXPECT_EQ(way(0, in_both), std::pair(0, in_both));
    });
}

TEST(Ipv4, ARedirectCountsOnlyForTheLinkThatItSpeaksFor) {
    run([] {
        Tap network, other(1);
        Cable cable;
        const auto redirect_to = [](ip_addr better) {
            return icmp(5, 1, __builtin_bswap32(better),
                        ip4_packet(kModule, kFar, net::kUdp, pattern(8)));
        };
        // The host on the cable writes the gateway's address on it.
        cable.send(net::kTypeIpv4,
                   ip4_packet(kGateway, kModuleOnCable, net::kIcmp, redirect_to(kHost)));
        settle();
        // Sender and quotation would fit the route to `kFar`, but the message came in over the
        // cable while that route leaves by the first link.
        EXPECT_EQ(way(0), std::pair(0, kGateway));

        network.send(ip4_packet(kGateway, kModule, net::kIcmp, redirect_to(address_on(0, 3))));
        settle();
        EXPECT_EQ(way(kModule), std::pair(0, address_on(0, 3)));
        // The redirect was accepted for the first link. Packets with the second call's source must
        // still go to that call's own gateway.
        EXPECT_EQ(way(address_on(1, 15)), std::pair(1, address_on(1, 2)));
    });
}

TEST(Ipv4, TheTcpChecksumIgnoresTheStoredField) {
    run([] {
        // Source, destination, the protocol as 16 bits with a zero in front, and the segment's
        // length. The length is odd, so the padding of the last byte is tested as well.
        const Bytes pseudo_header =
            join(bytes_of(kGateway), bytes_of(kModule), be16(6), be16(2501));
        Bytes segment = pattern(2501);
        segment[16] = segment[17] = 0;
        const std::uint16_t right = checksum(join(pseudo_header, segment));
        // The field holds 0, then the right value, then whatever the pattern has there. The result
        // must be the same for all three.
        for (const Bytes& stored : {segment, sealed(segment, 16, pseudo_header), pattern(2501)}) {
            const net::Packet chain(net::make_packet(1, ip4_packet(kGateway, kModule, 6, stored)));
            EXPECT_EQ(ip_tcp_cksum(chain.get()), right);
        }
    });
}

TEST(Ipv4, AMulticastPacketGoesOutAndToOurOwnMembers) {
    static int received;
    // Counts what our own member gets. The return value is positive, and the packet is dropped as
    // a handler must do with what it takes.
    net::hooks.udp_input = [](net_pkt* packet) { return net::drop(packet, ++received); };
    run([] {
        Cable cable;
        const ip_addr group = net::ipv4(239, 1, 2, 3);
        net_if* ecm = net_if_find_by_name("ecm5");
        const auto send = [&](const ip_moptions& options) {
            // `ip_add_header` has to be called under the stack lock, which ends with each call of
            // `send`.
            const net::Locked lock;
            net_pkt* packet = net::make_packet(0, pattern(8));
            packet->local_host = kModuleOnCable;
            packet->foreign_host = group;
            packet->multicast_options = &options;
            EXPECT_EQ(ip_add_header(net::kUdp, packet), 0);
        };
        ip_mcast_group* membership = ip_mcast_join(&group, ecm);
        // With these options the packet goes out with a TTL of 5 and also reaches our own member.
        // With the zeros below it does neither.
        send({ecm, 5, 1});
        EXPECT_EQ(header4(part(only(cable.take()), 14)).ttl, 5);
        send({ecm, 0, 0});
        EXPECT_EQ(cable.take(), Packets{});
        ip_mcast_leave(membership);
        // The group has been left, so this one is refused on input, and `received` stays at the 1
        // from the first packet.
        cable.send(net::kTypeIpv4, ip4_packet(kHost, group, net::kUdp, pattern(8)));
        settle();
        EXPECT_EQ(received, 1);
    });
}

// ---- Routes

TEST(Routes, TheLongestMaskOfAnInterfaceThatIsUpWins) {
    run([] {
        Tap first(0), second(1);
        // Hides the function of the same name: here no source takes part, just the destination.
        const auto way = [](ip_addr to) {
            ip_addr next_hop = 0;
            const net_if* iface = ip_route_get_if(to, &next_hop);
            return std::pair(iface->index(), next_hop);
        };
        EXPECT_EQ(way(kFar), std::pair(0, kGateway));
        EXPECT_EQ(way(address_on(1, 7)), std::pair(1, address_on(1, 7)));
        // The /24 on the second link and the /16 on the first both contain `kFar`, and the longer
        // mask wins, though it was added first.
        ip_route_add(net::ipv4(192, 0, 2, 0), net::ipv4(255, 255, 255, 0), address_on(1, 2), 1, 2);
        ip_route_add(net::ipv4(192, 0, 0, 0), net::ipv4(255, 255, 0, 0), address_on(0, 3), 0, 2);
        EXPECT_EQ(way(kFar), std::pair(1, address_on(1, 2)));
        ip_route_add(net::ipv4(192, 0, 0, 0), net::ipv4(255, 255, 254, 0), address_on(1, 3), 1, 2);
        EXPECT_EQ(way(net::ipv4(192, 0, 1, 1)), std::pair(1, address_on(1, 3)));
        EXPECT_EQ(way(net::ipv4(192, 0, 9, 1)), std::pair(0, address_on(0, 3)));
        ip_route_add(net::ipv4(192, 168, 0, 0), net::ipv4(255, 255, 0, 0), address_on(0, 3), 0, 2);
        EXPECT_EQ(way(net::ipv4(192, 168, 9, 1)), std::pair(0, address_on(0, 3)));
        EXPECT_EQ(way(kHost), std::pair(net::kEcmIndex, kHost)) << "the cable's is longer";

        // The next call on that link has another subnet.
        net_if_clear_ipv4("rmnet_data1");
        // The /24 is still in the table, but its interface has no address any more, so the shorter
        // route on the first link takes over.
        EXPECT_EQ(way(kFar), std::pair(0, address_on(0, 3)));
        net_if_apply_ipv4("rmnet_data1", {address_on(5, 15), net::ipv4(255, 255, 255, 0), 0, 0});
        // The link is up again with another subnet, so the old one may not lead there and falls to
        // the default route.
        EXPECT_EQ(way(address_on(1, 7)), std::pair(0, kGateway));

        // Address and mask 0 match everything, which leaves the index to select: nothing goes for
        // an interface without routes, and the first link's routes outlive the removal of the
        // second's.
        EXPECT_EQ(ip_route_del(0, 0, 6), 0);
        EXPECT_EQ(ip_route_del(0, 0, 1), 3);
        EXPECT_EQ(way(kFar), std::pair(0, address_on(0, 3)));
    });
}

TEST(Routes, AHostIsFoundAgainWhenItIsBackOnTheCable) {
    run([] {
        Tap call(0);
        net_if* const cable = net_if_get_by_index(net::kEcmIndex);
        // The call's subnet contains the host on the cable as well, once with a shorter mask than
        // the cable's and once with one of the same length. The cable must win both times.
        for (const ip_addr mask : {net::ipv4(255, 255, 0, 0), net::ipv4(255, 255, 255, 0)}) {
            net_if_apply_ipv4("rmnet_data0", {net::ipv4(192, 168, 225, 77), mask, 0, 0});
            // While the cable is down, the host is looked up over the call. The third turn shows
            // that this answer does not stick once the cable is back.
            for (const std::uint32_t status : {net::kUp, net::kDown, net::kUp}) {
                cable->mib.ifOperStatus = status;
                ip_addr next_hop;
                EXPECT_EQ(ip_route_get_if(kHost, &next_hop)->index(),
                          status == net::kUp ? net::kEcmIndex : 0);
            }
        }
    });
}

TEST(Routes, AModulesRouteHoldsWhateverWasLookedUpWithoutIt) {
    run([] {
        Tap first(0), second(1);
        const ip_addr target = address_on(0, 7);
        const auto link = [=] { return way(0, target).first; };
        for (const ip_addr mask : {net::ipv4(255, 255, 255, 128), kAllOnes}) {
            // This look-up comes before the route is added and may leave an entry of its own,
            // which must not hide the new route.
            EXPECT_EQ(link(), 0);
            ip_route_add(target & mask, mask, address_on(1, 2), 1, net::kRouteLocal);
            EXPECT_EQ(link(), 1);
            net_if_clear_ipv4("rmnet_data1");
            EXPECT_EQ(link(), 0);
            configure_link(1);
            EXPECT_EQ(link(), 1) << "its call is back";
            // Takes the route away, so that the next turn starts on the first link again. The
            // target is passed unmasked although the entry was added with the masked address.
            ip_route_del(target, mask, 1);
        }
    });
}

TEST(Routes, APacketLeavesByTheLinkOfItsSource) {
    run([] {
        Tap first(0), second(1);
        {
            const net::Locked lock;
            const Bytes packet = ip4_packet(address_on(1, 15), kFar, net::kUdp, pattern(8));
            // The packet is made for interface 0 but has the second call's source, and that has to
            // decide.
            EXPECT_EQ(ip_write_raw(net::make_packet(0, packet)), 0);
        }
        EXPECT_EQ(second.take().size(), 1u);
    });
}

TEST(Routes, AFullTableKeepsWhatIsMoreImportant) {
    run([] {
        Tap network;
        const auto add = [](std::uint8_t host, std::uint32_t origin) {
            return ip_route_add(net::ipv4(9, 9, 9, host), kAllOnes, kGateway, 0, origin) != nullptr;
        };
        // These and the redirect after them use up the room. Number 17 then pushes out the
        // redirect, which ranks lowest, and number 18, a redirect itself, finds nothing that it
        // may replace.
        for (std::uint8_t host = 1; host <= 15; ++host) EXPECT_TRUE(add(host, net::kRouteLocal));
        EXPECT_TRUE(add(16, net::kRouteRedirect));
        EXPECT_TRUE(add(17, net::kRouteManagement));
        EXPECT_EQ(ip_route_find(net::ipv4(9, 9, 9, 16)), nullptr);
        EXPECT_FALSE(add(18, net::kRouteRedirect));
    });
}

// ---- The cable

TEST(Arp, AHostFindsTheModulePingsItAndGetsFullSizePackets) {
    run([] {
        Tap network;
        Cable cable;
        const Bytes request = arp(1, kHostMac, kHost, {}, kModuleOnCable);
        // One byte short of the 28, so it is counted as an input error and gets no reply.
        cable.send(net::kTypeArp, part(request, 0, 27), net::kLinkBroadcast);
        EXPECT_EQ(cable.take(), Packets{});
        EXPECT_EQ(net_if_find_by_name("ecm5")->mib.ifInErrors, 1u);
        cable.send(net::kTypeArp, request, net::kLinkBroadcast);
        EXPECT_EQ(only(cable.take()), frame(kHostMac, kModuleMac, 0x0806,
                                            arp(2, kModuleMac, kModuleOnCable, kHostMac, kHost)));

        cable.send(net::kTypeIpv4, ip4_packet(kHost, kModuleOnCable, net::kIcmp, echo(56)));
        // The reply goes out without a question in between, because the host's own request has
        // already told its link address.
        EXPECT_EQ(only(cable.take()),
                  frame(kHostMac, kModuleMac, 0x0800,
                        ip4_packet(kModuleOnCable, kHost, net::kIcmp, echo(56, 0), {.id = 1})));

        // 1472 + 8 + 20 = 1500 bytes that must not be fragmented. They cross from the call to the
        // cable whole, with just the TTL lowered.
        network.send(ip4_packet(kFar, kHost, net::kIcmp, echo(1472), {kDf}));
        EXPECT_EQ(part(only(cable.take()), 14),
                  ip4_packet(kFar, kHost, net::kIcmp, echo(1472), {kDf, 63}));
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Cable, WhatABridgeSendsEverywhereIsLeftToItsReceiver) {
    run([] {
        Cable cable;
        const ip_addr other = net::ipv4(192, 168, 225, 21);
        // Makes both neighbours known first. Otherwise a question for an unknown one would be
        // counted as an answer below.
        for (const ip_addr known : {kHost, other})
            cable.send(net::kTypeArp, arp(2, kHostMac, known, kModuleMac, kModuleOnCable));
        const auto answers = [&](const net::MacAddress& to, ip_addr address) {
            cable.send(net::kTypeIpv4, ip4_packet(kHost, address, net::kIcmp, echo(8)), to);
            return cable.take().size();
        };
        constexpr net::MacAddress kOtherMac = {0x00, 0x11, 0x22, 0x33, 0x44, 0x57};
        // A frame for another station is ignored, whether its IP address is a neighbour's or our
        // own. The same neighbour's address in a frame to our MAC is forwarded.
        EXPECT_EQ(answers(kOtherMac, other), 0u);
        EXPECT_EQ(answers(kOtherMac, kModuleOnCable), 0u) << "another module's";
        EXPECT_EQ(answers(kModuleMac, other), 1u);
        EXPECT_EQ(answers(net::kLinkBroadcast, kModuleOnCable), 1u);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Arp, PacketsWaitForTheReplyButNotForEver) {
    run([] {
        Tap network;
        Cable cable;
        const Bytes request = frame(net::kLinkBroadcast, kModuleMac, 0x0806,
                                    arp(1, kModuleMac, kModuleOnCable, {}, kHost));
        const auto send_two = [&] {
            for (int i = 0; i < 2; ++i) network.send(ip4_packet(kFar, kHost, net::kIcmp, echo(8)));
        };
        send_two();
        sleep_ms(6000);
        // Two packets for one host share their questions. After three without a reply the stack
        // gives up and both buffers come back.
        EXPECT_EQ(cable.take(), Packets(3, request));
        EXPECT_TRUE(pools_are_full());

        send_two();
        // The earlier failure is not held against the host: it is asked anew, and the reply
        // releases both packets.
        EXPECT_EQ(cable.take(), Packets{request});
        cable.send(net::kTypeArp, arp(2, kHostMac, kHost, kModuleMac, kModuleOnCable));
        EXPECT_EQ(cable.take().size(), 2u);

        // An entry outlives its minute while it is in use, and goes when it no longer is.
        for (int half_seconds = 0; half_seconds < 130; ++half_seconds) {
            send_two();
            sleep_ms(500);
            ASSERT_EQ(cable.take().size(), 2u) << half_seconds;
        }
        sleep_ms(3000);
        EXPECT_EQ(arp_busy(), 0);
    });
}

TEST(Arp, ASilentNeighbourLeavesBuffersForOthers) {
    run([] {
        Tap network;
        Cable cable;
        const auto send_to = [&](std::uint8_t host, int count) {
            const Bytes packet =
                ip4_packet(kFar, net::ipv4(192, 168, 225, host), net::kUdp, pattern(1000));
            for (int i = 0; i < count; ++i) network.send(packet);
            settle();
        };
        // The host does not answer, and once the stack has settled its 70 packets may not hold a
        // buffer.
        send_to(20, 70);
        EXPECT_TRUE(pools_are_full());
        send_to(21, 2);
        // Discards the questions sent so far, so that the count below covers just the two packets.
        cable.take();
        cable.send(net::kTypeArp,
                   arp(2, kHostMac, net::ipv4(192, 168, 225, 21), kModuleMac, kModuleOnCable));
        EXPECT_EQ(cable.take().size(), 2u) << "the silent one's gave way";
    });
}

TEST(Arp, FortyNeighboursEachGetTheirOnlyPacket) {
    run([] {
        Tap network;
        Cable cable;
        const auto each = [](auto&& serve) {
            for (std::uint8_t host = 11; host <= 50; ++host) serve(net::ipv4(192, 168, 225, host));
        };
        // Runs once with small and once with large packets, as both sizes have to wait for their
        // replies.
        for (const std::size_t size : {100, 1000}) {
            each([&](ip_addr host) {
                network.send(ip4_packet(kFar, host, net::kUdp, pattern(size)));
                settle();
            });
            EXPECT_EQ(cable.take().size(), 40u) << "questions";
            each([&](ip_addr host) {
                cable.send(net::kTypeArp, arp(2, kHostMac, host, kModuleMac, kModuleOnCable));
            });
            const Packets told = cable.take();
            ASSERT_EQ(told.size(), 40u) << size;
            // Skips 14 bytes of Ethernet and 20 of IP header, to see that the last packet's data
            // survived the wait.
            EXPECT_EQ(part(told[39], 34), pattern(size));
            // Forgets all neighbours, or the second size would go out without a question.
            arp_delete(0, nullptr);
        }
    });
}

TEST(Arp, ASixtyFifthNeighbourReplacesTheOneUsedLongestAgo) {
    run([] {
        Tap network;
        Cable cable;
        // From 11 to 75 there are 65 hosts, one more than the table keeps.
        for (std::uint8_t host = 11; host <= 75; ++host) {
            network.send(
                ip4_packet(kFar, net::ipv4(192, 168, 225, host), net::kUdp, pattern(1000)));
            settle();
        }
        // The first host was used longest ago, so its entry is the one that is gone; the other 64
        // are still there and are removed together with their waiting packets.
        EXPECT_EQ(arp_delete(net::ipv4(192, 168, 225, 11), nullptr), 0);
        EXPECT_EQ(arp_delete(0, nullptr), 64);
        EXPECT_TRUE(pools_are_full());
    });
}

}  // namespace
