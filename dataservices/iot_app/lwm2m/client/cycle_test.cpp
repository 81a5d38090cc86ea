// The client's start, its data calls and its ends, on the virtual clock.
#include <gtest/gtest.h>

#include <set>

#include "core/kernel/dxi/module_access.h"
#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "platform/modem/services/profiles.h"

namespace {

using namespace testing_client;
using lwm2m_client::raise;

// Installs the hook on each call and hands out one vector for the whole process, so a test calls
// it before start() to catch the first event as well. The vector is allocated and not deleted,
// hence no destructor runs at exit while a client thread might still report. The hook answers 0
// for every message.
std::vector<int>& events() {
    static auto& told = *new std::vector<int>;
    lwm2m_client::hooks.send_to_applications = [](lwm2m_info* message) {
        told.push_back(message->event);
        return 0;
    };
    return told;
}

// One such line in the log stands for one refused attempt. Both versions of refuse_calls count by
// it.
constexpr char kRefused[] = "iot_dss : NO_NET event";

// Until the next cycle, which begins an hour later at the earliest.
bool has_shut_down() { return has_logged("LWM2M Shutdown complete"); }

// The modem refuses each attempt until `is_over`. When they were made. The families of a dual call
// are a tenth of a second apart.
std::vector<double> refuse_calls(const std::function<bool()>& is_over) {
    std::vector<double> at_s;
    // The first refusal must be armed before the client dials. Afterwards the loop arms the next
    // one as soon as it has seen the last one used.
    testing_modem::run("call refuse 33");
    // Gives up after 20,000 turns of 10 ms, thus 200 s of virtual time; the expectation below then
    // fails.
    for (int turn = 0; turn < 20'000 && !is_over(); ++turn) {
        testing_kernel::sleep_ms(10);
        const std::size_t line = log().find(kRefused);
        if (line == std::string::npos) continue;
        // Cuts the log just behind the first letter of the match, so this refusal is not found
        // twice while the lines after it remain for is_over(). A text that is_over() seeks must
        // therefore come after the last refusal.
        log().erase(0, line + 1);
        at_s.push_back(now_s());
        // This also happens after the final refusal, so one may still be armed when the function
        // returns, and the next call can meet it.
        testing_modem::run("call refuse 33");
    }
    EXPECT_TRUE(is_over());
    return at_s;
}

// Lets exactly this many attempts fail and arms nothing beyond them, so the attempt that follows
// goes through. Each refusal has 2000 turns of 10 ms, or 20 s, to appear, which has to cover the
// client's own pause between two attempts.
void refuse_calls(int count) {
    while (count-- > 0) {
        // Otherwise the line of the refusal before would end the wait at once. The caller finds in
        // the log just what was written since the last round began.
        log().clear();
        testing_modem::run("call refuse 33");
        for (int turn = 0; turn < 2000 && !has_logged(kRefused); ++turn)
            testing_kernel::sleep_ms(10);
        EXPECT_TRUE(has_logged(kRefused));
    }
}

TEST(Client, WithoutItsEnableFileNothingRemains) {
    run([] {
        const std::uint32_t threads = kernel::thread_count();
        lwm2m_client_start();
        sleep_s(1);
        // Threads that have ended are reaped first, so that they do not spoil the comparison with
        // the count taken before the start.
        kron_thread_reap();
        EXPECT_TRUE(has_logged("lwm2m client is not enabled through config file"));
        EXPECT_EQ(kernel::thread_count(), threads);
        EXPECT_FALSE(lwm2m_client::file_exists("/datatx/lwm2m"));
    });
}

TEST(Client, ABadStartPurgesItsFilesAndEnds) {
    run([] {
        // The file is there before the start, so its absence afterwards proves the purge and not
        // merely that nothing was written. The configuration is bad by its zero retries.
        put("/datatx/lwm2m/version_pr", "x");
        start({.config = "MAX_NO_RETRIES=0;"});
        EXPECT_TRUE(within(5, has_ended));
        EXPECT_FALSE(lwm2m_client::file_exists("/datatx/lwm2m/version_pr"));
    });
}

TEST(Client, EndpointNamesFollowTheConfiguration) {
    run([] {
        Scripted server;
        script("set imsi 001010123456789");
        // Each expected name ends with the & that begins the next parameter. As the test compares
        // just the beginning of the query, a name with something more at its end would pass
        // without it.
        const std::pair<const char*, const char*> cases[] = {
            {"REG_EP_NAME=7;USE_10_DIGIT_MSISDN=1;", "urn:imei-msisdn:490154203237518-5550001111&"},
            {"REG_EP_NAME=8;", "urn:imei-imsi:490154203237518-001010123456789&"},
            {"REG_EP_NAME=9;", "490154203237518;001010123456789&"},
        };
        for (const auto& [config, name] : cases) {
            start({.config = config});
            EXPECT_TRUE(server.serve().query.starts_with(std::string("?ep=") + name)) << config;
            stop();
            // Takes the deregistration that stop() causes out of the queue. Left there, it would
            // be what the next turn's serve() gets instead of a registration.
            EXPECT_EQ(server.receive(1).method, coap::kDelete);
        }
    });
}

TEST(Client, FallsAsleepOnceAndWakesByItsUpdate) {
    run([] {
        Scripted server;
        // Called for its effect alone: the hook has to be in place before the client starts.
        events();
        start({.config = "ACK_TIMEOUT=20;APN_SECRET=hushhush;"});
        server.serve();
        // The two waits enclose the moment of falling asleep: with ACK_TIMEOUT=20 the client is
        // still awake after 19 s and asleep after 26 s.
        sleep_s(19);
        EXPECT_FALSE(lwm2m_client_data.is_asleep);
        sleep_s(7);
        EXPECT_TRUE(lwm2m_client_data.is_asleep);
        server.serve();
        EXPECT_FALSE(lwm2m_client_data.is_asleep);
        // The whole sequence is compared, so an event that came twice or in another order would
        // fail the test too.
        EXPECT_EQ(events(), (std::vector{0, 12, 12, 4, 11, 12, 15}));
        EXPECT_FALSE(has_logged("hushhush"));
    });
}

TEST(Client, EndsWhenItsCallHasUsedItsRetriesUp) {
    run([] {
        start({.config = "RETRY_TIMEOUT=10;MAX_NO_RETRIES=2;"});
        const auto at_s = refuse_calls(has_shut_down);
        // An assertion and not an expectation, since the lines below index the vector.
        // MAX_NO_RETRIES=2 makes three calls: the first one and two repetitions.
        ASSERT_EQ(at_s.size(), 3u);
        // The pause doubles from RETRY_TIMEOUT: 10 s before the second call, 20 s before the
        // third. The tolerance is a little over a second.
        EXPECT_NEAR(at_s[1] - at_s[0], 10, 1.1);
        EXPECT_NEAR(at_s[2] - at_s[1], 20, 1.1);
        EXPECT_TRUE(has_logged("Shutting LwM2M client as maximum re-tries reached"));
    });
}

TEST(Client, RegistersAnewOnANewCallAndRestsWithoutOne) {
    run([] {
        Scripted server;
        start(
            {.config = "RETRY_TIMEOUT=2;MAX_NO_RETRIES=1;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=9999;",
             .lifetime = 86400});
        server.serve();
        // The registration does not outlive its data call. The request after the drop goes to /rd,
        // which registers anew, and not to the location of the old registration, which would be an
        // update.
        script("call drop 0 36");
        EXPECT_EQ(server.serve(5).path, "/rd");
        // One whole round without a network: every attempt is refused until the client rests, then
        // the server hears nothing for 3590 s. A second round straight after it has 200 s to see
        // its refusals, so the next cycle begins at most about 3790 s after the rest did, well
        // before the 9999 s of the configuration.
        const auto refuse = [&] {
            refuse_calls(has_shut_down);
            EXPECT_TRUE(has_logged("LwM2M client as maximum re-tries reached"));
            EXPECT_FALSE(server.receive(3590));
            // Else the shutdown line of this round would satisfy has_shut_down() in the next one
            // before any call was refused.
            log().clear();
        };
        testing_modem::run("call drop 0 36");
        refuse();
        refuse();
        EXPECT_EQ(server.serve(30).path, "/rd");
        testing_modem::run("call drop 0 36");
        refuse();
        // The file is looked for again when the rest is over. Without it the client ends there
        // instead of beginning another cycle.
        efs_unlink(lwm2m_client::kEnableFile);
        EXPECT_TRUE(within(30, has_ended));
    });
}

TEST(Client, ADualCallGoesOnWithTheFamilyThatWorks) {
    run([] {
        Scripted server;
        start({.config = "IP_FAMILY=v4v6;"});
        // The server's address is of the second family only.
        EXPECT_EQ(server.serve().path, "/rd");
        // IPv6 has its turn first; this line shows that IPv4 took over within the same start.
        EXPECT_TRUE(has_logged("retrying with IPv4 (Dual-IP)"));
    });
}

// It tells so with 50 or 51. A module that sleeps would never get to the end of the retries.
TEST(Client, ADualCallDoesNotWaitForAFamilyThatTheNetworkLacks) {
    run([] {
        Scripted server;
        // Armed before the start, so that it meets the very first attempt.
        testing_modem::run("call refuse 50");
        start({.config = "IP_FAMILY=v4v6;"});
        EXPECT_EQ(server.serve(10).path, "/rd");
    });
}

TEST(Client, ADualCallTriesBothFamiliesInTurnWhenNobodyAnswers) {
    run([] {
        Scripted silent(AF_INET6);
        start({.config = "IP_FAMILY=v4v6;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=30;",
               .uri = silent.uri()});
        // The server only receives and never answers, so the client has to give this family up by
        // itself.
        const double begin_s = silent.receive().at_s;
        constexpr int kExchangeSeconds = 100;  // with its repetitions
        Request next;
        // Skips the repetitions of the first exchange. With a first request at 5 s, those before
        // 105 s are passed over, and the next one must be a new registration over IPv6, after IPv4
        // has had its turn. When nothing more comes, the empty request ends the loop and fails the
        // comparison of the path.
        do {
            next = silent.receive();
        } while (next && next.at_s < begin_s + kExchangeSeconds);
        EXPECT_EQ(next.path, "/rd");
        EXPECT_TRUE(has_logged("re-try with IPv4 before giving-up"));
    });
}

// Begins with a comma because it is added behind the resources that a Server instance already has.
// The value 11:0 names object 11, instance 0, which is the instance that kApnProfile describes.
const std::string kApnLink = R"(,{"n":"10","ov":"11:0"})";
// Its resource 1, admin, is the APN that the client then dials, as the tests see in the log. It
// names no PDN type. The newline ends the record, so the text can stand behind or before others.
const std::string kApnProfile =
    R"({"bn":"/11/0/","e":[{"n":"0","sv":"p"},{"n":"1","sv":"admin"},{"n":"4","v":3}]})"
    "\n";

// A network whose profile 1 allows a single family, the test's parameter. A test calls offer_one()
// before the client starts, and some widen the profile later with offer(kWdsPdpIpv4v6) to see
// whether the client notices, or whether it leaves its connections alone.
class NetworkOfOneFamily : public testing::TestWithParam<int> {
  protected:
    static void offer(std::uint32_t type) {
        // A failed assertion returns from offer() alone, and the test goes on, though it counts as
        // failed.
        ASSERT_TRUE(modem::set_profile(1, {.pdp_type = type, .apn = "internet"}));
    }
    static void offer_one() { offer(GetParam() == AF_INET ? kWdsPdpIpv4 : kWdsPdpIpv6); }
};
// Every TEST_P of this class runs twice, once for each family.
INSTANTIATE_TEST_SUITE_P(Client, NetworkOfOneFamily, testing::Values(AF_INET, AF_INET6));

// A module that may sleep does so a minute later.
TEST_P(NetworkOfOneFamily, IsEnoughForADualCall) {
    run([] {
        // The limit has to hold before the first call, so it precedes start().
        offer_one();
        Scripted server(GetParam());
        start({.config = "IP_FAMILY=v4v6;", .uri = server.uri()});
        EXPECT_EQ(server.serve(10).path, "/rd");
    });
}

// A profile without a type wants IPv4, so the IPv6 network refuses its family. Afterwards each
// refusal of the factory's other family would begin all anew.
TEST_P(NetworkOfOneFamily, StaysWithTheFactorysApnWhereTheServersIsRefused) {
    run([] {
        offer_one();
        Scripted server(GetParam());
        // On the IPv4 network the server's APN is refused by cause 27, on the IPv6 network the
        // family by cause 51. Either way the client has to fall back to the APN internet of its
        // configuration.
        script(GetParam() == AF_INET ? "call refuse 27" : "call refuse 51");
        start({.config = "VERSION=1.1;APN=internet;IP_FAMILY=v4v6;",
               .uri = server.uri(),
               .server = kApnLink,
               .documents = kApnProfile});
        EXPECT_EQ(server.serve(10).path, "/rd");
        // The calls up to the registration are forgotten, so that any data call logged in the next
        // 100 s is one too many.
        log().clear();
        sleep_s(100);
        EXPECT_FALSE(has_logged("Start datacall for APN"));
    });
}

TEST_P(NetworkOfOneFamily, MayOfferTheOtherOneAMomentLater) {
    run([] {
        offer_one();
        // The server lives in the family that the network lacks at first, so silence is expected
        // until the profile is widened. No call is dropped here: the client must ask for the
        // missing family by itself.
        Scripted server(GetParam() == AF_INET ? AF_INET6 : AF_INET);
        start({.config = "IP_FAMILY=v4v6;", .uri = server.uri()});
        EXPECT_FALSE(server.receive(10));
        offer(kWdsPdpIpv4v6);
        EXPECT_EQ(server.serve(30).path, "/rd");
    });
}

TEST_P(NetworkOfOneFamily, KeepsItsConnectionsWhenItOffersTheOtherOneLater) {
    run([] {
        offer_one();
        Scripted server(GetParam());
        // The lifetime of a day keeps regular updates out of the minute watched below, so any
        // request there would come from a connection made anew.
        start(
            {.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;", .uri = server.uri(), .lifetime = 86400});
        EXPECT_EQ(server.serve(10).path, "/rd");
        offer(kWdsPdpIpv4v6);
        EXPECT_FALSE(server.receive(60));
    });
}

TEST_P(NetworkOfOneFamily, KeepsThemAlsoWhenTheServerWasSilentOverItBefore) {
    run([] {
        offer_one();
        Scripted server(GetParam());
        start({.config = "IP_FAMILY=v4v6;MAX_RETRY_TIMEOUT=10;MAX_NO_RETRIES=128;",
               .uri = server.uri(),
               .lifetime = 86400});
        while (server.receive(20)) continue;
        // The loop above leaves requests unanswered until 20 s pass without one. This serve()
        // gives the first answer, within 90 s, so the server that was silent is now registered
        // over the one family there is.
        EXPECT_EQ(server.serve(90).path, "/rd");
        offer(kWdsPdpIpv4v6);
        EXPECT_FALSE(server.receive(60));
    });
}

// Also when its retries are used up.
TEST_P(NetworkOfOneFamily, MayOfferTheOtherOneWithTheNextCall) {
    run([] {
        offer_one();
        Scripted server(GetParam() == AF_INET ? AF_INET6 : AF_INET);
        // One retry after 2 s: the attempts for the missing family are used up long before the 60
        // s of silence are over.
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;MAX_NO_RETRIES=1;", .uri = server.uri()});
        EXPECT_FALSE(server.receive(60));
        offer(kWdsPdpIpv4v6);
        // Widening the profile does nothing to the call that exists. The drop forces a new one,
        // for which both families are asked again.
        testing_modem::run("call drop 0 36");
        EXPECT_EQ(server.serve(60).path, "/rd");
    });
}

TEST_P(NetworkOfOneFamily, MayOfferTheOtherOneLongAfterwardsWhileTheCallLasts) {
    run([] {
        offer_one();
        Scripted server(GetParam() == AF_INET ? AF_INET6 : AF_INET);
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;MAX_NO_RETRIES=1;", .uri = server.uri()});
        EXPECT_FALSE(server.receive(60));
        offer(kWdsPdpIpv4v6);
        // Without a drop the client has to come back to the missing family on its own, so it gets
        // ten minutes instead of one.
        EXPECT_EQ(server.serve(600).path, "/rd");
    });
}

TEST_P(NetworkOfOneFamily, IsNotAskedForTheOtherOneWhileItsServerIsSilent) {
    run([] {
        offer_one();
        // Nothing listens at this address, which is of the family that the network does offer. The
        // failure thus comes from the server's silence and not from the network.
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;MAX_NO_RETRIES=1;",
               .uri = GetParam() == AF_INET ? "coaps://10.0.2.2:1" : "coaps://[2001:db8:0:2::2]:1",
               .security = R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"k"})"});
        sleep_s(60);
        // The missing family was refused at the start, and that line must not count. From here on
        // a refusal would mean that the client has asked for the family again because its server
        // failed.
        log().clear();
        EXPECT_TRUE(within(3600, [] { return has_logged("for SSID[101] failed"); }));
        sleep_s(60);
        EXPECT_FALSE(has_logged(kRefused));
    });
}

TEST(Client, ADualCallEndsTheClientOnlyWhenNeitherFamilyIsLeft) {
    run([] {
        Scripted server;
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;MAX_NO_RETRIES=2;"});
        // With MAX_NO_RETRIES=2 a family has three attempts, which makes six for both. Five
        // refusals leave just the third one of IPv4, and it must still be made.
        refuse_calls(5);  // three of IPv6, two of IPv4
        EXPECT_EQ(server.serve(20).path, "/rd");
        testing_modem::run("call drop 0 36");
        // Now nothing gets through, so both families run out and the client may shut down.
        refuse_calls(has_shut_down);
        EXPECT_TRUE(has_logged("bringing-up DUAL-IP Primary IPv4/NON_IP and IPv6 for SSID[101]"));
    });
}

// The network may lack the first one, and refuse it with any cause.
TEST(Client, ADualCallTriesBothFamiliesAgainAfterEachPause) {
    run([] {
        Scripted server;
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=10;", .lifetime = 86400});
        // The second round shows that a call that worked gives both families their attempts back:
        // refusals of the first round must not add up with those of the second.
        for (int life = 0; life < 2; ++life) {
            // IPv6 and IPv4 are refused, the pause of 10 s passes, IPv6 is refused again, and then
            // IPv4 succeeds. A client that stayed with one family after the pause would not get
            // there in this order.
            refuse_calls(3);  // two of IPv6, one of IPv4
            // Takes a registration or an update, as both paths begin with /rd.
            EXPECT_TRUE(server.serve(12).path.starts_with("/rd"));
            sleep_s(100);
            testing_modem::run("call drop 0 36");
        }
    });
}

TEST(Client, ADualCallTriesAFamilyAgainThatTheNetworkDidNotOfferBefore) {
    run([] {
        Scripted server(AF_INET6);
        start({.config = "IP_FAMILY=v4v6;RETRY_TIMEOUT=2;MAX_NO_RETRIES=1;", .uri = server.uri()});
        // The server is reachable by IPv6 alone, which was among the refused. It is served in both
        // rounds only if the client does not strike a refused family off for good.
        for (int life = 0; life < 2; ++life) {
            refuse_calls(2);
            EXPECT_TRUE(server.serve(20).path.starts_with("/rd"));
            testing_modem::run("call drop 0 36");
        }
    });
}

TEST(Client, WaitsForTheNetworkAndForTheEndOfRoaming) {
    run([] {
        Scripted server;
        script("net none");
        start();
        // The client has started but must hold its registration back until the network appears,
        // and then send it within 3 s.
        EXPECT_FALSE(server.receive(30));
        script("net home");
        EXPECT_EQ(server.serve(3).path, "/rd");

        // Roaming interrupts a client that is registered. Two minutes of silence follow, and
        // afterwards it registers anew at /rd.
        script("net roaming");
        EXPECT_TRUE(lwm2m_client_data.is_roaming);
        EXPECT_FALSE(server.receive(120));
        script("net home");
        EXPECT_EQ(server.serve(3).path, "/rd");
    });
}

TEST(Client, WaitsForTheModemToTellItsName) {
    run([] {
        Scripted server;
        // The service is down before the start, so the client cannot build its endpoint name. It
        // has to wait rather than register without one.
        script("down dms");
        start();
        EXPECT_FALSE(server.receive(60));
        script("lose dms 37\nup dms");
        EXPECT_EQ(server.serve(30).path, "/rd");
    });
}

TEST(Client, ARestartCallsTheWaitForItsDataCallsOff) {
    run([] {
        Scripted server;
        start();
        // The network goes between the start conditions and the first data call.
        static const auto listen = lwm2m_client::connection_hooks.listen_to_network;
        // The replacement puts the original back before it calls it, so it runs once and later
        // starts find a network again. The original is kept in a static variable because this
        // lambda captures nothing.
        lwm2m_client::connection_hooks.listen_to_network = [] {
            (lwm2m_client::connection_hooks.listen_to_network = listen)();
            script("net none");
        };
        // Time enough to pass the start conditions and to reach the wait for a data call that
        // cannot come. The restart must interrupt that wait, which the log line below proves.
        sleep_s(5);
        raise(LWM2M_RESTART_IND);
        sleep_s(5);
        EXPECT_TRUE(has_logged("Got restart/request, exit start call"));
        script("net home");
        EXPECT_EQ(server.serve(5).path, "/rd");
    });
}

TEST(Client, DoesNotStartWhileItRoams) {
    run([] {
        Scripted server;
        script("net roaming");
        start();
        EXPECT_FALSE(server.receive(30));
        script("net home");
        EXPECT_EQ(server.serve(3).path, "/rd");
        // The path is the location that the server gave out with the registration, so this request
        // is an update.
        EXPECT_EQ(server.serve().path, "/rd/5a");
    });
}

TEST(Client, PassesTheModemsNewsOnInItsOwnThread) {
    run([] {
        Scripted server;
        start({.config = "CARRIER_TYPE=1;"});
        server.serve();
        const auto has_changed = [] { return has_logged(": value changed!"); };
        {
            // Holding the engine's lock keeps the client's thread from its work. If the modem's
            // callback handled the change itself, the line would be logged within script(), while
            // the lock is still held.
            const lwm2m_client::EngineLock lock;
            script("set cell 4711");
            EXPECT_FALSE(has_logged("handle_value_changed!"));
        }
        EXPECT_TRUE(within(5, has_changed));
        // Else the first change would satisfy the second wait.
        log().clear();
        script("call drop 0 36");  // the Device object's error code
        EXPECT_TRUE(within(5, has_changed));
    });
}

TEST(Client, AProfileChoosesTheApnAndItsChangeMakesANewCall) {
    run([] {
        Scripted server;
        start({.config = "VERSION=1.1;",
               .binding = "U",
               .server = R"(,{"n":"10","ov":"11:0"})",
               .documents = R"({"bn":"/11/0/","e":[{"n":"0","sv":"p"},{"n":"1","sv":"admin"},)"
                            R"({"n":"4","v":0},{"n":"6","sv":"hush-hush"}]})"});
        EXPECT_EQ(server.serve().path, "/rd");
        EXPECT_TRUE(has_logged("Start datacall for APN (admin) and family (2)"));
        while (server.serve(6)) continue;
        {
            // The engine's functions are called from the test's thread here, so the lock must be
            // held as the client's own thread would hold it.
            const lwm2m_client::EngineLock lock;
            // Checked before the write as well, so that the true below can come from nothing but
            // the new password.
            EXPECT_FALSE(transport_detect_profile_change(101));
            const lwm2m_uri secret = lwm2m_client::path_of(11, 0, 6);
            EXPECT_EQ(object_write(lwm2m_client::context(), &secret, LWM2M_CONTENT_TEXT, nullptr,
                                   "new-hush", 8, coap::kPut, false),
                      coap::kChanged);
            EXPECT_TRUE(transport_detect_profile_change(101));
        }
        // A changed profile takes effect with the next data call, and the drop brings that about.
        script("call drop 0 36");
        EXPECT_EQ(server.serve(15).path, "/rd");
        EXPECT_STREQ(lwm2m_client::active_apns()->password, "new-hush");
        // The old call has given its use of the APN back before the new one took its own; a count
        // of 2 would keep the connection from ever being released.
        EXPECT_EQ(lwm2m_client::context()->active_apns[0].uses, 1);
        // This ending is common to both passwords, hush-hush and new-hush, so one search covers
        // the old and the new one.
        EXPECT_FALSE(has_logged("-hush"));
    });
}

// Else a server that has misspelt it, or ordered a PDN type that it lacks, could not mend it.
TEST(Client, AnApnThatTheNetworkRefusesGivesWayToTheFactorysForAWhile) {
    run([] {
        Scripted server;
        script("call refuse 27");
        start(
            {.config = "VERSION=1.1;APN=internet;", .server = kApnLink, .documents = kApnProfile});
        // The request is received but not answered: the refused APN admin has given way to
        // internet, over which this server stays silent.
        EXPECT_EQ(server.receive(20).path, "/rd");
        EXPECT_TRUE(has_logged("Start datacall for APN (admin)"));
        EXPECT_TRUE(has_logged("Start datacall for APN (internet)"));
        const auto has_profile = [] { return has_logged("Start datacall for APN (admin)"); };
        // The profile gets another chance after a pause that grows. It may not come sooner than 10
        // s before the pause is over nor later than 70 s after it: between 50 and 130 s in the
        // first turn, between 890 and 970 s in the second.
        for (const int pause_s : {60, 900}) {  // the server is silent there
            // In the first turn the profile is refused once more, which leads to the longer pause.
            // In the second it is accepted.
            if (pause_s == 60) script("call refuse 57");
            log().clear();
            EXPECT_FALSE(within(pause_s - 10, has_profile));
            EXPECT_TRUE(within(80, has_profile));
            sleep_s(5);
        }
        while (server.receive(0)) continue;
        EXPECT_EQ(server.serve().path, "/rd");
        log().clear();
        // Longer than the longer pause of 900 s, so a client that still meant to change its APN
        // would have done so by now.
        sleep_s(1000);
        EXPECT_FALSE(has_logged("Start datacall for APN"));
    });
}

// Else the next start, and each one after it, would ask for the same again.
TEST(Client, AServerThatWantsNoIpIsReachedByItWhereTheNetworkHasNothingElse) {
    run([] {
        script("rat nb1");
        ASSERT_TRUE(modem::set_profile(1, {.pdp_type = kWdsPdpIpv4, .apn = "internet"}));
        Manager server;
        start({.config = "VERSION=1.1;APN=internet;", .uri = server.uri(), .binding = "UN"});
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        // The server asks for a binding without IP and then triggers an update by resource 8,
        // which makes the client act on it. The network has just an IPv4 profile, so the call of
        // that kind fails and the client must return by IP.
        EXPECT_EQ(server.ask("put /1/0/22 0 N"), "2.04");
        EXPECT_EQ(server.ask("post /1/0/8"), "2.04");
        EXPECT_TRUE(server.next(60).starts_with("POST /rd"));
        EXPECT_TRUE(has_logged("and family (11)"));
        // The wish for no IP is still stored when the client starts again, so it has to find its
        // way back to IP a second time.
        lwm2m_client::raise(LWM2M_RESTART_IND);
        EXPECT_TRUE(server.next(60).starts_with("POST /rd"));
        // It may also link a profile without, whose refusal leads to the factory's APN.
        EXPECT_EQ(server.ask("post /11 11542 0xc10007c1016ec10403c11800"), "2.01 /11/0");
        EXPECT_EQ(server.ask("put /1/0/10 0 11:0"), "2.04");
        script("call refuse 57");
        EXPECT_EQ(server.ask("post /1/0/8"), "2.04");
        EXPECT_TRUE(server.next(60).starts_with("POST /rd"));
    });
}

TEST(Client, TwoServersShareAnApnProfile) {
    run([] {
        Scripted server, other;
        std::string second = second_server(other.uri());
        // Puts the link in front of the last "]}", that is, at the end of the resource list of the
        // last record. The text must contain such an end, or insert() would throw.
        second.insert(second.rfind("]}"), kApnLink);
        start({.config = "VERSION=1.1;",
               .uri = server.uri(),
               .server = kApnLink,
               .documents = second + kApnProfile});
        EXPECT_EQ(server.serve(20).path, "/rd");
        EXPECT_EQ(other.serve(20).path, "/rd");
    });
}

// Its call cannot be made anew when the network has refused one.
TEST(Client, AServerThatHasLeftTakesNoOtherAlong) {
    run([] {
        Manager server, leaving;
        start({.config = "VERSION=1.1;",
               .uri = server.uri(),
               .lifetime = 86400,
               .documents = second_server(leaving.uri())});
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        ASSERT_TRUE(leaving.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(leaving.ask("delete /1/1"), "2.02");
        // The account that has gone changes the list of objects, and the remaining server learns
        // of it by an update. Its registration must stay as it was.
        EXPECT_EQ(server.next(), "POST /rd/5a");
        // One refusal waits for the call that follows the drop. The remaining server must get its
        // new registration in spite of it.
        testing_modem::run("call refuse 33");
        script("call drop 0 36");
        EXPECT_TRUE(server.next(200).starts_with("POST /rd?"));
        // An empty string means that nothing came within the time.
        EXPECT_EQ(server.next(60), "");
    });
}

TEST(Client, AModuleThatStaysAwakeDialsARefusedSecondaryApnAgainWithinTheHour) {
    run([] {
        put(lwm2m_client::kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nAPN_CLASS=2\n;"
            "APN_NAME=second\nSHORT_SERVER_ID1=102\nAPN_CLASS=3\n;");
        Scripted second, first;
        std::string uri = second.uri();
        // Replaces the first digit of the address part 2.2 by 0, so that the second server is
        // entered under another address than the first.
        start({.config = "ENABLE_PSM=0;",
               .lifetime = 86400,
               .documents = second_server(uri.replace(uri.find("2.2"), 1, "0"))});
        ASSERT_TRUE(first.serve());
        EXPECT_FALSE(second.receive(2000));  // the network knows no such APN
        // The network learns the APN only now. Nothing restarts the client or drops a call, so it
        // must dial again by itself within the hour.
        ASSERT_TRUE(modem::set_profile(5, {.pdp_type = kWdsPdpIpv4, .apn = "second"}));
        EXPECT_TRUE(second.receive(3600));
    });
}

// Else it would wait for the next cycle, a day later.
void expect_repeated_request(const std::string& path, bool bootstraps) {
    run([&] {
        Scripted server;
        start({.documents = bootstraps ? bootstrap_server(server.uri(), 1) : ""});
        // Received and not answered, so the exchange is still open when the network goes.
        EXPECT_EQ(server.receive().path, path);
        script("net none");
        // Long enough for the client to notice the loss. Whatever was still sent is then taken out
        // of the queue, so that the last request can only be a repetition after the network's
        // return.
        sleep_s(300);
        while (server.receive(0)) continue;
        script("net home");
        EXPECT_EQ(server.receive(30).path, path);
    });
}

TEST(Client, ARegistrationThatTheNetworkHasCutOffIsRepeatedWhenThatIsBack) {
    expect_repeated_request("/rd", false);
}

TEST(Client, ABootstrapThatTheNetworkHasCutOffIsRepeatedWhenThatIsBack) {
    expect_repeated_request("/bs", true);
}

TEST(Client, AFailedRegistrationCanEndInAFactoryReset) {
    run([] {
        Scripted server;
        events();
        put(lwm2m_client::kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nAPN_CLASS=2\nBS_IF_REG_FAILS=1\n;");
        start();
        ASSERT_TRUE(server.receive());
        // The refusal of the registration, together with BS_IF_REG_FAILS=1, is what sets the
        // factory reset off.
        server.answer(coap::kForbidden);
        EXPECT_EQ(server.serve(20).path, "/rd");
        // After the second 0 comes 12, 12, 4, the same run with which a plain start begins: the
        // reset leads into a complete new start and a registration that succeeds.
        EXPECT_EQ(events(), (std::vector{0, 12, 5, 8, 7, 0, 12, 12, 4}));
        EXPECT_EQ(content(lwm2m_client::kBootstrapWaitFile).size(), 4u);
    });
}

// It leads to the same accounts, and to the same refusal.
TEST(Client, AFactoryResetThatLeadsToNoBootstrapServerIsNotRepeatedAtOnce) {
    run([] {
        Scripted server;
        put(lwm2m_client::kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nBS_IF_REG_FAILS=1\n;");
        start();  // with a cycle of a day
        int attempts = 0;
        // Every registration is refused. The loop ends when an hour passes without one, and five
        // attempts are the limit for a client that repeats its reset over and over.
        for (; attempts < 5 && server.receive(3600); ++attempts) server.answer(coap::kForbidden);
        // The first registration and the one after the reset.
        EXPECT_EQ(attempts, 2);
    });
}

// The server 101 has failed beside another one, and is tried again a cycle later.
void fail_beside(const std::function<void(Scripted& server, Scripted& other)>& body) {
    // Calls body while the second request of server 101 is still unanswered, so body decides by
    // its answer whether that server recovers or fails again.
    run([&] {
        Scripted other, server;
        put(lwm2m_client::kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nAPN_CLASS=2\nBS_IF_REG_FAILS=1\n;"
            "APN_NAME=internet\nSHORT_SERVER_ID1=102\nAPN_CLASS=2\n;");
        start({.config = "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=3600;",
               .documents = second_server(other.uri())});
        ASSERT_TRUE(server.receive());
        server.answer(coap::kForbidden);
        EXPECT_EQ(other.serve().path, "/rd");
        // With another server registered, one failure does not lead to the reset, and that server
        // notices nothing for half an hour.
        EXPECT_FALSE(other.receive(1800));
        raise(LWM2M_RESTART_IND);
        EXPECT_EQ(other.serve().path, "/rd/5a");
        // The cycle of 3600 s counts from the failure and goes on across the restart. 1800 s are
        // over, so the next attempt is due about 1800 s later. Had the restart begun the cycle
        // anew, it would come after 3600 s and miss these 2000 s.
        ASSERT_TRUE(server.receive(2000));
        body(server, other);
    });
}

TEST(Client, AServerThatWasOnlyAwayCostsTheOthersNothing) {
    fail_beside([](Scripted& server, Scripted& other) {
        server.answer(coap::kCreated);
        // Longer than another cycle, so a reset that was merely put off would show as well.
        EXPECT_FALSE(other.receive(5000));
    });
}

TEST(Client, ASecondFailureLeadsToTheFactoryResetAtOnce) {
    fail_beside([](Scripted& server, Scripted& other) {
        server.answer(coap::kForbidden);
        // The reset first deregisters from the server that works, and then both servers are
        // registered with anew.
        EXPECT_EQ(other.serve(20).method, coap::kDelete);
        EXPECT_EQ(other.serve(20).path, "/rd");
        EXPECT_EQ(server.serve(20).path, "/rd");
    });
}

// One that was away for some hours is back soon, and has cost the others nothing either.
TEST(Client, AModuleThatStaysAwakeAsksWithinTheHourButResetsAfterTheCycle) {
    run([] {
        constexpr int kCycleSeconds = 20000;
        Scripted other, server;
        put(lwm2m_client::kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nBS_IF_REG_FAILS=1\n;");
        start({.config = "ENABLE_PSM=0;WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=" +
                         std::to_string(kCycleSeconds) + ";",
               .documents = second_server(other.uri())});
        // The start of the time that the loop below measures. The cycle after which the client
        // resets itself runs from about here.
        const double first_s = server.receive().at_s;
        server.answer(coap::kForbidden);
        EXPECT_EQ(other.serve().path, "/rd");
        std::set<int> pauses_s;
        for (double last_s = first_s; last_s < first_s + kCycleSeconds;) {
            ASSERT_FALSE(other.receive(0));
            // An attempt comes within the hour, with 10 s to spare, although the cycle is far
            // longer. As no pause exceeds 3610 s, it takes at least six of them to fill 20,000 s.
            const Request next = server.receive(3610);
            ASSERT_TRUE(next);
            // exchange() returns the time of the attempt before and stores the new one, so the
            // difference is the pause between them. The set keeps it in whole seconds and drops
            // equal ones.
            pauses_s.insert(next.at_s - std::exchange(last_s, next.at_s));
            server.answer(coap::kForbidden);
        }
        EXPECT_GT(pauses_s.size(), 3u) << "a fleet would come back together";
        // The attempt that failed after the cycle was over causes the reset, which the other
        // server sees as a deregistration.
        EXPECT_EQ(other.serve(20).method, coap::kDelete);
    });
}

TEST(Client, AFactoryResetDeregistersAndReadsTheFactorysFileAgain) {
    run([] {
        Scripted server;
        start();
        server.serve();
        // Changes the factory's file under the running client. The lifetime of 77 in the new
        // registration proves that the file was read again and not remembered.
        provision({.lifetime = 77});
        raise(LWM2M_FACTORY_RESET_IND);
        EXPECT_EQ(server.serve().method, coap::kDelete);
        EXPECT_TRUE(server.serve().query.ends_with("&lt=77"));
    });
}

// What the process holds at one moment. Two snapshots are compared to find what a restart or a
// failure has left behind, so both must be taken with the client in the same state.
struct Holdings {
    static Holdings now() {
        // The values must stand in the order of the members below.
        return {kernel::thread_count(), timer_armed_count(), testing_dss::heap_used(),
                efs_free_descriptors()};
    }
    bool operator==(const Holdings&) const = default;
    friend void PrintTo(const Holdings& it, std::ostream* out) {
        *out << it.threads << " threads, " << it.timers << " timers, " << it.heap << " bytes";
    }

    std::uint32_t threads, timers, heap;
    // The free ones and not those in use, so a leak makes this number fall while it makes the
    // others rise.
    int descriptors;
};

// Sockets and sessions lie in the heap.
void expect_no_growth(int restarts, const std::function<void()>& settle) {
    // Compares the state after the first restart with that after the last one. What is set up just
    // once is in both and does not count as growth. It takes at least two restarts to compare
    // anything. settle() has to wait until the client has come to rest, in the same state every
    // time.
    Holdings first{};
    for (int turn = 0; turn < restarts; ++turn) {
        raise(LWM2M_RESTART_IND);
        settle();
        log().clear();
        if (turn == 0) first = Holdings::now();
    }
    EXPECT_EQ(Holdings::now(), first);
}

TEST(Client, RestartsLeaveNothingBehind) {
    run([] {
        Scripted server;
        start({.lifetime = 86400});
        server.serve();
        // A longer run can be had by the environment variable RESTARTS; otherwise there are 20.
        const char* const wanted = std::getenv("RESTARTS");
        expect_no_growth(wanted != nullptr ? std::atoi(wanted) : 20, [&] {
            // A restart keeps the registration, so the server sees an update. Serving it in every
            // turn also keeps the queue empty, as the last line of the test expects.
            EXPECT_EQ(server.serve(10).path, "/rd/5a");
            sleep_s(3);
        });
        EXPECT_EQ(status_of(), STATE_REGISTERED);
        EXPECT_FALSE(server.receive(1));
    });
}

TEST(Client, RestartsWhileItWaitsForItsStartLeaveNothingBehind) {
    run([] {
        start({.config = "STARTUP_MODE=1;"});
        sleep_s(2);
        expect_no_growth(3, [] {
            sleep_s(4);
            // The log is cleared after each turn, so the line proves that this very restart has
            // come back to the wait.
            EXPECT_TRUE(has_logged("Waiting Client Config command"));
        });
    });
}

TEST(Client, AccountsThatFailAtItsStartLeaveNothingBehind) {
    run([] {
        Scripted server;
        // The server 102 has no Server instance.
        start({.config = "STARTUP_MODE=1;APN_SECRET=hushhush;",
               .documents = R"({"bn":"/0/1/","e":[{"n":"10","v":102}]})"
                            R"({"bn":"/11/0/","e":[{"n":"4","v":3}]})"});
        ASSERT_TRUE(within(5, lwm2m_client::is_ready));
        // Asks the client to begin with the accounts of its files, as an application would. The
        // lock is held for the call alone.
        const auto begin = [] {
            const lwm2m_client::EngineLock lock;
            const lwm2m_config_data request{0, LWM2M_CONFIG_START, nullptr};
            return lwm2m_app_config_bootstrap(&request);
        };
        EXPECT_EQ(begin(), LWM2M_BAD_PARAMETER);
        // The account of server 101 was complete, yet it must not remain when another one fails.
        // The same goes for the APN's secret, whose file is checked next.
        EXPECT_EQ(status_of(101), -1);
        EXPECT_FALSE(lwm2m_client::file_exists("/datatx/private/ssl/psk_table/lwm2m_apn_0"));

        // The same client gets correct files and starts from them without a restart, so the
        // failure has left nothing that stands in the way.
        provision({.config = "STARTUP_MODE=1;", .lifetime = 200});
        EXPECT_EQ(begin(), LWM2M_OK);
        EXPECT_NE(server.serve(30).query.find("&lt=200"), std::string::npos);
    });
}

// A server with a key, as an application gives it.
int give_account(const std::string& identity) {
    using testing_bytes::from_hex;
    // Writes one resource as TLV: a type byte, the id, the length in one byte, then the value.
    // text(5, "key") gives C8, 05, 03 and the three letters. With a single length byte the value
    // can have at most 255.
    const auto text = [](char id, const std::string& value) {
        return std::string{'\xC8', id, char(value.size())} + value;
    };
    const std::string tlv[] = {text(0, "coaps://10.0.2.2:1") + from_hex("c10100c10200") +
                                   text(3, identity) + text(5, "key") + from_hex("c10a65"),
                               from_hex("c10065c20103e8c10601c10755")};
    // These arrays are linked to one another by pointers, so they all have to live until the call
    // below is over.
    std::vector<lwm2m_resource_info> resources[2];
    lwm2m_instance_info instances[2]{};
    lwm2m_data objects[2]{};
    lwm2m_value* values[2];
    int counts[2];
    for (const std::uint16_t id : {1, 0}) {
        const lwm2m_uri path = lwm2m_client::path_of(id, 0);
        counts[id] =
            value_parse(&path, tlv[id].data(), tlv[id].size(), LWM2M_CONTENT_TLV, &values[id]);
        for (int i = 0; i < counts[id]; ++i)
            resources[id].push_back(lwm2m_client::as_resource(values[id][i]));
        // Linked only when all elements are in the vector, since push_back() may move them and
        // would leave the pointers dangling.
        for (int i = 1; i < counts[id]; ++i) resources[id][i - 1].next = &resources[id][i];
        instances[id] = {nullptr, 0, std::uint16_t(counts[id]), resources[id].data()};
        // The request is a list that begins with object 0 and goes on to object 1, where it ends.
        objects[id] = {id == 0 ? &objects[1] : nullptr, id, 1, &instances[id]};
    }
    const lwm2m_client::EngineLock lock;
    const lwm2m_config_data request{0, LWM2M_CONFIG_ACCOUNTS, objects};
    const int result = lwm2m_app_config_bootstrap(&request);
    // Freed after the call has read the resources that were made from these values.
    for (const int id : {0, 1}) value_array_free(counts[id], values[id]);
    return result;
}

TEST(Client, RefusesAnAccountWhoseKeyCannotBeStored) {
    run([] {
        start({.config = "STARTUP_MODE=1;"});
        ASSERT_TRUE(within(5, lwm2m_client::is_ready));
        EXPECT_EQ(give_account("a|b"), LWM2M_FAILED) << "no table has that identity";
        EXPECT_EQ(status_of(101), -1);
        // The same client takes the account once its identity can be stored, so the failed attempt
        // has left neither half an account nor the mark of an unfinished one.
        EXPECT_EQ(give_account("ab"), LWM2M_OK);
        EXPECT_FALSE(lwm2m_client::file_exists(lwm2m_client::kUnfinishedFile));
    });
}

// As a power cut leaves it behind the account's first half, or a factory reset one of the
// factory's.
TEST(Client, TakesAModulesAccountWhereAnotherKeyOfThatServerIsLeft) {
    run([] {
        start({.config = "STARTUP_MODE=1;"});
        ASSERT_TRUE(within(5, lwm2m_client::is_ready));
        // Stored before the caller is set, so the old key does not belong to the caller for whom
        // the account is then written.
        EXPECT_EQ(dxi_Net_SSL_Cert_Store("101_psk.bin", ssl::kPskTable, "old", 3), 0);
        dxi_set_module_access({.caller = [] { return 1u; }});
        EXPECT_EQ(give_account("ab"), LWM2M_OK);
        dxi_set_module_access({});
    });
}

TEST(Client, FailedConnectionsLeaveNothingBehind) {
    run([] {
        start({.config = "REG_RETRY_TIMEOUT=5;REG_RETRY_EXPONENT=1;REG_RETRY_MAXTIMEOUT=6;",
               .security = R"({"n":"2","v":0})"});
        // The first snapshot waits until the start has settled, otherwise things that end by
        // themselves would look like a difference.
        sleep_s(9);  // the service for power saving has checked its new client after five seconds
        const Holdings first = Holdings::now();
        // With pauses of 5 to 6 s this covers about three more failures, each of which would add
        // to the second snapshot if it kept anything.
        sleep_s(20);
        EXPECT_TRUE(has_logged("Configuring SSL failed for SSID[101]"));
        EXPECT_EQ(Holdings::now(), first);
    });
}

TEST(Client, AnIdleHourWritesNothingAndTakesNothing) {
    run([] {
        Scripted server;
        start({.lifetime = 86400});
        server.serve();
        server.send("\x40\x01\x12\x34");  // a request, which is not kept either
        sleep_s(62);
        testing_msg::capture(nullptr);
        const Holdings first = Holdings::now();
        // Set after the client has come to rest, so that the writes of its start do not count.
        // From here on any write to the flash fails the test.
        flash::watch_writes([](std::size_t) { ADD_FAILURE() << "a write"; });
        sleep_s(3600);
        // The check ends before the test does, as the client may write again when it is stopped.
        flash::watch_writes([](std::size_t) {});
        EXPECT_EQ(Holdings::now(), first);
    });
}

}  // namespace
