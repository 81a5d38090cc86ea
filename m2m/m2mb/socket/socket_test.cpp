#include "m2m/m2mb/socket/socket.h"

#include "dataservices/netservice/start/testing_mirror.h"
#include "m2m/m2mb/pdp/testing.h"

namespace {

void run(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true, .starts = {testing_pdp::start}}, body);
}

TEST(Socket, ConvertsAddressesAndKeepsAnErrorForEachTask) {
    run([] {
        const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET6, M2MB_SOCKET_DGRAM, 0);
        M2MB_SOCKADDR_IN6_T own{.port = m2mb_socket_bsd_htons(7)}, from{.family = 0};
        ASSERT_EQ(m2mb_socket_bsd_inet_pton(M2MB_SOCKET_INET6, "::1", own.address), 1);
        EXPECT_EQ(m2mb_socket_bsd_bind(s, &own, 20), -1);
        testing_inet::Task([&] {
            EXPECT_EQ(m2mb_socket_errno(), 0);
            EXPECT_EQ(m2mb_socket_bsd_send(s, "x", 1, 0), -1);
            EXPECT_EQ(m2mb_socket_errno(), 11);
        });
        const int on = 1;
        EXPECT_EQ(m2mb_socket_bsd_set_sock_opt(s, 6, 4, &on, 4), -1);
        EXPECT_EQ(m2mb_socket_bsd_set_sock_opt(s, 0xFFFF, 0x1001, &on, 4), -1);
        EXPECT_EQ(m2mb_socket_errno(), 17);
        EXPECT_EQ(m2mb_socket_bsd_set_sock_opt(s, 0xFFFF, 0x1006, &on, 4), -1);
        EXPECT_EQ(m2mb_socket_bsd_set_sock_opt(s, 0xFFFF, 4, &on, 4), 0);
        EXPECT_EQ(m2mb_socket_errno(), 0);

        EXPECT_EQ(m2mb_socket_set_cid(s, 1), -1);
        ASSERT_EQ(m2mb_socket_bsd_bind(s, &own, sizeof own), 0);
        ASSERT_EQ(m2mb_socket_bsd_send_to(s, "x", 1, 0, &own, sizeof own), 1);
        char byte;
        int length = 0;
        EXPECT_EQ(m2mb_socket_bsd_recv_from(s, &byte, 1, 0, &from, &length), 1);
        EXPECT_EQ(length, 28);
        EXPECT_EQ(std::memcmp(&from, "\0\12\0\7", 4), 0);
    });
}

TEST(Socket, AResetIsToldBehindTheDataThatCameBefore) {
    run([] {
        auto [client, server] = testing_inet::connected_pair();
        ASSERT_EQ(server.send(testing_inet::pattern(3000)), 0);
        server.set(sock::kLinger, dxi_linger{1, 0});
        testing_kernel::sleep_ms(500);
        server.close();
        testing_kernel::sleep_ms(500);
        std::string bytes(2000, 0);
        EXPECT_EQ(m2mb_socket_bsd_recv(client, bytes.data(), 2000, 0), 2000);
        EXPECT_EQ(m2mb_socket_bsd_recv(client, bytes.data(), 2000, 0), 1000);
        EXPECT_EQ(m2mb_socket_bsd_recv(client, bytes.data(), 2000, 0), -1);
        EXPECT_EQ(m2mb_socket_errno(), M2MB_SOCKET_ECONNRESET);
    });
}

TEST(Socket, AConnectWithoutWaitingTellsThatItWasRefused) {
    run([] {
        testing_net::Mirror mirror;
        const auto send_back = std::exchange(mirror.on_packet, nullptr);
        const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_STREAM, 0);
        const std::uint32_t on = 1;
        ASSERT_EQ(m2mb_socket_bsd_ioctl(s, M2MB_SOCKET_FIONBIO, &on), 0);
        const M2MB_SOCKADDR_IN_T nobody{.port = m2mb_socket_bsd_htons(9),
                                        .address = testing_net::kGateway};
        ASSERT_EQ(m2mb_socket_bsd_connect(s, &nobody, sizeof nobody), -1);
        ASSERT_EQ(m2mb_socket_errno(), M2MB_SOCKET_EINPROGRESS);
        const testing_net::Bytes syn = mirror.take().at(0);
        mirror.on_packet = send_back;
        send_back(syn);
        M2MB_SOCKET_FD_SET_T writable{};
        m2mb_socket_bsd_fd_set(s, &writable);
        const M2MB_SOCKET_TIMEVAL_T patience{10, 0};
        ASSERT_EQ(m2mb_socket_bsd_select(0, nullptr, &writable, nullptr, &patience), 1);
        EXPECT_EQ(m2mb_socket_bsd_fd_isset(s, &writable), 1);
        int error = 0, length = sizeof error;
        EXPECT_EQ(m2mb_socket_bsd_get_sock_opt(s, M2MB_SOCKET_SOL_SOCKET, M2MB_SOCKET_SO_ERROR,
                                               &error, &length),
                  0);
        EXPECT_EQ(error, sock::kRefused);
    });
}

TEST(Socket, DatagramsGoOnFromTheAddressOfTheNextCall) {
    run([] {
        testing_net::Tap network;
        testing_pdp::Client client;
        client.activate(1);
        const M2MB_SOCKADDR_IN_T server{.port = m2mb_socket_bsd_htons(7),
                                        .address = m2mb_socket_bsd_htonl(0xC0000201)};
        M2MB_SOCKADDR_IN_T own{};
        m2mb_pdp_get_my_ip(client, 1, M2MB_PDP_IPV4, &own.address);
        const auto open = [] { return m2mb_socket_bsd_socket(M2MB_SOCKET_INET, 2, 0); };
        const int connected = open(), tied = open(), bound = open();
        EXPECT_EQ(m2mb_socket_bsd_connect(connected, &server, sizeof server), 0);
        EXPECT_EQ(m2mb_socket_set_cid(tied, 1), 0);
        EXPECT_EQ(m2mb_socket_set_cid(bound, 1), 0);
        EXPECT_EQ(m2mb_socket_bsd_bind(bound, &own, sizeof own), 0);

        // Each one's error, or from where its datagram has come.
        const auto sources = [&] {
            std::string all;
            for (const int s : {connected, tied, bound}) {
                const bool is_sent =
                    m2mb_socket_bsd_send_to(s, "x", 1, 0, &server, sizeof server) == 1;
                const auto packets = network.take();
                EXPECT_EQ(packets.size(), is_sent);
                all += is_sent ? std::to_string(packets.at(0).at(15)) + ' '
                               : "error " + std::to_string(m2mb_socket_errno()) + ' ';
            }
            return all;
        };
        EXPECT_EQ(sources(), "15 15 15 ");
        testing_dss::script("call drop 0 36");
        EXPECT_EQ(client.events(), "down");
        EXPECT_EQ(sources(), "error 23 error 23 error 23 ");
        client.activate(1);
        EXPECT_EQ(sources(), "16 16 error 4 ");
    });
}

TEST(Socket, LookupsTellWhyTheyFail) {
    constexpr struct {
        const char* name;
        int family;
        std::uint32_t room;
        std::uint8_t cid;
        int error;
    } kCases[] = {
        {nullptr, 2, 99, 1, 17}, {"10.0.0.1", 2, 24, 1, 214}, {"::1", 10, 31, 1, 214},
        {"::1", 10, 32, 1, 0},   {"::1", 2, 99, 1, 17},       {"0.0.0.0", 2, 99, 1, 210},
        {"a.test", 2, 99, 2, 4}, {"a.test", 2, 99, 0, 4},     {"a.test", 2, 99, 1, 210},
    };
    run([&] {
        testing_net::Tap silent;
        testing_pdp::Client().activate(1);
        for (const auto& one : kCases) {
            M2MB_SOCKET_HOSTENT_T entry, *found = &entry;
            std::vector<char> buffer(one.room);
            int error = -1;
            const int result = m2mb_socket_bsd_get_host_by_name_2_r_cid(
                one.name, one.family, &entry, buffer.data(), one.room, &found, &error, one.cid);
            EXPECT_EQ(error, one.error) << &one - kCases;
            EXPECT_EQ(result, one.error == 0 ? 0 : -1);
            EXPECT_EQ(found, one.error == 0 ? &entry : nullptr);
            EXPECT_EQ(silent.take().empty(), &one != std::end(kCases) - 1) << &one - kCases;
        }
    });
}

}  // namespace
