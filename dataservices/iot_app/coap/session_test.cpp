// Sessions of the firmware against a scripted peer, on the virtual clock.
#include "core/services/msg/testing.h"
#include "dataservices/iot_app/coap/testing.h"
#include "dataservices/iot_app/coap/transaction.h"
#include "dataservices/iot_app/coap/utils.h"
#include "platform/bytes/testing.h"

namespace {

using namespace coap;
using namespace std::string_literals;
using testing_bytes::from_hex;
using testing_bytes::to_hex;
using testing_coap::Client;
using testing_coap::Heard;
using testing_coap::Scripted;
using testing_inet::now_s;

constexpr double kLateS = 0.55;  // the task looks twice a second

// The peer knows the client's address. Everything is given back at the end.
void run(const std::function<void(Client& client, Scripted& peer)>& body) {
    // The peer outlives the client, and a body must take every answer and message it causes: what
    // is left over fails the check after it.
    testing_coap::run([&] {
        Scripted peer;
        const auto with_client = [&](const auto& work) {
            {
                Client client;
                ASSERT_EQ(client.connect("127.0.0.1", peer.port()), 0);
                // The peer learns the client's port from this datagram, so that a test may let the
                // peer speak first.
                ASSERT_EQ(client.send(client.make(kNonConfirmable, kGet)), 0);
                peer.receive();
                work(client, peer);
                EXPECT_TRUE(client.answers.empty() && client.messages.empty());
            }
            testing_kernel::sleep_ms(1000);
        };
        // A first round with an empty body lets lasting allocations happen before the heap is
        // measured.
        with_client([](Client&, Scripted&) {});
        const std::uint32_t before = heap::record().used;
        with_client(body);
        EXPECT_EQ(heap::record().used, before);
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
    });
}

// For 6 s the window is 5.98 to 6.55: a step may be late by one look of the task but hardly early.
testing::AssertionResult is_at(double time_s, double expected_s) {
    if (time_s > expected_s - 0.02 && time_s < expected_s + kLateS)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "at " << time_s << " s";
}

TEST(Transaction, IsRepeatedFourTimesWhateverTheTimeOfDayDoes) {
    run([](Client& client, Scripted& peer) {
        const double start = now_s();
        ASSERT_EQ(client.request(kGet, "/a"), 0);
        const std::string first = peer.receive();
        // The message id in bytes 2 and 3 is left out. The token's first two bytes must be the id
        // with its bytes swapped, its other two are not checked, and the path follows as one
        // option.
        EXPECT_EQ(first.substr(0, 2) + first.substr(4, 2) + first.substr(8),
                  "\x44\x01"s + first[3] + first[2] +
                      "\xb1"
                      "a");
        // The waits double: 2, 4, 8 and 16 s. After the last repetition come 32 more, so the end
        // is at 62 s.
        for (const std::uint16_t seconds : {2, 6, 14, 30}) {
            // Each step moves the calendar years ahead, to 2022, 2026, 2034 and 2050; the timers
            // must not notice.
            const time_julian_type far{std::uint16_t(2020 + seconds), 6, 1, 0, 0, 0, 0};
            time_set_julian(&far);
            EXPECT_EQ(peer.receive(), first);
            EXPECT_TRUE(is_at(now_s() - start, seconds));
        }
        const Heard end = client.next_answer();
        // A type of -1 tells the callback that no answer came.
        EXPECT_EQ(end.type, -1);
        EXPECT_TRUE(is_at(end.at_s - start, 62));
        EXPECT_EQ(peer.receive(5), "");

        std::uint32_t lifetime = 0;
        EXPECT_EQ(dxi_Coap_Get_Exchange_Lifetime(client, &lifetime), 0);
        EXPECT_EQ(lifetime, 247u);
    });
}

TEST(Transaction, WaitsForASeparateResponseAndAcknowledgesIt) {
    run([](Client& client, Scripted& peer) {
        const double start = now_s();
        client.request(kGet, "/a");
        const std::string request = peer.receive();
        // A confirmable 2.05 with an id of its own; only the token, bytes 4 to 7 of the request,
        // ties it to the request.
        const std::string response = "\x44\x45\x77\x77" + request.substr(4, 4) + "\xffyes";
        peer.send(response);  // before the acknowledgement: dropped
        peer.answer(kAcknowledgement, kEmpty);
        peer.answer(kAcknowledgement, kEmpty);  // of a repetition that was on its way
        EXPECT_EQ(peer.receive(), request);
        // The acknowledgement stops the repetitions at 2, 6 and 14 s, and the request goes out
        // once more at 30 s.
        EXPECT_TRUE(is_at(now_s() - start, 30));

        // Each copy is acknowledged with its id, for the first acknowledgement may be lost, but
        // the payload reaches the client once.
        for (int copy = 0; copy < 2; ++copy) {
            peer.send(response);
            EXPECT_EQ(to_hex(peer.receive()), "60007777");
        }
        EXPECT_EQ(client.next_answer().payload, "yes");
        EXPECT_EQ(peer.receive(), "");
    });
}

TEST(Transaction, ANotificationEndsWithItsAcknowledgementAndNotWithARequestOfItsToken) {
    run([](Client& client, Scripted& peer) {
        coap_message* const notification = client.make(kConfirmable, kContent);
        dxi_Coap_Set_Header(client, notification, Header::kToken, "same", 4);
        client.send(notification);
        peer.receive();
        // A non-confirmable GET with the notification's token. It is a request, so it goes to the
        // message callback and leaves the notification waiting.
        peer.send("\x54\x01\x77\x77same");
        EXPECT_EQ(client.next_message().code, kGet);
        peer.answer(kAcknowledgement, kEmpty);
        EXPECT_EQ(client.next_answer().type, kAcknowledgement);
        EXPECT_EQ(peer.receive(), "");
    });
}

TEST(Transaction, AResetGoesToBothCallbacksAndAnEarlyRefusalIsTriedAgain) {
    run([](Client& client, Scripted& peer) {
        client.request(kGet, "/a");
        peer.receive();
        peer.answer(kReset, kEmpty);
        EXPECT_EQ(client.next_message().type, kReset);
        EXPECT_EQ(client.next_answer().type, kReset);

        const double start = now_s();
        client.request(kGet, "/a");
        // The first two refusals are kept from the client, and the request is sent again 4 s and
        // then 6 s later; the third refusal is handed over.
        for (const int seconds : {0, 4, 10}) {
            peer.receive();
            EXPECT_TRUE(is_at(now_s() - start, seconds));
            peer.answer(kAcknowledgement, kUnauthorized);
        }
        EXPECT_EQ(client.next_answer().code, kUnauthorized);
    });
}

TEST(Transaction, MovesToANewConnectionAndIsGivenUpByAReconnection) {
    run([](Client& client, Scripted& peer) {
        client.request(kGet, "/a");
        const std::string request = peer.receive();
        const std::uint16_t first_port = peer.client.port;
        ASSERT_EQ(client.connect("127.0.0.1", peer.port()), 0);
        EXPECT_EQ(peer.receive(), request);
        EXPECT_NE(peer.client.port, first_port);
        peer.answer(kAcknowledgement, kContent);
        EXPECT_EQ(client.next_answer().code, kContent);

        client.request(kGet, "/b");
        peer.receive();
        EXPECT_EQ(dxi_Coap_Reconnect(client, "127.0.0.1", 0), 0);
        EXPECT_EQ(client.next_answer().type, -1);
        EXPECT_EQ(peer.receive(), "");
        // This request is still pending when the client is destroyed, so the heap check in run()
        // covers that case too.
        client.request(kGet, "/left/open");
        EXPECT_NE(peer.receive(), "");
    });
}

// All its packets may have left by a data call that was lost. Where each one is, it still has an
// end.
TEST(Transaction, IsAnsweredOverANewConnectionAlsoShortlyBeforeItsEnd) {
    run([](Client& client, Scripted& peer) {
        client.request(kGet, "/a");
        const std::string request = peer.receive();
        while (!peer.receive(31).empty()) continue;
        ASSERT_EQ(client.connect("127.0.0.1", peer.port()), 0);
        EXPECT_EQ(peer.receive(1), request);
        // This passes the 62 s of the old end: the new connection must have given the request more
        // time.
        testing_kernel::sleep_ms(15'000);
        peer.answer(kAcknowledgement, kContent);
        EXPECT_EQ(client.next_answer().code, kContent);

        const double start = now_s();
        client.request(kGet, "/b");
        // A new connection every 15 s must not put the end off for good. The bound of 200 s stops
        // the loop if it does.
        while (client.answers.empty() && now_s() - start < 200) {
            testing_kernel::sleep_ms(15'000);
            ASSERT_EQ(client.connect("127.0.0.1", peer.port()), 0);
        }
        EXPECT_LT(client.next_answer().at_s - start, 62 + 20);
    });
}

TEST(Transaction, EndsAlsoWithoutAConnection) {
    run([](Client& client, Scripted& peer) {
        client.request(kGet, "/a");
        EXPECT_NE(peer.receive(), "");
        EXPECT_EQ(dxi_Coap_Close_Connection(client), 0);
        EXPECT_EQ(client.next_answer().type, -1);
    });
}

TEST(Session, ACallbackHoldsNoLockAndOutlivesTheSession) {
    run([](Client& client, Scripted& peer) {
        bool may_return = false;
        // The callback stays inside until the flag is set. The calls below would block if it held
        // the session's lock.
        client.in_callback = [&] {
            while (!may_return) testing_net::settle();
        };
        client.request(kGet, "/a");
        peer.receive();
        peer.answer(kAcknowledgement, kContent, "\xffkept");
        EXPECT_EQ(client.request(kGet, "/b"), 0);
        EXPECT_EQ(dxi_Coap_Destroy_Session(client), 0);
        EXPECT_EQ(dxi_Coap_Close_Connection(client), kUnknownSession);
        may_return = true;
        // The payload must be readable after the destruction, so its memory lasts until the
        // callback is done.
        EXPECT_EQ(client.next_answer().payload, "kept");
        peer.receive();
    });
}

TEST(Session, BadDatagramsAreRefusedAndTheNextRequestWorks) {
    run([](Client& client, Scripted& peer) {
        // In turn: nothing, three bytes of a four-byte header, an empty non-confirmable message,
        // and an acknowledgement that no request waits for.
        for (const char* dropped : {"", "400112", "50001234", "60451234"})
            peer.send(from_hex(dropped));
        EXPECT_EQ(peer.receive(1), "");
        // The first has an option that claims 13 + 255 bytes and has none. The second has option
        // 9, unknown and critical because its number is odd. The third is an empty confirmable
        // message, acknowledged as such; its s suffix keeps the zero byte in the string.
        const std::pair<const char*, std::string> cases[] = {
            {"40011234 bdff", "\x60\x80\x12\x34\xffMalformed message"},
            {"42011235 7475 90", "\x62\x82\x12\x35tu\xffUnsupported critical option"},
            {"40001236", "\x60\x00\x12\x36"s},
        };
        for (const auto& [digits, answer] : cases) {
            peer.send(from_hex(digits));
            EXPECT_EQ(peer.receive(), answer);
        }
        std::string log;
        testing_msg::capture(&log);
        peer.send(from_hex("50031237 ff") + "secret" + std::string(1400, 'x'));
        testing_msg::capture(nullptr);
        EXPECT_EQ(client.next_message().payload.size(), 1406u);
        {
            // The Held comes first, so that it is destroyed after the lock on its session.
            const Held session = find_session(client);
            const Locked locked(session->mutex);
            const std::string cut = from_hex("41021238 74 ff") + std::string(2100, 'x');
            const auto* const bytes = reinterpret_cast<const std::uint8_t*>(cut.data());
            // Called with the session locked. An oversized request gives no request back but is
            // answered with 4.13, under its id and token.
            EXPECT_EQ(coap_handle_packet(*session, {bytes, cut.size()}).request, nullptr);
        }
        EXPECT_EQ(peer.receive(), "\x61\x8d\x12\x38t");
        EXPECT_EQ(log.find("secret"), log.npos);
    });
}

TEST(Session, ARepeatedRequestIsAnsweredAgainAndNotCarriedOut) {
    run([](Client& client, Scripted& peer) {
        // Confirmable, with a token of one byte and the id 0x1200 + `id`; answer() uses the same
        // id, which ties the two together.
        const auto request = [](char code, char id) {
            return std::string{0x41, code, 0x12, id, 't'};
        };
        const auto answer = [&](char id, const std::string& content) {
            coap_message* const message = client.make(kAcknowledgement, kChanged);
            message->id = 0x1200 | id;
            dxi_Coap_Set_Payload(client, message, content.data(), content.size());
            client.send(message);
            return peer.receive();
        };
        client.acknowledges = false;
        // All three methods use id 0x1201, so the id alone does not make a request a repetition.
        for (const char method : {kGet, kPost, kDelete}) {  // an id again, as after its restart
            peer.send(request(method, 1));
            EXPECT_EQ(client.next_message().code, method);
            peer.send(request(method, 1));
            EXPECT_EQ(peer.receive(2), "") << "it is being served";
            const std::string first = answer(1, std::string(1000, method));
            peer.send(request(method, 1));
            // The kept answer is sent again byte for byte, and the client hears nothing of it.
            EXPECT_EQ(peer.receive(), first);
            EXPECT_TRUE(client.messages.empty());
        }

        // A forgotten request counts as new: the second turn is delivered although method, id and
        // token are the same.
        for (int turn = 0; turn < 2; ++turn) {
            peer.send(request(kPut, 2));
            EXPECT_EQ(client.next_message().code, kPut);
            coap_forget_request(client, 0x1202);
        }

        for (int turn = 0; turn < 2; ++turn) peer.send("\x51\x02\x12\x03t");
        EXPECT_EQ(client.next_message().code, kPost);
        EXPECT_TRUE(client.messages.empty())
            << "the network has doubled one that asks for no answer";
    });
}

TEST(Session, TheSameRequestOfAnotherPeerIsANewOne) {
    run([](Client& client, Scripted& peer) {
        Scripted other;
        const std::string_view request = "\x41\x02\x12\x01t";
        peer.send(request);
        EXPECT_EQ(client.next_message().code, kPost);
        ASSERT_EQ(client.connect("127.0.0.1", other.port()), 0);
        client.send(client.make(kNonConfirmable, kGet));
        other.receive();
        other.send(request);
        EXPECT_EQ(client.next_message().code, kPost);
    });
}

TEST(Session, ALateAnswerToARequestWithoutATokenHasNone) {
    run([](Client& client, Scripted& peer) {
        client.send(client.make(kConfirmable, kContent));
        // The low digit of 40 is the token's length: none is invented for a response.
        EXPECT_EQ(to_hex(peer.receive().substr(0, 2)), "4045");
    });
}

// Without one, late answers to two of them could not be told apart.
TEST(Session, ARequestOfALaterMethodHasATokenToo) {
    run([](Client& client, Scripted& peer) {
        constexpr Code kFetch{5};
        client.send(client.make(kConfirmable, kFetch));
        EXPECT_EQ(to_hex(peer.receive().substr(0, 2)), "4405");
    });
}

TEST(Session, TokensAndRefusalsOfASend) {
    run([](Client& client, Scripted& peer) {
        const auto* const given = reinterpret_cast<const std::uint8_t*>("abcdefghij");
        // A length of 0 takes the first four given bytes unless the message has its own token. A
        // length of 10 replaces that token and is cut to 8, the most CoAP allows. An
        // acknowledgement keeps its own token whatever is given.
        const struct {
            Type type;
            bool has_own;
            std::uint8_t length;
            const char* token;
        } cases[] = {
            {kNonConfirmable, false, 0, "abcd"}, {kConfirmable, false, 0, "abcd"},
            {kConfirmable, true, 0, "own"},      {kConfirmable, true, 10, "abcdefgh"},
            {kAcknowledgement, true, 2, "own"},
        };
        for (const auto& [type, has_own, length, token] : cases) {
            coap_message* const message = client.make(type, kContent);
            if (has_own) dxi_Coap_Set_Header(client, message, Header::kToken, "own", 3);
            const std::uint16_t id = message->id;
            // Starts off different, so equality proves that the send has written the message's id;
            // for a confirmable message the two differ.
            std::uint16_t told = id + 1;
            EXPECT_EQ(client.send(message, {&told, given, length, nullptr, nullptr}), 0);
            EXPECT_EQ(peer.receive().substr(4), token);
            EXPECT_EQ(told == id, type != kConfirmable);
        }
        // A method in an acknowledgement, a code in a reset and a non-confirmable message without
        // a code are refused. The messages are not freed here, so the heap check in run() shows
        // that a refused send takes them too.
        EXPECT_EQ(client.send(client.make(kAcknowledgement, kGet)), kInvalid);
        EXPECT_EQ(client.send(client.make(kReset, kContent)), kInvalid);
        EXPECT_EQ(client.send(client.make(kNonConfirmable, kEmpty)), kInvalid);
        EXPECT_EQ(client.send(client.make(Type{4}, kGet)), kFailed);
        EXPECT_EQ(dxi_Coap_Close_Connection(client), 0);
        EXPECT_EQ(client.request(kGet, "/a"), kNotSent);
    });
}

TEST(Session, HeadersAreReadAsTheyWereSet) {
    run([](Client& client, Scripted&) {
        coap_message* const message = client.make(kConfirmable, kGet, "/a/b");
        std::uint32_t number = 0, length = 9;
        const auto get = [&](Header kind, void* value) {
            return dxi_Coap_Get_Header(client, message, kind, value, &length);
        };
        // 0 is a valid format, so absence has to read as -1.
        EXPECT_EQ(get(Header::kContentFormat, &number), -1);
        EXPECT_EQ(get(Header::kObserve, &number) + length, 0u);
        EXPECT_EQ(get(Header::kMaxAge, &number) + number, 60u);

        const coap_block block{3, true, 1024, 0};
        const std::uint16_t format = 11542;
        dxi_Coap_Set_Header(client, message, Header::kBlock2, &block, 0);
        dxi_Coap_Set_Header(client, message, Header::kAccept, &format, 0);
        dxi_Coap_Set_Header(client, message, Header::kContentFormat, &format, 0);
        EXPECT_EQ(dxi_Coap_Set_Header(client, message, Header{99}, &format, 0), 0);
        coap_block read{};
        EXPECT_EQ(get(Header::kBlock2, &read), 0);
        // The offset was given as 0 and comes back computed: 3 * 1024.
        EXPECT_EQ(std::pair(read.size, read.offset), std::pair(std::uint16_t{1024}, 3072u));
        const std::uint16_t* formats = nullptr;
        ASSERT_EQ(get(Header::kAccept, &formats), 1);
        EXPECT_EQ(formats[0], format);
        EXPECT_EQ(get(Header::kContentFormat, &number), format);
        char* path = nullptr;
        EXPECT_EQ(get(Header::kUriPathText, &path), 0);
        EXPECT_STREQ(heap::Ptr<char>(path).get(), "/a/b");
        // The second payload replaces the first, whose memory must come back; the message is never
        // sent, so the test frees it.
        for (const char* payload : {"one", "two"})
            dxi_Coap_Set_Payload(client, message, payload, 3);
        dxi_Coap_Free_Message(client, message);
    });
}

TEST(Session, BlocksAreJoinedUpTo4095Bytes) {
    run([](Client& client, Scripted&) {
        const std::vector<std::uint8_t> bytes(512, 'b');
        std::span<const std::uint8_t> whole;
        const auto join = [&](std::uint32_t number, bool more, std::size_t length = 512,
                              const char* path = "/5/0/0") {
            coap_message part;
            coap_message_init(&part, kConfirmable, kPut, 0);
            coap_set_uri_path(&part, path);
            coap_set_block1(&part, number, more, 512);
            coap_set_payload(&part, bytes.data(), length);
            const std::uint8_t result = coap_join_block(client, part, &whole);
            coap_free_option_lists(&part);
            return result;
        };
        EXPECT_EQ(join(1, true), kIncomplete);
        // Block 1 comes twice and is taken once, as the total below shows.
        for (const int number : {0, 1, 1, 2, 3, 4, 5}) EXPECT_EQ(join(number, true), kContinue);
        // A gap is refused, but what was joined stays: block 6 is still welcome.
        EXPECT_EQ(join(7, true), kIncomplete);
        EXPECT_EQ(join(6, true), kContinue);
        // Eight blocks of 512 are 4096 bytes, one too many. The refusal keeps the seven before it,
        // so a last block of 511 completes 3584 + 511 = 4095.
        EXPECT_EQ(join(7, false), kTooLarge);
        EXPECT_EQ(join(7, false, 511), 0);
        EXPECT_EQ(std::ranges::count(whole, 'b'), 4095);
        EXPECT_EQ(join(0, false, 3), 0);
        EXPECT_EQ(whole.size(), 3u);
        EXPECT_EQ(join(0, true), kContinue);
        // Block 0 of another path throws away the value begun for the first, since one value is
        // joined at a time.
        EXPECT_EQ(join(0, true, 512, "/1/0/5"), kContinue);
        EXPECT_EQ(join(1, false), kIncomplete) << "it would end the other path's value";
    });
}

// COAP_EXCHANGES in the environment makes it longer.
TEST(Session, ExchangesLeaveTheHeapAsItWas) {
    run([](Client& client, Scripted& peer) {
        const char* const wanted = std::getenv("COAP_EXCHANGES");
        std::uint32_t after_first = 0;
        for (int turn = 0; turn < (wanted != nullptr ? std::atoi(wanted) : 200); ++turn) {
            client.request(kPost, "/rd", "ep=x&lt=200");
            peer.receive();
            // Two options: 82 is number 8, Location-Path, with two bytes, and 01 the same number
            // again with one; joined they are /rd/x.
            peer.answer(kAcknowledgement, kCreated, "\x82rd\x01x\xffpayload");
            ASSERT_EQ(client.next_answer().location, "/rd/x");
            // The baseline is taken after one exchange: what the first leaves behind may stay, but
            // it must not grow with the number of turns.
            if (turn == 0) after_first = heap::record().used;
        }
        EXPECT_EQ(heap::record().used, after_first);
    });
}

TEST(Connection, IsMadeAnewForANewMessageButNotForARetransmission) {
    run([](Client& client, Scripted&) {
        Scripted peer(sock::kInet6);
        coap_connection_request request{};
        request.resumption_timeout_s = 10;
        ASSERT_EQ(client.connect("::1", peer.port(), request), 0);
        client.request(kGet, "/a");
        peer.receive();
        const std::uint16_t port = peer.client.port;
        // The repetitions come at 2, 6, 14 and 30 s. The last gap of 16 s exceeds the timeout of
        // 10, yet the port stays.
        for (int i = 0; i < 4; ++i) peer.receive();
        EXPECT_EQ(peer.client.port, port);
        // Takes the -1 at 62 s; the connection has then been idle for longer than its timeout, and
        // the next request opens another.
        client.next_answer();

        client.request(kGet, "/b");
        peer.receive();
        EXPECT_NE(peer.client.port, port);
        peer.answer(kAcknowledgement, kContent);
        EXPECT_EQ(client.next_answer().code, kContent);
    });
}

TEST(Connection, AFailureLeavesNothingOpen) {
    run([](Client& client, Scripted& peer) {
        coap_connection_request request{};
        request.family = sock::kNonIp;
        EXPECT_EQ(dxi_Coap_Create_Connection(client, &request), kIncompleteRequest);
        EXPECT_EQ(client.connect("no.address", 1), kSocketFailed);
        request.local_address = "10.9.9.9";
        EXPECT_EQ(client.connect("127.0.0.1", 1, request), kSocketFailed);

        const ssl_config config{};
        const coap_credentials missing{nullptr, "missing", "missing", nullptr};
        // Clears the local address, which would fail first and hide the missing credentials.
        request = {};
        request.security = &config;
        request.credentials = &missing;
        for (const SecurityMode mode : {kPreSharedKey, kCertificate}) {
            request.security_mode = mode;
            EXPECT_EQ(client.connect("127.0.0.1", peer.port(), request), kSecurityFailed);
        }
        EXPECT_EQ(peer.receive(1), "") << "it would have trusted any server";
        EXPECT_EQ(testing_inet::live_sockets(), 1u);
    });
}

TEST(Connection, APeerThatEndsDtlsDoesNotKeepTheTaskBusy) {
    testing_coap::run([] {
        testing_ssl::store_psk("keys", "me:0A0B");
        const testing_ssl::Object object(ssl::kServer, {{ssl::kPskTable, "keys"}});
        const ssl_config config{};
        const coap_credentials names{nullptr, nullptr, "keys", nullptr};
        coap_connection_request request{};
        request.local_address = "127.0.0.1";
        // A fixed port, because the server's socket is connected to it before the client has sent
        // anything.
        request.local_port = 7000;
        request.security = &config;
        request.credentials = &names;

        Client client;
        {
            // The end of this scope destroys the DTLS server while the request is pending.
            Scripted peer;
            const std::uint16_t port = peer.port();
            peer.socket.connect(testing_inet::loopback(sock::kInet, request.local_port));
            const testing_ssl::Connection server(object, std::move(peer.socket), ssl::kDtls);
            {
                const testing_inet::Task accepting([&] { dxi_Net_SSL_Accept(server); });
                ASSERT_EQ(client.connect("127.0.0.1", port, request), 0);
            }
            client.request(kGet, "/a");
            // The literal is split because an a straight after \xb1 would be read as a further hex
            // digit.
            EXPECT_TRUE(
                server.read().ends_with("\xb1"
                                        "a"));
        }
        EXPECT_EQ(client.next_answer().type, -1);
    });
}

TEST(Utils, BytesAreLoggedInLines) {
    std::string log;
    testing_msg::capture(&log);
    // 22 bytes: the first form leaves one for its last line, and the second, with 16 to a line,
    // leaves six at offset 0x10.
    const std::vector<std::uint8_t> bytes(22, 0xAB);
    log_bytes(bytes);
    log_bytes_with_offsets(bytes);
    testing_msg::capture(nullptr);
    EXPECT_NE(log.find("\nLWM2M_LOG: AB \nLWM2M_LOG: 0000000 AB "), log.npos) << log;
    EXPECT_TRUE(log.ends_with("\nLWM2M_LOG: 0000010 AB AB AB AB AB AB \n")) << log;
}

// The credentials of a closed connection stay for the session's resumption only.
TEST(Session, ConnectsAnewWithTheKeyThatIsStored) {
    testing_coap::run([] {
        const ssl_config config{};
        const coap_credentials names{nullptr, nullptr, "keys", nullptr};
        coap_connection_request request{};
        request.local_address = "127.0.0.1";
        request.local_port = 7000;
        request.resumption_timeout_s = 60;
        request.security = &config;
        request.credentials = &names;
        Client client;
        for (const char* key : {"me:01", "me:02"}) {
            // Both sides change to the new key together, so the second handshake fails if the
            // client still uses the first one.
            testing_ssl::store_psk("keys", key);
            testing_ssl::store_psk("server", key);
            const testing_ssl::Object object(ssl::kServer, {{ssl::kPskTable, "server"}});
            Scripted peer;
            const std::uint16_t port = peer.port();
            peer.socket.connect(testing_inet::loopback(sock::kInet, request.local_port));
            const testing_ssl::Connection server(object, std::move(peer.socket), ssl::kDtls);
            const testing_inet::Task accepting([&] { dxi_Net_SSL_Accept(server); });
            EXPECT_EQ(client.connect("127.0.0.1", port, request), 0) << key;
            dxi_Coap_Close_Connection(client);
        }
    });
}

}  // namespace
