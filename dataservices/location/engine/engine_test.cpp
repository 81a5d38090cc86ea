#include "dataservices/location/engine/engine.h"

#include "dataservices/location/engine/convert.h"
#include "dataservices/location/engine/testing.h"

namespace {

using namespace geon_core;
using namespace testing_location;
using enum LocationError;

struct Adapter : GeonListener {
    bool reportPosition(const Location& position, const LocationExtended& more, LocationStatus,
                        std::uint32_t) override {
        positions.push_back(position);
        extended = more;
        return false;
    }
    bool reportGeofenceBreach(std::uint32_t, const Location& position, dxi_loc_breach_type type,
                              std::uint64_t) override {
        positions.push_back(position);
        events += "breach" + std::to_string(type) + " ";
        return false;
    }
    void handleEngineUpEvent() override { events += "up "; }
    void handleEngineDownEvent() override { events += "down "; }
    bool requestTime() override { return events += "time ", true; }
    bool reportOrbdServers(const ServerNames& servers) override {
        return events += servers.names[1], false;
    }
    bool requestOrbdData() override { return events += " data ", false; }
    bool reportOrbdConfigInfo(const OrbdConfigInfo& info) override { return config = info, true; }

    std::vector<Location> positions;
    LocationExtended extended{};
    OrbdConfigInfo config{};
    std::string events;
};

GeonApiV02& engine() { return LocDualContext::getContext("test")->engine(); }

void in_task(const std::function<void()>& body) {
    MsgTask& task = LocDualContext::getContext("test")->task();
    task.post("MsgTest", [&] { body(); });
    while (task.pending() != 0) sleep_ms(10);
}

void run_open(const std::function<void(Adapter&)>& body) {
    run([&] {
        Adapter adapter;
        in_task([&] { engine().addAdapter(adapter, kPositionEvents); });
        body(adapter);
        in_task([&] { engine().removeAdapter(adapter); });
    });
}

TEST(LocationEngine, TranslatesTheAdaptersMasks) {
    EXPECT_EQ(convertMask(0x180D, true), 0x1F05u);
    EXPECT_EQ(convertMask(0x180D, false), 0x1F00u);
    EXPECT_EQ(convertMask(0x42000, false), 0x200u);
    EXPECT_EQ(convertMask(0x80020, false), 0x10038u);
}

TEST(LocationEngine, ReportsOnlyWholePositions) {
    run_open([](Adapter& adapter) {
        loc_position_ind report{};
        report.latitude_present = report.ellipse_present = report.satellites_present = 1;
        report.ellipse = {3, 4, 0};
        for (const std::uint16_t number : {1, 32, 33, 65, 193, 235, 336, 337, 0}) {
            report.satellites[report.satellites_count++] = number;
        }
        send(kLocPosition, report);
        report.longitude_present = 1;
        for (report.status = 7; report.status != 0; --report.status) {
            if (report.status != 1 && report.status != 3) send(kLocPosition, report);
        }
        send(kLocPosition, report);
        sleep_ms(200);
        ASSERT_EQ(adapter.positions.size(), 1u);
        EXPECT_EQ(adapter.positions[0].flags, 0x11);
        EXPECT_EQ(adapter.positions[0].accuracy, 5);
        const UsedSatellites& used = adapter.extended.used;
        EXPECT_EQ(std::tuple(used.gps, used.glonass, used.qzss, used.beidou, used.galileo),
                  std::tuple(0x80000001ull, 1ull, 1ull, 1ull << 34, 1ull << 35));
    });
}

TEST(LocationEngine, ScalesABreachThatIsNotInDegrees) {
    run_open([](Adapter& adapter) {
        loc_breach_ind breach{};
        breach.kind = 3;
        breach.position_present = 1;
        breach.position = {200, 100, 6, 8};
        send(kLocBreach, breach);
        sleep_ms(100);
        EXPECT_EQ(adapter.events, "up breach4 ");
        EXPECT_DOUBLE_EQ(adapter.positions.at(0).longitude, 5.364418e-4);
        EXPECT_EQ(adapter.positions[0].accuracy, 10);
    });
}

TEST(LocationEngine, TellsALateAdapterAloneAndAllOfARestart) {
    run_open([](Adapter& first) {
        Adapter second;
        in_task([&] { engine().addAdapter(second, kAssistanceEvents); });
        send(kLocTimeWanted, loc_time_request_ind{});
        loc_assistance_request_ind wanted{};
        wanted.servers_present = 1, wanted.servers_count = 2, wanted.servers[1][0] = 'b';
        send(kLocAssistanceWanted, wanted);
        sleep_ms(100);
        script("down loc\nat 12 up loc");
        sleep_ms(20'000);
        EXPECT_EQ(first.events, "up time b data down up ");
        EXPECT_EQ(second.events, "up b data down up ");
        in_task([&] { engine().removeAdapter(second); });
    });
}

TEST(LocationEngine, LeavesNothingRunningWhenAnAnswerIsLost) {
    run_open([](Adapter& adapter) {
        in_task([&] {
            constexpr std::uint32_t kNoSessionMs = 65'535'000;
            LocationMetaData backoff;
            script("lose loc 34\nlose loc 71\nlose loc 61\nlose loc 55");
            EXPECT_EQ(engine().startTracking(2, {16, 1000, 0, 0}), kFailure);
            EXPECT_EQ(engine().startDistanceBasedTracking(7, {16, 1000, 100, 0}), kFailure);
            EXPECT_EQ(engine().getBackoffTime(&backoff), kSuccess);
            EXPECT_EQ(backoff.backoffMs, kNoSessionMs);
            engine().setBatchSize(8);
            EXPECT_EQ(engine().startBatching(8, {16, 1000, 0, 0}, {}), kFailure);

            std::uint32_t geofence = 0;
            EXPECT_EQ(engine().addGeofence(1, {.radius = 500}, {}, 3, &geofence), kSuccess);
            engine().removeGeofence(geofence);
        });
        adapter.positions.clear();
        sleep_ms(3000);
        EXPECT_EQ(adapter.positions.size(), 0u);
    });
}

TEST(LocationEngine, EndsWhatTheModemHasRefusedToEnd) {
    run_open([](Adapter&) {
        const auto ask = [] {
            LocationMetaData data;
            in_task([&] { EXPECT_EQ(engine().getBackoffTime(&data), kSuccess); });
            constexpr std::uint32_t kNoSessionMs = 65'535'000;
            return std::pair(data.backoffMs != kNoSessionMs,
                             (data.flags & LocationMetaData::kGeofenceDistance) != 0);
        };
        in_task([] {
            std::uint32_t geofence = 0;
            EXPECT_EQ(engine().startTracking(2, {16, 1000, 0, 0}), kSuccess);
            EXPECT_EQ(engine().startDistanceBasedTracking(7, {16, 1000, 100, 0}), kSuccess);
            EXPECT_EQ(engine().addGeofence(1, {.radius = 500}, {}, 3, &geofence), kSuccess);
            script("fail loc 35 23\nfail loc 74 23\nlose loc 55\nlate loc 54 1200");
            engine().stopSession();
            engine().stopDistanceBasedTracking(7);
            engine().removeGeofence(geofence);
            EXPECT_EQ(engine().addGeofence(2, {.radius = 500}, {}, 3, &geofence), kFailure);
        });
        EXPECT_EQ(ask(), std::pair(true, true));
        sleep_ms(20'000);
        EXPECT_EQ(ask(), std::pair(false, false));
    });
}

TEST(LocationEngine, InjectsWhatHelpsIt) {
    run_open([](Adapter& adapter) {
        in_task([&] {
            const std::vector<std::uint8_t> data(2049);
            engine().requestOrbdConfigInfo(1, 7);
            EXPECT_EQ(std::tuple(adapter.config.status, adapter.config.source),
                      std::tuple(OrbdConfigInfo::kNoData, 7u));
            EXPECT_EQ(engine().injectOrbdData({}), GeonResult::kInvalid);
            script("fail loc 78 48");
            EXPECT_EQ(engine().injectOrbdData(data), GeonResult::kFailure);
            EXPECT_EQ(engine().injectOrbdData(data), GeonResult::kSuccess);
            engine().requestOrbdConfigInfo(1, 0);
            EXPECT_EQ(adapter.config.mask, OrbdConfigInfo::kAge)
                << "the engine has seen the last part";

            EXPECT_EQ(engine().injectGeonPcid(0), GeonResult::kInvalid);
            EXPECT_EQ(engine().injectGeonPcid(1ull << 32), GeonResult::kSuccess);
            EXPECT_EQ(engine().setOrbdVersionCheck(4), GeonResult::kInvalid);
            EXPECT_EQ(engine().injectTime(1'700'000'000'000, 0, 4), GeonResult::kSuccess);
            EXPECT_EQ(engine().injectPosition(45, 9, 10), GeonResult::kSuccess);
            EXPECT_EQ(engine().disableTerraWwan(), kSuccess);
            loc_terrestrial_result_req result{};
            result.cells_present = result.cells_count = 1, result.cells[0].latitude = 91;
            EXPECT_EQ(engine().injectTerraWwanResult(result), GeonResult::kInvalid);
            LocationMetaData backoff;
            EXPECT_EQ(engine().getBackoffTime(&backoff), kSuccess);
            EXPECT_EQ(backoff.backoffMs, 65'535'000u);
            EXPECT_FALSE(engine().isFeatureSupported(800));
        });
    });
}

TEST(LocationClient, TranslatesRefusalsAndLetsEightWait) {
    run([] {
        LocClient client;
        const loc_transaction_req request{1};
        EXPECT_EQ(client.sendRequest(kLocGetBackoff, &request), LocClientStatus::kInvalidHandle);
        EXPECT_EQ(client.open(0, kPcxAnyInstance, {}, nullptr), LocClientStatus::kInvalidParameter);
        // Without a response callback no outcome arrives.
        ASSERT_EQ(
            client.open(0, kPcxAnyInstance, {.event = [](auto&, auto, auto, auto) {}}, nullptr),
            LocClientStatus::kSuccess);
        EXPECT_EQ(int(client.sendRequest(36, &request)), 3);
        const std::pair<const char*, int> kFaults[] = {
            {"fail loc 97 1", 3},  {"fail loc 97 48", 3},  {"fail loc 97 23", 4},
            {"fail loc 97 94", 2}, {"fail loc 97 52", 11}, {"lose loc 97", 5}};
        for (const auto& [step, status] : kFaults) {
            script(step);
            EXPECT_EQ(int(client.sendRequest(kLocGetBackoff, &request)), status) << step;
        }
        std::vector<int> results;
        for (int i = 0; i < 9; ++i) {
            testing_kernel::spawn("asks", 90, [&] {
                loc_backoff_ind outcome;
                results.push_back(
                    int(loc_sync_send_req(client, kLocGetBackoff, &request, 1000, &outcome)));
            });
        }
        sleep_ms(3000);
        EXPECT_EQ(results, (std::vector{-6, 6, 6, 6, 6, 6, 6, 6, 6}));
    });
}

}  // namespace
