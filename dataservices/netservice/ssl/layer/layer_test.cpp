// Objects, settings, handshakes and sessions, between the layer's two roles in virtual time.
#include "dataservices/netservice/ssl/layer/layer.h"

#include <gtest/gtest.h>

#include "core/memory/heap.h"
#include "core/storage/efs/testing.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "dataservices/netservice/ssl/store/store.h"

namespace {

using namespace ssl;
using namespace testing_ssl;
using testing_inet::now_s;
using testing_inet::Task;
using testing_kernel::sleep_ms;
using testing_tls::make;
using testing_tls::Party;

// Made up of the table's name, `keys`, and the session name `srv` that `Sessions::resumes` sets.
const std::string kSessionOfKeys = "/datatx/private/ssl/psk_table/keys_srv.session";

// A root and a server certificate signed by it, both put in the store. The members are made before
// the constructor's body runs, and `root` has to stay declared before `leaf`, which is signed with
// it.
struct Authority {
    Authority() {
        store_ca("ca1", root.certificate);
        store_certificate("srv", leaf.chain, leaf.key);
    }
    const Party root = make({.name = "root", .is_authority = true});
    const Party leaf =
        make({.name = "srv.example", .dns_names = testing_tls::ballast(2000)}, &root);
};

bool exists(const std::string& path) { return testing_efs::content(path) != "(none)"; }

// Fills both tables, then follows one object and its connection to their ends, to show when a
// handle stops being known and when there is room again.
TEST(SslObjects, ThereAreSixteenOfEachAndOldHandlesAreUnknown) {
    run([] {
        // Handles are joined with `|`, so one comparison with 0 shows that both calls were
        // refused. Here these are the roles on either side of the valid ones.
        EXPECT_EQ(SSL_obj_new(0) | SSL_obj_new(3), 0u);
        std::vector<std::uint32_t> objects, connections;
        for (int i = 0; i < 16; ++i) objects.push_back(SSL_obj_new(kClient));
        EXPECT_EQ(SSL_con_new(objects[0], 0) | SSL_con_new(objects[0], 3), 0u);
        for (const auto object : objects) connections.push_back(SSL_con_new(object, kTls));
        EXPECT_EQ(std::ranges::count(connections, 0), 0);
        // The seventeenth of each is refused.
        EXPECT_EQ(SSL_obj_new(kClient) | SSL_con_new(objects[0], kDtls), 0u);

        // Freeing takes the handle away, but the connection made from the object still has its
        // share in it. So the connect that follows finds its connection, and fails with -1 only
        // for want of a socket.
        EXPECT_EQ(SSL_obj_free(objects[0]), 0);
        EXPECT_EQ(SSL_connect(connections[0]), -1) << "it lives on, without a socket";
        EXPECT_EQ(SSL_shutdown(connections[0]), 0);
        // The free and the shutdown together have made room for one new object and one new
        // connection.
        EXPECT_NE(SSL_con_new(SSL_obj_new(kServer), kDtls), 0u);
        // The old handle stays unknown although a new object has been made since.
        EXPECT_EQ(SSL_con_new(objects[0], kTls), 0u);
        EXPECT_EQ(SSL_shutdown(connections[0]), -2);
        EXPECT_EQ(SSL_shutdown(0), -2);

        // Not the first call, so it ends everything: `connections[1]` was alive until here and is
        // unknown on the next line.
        EXPECT_EQ(SSL_init(), 0);
        EXPECT_EQ(SSL_shutdown(connections[1]), -2);
        EXPECT_NE(SSL_obj_new(kClient), 0u);
    });
}

// One table of loads into four objects: one that has keys, one that has a list of authorities, one
// in use by a connection and one that is empty. The result depends on what the object holds
// already, on its connections and on the name and content of the file.
TEST(SslObjects, HoldKeysOrCertificatesAndChangeOnlyWithoutConnections) {
    run([] {
        const Authority authority;
        store_psk("keys", "id:01");
        SSL_cert_store("raw", kCaList, authority.root.certificate.data(),
                       authority.root.certificate.size());
        // Storing does not look at the content, so that it is the load below that has to refuse
        // these.
        for (const StoreType type : {kCertificate, kCaList, kPskTable})
            SSL_cert_store("junk", type, "junk", 4);

        const Object keys(kClient, {{kPskTable, "keys"}}), trusting(kClient, {{kCaList, "raw"}});
        const Object busy(kClient), empty(kClient);
        // The connection is never shut down here, which keeps `busy` in use through all of the
        // cases.
        SSL_con_new(busy, kTls);
        // Keys and certificates exclude each other in both directions, with -8, while a second
        // list of authorities is taken. An object in use answers -4 for a certificate but -1 for a
        // list or a table. A name that leads out of its folder, and the unknown handle 1, give -2.
        const std::tuple<ssl_obj_hndl, StoreType, const char*, int> cases[] = {
            {keys, kCertificate, "srv", -8},   {keys, kCaList, "ca1", -8},
            {trusting, kPskTable, "keys", -8}, {trusting, kCaList, "ca1", 0},
            {busy, kCertificate, "srv", -4},   {busy, kCaList, "ca1", -1},
            {busy, kPskTable, "keys", -1},     {empty, kCertificate, "none", -3},
            {empty, kCaList, "none", -4},      {empty, kCertificate, "junk", -3},
            {empty, kCaList, "junk", -1},      {empty, kPskTable, "junk", -1},
            {empty, kDeviceIdentity, "x", -2}, {empty, kCaList, "../certs/srv", -2},
            {1, kCaList, "ca1", -2},
        };
        for (const auto& [object, type, name, result] : cases) {
            EXPECT_EQ(SSL_cert_load(object, type, name), result) << int{type} << name;
        }
        EXPECT_TRUE(SSL_obj_holds(trusting, kCaList));
        EXPECT_FALSE(SSL_obj_holds(empty, kCaList));
    });
}

// Each row gets a new connection, so no setting carries over to the next. The same value can pass
// for one role and fail for the other, which is why both roles are in the table.
TEST(SslSettings, AreCheckedByRoleAndProtocol) {
    run([] {
        const Object client(kClient), server(kServer);
        // A config that is zero but for one member, so that a refusal can only come from that
        // member.
        const auto with = [](auto member, auto value) {
            ssl_config config{};
            config.*member = value;
            return config;
        };
        const auto name = [](const char* text) {
            return ssl_config{0, {}, {}, 0, 0, static_cast<std::uint16_t>(std::strlen(text)), text};
        };
        const std::string too_long(256, 'n');
        // Version 0x33 over DTLS is refused to a client and granted to a server. In a list of
        // suites the leading 0 does no harm, but 0x000A beside a good one spoils the list. A
        // client's fragment of 1000 passes only with a 1 in the field behind it, whereas a server
        // needs none.
        const std::tuple<ssl_obj_hndl, Protocol, ssl_config, int> cases[] = {
            {client, kTls, with(&ssl_config::version, 0x0131), 0},
            {client, kTls, with(&ssl_config::version, 0xED), -2},
            {client, kDtls, with(&ssl_config::version, 0x33), -2},
            {server, kDtls, with(&ssl_config::version, 0x33), 0},
            {client, kTls, {0, {0, 0xCC13, 0x002F}, {}, 0, 0, 0, nullptr}, 0},
            {client, kTls, {0, {0x002F, 0x000A}, {}, 0, 0, 0, nullptr}, -2},
            {client, kTls, with(&ssl_config::max_fragment, 1000), -2},
            {client, kTls, {0, {}, {}, 1000, 1, 0, nullptr}, 0},
            {server, kTls, with(&ssl_config::max_fragment, 1000), 0},
            {client, kTls, name("srv.example"), 0},
            {client, kTls, name("10.0.0.1"), 0},
            {client, kTls, name("::1"), 0},
            {client, kTls, name(too_long.c_str()), -1},
            {server, kTls, name("srv.example"), -2},
        };
        for (int row = 0; const auto& [object, protocol, config, result] : cases) {
            const ssl_con_hndl con = SSL_con_new(object, protocol);
            EXPECT_EQ(SSL_configure(con, &config), result) << "row " << row;
            SSL_shutdown(con);
            ++row;
        }

        const Link link(client, server);
        // The values lie on both sides of each limit: 86400 and 60 are `kLongestLifetimeS` and
        // `kLongestHandshakeS`, and one more is refused. A time-out of 0 is refused as well.
        const std::tuple<int, std::uint32_t, int> options[] = {
            {1, 86400, 0}, {1, 86401, -2}, {2, 0, -2}, {2, 60, 0},
            {2, 61, -2},   {3, 1, 0},      {3, 2, -2}, {4, 0, -2},
        };
        for (const auto& [option, value, result] : options) {
            EXPECT_EQ(link.client.set(Option(option), value), result) << option << " " << value;
        }
        // 255 characters are the longest session name, and `too_long` has 256. A name with a path
        // in it is refused too, since it becomes part of a file's name.
        EXPECT_EQ(link.client.name_session(std::string(255, 'n')), 0);
        EXPECT_EQ(link.client.name_session(too_long), -2);
        EXPECT_EQ(link.client.name_session("/../../x"), -2);
        // The length given, 2, does not cover the three characters of the text.
        EXPECT_EQ(SSL_set_extended_option(link.client, kSessionName, "abc", 2), -2);
    });
}

// Servers go on sending it, for the devices that know only the old authority, until long after that
// one has expired.
TEST(SslHandshake, ANewAuthoritysCertificateByTheOldOneMayHaveExpired) {
    run([] {
        const Party old = make({.name = "old", .is_authority = true});
        const Party next = make({.name = "next", .is_authority = true});
        // Has the name and the key of `next` but is signed by `old`, and ran out in 1979. The leaf
        // can therefore be followed either to `next` itself or over this certificate to `old`.
        const Party bridge = make(
            {.name = "next", .is_authority = true, .not_after = "19790101000000", .key_of = &next},
            &old);
        const Party leaf = make({.name = "srv.example"}, &next);
        store_certificate("srv", leaf.certificate + bridge.certificate, leaf.key);
        const Object server(kServer, {{kCertificate, "srv"}});
        // Whoever knows `next` needs no bridge and gets the same result with or without `old` in
        // the list. With `old` alone the only way leads over the expired bridge, and the result is
        // -20008.
        const std::pair<std::string, int> kCases[] = {{next.certificate, -20007},
                                                      {old.certificate + next.certificate, -20007},
                                                      {old.certificate, -20008}};
        for (const auto& [authorities, result] : kCases) {
            // The same name is stored anew in each round. The client object is made after that,
            // and so loads the list of its own round.
            store_ca("known", authorities);
            const Object client(kClient, {{kCaList, "known"}});
            Link link(client, server);
            ssl_config config{};
            // Turned on so that the bridge's date counts at all.
            config.verify.checks_time = 1;
            ASSERT_EQ(SSL_configure(link.client, &config), 0);
            EXPECT_EQ(link.shake_hands(), result);
        }
    });
}

TEST(SslHandshake, ShowsARenewedCertificateOnceItIsLoadedAgain) {
    run([] {
        const Authority authority;
        const Party other = make({.name = "other"}), renewed = make({.name = "srv.example"});
        store_certificate("other", other.certificate, other.key);
        const Object server(kServer, {{kCertificate, "srv"}, {kCertificate, "other"}});
        // The object has loaded the earlier certificate by now. Storing is not enough to replace
        // it, so the load below repeats the name.
        store_certificate("srv", renewed.certificate, renewed.key);
        ASSERT_EQ(SSL_cert_load(server, kCertificate, "srv"), 0);
        // The client knows nothing but the renewed certificate, so it can accept the server only
        // if that is the one shown, and neither the earlier one nor `other`.
        store_ca("renewed", renewed.certificate);
        const Object client(kClient, {{kCaList, "renewed"}});
        EXPECT_EQ(Link(client, server).shake_hands(), kAccepted);
    });
}

TEST(SslHandshake, ARefusedServerStaysRefused) {
    run([] {
        const Authority authority;
        // Has the same name as the real root but another key: a check that compared names alone
        // would let the server through.
        store_ca("other", make({.name = "root", .is_authority = true}).certificate);
        const Object client(kClient, {{kCaList, "other"}}),
            server(kServer, {{kCertificate, "srv"}});
        // The second round shows that the first has left no session behind with which the check
        // could be passed by.
        for (int attempt = 0; attempt < 2; ++attempt) {
            Link link(client, server);
            EXPECT_EQ(link.shake_hands(), -20010);
            // Returns the handshake's stored result and does not begin another.
            EXPECT_EQ(SSL_connect(link.client), -20010);
            EXPECT_EQ(link.server.write("lies"), 4);
            testing_net::settle();
            // The server could still send, but what it sent must not come out here. The error is
            // the one that `fail_socket` has put on the stream.
            EXPECT_EQ(link.client.read(), "error 5");
            EXPECT_EQ(link.client.write("password"), -20002);
        }
        EXPECT_FALSE(exists("/datatx/private/ssl/ca_lists/other_.session"));
    });
}

TEST(SslHandshake, EndsWhenTheSocketOrTheConnectionDoes) {
    run([] {
        const Object client(kClient), server(kServer);
        // Four ways out of the wait in `await`: the peer closes, the peer stops sending, the own
        // socket is closed, and the own connection is shut down by another task. All of them end
        // the call with the same result.
        const std::function<void(Link&)> endings[] = {
            [](Link& link) { link.server.socket.close(); },
            [](Link& link) { dxi_shutdown(link.server.socket, sock::kStopSending); },
            [](Link& link) { link.client.socket.close(); },
            [](Link& link) { SSL_shutdown(link.client); },
        };
        for (const auto& end : endings) {
            Link link(client, server);
            const double start = now_s();
            // The ending comes from a second task while the call sleeps. The call has to return at
            // 0.5 s, not at its time-out of 60 s.
            const Task ending([&] { sleep_ms(500), end(link); });
            EXPECT_EQ(SSL_connect(link.client), -20012);
            EXPECT_NEAR(now_s() - start, 0.5, 0.1);
        }
        Link link(client, server);
        const double start = now_s();
        // With a server that does not answer, and no ending, the default time-out applies.
        EXPECT_EQ(SSL_connect(link.client), -9);
        EXPECT_NEAR(now_s() - start, 60, 0.1);
    });
}

TEST(SslHandshake, WhatCameBeforeItIsNeverRead) {
    run([] {
        const Object client(kClient), server(kServer);
        const Link link(client, server);
        inject(link.server, "injected");
        // Lets the bytes reach the client's socket before the handshake begins, since only those
        // that wait in the buffer are the case in question.
        testing_net::settle();
        char text[8];
        EXPECT_EQ(SSL_read(link.client, text, sizeof text), -20003);
        // The waiting bytes go to the engine as if they were the server's answer. It refuses them,
        // which `begin` reports as -1, and the read below finds an error instead of the text.
        EXPECT_EQ(SSL_connect(link.client), -1);
        EXPECT_EQ(link.client.read(), "error 5");
    });
}

// A DTLS client alone, with a peer that answers every 100 ms with a datagram that is no handshake.
// The forged ones must neither delay the flights nor stretch the whole beyond 1 + 2 + 4 = 7 s.
TEST(SslHandshake, FlightsLeaveAtGrowingIntervalsWhateverIsForged) {
    run([] {
        const Object client(kClient);
        auto [own, peer] = datagram_pair();
        const Connection con(client, std::move(own), kDtls);
        con.set(kHandshakeTimeout, 4);
        const double start = now_s();
        std::vector<long> flights_ms;
        const Task listening(
            [&, &peer = peer] {
                for (int turn = 0; turn < 80; ++turn) {
                    // Empties the socket: error 6 means that nothing more is waiting. The turn,
                    // not the clock, gives the time that is noted.
                    while (peer.receive(sock::kDoNotWait) != "error 6")
                        flights_ms.push_back(turn * 100);
                    peer.send("forged");
                    // The longer first sleep puts the later turns half-way between the flights.
                    // Turn 10 comes at 150 + 9 * 100 = 1050 ms, finds the flight of 1000 ms and
                    // notes it as 1000.
                    sleep_ms(turn == 0 ? 150 : 100);
                }
            },
            110);
        EXPECT_EQ(SSL_connect(con), -9);
        EXPECT_NEAR(now_s() - start, 7, 0.1);
        EXPECT_EQ(flights_ms, (std::vector<long>{0, 1000, 3000}));
    });
}

TEST(SslHandshake, EndsWithTheDataCallUnlessItsSocketGoesOnWithTheNext) {
    run([] {
        testing_net::Tap silent;
        const Object client(kClient);
        const auto bring = [](std::uint8_t host) {
            net_if_apply_ipv4("rmnet_data0",
                              {testing_net::address_on(0, host), net::ipv4(255, 255, 255, 0),
                               testing_net::kGateway, 0});
        };
        // Flights leave at 0, 1, 3, 7 and 15 s, and with a time-out of 16 s the handshake gives up
        // at 1 + 2 + 4 + 8 + 16 = 31 s. The address goes at 8.5 s, in the middle of the interval
        // that began at 7 s.
        const auto shake_hands = [&](bool is_bound, int outage_ms) {
            bring(15);
            Socket own(sock::kInet, sock::kDatagram);
            if (is_bound) own.bind(testing_inet::at(testing_net::kModule, 0));
            own.connect(testing_inet::at(testing_net::kGateway, 9));
            const Connection con(client, std::move(own), kDtls);
            con.set(kHandshakeTimeout, 16);
            const double start = now_s();
            const Task call([&] {
                sleep_ms(8500);
                net_if_clear_ipv4("rmnet_data0");
                sleep_ms(outage_ms);
                bring(is_bound ? 15 : 16);
            });
            const int result = SSL_connect(con);
            return std::pair(result, std::lround(now_s() - start));
        };
        // `await` looks at the socket each second, here at 8 s and at 9 s. An outage of 3 s is
        // seen at 9 s, while one of 100 ms is over by then. A socket that is not bound to the
        // address goes on in spite of the change, and reaches the time-out.
        EXPECT_EQ(shake_hands(true, 3000), std::pair(-20012, 9L));
        EXPECT_EQ(shake_hands(true, 100), std::pair(-9, 31L)) << "the same address is back";
        EXPECT_EQ(shake_hands(false, 3000), std::pair(-9, 31L));
    });
}

// Both sides present the same certificate, and one of them has references, first the client and
// then the server. The references hold `srv` but not `other`, and that `other` comes from the same
// authority does not help it.
TEST(SslIdentity, ADtlsPeerMustPresentAReference) {
    run([] {
        const Authority authority;
        const Party other = make({.name = "other"}, &authority.root);
        store_certificate("other", other.chain, other.key);
        // Two certificates in one identity: the first is the one that has to match, and the
        // identifier handed back below is that of the second.
        const std::string two = authority.leaf.certificate + make({.name = "second"}).certificate;
        store(kDeviceIdentity, "di", ssl_bytes_input{two.size(), two.data()});

        for (const auto& [own, result] : {std::pair{"srv", kAccepted}, {"other", kClosing}}) {
            for (const Role pinning : {kClient, kServer}) {
                const Object client(kClient, {{kCertificate, own}}),
                    server(kServer, {{kCertificate, own}});
                ssl_identifier identifier;
                ASSERT_EQ(SSL_cert_load_get_identifier(pinning == kClient ? client : server,
                                                       &identifier, "di"),
                          0);
                EXPECT_STREQ(identifier.value, "second");
                Link link(client, server, kDtls);
                EXPECT_EQ(link.shake_hands(), result) << own << pinning;
                // The side without references would accept its peer, but a refusal by the other
                // one ends the handshake for both.
                EXPECT_EQ(link.server_result, result);
            }
        }
    });
}

// Each handshake has a new client object, as after a restart. A full one makes a new file.
struct Sessions {
    Sessions() {
        store_psk("keys", "id:01");
        SSL_cert_load(server, kPskTable, "keys");
    }
    bool resumes(
        const std::function<void(Link&)>& before = [](Link&) {},
        const std::function<void(Link&)>& after = [](Link&) {}) {
        // Read before the handshake, to be compared with what is there after it: an unchanged file
        // means that the session was resumed.
        const std::string earlier = testing_efs::content(kSessionOfKeys);
        const Object client(kClient, {{kPskTable, "keys"}});
        Link link(client, server);
        link.client.name_session("srv");
        link.client.set(kSessionLifetime, 60);
        // Comes after the default settings, so that a test can replace them.
        before(link);
        EXPECT_EQ(link.shake_hands(), kAccepted);
        // Two missing files would also compare as equal, hence the question whether there is one.
        // All this is settled before `after` runs, which may end the session and delete its file.
        const bool is_same =
            exists(kSessionOfKeys) && testing_efs::content(kSessionOfKeys) == earlier;
        after(link);
        return is_same;
    }
    const Object server{kServer};
};

TEST(SslSessions, ResumeWithinTheirLifetimeAndTheirSuites) {
    run([] {
        Sessions sessions;
        // A lifetime of 0 keeps nothing, so the handshake after it has nothing to resume either.
        EXPECT_FALSE(sessions.resumes([](Link& link) { link.client.set(kSessionLifetime, 0); }));
        EXPECT_FALSE(exists(kSessionOfKeys));
        EXPECT_FALSE(sessions.resumes());

        Loaded file;
        ASSERT_EQ(file.load(kSessionFile, kSessionOfKeys.c_str()), 0);
        // Copied out, as the bytes are still needed after the file has been released.
        const std::vector<std::uint8_t> record(file.bytes().begin(), file.bytes().end());
        file.release();
        ASSERT_EQ(record.size(), 100u);
        // Stored with the low byte first.
        EXPECT_EQ(record[32] | record[33] << 8, 0x00A9);
        // The last 18 of the 100 bytes, from 82 on. They end with the lifetime of 60 s, low byte
        // first, as set in `resumes`.
        const std::vector<std::uint8_t> tail = {0,    0, 0x00, 0x98, 0x3B, 0x68, 0x00, 0x98, 0x3B,
                                                0x68, 3, 3,    0,    0,    60,   0,    0,    0};
        EXPECT_EQ(std::vector(record.begin() + 82, record.end()), tail);

        // 58 s after its making the session is still good. Another 3 s make 61, and it has expired
        // although it was used in between: resuming does not prolong it.
        sleep_ms(58'000);
        EXPECT_TRUE(sessions.resumes());
        sleep_ms(3'000);
        EXPECT_FALSE(sessions.resumes());
        EXPECT_TRUE(sessions.resumes()) << "the one that has replaced the expired one";
        // The client now offers only a suite that the session does not have, so a full handshake
        // must take place although the session is still fresh.
        EXPECT_FALSE(sessions.resumes([](Link& link) {
            link.client.configure({0, {0x008C}, {}, 0, 0, 0, nullptr});
        }));
    });
}

TEST(SslSessions, EndWithAFatalAlertOrAnOldCloseNotify) {
    run([] {
        Sessions sessions;
        sessions.resumes([](Link&) {},
                         [](Link& link) {
                             // A record of application data, type 0x17, with a length of 0x20 = 32
                             // bytes that cannot be deciphered. The length 5 has to be given for
                             // the header, because it contains a zero byte at which a plain
                             // literal would end.
                             inject(link.server,
                                    std::string("\x17\3\3\0\x20", 5) + std::string(32, 'x'));
                             EXPECT_EQ(link.client.read(), "error 5");
                             EXPECT_FALSE(SSL_got_close_notify(link.client));
                         });
        EXPECT_FALSE(exists(kSessionOfKeys));
        // After an ordinary end of the link the file is gone with TLS 1.0 and stays with TLS 1.1.
        for (const auto& [version, stays] : {std::pair{kTls10, false}, {kTls11, true}}) {
            sessions.resumes([v = version](Link& link) {
                link.client.configure({v, {}, {}, 0, 0, 0, nullptr});
            });
            EXPECT_EQ(exists(kSessionOfKeys), stays);
        }
    });
}

TEST(SslSessions, OfACredentialThatIsStoredAgainMeanwhileAreNotKept) {
    run([] {
        Sessions sessions;
        // The client object has loaded its table already when the same name is stored again. Even
        // equal content counts as a new credential, so the handshake succeeds but its session is
        // not kept.
        sessions.resumes([](Link&) { store_psk("keys", "id:01"); });
        EXPECT_FALSE(exists(kSessionOfKeys));
        // The client object of this call is made after the storing, so its session is kept.
        sessions.resumes();
        EXPECT_TRUE(exists(kSessionOfKeys));
    });
}

// All of these use one own certificate, and so one file.
TEST(SslSessions, AreNotResumedByWhoAsksMoreOfThePeer) {
    run([] {
        const Authority authority;
        store_ca("ca2", make({.name = "another root", .is_authority = true}).certificate);
        const std::string pinned = make({.name = "pinned"}).certificate;
        store(kDeviceIdentity, "di", ssl_bytes_input{pinned.size(), pinned.data()});
        const Object server(kServer, {{kCertificate, "srv"}});
        const auto connect = [&](const char* ca_list, const char* identity, Protocol protocol) {
            // The own certificate gives the session's file its name. Since all the clients have
            // the same one, each of them finds the session that an earlier one has left.
            const Object client(kClient, {{kCertificate, "srv"}});
            if (ca_list != nullptr) {
                EXPECT_EQ(SSL_cert_load(client, kCaList, ca_list), 0);
            }
            ssl_identifier ignored;
            if (identity != nullptr) {
                EXPECT_EQ(SSL_cert_load_get_identifier(client, &ignored, identity), 0);
            }
            Link link(client, server, protocol);
            link.client.set(kNoCloseNotify, 1);  // which would end a session of DTLS
            link.server.set(kNoCloseNotify, 1);
            return link.shake_hands();
        };
        const std::string path = "/datatx/private/ssl/certs/srv_.session";

        // This client has no list and checks nobody. The session it leaves must not spare the next
        // one, which has a list, its own check.
        EXPECT_EQ(connect(nullptr, nullptr, kTls), kAccepted);
        EXPECT_EQ(connect("ca2", nullptr, kTls), kNotTrusted);
        EXPECT_EQ(connect("ca1", nullptr, kTls), kAccepted);
        const std::string checked = testing_efs::content(path);
        // The counterpart: with the same list the file stays unchanged, so the refusals around it
        // are not simply due to sessions that are never resumed.
        EXPECT_EQ(connect("ca1", nullptr, kTls), kAccepted);
        EXPECT_EQ(testing_efs::content(path), checked) << "it is resumed";

        EXPECT_EQ(connect("ca2", nullptr, kTls), kNotTrusted) << "another list has vouched for it";

        EXPECT_EQ(connect("ca1", nullptr, kDtls), kAccepted);
        // The same list as before, but now with a pinned identity that the server does not have.
        // Resuming the session of the line above would get round that.
        EXPECT_EQ(connect("ca1", "di", kDtls), kClosing);
    });
}

TEST(SslSessions, BelongToTheHostWhoseNameIsChecked) {
    run([] {
        const Authority authority;
        const Object server(kServer, {{kCertificate, "srv"}}), client(kClient, {{kCaList, "ca1"}});
        // The first round leaves a session with the server. The second asks the same server for
        // another name, and must get `kBadName` from the certificate rather than a resumed
        // session.
        for (const auto& [host, result] :
             {std::pair{"srv.example", kAccepted}, {"other.example", kBadName}}) {
            Link link(client, server);
            ssl_config config{};
            config.verify.checks_name = 1;
            std::strcpy(config.verify.match_name, host);
            link.client.configure(config);
            EXPECT_EQ(link.shake_hands(), result) << host;
        }

        // The host's name, of 11 characters, replaces a longer session name. If the copy did not
        // end properly, the rest of the old name from its twelfth character on, `me.of.its.own`,
        // would show up in the file's name.
        Link renamed(client, server);
        renamed.client.name_session("a.longer.name.of.its.own");
        EXPECT_EQ(SSL_expect_host(renamed.client, "srv.example"), 0);
        EXPECT_EQ(renamed.shake_hands(), kAccepted);
        EXPECT_TRUE(exists("/datatx/private/ssl/ca_lists/ca1_srv.example.session"));
        EXPECT_FALSE(exists("/datatx/private/ssl/ca_lists/ca1_srv.exampleme.of.its.own.session"));
    });
}

// A resumed session would lead to the first one. Each full handshake leaves a file.
TEST(SslSessions, BelongToOneOfTheHostsThatShareAnAddress) {
    run([] {
        const Authority authority;
        const Object server(kServer, {{kCertificate, "srv"}}), client(kClient, {{kCaList, "ca1"}});
        const auto connect = [&](const char* asked, const char* checked, const char* session) {
            Link link(client, server);
            ssl_config config{};
            config.server_name = asked;
            config.server_name_length = std::strlen(asked);
            // An empty name turns the check off, so that `asked` alone has to tell the hosts
            // apart.
            config.verify.checks_name = *checked != '\0';
            std::strcpy(config.verify.match_name, checked);
            link.client.configure(config);
            if (*session != '\0') link.client.name_session(session);
            EXPECT_EQ(link.shake_hands(), kAccepted);
        };
        struct Case {
            const char *asked, *checked, *session, *file;
        };
        // The file is named after the name that is checked, then `@` and the name that is asked
        // for, which is left out when it is the same. A session name set by hand takes the place
        // of both.
        for (const Case& one :
             {Case{"a.example", "", "", "ca1_@a.example.session"},
              {"b.example", "", "", "ca1_@b.example.session"},
              {"b.example", "srv.example", "", "ca1_srv.example@b.example.session"},
              {"srv.example", "srv.example", "", "ca1_srv.example.session"},
              {"c.example", "", "mine", "ca1_mine.session"},
              {"d.example", "", "other", "ca1_other.session"}}) {
            connect(one.asked, one.checked, one.session);
            EXPECT_TRUE(exists("/datatx/private/ssl/ca_lists/" + std::string(one.file)))
                << one.file;
        }
    });
}

// As those of some file services.
TEST(SslSessions, AreMadeWithHostsThatHaveLongNames) {
    run([] {
        const Authority authority;
        // 60 + 14 = 74 characters. `other` has one more at its end, so a comparison cut short at
        // 74 or before would take the two for the same host.
        const std::string host = std::string(60, 'b') + ".files.example", other = host + "s";
        const Party leaf = make({.name = "files", .dns_names = {host}}, &authority.root);
        store_certificate("files", leaf.chain, leaf.key);
        const Object server(kServer, {{kCertificate, "files"}});
        // The accepted name comes first, and so its session exists when the wrong name is tried.
        for (const auto& [name, result] : {std::pair{host, kAccepted}, {other, kBadName}}) {
            const Object client(kClient, {{kCaList, "ca1"}});
            Link link(client, server);
            EXPECT_EQ(SSL_expect_host(link.client, name.c_str()), 0);
            EXPECT_EQ(link.shake_hands(), result) << name;
        }
    });
}

// As behind a proxy, whose user need not name the server again.
TEST(SslLayer, OnlyWhoChecksTheNameNeedsAHost) {
    // Neither link shakes hands. What counts is the client's credential: with shared keys an empty
    // host is accepted, with a list of authorities it is a bad argument.
    run([] {
        const Authority authority;
        store_psk("keys", "id:01");
        const Object server(kServer, {{kPskTable, "keys"}});
        const Object trusting(kClient, {{kPskTable, "keys"}}),
            checking(kClient, {{kCaList, "ca1"}});
        const Link unnamed(trusting, server), checked(checking, server);
        EXPECT_EQ(SSL_expect_host(unnamed.client, ""), kOk);
        EXPECT_EQ(SSL_expect_host(checked.client, ""), kBadArgument);
    });
}

TEST(SslLayer, AHundredConnectionsLeaveNothingBehind) {
    run([] {
        store_psk("keys", "id:01");
        store_psk("wrong", "id:02");
        // The number mixes the cases: every third has the wrong key and fails, odd ones use TLS
        // and even ones DTLS, and those that end in 1 keep a session.
        const auto connect = [](int number) {
            const Object client(kClient, {{kPskTable, number % 3 != 0 ? "keys" : "wrong"}});
            const Object server(kServer, {{kPskTable, "keys"}});
            Link link(client, server, number % 2 != 0 ? kTls : kDtls);
            link.client.set(kSessionLifetime, number % 10 == 1 ? 60 : 0);
            EXPECT_EQ(link.shake_hands(), number % 3 != 0 ? kAccepted : kClosing) << number;
            link.server.write("unread");
            // The header announces 0x0100 = 256 bytes and only 4 follow. Together with the unread
            // text, this leaves the connection to end with input in its buffer and a record begun.
            inject(link.server, std::string("\x17\3\3\1\0half", 9));
            sleep_ms(300);
        };
        const auto used = [] {
            // Gives the closed sockets and the packets still under way time to be gone before the
            // heap is measured.
            sleep_ms(10'000);
            return heap::record().used;
        };
        // One connection that succeeds and keeps a session goes first, so that what is set up once
        // and stays is already counted in `before`.
        connect(1);
        const std::uint32_t before = used();
        for (int number = 0; number < 100; ++number) connect(number);
        EXPECT_EQ(used(), before);
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

}  // namespace
