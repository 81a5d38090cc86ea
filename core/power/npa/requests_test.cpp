/*
 * Issues requests on small nodes and compares what reaches the driver with the calls expected. The
 * driver `note` appends each state it is asked for to g_asked, and `told` does the same for
 * callbacks in g_told; the tests also read the aggregates straight from the resource. Bodies
 * execute inside `run`, and expected lists count from an empty record. Synchronous requests show
 * their effect at once, while the asynchronous tests must sleep to let the worker take posted
 * requests from its queue.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/memory/heap.h"
#include "core/power/npa/framework.h"
#include "core/power/npa/query.h"
#include "core/power/npa/testing.h"
#include "platform/testing/fatal.h"

namespace {

using testing_npa::log_text;
using testing_npa::run;

// What the driver under test was asked for.
std::vector<std::uint32_t> g_asked;

// Calls for a client of type NPA_CLIENT_RESERVED2 are answered but not recorded, so the expected
// lists hold only what the requests of a test bring about. Returning the state unchanged accepts
// it in full.
std::uint32_t note(npa_resource*, npa_client* client, std::uint32_t state) {
    if (client->type != NPA_CLIENT_RESERVED2) g_asked.push_back(state);
    return state;
}

struct Node {
    npa_resource_definition resource;
    npa_node_definition node;

    // The node definition points at the resource in the same object, so a Node must stay where it
    // is built. Tests therefore make it static or take it from the heap. The handle can be used
    // right after the constructor.
    explicit Node(const char* name, const npa_plugin& plugin = npa_max_plugin,
                  std::uint32_t attributes = 0, std::uint32_t max = 100) {
        resource = {
            .name = name, .units = "n/a", .max = max, .plugin = &plugin, .attributes = attributes};
        node = {.name = name, .driver = note, .resource_count = 1, .resources = &resource};
        npa_define_node(&node, nullptr, nullptr, nullptr);
    }
};

npa_client* client(const char* resource, std::uint32_t type = NPA_CLIENT_REQUIRED) {
    return npa_create_sync_client(resource, "test", type, 0, nullptr);
}

using Asked = std::vector<std::uint32_t>;

TEST(Requests, TheLargestCountsAndTheDriverHearsChangesOnly) {
    run([] {
        static Node node("/r");
        npa_client* a = client("/r");
        npa_client* b = client("/r");
        // Only the first of these three changes the maximum: 100 is then repeated, and 50 lies
        // below it. Once the vote of 100 is gone, the 50 that was held back comes into force
        // without a new request.
        npa_issue_scalar_request(a, 100);
        npa_issue_scalar_request(a, 100);
        npa_issue_scalar_request(b, 50);
        EXPECT_EQ(g_asked, Asked({100}));
        npa_complete_request(a);
        EXPECT_EQ(g_asked, Asked({100, 50}));
        // The request exceeds the resource's maximum of 100 and is cut down to it.
        npa_issue_scalar_request(a, kNpaNoLimit);
        EXPECT_EQ(a->resource->active_state, 100u);
        npa_destroy_client(a);
        npa_destroy_client(b);
        // Destroying a client withdraws its vote: without `a` the 50 of `b` is left, and without
        // `b` nothing, which the driver hears as 0.
        EXPECT_EQ(g_asked, Asked({100, 50, 100, 50, 0}));
        EXPECT_EQ(node.resource.handle->clients, nullptr);
    });
}

TEST(Requests, VotesStandAfterAnyNumberOfRequests) {
    run([] {
        static Node node("/r");
        npa_client* a = client("/r");
        npa_client* b = client("/r");
        // Puts the counter one step before its end, so that the next step wraps it to 0. The vote
        // of 100 must still be known as current afterwards, or the 50 would reach the driver.
        node.resource.handle->sequence = 0 - kNpaSequenceStep;
        npa_issue_scalar_request(a, 100);
        npa_issue_scalar_request(b, 50);
        EXPECT_EQ(g_asked, Asked({100}));
    });
}

TEST(Requests, LimitsClipWhatTheDriverIsAskedFor) {
    run([] {
        static Node node("/r");
        npa_client* voter = client("/r");
        npa_client* first = client("/r", NPA_CLIENT_LIMIT_MAX);
        npa_client* second = client("/r", NPA_CLIENT_LIMIT_MAX);
        // Nobody has voted yet, so the limits alone cause no call. The vote of 100 is then clipped
        // to 60, the smaller limit. Withdrawing that limit leaves 80, and withdrawing the other
        // leaves the maximum of 100, each with a call for the same standing vote.
        npa_issue_limit_max_request(first, 80);
        npa_issue_limit_max_request(second, 60);
        npa_issue_scalar_request(voter, 100);
        npa_complete_request(second);
        npa_complete_request(first);
        EXPECT_EQ(g_asked, Asked({60, 80, 100}));
        EXPECT_EQ(node.resource.handle->active_max, 100u);
    });
}

struct Rule {
    const char* name;
    const npa_plugin* plugin;
    std::uint32_t required[2], suppressible, suppressible2;
    std::uint32_t state;
};

TEST(Requests, EachPluginHasItsRule) {
    run([] {
        // A vote of 0, which the rules do not treat alike: "/min" ignores it and stays at 7, while
        // "/not and" drops to 0.
        constexpr std::uint32_t kNone = 0;
        // Votes and the state they lead to, with a maximum of 1000. The sum is 7 + 3 + 9 + 8 = 27.
        // The votes of "/big sum" add up to 0x1000000F0, which 32 bits would wrap to 240; the
        // expected 1000 shows that the sum saturates before it is clipped. "/binary" and "/always"
        // go to the maximum on a vote other than 0. "/or" joins the bits 1, 4, 8 and 16 to 29, and
        // "/and" starts from the required votes' common bits as 1 even though they share none.
        static const Rule rules[] = {
            {"/binary", &npa_binary_plugin, {kNone, 3}, kNone, kNone, 1000},
            {"/min", &npa_min_plugin, {7, kNone}, 9, 8, 7},
            {"/max", &npa_max_plugin, {7, 3}, 9, 8, 9},
            {"/sum", &npa_sum_plugin, {7, 3}, 9, 8, 27},
            {"/big sum", &npa_sum_plugin, {0xFFFFFFF0, 0xFF}, 1, kNone, 1000},
            {"/identity", &npa_identity_vector_plugin, {7, 3}, 9, 8, 8},
            {"/always", &npa_always_max_plugin, {7, kNone}, kNone, kNone, 1000},
            {"/or", &npa_or_plugin, {1, 4}, 8, 16, 29},
            {"/and", &npa_and_plugin, {1, 4}, 8, 16, 1},
            {"/not and", &npa_and_plugin, {1, kNone}, 8, 16, 0},
        };
        for (const Rule& rule : rules) {
            SCOPED_TRACE(rule.name);
            // A static node would be built for the first rule only, so each rule gets its own from
            // the heap, and it stays there.
            auto* node = new Node(rule.name, *rule.plugin, 0, 1000);
            npa_issue_scalar_request(client(rule.name), rule.required[0]);
            npa_issue_scalar_request(client(rule.name), rule.required[1]);
            npa_issue_scalar_request(client(rule.name, NPA_CLIENT_SUPPRESSIBLE), rule.suppressible);
            npa_issue_scalar_request(client(rule.name, NPA_CLIENT_SUPPRESSIBLE2),
                                     rule.suppressible2);
            // The order of the requests matters to "/identity", which follows the latest one: the
            // 8 of the last client, not the larger 9 before it.
            EXPECT_EQ(node->resource.handle->active_state, rule.state);
        }
    });
}

TEST(Requests, AModifiedValueStaysWithin32Bits) {
    run([] {
        // Without a limit on the resource, the values below are cut by the modification alone.
        static Node node("/r", npa_max_plugin, 0, kNpaNoLimit);
        npa_client* voter = client("/r");
        const auto after = [&](std::int32_t delta) {
            npa_modify_request(voter, delta);
            return node.resource.handle->active_state;
        };
        // From 0 the value goes to 5, and 5 - 7 stops at 0 instead of wrapping. From 0xFFFFFFF0
        // the large step stops at 0xFFFFFFFF, and the step back starts from there, not from the
        // sum that was cut off.
        EXPECT_EQ(after(5), 5u);
        EXPECT_EQ(after(-7), 0u);
        npa_issue_scalar_request(voter, 0xFFFFFFF0);
        EXPECT_EQ(after(0x7FFFFFFF), 0xFFFFFFFF);
        EXPECT_EQ(after(-1), 0xFFFFFFFE);
    });
}

TEST(Requests, AnImpulseMakesTheDriverLookAgain) {
    run([] {
        static Node plain("/plain"), forced("/forced", npa_max_plugin, kNpaImpulseForces);
        for (const char* name : {"/plain", "/forced"}) {
            npa_issue_scalar_request(client(name), 5);
            // The impulse client has no value of its own to add, so the state stays 5 on both
            // nodes. Two votes and two impulses make three calls: an impulse gets through to the
            // driver only where kNpaImpulseForces is set.
            npa_issue_impulse_request(client(name, NPA_CLIENT_IMPULSE));
        }
        EXPECT_EQ(g_asked, Asked({5, 5, 5}));
    });
}

// The value after one that need not wait is confirmed, even if it is the same.
TEST(Requests, FireAndForgetIsFollowedUp) {
    run([] {
        static Node node("/r");
        npa_client* voter = client("/r");
        const auto forget = [&](std::uint32_t value) {
            // Set anew each time, as the attribute holds for one request; the plain requests
            // further down must not inherit it.
            npa_set_request_attribute(voter, kNpaFireAndForget);
            npa_issue_scalar_request(voter, value);
        };
        forget(9);
        forget(9);
        EXPECT_EQ(g_asked, Asked({9}));
        // The same value again, but this one waits for the hardware and so has to confirm the 9
        // that was sent without waiting. It causes the second call. The request after it finds 9
        // confirmed and goes no further.
        npa_issue_scalar_request(voter, 9);
        npa_issue_scalar_request(voter, 9);
        EXPECT_EQ(g_asked, Asked({9, 9}));
    });
}

TEST(Requests, ClientsMayTurnFromRequiredToSuppressible) {
    run([] {
        static Node node("/r", npa_sum_plugin, kNpaTypeChange);
        const npa_resource& resource = *node.resource.handle;
        npa_client* a = client("/r");
        npa_issue_scalar_request(a, 30);
        npa_issue_scalar_request(client("/r"), 10);
        // The vote of 30 moves from one aggregate to the other and is counted once: 40 + 0 becomes
        // 10 + 30, and the sum stays 40. Turning back restores 40 + 0. The node needs
        // kNpaTypeChange for this.
        npa_set_client_type_suppressible(a);
        EXPECT_EQ(resource.required, 10u);
        EXPECT_EQ(resource.suppressible, 30u);
        EXPECT_EQ(resource.active_state, 40u);
        npa_set_client_type_required(a);
        EXPECT_EQ(resource.required, 40u);
        EXPECT_EQ(resource.suppressible, 0u);
    });
}

TEST(Requests, RefusedClientsSayWhy) {
    run([] {
        static Node node("/single", npa_max_plugin, kNpaSingleClient);
        npa_define_marker("/marker");
        // Must exist before the loop, as it takes the one place for NPA_CLIENT_REQUIRED that the
        // first row is refused.
        npa_client* only = client("/single");
        const struct {
            const char* resource;
            std::uint32_t type;
            const char* line;
        } refused[] = {
            {"/single", NPA_CLIENT_REQUIRED,
             "\tFAILED npa_new_client \"test\": resource \"/single\" only supports a SINGLE client "
             "of each type and already has one of type NPA_CLIENT_REQUIRED\n"},
            {"/single", NPA_CLIENT_VECTOR,
             "resource /single does not support client type NPA_CLIENT_VECTOR\n"},
            {"/marker", NPA_CLIENT_REQUIRED,
             "resource /marker does not support client type NPA_CLIENT_REQUIRED\n"},
            {"/nowhere", NPA_CLIENT_REQUIRED, "resource \"/nowhere\" does not exist\n"},
            {"/single", 0x20000, ""},
        };
        for (const auto& [resource, type, line] : refused) {
            EXPECT_EQ(client(resource, type), nullptr) << line;
            EXPECT_NE(log_text("NPA Log").find(line), std::string::npos) << line;
        }
        // The refused clients have left nothing in the list.
        EXPECT_EQ(node.resource.handle->clients, only);
    });
}

TEST(Requests, MisuseIsFatal) {
    using Step = void (*)();
    // In turn: no client, a type change on a node without kNpaTypeChange, a limit from a client of
    // another type, a vector from a scalar client, and a client name of 64 characters. The vector
    // itself is not null, so that step tests the type and not the pointer.
    constexpr Step kSteps[] = {
        [] { npa_issue_scalar_request(nullptr, 1); },
        [] { npa_set_client_type_suppressible(client("/r")); },
        [] { npa_issue_limit_max_request(client("/r"), 1); },
        [] { npa_issue_vector_request(client("/r"), 1, new std::uint32_t(1)); },
        [] { npa_create_sync_client("/r", std::string(64, 'x').c_str(), 64, 0, nullptr); },
    };
    for (const Step step : kSteps) {
        // The text looked for is the file name that the checks hand to ERR_FATAL, so renaming it
        // there breaks this test.
        EXPECT_FATAL(run([=] {
                         static Node node("/r");
                         step();
                     }),
                     "npa_client.c");
    }
}

// ---- Asynchronous clients

std::string g_told;
// Notes the event, the size and the state in force during the callback. The state shows that a
// client is told about one request before the worker goes on to the next.
void told(void*, std::uint32_t event, void* who, std::uint32_t size) {
    const auto* from = static_cast<npa_client*>(who);
    g_told += std::to_string(event) + ' ' + std::to_string(size) + ' ' +
              std::to_string(from->resource->active_state) + ';';
}

TEST(AsyncRequests, RunInTheirOrderAndTell) {
    run([] {
        static Node node("/r");
        npa_client* voter =
            npa_create_async_client("/r", "later", NPA_CLIENT_REQUIRED, told, nullptr, 0, nullptr);
        npa_issue_scalar_request(voter, 5);
        npa_issue_scalar_request(voter, 7);
        npa_issue_scalar_request(voter, 5);
        // Adds to the 5 posted just before, although no request has run yet, and so asks for 6.
        npa_modify_request(voter, 1);
        // Posting alone must not call the driver; the worker gets to the requests while this
        // thread sleeps.
        EXPECT_TRUE(g_asked.empty());
        testing_kernel::sleep_ms(10);
        // Each posted request has kept its own value instead of taking the newest one, and each
        // differs from the one before, so all four reach the driver.
        EXPECT_EQ(g_asked, Asked({5, 7, 5, 6}));
        EXPECT_EQ(g_told, "0 4 5;0 4 7;0 4 5;0 4 6;");
    });
}

TEST(AsyncRequests, OfADestroyedClientAreForgotten) {
    run([] {
        static Node node("/r");
        npa_client* voter = npa_create_async_client("/r", "later", NPA_CLIENT_REQUIRED, nullptr,
                                                    nullptr, 0, nullptr);
        npa_issue_scalar_request(voter, 5);
        testing_kernel::sleep_ms(10);
        npa_issue_scalar_request(voter, 7);
        npa_issue_scalar_request(voter, 8);
        npa_destroy_client(voter);
        testing_kernel::sleep_ms(10);
        // The 5 had time to run before the others were posted. 7 and 8 were still waiting when the
        // client was destroyed and are dropped. The 0 comes from withdrawing the vote of 5.
        EXPECT_EQ(g_asked, Asked({5, 0}));
        EXPECT_EQ(node.resource.handle->clients, nullptr);
    });
}

// The worker is at the first request when the client goes; a second one may be on its way.
TEST(AsyncRequests, ADestroyedClientLeavesNoVote) {
    run([] {
        static Node node("/r");
        node.node.driver = [](npa_resource* resource, npa_client* from, std::uint32_t state) {
            // Holds the worker inside the driver for 20 ms. The test sleeps only 10 ms before it
            // destroys the client, so the destruction falls into the middle of the first request.
            testing_kernel::sleep_ms(20);
            return note(resource, from, state);
        };
        for (const std::uint32_t requests : {1, 2}) {
            npa_client* voter = npa_create_async_client("/r", "later", NPA_CLIENT_REQUIRED, nullptr,
                                                        nullptr, 0, nullptr);
            for (std::uint32_t i = 0; i < requests; ++i) npa_issue_scalar_request(voter, 5 + i);
            testing_kernel::sleep_ms(10);
            npa_destroy_client(voter);
            // Long enough for the slow driver to finish the first request and the withdrawal, at
            // 20 ms each.
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(node.resource.handle->active_state, 0u) << requests;
        }
        // Both rounds look the same: the request under way ends with 5 and is followed by 0, and
        // the 6 of the second round never arrives.
        EXPECT_EQ(g_asked, Asked({5, 0, 5, 0}));
    });
}

// ---- Vectors

TEST(VectorRequests, AreCopiedByType) {
    run([] {
        static Node node("/v", npa_identity_vector_plugin, kNpaVector | kNpaTypeChange, 3);
        const npa_resource& resource = *node.resource.handle;
        npa_client* voter = client("/v", NPA_CLIENT_VECTOR);
        std::uint32_t words[] = {1, 2};
        npa_issue_vector_request(voter, 2, words);
        // Two words were given for three elements, and the missing one reads as 0.
        EXPECT_EQ(Asked(resource.required_vector, resource.required_vector + 3), Asked({1, 2, 0}));
        npa_query_result result;
        EXPECT_EQ(npa_query_by_client(voter, kNpaClientRequest, &result), kNpaQueryOk);
        EXPECT_EQ(result.type, kNpaQueryVector);
        // The query gives back the caller's array, while the resource works on words of its own.
        EXPECT_EQ(result.vector, words);
        // The words move with the type: they are cleared in the required vector and appear in the
        // suppressible one.
        npa_set_client_type_suppressible(voter);
        EXPECT_EQ(resource.required_vector[0], 0u);
        EXPECT_EQ(resource.suppressible_vector[1], 2u);
        npa_complete_request(voter);
        EXPECT_EQ(resource.suppressible_vector[1], 0u);
        // One call each for the request, the type change and the completion.
        EXPECT_EQ(g_asked, Asked({2, 2, 0}));
    });
}

TEST(VectorRequests, APluginChangeKeepsTheWordsAndLosesNoMemory) {
    run([] {
        static npa_plugin own = npa_identity_vector_plugin;
        // Changed before the node is defined, so that the resource is created for both vector
        // types.
        own.types = NPA_CLIENT_VECTOR | NPA_CLIENT_SUPPRESSIBLE2_VECTOR;
        static Node node("/v", own, kNpaVector, 2);
        const npa_resource& resource = *node.resource.handle;
        std::uint32_t words[] = {1, 2};
        npa_issue_vector_request(client("/v", NPA_CLIENT_VECTOR), 2, words);
        // Swaps the plugin and goes back, checking on the way where the state is kept. Under the
        // identity plugin it shares the required vector; afterwards it must not share
        // `semi_active_vector`, and the second word must still be 2. Returns the heap in use.
        const auto there_and_back = [&] {
            npa_change_resource_plugin("/v", &npa_identity_vector_plugin);
            EXPECT_EQ(resource.state_vector, resource.required_vector);
            npa_change_resource_plugin("/v", nullptr);
            EXPECT_NE(resource.state_vector, resource.semi_active_vector);
            EXPECT_EQ(resource.state_vector[1], 2u);
            return heap::record().used;
        };
        // The first round sets the mark, so memory that is taken once and then kept does not
        // count. A second round that needs more than the first has lost some.
        const std::uint32_t used = there_and_back();
        EXPECT_EQ(there_and_back(), used);
    });
}

// ---- Requests that a driver hands on

npa_node_dependency g_rails[] = {{"/rail", NPA_CLIENT_REQUIRED},
                                 {"/rail", NPA_CLIENT_SUPPRESSIBLE}};

// Sends the two aggregates on as separate requests, through one dependency for each kind on the
// same resource. Merging them into `state` would lose which part is suppressible.
std::uint32_t forward(npa_resource* resource, npa_client* current, std::uint32_t state) {
    if (current->type != NPA_CLIENT_RESERVED2) {
        npa_issue_dependency_request(current, g_rails[0].handle, resource->required,
                                     g_rails[1].handle, resource->suppressible);
    }
    return state;
}

TEST(DependencyRequests, KeepTheKindOfTheVote) {
    run([] {
        // Defined before "/chip", which depends on it and passes requests to it.
        static Node rail("/rail");
        static npa_resource_definition resource = {.name = "/chip",
                                                   .units = "n/a",
                                                   .max = 100,
                                                   .plugin = &npa_max_plugin,
                                                   .attributes = kNpaTypeChange};
        static npa_node_definition node = {.name = "/chip",
                                           .driver = forward,
                                           .dependency_count = 2,
                                           .dependencies = g_rails,
                                           .resource_count = 1,
                                           .resources = &resource};
        npa_define_node(&node, nullptr, nullptr, nullptr);
        const npa_resource& below = *rail.resource.handle;

        npa_client* voter = client("/chip");
        npa_issue_scalar_request(voter, 30);
        // The required 30 stays as it is below, and only the suppressible part is new. The rail
        // takes the larger of the two, so its driver hears 50 after 30.
        npa_issue_scalar_request(client("/chip", NPA_CLIENT_SUPPRESSIBLE), 50);
        EXPECT_EQ(below.required, 30u);
        EXPECT_EQ(below.suppressible, 50u);
        EXPECT_EQ(g_asked, Asked({30, 50}));

        // Both aggregates move with one call of the driver below.
        const std::uint32_t sequence = below.sequence;
        npa_issue_scalar_request(voter, 60);
        // The required part falls from 60 to 0 while the suppressible part rises from 50 to 60.
        // Taken one after the other in that order, these would show the driver below a passing 50;
        // taken together, it hears 60 again.
        npa_set_client_type_suppressible(voter);
        EXPECT_EQ(below.required, 0u);
        EXPECT_EQ(below.suppressible, 60u);
        EXPECT_EQ(g_asked, Asked({30, 50, 60, 60}));
        // Two requests above give four below, but the counter has moved by two steps of 256, one
        // for each pair.
        EXPECT_EQ(below.sequence - sequence, 2 * 256u);
    });
}

}  // namespace
