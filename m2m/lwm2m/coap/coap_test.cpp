/*
 * Runs a whole agent against a simulated network and SMS store, and compares what it sends with
 * what a server should hear. Accounts have to be provisioned before an `Agent` is made;
 * `run_registered` does that and hands each body a `Registered`, whose agent has already
 * registered. The agent gets its turns in `run_for`, `turn` and `await`, so nothing is answered
 * until one of them is called. Datagrams heard stay in `network.heard` until they are taken, and
 * one left over from an earlier step would be mistaken for the next answer.
 */
#include "m2m/lwm2m/server/testing/testing.h"

namespace {

using namespace lwm2m;
using namespace testing_servers;
using coap_kit::Block;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

constexpr int kObject = 3300, kText = 1;
// Most tests use it as a port where the agent knows no server; in
// `ATextHasTheRightsOfTheServerThatHasItsNumber` it is the second server's.
constexpr int kOtherPort = 5700;
constexpr char kSilence[] = "(silence)";

// Holds 1999 characters and a terminator: three blocks of 512 and a last one of 463. The agent
// reads this memory directly, so tests can change the value behind its back.
char g_value[2000];

// /3300/0/1 is a long text.
void define_long_text(TarnStaticClient* client) {
    // 512 is no multiple of 23, so the blocks begin with different letters (the second with 'g',
    // as 512 % 23 is 6), and one that is swapped or repeated shows.
    for (std::size_t at = 0; at + 1 < sizeof g_value; ++at) g_value[at] = 'a' + at % 23;
    TarnStaticClient_AddObject(client, kObject, "Long", 0, 1);
    TarnStaticClient_AddResourceDefinition(client, kObject, kText, "Text", kString, 1, 1, kRead);
    TarnStaticClient_BindResourceData(client, kObject, kText, g_value, sizeof g_value - 1, 0);
    TarnStaticClient_AddInstance(client, kObject, 0);
}

// The network is declared first, so it is there before the agent starts and outlives it.
// Registration then runs in the constructor's body, when both exist.
struct Registered {
    Registered() { network.accept_registration(agent); }

    // The answer in hexadecimal digits.
    std::string ask(const std::string& request, int port = kServerPort) {
        network.send(request, port);
        // Waits a fixed second instead of using `await`, because silence is one of the answers
        // expected here.
        agent.run_for(1000);
        return network.heard.empty() ? kSilence : network.take().hex();
    }
    Datagram ask(const Message& request) {
        network.send(encoded(request));
        return network.await(agent);
    }
    void push(const char* hex, const char* sender) {
        // The spaces in the digits are only for reading. A failed assertion in this function ends
        // `push` alone, not the test that called it.
        const std::string message = from_hex(hex);
        ASSERT_EQ(0, SMS_push_add(task_push_descriptor(), kPushBinary, message.data(),
                                  message.size(), sender));
    }

    Network network;
    Agent agent{{.define = define_long_text}};
};

void run_registered(const std::function<void(Registered&)>& body) {
    run([&] {
        testing_lwm2m::provision(kAgentAtt);
        // The server's account in the LwM2M security object: its address, not a bootstrap server,
        // no security, the SMS number 4917001 and the short server id 101.
        testing_lwm2m::put_default(
            kAgentAtt, "0_1",
            "0_0=coap://10.0.2.2:5683\r\n1_0=0\r\n2_0=3\r\n9_0=4917001\r\n10_0=101\r\n");
        // Made only after the account is in place, and destroyed before `run` returns.
        Registered registered;
        body(registered);
    });
}

TEST(AgentCoap, AnswersEachKindOfMessage) {
    run_registered([](Registered& one) {
        const auto hex = [](const char* digits, std::string_view text = "") {
            return to_hex(from_hex(digits)) + to_hex(text);
        };
        // Reads /1/1/1, the registration lifetime, which is 200 from the start.
        const std::string lifetime = from_hex("41 01 1234 07 b131 0131 0131 60");
        // The order matters, as one agent serves all the cases. Reading the lifetime again after
        // the two refused blocks shows that they changed nothing, and the write that fits in one
        // block is read back by the case behind it. The long path and query are each one character
        // over the limit.
        const struct {
            const char* what;
            std::string request, answer;
        } kCases[] = {
            {"ping", from_hex("40 00 1234"), hex("70 00 1234")},
            {"too short", from_hex("40 01 12"), kSilence},
            {"option past the end", from_hex("40 01 1234 bd ff"),
             hex("60 80 1234 ff", "Malformed option")},
            {"read", lifetime, hex("61 45 1234 07 c0 ff", "200")},
            {"long token", from_hex("49 01 1234 010203040506070809"),
             hex("60 80 1234 ff", "Bad token length")},
            {"no path", from_hex("40 04 1234"), hex("60 80 1234")},
            {"long path", from_hex("40 01 1234 bd32") + std::string(63, '1'), hex("60 80 1234")},
            {"long query", from_hex("40 03 1234 b131 4d72") + std::string(127, 'q'),
             hex("60 80 1234")},
            {"too large", from_hex("40 03 1234 b131 0131 0131 10 ff") + std::string(1013, '7'),
             hex("60 8d 1234 ff", "Message too large")},
            {"a block of a write", from_hex("40 03 1234 b131 0131 0131 10 d102 08 ff 3737"),
             hex("60 a1 1234 ff", "NoBlock1Support")},
            {"a last block without the others",
             from_hex("40 03 1234 b131 0131 0131 10 d102 10 ff 3737"),
             hex("60 a1 1234 ff", "NoBlock1Support")},
            {"none has been written", lifetime, hex("61 45 1234 07 c0 ff", "200")},
            {"a write that is one block", from_hex("40 03 1234 b131 0131 0132 10 d102 06 ff 37"),
             hex("60 44 1234 d1 0e 06")},
            {"it has been written", from_hex("41 01 1234 07 b131 0131 0132 60"),
             hex("61 45 1234 07 c0 ff", "7")},
            {"an acknowledgement of nothing", from_hex("60 45 9999"), kSilence},
            {"a response to nothing", from_hex("41 45 9999 07"), hex("70 00 9999")},
        };
        for (const auto& [what, request, answer] : kCases)
            EXPECT_EQ(answer, one.ask(request)) << what;

        // The read that has just succeeded is refused with 4.01 (0x81 is 4 * 32 + 1) when it comes
        // from a port that belongs to no account.
        EXPECT_EQ(hex("61 81 1234 07"), one.ask(lifetime, kOtherPort));
        const Datagram unconfirmed = one.ask(
            {.type = coap_kit::kNonConfirmable, .code = coap_kit::kGet, .uri_path = "1/1/1"});
        // A request that wants no acknowledgement gets its answer in a message of the same kind.
        EXPECT_EQ(coap_kit::kNonConfirmable, unconfirmed.message().type);
        one.agent.server().state = Lwm2mRegistrationState::kNotRegistered;
        // The server's own port is of no use while it is not registered. The id is a new one, so
        // that this cannot pass for a repeat of an earlier request.
        EXPECT_EQ(kSilence, one.ask(from_hex("41 01 1235 07 b131 0131 0131 60")));
    });
}

TEST(AgentCoap, ALongValueGoesInBlocks) {
    run_registered([](Registered& one) {
        Message read{.code = coap_kit::kGet, .uri_path = "3300/0/1", .accept = 0};
        // Reads the blocks from `first` to 3 and appends them to what the caller already has.
        const auto fetch = [&](std::uint32_t first, std::string whole) {
            for (std::uint32_t number = first; number < 4; ++number) {
                // The first read has no Block2 option: the agent has to start with blocks by
                // itself, as 1999 bytes do not fit.
                if (number != 0) read.block2 = {number, false, 512};
                const Datagram piece = one.ask(read);
                EXPECT_EQ((Block{number, number < 3, 512}), piece.message().block2);
                whole += piece.payload();
                // Byte 1600 lies in the last block (1536 to 1998). It changes after each piece, so
                // a block cut from the live value instead of the kept one would differ.
                ++g_value[1600];  // too late for this answer
            }
            return whole;
        };
        const std::string value = g_value;
        EXPECT_EQ(value, fetch(0, ""));

        // Block 1 of 1024 bytes starts at byte 1024. The agent sends 512 at most, so the same
        // place is its block 2, and 463 bytes are still to come.
        read.block2 = {1, false, 1024};
        EXPECT_EQ((Block{2, true, 512}), one.ask(read).message().block2);
        // Block 4 would start at 2048, behind the end at 1999.
        read.block2 = {4, false, 512};
        EXPECT_EQ("BlockOutOfScope", one.ask(read).payload());

        read.block2.reset();
        read.observe = 0;
        // This answer is also the first block of a content that nobody fetches further for now,
        // which matters to the loop below.
        EXPECT_EQ(1u, one.ask(read).message().observe);
        const Message missing{.code = coap_kit::kGet, .uri_path = "9/9", .observe = 0};
        // An observation that fails must not carry a number, or the server would believe it has
        // one.
        EXPECT_FALSE(one.ask(missing).message().observe);
        // In the first round the observed answer is still unfinished, so the notification is held
        // back for longer than 2.5 seconds. The first round's `fetch` then reads to the last
        // block, so in the second round it comes in time.
        for (const bool is_being_fetched : {true, false}) {  // what the server has had last
            ++g_value[0];
            // The test writes into the bound memory itself, so the agent has to be told.
            TarnStaticClient_MarkChanged(one.agent.client, kObject, 0, kText);
            one.agent.run_for(2500);
            EXPECT_EQ(is_being_fetched, one.network.heard.empty());
            const Datagram notification = one.network.await(one.agent, 30);
            one.network.send(
                encoded({.type = coap_kit::kAcknowledgement, .id = notification.message().id}));
            EXPECT_EQ((Block{0, true, 512}), notification.message().block2);
            // Copied before `fetch` alters byte 1600 again.
            const std::string changed = g_value;
            // The further blocks are plain reads; with the option they would start the observation
            // anew.
            read.observe.reset();
            EXPECT_EQ(changed, fetch(1, notification.payload()));
        }
    });
}

// The same bytes were read before in the format's old number.
TEST(AgentCoap, AllBlocksOfAValueAreInTheFormatOfTheFirst) {
    run_registered([](Registered& one) {
        // Both formats read the same path and give the same bytes. The whole kept in the first
        // round must not lend its old format number to block 1 of the second.
        for (const std::uint16_t format : {kOldTlv, kTlv}) {
            for (const std::uint32_t number : {0, 1}) {
                const Message read{.code = coap_kit::kGet,
                                   .uri_path = "3300/0",
                                   .accept = format,
                                   .block2 = Block{number, false, 512}};
                EXPECT_EQ(format, one.ask(read).message().content_format) << number;
            }
        }
    });
}

// Servers refresh an observation by its token, and drop a number that is no higher than the last.
TEST(AgentCoap, AnObservationThatIsRefreshedGoesOnCounting) {
    run_registered([](Registered& one) {
        std::string numbers;
        const auto note = [&](const Datagram& datagram) {
            // A missing number shows up as 99 in the list.
            numbers += std::to_string(datagram.message().observe.value_or(99)) + ' ';
            return datagram.message().id;
        };
        for (int value = 1; value <= 2; ++value) {
            // The same token in both rounds, so the second is a refresh and not another
            // observation.
            note(one.ask({.code = coap_kit::kGet,
                          .token = coap_kit::Token(bytes("tk")),
                          .uri_path = "1/1/5",
                          .observe = 0}));
            TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, value);
            const std::uint16_t id = note(one.network.await(one.agent));
            // Without the acknowledgement a repeat could be taken for the next notification.
            one.network.send(encoded({.type = coap_kit::kAcknowledgement, .id = id}));
        }
        // Answer and notification of the first round, then of the second: the refresh goes on with
        // 3 and does not start again at 1.
        EXPECT_EQ("1 2 3 4 ", numbers);
    });
}

TEST(AgentCoap, TheLastNotificationIsAFailureWithoutANumber) {
    run_registered([](Registered& one) {
        const int id = transport().coap_SendNotify("coap://10.0.2.2:5683/1/1/5", bytes("tk"),
                                                   kNoFormat, {}, kLastNotification, true);
        // Twelve digits and the terminator: type and code 5.00 (0xa0), the message id, and the
        // token "tk" as 746b. Nothing follows, so there is neither an Observe option nor a
        // payload.
        char expected[13];
        std::snprintf(expected, sizeof expected, "42a0%04x746b", id);
        EXPECT_EQ(expected, one.network.await(one.agent).hex());
    });
}

// A busy server acknowledges a request, and answers later by itself. It may miss what answers that.
TEST(AgentCoap, EachCopyOfALateAnswerIsAcknowledged) {
    run_registered([](Registered& one) {
        Lwm2mServer_RequestUpdate(one.agent.core(), 101, kUpdateObjects);
        const Datagram update = one.network.await(one.agent);
        const Message& asked = update.message();
        // An empty acknowledgement stops the repeats, but the request has to go on waiting for its
        // answer.
        one.network.send(encoded({.type = coap_kit::kAcknowledgement, .id = asked.id}));
        const std::string answer =
            encoded({.code = coap_kit::kChanged, .id = 0x1234, .token = asked.token});
        // Only the first copy still finds the request; the others must be acknowledged all the
        // same, or the server would go on repeating.
        for (int copy = 0; copy < 3; ++copy) EXPECT_EQ("60001234", one.ask(answer));
    });
}

TEST(AgentCoap, AResetByItsServerEndsAnObservation) {
    run_registered([](Registered& one) {
        const coap_kit::Token token(bytes("tk"));
        one.ask({.code = coap_kit::kGet,
                 .token = token,
                 .uri_path = "1/1/5",
                 .observe = 0,
                 .accept = 0});
        const auto change = [&](std::int32_t value) {
            TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, value);
            one.agent.run_for(1500);
        };
        change(7);
        const Datagram notification = one.network.take();
        const Message message = notification.message();
        // 69 is 2.05. The plus sign turns the code into an int, so that a failure prints a number
        // and not a character.
        EXPECT_EQ(std::tuple(coap_kit::kConfirmable, 69), std::tuple(message.type, +message.code));
        EXPECT_EQ(token, message.token);
        EXPECT_EQ("7", notification.payload());

        const std::string reset = encoded({.type = coap_kit::kReset, .id = message.id});
        one.network.send(reset, kOtherPort);
        // The same bytes come again: a reset from another port has not stopped the repeats.
        EXPECT_EQ(notification.data, one.network.await(one.agent).data) << "not a stranger's";
        one.network.send(reset);
        const Datagram update = one.network.await(one.agent);
        EXPECT_EQ("rd/5a", update.path()) << "it may have forgotten the registration, too";
        one.network.answer(update, 204);
        one.agent.run_for(1000);
        change(8);
        // Long enough for a notification and its repeats, had the observation lived on.
        one.agent.run_for(30'000);
        EXPECT_TRUE(one.network.heard.empty());
    });
}

// A NAT may have given the agent another port meanwhile, from which its server knows nobody.
TEST(AgentCoap, AResetAfterASilenceEndsAnObservationOnlyWhenItComesAgainBehindAnUpdate) {
    run_registered([](Registered& one) {
        one.ask({.code = coap_kit::kGet, .uri_path = "1/1/5", .observe = 0, .accept = 0});
        // In the first round the server resets once and then accepts the notification; in the
        // second it resets again after the update, and means it.
        for (const bool is_meant : {false, true}) {
            // The silence after which a reset may only mean that the server does not recognise the
            // sender's address.
            one.agent.run_for(40'000);
            TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 7 + is_meant);
            const auto reset = [&](const Datagram& notification) {
                EXPECT_EQ(is_meant ? "8" : "7", notification.payload());
                const auto bytes =
                    encoded({.type = coap_kit::kReset, .id = notification.message().id});
                one.network.send(bytes);
                const Datagram update = one.network.await(one.agent);
                EXPECT_EQ("rd/5a", update.path());
                // The update is still unanswered, so this second reset must not count as the one
                // that confirms the first.
                one.network.send(bytes);  // to a copy, on a slow network
                one.agent.run_for(1000);
                one.network.answer(update, 204);
            };
            reset(one.network.await(one.agent));
            // Once the update is answered the value is told again, which gives the server a second
            // chance to accept or reset it.
            const Datagram again = one.network.await(one.agent);
            if (is_meant) {
                reset(again);
            } else {
                EXPECT_EQ("7", again.payload());
                one.network.send(
                    encoded({.type = coap_kit::kAcknowledgement, .id = again.message().id}));
            }
        }
        // After the confirmed reset a further change must bring nothing.
        TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 9);
        one.agent.run_for(60'000);
        EXPECT_TRUE(one.network.heard.empty());
    });
}

TEST(AgentCoap, ARequestBySmsIsItsServers) {
    run_registered([](Registered& one) {
        // The number comes with a '+' that the account lacks, and still has to match. The answer
        // goes over the network and not by SMS.
        one.push("40 02 1234 b131 0131 0138", "+4917001");
        EXPECT_EQ("60441234", one.network.await(one.agent).hex());
        const Datagram update = one.network.await(one.agent);
        EXPECT_EQ("rd/5a", update.path());
        EXPECT_NE(0u, one.agent.server().last_wake_up_ms);
        one.network.answer(update, 204);

        one.agent.run_for(1000);
        // Makes another port the last one heard from. The answer to the next SMS must nevertheless
        // go to the address in the server's account.
        EXPECT_EQ("70000001", one.ask(from_hex("40 00 0001"), kOtherPort));
        one.push("40 01 1235 b4 33333030 0130", "4917001");
        const Datagram answer = one.network.await(one.agent);
        EXPECT_EQ(std::pair(kServerPort, 69), std::pair(answer.port, +answer.message().code));
        // Near misses: another last digit, one digit more in front, one digit fewer. Matching only
        // the end of a number would let two of them through.
        for (const char* stranger : {"4917002", "84917001", "917001"}) {
            one.push("40 01 1236 b4 33333030 0130", stranger);
        }
        one.agent.run_for(2000);
        EXPECT_TRUE(one.network.heard.empty());
    });
}

TEST(AgentCoap, ATextHasTheRightsOfTheServerThatHasItsNumber) {
    run([] {
        testing_lwm2m::provision(kAgentAtt);
        testing_lwm2m::put_server(kAgentAtt, 2, 102, kOtherPort);
        for (const auto& [name, port, number, id] :
             {std::tuple("0_1", "5683", "4917001", "101"), {"0_2", "5700", "4917002", "102"}}) {
            testing_lwm2m::put_default(kAgentAtt, name,
                                       std::string("0_0=coap://10.0.2.2:") + port +
                                           "\r\n1_0=0\r\n2_0=3\r\n9_0=" + number +
                                           "\r\n10_0=" + id + "\r\n");
        }
        // An access control record for instance 1 of object 1: server 101 owns it and has rights
        // there, while 102 is not mentioned and has none.
        testing_lwm2m::put_default(kAgentAtt, "2_0", "0_0=1\r\n1_0=1\r\n2_101=15\r\n3_0=101\r\n");
        Network network;
        const Agent agent;
        network.accept_registration(agent);
        const std::string write = from_hex("40 03 1234 b131 0131 0131 10 ff 3737");  // /1/1/1 = 77
        // The sender without rights comes first, so its write would show as a lifetime other than
        // 200.
        for (const auto& [sender, lifetime] : {std::pair("4917002", 200), {"4917001", 77}}) {
            ASSERT_EQ(0, SMS_push_add(task_push_descriptor(), kPushBinary, write.data(),
                                      write.size(), sender));
            agent.run_for(3000);
            EXPECT_EQ(lifetime, agent.server().lifetime) << sender;
        }
    });
}

TEST(AgentCoap, ItsPortIsHeardAgainWhenTheContextIsBack) {
    run_registered([](Registered& one) {
        testing_m2mb::script("call drop 0 36");
        one.agent.run_for(2000);
        // Arrives while there is no context, so there is no way to answer it.
        one.push("40 02 1234 b131 0131 0138", "4917001");
        one.agent.run_for(2000);
        one.agent.bring_context_up();
        Lwm2mServer_RequestUpdate(one.agent.core(), 101, kUpdateObjects);
        one.network.answer(one.network.await(one.agent), 204);  // it has another address now
        // A ping that is answered shows that the socket works on the new context.
        EXPECT_EQ("70001234", one.ask(from_hex("40 00 1234")));
        EXPECT_TRUE(one.network.heard.empty()) << "the SMS was dropped";
    });
}

TEST(AgentCoap, RequestsLeaveTheHeapAsItWas) {
    run_registered([](Registered& one) {
        const Message kRequests[] = {
            {.code = coap_kit::kGet, .uri_path = "1/1/1"},
            {.code = coap_kit::kGet, .uri_path = "1/1/5", .observe = 0},
            {.code = coap_kit::kGet, .uri_path = "1/1/5", .observe = 1},
            {.code = coap_kit::kGet, .uri_path = "9/9"},
        };
        std::uint32_t before = 0;
        // Five requests to settle and 10,000 to measure. What the agent allocates once and keeps
        // is there after the first five, when the heap is read.
        for (int count = 0; count < 10'005; ++count) {
            if (count == 5) before = testing_agent::free_heap();
            // Every fifth request comes from a port not used before, 10,004 to 20,004, so a record
            // kept for each sender would show as lost heap.
            const bool is_stranger = count % 5 == 4;
            one.network.send(encoded(kRequests[count % 5 % 4]),
                             is_stranger ? 10'000 + count : kServerPort);
            one.agent.turn();
            if (count % 5 == 4) {
                m2mb_os_taskSleep(1);
                // Each request gets exactly one answer, also the one for a missing object and the
                // one from an unknown port.
                ASSERT_EQ(5u, std::exchange(one.network.heard, {}).size());
            }
        }
        EXPECT_EQ(before, testing_agent::free_heap());
    });
}

TEST(AgentCoap, ATextForAServersInstanceNeedsThatServersNumber) {
    run([] {
        for (const int server : {1, 2}) {
            // Server 1 has id 101 and port 5683, server 2 has id 102 and port 5684.
            testing_lwm2m::put_server(kAgentAtt, server, 100 + server, 5682 + server);
            testing_lwm2m::put_default(kAgentAtt, "0_" + std::to_string(server),
                                       "0_0=coap://10.0.2.2:" + std::to_string(5682 + server) +
                                           "\r\n1_0=0\r\n2_0=3\r\n" + "9_0=491700" +
                                           std::to_string(server) + "\r\n10_0=10" +
                                           std::to_string(server) + "\r\n");
        }
        testing_lwm2m::put_settings(kAgentAtt);
        // Server 101 owns the record and no rights are listed for anybody, so 102 may not write.
        testing_lwm2m::put_default(kAgentAtt, "2_0", "0_0=1\r\n1_0=1\r\n3_0=101\r\n");
        Network network;
        const Agent agent;
        agent.run_for(1500);
        // Both servers have sent a registration by now, and each needs its own 2.01.
        for (const Datagram& request : std::exchange(network.heard, {}))
            network.answer(request, 201);
        agent.run_for(1000);
        const std::string write = from_hex("40 03 1234 b131 0131 0131 10 ff 373737");
        for (const auto& [sender, lifetime] : {std::pair("4917002", 200), {"4917001", 777}}) {
            SMS_push_add(task_push_descriptor(), kPushBinary, write.data(), write.size(), sender);
            agent.run_for(1000);
            EXPECT_EQ(lifetime, agent.server().lifetime) << sender;
        }
    });
}

// Each time it is carried out there is one more of what `records` counts.
Message creation(coap_kit::Type type) {
    // Static, because the message only points to these bytes and is used after this function has
    // returned.
    static const std::string record = testing_lwm2m::tlv_resource(0, 3) +
                                      testing_lwm2m::tlv_resource(1, 0) +
                                      testing_lwm2m::tlv_resource(3, 101);
    // The fixed id makes two such messages from one sender duplicates; a test that wants a new
    // request changes it.
    Message create{.type = type, .code = coap_kit::kPost, .id = 5, .uri_path = "2"};
    create.content_format = kTlv;
    create.payload = bytes(record);
    return create;
}

TEST(AgentCoap, AnOrderByTextIsCarriedOutOnceAlsoWhenItComesLate) {
    run_registered([](Registered& one) {
        const std::string order = to_hex(encoded(creation(coap_kit::kNonConfirmable)));
        const auto records = [&] {
            one.push(order.c_str(), "4917001");
            // Nearly 17 minutes, far beyond the 247 seconds for which CoAP by default expects a
            // message id to be remembered.
            one.agent.run_for(1'000'000);
            return ListHead_Count(&one.agent.core()->access_records);
        };
        // The count after the first order is the measure; the second order must leave it as it is.
        const int after_one = records();
        EXPECT_EQ(after_one, records());
    });
}

TEST(AgentCoap, ARepeatedRequestIsAnsweredAgainAndNotCarriedOut) {
    run_registered([](Registered& one) {
        Message create = creation(coap_kit::kConfirmable);
        const auto records = [&] { return ListHead_Count(&one.agent.core()->access_records); };
        const std::string answer = one.ask(encoded(create));
        const int after_one = records();
        // The same message and id from twenty other ports. They must neither be taken for the
        // server's request nor push its remembered answer out.
        for (int stranger = 0; stranger < 20; ++stranger)
            one.network.send(encoded(create), 9000 + stranger);
        one.agent.run_for(1000);
        one.network.heard.clear();  // with an update
        EXPECT_EQ(answer, one.ask(encoded(create)));
        EXPECT_EQ(after_one, records());
        // With a new id the same content is a new request, which shows that the id and not the
        // payload marks the repeat.
        create.id = 6;
        one.ask(encoded(create));
        EXPECT_LT(after_one, records());
    });
}

// Its server has taken the first answer, and drops one to the same request.
TEST(AgentCoap, ARepeatedObserveLeavesWhatHasYetToBeTold) {
    run_registered([](Registered& one) {
        // Holds notifications back for ten seconds, which leaves time to repeat the request
        // between the change and its notification.
        one.ask({.code = coap_kit::kPut, .uri_path = "1/1/5", .uri_query = "pmin=10"});
        const std::string observe =
            encoded({.code = coap_kit::kGet, .uri_path = "1/1/5", .observe = 0, .accept = 0});
        const std::string answer = one.ask(observe);
        TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 7);
        // The old answer, although the value is 7 by now. Nothing but the notification can tell
        // the server of the change.
        EXPECT_EQ(answer, one.ask(observe));
        EXPECT_EQ("7", one.network.await(one.agent, 30).payload());
    });
}

TEST(AgentCoap, OneTurnServesAllThatHasCome) {
    run_registered([](Registered& one) {
        // With the twenty reads that makes 30 datagrams, just within the 32 that one turn takes.
        // The junk must not use up the turn.
        for (int stranger = 0; stranger < 10; ++stranger)
            one.network.send("junk!", 9000 + stranger);
        for (std::uint16_t id = 1; id <= 20; ++id) {
            one.network.send(encoded({.code = coap_kit::kGet, .id = id, .uri_path = "1/1/1"}));
        }
        one.agent.run_for(1);
        one.agent.run_for(1);
        int answers = 0;
        // Counts only what goes to the server's port and leaves out whatever the other senders
        // get.
        for (const Datagram& datagram : one.network.heard) answers += datagram.port == kServerPort;
        EXPECT_EQ(20, answers);
    });
}

// A server that is away for a while.
TEST(AgentCoap, ALostNotificationIsToldAgainWhenItsServerIsBack) {
    run_registered([](Registered& one) {
        one.ask({.code = coap_kit::kGet, .uri_path = "1/1/5", .observe = 0, .accept = 0});
        // None of these is acknowledged. While the 6 is being repeated, 7 and 8 have to wait.
        for (const int value : {6, 7, 8}) {
            TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, value);
            one.agent.run_for(3000);
        }
        EXPECT_EQ("6", one.network.take().payload());
        for (const Datagram& repeated : std::exchange(one.network.heard, {})) {
            EXPECT_EQ("6", repeated.payload()) << "one at a time";
        }
        Datagram next = one.network.await(one.agent, 60);
        while (next.message().code == coap_kit::kContent) next = one.network.await(one.agent, 60);
        EXPECT_EQ("rd/5a", next.path()) << "whether the server is there";
        one.network.answer(next, 204);
        // Only the latest value is told; the 7 is left out.
        EXPECT_EQ("8", one.network.await(one.agent).payload());

        // The 8 is not acknowledged either, although the server has just answered an update. Its
        // repeats run out here and are thrown away.
        one.agent.run_for(30'000);
        one.network.heard.clear();
        TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, 9);
        one.agent.run_for(30'000);
        const Datagram last = one.network.take();
        EXPECT_EQ("9", last.payload()) << "it may be one that never acknowledges";
        EXPECT_EQ(coap_kit::kNonConfirmable, last.message().type);
        // A non-confirmable notification goes out once, without repeats.
        EXPECT_TRUE(one.network.heard.empty());

        testing_m2mb::script("call drop 0 36");
        one.agent.run_for(2000);
        // These changes fall into a time without a context, so none of them can reach the server.
        for (const int value : {10, 11, 12}) {
            TarnStaticClient_WriteServerValue(one.agent.client, 1, 5, value);
            one.agent.run_for(3000);
        }
        one.agent.bring_context_up();
        Lwm2mServer_CheckSession(one.agent.core(), 101);
        next = one.network.await(one.agent);
        EXPECT_EQ("rd/5a", next.path()) << "it does not know the new address yet";
        one.network.answer(next, 204);
        // Of the three changes only the last is told, and only after the update has been answered.
        EXPECT_EQ("12", one.network.await(one.agent).payload());
    });
}

}  // namespace
