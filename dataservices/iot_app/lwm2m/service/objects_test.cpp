// What servers do to the client's objects while it runs.
#include "dataservices/iot_app/lwm2m/service/testing.h"
#include "dataservices/iot_app/pcx/clients.h"

namespace {

using namespace testing_client;
using testing_service::Application;
using testing_service::run_served;

// ---- The radio pause, /10/0/1

TEST(RadioPause, EndsAlsoWhenTheModemsServiceIsAwayThen) {
    run_served([](Manager& server) {
        EXPECT_EQ(server.ask("put /10/0/1 0 1"), "2.04");
        sleep_s(50);
        script("down nas");
        sleep_s(20);
        script("up nas");
        EXPECT_TRUE(server.next(100).starts_with("POST /rd?"));
        EXPECT_NE(iotapp_pcx_get_service_status(), 0);
    });
}

TEST(RadioPause, EndsAlsoWhileTheClientBeginsAnew) {
    run_served(
        [](Manager& server) {
            EXPECT_EQ(server.ask("put /10/0/1 0 1"), "2.04");
            sleep_s(59);
            lwm2m_client::raise(LWM2M_RESTART_IND);
            EXPECT_TRUE(server.next(100).starts_with("POST /rd?"));
        },
        {.config = "PER_REGSTATUS_FEAT=0;"});
}

// ---- The figures, /7/0

int figure(Manager& server, const char* resource) {
    const std::string answer = server.ask(std::string("get /7/0/") + resource);
    return std::stoi(answer.substr(answer.find(' ')));
}

TEST(Statistics, AreThoseFromTheStartToTheStop) {
    run_served([](Manager& server) {
        const auto move = [&] {
            for (int turn = 0; turn < 60; ++turn) server.ask("get /3/0");
        };
        EXPECT_EQ(server.ask("post /7/0/6"), "2.04");
        move();
        EXPECT_EQ(server.ask("post /7/0/7"), "2.04");
        move();
        const int sent = figure(server, "2");
        EXPECT_GE(sent, 2);
        EXPECT_GE(figure(server, "5"), 30);

        EXPECT_EQ(server.ask("put /7/0/8 0 30"), "2.04");
        EXPECT_EQ(server.ask("post /7/0/6"), "2.04");
        move();
        sleep_s(31);
        move();
        EXPECT_EQ(figure(server, "2"), sent);
    });
}

// ---- /9, /11 and /15

// The server does not ask again.
TEST(Package, StaysObservedWhenItsApplicationHandsItOver) {
    run_served([](Manager& server) {
        std::optional<Application> old(std::in_place);
        EXPECT_EQ(old->create_software(0), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(server.ask("observe /9/0/7").substr(0, 7), "2.05 #1");
        old.reset();
        EXPECT_EQ(server.next(), "POST /rd/5a");
        const Application successor;
        EXPECT_EQ(successor.create_software(0), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(successor.set(lwm2m_client::path_of(9, 0, 7), LWM2M_TYPE_INTEGER, 3), 0);
        EXPECT_EQ(server.next(), "2.05 #2 3");
    });
}

TEST(Package, CanBeOfferedAgainWhenAServerHasDeletedIt) {
    run_served([](Manager& server) {
        const auto is_listed = [&] {
            EXPECT_EQ(server.next(), "POST /rd/5a");
            return server.last.payload.find("</9/0>") != std::string::npos;
        };
        std::optional<Application> one(std::in_place);
        const Application other;
        for (const Application* next : std::vector<const Application*>{&*one, &*one, &other}) {
            EXPECT_EQ(next->create_software(0), 0);
            EXPECT_EQ(next->create_software(0), LWM2M_EXISTS);
            EXPECT_TRUE(is_listed());
            if (next == &other) break;
            EXPECT_EQ(server.ask("delete /9/0"), "2.02");
            EXPECT_FALSE(is_listed());
        }
        one.reset();  // it is the other's now
        EXPECT_EQ(server.ask("get /9/0/7"), "2.05 0");
    });
}

TEST(Capability, StaysWhenAServerHasMadeItInThePlaceOfAnApplications) {
    run_served([](Manager& server) {
        std::optional<Application> one(std::in_place);
        const auto create = [&] {
            return one->create(
                15, 0, {{0, LWM2M_TYPE_STRING}, {1, LWM2M_TYPE_INTEGER}, {4, LWM2M_TYPE_BOOLEAN}});
        };
        EXPECT_EQ(create(), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(server.ask("delete /15/0"), "2.02");
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(server.ask("post /15 11542 0x080009c10050c10102c10400"), "2.01 /15/0");
        EXPECT_EQ(create(), LWM2M_EXISTS);
        one.reset();
        server.next();
        EXPECT_EQ(server.ask("get /15/0/4"), "2.05 0");
    });
}

TEST(Profile, ShowsTheCallThatItStillHas) {
    const std::string rest = R"({"n":"4","v":3},{"n":"24","v":1}]})"
                             "\n";
    run_served(
        [](Manager& one, Manager& two) {
            const std::string address = one.ask("get /11/0/15 11542");
            EXPECT_TRUE(address.starts_with("2.05"));
            two.ask("put /1/1/10 0 11:1");  // from the profile that both use to another
            two.ask("post /1/1/8");
            // There its server, whose address lies in the first call's network, is out of reach.
            EXPECT_TRUE(within(60, [&] {
                return one.ask("get /11/1/15 11542").ends_with(testing_bytes::to_hex("10.0.3.15"));
            }));
            EXPECT_EQ(one.ask("get /11/0/15 11542"), address);
            const std::string sent = one.ask("get /11/0/13");
            for (int turn = 0; turn < 20; ++turn) one.ask("get /1/0/1");
            EXPECT_NE(one.ask("get /11/0/13"), sent);
        },
        {.config = "VERSION=1.1;",
         .server = R"(,{"n":"10","ov":"11:0"})",
         .documents = R"({"bn":"/11/0/","e":[{"n":"0","sv":"a"},{"n":"1","sv":"internet"},)" +
                      rest + R"({"bn":"/11/1/","e":[{"n":"0","sv":"b"},{"n":"1","sv":"other"},)" +
                      rest});
}

TEST(Capability, TellsWhoObservesItThatItWasSwitched) {
    run_served([](Manager& server) {
        const Application one;
        EXPECT_EQ(one.observe(lwm2m_client::path_of(15, 0, 5),
                              [](lwm2m_handle, const lwm2m_data*, int*) {}),
                  0);
        EXPECT_EQ(server.ask("post /15 11542 0x080009c10050c10102c10400"), "2.01 /15/0");
        server.next();
        EXPECT_EQ(server.ask("put /15/0/7 0 1"), "2.04");
        EXPECT_EQ(server.ask("observe /15/0/4"), "2.05 #1 0");
        EXPECT_EQ(server.ask("post /15/0/5"), "2.04");
        EXPECT_EQ(server.next(60), "2.05 #2 1");
    });
}

// ---- A silent modem

TEST(AServersRead, HoldsTheClientForTwoSecondsAtMost) {
    run_served([](Manager& server) {
        script("lose nas 79");
        server.post(std::string("\x40\x01\x12\x34\xB1", 5) + "4\x01" + "0");
        testing_kernel::sleep_ms(700);
        const double begin = now_s();
        { const lwm2m_client::EngineLock lock; }
        EXPECT_LT(now_s() - begin, 2.1);
    });
}

}  // namespace
