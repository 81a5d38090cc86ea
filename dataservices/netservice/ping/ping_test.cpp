#include "dataservices/netservice/ping/ping.h"

#include <gtest/gtest.h>

#include "dataservices/netservice/start/testing.h"

namespace {

using namespace testing_net;
using testing_kernel::sleep_ms;

constexpr ip_addr kSilent = address_on(0, 99);

// The call's result, type, code, text and TTL.
using Seen = std::tuple<int, int, int, std::string, unsigned>;

Seen ping(const dxi_ping4& request, std::uint32_t flags = 0x0F, std::uint32_t ttl = 0) {
    const dxi_ping4_options options{flags, request, ttl};
    dxi_ping_long_result out{};
    const int result = dxi_Net_Ping_Options(&options, &out);
    return {result, out.type, out.code, out.text, out.ttl};
}

Seen ping6(const dxi_ping6& request, std::uint32_t flags = 0x0F) {
    const dxi_ping6_options options{flags, request, 0};
    dxi_ping_long_result out{};
    const int result = dxi_Net_Ping6_Options(&options, &out);
    return {result, out.type, out.code, out.text, out.ttl};
}

// With the last byte of the address as the TTL.
Bytes reply_to(const Bytes& request, std::uint8_t code = 0) {
    const net::Ip4Header header = header4(request);
    return ip4_packet(header.destination, header.source, net::kIcmp,
                      icmp(0, code, ByteReader(part(request, 24, 4)).be32(), part(request, 28)),
                      {.ttl = request.at(19)});
}

std::uint64_t now_ms() { return hw::clock_now() / 19200; }

TEST(Ping, Outcomes) {
    run([] {
        const Seen kRefused{-1, 0, 0, "", 0}, kInvalid{-20021, 0, 0, "", 0};
        const Seen kNotBound{-1, -2, -2, "Bind Failure", 0};
        EXPECT_EQ(ping({net::kLoopback, 0, 0, 0}), Seen(0, 0, 0, "Ping Reply", 64));
        EXPECT_EQ(ping({net::kLoopback, 0, 9000, 0}), Seen(0, 0, 0, "Ping Reply", 64));
        EXPECT_EQ(ping6({net::kLoopback6, {}, 0, 0, nullptr}), Seen(0, 129, 0, "Ping Reply", 255));
        EXPECT_EQ(ping6({net::kLoopback6, {}, 9000, 0, "lo"}), Seen(0, 129, 0, "Ping Reply", 255));
        for (const ip_addr bad : {0u, net::kBroadcast, net::kAllHosts}) {
            EXPECT_EQ(ping({bad, 0, 0, 0}), kInvalid);
        }
        EXPECT_EQ(ping({net::kLoopback, net::kAllHosts, 0, 0}), kInvalid);
        EXPECT_EQ(ping({net::kLoopback, kHost, 0, 0}), kNotBound);
        EXPECT_EQ(ping6({net::kLoopback6, kHost6, 0, 0, nullptr}), kNotBound);
        EXPECT_EQ(ping6({kHost6, {}, 0, 0, "eth0"}),
                  Seen(-1, -20022, -20022, "Interface not found", 0));
        EXPECT_EQ(ping({net::kLoopback, 0, 0, 0}, 0x0E), kRefused);
        EXPECT_EQ(ping({net::kLoopback, net::kLoopback, 0, 0}, 0x01), kRefused);
        EXPECT_EQ(ping({net::kLoopback, 0, 0xFFFFFFFC, 0}), kRefused);
        EXPECT_EQ(ping6({net::kLoopback6, {}, 0, 0, nullptr}, 0x01), kRefused);
        EXPECT_EQ(ping6({kHost6, {}, 0, 0, "ecm5"}), kRefused) << "scope index 6";
        EXPECT_EQ(ping6({kGateway6, {}, 0, 0, nullptr}), kRefused) << "no source without a call";
        EXPECT_EQ(dxi_Net_Ping(net::kLoopback, 0), 0);
        EXPECT_EQ(dxi_Net_Ping(net::ipv4(127, 0, 0, 2), 0), 1);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ping, ASilentAddressTimesOutWhenItWasAskedTo) {
    run([] {
        Tap network;
        const std::uint64_t start = now_ms();
        EXPECT_EQ(ping({kSilent, 0, 3, 2500}, 0x1F, 9), Seen(-1, -1, -1, "Request timeout", 0));
        EXPECT_NEAR(now_ms() - start, 2505, 5);
        const Bytes request =
            ip4_packet(kModule, kSilent, net::kIcmp, icmp(8, 0, 0x10000, {0, 1, 2}), {0, 9, 1});
        EXPECT_EQ(network.take(), std::vector<Bytes>{request});

        // The late reply is not taken for that of the next ping, and neither is an error.
        network.on_packet = [&](const Bytes& packet) {
            network.send(reply_to(request));
            network.send(ip4_packet(kGateway, kModule, net::kIcmp, icmp(3, 1, 0, packet)));
        };
        EXPECT_EQ(dxi_Net_Ping(kSilent, 8), 1);
        network.on_packet = [&](const Bytes& packet) { network.send(reply_to(packet, 5)); };
        EXPECT_EQ(ping({kGateway, 0, 0, 0}), Seen(-1, 0, 5, "", 2));
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ping, Ipv6GoesThroughTheLinkThatHasIt) {
    run([] {
        Tap second(1);
        ping6({net::ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, 1}), {}, 0, 1000, nullptr});
        EXPECT_EQ(second.take().size(), 1u);
    });
}

TEST(Ping, TasksThatPingAtOnceGetTheirOwnResults) {
    run([] {
        Tap network;
        network.on_packet = [&](const Bytes& packet) {
            if (header4(packet).destination == kSilent) return;
            for (int twice = 0; twice < 2; ++twice) network.send(reply_to(packet));
        };
        Seen seen[3];
        const ip_addr targets[] = {kSilent, address_on(0, 21), address_on(0, 22)};
        for (int i = 0; i < 3; ++i) {
            testing_kernel::spawn("pinger", 120, [&, i] {
                seen[i] = ping({targets[i], 0, 0, 300});
            });
        }
        sleep_ms(50);
        EXPECT_EQ(seen[0], Seen()) << "it waits alone";
        EXPECT_EQ(seen[1], Seen(0, 0, 0, "Ping Reply", 21));
        EXPECT_EQ(seen[2], Seen(0, 0, 0, "Ping Reply", 22));
        sleep_ms(350);
        EXPECT_EQ(seen[0], Seen(-1, -1, -1, "Request timeout", 0));
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Ping, TheModemsNetworkAnswers) {
    run(
        [] {
            open_link();
            EXPECT_EQ(std::get<3>(ping({kGateway, 0, 0, 0})), "Ping Reply");
            EXPECT_EQ(std::get<3>(ping6({kGateway6, {}, 0, 0, nullptr})), "Ping Reply");
        },
        hw::ClockMode::kHost);
}

}  // namespace
