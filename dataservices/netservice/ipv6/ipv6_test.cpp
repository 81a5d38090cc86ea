#include "dataservices/netservice/ipv6/ipv6.h"

#include <gtest/gtest.h>

#include "dataservices/netservice/start/testing.h"

namespace {

using namespace testing_net;
using net::ipv6;
using testing_kernel::sleep_ms;
using Packets = std::vector<Bytes>;

constexpr ip6_addr kRouter = ipv6({0xFE80, 0, 0, 0, 0, 0, 0, 2});
constexpr ip6_addr kPrefix = ipv6({0x2001, 0xDB8});
constexpr ip6_addr kHostGlobal = ipv6({0x2001, 0xDB8, 0, 0, 0x211, 0x22FF, 0xFE33, 0x4456});
constexpr ip6_addr kModuleGlobal = ipv6({0x2001, 0xDB8, 0, 0, 0x211, 0x22FF, 0xFE33, 0x4455});
constexpr ip6_addr kFar = ipv6({0x2001, 0xDB8, 0xFFFF, 0, 0, 0, 0, 1});
constexpr ip6_addr kModulesGroup = ipv6({0xFF02, 0, 0, 0, 0, 1, 0xFF33, 0x4455});
constexpr ip6_addr kHostsGroup = ipv6({0xFF02, 0, 0, 0, 0, 1, 0xFF33, 0x4456});

net_if& ecm() { return *net_if_find_by_name("ecm5"); }
net_if& rmnet() { return *net_if_get_by_index(0); }

Bytes only(const Packets& packets) {
    EXPECT_EQ(packets.size(), 1u);
    return packets.empty() ? Bytes{} : packets.front();
}

Bytes echo(const ip6_addr& from, const ip6_addr& to, std::size_t size, std::uint8_t hops = 255) {
    return icmp6(from, to, 128, 0, 0x12340001, pattern(size), hops);
}
Bytes reply(const ip6_addr& from, const ip6_addr& to, std::size_t size) {
    return icmp6(from, to, 129, 0, 0x12340001, pattern(size));
}
Bytes to_host(const Bytes& packet) { return frame(kHostMac, kModuleMac, 0x86DD, packet); }

// The echo request's message behind further headers.
Bytes behind(std::uint8_t first, const Bytes& headers) {
    return ip6_packet(kGateway6, kModule6, first,
                      join(headers, part(echo(kGateway6, kModule6, 8), 40)));
}

Bytes fragment(const Bytes& payload, std::size_t from, std::size_t count, bool more = true,
               std::uint32_t id = 9) {
    return ip6_packet(kGateway6, kModule6, 44,
                      join(Bytes{58, 0}, be16(from | more), be32(id), part(payload, from, count)));
}

Bytes prefix_option(std::uint32_t valid_s, const ip6_addr& prefix = kPrefix) {
    return join(Bytes{3, 4, 64, 0xC0}, be32(valid_s), be32(valid_s / 2), be32(0), prefix.bytes);
}
Bytes advertisement(std::uint16_t lifetime_s, const Bytes& options, std::uint8_t hops = 255) {
    return icmp6(kRouter, net::kAllNodes, 134, 0, lifetime_s, join(Bytes(8), options), hops);
}
Bytes solicitation(const ip6_addr& from, const ip6_addr& to, const ip6_addr& target,
                   const Bytes& options = {}) {
    return icmp6(from, to, 135, 0, 0, join(target.bytes, options));
}

// So that the module knows the host's link address.
void introduce(Cable& cable, const ip6_addr& host) {
    cable.send(0x86DD,
               solicitation(host, kModulesGroup, kModuleOnCable6, join(Bytes{1, 1}, kHostMac)));
    cable.take();
}

int send_to(const ip6_addr& destination, net_if* iface, const Bytes& payload,
            std::uint8_t protocol = net::kUdp) {
    const net::Locked lock;
    net_pkt* packet = net::make_packet(40, payload);
    packet->iface = iface;
    const ip6_addr source = ip6_find_route_if(destination, iface)->address;
    return ip6_build_header(packet, source, destination, net::kIp6All, protocol);
}

TEST(Ipv6, ExtensionHeadersAreWalked) {
    run([] {
        Tap network;
        enum Answer { kReply, kSilence, kProblem };
        Bytes cut = echo(kGateway6, kModule6, 8), wrong_sum = cut, nested = cut;
        cut.resize(cut.size() - 4);
        wrong_sum.back() ^= 1;
        for (int i = 0; i < 40; ++i) nested = ip6_packet(kGateway6, kModule6, 41, nested);
        const struct {
            const char* name;
            Bytes packet;
            Answer answer;
            std::uint8_t code = 0;
            std::uint32_t pointer = 0;
        } cases[] = {
            {"none", echo(kGateway6, kModule6, 8), kReply},
            {"padding, router alert", behind(0, {58, 0, 0, 5, 2, 0, 0, 0}), kReply},
            {"an option to skip", behind(60, {58, 0, 0x1E, 4, 0, 0, 0, 0}), kReply},
            {"an option to discard", behind(60, {58, 0, 0x5E, 4, 0, 0, 0, 0}), kSilence},
            {"an option to report", behind(60, {58, 0, 0, 0x9E, 3, 0, 0, 0}), kProblem, 2, 43},
            {"an option past its header", behind(60, {58, 0, 1, 5, 0, 0, 0, 0}), kProblem, 0, 43},
            {"a header past the end", behind(60, {58, 9, 1, 4, 0, 0, 0, 0}), kProblem, 0, 40},
            {"a spent source route", behind(43, {58, 0, 0, 0, 0, 0, 0, 0}), kReply},
            {"a source route", behind(43, {58, 0, 0, 1, 0, 0, 0, 0}), kProblem, 0, 42},
            {"an atomic fragment", behind(44, {58, 0, 0, 0, 0, 0, 0, 1}), kReply},
            {"no next header", behind(59, {}), kSilence},
            {"an unknown protocol", behind(60, {99, 0, 1, 4, 0, 0, 0, 0}), kProblem, 1, 40},
            {"nested", nested, kReply},
            {"cut", cut, kProblem, 0, 4},
            {"checksum", wrong_sum, kSilence},
            {"an unknown type", icmp6(kGateway6, kModule6, 100, 0, 0, {}), kProblem, 0, 40},
            {"to the loopback", echo(kGateway6, net::kLoopback6, 8), kSilence},
        };
        for (const auto& c : cases) {
            network.send(c.packet);
            Packets expected;
            if (c.answer == kReply) expected = {reply(kModule6, kGateway6, 8)};
            if (c.answer == kProblem)
                expected = {icmp6(kModule6, kGateway6, 4, c.code, c.pointer, c.packet)};
            EXPECT_EQ(network.take(), expected) << c.name;
        }
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ipv6, FragmentsAreJoinedAndTheAnswerIsFragmented) {
    net::hooks.random = [] { return 0xCAFE0001u; };
    run([] {
        Tap network;
        const Bytes request = part(echo(kGateway6, kModule6, 3200), 40);
        const Bytes answer = part(reply(kModule6, kGateway6, 3200), 40);
        Packets expected;
        for (const std::size_t from : {0, 1448, 2896}) {
            expected.push_back(ip6_packet(kModule6, kGateway6, 44,
                                          join(Bytes{58, 0}, be16(from | (from != 2896)),
                                               be32(0xCAFE0001), part(answer, from, 1448))));
        }
        const Bytes last = fragment(request, 2896, 312, false);
        const Packets orders[] = {
            {last, fragment(request, 1448, 1448), fragment(request, 0, 1448)},
            {fragment(request, 1000, 1400), fragment(request, 0, 1200), last,
             fragment(request, 2000, 1000)},
        };
        for (const Packets& order : orders) {
            for (const Bytes& packet : order) network.send(packet);
            EXPECT_EQ(network.take(), expected);
            EXPECT_TRUE(pools_are_full());
        }
    });
}

TEST(Ipv6, ReassemblyHasItsLimits) {
    run([] {
        Tap network;
        const Bytes data = join(Bytes{128}, pattern(66000));
        for (std::uint32_t id = 1; id <= 5; ++id)  // the fifth takes the first one's place
            network.send(fragment(data, id == 5 ? 0 : 8, 800, true, id));
        sleep_ms(1900);
        EXPECT_EQ(pk_free_count(), 32u - 4);
        EXPECT_EQ(network.take(), Packets{});
        sleep_ms(200);
        EXPECT_EQ(only(network.take()),
                  icmp6(kModule6, kGateway6, 3, 1, 0, fragment(data, 0, 800, true, 5)));

        network.send(fragment(data, 0, 800));
        const Bytes too_far = fragment(data, 65528, 16, false);
        network.send(too_far);
        EXPECT_EQ(only(network.take()), icmp6(kModule6, kGateway6, 4, 0, 42, too_far));
        network.send(fragment(data, 0, 13));
        EXPECT_EQ(only(network.take()), icmp6(kModule6, kGateway6, 4, 0, 4, fragment(data, 0, 13)));
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ipv6, AnUnfinishedDatagramLeavesBuffersForOthers) {
    run([] {
        Tap network;
        const Bytes data = pattern(8000);
        for (std::size_t from = 16; from < 3200; from += 16) {
            network.send(fragment(data, from, 8));
            if (from % 160 != 0) continue;
            network.send(echo(kGateway6, kModule6, 8));
            ASSERT_EQ(network.take().size(), 1u) << from;
        }
    });
}

TEST(Ipv6, APathBelow1280GetsFragmentHeaders) {
    static std::vector<net::TransportError> errors;
    net::hooks.transport_error = [](const net::TransportError& error) { errors.push_back(error); };
    run([] {
        Tap network;
        const Bytes sent = ip6_packet(kModule6, kFar, net::kUdp, join(be16(5), be16(6), be32(0)));
        network.send(icmp6(kGateway6, kModule6, 1, 4, 0, part(sent, 0, 39)));
        network.send(icmp6(kGateway6, kModule6, 2, 0, 1400, sent));
        settle();
        EXPECT_EQ(rmnet().ipv6.stats.icmp_errors, 1u);
        ASSERT_EQ(errors.size(), 1u);
        EXPECT_EQ(std::tuple(errors[0].type, errors[0].remote6, errors[0].remote_port),
                  std::tuple(2, kFar, 6));
        EXPECT_EQ(rmnet().ipv6.mtu, 1400u);

        network.send(icmp6(kGateway6, kModule6, 2, 0, 1000, sent));
        settle();
        EXPECT_EQ(rmnet().ipv6.mtu, 1280u);
        send_to(kFar, nullptr, pattern(8));
        EXPECT_EQ(part(only(network.take()), 40), join(Bytes{17, 0, 0, 0, 0, 0, 0, 0}, pattern(8)));

        // Others' packets have none, and nobody else's complaint counts.
        const Bytes invented = ip6_packet(kFar, kGateway6, net::kUdp, pattern(8));
        network.send(icmp6(kFar, kModule6, 2, 0, 1000, invented));
        network.send(echo(kGateway6, kModule6, 8));
        EXPECT_EQ(only(network.take()), reply(kModule6, kGateway6, 8));

        sleep_ms(600'000);  // the path may be another one by now
        send_to(kFar, nullptr, pattern(8));
        EXPECT_EQ(part(only(network.take()), 40), pattern(8));
    });
}

TEST(Ipv6, EachProtocolHasItsHopLimit) {
    run([] {
        Tap network;
        for (const auto& [protocol, hops] : {std::pair(net::kUdp, 255), {net::kTcp, 64}}) {
            send_to(kGateway6, nullptr, pattern(20), protocol);
            EXPECT_EQ(header6(only(network.take())).hop_limit, hops);
        }
    });
}

TEST(Ipv6, TheSourceFitsTheDestination) {
    run([] {
        Tap network;
        constexpr ip6_addr kOwnGlobal = ipv6({0x2001, 0xDB8, 0xFFFF, 0, 0, 0, 0, 9});
        ip6_if_addr_create(&rmnet(), 2, kOwnGlobal);
        const std::pair<ip6_addr, ip6_addr> cases[] = {
            {kFar, kOwnGlobal},
            {kGateway6, kModule6},
            {kRouter, ipv6({0xFE80, 0, 0, 0, 0, 0, 0, 0x15})},
            {net::kAllNodes, ipv6({0xFE80, 0, 0, 0, 0, 0, 0, 0x15})},
            {net::kLoopback6, net::kLoopback6},
        };
        for (const auto& [destination, source] : cases) {
            EXPECT_EQ(ip6_find_route_if(destination, &rmnet())->address, source);
        }
        EXPECT_EQ(ip6_find_route_if(kRouter, nullptr), nullptr);
        EXPECT_EQ(ip6_find_route_if(kFar, net_if_get_by_index(1)), nullptr);
    });
}

TEST(Ipv6, ALinkWhoseCallHasEndedAttractsNothing) {
    run([] {
        Tap first(0), second(1);
        second.send(advertisement(1800, {}));
        settle();
        EXPECT_EQ(net::interface_for(kHostGlobal)->index(), 0) << "its router is told later";
        first.send(advertisement(1800, prefix_option(9000)));
        settle();
        EXPECT_EQ(rmnet().ipv6.addresses[2], nullptr) << "no hardware address, so no address";
        EXPECT_EQ(net::interface_for(kHostGlobal)->index(), 0);
        net_if_clear_ipv6("rmnet_data0");
        EXPECT_EQ(net::interface_for(kHostGlobal)->index(), 1);
    });
}

// ---- Neighbour discovery

TEST(Discovery, AHostFindsTheModulePingsItAndGetsFullSizePackets) {
    run([] {
        Tap network;
        Cable cable;
        cable.send(
            0x86DD,
            solicitation(kHost6, kModulesGroup, kModuleOnCable6, join(Bytes{1, 1}, kHostMac)),
            {0x33, 0x33, 0xFF, 0x33, 0x44, 0x55});
        EXPECT_EQ(only(cable.take()),
                  to_host(icmp6(kModuleOnCable6, kHost6, 136, 0, 0xE000'0000,
                                join(kModuleOnCable6.bytes, Bytes{2, 1}, kModuleMac))));
        for (const ip6_addr& to : {kModuleOnCable6, net::kAllNodes}) {
            cable.send(0x86DD, echo(kHost6, to, 56));
            EXPECT_EQ(only(cable.take()), to_host(reply(kModuleOnCable6, kHost6, 56)));
        }

        ip6_prefix_add(&ecm(), kPrefix, 64, 3600, 3600);
        introduce(cable, kHostGlobal);
        network.send(echo(kFar, kHostGlobal, 1452));
        EXPECT_EQ(only(cable.take()), to_host(echo(kFar, kHostGlobal, 1452, 254)));
        const Bytes spent = echo(kFar, kHostGlobal, 8, 1);
        network.send(advertisement(1800, {}));
        network.send(spent);
        EXPECT_EQ(only(network.take()), icmp6(kHostGlobal, kFar, 3, 0, 0, spent));
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Discovery, ThreePacketsWaitForANeighbourButNotForEver) {
    run([] {
        Cable cable;
        const Bytes asked = frame(
            {0x33, 0x33, 0xFF, 0x33, 0x44, 0x56}, kModuleMac, 0x86DD,
            solicitation(kModuleOnCable6, kHostsGroup, kHost6, join(Bytes{1, 1}, kModuleMac)));
        EXPECT_EQ(send_to(kHost6, &ecm(), {0}), net::kQueued);
        sleep_ms(6000);
        EXPECT_EQ(cable.take(), Packets(3, asked));
        EXPECT_TRUE(pools_are_full());

        for (std::uint8_t number = 1; number <= 4; ++number) send_to(kHost6, &ecm(), {number});
        EXPECT_EQ(cable.take(), Packets{asked});
        cable.send(0x86DD, icmp6(kHost6, kModuleOnCable6, 136, 0, 0x6000'0000,
                                 join(kHost6.bytes, Bytes{2, 1}, kHostMac)));
        Bytes numbers;
        for (const Bytes& sent : cable.take()) numbers.push_back(sent.back());
        EXPECT_EQ(numbers, (Bytes{2, 3, 4}));
    });
}

TEST(Discovery, AStaleNeighbourIsProbedAfterFiveSeconds) {
    run([] {
        Cable cable;
        introduce(cable, kHost6);
        sleep_ms(4000);
        EXPECT_EQ(cable.take(), Packets{});
        sleep_ms(8000);
        const Bytes probe =
            solicitation(kModuleOnCable6, kHost6, kHost6, join(Bytes{1, 1}, kModuleMac));
        EXPECT_EQ(cable.take(), Packets(3, to_host(probe)));
        EXPECT_EQ(send_to(kHost6, &ecm(), {0}), net::kQueued);
    });
}

TEST(Discovery, BadMessagesAreDroppedAndCounted) {
    run([] {
        Tap network;
        const Bytes option = prefix_option(9000);
        const std::pair<const char*, Bytes> cases[] = {
            {"an empty option", advertisement(1800, {1, 0, 0, 0, 0, 0, 0, 0})},
            {"a cut option", advertisement(1800, part(option, 0, 24))},
            {"from beyond the link", advertisement(1800, option, 254)},
            {"through a tunnel", ip6_packet(kFar, kModule6, 41, advertisement(1800, option))},
            {"from a global address", icmp6(kFar, net::kAllNodes, 134, 0, 1800, Bytes(8))},
            {"no target", icmp6(kRouter, kModule6, 135, 0, 0, Bytes(8))},
        };
        for (const auto& [name, packet] : cases) {
            const std::uint32_t before = rmnet().ipv6.stats.icmp_errors;
            network.send(packet);
            EXPECT_EQ(network.take(), Packets{}) << name;
            EXPECT_EQ(rmnet().ipv6.stats.icmp_errors, before + 1) << name;
        }
        EXPECT_EQ(rmnet().ipv6.addresses[net::kRouterSlot], nullptr);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Discovery, AnAdvertisementGivesARouterAndAnAddress) {
    run([] {
        Tap network;
        Cable cable;
        const auto advertise = [&](std::uint16_t router_s, std::uint32_t prefix_s) {
            cable.send(0x86DD, advertisement(router_s,
                                             join(Bytes{1, 1}, kHostMac, prefix_option(prefix_s))));
            settle();
        };
        const auto seconds_left = [] {
            return (net_if_find_ip6(kModuleGlobal)->valid_until - net::long_ticks()) / 19200;
        };
        advertise(1800, 3 * 3600);
        ASSERT_NE(net_if_find_ip6(kModuleGlobal), nullptr);
        EXPECT_EQ(ecm().ipv6.addresses[net::kRouterSlot], nullptr) << "the module is the router";
        EXPECT_EQ(net::interface_for(kHostGlobal)->index(), 0) << "also for that prefix";

        network.send(advertisement(1800, {}));
        settle();
        send_to(kFar, nullptr, {1});
        EXPECT_EQ(only(network.take()), ip6_packet(kModule6, kFar, 17, {1}));
        network.send(advertisement(0, {}));
        settle();
        EXPECT_EQ(rmnet().ipv6.addresses[net::kRouterSlot], nullptr);
        advertise(0, 3600);
        EXPECT_EQ(seconds_left(), 2 * 3600 - 1u);

        // Further ahead than 32 bits of the stack's clock can tell.
        advertise(0, 200000);
        for (const bool lives : {true, false}) {
            sleep_ms(110'000'000);
            cable.send(0x86DD, echo(kHost6, kModuleOnCable6, 8));
            settle();
            EXPECT_EQ(net_if_find_ip6(kModuleGlobal) != nullptr, lives);
        }
    });
}

TEST(Discovery, AnotherNodeWithOurAddressIsAConflict) {
    run([] {
        Cable cable;
        cable.send(0x86DD, advertisement(0, prefix_option(9000)));
        cable.send(0x86DD, solicitation({}, kModulesGroup, kModuleGlobal));
        EXPECT_EQ(cable.take(), Packets{});
        EXPECT_EQ(net_if_find_ip6(kModuleGlobal), nullptr);
        EXPECT_NE(ip6_mcast_find(kModulesGroup, &ecm()), nullptr) << "the link-local one needs it";

        cable.send(0x86DD, icmp6(kHost6, net::kAllNodes, 136, 0, 0, join(kModuleOnCable6.bytes)));
        settle();
        EXPECT_EQ(ecm().ipv6.state, net::kDisabled);
    });
}

TEST(Discovery, RoutersAreSolicitedThreeTimes) {
    run([] {
        Tap network;
        {
            const net::Locked lock;
            EXPECT_EQ(ip6_send_router_solicit(&rmnet()), 0);
        }
        sleep_ms(3900);
        const Bytes asked = icmp6({}, net::kAllRouters, 133, 0, 0, {});
        EXPECT_EQ(network.take(), Packets{asked});
        sleep_ms(60000);
        EXPECT_EQ(network.take(), Packets(2, asked));
    });
}

TEST(Discovery, APacketThatWouldTurnBackIsRedirected) {
    run([] {
        Cable cable;
        introduce(cable, kRouter);
        introduce(cable, kHost6);
        ip6_route_add({&ecm(), kFar, 48, kRouter, {}, true});
        const Bytes packet = echo(kHost6, kFar, 3, 64);
        cable.send(0x86DD, packet);
        const Bytes quoted = join(Bytes{4, 8}, Bytes(6), echo(kHost6, kFar, 3, 63), Bytes(5));
        EXPECT_EQ(only(cable.take()),
                  to_host(icmp6(kModuleOnCable6, kHost6, 137, 0, 0,
                                join(kRouter.bytes, kFar.bytes, Bytes{2, 1}, kHostMac, quoted))));
    });
}

// ---- The pass-through

TEST(Bridge, TheHostIsOnTheLinkItself) {
    run([] {
        Tap network;
        Cable cable;
        ip6_ecm_bridge_enable(true);
        ip6_ecm_bridge_set_rmnet(true);
        const Bytes claim = solicitation({}, kHostsGroup, kHost6);
        cable.send(0x86DD, claim);
        EXPECT_EQ(only(network.take()), claim);
        // It looks for printers and players, and for the network's DHCP server.
        cable.send(0x86DD,
                   ip6_packet(kHost6, ipv6({0xFF02, 0, 0, 0, 0, 0, 0, 0xFB}), net::kUdp, Bytes(8)));
        cable.send(0x86DD,
                   ip6_packet(kHost6, ipv6({0xFF05, 0, 0, 0, 0, 0, 0, 0xC}), net::kUdp, Bytes(8)));
        const Bytes for_server =
            ip6_packet(kHost6, ipv6({0xFF02, 0, 0, 0, 0, 0, 1, 2}), net::kUdp, Bytes(8));
        cable.send(0x86DD, for_server);
        EXPECT_EQ(only(network.take()), for_server);
        const auto from_server = [](std::uint16_t port) {
            return ip6_packet(kRouter, kHost6, net::kUdp,
                              join(be16(547), be16(port), be16(8), be16(0)));
        };
        network.send(from_server(22));
        network.send(from_server(546));
        EXPECT_EQ(only(cable.take()), to_host(from_server(546)));

        const Bytes mtu = join(Bytes{5, 1, 0, 0}, be32(1500));
        const Bytes advertised =
            advertisement(1800, join(Bytes{1, 1}, Bytes(6), mtu, prefix_option(9000)));
        network.send(advertised);
        EXPECT_EQ(only(cable.take()), frame(net::kLinkBroadcast, kModuleMac, 0x86DD, advertised));
        network.send(echo(kFar, kHostGlobal, 1452));
        EXPECT_EQ(only(cable.take()), to_host(echo(kFar, kHostGlobal, 1452)));
        const Bytes modules = echo(kModule6, kFar, 1452);
        network.send(icmp6(kRouter, kModule6, 2, 0, 1280, part(modules, 0, 1232)));
        cable.send(0x86DD, reply(kHostGlobal, kFar, 1452));
        EXPECT_EQ(only(network.take()), reply(kHostGlobal, kFar, 1452))
            << "the path that is too narrow is the module's";

        const auto opening = [](std::uint16_t segment_size) {
            const Bytes segment = join(be16(5000), be16(80), be32(1), be32(0), Bytes{0x60, 2},
                                       be16(8192), be32(0), Bytes{2, 4}, be16(segment_size));
            const Bytes pseudo_header =
                join(kHostGlobal.bytes, kFar.bytes, be32(segment.size()), be32(net::kTcp));
            return ip6_packet(kHostGlobal, kFar, net::kTcp, sealed(segment, 16, pseudo_header));
        };
        cable.send(0x86DD, opening(9000));
        EXPECT_EQ(only(network.take()), opening(1440)) << "what fits the data call";

        network.send(echo(kFar, kModuleGlobal, 8));
        network.send(echo(kRouter, kHost6, 8));
        network.send(echo(kFar, kModule6, 8));
        EXPECT_EQ(cable.take(), Packets{});
        EXPECT_EQ(only(network.take()), reply(kModule6, kFar, 8));

        network.send(advertisement(
            1800, join(prefix_option(0), prefix_option(9000, ipv6({0x2001, 0xDB8, 0, 1})))));
        const Packets told = cable.take();
        ASSERT_EQ(told.size(), 2u) << "the old prefix ends with the call's old address";
        const Bytes options = join(Bytes{1, 1}, kModuleMac, prefix_option(2));
        EXPECT_EQ(part(told[0], 14),
                  icmp6(kRouter, net::kAllNodes, 134, 0, 64 << 24, join(Bytes(8), options)));
        EXPECT_EQ(ip6_ecm_withdraw_prefix(), 0);
        EXPECT_EQ(only(cable.take()).size(), told[0].size());
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Bridge, NobodyReachesTheModuleItselfByTheCableWhileItIsOff) {
    run([] {
        Tap network;
        Cable cable;
        ip6_ecm_bridge_set_rmnet(true);
        ip6_ecm_bridge_enable(false);
        cable.send(0x86DD, echo(kFar, kModule6, 8));
        EXPECT_EQ(network.take(), Packets{}) << "it would take the host for a server";
        ip6_ecm_bridge_enable(true);
        cable.send(0x86DD, reply(kHostGlobal, kFar, 8));
        EXPECT_EQ(only(network.take()), reply(kHostGlobal, kFar, 8));
    });
}

TEST(Bridge, NobodyBehindTheCablePassesForTheModule) {
    run([] {
        Tap network;
        Cable cable;
        ip6_ecm_bridge_enable(true);
        ip6_ecm_bridge_set_rmnet(true);
        cable.send(0x86DD, reply(kModule6, kFar, 8));
        EXPECT_EQ(network.take(), Packets{});
    });
}

TEST(Bridge, AHostThatSleptHearsOfTheNewPrefix) {
    run([] {
        Tap network;
        Cable cable;
        ip6_ecm_bridge_enable(true);
        ip6_ecm_bridge_set_rmnet(true);
        const Bytes news = advertisement(1800, prefix_option(9000, ipv6({0x2001, 0xDB8, 0, 1})));
        network.send(advertisement(1800, prefix_option(9000)));
        network.send(news);
        cable.take();  // it sleeps

        const Bytes old = reply(kHostGlobal, kFar, 8);
        const Bytes asked = icmp6({}, net::kAllRouters, 133, 0, 0, {});
        cable.send(0x86DD, old);
        EXPECT_EQ(network.take(), (Packets{asked, old}));
        network.send(news);
        const Packets told = cable.take();
        ASSERT_EQ(told.size(), 2u);
        EXPECT_EQ(part(told[0], told[0].size() - 28), part(prefix_option(2), 4));
        EXPECT_EQ(part(told[1], 14), news);

        // Its connections go on trying for a while, and another host still sleeps.
        for (int i = 0; i < 10; ++i) cable.send(0x86DD, old);
        EXPECT_EQ(network.take(), Packets(10, old));
        const Bytes others = reply(ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, 9}), kFar, 8);
        cable.send(0x86DD, others);
        EXPECT_EQ(network.take(), (Packets{asked, others}));
        sleep_ms(600'000);  // the answer was lost
        cable.send(0x86DD, others);
        EXPECT_EQ(network.take(), (Packets{asked, others}));
    });
}

TEST(Bridge, RoutersAreSolicitedUntilTheHostHearsOne) {
    run([] {
        Tap network;
        ip6_ecm_bridge_enable(true);
        ip6_ecm_bridge_set_rmnet(true);
        {
            const net::Locked lock;
            EXPECT_EQ(ip6_send_router_solicit(&rmnet()), 0);
        }
        sleep_ms(140'000);
        const Bytes asked = icmp6({}, net::kAllRouters, 133, 0, 0, {});
        EXPECT_EQ(network.take(), Packets(7, asked)) << "at 0, 4, 8, 16, 32, 64 and 128 s";
        network.send(advertisement(1800, prefix_option(9000)));
        sleep_ms(600'000);
        EXPECT_EQ(network.take(), Packets{});
    });
}

TEST(Bridge, TheHostHearsHowLongItsPacketsMayBe) {
    run([] {
        Tap network;
        Cable cable;
        ip6_ecm_bridge_enable(true);
        ip6_ecm_bridge_set_rmnet(true);
        net_if_apply_ipv6("rmnet_data0", kModule6, 1358);
        cable.send(0x86DD, reply(kHostGlobal, kFar, 1310));
        EXPECT_EQ(only(network.take()).size(), 1358u);
        const Bytes too_long = reply(kHostGlobal, kFar, 1311);
        cable.send(0x86DD, too_long);
        EXPECT_EQ(network.take(), Packets{});
        EXPECT_EQ(only(cable.take()),
                  to_host(icmp6(kFar, kHostGlobal, 2, 0, 1358, part(too_long, 0, 1232))));
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Bridge, TheHostMeetsOnlyTheNetworkOfItsOwnCall) {
    run([] {
        Tap of_others(0), of_host(1);
        Cable cable;
        ip6_ecm_bridge_enable(true);
        ip6_ecm_bridge_set_rmnet(true, 1);
        of_others.send(advertisement(1800, prefix_option(9000)));
        EXPECT_EQ(cable.take(), Packets{});
        of_host.send(advertisement(1800, prefix_option(9000)));
        EXPECT_EQ(cable.take().size(), 1u);
        EXPECT_NE(net_if_get_by_index(1)->ipv6.addresses[net::kRouterSlot], nullptr)
            << "the module needs its router, too";

        cable.send(0x86DD, reply(kHostGlobal, kFar, 8));
        EXPECT_EQ(of_others.take(), Packets{});
        EXPECT_EQ(only(of_host.take()), reply(kHostGlobal, kFar, 8));
        of_host.send(echo(kFar, kHostGlobal, 8));
        EXPECT_EQ(only(cable.take()), to_host(echo(kFar, kHostGlobal, 8)));
    });
}

TEST(Bridge, WhatTheHostSendsShowsItsAddresses) {
    run([] {
        Tap network;
        Cable cable;
        ip6_ecm_bridge_enable(true);
        ip6_ecm_bridge_set_rmnet(true);
        const auto address = [](std::uint16_t last) {
            return ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, last});
        };
        const auto is_served = [&](const ip6_addr& own) {
            network.send(echo(kFar, own, 8));
            return cable.take().size() == 1;
        };
        // Users behind it come and go, and one stays.
        for (std::uint16_t last = 1; last <= 200; ++last) {
            cable.send(0x86DD, reply(address(last), kFar, 8));
            cable.send(0x86DD, reply(address(1), kFar, 8));
            EXPECT_EQ(network.take().size(), 2u);
        }
        // Whom it looks for is somebody else.
        cable.send(0x86DD, solicitation(address(1), kHostsGroup, address(201)));
        EXPECT_EQ(network.take().size(), 1u);
        for (const std::uint16_t last : {1, 100, 200})
            EXPECT_TRUE(is_served(address(last))) << last;
        EXPECT_FALSE(is_served(address(201)));

        // One on a bridge of the host's has a hardware address of its own.
        constexpr net::MacAddress kOther = {2, 0, 0, 0, 0, 9};
        cable.send_frame(frame(kModuleMac, kOther, 0x86DD, reply(address(201), kFar, 8)));
        network.send(echo(kFar, address(201), 8));
        network.send(echo(kFar, address(1), 8));
        EXPECT_EQ(cable.take(),
                  (Packets{frame(kOther, kModuleMac, 0x86DD, echo(kFar, address(201), 8)),
                           to_host(echo(kFar, address(1), 8))}));
        EXPECT_EQ(network.take().size(), 1u);

        // An outage: the host keeps its address when the network gives the same prefix again, and
        // need not send anything.
        ip6_ecm_withdraw_prefix();
        EXPECT_TRUE(is_served(address(1)));
        ip6_ecm_bridge_forget();
        EXPECT_FALSE(is_served(address(1)));
        net_if_clear_ipv4("rmnet_data0");  // there may be no such call
        cable.send(0x86DD, reply(address(1), kFar, 8));
        EXPECT_EQ(network.take().size(), 1u);
        EXPECT_TRUE(is_served(address(1)));
    });
}

}  // namespace
