// A registered server's requests, from datagram to datagram.
#include <gtest/gtest.h>

#include <set>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/pcx/clients.h"

namespace {

using namespace testing_client;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

Manager::Change block1(std::uint32_t number, bool more, std::uint16_t size = 16) {
    return [=](coap_message& message) { coap_set_block1(&message, number, more, size); };
}
Manager::Change block2(std::uint32_t number, std::uint16_t size) {
    return [=](coap_message& message) { coap_set_block2(&message, number, false, size); };
}

TEST(Requests, EachGetsItsAnswer) {
    constexpr std::pair<const char*, const char*> kCases[] = {
        {"get /3/0/0", "2.05 Brant"},
        {"get /3/0/16 0", "2.05 UQS"},
        {"get /1/0/1 11542", "2.05 0xc40100015180"},
        {"get /4/0/4/0", "2.05 10.0.2.15"},
        {"get /7/0", "2.05 0xc10200c10300c10500c10800"},
        {"get /7/0 0", "4.06"},
        {"get /4/0/4 42", "4.06"},
        {"get /3/0/0 42", "4.06"},
        {"get /3/0/0 50", "4.06"},
        {"get /0/0", "4.01"},
        {"put /0/0/0 0 coap://x:1", "4.01"},
        {"get /3/1", "4.04"},
        {"get /3303/0", "4.04"},
        {"get /3/65535", "4.00"},
        {"get /3/x", "4.00"},
        {"get /", "4.00"},
        {"put /1/0/5 50 1", "4.15"},
        {"put /1/0/5", "4.00"},
        {"put /1 11542 0xc10501", "4.00"},
        {"post /1/0 11542 0xc10507", "2.04"},
        {"get /1/0/5", "2.05 7"},
        {"post /1/0", "4.05"},
        {"delete /7", "4.00"},
        {"delete /7/0/8", "4.00"},
        {"delete /", ""},
        {"post /bs", ""},
        {"post /rd", ""},
        {"put /1/0/1?pmin=-1", "4.00"},
        {"put /1/0/1?pmin=", "4.00"},
        {"put /1/0/1?pmin=1&pmin=2", "4.00"},
        {"put /1/0/1?pmin=1&pmin", "4.00"},
        {"put /1/0/1?pmin=4294967296", "4.00"},
        {"put /1/0/1?foo=1", "4.00"},
        {"put /1/0/1?st=-1", "4.00"},
        {"put /1/0/1?gt=20&lt=10&st=5", "4.00"},
        {"put /1/0/1?gt=10&lt=10", "4.00"},
        {"put /1/0/7?gt=1", "4.05"},
        {"put /1/0/99?pmin=1", "4.04"},
    };
    run_managed([&](Manager& server) {
        for (const auto& [command, answer] : kCases)
            EXPECT_EQ(server.ask(command), answer) << command;
        EXPECT_EQ(server.next(), "");
    });
}

TEST(Requests, AnswersCarryIdAndToken) {
    run_managed([](Manager& server) {
        server.send(from_hex("4201 1234 abcd b133 0130 0130"));
        EXPECT_EQ(to_hex(server.receive().bytes), "62451234abcdc0ff" + to_hex("Brant"));
        server.send(from_hex("5101 1235 ee b133 0130 0130"));
        const std::string answer = to_hex(server.receive().bytes);
        EXPECT_EQ(answer.substr(0, 4) + answer.substr(8), "5145eec0ff" + to_hex("Brant"));
        server.send(from_hex("4105 1237 ff b133"));  // FETCH, which a newer server may try
        EXPECT_EQ(to_hex(server.receive().bytes), "61851237ff");
        server.send(from_hex("7001 1236 b133"));  // a request in a reset
        EXPECT_FALSE(server.receive(5));
    });
}

TEST(Requests, AnAnswerThatComesTooLateGetsNone) {
    run_managed([](Manager& server) {
        server.send(from_hex("5141 1234 ee"));
        EXPECT_FALSE(server.receive(5));
        server.send(from_hex("4141 1235 ee"));
        EXPECT_EQ(to_hex(server.receive().bytes), "70001235");
    });
}

TEST(Requests, WhatChangesTheRegistrationBringsAnUpdate) {
    run_managed([](Manager& server) {
        EXPECT_EQ(server.ask("put /1/0/1 0 1200"), "2.04");
        EXPECT_EQ(server.next(), "POST /rd/5a?lt=1200");
        EXPECT_EQ(server.ask("post /1/0/8"), "2.04");
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(server.ask("delete /7/0"), "2.02");
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_NE(server.last.payload.find("</7>,"), std::string::npos);
        EXPECT_EQ(server.ask("get /7 40"), "2.05 </7>");
        EXPECT_EQ(server.ask("post /7 11542 0xc1083c"), "2.01 /7/0");
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_NE(server.last.payload.find("</7/0>,"), std::string::npos);
    });
}

TEST(Requests, ComeAlsoTogetherWithTheRegistrationsAnswer) {
    run([] {
        Manager server;
        start();
        const Request registration = server.receive(30);
        const std::string id_and_token =
            registration.bytes.substr(2, 2 + (registration.bytes[0] & 15));
        server.post(char(0x60 | (id_and_token.size() - 2)) + ("\x41" + id_and_token) +
                    "\x82rd\x02"
                    "5a");
        EXPECT_EQ(server.ask("put /1/0/1 0 3600"), "2.04");
        EXPECT_EQ(server.receive().query, "?lt=3600");
        EXPECT_EQ(server.ask("post /1/0/8"), "2.04") << "while the update is under way";
        EXPECT_EQ(server.next(), "POST /rd/5a?lt=3600");
        EXPECT_EQ(server.next(), "POST /rd/5a");
    });
}

// As after a handshake, which leaves the record without its session for a moment.
TEST(Requests, OneThatComesBeforeItsServerIsKnownIsServedWhenItIsRepeated) {
    run_managed([](Manager& server) {
        const auto exchange_session = [](coap_session_id session) {
            const lwm2m_client::EngineLock lock;
            return std::exchange(lwm2m_client::find_server(101)->session, session);
        };
        const coap_session_id session = exchange_session(0);
        EXPECT_EQ(server.ask("put /1/0/5 0 13"), "");
        exchange_session(session);
        EXPECT_EQ(server.repeat(), "2.04");
    });
}

TEST(Requests, ADiscoverShowsTheAttributes) {
    run_managed([](Manager& server) {
        for (const char* query : {"/7?pmin=5&pmax=90", "/7/0?pmin=10", "/7/0/8?gt=21&lt=-0.5&st=5",
                                  "/7/0/2?pmin=1&pmax=60", "/7/0/2?pmin", "/4/0?pmin=10"}) {
            EXPECT_EQ(server.ask(std::string("put ") + query), "2.04") << query;
        }
        EXPECT_EQ(server.ask("put /7/0/8?gt=9"), "4.00");  // with the two that are kept
        EXPECT_EQ(
            server.ask("get /7 40"),
            "2.05 "
            "</7>;pmin=5;pmax=90,</7/0>,</7/0/2>,</7/0/3>,</7/0/5>,</7/0/6>,</7/0/7>,</7/0/8>");
        EXPECT_EQ(server.ask("get /7/0 40"),
                  "2.05 </7/0>;pmin=10,</7/0/2>;pmax=60,</7/0/3>,</7/0/5>,</7/0/6>,</7/0/7>,"
                  "</7/0/8>;gt=21;lt=-0.5;st=5");
        EXPECT_EQ(server.ask("get /7/0/3 40"), "2.05 </7/0/3>;pmin=10;pmax=90");
        EXPECT_EQ(server.ask("get /4/0/4 40"), "2.05 </4/0/4>;dim=1;pmin=10");
    });
}

TEST(Requests, AWriteInBlocksIsCarriedOutOnceAndWhole) {
    run_managed([](Manager& server) {
        // Cut in the middle of a value.
        const std::string tlv =
            "c40200000001c40300000fa0c40500000063c10600c4020000000cc40300000fa1";
        const auto part = [&](int number) {
            return "post /1/0 11542 0x" + tlv.substr(number * 32, 32);
        };
        EXPECT_EQ(server.ask(part(0), block1(0, true)), "2.31 0/1/16");
        EXPECT_EQ(server.ask(part(2), block1(2, false)), "4.08");
        EXPECT_EQ(server.ask("get /1/0/2"), "2.05 0");
        EXPECT_EQ(server.ask(part(1), block1(1, true)), "2.31 1/1/16");
        EXPECT_EQ(server.ask(part(2), block1(2, false)), "2.04 2/0/16");
        EXPECT_EQ(server.ask("get /1/0/5") + server.ask("get /1/0/3"), "2.05 992.05 4001");

        const std::string large = "put /3/0/14 0 " + std::string(1024, 'x');
        for (int number = 0; number < 3; ++number)
            EXPECT_EQ(server.ask(large, block1(number, true, 1024)),
                      "2.31 " + std::to_string(number) + "/1/512");
        EXPECT_EQ(server.ask(large, block1(3, false, 1024)), "4.13");
    });
}

TEST(Requests, AnAnswerIsCutIntoTheBlocksThatAreAskedFor) {
    run_managed([](Manager& server) {
        EXPECT_EQ(server.ask("get /7/0 40", block2(0, 16)), "2.05 0/1/16 </7/0>,</7/0/2>,");
        EXPECT_EQ(server.ask("put /7/0/2?pmin=10"), "2.04");  // too late for this answer
        EXPECT_EQ(server.ask("get /7/0 40", block2(3, 16)), "2.05 3/0/16 /7>,</7/0/8>");
        EXPECT_EQ(server.ask("get /7/0 40", block2(4, 16)), "4.02");
        EXPECT_EQ(server.ask("get /3/0/0", block2(0, 1024)), "2.05 0/0/512 Brant");
    });
}

TEST(Requests, GoOnToApplications) {
    run_managed([](Manager& server) {
        static lwm2m_info told;
        static lwm2m_write_attributes attributes;
        static int result;
        static auto& payload = *new std::string;
        lwm2m_client::hooks.send_to_applications = [](lwm2m_info* message) {
            told = *message;
            payload.assign(message->payload, message->payload + message->payload_length);
            if (message->attributes != nullptr) attributes = *message->attributes;
            return result;
        };
        constexpr std::pair<const char*, int> kTypes[] = {
            {"get /99/0", 1},         {"put /99/0 0 x", 2},  {"post /99/0 0 x", 3},
            {"put /99?st=2.5", 4},    {"get /99 40", 5},     {"post /99/0/1", 6},
            {"delete /99/0", 7},      {"observe /99/0", 8},  {"cancel /99/0", 9},
            {"post /99 11542 x", 12}, {"get /99/1/2 42", 1},
        };
        for (const auto& [command, type] : kTypes) {
            EXPECT_EQ(server.ask(command), "ack") << command;
            EXPECT_EQ(told.msg_type, type) << command;
        }
        EXPECT_EQ(std::string(told.msg_id, told.msg_id + told.msg_id_len),
                  std::string("/99/1/2e\0", 9));
        EXPECT_EQ(std::tuple(told.obj_mask, told.resource_id, told.content_format),
                  std::tuple(7, 2, 42));
        EXPECT_EQ(std::tuple(attributes.object_id, attributes.set, attributes.step),
                  std::tuple(99, 16, 2.5));

        told = {};
        EXPECT_EQ(server.ask("put /99/0/1 42 0123456789abcdef", block1(0, true)), "2.31 0/1/16");
        EXPECT_EQ(told.msg_type, 0) << "it could not tell a block from a whole value";
        EXPECT_EQ(server.ask("put /99/0/1 42 ghi", block1(1, false)), "ack");
        EXPECT_EQ(std::pair(+told.msg_type, payload),
                  std::pair(2, std::string("0123456789abcdefghi")));
        EXPECT_EQ(server.ask("post /99/0/1", block1(0, false)), "ack") << "there is only one";
        EXPECT_EQ(server.ask("get /99/0", [](coap_message& m) { m.type = coap::kNonConfirmable; }),
                  "");
        EXPECT_EQ(server.next(1), "");
        EXPECT_EQ(server.ask("delete /99"), "4.00");
        result = -1;
        EXPECT_EQ(server.ask("get /99/0"), "5.00");
        server.send(from_hex("7000 4242"));
        EXPECT_EQ(std::tuple(told.msg_type, told.coap_message_id), std::tuple(9, 0x4242));
    });
}

TEST(Requests, AnInstanceBelongsToTheServerThatHasMadeIt) {
    run([] {
        Manager second, first;
        start({.lifetime = 86400, .documents = second_server(second.uri())});
        ASSERT_TRUE(first.next(30).starts_with("POST /rd?"));
        const Request waiting = second.receive();
        EXPECT_EQ(second.ask("get /3/0/0"), "") << "it is not registered yet";
        ASSERT_TRUE(waiting && second.next().starts_with("POST /rd?"));

        EXPECT_EQ(first.ask("delete /7/0"), "2.02");
        first.next(), second.next();
        EXPECT_EQ(second.ask("post /7 11542 0xc1083c"), "2.01 /7/0");
        EXPECT_EQ(first.next() + second.next(), "POST /rd/5aPOST /rd/5a");
        EXPECT_EQ(second.ask("get /7/0/8"), "2.05 60");
        for (const char* command :
             {"get /7/0/8", "observe /7/0/8", "put /7/0/8?pmin=1", "delete /7/0"})
            EXPECT_EQ(first.ask(command), "4.01") << command;

        // An observation that cannot be served does not silence the other server's.
        EXPECT_EQ(first.ask("observe /1/0/5"), "2.05 #1 0");
        EXPECT_EQ(second.ask("observe /1/0/5 50"), "4.06");
        EXPECT_EQ(first.ask("put /1/0/5 0 3"), "2.04");
        EXPECT_EQ(first.next(), "2.05 #2 3");
    });
}

TEST(Requests, ASleepingOrRoamingClientAnswersNothing) {
    run_managed(
        [](Manager& server) {
            script("net roaming");
            sleep_s(1);
            EXPECT_EQ(server.ask("get /3/0/0"), "");
            script("net home");
            sleep_s(1);
            EXPECT_EQ(server.ask("get /3/0/0"), "2.05 Brant");
            sleep_s(15);
            EXPECT_EQ(server.ask("get /3/0/0"), "");
            EXPECT_EQ(server.ask("put /1/0/7 0 0123456789abcdef", block1(0, true)), "");
        },
        {.config = "ACK_TIMEOUT=5;"});
}

TEST(Requests, AHundredLeaveTheHeapAsItWas) {
    run_managed([](Manager& server) {
        const auto used_after = [&](int count) {
            for (int i = 0; i < count; ++i) EXPECT_EQ(server.ask("get /1/0/1"), "2.05 86400");
            return heap::record().used;
        };
        const std::uint32_t before = used_after(300);  // the last of them are remembered
        EXPECT_EQ(used_after(100), before);
    });
}

TEST(Requests, StatisticsCountFromTheirStartToTheirEnd) {
    run_managed([](Manager& server) {
        const std::string long_write = "put /3/0/0 0 " + std::string(1000, 'x');
        server.ask(long_write);
        server.ask("put /7/0/8 0 20");
        EXPECT_EQ(server.ask("post /7/0/6"), "2.04");
        for (int i = 0; i < 2; ++i) server.ask(long_write);
        EXPECT_EQ(server.ask("get /7/0/3"), "2.05 2");
        EXPECT_GT(std::stoi(server.ask("get /7/0/5").substr(5)), 200);
        server.ask(long_write);
        sleep_s(20);
        server.ask(long_write);
        EXPECT_EQ(server.ask("get /7/0/3"), "2.05 3");
        server.ask("post /7/0/6");
        server.ask("post /7/0/7");
        server.ask(long_write);
        EXPECT_LT(std::stoi(server.ask("get /7/0/5").substr(5)), 200);
    });
}

// Every third datagram is lost, and the server repeats its own until they are answered.
TEST(Requests, OnABadLineAreCarriedOutOnceAndEachChangeIsToldOnce) {
    run_managed(
        [](Manager& server) {
            server.loses_every = 3;
            const auto carry_out = [&](const std::string& command) {
                std::string answer = server.ask(command);
                for (int turn = 0; turn < 5 && answer.empty(); ++turn) answer = server.repeat();
                return answer;
            };
            const auto count_tellings = [&](const std::string& link) {
                std::set<std::string> ids;  // the client repeats its messages, too
                for (const double end_s = now_s() + 70; now_s() < end_s;) {
                    if (!server.next(5).empty() &&
                        server.last.payload.find(link) != std::string::npos)
                        ids.insert(server.last.bytes.substr(2, 2));
                }
                return ids.size();
            };
            for (int turn = 0; turn < 4; ++turn) {
                EXPECT_EQ(carry_out("delete /7/0"), "2.02");
                EXPECT_EQ(count_tellings("</7>"), 1u);
                EXPECT_EQ(carry_out("post /7 11542 0xc1083c"), "2.01 /7/0");
                EXPECT_EQ(count_tellings("</7/0>"), 1u);
            }
        },
        {.config = "ACK_TIMEOUT=3000;"});
}

// Nobody has carried it out.
TEST(Requests, ThatCameWhileTheClientSleptAreServedWhenTheyAreRepeated) {
    run_managed(
        [](Manager& server) {
            sleep_s(15);
            EXPECT_EQ(server.ask("put /1/0/5 0 7"), "");
            {
                const lwm2m_client::EngineLock lock;
                lwm2m_client_data.is_asleep = false;
                lwm2m_client::note_message();
            }
            EXPECT_EQ(server.repeat(), "2.04");
        },
        {.config = "ACK_TIMEOUT=5;"});
}

TEST(Requests, TakeTheModuleOffTheNetworkForAMinute) {
    run_managed([](Manager& server) {
        EXPECT_EQ(server.ask("put /10/0/1 0 1"), "2.04");
        sleep_s(55);
        EXPECT_EQ(iotapp_pcx_get_service_status(), 0);
        EXPECT_TRUE(within(10, [] { return iotapp_pcx_get_service_status() == 1; }));
        EXPECT_TRUE(server.next(120).starts_with("POST /rd"));
    });
}

}  // namespace
