// The requests of customer modules.
#include <gtest/gtest.h>

#include "core/kernel/module/testing.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "platform/flash/power_cut.h"

namespace {

using testing_kernel::sleep_ms;

// A module with one client. Its routine stands for the dispatcher.
struct Client : testing_module::Guest {
    Client() {
        // By the time this runs, the status is already in `message`. Each is noted as
        // status/reason, so a health check reads "10/0".
        on_call = [this] {
            heard += std::to_string(message->status) + "/" + std::to_string(message->reason) + " ";
        };
    }
    std::int32_t join() {
        return ask(kDxiPsmRegister, id, memory->other_routine, message, memory->routine);
    }
    // Empties the record as well, so each expectation covers only what came since the last one.
    std::string hear(std::uint32_t ms = 100) {
        sleep_ms(ms);
        return std::exchange(heard, "");
    }

    std::int32_t* id = put(-1);
    psm_daemon_status* message = put(psm_daemon_status{});
    std::string heard;
};

void run(const char* steps, const std::function<void()>& body) {
    testing_kernel::run([&] {
        testing_module::start({});
        testing_psm::start(steps);
        body();
    });
}

TEST(PsmOfModule, IsAskedEveryFiveSeconds) {
    run("set psm 1", [] {
        Client client;
        EXPECT_EQ(client.join(), 0);
        EXPECT_EQ(*client.id, 0);
        // The first check is due at 5000 ms. Waiting 4900 and then 5200 reaches 10100, which takes
        // in those at 5000 and 10000 and no third.
        EXPECT_EQ(client.hear(4900), "6/0 ");
        EXPECT_EQ(client.hear(5200), "10/0 10/0 ");
        EXPECT_EQ(client.ask(kDxiPsmUnregister, 0), 0);
        EXPECT_EQ(client.hear(6000), "");
    });
}

TEST(PsmOfModule, HearsBothStatusesOfARefusalAndThenNothing) {
    run("", [] {
        Client client;
        EXPECT_EQ(client.join(), 0);
        // At one check in 5 seconds, about 12 would have come in this minute had the refusal not
        // deleted the timer.
        EXPECT_EQ(client.hear(60'000), "1/1 6/0 ");
    });
}

// Results come as -180000 minus the `psm_result`, so -180003 is `kPsmNotRegistered`, -180004
// `kPsmWrongValues`, -180006 `kPsmBadActiveTime` and -180007 `kPsmBadInterval`.
TEST(PsmOfModule, WhatIsWrongIsRefused) {
    run("set psm 1", [] {
        Client client;
        testing_module::Guest other;  // never votes, so that the module stays on
        const std::uint32_t code = client.memory->routine;
        const psm_vote_times foreign{};
        // Each of the four spoils one word: a code address for the id, a buffer outside the
        // module, a data address for the callback, and a null callback.
        EXPECT_EQ(client.ask(kDxiPsmRegister, code, code, client.message, code), -180001);
        EXPECT_EQ(client.ask(kDxiPsmRegister, client.id, code, &foreign, code), -180001);
        EXPECT_EQ(client.ask(kDxiPsmRegister, client.id, client.id, client.message, code), -180001);
        EXPECT_EQ(client.ask(kDxiPsmRegister, client.id, 0, client.message, code), -180001);
        ASSERT_EQ(client.join(), 0);
        EXPECT_EQ(*client.id, 0);

        auto* times = client.put(psm_vote_times{});
        // The ends of the ranges pass. 64 lies in the gap between 62 and 120, 2161 is off the step
        // of 360, 11520 is one step past the last, and -2 fails on its sign before the ranges are
        // asked.
        const std::pair<int, int> kActiveTimes[] = {
            {62, 0},         {120, 0},         {1860, 0},     {2160, 0},
            {11160, 0},      {63, -180006},    {64, -180006}, {119, -180006},
            {2161, -180006}, {11520, -180006}, {-2, -180004},
        };
        for (const auto& [seconds, result] : kActiveTimes) {
            times->active_time = seconds;
            EXPECT_EQ(client.ask(kDxiPsmVote, 0, times), result) << seconds;
        }
        EXPECT_EQ(client.ask(kDxiPsmVote, 0, &foreign), -180001);
        EXPECT_EQ(client.ask(kDxiPsmVoteWindow, 0, &foreign), -180001);
        EXPECT_EQ(client.ask(kDxiPsmVoteWindow, 0,
                             client.put(psm_vote_window{0, psm_in(200), psm_in(100), 0})),
                  -180007);
        // Both have 0 in `seconds`, so the first comparison passes and only the one after the
        // calendar conversion can refuse them.
        const auto in_year = [](std::uint16_t year) {
            return psm_moment{kPsmCalendar, {year, 1, 1, 0, 0, 0, 0}, 0};
        };
        EXPECT_EQ(client.ask(kDxiPsmVoteWindow, 0,
                             client.put(psm_vote_window{0, in_year(2031), in_year(2030), 0})),
                  -180007);
        for (const dxi_psm_request request : {kDxiPsmUnregister, kDxiPsmVote, kDxiPsmVoteWindow,
                                              kDxiPsmCancel, kDxiPsmAcknowledge}) {
            // Id 0 is in use, but by another module. The window lies in the asking module's own
            // memory, so the pointer cannot be the cause of the refusal.
            EXPECT_EQ(other.ask(request, 0, other.put(psm_vote_window{})), -180003) << request;
        }
        EXPECT_EQ(other.ask(kDxiPsmBackOff, 0), -180004);
        EXPECT_EQ(client.ask(kDxiPsmBackOff, 25), -180004);
        EXPECT_EQ(client.ask(kDxiPsmCancel, -1), -180003);
        EXPECT_EQ(client.ask(66600), 0);
    });
}

TEST(PsmOfModule, GetsItsIntervalsBackSorted) {
    run("", [] {
        testing_module::Guest module;
        using Three = std::array<psm_wake_interval, 3>;
        Three& intervals = *module.put(Three{{{psm_in(500), psm_in(900), 0},
                                              {psm_in(100), psm_in(200), 0},
                                              {psm_in(150), psm_in(400), 0}}});
        auto* set = module.put(psm_wake_interval_set{3, intervals.data()});
        auto* result = module.put(psm_wake_interval{});
        EXPECT_EQ(module.ask(kDxiPsmOptimalInterval, 0, set, result), 0);
        // Sorted by start, the intervals begin at 100, 150 and 500. The first two share 150 to
        // 200, and the third does not touch that.
        EXPECT_EQ(std::pair(result->start.seconds, result->end.seconds), std::pair(150u, 200u));
        EXPECT_EQ(intervals[2].start.seconds, 500u);

        EXPECT_EQ(module.ask(kDxiPsmOptimalInterval, 0, set, module.memory->routine), -180001);
        // The wrapped 40 bytes would fit into the 132 of the array, so this count passes a check
        // that is made only after a 32-bit multiplication.
        set->count = 97'612'894;  // times 44 wraps to 40
        EXPECT_EQ(module.ask(kDxiPsmOptimalInterval, 0, set, result), -180001);
        set->count = -1;
        EXPECT_EQ(module.ask(kDxiPsmOptimalInterval, 0, set, result), -180007);
    });
}

TEST(PsmOfModule, LeavesPlacesToOthersAndHasItsOldOnesAgain) {
    run("set psm 1", [] {
        Client first, second;
        const auto takes = [](Client& client) {
            int joined = 0;
            // The pause lets the daemon take the request, so that a refusal means no place and not
            // a full pipe.
            for (; client.join() == 0; ++joined) sleep_ms(10);
            return joined;
        };
        // These are the 16 places for modules less the 4 for newcomers. The second module and the
        // firmware still find one each.
        EXPECT_EQ(takes(first), 12);
        EXPECT_EQ(takes(second), 1);
        std::int32_t id = -1;
        EXPECT_EQ(psm_client_register(&id, [](psm_daemon_status*) {}), kPsmOk);

        // What it has left costs it neither places nor timers, however often it starts.
        for (int i = 0; i < 3; ++i) {
            first.hear();
            first.stop();
            first.start();
            EXPECT_EQ(takes(first), 12);
        }
        // The last place is 11 again, so it got back its old places 0 to 11 and no new ones.
        EXPECT_EQ(*first.id, 11);
    });
}

TEST(PsmOfModule, HearsNoAnswerToWhoeverHadItsPlace) {
    run("set psm 1", [] {
        Client client;
        ASSERT_EQ(client.join(), 0);
        client.hear();
        // It wants to stay active for 60 seconds but to wake up after 30, which the daemon
        // refuses.
        const auto* too_short = client.put(psm_vote_times{60, 1, psm_in(30)});
        client.run([&] {
            // The daemon does not run meanwhile.
            kernel::thread_priority_change(kernel::current(), 100, nullptr);
            // Vote, unregister and register wait in the pipe together. The refusal then bears the
            // number of the first registration, while slot 0 already has the next one, so
            // `find_number` drops it. Ids could not tell the two apart, both being 0.
            EXPECT_EQ(client.request(kDxiPsmVote, 0, too_short), 0);
            EXPECT_EQ(client.request(kDxiPsmUnregister, 0), 0);
            EXPECT_EQ(client.request(kDxiPsmRegister, client.id, client.memory->other_routine,
                                     client.message, client.memory->routine),
                      0);
        });
        EXPECT_EQ(*client.id, 0);
        EXPECT_EQ(client.hear(), "6/0 ");
    });
}

TEST(PsmClients, TwentyThatOnlyAnswerCostNeitherFlashNorHeap) {
    run("set psm 1", [] {
        static int checks, writes;
        const psm_client_callback answer = [](psm_daemon_status* message) {
            EXPECT_TRUE(message->status == kPsmHealthCheck || message->status == kPsmModemLoaded);
            checks += psm_client_health_check_ack(message->client_id) == kPsmOk;
        };
        std::int32_t id;
        for (int i = 0; i < 20; ++i, sleep_ms(10)) ASSERT_EQ(psm_client_register(&id, answer), 0);
        EXPECT_EQ(psm_client_register(&id, answer), kPsmNoRoom);
        psm_client_unregister(7);
        EXPECT_EQ(psm_client_register(&id, answer), 0);
        EXPECT_EQ(id, 7);

        sleep_ms(12'000);
        const auto before = heap::record().used;
        checks = 0;
        flash::watch_writes([](std::size_t) { ++writes; });
        sleep_ms(600'000);
        // 600 seconds at one check in 5 make 120 for each of the twenty.
        EXPECT_EQ(checks, 20 * 120);
        EXPECT_EQ(writes, 0);
        EXPECT_EQ(heap::record().used, before);
    });
}

}  // namespace
