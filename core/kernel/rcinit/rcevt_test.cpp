/*
 * Tests the counting events and the callbacks by name inside a test kernel. Waiting threads append
 * to a trace that is compared after each step, while other cases read the bits of a signal
 * directly, without blocking.
 */
#include "core/kernel/rcinit/rcevt.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/rcinit/rcecb.h"
#include "core/kernel/testing.h"

namespace {

TEST(Rcevt, ASignalWakesOnlyTheWaitersWhoseCountItReaches) {
    testing_kernel::run([] {
        std::string trace;
        const auto waiter = [&](const char* name, std::uint32_t threshold) {
            // The checks that follow a spawn or a signal at once need these threads to run ahead
            // of the test's own.
            testing_kernel::spawn(name, 50, [&trace, name, threshold] {
                ASSERT_NE(rcevt_wait_count(rcevt_create("milestone"), threshold), nullptr);
                trace += name;
            });
        };
        waiter("first ", 1);
        waiter("second ", 2);
        EXPECT_EQ(trace, "");
        rcevt_signal_by_name("other");
        EXPECT_EQ(trace, "");
        rcevt_signal_by_name("milestone");
        EXPECT_EQ(trace, "first ");
        rcevt_signal_by_name("milestone");
        EXPECT_EQ(trace, "first second ");
        // The count is 2 by now, so a threshold of 1 is met and the thread goes on without another
        // signal.
        waiter("late ", 1);
        EXPECT_EQ(trace, "first second late ");
    });
}

TEST(Rcevt, AnEventExistsFromItsFirstSignal) {
    testing_kernel::run([] {
        rcevt_event* event = rcevt_signal_by_name("unheard of");
        EXPECT_EQ(rcevt_get_count(event), 1u);
        EXPECT_EQ(rcevt_create("unheard of"), event);

        kron_signal_t signal;
        kron_signal_init(&signal);
        // The count of 1 meets the threshold, so this returns null at once; if it blocked, nobody
        // would wake it.
        EXPECT_EQ(rcevt_wait(event, 1, kRcevtSignal, {&signal, 1}), nullptr);
    });
}

TEST(Rcevt, RegisteringASignalAgainChangesItsRegistration) {
    testing_kernel::run([] {
        kron_signal_t signal;
        kron_signal_init(&signal);
        rcevt_event* event = rcevt_create("event");
        auto* registration = rcevt_register(event, 1, kRcevtSignal, {&signal, 1});
        ASSERT_NE(registration, nullptr);
        // The same signal finds its old registration, which now has threshold 2 and mask 8.
        EXPECT_EQ(rcevt_register(event, 2, kRcevtSignal, {&signal, 8}), registration);
        // Another kind is refused before anything changes: the bits below still come at the second
        // signal, as 8.
        EXPECT_EQ(rcevt_register(event, 1, 'x', {&signal, 2}), nullptr);

        rcevt_signal(event);
        EXPECT_EQ(kron_signal_get(&signal), 0u);
        rcevt_signal(event);
        EXPECT_EQ(kron_signal_get(&signal), 8u);

        // The signal alone identifies the registration, so the mask of 0 does not matter.
        EXPECT_EQ(rcevt_unregister(event, kRcevtSignal, {&signal, 0}), event);
        EXPECT_EQ(rcevt_unregister(event, kRcevtSignal, {&signal, 0}), nullptr);
        kron_signal_clear(&signal, 8);
        rcevt_signal(event);
        // The count is 3, which would have set the bits again had the registration remained.
        EXPECT_EQ(kron_signal_get(&signal), 0u);
    });
}

TEST(Rcecb, RunsTheCallbacksOfANameInOrderInTheCallersThread) {
    static std::string trace;
    static kron_thread_t thread;
    testing_kernel::run([] {
        // Static, like the trace, so that the lambdas need no capture and convert to plain
        // function pointers.
        static const auto add = [](void* text) {
            trace += static_cast<const char*>(text);
            thread = kron_thread_get_id();
        };
        std::string name = "up";  // need not outlive the call
        rcecb_register(name.c_str(), add, const_cast<char*>("a"));
        name = "down";
        rcecb_register(name.c_str(), add, const_cast<char*>("x"));
        rcecb_register(
            "up", [](void*) { rcecb_register("up", add, const_cast<char*>("c")); }, nullptr);
        rcecb_register("up", add, const_cast<char*>("b"));

        // The second callback appends "c" behind "b" during the run, and the run still gets to it.
        rcecb_run("up");
        EXPECT_EQ(trace, "abc");
        EXPECT_EQ(thread, kron_thread_get_id());
    });
}

}  // namespace
