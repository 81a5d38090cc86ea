/*
 * Tests the socket calls, mostly over loopback: descriptors, receiving, waiting, select,
 * non-blocking calls, the backlog, the TLS upcall and the options. Each test hands its body to
 * `run`. Where a call must block, it runs in a `Task`, while the test's own task sleeps until the
 * call is waiting, then closes, shuts down or sends, and looks at what came of it. The sleeps
 * therefore belong to the tests: without them the event could come before the wait.
 */
#include "dataservices/netservice/inet/testing.h"

namespace {

using namespace sock;
using namespace testing_inet;
using testing_kernel::sleep_ms;

Socket bound(std::uint16_t port) {
    Socket socket(kInet, kDatagram);
    EXPECT_EQ(socket.bind(loopback(kInet, port)), 0);
    return socket;
}

dxi_fdset set_of(std::initializer_list<int> descriptors) {
    dxi_fdset set{};
    for (const int s : descriptors) EXPECT_EQ(dxi_fd_set(s, &set), 0);
    return set;
}

TEST(Descriptors, TwentyFourOfThemEachWithItsFamilysFlag) {
    run([] {
        // Refused are families 1 and 11, types 0 and 5, and protocol 17, which is UDP, for a
        // stream.
        for (const auto& [family, type, protocol] :
             {std::tuple{1, 1, 0}, {2, 0, 0}, {2, 5, 0}, {11, 1, 0}, {2, 1, 17}}) {
            EXPECT_EQ(dxi_socket(family, type, protocol), -1);
        }
        // A descriptor is its family's flag with an index that counts from 1: 0x8000 for IPv6,
        // 0x4000 for IPv4. The last of the 24 is thus 0x4018.
        EXPECT_EQ(dxi_socket(kInet6, kStream, kTcp), 0x8001);
        for (int index = 2; index <= 24; ++index)
            EXPECT_EQ(dxi_socket(kInet, kDatagram, 0), 0x4000 | index);
        EXPECT_EQ(dxi_socket(kInet, kDatagram, 0), -1);
        // Near misses: both flags at once, indexes 1 and 2 with the other family's flag, index 0,
        // index 25, no flag, -1, and 0x14002, whose low sixteen bits alone would name a live
        // socket.
        for (const int s : {0xC001, 0x4001, 0x8002, 0x4000, 0x4019, 2, -1, 0x14002})
            EXPECT_EQ(dxi_errno(s), -1) << s;
        EXPECT_EQ(live_sockets(), 24u);
    });
}

TEST(Descriptors, ASourceOfRandomNumbersThatFailsIsNoEndlessLoop) {
    run([] {
        // Every draw gives the same 0, so drawing again can never help. The calls must still end:
        // another datagram socket fails with -1, while a stream still binds.
        net::hooks.random = [] { return 0u; };
        const Socket first(kInet, kDatagram), listener = listening(0), second(kInet, kStream);
        EXPECT_EQ(dxi_socket(kInet, kDatagram, 0), -1);
        EXPECT_EQ(second.bind({}), 0);
    });
}

TEST(Receive, OneDatagramACallAndTheRestIsLostUnlessItPeeks) {
    run([] {
        const Socket socket = bound(5);
        for (const char* text : {"0123456789", "second"}) socket.send_to(loopback(kInet, 5), text);
        // Both datagrams count, 10 + 6 bytes. The address records kept with them do not.
        EXPECT_EQ(socket.get(kBytesToReceive), 16);
        Endpoint from;
        // The peek takes nothing, so the next receive starts at "0" again. That one takes four
        // bytes and the other six are dropped, which is why "second" follows and not "456789".
        EXPECT_EQ(socket.receive(kPeek, 3), "012");
        EXPECT_EQ(socket.receive(0, 4, &from), "0123");
        EXPECT_EQ(from, loopback(kInet, 5));
        EXPECT_EQ(socket.receive(), "second");
        EXPECT_EQ(socket.receive(kDoNotWait), "error 6");
        // The dropped six bytes must not keep a packet from its pool either.
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

TEST(Receive, EveryCallWaitsItsWholeTimeOut) {
    run([] {
        const Socket socket = bound(5);
        socket.set(kReceiveTimeout, dxi_timeval{1, 500'000});
        // The second round shows that the first wait has used up nothing of the time-out set on
        // the socket.
        for (int i = 0; i < 2; ++i) {
            const double start = now_s();
            char byte;
            EXPECT_EQ(dxi_recv(socket, &byte, 1, 0), -1);
            EXPECT_NEAR(now_s() - start, 1.5, 0.02);
        }
        // Reading the error clears it, so the same question then gives 0.
        EXPECT_EQ(dxi_errno(socket), kWouldBlock);
        EXPECT_EQ(dxi_errno(socket), 0);
    });
}

TEST(Waiting, ACloseEndsTheCallsOfOtherTasks) {
    run([] {
        const testing_net::Tap silent;
        Socket listener = listening(7), datagrams = bound(5), connecting(kInet, kStream);
        auto [client, server] = connected_pair();
        const int sending = client, receiving = datagrams;
        // More than the buffers hold while the server reads nothing, so the send blocks partway.
        // It must answer -1 after the close, although part of the data was queued.
        const std::string much = pattern(100'000);
        char byte;
        const Task tasks[] = {
            Task([&] { EXPECT_EQ(dxi_accept(listener, nullptr, nullptr), -1); }),
            Task([&] { EXPECT_EQ(dxi_recv(receiving, &byte, 1, 0), -1); }),
            Task([&] { EXPECT_EQ(dxi_recv(receiving, &byte, 1, 0), -1); }),
            Task([&] { EXPECT_EQ(dxi_send(sending, much.data(), much.size(), 0), -1); }),
            Task([&] { EXPECT_EQ(connecting.connect(at(testing_net::kGateway, 80)), -1); }),
        };
        sleep_ms(500);
        // Proves that all five calls really wait, so that what ends them below is the close.
        EXPECT_TRUE(std::ranges::none_of(tasks, &Task::done));
        // Four closes for five tasks: two of them receive on `datagrams`, and its one close must
        // wake both.
        for (Socket* socket : {&listener, &datagrams, &client, &connecting})
            EXPECT_EQ(socket->close(), 0);
        sleep_ms(20);
        EXPECT_TRUE(std::ranges::all_of(tasks, &Task::done));
    });
}

TEST(Waiting, AConnectThatAnotherTaskShutsDownHasFailed) {
    run([] {
        const testing_net::Tap silent;
        const Socket socket(kInet, kStream);
        const Task dialler(
            [&] { EXPECT_EQ(socket.connect(at(testing_net::kGateway, 80)), kAborted); });
        // The connect has to be under way before the shutdown, which must then end it with
        // `kAborted` and not leave it waiting.
        sleep_ms(100);
        EXPECT_EQ(dxi_shutdown(socket, kStopSending), 0);
    });
}

TEST(Waiting, SelectsAndAReceiveOnOneSocketAreAllWoken) {
    run([] {
        const Socket socket = bound(5);
        const auto select = [&] {
            dxi_fdset set = set_of({socket});
            EXPECT_EQ(dxi_select(&set, nullptr, nullptr, kForever), 1);
        };
        // The receive only peeks. If it took the datagram, a select that looks after it would find
        // nothing and sleep on for ever.
        const Task tasks[] = {Task(select), Task(select),
                              Task([&] { EXPECT_EQ(socket.receive(kPeek), "x"); })};
        sleep_ms(100);
        socket.send_to(loopback(kInet, 5), "x");
        sleep_ms(30);
        EXPECT_TRUE(std::ranges::all_of(tasks, &Task::done));
    });
}

TEST(Select, GoesOnWithoutASocketThatIsClosedMeanwhile) {
    run([] {
        Socket first = bound(5);
        const Socket second = bound(6);
        const Task selector([&] {
            dxi_fdset set = set_of({first, second});
            // The datagram comes after about 200 ms, well within the 1000, so the 1 stands for
            // `second` and not for a time-out, which gives 0.
            EXPECT_EQ(dxi_select(&set, nullptr, nullptr, 1000), 1);
            EXPECT_EQ(set.count, 1u);
            EXPECT_EQ(dxi_fd_isset(second, &set), 1);
        });
        sleep_ms(100);
        // The selector sleeps on both sockets now. The closed one must neither end the select nor
        // show in its result.
        first.close();
        sleep_ms(100);
        second.send_to(loopback(kInet, 6), "x");
    });
}

TEST(Select, WaitsAsLongAsItIsAsked) {
    run([] {
        const Socket socket = bound(5);
        for (const int ms : {0, 1, 250}) {
            dxi_fdset set = set_of({socket});
            const double start = now_s();
            EXPECT_EQ(dxi_select(&set, nullptr, nullptr, ms), 0);
            EXPECT_EQ(set.count, 0u);
            EXPECT_EQ(dxi_select(nullptr, nullptr, nullptr, ms), 0);
            // Each pass makes two selects, so 250 ms gives 0.5 s. For 1 ms each takes about 10 ms,
            // hence 0.02 s.
            EXPECT_NEAR(now_s() - start, ms == 1 ? 0.02 : ms * 0.002, 0.005);
        }
        // Without any set nothing could ever wake the caller, so even `kForever` has to come back
        // with 0.
        EXPECT_EQ(dxi_select(nullptr, nullptr, nullptr, kForever), 0);
        dxi_fdset full{};
        // The same descriptor takes a new place each time, until the set is full at 16. The
        // seventeenth call also answers 0, but the count stays.
        for (int i = 0; i < 17; ++i) EXPECT_EQ(dxi_fd_set(socket, &full), 0);
        EXPECT_EQ(full.count, 16u);
    });
}

TEST(Select, WakesItsCallerOnceForATimeOut) {
    run([] {
        const Socket socket = bound(5);
        dxi_fdset set = set_of({socket});
        const auto runs = [] {
            kernel::ThreadInfo info{};
            kernel::thread_info(kernel::current(), &info);
            return info.run_count;
        };
        hw::busy_wait(50'000);  // into a tick of the kernel's
        const std::uint32_t before = runs();
        EXPECT_EQ(dxi_select(&set, nullptr, nullptr, 250), 0);
        // A wait made in steps, or one that ended a tick early and had to be renewed, would run
        // the task more than once.
        EXPECT_EQ(runs() - before, 1u);
    });
}

TEST(NonBlocking, AConnectIsFollowedBySelectAndAskedAgain) {
    run([] {
        const Socket listener = listening(7);
        listener.set(kNonBlocking);
        EXPECT_EQ(listener.error_of(listener.accept()), kWouldBlock);
        // Port 7 has the listener and port 9 has none, so one connect succeeds and the other is
        // refused.
        for (const auto& [port, result] : {std::pair<int, int>{7, 0}, {9, kRefused}}) {
            const Socket client(kInet, kStream);
            client.set(kNonBlocking);
            const dxi_sockaddr_in peer{.port = swap16(port), .address = net::kLoopback};
            EXPECT_EQ(dxi_connect(client, &peer, sizeof peer), -1);
            if (result == 0) {
                EXPECT_EQ(dxi_errno(client), kInProgress) << "though it is connected by now";
            }
            dxi_fdset writable = set_of({client}), failed = writable;
            // Select counts a socket once for each set it is found in: the connected one is only
            // writable, the refused one is also in `failed`, which makes 2.
            EXPECT_EQ(dxi_select(nullptr, &writable, &failed, 1000), result == 0 ? 1 : 2);
            // Asking again tells how the first attempt ended, here 0 or `kRefused`.
            EXPECT_EQ(client.connect(loopback(kInet, port)), result);
        }
    });
}

TEST(NonBlocking, ASendGivesWhatItCouldQueue) {
    run([] {
        const auto [client, server] = connected_pair();
        client.set(kNonBlocking);
        const std::string data = pattern(100'000);
        std::size_t sent = 0;
        // Each call queues what fits and answers with that count, so the next goes on from there.
        // The loop ends at the -1 of a full buffer.
        for (int count; (count = dxi_send(client, data.data() + sent, data.size() - sent, 0)) > 0;)
            sent += count;
        EXPECT_EQ(dxi_errno(client), kNoBuffers);
        dxi_fdset writable = set_of({client}), failed = writable;
        EXPECT_EQ(dxi_select(nullptr, &writable, &failed, 100), 0);
        // Ends the stream behind the queued bytes. The server must then get exactly the first
        // `sent` bytes, with none lost or doubled by the partial sends.
        dxi_shutdown(client, kStopSending);
        EXPECT_TRUE(server.receive_all() == data.substr(0, sent));
    });
}

TEST(Listen, TheBacklogIsBoundedAndACloseResetsWhatWaitsInIt) {
    run([] {
        // A backlog of 9 is cut down to 5.
        EXPECT_EQ(net_sock_of(listening(8, kInet, 9))->so_qlimit, 5);
        // A backlog of -1 still leaves room for one: the first connect completes, and the second
        // is still in progress after 100 ms.
        Socket listener = listening(7, kInet, -1);
        const Socket first(kInet, kStream), second(kInet, kStream);
        second.set(kNonBlocking);
        EXPECT_EQ(first.connect(loopback(kInet, 7)), 0);
        second.connect(loopback(kInet, 7));
        sleep_ms(100);
        EXPECT_EQ(second.connect(loopback(kInet, 7)), kInProgress);
        listener.close();
        EXPECT_EQ(first.receive(), "error 8");
        // The close also frees the connection that waited to be accepted, so just `first` and
        // `second` are left.
        EXPECT_EQ(live_sockets(), 2u);
    });
}

TEST(Upcall, OwnsTheStreamsDataAndHearsOfItsEnd) {
    // Static, because the upcall is a plain function pointer and cannot capture.
    static std::string heard;
    run([] {
        auto [client, server] = connected_pair();
        const auto upcall = +[](net_sock*, net_pkt* data, int event) {
            // Data and events go into one string, so their order is tested as well: "ho" first,
            // then "<15" for the event.
            heard += data != nullptr ? std::string(data->data, data->data + data->length)
                                     : '<' + std::to_string(event);
            // An answer of 0 means that the upcall has taken the packet, so it must free it.
            pk_free(data);
            return 0;
        };
        // The option's value is the function pointer itself, not the address of a variable that
        // holds it.
        ASSERT_EQ(
            dxi_setsockopt(server, kSocketLevel, kTlsUpcall, reinterpret_cast<void*>(upcall), 4),
            0);
        const std::uint8_t text[] = {'h', 'i'};
        // On this socket the buffer argument is a ready packet, not plain bytes, and 2 is the
        // length of its text.
        EXPECT_EQ(dxi_send(server, net::make_packet(88, text), 2, 0), 2);
        EXPECT_EQ(client.receive(), "hi");
        client.send("ho");
        client.close();
        EXPECT_EQ(server.receive(), "error 0");
        sleep_ms(1500);
        EXPECT_EQ(heard, "ho<15");
    });
}

TEST(Options, AreCheckedAndReadBack) {
    // Each row sets a value, expects `error`, then reads the option. A refused value leaves the
    // old one: 1961 for `kMaxSegment` gives 11, and 1460 is still read. Accepted values may come
    // back changed: `kKeepAlive` set to 5 reads as 8, its bit in `so_options`, and an
    // acknowledgement delay of 105 reads as 100. A read of -16 or -11 is a get that fails with
    // that error.
    constexpr struct {
        int name, value, error, read;
        int level = kSocketLevel;
    } kCases[] = {
        {kKeepAlive, 5, 0, 8},
        {kOutOfBandInline, 0, 0, 0},
        {kBroadcast, 1, 16, 0},
        {kSendBuffer, 4000, 0, 4000},
        {kReceiveBuffer, -1, 11, 24820},
        {kSendTimeout, 2, 0, 38400},
        {kSocketType, 2, 16, 1},
        {kMaxSegment, 1961, 11, 1460},
        {kMaxMessage, 1960, 0, 1960},
        {kAckDelayMs, 5, 11, 200},
        {kAckDelayMs, 105, 0, 100},
        {kNoAckDelay, 1, 0, 1},
        {kMaxRetransmissions, 0, 11, 12},
        {kFirstRetransmissionSeconds, 65536, 11, 57600},
        {kKeepIdle, 0, 11, 14400},
        {kKeepIdle, 60, 0, 120},
        {kMulticastHops6, 256, 11, 1},
        {kMulticastHops6, 9, 0, 9},
        {kMulticastHops6, -1, 0, 1},
        {kMulticastLoop, 2, 11, 1},
        {kMulticastInterface, 0x01020304, 19, 0},
        {kMulticastInterface6, 6, 0, 6},
        {kNonIpHandle, 1, 4, -16},
        {77, 1, 16, -16},
        {kIpTos, 0xB8, 0, 0xB8, kIpLevel},
        {kIpScope, 7, 11, -11, kIpLevel},
        {kIpTtl, 9, 0, 9, kIpLevel},
    };
    run([&] {
        const Socket socket(kInet, kStream);
        // All rows share one socket, so their order counts: `kMulticastHops6` goes from 1 to 9,
        // and -1 then brings back 1.
        for (const auto& one : kCases) {
            EXPECT_EQ(socket.set(one.name, one.value, one.level), one.error) << one.name;
            EXPECT_EQ(socket.get(one.name, one.level), one.read) << one.name;
        }
        // These depend on the socket and not on the value: `kNoDelay` is not for datagrams, and
        // the segment size is fixed once a stream is connected.
        EXPECT_EQ(bound(5).set(kNoDelay), kInvalid);
        EXPECT_EQ(connected_pair().first.set(kMaxSegment, 1460), kInvalid);
    });
}

TEST(Options, ThePendingErrorIsReadOnceAndInTheSocketsNumbers) {
    run([] {
        const Socket socket = bound(5);
        soerror(net_sock_of(socket), net::kNoSource);
        // A call that succeeds in between must not wipe out the pending error.
        socket.set(kReuseAddress);
        EXPECT_EQ(socket.get(kPendingError), kUnreachable);
        EXPECT_EQ(socket.get(kPendingError), 0);
    });
}

TEST(Options, TwentyMembershipsThatEndWithTheSocket) {
    run([] {
        const auto group = [](int last) { return dxi_ip_mreq{net::ipv4(239, 0, 0, last), 0}; };
        Socket socket = bound(5);
        EXPECT_EQ(socket.set(kAddMembership, dxi_ip_mreq{net::kLoopback, 0}), kInvalid);
        for (int i = 1; i <= 20; ++i) EXPECT_EQ(socket.set(kAddMembership, group(i)), 0);
        // The socket holds its twenty groups by now, yet a repeated one is reported as such. Only
        // a new group meets the limit.
        EXPECT_EQ(socket.set(kAddMembership, group(1)), kAddressInUse);
        EXPECT_EQ(socket.set(kAddMembership, group(21)), kTooManyReferences);
        EXPECT_EQ(socket.set(kDropMembership, group(1)), 0);
        EXPECT_EQ(socket.set(kDropMembership, group(1)), kAddressNotAvailable);
        const net_if* loop = net_if_get_by_index(net::kLoopbackIndex);
        // The interface knows the group as long as the socket is a member. The close must end that
        // without a `kDropMembership`.
        EXPECT_NE(ip_mcast_find(group(20).group, loop), nullptr);
        socket.close();
        EXPECT_EQ(ip_mcast_find(group(20).group, loop), nullptr);
    });
}

}  // namespace
