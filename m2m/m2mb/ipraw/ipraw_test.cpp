#include "m2m/m2mb/ipraw/ipraw.h"

#include "dataservices/netservice/start/testing_transport.h"
#include "m2m/m2mb/pdp/testing.h"

namespace {

using namespace testing_net;

TEST(RawIp, HearsTheContextAlsoAtTheAddressOfTheNextCall) {
    testing_m2mb::run({.modem = true, .starts = {testing_pdp::start}}, [] {
        Tap network;
        testing_pdp::Client client;
        client.activate(1);
        static int heard;
        M2MB_IPRAW_T* raw = nullptr;
        const auto count = [](M2MB_IPRAW_T*, auto...) { ++heard; };
        ASSERT_EQ(m2mb_ipraw_init(&raw, count, nullptr), 1);
        ASSERT_EQ(m2mb_ipraw_open(raw, M2MB_PDP_IPV4, 1, 1), 1);
        for (const std::uint8_t last : {15, 16}) {
            const Bytes packet = udp4({kGateway, 7}, {address_on(0, last), 9});
            testing_kernel::sleep_ms(2000);
            network.send(packet);
            testing_kernel::sleep_ms(1500);
            EXPECT_GT(std::exchange(heard, 0), 0);
            char bytes[100];
            EXPECT_EQ(m2mb_ipraw_recv(raw, bytes, sizeof bytes), int(packet.size()));
            testing_dss::script("call drop 0 36");
            EXPECT_EQ(client.events(), "down");
            client.activate(1);
        }
        m2mb_ipraw_deinit(raw);
    });
}

}  // namespace
