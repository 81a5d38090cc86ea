// Through a loaded module.
#include "dataservices/netservice/socket/requests.h"
#include "core/kernel/module/testing.h"
#include "dataservices/netservice/httpc/testing.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/regions/regions.h"

namespace {

using namespace std::string_literals;
using testing_inet::Socket;
using testing_module::Guest;

// Runs a body inside the test kernel with a loaded module and a listener on port 80. The hook has
// to be set before start_stack, which starts the client through it, so no body needs to start the
// client itself.
void run(const std::function<void(Guest&, const Socket& listener)>& body) {
    net::hooks.httpc_init = httpc_init;
    testing_inet::fill_hooks();
    testing_kernel::run([&] {
        testing_module::start({});
        testing_timer::start();
        testing_net::start_stack();
        Guest guest;
        body(guest, testing_inet::listening(80));
    });
}

// A session without a time-out or a TLS object. The 7 is the callback's argument and comes back as
// the first word of each call, by which tests tell these calls from others.
int new_session(Guest& guest) {
    return guest.ask(66269, 0, 0, guest.memory->routine, 7, 64, 64, 0);
}

TEST(HttpRequests, FollowNoPointerIntoTheFirmwareAndServeOnlyTheOwner) {
    run([](Guest& guest, const Socket&) {
        // Both the option and the text it points to lie in the firmware, so the address and the
        // content can be tested apart.
        static const net_socket_option kForeign{-1, sock::kKeepAlive, "1234", 4};
        const int session = new_session(guest);
        const auto configure = [&](const net_socket_option* options) {
            return guest.ask(66280, session, guest.put(httpc_config{0, 1, options, 0, 0, 0, 0, 0}));
        };
        // The list itself lies outside the module.
        EXPECT_EQ(configure(&kForeign), -7);
        // Now the list is the module's own, but the value pointer inside it still leads into the
        // firmware.
        EXPECT_EQ(configure(guest.put(kForeign)), -7);
        // All pointers are good here, and it is the option that is refused. The next case differs
        // from it in the option alone and passes.
        EXPECT_EQ(configure(guest.put(net_socket_option{-1, sock::kTlsUpcall, guest.put(1), 4})),
                  -7);
        EXPECT_EQ(configure(guest.put(net_socket_option{-1, sock::kKeepAlive, guest.put(1), 4})),
                  0);
        EXPECT_EQ(guest.ask(66278, session, guest.put(ssl_config{0, {}, {}, 0, 0, 4, "name"})), -7);
        // The row refuses this pointer before httpc_set_body runs, hence the -1 of answer() and
        // not the -7 that the configuring functions give for what they find themselves.
        EXPECT_EQ(guest.ask(66274, session, &kForeign, 4), -1);
        EXPECT_EQ(guest.ask(66271, session, 0, 80), -1);
        EXPECT_EQ(guest.ask(66269, 0, 0, &kForeign, 7, 64, 64, 0), -1);
        // A TLS object that the module does not own gives 0, while a callback outside the module,
        // just above, gives -1.
        EXPECT_EQ(guest.ask(66269, 0, 1234, guest.memory->routine, 7, 64, 64, 0), 0);

        Guest other;
        // A handle of another module is answered like a stale one. The stop that follows must not
        // touch it either, which the last request of the owner proves.
        EXPECT_EQ(other.ask(66270, session), -2);
        EXPECT_EQ(other.ask(66268), 0);
        EXPECT_EQ(guest.ask(66277, session), 0);
    });
}

TEST(HttpRequests, AStopEndsTheSessionsOfItsModuleOnly) {
    run([](Guest& guest, const Socket&) {
        const int session = new_session(guest);
        EXPECT_EQ(guest.ask(66268), 0);
        // The handle is stale after the stop, though the client itself goes on running.
        EXPECT_EQ(guest.ask(66277, session), -2);
        // These have no session yet, and the client is started with the stack.
        Guest other;
        EXPECT_NE(new_session(other), 0);
        const testing_http::Session own;
        EXPECT_NE(own, 0u);
    });
}

TEST(HttpRequests, LeaveASessionToTheFirmware) {
    run([](Guest& guest, const Socket&) {
        // Three sessions are all that modules get together, so the limit also holds for a second
        // module that has none yet. Its 0, and not -1, shows that kModuleSessions still had room
        // and that the refusal came later.
        for (int i = 0; i < 3; ++i) EXPECT_NE(new_session(guest), 0);
        Guest other;
        EXPECT_EQ(new_session(other), 0);
        const testing_http::Session own;
        EXPECT_NE(own, 0u);
    });
}

// No region is offered here, so neither the piece nor the bare record can be copied, and the
// callback gets a null record with kNoMemory.
TEST(HttpRequests, AResponseWithoutAPoolEndsAsOutOfMemory) {
    run([](Guest& guest, const Socket& listener) {
        const int session = new_session(guest);
        // Port 0 still reaches the listener, which is at port 80.
        ASSERT_EQ(guest.ask(66271, session, guest.put("127.0.0.1"), 0), 0);
        ASSERT_EQ(guest.ask(66273, session, 1, guest.put("/")), 0);
        const Socket server = listener.accept();
        server.send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi");
        // receive_all can return because the client disconnects after any end other than
        // kComplete.
        EXPECT_TRUE(server.receive_all().starts_with("GET / HTTP/1.1\r\nHost: 127.0.0.1\r\n"));
        testing_kernel::sleep_ms(50);
        // One call is all there is: the failed delivery has ended the response.
        ASSERT_EQ(guest.calls.size(), 1u);
        EXPECT_EQ(guest.calls[0][0], 7u);
        EXPECT_EQ(static_cast<int>(guest.calls[0][1]), -3);
    });
}

TEST(HttpRequests, ADisconnectDropsWhatIsOnItsWayToTheModule) {
    run([](Guest& guest, const Socket& listener) {
        const int session = new_session(guest);
        // Calls a function inside the module itself, with the session and the kind of region as
        // its words, and returns what that function returned.
        const auto call = [&](std::uint32_t function) {
            std::uint32_t result = 0;
            modules::call(guest.id(), function, {dxi::to_word(session), net::kRegionHttp}, &result);
            return result;
        };
        ASSERT_EQ(call(guest.memory->offer_region), 0u);
        // Taken before any response, to be compared once all copies should be back in the pool.
        const std::uint32_t free_bytes = call(guest.memory->free_in_region);
        std::string heard;
        // Each call lasts a second, so the pieces behind the first are still waiting when the next
        // round disconnects 100 ms later. An empty record, the end of a response, is noted as a
        // dot.
        guest.on_call = [&] {
            const auto* piece = reinterpret_cast<const httpc_response*>(guest.calls.back()[2]);
            heard += piece->length != 0 ? *piece->data : '.';
            testing_kernel::sleep_ms(1000);
        };
        // Of the first response only "a" has reached the module when the second round disconnects,
        // so "b" and its end are dropped. The second response arrives whole as "c" and a dot,
        // which makes "ac.".
        for (const char* body : {"1\r\na\r\n1\r\nb\r\n0\r\n\r\n", "1\r\nc\r\n0\r\n\r\n"}) {
            // In the first round there is no connection yet, and the disconnect still gives 0.
            EXPECT_EQ(guest.ask(66272, session), 0);
            ASSERT_EQ(guest.ask(66271, session, guest.put("127.0.0.1"), 80), 0);
            ASSERT_EQ(guest.ask(66273, session, 1, guest.put("/")), 0);
            listener.accept().send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"s + body);
            testing_kernel::sleep_ms(100);
        }
        testing_kernel::sleep_ms(5000);
        EXPECT_EQ(heard, "ac.");
        // Dropped calls must release their copies too, or the pool would shrink with each
        // disconnect.
        EXPECT_EQ(call(guest.memory->free_in_region), free_bytes);
    });
}

TEST(HttpRequests, AModuleSlowerThanTheServerGetsAllOfAResponse) {
    std::string chunks;
    // A chunk's size is written in hexadecimal: 14 is 20 bytes, and 3000 of them make the 60000
    // expected below.
    for (int i = 0; i < 3000; ++i) chunks += "14\r\n" + std::string(20, 'a') + "\r\n";
    const struct {
        const char* header;
        std::string piece;
        int pieces;
        std::uint32_t callback_ms;
        std::size_t length;
    } kCases[] = {
        // More than the pool holds, more than calls can wait, and both in a few reads.
        {"Content-Length: 60000", std::string(60000, 'a'), 1, 5000, 60000},
        {"Content-Length: 800", "aa", 400, 100, 800},
        {"Transfer-Encoding: chunked", chunks + "0\r\n\r\n", 1, 100, 60000},
    };
    // In the first case one callback takes 5 s, longer than the session's time-out of 3 s, so the
    // module's own slowness must not count as silence of the server. In the last, 3000 chunks
    // delivered one by one would take 300 s at 100 ms each. The test waits 100 s, so they have to
    // be joined.
    run([&](Guest& guest, const Socket& listener) {
        const testing_http::Session silent;  // with it, time-outs are looked for all the time
        ASSERT_EQ(dxi_Net_HTTPc_Connect(silent, "127.0.0.1", 80), 0);
        ASSERT_EQ(dxi_Net_HTTPc_Request(silent, httpc::kGet, "/"), 0);
        // Kept to the end of the test, since closing it would end the silent request.
        const Socket silent_server = listener.accept();
        const int session = guest.ask(66269, 3000, 0, guest.memory->routine, 7, 64, 64, 0);
        ASSERT_TRUE(modules::call(guest.id(), guest.memory->offer_region,
                                  {dxi::to_word(session), net::kRegionHttp}, nullptr));
        for (const auto& one : kCases) {
            std::size_t heard = 0;
            int state = httpc::kMore;
            // Set anew for each case, because it refers to the variables of this round. The state
            // left at the end is that of the last call.
            guest.on_call = [&] {
                heard += reinterpret_cast<const httpc_response*>(guest.calls.back()[2])->length;
                state = guest.calls.back()[1];
                testing_kernel::sleep_ms(one.callback_ms);
            };
            ASSERT_EQ(guest.ask(66271, session, guest.put("127.0.0.1"), 80), 0);
            ASSERT_EQ(guest.ask(66273, session, 1, guest.put("/")), 0);
            const Socket server = listener.accept();
            server.send("HTTP/1.1 200 OK\r\n"s + one.header + "\r\n\r\n");
            for (int i = 0; i < one.pieces; ++i) {
                server.send(one.piece);
                testing_kernel::sleep_ms(20);
            }
            testing_kernel::sleep_ms(100'000);
            EXPECT_EQ(state, httpc::kComplete) << one.header;
            EXPECT_EQ(heard, one.length) << one.header;
            EXPECT_EQ(guest.ask(66272, session), 0);
        }
    });
}

TEST(HttpRequests, SessionsThatShareAPoolGetTheirResponsesSideBySide) {
    // Chunk sizes in hexadecimal: 927C0 is 600,000 and EA60 is 60,000, the same as kLengths.
    const std::string_view kChunkSizes[] = {"927C0\r\n", "EA60\r\n"};
    constexpr std::size_t kLengths[] = {600'000, 60'000};
    run([&](Guest& guest, const Socket& listener) {
        std::size_t heard[2] = {};
        std::vector<std::pair<unsigned, int>> ends;
        // The first word is the callback's argument, here the index of the session, so it selects
        // the counter directly.
        guest.on_call = [&] {
            const dxi::Words words = guest.calls.back();
            heard[words[0]] += reinterpret_cast<const httpc_response*>(words[2])->length;
            if (words[1] != httpc::kMore) ends.emplace_back(words[0], words[1]);
            testing_kernel::sleep_ms(1500);
        };
        std::optional<Socket> servers[2];
        for (int i = 0; i < 2; ++i) {
            const int session = guest.ask(66269, 3000, 0, guest.memory->routine, i, 64, 64, 0);
            ASSERT_TRUE(modules::call(guest.id(), guest.memory->offer_region,
                                      {dxi::to_word(session), net::kRegionHttp}, nullptr));
            if (i == 0) {  // the pool has room for one piece
                // This takes 24,168 bytes and never gives them back, which leaves about 8600 for
                // both sessions. A second piece then has to wait until the first is released.
                const auto region = net_utils_find_shm_region(session, net::kRegionHttp);
                void* rest;
                ASSERT_EQ(net::region_allocate(*region, 32768 - 8600, &rest), net::kRegionOk);
            }
            ASSERT_EQ(guest.ask(66271, session, guest.put("127.0.0.1"), 80), 0);
            ASSERT_EQ(guest.ask(66273, session, 1, guest.put("/")), 0);
            servers[i].emplace(listener.accept());
            // Each server sends from a task of its own, as a send that waits for a slow reader
            // would hold up the other one. The index is captured by value because the loop changes
            // it.
            testing_kernel::spawn("server", 100, [&, i] {
                // The header of over 8000 bytes nearly fills the room that is left. httpc_rsp_read
                // therefore reads less for the first piece, so that both fit into one copy.
                servers[i]->send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\nA: " +
                                 std::string(8000, 'a') + "\r\n\r\n");
                testing_kernel::sleep_ms(1000);  // the header comes alone
                servers[i]->send(kChunkSizes[i]);
                servers[i]->send(std::string(kLengths[i], 'a') + "\r\n0\r\n\r\n");
            });
        }
        // No copy can exceed the 8600 bytes, so 660,000 bytes need at least 77 calls of 1.5 s, or
        // about 115 s.
        testing_kernel::sleep_ms(200'000);
        // The shorter response ends first although it was asked for second. If the first session
        // were always read first, it would keep taking the only room.
        EXPECT_EQ(ends, (std::vector<std::pair<unsigned, int>>{{1, 0}, {0, 0}}));
        EXPECT_TRUE(std::ranges::equal(heard, kLengths)) << heard[0] << ' ' << heard[1];
    });
}

TEST(HttpRequests, ASmallPoolIsEnoughForSmallAnswersBesideOtherCallbacks) {
    run([](Guest& guest, const Socket& listener) {
        const int session = guest.ask(66269, 3000, 0, guest.memory->routine, 7, 64, 64, 0);
        ASSERT_TRUE(modules::call(guest.id(), guest.memory->offer_region,
                                  {dxi::to_word(session), net::kRegionHttp, true}, nullptr));
        int answers = 0;
        guest.on_call = [&] {
            // The other callers run the same routine with no words of their own, so only calls
            // that carry the 7 are answers.
            if (guest.calls.back()[0] == 7) ++answers;
            testing_kernel::sleep_ms(100);
        };
        // With a call always pending, may_read cannot rely on has_calls being false. It has to let
        // a response through because the pool is free, even if the largest piece would not fit.
        // Together the 100 calls last 10 s, well beyond the three answers.
        for (int i = 0; i < 2; ++i) {  // one of their calls always waits
            testing_kernel::spawn("caller", 100, [&] {
                for (int calls = 0; calls < 50; ++calls)
                    modules::call(guest.id(), guest.memory->routine, {}, nullptr);
            });
        }
        ASSERT_EQ(guest.ask(66271, session, guest.put("127.0.0.1"), 80), 0);
        const Socket server = listener.accept();
        // All three requests use the one accepted connection, since a complete response leaves it
        // open.
        for (int i = 1; i <= 3; ++i) {
            ASSERT_EQ(guest.ask(66273, session, 1, guest.put("/")), 0);
            server.send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi");
            testing_kernel::sleep_ms(1000);
            EXPECT_EQ(answers, i);
        }
        // Lets the callers finish before the module and what they refer to go away.
        testing_kernel::sleep_ms(20'000);
    });
}

TEST(HttpRequests, AStopThatWaitsForARequestHoldsUpNobodyElse) {
    run([](Guest& guest, const Socket& listener) {
        const int slow = new_session(guest), quick = new_session(guest);
        for (const int session : {slow, quick})
            ASSERT_EQ(guest.ask(66271, session, guest.put("127.0.0.1"), 80), 0);
        // Accepted in the order of the connects, so the second socket belongs to the quick
        // session.
        const Socket first = listener.accept(), second = listener.accept();
        ASSERT_EQ(guest.ask(66280, slow, guest.put(httpc_config{0, 0, nullptr, 1, 400, 0, 0, 0})),
                  0);
        ASSERT_EQ(guest.ask(66273, quick, 1, guest.put("/")), 0);
        bool has_stopped = false;
        // The stop is made from the callback of the quick response, while the request of the slow
        // session is still under way, and it has to wait for that request.
        guest.on_call = [&] { has_stopped = guest.request(66268) == 0; };
        guest.begin([&] { guest.request(66273, slow, 1, guest.put("/")); });
        testing_kernel::sleep_ms(1000);
        second.send("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
        testing_kernel::sleep_ms(1000);
        const double start = testing_inet::now_s();
        // Opening a session from the firmware needs the client as well. It must succeed within a
        // second although the stop is still waiting, which the check of has_stopped confirms.
        const testing_http::Session own;
        EXPECT_NE(own, 0u);
        EXPECT_LT(testing_inet::now_s() - start, 1);
        EXPECT_FALSE(has_stopped);
        testing_kernel::sleep_ms(120'000);
        EXPECT_TRUE(has_stopped);
    });
}

TEST(HttpRequests, AModuleKeepsToItsSocketsAndIsDisconnectedAtItsEnd) {
    run([](Guest& guest, const Socket& listener) {
        const int first = new_session(guest), second = new_session(guest);
        // Seven sockets of its own and the one of the first session make eight. The connect of the
        // second session would need a ninth and gets -9.
        for (int i = 0; i < 7; ++i) ASSERT_NE(guest.ask(kDxiSocket, 2, 2, 0), -1);
        ASSERT_EQ(guest.ask(66271, first, guest.put("127.0.0.1"), 80), 0);
        EXPECT_EQ(guest.ask(66271, second, guest.put("127.0.0.1"), 80), -9);
        const Socket server = listener.accept();
        guest.stop();
        // Nothing was ever requested, so the server sees only the end of the connection, brought
        // about by the end of the module.
        EXPECT_EQ(server.receive_all(), "");
        // Four at once, to show that the two sessions of the module were given back when it ended.
        const testing_http::Session a, b, c, d;
        EXPECT_NE(d, 0u);
    });
}

}  // namespace
