// The client's votes, with the daemon that counts them.
#include <gtest/gtest.h>

#include <random>

#include "core/debugtools/sys_m/sys_m.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/rtc.h"
#include "platform/modem/services/profiles.h"

namespace {

using namespace testing_client;
using namespace lwm2m_client;

// For the last server that was made.
Factory thrifty(int lifetime = 86400) {
    // With these settings the tests expect the update of a lifetime of 86400 at 77760, which is
    // nine tenths of it, and the end of the window at 86340, a guard of 60 before it runs out.
    return {.config = "LIFETIME_DELTA=10;TRANSPORT_GUARD=60;PMIN_DELTA=30;PMAX_DELTA=10;",
            .lifetime = lifetime};
}

// Has to match the client's log word for word. With another wording there the counts would stay at
// zero, and the checks that expect no vote would pass for nothing.
constexpr char kVoted[] = "LWM2M voted for PSM successfully";

// The steps are in place before the daemon comes up, so that it finds the modem's setting from the
// start. Steps without "set psm 1" leave the choice to the caller, as the test with "set psm 0"
// does.
void start_daemon(const char* steps = "set psm 1") {
    script(steps);
    pm_init();
    testing_psm::start_tasks();
}

// Another client of the daemon, which never votes.
void stay_on() {
    // Both are static because the service goes on using them after this function has returned, and
    // because a callback without captures can reach the id in no other way.
    static psm_daemon_status status;
    static std::int32_t id;
    ASSERT_EQ(dxi_PSM_Client_Register(
                  &id, [](psm_daemon_status*) { dxi_PSM_Client_Hc_Ack(id); }, &status),
              0);
}

// Begins the daemon, then the client that never votes, then the client under test. The silent one
// keeps the module on, so the body can look at the votes for as long as it likes.
void run_voting(const std::function<void(Manager&)>& body, int lifetime = 86400,
                const std::string& config = "") {
    testing_client::run([&] {
        start_daemon();
        stay_on();
        Manager server;
        Factory factory = thrifty(lifetime);
        // What a test adds comes behind the common settings and has to win over them:
        // LIFETIME_DELTA=5 after LIFETIME_DELTA=10 is expected to count as 5.
        factory.config += config;
        start(factory);
        // A failed assertion leaves this lambda, so the body runs only for a client that has asked
        // to be registered.
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        body(server);
    });
}

int count_votes() {
    int count = 0;
    // Each search begins one character behind the last hit, else the same line would be found for
    // ever. The count covers the log since it was last cleared.
    for (auto at = log().find(kVoted); at != log().npos; at = log().find(kVoted, at + 1)) ++count;
    return count;
}

// Copies the vote under the lock, so that the caller can look at it without. When no vote holds, a
// fresh context comes back, and the numbers of a vote that was withdrawn cannot satisfy a check.
lwm2m_psm_context vote_in_force() {
    const EngineLock lock;
    return context()->psm->has_voted ? *context()->psm : lwm2m_psm_context{};
}

TEST(PowerSaving, OneVoteComesAMinuteAfterTheLastTraffic) {
    run_voting([](Manager& server) {
        // Two seconds short of the minute of silence that the client waits for before it votes.
        sleep_s(58);
        EXPECT_EQ(count_votes(), 0);
        sleep_s(200);
        EXPECT_EQ(count_votes(), 1);
        // The window counts from the vote, and the vote comes about 60 seconds after the
        // registration. So 60 is taken off the 77760 at which the update is due, and one more for
        // rounding.
        EXPECT_NEAR(vote_in_force().start, 77760 - 60 - 1, 1);
        EXPECT_NEAR(vote_in_force().end, 86340 - 60 - 1, 1);
        EXPECT_TRUE(vote_in_force().needs_modem);

        {
            const EngineLock lock;  // as for an application's request
            // Takes the vote back while the servers are still silent. The client is to vote again
            // by itself within ten seconds, not after another whole minute.
            EXPECT_EQ(lwm2m_psm_cancel_vote(context()), 0);
        }
        EXPECT_TRUE(within(10, [] { return count_votes() == 2; }));
        {
            const EngineLock lock;
            // An update is traffic of the client's own. It has to end the vote, or the module
            // could go off before the answer is there.
            registration_update(context(), 101, false);
        }
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_FALSE(vote_in_force().has_voted);
    });
}

TEST(PowerSaving, ItStaysOnUntilItsNewAddressIsAnswered) {
    run_voting([](Manager& server) {
        sleep_s(100);
        // The outage makes the client register again on its return, with /rd and not with an
        // update of /rd/5a.
        script("net none");
        sleep_s(20);
        script("net home");
        // Taken with receive, which leaves the answer to the test. The client therefore waits, and
        // five seconds later it must not have voted.
        const Request registration = server.receive(30);
        EXPECT_EQ(registration.path, "/rd");
        sleep_s(5);
        EXPECT_FALSE(vote_in_force().has_voted);
        server.agree(registration);
        // Ten seconds more than the minute of silence, which begins anew with the answer.
        sleep_s(70);
        EXPECT_TRUE(vote_in_force().has_voted);
    });
}

TEST(PowerSaving, AnObservationNarrowsTheWindowUntilItIsCancelled) {
    run_voting([](Manager& server) {
        server.ask("put /7/0?pmax=1000");
        server.ask("observe /7/0");
        sleep_s(65);
        // A pmax of 1000 with PMAX_DELTA=10 opens the window at 900 and closes it at 1000. Both
        // lie far before the registration's 77760, so the observation decides.
        EXPECT_NEAR(vote_in_force().start, 900 - 60 - 1, 1);
        EXPECT_NEAR(vote_in_force().end, 1000 - 60 - 1, 1);
        EXPECT_EQ(server.next(1000), "POST /rd/5a");
        // The answer to the observe request was number 1, so the first notification carries number
        // 2. It comes behind an update, as the client has been silent for long.
        EXPECT_TRUE(server.next().starts_with("2.05 #2"));
        EXPECT_EQ(count_votes(), 1) << "none while the notification waits";
        // Refuses the notification, which ends the observation. The window then falls back to that
        // of the registration, 77760 less the minute, which is more than 77000.
        server.reset();
        EXPECT_EQ(server.next(), "POST /rd/5a");
        sleep_s(65);
        EXPECT_GT(vote_in_force().start, 77000u);
    });
}

TEST(PowerSaving, ValuesThatAreDueAlmostTogetherAreToldInOneGo) {
    run_voting([](Manager& server) {
        for (const char* path : {"/7/0", "/1/0"}) {
            server.ask(std::string("put ") + path + "?pmax=1000");
            server.ask(std::string("observe ") + path);
            // Puts the two observations five seconds apart. Each may be told from 900 to 1000
            // seconds on, so when the first is due, the second is already within its window.
            sleep_s(5);
        }
        EXPECT_EQ(server.next(1000), "POST /rd/5a");
        EXPECT_TRUE(server.next().starts_with("2.05 #2"));
        // Ten seconds are enough only if the second value follows the first at once. There is no
        // further update between the two.
        EXPECT_TRUE(server.next(10).starts_with("2.05 #2"));
    });
}

TEST(PowerSaving, AnObservationThatIsNotToldDoesNotKeepItAwake) {
    run_voting([](Manager& server) {
        EXPECT_EQ(server.ask("post /15 11542 0x080009c10050c10102c10400"), "2.01 /15/0");
        // The new instance changes what the client has to offer, so it sends an update, which must
        // be taken before the next answer is looked for.
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(server.ask("put /15/0/4?pmin=10&pmax=100"), "2.04");
        EXPECT_EQ(server.ask("observe /15/0/4"), "2.05 #1 0");
        // Twice the pmax of 100, so the time for a notification has come and gone.
        sleep_s(200);
        // If this observation counted, the window would end within its 100 seconds. A start beyond
        // 70000 shows that the registration alone sets it.
        EXPECT_GT(vote_in_force().start, 70000u);
    });
}

TEST(PowerSaving, AReadThatWaitsForAFixKeepsItAwake) {
    run_voting(
        [](Manager& server) {
            script("fix none");
            // The bare acknowledgement means that the value follows later, in a message of its
            // own. Until then the read is open.
            EXPECT_EQ(server.ask("get /6/0/0"), "ack");
            // ACK_TIMEOUT=10 shortens the silence before a vote to ten seconds, so 50 would be
            // plenty if the open read did not hold the vote back.
            sleep_s(50);
            EXPECT_EQ(count_votes(), 0);
            EXPECT_EQ(server.next(20), "2.05 0");
            EXPECT_EQ(server.ask("get /1/0/1"), "2.05 86400") << "a server may ask on";
            // The read of /1/0/1 has started the silence anew. Ten seconds of it and some slack
            // fit into 20.
            EXPECT_TRUE(within(20, [] { return count_votes() == 1; }));
        },
        86400, "ACK_TIMEOUT=10;");
}

TEST(PowerSaving, AnObservationThatWasRefusedDoesNotKeepItAwake) {
    run_voting([](Manager& server) {
        EXPECT_EQ(server.ask("put /7/0?pmax=30"), "2.04");
        // The format is refused with 4.06, so no observation comes about. The attributes stay
        // behind with a pmax of 30, which must not count by itself.
        EXPECT_EQ(server.ask("observe /7/0 11543"), "4.06");
        sleep_s(70);
        EXPECT_EQ(count_votes(), 1);
    });
}

// Sets up one watcher by hand per row and compares the window that it gets. Nothing sleeps here:
// the state is moved under the lock instead, which makes exact numbers possible.
TEST(PowerSaving, EachWatcherHasItsWindow) {
    // For Location the window lies 65 seconds earlier, to leave time for a position. A pmin of 100
    // gives 100 to 130, and so 35 to 65. With a pmin of 60 the start would lie before zero, and
    // the row expects none.
    constexpr struct {
        // A pmax below the pmin cannot be kept. In the row with 60 and 50, both ends are
        // 4294967295, the largest number of 32 bits, so the watcher asks for no start.
        const char *path, *attributes;
        // How many times pmin has passed without news. With pmin=60, one such wait puts the next
        // look at 120, and PMIN_DELTA=30 lets it slip by 18 to 138. After four waits it would be
        // 300, which is pmax, so the window of pmax counts: 270 to 300.
        int waited;
        // A value that has changed is due as soon as pmin has passed, whatever pmax says. It needs
        // the modem, where a mere look at an unchanged value does not.
        bool has_changed;
        // The window of a look ends where that of pmax begins. With pmin=100, pmax=230 and one
        // wait, 30 percent would allow 200 to 230, but nine tenths of 230 are 207, so it is 200 to
        // 207.
        const char* window;
    } kCases[] = {
        {"/1/0/5", "pmin=60&pmax=300", 1, false, "120-138"},
        {"/1/0/5", "pmin=60&pmax=300", 0, true, "60-72 modem"},
        {"/1/0/5", "pmin=100&pmax=115", 0, true, "100-104 modem"},
        {"/1/0/5", "pmin=60&pmax=300", 4, false, "270-300 modem"},
        {"/1/0/5", "pmin=70&pmax=300", 3, false, "270-300 modem"},
        {"/1/0/5", "pmin=300&pmax=300", 0, false, "300-300 modem"},
        {"/1/0/5", "pmin=100&pmax=230", 1, false, "200-207"},
        {"/1/0/5", "pmin=60&pmax=0", 3, false, "240-258"},
        {"/1/0", "pmin=60&pmax=50", 0, false, "4294967295-4294967295"},
        {"/6/0", "pmax=60", 0, false, "none"},
        {"/6/0", "pmax=200", 0, false, "135-135 modem"},
        {"/6/0/0", "pmin=100&pmax=500", 0, false, "35-65"},
        {"/6/0/0", "pmin=60&pmax=500", 0, false, "none"},
    };
    run_voting([&](Manager& server) {
        for (const auto& one : kCases) {
            EXPECT_EQ(server.ask(std::string("put ") + one.path + "?" + one.attributes), "2.04");
            // Taken after the request, since the client needs the lock itself to answer it. It is
            // given back at the end of each round.
            const EngineLock lock;
            lwm2m_psm_key key{LWM2M_PSM_OBSERVATION, 101};
            uri_from_text(one.path, std::strlen(one.path), &key.path);
            lwm2m_watcher& watcher = *prv_getWatcher(context(), &key.path, find_server(101));
            watcher.is_active = true;
            watcher.pmin_wait_count = one.waited;
            watcher.has_changed = one.has_changed;
            // The attributes were written a moment ago. As long as the server may go on talking,
            // the watcher gives no window at all.
            EXPECT_FALSE(window_of(context(), key)->is_valid) << "the server has just spoken";
            // Makes the last message a minute old, in place of a real sleep.
            lwm2m_client_data.last_message -= 60;
            note_activity();  // a handshake tells nothing: what it was made for is still due
            const lwm2m_psm_window window = *window_of(context(), key);
            const std::string span =
                std::to_string(window.start) + "-" + std::to_string(window.end);
            EXPECT_EQ(window.is_valid ? span + (window.needs_modem ? " modem" : "") : "none",
                      one.window);
            // Both lines undo the round. The next one begins with a watcher at rest and a server
            // that has just spoken, as its first check requires.
            watcher.is_active = false;
            note_message();
        }
    });
}

TEST(PowerSaving, ALongLifetimeDoesNotOverflow) {
    run_voting(
        [](Manager&) {
            sleep_s(65);
            // Nine tenths of 500'000'000 are 450'000'000. Multiplied by 90 or even by 10 first,
            // the lifetime would no longer fit into 32 bits.
            EXPECT_NEAR(vote_in_force().start, 450'000'000 - 61, 1);
        },
        500'000'000);
}

// Takes the start as counted from the registration. The check happens 65 seconds later, and 61 are
// taken off for the minute of silence and the rounding.
void expect_sleep_until(int start, const std::string& config) {
    const auto check = [=](Manager&) {
        sleep_s(65);
        EXPECT_NEAR(vote_in_force().start, start - 61, 1);
    };
    run_voting(check, 86400, config);
}

TEST(PowerSaving, ItDoesNotWakeBeforeTheUpdateGoes) {
    // 40 percent off 86400 would be 51840. The update itself goes at 77760, though, and a module
    // that woke before that would have nothing to send.
    expect_sleep_until(77760, "LIFETIME_DELTA=40;");
}

TEST(PowerSaving, AGuardOfMoreThanTheUpdatesTenthDoesNotWakeItBefore) {
    // The guard puts the end at 76400, which is before the update at 77760. The later of the two
    // is expected, or the module would wake in vain.
    expect_sleep_until(77760, "LIFETIME_DELTA=40;TRANSPORT_GUARD=10000;");
}

TEST(PowerSaving, AGuardOfMoreThanTheDeltaStillLetsItSleep) {
    // Five percent off the lifetime are 82080, but a guard of 5000 asks for 81400. Here the
    // earlier moment holds, and it is still behind nine tenths of the lifetime.
    expect_sleep_until(81400, "LIFETIME_DELTA=5;TRANSPORT_GUARD=5000;");
}

TEST(PowerSaving, ARefusedUpdateLetsItSleepUntilTheNextRegistration) {
    run_voting(
        [](Manager& server) {
            // The lifetime is 1000, so the update comes at about 900. It is taken with receive, as
            // the test wants to refuse it.
            EXPECT_EQ(server.receive(950).path, "/rd/5a");
            server.answer(coap::kForbidden);
            sleep_s(20);
            // The next registration is due when the lifetime ends, 100 seconds after the update.
            // Ten of them have passed in silence before the vote, by ACK_TIMEOUT=10.
            EXPECT_NEAR(vote_in_force().start, 100 - 10, 3);
            EXPECT_EQ(server.serve(100).path, "/rd");
        },
        1000, "ACK_TIMEOUT=10;");
}

TEST(PowerSaving, AServerWhoseApnIsRefusedDoesNotKeepItAwakeAndIsTriedEachCycle) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        // The order matters: the common settings name the server that was made last, so 101 is the
        // one called first, and second has to be put in by hand.
        Manager second, first;
        put(kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nAPN_CLASS=2\n;"
            "APN_NAME=later\nSHORT_SERVER_ID1=102\nAPN_CLASS=3\n;");
        Factory factory = thrifty();
        // One refusal ends the cycle for that server, and the next one begins 2000 seconds later.
        // That number is what the vote should show.
        factory.config += "MAX_NO_RETRIES=1;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=2000;";
        // Changes one digit of the host, so that the two servers lie at different addresses and a
        // data call for one does not serve the other.
        std::string uri = second.uri();
        factory.documents = second_server(uri.replace(uri.find("2.2"), 1, "0"));  // for all calls
        start(factory);
        ASSERT_TRUE(first.next(30).starts_with("POST /rd?"));
        sleep_s(70);
        // Next to 101, whose update is due at 77760, the next cycle of 102 is the nearest event:
        // 2000 less the minute of silence.
        EXPECT_NEAR(vote_in_force().start, 2000 - 61, 5);
        sleep_s(100);
        // Gives the modem a profile with the name that 102 needs. From then on its call goes
        // through, and the next cycle ends in a registration.
        ASSERT_TRUE(modem::set_profile(5, {.pdp_type = kWdsPdpIpv4, .apn = "later"}));
        EXPECT_TRUE(second.next(2000).starts_with("POST /rd?"));
        while (!second.next(5).empty()) continue;  // it connects once more
        // Another refusal, now that the server knows the client.
        ASSERT_TRUE(modem::set_profile(5, {.pdp_type = kWdsPdpIpv4, .apn = "other"}));
        // Ends the call after the profile has been changed. In the other order the client could be
        // connected again before the name is wrong.
        script("call drop 1 36");
        sleep_s(100);
        EXPECT_TRUE(vote_in_force().has_voted);
        ASSERT_TRUE(modem::set_profile(5, {.pdp_type = kWdsPdpIpv4, .apn = "later"}));
        // An update and not a registration: the refusals between have not cost the client its
        // place at the server.
        EXPECT_EQ(second.next(3600), "POST /rd/5a");
    });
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
        // The bootstrap server knows nothing of the client, so this attempt has failed. With the
        // cycle of 200 the client should ask again after that time.
        bootstrap.answer(coap::kNotFound);
        sleep_s(10);
        // There is no registration yet, so the next attempt is all that the client has to wake
        // for. The tolerance covers the seconds between the answer and the vote.
        EXPECT_NEAR(vote_in_force().start, 200, 7) << "until the next attempt";
        EXPECT_TRUE(bootstrap.next(200).starts_with("POST /bs"));
        // Tells the client that the bootstrap is finished. The registration with the other server
        // follows from it.
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        sleep_s(65);
        // The cycle of 200 seconds no longer counts once the bootstrap has succeeded. If it did,
        // the window would open long before 77000.
        EXPECT_GT(vote_in_force().start, 77000u);
    });
}

TEST(PowerSaving, ABootstrapServerThatIsDoneBeforeAnOutageDoesNotKeepItAwake) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        Manager bootstrap, server;
        Factory factory = thrifty();
        factory.documents = bootstrap_server(bootstrap.uri(), 1);
        start(factory);
        ASSERT_TRUE(bootstrap.next(30).starts_with("POST /bs"));
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        // Takes the network away right behind the end of the bootstrap, perhaps before the client
        // could register.
        script("net none");
        // A vote has to come although the registration is still open, because without a network
        // the client cannot get on with it.
        EXPECT_TRUE(within(600, [] { return count_votes() != 0; }));
        script("net home");
        EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        sleep_s(65);
        // After the return, the finished bootstrap must not count again: only the registration's
        // time is left.
        EXPECT_GT(vote_in_force().start, 77000u);
    });
}

void ask_for_bootstrap() {
    // The client asks this hook whether a bootstrap is wanted. It answers by the existence of a
    // file.
    client_hooks.load_rebootstrap_request = [](bool* is_requested) {
        *is_requested = file_exists(kRebootstrapFile);
        return 0;
    };
    put(kRebootstrapFile, "");
    // Comes last, so that the hook and the file are there when the client begins anew and looks at
    // them.
    raise(LWM2M_RESTART_IND);
}

// Else the module would be off before it has asked the bootstrap server, at each start.
TEST(PowerSaving, ItStaysOnUntilItMayAskForAnotherBootstrap) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        Manager bootstrap, server;
        Factory factory = thrifty();
        // The client may wait for up to 20 seconds before it asks the bootstrap server. This is
        // the time in which the test looks for a vote.
        factory.config += "MAX_BOOTSTRAP_WAIT_TIME=20;";
        factory.documents = bootstrap_server(bootstrap.uri(), 1);
        start(factory);
        ASSERT_TRUE(bootstrap.next(60).starts_with("POST /bs"));
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        ASSERT_TRUE(server.next(60).starts_with("POST /rd?"));
        ask_for_bootstrap();
        // Ten seconds lie within the 20 of the wait. A vote at this point would let the module go
        // off with the request still unsent.
        sleep_s(10);
        EXPECT_FALSE(vote_in_force().has_voted);
        EXPECT_TRUE(bootstrap.next(60).starts_with("POST /bs"));
    });
}

TEST(PowerSaving, AServerThatWaitsForABootstrapInVainDoesNotKeepItAwake) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        Manager bootstrap, server;
        Factory factory = thrifty();
        // A server that has failed once is left alone for 1000 seconds. The two sleeps of 600 in
        // this test go beyond that together.
        factory.config += "MAX_NO_RETRIES=1;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=1000;";
        factory.documents = kSecureServer + bootstrap_server(bootstrap.uri(), 1);
        start(factory);
        ASSERT_TRUE(bootstrap.next(30).starts_with("POST /bs"));
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        sleep_s(600);
        ask_for_bootstrap();
        ASSERT_TRUE(bootstrap.next(30).starts_with("POST /bs"));
        // Refuses the second bootstrap, so the server that was waiting for it gets nothing new and
        // has to be content with its cycle.
        bootstrap.answer(coap::kNotFound);
        sleep_s(600);  // the third server's next attempt would have been due
        // The client votes anew behind each attempt to connect the second one.
        EXPECT_TRUE(within(10, [] { return vote_in_force().has_voted; }));
    });
}

TEST(PowerSaving, AServerThatHasLeftDoesNotKeepItAwake) {
    testing_client::run([] {
        Manager server, leaving;
        start_daemon();
        stay_on();
        Factory factory = thrifty();
        factory.config += "VERSION=1.1;";
        // Named by hand, since the server made last is the one that leaves.
        factory.uri = server.uri();
        factory.documents = second_server(leaving.uri());
        start(factory);
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        ASSERT_TRUE(leaving.next(30).starts_with("POST /rd?"));
        // Removes the second server's account from the client. Nothing that was planned for this
        // server may hold the vote back afterwards.
        EXPECT_EQ(leaving.ask("delete /1/1"), "2.02");
        testing_modem::run("call refuse 33");
        // Ends the call that is up, so that the client has to connect again while the new calls
        // are refused.
        script("call drop 0 36");
        // 300 seconds at most, and less when the server hears something, because each turn ends
        // with a message.
        for (int turn = 0; turn < 30; ++turn) server.next(10);
        EXPECT_TRUE(vote_in_force().has_voted);
    });
}

TEST(PowerSaving, AnUpdateBesideARefusedApnDoesNotKeepItAwake) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        const auto apn = [](const std::string& id, const std::string& more) {
            // Writes one section of the carrier's file, closed by a semicolon. The test joins two
            // of them, one for each server.
            return "SHORT_SERVER_ID1=" + id + "\nIP_FAMILY=v4\nBINDINGS=ip\n" + more + "\n;\n";
        };
        put("/datatx/carrier_apn_cfg", apn("101", "APN_CLASS=2\nAPN_NAME=internet") +
                                           apn("102", "APN_CLASS=3\nAPN_NAME=refused"));
        Manager second, server;
        Factory factory = thrifty();
        factory.documents = second_server(second.uri());
        start(factory);
        ASSERT_TRUE(server.next(60).starts_with("POST /rd?"));
        // The refused server takes its attempts first, so the first vote may be long in coming.
        EXPECT_TRUE(within(2400, [] { return vote_in_force().has_voted; }));
        {
            const EngineLock lock;
            // Starts an update with the server that works. The attempts for the refused one are
            // over at that point and must not begin again with it.
            registration_update(context(), 101, false);
        }
        EXPECT_EQ(server.next(), "POST /rd/5a");
        sleep_s(100);
        // 100 seconds cover the minute of silence behind the update.
        EXPECT_TRUE(vote_in_force().has_voted);
    });
}

TEST(PowerSaving, IsVotedForAgainWhenItWasSwitchedOffAndOn) {
    run_voting([](Manager&) {
        EXPECT_TRUE(within(200, [] { return count_votes() == 1; }));
        script("set psm 0");
        // Long enough for the client to see that the modem no longer offers the mode. The old vote
        // is void by then, and a second has to be made.
        sleep_s(100);
        script("set psm 1");
        EXPECT_TRUE(within(200, [] { return count_votes() == 2; }));
    });
}

// Another application wants to run again soon. The daemon asks again with the votes that it has.
TEST(PowerSaving, ItsVoteOutlastsASleepThatIsTooShortForTheModem) {
    run_voting([](Manager&) {
        sleep_s(65);
        ASSERT_TRUE(vote_in_force().has_voted);
        // The modem turns the sleep down. The vote must stay in force, or the client would have to
        // wait for silence again before the daemon's next question.
        script("psm rejected 3");
        sleep_s(60);
        EXPECT_TRUE(vote_in_force().has_voted);
    });
}

TEST(PowerSaving, ItsVoteReplacesAnOlderOneThatStillHolds) {
    run_voting([](Manager&) {
        psm_vote_window older{0, psm_in(1000), psm_in(1000), 1};
        // Votes with the client's own id, but past the client, so that its state knows nothing of
        // it. This older vote counts as the first line in the log.
        dxi_PSM_Client_Enter_Psm_With_Range(lwm2m_client_data.power_saving_id, &older);
        EXPECT_TRUE(within(80, [] { return count_votes() == 2; }));
        sleep_s(60);
        // Still two after another minute: the client has replaced the older vote once and does not
        // repeat itself.
        EXPECT_EQ(count_votes(), 2);
        EXPECT_TRUE(vote_in_force().has_voted);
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
        // 102 observes /7/0 while it still may. With a pmax of 1200 this would call for a start
        // every twenty minutes.
        EXPECT_TRUE(second.ask("observe /7/0").starts_with("2.05"));
        // 101 keeps /7/0 to itself.
        EXPECT_EQ(first.ask("post /2 11542 0xc10007c10100830241650fc10365"), "2.01 /2/0");
        int voted = 0;
        // An hour in steps of a minute. The log is emptied at each step, since nothing here counts
        // its lines.
        for (int minute = 0; minute < 60; ++minute, log().clear()) {
            first.next(30), second.next(30);
            // Looks at the second half hour only, when the first values have fallen due and could
            // not be sent.
            voted += minute >= 30 && vote_in_force().has_voted;
        }
        // More than 20 of the 30 looks must find a vote. Some may fall into the silence behind a
        // message, when there is none.
        EXPECT_GT(voted, 20);
    });
}

TEST(PowerSaving, AModemWithoutItIsNotAsked) {
    testing_client::run([] {
        start_daemon("set psm 0");
        Manager server;
        start(thrifty());
        server.next(30);
        sleep_s(200);
        // No other client is needed here to keep the module on, because nothing is voted for at
        // all.
        EXPECT_EQ(count_votes(), 0);
        EXPECT_TRUE(has_logged(" PSM is not enabled."));
    });
}

// ---- Whole lives of the module

// Another client of the daemon, which works for a while, and then always votes for that long.
void begin_application(std::uint32_t working_s, std::uint32_t sleeping_s = 3600) {
    // Static, because the task goes on after this function has returned, and its function has no
    // captures. The numbers are set before the task is made.
    static std::uint32_t work_s, sleep_time_s;
    work_s = working_s, sleep_time_s = sleeping_s;
    testing_kernel::spawn("application", 150, [] {
        static psm_daemon_status status;
        static std::int32_t id;
        const auto acknowledge = [](psm_daemon_status* news) {
            if (news->status == kPsmHealthCheck) dxi_PSM_Client_Hc_Ack(id);
        };
        ASSERT_EQ(dxi_PSM_Client_Register(&id, acknowledge, &status), 0);
        // Works first, then votes every 20 seconds without an end. A vote that was made too early
        // or has been dropped is thus replaced soon.
        for (sleep_s(work_s);; sleep_s(20)) {
            // Start and end are the same, so this application names one moment and leaves the
            // daemon no choice.
            psm_vote_window window{0, psm_in(sleep_time_s), psm_in(sleep_time_s), 0};
            dxi_PSM_Client_Enter_Psm_With_Range(id, &window);
        }
    });
}

// What `start` answers: `hw::kResetStatus` when the module has gone to sleep before the end.
int live_once(const testing_flash::Folder& folder, const std::string& steps,
              const std::function<void()>& body) {
    // A life runs apart from the test: what it changes in the test's variables is lost, and only
    // the files in the folder pass to the next one. The tests tell its ends apart as kResetStatus
    // for a module that went off, kPoweredOff behind quick_exit(0), and 0 for a body that came to
    // its end.
    return folder.start([&] {
        live([&] {
            start_daemon(("set psm 1\n" + steps).c_str());
            body();
        });
    });
}

void serve_for(Manager& server, int seconds) {
    // The end is fixed beforehand, so messages do not prolong it. The last wait may run over by up
    // to ten seconds.
    for (const double end_s = now_s() + seconds; now_s() < end_s;) server.next(10);
}

void pass_time(const testing_flash::Folder& folder, std::uint32_t seconds) {
    // Moves the clock in a short life of its own, in which no client runs. The next life then
    // finds the later time.
    EXPECT_EQ(folder.start([=] { hw::rtc_jump(seconds); }), 0);
}

// A life without a network.
void rest_once(const testing_flash::Folder& folder) {
    const auto body = [] {
        lwm2m_client_start();
        // A limit and not a wanted wait: the module has to go off before, or the result is not
        // kResetStatus.
        sleep_s(600);
    };
    EXPECT_EQ(live_once(folder, "net none", body), hw::kResetStatus);
}

TEST(PowerSaving, TheModuleGoesOffAndComesBackWithAnUpdate) {
    const testing_flash::Folder folder;
    Manager server;
    const auto first = [&] {
        start(thrifty());
        server.next(30);
        // Twice the minute of silence. As no other client has joined, the vote alone decides, and
        // the module goes off in this time.
        sleep_s(120);
    };
    EXPECT_EQ(live_once(folder, "", first), hw::kResetStatus);
    // The modem has woken it after an hour. The rest of the time passes now.
    pass_time(folder, 76'000);
    const auto second = [&] {
        lwm2m_client_start();
        // The hour and 76'000 seconds make 79'600, which is behind the update's 77'760 and before
        // the end of the lifetime at 86'400. The registration has to be read back from the folder,
        // or this would be a new one.
        EXPECT_EQ(server.next(30), "POST /rd/5a");
    };
    EXPECT_EQ(live_once(folder, "", second), 0);
}

// The refused call's wait does not count as the server's silence.
TEST(PowerSaving, AServerHearsOfTheClientWhereTheNetworkRefusesItsApn) {
    const testing_flash::Folder folder;
    Manager server;
    const auto registers = [&] {
        Factory factory = thrifty();
        factory.config += "VERSION=1.1;APN=internet;";
        factory.server = R"(,{"n":"10","ov":"11:0"})";
        factory.documents = R"({"bn":"/11/0/","e":[{"n":"1","sv":"admin"}]})"
                            "\n";
        start(factory);
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        serve_for(server, 600);
    };
    EXPECT_EQ(live_once(folder, "call refuse 27", registers), hw::kResetStatus);
    pass_time(folder, 76'000);
    const auto updates = [&] {
        lwm2m_client_start();
        // Two things are asked for: the update comes in spite of the refused call, and nothing
        // follows it within ten seconds.
        const bool is_told = server.next(30).starts_with("POST /rd/5a");
        std::quick_exit(is_told && server.next(10).empty() ? 0 : 1);
    };
    EXPECT_EQ(live_once(folder, "call refuse 27", updates), folder.kPoweredOff);
}

TEST(PowerSaving, AServerHearsOfTheClientAfterTheRestartThatItHasOrdered) {
    const testing_flash::Folder folder;
    Manager server;
    const auto restarts = [&] {
        sys_m_init();
        start(thrifty());
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        // Orders the restart. The answer still has to reach the server before the module goes
        // down.
        EXPECT_EQ(server.ask("post /3/0/4"), "2.04");
        // Time for the restart to happen. If the module is still on afterwards, the exit with 1
        // makes the life fail.
        sleep_s(20);
        std::quick_exit(1);
    };
    EXPECT_EQ(live_once(folder, "", restarts), hw::kResetStatus);
    const auto updates = [&] {
        lwm2m_client_start();
        // The question mark matters: this update carries parameters, which a plain one does not.
        if (!server.next(30).starts_with("POST /rd/5a?")) std::quick_exit(1);
        serve_for(server, 600);
    };
    EXPECT_EQ(live_once(folder, "", updates), hw::kResetStatus);
    const auto sleeps_on = [&] {
        lwm2m_client_start();
        // The third life has nothing to tell. An update here would mean that the second one had
        // not noted that the restart was reported.
        if (!server.next(600).empty()) std::quick_exit(1);
    };
    EXPECT_EQ(live_once(folder, "", sleeps_on), hw::kResetStatus);
}

// An update, or the registration that a busy server has refused.
TEST(PowerSaving, WhatARestartMakesDueOutlastsARestWithoutANetwork) {
    // What the first life was answered decides what the later one owes: an update where the
    // registration stood, and another registration where the server was busy.
    constexpr struct {
        coap::Code answer;
        const char* due;
    } kCases[] = {{coap::kCreated, "POST /rd/5a"}, {coap::kUnavailable, "POST /rd?"}};
    for (const auto& one : kCases) {
        const testing_flash::Folder folder;
        Manager server;
        const auto loses_its_power = [&] {
            Factory factory = thrifty();
            // The waits behind a refusal are so long that they cannot run out during the test. If
            // the client asks soon all the same, it is because of the restart.
            factory.config += "REG_RETRY_TIMEOUT=20000;REG_RETRY_MAXTIMEOUT=80000;";
            start(factory);
            if (server.receive(30).path != "/rd") std::quick_exit(1);
            // The answer is split before 5a on purpose. A hexadecimal escape takes every
            // hexadecimal digit that follows, so in one piece the digits of 5a would become part
            // of the escape.
            server.answer(one.answer, one.answer == coap::kCreated ? "\x82rd\x02"
                                                                     "5a"
                                                                   : "");
            std::quick_exit(0);
        };
        EXPECT_EQ(live_once(folder, "", loses_its_power), folder.kPoweredOff);
        rest_once(folder);
        const auto tells = [&] {
            lwm2m_client_start();
            // The life between had no network and could not tell anything. What was due must have
            // outlasted it, so 30 seconds are enough.
            std::quick_exit(server.next(30).starts_with(one.due) ? 0 : 1);
        };
        EXPECT_EQ(live_once(folder, "", tells), folder.kPoweredOff) << one.due;
    }
}

TEST(PowerSaving, AServerThatWasSilentHearsOfTheClientWithinTheHour) {
    const testing_flash::Folder folder;
    Manager server;
    const auto misses_an_update = [&] {
        start(thrifty());
        server.next(30);
        server.ask("put /3/0/13?pmin=70&pmax=70");
        server.ask("observe /3/0/13");
        // Asks the client for an update, which the test then leaves without an answer.
        EXPECT_EQ(server.ask("post /1/0/8"), "2.04");
        const Request update = server.receive();
        // What is to be notified meanwhile waits for the next try too.
        for (;;) {
            const Request got = server.receive();
            // A repeat of the update has the same bytes and may come. Anything else within 90
            // seconds of it means that a notification did not wait, though its pmax of 70 had run
            // out.
            if (got && got.bytes != update.bytes && got.at_s < update.at_s + 90) std::quick_exit(1);
        }
    };
    const auto misses_another = [&] {
        lwm2m_client_start();
        // Has no way out but the module going off, which is the result that is asked for. The
        // server stays silent for a second life.
        for (;;) server.receive();
    };
    const auto hears = [&] {
        lwm2m_client_start();
        // The third life is the first in which the server answers. It must hear the update at
        // once, not when the next one would be due by the lifetime.
        std::quick_exit(server.next(30).starts_with("POST /rd/5a") ? 0 : 1);
    };
    EXPECT_EQ(live_once(folder, "", misses_an_update), hw::kResetStatus);
    EXPECT_EQ(live_once(folder, "", misses_another), hw::kResetStatus);
    EXPECT_EQ(live_once(folder, "", hears), folder.kPoweredOff);
}

TEST(PowerSaving, AServerThatWasSilentOverIpv6IsTriedOverIpv4AfterTheSleep) {
    const testing_flash::Folder folder;
    Scripted server(AF_INET6);
    const auto hears_nobody = [&] {
        Factory factory = thrifty();
        // Lets the client use both families. The server listens over IPv6 alone and does not
        // answer, so the module goes to sleep without a registration.
        factory.config += "IP_FAMILY=v4v6;";
        factory.uri = server.uri();
        start(factory);
        for (;;) server.receive();
    };
    const auto tries_the_other = [] {
        lwm2m_client_start();
        // Only the log shows the change of family, as nobody listens over IPv4.
        const auto is_tried = [] { return has_logged("re-try with IPv4 before giving-up"); };
        std::quick_exit(within(30, is_tried) ? 0 : 1);
    };
    EXPECT_EQ(live_once(folder, "", hears_nobody), hw::kResetStatus);
    EXPECT_EQ(live_once(folder, "", tries_the_other), folder.kPoweredOff);
}

// The parameter is added to the settings. The test runs once without an addition, and once with
// the registration's state not kept.
class BusyServer : public testing::TestWithParam<const char*> {};

TEST_P(BusyServer, IsAskedEverLessOftenAndNotWhenTheModuleWakesForSomebodyElse) {
    const testing_flash::Folder folder;
    Manager second, first;
    // Each life but the last asks once more, also behind an outage. The last is woken long before
    // the next attempt is due.
    constexpr int kLast = 5, kAfterOutage = 3;
    for (int life = 0; life <= kLast; ++life) {
        if (life == kAfterOutage) rest_once(folder);
        const auto body = [&] {
            // The application asks for a day in each life but the fifth, where it asks for 300
            // seconds. So the sixth start comes from the application, long before the client's
            // next attempt.
            begin_application(20, life == kLast - 1 ? 300 : 86'400);
            ASSERT_TRUE(modem::set_profile(5, {.pdp_type = kWdsPdpIpv4, .apn = "second"}));
            // The accounts are written in the first life alone. Later ones must find them, and the
            // growing wait, in the folder.
            if (life == 0) {
                put(kCarrierFile,
                    "APN_NAME=internet\nSHORT_SERVER_ID1=101\nAPN_CLASS=2\n;"
                    "APN_NAME=second\nSHORT_SERVER_ID1=102\nAPN_CLASS=3\n;");
                Factory factory = thrifty();
                factory.config += GetParam();
                factory.uri = first.uri();
                std::string uri = second.uri();
                factory.documents = second_server(uri.replace(uri.find("2.2"), 1, "0"));
                provision(factory);
            }
            lwm2m_client_start();
            // Compares two truths: a request has come, and this is not the last life. Both a
            // request too many and one too few end with 1.
            if (bool(second.receive(30)) != (life < kLast)) std::quick_exit(1);
            if (life < kLast) {
                second.answer(coap::kUnavailable);
                const EngineLock lock;
                // The wait at least doubles with each life: 30, 60, 120, 240 and 480 seconds. The
                // exit with 2 tells this failure from the other.
                if (find_server(102)->retry_timeout < 30u << life) std::quick_exit(2);
            }
            for (;;) {
                first.next(1);
                // Goes on refusing until the module is off. An attempt within the same life gets
                // the same answer.
                if (second.receive(1)) second.answer(coap::kUnavailable);
            }
        };
        EXPECT_EQ(live_once(folder, "", body), hw::kResetStatus) << life;
    }
}
INSTANTIATE_TEST_SUITE_P(PowerSaving, BusyServer, testing::Values("", "PER_REGSTATUS_FEAT=0;"));

// The modem has the module start every hour.
TEST(PowerSaving, AFailedBootstrapIsTriedAgainEverLessOftenOrForTheKey) {
    const testing_flash::Folder folder;
    Manager server, bootstrap;
    const auto expect_request = [&](bool is_expected, bool is_first = false) {
        const auto body = [&] {
            const std::string account = bootstrap_server(bootstrap.uri(), 1);
            // Only the first life writes the settings. After that the count of failures has to
            // come from the folder.
            if (is_first) provision({.uri = server.uri(), .documents = account});
            while (bootstrap.receive(0)) continue;  // what the last life has repeated
            sys_m_init();
            lwm2m_client_start();
            if (bool(bootstrap.receive(30)) != is_expected) std::quick_exit(1);
            sleep_s(600);  // it goes off before
        };
        EXPECT_EQ(live_once(folder, "", body), hw::kResetStatus);
    };
    expect_request(true, true);
    // With the first request above, the bootstrap server is asked in three lives. At the fourth
    // start the wait has outgrown the hour between the starts, so nothing is sent.
    for (const bool is_expected : {true, true, false}) expect_request(is_expected);
    // Takes away the mark of a start by the clock, so the next one looks like a start by the key.
    // The client then asks without regard to the wait.
    std::filesystem::remove(folder.path() + "/woken");  // by the key
    expect_request(true);
}

// Its key is a contact, and nobody but the client has a vote.
TEST(PowerSaving, AStartByTheKeyIsToldWhereEachConnectionBeginsWithAnUpdate) {
    const testing_flash::Folder folder;
    Manager server;
    const auto registers = [&] {
        sys_m_init();
        Factory factory = thrifty();
        factory.config += "REG_UPDATE_ON_RECONNECT=1;";
        start(factory);
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        serve_for(server, 600);
    };
    EXPECT_EQ(live_once(folder, "", registers), hw::kResetStatus);
    const auto start_again = [&] {
        sys_m_init();
        lwm2m_client_start();
        // 30 seconds without a network and 25 more for the connection and the update.
        std::quick_exit(server.next(55).starts_with("POST /rd/5a") ? 0 : 1);
    };
    constexpr char kSlowNetwork[] = "net none\nat 30 net home";
    // By the clock there is nothing to tell yet, and the module is off again before the 55 seconds
    // have passed.
    EXPECT_EQ(live_once(folder, kSlowNetwork, start_again), hw::kResetStatus) << "by the clock";
    std::filesystem::remove(folder.path() + "/woken");
    EXPECT_EQ(live_once(folder, kSlowNetwork, start_again), folder.kPoweredOff);
    // The rests of an outage go on growing.
    const auto waits_in_vain = [] {
        sys_m_init();
        lwm2m_client_start();
        sleep_s(10);
        // Ten seconds after a start, an outage that the client has already noted ends the life
        // with 0. If it has not noted one, the module has 110 seconds to go off, or the life
        // fails.
        if (lwm2m_client_data.away_since != 0) std::quick_exit(0);
        sleep_s(110);
        std::quick_exit(1);
    };
    EXPECT_EQ(live_once(folder, "net none", waits_in_vain), hw::kResetStatus);
    std::filesystem::remove(folder.path() + "/woken");
    EXPECT_EQ(live_once(folder, "net none", waits_in_vain), folder.kPoweredOff);
}

TEST(PowerSaving, ItHasItsTurnBesideAnApplicationThatIsDoneAtOnce) {
    const testing_flash::Folder folder;
    Manager server;
    const auto begin = [&](bool is_first, std::uint32_t working_s = 0) {
        begin_application(working_s);
        Factory factory = thrifty();
        // The client begins five seconds after the start, when an application that works for no
        // time has already voted. Without a vote from the client the module would be gone by then.
        factory.config += "BOOT_UP_SLEEP_TIME=5;";
        if (is_first) provision(factory);
        lwm2m_client_start();
    };
    const auto registers = [&] {
        begin(true);
        EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        serve_for(server, 300);
    };
    // The network is there after 20 seconds. The application has long been done, so the client
    // alone keeps the module on until it has registered.
    EXPECT_EQ(live_once(folder, "net none\nat 20 net home", registers), hw::kResetStatus);
    // Until its next turn it keeps nobody awake, also when it has begun meanwhile.
    for (const std::uint32_t working_s : {0, 20}) {
        const auto sleeps_on = [&] {
            begin(false, working_s);
            // Ten seconds more than the application works. The client may not add more than that
            // to a start that is not its own.
            serve_for(server, working_s + 10);
            std::quick_exit(1);
        };
        EXPECT_EQ(live_once(folder, "", sleeps_on), hw::kResetStatus) << working_s;
    }
    const auto awaits_network_for_a_host = [&] {
        begin(false, 20);
        ASSERT_TRUE(within(20, lwm2m_client::is_ready));
        // With a host present, the client is to wait for the network even at a start that is not
        // its turn. The vote that it may have made is taken back, so that it decides again.
        lwm2m_client::context()->psm->has_host = true;
        lwm2m_psm_cancel_vote(lwm2m_client::context());
        sleep_s(110);
        // Still on after 110 seconds, which is the wanted result here.
        std::quick_exit(0);
    };
    EXPECT_EQ(live_once(folder, "net none", awaits_network_for_a_host), folder.kPoweredOff);
    pass_time(folder, 74'000);
    const auto updates = [&] {
        begin(false);
        std::quick_exit(server.next(60) == "POST /rd/5a" ? 0 : 1);
    };
    EXPECT_EQ(live_once(folder, "net none\nat 20 net home", updates), folder.kPoweredOff);
}

// The modem has the module start every hour, and the application lets it go off again before the
// client has joined.
TEST(PowerSaving, AnApplicationThatIsDoneAtOnceLeavesTheClientItsTurn) {
    const testing_flash::Folder folder;
    Manager server;
    const auto registers = [&] {
        begin_application(0, 1'000'000);
        // The update of a lifetime of 5400 is due at 4860. The modem's hourly starts lie at about
        // 3600 and 7200, one too early and one too late, so the client needs a start of its own.
        Factory factory = thrifty(5400);
        factory.config += "BOOT_UP_SLEEP_TIME=5;";
        start(factory);
        EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        serve_for(server, 300);
    };
    EXPECT_EQ(live_once(folder, "", registers), hw::kResetStatus);
    const auto is_done = [&] {
        begin_application(0, 1'000'000);
        lwm2m_client_start();
        // The application's vote is enough for the module to go off within four seconds, before
        // the five of BOOT_UP_SLEEP_TIME are over.
        sleep_s(4);
        std::quick_exit(1);
    };
    EXPECT_EQ(live_once(folder, "", is_done), hw::kResetStatus);
    const auto updates = [&] {
        lwm2m_client_start();
        // An update, so the start came before the lifetime had ended, although the client had no
        // chance to vote in the life before.
        EXPECT_EQ(server.next(60), "POST /rd/5a");
    };
    EXPECT_EQ(live_once(folder, "", updates), 0);
}

TEST(PowerSaving, ItHasItsTurnAlsoWhereTheModemComesLate) {
    const testing_flash::Folder folder;
    Manager server;
    const auto registers = [&] {
        begin_application(0);
        start(thrifty(3600));
        EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        serve_for(server, 300);
    };
    EXPECT_EQ(live_once(folder, "", registers), hw::kResetStatus);
    const auto updates = [&] {
        begin_application(0);
        lwm2m_client_start();
        std::quick_exit(server.next(60) == "POST /rd/5a" ? 0 : 1);
    };
    // Two of the modem's services are down at the start. The first run brings them back after 15
    // seconds, the second leaves them away.
    const std::string away = "down dms\ndown nas\n";
    EXPECT_EQ(live_once(folder, away + "at 15 up dms\nat 15 up nas", updates), folder.kPoweredOff);
    // Where it does not come at all, the client waits for a start with it.
    const auto waits_in_vain = [] {
        begin_application(0);
        lwm2m_client_start();
        sleep_s(300);
        std::quick_exit(1);
    };
    EXPECT_EQ(live_once(folder, away, waits_in_vain), hw::kResetStatus);
    // The daemon's file has to say that the next start needs the modem. Otherwise the module could
    // come up without it again.
    EXPECT_EQ(testing_host::read_file(folder.path() + "/files/ril/psm/modem_flag")[0], '1');
}

TEST(PowerSaving, ItKeepsNobodyAwakeWithoutANetworkThatItMayUse) {
    constexpr struct {
        // The rows lose the network in different ways: none at all, one that only roams, one that
        // goes after the registration, and one that goes while a call is being set up.
        const char* steps;
        // How long the other client holds the module on. The outage begins within that time, so it
        // is the client that could delay the sleep.
        std::uint32_t application_s;
    } kCases[] = {
        {"net none\nat 20 net roaming", 60},
        {"at 30 net roaming", 60},
        {"net none", 0},
        {"at 30 net none\nat 32 psm out", 240},
        {"late wds 0x20 60000\nat 8 net none\nat 10 psm out", 240},
    };
    for (const auto& one : kCases) {
        const testing_flash::Folder folder;
        Manager server;
        const auto body = [&] {
            begin_application(one.application_s);
            start({.lifetime = 86400});
            // A limit: the longest of the applications is done after 240 seconds, so the client
            // has six minutes left to give up.
            serve_for(server, 600);
        };
        EXPECT_EQ(live_once(folder, one.steps, body), hw::kResetStatus) << one.steps;
    }
}

TEST(PowerSaving, ItWaitsForItsNetworkAlsoWhereItIsToSleepAfterAFewQuietSeconds) {
    const testing_flash::Folder folder;
    Manager server;
    const auto registers = [&] {
        // Five quiet seconds would normally lead to a vote. The network needs 30, so the silence
        // must not count until there is one.
        start({.config = "ACK_TIMEOUT=5;"});
        std::quick_exit(server.next(60).starts_with("POST /rd?") ? 0 : 1);
    };
    EXPECT_EQ(live_once(folder, "net none\nat 30 net home", registers), folder.kPoweredOff);
}

TEST(PowerSaving, ItWaitsLongerForItsNetworkAfterAStartInVain) {
    const testing_flash::Folder folder;
    Manager server;
    const auto registers = [&] {
        start();
        std::quick_exit(server.next(300).starts_with("POST /rd?") ? 0 : 1);
    };
    constexpr char kSlow[] = "net none\nat 90 net home";
    // The same slow network twice. The first start gives up before the 90 seconds are over, and
    // the second, which knows of that, waits longer and registers.
    EXPECT_EQ(live_once(folder, kSlow, registers), hw::kResetStatus);
    EXPECT_EQ(live_once(folder, kSlow, registers), folder.kPoweredOff);
}

TEST(PowerSaving, ItSleepsSoonWhenItsDataCallsAreRefused) {
    // In the second case the client gives up before, and begins anew a day later.
    for (const char* more : {"", "MAX_NO_RETRIES=1;"}) {
        const testing_flash::Folder folder;
        const auto body = [&] {
            start({.config = std::string("APN=refused;") + more});
            // Enough for the minute of silence and a little more. A client that went on trying
            // would still be on and fail the test.
            sleep_s(100);
        };
        EXPECT_EQ(live_once(folder, "", body), hw::kResetStatus) << more;
    }
}

TEST(PowerSaving, ItSleepsWithinMinutesWhenTheNetworkEndsEachDataCallSoon) {
    // Not constexpr because of the strings. A row may leave the last two out, and then it uses the
    // common settings and no further server.
    const struct {
        int call_s;
        // The third row asks for 300 seconds of silence, and its calls last 240. Silence within
        // one call could thus never be long enough, and the client has to count beyond it.
        std::string config = "", others = "";
    } kCases[] = {{2}, {45}, {240, "ACK_TIMEOUT=300;"}, {45, "", kSecureServer}};
    for (const auto& [call_s, config, others] : kCases) {
        const testing_flash::Folder folder;
        Manager server;
        const auto body = [&] {
            start({.config = config, .lifetime = 86400, .documents = others});
            while (now_s() < 900) {
                // Serves in steps of a second, so that the call is ended close to its time also
                // when messages come.
                for (const double end_s = now_s() + call_s; now_s() < end_s;) server.next(1);
                script("call drop 0 36");
            }
        };
        EXPECT_EQ(live_once(folder, "", body), hw::kResetStatus) << call_s << others;
    }
}

// Its handshake fails after two minutes, which none of the calls lasts.
TEST(PowerSaving, ASilentServerDoesNotKeepItAwakeWhereEachDataCallEndsSoon) {
    const std::string key = R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"k"})";
    const std::string bootstrap =
        R"({"bn":"/0/0/","e":[{"n":"0","sv":"coaps://10.0.2.2:1"},{"n":"1","bv":true},)" + key +
        R"(,{"n":"10","v":100},{"n":"11","v":1}]})";
    constexpr struct {
        int call_s;
        bool is_bootstrap;
    } kCases[] = {{45, false}, {110, false}, {45, true}, {110, true}};
    // 45 and 110 seconds are both less than the two minutes of a handshake. No attempt can fail by
    // itself, so the ended calls have to be counted as well.
    for (const auto& [call_s, is_bootstrap] : kCases) {
        const testing_flash::Folder folder;
        const auto body = [&] {
            provision({.uri = "coaps://10.0.2.2:1", .security = key});
            // Adds an account for bootstrap at the same silent address, so that the client waits
            // for that server first.
            if (is_bootstrap) put("/datatx/bootstrap.ini", bootstrap);
            lwm2m_client_start();
            while (now_s() < 1800) {
                sleep_s(call_s);
                script("call drop 0 36");
            }
        };
        EXPECT_EQ(live_once(folder, "", body), hw::kResetStatus) << call_s << is_bootstrap;
    }
}

// One writes nothing, and the other is slower than the calls.
TEST(PowerSaving, AnEndlessBootstrapDoesNotKeepItAwakeWhereEachDataCallEnds) {
    // In the first round nothing is written between the calls, and in the second there is one
    // request for each of them. Neither may count as progress without an end.
    for (const int call_s : {200, 90}) {
        const testing_flash::Folder folder;
        Manager bootstrap;
        const auto body = [&] {
            Factory factory = thrifty();
            factory.documents = bootstrap_server(bootstrap.uri(), 1);
            start(factory);
            while (now_s() < 1800) {
                for (const double end_s = now_s() + call_s; now_s() < end_s;) bootstrap.next(1);
                // Only the calls of 90 seconds get this request, so the bootstrap looks alive but
                // is never finished.
                if (call_s < 100) bootstrap.ask("delete /3");
                script("call drop 0 36");
            }
        };
        EXPECT_EQ(live_once(folder, "", body), hw::kResetStatus) << call_s;
    }
}

// Else the module would sleep for a pause, or for a whole cycle.
TEST(PowerSaving, ItAwaitsTheNextDataCallWhereOneEndsInTheMiddleOfAHandshake) {
    testing_client::run([] {
        start_daemon();
        stay_on();
        start({.uri = "coaps://10.0.2.2:1",
               .security = R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"k"})"});
        for (int calls = 0; calls < 4; ++calls) {
            // In the middle of the handshake, which takes two minutes before it fails.
            sleep_s(65);
            script("late wds 0x20 8000\ncall drop 0 36");
            // The next call is made to be late and is not yet up at this point. The client must go
            // on waiting for it instead of voting.
            sleep_s(7);
            EXPECT_FALSE(vote_in_force().has_voted) << calls;
        }
    });
}

TEST(PowerSaving, AServerMaySpeakAlsoWhereEachDataCallEndsSoon) {
    run_voting([](Manager& server) {
        // Calls of 45 seconds are shorter than the minute of silence, so no vote can come in this
        // loop. Each new call brings another registration.
        while (now_s() < 400) {
            sleep_s(45);
            script("call drop 0 36");
            EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        }
        // Ten seconds still belong to the server, which may want to ask something after the
        // registration.
        sleep_s(10);
        EXPECT_FALSE(vote_in_force().has_voted);
        // 25 seconds after the last registration there has to be a vote. The client no longer
        // waits for a full minute where the calls do not last that long.
        sleep_s(15);
        EXPECT_TRUE(vote_in_force().has_voted);
    });
}

TEST(PowerSaving, DataCallsOfMinutesAreANetworkAlsoWhileTheNextOneIsSlow) {
    const auto loses_calls = [](Manager& server) {
        // Three calls of four minutes and a short one. The long ones show that the network is
        // worth waiting for, so the client must not vote in the gap behind any of them.
        for (const int call_s : {240, 240, 240, 5}) {
            sleep_s(call_s);
            script("late wds 0x20 8000\ncall drop 0 36");
            sleep_s(7);
            EXPECT_FALSE(vote_in_force().has_voted) << call_s;
            EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        }
        sleep_s(20);
        // ACK_TIMEOUT asks for 300 seconds, but after calls that ended before that, 20 are enough.
        // The registration stands, so the start lies far off.
        EXPECT_GT(vote_in_force().start, 70'000);
    };
    run_voting(loses_calls, 86400, "ACK_TIMEOUT=300;");
}

TEST(PowerSaving, ItBeginsAnewBeforeTheModuleSleeps) {
    const testing_flash::Folder folder;
    Manager server;
    const auto body = [&] {
        // The application is done at once and asks for a day. Nothing but the client holds the
        // module on while it starts over.
        begin_application(0, 86'400);
        start(thrifty());
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        // The client leaves the server first and then registers again. Between the two it has no
        // traffic that is due, and this gap must not let the module go off.
        raise(LWM2M_FACTORY_RESET_IND);
        EXPECT_EQ(server.next(30), "DELETE /rd/5a");
        std::quick_exit(server.next(60).starts_with("POST /rd?") ? 0 : 1);
    };
    EXPECT_EQ(live_once(folder, "", body), folder.kPoweredOff);
}

TEST(PowerSaving, AStartWithoutANetworkCostsNoRegistration) {
    const testing_flash::Folder folder;
    Manager server;
    const auto live = [&](const char* steps, const std::function<void()>& body) {
        return live_once(folder, steps, [&] {
            begin_application(0, 86'400);
            body();
        });
    };
    const auto registers = [&] {
        start(thrifty(36'000));
        serve_for(server, 300);
    };
    EXPECT_EQ(live("", registers), hw::kResetStatus);
    // An hour of sleep and these 29'000 seconds make 32'600, a little more than the 32'400 at
    // which the update of this lifetime goes.
    pass_time(folder, 29'000);  // its update is due then
    const auto hears_nobody = [] {
        lwm2m_client_start();
        sleep_s(300);
    };
    // The update is due in this life and cannot be sent. The module has to go off all the same.
    EXPECT_EQ(live("net none", hears_nobody), hw::kResetStatus);
    const auto updates = [&] {
        lwm2m_client_start();
        // It is the update that has to come. A new registration would mean that the client had
        // given the old one up during the start without a network.
        std::quick_exit(server.next(60) == "POST /rd/5a" ? 0 : 1);
    };
    EXPECT_EQ(live("", updates), folder.kPoweredOff);
}

// Though the application sleeps for half a day, and the network wakes nobody.
TEST(PowerSaving, AStartWithoutANetworkIsNotTheLastForHalfADay) {
    const testing_flash::Folder folder;
    // One byte and two numbers of four bytes each, which the writer below fills completely.
    std::uint8_t modem[9];
    ByteWriter out(modem);
    out.u8(1);
    for (const std::uint32_t timer_s : {60, 1'000'000}) out.le32(timer_s);
    std::filesystem::create_directories(folder.path() + "/modem");
    // Written before the first life, so that the modem starts with a timer of 1'000'000 seconds
    // and does not wake the module every hour.
    testing_host::write_file(folder.path() + "/modem/psm",
                             {reinterpret_cast<const char*>(modem), sizeof modem});
    Manager server;
    const auto live = [&](const char* steps, const std::function<void()>& body) {
        return live_once(folder, steps, [&] {
            begin_application(20, 43'200);
            body();
        });
    };
    const auto hears_nobody = [&](const std::function<void()>& begin) {
        const auto body = [&] {
            // Notes when this life began. The next one subtracts it to see how long the module was
            // away.
            put("/begun", std::to_string(lwm2m_gettime()));
            begin();
            sleep_s(300);
        };
        EXPECT_EQ(live("net none", body), hw::kResetStatus);
    };
    const auto expect_soon = [] {
        // Under 20 minutes from start to start, though the application has asked for half a day.
        // Only the client can have brought that about.
        EXPECT_LT(lwm2m_gettime() - std::stoi(content("/begun")), 1200u);
        // The life goes on to end with kResetStatus, which would be taken for a success. The exit
        // with 1 makes the failed check visible to the test.
        if (testing::Test::HasFailure()) std::quick_exit(1);
    };
    hears_nobody([] { start(thrifty()); });
    const auto registers = [&] {
        lwm2m_client_start();
        EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        expect_soon();
        // The server wants a value every hour, so the start after the next outage must not wait
        // for the lifetime's end.
        server.ask("put /7/0?pmax=3600");
        server.ask("observe /7/0");
        serve_for(server, 300);
    };
    EXPECT_EQ(live("", registers), hw::kResetStatus);
    hears_nobody(lwm2m_client_start);  // and the server waits for its hourly value
    const auto notifies = [&] {
        lwm2m_client_start();
        // The update goes first and the overdue value behind it, in the same life.
        EXPECT_EQ(server.next(60), "POST /rd/5a");
        EXPECT_TRUE(server.next().starts_with("2.05 #"));
        expect_soon();
        serve_for(server, 300);
    };
    EXPECT_EQ(live("", notifies), hw::kResetStatus);
}

// The application looks at its sensor, and is done before there is a network.
TEST(PowerSaving, ItHasItsTurnBesideAnApplicationThatStartsEveryTenMinutes) {
    const testing_flash::Folder folder;
    Manager server;
    const auto live = [&](const char* steps, const std::function<void()>& body) {
        return live_once(folder, steps, [&] {
            // Five seconds of work and ten minutes of sleep, so the application's own starts are
            // frequent but much too short for a slow network.
            begin_application(5, 600);
            body();
        });
    };
    const auto hears_nobody = [] {
        start(thrifty());
        sleep_s(300);
    };
    EXPECT_EQ(live("net none", hears_nobody), hw::kResetStatus);
    const auto registers = [&] {
        lwm2m_client_start();
        std::quick_exit(server.next(300).starts_with("POST /rd?") ? 0 : 1);
    };
    constexpr char kSlow[] = "net none\nat 30 net home";
    // The same network twice, ready after 30 seconds. At the first start the client leaves with
    // the application, and at the second it stays on until it has registered.
    EXPECT_EQ(live(kSlow, registers), hw::kResetStatus);
    EXPECT_EQ(live(kSlow, registers), folder.kPoweredOff);
}

TEST(PowerSaving, WithoutANetworkTheOthersChooseTheMomentTheMoreTheLongerThatLasts) {
    testing_client::run([] {
        start_daemon("set psm 1\nnet none");
        stay_on();
        start(thrifty());
        sleep_s(70);
        // Soon after the start of an outage the window opens after 15 minutes and closes after an
        // hour. The others may choose any moment between.
        EXPECT_EQ(vote_in_force().start, 900u);
        EXPECT_EQ(vote_in_force().end, 3600u);
        sleep_s(4 * 3600);
        // Four hours later the client waits an hour at least, and the window is more than two
        // hours wide, which leaves the others more choice.
        EXPECT_EQ(vote_in_force().start, 3600u);
        EXPECT_GT(vote_in_force().end, 3 * 3600u);
    });
}

// Who hears of it once a month does without it for longer, but not who waits for a value.
TEST(PowerSaving, WithoutANetworkItStartsSeldomWhereNobodyExpectsItSoon) {
    const auto loses_network = [](Manager& server) {
        // 2'500'000 seconds are nearly 29 days, so this server hears as seldom as the lifetime of
        // 30 days would have it.
        EXPECT_EQ(server.ask("put /4/0/8?pmin=2500000"), "2.04");
        EXPECT_TRUE(server.ask("observe /4/0/8").starts_with("2.05 #"));
        EXPECT_EQ(server.ask("put /1/0?pmax=2500000"), "2.04");
        EXPECT_TRUE(server.ask("observe /1/0").starts_with("2.05 #"));
        script("net none");
        sleep_s(4 * 3600);
        // After the same four hours it may be more than 4500, where a server with a shorter
        // lifetime would get 3600.
        EXPECT_GT(vote_in_force().start, 4500u);
        script("net home");
        EXPECT_TRUE(server.next(60).starts_with("POST /rd"));
        // Now a value may be due after 20'000 seconds. That is enough to bring the start back to
        // an hour, with the lifetime unchanged.
        EXPECT_EQ(server.ask("put /4/0/8?pmin=20000"), "2.04");
        script("net none");
        sleep_s(4 * 3600);
        EXPECT_EQ(vote_in_force().start, 3600u);
    };
    run_voting(loses_network, 30 * 86'400);
}

TEST(PowerSaving, WithoutANetworkItStartsEachHourWhereItDoesNotKeepWhoObserves) {
    testing_client::run([] {
        start_daemon("set psm 1\nnet none");
        stay_on();
        Factory factory = thrifty(30 * 86'400);
        // With the registration's state not kept, the observers do not outlast a restart. The
        // client cannot know that nobody waits, so the long lifetime does not lengthen the pause.
        factory.config += "PER_REGSTATUS_FEAT=0;";
        start(factory);
        sleep_s(4 * 3600);
        EXPECT_EQ(vote_in_force().start, 3600u);
    });
}

// It is done before there is a network, and a start of the client's own beside each of its starts
// would cost twice as much.
TEST(PowerSaving, WithoutANetworkItWaitsForOneAtEachStartOfAnHourlyApplication) {
    const testing_flash::Folder folder;
    Manager server;
    const auto live = [&](const char* steps, const std::function<void()>& begin) {
        return live_once(folder, steps, [&] {
            begin_application(0);
            begin();
            // A life in which the server hears something ends with 0. The others have to end with
            // the module going off within 300 seconds.
            if (!server.next(300).empty()) std::quick_exit(0);
        });
    };
    EXPECT_EQ(live("net none", [] { start(thrifty()); }), hw::kResetStatus);
    // Two more starts in vain. The client has to wait for the network at each of them and still
    // give up in time.
    for (int hour = 1; hour < 3; ++hour)
        EXPECT_EQ(live("net none", lwm2m_client_start), hw::kResetStatus) << hour;
    // At the fourth start the network needs a minute. The client must still be patient enough
    // after three failures.
    EXPECT_EQ(live("net none\nat 60 net home", lwm2m_client_start), folder.kPoweredOff);
}

// Its starts between two turns of the client leave the choice of the moment to it, too.
TEST(PowerSaving, WithoutANetworkItHasNoStartsOfItsOwnBesideAHalfHourlyApplication) {
    const testing_flash::Folder folder;
    for (int start_number = 0; start_number < 6; ++start_number) {
        const auto body = [=] {
            begin_application(0, 1800);
            // Taken before anything else, and written down later, so that the next life measures
            // from start to start and not from the middle of this one.
            const std::uint32_t now = lwm2m_gettime();
            if (start_number == 0) {
                start(thrifty());
            } else {
                // The application sleeps for 1800 seconds. A start of the client's own between two
                // of its starts would show as a shorter distance.
                EXPECT_GT(now - std::stoi(content("/begun")), 1700u) << start_number;
                if (testing::Test::HasFailure()) std::quick_exit(1);
                lwm2m_client_start();
            }
            put("/begun", std::to_string(now));
            sleep_s(300);
        };
        // Stops at the first failure, since each life builds on the time that the last one has
        // written.
        ASSERT_EQ(live_once(folder, "net none", body), hw::kResetStatus);
    }
}

TEST(PowerSaving, AStartALittleBeforeAnUpdateWaitsForTheNetwork) {
    const testing_flash::Folder folder;
    Manager server;
    const auto registers = [&] {
        begin_application(0, 86'400);
        start(thrifty(3600));
        serve_for(server, 300);
    };
    std::filesystem::create_directories(folder.path() + "/files/ril/psm");
    // The daemon reads its settings from here, so the file has to be there before the first life.
    testing_psm::put(folder, "server_config", "BOOTUP_DELAY=45\n");
    EXPECT_EQ(live_once(folder, "", registers), hw::kResetStatus);
    const auto updates = [&] {
        begin_application(0, 86'400);
        lwm2m_client_start();
        std::quick_exit(server.next(120) == "POST /rd/5a" ? 0 : 1);
    };
    // The network comes after 40 seconds, within the boot delay of 45 that was set above. The
    // update may still be due a little later, and the module must not go off until it was sent.
    EXPECT_EQ(live_once(folder, "net none\nat 40 net home", updates), folder.kPoweredOff);
}

TEST(PowerSaving, AnObservationKeepsItAwakeOnlyWhileThereIsSomethingToTell) {
    struct Case {
        // Sent by the server one after the other in the first life, before 900 seconds of serving.
        std::vector<std::string> commands;
        // The modem's hour comes on top of each pause. For pmax=86400, an hour and 75'000 seconds
        // make 78'600, behind the 77'760 at which its window opens.
        std::vector<std::uint32_t>
            pauses;  // between the lives, in which the signal changes a little
    };
    const Case kCases[] = {
        {{"put /1/0?pmax=86400", "observe /1/0"}, {75'000}},
        {{"put /4/0/8?pmin=60&pmax=86400", "observe /4/0/8"}, {0, 16'000}},
        {{"put /4/0/2?pmin=600&pmax=86400&st=10", "observe /4/0/2"}, {0, 600}},
        {{"put /1/0/6 0 0", "put /1/0?pmax=3000", "observe /1/0", "post /1/0/4"}, {0}},
    };
    for (const Case& one : kCases) {
        const testing_flash::Folder folder;
        Manager server;
        const auto first = [&] {
            // A lifetime of a week, whose update is due after more than six days. What happens in
            // the later lives comes from the observation alone.
            start({.lifetime = 604800});
            server.next(30);
            for (const std::string& command : one.commands) server.ask(command);
            serve_for(server, 900);
        };
        EXPECT_EQ(live_once(folder, "", first), hw::kResetStatus) << one.commands[0];
        for (const std::uint32_t pause_s : one.pauses) {
            if (pause_s != 0) pass_time(folder, pause_s);
            const auto next = [&] {
                lwm2m_client_start();
                serve_for(server, 900);
            };
            // The signal was at -65, so it changes by one. With st=10 this is too little to tell,
            // and the module has to sleep again without sending it.
            EXPECT_EQ(live_once(folder, "set rssi -66", next), hw::kResetStatus) << one.commands[0];
        }
    }
}

// ---- A while in any weather: LWM2M_SEED and LWM2M_HOURS in the environment draw another one.

// What happens around the module, by the seconds since its first start. It ends with three calm
// hours.
class Weather {
  public:
    // The length must be more than three hours, as the subtraction has no sign and would wrap.
    // Five hours are 18'000 seconds, with calm from 7200 on.
    Weather(std::uint32_t seed, std::uint32_t length_s) : calm_from_s(length_s - 3 * 3600) {
        // The same seed draws the same weather in the same build. With another standard library
        // the distribution may choose other numbers.
        std::mt19937 random(seed);
        const auto draw = [&](int least, int most) {
            return std::uniform_int_distribution(least, most)(random);
        };
        for (std::uint32_t now_s = draw(20, 4000); now_s < calm_from_s;) {
            // One disturbance in three is roaming, which may last for hours. The others take the
            // network away for up to 50 minutes.
            const bool roams = draw(0, 2) == 0;
            changes_.push_back({now_s, kNet, roams ? "net roaming" : "net none"});
            for (int turn = draw(0, 2); turn > 0; --turn) change_value(now_s + draw(1, 60), draw);
            now_s += roams ? draw(60, 20'000) : draw(5, 3000);
            changes_.push_back({now_s, kNet, "net home"});
            for (int turn = draw(0, 3); turn > 0; --turn) change_value(now_s + draw(1, 9000), draw);
            now_s += draw(60, 15'000);
        }
        // Values stop changing when the calm begins, so that the last one can be told. Changes of
        // the network are kept, or the one that ends an outage could be lost.
        std::erase_if(changes_, [&](const Change& one) {
            return one.kind != kNet && one.at_s > calm_from_s;
        });
        // Values are drawn ahead and may lie behind the next disturbance, so the list is out of
        // order until here. Stable, so that changes of the same second keep theirs.
        std::ranges::stable_sort(changes_, {}, &Change::at_s);
    }

    // For a life that begins then: how it is, and what comes within an hour.
    std::string steps(std::uint32_t now_s) const {
        std::string latest[kKinds] = {"net home", "set cell 1", "set rssi -65"}, coming;
        for (const Change& one : changes_) {
            // The list is sorted, so the last entry that fits is the one that holds. A change at
            // this very second counts as past.
            if (one.at_s <= now_s) latest[one.kind] = one.step;
            // Later changes become steps relative to the start: one at 5000, for a life that
            // begins at 4000, is written as at 1000. An hour is enough, since a life serves for
            // 3000 seconds at most.
            if (one.at_s > now_s && one.at_s < now_s + 3600)
                coming += "at " + std::to_string(one.at_s - now_s) + " " + one.step + "\n";
        }
        return latest[kNet] + "\n" + latest[kCell] + "\n" + latest[kSignal] + "\n" + coming;
    }

    int value(int kind, std::uint32_t now_s) const {
        // The same first values as in the steps above. The two have to agree, or the end would be
        // compared with a cell or signal that the modem never had.
        int latest = kind == kCell ? 1 : -65;
        for (const Change& one : changes_) {
            if (one.kind == kind && one.at_s <= now_s)
                latest = std::stoi(one.step.substr(one.step.rfind(' ')));
        }
        return latest;
    }

    // The order is also that of the first steps in the array above, and the last name is its size.
    enum Kind { kNet, kCell, kSignal, kKinds };
    const std::uint32_t calm_from_s;

  private:
    struct Change {
        std::uint32_t at_s;
        Kind kind;
        std::string step;
    };

    void change_value(std::uint32_t at_s, const auto& draw) {
        // A cell is drawn from 2 on, so it differs from the first one, and a signal lies between
        // -50 and -90.
        const bool is_cell = draw(0, 1) == 0;
        changes_.push_back({at_s, is_cell ? kCell : kSignal,
                            is_cell ? "set cell " + std::to_string(draw(2, 99))
                                    : "set rssi -" + std::to_string(draw(50, 90))});
    }

    std::vector<Change> changes_;
};

TEST(PowerSaving, InAnyWeatherTheServersAreToldAndTheModuleSleeps) {
    // Plain numbers only, as the struct is written to the file and read back byte by byte.
    struct {  // as the last life has left it in a file
        std::uint32_t begun, woke_s, now_s;
        // What the servers believe: the cell first, then the signal.
        int told[2];
    } story{};
    const std::uint32_t length_s = 3600 * from_environment("LWM2M_HOURS", 5);
    const Weather weather(from_environment("LWM2M_SEED", 1), length_s);
    const testing_flash::Folder folder;
    const std::string file = folder.path() + "/story";
    Manager second, first;

    const auto note = [&](const Manager& server) {
        const std::string& bytes = server.last.bytes;
        // The low four bits of a message's first byte are the length of its token, and the token
        // follows the header of four bytes. The observations here carry their path as the token,
        // which tells the values apart.
        const std::string token = bytes.substr(4, bytes[0] & 15), value = server.last.payload;
        // Updates and registrations are requests too, and have no value to note.
        if (coap::is_request(server.last.method)) return;
        if (token == "/4/0/8") story.told[0] = std::stoi(value);
        if (token == "/4/0/2") story.told[1] = std::stoi(value);
    };
    const auto serve = [&](std::uint32_t seconds) {
        const std::uint32_t end = lwm2m_gettime() + seconds;
        while (lwm2m_gettime() < end) {
            story.now_s = lwm2m_gettime() - story.begun;
            for (Manager* server : {&first, &second}) {
                if (!server->next(1).empty()) note(*server);
            }
            // Written at each turn, because the module may go off at any moment and the life then
            // has no chance to save anything.
            testing_host::write_file(file, {reinterpret_cast<const char*>(&story), sizeof story});
        }
    };
    const auto observe = [&] {
        Factory factory = thrifty();
        factory.documents = second_server(second.uri());
        start(factory);
        serve(30);
        for (const char* command : {"put /4/0/8?pmin=3000", "observe /4/0/8"}) first.ask(command);
        for (const char* command :
             {"put /4/0/2?pmin=3000&st=6", "observe /4/0/2", "put /7/0?pmax=20000", "observe /7/0"})
            second.ask(command);
        // The answers to the two requests do not pass through the note above, so the first values
        // are set by hand.
        story.told[0] = 1, story.told[1] = -65;
    };

    std::uint32_t awake_s = 0, lives = 0;
    // A failure ends the loop. Otherwise a life that leaves no newer time in the file could repeat
    // without an end.
    while (story.now_s < length_s && !HasFailure()) {
        const auto body = [&] {
            // Only the first life sets it. The later ones have it from the file, so all times
            // count from the same start.
            if (story.begun == 0) story.begun = lwm2m_gettime();
            story.woke_s = story.now_s = lwm2m_gettime() - story.begun;
            script(weather.steps(story.woke_s));
            // The application works for 0, 30 or 60 seconds in turn, so the client is sometimes
            // alone from the start and sometimes in company.
            begin_application(lives % 3 * 30, 6 * 3600);
            lives == 0 ? observe() : void(lwm2m_client_start());
            // The longest that a life may last. A module still on after 50 minutes fails the test.
            serve(3000);
        };
        EXPECT_EQ(live_once(folder, "", body), hw::kResetStatus) << "awake at " << story.now_s;
        // The life had its own copy of the story. Only the file brings the changes back to the
        // test.
        testing_host::read_file(file).copy(reinterpret_cast<char*>(&story), sizeof story);
        awake_s += story.now_s - story.woke_s;
        ++lives;
        std::fprintf(stderr, "awake from %u to %u s, told %d %d\n", story.woke_s, story.now_s,
                     story.told[0], story.told[1]);
    }
    EXPECT_EQ(story.told[0], weather.value(Weather::kCell, length_s));
    // The observation has a step of 6, so a smaller difference may remain untold for good.
    EXPECT_LT(std::abs(story.told[1] - weather.value(Weather::kSignal, length_s)), 6);
    // A twentieth of five hours is 900 seconds, for all the lives together.
    EXPECT_LT(awake_s, length_s / 20);
}

}  // namespace
