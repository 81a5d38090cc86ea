/*
 * Checks how names, nodes and resources come into being, wait for one another and go away, along
 * with queries, plugins, logs, lockless mode and remote resources. Each test defines nodes inside
 * `testing_npa::run`, and callbacks and drivers append to `g_trace`, so a compared trace checks
 * both what happened and in what order. The definitions are static because the framework keeps
 * pointers to them and writes handles back into them.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/power/npa/events.h"
#include "core/power/npa/query.h"
#include "core/power/npa/remote.h"
#include "core/power/npa/testing.h"
#include "platform/testing/fatal.h"

namespace {

using testing_kernel::sleep_ms;
using testing_npa::log_text;
using testing_npa::run;

std::string g_trace;

// Notes the names that callbacks tell about.
void told(void* context, std::uint32_t event, void* name, std::uint32_t length) {
    // News about a name carries event 0, the name as payload and its length as size; the context
    // serves as a prefix that shows which registration spoke.
    EXPECT_EQ(event, 0u);
    g_trace +=
        static_cast<const char*>(context) + std::string(static_cast<char*>(name), length) + ' ';
}
// Contexts and definition data are plain `void*`, so the const of a literal has to be cast away;
// the text is only read.
void* as(const char* text) { return const_cast<char*>(text); }

// The maximum of 9 bounds the states used here and is what the queries for the maxima return.
npa_resource_definition resource(const char* name) {
    return {.name = name, .units = "n/a", .max = 9, .plugin = &npa_max_plugin};
}

// Holds one resource and at most one dependency. Only the pointers are stored, so both must
// outlive the node.
npa_node_definition node_of(const char* name, npa_resource_definition* resources,
                            npa_node_dependency* dependency = nullptr) {
    return {.name = name,
            .driver = npa_take_state,
            .dependency_count = dependency != nullptr,
            .dependencies = dependency,
            .resource_count = 1,
            .resources = resources};
}

// Gives ~0 when the query fails, which the tests read as "not there"; the states used here stay
// far below it.
std::uint32_t state_of(const char* name) {
    npa_query_result result{};
    return npa_query_by_name(name, kNpaActiveState, &result) == kNpaQueryOk ? result.value : ~0u;
}

TEST(Graph, ANodeAppearsWithItsLastDependency) {
    run([] {
        static npa_resource_definition below = resource("/below"), above = resource("/above");
        static npa_node_dependency dependency = {"/below", NPA_CLIENT_REQUIRED};
        static npa_node_definition below_node = node_of("below", &below);
        static npa_node_definition above_node = node_of("above", &above, &dependency);

        const std::uint32_t initial = 4;
        // "/below" does not exist yet, so the node is only noted: no callback runs, and the
        // initial state 4 is kept for later.
        npa_define_node(&above_node, &initial, told, as("defined:"));
        npa_resource_available_cb("/above", told, as("waited:"));
        EXPECT_EQ(g_trace, "");
        EXPECT_EQ(state_of("/above"), ~0u);

        // One call completes both nodes, the dependency first. The node callbacks are told node
        // names, while the waiting one is told the resource name.
        npa_define_node(&below_node, nullptr, told, as("defined:"));
        EXPECT_EQ(g_trace, "defined:below defined:above waited:/above ");
        EXPECT_EQ(state_of("/above"), 4u);
        ASSERT_NE(dependency.handle, nullptr);
        // The dependency's handle is the client through which the upper node makes its requests to
        // "/below".
        EXPECT_EQ(dependency.handle->resource, below.handle);

        // The name exists by now, so the callback runs within this call.
        npa_resource_available_cb("/above", told, as("at once:"));
        EXPECT_NE(g_trace.find("at once:/above"), std::string::npos);
    });
}

TEST(Graph, IsTornDownFromTheTop) {
    static npa_resource_definition below = resource("/below"), above = resource("/above");
    static npa_node_dependency dependency = {"/below", NPA_CLIENT_REQUIRED};
    static npa_node_definition below_node = node_of("below", &below);
    static npa_node_definition above_node = node_of("above", &above, &dependency);
    // Passes its state down through the dependency, so the request for 5 on the alias must also
    // show as 5 on "/below".
    above_node.driver = [](npa_resource*, npa_client*, std::uint32_t state) {
        npa_issue_scalar_request(dependency.handle, state);
        return state;
    };
    const auto build = [] {
        npa_define_node(&above_node, nullptr, nullptr, nullptr);
        npa_define_node(&below_node, nullptr, nullptr, nullptr);
        npa_alias_resource("/above", "/alias", nullptr, nullptr);
        npa_define_marker("/marker");
        npa_client* client = npa_create_sync_client("/alias", "c", NPA_CLIENT_REQUIRED, 0, nullptr);
        npa_issue_scalar_request(client, 5);
        // Leaves an event on the lower resource, so that the teardown also meets a resource with
        // an event on it.
        npa_create_event("/below", "e", NPA_TRIGGER_CHANGE_EVENT, told, nullptr);
        sleep_ms(10);
    };
    // Somebody still waits for a name that was never defined, and tearing down the graph is fatal
    // then.
    EXPECT_FATAL(run([] {
                     npa_resource_available_cb("/never", told, nullptr);
                     npa_destroy_graph();
                 }),
                 "npa_graph.c");
    run([=] {
        // The second round builds from the same static definitions, which shows that the teardown
        // leaves them fit for use again.
        for (int i = 0; i < 2; ++i) {
            build();
            EXPECT_EQ(state_of("/below"), 5u);
            npa_destroy_graph();
            EXPECT_EQ(state_of("/below"), ~0u);
        }
    });
}

TEST(Graph, AliasesMarkersAndLists) {
    run([] {
        static const char* const names[] = {"/alias", "/marker", "/dev/null"};
        // "/dev/null" is not defined in this test; it has to exist already for the list to
        // complete. The callback gets the array itself, and the size is the number of names, 3,
        // not bytes.
        npa_resources_available(
            names, 3,
            [](void*, std::uint32_t, void* all, std::uint32_t count) {
                EXPECT_EQ(all, names);
                g_trace += "all " + std::to_string(count) + ' ';
            },
            nullptr);
        npa_listen_for_resources(told, as("new:"));
        // Drops whatever was told about names that existed before, so the trace holds only what
        // follows.
        g_trace.clear();

        // An alias of a missing resource waits as well: "/alias" stays unknown until "/real" is
        // defined.
        npa_alias_resource("/real", "/alias", told, as("alias:"));
        npa_define_marker("/marker");
        EXPECT_EQ(g_trace, "new:/marker ");
        // The result is null too, but the unknown name is reported first.
        EXPECT_EQ(npa_query_by_name("/alias", kNpaMax, nullptr), kNpaQueryUnknown);

        static npa_resource_definition real = resource("/real");
        static npa_node_definition node = node_of("real", &real);
        npa_define_node(&node, nullptr, nullptr, nullptr);
        // The resource comes first, then the alias that hangs on it, then the alias's own
        // callback. The list of three is last, as it lacked only "/alias".
        EXPECT_EQ(g_trace, "new:/marker new:/real new:/alias alias:/alias all 3 ");

        npa_client* client = npa_create_sync_client("/alias", "test", 64, 0, nullptr);
        npa_issue_scalar_request(client, 3);
        EXPECT_EQ(state_of("/real"), 3u);
    });
}

TEST(Graph, ANameIsDefinedOnce) {
    using Step = void (*)();
    // The first three define "/r" again, as a marker, an alias and a node's resource. The last
    // uses a fresh name and fails because of its attributes: a marker takes none but 8.
    constexpr Step kAgain[] = {
        [] { npa_define_marker("/r"); },
        [] { npa_alias_resource("/other", "/r", nullptr, nullptr); },
        [] {
            static npa_resource_definition again = resource("/r");
            static npa_node_definition node = node_of("again", &again);
            npa_define_node(&node, nullptr, nullptr, nullptr);
        },
        [] { npa_define_marker_with_attributes("/new", 1); },
    };
    for (const Step step : kAgain) {
        EXPECT_FATAL(run([=] {
                         npa_define_marker_with_attributes("/r", 8);
                         step();
                     }),
                     "npa_");
    }
}

TEST(Graph, QueriesAnswerOrSayWhyNot) {
    run([] {
        static npa_resource_definition all = resource("/r");
        // Answers only id 4096 and never sets the type, so a 9 left in the type shows that nobody
        // else filled it in.
        all.query = [](npa_resource*, std::uint32_t id, npa_query_result* result) {
            result->value = 77;
            return id == 4096 ? kNpaQueryOk : std::uint32_t{kNpaQueryUnsupported};
        };
        static npa_node_definition node = node_of("r", &all);
        const std::uint32_t initial = 5;
        npa_define_node(&node, &initial, nullptr, nullptr);
        npa_define_marker("/marker");
        // The initial 5 is a state but not a request, so the request state stays 0. Id 5 is
        // refused with type 3 and value 0, while the marker and the unknown name leave the result
        // as it was.
        const struct {
            const char* name;
            std::uint32_t id, status, type, value;
        } cases[] = {
            {"/r", kNpaActiveState, 0, 0, 5},
            {"/r", kNpaRequestState, 0, 0, 0},
            {"/r", kNpaActiveMax, 0, 0, 9},
            {"/r", kNpaMax, 0, 0, 9},
            {"/r", kNpaDisabled, 0, 0, 0},
            {"/r", kNpaResourceAttributes, 0, 1, 0x80},
            {"/r", kNpaNodeAttributes, 0, 1, 0},
            {"/r", 5, 1, 3, 0},
            {"/r", 4096, 0, 9, 77},
            {"/marker", kNpaActiveState, 1, 9, 9},
            {"/unknown", kNpaActiveState, 2, 9, 9},
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.name) + ' ' + std::to_string(c.id));
            // Prefilled with 9 so that untouched fields can be told from answered ones.
            npa_query_result result = {9, 0, {9}};
            EXPECT_EQ(npa_query_by_name(c.name, c.id, &result), c.status);
            EXPECT_EQ(result.type, c.type);
            EXPECT_EQ(result.value, c.value);
        }
        EXPECT_EQ(npa_query_by_name("/r", kNpaActiveState, nullptr), kNpaQueryNoResult);
    });
}

// ---- Nodes that come and go

TEST(EnabledNodes, RequestsWaitWhileTheCodeIsAway) {
    run([] {
        static npa_resource_definition all = resource("/r");
        static npa_node_definition node = node_of("r", &all);
        npa_enable_node(&node, nullptr);
        npa_client* client = npa_create_sync_client("/r", "test", 64, 0, nullptr);
        npa_issue_scalar_request(client, 2);

        npa_disable_node(&node);
        // The request blocks while the node is disabled, so it needs a thread of its own; this one
        // has to go on to enable the node.
        testing_kernel::spawn("asker", 90, [=] {
            npa_issue_scalar_request(client, 6);
            g_trace += "done ";
        });
        sleep_ms(20);
        EXPECT_EQ(g_trace, "");
        // Queries still work in the meantime and give the last state, 2.
        EXPECT_EQ(state_of("/r"), 2u);

        // The driver is exchanged while the node is disabled and nothing can call it.
        node.driver = [](npa_resource*, npa_client* from, std::uint32_t state) {
            g_trace += from->name + std::to_string(state) + ' ';
            return state;
        };
        npa_enable_node(&node, nullptr);
        sleep_ms(20);
        // Enabling first hands the new driver the old state, 2, under the name "r", and only then
        // lets the waiting request for 6 through.
        EXPECT_EQ(g_trace, "r2 test6 done ");
        EXPECT_EQ(state_of("/r"), 6u);
        // Enabling a node twice does no harm beyond a warning in the log.
        npa_enable_node(&node, nullptr);
        EXPECT_NE(log_text("NPA Log").find("WARNING - enabling node that is not disabled"),
                  std::string::npos);
    });
}

TEST(EnabledNodes, OneDisabledBeforeItsCreationWaitsForBoth) {
    for (const bool dependency_first : {true, false}) {
        // Each order runs in a process of its own, so the function's statics start afresh; the
        // exit code carries the verdict.
        EXPECT_EXIT(run([=] {
                        static npa_resource_definition all = resource("/r");
                        static npa_node_dependency dependency = {"/late", kNpaNoClient};
                        static npa_node_definition node = node_of("r", &all, &dependency);
                        npa_enable_node(&node, nullptr);
                        // The node is still waiting for "/late", so it is disabled before it was
                        // ever created. From here on it needs both the marker and a second
                        // enabling.
                        npa_disable_node(&node);
                        if (dependency_first) npa_define_marker("/late");
                        static npa_resource_definition other = resource("/user");
                        static npa_node_dependency on_it = {"/r", NPA_CLIENT_REQUIRED};
                        static npa_node_definition user = node_of("user", &other, &on_it);
                        npa_define_node(&user, nullptr, nullptr, nullptr);
                        if (!dependency_first) npa_enable_node(&node, nullptr);
                        // Only one of the two conditions is met at this point, in either order, so
                        // "/r" must not exist yet.
                        const bool early = state_of("/r") != ~0u;
                        if (dependency_first) npa_enable_node(&node, nullptr);
                        if (!dependency_first) npa_define_marker("/late");
                        // Once both are met, "/r" appears, and with it "/user", which depends on
                        // it.
                        std::_Exit(!early && state_of("/r") == 0 && state_of("/user") == 0 ? 0 : 1);
                    }),
                    testing::ExitedWithCode(0), "");
    }
}

// ---- Other rules and logs

TEST(Graph, APluginIsReplacedWithItsClients) {
    run([] {
        static npa_resource_definition all = resource("/r");
        static npa_node_definition node = node_of("r", &all);
        npa_define_node(&node, nullptr, nullptr, nullptr);
        npa_client* a = npa_create_sync_client("/r", "a", 64, 0, nullptr);
        npa_client* b = npa_create_sync_client("/r", "b", 64, 0, nullptr);
        npa_issue_scalar_request(a, 3);
        npa_issue_scalar_request(b, 4);

        static npa_plugin counting = npa_sum_plugin;
        // A copy of the sum plugin whose `create` notes the clients handed over to it.
        counting.create = [](npa_client* client) { g_trace += client->name; };
        npa_change_resource_plugin("/r", &counting);
        // The clients are taken over newest first, b before a.
        EXPECT_EQ(g_trace, "ba");
        npa_issue_scalar_request(b, 2);
        // The requests survive the exchange: a's 3 and b's new 2 add up to 5.
        EXPECT_EQ(state_of("/r"), 5u);
        // Null brings back the plugin of the definition. With requests of 3 and 1 the maximum is
        // 3, where the sum would be 4.
        npa_change_resource_plugin("/r", nullptr);
        npa_issue_scalar_request(b, 1);
        EXPECT_EQ(state_of("/r"), 3u);
    });
}

TEST(Graph, LogsAreRedirectedByNameOrPrefix) {
    run([] {
        static npa_resource_definition all[] = {resource("/a/b"), resource("/a/c"), resource("/d")};
        static npa_node_definition nodes[] = {node_of("b", &all[0]), node_of("c", &all[1]),
                                              node_of("d", &all[2])};
        for (npa_node_definition& node : nodes) npa_define_node(&node, nullptr, nullptr, nullptr);
        npa_client* client = npa_create_sync_client("/a/c", "test", 64, 0, nullptr);
        ULogHandle other;
        ULogFront_CreateLog(&other, "Other", 0x400, 0, 0);

        // The prefix "/a/" takes in "/a/b" and "/a/c" but not "/d".
        EXPECT_EQ(npa_log_by_handle(other, "/a/..."), 0);
        EXPECT_EQ(all[0].handle->log, other);
        // The client logged where its resource did, so it moves along.
        EXPECT_EQ(client->log, other);
        EXPECT_NE(all[2].handle->log, other);
        EXPECT_EQ(npa_log_by_handle(other, "/d"), 0);
        EXPECT_EQ(all[2].handle->log, other);
        // No slash before the dots, dots that are not at the end, and dots with nothing before
        // them.
        for (const char* wrong : {"/a...", "/.../b", "..."}) {
            EXPECT_EQ(npa_log_by_handle(other, wrong), -1) << wrong;
        }
    });
}

TEST(Graph, LocklessModeSkipsLocks) {
    run([] {
        npa_client* sleeper =
            npa_create_sync_client("/core/mutex/lockless_mode", "sleep", 64, 0, nullptr);
        core_mutex* busy = core_mutex_create(kCoreMutexPlain, 0);
        testing_kernel::spawn("owner", 90, [=] {
            core_mutex_lock(busy);
            sleep_ms(1000);
        });
        // Lets the owner take the mutex, which it then holds for the rest of the test.
        sleep_ms(10);
        EXPECT_NE(core_mutex_try_lock(busy), 0);
        npa_issue_scalar_request(sleeper, 1);
        // Succeeds although the owner still holds the mutex, because the request for 1 switched
        // the locks off; completing that request switches them on again.
        EXPECT_EQ(core_mutex_lock(busy), 0);
        npa_complete_request(sleeper);
        EXPECT_NE(core_mutex_try_lock(busy), 0);
        const std::string log = log_text("NPA Lockless Log");
        const std::size_t disabled = log.find("coremutex_lockless_mode_toggle: locks disabled");
        // The search starts at the first message, so the order is checked as well; if that one is
        // missing, this search fails too.
        EXPECT_NE(log.find("coremutex_lockless_mode_toggle: locks enabled", disabled), log.npos);
    });
}

// ---- Remote resources, over a protocol made here

std::uint32_t send(npa_resource* resource, npa_client*, std::uint32_t state) {
    // The protocol's own resource has no data and is left out of the trace; a remote one carries
    // its prefix here.
    const auto* prefix = static_cast<const char*>(resource->definition->data);
    if (prefix != nullptr) g_trace += prefix + std::to_string(state) + ' ';
    return state;
}

TEST(Remote, IsDefinedWithItsProtocol) {
    run([] {
        static npa_remote_definition far = {.local_name = "/near",
                                            .remote_name = "far",
                                            .protocol = "/protocol",
                                            .plugin = &npa_max_plugin,
                                            .units = "n/a",
                                            .data = as("far")};
        // Neither the protocol nor "/init/rpm" exists yet, and the definition waits for both.
        npa_remote_define_resource_cb(&far, 3, told, as("remote:"));

        static npa_resource_definition protocol = resource("/protocol");
        protocol.query = npa_remote_protocol_query;
        static npa_node_definition node = node_of("protocol", &protocol);
        node.driver = send;
        npa_define_node(&node, nullptr, nullptr, nullptr);
        // The protocol alone is not enough; the handle appears once the marker is defined.
        EXPECT_EQ(far.handle, nullptr);
        npa_define_marker("/init/rpm");
        ASSERT_NE(far.handle, nullptr);
        npa_issue_scalar_request(npa_create_sync_client("/near", "test", 64, 0, nullptr), 8);
        // The initial 3 is sent before the callback hears of the resource. Both states go through
        // the protocol node's driver with the data of the remote definition.
        EXPECT_EQ(g_trace, "far3 remote:/near far8 ");

        npa_query_result result{};
        EXPECT_EQ(npa_query_by_name("/near", kNpaNodeAttributes, &result), kNpaQueryOk);
        EXPECT_EQ(result.type, kNpaQueryAttributes);
    });
}

}  // namespace
