// Both ends of a connection on this stack, over the loopback.
#include "core/memory/heap.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/tcp/tcp.h"

namespace {

using namespace testing_inet;
using testing_kernel::sleep_ms;

// Stands between IP and TCP: loses, doubles and holds back that share of the segments each.
void spoil_segments(unsigned percent) {
    static unsigned share;
    static std::mt19937 dice;
    static net_pkt* held;
    share = percent;
    pk_free(std::exchange(held, nullptr));
    net::hooks.tcp_input = [](net_pkt* packet) {
        const unsigned fate = share != 0 ? dice() % 100 / share : 3;
        if (fate == 0) return pk_free(packet), 0;
        if (fate == 1 && held == nullptr) return held = packet, 0;
        if (net_pkt* twin = fate == 2 ? net::copy_packet(packet) : nullptr) tcp_input(twin);
        tcp_input(packet);
        return held != nullptr ? tcp_input(std::exchange(held, nullptr)) : 0;
    };
}

void exchange(const Socket& a, const Socket& b, std::size_t size) {
    const std::string there = pattern(size, 1), back = pattern(size, 2);
    const auto pour = [](const Socket& into, const std::string& data) {
        EXPECT_EQ(dxi_send(into, data.data(), data.size(), 0), static_cast<int>(data.size()));
        EXPECT_EQ(dxi_shutdown(into, sock::kStopSending), 0);
    };
    const Task one([&] { pour(a, there); });
    const Task other([&] { pour(b, back); });
    const Task reader([&] { EXPECT_TRUE(b.receive_all() == there); });
    EXPECT_TRUE(a.receive_all() == back);
}

void expect_nothing_left() {
    sleep_ms(5000);
    EXPECT_EQ(live_sockets(), 0u);
    EXPECT_TRUE(testing_net::pools_are_full());
}

TEST(TcpTransfer, BothWaysAtOnceInEitherFamilyWithoutARetransmission) {
    run([] {
        for (const sock::Family family : {sock::kInet, sock::kInet6}) {
            const auto [client, server] = connected_pair(family);
            exchange(client, server, 300'000);
        }
        EXPECT_EQ(tcp_mib_get().tcpRetransSegs, 0u);
        EXPECT_EQ(pk_failures(), 0u);
        EXPECT_LT(now_s(), 2);
        expect_nothing_left();
    });
}

// A new data call may have another MTU, and a router on the way may have a smaller one.
TEST(TcpTransfer, SegmentsFitTheMtuThatTheInterfaceHasNow) {
    run([] {
        net_if* const iface = net_if_find_by_address(net::kLoopback);
        const std::uint32_t before = iface->mtu, before6 = iface->ipv6.mtu;
        for (const sock::Family family : {sock::kInet, sock::kInet6}) {
            const auto [client, server] = connected_pair(family);
            iface->mtu = iface->ipv6.mtu = 1000;
            exchange(client, server, 20'000);
            iface->mtu = before;
            iface->ipv6.mtu = before6;
        }
        EXPECT_EQ(ip_mib.ipFragCreates, 0u);
        EXPECT_EQ(iface->ipv6.stats.fragments_made, 0u);
    });
}

class TcpOnABadLine : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Selective, TcpOnABadLine, testing::Bool());

TEST_P(TcpOnABadLine, TheSameBytesArrive) {
    run([] {
        {
            const Socket listener = listening(7), client(sock::kInet, sock::kStream);
            listener.set<int>(sock::kSelectiveAck, GetParam());
            client.set<int>(sock::kSelectiveAck, GetParam());
            spoil_segments(5);
            ASSERT_EQ(client.connect(loopback(sock::kInet, 7)), 0);
            exchange(client, listener.accept(), 1'000'000);
            spoil_segments(0);
        }
        EXPECT_GT(tcp_stats_get().out_of_order, 0u);
        EXPECT_EQ(tcp_stats_get().holes_filled != 0, GetParam());
        sleep_ms(20'000);
        expect_nothing_left();
    });
}

TEST(TcpTransfer, ConnectionsThatNobodyReadsLeaveBuffersForAnother) {
    run([] {
        const std::string data = pattern(100'000);
        const auto unread = connected_pair(), also_unread = connected_pair();
        for (int i = 0; i < 30; ++i) {
            unread.first.send(data, sock::kDoNotWait);
            also_unread.first.send(data, sock::kDoNotWait);
            sleep_ms(100);
        }
        const auto [client, server] = connected_pair();
        exchange(client, server, 20'000);
    });
}

TEST(TcpTransfer, DataThatNobodyAcknowledgesLeavesBuffersForTheOthers) {
    run([] {
        std::vector<std::pair<Socket, Socket>> pairs;
        for (int i = 0; i < 10; ++i) pairs.push_back(connected_pair());
        net::hooks.tcp_input = [](net_pkt* packet) { return pk_free(packet), 0; };
        for (const auto& [client, server] : pairs) {
            EXPECT_EQ(client.send(pattern(10'000), sock::kDoNotWait), 0);
        }
        sleep_ms(100);
        EXPECT_GE(pk_free_count(), 17u);
    });
}

TEST(TcpTransfer, ConnectionsThatNobodyAcceptsDoNotTakeTheLastBuffers) {
    run([] {
        const Socket listener = listening(80);
        std::vector<Socket> clients;
        for (int i = 0; i < 8; ++i) {
            clients.emplace_back(sock::kInet, sock::kStream).connect(loopback(sock::kInet, 80));
        }
        // What the other users of the pool may take at most.
        std::vector<net::Packet> taken;
        while (pk_free_count() > 7) taken.emplace_back(pk_alloc(pk_largest_size()));
        for (const Socket& client : clients) {
            client.send(pattern(1000), sock::kDoNotWait);
            sleep_ms(10);
        }
        EXPECT_EQ(pk_free_count(), 7u);

        taken.clear();
        EXPECT_TRUE(listener.accept().receive() == pattern(1000));
    });
}

TEST(TcpTransfer, SelectOffersNoSendThatWouldBeRefusedForWantOfBuffers) {
    run([] {
        const auto [client, server] = connected_pair();
        std::vector<net::Packet> taken;
        while (pk_free_count() > 3) taken.emplace_back(pk_alloc(pk_largest_size()));
        EXPECT_NE(client.send("x", sock::kDoNotWait), 0);
        const Task others([&] { sleep_ms(500), taken.clear(); });
        dxi_fdset writable{};
        dxi_fd_set(client, &writable);
        EXPECT_EQ(dxi_select(nullptr, &writable, nullptr, sock::kForever), 1);
        EXPECT_EQ(client.send("x", sock::kDoNotWait), 0);
    });
}

TEST(TcpTransfer, ACloseDeliversWhatWasSentAndThenFreesEverything) {
    run([&] {
        const std::uint32_t before = heap::record().used;
        for (int round = 0; round < 500; ++round) {
            auto [client, server] = connected_pair();
            const std::string data = pattern(3000, round);
            ASSERT_EQ(client.send(data), 0);
            ASSERT_EQ(client.close(), 0);
            ASSERT_TRUE(server.receive_all() == data);
            if (round % 10 == 0) sleep_ms(500);
        }
        expect_nothing_left();
        EXPECT_EQ(heap::record().used, before);
    });
}

TEST(TcpTransfer, LingerWaitsForTheDataOrResets) {
    run([] {
        for (const std::int16_t seconds : {0, 3}) {
            auto [client, server] = connected_pair();
            client.set(sock::kLinger, dxi_linger{1, seconds});
            client.send(pattern(30'000), sock::kDoNotWait);  // more than the peer takes
            client.send(pattern(10'000), sock::kDoNotWait);
            const double start = now_s();
            client.close();
            EXPECT_NEAR(now_s() - start, seconds, 0.5);
            sleep_ms(1000);
            EXPECT_EQ(server.get(sock::kPendingError), sock::kReset);
        }
        expect_nothing_left();
    });
}

TEST(TcpTransfer, DataForAClosedSocketIsAnsweredWithAReset) {
    run([] {
        auto [client, server] = connected_pair();
        server.close();
        EXPECT_EQ(client.receive(), "");
        EXPECT_EQ(client.send("late"), 0);
        sleep_ms(20);
        EXPECT_EQ(client.receive(), "error 8");
        EXPECT_EQ(client.send("more"), sock::kBrokenPipe);
    });
}

TEST(TcpTransfer, AnUrgentByteLeavesTheStreamUnlessItIsWantedInline) {
    run([] {
        for (const int is_inline : {0, 1}) {
            const auto [client, server] = connected_pair();
            server.set(sock::kOutOfBandInline, is_inline);
            client.send("ab!", sock::kOutOfBand);
            client.send("cd");
            sleep_ms(500);
            EXPECT_EQ(server.receive(sock::kOutOfBand | sock::kPeek), is_inline ? "error 11" : "!");
            EXPECT_EQ(server.receive(sock::kOutOfBand), is_inline ? "error 11" : "!");
            EXPECT_EQ(server.receive(sock::kOutOfBand), "error 11");
            EXPECT_EQ(server.receive(), "ab");
            EXPECT_EQ(server.receive(), is_inline ? "!cd" : "cd");
        }
    });
}

TEST(TcpTransfer, TheTlsLayerMayAnswerFromInsideItsHook) {
    static int closed;
    sock::tls.closed = [](net_sock* so) { closed += so->so_sslconn != nullptr; };
    sock::tls.tcp_receive = [](net_sock* so, mbuf* chain) {
        if (so->so_sslconn == nullptr) return sbappend(&so->so_rcv, chain), 1;
        const int s = so->so_descriptor;
        const std::string flight = pattern(60'000);  // more than fits: the send must not wait
        EXPECT_GT(net_sock_ops_of(s)->sendto(s, flight.data(), flight.size(), 0, nullptr, 0), 5000);
        m_freem(chain);
        return 0;
    };
    run([] {
        auto [client, server] = connected_pair();
        net_sock_of(server)->so_sslconn = &closed;
        client.send("hello");
        EXPECT_EQ(client.receive(0, 100), pattern(100));
        client.set(sock::kLinger, dxi_linger{1, 0});
        client.close();
        sleep_ms(3000);
        EXPECT_EQ(closed, 1);
    });
}

}  // namespace
