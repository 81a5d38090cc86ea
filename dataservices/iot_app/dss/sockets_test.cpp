// Sockets over the calls that the manager has brought up.
#include <gtest/gtest.h>

#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/netservice/inet/testing.h"

namespace {

using namespace testing_dss;
using testing_inet::at;
using testing_inet::Socket;

// In the place of a link's network. It leaves the interface to the manager.
struct Network : modem::LinkTap {
    using LinkTap::LinkTap;
    void received(std::span<const std::uint8_t>) override { ++packets; }
    int packets = 0;
};

constexpr ip_addr kFarAway = net::ipv4(192, 0, 2, 1);

TEST(CallSockets, GoOnWhenAnotherUserOfTheCallStops) {
    testing_inet::fill_hooks();
    run([] {
        Network network(0);
        Call first("internet"), second("internet");
        first.start();
        second.start();
        const Socket socket(sock::kInet, sock::kDatagram);
        ASSERT_EQ(socket.connect(at(kFarAway, 7)), 0);
        first.stop();
        EXPECT_EQ(socket.send("still there"), 0);
        second.stop();
        EXPECT_NE(socket.send("gone"), 0);
        settle();
        EXPECT_EQ(network.packets, 1);
    });
}

TEST(CallSockets, LeaveThroughTheLinkOfTheirAddress) {
    testing_inet::fill_hooks();
    run([] {
        Network of_internet(0), of_app(1);
        Call internet("internet"), app("app");
        internet.start();
        app.start();
        ASSERT_EQ(app.device(), "rmnet_data1");
        const Socket socket(sock::kInet, sock::kDatagram);
        ASSERT_EQ(socket.bind(at(net::ipv4(10, 0, 3, 15), 0)), 0);
        EXPECT_EQ(socket.send_to(at(kFarAway, 7), "hello"), 0);
        settle();
        EXPECT_EQ(std::pair(of_internet.packets, of_app.packets), std::pair(0, 1));
    });
}

}  // namespace
