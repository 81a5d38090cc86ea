// Against a scripted server, in virtual time.
#include "core/memory/heap.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/httpc/parser.h"
#include "dataservices/netservice/httpc/testing.h"
#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace httpc;
using namespace std::string_literals;
using testing_http::Response;
using testing_http::Session;
using testing_inet::Socket;
using testing_inet::Task;

// The shortest whole answer: its length of 0 completes the response at once and leaves the
// connection open for the next request.
constexpr char kEmpty[] = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";

// The hook must be set before the stack starts. The listener lives as long as the body runs.
void run(const std::function<void(const Socket& listener)>& body) {
    net::hooks.httpc_init = httpc_init;
    testing_inet::run([&] { body(testing_inet::listening(8080)); });
}

// Connecting before accepting works in one task, because the listening socket completes the TCP
// handshake by itself. TLS needs a second task; see `connect_tls`.
Socket connect(const Session& session, const Socket& listener) {
    EXPECT_EQ(dxi_Net_HTTPc_Connect(session, "127.0.0.1", 8080), 0);
    return listener.accept();
}

// The request as the server gets it.
std::string text_of(Session& session, const Socket& server, Command command, const char* url) {
    std::string text;
    // Served in a task of its own, since `fetch` waits for the answer.
    const Task serving([&] {
        while (text.find("\r\n\r\n") == text.npos) text += server.receive();
        // Sent once the blank line has come, so the header is whole; a body is seen as far as it
        // came along.
        server.send(kEmpty);
    });
    EXPECT_EQ(session.fetch(url, command).state, kComplete);
    return text;
}

// All requests share one session and connection, so each also shows that the parameters, body and
// fields of the one before are gone.
TEST(Http, WritesItsRequests) {
    run([](const Socket& listener) {
        Session session;
        const Socket server = connect(session, listener);
        const std::string host = " HTTP/1.1\r\nHost: 127.0.0.1:8080\r\n";
        const std::string usual =
            "Accept: text/html, */*\r\nUser-Agent: UVK Client\r\n"
            "Content-Type: application/x-www-form-urlencoded\r\n";
        const std::string end = "Connection: keep-alive\r\nCache-control: no-cache\r\n\r\n";

        dxi_Net_HTTPc_Set_Param(session, "q", "a b/c");
        dxi_Net_HTTPc_Set_Param(session, "k", "1");
        // The parameters of a GET become its query: a space turns into `+` and a slash into `%2f`.
        // No content length is sent then.
        EXPECT_EQ(text_of(session, server, kGet, "/x"),
                  "GET /x?q=a+b%2fc&k=1" + host + usual + end);
        // In a URL a space becomes `%20`, not `+`, and a missing first slash is added.
        EXPECT_EQ(text_of(session, server, kGet, "a b"),
                  "GET /a%20b" + host + usual + "Content-length: 0\r\n" + end);
        dxi_Net_HTTPc_Set_Body(session, "a\0b", 3);
        dxi_Net_HTTPc_Add_Header_Field(session, "X", "y");
        // One field of the caller's replaces the usual set, but the host and the content length
        // stay. The body holds a zero byte, so both literals need their length: 3 bytes in the
        // call, the suffix `s` here.
        EXPECT_EQ(text_of(session, server, kPatch, "http://h/p"),
                  "PATCH http://h/p" + host + "Content-length: 3\r\nX: y\r\n\r\na\0b"s);
        EXPECT_EQ(text_of(session, server, kHead, "/"), "HEAD /" + host + usual + end);
        // The host is the target, not the proxy that the session is connected to, and the port is
        // 443 unless the target names one.
        EXPECT_EQ(text_of(session, server, kConnect, "far.test"),
                  "CONNECT far.test:443 HTTP/1.1\r\nHost: far.test:443\r\n" + usual + end);
        EXPECT_TRUE(
            text_of(session, server, kConnect, "far.test:1").starts_with("CONNECT far.test:1 "));
    });
}

TEST(Http, RefusesWhatItCannotSend) {
    run([](const Socket& listener) {
        // One below the least time-out of 3000 ms.
        EXPECT_EQ(Session(0, 2999), 0u);
        // With these four the client is full, so the fifth below gets the handle 0.
        const Session session(0, 3000), b, c, d;
        EXPECT_NE(d, 0u);
        EXPECT_EQ(Session(), 0u);
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kGet, "/"), -3);
        // Nobody listens there. The failed attempt leaves the session idle, or the connect further
        // down would be refused as busy.
        EXPECT_EQ(dxi_Net_HTTPc_Connect(session, "127.0.0.1", 9), -3);
        // Asks for a secure proxy in a session without a TLS object.
        EXPECT_EQ(dxi_Net_HTTPc_Proxy_Connect(session, "127.0.0.1", 8080, 1), -7);
        const Socket server = connect(session, listener);
        EXPECT_EQ(dxi_Net_HTTPc_Connect(session, "127.0.0.1", 8080), -6);
        // The commands end with 6, `kConnect`.
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, 7, "/"), -7);
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kGet, "/\r\nX: y"), -7);
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kPost, std::string(1000, 'a').c_str()), -5);
        // The room is needed for the encoded URL: 130 spaces become 390 bytes.
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kGet, std::string(130, ' ').c_str()), -5);
        EXPECT_EQ(dxi_Net_HTTPc_Set_Body(session, "", 5001), -7);
        EXPECT_EQ(dxi_Net_HTTPc_Add_Header_Field(session, "X", "a\nb"), -7);
        // The limit to the byte: with the name, the separator and the line end, 59 characters make
        // a line of 64 bytes, which is refused, and 58 make 63, which fits.
        EXPECT_EQ(dxi_Net_HTTPc_Add_Header_Field(session, "X", std::string(59, 'a').c_str()), -7);
        EXPECT_EQ(dxi_Net_HTTPc_Add_Header_Field(session, "X", std::string(58, 'a').c_str()), 0);
        // Nothing is waiting at the server: not one of the refused requests has sent a part of
        // itself.
        EXPECT_EQ(server.receive(sock::kDoNotWait), "error 6");
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kGet, "/"), 0);
        // The request before it has no answer yet, and a session takes one at a time.
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kGet, "/"), -6);

        // Starting a running client succeeds, but stopping a stopped one fails. The stop frees the
        // sessions, so the old handle is stale even after a new start.
        EXPECT_EQ(dxi_Net_HTTPc_Start(), 0);
        EXPECT_EQ(dxi_Net_HTTPc_Stop(), 0);
        EXPECT_EQ(dxi_Net_HTTPc_Stop(), -1);
        EXPECT_EQ(Session(), 0u);
        EXPECT_EQ(dxi_Net_HTTPc_Start(), 0);
        EXPECT_EQ(dxi_Net_HTTPc_Disconnect(session), -2);
        Session again;
        // The client works again after the restart.
        text_of(again, connect(again, listener), kGet, "/");
    });
}

// Of a name server that knows 192.0.2.1 and 2001:db8::1 for each name.
testing_net::Bytes answer_over_ipv6(const testing_net::Bytes& packet) {
    using namespace testing_net;
    // Skips the IPv6 header of 40 bytes, the UDP header of 8 and the DNS header of 12; what
    // follows is the question.
    const Bytes question = part(packet, 48 + 12);
    // The question ends with its type and class, 2 bytes each. Type 1 asks for an IPv4 address;
    // anything else is answered here as type 28, IPv6.
    const bool wants_four = part(question, question.size() - 4, 2) == be16(1);
    const Bytes address =
        wants_four ? Bytes{192, 0, 2, 1} : join(net::ipv6({0x2001, 0xDB8, 0, 0, 0, 0, 0, 1}).bytes);
    // A DNS answer: the query's identifier, the flags of a successful response, one question and
    // one answer. The bytes 0xC0 and 12 point back to the name at offset 12, where the question
    // begins, so it isn't repeated. The address is good for 60 seconds.
    const Bytes body = join(part(packet, 48, 2), be16(0x8180), be16(1), be16(1), be32(0), question,
                            Bytes{0xC0, 12}, be16(wants_four ? 1 : 28), be16(1), be32(60),
                            be16(address.size()), address);
    // The UDP header: from port 53 to the port the query came from, its length with the 8 bytes of
    // the header itself, and a checksum of 0 that is filled in at offset 6 below.
    const Bytes datagram =
        join(be16(53), part(packet, 40, 2), be16(8 + body.size()), be16(0), body);
    const ip6_addr server = header6(packet).destination;
    // The UDP checksum over IPv6 also covers the addresses, the length and the protocol, so they
    // are joined for it.
    const Bytes pseudo_header =
        join(server.bytes, kModule6.bytes, be32(datagram.size()), be32(net::kUdp));
    return ip6_packet(server, kModule6, net::kUdp, sealed(datagram, 6, pseudo_header));
}

TEST(Http, TakesTheAddressThatTheNetworkReaches) {
    run([](const Socket&) {
        testing_net::Tap network;
        net_if_clear_ipv4("rmnet_data0");
        ASSERT_EQ(dxi_Net_DNSc_Add_Server("fd00:0:0:2::3", dns::kAnySlot), 0);
        bool is_called = false;
        network.on_packet = [&](const testing_net::Bytes& packet) {
            // The first four bits of a packet are the IP version.
            if (packet[0] >> 4 != 6) return;
            if (packet[6] == net::kUdp) network.send(answer_over_ipv6(packet));
            // A TCP packet over IPv6 shows that the second address was tried.
            is_called |= packet[6] == net::kTcp;
        };
        // The connect gets no answer, so its polls run out.
        EXPECT_EQ(dxi_Net_HTTPc_Connect(Session(), "web.test", 80), -3) << "it says nothing";
        EXPECT_TRUE(is_called);
        // Taken off before `is_called` goes away, which the function refers to and which is
        // destroyed before `network`.
        network.on_packet = nullptr;
    });
}

TEST(Http, ReadsAnswersHoweverTheyAreDivided) {
    const std::string ok = "HTTP/1.1 200 OK\r\n",
                      chunked = ok + "transfer-encoding: chunked\r\n\r\n";
    // In the second case, A is hexadecimal for 10: `llo`, a line end and `01234` make 3 + 2 + 5
    // bytes, so that line end is data, and `;x=1` is an extension to pass over. In the third, the
    // names only contain the known ones, so neither counts and the body runs until the server
    // closes.
    const struct {
        // An interim answer with status 100 is skipped, and a 304 has no body whatever length it
        // names. Bytes beyond the content length are dropped, as the `b` of `ab`.
        std::string answer;
        // A close before the announced end gives -8, one without an announced end 0. The header of
        // 8417 bytes passes the limit of 8349. Both 2147483648 and the chunk size 80000000 are
        // 2^31, one more than a signed 32-bit number holds.
        int state;
        // What arrived before the fault is still delivered: of a chunk of 1 byte followed by
        // `abc`, the `a` comes through, and the `b`, where a line end must stand, makes it
        // malformed.
        std::string body;
    } cases[] = {
        {ok + "content-length:  5\r\n\r\nhello", 0, "hello"},
        {chunked + "2\r\nhe\r\nA;x=1\r\nllo\r\n01234\r\n0\r\n\r\n", 0, "hello\r\n01234"},
        {ok + "X-Content-Length: 1\r\nY: Transfer-Encoding: a\r\n\r\nto the end", 0, "to the end"},
        {"HTTP/1.1 100 Continue\r\n\r\n" + ok + "Content-Length: 1\r\n\r\nab", 0, "a"},
        {"HTTP/1.1 304 Same\r\nContent-Length: 9\r\n\r\n", 0, ""},
        {ok + "Content-Length: 6\r\n\r\nhello", -8, "hello"},
        {chunked + "2\r\nhe\r\n", -8, "he"},
        {"HTTP/1.1 99 Low\r\n\r\n", -5, ""},
        {"no\r\n\r\n", -5, ""},
        {ok + std::string(8400, 'x'), -6, ""},
        {ok + "Content-Length: -1\r\n\r\n", -7, ""},
        {ok + "Content-Length: 2147483648\r\n\r\n", -7, ""},
        {chunked + "80000000\r\n", -7, ""},
        {chunked + "zz\r\n", -7, ""},
        {chunked + std::string(16, '0'), -7, ""},
        {chunked + "1\r\nabc", -7, "a"},
    };
    run([&](const Socket& listener) {
        const auto try_all = [&](std::size_t step) {
            for (const auto& one : cases) {
                Session session;
                Socket server = connect(session, listener);
                // The one long answer is sent in large parts at each step; byte by byte it would
                // take 8417 sends.
                const std::size_t size = one.answer.size() > 200 ? 2000 : step;
                const Task serving([&] {
                    server.receive();
                    // Otherwise TCP might join small parts into one segment, and the divisions
                    // would be lost.
                    server.set(sock::kNoDelay);
                    for (std::size_t at = 0; at < one.answer.size(); at += size) {
                        server.send(one.answer.substr(at, size));
                        // Lets the client read this part before the next one is sent.
                        testing_net::settle();
                    }
                    // Ends the answers that have no length, and cuts off those that promise more.
                    server.close();
                });
                const Response response = session.fetch("/");
                EXPECT_EQ(response.state, one.state) << one.answer.substr(0, 99);
                EXPECT_EQ(response.body, one.body);
                if (one.state != 0) continue;
                // The first blank line must be the end of the header, so neither the body nor a
                // skipped interim answer is part of it.
                EXPECT_EQ(response.headers.find("\r\n\r\n") + 4, response.headers.size());
            }
            // Gives closed connections time to go away before memory and sockets are counted.
            testing_kernel::sleep_ms(10000);
        };
        // A first round, so that whatever stays allocated after first use is already in `used`.
        try_all(2000);
        const std::uint32_t used = heap::record().used;
        for (const std::size_t step : {1, 2, 3, 7, 20, 50, 2000}) try_all(step);
        EXPECT_EQ(heap::record().used, used);
        // The listener alone is left.
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
        EXPECT_TRUE(testing_net::pools_are_full());
    });
}

TEST(Http, AnHttp10ServerEndsAConnectionWithoutAnnouncingIt) {
    run([](const Socket& listener) {
        Session session;
        const Socket first = connect(session, listener);
        const Task serving([&] {
            first.receive();
            // Two bare line feeds end this header instead of full line ends, and the body must
            // still be found.
            first.send("HTTP/1.0 200 Script output follows\r\nContent-Length: 2\n\nhi");
            // The server leaves the first connection open. That the client comes with a second one
            // shows that it takes HTTP/1.0 itself as the end of the connection.
            const Socket second = listener.accept();
            second.receive();
            second.send(kEmpty);
        });
        EXPECT_EQ(session.fetch("/").body, "hi");
        EXPECT_EQ(session.fetch("/").status, 200u);
    });
}

TEST(Http, ConnectsAgainAfterAReset) {
    run([](const Socket& listener) {
        Session session;
        Socket first = connect(session, listener);
        const Task serving([&] {
            first.receive();
            // Lingering for 0 seconds makes the close send a reset instead of an orderly end.
            first.set(sock::kLinger, dxi_linger{1, 0});
            first.close();
            const Socket second = listener.accept();
            second.receive();
            second.send(kEmpty);
        });
        // The error ends this response, but the session keeps its server, and the next request
        // connects again without a call from the user.
        EXPECT_EQ(session.fetch("/").state, kSocketError);
        EXPECT_EQ(session.fetch("/").status, 200u);
    });
}

TEST(Http, TellsWhyAServerHasNotTakenAWholeRequest) {
    run([](const Socket& listener) {
        Session session;
        // More than two chunks of the default 2000 bytes, so the server can answer and close while
        // the client is still sending.
        const std::string body(4500, 'b');
        {
            Socket first = connect(session, listener);
            dxi_Net_HTTPc_Set_Body(session, body.data(), body.size());
            const Task serving([&] {
                first.receive();
                first.send("HTTP/1.1 401 Who?\r\nContent-Length: 2\r\n\r\nno");
                first.close();
            });
            // The answer must come through, not an error from sending the rest: it is what tells
            // the user that a login is missing.
            const Response response = session.fetch("/", kPost);
            EXPECT_EQ(response.status, 401u);
            EXPECT_EQ(response.body, "no");
        }
        const Task serving([&] {
            const Socket second = listener.accept();
            second.receive();
            second.send(kEmpty);
        });
        EXPECT_EQ(session.fetch("/").status, 200u);
    });
}

TEST(Http, AProxyThatWantsALoginIsAskedAgainBehindItsExplanation) {
    run([](const Socket& listener) {
        Session session;
        const Socket proxy = connect(session, listener);
        {
            const Task serving([&] {
                proxy.receive();
                // The header comes alone and its 4 bytes of body half a second later. The client
                // must read them too, or `why?` would be taken for the start of the next answer.
                proxy.send("HTTP/1.1 407 Login\r\nContent-Length: 4\r\n\r\n");
                testing_kernel::sleep_ms(500);
                proxy.send("why?");
            });
            EXPECT_EQ(session.fetch("far.test", kConnect).status, 407u);
        }
        // The same connection serves the second try; the helper also checks that its answer is
        // complete.
        EXPECT_NE(text_of(session, proxy, kConnect, "far.test"), "");
    });
}

TEST(Http, GivesASilentServerUp) {
    run([](const Socket& listener) {
        Session session(0, 10000);
        const Socket server = connect(session, listener);
        // Twice the time-out passes before the request. That must not count, as the silence is
        // measured from the request on.
        testing_kernel::sleep_ms(20000);
        const double start = testing_inet::now_s();
        EXPECT_EQ(session.fetch("/").state, -4);
        // Allows from 10.0 to 10.72 s: never before the time-out, and a little after it.
        EXPECT_NEAR(testing_inet::now_s() - start, 10.36, 0.36);
        // Unlike after a reset or a close, the session does not connect again by itself.
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kGet, "/"), -3);
    });
}

// The socket takes it at once, and a slow peer or network more than the time-out to carry it away.
TEST(Http, CountsNoSilenceWhileARequestLeaves) {
    run([](const Socket& listener) {
        Session session(0, 10'000, 60'000);
        httpc_config quick{};
        // The body of 60,000 bytes leaves in four chunks 1 ms apart, so the socket has it long
        // before the peer has read it.
        quick.chunk_bytes = 16'000;
        quick.chunk_delay_ms = 1;
        EXPECT_EQ(dxi_Net_HTTPc_Configure(session, &quick), 0);
        const Socket server = connect(session, listener);
        const std::string body(60'000, 'b');
        dxi_Net_HTTPc_Set_Body(session, body.data(), body.size());
        const Task serving([&] {
            std::size_t count = 0;
            // At 4000 bytes a turn this takes at least 15 turns, and the sixth alone pauses for 20
            // s. Both the whole and that one pause exceed the time-out of 10 s, yet the pause
            // stays below the minute after which a standstill counts.
            for (int turn = 0; count < body.size(); ++turn) {
                count += server.receive(0, 4000).size();
                testing_kernel::sleep_ms(turn == 5 ? 20'000 : 1000);  // as behind a lost packet
            }
            server.send(kEmpty);
        });
        EXPECT_EQ(session.fetch("/", kPost).state, kComplete);
    });
}

void run_tls(const std::function<void(ssl_obj_hndl client, ssl_obj_hndl server)>& body) {
    net::hooks.httpc_init = httpc_init;
    testing_ssl::run([&] {
        // Both ends read the same table of keys, so the handshake needs no certificates.
        testing_ssl::store_psk("keys", "id1:0A0B");
        const testing_ssl::Object client(ssl::kClient, {{ssl::kPskTable, "keys"}}),
            server(ssl::kServer, {{ssl::kPskTable, "keys"}});
        body(client, server);
    });
}

// The server's end.
std::unique_ptr<testing_ssl::Connection> connect_tls(httpc_sess session, ssl_obj_hndl server) {
    const Socket listener = testing_inet::listening(8443);
    std::unique_ptr<testing_ssl::Connection> peer;
    // The handshake needs both ends at work at once, so the server accepts in its own task while
    // the client connects below.
    const Task serving([&] {
        peer = std::make_unique<testing_ssl::Connection>(server, listener.accept());
        EXPECT_EQ(dxi_Net_SSL_Accept(*peer), ssl::kAccepted);
    });
    ssl_config config{};
    // A fixed version and a single cipher suite, so the handshake has one possible outcome.
    config.version = ssl::kTls12;
    config.ciphers[0] = 0x00A8;
    EXPECT_EQ(dxi_Net_HTTPc_Configure_SSL(session, &config), 0);
    EXPECT_EQ(dxi_Net_HTTPc_Connect(session, "127.0.0.1", 8443), 0);
    return peer;
}

// Hosts that share an address are told apart by it.
TEST(Http, SendsTheHostsNameToATlsServer) {
    run_tls([](ssl_obj_hndl client, ssl_obj_hndl) {
        const Socket listener = testing_inet::listening(8443);
        // Without a chosen name the session's host is sent; a chosen one takes its place.
        for (const std::string_view chosen : {"", "chosen.test"}) {
            const Session session(client);
            ssl_config config{};
            config.server_name = chosen.data();
            config.server_name_length = chosen.size();
            EXPECT_EQ(dxi_Net_HTTPc_Configure_SSL(session, &config), 0);
            std::string hello;
            // Reads the client's first message, which is not encrypted, and drops the connection.
            // So the name can be searched for as plain text, and the connect ends with
            // `kTlsFailed`.
            const Task serving([&] { hello = listener.accept().receive(0, 4000); });
            // With the address given, no name server is needed, though the host is a name.
            const auto here = testing_inet::loopback(sock::kInet, 0).address;
            EXPECT_EQ(dxi_Net_HTTPc_Connect_Address(session, "web.test", 8443, here), kTlsFailed);
            const std::string_view expected = chosen.empty() ? "web.test" : chosen;
            EXPECT_NE(hello.find(expected), hello.npos) << expected;
        }
    });
}

// Neither the request nor the stop of the client waits for ever, and others go on.
TEST(Http, EndsARequestThatATlsServerDoesNotRead) {
    run_tls([](ssl_obj_hndl client, ssl_obj_hndl server) {
        // The time-out 0 sets no limit, so the request has to end by the client's own rule for
        // sending.
        const httpc_sess session = dxi_Net_HTTPc_New_sess(
            0, client, [](void*, int, const httpc_response*) {}, nullptr, 60'000, 64);
        const auto peer = connect_tls(session, server);
        // The peer never reads, so its buffers fill and the sending stands still.
        const std::string body = testing_inet::pattern(60'000);
        ASSERT_EQ(dxi_Net_HTTPc_Set_Body(session, body.data(), body.size()), 0);
        const double start = testing_inet::now_s();
        // The stop comes from another task while the request is stuck, and must succeed all the
        // same.
        const Task stopping([&] {
            testing_kernel::sleep_ms(20'000);
            EXPECT_EQ(dxi_Net_HTTPc_Stop(), 0);
        });
        EXPECT_EQ(dxi_Net_HTTPc_Request(session, kPost, "/"), kSendFailed);
        EXPECT_LT(testing_inet::now_s() - start, 90);
    });
}

TEST(Http, CountsNoSilenceWhileATlsRecordComes) {
    run_tls([](ssl_obj_hndl client, ssl_obj_hndl server) {
        Session session(client, 3000);
        const auto peer = connect_tls(session, server);
        const double start = testing_inet::now_s();
        const Task serving([&] {
            // Type 0x17 is application data, 3 and 3 are TLS 1.2, and 0x4000 is the length of
            // 16384. The suffix `s` keeps the last byte, a zero.
            testing_ssl::inject(*peer, "\x17\3\3\x40\0"s);  // the header of one of 16 KB
            // 80 bytes in all, far less than the record needs, so the client gets nothing it can
            // decrypt. But the gaps of 1 s are shorter than the time-out of 3 s, so the wait goes
            // on.
            for (int i = 0; i < 20; ++i) {
                testing_kernel::sleep_ms(1000);
                testing_ssl::inject(*peer, "part");
            }
        });
        EXPECT_EQ(session.fetch("/").state, kTimedOut);
        // 20 s of parts and then 3 s of real silence.
        EXPECT_NEAR(testing_inet::now_s() - start, 23, 1);
    });
}

// As a module does that tries again until the session is free.
TEST(Http, KeepsWhatIsPreparedWhileAnAnswerIsAwaited) {
    run([](const Socket& listener) {
        // Three ways for the first response to end: by its length on a connection that stays, by
        // the server's close, and by a close without any answer. What is prepared must survive
        // each.
        for (const std::string answer : {kEmpty, "HTTP/1.0 200 OK\r\n\r\nto the end", ""}) {
            Session session;
            std::optional<Socket> server(connect(session, listener));
            const Task serving([&] {
                server->receive();
                if (!answer.empty()) server->send(answer);
                // Only this answer leaves the connection usable; for the others the server closes
                // and waits for the client to come again.
                if (answer == kEmpty) return;
                server.reset();
                server.emplace(listener.accept());
            });
            EXPECT_EQ(dxi_Net_HTTPc_Request(session, kGet, "/"), 0);
            // Prepared while the first answer is still awaited, so it must neither change the
            // request under way nor be lost when that one ends.
            EXPECT_EQ(dxi_Net_HTTPc_Set_Body(session, "value", 5), 0);
            EXPECT_EQ(dxi_Net_HTTPc_Add_Header_Field(session, "X", "y"), 0);
            while (dxi_Net_HTTPc_Request(session, kPost, "/") == kBusy) testing_net::settle();
            // Reads from whichever connection the second request came on.
            const std::string text = server->receive();
            EXPECT_TRUE(text.ends_with("Content-length: 5\r\nX: y\r\n\r\nvalue")) << answer << text;
        }
    });
}

TEST(Http, SendsOnceWhatIsPreparedAnewForEachTry) {
    run([](const Socket& listener) {
        Session session;
        const Socket server = connect(session, listener);
        // Prepares everything again before each try, as a user does who does not keep track of
        // refused requests.
        const auto send = [&] {
            dxi_Net_HTTPc_Set_Param(session, "t", "21");
            dxi_Net_HTTPc_Set_Param(session, "h", "40");
            EXPECT_EQ(dxi_Net_HTTPc_Add_Header_Field(session, "X", "y"), 0);
            return dxi_Net_HTTPc_Request(session, kPost, "/");
        };
        EXPECT_EQ(send(), 0);
        server.receive();
        // If each preparation were added to the last, 21 copies would pile up here; a new one must
        // replace what a refused request has left.
        for (int i = 0; i < 20; ++i) EXPECT_EQ(send(), kBusy);
        server.send(kEmpty);
        while (send() == kBusy) testing_net::settle();
        const std::string text = server.receive();
        // Exactly one copy: `t=21&h=40` has 9 bytes, and the field appears once.
        EXPECT_TRUE(text.ends_with("Content-length: 9\r\nX: y\r\n\r\nt=21&h=40")) << text;
    });
}

TEST(Http, ConnectsAgainWithWhatWasPreparedAndSendsItInChunks) {
    run([](const Socket& listener) {
        Session session;
        // The server's socket is a temporary that closes at the end of this statement, so the next
        // request finds its connection closed.
        text_of(session, connect(session, listener), kGet, "/");
        // Lets the client notice the close before anything is prepared.
        testing_net::settle();
        const std::string body(4500, 'b');
        dxi_Net_HTTPc_Set_Body(session, body.data(), body.size());
        const Task serving([&] {
            const Socket server = listener.accept();
            std::string text = server.receive();
            // The clock starts at the first chunk. With the header, 4500 bytes make three chunks
            // of up to 2000, and so two delays of 400 ms: 0.8 s.
            const double start = testing_inet::now_s();
            while (!text.ends_with(body)) text += server.receive();
            EXPECT_NEAR(testing_inet::now_s() - start, 0.8, 0.25);
            server.send(kEmpty);
        });
        EXPECT_EQ(session.fetch("/", kPut).status, 200u);
    });
}

// The last state and the body, when the answer comes in reads of that size.
std::pair<int, std::string> parsed(std::string_view answer, std::size_t step) {
    // A small room, so that changed samples can also reach the limit for the header.
    std::vector<char> room(200);
    Parser parser(0, room, kGet);
    std::string body;
    for (std::size_t at = 0; at < answer.size(); at += step) {
        std::string_view read = answer.substr(at, step);
        // The parser takes its part off the front of `read` and is asked until it has no more to
        // give, as one read can hold several pieces.
        while (const auto piece = parser.next(read)) {
            body += piece->data;
            // Any state but `kMore` ends the response, and the rest of the input is not looked at.
            if (piece->state != kMore) return {piece->state, body};
        }
    }
    // The answer is unfinished. The server's close is not played here, so a body that runs to the
    // end also stops in this state.
    return {kMore, body};
}

TEST(Http, MutatedAnswersMeanTheSameHoweverTheyAreDivided) {
    const std::vector<std::string> samples = {
        "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 5\r\n\r\nhello",
        "HTTP/1.1 200 OK\r\nTransfer-Encoding: "
        "chunked\r\n\r\n2\r\nhe\r\nA;x=1\r\nllo4567890\r\n0\r\n\r\n",
        "\r\nHTTP/1.1 100 Continue\r\n\r\nHTTP/1.0 404 No\r\n\r\nto the end",
        "HTTP/1.1 304 Same\r\nContent-Length: 9\r\n\r\n",
    };
    const auto parse = [](std::string_view input) {
        // The whole input in one read is the reference, so no expected result is needed for a
        // mutated answer: the divisions only have to agree. For an empty input the step is 0, but
        // the loop in `parsed` does not run then.
        const auto at_once = parsed(input, input.size());
        for (const std::size_t step : {1, 7}) EXPECT_EQ(parsed(input, step), at_once);
    };
    // The samples cover a plain length, chunks, an interim answer before one without a length, and
    // a status without a body, so the mutations start from each way the parser can go.
    run([&](const Socket&) { testing_mutate::run(samples, parse, 3000); });
}

}  // namespace
