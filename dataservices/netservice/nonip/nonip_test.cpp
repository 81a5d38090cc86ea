#include "dataservices/netservice/nonip/nonip.h"

#include <gtest/gtest.h>

#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/netservice/inet/testing.h"

namespace {

using testing_dss::Call;
using testing_dss::Events;
using testing_dss::settle;
using testing_inet::Socket;

Socket non_ip_socket() { return {sock::kNonIp, sock::kNonIpData}; }

int bind(const Socket& socket, dss_handle call) { return socket.set(sock::kNonIpHandle, call); }

void run(const std::function<void(Call& call, Socket& socket)>& body) {
    testing_inet::fill_hooks();
    net_proto_register(nonip_protocol);
    testing_dss::run([&] {
        Call call("nidd", kDssNonIp);
        ASSERT_EQ(call.start(), Events{1});
        Socket socket = non_ip_socket();
        ASSERT_EQ(bind(socket, call), 0);
        body(call, socket);
        socket.close();
        settle();
        EXPECT_TRUE(testing_net::pools_are_full());
        EXPECT_EQ(testing_inet::live_sockets(), 0u);
    });
}

TEST(NonIpSocket, MovesWholeDatagramsUpToTheMtu) {
    run([](Call& call, Socket& socket) {
        const std::string longest = testing_inet::pattern(1358);
        EXPECT_EQ(socket.send(longest), 0);
        EXPECT_EQ(socket.send(longest + "!"), 23);
        EXPECT_EQ(socket.send(std::string(3000, 'x')), 12);
        EXPECT_EQ(socket.set(sock::kNonIpException, std::uint8_t{2}), 0);
        EXPECT_EQ(socket.send("second"), 0);
        EXPECT_EQ(socket.send("third"), 0);
        settle();
        std::string data(2000, 0);
        const auto receive = [&](int most) {
            return data.substr(0, dxi_recv(socket, data.data(), most, 0));
        };
        EXPECT_EQ(receive(2000), longest);
        EXPECT_EQ(receive(3), "sec");
        EXPECT_EQ(receive(2000), "third");
        EXPECT_EQ(call.events(), Events{}) << "the data is the socket's";

        call.stop();
        EXPECT_EQ(socket.send("late"), 23);
    });
}

TEST(NonIpSocket, BindsOnlyAFreeHandle) {
    run([](Call& call, Socket& socket) {
        const Socket second = non_ip_socket();
        EXPECT_EQ(bind(second, 0), 11);
        EXPECT_EQ(bind(second, call), 28);
        EXPECT_EQ(bind(second, call + 1), 23);
        EXPECT_EQ(second.set(sock::kNonIpException, std::uint16_t{2}), 11);
        EXPECT_NE(second.send("unbound"), 0);

        socket.close();
        dxi_DSS_Nipd_Send(call, "for nobody", 10, 0);
        settle();
        EXPECT_EQ(bind(second, call), 0);
        EXPECT_EQ(second.send("mine"), 0);
        char data[20];
        EXPECT_EQ(dxi_recv(second, data, sizeof data, 0), 4);
    });
}

TEST(NonIpSocket, OneThatNobodyReadsLeavesBuffersForTheOthers) {
    run([](Call&, Socket& socket) {
        for (int i = 0; i < 60; ++i) ASSERT_EQ(socket.send(std::string(600, 'x')), 0) << i;
        settle();
        EXPECT_GE(pk_free_count(), 7u);
    });
}

TEST(NonIpSocket, HandsASecuredSocketsDataToTls) {
    run([](Call&, Socket& socket) {
        sock::tls.nonip_receive = [](net_pkt* packet, net_sock* so) {
            packet->data[0] = 'P';
            return nonip_soinput(packet, so);
        };
        char first = 0;
        for (const bool secured : {false, true}) {
            socket.send("c");
            net_sock* so = net_sock_of(socket);
            so->so_sslconn = secured ? &first : nullptr;
            net_sock_recv(so, &first, 1, 0, nullptr, nullptr);
            EXPECT_EQ(first, secured ? 'P' : 'c');
            so->so_sslconn = nullptr;
        }
    });
}

}  // namespace
