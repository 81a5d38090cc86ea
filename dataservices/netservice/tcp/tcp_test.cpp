// One end of a connection, against a peer that the test plays segment by segment.
#include "dataservices/netservice/tcp/tcp.h"

#include <set>

#include "core/memory/heap.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/start/testing_transport.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_net;
using testing_inet::at;
using testing_inet::now_s;
using testing_inet::Socket;
using testing_kernel::sleep_ms;
using Times = std::vector<long>;

constexpr std::uint8_t kFin = 1, kSyn = 2, kRst = 4, kPsh = 8, kAck = 16, kUrg = 32;
constexpr std::uint16_t kOwnPort = 5, kPeerPort = 80;
// Both wrap after a few bytes.
constexpr std::uint32_t kOwnStart = 0xFFFF'FFF0, kPeerStart = 0xFFFF'FFFD;

// Its numbers count from each side's SYN, which is 0.
struct Segment {
    std::uint8_t flags = kAck;
    // The defaults make the first bare ACK after the handshake, so a test names only what differs
    // from it.
    std::uint32_t seq = 1, ack = 1;
    std::string data = {};
    std::uint16_t window = 20000, urgent = 0;
    Bytes options = {};
    double time = 0;

    Bytes packet() const {
        // The length byte is the size in words in the upper four bits, here written as bytes times
        // four: 20 becomes 0x50. The options must therefore fill whole words. The checksum goes in
        // at offset 16 once everything else stands.
        const Bytes bytes =
            join(be16(kPeerPort), be16(kOwnPort), be32(kPeerStart + seq), be32(kOwnStart + ack),
                 Bytes{std::uint8_t((20 + options.size()) << 2), flags}, be16(window), be16(0),
                 be16(urgent), options, data);
        const Bytes pseudo_header =
            join(bytes_of(kGateway), bytes_of(kModule), be16(6), be16(bytes.size()));
        return ip4_packet(kGateway, kModule, net::kTcp, sealed(bytes, 16, pseudo_header));
    }
    static Segment of(const Bytes& packet) {
        // Each segment the stack sends is checked here: the sum over addresses, protocol, length
        // and segment, checksum included, has to come out as 0.
        EXPECT_EQ(checksum(join(part(packet, 12, 8), be16(6), be16(packet.size() - 20),
                                part(packet, 20))),
                  0);
        ByteReader in(packet);
        in.skip(24);
        // Skipping 24 bytes passed the IP header and the ports. Subtracting the start values
        // undoes the wrap. In a segment without ACK the field is 0 on the wire, which comes out as
        // 3 here and means nothing.
        Segment segment{0, in.be32() - kOwnStart, in.be32() - kPeerStart};
        const unsigned size = in.u8() >> 2;
        segment.flags = in.u8();
        segment.window = in.be16();
        segment.options = part(packet, 40, size - 20);
        segment.data.assign(packet.begin() + 20 + size, packet.end());
        segment.time = now_s();
        return segment;
    }
};

class Peer {
  public:
    Socket socket{sock::kInet, sock::kStream};

    Peer() {
        // The stack takes its first sequence number from this hook, so it is kOwnStart, and the
        // expected numbers are the same in each run.
        net::hooks.random = [] { return kOwnStart; };
        network_.on_packet = [this](const Bytes& packet) {
            // Both forms are kept: the parsed segment until the next take, the raw packet until
            // the next one is sent.
            sent_.push_back(Segment::of(last_ = packet));
        };
        EXPECT_EQ(socket.bind({{}, kOwnPort}), 0);
        // Nothing may block, since the same thread also plays the peer.
        socket.set(sock::kNonBlocking);
    }

    std::vector<Segment> take() {
        // Lets the stack finish its work first; without that an answer still on its way would turn
        // up in the next take.
        settle();
        return std::exchange(sent_, {});
    }
    std::vector<Segment> answer_to_packet(const Bytes& packet) {
        network_.send(packet);
        return take();
    }
    std::vector<Segment> answer_to(const Segment& segment) {
        return answer_to_packet(segment.packet());
    }
    const Bytes& last_packet() const { return last_; }

    void dial() { EXPECT_EQ(socket.connect(at(kGateway, kPeerPort)), sock::kInProgress); }
    void establish(const Bytes& options = {}, std::uint16_t window = 20000) {
        dial();
        take();
        // The one segment expected is the ACK that completes the handshake. The SYN was removed by
        // the take before, so later calls see only what follows.
        EXPECT_EQ(answer_to({.flags = kSyn | kAck, .seq = 0, .window = window, .options = options})
                      .size(),
                  1u);
    }

    // In whole seconds from now: what it sends to a silent peer, and last when it gives up.
    Times times_until_time_out() {
        const double start = now_s();
        dxi_fdset failed{};
        dxi_fd_set(socket, &failed);
        // Blocks until the connection fails, which select reports as an exceptional condition. The
        // pending error must then be the time-out.
        dxi_select(nullptr, nullptr, &failed, sock::kForever);
        const double end = now_s();
        EXPECT_EQ(dxi_errno(socket), sock::kTimedOut);
        Times times;
        for (const Segment& segment : silent_ = take()) {
            // A reset sent on giving up is no attempt to reach the peer and is left out. It can
            // still be found through sent_in_silence.
            if ((segment.flags & kRst) == 0) times.push_back(std::lround(segment.time - start));
        }
        // The last entry is the end, not a segment: {0, 1, 3, 7, 15} means sent at 0, 1, 3 and 7
        // and given up at 15.
        times.push_back(std::lround(end - start));
        return times;
    }
    const std::vector<Segment>& sent_in_silence() const { return silent_; }

  private:
    Tap network_;
    std::vector<Segment> sent_, silent_;
    Bytes last_;
};

void with_peer(const std::function<void(Peer&)>& body) {
    testing_inet::run([&] {
        Peer peer;
        body(peer);
    });
}

const Bytes kPermitsBlocks = {1, 1, 4, 2};
// The edges come in pairs, start and end, relative to the start given. Two fillers align the
// option; four edges give a length of 2 + 16 = 18.
Bytes blocks(std::uint32_t start, std::initializer_list<std::uint32_t> edges) {
    Bytes option = {1, 1, 5, std::uint8_t(2 + 4 * edges.size())};
    for (const std::uint32_t edge : edges) option = join(option, be32(start + edge));
    return option;
}

// ---- Opening

TEST(TcpOpen, ASynOnTheWireAndItsRepetitions) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kSelectiveAck);
        peer.dial();
        // The first interval is 3 seconds and doubles: 3, 6, 12, 24. The attempt ends at 75
        // seconds, before a further repetition would be due at 93.
        EXPECT_EQ(peer.times_until_time_out(), (Times{0, 3, 9, 21, 45, 75}));
        // The bytes from the TCP header on: 0x80 is a header of 32 bytes, 2 the SYN flag. Of the
        // options, 0x05B4 offers segments of 1460 bytes, then come the permission for blocks and a
        // window scale of 0.
        EXPECT_EQ(part(peer.last_packet(), 20),
                  (Bytes{0,    5,    0, 80, 0xFF, 0xFF, 0xFF, 0xF0, 0, 0, 0, 0, 0x80, 2, 0x60, 0xF4,
                         0xF5, 0xCD, 0, 0,  2,    4,    5,    0xB4, 1, 1, 4, 2, 1,    3, 3,    0}));
    });
}

TEST(TcpOpen, TheFirstIntervalCanBeSet) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kFirstRetransmissionSeconds, 10);
        peer.dial();
        // Intervals of 10, 20 and 40 seconds; the limit of 75 seconds stays the same and cuts off
        // the next one.
        EXPECT_EQ(peer.times_until_time_out(), (Times{0, 10, 30, 70, 75}));
    });
}

TEST(TcpOpen, OnlyWhatConcernsTheAttemptEndsIt) {
    with_peer([](Peer& peer) {
        peer.dial();
        peer.take();
        const Bytes syn = peer.last_packet();
        Bytes guessed = syn;
        // Byte 7 of the TCP header is the last of the sequence number. A complaint that quotes
        // this number is about a segment that was never sent.
        ++guessed.at(20 + 7);  // of its number
        const auto complain = [&](int code, const Bytes& about) {
            // 28 bytes are quoted: the IP header and the first eight of the segment, enough for
            // ports and sequence number.
            peer.answer_to_packet(
                ip4_packet(kGateway, kModule, net::kIcmp, icmp(3, code, 0, part(about, 0, 28))));
        };
        // Only the SYN has been sent, so 1 is the one valid acknowledgment. A wrong one is
        // answered with a reset, while resets with a wrong number or none are ignored and the
        // attempt goes on.
        EXPECT_EQ(peer.answer_to({.flags = kSyn | kAck, .ack = 2}).at(0).flags, kRst);
        peer.answer_to({.flags = kRst | kAck, .ack = 2});
        peer.answer_to({.flags = kRst});
        complain(1, syn);
        complain(3, guessed);
        // Shows that code 1 and the guessed number changed nothing. Only the next complaint, code
        // 3 about the real SYN, ends the attempt.
        peer.dial();  // still in progress
        complain(3, syn);
        EXPECT_EQ(peer.socket.get(sock::kPendingError), sock::kRefused);
    });
}

TEST(TcpOpen, AListenerAnswersEachSynsOptionsSoundly) {
    const Bytes own_size = {2, 4, 5, 0xB4};
    // Each pair is what the SYN offers and what the answer must hold. A size of 512 is answered
    // with 512, a size of 0 counts as not told. A scale of 200 still gets the own scale of 0.
    // Blocks are not permitted in return, as this socket did not ask for them. The last four have
    // lengths of 0 or 1, or options that run past the end, and are answered as if they offered
    // nothing.
    const std::pair<Bytes, Bytes> kCases[] = {
        {{2, 4, 2, 0}, {2, 4, 2, 0}},
        {{2, 4, 0, 0}, own_size},
        {{3, 3, 200, 0}, join(own_size, Bytes{1, 3, 3, 0})},
        {kPermitsBlocks, own_size},
        {{2, 0, 2, 0}, own_size},
        {{9, 1, 2, 4}, own_size},
        {{1, 1, 2, 4}, own_size},
        {{1, 1, 1, 2}, own_size},
    };
    with_peer([&](Peer& peer) {
        dxi_listen(peer.socket, 1);
        for (const auto& [offered, answered] : kCases) {
            const Segment answer =
                peer.answer_to({.flags = kSyn, .seq = 0, .options = offered}).at(0);
            EXPECT_EQ(std::tuple(answer.flags, answer.seq, answer.ack),
                      std::tuple(kSyn | kAck, 0u, 1u));
            EXPECT_EQ(answer.options, answered);
            // The backlog is 1, so the half-open connection has to go before the next case can be
            // answered.
            peer.answer_to({.flags = kRst});
        }
        // An ACK that belongs to no connection gets a reset and leaves only the listener behind.
        EXPECT_EQ(peer.answer_to(Segment{}).at(0).flags, kRst);
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
    });
}

TEST(TcpOpen, ASynWithOurOwnAddressAsItsSenderStartsNoEndlessExchange) {
    testing_inet::run([] {
        Tap network;
        const Socket listener = testing_inet::listening(kOwnPort);
        int turns = 100;
        network.on_packet = [&](const Bytes& packet) {
            // Everything the stack sends comes back to it. The limit of 100 turns makes an endless
            // exchange show up as a wrong count below instead of a test that never ends.
            if (turns-- > 0) network.send(packet);  // the network routes it back
        };
        const Bytes syn = join(be16(kOwnPort), be16(kOwnPort), be32(1), be32(0), Bytes{0x50, kSyn},
                               be16(1000), be32(0));
        const Bytes pseudo_header = join(bytes_of(kModule), bytes_of(kModule), be16(6), be16(20));
        network.send(ip4_packet(kModule, kModule, net::kTcp, sealed(syn, 16, pseudo_header)));
        sleep_ms(1000);
        EXPECT_EQ(tcp_mib_get().tcpInSegs, 3u) << "the SYN, its answer and a reset";
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
    });
}

// The modem makes up a data call's mask.
TEST(TcpOpen, APeerMayHaveTheLastAddressOfADataCallsSubnet) {
    with_peer([](Peer& peer) {
        // The mask leaves five bits for the host, so 31 is the address with all of them set, which
        // would otherwise be the subnet's broadcast address. A SYN from there must still be
        // answered.
        net_if_apply_ipv4("rmnet_data0", {kModule, net::ipv4(255, 255, 255, 224), kGateway, 1500});
        dxi_listen(peer.socket, 1);
        const auto answers =
            peer.answer_to_packet(tcp4({address_on(0, 31), kPeerPort}, {kModule, kOwnPort}, kSyn));
        ASSERT_EQ(answers.size(), 1u);
        EXPECT_EQ(answers[0].flags, kSyn | kAck);
    });
}

TEST(TcpOpen, SilentPeersKeepNobodyOutForLong) {
    testing_inet::run([] {
        Tap network;
        const Socket listener = testing_inet::listening(kOwnPort);
        const auto begin = [&](std::uint16_t port) {
            network.send(tcp4({kGateway, port}, {kModule, kOwnPort}, kSyn));
            return network.take().size();
        };
        std::uint16_t port = 1000;
        while (begin(port) != 0) ++port;
        // Ports 1000 to 1007 are answered, so eight half-open connections fit; the ninth SYN gets
        // no answer.
        EXPECT_EQ(port, 1008);
        sleep_ms(3500);
        // Removes the repeated answers to the eight, which would spoil the count of the next
        // attempt.
        network.take();
        EXPECT_EQ(begin(port), 0u) << "the others may only be slow";
        sleep_ms(6000);
        network.take();
        // By now the oldest has been silent for about 9.5 seconds, long enough to give its place
        // to the new one.
        EXPECT_EQ(begin(port), 2u) << "a reset for the oldest, and the answer";
    });
}

TEST(TcpOpen, APortIsSharedOnlyOnRequest) {
    with_peer([](Peer& peer) {
        const Socket other(sock::kInet, sock::kStream);
        // The other socket holds the port for all addresses, so even a bind to one particular
        // address collides with it.
        EXPECT_EQ(other.bind(at(kModule, kOwnPort)), sock::kAddressInUse);
        EXPECT_EQ(other.bind(at(kGateway, 6)), sock::kAddressNotAvailable);
        other.set(sock::kReuseAddress);
        // Sharing works as soon as this socket asks for it. The bind that follows is invalid
        // because the socket already has a port.
        EXPECT_EQ(other.bind(at(kModule, kOwnPort)), 0);
        EXPECT_EQ(other.bind(at(kModule, 6)), sock::kInvalid);
        peer.dial();
        // Two sockets may share a port, but not the same pair of endpoints: the first is already
        // connecting to this peer.
        EXPECT_EQ(other.connect(at(kGateway, kPeerPort)), sock::kAddressInUse);
        EXPECT_EQ(other.connect(at(kGateway, 0)), sock::kAddressNotAvailable);
    });
}

// ---- Time-outs

// At ten connections a second it is free everywhere by then.
TEST(TcpOpen, APortComesBackOnlyAfterThousandsOfConnections) {
    testing_inet::run([] {
        std::set<std::uint16_t> seen;
        for (int i = 0; i < 4000; ++i) {
            const Socket socket(sock::kInet, sock::kStream);
            ASSERT_EQ(socket.bind({}), 0);
            // Each socket is closed at the end of its turn, so a port is free again at once.
            // Still, 4000 binds in a row must give 4000 different ones.
            EXPECT_TRUE(seen.insert(socket.name().port).second);
        }
    });
}

TEST(TcpTimers, DataIsRepeatedTwelveTimes) {
    with_peer([](Peer& peer) {
        peer.establish();
        peer.socket.send("x");
        EXPECT_EQ(peer.times_until_time_out(),
                  (Times{0, 1, 3, 7, 15, 31, 63, 127, 191, 255, 319, 383, 447, 511}));
        // Giving up is told to the peer, in case it can still hear.
        EXPECT_EQ(peer.sent_in_silence().back().flags, kRst | kAck);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(TcpTimers, ASilentPeerLetsTheProcessorSleep) {
    with_peer([](Peer& peer) {
        // Static, so that the lambda needs no capture to count.
        static unsigned steps = 0;
        net::hooks.tcp_tick = [] { return ++steps, tcp_tick(); };
        peer.socket.set(sock::kExpirySeconds, 200);
        peer.establish();
        peer.socket.send("x");
        sleep_ms(64'000);
        // In the second 64 seconds the interval has reached its longest, so there is next to
        // nothing to time. Fewer than 300 steps means less than five a second.
        steps = 0;
        sleep_ms(64'000);
        EXPECT_LT(steps, 300u);
    });
}

TEST(TcpTimers, OrAsOftenAsTheUserSays) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kMaxRetransmissions, 3);
        peer.establish();
        peer.socket.send("x");
        // Three repetitions, at 1, 3 and 7; the end follows after the next interval of 8 seconds.
        EXPECT_EQ(peer.times_until_time_out(), (Times{0, 1, 3, 7, 15}));
    });
}

TEST(TcpTimers, AlsoInSegmentsOfLessThanFourBytes) {
    with_peer([](Peer& peer) {
        // The peer accepts only three bytes in a segment, so "abc" exactly fills one. The first
        // repetition is due after one second and must carry it whole.
        peer.establish({2, 4, 0, 3});
        peer.socket.send("abc");
        peer.take();
        sleep_ms(1500);
        const auto again = peer.take();
        ASSERT_EQ(again.size(), 1u);
        EXPECT_EQ(again[0].data, "abc");
    });
}

TEST(TcpTimers, TheExpiryCountsFromTheUnansweredData) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kExpirySeconds, 5);
        peer.establish();
        peer.socket.send("x");
        peer.answer_to({.ack = 2});
        // Twenty idle seconds are four times the expiry. Were it counted from the last answer, the
        // connection would be over before "y" is sent.
        sleep_ms(20'000);
        peer.socket.send("y");
        // Counted from the moment "y" is sent: repetitions at 1 and 3, and the end at 5 instead of
        // a repetition at 7.
        EXPECT_EQ(peer.times_until_time_out(), (Times{0, 1, 3, 5}));
    });
}

TEST(TcpTimers, AndFromAnUnansweredFin) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kExpirySeconds, 5);
        peer.establish();
        peer.socket.send("x");
        peer.answer_to({.ack = 2});
        sleep_ms(20'000);
        // A FIN takes a sequence number and waits for its acknowledgment like data, so the same
        // five seconds apply to it.
        dxi_shutdown(peer.socket, sock::kStopSending);
        EXPECT_EQ(peer.times_until_time_out(), (Times{0, 1, 3, 5}));
    });
}

TEST(TcpTimers, AClosedWindowIsProbedUntilThePeerFallsSilent) {
    with_peer([](Peer& peer) {
        peer.establish({}, 0);
        peer.socket.send("abc");
        for (int i = 0; i < 10; ++i) {
            sleep_ms(980);
            // A probe is the first waiting byte, sent although the window is closed. As long as
            // the peer answers, the next comes after about a second; the take would be empty if
            // the interval grew.
            EXPECT_EQ(peer.take().at(0).data, "a");
            peer.answer_to({.window = 0});
        }
        // Without answers the interval doubles. Probes leave at 1, 2, 4, 8 and 16 seconds, and at
        // 32 the connection ends.
        EXPECT_EQ(peer.times_until_time_out(), (Times{1, 2, 4, 8, 16, 32}));
    });
}

// As while a data call is down.
TEST(TcpTimers, WhatIsRefusedWithoutAnAddressIsNotSentAndEndsTheConnectionLater) {
    with_peer([](Peer& peer) {
        peer.establish();
        net_if_clear_ipv4("rmnet_data0");
        // The refused send starts the timer for connections that are cut off. The address is back
        // after ten seconds, so the connection must outlive the next ten minutes.
        EXPECT_EQ(peer.socket.send("one"), sock::kUnreachable);
        sleep_ms(10'000);
        configure_link();
        sleep_ms(600'000);
        EXPECT_EQ(peer.socket.send("two"), 0);
        // "one" was refused and must not turn up later: the first data after the outage is "two",
        // whose three bytes are acknowledged with 4.
        EXPECT_EQ(peer.take().at(0).data, "two");
        peer.answer_to({.ack = 4});

        net_if_clear_ipv4("rmnet_data0");
        EXPECT_EQ(peer.socket.send("three"), sock::kUnreachable);
        // This time the address stays away. No segment can leave, not even a reset, so the list
        // holds nothing but the end.
        EXPECT_EQ(peer.times_until_time_out(), Times{512});
        configure_link();
    });
}

void replace_address() {
    const ip_addr other = testing_net::address_on(0, 16);
    // The interface is given a different host address, so the one that the connection uses is no
    // longer there. configure_link restores it.
    EXPECT_EQ(net_if_apply_ipv4("rmnet_data0", {other, 0, 0, 0}), 0);
}

TEST(TcpTimers, AConnectionThatOnlyWaitsEndsWhenItsAddressHasBeenReplaced) {
    with_peer([](Peer& peer) {
        peer.establish();
        replace_address();
        // A replacement of five seconds that is undone does not count. The connection has nothing
        // in flight, so there is no retransmission that could end it.
        sleep_ms(5000);
        configure_link();
        sleep_ms(60'000);
        net_if_clear_ipv4("rmnet_data0");
        sleep_ms(600'000);  // an outage, after which the address may be the same
        replace_address();
        // The long outage alone has not ended it. It ends ten seconds after another address has
        // taken the place of its own.
        EXPECT_EQ(peer.times_until_time_out(), Times{10});
        configure_link();
    });
}

TEST(TcpTimers, NothingIsRepeatedFromAnAddressThatHasBeenReplaced) {
    with_peer([](Peer& peer) {
        peer.establish();
        peer.socket.send("one");
        EXPECT_EQ(peer.take().at(0).data, "one");
        replace_address();
        // Repetitions would be due at 1, 3 and 7 seconds. None may leave while the address is
        // missing, but the data is kept and goes out again once the address is back.
        sleep_ms(8000);
        EXPECT_TRUE(peer.take().empty());
        configure_link();
        sleep_ms(8000);
        EXPECT_EQ(peer.take().at(0).data, "one");
        peer.answer_to({.ack = 4});
    });
}

TEST(TcpTimers, KeepaliveBeginsAfterTwoHours) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kKeepAlive);
        peer.establish();
        EXPECT_EQ(peer.times_until_time_out(),
                  (Times{7200, 7275, 7350, 7425, 7500, 7575, 7650, 7725, 7800}));
    });
}

TEST(TcpTimers, KeepaliveFollowsTheUsersTimesAndEveryAnswer) {
    with_peer([](Peer& peer) {
        for (const auto& [name, value] : {std::pair{sock::kKeepAlive, 1},
                                          {sock::kKeepIdle, 10},
                                          {sock::kKeepInterval, 3},
                                          {sock::kKeepCount, 2}}) {
            peer.socket.set(name, value);
        }
        peer.establish();
        sleep_ms(11'000);
        // The probe carries the number before the next one to send. The peer has long acknowledged
        // it and so has to answer.
        EXPECT_EQ(peer.take().at(0).seq, 0u);
        peer.answer_to(Segment{});
        // The answer starts the idle time anew: probes at 10 and 13 seconds, and after two without
        // an answer the end at 16.
        EXPECT_EQ(peer.times_until_time_out(), (Times{10, 13, 16}));
    });
}

// ---- Sending

// Leaves five segments of 100 bytes in flight from 1 on.
void send_five(Peer& peer, const Bytes& options = {}) {
    // Segment size 100 cuts 500 bytes into exactly five, with the numbers 1, 101, 201, 301 and
    // 401. The window of 20000 lets them all go at once.
    peer.establish(join(Bytes{2, 4, 0, 100}, options));
    peer.socket.send(testing_inet::pattern(500));
    ASSERT_EQ(peer.take().size(), 5u);
}

TEST(TcpSend, TheThirdDuplicateAckBringsOneRetransmission) {
    with_peer([](Peer& peer) {
        send_five(peer);
        // The first of these acknowledges new data; only the other two are duplicates. The next
        // one is therefore the third, and it repeats just the segment at 101.
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(peer.answer_to({.ack = 101}).empty());
        const auto again = peer.answer_to({.ack = 101});
        ASSERT_EQ(again.size(), 1u);
        EXPECT_EQ(again[0].seq, 101u);
        EXPECT_EQ(again[0].data, testing_inet::pattern(500).substr(100, 100));
    });
}

TEST(TcpSend, WhatIsLostWithItsConnectionDoesNotCountAsAcknowledged) {
    with_peer([](Peer& peer) {
        peer.establish();
        peer.socket.send("x");
        peer.answer_to({.ack = 2});
        EXPECT_EQ(peer.socket.get(sock::kBytesToSend), 0);
        peer.socket.send("y");
        EXPECT_EQ(peer.socket.get(sock::kBytesToSend), 1);
        peer.answer_to({.flags = kRst});
        // After the reset the question gets an error. An answer of 0 would tell the user that "y"
        // had arrived.
        EXPECT_EQ(peer.socket.get(sock::kBytesToSend), -sock::kNotConnected);
    });
}

TEST(TcpSend, HolesAreFilledOnceAndFalseBlocksIgnored) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kSelectiveAck);
        send_five(peer, kPermitsBlocks);
        EXPECT_TRUE(peer.answer_to({.window = 9000,
                                    .options = blocks(kOwnStart, {401, 601, 301, 201, -50u, 90})})
                        .empty());
        const Bytes told = blocks(kOwnStart, {401, 501, 101, 201});
        std::vector<std::uint32_t> repeated;
        for (const Segment& segment : peer.answer_to({.options = told}))
            repeated.push_back(segment.seq);
        // Of 1..501 the peer has 101..201 and 401..501. The missing segments are 1, 201 and 301,
        // and each is repeated without waiting for more duplicates. Hearing the same again repeats
        // nothing.
        EXPECT_EQ(repeated, (std::vector{1u, 201u, 301u}));
        EXPECT_TRUE(peer.answer_to({.options = told}).empty());
    });
}

TEST(TcpSend, SmallWritesWaitForTheAckUnlessTheUserObjects) {
    with_peer([](Peer& peer) {
        peer.establish();
        for (const char* text : {"a", "b", "c"}) peer.socket.send(text);
        // Only "a" leaves at once. While it is unacknowledged, "b" and "c" gather and then leave
        // together in one segment.
        EXPECT_EQ(peer.take().size(), 1u);
        EXPECT_EQ(peer.answer_to({.ack = 2}).at(0).data, "bc");
        peer.socket.set(sock::kNoDelay);
        peer.socket.send("d");
        // "bc" is still unacknowledged, so without the option "d" would have to wait.
        EXPECT_EQ(peer.take().at(0).data, "d");
    });
}

TEST(TcpSend, TheWindowIsScaledAsThePeerSaid) {
    with_peer([](Peer& peer) {
        peer.establish({1, 3, 3, 7}, 0);
        peer.socket.send(std::string(2000, 'x'));
        // A shift of 7 turns the window of 5 into 5 * 128 = 640 bytes, less than the 1460 of a
        // full segment.
        EXPECT_EQ(peer.answer_to({.window = 5}).at(0).data.size(), 640u);
    });
}

// ---- Receiving

TEST(TcpReceive, AnAckWaitsForPushASecondSegmentOrTheTimer) {
    with_peer([](Peer& peer) {
        peer.establish();
        const std::string full(1460, 'x');
        // Push brings the acknowledgment at once: byte 1 has arrived, so 2 is expected next.
        EXPECT_EQ(peer.answer_to({.flags = kAck | kPsh, .data = "a"}).at(0).ack, 2u);
        EXPECT_TRUE(peer.answer_to({.seq = 2, .data = full}).empty());
        // The second full segment since the last acknowledgment brings one for both: 2 + 1460 +
        // 1460 = 2922.
        EXPECT_EQ(peer.answer_to({.seq = 1462, .data = full}).at(0).ack, 2922u);
        const double start = now_s();
        EXPECT_TRUE(peer.answer_to({.seq = 2922, .data = "b"}).empty());
        sleep_ms(500);
        // A single small segment is acknowledged by the timer after 0.2 seconds.
        EXPECT_NEAR(peer.take().at(0).time - start, 0.2, 0.02);
    });
}

TEST(TcpReceive, OverlappingPiecesInAnyOrderMakeOneStream) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kSelectiveAck);
        peer.establish(kPermitsBlocks);
        peer.answer_to({.seq = 3, .data = "cd"});
        EXPECT_EQ(peer.answer_to({.flags = kAck | kFin, .seq = 8, .data = "hij"}).at(0).options,
                  blocks(kPeerStart, {8, 11, 3, 5}));
        peer.answer_to({.seq = 4, .data = "d"});
        EXPECT_EQ(peer.answer_to({.seq = 2, .data = "bcdefgh"}).at(0).options,
                  blocks(kPeerStart, {2, 11}));
        // "abc" closes the hole at 1. The ten bytes end at 10 and the FIN takes 11, so 12 is
        // expected next.
        EXPECT_EQ(peer.answer_to({.data = "abc"}).at(0).ack, 12u);
        EXPECT_EQ(peer.socket.receive(), "abcdefghij");
        EXPECT_EQ(peer.socket.receive(), "");
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(TcpReceive, APeerThatLeavesHolesDoesNotFillTheMemory) {
    with_peer([](Peer& peer) {
        peer.establish();
        const std::uint32_t before = heap::record().used;
        // About a thousand single bytes, each with a hole before it. Beyond the limit of the list
        // they are dropped, which the bound on the heap shows.
        for (std::uint32_t seq = 3; seq < 2000; seq += 2) peer.answer_to({.seq = seq, .data = "x"});
        EXPECT_LT(heap::record().used - before, 10'000u);
        // The thousand bytes begin at the number expected, so they are accepted despite the full
        // list and replace the pieces they cover.
        EXPECT_EQ(peer.answer_to({.data = std::string(1000, 'y')}).at(0).ack, 1001u);
    });
}

TEST(TcpReceive, DataIsCutToTheWindowWhichReadingOpensAgain) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kReceiveBuffer, 100);
        peer.establish();
        const Segment full = peer.answer_to({.data = std::string(150, 'x')}).at(0);
        // Of 150 bytes 100 fit: they are acknowledged, and the window is closed.
        EXPECT_EQ(std::tuple(full.ack, full.window), std::tuple(101u, 0));
        // A byte into the closed window is refused, but answered with the state as it is.
        EXPECT_EQ(peer.answer_to({.seq = 101, .data = "p"}).at(0).ack, 101u);
        EXPECT_EQ(net_sock_of(peer.socket)->so_arrived, 100u);
        EXPECT_EQ(peer.socket.receive().size(), 100u);
        // Reading empties the buffer, and the stack tells the peer on its own that there is room
        // for 100 bytes again.
        EXPECT_EQ(peer.take().at(0).window, 100);
    });
}

TEST(TcpReceive, SegmentsThatDoNotBelongChangeNothing) {
    with_peer([](Peer& peer) {
        peer.establish();
        Bytes bad_sum = Segment{.data = "x"}.packet();
        ++bad_sum.back();
        // The number is how many segments the stack sends in reply. Bad checksums, segments
        // without ACK and resets outside the window get none. Data outside the window, an
        // acknowledgment of bytes never sent and an old SYN get one. The urgent pointer of 16385
        // is one beyond the farthest mark accepted.
        const std::pair<Bytes, unsigned> kCases[] = {
            {bad_sum, 0},
            {Segment{.ack = 500, .data = "x"}.packet(), 1},
            {Segment{.flags = kPsh, .data = "x"}.packet(), 0},
            {Segment{.seq = 50000, .data = "x"}.packet(), 1},
            {Segment{.seq = 0x8000'0001, .data = "x"}.packet(), 1},
            {Segment{.flags = kRst, .seq = 50000}.packet(), 0},
            {Segment{.flags = kRst, .seq = 0}.packet(), 0},
            {Segment{.flags = kSyn | kAck, .seq = 0}.packet(), 1},
            {Segment{.flags = kAck | kUrg, .urgent = 16385}.packet(), 0},
        };
        for (const auto& [packet, acks] : kCases) {
            EXPECT_EQ(peer.answer_to_packet(packet).size(), acks);
            // "error 6" is the answer of a live connection with nothing to read; a failed one
            // would report something else.
            EXPECT_EQ(peer.socket.receive(), "error 6");
        }
        EXPECT_EQ(net_sock_of(peer.socket)->so_arrived, 0u);
        // This SYN lies inside the window. Unlike the old one above it ends the connection, which
        // the reader then learns as another error.
        EXPECT_EQ(peer.answer_to({.flags = kSyn, .seq = 5}).at(0).flags, kRst | kAck);
        EXPECT_EQ(peer.socket.receive(), "error 8");
    });
}

TEST(TcpReceive, AnUrgentByteIsTakenWhenItArrives) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kOutOfBandInline, 0);
        peer.establish();
        // The pointer 4 counts from byte 1 on, so the urgent byte is the fourth, which is not in
        // this segment. It is announced, but cannot be read yet.
        peer.answer_to({.flags = kAck | kUrg, .data = "ab", .urgent = 4});
        EXPECT_EQ(peer.socket.receive(sock::kOutOfBand), "error 6");
        peer.answer_to({.seq = 3, .data = "c!d"});
        EXPECT_EQ(peer.socket.receive(sock::kOutOfBand), "!");
        // Ordinary reading stops where the urgent byte stood, even though "d" has arrived as well,
        // and '!' itself is not in the stream.
        EXPECT_EQ(peer.socket.receive(), "abc");
        EXPECT_EQ(peer.socket.receive(), "d");
    });
}

TEST(TcpReceive, RandomSegmentsNeitherStopTheSystemNorLeak) {
    testing_inet::run([] {
        // Not seeded, so each run throws the same numbers and a failure can be repeated.
        std::mt19937 dice;
        const auto below = [&](std::uint32_t limit) -> std::uint32_t { return dice() % limit; };
        for (int round = 0; round < 40; ++round) {
            Peer peer;
            peer.socket.set(sock::kKeepInterval, 1);
            peer.socket.set(sock::kSelectiveAck);
            peer.socket.set<int>(sock::kOutOfBandInline, round % 2);
            peer.establish(join(Bytes{2, 4, 0, std::uint8_t(below(40))}, kPermitsBlocks));
            std::uint32_t seq = 1, ack = 1;
            for (int i = 0; i < 100; ++i) {
                if (below(3) == 0) peer.socket.send(std::string(1 + below(60), 'x'), below(2));
                if (below(4) == 0) peer.socket.receive(below(3), 1 + below(30));
                if (below(150) == 0) dxi_shutdown(peer.socket, below(3));
                Segment segment{
                    std::uint8_t(below(150) == 0 ? dice() : kAck | (dice() & (kUrg | kPsh))),
                    seq + below(20) * below(2) - below(8) * below(2),
                    ack + below(40) - 10,
                    std::string(below(20) * below(2), 'y'),
                    std::uint16_t(below(3) * 50),
                    std::uint16_t(below(30))};
                if (below(2) == 0)
                    segment.options =
                        blocks(kOwnStart + ack, {below(60), below(90), below(60), below(90)});
                for (const Segment& answer : peer.answer_to(segment))
                    seq = answer.ack, ack = answer.seq;
                if (below(20) == 0) sleep_ms(1000);
            }
            // Lingering for no time drops the connection at once, and the 15 seconds leave time
            // for what may remain.
            peer.socket.set(sock::kLinger, dxi_linger{1, 0});
            peer.socket.close();
            sleep_ms(15'000);
        }
        EXPECT_EQ(testing_inet::live_sockets(), 0u);
        EXPECT_TRUE(pools_are_full());
    });
}

// ---- Closing

TEST(TcpClose, TimeWaitLastsFourSecondsOrUntilTheNextConnection) {
    with_peer([](Peer& peer) {
        peer.establish();
        peer.socket.close();
        EXPECT_EQ(peer.take().at(0).flags, kFin | kAck);
        const Segment fin{.flags = kFin | kAck, .ack = 2};
        for (int i = 0; i < 2; ++i) {
            // The FIN comes twice, three seconds apart, and is acknowledged each time. The second
            // starts the four seconds anew, so the old connection is still there when the listener
            // is bound.
            EXPECT_EQ(peer.answer_to(fin).at(0).ack, 2u);
            sleep_ms(3000);
        }
        const Socket listener(sock::kInet, sock::kStream);
        listener.set(sock::kReuseAddress);
        ASSERT_EQ(listener.bind({{}, kOwnPort}), 0);
        dxi_listen(listener, 1);
        // A SYN with a number beyond those of the old connection opens a new one on the same pair
        // of ports.
        EXPECT_EQ(peer.answer_to({.flags = kSyn, .seq = 9}).at(0).ack, 10u);
    });
}

TEST(TcpClose, APeerThatKeepsItsWindowClosedCannotKeepScarceBuffersForEver) {
    with_peer([](Peer& peer) {
        const auto stall = [&](int seconds) {
            for (; seconds != 0 && testing_inet::live_sockets() != 0; --seconds) {
                // An answer about every second keeps the connection from counting as silent, so
                // only its closed window can be held against it.
                peer.answer_to({.window = 0});
                sleep_ms(990);
            }
            return testing_inet::live_sockets();
        };
        peer.establish({}, 0);
        peer.socket.send(testing_inet::pattern(3000));
        peer.socket.close();
        std::vector<net::Packet> others;
        const auto exhaust = [&] {
            while (pk_free_count() > 8) others.emplace_back(pk_alloc(pk_largest_size()));
        };
        exhaust();
        // For almost ten minutes even scarce buffers do not end the connection. After that it may
        // stay as long as there are enough, but a new shortage ends it within three seconds.
        EXPECT_EQ(stall(590), 1u);
        others.clear();
        EXPECT_EQ(stall(60), 1u) << "it is in nobody's way";
        exhaust();
        EXPECT_EQ(stall(3), 0u);
    });
}

TEST(TcpClose, APeerThatNeverSendsItsFinIsForgotten) {
    with_peer([](Peer& peer) {
        peer.socket.set(sock::kKeepInterval, 1);
        peer.establish();
        dxi_shutdown(peer.socket, sock::kStopSending);
        // Acknowledges the FIN, so nothing is unanswered and no retransmission can end the
        // connection. Closing the socket is what limits the wait for the peer's FIN, to between
        // seven and ten seconds here.
        peer.answer_to({.ack = 2});
        peer.socket.close();
        sleep_ms(7000);
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
        sleep_ms(3000);
        EXPECT_EQ(testing_inet::live_sockets(), 0u);
    });
}

TEST(TcpClose, OnlyWhatIsUnansweredWaitsForTheNextDataCall) {
    with_peer([](Peer& peer) {
        peer.establish();
        net_if_clear_ipv4("rmnet_data0");
        peer.socket.close();
        // The FIN could not leave without an address. It stays due, and the 64 seconds after the
        // link is back cover the longest interval between two tries.
        sleep_ms(120'000);
        configure_link();
        sleep_ms(64'000);
        EXPECT_EQ(peer.take().at(0).flags, kFin | kAck);
        peer.answer_to({.ack = 2});
        net_if_clear_ipv4("rmnet_data0");
        sleep_ms(11'000);
        // With the FIN acknowledged nothing is left to deliver, so losing the address now ends the
        // connection soon instead of keeping it for a next call.
        EXPECT_EQ(testing_inet::live_sockets(), 0u);
        configure_link();
    });
}

TEST(TcpClose, PeersThatAreGoneLeaveTheMemoryToOthers) {
    testing_inet::run([] {
        Tap network;
        const Socket listener = testing_inet::listening(kOwnPort);
        const At own{kModule, kOwnPort};
        // Opens a connection from the given port, accepts it and closes it at once, then leaves
        // the FIN unanswered. It returns the acknowledgment of the stack's SYN; one more
        // acknowledges the FIN too.
        const auto visit = [&](std::uint16_t port) {
            network.send(tcp4({kGateway, port}, own, kSyn));
            std::uint32_t ack = 0;
            for (const Bytes& sent : network.take()) {  // it also repeats itself to the others
                // Bytes 22 and 23 are the destination port, and the sequence number begins at 24.
                if (part(sent, 22, 2) == be16(port))
                    ack = ByteReader(std::span(sent).subspan(24)).be32() + 1;
            }
            network.send(tcp4({kGateway, port}, own, kAck, 2, ack));
            listener.accept().close();
            network.take();
            return ack;
        };
        const std::uint32_t ack = visit(1000);
        for (std::uint16_t port = 1001; port < 1200; ++port) visit(port);
        sleep_ms(5000);
        // The first visitor answers after all and is now the least silent. The hundred that follow
        // must push out others, not this one.
        network.send(tcp4({kGateway, 1000}, own, kAck, 2, ack + 1));
        for (std::uint16_t port = 1200; port < 1300; ++port) visit(port);
        // The 200 closed connections that may stay, and the listener.
        EXPECT_EQ(testing_inet::live_sockets(), 201u);
        network.take();
        network.send(tcp4({kGateway, 1000}, own, kFin | kAck, 2, ack + 1));
        // Byte 33 holds the flags. A plain ACK shows that the connection still exists; otherwise a
        // reset would come.
        EXPECT_EQ(network.take().at(0).at(33), kAck) << "it was only slow";
    });
}

// ---- Hostile input

// A script is a row of these: a byte for the user's next deed, the length of the segment, and the
// segment without its ports.
std::string script(std::initializer_list<std::pair<char, Segment>> steps) {
    Bytes all;
    for (const auto& [deed, segment] : steps) {
        // Cut behind the IP header and the ports, so 24 bytes. The length is stored in a single
        // byte, which limits a segment to 255.
        const Bytes bytes = part(segment.packet(), 24);
        all = join(all, Bytes{std::uint8_t(deed), std::uint8_t(bytes.size())}, bytes);
    }
    return {all.begin(), all.end()};
}

Bytes packet_of(std::span<const std::uint8_t> without_ports) {
    Bytes bytes = join(be16(kPeerPort), be16(kOwnPort), without_ports);
    // Only a segment that reaches to the end of the checksum field can carry a sum. It is made
    // anew, because a changed segment would otherwise be dropped at the checksum and test nothing
    // behind it.
    if (bytes.size() >= 18) {
        bytes[16] = bytes[17] = 0;
        bytes = sealed(bytes, 16,
                       join(bytes_of(kGateway), bytes_of(kModule), be16(6), be16(bytes.size())));
    }
    return ip4_packet(kGateway, kModule, net::kTcp, bytes);
}

void play(Tap& network, std::string_view input) {
    ByteReader in(input.data(), input.size());
    std::optional<Socket> listener, socket(std::in_place, sock::kInet, sock::kStream);
    ASSERT_EQ(socket->bind({{}, kOwnPort}), 0);
    socket->set(sock::kNonBlocking);
    socket->set(sock::kSelectiveAck);
    // The first byte has two uses: it selects the listening side and is also the deed of the first
    // step, where 'l' does nothing further.
    if (input.starts_with('l')) {
        dxi_listen(listener.emplace(std::move(*socket)), 1);
    } else {
        socket->connect(at(kGateway, kPeerPort));
    }
    // The number of steps is limited, since a changed input could ask for very many waits.
    for (int steps = 0; in.left() != 0 && steps < 40; ++steps) {
        const char deed = in.u8();
        const std::size_t length = in.u8();
        // A length beyond the end of the input is cut to what is left.
        network.send(packet_of(in.bytes(std::min(length, in.left()))));
        settle();
        if (deed == 'a' && listener) socket.emplace(listener->accept()).set(sock::kNonBlocking);
        if (deed == 'w') socket->send(std::string(400, 'w'));
        if (deed == 'r') socket->receive();
        if (deed == 'u') socket->receive(sock::kOutOfBand);
        if (deed == 's') dxi_shutdown(*socket, sock::kStopSending);
        if (deed == 'c') socket->close();
        if (deed == 't') sleep_ms(4000);
    }
    // Whatever connection is left is dropped at once when the socket is destroyed.
    socket->set(sock::kLinger, dxi_linger{1, 0});
}

TEST(TcpInput, MutatedExchangesLeaveNothingBehind) {
    const Bytes offers = join(Bytes{2, 4, 0, 100, 1, 3, 3, 2}, kPermitsBlocks);
    const Segment syn{.flags = kSyn, .seq = 0, .options = offers};
    const Segment answer{.flags = kSyn | kAck, .seq = 0, .options = offers};
    // Acknowledges 100 bytes and reports 201..251 and 301..401, so holes remain at 101 and 251.
    const Segment hole{.ack = 101, .options = blocks(kOwnStart, {201, 251, 301, 401})};
    const std::vector<std::string> samples = {
        script({{'l', syn},
                {'a', {.data = "abc"}},
                {'r', {.seq = 9, .data = "ijkl"}},
                {'-', {.seq = 15, .data = "op"}},
                {'r', {.seq = 3, .data = "cdefghij"}},
                {'c', {.flags = kAck | kFin, .seq = 13, .data = "mnop"}},
                {'-', {.seq = 18, .ack = 2}}}),
        script({{'w', answer},
                {'w', {.ack = 101}},
                {'-', hole},
                {'-', hole},
                {'t', hole},
                {'t', {.ack = 401, .window = 0}},
                {'s', {.ack = 401}},
                {'-', {.flags = kAck | kFin, .ack = 802}}}),
        script({{'-', answer},
                {'u', {.flags = kAck | kUrg, .data = "abc", .urgent = 2}},
                {'r', {.flags = kAck | kUrg, .seq = 6, .data = "fgh", .urgent = 5}},
                {'u', {.seq = 4, .data = "defghijk"}},
                {'r', {.flags = kRst, .seq = 12}}}),
        script({{'-', syn},
                {'s', answer},
                {'t', {.flags = kAck | kFin}},
                {'c', {.seq = 2, .ack = 2}},
                {'-', {.flags = kSyn, .seq = 99}}}),
    };
    testing_inet::run([&] {
        net::hooks.random = [] { return kOwnStart; };
        Tap network;
        const auto reset = [&](const Bytes& packet) {
            const Segment sent = Segment::of(packet);
            // The reset bears the number the stack expects next, so it is accepted. Resets
            // themselves are not answered.
            if (!(sent.flags & kRst)) network.send(Segment{kRst, sent.ack}.packet());
        };
        const auto parse = [&](std::string_view input) {
            // While the script plays, the peer only listens, and no packet may be larger than 1500
            // bytes.
            network.on_packet = [](const Bytes& packet) { EXPECT_LE(packet.size(), 1500u); };
            play(network, input);
            network.on_packet = reset;  // the peer has forgotten the connection
            settle();
            // Waits in steps of ten seconds, at most 1000, for the last timers to end what the
            // resets did not.
            for (int s = 0; s < 1000 && testing_inet::live_sockets() != 0; s += 10)
                sleep_ms(10'000);
            EXPECT_EQ(testing_inet::live_sockets(), 0u);
            EXPECT_TRUE(pools_are_full());
        };
        testing_mutate::run(samples, parse, 150);
    });
}

}  // namespace
