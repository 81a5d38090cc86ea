#include "dataservices/netservice/raw/raw.h"

#include <gtest/gtest.h>

#include "dataservices/netservice/start/testing.h"

namespace {

using namespace testing_net;
using Packets = std::vector<Bytes>;

struct Owner {
    Packets packets;
    std::function<void()> meanwhile;
    int result = 0;
};

int take(net_pkt* packet, void* to) {
    auto& owner = *static_cast<Owner*>(to);
    EXPECT_FALSE(net::holds_lock(net::kStackLock));
    owner.packets.emplace_back(packet->data, packet->data + packet->length);
    if (owner.meanwhile) owner.meanwhile();
    return owner.result == 0 ? net::drop(packet, 0) : owner.result;
}

TEST(Raw, EveryMatchingEndpointGetsThePacket) {
    run([] {
        Tap network;
        Owner any, same, other_protocol, other_peer, other_family,
            full{.packets = {}, .meanwhile = {}, .result = 1};
        ip_raw_open(99, 0, 0, take, &full);
        ip_raw_open(0, 0, 0, take, &any);
        ip_raw_open(99, kModule, kGateway, take, &same);
        ip_raw_open(98, 0, 0, take, &other_protocol);
        ip_raw_open(99, 0, kHost, take, &other_peer);
        ip6_raw_open(99, nullptr, &kGateway6, take, &other_family);

        const Bytes packet = ip4_packet(kGateway, kModule, 99, pattern(9));
        const Bytes packet6 = ip6_packet(kGateway6, kModule6, 99, pattern(9));
        network.send(packet);
        network.send(packet6);
        EXPECT_EQ(network.take(), Packets{});
        EXPECT_EQ(any.packets, Packets{packet});
        EXPECT_EQ(same.packets, Packets{packet});
        EXPECT_EQ(other_family.packets, Packets{packet6});
        EXPECT_TRUE(other_protocol.packets.empty() && other_peer.packets.empty());
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Raw, EndpointsMayCloseDuringADelivery) {
    run([] {
        Tap network;
        Owner older, newer;
        ip_raw_open(99, 0, 0, take, &older);
        ip_raw_open(99, 0, 0, take, &newer);
        newer.meanwhile = [&] {
            ip_raw_close(ip_raw_find(&older));
            ip_raw_close(ip_raw_find(&newer));
        };
        network.send(ip4_packet(kGateway, kModule, 99, pattern(9)));
        settle();
        EXPECT_EQ(older.packets, Packets{});
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Raw, CapturingTakesAllButWhatItLetsPass) {
    run([] {
        Tap network;
        Owner owner;
        auto* source = static_cast<ip_raw_source*>(net_calloc(sizeof(ip_raw_source)));
        source->address = kGateway;
        ip_raw_set_pass_through(ip_raw_open(net::kCaptureAll, kModule, 0, take, &owner), source);

        const Bytes captured =
            ip4_packet(address_on(0, 3), kModule, net::kIcmp, icmp(8, 0, 1, {1}));
        network.send(join(captured, Bytes(3)));
        EXPECT_EQ(network.take(), Packets{});
        network.send(ip4_packet(kGateway, kModule, net::kIcmp, icmp(8, 0, 1, {1})));
        EXPECT_EQ(network.take().size(), 1u);
        EXPECT_EQ(owner.packets, Packets{captured});
    });
}

TEST(Raw, AListenerLeavesThePacketsToTheOthers) {
    run([] {
        Tap network;
        Owner listener, listener6, other;
        ip_raw_open(net::kCaptureAll, kModule, 0, take, &listener)->gets_copies = true;
        ip6_raw_open(net::kCaptureAll, &kModule6, nullptr, take, &listener6)->gets_copies = true;
        ip_raw_open(99, 0, 0, take, &other);
        const Bytes echo = ip4_packet(kGateway, kModule, net::kIcmp, icmp(8, 0, 1, {1}));
        const Bytes odd = ip4_packet(kGateway, kModule, 99, pattern(9));
        const Bytes echo6 = icmp6(kGateway6, kModule6, 128, 0, 1, {1});
        network.send(join(echo, Bytes(3)));
        network.send(odd);
        network.send(echo6);
        EXPECT_EQ(network.take().size(), 2u) << "the answers";
        EXPECT_EQ(listener.packets, (Packets{echo, odd}));
        EXPECT_EQ(listener6.packets, Packets{echo6});
        EXPECT_EQ(other.packets, Packets{odd});
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Raw, OutputFindsItsSource) {
    run([] {
        Tap network;
        Cable cable;
        const ip_raw_ep* endpoint = ip_raw_open(99, 0, 0, take, nullptr);
        {
            const net::Locked lock;
            const auto data = [] { return net::make_packet(0, pattern(5)); };
            EXPECT_EQ(ip_raw_write(endpoint, data(), kGateway, false), 0);
            EXPECT_EQ(ip_raw_write(endpoint, data(), net::kBroadcast, false), 0);
            EXPECT_EQ(ip_raw_write(endpoint, data(), kGateway, true), net::kBadArgument);
            EXPECT_EQ(ip6_raw_send(data(), kGateway6, 99, 0), 0);
            EXPECT_EQ(ip6_raw_send(data(), kHost6, 99, 2), net::kNoSource);
        }
        EXPECT_EQ(network.take(), (Packets{ip4_packet(kModule, kGateway, 99, pattern(5), {.id = 1}),
                                           ip6_packet(kModule6, kGateway6, 99, pattern(5))}));
        const Bytes to_all = ip4_packet(kModuleOnCable, net::kBroadcast, 99, pattern(5), {.id = 2});
        EXPECT_EQ(cable.take(), Packets{frame(net::kLinkBroadcast, kModuleMac, 0x0800, to_all)});
        EXPECT_TRUE(pools_are_full());
    });
}

}  // namespace
