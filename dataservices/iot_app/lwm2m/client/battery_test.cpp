// Without a backup battery the chip's clock begins anew with each power-on.
#include <gtest/gtest.h>

#include "core/services/time/time.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "platform/bytes/bytes.h"
#include "platform/testing/host.h"

namespace {

using namespace testing_client;

// Has a module live several lives on one folder of flash, each with a clock that the test sets,
// and checks what outlasts the power-off in between. A life begins with the clock's file, written
// before the start; then the hooks here lead the time service's items to the flash, and the body
// runs beside the client. The hook for reading takes a file of another size for a failure. The
// lives of a test have to share the folder and keep their order, since each finds what the last
// one has stored.
void keep_time_items() {
    time_outlet.get_file = [](const char* path, void* data, std::uint32_t size) {
        return efs_get(path, data, size) == int(size) ? 0 : -1;
    };
    time_outlet.put_file = [](const char* path, const void* data, std::uint32_t size) {
        return efs_put(path, data, size, kEfsCreate | kEfsDirectories, 0644);
    };
    time_outlet.items_wait = time_write_items;
}

// A life whose clock begins there.
int power_on(const testing_flash::Folder& folder, std::uint32_t clock_s,
             const std::function<void()>& body) {
    constexpr std::uint32_t kStandIn = 1'388'102'400;  // where its clock begins
    // Both numbers are unsigned, so an early clock gives a wrapped offset: for 0 it is 4294967296
    // - 1388102400 = 2906864896, and for 3600 it is 3600 more.
    testing_host::write_file(folder.path() + "/rtc", "running 1\noffset " +
                                                         std::to_string(clock_s - kStandIn) +
                                                         "\nstood 0\nadjust 0\narmed 0\nalarm 0\n");
    return folder.start([&] {
        keep_time_items();
        live([&] {
            body();
            std::quick_exit(testing::Test::HasFailure());  // as at a power-off
        });
    });
}

TEST(Battery, WithoutItAServerHearsOfTheClientAndItsValuesAfterEachPowerOn) {
    const testing_flash::Folder folder;
    Manager server;
    const auto life = [&](std::uint32_t clock_s, const std::function<void()>& body) {
        return power_on(folder, clock_s, [&] {
            script("net none");
            start({.config = "ACK_TIMEOUT=90000;", .uri = server.uri(), .lifetime = 604'800});
            sleep_s(20);
            body();
        });
    };
    EXPECT_EQ(folder.kPoweredOff, life(0, [&] {
                  script("net home");
                  EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
                  EXPECT_EQ(server.ask("put /1/0/1?pmin=10&pmax=604800"), "2.04");
                  EXPECT_EQ(server.ask("observe /1/0/1"), "2.05 #1 604800");
              }));
    EXPECT_EQ(folder.kPoweredOff, life(0, [] { sleep_s(60); })) << "a day without the network";
    // A restart is no new beginning, but nobody has heard of the client yet.
    EXPECT_EQ(folder.kPoweredOff, life(3600, [&] {
                  script("net home");
                  EXPECT_EQ(server.next(60), "POST /rd/5a");
                  // The observation has outlasted two power-offs: its number goes on from #1, and
                  // the value comes without a new request.
                  EXPECT_EQ(server.next(60), "2.05 #2 604800");
                  EXPECT_EQ(server.next(300), "");
              }));
}

// Else it would sleep on, without a look for the network.
TEST(Battery, WithoutItTheNextTurnHasComeWithThePower) {
    const testing_flash::Folder folder;
    const auto vote = [] {
        std::uint8_t bytes[8];
        ByteWriter(bytes).le32(lwm2m_gettime());
        ByteWriter(std::span(bytes).subspan(4)).le32(lwm2m_gettime() + 1'000'000);
        efs_put("/datatx/lwm2m/next_turn", bytes, sizeof bytes, kEfsCreate | kEfsDirectories, 0644);
    };
    const auto must_wait = [] { return lwm2m_client::read_next_turn() != 0; };
    EXPECT_EQ(folder.kPoweredOff, power_on(folder, 0, vote));
    EXPECT_EQ(folder.kPoweredOff, power_on(folder, 3600, [&] { EXPECT_TRUE(must_wait()); }));
    // The second life's hour lies well within the 1,000,000 s of the vote, so the turn still
    // stands there. Here the clock is back at 0, and the stored turn must not count, although that
    // clock has not reached it.
    EXPECT_EQ(folder.kPoweredOff, power_on(folder, 0, [&] { EXPECT_FALSE(must_wait()); }));
}

}  // namespace
