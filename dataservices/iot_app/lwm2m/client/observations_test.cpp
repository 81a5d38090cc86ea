// Observations, as their server sees them.
#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/location/lwm2m/lwm2m.h"
#include "platform/flash/power_cut.h"

namespace {

using namespace testing_client;
using lwm2m_client::kObservationFile;
using lwm2m_client::kPositionFile;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

const Factory kWakeful{.config = "ACK_TIMEOUT=100000;SESSION_TIMEOUT=100000;"};

void put_value(Manager& server, int value) {
    EXPECT_EQ(server.ask("put /1/0/5 0 " + std::to_string(value)), "2.04");
}

void restart_client() {
    lwm2m_client::raise(LWM2M_RESTART_IND);
    sleep_s(15);
}

TEST(Observations, TheLastValueComesWhenTheMinimumPeriodIsOver) {
    run_managed([](Manager& server) {
        EXPECT_EQ(server.ask("put /1/0/5?pmin=5"), "2.04");
        const double start_s = now_s();
        EXPECT_EQ(server.ask("observe /1/0/5"), "2.05 #1 0");
        for (const int value : {11, 12, 13}) put_value(server, value);
        EXPECT_EQ(server.next(), "2.05 #2 13");
        EXPECT_NEAR(server.last.at_s - start_s, 5, 1.2);
        const std::string bytes = to_hex(server.last.bytes);
        EXPECT_EQ(bytes.substr(0, 4) + bytes.substr(8), "4645" + to_hex("/1/0/5") + "610260ff3133");
        EXPECT_EQ(server.next(20), "");
    });
}

TEST(Observations, ASleepingClientTellsAChangeAlthoughItsUpdateIsLost) {
    run_managed(
        [](Manager& server) {
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            sleep_s(30);
            script("set cell 4711");
            for (int turn = 0; turn < 70; ++turn) server.receive(1);  // it gets no answer
            std::string heard;
            while (heard.empty() || heard == "POST /rd/5a") heard = server.next(600);
            EXPECT_EQ(heard, "2.05 #2 4711");
        },
        {.config = "ACK_TIMEOUT=10;"});
}

struct Mishap {
    const char* name;
    void (*happen)(Manager& server);
    const char* config = "";
};
void PrintTo(const Mishap& mishap, std::ostream* out) { *out << mishap.name; }
class PlainServer : public testing::TestWithParam<Mishap> {};

// Without DTLS, a server knows the client by the address of its last registration or update.
TEST_P(PlainServer, HearsOnlyFromAnAddressThatItKnows) {
    run_managed(
        [](Manager& server) {
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            std::uint16_t known = server.from_port();
            GetParam().happen(server);
            script("set cell 4711");
            for (std::string heard; !heard.ends_with(" 4711");) {
                heard = server.next(300);
                if (heard.starts_with("POST")) known = server.from_port();
                EXPECT_EQ(server.from_port(), known) << heard;
                ASSERT_NE(heard, "");
            }
            EXPECT_EQ(server.ask("get /1/0/1"), "2.05 86400");
        },
        {.config = GetParam().config});
}
INSTANTIATE_TEST_SUITE_P(Observations, PlainServer,
                         testing::Values(Mishap{"AfterAMinuteOfSilence",
                                                [](Manager&) { sleep_s(90); }, "ACK_TIMEOUT=3600;"},
                                         Mishap{"AfterARestart",
                                                [](Manager& server) {
                                                    restart_client();
                                                    EXPECT_EQ(server.next(), "POST /rd/5a");
                                                }},
                                         Mishap{"AfterANewCall",
                                                [](Manager&) {
                                                    script("call drop 0 36");
                                                    sleep_s(33);
                                                }},
                                         Mishap{"AfterANewCallAndAMinuteWithoutAnswers",
                                                [](Manager& server) {
                                                    script("call drop 0 36");
                                                    for (int s = 0; s < 80; ++s) server.receive(1);
                                                }},
                                         Mishap{"AfterANewCallThatCostAnUpdate",
                                                [](Manager& server) {
                                                    server.ask("post /1/0/8");
                                                    for (int s = 0; s < 33; ++s)
                                                        server.receive(1);  // unanswered
                                                    script("call drop 0 36");
                                                    sleep_s(33);
                                                }}),
                         testing::PrintToStringParamName());

// The other server's values keep the client awake, while a NAT forgets this one's connection.
TEST(Observations, AQuietServerHearsAnUpdateBeforeAValueAlsoBesideABusyOne) {
    Manager busy;
    run_managed(
        [&](Manager& server) {
            ASSERT_TRUE(busy.next(30).starts_with("POST /rd?"));
            EXPECT_EQ(busy.ask("put /4/0/2?pmin=30&pmax=30"), "2.04");
            EXPECT_TRUE(busy.ask("observe /4/0/2").starts_with("2.05 #1"));
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            for (int turn = 0; turn < 10; ++turn) EXPECT_TRUE(busy.next(40).starts_with("2.05"));
            script("set cell 4711");
            EXPECT_EQ(server.next(), "POST /rd/5a");
            EXPECT_EQ(server.next(), "2.05 #2 4711");
        },
        {.config = "ACK_TIMEOUT=60;", .documents = second_server(busy.uri())});
}

// It learns no new port from an update that it cannot take. Without a NAT there is none, so values
// go on, and only its resets do not count.
TEST(Observations, ABusyServerThatResetsAChangeGoesOnObserving) {
    Manager other;  // it wakes the client
    run_managed(
        [&](Manager& server) {
            ASSERT_TRUE(other.next(30).starts_with("POST /rd?"));
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            sleep_s(70);
            EXPECT_EQ(registration_update(lwm2m_client::context(), 0, false), 0);
            EXPECT_EQ(server.receive().path, "/rd/5a");
            server.answer(coap::kUnavailable);
            EXPECT_EQ(other.next(), "POST /rd/5a");
            script("set cell 4711");
            EXPECT_EQ(server.next(), "2.05 #2 4711");
            server.reset();
            EXPECT_EQ(server.next(), "POST /rd/5a");
            script("set cell 4712");
            EXPECT_EQ(server.next(), "2.05 #3 4712");
        },
        {.documents = second_server(other.uri())});
}

TEST(Observations, ARefusedUpdateHoldsNoChangeBack) {
    run_managed([](Manager& server) {
        EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
        for (const int cell : {4711, 4712}) {
            sleep_s(70);  // then the client sleeps
            script("set cell " + std::to_string(cell));
            EXPECT_EQ(server.receive().path, "/rd/5a");
            server.answer(coap::kBadRequest);
            EXPECT_TRUE(server.next().ends_with(" " + std::to_string(cell)));
        }
    });
}

// It answers updates all the same.
TEST(Observations, AServerThatAcknowledgesNothingIsToldWithoutIt) {
    run_managed(
        [](Manager& server) {
            server.ask("observe /1/0/5");
            put_value(server, 7);
            int updates = 0;
            Request heard;
            while ((heard = server.receive(100)) && (heard.bytes[0] & 0x30) == 0) {
                updates += heard.path == "/rd/5a";
                if (heard.path == "/rd/5a") server.agree(heard);
            }
            EXPECT_EQ(std::pair(heard.payload, updates), std::pair(std::string("7"), 3));
            EXPECT_FALSE(server.receive(200));
            put_value(server, 8);
            EXPECT_EQ(server.next(), "2.05 #6 8");
            EXPECT_FALSE(server.receive(200));

            // It may only have been unable to for a while.
            for (const char* told : {"2.05 #7 8", ""}) {
                EXPECT_EQ(server.ask("post /1/0/8"), "2.04");
                EXPECT_EQ(server.next(), "POST /rd/5a");
                EXPECT_EQ(server.next(20), told);
                EXPECT_EQ(server.last.bytes[0] & 0x30, 0);
            }
        },
        kWakeful);
}

TEST(Observations, AChangeInAnOutageIsTold) {
    run_managed([](Manager& server) {
        EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
        int cell = 4711;
        for (const auto& [quiet_s, outage_s] : {std::pair{2, 10}, {40, 30}, {5, 100}}) {
            sleep_s(quiet_s);
            script("net none");
            sleep_s(2);
            script("set cell " + std::to_string(++cell));
            sleep_s(outage_s);
            script("net home");
            std::string heard;
            while (heard.empty() || heard.starts_with("POST")) heard = server.next(120);
            EXPECT_TRUE(heard.ends_with(" " + std::to_string(cell))) << heard;
            EXPECT_EQ(server.ask("get /1/0/1"), "2.05 86400") << "it knows the way back";
        }
    });
}

// A notification may arrive although its acknowledgement is lost.
TEST(Observations, AValueThatIsBackIsToldWhenTheServerMayKnowAnother) {
    run_managed([](Manager& server) {
        EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
        script("set cell 1");
        EXPECT_TRUE(server.next().ends_with(" 1"));
        void (*const kMishaps[])(Manager&) = {
            [](Manager& silent) {
                for (int turn = 0; turn < 24; ++turn) silent.receive(5);
            },
            [](Manager&) {
                script("net none");
                sleep_s(60);
                script("net home");
            },
            [](Manager&) { restart_client(); },
        };
        for (const auto happen : kMishaps) {
            script("set cell 2");
            std::string told;
            while (told != "2") told = server.receive(100).payload;
            script("set cell 1");
            happen(server);
            std::string heard = "POST";
            while (heard.starts_with("POST")) heard = server.next(120);
            EXPECT_TRUE(heard.ends_with(" 1")) << heard;
        }
    });
}

TEST(Observations, AServerThatWasSilentForLongSoonHearsAgain) {
    run_managed(
        [](Manager& server) {
            EXPECT_EQ(server.ask("put /4/0/8?pmin=50"), "2.04");
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            int cell = 4711;
            for (int minute = 0; minute < 60; ++minute) {
                script("set cell " + std::to_string(++cell));
                for (const double end = now_s() + 60; now_s() < end;) server.receive(10);
            }
            const double back_s = now_s();
            std::string heard;
            while (heard.empty() || heard.starts_with("POST")) {
                script("set cell " + std::to_string(++cell));
                heard = server.next(60);
            }
            EXPECT_LT(now_s() - back_s, 720);
        },
        {.config = kWakeful.config + "ENABLE_PSM=0;"});
}

TEST(Observations, AChangeThatNothingWouldRepeatIsAcknowledged) {
    run_managed(
        [](Manager& server) {
            server.ask("observe /1/0/5");
            put_value(server, 7);
            const Request first = server.receive(3);
            EXPECT_EQ(server.receive(5).bytes, first.bytes);
            server.answer(coap::kEmpty);
            EXPECT_EQ(server.next(60), "");

            // Nobody answers: then the client asks by an update whether the server is there.
            put_value(server, 8);
            for (Request lost = first; lost.path != "/rd/5a";) lost = server.receive(100);
            std::string heard;
            while (heard.empty() || heard.starts_with("POST")) heard = server.next(200);
            EXPECT_EQ(heard, "2.05 #4 8");

            server.ask("put /1/0/5?pmax=3600");
            put_value(server, 9);
            EXPECT_EQ(to_hex(server.receive(3).bytes.substr(0, 1)), "56");
            EXPECT_EQ(server.next(60), "");
        },
        kWakeful);
}

TEST(Observations, ALongNotificationBeginsWithItsFirstBlock) {
    run_managed(
        [](Manager& server) {
            for (const char* id : {"0", "1", "2", "3"}) {
                ASSERT_TRUE(server.ask("post /11 11542 0xc10041c10403").starts_with("2.01"));
                for (const char* resource : {"/5 0 ", "/6 0 "})
                    server.ask("put /11/" + std::string(id) + resource + std::string(126, 'x'));
            }
            // The server fetches the rest of what has begun, also after a change.
            const auto write = [&](char letter) {
                server.ask("put /11/3/5 0 " + std::string(126, letter));
            };
            const auto rest = [&] {
                std::string all;
                for (const std::uint32_t block : {1, 2}) {
                    all += server.ask("get /11", [=](coap_message& message) {
                        coap_set_block2(&message, block, false, 512);
                    });
                }
                return all.substr(all.rfind("c8057e") + 6, 2);
            };
            write('a');
            EXPECT_TRUE(server.ask("get /11").starts_with("2.05 0/1/512"));
            write('b');
            EXPECT_EQ(rest(), "61");

            server.ask("put /11?pmax=20");
            EXPECT_TRUE(server.ask("observe /11").starts_with("2.05 #1 0/1/512"));
            EXPECT_EQ(rest(), "62");
            write('c');
            std::string heard = "POST";
            while (heard.starts_with("POST")) heard = server.next(30);
            EXPECT_TRUE(heard.starts_with("2.05 #2 0/1/512")) << heard;
            EXPECT_EQ(rest(), "63");

            // A server that cannot read a datagram does not know its id either.
            server.ask("observe /1/0/5");
            server.send(std::string("\x70\0\0\0", 4));
            put_value(server, 7);
            while (!heard.ends_with(" 7") && !heard.empty()) heard = server.next(15);
            EXPECT_EQ(heard, "2.05 #2 7");
        },
        kWakeful);
}

TEST(Observations, ADisabledServerHearsOfAChangeFromBeforeARestart) {
    run_managed(
        [](Manager& server) {
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            EXPECT_EQ(server.ask("put /1/0/5 0 600"), "2.04");
            EXPECT_EQ(server.ask("post /1/0/4"), "2.04");
            EXPECT_EQ(server.next(), "DELETE /rd/5a");
            script("set cell 4711");
            sleep_s(60);
            restart_client();
            std::string heard;
            for (int minute = 0; minute < 20; ++minute) heard += server.next(60) + " ";
            EXPECT_NE(heard.find(" 4711"), heard.npos) << heard;
        },
        kWakeful);
}

TEST(Observations, AResetOrACancelEndsOnlyThatOne) {
    run_managed([](Manager& server) {
        for (const char* path : {"/1/0/5", "/7/0/8"}) server.ask(std::string("observe ") + path);
        put_value(server, 1);
        EXPECT_EQ(server.next(), "2.05 #2 1");
        server.reset();
        EXPECT_EQ(server.next(), "POST /rd/5a") << "it may have forgotten the registration, too";
        put_value(server, 2);
        server.ask("put /7/0/8 0 9");
        EXPECT_EQ(server.next(), "2.05 #2 9");
        EXPECT_EQ(server.ask("cancel /7/0/8"), "2.05 9");
        server.ask("put /7/0/8 0 10");
        EXPECT_EQ(server.next(), "");
        EXPECT_EQ(server.ask("observe /7/0/8", [](coap_message& m) { m.observe = 2; }), "4.00");
        EXPECT_EQ(server.ask("observe /7/0/8", [](coap_message& m) { m.token.length = 0; }),
                  "4.00");
    });
}

struct Condition {
    const char* name;
    const char* attributes;
    std::vector<int> written, notified;  // it begins at 15
};

class Conditions : public testing::TestWithParam<Condition> {};

TEST_P(Conditions, DecideWhichChangeIsTold) {
    run_managed(
        [](Manager& server) {
            put_value(server, 15);
            EXPECT_EQ(server.ask(std::string("put /1/0/5?") + GetParam().attributes), "2.04");
            server.ask("observe /1/0/5");
            std::vector<int> notified;
            for (const int value : GetParam().written) {
                put_value(server, value);
                if (!server.next(3).empty()) notified.push_back(std::stoi(server.last.payload));
            }
            EXPECT_EQ(notified, GetParam().notified);
        },
        kWakeful);
}

INSTANTIATE_TEST_SUITE_P(
    Observations, Conditions,
    testing::Values(Condition{"None", "pmin", {15, 16, 16, 15}, {16, 15}},
                    Condition{"Below", "lt=10", {12, 10, 9, 3, 11, 30}, {9, 11}},
                    Condition{"Above", "gt=20", {20, 21, 40, 19}, {21, 19}},
                    Condition{"Step", "st=5", {18, 20, 16, 15}, {20, 15}},
                    Condition{"MaximumBelowMinimum", "pmin=2&pmax=1", {15, 15, 16}, {16}}),
    [](const auto& one) { return one.param.name; });

TEST(Observations, PeriodsAreInheritedAndAnInstanceGoesByItsMaximumAlone) {
    run_managed(
        [](Manager& server) {
            server.ask("put /7?pmax=20");
            EXPECT_EQ(server.ask("observe /7/0"), "2.05 #1 0xc10200c10300c10500c10800");
            const double start_s = now_s();
            server.ask("put /7/0/8 0 5");
            EXPECT_EQ(server.next(30), "2.05 #2 0xc10200c10300c10500c10805");
            EXPECT_NEAR(server.last.at_s - start_s, 20, 1.5);

            server.ask("cancel /7/0");
            server.ask("observe /7/0/8");
            server.ask("put /7/0?pmax=7");
            EXPECT_EQ(server.next(9), "2.05 #2 5");
            EXPECT_EQ(server.ask("delete /7/0"), "2.02");
            EXPECT_EQ(server.next(), "POST /rd/5a");
            EXPECT_EQ(content(kObservationFile).size(), 96u) << "only the object's attributes stay";
        },
        kWakeful);
}

TEST(Observations, ATextIsToldWhenItIsWritten) {
    run_managed([](Manager& server) {
        server.ask("observe /10/0/0");
        EXPECT_EQ(server.ask("put /10/0/0 0 4917"), "2.04");
        EXPECT_TRUE(server.next().ends_with("4917"));
        EXPECT_EQ(server.next(), "");

        server.ask("observe /1/0/6");
        server.ask("observe /1/0/7");
        EXPECT_EQ(server.ask("post /1/0 11542 0xc10600 c10200"), "2.04") << "one among several";
        EXPECT_EQ(server.next(), "2.05 #2 0");
        EXPECT_EQ(server.next(), "");
    });
}

TEST(Observations, ASleepingClientUpdatesFirst) {
    run_managed(
        [](Manager& server) {
            server.ask("put /1/0/5?pmax=15");
            server.ask("observe /1/0/5");
            for (const char* notification : {"2.05 #2 0", "2.05 #3 0"}) {
                EXPECT_EQ(server.next(20), "POST /rd/5a");
                EXPECT_EQ(server.next(2), notification);
            }
        },
        {.config = "ACK_TIMEOUT=5;"});
}

TEST(Observations, ADisabledServerGetsTheLastFiveAfterwards) {
    run_managed(
        [](Manager& server) {
            put_value(server, 75);
            server.ask("put /7/0/8?pmax=10");
            server.ask("observe /7/0/8");
            EXPECT_EQ(server.ask("post /1/0/4"), "2.04");
            EXPECT_EQ(server.next(), "DELETE /rd/5a");
            EXPECT_TRUE(server.next(90).starts_with("POST /rd?"));
            for (int number = 4; number <= 8; ++number)
                EXPECT_EQ(server.next(2), "2.05 #" + std::to_string(number) + " 0");
        },
        kWakeful);
}

TEST(Observations, WhatIsHeldGoesWithItsWatcher) {
    run_managed(
        [](Manager& server) {
            put_value(server, 30);
            server.ask("put /7/0/8?pmax=10");
            server.ask("observe /7/0/8");
            server.ask("post /1/0/4");
            server.next();
            sleep_s(25);
            {
                const lwm2m_client::EngineLock lock;
                ASSERT_NE(lwm2m_client::context()->pending_notifications, nullptr);
                const lwm2m_uri instance = lwm2m_client::path_of(7, 0);
                object_delete(lwm2m_client::context(), &instance);
            }
            EXPECT_TRUE(server.next(20).starts_with("POST /rd?"));
            EXPECT_EQ(server.next(), "");
        },
        kWakeful);
}

TEST(Observations, WhatIsHeldIsNotToldBehindACancel) {
    run_managed(
        [](Manager& server) {
            put_value(server, 75);
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            server.ask("post /1/0/4");
            EXPECT_EQ(server.next(), "DELETE /rd/5a");
            for (const char* change : {"set cell 4711", "set cell 4712"}) {
                script(change);
                sleep_s(20);
            }
            EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
            EXPECT_EQ(server.receive(5).payload, "4711");  // it gets no answer
            EXPECT_EQ(server.ask("cancel /4/0/8"), "2.05 4712");
            EXPECT_EQ(server.next(), "2.05 #2 4711");
            EXPECT_EQ(server.next(), "");
        },
        kWakeful);
}

TEST(Observations, OutlastARestartInTheirFile) {
    run_managed(
        [](Manager& server) {
            put_value(server, 7);
            server.ask("put /1/0/5?pmax=300&gt=2.5");
            server.ask("observe /1/0/5 11542");
            std::string record = content(kObservationFile);
            ASSERT_EQ(record.size(), 96u);
            EXPECT_NEAR(ByteReader(record.substr(76)).le32(), lwm2m_gettime(), 1);
            EXPECT_EQ(
                to_hex(record.replace(76, 4, "time")),
                to_hex(from_hex("06000000 00000000 2c010000 00000000 0000000000000440"
                                "0000000000000000 0000000000000000 07000000 0100 0000 0500 0000"
                                "2f312f302f350000 00000000 0700000000000000 06000000 74696d65"
                                "02000000 0000 6500 01 01 162d 00000000")));

            // Behind it: an unknown server's, one whose token is too long, and half a record.
            const std::string sound = content(kObservationFile);
            std::string foreign = sound, damaged = sound;
            foreign[86] = 9;
            damaged[48] = 1, damaged[72] = 9;
            put(kObservationFile, sound + foreign + damaged + sound.substr(0, 50));
            lwm2m_client::raise(LWM2M_RESTART_IND);
            EXPECT_EQ(server.next(), "POST /rd/5a") << "from where it speaks now";
            EXPECT_EQ(server.next(300), "2.05 #2 0xc10507");
            EXPECT_EQ(content(kObservationFile).size(), 96u);
        },
        kWakeful);
}

TEST(Observations, OnAFullFlashTheNextStartRegistersAnewSoThatServersObserveAgain) {
    run_managed(
        [](Manager& server) {
            flash::fill_disk_at(1);
            for (int lives = 0; lives < 2; ++lives) {
                EXPECT_TRUE(server.ask("observe /1/0/5").starts_with("2.05 #"));
                lwm2m_client::raise(LWM2M_RESTART_IND);
                EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
            }
        },
        kWakeful);
}

TEST(Observations, AChangeOnItsWayWhenThePowerGoesIsToldAgain) {
    run_managed(
        [](Manager& server) {
            server.ask("observe /1/0/5");
            put_value(server, 7);
            server.receive(3);
            const std::string on_its_way = content(kObservationFile);
            server.answer(coap::kEmpty);
            sleep_s(10);
            const std::string told = content(kObservationFile);
            for (const auto& [file, again] : {std::pair{told, ""}, {on_its_way, "2.05 #3 7"}}) {
                put(kObservationFile, file);
                restart_client();
                std::string heard = "POST";
                while (heard.starts_with("POST")) heard = server.next(60);
                EXPECT_EQ(heard, again);
            }
        },
        kWakeful);
}

// It would wait for its next period: a sensor's day would be missing.
TEST(Observations, AValueHeldForASilentServerIsToldSoonAfterARestart) {
    run_managed([](Manager& server) {
        EXPECT_EQ(server.ask("put /4/0/8?pmin=3000"), "2.04");
        EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
        sleep_s(100);
        script("set cell 4712");
        EXPECT_EQ(server.receive(3100).path, "/rd/5a") << "the client asks whether it is there";
        restart_client();
        std::string heard = "POST";
        while (heard.starts_with("POST")) heard = server.next(100);
        EXPECT_TRUE(heard.ends_with(" 4712")) << heard;
    });
}

TEST(Observations, ATextThatWaitsForItsPeriodOutlastsARestart) {
    run_managed(
        [](Manager& server) {
            server.ask("put /1/0/6?pmin=60");
            server.ask("observe /1/0/6");
            EXPECT_EQ(server.ask("put /1/0/6 0 0"), "2.04");
            sleep_s(5);
            restart_client();
            std::string heard = "POST";
            while (heard.starts_with("POST")) heard = server.next(100);
            EXPECT_EQ(heard, "2.05 #2 0");
        },
        kWakeful);
}

TEST(Observations, TheFileIsWrittenOnceForEachNotification) {
    run_managed(
        [](Manager& server) {
            server.ask("put /1/0/5?pmax=100");
            server.ask("observe /1/0/5");
            for (int turn = 0; turn < 3; ++turn) {
                efs_unlink(kObservationFile);
                sleep_s(95);
                EXPECT_EQ(content(kObservationFile), "");
                EXPECT_NE(server.next(), "");
                EXPECT_NE(content(kObservationFile), "");
            }
        },
        kWakeful);
}

// ---- Positions

TEST(Positions, AReadIsAcknowledgedAndAnsweredWithANewFix) {
    run_managed([](Manager& server) {
        script("fix 48.137 11.575 520");
        EXPECT_EQ(server.ask("get /6/0/0"), "ack");
        EXPECT_EQ(server.next(), "2.05 48.137");
        EXPECT_EQ(to_hex(server.last.bytes.substr(0, 2)), "5645");
        EXPECT_EQ(server.last.bytes.substr(4, 6), "/6/0/0");
        for (const auto& [command, answer] :
             {std::pair{"get /6/0 0", "4.06"}, {"get /6/0/7", "4.04"}}) {
            EXPECT_EQ(server.ask(command), "ack");
            EXPECT_EQ(server.next(), answer);
        }
    });
}

TEST(Positions, WithoutAFixTheLastOneIsAnswered) {
    run_managed(
        [](Manager& server) {
            script("fix none");
            EXPECT_EQ(server.ask("get /6/0/2"), "ack");
            EXPECT_EQ(server.next(400), "2.05 0");
        },
        kWakeful);
}

// A NAT has forgotten the connection when the answer leaves, so that comes from an unknown port.
TEST(Positions, AnAnswerThatWasLongInComingIsFollowedByAnUpdateBeforeAValue) {
    run_managed(
        [](Manager& server) {
            EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #1"));
            script("fix none");
            EXPECT_EQ(server.ask("get /6/0/0"), "ack");
            EXPECT_EQ(server.next(70), "2.05 0");
            script("set cell 4711");
            EXPECT_EQ(server.next(), "POST /rd/5a");
            EXPECT_EQ(server.next(), "2.05 #2 4711");
        },
        {.config = "ACK_TIMEOUT=30;"});
}

// Else each start would tell an observer of the latitude that the device lies at the equator.
TEST(Positions, TheLastOneOutlastsARestartInItsFile) {
    run_managed(
        [](Manager& server) {
            script("fix 48.137 11.575 520");
            server.ask("observe /6/0/2");
            EXPECT_EQ(server.next(), "2.05 #1 520");
            EXPECT_EQ(to_hex(content(kPositionFile).substr(8)),  // behind the time
                      "a8c64b3789114840"                         // latitude
                      "6666666666262740"                         // longitude
                      "0000000000408040"                         // altitude
                      "0000a040"                                 // accuracy
                      "000000000000000000000000");               // speed, bearing, speed's accuracy
            script("fix none");
            m2m_location_forget();  // as when the module goes off
            restart_client();
            std::string heard = server.next();
            while (heard.starts_with("POST")) heard = server.next();
            EXPECT_EQ(heard, "");
            EXPECT_EQ(server.ask("get /6/0/2"), "ack");
            EXPECT_EQ(server.next(400), "2.05 520");
        },
        kWakeful);
}

TEST(Positions, AnErasedFileCountsAsNone) {
    run_managed(
        [](Manager& server) {
            put(kPositionFile, std::string(48, '\xFF'));
            restart_client();
            script("fix 48.137 11.575 520");
            std::string heard = server.next();
            EXPECT_EQ(server.ask("get /6/0/2"), "ack");
            while (heard.starts_with("POST")) heard = server.next();
            EXPECT_EQ(heard, "2.05 520");
        },
        kWakeful);
}

// The next owner's server may ask where there is no fix.
TEST(Positions, AFactoryResetForgetsTheLastOne) {
    run_managed(
        [](Manager& server) {
            script("fix 48.137 11.575 520");
            server.ask("observe /6/0/2");
            EXPECT_EQ(server.next(), "2.05 #1 520");
            script("fix none");
            lwm2m_client::raise(LWM2M_FACTORY_RESET_IND);
            EXPECT_EQ(server.next(), "DELETE /rd/5a");
            EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
            EXPECT_EQ(server.ask("get /6/0/2"), "ack");
            EXPECT_EQ(server.next(400), "2.05 0");
        },
        kWakeful);
}

TEST(Positions, AFixIsTakenShortlyBeforeAnObservationIsDue) {
    run_managed(
        [](Manager& server) {
            script("fix 48.137 11.575 520");
            server.ask("observe /6/0/0");  // without a period
            EXPECT_EQ(server.next(), "2.05 #1 48.137");
            server.ask("cancel /6/0/0");
            server.ask("put /6/0/2?pmin=30");
            EXPECT_EQ(server.ask("observe /6/0/2"), "ack");
            EXPECT_EQ(server.next(), "2.05 #1 520");
            const double start_s = server.last.at_s;
            script("fix 48.137 11.575 600");
            log().clear();
            sleep_s(22);
            EXPECT_FALSE(has_logged("Calling location single shot"));
            EXPECT_EQ(server.next(), "2.05 #2 600");
            EXPECT_NEAR(server.last.at_s - start_s, 30, 1.5);

            server.ask("cancel /6/0/2");
            server.ask("put /6/0/1?pmax=100");  // a longest period only
            EXPECT_EQ(server.ask("observe /6/0/1"), "ack");
            EXPECT_TRUE(server.next().starts_with("2.05 #1 11.57"));
            script("fix 48.137 12.5 600");
            EXPECT_EQ(server.next(110), "2.05 #2 12.5");
        },
        kWakeful);
}

// A server that has forgotten the first one refuses its notification, and observes anew.
TEST(Observations, ALateResetDoesNotEndTheNextOne) {
    run_managed([](Manager& server) {
        EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05"));
        script("set cell 7");
        EXPECT_TRUE(server.next(30).ends_with(" 7"));
        EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05"));
        server.reset();
        EXPECT_EQ(server.next(), "POST /rd/5a");
        script("set cell 8");
        EXPECT_TRUE(server.next(30).ends_with(" 8"));
    });
}

}  // namespace
