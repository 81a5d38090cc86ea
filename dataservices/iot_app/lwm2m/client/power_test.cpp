// The client's votes, with the daemon that counts them.
#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "platform/hw/rtc.h"

namespace {

using namespace testing_client;
using namespace lwm2m_client;

// For the last server that was made.
Factory thrifty(int lifetime = 86400) {
    return {.config = "LIFETIME_DELTA=10;TRANSPORT_GUARD=60;PMIN_DELTA=20;PMAX_DELTA=10;",
            .lifetime = lifetime};
}

constexpr char kVoted[] = "LWM2M voted for PSM successfully";

void start_daemon(const char* steps = "set psm 1") {
    script(steps);
    pm_init();
    testing_psm::start_tasks();
}

// Another client of the daemon, which never votes.
void stay_on() {
    static psm_daemon_status status;
    static std::int32_t id;
    ASSERT_EQ(dxi_PSM_Client_Register(
                  &id, [](psm_daemon_status*) { dxi_PSM_Client_Hc_Ack(id); }, &status),
              0);
}

void run_voting(const std::function<void(Manager&)>& body, int lifetime = 86400,
                const std::string& config = "") {
    testing_client::run([&] {
        start_daemon();
        stay_on();
        Manager server;
        Factory factory = thrifty(lifetime);
        factory.config += config;
        start(factory);
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        body(server);
    });
}

int count_votes() {
    int count = 0;
    for (auto at = log().find(kVoted); at != log().npos; at = log().find(kVoted, at + 1)) ++count;
    return count;
}

lwm2m_psm_context vote_in_force() {
    const EngineLock lock;
    return context()->psm->has_voted ? *context()->psm : lwm2m_psm_context{};
}

TEST(PowerSaving, OneVoteComesAMinuteAfterTheLastTraffic) {
    run_voting([](Manager& server) {
        sleep_s(58);
        EXPECT_EQ(count_votes(), 0);
        sleep_s(200);
        EXPECT_EQ(count_votes(), 1);
        EXPECT_NEAR(vote_in_force().start, 77760 - 60 - 1, 1);
        EXPECT_NEAR(vote_in_force().end, 86340 - 60 - 1, 1);
        EXPECT_TRUE(vote_in_force().needs_modem);

        {
            const EngineLock lock;  // as for an application's request
            EXPECT_EQ(lwm2m_psm_cancel_vote(context()), 0);
        }
        EXPECT_TRUE(within(10, [] { return count_votes() == 2; }));
        {
            const EngineLock lock;
            registration_update(context(), 101, false);
        }
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_FALSE(vote_in_force().has_voted);
    });
}

TEST(PowerSaving, AnObservationNarrowsTheWindowUntilItIsCancelled) {
    run_voting([](Manager& server) {
        server.ask("put /7/0?pmax=1000");
        server.ask("observe /7/0");
        sleep_s(65);
        EXPECT_NEAR(vote_in_force().start, 900 - 60 - 1, 1);
        EXPECT_NEAR(vote_in_force().end, 1000 - 60 - 1, 1);
        EXPECT_EQ(server.next(1000), "POST /rd/5a");
        EXPECT_TRUE(server.next().starts_with("2.05 #1"));
        EXPECT_EQ(count_votes(), 1) << "none while the notification waits";
        server.reset();
        sleep_s(65);
        EXPECT_GT(vote_in_force().start, 77000u);
    });
}

TEST(PowerSaving, AReadThatWaitsForAFixKeepsItAwake) {
    run_voting(
        [](Manager& server) {
            script("fix none");
            EXPECT_EQ(server.ask("get /6/0/0"), "ack");
            sleep_s(50);
            EXPECT_EQ(count_votes(), 0);
            EXPECT_EQ(server.next(20), "2.05 0");
            EXPECT_TRUE(within(20, [] { return count_votes() == 1; }));
        },
        86400, "ACK_TIMEOUT=10;");
}

TEST(PowerSaving, AnObservationThatWasRefusedDoesNotKeepItAwake) {
    run_voting([](Manager& server) {
        EXPECT_EQ(server.ask("put /7/0?pmax=30"), "2.04");
        EXPECT_EQ(server.ask("observe /7/0 11543"), "4.06");
        sleep_s(70);
        EXPECT_EQ(count_votes(), 1);
    });
}

TEST(PowerSaving, EachWatcherHasItsWindow) {
    constexpr struct {
        const char *path, *attributes;
        int waited;
        bool has_changed;
        const char* window;
    } kCases[] = {
        {"/1/0/5", "pmin=60&pmax=300", 1, false, "120-132"},
        {"/1/0/5", "pmin=60&pmax=300", 0, true, "60-60 modem"},
        {"/1/0/5", "pmin=60&pmax=300", 4, false, "270-300 modem"},
        {"/1/0", "pmin=60&pmax=50", 0, false, "none"},
        {"/6/0", "pmax=60", 0, false, "none"},
        {"/6/0", "pmax=200", 0, false, "115-135 modem"},
        {"/6/0/0", "pmin=100&pmax=500", 0, false, "35-55"},
        {"/6/0/0", "pmin=60&pmax=500", 0, false, "none"},
    };
    run_voting([&](Manager& server) {
        for (const auto& one : kCases) {
            EXPECT_EQ(server.ask(std::string("put ") + one.path + "?" + one.attributes), "2.04");
            const EngineLock lock;
            lwm2m_psm_key key{LWM2M_PSM_OBSERVATION, 101};
            uri_from_text(one.path, std::strlen(one.path), &key.path);
            lwm2m_watcher& watcher = *prv_getWatcher(context(), &key.path, find_server(101));
            watcher.is_active = true;
            watcher.pmin_wait_count = one.waited;
            watcher.has_changed = one.has_changed;
            EXPECT_FALSE(window_of(context(), key)->is_valid) << "the server has just spoken";
            lwm2m_client_data.last_activity -= 60;
            const lwm2m_psm_window window = *window_of(context(), key);
            const std::string span =
                std::to_string(window.start) + "-" + std::to_string(window.end);
            EXPECT_EQ(window.is_valid ? span + (window.needs_modem ? " modem" : "") : "none",
                      one.window);
            watcher.is_active = false;
            note_activity();
        }
    });
}

TEST(PowerSaving, ALongLifetimeDoesNotOverflow) {
    run_voting(
        [](Manager&) {
            sleep_s(65);
            EXPECT_NEAR(vote_in_force().start, 450'000'000 - 61, 1);
        },
        500'000'000);
}

TEST(PowerSaving, ABootstrapServerThatIsDoneDoesNotKeepItAwake) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        Manager bootstrap, server;
        Factory factory = thrifty();
        factory.config += "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=200;";
        factory.documents = bootstrap_server(bootstrap.uri(), 1);
        start(factory);
        bootstrap.receive();
        bootstrap.answer(coap::kNotFound);
        sleep_s(10);
        EXPECT_NEAR(vote_in_force().start, 200, 7) << "until the next attempt";
        EXPECT_TRUE(bootstrap.next(200).starts_with("POST /bs"));
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        sleep_s(65);
        EXPECT_GT(vote_in_force().start, 77000u);
    });
}

TEST(PowerSaving, IsVotedForAgainWhenItWasSwitchedOffAndOn) {
    run_voting([](Manager&) {
        EXPECT_TRUE(within(200, [] { return count_votes() == 1; }));
        script("set psm 0");
        sleep_s(100);
        script("set psm 1");
        EXPECT_TRUE(within(200, [] { return count_votes() == 2; }));
    });
}

TEST(PowerSaving, AnObservationThatMayNotBeReadAnyMoreDoesNotKeepItAwake) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        Manager second, first;
        Factory factory = thrifty();
        factory.documents = second_server(second.uri());
        start(factory);
        ASSERT_TRUE(first.next(30).starts_with("POST /rd?"));
        ASSERT_TRUE(second.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(second.ask("put /7/0?pmax=1200"), "2.04");
        EXPECT_TRUE(second.ask("observe /7/0").starts_with("2.05"));
        // 101 keeps /7/0 to itself.
        EXPECT_EQ(first.ask("post /2 11542 0xc10007c10100830241650fc10365"), "2.01 /2/0");
        int voted = 0;
        for (int minute = 0; minute < 60; ++minute, log().clear()) {
            first.next(30), second.next(30);
            voted += minute >= 30 && vote_in_force().has_voted;
        }
        EXPECT_GT(voted, 20);
    });
}

TEST(PowerSaving, AModemWithoutItIsAskedOnce) {
    testing_client::run([] {
        start_daemon("set psm 0");
        Manager server;
        start(thrifty());
        server.next(30);
        sleep_s(200);
        EXPECT_LE(count_votes(), 1);
        EXPECT_TRUE(has_logged(" PSM is not enabled."));
    });
}

TEST(PowerSaving, TheModuleGoesOffAndComesBackWithAnUpdate) {
    const testing_flash::Folder folder;
    Manager server;
    const auto life = [&](const std::function<void()>& body) {
        return folder.start([&] {
            live([&] {
                start_daemon();
                start(thrifty());
                body();
            });
        });
    };
    EXPECT_EQ(life([&] {
                  server.next(30);
                  sleep_s(120);
              }),
              hw::kResetStatus);
    // The modem has woken it after an hour. The rest of the time passes now.
    EXPECT_EQ(folder.start([] { hw::rtc_jump(76'000); }), 0);
    EXPECT_EQ(life([&] { EXPECT_EQ(server.next(30), "POST /rd/5a"); }), 0);
}

}  // namespace
