#include "dataservices/location/task/task.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "core/services/msg/testing.h"
#include "core/services/timetick/busywait.h"
#include "dataservices/location/task/testing.h"
#include "dataservices/location/task/timer.h"

namespace {

using testing_kernel::sleep_ms;
constexpr auto run = testing_location::run_with_clocks;

TEST(LocationTask, CarriesOutAllInOrderAndWarnsOfTheEleventh) {
    run([] {
        std::string log;
        testing_msg::capture(&log);
        const std::unique_ptr<MsgTask> task(MsgTask::create());
        std::string done;
        for (char name = 'a'; name <= 'k'; ++name) {
            EXPECT_EQ(log, "");
            task->post("Msg", [&done, name] { done += name; });
        }
        EXPECT_EQ(log, "11 messages pending\n");
        sleep_ms(10);
        EXPECT_EQ(done, "abcdefghijk");
        EXPECT_EQ(task->pending(), 0u);
        testing_msg::capture(nullptr);
    });
}

TEST(LocationTask, ReleasesWhatWaitsAtItsEnd) {
    run([] {
        const auto held = std::make_shared<int>(0);
        std::unique_ptr<MsgTask> task(MsgTask::create());
        task->post("MsgSlow", [held] {
            sleep_ms(100);
            ++*held;
        });
        task->post("MsgDropped", [held] { *held += 10; });
        sleep_ms(10);
        task.reset();
        EXPECT_EQ(*held, 1);
        EXPECT_EQ(held.use_count(), 1);
    });
}

struct Counting : LocTimer {
    void timeOutCallback() override { ++count; }
    int count = 0;
};

TEST(LocationTimer, RepeatsAndKeepsItsFirstStart) {
    run([] {
        Counting timer;
        EXPECT_TRUE(timer.start(1000));
        sleep_ms(500);
        EXPECT_FALSE(timer.start(5000));
        sleep_ms(2600);
        timer.stop();
        sleep_ms(5000);
        EXPECT_EQ(timer.count, 3);
    });
}

TEST(LocationTimer, AnExpiryOnItsWayDoesNothingAfterAStop) {
    run([] {
        Counting restarted;
        auto deleted = std::make_unique<Counting>();
        restarted.start(100);
        deleted->start(100);
        // The timer service is more urgent than this thread, the timers' message task is less so.
        for (int ms = 0; ms < 150; ++ms) {
            busywait(1000);
        }
        deleted.reset();
        restarted.stop();
        restarted.start(10'000);
        sleep_ms(1000);
        EXPECT_EQ(restarted.count, 0);
    });
}

TEST(LocationTimer, NamedAndSingleShotTimersExpireAsTheyAreSet) {
    struct Adapter : FlpTimer::Adapter {
        void postSingleShotTimeout(std::uint32_t kind) override { kinds.push_back(kind); }
        std::vector<std::uint32_t> kinds;
    };
    run([] {
        int calls = 0;
        LocUtilTimer named("named");
        named.set(
            2, [](void* count) { ++*static_cast<int*>(count); }, &calls);
        named.start();
        Adapter adapter;
        FlpTimer never(&adapter, 1, true), once(&adapter, 2, false), again(&adapter, 3, true);
        once.setDuration(1);
        again.setDuration(3);
        for (FlpTimer* timer : {&never, &once, &again}) timer->start();
        sleep_ms(1900);
        EXPECT_EQ(calls, 0);
        sleep_ms(5000);
        EXPECT_EQ(calls, 1);
        EXPECT_FALSE(named.isRunning());
        EXPECT_EQ(adapter.kinds, (std::vector<std::uint32_t>{2, 3, 3}));
    });
}

TEST(LocationMemory, AKeptBlockHoldsTheLargestOfItsClass) {
    const struct {
        std::size_t least, most;
        int size_class;
    } kCases[] = {{1, 32, 0}, {33, 64, 1}, {993, 1024, 31}};
    run([&] {
        const std::uint32_t used = heap::record().used;
        loc_enable_caching();
        for (const auto& row : kCases) {
            EXPECT_EQ(loc_size_class(row.least), row.size_class);
            void* small = loc_malloc(row.least);
            loc_free(small);
            void* large = loc_malloc(row.most);
            EXPECT_EQ(large, small);
            std::memset(large, 0xFF, row.most);
            loc_free(large);
        }
        loc_disable_caching();
        EXPECT_EQ(heap::record().used, used);
    });
}

TEST(LocationMemory, LargeBlocksGoBackAtOnce) {
    run([] {
        const std::uint32_t used = heap::record().used;
        loc_enable_caching();
        for (const auto& [size, size_class] : {std::pair{1025, 32}, {65535, 94}, {65536, -2}}) {
            EXPECT_EQ(loc_size_class(size), size_class);
            loc_free(loc_malloc(size));
            EXPECT_EQ(heap::record().used, used) << size;
        }
        loc_disable_caching();
    });
}

TEST(LocationMemory, ADamagedGuardIsFatal) {
    for (const int at : {-12, 8}) {
        const auto damage = [at] {
            auto* block = static_cast<std::uint8_t*>(loc_malloc(5));
            block[at] ^= 1;
            loc_free(block);
        };
        EXPECT_DEATH(testing_kernel::run(damage), "memutils");
    }
}

}  // namespace
