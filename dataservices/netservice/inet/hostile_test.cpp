// Strangers on the network and a careless host on the cable, beside others who must not notice.
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/ping/dxi_ping.h"

namespace {

using namespace testing_net;

constexpr ip_addr kStranger = net::ipv4(203, 0, 113, 9);
constexpr ip6_addr kStranger6 = net::ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, 9});
constexpr ip6_addr kRouter = net::ipv6({0xFE80, 0, 0, 0, 0, 0, 0, 9});

class Strangers {
  public:
    explicit Strangers(Tap& network) : network_(network) {}

    void send_one() {
        const std::uint32_t number = draw_();
        const auto id = static_cast<std::uint16_t>(number >> 16);
        const auto fragment6 = [&](std::uint32_t datagram, unsigned offset) {
            return ip6_packet(kStranger6, kModule6, 44,
                              join(Bytes{17, 0}, be16(offset | 1), be32(datagram), pattern(8)));
        };
        switch (number % 10) {
            case 0:
                return void(network_.send(
                    ip4_packet(kStranger, kModule, net::kUdp, pattern(1400), {0x2000, 64, id})));
            case 1:
                return void(network_.send(fragment6(id, 0)));
            case 2:
                return void(network_.send(fragment6(1, id & 0x7FF0)));
            case 3:
                return void(
                    network_.send(icmp6(kStranger6, kModule6, 2, 0, 1000,
                                        ip6_packet(kStranger6, kGateway6, 17, pattern(8)))));
            case 4:
                return void(network_.send(ip4_packet(
                    kStranger, net::ipv4(192, 168, 225, 30 + id % 4), net::kUdp, pattern(1400))));
            case 5:
                return void(network_.send(
                    ip4_packet(kStranger, net::kLoopback, net::kIcmp, icmp(8, 0, 1, pattern(8)))));
            case 6:
                return void(network_.send(ip4_packet(
                    kStranger, kModule, net::kIcmp,
                    icmp(5, 1, 0x0A000209, ip4_packet(kModule, kGateway, 17, pattern(8))))));
            case 7:
                return cable_.send(net::kTypeIpv4,
                                   ip4_packet(kGateway, kModuleOnCable, net::kIcmp,
                                              icmp(5, 1, __builtin_bswap32(kHost),
                                                   ip4_packet(kModule, kGateway, 17, pattern(8)))));
            case 8:
                return cable_.send(net::kTypeIpv6,
                                   icmp6(kRouter, net::kAllNodes, 134, 0, 0x01000708, Bytes(8)));
            default:
                return void(network_.send(ip4_packet(
                    kStranger, kModule, net::kIcmp,
                    icmp(3, 3, 0, ip4_packet(kModule, kGateway, net::kTcp, pattern(8))))));
        }
    }

  private:
    std::mt19937 draw_{7};
    Tap& network_;
    Cable cable_;
};

TEST(Stack, StrangersHoldUpNeitherAPingNorATransfer) {
    testing_inet::run([] {
        Tap network;
        network.on_packet = [&](const Bytes& packet) {
            const bool is_six = packet[0] >> 4 == 6;
            const std::size_t header = is_six ? 40 : 20;
            if (packet.at(header) != (is_six ? 128 : 8)) return;
            const std::uint32_t word = ByteReader(part(packet, header + 4, 4)).be32();
            const Bytes data = part(packet, header + 8);
            if (is_six) return void(network.send(icmp6(kGateway6, kModule6, 129, 0, word, data)));
            network.send(ip4_packet(kGateway, kModule, net::kIcmp, icmp(0, 0, word, data)));
        };
        bool is_over = false;
        const testing_inet::Task strangers([&] {
            for (Strangers others(network); !is_over; testing_kernel::sleep_ms(10)) {
                for (int i = 0; i < 5; ++i) others.send_one();
            }
        });

        const testing_inet::Task pinger([&] {
            while (!is_over) {
                EXPECT_EQ(dxi_Net_Ping(kGateway, 64), 0);
                EXPECT_EQ(dxi_Net_Ping6(nullptr, &kGateway6, 64), 0);
                testing_kernel::sleep_ms(20);
            }
        });
        const std::string file = testing_inet::pattern(1 << 18);
        for (int round = 0; round < 5; ++round) {
            const double start = testing_inet::now_s();
            auto [client, server] = testing_inet::connected_pair();
            const testing_inet::Task sender([&] {
                EXPECT_EQ(client.send(file), 0);
                client.close();
            });
            EXPECT_TRUE(server.receive_all() == file);
            EXPECT_LT(testing_inet::now_s() - start, 1);
            testing_kernel::sleep_ms(200);
        }
        is_over = true;
    });
}

}  // namespace
