#include "dataservices/iot_app/iot_dss/iot_dss.h"

#include <gtest/gtest.h>

#include "core/services/time/time.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/dss/testing.h"
#include "dataservices/netservice/start/dxi_net.h"

namespace {

using testing_dss::Events;
using testing_dss::script;
using testing_kernel::sleep_ms;

std::uint32_t now_ms() { return net::long_ticks() * 1000 / net::kTicksPerSecond; }

struct Client {
    explicit Client(const char* apn, const std::vector<std::uint32_t>& retries = {},
                    std::uint8_t family = kIotDssIpv4) {
        const iot_dss_params params{.callback = on_status,
                                    .apn = apn,
                                    .user_data = this,
                                    .retry_timeouts_s = retries.data(),
                                    .retry_count = retries.size(),
                                    .family = family};
        call = iot_dss_register(&params);
    }
    ~Client() { iot_dss_release(call); }

    static void on_status(iot_dss_call*, void* self, iot_dss_status status) {
        auto& client = *static_cast<Client*>(self);
        client.statuses.push_back(status);
        if (client.hears) client.hears(status);
    }
    Events take(std::uint32_t after_ms = 800) {
        sleep_ms(after_ms);
        return std::exchange(statuses, {});
    }

    iot_dss_call* call;
    Events statuses;
    std::function<void(iot_dss_status)> hears;
};

void run(const std::function<void()>& body) {
    testing_dss::run([&] {
        time_init();
        time_init_conf();
        device_info_clients_init();
        iot_dss_init();
        body();
    });
}

TEST(IotDss, SpacesItsAttemptsAndThenGivesUp) {
    run([] {
        Client client("nowhere", {10, 20});
        const std::uint32_t begin = now_ms();
        std::vector<std::uint32_t> failed_at_s;
        client.hears = [&](iot_dss_status status) {
            if (status != kIotDssFailed) return;
            failed_at_s.push_back((now_ms() - begin) / 1000);
            iot_dss_start(client.call);
        };
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(100'000), (Events{16, 16, 16, 32}));
        EXPECT_EQ(failed_at_s, (std::vector<std::uint32_t>{0, 10, 30}));
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(), Events{32});
    });
}

TEST(IotDss, PausesWhereTheNetworkEndsOneCallAfterTheOther) {
    run([] {
        Client client("internet", {10, 20});
        client.take(2000);  // no module has a call in its first second
        std::uint32_t last = now_ms();
        std::vector<std::uint32_t> pauses_s;
        client.hears = [&](iot_dss_status status) {
            if (status == kIotDssFailed) iot_dss_start(client.call);
            if (status != kIotDssConnected) return;
            const std::uint32_t now = now_ms();
            pauses_s.push_back((now - std::exchange(last, now) + 500) / 1000);
        };
        iot_dss_start(client.call);
        for (unsigned calls = 1; calls < 6; client.take(1000)) {
            if (pauses_s.size() == calls) script("call drop 0 36"), ++calls;
        }
        client.take(60'000);
        EXPECT_EQ(pauses_s, (std::vector<std::uint32_t>{0, 1, 10, 10, 10, 10}));
        script("call drop 0 36");
        EXPECT_EQ(client.take(), (Events{16, 1})) << "it had lasted";
    });
}

TEST(IotDss, WaitsForServiceWithoutHoldingOthersUp) {
    run([] {
        Client client("internet");
        script("net roaming");  // leaves an old notice of service behind
        client.take();
        script("net none");
        EXPECT_EQ(client.take(), Events{4});
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(60'000), Events{4});

        const std::uint32_t before = now_ms();
        EXPECT_NE(Client("app").call, nullptr);
        EXPECT_EQ(now_ms(), before);

        script("net home");
        EXPECT_EQ(client.take(), (Events{8, 1}));
    });
}

TEST(IotDss, AsksAgainWhenTheModemHasNotToldOfService) {
    run([] {
        Client client("internet");
        script("fail nas 77 23");
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(), Events{});
        EXPECT_EQ(client.take(), Events{1});
    });
}

TEST(IotDss, TellsAStopFromALoss) {
    run([] {
        Client client("internet");
        iot_dss_stop(client.call);
        EXPECT_EQ(client.take(), Events{});
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(), (Events{1, 2})) << "the stop has waited for the call";
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(), Events{1});
        client.hears = [&](iot_dss_status) { iot_dss_release(client.call); };
        script("call drop 0 36");
        EXPECT_EQ(client.take(), Events{16});
        EXPECT_EQ(iot_dss_start(client.call), -1);
    });
}

TEST(IotDss, StopsACallWhoseAddressHasChanged) {
    run([] {
        Client client("internet");
        iot_dss_start(client.call);
        client.take();
        script("send wds 0x22 010200020013040000010000140400C0000207");
        EXPECT_EQ(client.take(), Events{1});
        iot_dss_stop(client.call);
        EXPECT_EQ(client.take(), Events{2});
    });
}

TEST(IotDss, CountsEachPacketOnce) {
    run([] {
        Client first("internet"), second("internet"), other("app");
        iot_dss_start(first.call);
        iot_dss_start(second.call);
        first.take();
        dxi_Net_Ping(testing_net::kGateway, 8);
        script("late wds 0x20 20000");
        iot_dss_start(other.call);
        other.take();
        dss_statistics totals{};
        EXPECT_EQ(iot_dss_get_pkt_stats(&totals), 0);
        EXPECT_EQ(totals.packets_sent, 1u);
    });
}

TEST(IotDss, FollowsTheLaterOfAStartAndAStop) {
    run([] {
        Client client("internet"), other("app");
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(), Events{1});
        Client slow("nowhere");  // holds the manager's thread, and with it the end of the call
        slow.hears = [](iot_dss_status) { sleep_ms(3000); };
        iot_dss_start(slow.call);
        slow.take();
        iot_dss_stop(client.call);
        iot_dss_start(client.call);
        EXPECT_EQ(client.take(4000), (Events{2, 1}));

        iot_dss_start(client.call);
        client.take();
        iot_dss_stop(client.call);
        EXPECT_EQ(client.take(), Events{2});
        iot_dss_start(other.call);
        EXPECT_EQ(client.take(), Events{});
    });
}

TEST(IotDss, FindsAddressesByApnAndFamily) {
    run([] {
        Client usual(""), app("app", {}, kIotDssIpv6), plain("nidd", {}, kIotDssNonIp);
        for (Client* each : {&usual, &app, &plain}) iot_dss_start(each->call);
        EXPECT_EQ(plain.take(), Events{1});
        std::uint32_t count = 0;
        const auto last_byte = [&](const char* apn, std::uint8_t family, int at) {
            const heap::Ptr<netmgr_addr_info> found(iot_dss_ip_info_by_apn(apn, &count, family));
            return found ? found->interface.bytes[at] : -1;
        };
        EXPECT_EQ(last_byte("nidd", kIotDssNonIp, 0), -1);
        EXPECT_EQ(count, 1u);
        EXPECT_EQ(last_byte("", kIotDssIpv4, 3), 15);
        EXPECT_EQ(last_byte("app", kIotDssIpv6, 15), 0x15);
        EXPECT_EQ(last_byte("app", kIotDssIpv4, 3), -1);
        EXPECT_EQ(last_byte("apple", kIotDssIpv6, 15), -1);

        char name[14];
        EXPECT_EQ(iot_dss_get_device_name(app.call, name, sizeof name), 0);
        EXPECT_STREQ(name, "rmnet_data1");
        dxi_DSS_Nipd_Send(iot_dss_get_dss_handle(plain.call), "hello", 5, 0);
        dss_statistics totals{};
        totals.bytes_sent = 100;
        EXPECT_EQ(iot_dss_get_pkt_stats(&totals), 0);
        EXPECT_EQ(totals.bytes_sent, 105u);
    });
}

TEST(IotDss, HasTwelveCalls) {
    run([] {
        std::deque<Client> clients;
        for (int i = 0; i < 12; ++i) ASSERT_NE(clients.emplace_back("internet").call, nullptr);
        EXPECT_EQ(Client("internet").call, nullptr);
        clients.pop_back();
        EXPECT_NE(Client("internet").call, nullptr);
    });
}

}  // namespace
