/*
 * Drives real data calls against a scripted modem and checks the results, the callbacks and the
 * time taken. The first two tests cover starting, stopping, refusal and timeout. The last one
 * keeps a second call up beside the tested one, to show that names and sockets go through the
 * tested call's own interface.
 */
#include "dataservices/location/net/net.h"

#include "dataservices/location/net/testing.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "platform/testing/server.h"

namespace {

using namespace testing_downloads;
using testing_inet::now_s;

// The list is declared before the interface and so is destroyed after it, while a callback could
// still write to it.
struct Call {
    std::vector<bool> heard;
    LocNetIface iface{[](bool up, void* self) { static_cast<Call*>(self)->heard.push_back(up); },
                      this};
};

TEST(LocationCall, ComesUpOnceAndGoesDown) {
    run([] {
        Call call;
        // There is no call to stop, so this fails and adds nothing to `heard`.
        EXPECT_EQ(call.iface.stopDataCallBlocking(5), -1);
        EXPECT_EQ(call.iface.startDataCallBlocking(60), 0);
        // The call is already up, so this succeeds without a second callback.
        EXPECT_EQ(call.iface.startDataCallBlocking(60), 0);
        EXPECT_TRUE(has_call());
        EXPECT_EQ(call.iface.stopDataCallBlocking(5), 0);
        EXPECT_FALSE(has_call());
        script("call refuse 33");
        EXPECT_EQ(call.iface.startDataCallBlocking(60), -1);
        // The first start gives true, the stop false, and the refused start the last false.
        EXPECT_EQ(call.heard, (std::vector{true, false, false}));
    });
}

TEST(LocationCall, AStartThatTimedOutIsNotTakenForACall) {
    run([] {
        Call call;
        script("late wds 32 8000");
        const double begun = now_s();
        EXPECT_EQ(call.iface.startDataCallBlocking(2), -1);
        EXPECT_NEAR(now_s() - begun, 2, 0.5);
        // Leaves the late answer ample time to arrive after the start has given up at two seconds.
        sleep_ms(20'000);
        EXPECT_FALSE(has_call());
        script("call refuse 33");
        EXPECT_EQ(call.iface.startDataCallBlocking(60), -1);
        // The refused start before this one left the state at kDown, so a new start is possible.
        EXPECT_EQ(call.iface.startDataCallBlocking(60), 0);
    });
}

TEST(LocationCall, NamesAndSocketsUseItsOwnInterface) {
    const testing_host::Server names(testing_host::dnsmasq("--host-record=web.test,192.0.2.7"));
    run(
        [&] {
            script("set dns " + std::to_string(names.port()));
            testing_dss::Call other("internet");
            other.start();
            ASSERT_TRUE(within(60, has_call));
            put("/location/dss.conf", "APN=ims\nDNS_RETRY_COUNT=3\n");
            Call call;
            ASSERT_EQ(call.iface.startDataCallBlocking(60), 0);

            // Another client has taken every place for a server.
            dxi_Net_DNSc_Command(dns::kStart);
            for (const char* server : {"192.0.2.1", "192.0.2.2"})
                dxi_Net_DNSc_Add_Server_on_iface(server, dns::kAnySlot, "rmnet_data1");
            sock::Address address;
            EXPECT_EQ(call.iface.LocNetIface_gethostbyname("192.0.2.9", &address), 0);
            // The address was converted without a query, so the server's log does not show it.
            EXPECT_EQ(count(names.log(), "192.0.2.9"), 0);
            EXPECT_EQ(call.iface.LocNetIface_gethostbyname("web.test", &address), 0);
            EXPECT_STREQ(loc::AddressText(address).text, "192.0.2.7");
            const double begun = now_s();
            EXPECT_EQ(call.iface.LocNetIface_gethostbyname("no.test", &address), -1);
            EXPECT_GT(now_s() - begun, 1.9) << "two pauses, each up to a tick shorter";

            client::Stream stream;
            EXPECT_TRUE(call.iface.open(stream, sock::kDatagram));
            const sock::Address own = testing_inet::Socket(stream.socket).name().address;
            EXPECT_STREQ(loc::AddressText(own).text, "10.0.3.15");
        },
        hw::ClockMode::kHost);
}

}  // namespace
