// What passes over an open connection.
#include <gtest/gtest.h>

#include <deque>

#include "core/kernel/dxi/testing.h"
#include "dataservices/netservice/ssl/layer/layer.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace ssl;
using namespace testing_ssl;
using testing_inet::pattern;
using testing_inet::Task;
using testing_kernel::sleep_ms;
using testing_net::settle;

void with_link(Protocol protocol, const std::function<void(Link&)>& body) {
    run([&] {
        store_psk("keys", "id:01");
        const Object client(kClient, {{kPskTable, "keys"}}), server(kServer, {{kPskTable, "keys"}});
        Link link(client, server, protocol);
        ASSERT_EQ(link.shake_hands(), kAccepted);
        body(link);
    });
}

// The kit itself as the server, so that the test decides how its bytes leave.
struct Peer {
    Peer() {
        object.take_psk_table(testing_tls::bytes(table));
        kit = tls::Connection::create(
            object, tls::Transport::kStream, [](void* out, std::uint32_t size) {
                return testing_tls::draw(nullptr, static_cast<std::uint8_t*>(out), size);
            });
    }
    std::string take() {
        const tls::Buffer bytes = kit->take_output();
        return {bytes.begin(), bytes.end()};
    }
    std::string record(std::string_view text) {
        EXPECT_EQ(kit->encrypt(testing_tls::bytes(text)), tls::kRecordReady);
        return take();
    }
    // Its Finished is still to be taken.
    void shake_hands(const Socket& socket) {
        while (!kit->is_handshake_complete()) {
            if (const std::string flight = take(); !flight.empty()) socket.send(flight);
            kit->feed(testing_tls::bytes(socket.receive()));
            while (kit->process() == tls::kOutputReady) {
            }
        }
    }

    const std::string table{"\xB7\0\0\1\0\2id\0\1\1", 11};
    tls::Object object{tls::Role::kServer};
    std::unique_ptr<tls::Connection> kit;
};

// The body begins when the server has the client's Finished.
void with_peer(const std::function<void(const Connection&, Peer&, const Socket&)>& body) {
    run([&] {
        store_psk("keys", "id:01");
        {
            const Object client(kClient, {{kPskTable, "keys"}});
            auto [own, far] = testing_inet::connected_pair();
            far.set(sock::kNoDelay);
            const Connection con(client, std::move(own));
            const Task connecting([&] { EXPECT_EQ(SSL_connect(con), kAccepted); });
            Peer peer;
            peer.shake_hands(far);
            body(con, peer, far);
        }
        sleep_ms(10'000);
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

TEST(SslRecords, AnAnswerMayShareItsSegmentWithFinishedAndCloseNotify) {
    with_peer([](const Connection& con, Peer& peer, const Socket& far) {
        peer.kit->encrypt(testing_tls::bytes("short"));
        peer.kit->encode_alert({tls::Alert::kWarning, 100});
        peer.kit->encrypt(testing_tls::bytes(" answer"));
        peer.kit->encode_alert({tls::Alert::kWarning, tls::Alert::kCloseNotify});
        far.send(peer.take());
        EXPECT_EQ(con.read(), "short answer");
        EXPECT_EQ(con.read(), "error 5");
        EXPECT_EQ(con.read(), "error 5");
        EXPECT_EQ(SSL_last_result(con), -20005);
        EXPECT_TRUE(SSL_got_close_notify(con));
        EXPECT_EQ(far.receive().substr(0, 3), "\x15\3\3");
    });
}

TEST(SslRecords, ArriveWholeHoweverTheyAreCut) {
    with_peer([](const Connection& con, Peer& peer, const Socket& far) {
        far.send(peer.take());
        for (const std::size_t record : {16384, 1024, 100}) {
            for (const std::size_t segment : {1460, 500, 127}) {
                const std::string text = pattern(3 * record, segment);
                std::string stream;
                for (std::size_t at = 0; at < text.size(); at += record)
                    stream += peer.record(text.substr(at, record));
                const Task sending([&] {
                    for (std::size_t at = 0; at < stream.size(); at += segment) {
                        far.send(stream.substr(at, segment));
                        settle();
                    }
                });
                ASSERT_TRUE(con.read_all(text.size()) == text) << record << " in " << segment;
            }
        }
    });
}

TEST(SslRecords, WhatIsHeldNarrowsTheWindow) {
    with_peer([](const Connection& con, Peer& peer, const Socket& far) {
        far.send(peer.take());
        far.send(peer.record(pattern(16384)).substr(0, 16000));
        sleep_ms(1000);
        const net_sock* so = net_sock_of(con.socket);
        EXPECT_EQ(ssl_tcp_rcv_space(so), so->so_rcv.sb_hiwat - 16000);
        EXPECT_EQ(SSL_last_result(con), 0);
        con.socket.set(sock::kReceiveBuffer, 8000);
        EXPECT_EQ(ssl_tcp_rcv_space(so), 0u);
    });
}

TEST(SslRecords, AConnectionDoesNotHoldTheLastPackets) {
    with_peer([](const Connection& con, Peer& peer, const Socket& far) {
        far.send(peer.take());
        std::vector<net::Packet> taken;
        for (const std::uint32_t left : {12, 6}) {
            while (pk_free_count() > left) taken.emplace_back(pk_alloc(2000));
            while (pk_pool(1).free > 0) taken.emplace_back(pk_alloc(512));
            const std::string record = peer.record(pattern(16384));
            for (std::size_t at = 0; at < record.size(); at += 1000) {
                EXPECT_GE(pk_free_count(), std::min(left, 8u));
                far.send(record.substr(at, 1000));
                sleep_ms(300);
            }
            EXPECT_EQ(SSL_last_result(con), 0);
            EXPECT_TRUE(con.read_all(16384) == pattern(16384));
        }
    });
}

// Each server sends a segment in turn.
TEST(SslRecords, FiveDownloadsOfLongRecordsGoOnSideBySide) {
    run([] {
        store_psk("keys", "id:01");
        const Object client(kClient, {{kPskTable, "keys"}});
        struct Download {
            explicit Download(const Object& object, std::pair<Socket, Socket> pair)
                : far(std::move(pair.second)), con(object, std::move(pair.first)) {
                const Task connecting([&] { EXPECT_EQ(SSL_connect(con), kAccepted); });
                peer.shake_hands(far);
                far.send(peer.take());
            }
            Socket far;
            Connection con;
            Peer peer;
            std::string record;
        };
        std::deque<Download> all;
        for (int i = 0; i < 5; ++i) all.emplace_back(client, testing_inet::connected_pair());
        for (Download& one : all) one.record = one.peer.record(pattern(16384));
        for (std::size_t at = 0; at < all[0].record.size(); at += 1460) {
            for (Download& one : all) {
                one.far.send(one.record.substr(at, 1460));
                settle();
                if (at + 1460 < one.record.size()) continue;
                EXPECT_TRUE(one.con.read_all(16384) == pattern(16384));
            }
        }
    });
}

TEST(SslRecords, AModulesDatagramsAreNotAheadOfTheNetwork) {
    with_link(kDtls, [](Link& link) {
        testing_dxi::pretend_module();
        link.client.socket.set(sock::kSetNonBlocking);
        net_if_get_by_index(net::kLoopbackIndex)->mib.ifType = net::kRmnet;  // a peer far away
        net::packets_under_way = 21;
        for (const auto& [own, result] : {std::pair{5, -1}, {4, 1}}) {
            net::under_way_of[1] = own;
            EXPECT_EQ(SSL_write(link.client, "x", 1), result);
        }
    });
}

TEST(SslRecords, ANonBlockingWriteLosesNothing) {
    with_link(kTls, [](Link& link) {
        link.client.socket.set(sock::kSetNonBlocking);
        const std::string text = pattern(150'000);
        const Task reading([&] {
            sleep_ms(1000);
            EXPECT_TRUE(link.server.read_all(text.size()) == text);
        });
        int refusals = 0;
        for (std::string_view rest = text; !rest.empty();) {
            const int taken = link.client.write(rest);
            if (taken > 0) {
                rest.remove_prefix(taken);
                continue;
            }
            ASSERT_EQ(taken, -1);
            ASSERT_EQ(dxi_errno(link.client.socket), 6);
            ++refusals;
            settle();
        }
        EXPECT_GT(refusals, 0);
    });
}

TEST(SslRecords, TwoWritersKeepTheirRecordsInSequence) {
    with_link(kTls, [](Link& link) {
        const auto write = [&] { EXPECT_EQ(link.client.write(std::string(60'000, 'x')), 60'000); };
        const Task first(write), second(write);
        sleep_ms(1000);
        EXPECT_EQ(link.server.read_all(120'000).size(), 120'000u);
    });
}

TEST(SslRecords, AShutdownEndsTheCallsThatWait) {
    with_link(kTls, [](Link& link) {
        const Task reading([&] { EXPECT_EQ(link.client.read().substr(0, 5), "error"); });
        const Task writing([&] { EXPECT_EQ(link.client.write(pattern(200'000)), -20012); });
        sleep_ms(1000);
        EXPECT_EQ(SSL_shutdown(link.client), 0);
        settle();
        EXPECT_TRUE(reading.done() && writing.done());
    });
}

TEST(SslRecords, CloseNotifyCanBeLeftOut) {
    with_link(kTls, [](Link& link) {
        link.client.set(kNoCloseNotify, 1);
        SSL_shutdown(link.client);
        link.client.socket.close();
        EXPECT_EQ(link.server.read(), "");
        EXPECT_FALSE(SSL_got_close_notify(link.server));
    });
}

TEST(SslRecords, DatagramsKeepTheirBoundsAndForgedOnesAreDropped) {
    with_link(kDtls, [](Link& link) {
        for (const std::size_t size : {1, 100, 19'000}) inject(link.server, pattern(size));
        settle();
        const std::string text = pattern(2000);
        EXPECT_EQ(link.server.write(text), 2000);
        EXPECT_EQ(link.client.read(), text.substr(0, 1460));
        EXPECT_EQ(link.client.read(), text.substr(1460));
        SSL_shutdown(link.server);
        EXPECT_EQ(link.client.read(), "");
        EXPECT_TRUE(SSL_got_close_notify(link.client));
    });
}

TEST(SslRecords, AClosedSocketsDescriptorIsLeftToItsNextOwner) {
    with_link(kDtls, [](Link& link) {
        const int descriptor = link.client.socket;
        link.client.socket.close();
        const auto [next, far] = datagram_pair();
        ASSERT_EQ(int{next}, descriptor);
        EXPECT_EQ(link.client.write("x"), -1);
        EXPECT_EQ(SSL_shutdown(link.client), 0);
        settle();
        EXPECT_EQ(far.receive(sock::kDoNotWait), "error 6");
    });
}

// ---- Hostile input

// An input is a row of steps with two bytes of argument each: a record of that length, an alert,
// these very bytes, or a segment with that much of what has piled up.
TEST(SslRecords, MutatedStreamsGiveOnlyWhatThePeerHasWritten) {
    using namespace std::string_literals;
    const auto talk = [](std::string_view input, const Connection& con, Peer& peer, Socket& far) {
        std::string stream = peer.take(), written;
        const Task reading([&] { EXPECT_TRUE(written.starts_with(con.read_all())); });
        ByteReader in(testing_tls::bytes(input.substr(0, 60)));
        while (in.left() >= 3) {
            const char step = in.u8();
            const std::uint8_t high = in.u8(), low = in.u8();
            const std::size_t size = high << 8 | low;
            const std::string text = pattern(step == 'r' ? size % 16384 + 1 : 0, size);
            if (step == 'r' && peer.kit->encrypt(testing_tls::bytes(text)) == tls::kRecordReady) {
                written += text;
            }
            if (step == 'a') peer.kit->encode_alert({high, low});
            stream += peer.take();
            if (step == 'b') stream += {char(high), char(low)};
            if (step != 's') continue;
            far.send(stream.substr(0, size), sock::kDoNotWait);
            stream.erase(0, size);
            settle();
        }
        far.send(stream, sock::kDoNotWait);
        far.close();
    };
    run([&] {
        store_psk("keys", "id:01");
        const Object client(kClient, {{kPskTable, "keys"}});
        const auto parse = [&](std::string_view input) {
            {
                auto [own, far] = testing_inet::connected_pair();
                far.set(sock::kNoDelay);
                const Connection con(client, std::move(own));
                const Task connecting([&] { SSL_connect(con); });
                Peer peer;
                peer.shake_hands(far);
                talk(input, con, peer, far);
            }
            sleep_ms(10'000);
            EXPECT_TRUE(testing_net::pools_are_full());
        };
        testing_mutate::run(
            {"r\0\5s\0\x40r\6\0s\0\3s\2\0a\1\x64r\0\1a\1\0"s,
             "r\x20\0s\5\0s\0\1r\0\x09s\x10\0a\2\x28"s, "r\0\1s\1\0b\x17\3b\3\0b\2\0s\0\4b\0\0"s},
            parse, 50);
    });
}

// What a client and a server say to each other in a whole handshake, each piece behind its length.
std::pair<std::string, std::string> overhear(ssl_obj_hndl client, ssl_obj_hndl server,
                                             Protocol protocol) {
    const auto make_pair = [=] {
        return protocol == kTls ? testing_inet::connected_pair() : datagram_pair();
    };
    auto left = make_pair(), right = make_pair();
    Link link(client, server, protocol, {std::move(left.first), std::move(right.first)});
    const auto pass = [](const Socket& from, const Socket& to, std::string& said) {
        const std::string piece = from.receive(sock::kDoNotWait);
        if (piece.starts_with("error")) return;
        said += std::string{char(piece.size() >> 8), char(piece.size())} + piece;
        to.send(piece);
    };
    std::pair<std::string, std::string> said;
    const Task shaking([&] { EXPECT_EQ(link.shake_hands(), kAccepted); });
    for (; !shaking.done(); settle()) {
        pass(left.second, right.second, said.first);
        pass(right.second, left.second, said.second);
    }
    return said;
}

TEST(SslRecords, MutatedHandshakesEndWithAFailureAndLeaveNothingBehind) {
    run([] {
        store_psk("keys", "id:01");
        const Object client(kClient, {{kPskTable, "keys"}}), server(kServer, {{kPskTable, "keys"}});
        for (const Protocol protocol : {kTls, kDtls}) {
            const auto replay = [&](const Object& object, std::string_view input) {
                auto ends = protocol == kTls ? testing_inet::connected_pair() : datagram_pair();
                const Connection con(object, std::move(ends.first), protocol);
                const Task shaking([&] {
                    EXPECT_NE(&object == &client ? SSL_connect(con) : SSL_accept(con), kAccepted);
                });
                for (ByteReader in(testing_tls::bytes(input)); in.left() > 2 && !shaking.done();) {
                    const std::size_t size = in.be16();
                    const auto piece = in.bytes(std::min(size, in.left()));
                    dxi_send(ends.second, piece.data(), piece.size(), sock::kDoNotWait);
                    settle();
                }
                ends.second.close();
            };
            const auto said = overhear(client, server, protocol);
            const auto to_server = [&](std::string_view input) { replay(server, input); };
            const auto to_client = [&](std::string_view input) { replay(client, input); };
            testing_mutate::run({said.first}, to_server, 15);
            testing_mutate::run({said.second}, to_client, 15);
        }
        sleep_ms(10'000);
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

}  // namespace
