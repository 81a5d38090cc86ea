/*
 * Exercises the events of one resource, "/r", through the public calls. `run` builds the node and
 * hands each test body a client, the callbacks append what they are told to `g_trace`, and the
 * tests compare that trace with the expected text. Most news comes from a worker, so a test calls
 * `heard`, which waits before it takes the trace; the driver events arrive in the requester's
 * thread and are read from `g_trace` directly.
 */
#include "core/power/npa/events.h"

#include <gtest/gtest.h>

#include <string>

#include "core/power/npa/testing.h"
#include "platform/testing/fatal.h"

namespace {

using testing_kernel::sleep_ms;

std::string g_trace;

// The size alone decides whether a state is printed: a change to 7 gives "5:7 ", while a payload
// of another size gives just the number, as "1 " or "2 ".
void note(void*, std::uint32_t event, void* payload, std::uint32_t size) {
    g_trace += std::to_string(event);
    if (size == sizeof(npa_event_state)) {
        g_trace += ':' + std::to_string(static_cast<npa_event_state*>(payload)->state);
    }
    g_trace += ' ';
}

// What was told since the last call.
std::string heard() {
    // Gives the worker time to deliver what is queued; without the pause the trace would be read
    // too early.
    sleep_ms(10);
    return std::exchange(g_trace, "");
}

// With a maximum of 100 and no limit set, a request for 100 leaves a headroom of 0, which the
// watermark test builds on.
npa_resource_definition g_resource = {
    .name = "/r", .units = "n/a", .max = 100, .plugin = &npa_max_plugin};
npa_node_definition g_node = {
    .name = "/r", .driver = npa_take_state, .resource_count = 1, .resources = &g_resource};

// `body` is a plain function pointer, so a test's lambda cannot capture; what it shares with a
// callback has to be static or global, as `g_own` is.
void run(void (*body)(npa_client* client)) {
    testing_npa::run([=] {
        npa_define_node(&g_node, nullptr, nullptr, nullptr);
        body(npa_create_sync_client("/r", "test", NPA_CLIENT_REQUIRED, 0, nullptr));
    });
}

npa_event* create(std::uint32_t type, npa_callback callback = note) {
    return npa_create_event("/r", "test", type, callback, nullptr);
}

TEST(Events, TellEveryChangeUntilDestroyed) {
    run([](npa_client* client) {
        npa_event* event = create(NPA_TRIGGER_CHANGE_EVENT);
        // A new event may miss a change made right after its creation, so the event is given time
        // to settle first.
        sleep_ms(10);
        npa_issue_scalar_request(client, 5);
        // The second 5 changes nothing and leaves no entry in the trace.
        npa_issue_scalar_request(client, 5);
        npa_issue_scalar_request(client, 7);
        // Nothing has been told yet, because delivery is left to the worker and this thread has
        // not slept.
        EXPECT_EQ(g_trace, "");
        EXPECT_EQ(heard(), "5:5 5:7 ");
        npa_issue_scalar_request(client, 8);
        // The change to 8 is still queued here; destroying the event drops it.
        npa_destroy_event_handle(event);
        EXPECT_EQ(heard(), "");
    });
}

TEST(Events, ThresholdsTellTheBand) {
    run([](npa_client* client) {
        npa_event* event = create(NPA_TRIGGER_THRESHOLD_EVENT);
        npa_issue_scalar_request(client, 50);
        EXPECT_EQ(heard(), "");
        // Setting the limits is enough to be told where the state stands: 50 is above 20, hence
        // "8:50" without a new request.
        npa_set_event_thresholds(event, 10, 20);
        EXPECT_EQ(heard(), "8:50 ");
        // Only a move to another band is told, and both limits belong to the middle one: 20 and 10
        // are between, 9 is below and 21 above. 60 is silent because 50 was above already.
        const struct {
            std::uint32_t state;
            const char* heard;
        } steps[] = {{60, ""}, {20, "7:20 "}, {10, ""},   {9, "6:9 "},
                     {8, ""},  {21, "8:21 "}, {5, "6:5 "}};
        for (const auto& step : steps) {
            npa_issue_scalar_request(client, step.state);
            EXPECT_EQ(heard(), step.heard) << step.state;
        }
        npa_set_event_thresholds(event, 20, 10);
        npa_issue_scalar_request(client, 50);
        EXPECT_EQ(heard(), "");
    });
}

// The headroom is the request less the active maximum: 100 is asked for, limits move.
TEST(Events, WatermarksFollowTheHeadroom) {
    run([](npa_client* client) {
        npa_event* event = create(NPA_TRIGGER_WATERMARK_EVENT);
        npa_issue_scalar_request(client, 100);
        // The headroom is 100 - 100 = 0, which is not over the low mark of 10, so the low
        // watermark is told at once.
        npa_set_event_watermarks(event, 30, 10);
        EXPECT_EQ(heard(), "4:100 ");
        npa_client* limit = npa_create_sync_client("/r", "limit", NPA_CLIENT_LIMIT_MAX, 0, nullptr);
        // 100 - 80 = 20 lies between the marks and is silent; the 70 below gives 30, which reaches
        // the high mark.
        npa_issue_limit_max_request(limit, 80);
        EXPECT_EQ(heard(), "");
        npa_issue_limit_max_request(limit, 70);
        EXPECT_EQ(heard(), "3:70 ");
        // A headroom of 40 is still on the high side and adds nothing; completing the limit brings
        // it back to 0, which tells the low mark again.
        npa_issue_limit_max_request(limit, 60);
        npa_complete_request(limit);
        EXPECT_EQ(heard(), "4:100 ");
    });
}

npa_event* g_own;

TEST(Events, ACallbackMayDestroyItsOwnEvent) {
    run([](npa_client* client) {
        g_own = create(NPA_TRIGGER_THRESHOLD_EVENT,
                       [](void*, std::uint32_t event, void* payload, std::uint32_t size) {
                           // The payload is read after the event is gone, so it has to stay valid
                           // until the callback returns.
                           npa_destroy_event_handle(g_own);
                           note(nullptr, event, payload, size);
                       });
        npa_add_event_listener("/r", note, nullptr);
        npa_set_event_thresholds(g_own, 10, 20);
        // Neither request brings a 7 or an 8, since the first call, "6:0" for the initial state,
        // destroyed the event. The 1s are the listener's.
        npa_issue_scalar_request(client, 15);
        npa_issue_scalar_request(client, 50);
        EXPECT_EQ(heard(), "1 6:0 1 1 ");
    });
}

TEST(Events, ListenersHearOfEvents) {
    run([](npa_client*) {
        create(NPA_TRIGGER_CHANGE_EVENT);
        // Lets the news of the creation pass, so that the "1 " below can only come from adding the
        // listener: it is told about an event that was already there.
        sleep_ms(10);
        EXPECT_EQ(npa_add_event_listener("/r", note, nullptr), 0);
        EXPECT_EQ(heard(), "1 ");
        npa_event* second = create(NPA_TRIGGER_CHANGE_EVENT);
        EXPECT_EQ(heard(), "1 ");
        EXPECT_EQ(npa_remove_event_listener("/r", note, nullptr), 0);
        EXPECT_EQ(npa_remove_event_listener("/r", note, nullptr), -1);
        npa_destroy_event_handle(second);
        EXPECT_EQ(heard(), "");
        EXPECT_EQ(npa_add_event_listener("/none", note, nullptr), -1);
    });
}

TEST(Events, PostedAndCustomEvents) {
    run([](npa_client*) {
        npa_event* posted = create(NPA_TRIGGER_RESERVED_EVENT_2);
        // The mask takes 0x10 and 0x20, so of the two posts to this event below, the one of 0x40
        // is not delivered.
        npa_event* custom = create(0x30);
        create(0x40);
        npa_event* alone = npa_create_custom_event(nullptr, "alone", 0x10, note, nullptr);
        npa_post_event(posted, false, 0);
        npa_post_custom_event(custom, 0x10, nullptr);
        npa_post_custom_event(custom, 0x40, nullptr);
        npa_post_prepared_event(alone, 0x10, nullptr);
        npa_post_prepared_event(alone, 0x10, nullptr);
        // 0x60 shares 0x20 with `custom` and 0x40 with the other event. Both are told the whole
        // type, 96, and not just the bit they share; `alone` belongs to no resource and is passed
        // over.
        npa_post_custom_events(g_resource.handle, 0x60, nullptr);
        EXPECT_EQ(heard(), "2 16 16 16 96 96 ");
        // Events are listed newest first: the one with 0x40 comes before `custom`, and the posted
        // event's type, 2, shares no bit with 0x70.
        EXPECT_EQ(npa_next_event(npa_first_event(g_resource.handle, 0x70), 0x70), custom);
        npa_destroy_custom_event(custom);
        npa_destroy_custom_event(alone);
        npa_post_custom_events(g_resource.handle, 0x20, nullptr);
        EXPECT_EQ(heard(), "");
    });
}

// Delivered around the driver's call, before the request returns; one event leaves while it is
// told.
TEST(Events, DriverCallsAreAnnounced) {
    run([](npa_client* client) {
        npa_resource_set_attributes(g_resource.handle, kNpaDriverEvents);
        const auto tell = [](void*, std::uint32_t event, void* payload, std::uint32_t) {
            const auto* change = static_cast<npa_driver_event*>(payload);
            g_trace += std::to_string(event) + ':' + std::to_string(change->from) + '-' +
                       std::to_string(change->to) + ' ';
        };
        create(kNpaPreChange | kNpaPostChange, tell);
        // Being the newest, this event is told first. It sleeps after destroying itself so that
        // the worker can run while the dispatch is still in the middle of the list; the dispatch
        // must then still reach the other event.
        g_own = create(kNpaPreChange, [](void*, std::uint32_t, void*, std::uint32_t) {
            npa_destroy_custom_event(g_own);
            sleep_ms(10);
            g_trace += "left ";
        });
        sleep_ms(10);
        npa_issue_scalar_request(client, 5);
        // Read without a pause, because both calls were made before the request returned.
        EXPECT_EQ(g_trace, "left 256:0-5 512:0-5 ");
        g_trace.clear();
        npa_issue_scalar_request(client, 7);
        EXPECT_EQ(g_trace, "256:5-7 512:5-7 ");

        // A record that was freed twice would be handed out twice.
        sleep_ms(10);
        npa_event* first = create(kNpaPreChange, tell);
        EXPECT_NE(create(kNpaPreChange, tell), first);
        sleep_ms(10);
    });
}

TEST(Events, AMissingResourceIsToldBeforeMisuse) {
    run([](npa_client*) {
        // 6 is no valid type and the callback is null, both fatal on an existing resource; here
        // the lookup fails first and null is returned.
        for (const std::uint32_t type : {0u, 3u, 6u, 0x10u}) {
            EXPECT_EQ(npa_create_event("/nowhere", "e", type, nullptr, nullptr), nullptr) << type;
        }
    });
}

TEST(Events, MisuseIsFatal) {
    using Step = void (*)();
    // In order: a number that is neither a trigger nor a custom mask, no callback, a second event
    // of a type allowed once a resource, a custom event given to the call for trigger events, and
    // watermarks on a change event.
    constexpr Step kSteps[] = {
        [] { create(6); },
        [] { create(NPA_TRIGGER_CHANGE_EVENT, nullptr); },
        [] { create(NPA_TRIGGER_RESERVED_EVENT_2), create(NPA_TRIGGER_RESERVED_EVENT_2); },
        [] { npa_destroy_event_handle(create(0x10)); },
        [] { npa_set_event_watermarks(create(NPA_TRIGGER_CHANGE_EVENT), 2, 1); },
    };
    for (const Step step : kSteps) {
        // Static, so that the captureless lambda given to `run` can reach it.
        static Step current;
        current = step;
        EXPECT_FATAL(run([](npa_client*) { current(); }), "npa_event.c");
    }
}

}  // namespace
