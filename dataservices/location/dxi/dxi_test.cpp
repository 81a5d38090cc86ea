#include "dataservices/location/api/api.h"
#include "dataservices/location/dxi/testing_module.h"

namespace {

using namespace testing_location;

// What a callback got, with the buffer as it was then.
struct Seen {
    template <typename T>
    T at(std::size_t offset) const {
        T value;
        std::memcpy(&value, buffer.data() + offset, sizeof value);
        return value;
    }

    std::uint32_t first, second, third;
    std::string buffer;
};

struct Recorder : Module {
    Recorder() {
        on_call = [this] {
            const dxi::Words words = calls.back();
            const Callback which = called();
            if (pause_ms != 0) sleep_ms(std::exchange(pause_ms, 0));
            seen[which].push_back(
                {words[1], words[2], words[3], {memory->buffer, memory->buffer + 1024}});
        };
    }
    ~Recorder() { stop(); }
    void open() { ASSERT_EQ(init() + set_buffer(), 0); }
    std::uint32_t address() const { return dxi::to_word(memory->buffer); }
    std::int32_t add_geofences(std::uint32_t count) {
        auto* areas = reinterpret_cast<dxi_loc_fence_area*>(memory->buffer + 2048);
        auto* options = reinterpret_cast<dxi_loc_fence_options*>(memory->buffer + 3072);
        std::fill_n(areas, 3, dxi_loc_fence_area{32, 45.5, 9.25, 500});
        std::fill_n(options, 3, dxi_loc_fence_options{16, 3});
        return start(kDxiLocAddGeofences, count, options, areas);
    }

    std::map<Callback, std::vector<Seen>> seen;
    std::uint32_t pause_ms = 0;
};

void run_with(const std::function<void(Recorder&)>& body) {
    const testing_flash::Folder folder;
    ASSERT_TRUE(modem::start());
    testing_kernel::run([&] {
        start_for_modules();
        Recorder module;
        body(module);
    });
}

TEST(LocationRequests, InitChecksTheTableAndReusesIds) {
    run_with([](Recorder& module) {
        configure("LOCATION_ENABLED = 0\n");
        EXPECT_EQ(module.init(), 9);
        configure("");
        EXPECT_EQ(module.init(48), 0);
        EXPECT_EQ(module.client, 1u);
        EXPECT_EQ(module.init(16), 0);
        EXPECT_EQ(module.client, 2u);
        for (const auto& [size, answer] : {std::pair{12, 2}, {50, 1}, {52, 1}, {0, 2}})
            EXPECT_EQ(module.init(size), answer) << size;
        const std::uint32_t foreign[12] = {48};
        EXPECT_EQ(module.ask(kDxiLocInit, module.put(0u), foreign, module.memory->routine), 1);
        EXPECT_EQ(module.ask(kDxiLocInit, foreign, module.put(0u), module.memory->routine), 1);
        EXPECT_EQ(module.ask(kDxiLocInit, module.put(0u), module.put(std::array{16u, 4u, 4u, 4u}),
                             module.memory->routine),
                  1);

        module.set_buffer();
        EXPECT_EQ(module.track(), 2);
        EXPECT_EQ(module.add_geofences(1), 2);
        EXPECT_EQ(module.ask(kDxiLocDeinit, 1), 0);
        EXPECT_EQ(module.ask(kDxiLocDeinit, 1), 5);
        EXPECT_EQ(module.init(), 0);
        EXPECT_EQ(module.client, 1u);
        for (int i = 2; i < 32; ++i) EXPECT_EQ(module.init(), 0);
        EXPECT_EQ(module.init(), 1);
    });
}

TEST(LocationRequests, RefuseInTheirOrder) {
    run_with([](Recorder& module) {
        module.init();
        EXPECT_EQ(module.track(), 7);
        module.set_buffer();
        Recorder other;
        other.open();
        std::uint32_t firmware[12] = {};
        const std::uint32_t own = module.client, mine = dxi::to_word(module.memory->buffer),
                            alien = dxi::to_word(firmware);
        const struct {
            std::uint32_t id, a, b, c, d;
            int answer, while_disabled;
        } kCases[] = {
            {0x10002, own, 0, mine, 0, 3, 12},
            {0x10002, own, alien, mine, 0, 3, 3},
            {0x10002, own, mine, alien, 0, 3, 3},
            {0x10002, other.client, mine, mine, 0, 5, 12},
            {0x10004, own, 1, 0, 0, 3, 3},
            {0x10005, own, 0, mine, 0, 3, 3},
            {0x10009, own, 1, mine, 0, 3, 12},
            {0x10009, own, 0x10000000, mine, mine, 3, 3},
            {0x10009, own, 0, mine, mine, 1, 12},
            {0x1000A, own, 1, 0, 0, 3, 12},
            {0x1000A, own, 0x40000001, mine, 0, 3, 3},
            {0x1000E, own, 2, mine, 0, 3, 12},
            {0x1000E, own, 0x101, mine, 0, 0, 12},
            {0x10015, own, 0, mine, 0, 3, 3},
            {0x10010, own, alien, 4, 0, 3, 3},
            {0x10010, own, mine, 0xFFFFFF00, 0, 3, 3},
            {0x10010, own, mine, 0, 0, 3, 3},
            {0x10010, other.client, mine, 4, 0, 5, 5},
            {0x10001, other.client, 0, 0, 0, 5, 5},
            {0x1000B, 0, 0, 0, 0, 9, 9},
            {0x10017, 0, 0, 0, 0, 9, 9},
            {0x10018, 0, 0, 0, 0, 1, 1},
            {0x10030, 0, 0, 0, 0, 1, 1},
        };
        for (const auto& row : kCases)
            EXPECT_EQ(module.ask(row.id, row.a, row.b, row.c, row.d, mine), row.answer)
                << &row - kCases;
        auto* control =
            LocationControlAPI::createInstance({.response = [](LocationError, std::uint32_t) {}});
        control->disable(LocationTechnologyType::kGnss);
        for (const auto& row : kCases) {
            EXPECT_EQ(module.ask(row.id, row.a, row.b, row.c, row.d, mine), row.while_disabled)
                << &row - kCases;
        }
        control->destroy();

        other.track();
        EXPECT_EQ(module.ask(kDxiLocStopTracking, own, other.id), 0);
        sleep_ms(200);
        EXPECT_EQ(module.seen[Module::kResponse].back().first, 5u);
    });
}

TEST(LocationReports, WaitUntilTheModuleHasSeenTheOneBefore) {
    run_with([](Recorder& module) {
        module.open();
        ASSERT_EQ(module.track(), 0);
        sleep_ms(500);
        module.pause_ms = 2200;
        sleep_ms(3000);
        ASSERT_EQ(module.seen[Module::kTracking].size(), 4u);
        for (const Seen& fix : module.seen[Module::kTracking]) {
            EXPECT_EQ(std::tuple(fix.first, fix.at<int>(0), fix.at<double>(16), fix.at<double>(24)),
                      std::tuple(module.address(), 72, 45.5, 9.25));
        }
        ASSERT_EQ(module.seen[Module::kNmea].size(), 16u);
        int index = 0;
        for (const Seen& line : module.seen[Module::kNmea]) {
            const std::string text = line.buffer.substr(24, line.at<int>(20));
            EXPECT_TRUE(
                text.starts_with(std::array{"$GPGSA", "$GPVTG", "$GPRMC", "$GPGGA"}[index++ % 4]) &&
                text.ends_with("\r\n"))
                << text;
            EXPECT_EQ(line.at<std::uint32_t>(16), module.address() + 24);
        }

        ASSERT_EQ(module.add_geofences(1), 0);
        sleep_ms(1000);
        module.seen.clear();
        script("at 18 fix 46 9 300");
        module.pause_ms = 20'700;
        sleep_ms(21'300);
        EXPECT_EQ(module.seen[Module::kNmea].size() + module.seen[Module::kTracking].size(),
                  1u + 32);
        EXPECT_EQ(module.seen[Module::kBreach].size(), 1u) << "it is told only once";
    });
}

TEST(LocationReports, ComeAfterTheIdOfTheirRequest) {
    run_with([](Recorder& module) {
        module.open();
        module.track(1000);
        sleep_ms(200);
        // The modem need not be asked for a slower one.
        std::uint32_t* const session = module.put(0u);
        std::uint32_t known = 0;
        module.on_call = [&] {
            if (module.called() == Module::kResponse) known = *session;
        };
        module.ask(kDxiLocStartTracking, module.client,
                   module.put(dxi_loc_track_options{12, 5000, 0}), session);
        sleep_ms(200);
        EXPECT_NE(*session, 0u);
        EXPECT_EQ(known, *session);
    });
}

TEST(LocationReports, FitTheBufferOrAreDropped) {
    run_with([](Recorder& module) {
        module.init();
        module.ask(kDxiLocSetUserBuffer, module.client, module.address() + 2, 73);
        module.track(10'000);
        sleep_ms(500);
        EXPECT_EQ(module.seen[Module::kTracking].size(), 0u);
        module.ask(kDxiLocSetUserBuffer, module.client, module.address() + 2, 74);
        sleep_ms(10'000);
        EXPECT_EQ(module.seen[Module::kTracking].at(0).first, module.address() + 4);
        EXPECT_EQ(module.seen[Module::kNmea].size(), 0u);

        module.set_buffer(224);
        send_sentence(std::string(400, 'x'));
        sleep_ms(100);
        const Seen& cut = module.seen[Module::kNmea].at(0);
        EXPECT_EQ(cut.at<int>(20), 200);
        EXPECT_EQ(cut.buffer.substr(223, 2), std::string("x\0", 2));
    });
}

TEST(LocationReports, OfGeofencesCarryTheirIds) {
    run_with([](Recorder& module) {
        module.init();
        module.set_buffer(19);
        EXPECT_EQ(module.add_geofences(3), 1);
        module.ask(kDxiLocDeinit, module.client);
        module.init();
        module.set_buffer(20);
        EXPECT_EQ(module.add_geofences(3), 0);
        EXPECT_EQ(module.id, module.address() + 15);
        sleep_ms(200);
        const Seen answer = module.seen[Module::kCollective].back();
        EXPECT_EQ(std::tuple(answer.first, answer.second, answer.third),
                  std::tuple(3u, module.address(), module.address() + 3));
        EXPECT_EQ(answer.buffer.substr(0, 3), std::string(3, '\0'));
        EXPECT_EQ(answer.at<int>(15), answer.at<int>(3));
        EXPECT_EQ(answer.at<int>(20), 0);

        module.set_buffer(108);
        module.ask(kDxiLocRemoveGeofences, module.client, 2,
                   module.put(std::array{answer.at<int>(3), answer.at<int>(11)}));
        script("at 20 fix 46 9 300");
        sleep_ms(21'000);
        ASSERT_EQ(module.seen[Module::kBreach].size(), 1u);
        const Seen& breach = module.seen[Module::kBreach][0];
        EXPECT_EQ(std::tuple(breach.at<int>(0), breach.at<int>(4), breach.at<std::uint32_t>(8),
                             breach.at<double>(32), breach.at<int>(88), breach.at<int>(104)),
                  std::tuple(104, 1, module.address() + 104, 46.0, 1, answer.at<int>(7)));
    });
}

TEST(LocationReports, OfBatchesShotsAndMetaData) {
    run_with([](Recorder& module) {
        configure("SINGLESHOT_TIMEOUT=10000\n");
        module.open();
        module.start(kDxiLocStartBatching, module.put(dxi_loc_track_options{12, 1000, 0}));
        sleep_ms(7500);
        module.ask(kDxiLocGetBatchedLocations, module.client, module.id, 10);
        module.ask(kDxiLocStopBatching, module.client, module.id);
        module.start(kDxiLocGetBackoffTime);
        module.start(kDxiLocGetBestAvailablePosition);
        sleep_ms(500);
        const Seen& batch = module.seen[Module::kBatching].at(0);
        ASSERT_EQ(batch.first, 7u);
        for (int i = 1; i < 7; ++i)
            EXPECT_EQ(batch.at<std::int64_t>(72 * i + 8) - batch.at<std::int64_t>(72 * i - 64),
                      1000);
        EXPECT_EQ(module.seen[Module::kMetaData].at(0).at<int>(8), 65'535'000);

        const std::vector<Seen>& shots = module.seen[Module::kSingleShot];
        EXPECT_EQ(shots.at(0).at<int>(4) & 0x211, 0x211);
        script("fix none");
        module.start(kDxiLocGetBestAvailablePosition);
        module.start(kDxiLocGetSingleShotV2, module.put(dxi_loc_single_shot_options{}));
        sleep_ms(9900);
        ASSERT_EQ(shots.size(), 2u);
        EXPECT_EQ(shots[1].second, 13u);
        sleep_ms(400);
        EXPECT_EQ(shots.at(2).second, 10u);
    });
}

TEST(LocationClients, EndWithTheirModule) {
    run_with([](Recorder& module) {
        Recorder other;
        other.open();
        module.open();
        module.track();
        module.add_geofences(1);
        sleep_ms(500);
        module.pause_ms = 1500;
        sleep_ms(1000);
        module.stop();
        other.start(kDxiLocGetBackoffTime);
        sleep_ms(500);
        EXPECT_EQ(other.seen[Module::kMetaData].at(0).at<int>(8), 65'535'000)
            << "the engine has no session";
        other.init();
        EXPECT_EQ(other.client, module.client);
    });
}

}  // namespace
