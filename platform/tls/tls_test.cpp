/*
 * Runs TLS and DTLS connections against each other in memory and checks what both sides report. An
 * `End` drives one connection until it wants input or stops, and a `Pair` carries the output of
 * each end to the other until both are silent. Credentials are either certificates made on the
 * spot or a small table of pre-shared keys, and they must be in their objects before the
 * connections are created. Other tests feed handmade bytes to an end, or cut and mutated
 * credentials to the readers.
 */
#include "platform/tls/tls.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/bytes/bytes.h"
#include "platform/testing/mutate/mutate.h"
#include "platform/tls/testing.h"

namespace {

using namespace tls;
using namespace testing_tls;
using namespace std::string_literals;

// Holds the engine to the contract of `Random` in each connection that is not given another
// generator.
int words(void* buffer, std::uint32_t length) {
    EXPECT_TRUE(length != 0 && length % 4 == 0 && length <= 512) << length;
    return draw(nullptr, static_cast<std::uint8_t*>(buffer), length);
}

// Hands over the chain, so the party needs an issuer: a self-signed one has an empty chain. A
// failed assertion leaves just this helper, and the test goes on.
void give_certificate(Object& object, const Party& party) {
    Buffer converted;
    ASSERT_EQ(convert_certificate(bytes(party.chain), bytes(party.key), nullptr, converted), 0);
    ASSERT_TRUE(object.add_certificate(converted));
}

// With `->` a test reaches the connection, with a dot the state kept here.
struct End {
    End(Object& object, Transport transport, Connection::Random random = words)
        : connection(Connection::create(object, transport, random)) {}
    Connection* operator->() const { return connection.get(); }

    // Goes on while there is plaintext or output to tell of, and stops at any other result, which
    // stays in `last`. Plaintext is drained at once, in parts: 250 bytes come as 100, 100 and 50.
    // Output is left in the connection for `carry` or the test to take.
    void run() {
        do {
            last = connection->process();
            while (connection->plaintext_left() != 0) {
                std::uint8_t part[100];
                text.append(part, part + connection->take_plaintext(part));
            }
        } while (last == kDataReady || last == kOutputReady);
    }
    // Input for an end that has stopped on an alert or an error is dropped, so the other end can
    // still be drained. After `kAlertReceived` a test must call `run` before the end listens
    // again.
    void take(Bytes input) {
        if (last != kNeedsMore) return;
        ASSERT_TRUE(connection->feed(input));
        run();
    }

    std::unique_ptr<Connection> connection;
    // Starting with this value lets an end take input before its first `run`.
    Result last = kNeedsMore;
    std::string text;
    // Filled by `carry` alone; what a test takes from the connection itself is missing here.
    Buffer sent;
};

// The objects are the caller's and must outlive the pair.
struct Pair {
    Pair(Object& client_object, Object& server_object, Transport transport = Transport::kStream)
        : client(client_object, transport), server(server_object, transport) {}

    // Delivers one piece of output in segments: 20 bytes with a segment of 7 arrive as 7, 7 and 6.
    // A datagram longer than the segment would be cut too. True means that something was taken,
    // even if the receiver dropped it.
    bool carry(End& from, End& to) {
        const Buffer piece = from->take_output();
        from.sent.insert(from.sent.end(), piece.begin(), piece.end());
        for (Bytes rest = piece; !rest.empty();
             rest = rest.subspan(std::min(rest.size(), segment))) {
            to.take(rest.first(std::min(rest.size(), segment)));
        }
        return !piece.empty();
    }
    // The server's output is taken only when the client has none left. The loop ends when neither
    // has any.
    void exchange() {
        while (carry(client, server) || carry(server, client)) {
        }
    }
    // Both ends must run once: the client to produce its first flight, the server to be ready for
    // it. False also covers a handshake that ended in an alert or an error.
    bool shake_hands() {
        client.run();
        server.run();
        exchange();
        return client->is_handshake_complete() && server->is_handshake_complete();
    }

    End client, server;
    std::size_t segment = 1460;
};

// Walks over TLS records: type and version are skipped, then the length is read and that many
// bytes are passed over. The five header bytes do not count. DTLS headers are longer, so this is
// for streams only.
std::size_t longest_record(Bytes stream) {
    std::size_t longest = 0;
    for (ByteReader in(stream); in.skip(3);)
        longest = std::max(longest, in.bytes(in.be16()).size());
    return longest;
}

// The suffix `s` keeps the zeros inside; without it the text would end at the first one. Objects
// keep referring to the table, which as a global outlives them.
const std::string kTwoKeys = "\xB7\0\0\2\0\3id1\0\2\x0A\x0B\0\3id2\0\1\xFF"s;

// gtest builds a new fixture for each test, so both objects start without connections and with the
// same keys.
struct WithKeys : testing::Test {
    WithKeys() {
        EXPECT_TRUE(client.take_psk_table(bytes(kTwoKeys)));
        EXPECT_TRUE(server.take_psk_table(bytes(kTwoKeys)));
    }
    Object client{Role::kClient}, server{Role::kServer};
};

TEST(Kit, LongChainsPassInShortRecordsBothWays) {
    const Party root = make({.name = "root", .is_authority = true});
    // The ballast makes the certificate longer than 3000 bytes, so it cannot fit into one record
    // of 512.
    const Party leaf = make({.name = "leaf", .dns_names = ballast(3000)}, &root);
    Object client(Role::kClient), server(Role::kServer);
    give_certificate(client, leaf);
    give_certificate(server, leaf);
    ASSERT_TRUE(client.take_ca_list(bytes(root.certificate)));

    Pair pair(client, server);
    // Even a record's header of five bytes and its body now arrive in separate calls of `feed`.
    pair.segment = 7;
    std::size_t presented = 0;
    // The comma stores the size and then returns no alert, which lets the handshake go on.
    pair.server->set_peer_check([&](Bytes der) { return presented = der.size(), std::nullopt; });
    pair.client->negotiate_fragment(512);
    // The server's own figure does not count: it confirms the 512 that the client asks for.
    pair.server->negotiate_fragment(4096);
    ASSERT_TRUE(pair.shake_hands());
    EXPECT_GT(presented, 3000u);
    EXPECT_EQ(pair.client->negotiated_fragment(), 512u);
    EXPECT_EQ(longest_record(pair.client.sent), 512u);
    EXPECT_EQ(longest_record(pair.server.sent), 512u);
    EXPECT_TRUE(pair.client->is_peer_trusted());
    EXPECT_FALSE(client.take_ca_list(bytes(root.certificate))) << "it has a connection";
}

TEST(Kit, TrustLooksAtSignaturesAndNotAtTimesOrNames) {
    const Party root = make({.name = "root", .is_authority = true});
    // Has the same subject as `root` but another key, so only the signature tells the two apart.
    const Party twin = make({.name = "root", .is_authority = true});
    Object server(Role::kServer);
    give_certificate(server, make({.name = "leaf", .not_after = "19990101000000"}, &root));
    for (const Party* authority : {&root, &twin}) {
        // A new client for each round, as its CA list could not be changed while a connection
        // exists.
        Object client(Role::kClient);
        ASSERT_TRUE(client.take_ca_list(bytes(authority->certificate)));
        Pair pair(client, server);
        pair.client->set_server_name("other");
        ASSERT_TRUE(pair.shake_hands());
        EXPECT_EQ(pair.client->is_peer_trusted(), authority == &root);
    }
}

// The client presents the certificate, as the library's server would not.
TEST(Kit, ACertificateForEncipheringKeysAloneIsTrusted) {
    const Party root = make({.name = "root", .is_authority = true});
    Object client(Role::kClient), server(Role::kServer);
    give_certificate(client,
                     make({.name = "leaf", .key_usage = MBEDTLS_X509_KU_KEY_ENCIPHERMENT}, &root));
    give_certificate(server, make({.name = "srv"}, &root));
    ASSERT_TRUE(server.take_ca_list(bytes(root.certificate)));
    Pair pair(client, server);
    // Without a check the server would not ask for a certificate, and there would be nothing to
    // trust.
    pair.server->set_peer_check([](Bytes) { return std::nullopt; });
    ASSERT_TRUE(pair.shake_hands());
    EXPECT_TRUE(pair.server->is_peer_trusted());
}

TEST_F(WithKeys, AServerThatDoesNotConfirmTheLengthMaySendTheLongestRecord) {
    Pair pair(client, server);
    // Only the client asks; the server was not told to negotiate, so nothing is confirmed and
    // 16384 bytes remain allowed.
    pair.client->negotiate_fragment(1024);
    ASSERT_TRUE(pair.shake_hands());
    EXPECT_FALSE(pair.client->negotiated_fragment());
    const std::string text(16384, 'x');
    ASSERT_EQ(pair.server->encrypt(bytes(text)), kRecordReady);
    pair.exchange();
    EXPECT_EQ(pair.client.text, text);
}

TEST_F(WithKeys, AClientWithKeysRefusesAServerWithACertificate) {
    const Party root = make({.name = "root", .is_authority = true});
    Object impostor(Role::kServer);
    give_certificate(impostor, make({.name = "leaf"}, &root));
    // The client has keys and no certificates, the other side the reverse, so no suite fits both.
    EXPECT_FALSE(Pair(client, impostor).shake_hands());
}

TEST_F(WithKeys, ASessionResumesFromItsRecordAlone) {
    for (const std::uint16_t version : {kTls10, kTls11, kTls12, kDtls10, kDtls12}) {
        // DTLS versions are larger numbers on the wire: 0xFEFF and 0xFEFD are both above 0x0303.
        const auto transport = version > kTls12 ? Transport::kDatagrams : Transport::kStream;
        Pair first(client, server, transport), second(client, server, transport);
        ASSERT_TRUE(first.client->set_version(version) && second.client->set_version(version));
        ASSERT_TRUE(first.shake_hands());
        EXPECT_FALSE(first.client->is_resumed());
        EXPECT_EQ(first.server->version(), version);
        // Each side is given its own record of the first session, before its first `process`. The
        // objects' session cache is not used.
        ASSERT_TRUE(second.client->resume(*first.client->session()));
        ASSERT_TRUE(second.server->resume(*first.server->session()));
        ASSERT_TRUE(second.shake_hands());
        EXPECT_TRUE(second.client->is_resumed());
        EXPECT_EQ(second.client->encrypt(bytes("hello")), kRecordReady);
        second.exchange();
        EXPECT_EQ(second.server.text, "hello");
    }
}

TEST_F(WithKeys, AWarningIsToldAndAnAlteredRecordIsFatal) {
    Pair pair(client, server);
    ASSERT_TRUE(pair.shake_hands());
    pair.server->encode_alert({Alert::kWarning, 100});
    pair.exchange();
    EXPECT_EQ(pair.client.last, kAlertReceived);
    EXPECT_EQ(pair.client->last_alert().description, 100);
    // Brings the client from `kAlertReceived` back to `kNeedsMore`; otherwise `take` would drop
    // the altered record and the checks below would fail.
    pair.client.run();

    pair.server->encrypt(bytes("hello"));
    Buffer record = pair.server->take_output();
    // One flipped bit is enough for the record to fail its integrity check, so none of its
    // plaintext may come out.
    record.back() ^= 1;
    pair.client.take(record);
    EXPECT_EQ(pair.client.last, kAlertReady);
    EXPECT_TRUE(pair.client->is_closed());
    EXPECT_EQ(pair.client.text, "");
    // Carries the client's alert to the server, which then reports it as its last one.
    pair.exchange();
    EXPECT_EQ(pair.server->last_alert().description, 20);  // bad_record_mac
}

TEST_F(WithKeys, WhatIsNoHandshakeGetsAnAlert) {
    // Each input goes with the alert description it must cause. The second, for example, announces
    // 0xFFFF bytes, more than the 16384 of a fragment and its expansion, and gets 22,
    // `kRecordOverflow`.
    const std::pair<std::string, std::uint8_t> answers[] = {
        {"HTTP/1.1 400", 10},
        {"\x16\3\3\xFF\xFF"s, 22},
        {"\x16\3\3\0\4\2\xFF\xFF\xFF"s, 40},
        {"\x16\3\3\0\1\2\x14\3\3\0\1\1"s, 10},
        {"\x16\3\3\0\5\2\0\0\1\0"s, 50},
    };
    for (const auto& [input, alert] : answers) {
        End end(client, Transport::kStream);
        end.run();
        // Clears away the client's hello, so that the next output is the alert alone: five bytes
        // of header, then level and description.
        end->take_output();
        end.take(bytes(input));
        EXPECT_EQ(end.last, kAlertReady);
        const Buffer sent = end->take_output();
        ASSERT_EQ(sent.size(), 7u);
        EXPECT_EQ(sent.back(), alert);
    }
}

TEST_F(WithKeys, ForgedDatagramsEndNothing) {
    const std::string header = "\x17\xFE\xFD\0\1\0\0\0\0\0\x09"s;
    // They range from one byte, too short for a header, to a record that announces 0xFFFF bytes
    // and has five. The second has a matching length, 0x40 for 64 bytes, but no valid protection.
    const std::string forgeries[] = {
        "x",
        header + "\0\x40"s + std::string(64, 'x'),
        header + "\xFF\xFFshort"s,
        "\x15\xFE\xFD\0\7\0\0\0\0\0\x09\0\2\2\x28tail"s,
    };
    Pair pair(client, server, Transport::kDatagrams);
    // If one of these moved the server away from `kNeedsMore`, `take` would drop all that follows
    // and the handshake would fail.
    for (const std::string& forged : forgeries) pair.server.take(bytes(forged));
    ASSERT_TRUE(pair.shake_hands());
    for (const std::string& forged : forgeries) pair.client.take(bytes(forged));
    pair.server->encrypt(bytes("alive"));
    pair.exchange();
    EXPECT_EQ(pair.client.text, "alive");
}

TEST_F(WithKeys, TheIntervalDoublesUpToAMinuteAndBeginsAnewWithEachFlight) {
    Pair pair(client, server, Transport::kDatagrams);
    pair.client.run();
    // After 32 the doubled value would be 64, so the limit of 60 takes over and stays.
    for (const std::uint32_t interval : {1, 2, 4, 8, 16, 32, 60, 60}) {
        EXPECT_FALSE(pair.client->take_output().empty());
        EXPECT_EQ(pair.client->retransmission_interval_s(), interval);
        // In the last round this leaves the flight queued, and `shake_hands` delivers it; the
        // copies taken above were thrown away.
        pair.client->retransmit();
    }
    ASSERT_TRUE(pair.shake_hands());
    EXPECT_EQ(pair.client->retransmission_interval_s(), 1u);
}

TEST_F(WithKeys, AFailingGeneratorEndsTheHandshake) {
    End end(client, Transport::kStream, [](void*, std::uint32_t) { return -1; });
    end.run();
    EXPECT_EQ(end.last, kInternalError);
}

TEST_F(WithKeys, AKeyAbove32BytesIsKeptButFails) {
    // The key's length is 0x21, 33 bytes, one more than the limit. The new table takes the place
    // of the fixture's.
    const std::string table = "\xB7\0\0\1\0\3id1\0\x21"s + std::string(33, 'k');
    ASSERT_TRUE(client.take_psk_table(bytes(table)));
    Pair pair(client, server);
    EXPECT_FALSE(pair.shake_hands());
    EXPECT_EQ(pair.client.last, kInternalError);
}

TEST(Kit, CredentialsThatAreCutShortAreRefused) {
    Object object(Role::kClient);
    // Each shorter beginning is tried, from no bytes up to all but the last.
    for (std::size_t size = 0; size < kTwoKeys.size(); ++size) {
        EXPECT_FALSE(object.take_psk_table(bytes(kTwoKeys).first(size))) << size;
    }
    const Party party = make({.name = "leaf"});
    Buffer converted;
    // Uses the certificate itself, since the chain of a self-signed party is empty.
    ASSERT_EQ(convert_certificate(bytes(party.certificate), bytes(party.key), nullptr, converted),
              0);
    for (std::size_t size = 0; size < converted.size(); ++size) {
        EXPECT_FALSE(object.add_certificate(Bytes(converted).first(size))) << size;
    }
    EXPECT_FALSE(object.take_ca_list(bytes("-----BEGIN CERTIFICATE-----\n")));
    const std::string two = party.certificate + party.certificate;
    // Starts where the second BEGIN line is whole. The last size tried lacks the final newline and
    // one dash; without the newline alone the text would still be complete. A cut second
    // certificate makes the whole list empty, including the intact first.
    for (std::size_t size = two.find('\n', party.certificate.size()); size < two.size() - 1;
         ++size) {
        EXPECT_TRUE(read_certificates(bytes(two).first(size)).empty()) << size;
    }
}

TEST(Kit, ReadsNamesAndTimesFromPemAndDer) {
    const Party party = make({.name = "leaf",
                              .dns_names = {"a.example", "bank.example\0.evil"s, "b.example"},
                              .uris = {"coaps://10.0.0.1"},
                              .not_before = "19500203040506",
                              .not_after = "20500607080910"});
    const auto one = read_certificates(bytes(party.certificate));
    ASSERT_EQ(one.size(), 1u);
    // The same certificate twice in DER, back to back, shows that the reader finds where the first
    // one ends.
    std::vector<std::uint8_t> two = one[0].der;
    two.insert(two.end(), one[0].der.begin(), one[0].der.end());
    const auto read = read_certificates(two);
    ASSERT_EQ(read.size(), 2u);
    EXPECT_EQ(read[1].common_name, "leaf");
    EXPECT_EQ(read[1].dns_names, (std::vector{"a.example"s, "b.example"s}));
    EXPECT_EQ(read[1].uris, std::vector{"coaps://10.0.0.1"s});
    EXPECT_EQ(read[1].not_before, (Time{1950, 2, 3, 4, 5, 6}));
    EXPECT_EQ(read[1].not_after, (Time{2050, 6, 7, 8, 9, 10}));
    EXPECT_EQ(read[1].serial, (std::vector<std::uint8_t>{0x12, 0x34}));
    // One missing byte in the second certificate costs the first as well.
    two.pop_back();
    EXPECT_TRUE(read_certificates(two).empty());
}

TEST(Certificates, MutatedListsGiveNoNameWithAZeroInside) {
    const Party party = make({.name = "a.b", .dns_names = {"c.d", "e"}, .uris = {"coap://f"}});
    const auto der = read_certificates(bytes(party.certificate)).at(0).der;
    const std::string one(der.begin(), der.end());
    // A mutated list may well be unreadable; then the loop has nothing to check. Whatever is read
    // is joined into one text, so a single search covers the common, DNS and URI names.
    const auto parse = [](std::string_view input) {
        for (const Certificate& read : read_certificates(bytes(input))) {
            std::string names = read.common_name.value_or("");
            for (const std::string& name : read.dns_names) names += name;
            for (const std::string& name : read.uris) names += name;
            EXPECT_EQ(names.find('\0'), names.npos);
        }
    };
    // The seeds cover one certificate in DER, two in a row, and PEM.
    testing_mutate::run({one, one + one, party.certificate}, parse, 5000);
}

}  // namespace
