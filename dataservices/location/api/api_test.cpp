// The adapters, as their clients see them.
#include "dataservices/location/api/api.h"

#include <map>
#include <memory>
#include <random>

#include "core/memory/heap.h"
#include "dataservices/location/adapters/adapters.h"
#include "dataservices/location/api/loc_cfg.h"
#include "dataservices/location/engine/testing.h"

namespace {

using namespace testing_location;
using Numbers = std::vector<int>;

// A client that keeps what its callbacks bring. The callbacks are captureless lambdas, so `all()`
// leads them from the API instance to the object that owns the numbers.
struct Client {
    LocationAPI* api;
    Numbers responses, shots, breaches, batches, data;
    int positions = 0;
    std::uint32_t backoff_ms = 0;
    std::string sentences;

    // Looks up with `operator[]`, so an instance that was not entered would give a null pointer to
    // dereference. The constructor enters each one before an operation can be posted on it.
    static Client& of(LocationAPI* to) { return *all()[to]; }
    static std::map<LocationAPI*, Client*>& all() {
        static std::map<LocationAPI*, Client*> clients;
        return clients;
    }
    // `responses` gets one number for each outcome, whether single or collective, in order of
    // arrival: 0 is success, and 5 comes for an id that the client does not have.
    static constexpr LocationCallbacks kCallbacks{
        .capabilities = [](LocationAPI*, std::uint32_t) {},
        .response = [](LocationAPI* to, LocationError error,
                       std::uint32_t) { of(to).responses.push_back(int(error)); },
        .collectiveResponse =
            [](LocationAPI* to, auto errors, auto) {
                for (const LocationError error : errors) of(to).responses.push_back(int(error));
            },
        .tracking = [](LocationAPI* to, const Location&) { ++of(to).positions; },
        .batching = [](LocationAPI* to, auto batch) { of(to).batches.push_back(batch.size()); },
        .geofenceBreach =
            [](LocationAPI* to, const dxi_loc_breach& breach) {
                of(to).breaches.push_back(breach.ids[0]);
            },
        .singleShot =
            [](LocationAPI* to, const Location& position, LocationError error) {
                // Each shot adds two numbers, the error and the flag bit 0x200. Two shots thus
                // make four entries, and {9, 0} is one shot that ran out of time.
                of(to).shots.insert(of(to).shots.end(), {int(error), position.flags & 0x200});
            },
        .gnssData =
            [](LocationAPI* to, const dxi_loc_gnss_data& data) {
                of(to).data.assign(data.words, data.words + 7);
            },
        .metaData = [](LocationAPI* to,
                       const LocationMetaData& data) { of(to).backoff_ms = data.backoffMs; },
        .nmea =
            [](LocationAPI* to, const dxi_loc_nmea& line) {
                // Skips the dollar sign and the two letters of the talker and keeps the sentence
                // type, so that $GPGGA would add "GGA ".
                of(to).sentences += std::string(line.text + 3, 3) + " ";
            },
    };

    explicit Client(const LocationCallbacks& callbacks = kCallbacks)
        : api(LocationAPI::createInstance(callbacks)) {
        // Entries are not erased. A later client at the same address overwrites the old one, which
        // works because the destructor has let the old client's reports run out first.
        all()[api] = this;
    }
    // The wait is needed because reports on their way still look up this object in `all()`.
    // Without it they would write into members that are gone.
    ~Client() {
        api->destroy();
        while (LocationAPI::pendingMessages() != 0) sleep_ms(10);  // reports still come
    }

    std::uint32_t track(std::uint32_t interval, std::uint32_t distance = 0) {
        return api->startTracking({16, interval, distance, 0});
    }
    // All fences lie at the same spot with a radius of 500 m, so one `fix` line moves the device
    // out of all of them, or back in.
    std::uint32_t fence() {
        const GeofenceOption option{.breach_mask = 3};
        const GeofenceInfo area{.latitude = 45.5, .longitude = 9.25, .radius = 500};
        return api->addGeofences(1, &option, &area)[0];
    }
    // Counts the positions of a window that opens half a second from now. Sessions begun just
    // before then report near the middle between two edges of the window, so 10 seconds at an
    // interval of 1000 give 10 and not 9 or 11. Whatever was counted earlier is lost.
    int positions_in(std::uint32_t seconds) {
        sleep_ms(500);
        positions = 0;
        sleep_ms(seconds * 1000);
        return positions;
    }
    // Gives the outcomes half a second to arrive, then hands them over and leaves the list empty,
    // so each call sees only what came since the last one.
    Numbers answers() { return sleep_ms(500), std::exchange(responses, {}); }
};

// The first position takes the count to 1 and `exchange` sets it back. The second must come within
// 500 ms of the change, long before either interval has passed.
TEST(Tracking, OtherOptionsBringAPositionAtOnce) {
    run([] {
        Client client;
        const std::uint32_t session = client.track(60'000);
        sleep_ms(1000);
        EXPECT_EQ(std::exchange(client.positions, 0), 1);
        client.api->updateTrackingOptions(session, {16, 50'000, 0, 0});
        sleep_ms(500);
        EXPECT_EQ(client.positions, 1);
    });
}

TEST(Tracking, RunsAtTheShortestInterval) {
    run([] {
        Client client, other;
        const std::uint32_t slow = client.track(5000), fast = client.track(1000);
        // 10 and not 12: a client with two sessions gets a position once, not once for each
        // session.
        EXPECT_EQ(client.positions_in(10), 10);
        // An id counts only for the client that got it. The 5 shows the refusal, and the session
        // of `client` goes on.
        other.api->stopTracking(fast);
        EXPECT_EQ(other.answers(), Numbers{5});
        const std::uint32_t others = other.track(5000);
        EXPECT_EQ(other.positions_in(10), 2) << "each at its own interval";
        other.api->stopTracking(others);
        EXPECT_EQ(other.answers(), (Numbers{0, 0}));
        // Set to zero after the stop, so that the last check of this case proves that nothing more
        // came to `other` while `client` went on.
        other.positions = 0;
        client.api->stopTracking(fast);
        // With the fast session gone, the interval of 5000 is what remains: 10 / 5 = 2.
        EXPECT_EQ(client.positions_in(10), 2);
        client.api->updateTrackingOptions(slow, {16, 2000, 0, 0});
        EXPECT_EQ(client.positions_in(10), 5);
        // Makes the next request 34 fail. The update then answers 1, and the 5 positions in 10
        // seconds show that the interval is still 2000.
        script("fail loc 34 23");
        client.api->updateTrackingOptions(slow, {16, 1000, 0, 0});
        EXPECT_EQ(client.positions_in(10), 5) << "the old options stay";
        client.api->updateTrackingOptions(slow, {16, 1000, 100, 0});
        EXPECT_EQ(client.positions_in(10), 0) << "it does not move";
        client.api->updateTrackingOptions(slow, {16, 1000, 0, 0});
        EXPECT_EQ(client.positions_in(10), 10);
        // Empty options are refused with 3, and the session stays, so the stop after them still
        // answers 0.
        client.api->updateTrackingOptions(slow, {});
        client.api->stopTracking(slow);
        EXPECT_EQ(client.positions_in(10), 0);
        // One outcome for each call, in order: two starts, the stop, the change to 2000, the
        // failed one (1), two more changes, the empty options (3) and the last stop.
        EXPECT_EQ(client.answers(), (Numbers{0, 0, 0, 0, 1, 0, 0, 3, 0}));
        EXPECT_EQ(other.positions, 0);
    });
}

TEST(Tracking, LeavesOutWhatOthersGetByDistanceOrInABatch) {
    run([] {
        Client moved, slow, fast, batched;
        moved.track(1000, 100);
        slow.track(20'000);
        // This session makes positions come each second for a batch, which must not reach `moved`
        // or `slow` as tracking.
        batched.api->startBatching({16, 1000, 0, 0});
        sleep_ms(500);
        moved.positions = 0;
        for (int i = 0; i < 40; ++i) {
            // The division is of integers, so the latitude goes 46, 47, 48, 49 and changes once in
            // ten seconds. Each step is some 111 km, far beyond the 100 m that `moved` asks for: 4
            // reports.
            script("fix " + std::to_string(46 + i / 10) + " 9 300");
            // Joins halfway, so 20 of the 40 seconds are left for it. Its reports each second must
            // not spill over to the others.
            if (i == 20) fast.track(1000);
            sleep_ms(1000);
        }
        EXPECT_EQ(moved.positions, 4);
        EXPECT_NEAR(slow.positions, 3, 1);
        EXPECT_NEAR(fast.positions, 20, 1);
    });
}

TEST(Tracking, DistanceAloneReportsEachMoveAlsoBeyondSession255) {
    run([] {
        Client client;
        // Each request takes an id, so the session that follows has one that no longer fits in a
        // byte.
        for (int i = 0; i < 255; ++i) client.api->getBackoffTime();
        client.track(1000, 100);
        // The move comes 20 seconds from here. Up to second 19 there is just the position that the
        // start brought.
        script("at 20 fix 46 9 300");
        sleep_ms(19'000);
        EXPECT_EQ(client.positions, 1);
        // A timed session comes and goes beside the one by distance. The window then runs from
        // 19.5 to 24.5 seconds, so its single position is the move at 20; more would mean that the
        // timed reports had stayed on.
        client.api->stopTracking(client.track(1000));
        EXPECT_EQ(client.positions_in(5), 1);
    });
}

TEST(Tracking, AFailedReportWritesTheEmptySetAndAnIntermediateOneOnlySentences) {
    run([] {
        Client client;
        script("fix none");
        client.track(10'000);
        sleep_ms(5000);
        EXPECT_EQ(std::exchange(client.sentences, ""), "GSA GSA GSA VTG RMC GGA ");
        // A report with status 1 and a position of 0, 0. It adds a shorter set of sentences, and
        // the count of positions stays at 0.
        loc_position_ind report{};
        report.status = report.latitude_present = report.longitude_present = 1;
        send(kLocPosition, report);
        sleep_ms(100);
        EXPECT_EQ(client.sentences, "GSA VTG RMC GGA ");
        EXPECT_EQ(client.positions, 0);
    });
}

TEST(Tracking, GnssDataComesFromAWholeStatusSentence) {
    run([] {
        Client client;
        const std::uint32_t id = client.api->startGnssData();
        EXPECT_EQ(client.positions_in(3), 0);
        std::string fields = "$PKZR1";
        // Field 5 is no number, which does not keep the sentence from being accepted further down.
        for (int i = 1; i <= 29; ++i) fields += i == 5 ? ",x" : "," + std::to_string(i);
        // What follows the star does not count as a field. This sentence has only 29, so no data
        // comes from it.
        send_sentence(fields + "*00,1");
        sleep_ms(100);
        EXPECT_EQ(client.data, Numbers{});
        send_sentence(fields + ",-30*00");
        sleep_ms(100);
        // Field 30 makes it whole. Fields 27, 28 and 29 arrive in words 1, 3 and 5, and the
        // negative field 30 in word 6 with its sign.
        EXPECT_EQ(client.data, (Numbers{0, 27, 0, 28, 0, 29, -30}));
        // The data session keeps to itself in both directions: `client` gets no positions though
        // `other` makes them come, and `other` gets no data.
        Client other;
        other.track(1000);
        EXPECT_EQ(client.positions_in(3), 0);
        EXPECT_GE(other.positions, 3);
        send_sentence(fields + ",-31*00");
        sleep_ms(100);
        EXPECT_EQ(client.data, (Numbers{0, 27, 0, 28, 0, 29, -31}));
        EXPECT_EQ(other.data, Numbers{});
        client.api->stopGnssData(id);
        client.track(1000);
        EXPECT_EQ(client.positions_in(3), 3);
    });
}

TEST(SingleShots, TakeTheSessionFromTrackingAndGiveItBack) {
    run([] {
        configure("SINGLESHOT_TIMEOUT=10000\n");
        Client client;
        client.track(1000);
        client.api->getSingleShot(0);
        client.api->getSingleShot(1);
        EXPECT_EQ(client.positions_in(5), 5);
        // The two shots may end in either order. Sorting mixes their pairs, but 0x200 is the
        // largest number and goes last, so the result shows that both succeeded and that one had
        // the bit.
        std::ranges::sort(client.shots);
        EXPECT_EQ(std::exchange(client.shots, {}), (Numbers{0, 0, 0, 0x200}));

        script("fix none");
        // Only drops the outcomes of the three starts above, so that the next check begins with
        // the new shots.
        client.answers();
        const std::uint32_t first = client.api->getSingleShot(0),
                            second = client.api->getSingleShot(0);
        client.api->cancelSingleShot(first);
        client.api->cancelSingleShot(first);
        // The id is that of a shot and not of a tracking session. The second cancel and this call
        // add a single 5 between them, and the shot goes on to its timeout.
        client.api->updateTrackingOptions(second, {});
        EXPECT_EQ(client.answers(), (Numbers{0, 0, 0, 5}));
        // With the half second in `answers` this is 9.5 seconds after the start, just short of the
        // 10 that are set. One second later the remaining shot ends with 9; the cancelled one
        // brings nothing.
        sleep_ms(9000);
        EXPECT_EQ(client.shots, Numbers{});
        sleep_ms(1000);
        EXPECT_EQ(client.shots, (Numbers{9, 0}));
        script("fix 1 2 3");
        EXPECT_EQ(client.positions_in(5), 5);
    });
}

TEST(SingleShots, OfLowPowerWaitForAGoodEnoughPosition) {
    run([] {
        configure("NO_ZPP_BEFORE_WWAN=1\nSINGLESHOT_TIMEOUT=7000\n");
        Client client;
        client.api->getSingleShot(1);
        sleep_ms(500);
        EXPECT_EQ(std::exchange(client.shots, {}), (Numbers{0, 0x200})) << "better than the cells'";
        script("fix none\nat 3 fix 1 2 3");
        client.api->getSingleShot(1);
        // After 9 seconds there is still nothing, neither the position that could be had from
        // second 3 on nor a timeout, though 7 seconds are set. By second 11 the shot ends with a
        // position.
        sleep_ms(9000);
        EXPECT_EQ(client.shots, Numbers{});
        sleep_ms(2000);
        EXPECT_EQ(client.shots, (Numbers{0, 0x200}));
    });
}

TEST(Batching, GoesOnUntilItsLastSessionStops) {
    run([] {
        configure("BATCH_SIZE=8\n");
        Client client, other;
        const std::uint32_t id = client.api->startBatching({16, 1000, 0, 0});
        const std::uint32_t slow = other.api->startBatching({16, 60'000, 0, 0});
        // One position a second makes 11 in this time: 8 fill a batch and go to both clients, and
        // 3 are left. Stopping the slow session must not end the batching, or the read below would
        // not find them.
        sleep_ms(11'500);
        other.api->stopBatching(slow);
        // The largest count asks for all that there is, which is 3 here.
        client.api->getBatchedLocations(id, 0xFFFFFFFF);
        sleep_ms(200);
        EXPECT_EQ(std::exchange(client.batches, {}), (Numbers{8, 3}));
        EXPECT_EQ(other.batches, Numbers{8});

        // Its own outcome comes late; before it, one with more than was asked for.
        loc_read_batch_ind five{};
        five.positions_present = 1, five.positions_count = 5;
        script("late loc 63 500");
        client.api->getBatchedLocations(id, 2);
        // Five positions come while a read for two is open. `at(0)` demands that a batch arrived,
        // and the limit that it was cut to the count asked for.
        send(kLocReadBatch, five);
        sleep_ms(1000);
        EXPECT_LE(client.batches.at(0), 2);
        client.api->stopBatching(id);
        client.api->getBatchedLocations(id, 1);
        // The start, two reads and the stop answer 0. The read after the stop answers 5, as its
        // session no longer exists.
        EXPECT_EQ(client.answers(), (Numbers{0, 0, 0, 0, 5}));
    });
}

TEST(Batching, GoesOnAfterAReadThatWasRefusedOrLost) {
    run([] {
        configure("BATCH_SIZE=8\n");
        Client client;
        script("fail loc 63 23");
        client.api->startBatching({16, 1000, 0, 0});
        // Batches are full at 8 and 16 seconds, and the next would be at 24. Two whole batches in
        // 23 seconds mean that the refused read cost no positions.
        sleep_ms(23'000);
        EXPECT_EQ(std::exchange(client.batches, {}), (Numbers{8, 8}));
        // Now the read gets no outcome at all. That batch may be missing, so only the later ones
        // are checked: there are at least two, and the last is full.
        script("lose loc 63");
        sleep_ms(30'000);
        EXPECT_GE(client.batches.size(), 2u);
        EXPECT_EQ(client.batches.back(), 8);
    });
}

TEST(Batching, HandsOnWhatTheEngineTellsLate) {
    run([] {
        configure("BATCH_SIZE=8\n");
        Client client;
        script("late loc 63 1500");
        const std::uint32_t id = client.api->startBatching({16, 1000, 0, 0});
        sleep_ms(12'500);
        client.api->getBatchedLocations(id, 0xFFFFFFFF);
        sleep_ms(200);
        // The sizes add up to 12, one position for each full second of the 12.5: late outcomes
        // change how the positions are divided but lose none.
        EXPECT_EQ(client.batches, (Numbers{1, 1, 1, 1, 1, 7}));
    });
}

TEST(Geofences, ReachAClientThatHasNothingElseOnce) {
    run([] {
        const LocationCallbacks& all = Client::kCallbacks;
        // Has the three callbacks that `createInstance` demands and the one for breaches. All
        // others are null, so a report of another kind must not be sent to it.
        Client client({.capabilities = all.capabilities,
                       .response = all.response,
                       .collectiveResponse = all.collectiveResponse,
                       .geofenceBreach = all.geofenceBreach});
        const std::uint32_t kept = client.fence(), removed = client.fence();
        // The same id twice in one call: the first removes the fence and answers 0, the second
        // finds nothing and answers 5.
        client.api->removeGeofences(std::array{removed, removed});
        EXPECT_EQ(client.answers(), (Numbers{0, 0, 0, 5}));
        script("fix 46 9 300");
        sleep_ms(100);
        EXPECT_EQ(client.breaches, Numbers{int(kept)});
        // From here positions also come for another client. The way back into the fence must still
        // be told once and not a second time through them.
        Client tracker;
        script("at 1 fix 45.5 9.25 0");
        sleep_ms(2000);
        EXPECT_EQ(client.breaches, (Numbers{int(kept), int(kept)}));
    });
}

TEST(EngineRestart, KeepsAllAndHoldsWhatBeginsMeanwhile) {
    run([] {
        Client client;
        const std::uint32_t timed = client.track(1000),
                            batch = client.api->startBatching({16, 4000, 0, 0});
        const std::uint32_t moved = client.track(1000, 100), before = client.fence();
        // Drops the four outcomes of the starts, so that the seven counted at the end belong to
        // calls made after the engine went down.
        client.answers();
        script("down loc");
        sleep_ms(500);
        const std::uint32_t meanwhile = client.fence();
        // Begins and ends while the engine is down. Nothing of it may be left when the engine
        // returns, and both outcomes wait until then.
        client.api->stopTracking(client.track(1000, 5));
        { Client().track(1000); }
        EXPECT_EQ(client.positions_in(12), 0);
        // Calls made while the engine is down are held and not refused, so there is no outcome
        // yet, not even an error.
        EXPECT_EQ(client.answers(), Numbers{});
        script("up loc");
        sleep_ms(10'000);
        client.api->getBatchedLocations(batch, 1);
        client.api->stopBatching(batch);
        EXPECT_EQ(client.positions_in(5), 5);
        client.api->stopTracking(timed);
        script("at 2 fix 46 9 300");
        // Only the session by distance is left, and it reports the one move at second 2. So it too
        // has outlived the restart.
        EXPECT_EQ(client.positions_in(5), 1);
        client.api->stopTracking(moved);
        // The fence, the short session's start and stop, the read, and the stops of the batch,
        // `timed` and `moved`: seven calls, all with success.
        EXPECT_EQ(client.answers(), Numbers(7, 0));
        EXPECT_EQ(client.batches, Numbers{1});
        EXPECT_EQ(client.breaches, (Numbers{int(before), int(meanwhile)}));
    });
}

TEST(EngineRestart, AsksAgainForWhatIsRefusedOrAnsweredLate) {
    run([] {
        Client client;
        client.track(1000);
        client.track(1000, 100);
        client.fence();
        // Each mishap is set for the requests 34, 54 and 71 before the engine comes back, so it
        // strikes while sessions and fences are being set up again.
        for (const std::string mishap : {"fail loc % 23", "late loc % 1200"}) {
            client.answers();
            std::string steps = "down loc\n";
            for (const char* request : {"34", "54", "71"})
                steps += std::string(mishap).replace(mishap.find('%'), 1, request) + "\n";
            script(steps + "at 1 up loc");
            sleep_ms(60'000);
            EXPECT_EQ(client.positions_in(10), 10) << mishap;
            client.positions = 0;
            script("fix 46 9 300");
            sleep_ms(2000);
            // Two seconds of the timed session give 2, and the move gives 1 more for the session
            // by distance.
            EXPECT_EQ(client.positions, 3) << mishap << ": one by the distance";
            EXPECT_EQ(std::exchange(client.breaches, {}).size(), 1u) << mishap;
            // Back into the fence for the next mishap. The breach that this causes is dropped, or
            // it would be counted there.
            script("fix 45.5 9.25 120");
            sleep_ms(2000);
            client.breaches = {};
        }
    });
}

TEST(EngineRestart, EndsASingleShotInTimeWithoutTheEngine) {
    run([] {
        configure("SINGLESHOT_TIMEOUT=10000\n");
        Client client;
        script("down loc");
        sleep_ms(500);
        client.api->getSingleShot(0);
        client.api->getSingleShot(1);
        sleep_ms(16'000);
        // Both shots end with 9 although no engine was there to tell the timeout.
        EXPECT_EQ(std::exchange(client.shots, {}), (Numbers{9, 0, 9, 0}));
        client.api->getSingleShot(0);
        // The engine returns one second into the shot, which then still succeeds before its 10
        // seconds are over.
        script("at 1 up loc");
        sleep_ms(9000);
        EXPECT_EQ(client.shots, (Numbers{0, 0}));
    });
}

// Users start, change and stop at random. Then the modem refuses something, answers late or not at
// all, or restarts. Half a minute later each user has what it wants.
TEST(Receiver, ServesEachUserWhateverTheOthersDo) {
    // What a user should have at the moment. An id of 0 means that it has none of that kind, the
    // same value by which the API says that nothing was posted.
    struct User {
        std::uint32_t tracking = 0, interval_s = 0, data = 0, batch = 0, fence = 0;
        bool wants_shot = false;
        Client client;
    };
    run([] {
        configure("SINGLESHOT_TIMEOUT=10000\n");
        // The seed fixes the whole sequence of choices, so a run that failed can be repeated with
        // the same number.
        const char* given = std::getenv("LOCATION_TEST_SEED");
        std::mt19937 random(given != nullptr ? std::atoi(given) : 1);
        const auto below = [&](unsigned limit) { return static_cast<unsigned>(random() % limit); };
        std::string status = "$PKZR1";
        for (int i = 1; i <= 30; ++i) status += "," + std::to_string(i);

        std::unique_ptr<User> users[4];
        for (int round = 0; round < 20; ++round) {
            for (auto& user : users) {
                if (user == nullptr) user = std::make_unique<User>();
                LocationAPI& api = *user->client.api;
                const unsigned interval_s = 1 + below(3);
                const LocationOptions options{16, interval_s * 1000, 0, 0};
                // A user without tracking starts it in half of the rounds; one that has it changes
                // the interval in half of them. `interval_s` follows both, as the check below
                // counts by it.
                if (below(2) && user->tracking == 0) {
                    user->tracking = api.startTracking(options);
                    user->interval_s = interval_s;
                } else if (below(2) && user->tracking != 0) {
                    api.updateTrackingOptions(user->tracking, options);
                    user->interval_s = interval_s;
                }
                if (below(2) && user->data == 0) user->data = api.startGnssData();
                if (below(2) && user->batch == 0) user->batch = api.startBatching(options);
                if (below(2) && user->fence == 0) user->fence = user->client.fence();
                if ((user->wants_shot = below(4) == 0)) api.getSingleShot(below(2));
            }
            sleep_ms(10'000);
            // The last round's mishap may have waited for one of these.
            for (auto& user : users) {
                const Numbers answers = user->client.answers();
                // After an answer other than 0 the ids kept here may stand for nothing. The user
                // is dropped with its client, and the next round makes a new one.
                if (std::ranges::count(answers, 0) != std::ssize(answers)) user.reset();
            }

            const char* const requests[] = {"33", "34", "35", "54", "55", "61", "65", "71"};
            const std::string request = requests[below(std::size(requests))];
            const std::string mishaps[] = {"fail loc " + request + " 23",
                                           "late loc " + request + " 1200", "lose loc " + request};
            std::string steps = mishaps[below(3)];
            // In half of the rounds the mishap is set while the engine is down, so that it can
            // strike a request made when the engine returns after 3 seconds.
            if (below(2)) steps = "down loc\n" + steps + "\nat 3 up loc";
            SCOPED_TRACE("round " + std::to_string(round) + ": " + steps);
            script(steps);
            for (auto& user : users) {
                if (user == nullptr) continue;
                LocationAPI& api = *user->client.api;
                // The stops follow the script at once and so run into the mishap. `exchange`
                // clears the id in the same step: from here on the user must get nothing of that
                // kind, even if the stop's request fails.
                if (below(4) == 0 && user->tracking != 0)
                    api.stopTracking(std::exchange(user->tracking, 0));
                if (below(4) == 0 && user->data != 0)
                    api.stopGnssData(std::exchange(user->data, 0));
                if (below(4) == 0 && user->batch != 0)
                    api.stopBatching(std::exchange(user->batch, 0));
                if (below(4) == 0 && user->fence != 0)
                    api.removeGeofences(std::array{std::exchange(user->fence, 0)});
                if (below(8) == 0) user.reset();
            }
            sleep_ms(30'000);

            for (auto& user : users) {
                if (user == nullptr) continue;
                if (user->wants_shot) {
                    // The shot began more than 40 seconds ago and has 10 to finish, so it must
                    // have ended by now, with a position or with an error.
                    EXPECT_FALSE(user->client.shots.empty());
                }
                // Forgets what the disturbance brought. Only the calm seconds that follow are
                // judged.
                user->client.positions = 0;
                user->client.breaches = user->client.batches = user->client.data = {};
            }
            sleep_ms(6000);
            send_sentence(status + "*00");
            script("fix 46 9 300");
            sleep_ms(200);
            for (auto& user : users) {
                if (user == nullptr) continue;
                Client& client = user->client;
                // 6 can be divided by each possible interval, so 1, 2 and 3 seconds give exactly
                // 6, 3 and 2 positions.
                const int wanted = user->tracking != 0 ? 6 / user->interval_s : 0;
                EXPECT_GE(client.positions, wanted);
                // The count may be higher than wanted, but a user that does not track must get
                // none at all, whatever the others have running.
                EXPECT_EQ(client.positions == 0, wanted == 0);
                EXPECT_EQ(client.breaches.size(), user->fence != 0 ? 1u : 0u);
                EXPECT_EQ(client.data.empty(), user->data == 0);
                if (user->batch != 0) client.api->getBatchedLocations(user->batch, 2);
                // Called for its wait of half a second, in which the batch arrives, and to empty
                // the outcomes before the next round.
                client.answers();
                if (user->batch != 0) {
                    EXPECT_FALSE(client.batches.empty());
                }
                client.shots = {};
            }
            // Back into the fences, so that the next round's move out of them is a breach again.
            script("fix 45.5 9.25 120");
        }
        for (auto& user : users) user.reset();
        Client last;
        last.api->getBackoffTime();
        last.answers();
        // 65,535 times 1000. The answer must still come after twenty rounds of mishaps and with
        // all the users gone.
        EXPECT_EQ(last.backoff_ms, 65'535'000u) << "the receiver still runs";
    });
}

TEST(Assistance, DelaysNewSessionsUpToItsLimit) {
    // Static, because the hooks below are lambdas without captures and can only reach what has
    // static storage.
    static std::string calls;
    geon_core::assistance = {
        .initOrbdIfNot = [] { calls += "init "; },
        .setGnssEnabled = [](bool on) { calls += on ? "on " : "off "; },
        .isIntegrityDownloadDue = [] { return true; },
        .requestIntegrityDownload = [] { calls += "download "; },
        .switchTerraWwan = [](bool on) { calls += on ? "cells " : "no cells "; },
    };
    run([] {
        configure("ORBD_INT_DL_WAIT_TIME=3\nORBD_INT_DL_RETRY_LIMIT=2\n");
        {
            // The block ends the client before `calls` is compared, as "no cells" and "off" are
            // written only when it goes.
            Client client;
            // A download is due each time, but the limit is 2: the first two rounds hold their
            // outcomes back for the 3 seconds set, so nothing is there after 2, and the third goes
            // ahead at once.
            for (const bool waits : {true, true, false}) {
                client.api->stopTracking(client.track(1000));
                client.api->getSingleShot(0);
                sleep_ms(2000);
                EXPECT_EQ(client.responses.empty(), waits);
                sleep_ms(1000);
                EXPECT_EQ(client.answers(), (Numbers{0, 0, 0}));
            }
        }
        EXPECT_EQ(calls, "cells init on init download download no cells off ");
    });
}

TEST(Control, LeavesTheAdapterToItsClients) {
    static Numbers answers;
    run([] {
        Client client;
        client.track(1000);
        sleep_ms(100);
        // Without a response callback there is no instance, and the one made next is not hindered
        // by this attempt.
        EXPECT_EQ(LocationControlAPI::createInstance({}), nullptr);
        auto* control =
            LocationControlAPI::createInstance({.response = [](LocationError error, std::uint32_t) {
                answers.push_back(int(error));
            }});
        control->enableTerraWwan();
        control->disable(LocationTechnologyType::kTerrestrial);
        control->enable(LocationTechnologyType{2});
        // The control client goes while `client` is tracking. The adapter must stay for it: 3
        // positions in 3 seconds.
        control->destroy();
        EXPECT_EQ(client.positions_in(3), 3);
        EXPECT_EQ(answers, (Numbers{0, 8, 3}));
    });
}

// LOCATION_TEST_MINUTES=1440 makes it a day.
TEST(Tracking, LeavesTheHeapAsItWas) {
    const char* given = std::getenv("LOCATION_TEST_MINUTES");
    run([minutes = given != nullptr ? std::atoi(given) : 10] {
        const auto track = [](int seconds) {
            Client client;
            client.track(1000);
            EXPECT_NEAR(client.positions_in(seconds), seconds, 1);
        };
        // A first short run, so that memory which is taken once and kept is already in the number
        // that the long run is compared with.
        track(1);
        const std::uint32_t used = heap::record().used;
        track(minutes * 60);
        EXPECT_EQ(heap::record().used, used);
    });
}

TEST(Configuration, ReadsNumbersAndSkipsWhatIsNone) {
    run([] {
        // Blanks around the equals sign are allowed: the 0 is read, and no client is made.
        configure("LOCATION_ENABLED = 0\n");
        EXPECT_EQ(LocationAPI::createInstance(Client::kCallbacks), nullptr);
        // Lines without a name, a sign or a value change nothing, and names must match in case, so
        // the batch size stays 40. "x" reads as 0 in place of the default 2, 256 wraps to 0 in the
        // 8-bit field, and "-3x" gives -3. The long comment runs to the end of its line, so the
        // BATCH_SIZE in it is not read, while the last line counts without a line break.
        configure(
            "#MODE=1\nMODE=\nMODE\n=3\nACCURACY=x\nbatch_size=1\nBATCH_ALL_POS=256\r\n "
            "BATCH_SESSION_TIMEOUT = -3x\n#" +
            std::string(158, '-') + "BATCH_SIZE=2\nNMEA_PROVIDER=1");
        const Client client;
        const LocationConfig& config = LocationAPI::config();
        EXPECT_EQ((Numbers{int(config.mode), int(config.accuracy), int(config.batchSize),
                           config.batchAllPositions, int(config.integrityWaitSeconds),
                           int(config.batchSessionTimeout), config.nmeaProvider}),
                  (Numbers{0, 0, 40, 0, 5, -3, 1}));

        int a = 0, b = 0;
        const loc_config_entry table[] = {loc_number_entry("A", a), loc_number_entry("B", b)};
        // The table has two entries, and reading ends after two settings. A=1 and A=2 use them up,
        // the later value wins, and B=3 is not reached, so `b` stays 0.
        EXPECT_EQ(loc_update_conf("A=1\nA=2\nB=3\n", table), 2);
        EXPECT_EQ(std::pair(a, b), std::pair(2, 0));
        EXPECT_EQ(loc_read_conf_r(77, table), -1);
    });
}

}  // namespace
