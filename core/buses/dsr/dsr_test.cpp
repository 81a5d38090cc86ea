/*
 * Checks the order, destruction and re-run rules of deferred routines, mainly through a trace
 * string. Callbacks append their name and payload to it, the test sleeps so that the serving tasks
 * can run, and the trace is then compared. Objects that a lambda callback must reach are static,
 * because only a lambda without captures converts to a plain function pointer.
 */
#include "core/buses/dsr/dsr.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "core/kernel/testing.h"
#include "platform/hw/clock.h"
#include "platform/kernel/kernel.h"
#include "platform/testing/fatal.h"

namespace {

using testing_kernel::run;
using testing_kernel::sleep_ms;

std::string g_trace;

void note(void* context, std::uint32_t payload) {
    g_trace += static_cast<const char*>(context) + std::to_string(payload) + ' ';
}

dsr_t make(const char* name, std::uint32_t priority, std::uint32_t kind = kDsrInterruptLevel) {
    dsr_t object = nullptr;
    EXPECT_EQ(dsr_create(&object, note, const_cast<char*>(name), priority, kind), 1);
    return object;
}

TEST(Dsr, RunsByPriorityThenInOrder) {
    run([] {
        static dsr_t a, b, c, d, loop;
        a = make("a", 2), b = make("b", 2), c = make("c", 0), d = make("d", 1);
        loop = make("loop", 0, kDsrWorkLoop);
        static hw::Alarm alarm;
        // The requests are made in one alarm callback; the expected order needs them all queued
        // before a serving task runs.
        alarm.fire = [](void*) {
            dsr_enqueue(loop, 0);
            dsr_enqueue(a, 1);
            dsr_enqueue(b, 2);
            dsr_enqueue(d, 3);
            dsr_enqueue(c, 4);
            dsr_enqueue(a, 5);  // still waits: the place stays, the payload is new
        };
        hw::alarm_set(alarm, hw::clock_now() + 1000);
        sleep_ms(20);
        // c has priority 0, d 1, a and b 2 in order of request. loop is of the other kind, so its
        // priority does not rank it against c.
        EXPECT_EQ(g_trace, "c4 d3 a5 b2 loop0 ");
        for (dsr_t object : {a, b, c, d, loop}) dsr_destroy(object);
    });
}

TEST(Dsr, DestroyedObjectsAreNotCalled) {
    run([] {
        static dsr_t own;
        int calls = 0;
        ASSERT_EQ(dsr_create(
                      &own,
                      [](void* context, std::uint32_t) {
                          ++*static_cast<int*>(context);
                          dsr_destroy(own);
                      },
                      &calls, 1, kDsrInterruptLevel),
                  1);
        const dsr_t waiting = make("waiting", 0), after = make("after", 0);
        {
            // Keeps the serving tasks from taking the object "waiting" before it is destroyed.
            kernel::InterruptLock masked;
            EXPECT_EQ(dsr_enqueue(own, 0), 1);
            EXPECT_EQ(dsr_enqueue(waiting, 0), 1);
            EXPECT_EQ(dsr_enqueue(after, 0), 1);
            dsr_destroy(waiting);
        }
        sleep_ms(10);
        EXPECT_EQ(calls, 1);
        EXPECT_EQ(g_trace, "after0 ");
        // own is not destroyed here because its callback has done so.
        dsr_destroy(after);
        dsr_destroy(nullptr);
    });
}

TEST(Dsr, ACallbackRunsInOneTaskAtATimeAndOnceMoreIfAskedMeanwhile) {
    run([] {
        static int running, most;
        dsr_t object = nullptr;
        const auto work = [](void* name, std::uint32_t payload) {
            most = std::max(most, ++running);
            sleep_ms(20);
            --running;
            note(name, payload);
        };
        ASSERT_EQ(dsr_create(&object, work, const_cast<char*>("a"), 0, kDsrInterruptLevel), 1);
        // 1 runs for 20 ms; 2 marks the object pending and 3 replaces the payload, so two runs
        // result, not three.
        for (std::uint32_t i = 1; i <= 3; ++i) dsr_enqueue(object, i), sleep_ms(1);
        sleep_ms(100);
        EXPECT_EQ(most, 1);
        EXPECT_EQ(g_trace, "a1 a3 ");

        dsr_enqueue(object, 4), sleep_ms(1);
        dsr_enqueue(object, 5);
        // The run with 4 finishes from its copy; the request with 5 is dropped with the object.
        dsr_destroy(object);  // while it runs and is to run again
        sleep_ms(100);
        EXPECT_EQ(g_trace, "a1 a3 a4 ");
    });
}

TEST(Dsr, Refusals) {
    // 256 would be kind 0 if cut to a byte; it has to reach the enqueue as an unknown kind.
    EXPECT_FATAL(run([] { dsr_enqueue(make("x", 0, 256), 0); }), "dsr");
    dsr_t object = nullptr;
    EXPECT_EQ(dsr_enqueue(object, 0), 0);
    run([] {
        dsr_t out = nullptr;
        EXPECT_EQ(dsr_create(nullptr, note, nullptr, 0, 0), 0);
        EXPECT_EQ(dsr_create(&out, nullptr, nullptr, 0, 0), 0);
        EXPECT_EQ(dsr_create(&out, note, nullptr, 3, 0), 0);
        EXPECT_EQ(dsr_enqueue(nullptr, 0), 0);
    });
}

}  // namespace
