// DTLS over data without IP. The modem sends back whatever it is given.
#include "dataservices/netservice/nonip/nonip.h"

#include <gtest/gtest.h>

#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/netservice/ssl/requests/testing.h"

namespace {

using namespace testing_ssl;

TEST(SslWithoutIp, ItsOwnHelloComesBackThroughTheHookAndIsRefused) {
    const testing_flash::Folder folder;
    net_proto_register(nonip_protocol);
    ASSERT_TRUE(modem::start());
    testing_clock_vote::run([] {
        constexpr kron_dxi_block kNone[] = {{}};
        kron_dxi_init(kNone);
        start();
        ASSERT_EQ(ipc_router_init() | pcx_fw_init(), 0);
        testing_dss::start_manager();
        testing_dss::Call call("nidd", kDssNonIp);
        ASSERT_EQ(call.start(), testing_dss::Events{1});
        Socket socket(sock::kNonIp, sock::kNonIpData);
        ASSERT_EQ(socket.set(sock::kNonIpHandle, dss_handle{call}), 0);

        const Object client(ssl::kClient);
        const Connection con(client, std::move(socket), ssl::kDtls);
        EXPECT_EQ(dxi_Net_SSL_Connect(con), ssl::kClosing);
        testing_dss::settle();
        EXPECT_EQ(con.read(), "");
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

}  // namespace
