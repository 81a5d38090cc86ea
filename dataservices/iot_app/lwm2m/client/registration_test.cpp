// The client against a scripted server, on the virtual clock.
#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"

namespace {

using namespace testing_client;
using namespace std::string_literals;
using lwm2m_client::EngineLock;

constexpr char kName[] = "?ep=urn:imei:490154203237518";

void restart() {
    lwm2m_client::raise(LWM2M_RESTART_IND);
    sleep_s(10);
}

void change(std::uint8_t changes, const std::function<void(lwm2m_server&)>& edit) {
    const EngineLock lock;
    lwm2m_server& server = *lwm2m_client::find_server(101);
    edit(server);
    server.changes |= changes;
    lwm2m_client::raise(LWM2M_STEP_IND);
}

// Devices that have begun together come apart by them.
void expect_drawn_pauses(double last_s, double least_s, double most_s,
                         const std::function<double()>& next) {
    double shortest_s = most_s, longest_s = least_s;
    for (int turn = 0; turn < 6; ++turn) {
        const double now = next(), pause_s = now - std::exchange(last_s, now);
        EXPECT_GE(pause_s, least_s);
        EXPECT_LE(pause_s, most_s);
        shortest_s = std::min(shortest_s, pause_s);
        longest_s = std::max(longest_s, pause_s);
    }
    EXPECT_GT(longest_s, shortest_s + 3);
}

TEST(Registration, TheFirstDatagramByteForByte) {
    run([] {
        Scripted server;
        start();
        const Request first = server.serve();
        ASSERT_TRUE(first);
        EXPECT_EQ(first.bytes.substr(0, 2), "\x44\x02");  // its id and token follow
        EXPECT_EQ(first.bytes.substr(8),
                  "\xB2rd\x11\x28\x3D\x0E"
                  "ep=urn:imei:490154203237518"
                  "\x09lwm2m=1.0\x0D\x02sms=15550001111\x04"
                  "b=UQ\x06lt=100"
                  "\xFF" +
                      first.payload);
        EXPECT_TRUE(first.payload.starts_with(R"(</>;rt="oma.lwm2m",</1/0>,</2>,</3/0>,)"));
        EXPECT_EQ(lwm2m_client::engine_state(), STATE_READY);
        EXPECT_EQ(content("/datatx/lwm2m/version_pr"), "\x65\0\0\0\0\0\x80\x3F"s);
    });
}

TEST(Registration, UpdatesComeInTheLastTenthOfTheLifetime) {
    run([] {
        Scripted server;
        start();
        double last_s = server.serve().at_s;
        for (int turn = 0; turn < 2; ++turn) {
            const Request update = server.serve();
            EXPECT_EQ(update.path + update.query + update.payload, "/rd/5a");
            EXPECT_NEAR(update.at_s - std::exchange(last_s, update.at_s), 92.5, 3.5);
        }
    });
}

TEST(Registration, DevicesThatRegisterTogetherUpdateApart) {
    run([] {
        Scripted server;
        start({.config = "ENABLE_PSM=0;", .lifetime = 4000});
        const double first_s = server.serve().at_s;
        expect_drawn_pauses(first_s, 3390, 3610, [&] { return server.serve(4000).at_s; });
    });
}

// One server sets the clock while the other waits for its next registration.
TEST(Registration, ComesAtItsTimeWhateverTheClockDoes) {
    run([] {
        Manager second, first;
        start({.config = "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=60;",
               .documents = second_server(second.uri())});
        ASSERT_TRUE(first.next(30).starts_with("POST /rd?"));
        ASSERT_TRUE(second.receive());
        second.answer(coap::kForbidden);
        const double start_s = now_s();
        for (const char* time : {"1577836800", "1893456000", "1700000000"})
            EXPECT_EQ(first.ask(std::string("put /3/0/13 0 ") + time), "2.04");
        EXPECT_TRUE(second.next(80).starts_with("POST /rd?"));
        EXPECT_NEAR(second.last.at_s - start_s, 60, 2);
        EXPECT_EQ(first.next(60), "POST /rd/5a");
        EXPECT_NEAR(first.last.at_s - start_s, 92.5, 5);
    });
}

// Until then, nothing gets through to the server.
void lose_all(Manager& server, int seconds = 70) {
    const double end_s = now_s() + seconds;
    while (now_s() < end_s) server.receive(1);
}

// Whether one of the messages of an hour tells it.
bool hears_of(Manager& server, const std::string& text) {
    const double end_s = now_s() + 3600;
    while (now_s() < end_s) {
        const std::string message = server.next(600);
        if ((message + server.last.payload).find(text) != std::string::npos) return true;
    }
    return false;
}

TEST(Registration, AServerHearsOfAChangeThatCrossesItsUpdateOrWhoseUpdateIsLost) {
    run_managed([](Manager& server) {
        EXPECT_EQ(server.ask("delete /7/0"), "2.02");
        EXPECT_EQ(server.receive().path, "/rd/5a");  // not answered yet
        EXPECT_EQ(server.ask("post /7 11542 0xc1083c"), "2.01 /7/0");
        EXPECT_TRUE(hears_of(server, "</7/0>"));

        EXPECT_EQ(server.ask("delete /7/0"), "2.02");
        lose_all(server);
        EXPECT_TRUE(hears_of(server, "</7>"));

        EXPECT_EQ(server.ask("put /1/0/1 0 86000"), "2.04");
        lose_all(server);
        restart();
        lose_all(server);
        EXPECT_TRUE(hears_of(server, "lt=86000")) << "also after a restart";
    });
}

TEST(Registration, ChangesInAnOutageDoNotPutTheNextAttemptOff) {
    run_managed([](Manager& server) {
        for (int change = 0; change < 8; ++change) {
            {
                const lwm2m_client::EngineLock lock;
                registration_update(lwm2m_client::context(), 0, true);
            }
            lose_all(server);
        }
        EXPECT_EQ(server.next(60), "POST /rd/5a");
    });
}

TEST(Registration, AListThatWasAcceptedIsNotToldAgainAfterAnOutage) {
    run_managed([](Manager& server) {
        {
            const EngineLock lock;
            registration_update(lwm2m_client::context(), 0, true);
        }
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_NE(server.last.payload, "");
        EXPECT_EQ(server.ask("post /1/0/8"), "2.04");
        lose_all(server);
        EXPECT_EQ(server.next(100), "POST /rd/5a");
        EXPECT_EQ(server.last.payload, "");
    });
}

TEST(Registration, TheLogSaysWhenTheServerIsAskedAgain) {
    run([] {
        Scripted server;
        start({.config = "ENABLE_PSM=0;"});
        Request request = server.receive();
        for (const auto& [code, line] :
             {std::pair{coap::kInternalError, "SSID[101] is asked again in "s},
              {coap::kForbidden, "Next registration cycle will start after "s}}) {
            ASSERT_TRUE(request);
            log().clear();
            server.answer(code);
            const double refused_s = now_s();
            request = server.receive(7200);
            const std::size_t found = log().find(line);
            ASSERT_NE(found, std::string::npos) << line;
            const int pause_s = std::atoi(log().c_str() + found + line.size());
            EXPECT_NEAR(request.at_s - refused_s, pause_s, 3) << line;
        }
    });
}

TEST(Registration, ASilentServerDoesNotHoldUpTheOthers) {
    run([] {
        Manager server;
        start({.config = "ACK_TIMEOUT=3000;", .lifetime = 86400, .documents = kSecureServer});
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(server.ask("observe /7/0/8"), "2.05 #1 0");
        EXPECT_EQ(server.ask("put /7/0/8 0 9"), "2.04");
        EXPECT_EQ(server.next(), "2.05 #2 9");
        EXPECT_TRUE(within(200, [] { return status_of(103) == STATE_REG_RETRYING; }));
        EXPECT_EQ(server.ask("put /1/0/1 0 86000"), "2.04");
        EXPECT_EQ(server.next(), "POST /rd/5a?lt=86000");
    });
}

// By then the client, which has another server, would be asleep.
TEST(Registration, AServerIsServedAlsoWhenItAnswersLate) {
    run([] {
        Manager server, late;
        start({.config = "ACK_TIMEOUT=10;",
               .uri = server.uri(),
               .documents = second_server(late.uri())});
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        for (int lost = 0; lost < 4; ++lost) EXPECT_TRUE(late.receive(60));
        EXPECT_TRUE(late.next(60).starts_with("POST /rd?"));
        EXPECT_EQ(late.ask("get /3/0/0"), "2.05 Brant");
    });
}

TEST(Registration, AConnectionThatFailsAtOnceIsNotRepeatedWithoutAPause) {
    run([] {
        Manager server;
        std::string without_certificate = kSecureServer;
        without_certificate.replace(without_certificate.find(R"("v":0})"), 6, R"("v":2})");
        start({.config = "ACK_TIMEOUT=3000;", .lifetime = 86400, .documents = without_certificate});
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        static int attempts = 0;
        static const auto connect = lwm2m_client::steps.connect_server;
        lwm2m_client::steps.connect_server = [](lwm2m_server* to, lwm2m_context* context) {
            ++attempts;
            return connect(to, context);
        };
        for (const std::uint32_t age_s : {0, 86400}) {
            attempts = 0;
            {
                const EngineLock lock;
                lwm2m_server& other = *lwm2m_client::find_server(103);
                other.status = STATE_REGISTERED;
                other.registration_time = lwm2m_gettime() - age_s;
                lwm2m_client::raise(LWM2M_STEP_IND);
            }
            sleep_s(60);
            EXPECT_NEAR(attempts, 2, 1) << age_s;
        }
        lwm2m_client::steps.connect_server = connect;
        EXPECT_EQ(server.ask("get /1/0/1"), "2.05 86400");
    });
}

TEST(Registration, AListThatIsTooLongNamesObjectsWithoutTheirInstances) {
    run_managed([](Manager& server) {
        {
            const EngineLock lock;
            for (std::uint16_t id = 0; id < 150; ++id)
                acc_ctrl_add_instance(lwm2m_client::find_object(2), id, 3, 0, 101, true, 15);
            registration_update(lwm2m_client::context(), 0, true);
        }
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_NE(server.last.payload.find("</1/0>,</2>,</3/0>,"), std::string::npos)
            << server.last.payload;
    });
}

TEST(Registration, ARefusedUpdateIsNotRepeatedAndAnUnknownLocationRegistersAnew) {
    run([] {
        Scripted server;
        start();
        const double registered_s = server.serve().at_s;
        EXPECT_EQ(server.receive().path, "/rd/5a");
        server.answer(coap::kMethodNotAllowed);
        EXPECT_EQ(status_of(), STATE_REGISTERED);
        const Request again = server.serve();
        EXPECT_EQ(again.path, "/rd");
        EXPECT_NEAR(again.at_s - registered_s, 100, 1.5);

        EXPECT_EQ(server.receive().path, "/rd/5a");
        server.answer(coap::kNotFound);
        EXPECT_EQ(server.serve(6).path, "/rd");
    });
}

TEST(Registration, FallsBackToTheOlderVersionAndThenWaitsACycle) {
    run([] {
        Scripted server;
        start({.config = "VERSION=1.1;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=70;"});
        EXPECT_EQ(server.receive().query, kName + "&lwm2m=1.1&sms=15550001111&b=UN&q=true&lt=100"s);
        server.answer(coap::kPreconditionFailed);
        const Request second = server.receive(3);
        EXPECT_EQ(second.query, kName + "&lwm2m=1.0&sms=15550001111&b=UQ&lt=100"s);
        server.answer(coap::kPreconditionFailed);
        EXPECT_NEAR(server.serve().at_s - second.at_s, 70, 1.5);

        // What the server has accepted holds over the configuration from now on.
        efs_unlink(lwm2m_client::kStatusFile);
        restart();
        EXPECT_EQ(server.serve().query, second.query);
    });
}

TEST(Registration, FallsBackAtOnceAlsoAfterAnAttemptWithoutReply) {
    run([] {
        Scripted server;
        start({.config = "VERSION=1.1;REG_RETRY_TIMEOUT=30;REG_RETRY_MAXTIMEOUT=30;"});
        const Request first = server.receive();
        Request second = server.receive();
        while (second && second.bytes == first.bytes) second = server.receive();
        server.answer(coap::kPreconditionFailed);
        EXPECT_NE(server.receive(3).query.find("&lwm2m=1.0&"), std::string::npos);
    });
}

TEST(Registration, AnyOtherReplyFailsTheServer) {
    run([] {
        Scripted server;
        start({.config = "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=2;"});
        const struct {
            std::uint8_t code;
            coap::Type type;
            bool is_invalid;
        } cases[] = {{coap::kChanged, coap::kAcknowledgement, false},
                     {coap::kForbidden, coap::kNonConfirmable, false},
                     {coap::kEmpty, coap::kReset, false},
                     {0xE7, coap::kAcknowledgement, true},
                     {coap::kCreated, coap::kReset, true}};
        for (const auto& [code, type, is_invalid] : cases) {
            ASSERT_EQ(server.receive().path, "/rd");
            log().clear();
            server.answer(code, "", type);
            EXPECT_EQ(status_of(), STATE_REG_FAILED) << +code;
            EXPECT_EQ(has_logged("recevied invalid packet"), is_invalid) << +code;
        }
    });
}

TEST(Registration, ABusyServerIsAskedAgainSoonAndThenEverLessOften) {
    run([] {
        Scripted server;
        start();  // without a schedule, and with a cycle of a day
        std::vector<double> at_s;
        while (at_s.size() < 5) {
            at_s.push_back(server.receive(500).at_s);
            server.answer(coap::kUnavailable);
        }
        const auto pause_s = [&](int i) { return at_s[i + 1] - at_s[i]; };
        EXPECT_NEAR(pause_s(0), 45, 16.5) << "each device has its own";
        for (int i = 1; i < 4; ++i) EXPECT_NEAR(pause_s(i), 2 * pause_s(i - 1), 4) << i;
        for (const auto may_help : {+[] { script("call drop 0 36"); }, restart}) {
            may_help();
            EXPECT_TRUE(server.receive(60));
            while (server.receive(1)) continue;  // its repetitions
            server.answer(coap::kUnavailable);
            EXPECT_FALSE(server.receive(300)) << "the pauses do not begin anew";
        }
    });
}

TEST(Registration, AScheduleOfEqualPausesGoesOnAfterACallThatHasEnded) {
    run([] {
        Scripted server;
        start({.config = "REG_RETRY_TIMEOUT=100;REG_RETRY_EXPONENT=1;REG_RETRY_MAXTIMEOUT=101;"});
        EXPECT_TRUE(server.receive());
        server.answer(coap::kUnavailable);
        sleep_s(50);
        script("call drop 0 36");
        EXPECT_TRUE(server.receive(45));
        while (server.receive(1)) continue;  // its repetitions
        server.answer(coap::kUnavailable);
        EXPECT_TRUE(server.receive(110));
        server.answer(coap::kUnavailable);
        EXPECT_TRUE(server.receive(110));
    });
}

// As for a device that has a network for less than a minute at a time.
TEST(Registration, AServerThatWasSilentInOneCallIsHeardInTheNext) {
    run([] {
        Scripted server;
        start({.lifetime = 86400});
        const auto next_call = [&] {
            sleep_s(40);
            while (server.receive(0)) continue;
            script("call drop 0 36");
        };
        next_call();
        EXPECT_EQ(server.serve(5).path, "/rd");
        for (int silent = 0; silent < 3; ++silent) next_call();
        EXPECT_EQ(server.serve(5).path, "/rd/5a") << "it still knows the client";
        next_call();
        EXPECT_EQ(server.serve(5).path, "/rd") << "where that now is";
    });
}

TEST(Registration, IsRememberedOverACallWithoutAWayToTheServer) {
    run([] {
        Scripted server;
        script("call only ipv4");
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;", .lifetime = 86400});
        EXPECT_EQ(server.serve(20).path, "/rd");
        const auto next_call = [&](const std::string& family) {
            script("call only " + family);
            script("call drop 0 36");
            return server.receive(20).path;
        };
        EXPECT_EQ(next_call("ipv4"), "/rd") << "where it now is";
        EXPECT_EQ(next_call("ipv6"), "");
        EXPECT_EQ(next_call("ipv4"), "/rd/5a");
    });
}

struct SilentWithAKey : testing::TestWithParam<bool> {};

TEST_P(SilentWithAKey, AServerIsAskedSoonInEachCall) {
    run([] {
        Manager other;
        // With a single retry, whatever counts as a failure is soon the last one.
        Factory factory{.config = "ENABLE_PSM=0;REG_RETRY_TIMEOUT=60;REG_RETRY_MAXTIMEOUT=30;",
                        .lifetime = 86400,
                        .documents = kSecureServer};
        if (!GetParam()) {
            factory.uri = "coaps://10.0.2.2:1";
            factory.security = R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"k"})";
            factory.documents = "";
        }
        start(factory);
        for (int calls = 0; calls < 4; ++calls) {
            for (const double end_s = now_s() + 40; now_s() < end_s;) other.next(1);
            log().clear();
            script("call drop 0 36");
            const auto is_asked = [] { return has_logged("COAP connection to 10.0.2.2 : 1 for"); };
            EXPECT_TRUE(within(5, is_asked)) << calls;
        }
    });
}
INSTANTIATE_TEST_SUITE_P(Registration, SilentWithAKey, testing::Bool());

TEST(Registration, AModuleThatStaysAwakeIsBackWithinTheHour) {
    run([] {
        Scripted server;
        start({.config = "ENABLE_PSM=0;"});
        double last_s = server.receive().at_s;
        change(0, [](lwm2m_server& one) { one.retry_timeout = 3000; });  // after an hour and a half
        for (int turn = 0; turn < 2; ++turn) {
            server.answer(coap::kUnavailable);
            const double now = server.receive(4000).at_s;
            EXPECT_NEAR(now - last_s, 2700, 903);
            last_s = now;
        }
    });
}

TEST(Registration, DevicesWithAShortCycleAskABusyServerApart) {
    run([] {
        Scripted server;
        start({.config = "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=200;"});
        const double first_s = server.receive().at_s;
        change(0, [](lwm2m_server& one) { one.retry_timeout = 100; });
        expect_drawn_pauses(first_s, 97, 203, [&] {
            server.answer(coap::kUnavailable);
            return server.receive().at_s;
        });
    });
}

TEST(Registration, AScheduleNeedsOnlyItsLongestPause) {
    run([] {
        Scripted server;
        start({.config = "REG_RETRY_MAXTIMEOUT=100;"});
        const double first_s = server.receive().at_s;
        server.answer(coap::kUnavailable);
        const double second_s = server.receive().at_s;
        EXPECT_NEAR(second_s - first_s, 45, 16.5);
        server.answer(coap::kUnavailable);
        EXPECT_NEAR(server.receive().at_s - second_s, 2 * (second_s - first_s), 4);
    });
}

TEST(Registration, AFailedConnectionIsTriedByTheScheduleAndInEveryCycle) {
    run([] {
        start({.config = "REG_RETRY_TIMEOUT=10;REG_RETRY_EXPONENT=2;REG_RETRY_MAXTIMEOUT=20;"
                         "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=50;",
               .uri = "coap://[fd00::1:5683"});
        std::vector<double> at_s;
        while (at_s.size() < 5 && within(60, [] { return has_logged("Parsing the URI"); })) {
            at_s.push_back(now_s());
            log().clear();
        }
        ASSERT_EQ(at_s.size(), 5u);
        const int pauses_s[] = {10, 20, 50, 10};
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(at_s[i + 1] - at_s[i], pauses_s[i], 1.5);
    });
}

// One that has moved or restarted cannot be reached over the old connection.
TEST(Registration, AServerThatDoesNotAnswerIsConnectedAnew) {
    run([] {
        Manager server;
        start({.config = "REG_RETRY_TIMEOUT=30;REG_RETRY_MAXTIMEOUT=30;", .lifetime = 86400});
        Request last = server.receive();
        const auto lose = [&](const char* next_path) {
            const std::uint16_t port = server.from_port();
            lose_all(server);
            last = server.receive(130);
            EXPECT_EQ(last.path, next_path);
            EXPECT_NE(server.from_port(), port);
        };
        lose("/rd");
        server.agree(last);
        EXPECT_EQ(server.ask("post /1/0/8"), "2.04");
        last = server.receive();
        lose("/rd/5a");
        lose("/rd/5a");
    });
}

TEST(Registration, WithoutRetriesEveryCycleIsTried) {
    run([] {
        start({.config = "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=20;", .uri = "coap://10.0.2.2"});
        for (int cycle = 0; cycle < 3; ++cycle, log().clear())
            EXPECT_TRUE(within(22, [] { return has_logged("Parsing the URI"); })) << cycle;
    });
}

TEST(Registration, AnUpdateTellsWhatHasChangedAndOutlivesItsSession) {
    run([] {
        Scripted server;
        start();
        const Request first = server.serve();
        change(lwm2m_client::kUpdateNeeded | lwm2m_client::kLifetimeChanged,
               [](lwm2m_server& record) { record.lifetime = 120; });
        EXPECT_EQ(server.receive(1).bytes.substr(8),
                  "\xB2rd\x02"
                  "5a\x46lt=120");
        change(0, [](lwm2m_server& record) { prv_closeServerSession(&record); });
        EXPECT_EQ(server.serve(1).query, "?lt=120");

        change(lwm2m_client::kUpdateNeeded | lwm2m_client::kBindingChanged |
                   lwm2m_client::kUpdateWithObjects,
               [](lwm2m_server& record) { record.binding = 7; });
        EXPECT_EQ(server.serve(1).query, "?b=UQS");
        EXPECT_EQ(server.serve(6).payload, first.payload);
        {
            const EngineLock lock;
            EXPECT_EQ(registration_update(lwm2m_client::context(), 7, true), coap::kNotFound);
            EXPECT_EQ(registration_update(lwm2m_client::context(), 0, true), 0);
        }
        EXPECT_EQ(server.serve(3).payload, first.payload);
    });
}

TEST(Registration, AReplyToAServerThatIsGoneDoesNothing) {
    run([] {
        Scripted server;
        start();
        ASSERT_TRUE(server.receive());
        {
            const EngineLock lock;  // the reply's handler waits for it
            server.answer(coap::kCreated, "\x82rd");
            lwm2m_client::find_server(101)->is_tagged = true;
            prv_refreshServerList(lwm2m_client::context());
        }
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(status_of(), STATE_REG_PENDING);  // the new record's own request is on its way
        EXPECT_EQ(server.serve().path, "/rd");
    });
}

TEST(Registration, ADisabledServerIsLeftAloneForItsTimeEvenOverARestart) {
    run([] {
        Scripted server;
        start({.config = "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=10;"});
        server.serve();
        change(lwm2m_client::kDisableRequested,
               [](lwm2m_server& record) { record.disable_timeout = 60; });
        const Request farewell = server.serve(1);
        EXPECT_EQ(farewell.method, coap::kDelete);
        sleep_s(6);
        restart();
        EXPECT_NEAR(server.receive().at_s - farewell.at_s, 60, 1.5);
        server.answer(coap::kForbidden);
        EXPECT_EQ(server.serve(12).path, "/rd");
    });
}

TEST(Registration, ARestartTellsTheServerWhereTheClientIs) {
    run([] {
        Scripted server;
        start();
        server.serve();
        const std::string stored = content(lwm2m_client::kStatusFile);
        ASSERT_EQ(stored.size(), 164u);
        EXPECT_EQ(stored.substr(0, 132), "\1\0\0\0/rd/5a"s + std::string(122, 0));
        EXPECT_EQ(stored.substr(136),
                  "\x64\0\0\0"s + stored.substr(132, 4) + std::string(16, 0) + "\x65\0\1\1"s);
        lwm2m_client::raise(LWM2M_RESTART_IND);
        const Request first = server.serve(10), next = server.serve();
        EXPECT_EQ(first.path, "/rd/5a");
        EXPECT_EQ(next.path, "/rd/5a");
        EXPECT_NEAR(next.at_s - first.at_s, 92.5, 3.5);
    });
}

// Else it forgets the client, which goes by the new one.
TEST(Registration, ARestartTellsALifetimeThatTheServerMayNotHaveHeard) {
    run_managed([](Manager& server) {
        EXPECT_EQ(server.ask("put /1/0/1 0 500"), "2.04");
        lwm2m_client::raise(LWM2M_RESTART_IND);
        sleep_s(3);
        while (server.receive(0)) continue;  // lost
        EXPECT_EQ(server.next(), "POST /rd/5a?lt=500&b=UQ");
    });
}

TEST(Registration, OlderFirmwareLeavesOneInWhichNobodyKnowsWhoObservesApplications) {
    run_managed([](Manager& server) {
        constexpr char kObjectOfAnApplication[] = "\x65\x00\x09\xE7\x0C\0\0\x04\0\0\x01";
        // It has kept none of them, or those for which it had room.
        for (const std::size_t size : {0, 64 * 24}) {
            put(lwm2m_client::kRegisteredObjectsFile,
                {kObjectOfAnApplication, sizeof kObjectOfAnApplication});
            put(lwm2m_client::kApplicationWatchersFile, std::string(size, 0));
            if (size == 0) efs_unlink(lwm2m_client::kApplicationWatchersFile);
            lwm2m_client::raise(LWM2M_RESTART_IND);
            EXPECT_EQ(server.next().substr(0, 9), "POST /rd?") << size;
        }
        lwm2m_client::raise(LWM2M_RESTART_IND);
        EXPECT_EQ(server.next().substr(0, 11), "POST /rd/5a") << "this one is of this firmware";

        std::string touched = content(lwm2m_client::kStatusFile);
        --touched[132];  // when the server was last heard
        put(lwm2m_client::kStatusFile, touched);
        lwm2m_client::raise(LWM2M_RESTART_IND);
        EXPECT_EQ(server.next().substr(0, 9), "POST /rd?") << "older firmware has run meanwhile";
    });
}

TEST(Registration, AServerThatIsOutOfReachAtARestartGetsAnUpdateLater) {
    run_managed([](Manager& server) {
        auto& connect = lwm2m_client::steps.connect_server;
        const auto usual = std::exchange(connect, [](lwm2m_server*, lwm2m_context*) { return 0; });
        const auto pause_s = [] {
            restart();
            const std::string stored = content(lwm2m_client::kStatusFile);
            EXPECT_EQ(stored.substr(153, 3), "\0\0\0"s);
            return int(stored[152]);
        };
        const int first_s = pause_s();
        EXPECT_NEAR(first_s, 45, 15) << "each device has its own";
        EXPECT_EQ(pause_s(), 2 * first_s);
        connect = usual;
        EXPECT_EQ(server.next(130), "POST /rd/5a?lt=86400&b=UQ");
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_TRUE(server.last.payload.starts_with("</>;")) << "it may have missed any change";
        EXPECT_EQ(content(lwm2m_client::kStatusFile).substr(152, 4), "\0\0\0\0"s);
    });
}

TEST(Registration, ALongLocationWorksUntilTheNextRestart) {
    run([] {
        Scripted server;
        start({.lifetime = 20});
        ASSERT_TRUE(server.receive());
        const std::string segment(200, 'x');
        server.answer(coap::kCreated, "\x8D\xBB" + segment);
        EXPECT_EQ(server.serve().path, "/" + segment);
        restart();
        EXPECT_EQ(server.serve(1).path, "/rd");
    });
}

TEST(Registration, ADamagedStatusFileMeansANewRegistration) {
    run([] {
        Scripted server;
        start();
        server.serve();
        const std::string good = content(lwm2m_client::kStatusFile);
        std::string tainted = good;
        tainted[4 + 158] = 13;
        const std::pair<std::string, const char*> cases[] = {
            {"\1", "Unabled to read count"},
            {tainted, "regstatus cfg file is tainted"},
            {"\xFF\xFF\xFF\x7F" + good.substr(4, 100), "m2m_regstatus is damaged"},
        };
        for (const auto& [file, line] : cases) {
            put(lwm2m_client::kStatusFile, file);
            lwm2m_client::raise(LWM2M_RESTART_IND);
            EXPECT_EQ(server.serve(10).path, "/rd") << line;
            EXPECT_TRUE(has_logged(line)) << line;
            const auto is_whole = [&] {
                return content(lwm2m_client::kStatusFile).size() == good.size();
            };
            EXPECT_TRUE(within(5, is_whole)) << "the next start would register anew, too";
        }
    });
}

TEST(Registration, TheOwnersRightsGoToTheServerWithTheMost) {
    run([] {
        start();
        ASSERT_TRUE(within(5, [] { return status_of() >= 0; }));
        const EngineLock lock;
        lwm2m_object* const access = lwm2m_client::find_object(2);
        acl_instance* const shared = acc_ctrl_add_instance(access, 0, 3, 0, 102, true, 15);
        prv_add_ac_val(shared, 103, 1 | 16);
        prv_add_ac_val(shared, 104, 1 | 2);
        prv_add_ac_val(shared, 105, 4 | 8);
        acc_ctrl_add_instance(access, 1, 1, 0, 102, true, 15);
        acl_instance* const for_creating =
            acc_ctrl_add_instance(access, 4, 11, 65535, 102, true, 16);
        prv_add_ac_val(for_creating, 103, 16);

        update_acl_for_removed_server(lwm2m_client::context(), 102);
        EXPECT_EQ(shared->owner, 104);
        EXPECT_EQ(shared->entries->id, 103);
        EXPECT_EQ(access->find(1), nullptr);
        const lwm2m_object* const accounts = lwm2m_client::find_object(1);
        EXPECT_NE(accounts->instances, nullptr) << "101 has that place now";
        EXPECT_EQ(for_creating->owner, 103);
        acc_ctrl_add_instance(access, 1, 1, 0, 101, true, 15);
        update_acl_for_removed_server(lwm2m_client::context(), 101);
        EXPECT_EQ(accounts->instances, nullptr);

        // The entry 0 stands for all the others, and owns nothing.
        acl_instance* const open = acc_ctrl_add_instance(access, 2, 3, 1, 105, true, 15);
        prv_add_ac_val(open, 0, 3);
        update_acl_for_removed_server(lwm2m_client::context(), 105);
        EXPECT_EQ(open->owner, 101);
    });
}

}  // namespace
