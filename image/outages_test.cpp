// The network goes for 20 seconds and for ten minutes, or with LONG_RUN=1 for an hour, and gives
// another address each time. Two minutes later each server reaches its client and hears of a
// changed value, and the datagrams of a customer module arrive that has opened its sockets only
// once.
#include "image/testing/living.h"
#include "platform/modem/services/testing.h"

namespace {

using testing_kernel::sleep_ms;

void sleep_until(unsigned second) {
    const std::uint64_t now_ms = hw::clock_now() / (hw::kCountsPerSecond / 1000);
    if (second * 1000ull > now_ms) sleep_ms(second * 1000ull - now_ms);
}

class Outages : public testing::TestWithParam<bool> {
  protected:
    Outages() {
        constexpr int kDay = 86400;
        const auto& folder = life.folder;
        testing_image::put(folder, "mod/beacon.port", std::to_string(scripted::port_of(beacons)));
        testing_image::put(folder, "lwm2m/BRN/DEF/1_1", "0_0=101\n1_0=86400\n7_0=U\n");
        life.agent_server.attributes = life.client_server.attributes = "pmin=1&pmax=86400";
        testing_image::install_client(folder, life.client_server.port(), kDay, life.client_key);
        testing_image::put(folder, "datatx/lwm2m_cfg", "{ACK_TIMEOUT=86400;}");  // always reached
    }

    void expect_all(const char* when) {
        SCOPED_TRACE(when);
        auto &agents = life.agent_server, &clients = life.client_server;
        const int told[] = {agents.notifications, clients.notifications};
        heard.clear();
        for (int value = 0; value < 2; ++value) {  // one of them is new
            agents.write();
            clients.write();
            sleep_ms(10'000);
        }
        EXPECT_GT(agents.notifications, told[0]);
        EXPECT_GT(clients.notifications, told[1]);
        EXPECT_EQ(agents.strangers + clients.strangers, 0);
        EXPECT_GT(heard["connected"], 0);
        EXPECT_GT(heard["tied"], 0);
    }

    // The second one, which begins at 420.
    const int long_outage_s = std::getenv("LONG_RUN") != nullptr ? 3600 : 600;
    testing_image::Living life{3600,
                               {BEACON_IMAGE},
                               "at 200 net none\nat 220 net home\nat 420 net none\nat " +
                                   std::to_string(420 + long_outage_s) + " net home\n",
                               GetParam()};

  private:
    void hear() {
        char text[20];
        for (ssize_t count; (count = ::recv(beacons, text, sizeof text, 0)) > 0;)
            ++heard[{text, text + count}];
    }

    std::map<std::string, int> heard;
    const scripted::Socket beacons{scripted::open(SOCK_DGRAM), [this] { hear(); }};
};

TEST_P(Outages, AreOverForEverybodyTwoMinutesLater) {
    life.live([&] {
        sleep_until(60);
        expect_all("before");
        sleep_until(220 + 120);
        expect_all("after 20 seconds");
        sleep_until(420 + long_outage_s + 120);
        expect_all("after the long one");
    });
}
INSTANTIATE_TEST_SUITE_P(, Outages, testing::Bool(),
                         [](const auto& one) { return one.param ? "WithDtls" : "WithoutDtls"; });

// Its session is dead then, although the client sends something each half minute, and the next
// update is hours away.
TEST(Restart, OfAServerIsNoticedByAClientThatReportsOften) {
    testing_image::Living life(3600);
    scripted::Manager& server = life.client_server;
    server.attributes = "pmin=30&pmax=30";
    testing_image::install_client(life.folder, server.port(), 86400, life.client_key);
    life.live([&] {
        sleep_until(100);
        EXPECT_EQ(server.registrations, 1);
        server.restart();
        sleep_until(1000);
        EXPECT_EQ(server.registrations, 2);
    });
}

// The session is resumed from another port then, at which a server may not look for its device.
TEST(Silence, OfAMinuteEndsWithAnUpdateWhereEachConnectionBeginsWithOne) {
    testing_image::Living life(3600);
    scripted::Manager server{"me", life.client_key, "4/0/8", {"1"}};
    testing_image::install_client(life.folder, server.port(), 86400, life.client_key);
    testing_image::put(life.folder, "datatx/lwm2m_cfg",
                       "{ACK_TIMEOUT=86400;REG_UPDATE_ON_RECONNECT=1;}");
    life.live([&] {
        sleep_until(200);
        const int updates = server.updates, told = server.notifications;
        testing_modem::run("set cell 7");
        sleep_ms(5000);
        EXPECT_EQ(server.updates, updates + 1);
        EXPECT_EQ(server.notifications, told + 1);
    });
}

struct Outage : testing::TestWithParam<bool> {};

TEST_P(Outage, OfOneSiteOfAServerSendsItsClientsToAnother) {
    const scripted::Reflector names(true, "\x63\2");
    testing_image::Living life(3600, {}, "set dns " + std::to_string(names.port()) + "\n",
                               GetParam());
    for (const char* file : {"lwm2m/BRN/DEF/0_1", "datatx/bootstrap.ini"}) {
        std::string text = testing_host::read_file(life.folder.path / "flash/files" / file);
        text.replace(text.find("10.0.0.2"), 8, "two.test");
        testing_image::put(life.folder, file, text);
    }
    life.live([&] {
        sleep_until(300);
        EXPECT_EQ(life.agent_server.registrations, 1);
        EXPECT_EQ(life.client_server.registrations, 1);
    });
}
INSTANTIATE_TEST_SUITE_P(, Outage, testing::Bool(),
                         [](const auto& one) { return one.param ? "WithDtls" : "WithoutDtls"; });

}  // namespace
