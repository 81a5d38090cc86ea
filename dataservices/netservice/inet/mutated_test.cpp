// Damaged packets for the whole stack, from the network and from the cable.
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/inet/testing_mutated.h"

namespace {

using namespace testing_net;
using testing_inet::Socket;

constexpr std::uint16_t kPort = 5;
constexpr std::uint16_t kMore4 = 0x2000;
constexpr std::uint8_t kTunnel = 41, kFragment = 44;
constexpr ip6_addr kRouter = net::ipv6({0xFE80, 0, 0, 0, 0, 0, 0, 2});
constexpr ip6_addr kPrefix = net::ipv6({0x2001, 0xDB8});
constexpr ip6_addr kFar6 = net::ipv6({0x2001, 0xDB8, 0xFFFF, 0, 0, 0, 0, 1});

Bytes udp(std::size_t size) {
    return join(be16(9), be16(kPort), be16(8 + size), be16(0), pattern(size));
}
Bytes syn() {
    return join(be16(kPort), be16(kPort), be32(1), be32(0), Bytes{0x60, 2}, be16(999), be32(0),
                Bytes{2, 4, 5, 0});
}

// ---- The target

void attack(const std::vector<std::string>& samples, sock::Family family) {
    testing_inet::run([&] {
        Tap network;
        Cable cable;
        const Socket listener = testing_inet::listening(kPort, family);
        const Socket datagrams(family, sock::kDatagram), raw(family, sock::kRaw);
        ASSERT_EQ(datagrams.bind({{family}, kPort}), 0);
        const auto empty_queues = [&] {
            network.take();
            cable.take();
            for (const Socket* socket : {&datagrams, &raw}) {
                while (socket->receive(sock::kDoNotWait) != "error 6") continue;
            }
        };
        const auto send = [&](std::string_view input, bool fits_length) {
            for (const auto& [type, packet] : mended_packets(input, fits_length)) {
                network.send(packet);
                cable.send(type, packet);
                settle();
            }
            empty_queues();
        };
        const auto parse = [&](std::string_view input) {
            rmnet_ecm_set_mac(kHostMac);  // an address conflict turns IPv6 off
            for (const bool fits_length : {true, false}) send(input, fits_length);
            // A router can make a packet wait three minutes for a silent neighbour.
            for (int s = 0; s < 200 && !pools_are_full(); ++s) testing_kernel::sleep_ms(1000);
            EXPECT_TRUE(pools_are_full());
        };
        testing_mutate::run(samples, parse, 200);
    });
}

TEST(Stack, MutatedIpv4PacketsLeaveNoBufferBehind) {
    const auto to_us = [](std::uint8_t protocol, const Bytes& payload, std::uint16_t field = 0) {
        return ip4_packet(kGateway, kModule, protocol, payload, {field});
    };
    const Bytes echo = icmp(8, 0, 1, pattern(24));
    Bytes with_options = to_us(net::kIcmp, join(Bytes{7, 7, 4, 0, 0, 0, 0, 0}, echo));
    with_options[0] = 0x47;
    const Bytes arp = join(Bytes{0, 1, 8, 0, 6, 4, 0, 1}, kHostMac, bytes_of(kHost), Bytes(6),
                           bytes_of(kModuleOnCable));
    attack(
        {row({to_us(net::kIcmp, echo), with_options, to_us(net::kIcmp, icmp(0, 0, 1, {}))}),
         row({to_us(net::kUdp, udp(4)), to_us(89, pattern(4)), to_us(net::kTcp, syn())}),
         row({to_us(net::kUdp, part(udp(32), 8, 16), kMore4 | 1),
              to_us(net::kUdp, part(udp(32), 16), 2),
              to_us(net::kUdp, part(udp(32), 0, 16), kMore4)}),
         row({to_us(net::kIcmp, icmp(3, 4, 576, ip4_packet(kModule, kGateway, net::kTcp, syn()))),
              to_us(net::kIcmp,
                    icmp(5, 1, 0x0A000209, ip4_packet(kModule, 9, net::kUdp, udp(0))))}),
         row({ip4_packet(kGateway, kHost, net::kUdp, udp(4), {.ttl = 2}), arp,
              ip4_packet(kHost, net::kBroadcast, net::kUdp, udp(4))})},
        sock::kInet);
}

TEST(Stack, MutatedIpv6PacketsLeaveNoBufferBehind) {
    const auto to_us = [](std::uint8_t next, const Bytes& payload) {
        return ip6_packet(kGateway6, kModule6, next, payload);
    };
    const Bytes echo = icmp6(kGateway6, kModule6, 128, 0, 1, pattern(24));
    const auto fragment = [&](std::size_t from, std::size_t count, bool more) {
        return to_us(kFragment, join(Bytes{net::kIcmp6, 0}, be16(from | more), be32(9),
                                     part(echo, 40 + from, count)));
    };
    const Bytes headers = {kRouting, 0, 5, 2, 0,         0, 1,    0, kOptions, 0, 0, 0,
                           0,        0, 0, 0, net::kUdp, 0, 0x1E, 4, 0,        0, 0, 0};
    const Bytes sender = join(Bytes{1, 1}, kHostMac), target = join(Bytes{2, 1}, kHostMac);
    const Bytes prefix = join(Bytes{3, 4, 64, 0xC0}, be32(30), be32(20), be32(0), kPrefix.bytes);
    const Bytes mtu = join(Bytes{5, 1, 0, 0}, be32(1400));
    const Bytes sent = ip6_packet(kModule6, kGateway6, net::kTcp, syn());
    attack(
        {row({echo, to_us(kTunnel, echo)}),
         row({to_us(kHopByHop, join(headers, udp(4))), to_us(89, pattern(4)),
              to_us(net::kTcp, syn())}),
         row({fragment(8, 16, true), fragment(16, 16, false), fragment(0, 16, true)}),
         row({icmp6(kGateway6, kModule6, 2, 0, 1300, sent),
              icmp6(kGateway6, kModule6, 1, 4, 0, sent)}),
         row({icmp6(kRouter, net::kAllNodes, 134, 0, 30, join(Bytes(8), sender, mtu, prefix)),
              icmp6(kRouter, kModuleOnCable6, 137, 0, 0, join(kHost6.bytes, kFar6.bytes, target)),
              ip6_packet(kHost6, kFar6, net::kUdp, udp(4), 2)}),
         row({icmp6(kHost6, kModuleOnCable6, 135, 0, 0, join(kModuleOnCable6.bytes, sender)),
              icmp6(kHost6, kModuleOnCable6, 136, 0, 0x6000'0000, join(kHost6.bytes, target)),
              icmp6(kHost6, net::kAllRouters, 133, 0, 0, sender)})},
        sock::kInet6);
}

}  // namespace
