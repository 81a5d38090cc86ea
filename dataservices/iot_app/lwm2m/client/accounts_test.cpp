// The power goes while accounts are stored or forgotten. LWM2M_EVERY_CUT in the environment tries
// each write, not only some.
#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

namespace {

using namespace testing_client;

bool has_key() { return dxi_Net_SSL_Cert_File_Exists("103_psk.bin", ssl::kPskTable) == 0; }

// The servers agree to everything until all are registered with, and the third has its key.
bool registers(const std::vector<Manager*>& servers) {
    const auto is_done = [] {
        return status_of(101) == STATE_REGISTERED && status_of(102) == STATE_REGISTERED &&
               has_key();
    };
    for (int turn = 0; turn < 300 && !is_done(); ++turn) {
        for (Manager* server : servers) server->next(1);
    }
    return is_done();
}

// At some of the writes of `life`, another one must do with what the cut has left.
void cut(const std::function<void()>& provide, const std::function<void()>& life,
         const std::function<bool()>& recovers) {
    const testing_flash::Folder first, next;
    ASSERT_EQ(first.start([&] { live(provide); }), 0);
    const int step = std::getenv("LWM2M_EVERY_CUT") != nullptr ? 1 : 31;
    int cuts = 0;
    std::string lost;
    const int result = first.start_with_cuts(
        [&] {
            live([&] {
                lwm2m_client_start();
                life();
            });
        },
        [&] {
            if (++cuts % step != 0) return;
            std::filesystem::remove_all(next.path());
            std::filesystem::copy(first.path(), next.path(),
                                  std::filesystem::copy_options::recursive);
            const auto start_again = [&] {
                lwm2m_client_start();
                if (!recovers()) std::quick_exit(1);
            };
            if (next.start([&] { live(start_again); }) != 0) lost += " " + std::to_string(cuts);
        });
    EXPECT_EQ(result, 0);
    EXPECT_GT(cuts, 20);
    EXPECT_EQ(lost, "") << "of " << cuts << " cuts";
}

TEST(Accounts, OutlastPowerCutsInTheFirstStartAndInAFactoryReset) {
    Manager second, first;
    const auto are_registered = [&] { return registers({&first, &second}); };
    const auto provide = [&] {
        provision({.lifetime = 86400, .documents = second_server(second.uri()) + kSecureServer});
    };
    const auto reset = [&] {
        EXPECT_TRUE(are_registered());
        lwm2m_client::raise(LWM2M_FACTORY_RESET_IND);
        EXPECT_TRUE(within(10, [] { return status_of(101) != STATE_REGISTERED; }));
        EXPECT_TRUE(are_registered());
    };
    cut(provide, reset, are_registered);
}

TEST(Accounts, OutlastPowerCutsInABootstrap) {
    Manager server, bootstrap;
    const auto is_led_and_registers = [&] {
        while (bootstrap.receive(0) || server.receive(0)) continue;  // of the life that was cut
        for (int turn = 0; turn < 300 && status_of(101) != STATE_REGISTERED; ++turn) {
            if (bootstrap.next(1).starts_with("POST /bs")) lead_to(server.uri(), bootstrap);
            server.next(1);
        }
        return status_of(101) == STATE_REGISTERED;
    };
    const auto provide = [&] {
        provision({.config = "REG_RETRY_TIMEOUT=10;"});
        put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0));
    };
    cut(
        provide, [&] { EXPECT_TRUE(is_led_and_registers()); }, is_led_and_registers);
}

}  // namespace
