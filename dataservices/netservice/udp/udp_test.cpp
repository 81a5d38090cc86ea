#include "dataservices/netservice/udp/udp.h"

#include "core/kernel/dxi/testing.h"
#include "dataservices/netservice/inet/testing.h"
#include "platform/modem/mux/mux.h"

namespace {

using namespace sock;
using namespace testing_net;
using testing_inet::at;
using testing_inet::loopback;
using testing_inet::Socket;

Socket bound(std::uint16_t port, Family family = kInet, bool shares = false) {
    Socket socket(family, kDatagram);
    socket.set<int>(kReuseAddress, shares);
    socket.set(kNonBlocking);
    EXPECT_EQ(socket.bind({{family}, port}), 0);
    return socket;
}

Bytes datagram(ip_addr to, std::uint16_t port, const Bytes& payload, int length = -1,
               int checksum = 0) {
    const Bytes header =
        join(be16(9), be16(port), be16(length < 0 ? 8 + payload.size() : length), be16(checksum));
    return ip4_packet(kGateway, to, net::kUdp, join(header, payload));
}

TEST(Udp, ADatagramOnTheWire) {
    testing_inet::run([] {
        Tap network;
        const Socket four = bound(5), six = bound(5, kInet6);
        four.set(kIpTos, 0xB8, kIpLevel);
        four.set(kIpTtl, 9, kIpLevel);
        EXPECT_EQ(four.send_to(at(kGateway, 9), "hi!"), 0);
        EXPECT_EQ(six.send_to(at(kGateway6, 9), "hi!"), 0);
        const auto sent = network.take();
        ASSERT_EQ(sent.size(), 2u);
        EXPECT_EQ(std::tuple(header4(sent[0]).tos, header4(sent[0]).ttl), std::tuple(0xB8, 9));
        EXPECT_EQ(part(sent[0], 20), (Bytes{0, 5, 0, 9, 0, 11, 0x5E, 0x50, 'h', 'i', '!'}));
        EXPECT_EQ(checksum(join(part(sent[1], 8, 32), be32(11), be32(17), part(sent[1], 40))), 0);
    });
}

TEST(Udp, AReadyPacketIsTakenOnlyWhenItIsSent) {
    testing_inet::run([] {
        const Socket sender = bound(5), receiver = bound(6);
        const std::uint8_t text[] = {'h', 'i'};
        net_pkt* packet = net::make_packet(0, text);
        EXPECT_EQ(sender.error_of(dxi_send(sender, packet, 2, kPacketChain)), kInvalid);
        sender.connect(loopback(kInet, 6));
        EXPECT_EQ(dxi_send(sender, packet, 2, kPacketChain), 2);
        settle();
        EXPECT_EQ(receiver.receive(), "hi");
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Udp, DamagedDatagramsAreDroppedAndPaddingIsCutOff) {
    testing_inet::run([] {
        Tap network;
        const Socket socket = bound(5);
        const Bytes text = {'a', 'b'};
        const std::pair<Bytes, const char*> kCases[] = {
            {datagram(kModule, 5, text), "ab"},
            {datagram(kModule, 5, text, 9), "a"},
            {datagram(kModule, 5, {}), ""},
            {datagram(kModule, 5, text, 7), "error 6"},
            {datagram(kModule, 5, text, 11), "error 6"},
            {datagram(kModule, 5, text, 10, 0x1234), "error 6"},
            {ip4_packet(kGateway, kModule, net::kUdp, {0, 9, 0, 5}), "error 6"},
        };
        for (const auto& [packet, received] : kCases) {
            network.send(packet);
            EXPECT_TRUE(network.take().empty());
            EXPECT_EQ(socket.receive(), received);
        }
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Udp, AClosedPortIsAnsweredUnlessTheDatagramWasForAll) {
    testing_inet::run([] {
        Tap network;
        const Bytes asked = datagram(kModule, 5, {1, 2});
        network.send(asked);
        const Bytes answer = network.take().at(0);
        EXPECT_EQ(header4(answer).destination, kGateway);
        EXPECT_EQ(part(answer, 20, 2), (Bytes{3, 3}));
        EXPECT_EQ(part(answer, 28, 28), part(asked, 0, 28));
        for (const ip_addr to : {net::kBroadcast, address_on(0, 255)})
            network.send(datagram(to, 5, {1}));
        EXPECT_TRUE(network.take().empty());
    });
}

TEST(Udp, OnlyAConnectedSocketHearsOfIcmpErrorsAboutItsOwnDatagrams) {
    testing_inet::run([] {
        for (const Family family : {kInet, kInet6}) {
            const Socket connected(family, kDatagram), loose = bound(5, family);
            connected.connect(loopback(family, 9));
            connected.send("x");
            loose.send_to(loopback(family, 9), "x");
            EXPECT_EQ(connected.receive(), "error 7");
            EXPECT_EQ(loose.receive(), "error 6");
        }
        Tap network;
        const Socket socket = bound(5);
        socket.connect(at(kGateway, 9));
        socket.send("x");
        Bytes quoted = network.take().at(0);
        const auto after = [&](std::uint8_t code) {
            network.send(
                ip4_packet(address_on(0, 77), kModule, net::kIcmp, icmp(3, code, 0, quoted)));
            settle();
            return socket.receive();
        };
        EXPECT_EQ(after(1), "error 30");
        EXPECT_EQ(after(4), "error 6");
        ++quoted.at(23);
        EXPECT_EQ(after(3), "error 6");
    });
}

TEST(Udp, WhatIsRefused) {
    testing_inet::run([] {
        const Socket holder = bound(5), socket(kInet, kDatagram), six(kInet6, kDatagram);
        EXPECT_EQ(socket.bind(loopback(kInet, 5)), kAddressInUse);
        EXPECT_EQ(socket.bind(at(kGateway, 6)), kAddressNotAvailable);
        EXPECT_EQ(socket.bind(loopback(kInet6, 6)), kInvalid);
        EXPECT_EQ(six.bind(at(kGateway6, 6)), kOtherInternal);
        EXPECT_EQ(socket.send("x"), kAddressRequired);
        EXPECT_EQ(socket.send_to(loopback(kInet, 0), "x"), kInvalid);
        EXPECT_EQ(socket.connect(at(kGateway, 9)), kUnreachable);
        EXPECT_EQ(socket.send_to(at(kGateway, 9), "x"), kUnreachable);
        for (const auto& [family, largest] : {std::pair{kInet, 1980}, {kInet6, 1956}}) {
            const Socket own = bound(6, family);
            const std::string data = testing_inet::pattern(largest);
            EXPECT_EQ(own.send_to(loopback(family, 6), data + 'x'), kMessageTooLong);
            EXPECT_EQ(own.send_to(loopback(family, 6), data), 0);
            EXPECT_TRUE(own.receive() == data);
        }
    });
}

TEST(Udp, EveryMemberOfAGroupGetsItsOwnCopy) {
    testing_inet::run([] {
        Cable cable;
        const ip_addr group = net::ipv4(239, 1, 2, 3);
        const Socket first = bound(5, kInet, true), second = bound(5, kInet, true),
                     outsider = bound(5, kInet, true);
        for (const Socket* member : {&first, &second}) {
            EXPECT_EQ(member->set(kAddMembership, dxi_ip_mreq{group, kModuleOnCable}), 0);
        }
        cable.send(net::kTypeIpv4, datagram(group, 5, {'g'}));
        settle();
        EXPECT_EQ(first.receive(), "g");
        EXPECT_EQ(second.receive(), "g");
        EXPECT_EQ(outsider.receive(), "error 6");

        const ip6_addr group6 = net::ipv6({0xFF02, 0, 0, 0, 0, 0, 0, 0xFB});
        dxi_ipv6_mreq membership{{}, net::kEcmIndex + 1};
        std::ranges::copy(group6.bytes, membership.group);
        const Socket six = bound(5, kInet6);
        EXPECT_EQ(six.set(kJoinGroup6, membership), 0);
        cable.send(net::kTypeIpv6,
                   ip6_packet(kHost6, group6, net::kUdp, {0, 9, 0, 5, 0, 9, 0, 0, 'h'}));
        settle();
        EXPECT_EQ(six.receive(), "h");

        cable.take();
        six.set(kMulticastInterface6, net::kEcmIndex + 1);
        EXPECT_EQ(six.send_to(at(group6, 9), "x"), 0);
        EXPECT_EQ(outsider.send_to(at(net::kBroadcast, 9), "x"), 0);
        const auto frames = cable.take();
        ASSERT_EQ(frames.size(), 2u);
        EXPECT_EQ(part(frames[0], 0, 6), (Bytes{0x33, 0x33, 0, 0, 0, 0xFB}));
        EXPECT_EQ(header4(part(frames[1], 14)).source, kModuleOnCable);
    });
}

TEST(Udp, SocketsThatNobodyReadsLeaveBuffersForTheOthers) {
    testing_inet::run([] {
        Tap network;
        std::vector<Socket> unread;
        for (std::uint16_t port = 5; port < 13; ++port) {
            unread.push_back(bound(port));
            for (int i = 0; i < 100; ++i) network.send(datagram(kModule, port, {1}));
            settle();
        }
        const Socket other = bound(20);
        for (const std::uint8_t letter : {'x', 'y', 'z'}) {
            network.send(datagram(kModule, 20, {letter}));
        }
        settle();
        for (const char* text : {"x", "y", "z"}) EXPECT_EQ(other.receive(), text);
        EXPECT_GE(pk_free_count(), 17u);  // a sender with much to send leaves 16
    });
}

TEST(Udp, AModuleThatSendsFasterThanTheNetworkTakesLeavesRoomForTheOthers) {
    testing_inet::run([] {
        Tap network;
        modem::mux_uplink_rate(10'000);
        testing_dxi::pretend_module();
        const Socket sender(kInet, kDatagram);
        for (const std::size_t size : {1, 1400}) {
            const std::string text(size, 'x');
            const auto send_all = [&] {
                unsigned sent = 0;
                while (sender.send_to(at(kGateway, 9), text) == 0) ++sent;
                return sent;
            };
            const auto select = [&](int timeout_ms) {
                dxi_fdset writable{};
                dxi_fd_set(sender, &writable);
                return dxi_select(nullptr, &writable, nullptr, timeout_ms);
            };
            sender.set(kSetNonBlocking);
            EXPECT_EQ(send_all(), 22u) << "the first has left at once";
            EXPECT_GE(pk_free_count(), 11u);
            testing_dxi::caller.module = 2;
            EXPECT_EQ(send_all(), 5u) << "another one is not shut out";
            testing_dxi::caller.module = 1;
            EXPECT_EQ(select(0), 0);
            EXPECT_EQ(select(kForever), 1);
            EXPECT_EQ(sender.send_to(at(kGateway, 9), text), 0);
            EXPECT_NE(sender.send_to(at(kGateway, 9), text), 0);
            sender.set(kSetBlocking);
            EXPECT_EQ(sender.send_to(at(kGateway, 9), text), 0);
            testing_kernel::sleep_ms(10'000);
            EXPECT_EQ(network.take().size(), 29u);

            EXPECT_EQ(select(0), 1);
            net::packets_under_way += 60;
            EXPECT_EQ(select(0), 0) << "others have filled the way";
            net::packets_under_way -= 60;
            std::vector<net::Packet> held;
            while (pk_free_count() > 3) held.emplace_back(pk_alloc(pk_largest_size()));
            EXPECT_EQ(select(0), 0) << "a send would be refused";
        }
    });
}

TEST(Udp, AModuleThatIsAheadOfTheNetworkStillReachesItself) {
    testing_inet::run([] {
        Tap network;
        modem::mux_uplink_rate(10'000);
        testing_dxi::pretend_module();
        const Socket sender = bound(5), connected = bound(6), receiver = bound(7);
        connected.connect(loopback(kInet, 7));
        while (sender.send_to(at(kGateway, 9), "x") == 0) continue;
        EXPECT_EQ(sender.send_to(loopback(kInet, 7), "by name"), 0);
        dxi_fdset writable{};
        dxi_fd_set(sender, &writable);
        dxi_fd_set(connected, &writable);
        EXPECT_EQ(dxi_select(nullptr, &writable, nullptr, 0), 1);
        EXPECT_GT(dxi_fd_isset(connected, &writable), 0);
        EXPECT_EQ(dxi_send(connected, "to a peer", 9, 0), 9);
        settle();
        for (const char* text : {"by name", "to a peer"}) EXPECT_EQ(receiver.receive(), text);
    });
}

TEST(Udp, ABoundSocketSendsThroughItsOwnLink) {
    testing_inet::run([] {
        Tap first(0), second(1);
        const Socket four(kInet, kDatagram), six(kInet6, kDatagram);
        ASSERT_EQ(four.bind(at(address_on(1, 15), 0)), 0);
        ASSERT_EQ(six.bind(at(address6_on(1, 0x15), 0)), 0);
        four.send_to(at(net::ipv4(192, 0, 2, 1), 9), "x");
        six.send_to(at(net::ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, 1}), 9), "x");
        EXPECT_EQ(first.take().size(), 0u);
        EXPECT_EQ(second.take().size(), 2u);
    });
}

TEST(Udp, Ipv6GoesThroughTheLinkThatHasItAlsoWhenNoRouterIsKnown) {
    testing_inet::run([] {
        Tap second(1);
        const Socket six(kInet6, kDatagram);
        EXPECT_EQ(six.send_to(at(net::ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, 1}), 9), "x"), 0);
        EXPECT_EQ(second.take().size(), 1u);
    });
}

TEST(Udp, AServerOfTheFirmwareAnswersFromItsUpcall) {
    testing_inet::run([] {
        const udp_upcall echo = [](net_pkt* packet, void*, const udp_pseudo_header& header) {
            EXPECT_FALSE(net::holds_lock(net::kStackLock));
            packet->foreign_host = header.source.address.four();
            udp_send(header.source.port, header.destination.port, packet);
            return 0;
        };
        udp_conn* server = udp_open(0, 0, 67, echo, nullptr);
        EXPECT_EQ(udp_open(0, 0, 67, echo, nullptr), nullptr);
        const Socket client(kInet, kDatagram);
        client.connect(loopback(kInet, 67));
        client.send("ping");
        EXPECT_EQ(client.receive(), "ping");
        udp_close(server);
        client.send("ping");
        EXPECT_EQ(client.receive(), "error 7");
        EXPECT_EQ(udp_send_on_if(9, 5, udp_alloc(1), 2), -1);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(RawSockets, GetWhatTheStackDoesNotServeAndSendTheirOwnHeaders) {
    testing_inet::run([] {
        Tap network;
        const Socket socket(kInet, kRaw);
        network.send(ip4_packet(kGateway, kModule, 89, {'o', 'k'}));
        Endpoint from;
        EXPECT_EQ(socket.receive(0, 100, &from), "ok");
        EXPECT_EQ(from, at(kGateway, 0));

        socket.set(kHeaderIncluded);
        const Bytes packet = ip4_packet(kModule, kGateway, 89, {1, 2, 3});
        EXPECT_EQ(socket.send_to(from, std::string(packet.begin(), packet.end())), 0);
        EXPECT_EQ(network.take(), std::vector<Bytes>{packet});
        EXPECT_EQ(socket.send_to(from, "short"), kInvalid);
        socket.connect(from);
        EXPECT_EQ(socket.send_to(from, "x"), kAlreadyConnected);
    });
}

TEST(RawSockets, DoTheSameOverIpv6) {
    testing_inet::run([] {
        Tap network;
        const Socket socket(kInet6, kRaw);
        socket.set(kReceiveTimeout, dxi_timeval{1, 0});
        network.send(ip6_packet(kGateway6, kModule6, 89, {'o', 'k'}));
        Endpoint from;
        EXPECT_EQ(socket.receive(0, 100, &from), "ok");
        EXPECT_EQ(from, at(kGateway6, 0));

        socket.set(kHeaderIncluded);
        const Bytes packet = ip6_packet(kModule6, kGateway6, 89, {1, 2, 3});
        EXPECT_EQ(socket.send_to(from, std::string(packet.begin(), packet.end())), 0);
        EXPECT_EQ(network.take(), std::vector<Bytes>{packet});
    });
}

TEST(RawSockets, NoHeaderOfTheCallersStopsTheSystemOrLeaks) {
    testing_inet::run([] {
        Tap network(0, 1280);
        std::mt19937 dice;
        const std::pair<Endpoint, Bytes> kCases[] = {
            {at(kGateway, 0), ip4_packet(kModule, kGateway, 89, {})},
            {at(kModule, 0), ip4_packet(kModule, kModule, 89, {})},
            {at(kGateway6, 0), ip6_packet(kModule6, kGateway6, 0, {})},
            {at(kModule6, 0), ip6_packet(kModule6, kModule6, 0, {})},
        };
        for (const auto& [to, header] : kCases) {
            const Socket socket(to.address.family, kRaw);
            socket.set(kHeaderIncluded);
            for (int i = 0; i < 300; ++i) {
                std::string packet(header.begin(), header.end());
                packet += testing_inet::pattern(dice() % 2 == 0 ? dice() % 40 : 1900, i);
                for (int spoiled = 0; spoiled < 2; ++spoiled) packet[dice() % 12] = dice();
                socket.send_to(to, packet);
                network.take();
            }
        }
        testing_kernel::sleep_ms(130'000);  // for fragments that wait for their rest
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(RawSockets, OneThatCapturesNeedsAnAddressAndLeavesTheListedSourcesAlone) {
    testing_inet::run([] {
        Tap network;
        const Socket capture(kInet, kRaw, kAllProtocols), ordinary = bound(5);
        dxi_fdset set{};
        capture.set(kHeaderIncluded);
        EXPECT_EQ(dxi_fd_set(capture, &set), -1);
        capture.bind(at(kModule, 0));
        EXPECT_EQ(dxi_fd_set(capture, &set), 0);

        network.send(datagram(kModule, 5, {'x'}));
        EXPECT_EQ(capture.receive().size(), 29u);
        dxi_source source{};
        write_sockaddr(at(net::kAllHosts, 0), source.address);
        EXPECT_EQ(capture.set(kPassedSources, source), kInvalid);
        write_sockaddr(at(kGateway, 0), source.address);
        EXPECT_EQ(capture.set(kPassedSources, source), 0);
        network.send(datagram(kModule, 5, {'y'}));
        settle();
        EXPECT_EQ(ordinary.receive(), "y");
    });
}

}  // namespace
