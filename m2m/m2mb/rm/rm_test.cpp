#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/os/making.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/rm/support.h"
#include "m2m/m2mb/rm/testing.h"

namespace {

using testing_rm::Client;

constexpr std::uint32_t kFamily = M2MB_FAMILY_GPIO;

struct Named {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t handle;
    const char* name;
    std::uint32_t number;
    std::uint32_t newer;  // not in older libraries
};

struct {
    Named seen;
    std::string name;
    std::vector<std::uint32_t> released;
} g;

std::int32_t serve(std::uint32_t subfunction, void* request, void* response, M2MB_RM_CLIENT_T*) {
    if (subfunction != 0) return M2MB_REQIND_NOT_SERVED;
    auto& named = *static_cast<Named*>(request);
    g.seen = named;
    g.name = named.name != nullptr ? named.name : "";
    named.number = 77;
    static_cast<M2MB_RESPONSE_T*>(response)->word = 5;
    return M2MB_RESULT_SUCCESS;
}

constexpr std::uint16_t kSizes[] = {20};
constexpr M2MB_RM_POINTER_T kPointers[] = {{0, 8, M2MB_RM_TEXT}};
constexpr M2MB_RM_FAMILY_T kRow = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .pointers = kPointers,
    .dispatch = serve,
    .release = [](std::uint32_t internal) { g.released.push_back(internal); },
};

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        m2mb_os_init();
        m2mb_rm_register_family(kFamily, kRow);
        m2mb_rm_start();
        body();
    });
}

TEST(Requests, AreCheckedFirst) {
    run([] {
        Client client = testing_rm::new_client();
        Client stranger;
        stranger.context = 0x1234;
        Named request{sizeof request, 0, 0, nullptr, 0, 0};
        M2MB_RESPONSE_T response{};
        const struct {
            Client& client;
            std::uint32_t family, subfunction;
            std::int32_t result;
        } cases[] = {{stranger, kFamily, 0, 3}, {stranger, 30, 0, 3},
                     {client, 30, 0, 1},        {client, M2MB_FAMILY_SMS, 0, 2},  // has no row
                     {client, kFamily, 1, 2},   {client, M2MB_FAMILY_RM, 2, 2},
                     {client, kFamily, 0, 0}};
        for (const auto& c : cases) {
            EXPECT_EQ(c.client.send(c.family, c.subfunction, &request, &response), c.result)
                << c.family << ' ' << c.subfunction;
        }
        EXPECT_EQ(m2mb_rm_entry(M2MB_REQUEST, 0, 0), 11);
        EXPECT_EQ(m2mb_rm_entry(M2MB_REQUEST_NOTHING, 0, 0), 0);
        EXPECT_EQ(m2mb_rm_entry(3, 0, 0), -5);

        // Only the key of a registration makes a client.
        std::uint16_t size = 2;
        m2mb_data record{32, 0, 1, 2, 0, 0, 0, 0, &size, &response, 0};
        response.size = sizeof response;
        EXPECT_EQ(m2mb_rm_entry(M2MB_REQUEST, 0, reinterpret_cast<std::uint32_t>(&record)), 0);
        EXPECT_EQ(response.word, 1u);
    });
}

TEST(Requests, TellWhichServicesAreReady) {
    run([] {
        M2MB_QUERY_RESULT_T result{0, 99};
        M2MB_QUERY_T query{sizeof query, 0, 0, &result};
        const auto ask = [&](std::uint16_t selector) {
            query.selector = selector;
            return m2mb_rm_entry(M2MB_REQUEST_QUERY, 0, reinterpret_cast<std::uint32_t>(&query));
        };
        EXPECT_EQ(ask(0), 0);
        EXPECT_EQ(result.value, 2u);
        EXPECT_EQ(ask(1), -4);
        EXPECT_EQ(result.value, 0u);
        EXPECT_EQ(ask(2), -4);
    });
}

// Modules of any age: the record is widened with zeros, or cut.
TEST(Requests, OfOtherSizesRun) {
    run([] {
        Client client = testing_rm::new_client();
        struct {
            Named request;
            std::uint32_t beyond;
        } given;
        const struct {
            std::uint16_t request, response;
            std::int32_t result;
            std::uint32_t newer;
        } cases[] = {{20, 16, 0, 9}, {16, 16, 0, 0}, {12, 16, 0, 0},
                     {24, 16, 9, 9}, {20, 20, 9, 9}, {20, 6, 0, 9}};
        for (const auto& c : cases) {
            given = {{c.request, 0, 4, "name", 8, 9}, 10};
            std::uint32_t response[5] = {c.response, 0xAAAAAAAA, 1, 2, 3};
            EXPECT_EQ(client.send(kFamily, 0, &given, response), c.result) << c.request;
            EXPECT_EQ(g.seen.size, 20u);
            EXPECT_EQ(g.seen.newer, c.newer);
            EXPECT_EQ(g.name, "name");
            // What goes back, in the sizes of the module.
            EXPECT_EQ(given.request.size, c.request);
            EXPECT_EQ(given.request.number, c.request > 12 ? 77u : 8u);
            EXPECT_STREQ(given.request.name, "name");
            EXPECT_EQ(response[0], c.response);
            EXPECT_EQ(response[1], c.response == 6 ? 0xAAAA0005 : 5u);
            EXPECT_EQ(response[4], 3u);
        }
        // Without a response, and without both.
        given = {{20, 0, 4, nullptr, 8, 9}, 10};
        EXPECT_EQ(client.send(kFamily, 0, &given, nullptr), 0);
        EXPECT_EQ(client.send(M2MB_FAMILY_RM, 0, nullptr, nullptr), 11);
    });
}

TEST(Handles, AreUniqueOnBothSides) {
    run([] {
        auto* client = reinterpret_cast<M2MB_RM_CLIENT_T*>(testing_rm::new_client().context);
        EXPECT_EQ(m2mb_rm_handle_get(client, kFamily, M2MB_RM_TO_INTERNAL, 1), 0u);
        EXPECT_EQ(m2mb_rm_handle_add(client, kFamily, 10, 1), 1);
        EXPECT_EQ(m2mb_rm_handle_add(client, kFamily, 10, 2), 0);
        EXPECT_EQ(m2mb_rm_handle_add(client, kFamily, 20, 1), 0);
        EXPECT_EQ(m2mb_rm_handle_add(client, kFamily, 20, 2), 1);
        EXPECT_EQ(m2mb_rm_handle_get(client, kFamily, M2MB_RM_TO_INTERNAL, 2), 20u);
        EXPECT_EQ(m2mb_rm_handle_get(client, kFamily, M2MB_RM_TO_USER, 10), 1u);
        EXPECT_EQ(m2mb_rm_handle_get(client, kFamily, 3, 10), 0u);
        EXPECT_EQ(m2mb_rm_handle_get(client, M2MB_FAMILY_UART, M2MB_RM_TO_USER, 10), 0u);
        EXPECT_EQ(m2mb_rm_handle_remove(client, kFamily, M2MB_RM_BY_INTERNAL, 1), 0);
        EXPECT_EQ(m2mb_rm_handle_remove(client, kFamily, M2MB_RM_BY_INTERNAL, 10), 1);
        EXPECT_EQ(m2mb_rm_handle_remove(client, kFamily, M2MB_RM_BY_USER, 2), 1);
        EXPECT_EQ(m2mb_rm_handle_remove(client, kFamily, M2MB_RM_BY_USER, 2), 0);
    });
}

// Where one task could end what another one works with.
TEST(Requests, MayComeOneByOne) {
    run([] {
        static int running, most;
        static M2MB_RM_FAMILY_T row = kRow;
        row.dispatch = [](std::uint32_t, void*, void*, M2MB_RM_CLIENT_T*) -> std::int32_t {
            most = std::max(most, ++running);
            testing_kernel::sleep_ms(10);
            --running;
            return M2MB_RESULT_SUCCESS;
        };
        m2mb_rm_register_family(kFamily, row);
        static Client client = testing_rm::new_client();
        for (const bool one_by_one : {true, false}) {
            row.one_by_one = one_by_one;
            most = 0;
            for (int i = 0; i < 2; ++i) {
                testing_kernel::spawn("caller", 100,
                                      [] { client.send(kFamily, 0, nullptr, nullptr); });
            }
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(most, one_by_one ? 1 : 2);
        }
    });
}

// ---- Events

struct Taken {
    std::uint32_t handle, event;
    std::string data;
};
std::vector<Taken> taken;
std::vector<std::string> task_names;  // that have brought them
std::uint32_t slow_ms;

std::uint32_t take(std::uint32_t, M2MB_RM_RECEIVER_T*, m2mb_data* record) {
    const auto& payload = *static_cast<M2MB_RM_IND_T*>(record->request);
    EXPECT_EQ(record->client, 3u);
    EXPECT_EQ(record->target, payload.client);
    EXPECT_EQ(record->subfunction, payload.event);
    taken.push_back({payload.handle,
                     payload.event,
                     {static_cast<const char*>(payload.data), payload.data_size}});
    kernel::ThreadInfo task;
    kernel::thread_info(kernel::current(), &task);
    task_names.push_back(task.name);
    testing_kernel::sleep_ms(slow_ms);
    return 0;
}

M2MB_RM_RECEIVER_T::Ends ends{nullptr, take};

// A client that has told the family where its events go.
Client listener() {
    Client client = testing_rm::new_client();
    client.receiver.delivery = M2MB_DELIVERY_CALL;
    client.receiver.ends = &ends;
    return client;
}

M2MB_RM_CLIENT_T* context(const Client& client) {
    return reinterpret_cast<M2MB_RM_CLIENT_T*>(client.context);
}

TEST(Events, ReachTheReceiverWithACopyOfTheirData) {
    run([] {
        Client client = listener();
        char data[] = "data";
        m2mb_rm_event(kFamily, 10, 1, 4, data, context(client));
        testing_kernel::sleep_ms(10);
        EXPECT_TRUE(taken.empty()) << "it has not asked for them";

        client.send(kFamily, 1, nullptr, nullptr);
        m2mb_rm_handle_add(context(client), kFamily, 10, 1);
        m2mb_rm_event(kFamily, 10, 2, 4, data, context(client));
        data[0] = 'x';
        m2mb_rm_event(kFamily, 10, 3, 0, nullptr, &data);  // nobody
        testing_kernel::sleep_ms(10);
        ASSERT_EQ(taken.size(), 1u);
        EXPECT_EQ(taken[0].handle, 1u);
        EXPECT_EQ(taken[0].event, 2u);
        EXPECT_EQ(taken[0].data, "data");
    });
}

// A module waits for what its own call has brought, however little is left for modules.
TEST(Events, ComeAlsoOutOfTheFirmwaresReserve) {
    run([] {
        Client client = listener();
        client.send(kFamily, 1, nullptr, nullptr);
        m2mb_rm_handle_add(context(client), kFamily, 10, 1);
        m2mb_os_malloc(os::heap_free() - os::heap_reserve);
        static kernel::Thread* const modules = kernel::current();
        os::serves_module = [] { return kernel::current() == modules; };
        m2mb_rm_event(kFamily, 10, 2, 0, nullptr, context(client));
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(taken.size(), 1u);
    });
}

// The way that a module's library takes them: by a queue, and with a reply.
TEST(Events, GoThroughQueues) {
    run([] {
        Client client = listener();
        static M2MB_RM_RECEIVER_T::Ends queue{m2mb::make_queue("events", 2, 80), nullptr};
        client.receiver = {11, M2MB_DELIVERY_QUEUE, 22, &queue, 0, nullptr};
        client.send(kFamily, 1, nullptr, nullptr);
        std::uint32_t sizes[3];
        m2mb_os_getMemInfo(1, &sizes[0]);
        for (std::uint32_t i = 0; i < 2; ++i) {
            m2mb_rm_event(kFamily, 0, i, 5, "data", context(client));
            M2MB_RM_MESSAGE_T message{};
            ASSERT_EQ(m2mb_os_q_rx(queue.queue, &message, 10), M2MB_OS_SUCCESS);
            M2MB_RM_DELIVERY_T& delivery = *message.delivery;
            EXPECT_EQ(message.zero, 0u);
            EXPECT_EQ(delivery.envelope->word_0, 11u);
            EXPECT_EQ(delivery.envelope->delivery, M2MB_DELIVERY_QUEUE);
            EXPECT_EQ(delivery.envelope->word_2, 22u);
            EXPECT_EQ(delivery.envelope->queues->receive, queue.queue);
            EXPECT_EQ(delivery.record->subfunction, i);
            const auto& payload = *static_cast<M2MB_RM_IND_T*>(delivery.record->request);
            EXPECT_STREQ(static_cast<const char*>(payload.data), "data");
            delivery.result = 1;
            m2mb_os_q_tx(delivery.envelope->queues->reply, &message, 0, 0);
            testing_kernel::sleep_ms(10);
        }
        m2mb_os_getMemInfo(1, &sizes[1]);
        EXPECT_EQ(sizes[0], sizes[1]) << "nothing is left behind";
    });
}

TEST(Events, TakeMoreTasksOnDemand) {
    run([] {
        Client client = listener();
        client.send(kFamily, 1, nullptr, nullptr);
        slow_ms = 100;
        for (int round = 0; round < 2; ++round) {
            task_names.clear();
            for (int i = 0; i < 4; ++i) {
                m2mb_rm_event(kFamily, 0, 1, 0, nullptr, context(client));
            }
            testing_kernel::sleep_ms(200);
            const std::vector<std::string> wanted{"Tsupp0", "Tsupp1", "Tsupp2",
                                                  round == 0 ? "TsuppDyn3" : "TsuppDyn4"};
            EXPECT_EQ(task_names, wanted);
            EXPECT_EQ(rm::most_on_demand(), 1u);
        }
    });
}

std::vector<std::uint32_t> numbers() {
    std::vector<std::uint32_t> numbers;
    for (const Taken& one : taken) numbers.push_back(one.event);
    return numbers;
}

// Nobody waits: neither the service, nor another client, nor the client's own timers.
TEST(Events, OfAClientThatIsBehindFollowInTheirOrder) {
    run([] {
        Client slow = listener();
        Client other = listener();
        slow.send(kFamily, 1, nullptr, nullptr);
        other.send(kFamily, 1, nullptr, nullptr);
        slow_ms = 1000;
        const std::uint32_t start = m2mb_os_getSysTicks();
        for (std::uint32_t i = 0; i < 12; ++i) {
            m2mb_rm_event(kFamily, 0, i, 0, nullptr, context(slow));
        }
        M2MB_RM_LATE_T timer = m2mb_rm_late(kFamily, 0, 20, context(slow));
        M2MB_RM_LATE_T forgotten = m2mb_rm_late(kFamily, 1, 30, context(slow));
        for (int i = 0; i < 10; ++i) {
            m2mb_rm_event_without_wait(&timer);
            m2mb_rm_event_without_wait(&forgotten);
        }
        m2mb_rm_forget(&forgotten);
        m2mb_rm_event(kFamily, 0, 40, 0, nullptr, context(other));
        EXPECT_EQ(m2mb_os_getSysTicks(), start);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(numbers(), (std::vector<std::uint32_t>{0, 1, 2, 3, 4, 20, 40}));
        slow_ms = 0;
        testing_kernel::sleep_ms(1500);
        EXPECT_EQ(numbers(), (std::vector<std::uint32_t>{0, 1, 2, 3, 4, 20, 40,  //
                                                         5, 6, 7, 8, 9, 10, 11, 20}))
            << "one expiry for nine";
    });
}

// Several places come free while the list of those that wait is in use.
TEST(Events, OfAClientThatIsBehindKeepTheirOrderBesideABusyMutex) {
    run([] {
        static Client client = listener();
        client.send(kFamily, 1, nullptr, nullptr);
        const auto send = [](std::uint32_t number) {
            m2mb_rm_event(kFamily, 0, number, 0, nullptr, context(client));
        };
        std::uint32_t next = 0;
        for (const std::uint32_t ms : {130, 110, 120, 1000, 1000}) {
            slow_ms = ms;
            send(next++);
            testing_kernel::sleep_ms(1);
        }
        slow_ms = 0;
        while (next < 12) send(next++);
        {
            const m2mb::Lock lock(rm::clients_mutex);
            testing_kernel::spawn("service", 100, [=] { send(12); });
            testing_kernel::sleep_ms(200);
        }
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(numbers(),
                  (std::vector<std::uint32_t>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
    });
}

TEST(Events, ReachAHealthyClientBesideManyThatHang) {
    run([] {
        slow_ms = 1'000'000;
        static M2MB_RM_LATE_T timers[20];
        for (M2MB_RM_LATE_T& timer : timers) {
            Client stuck = listener();
            stuck.send(kFamily, 1, nullptr, nullptr);
            for (int k = 0; k < 6; ++k) m2mb_rm_event(kFamily, 0, 1, 0, nullptr, context(stuck));
            timer = m2mb_rm_late(kFamily, 0, 2, context(stuck));
            m2mb_rm_event_without_wait(&timer);
        }
        testing_kernel::sleep_ms(10);
        slow_ms = 0;
        Client healthy = listener();
        healthy.send(kFamily, 1, nullptr, nullptr);
        M2MB_RM_LATE_T timer = m2mb_rm_late(kFamily, 0, 4, context(healthy));
        for (int i = 0; i < 3; ++i) {
            taken.clear();
            m2mb_rm_event(kFamily, 0, 3, 0, nullptr, context(healthy));
            m2mb_rm_event_without_wait(&timer);
            testing_kernel::sleep_ms(10);
            EXPECT_EQ(numbers(), (std::vector<std::uint32_t>{3, 4}));
        }
    });
}

// A list that is full, and what makes that rare.
TEST(Events, OfAClientThatIsFarBehindAreCountedOrDropped) {
    run([] {
        static M2MB_RM_FAMILY_T row = kRow;
        row.counted_events = 1u << 9;
        m2mb_rm_register_family(kFamily, row);
        std::size_t kept[2];
        for (const bool can_miss : {false, true}) {
            row.can_miss_events = can_miss;
            taken.clear();
            Client client = listener();
            client.send(kFamily, 1, nullptr, nullptr);
            slow_ms = 1000;
            const std::uint32_t bytes = 70'000;
            for (int i = 0; i < 1000; ++i) {
                m2mb_rm_event(kFamily, 0, 1, 0, nullptr, context(client));
                m2mb_rm_event(kFamily, 0, 9, 2, &bytes, context(client));
            }
            testing_kernel::sleep_ms(10);
            slow_ms = 0;
            testing_kernel::sleep_ms(2000);
            kept[can_miss] = taken.size();
            EXPECT_EQ(std::ranges::count(numbers(), 9u), 3) << "two at once";
        }
        EXPECT_GT(kept[0], 200u);
        EXPECT_GT(kept[1], 100u);
        EXPECT_LT(kept[1], kept[0]);
        EXPECT_LT(kept[0], 500u);
    });
}

// The next object may lie at the same address.
TEST(Events, NeverReachAHandleThatWasOpenedLater) {
    run([] {
        static Client client = listener();
        client.send(kFamily, 1, nullptr, nullptr);
        const auto send = [](std::uint32_t internal, std::uint32_t event) {
            m2mb_rm_event(kFamily, internal, event, 0, nullptr, context(client));
            const M2MB_RM_SUPP_MESSAGE_T message{
                internal,
                event,
                0,
                0,
                context(client),
                [](std::uint32_t, std::uint32_t number, std::uint32_t, std::uint32_t,
                   M2MB_RM_CLIENT_T*) {
                    taken.push_back({0, 100 + number, ""});
                }};
            m2mb_defer_to_client(&message);
            m2mb_defer_to_client(&message);
        };
        constexpr static rm::HandleKind kKind{M2MB_FAMILY{kFamily}, [](std::uint32_t) {}, {}};
        const auto open = [](std::uint32_t user, std::uint32_t internal) {
            EXPECT_TRUE(rm::adopt_handle(context(client), kKind, user, internal));
        };
        slow_ms = 1000;
        for (int i = 0; i < 5; ++i) m2mb_rm_event(kFamily, 0, 0, 0, nullptr, context(client));
        send(10, 1);  // before its init has returned, here and in the next
        send(20, 2);
        open(1, 10);
        open(2, 20);
        send(10, 3);
        EXPECT_EQ(rm::begin_closing(context(client), kKind, 1), 10u);
        rm::end_closing(context(client), kKind, 1, true);
        open(1, 10);
        send(10, 4);
        testing_kernel::sleep_ms(100);
        taken.clear();
        slow_ms = 0;
        testing_kernel::sleep_ms(2000);
        EXPECT_EQ(numbers(), (std::vector<std::uint32_t>{2, 102, 4, 104}));
    });
}

// ---- Families that a client provides

std::vector<m2mb_data> provided;

std::uint32_t provide(std::uint32_t, M2MB_RM_RECEIVER_T*, m2mb_data* record) {
    provided.push_back(*record);
    auto& response = *static_cast<M2MB_RESPONSE_T*>(record->response);
    if (record->family == M2MB_FAMILY_RM) {
        response.word = 0;  // as good as any other id
        return 0;
    }
    response.word = 42;
    return 6;
}

TEST(Providers, ServeAFamilyInTheFirmwaresPlace) {
    run([] {
        static M2MB_RM_RECEIVER_T::Ends provider_ends{nullptr, provide};
        Client provider = testing_rm::new_client();
        provider.receiver.delivery = M2MB_DELIVERY_CALL;
        provider.receiver.ends = &provider_ends;
        M2MB_RM_PROVIDE_T wanted{sizeof wanted, kFamily};
        EXPECT_EQ(provider.ask(M2MB_FAMILY_RM, M2MB_RM_PROVIDE, wanted).word, 1u);
        wanted.family = 30;
        EXPECT_EQ(provider.ask(M2MB_FAMILY_RM, M2MB_RM_PROVIDE, wanted).word, 0u);
        provider.send(kFamily, 0, nullptr, nullptr);

        Client client = listener();
        Named request{sizeof request, 0, 1, nullptr, 2, 3};
        M2MB_RESPONSE_T response{};
        response.size = sizeof response;
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(client.send(kFamily, 0, &request, &response), 6);
            EXPECT_EQ(response.word, 42u);
        }
        // It was asked once for an id of the client.
        ASSERT_EQ(provided.size(), 3u);
        EXPECT_EQ(provided[0].family, M2MB_FAMILY_RM);
        EXPECT_EQ(provided[1].client, provided[2].client);
        EXPECT_EQ(provided[1].target, provider.context);

        // Its own request for that id is an event for the client.
        M2MB_RM_IND_T event{sizeof event, 0, 0, 7, 0, nullptr, client.context};
        m2mb_data record{32,      0, provider.context, provided[1].client, 0, kFamily, 7, 0, &event,
                         nullptr, 0};
        EXPECT_EQ(m2mb_rm_entry(M2MB_REQUEST, reinterpret_cast<std::uint32_t>(&provider.receiver),
                                reinterpret_cast<std::uint32_t>(&record)),
                  0);
        ASSERT_EQ(taken.size(), 1u);
        EXPECT_EQ(taken[0].event, 7u);
    });
}

// ---- The worker

TEST(Worker, ServesRequestsOneByOneInTheirOrder) {
    run([] {
        static int running, done;
        const auto work = [](std::uint32_t subfunction, void* request, void* response,
                             M2MB_RM_CLIENT_T*) -> std::int32_t {
            EXPECT_EQ(++running, 1);
            testing_kernel::sleep_ms(100);
            --running;
            static_cast<std::uint32_t*>(response)[1] = static_cast<std::uint32_t*>(request)[1];
            return static_cast<std::int32_t>(subfunction);
        };
        for (std::uint32_t i = 1; i <= 3; ++i) {
            testing_kernel::spawn("caller", 100 - i, [=] {
                std::uint32_t request[M2MB_RM_LARGEST_RECORD / 4] = {0, 10 * i};
                std::uint32_t response[M2MB_RM_LARGEST_RECORD / 4] = {};
                M2MB_RM_WORK_T message{nullptr, i, request, response, 0, work};
                EXPECT_EQ(m2mb_worker_call(&message), static_cast<int>(i));
                EXPECT_EQ(response[1], 10 * i);
                EXPECT_EQ(++done, i);
            });
        }
        testing_kernel::sleep_ms(500);
        EXPECT_EQ(done, 3);
        EXPECT_EQ(m2mb_worker_call(nullptr), 255);
    });
}

}  // namespace
