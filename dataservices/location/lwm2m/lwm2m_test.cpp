#include "dataservices/location/lwm2m/lwm2m.h"

#include "dataservices/location/engine/testing.h"

namespace {

using namespace testing_location;

struct {
    kron_signal_t signal{};
    std::uint32_t state = 1;
    bool in_progress = false;
    std::string changed;
} client;

std::uint32_t signalled() {
    const std::uint32_t bits = kron_signal_get(&client.signal);
    kron_signal_clear(&client.signal, bits);
    return bits;
}

void run_client(const std::function<void()>& body) {
    run([&] {
        kron_signal_init(&client.signal);
        m2m_location_register({&client.signal, [] { return client.state; },
                               [](const char* path) { client.changed += path; },
                               &client.in_progress});
        configure("LOCATION_ENABLED=0\n");
        EXPECT_EQ(m2m_location_init(), 0);
        configure("SINGLESHOT_TIMEOUT=10000\n");
        ASSERT_EQ(m2m_location_init(), 1);
        ASSERT_EQ(m2m_location_init(), 1);
        body();
        m2m_location_deinit();
        EXPECT_EQ(m2m_location_tracking_session(), 0u);
        EXPECT_EQ(m2m_location_get_single_shot(), 0u);
    });
}

TEST(Lwm2mLocation, AnnouncesWhatHasChanged) {
    run_client([] {
        EXPECT_NE(m2m_location_start_tracking(0, 0), 0u);
        sleep_ms(500);
        EXPECT_EQ(std::exchange(client.changed, ""), "/6/0/0/6/0/1/6/0/2/6/0/3/6/0/5");
        script("fix 45.500009 9.26 120");
        sleep_ms(1000);
        EXPECT_EQ(std::exchange(client.changed, ""), "/6/0/1/6/0/5");

        loc_position_ind report{};
        report.latitude_present = report.longitude_present = report.heading_present =
            report.speed_accuracy_present = 1;
        report.heading = 90, report.speed_accuracy = 2;
        send(kLocPosition, report);
        sleep_ms(100);
        EXPECT_TRUE(std::exchange(client.changed, "").ends_with("/6/0/5/6/0/4"));
        dxi_loc_fix fix;
        float bearing = 0, speed_accuracy = 0;
        get_m2m_gps_data(&fix, &bearing, &speed_accuracy);
        EXPECT_EQ(std::pair(bearing, speed_accuracy), std::pair(90.0F, 2.0F));
        EXPECT_EQ(fix.altitude, 120) << "the last one known";
        EXPECT_NE(fix.timestamp, 0u);

        client.state = 4;
        sleep_ms(3000);
        EXPECT_EQ(client.changed, "");
    });
}

TEST(Lwm2mLocation, FallsBackToTheBestPositionAfterATimeOut) {
    run_client([] {
        const auto ask = [](std::uint32_t (*request)()) {
            client.in_progress = true;
            EXPECT_NE(request(), 0u);
            sleep_ms(11'000);
            EXPECT_FALSE(client.in_progress);
            return std::pair(signalled(), m2m_location_is_best_available_mode());
        };
        EXPECT_EQ(ask(m2m_location_get_single_shot), std::pair(0x2000000u, false));
        script("fix none");
        EXPECT_EQ(ask(m2m_location_get_single_shot), std::pair(4u, true));
        EXPECT_EQ(ask(m2m_location_get_best_available), std::pair(0x2000000u, false));
        dxi_loc_fix fix;
        get_m2m_gps_data(&fix, nullptr, nullptr);
        EXPECT_EQ(fix.latitude, 45.5);
    });
}

}  // namespace
