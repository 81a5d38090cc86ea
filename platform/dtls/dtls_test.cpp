/*
 * Plays two ends of a DTLS session against each other in memory, and one server end against client
 * programs over a real socket. An End queues what its context would send, so a test decides what
 * arrives: it can copy, change, repeat or drop a record before it hands the rest on. Whether a
 * session has survived is then seen by sending data through it.
 */
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/bytes/testing.h"
#include "platform/dtls/testing.h"
#include "platform/hw/clock.h"
#include "platform/testing/host.h"

namespace {

using testing_bytes::from_hex;
using testing_bytes::to_hex;
using testing_dtls::bytes;
using testing_dtls::End;

// Type 0x15 is an alert, and epoch 0 means that no key protects it, so it proves nothing about its
// sender. The body is two bytes: fatal (2) and 0x28.
const std::string kPlainAlert = from_hex("15 fefd 0000 000000000009 0002 0228");

bool carries_data(End& from, End& to) {
    from.context.write(bytes("data"));
    from.deliver_to(to);
    // Taking the queue leaves it empty for the next call. The comparison is with the whole queue,
    // so a message left over from before makes this false too.
    return std::exchange(to.read, {}) == std::deque<std::string>{"data"};
}

TEST(DtlsKit, WhatDoesNotAuthenticateIsDropped) {
    End client, server;
    client.connect_to(server);
    EXPECT_EQ(std::pair(1, 1), std::pair(client.connections, server.connections));
    ASSERT_EQ(4, client.context.write(bytes("once")));
    const std::string record = client.sent.front();
    EXPECT_EQ(4 + dtls::kRecordOverhead, record.size());
    client.deliver_to(server);
    // The genuine record has just been read. Whatever turns up from here on comes from a bad one.
    server.read.clear();

    std::string forged = record, alert = record;
    // Byte 10 is the low end of the sequence number (type 0, version 1-2, epoch 3-4, number 5-10).
    // A number not yet seen gets past a check for replays, so that the authentication has to
    // refuse the record. The alert gets yet another number for the same reason.
    forged[10] += 5;
    alert[0] = 21;
    alert[10] += 6;
    // In turn: a replay, a changed number, a changed type, an alert without protection, a record
    // cut short, noise, and an empty record of epoch 1.
    for (const std::string& bad :
         {record, forged, alert, kPlainAlert, record.substr(0, 20), std::string(40, '\xff'),
          from_hex("17 fefd 0001 0000000000f0 0000")}) {
        EXPECT_EQ(0, server.context.handle(bytes(bad))) << to_hex(bad);
    }
    EXPECT_TRUE(server.read.empty());
    // An alert that is dropped must not count either, or forged ones could block the context.
    EXPECT_EQ(0, server.context.alert_count());
    EXPECT_TRUE(carries_data(client, server));
    EXPECT_TRUE(carries_data(server, client));
}

TEST(DtlsKit, ANewHelloReplacesTheSessionOnlyWithItsCookie) {
    End agent, old_peer, new_peer;
    agent.connect_to(old_peer);
    new_peer.context.connect();
    new_peer.deliver_to(agent);
    ASSERT_EQ(1u, agent.sent.size());
    // The record holds 31 bytes (0x1f): 12 of handshake header and 19 (0x13) of body, which are
    // the version, the cookie's length 0x10 and 16 bytes of cookie. The 28 bytes compared end just
    // before the cookie, which no test can foretell.
    EXPECT_EQ("16feff0000000000000000001f030000130000000000000013feff10",
              to_hex(agent.sent.front().substr(0, 28)));
    agent.deliver_to(new_peer);
    // A hello without a cookie has cost the old session nothing.
    EXPECT_TRUE(carries_data(old_peer, agent));

    // Copied now, because connect_to() empties the queue.
    const std::string hello_with_cookie = new_peer.sent.front();
    new_peer.connect_to(agent);
    EXPECT_TRUE(carries_data(new_peer, agent));
    EXPECT_FALSE(carries_data(old_peer, agent));

    EXPECT_EQ(0, agent.context.handle(bytes(hello_with_cookie)));
    EXPECT_TRUE(carries_data(new_peer, agent)) << "a replay in its own session";
    End third_peer;
    third_peer.connect_to(agent);
    EXPECT_EQ(0, agent.context.handle(bytes(hello_with_cookie)));
    EXPECT_TRUE(carries_data(third_peer, agent)) << "and in a later one";
}

TEST(DtlsKit, ServesTheClientsOfOtherLibraries) {
    for (const char* program : {"coap-client-openssl", "coap-client-gnutls"}) {
        const std::uint16_t port = testing_host::free_port();
        // The poll below has to come back when no datagram is there, hence the non-blocking
        // socket.
        const int s = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        auto* const peer = reinterpret_cast<sockaddr*>(&address);
        socklen_t size = sizeof address;
        // Bound before the program starts, so that its first datagram finds a port.
        ASSERT_EQ(0, bind(s, peer, size));
        const testing_host::Program client({program, "-u", "me", "-k", "secret",
                                            "coaps://127.0.0.1:" + std::to_string(port) + "/hi"});

        End server;
        EXPECT_TRUE(testing_host::eventually([&] {
            std::uint8_t datagram[2048];
            // This overwrites the address that was bound with the client's, which is where the
            // answers go.
            const ssize_t length = recvfrom(s, datagram, sizeof datagram, 0, peer, &size);
            if (length > 0) server.context.handle(std::span(datagram).first(length));
            for (const std::string& answer : std::exchange(server.sent, {})) {
                sendto(s, answer.data(), answer.size(), 0, peer, size);
            }
            return !server.read.empty() && server.read.front().ends_with("hi");
        })) << program;
        close(s);
    }
}

TEST(DtlsKit, WrongCredentialsNeverConnect) {
    for (const std::string& key : {std::string("wrong"), std::string(33, 'k')}) {
        End client("me", key), server;
        client.connect_to(server);
        // A failed handshake shows as silence: connect_to() returns once neither end has more to
        // send.
        EXPECT_EQ(0, client.connections + server.connections);
    }
    End stranger("you"), server;
    stranger.context.connect();
    // The first round brings the cookie, the second the server's flight. The identity travels in
    // the stranger's third delivery, so the refusal cannot come earlier.
    for (int flight = 0; flight < 2; ++flight) {
        stranger.deliver_to(server);
        server.deliver_to(stranger);
    }
    stranger.deliver_to(server);
    ASSERT_EQ(1u, server.sent.size());
    // Behind the 13 bytes of record header stands the alert that on_psk chose: fatal, 0x2f = 47,
    // illegal parameter.
    EXPECT_EQ("022f", to_hex(server.sent.front().substr(13)));
}

// Such a server knows no session with the client, and drops what comes right behind a record that
// it cannot read. A plain message from the side ends no session, so it must not lose the farewell.
TEST(DtlsKit, AServerThatStumblesOverTheFarewellGetsAHelloWithoutIt) {
    End client, server;
    client.connect_to(server);
    EXPECT_EQ(0, client.context.handle(bytes(from_hex("16 fefd 0000 0000000000f0 000c"
                                                      "0e 000000 0005 000000 000000"))));
    client.context.reset_peer();
    client.context.connect();
    ASSERT_EQ(2u, client.sent.size());
    // The farewell is an alert of epoch 1, still under the old session's keys, and goes out ahead
    // of the hello.
    EXPECT_EQ("15fefd000100007f7f7f7f", to_hex(client.sent.front().substr(0, 11)));

    // Neither record reaches the server, so the client hears nothing for a second and tries again,
    // this time with the hello alone.
    client.sent.clear();
    hw::busy_wait(hw::kCountsPerSecond);
    client.context.connect();
    ASSERT_EQ(1u, client.sent.size());
    EXPECT_EQ("16", to_hex(client.sent.front().substr(0, 1)));
}

TEST(DtlsKit, ThirteenAlertsWithoutDataBlockTheContext) {
    End client, server;
    for (int alerts = 1; alerts <= 13; ++alerts) {
        client.context.connect();
        EXPECT_EQ(alerts <= 12 ? -1 : 90, client.context.handle(bytes(kPlainAlert)));
    }
    // Drops the hellos of the loop, so that connect_to() delivers just what a blocked context
    // still sends.
    client.sent.clear();
    client.connect_to(server);
    EXPECT_EQ(0, client.connections);

    client.context.reset_peer();
    // Twelve is the highest count that does not block yet.
    client.context.set_alert_count(12);
    client.connect_to(server);
    // Data has to reach the client, since it is the client's count that goes back to 0.
    EXPECT_TRUE(carries_data(server, client));
    EXPECT_EQ(0, client.context.alert_count());
}

}  // namespace
