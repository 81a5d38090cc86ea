// The power goes, or the disk is full, while accounts are stored or forgotten. LWM2M_EVERY_CUT=1 in
// the environment tries each write from the first on, not only some; with quarantine_size_mb=4 in
// ASAN_OPTIONS, or the process outgrows its place.
#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

namespace {

using namespace testing_client;
using namespace std::string_literals;

// The call answers 0 when the file is there.
bool has_key() { return dxi_Net_SSL_Cert_File_Exists("103_psk.bin", ssl::kPskTable) == 0; }

// The servers agree to everything until all are registered with, and the third has its key.
bool registers(const std::vector<Manager*>& servers) {
    // The states alone do not suffice: the key is stored in a file of its own, and a cut may have
    // hit just that one.
    const auto is_done = [] {
        return status_of(101) == STATE_REGISTERED && status_of(102) == STATE_REGISTERED &&
               has_key();
    };
    // At most 300 turns, so that a client that does not recover fails the test and does not hang
    // it.
    for (int turn = 0; turn < 300 && !is_done(); ++turn) {
        for (Manager* server : servers) server->next(1);
    }
    return is_done();
}

// With a step of 31 and no variable set, writes 31, 62, 93 and so on are tried. With
// LWM2M_EVERY_CUT=40, each write from the 40th on is tried and the step no longer counts.
bool is_tried(int write, int usual_step) {
    const char* const first = std::getenv("LWM2M_EVERY_CUT");
    return first != nullptr ? write >= std::atoi(first) : write % usual_step == 0;
}

// Starts the client on what the folder holds and tells whether it recovers. A failure leaves
// through quick_exit(), which runs no destructors, and its status makes the result differ from 0.
bool lives_on(const testing_flash::Folder& folder, const std::function<bool()>& recovers) {
    const auto start_again = [&] {
        lwm2m_client_start();
        if (!recovers()) std::quick_exit(1);
    };
    return folder.start([&] { live(start_again); }) == 0;
}

// At some of the writes of `life`, another one must do with what the cut has left.
void cut(const std::function<void()>& provide, const std::function<void()>& life,
         const std::function<bool()>& recovers) {
    // `first` holds the life that is being watched, and `next` receives a copy of its files at a
    // tried write. The recovery therefore works on the copy and does not disturb the life that
    // goes on.
    const testing_flash::Folder first, next;
    ASSERT_EQ(first.start([&] { live(provide); }), 0);
    int cuts = 0;
    std::string lost;
    const int result = first.start_with_cuts(
        [&] {
            live([&] {
                lwm2m_client_start();
                life();
            });
        },
        [&] {
            // Counted also when it is not tried, so that a number in `lost` is that of the write
            // itself and can be given as LWM2M_EVERY_CUT to begin there.
            if (!is_tried(++cuts, 31)) return;
            copy(first, next);
            if (!lives_on(next, recovers)) lost += " " + std::to_string(cuts);
        });
    EXPECT_EQ(result, 0);
    // A life that has written hardly anything would leave `lost` empty too, and show nothing.
    EXPECT_GT(cuts, 20);
    EXPECT_EQ(lost, "") << "of " << cuts << " cuts";
}

// `life` finds the disk full when the files have grown some times; the next one has room again.
void fill(const std::function<void()>& provide, const std::function<void()>& life,
          const std::function<bool()>& recovers) {
    const testing_flash::Folder first;
    ASSERT_EQ(first.start([&] { live(provide); }), 0);
    // The status of a life that ended before the disk was full. It differs from the 0 of a life
    // that did meet the full disk and from the 1 of a failure.
    constexpr int kHadRoom = 3;
    int result = 0;
    // The disk gets full later each time, at growth 9, 18, 27 and so on. Once the life needs fewer
    // growths than that, the result is kHadRoom and the loop ends. Another status ends it as well
    // and fails the last check.
    for (int growth = 1; result == 0; ++growth) {
        if (!is_tried(growth, 9)) continue;
        // Each round begins with the provided files again, not with what the round before has
        // left.
        const testing_flash::Folder next;
        copy(first, next);
        const auto start = [&] {
            lwm2m_client_start();
            life();
        };
        result = next.start([&] {
            bool was_full = true;
            live([&] { was_full = testing_flash::fills_up(growth, start); });
            // A failed expectation must not be covered by the status that stands for the proper
            // end.
            if (!was_full && !testing::Test::HasFailure()) std::quick_exit(kHadRoom);
        });
        EXPECT_TRUE(lives_on(next, recovers)) << "full at growth " << growth;
    }
    EXPECT_EQ(result, kHadRoom);
}

TEST(Accounts, OutlastPowerCutsInTheFirstStartAndInAFactoryReset) {
    Manager second, first;
    const auto are_registered = [&] { return registers({&first, &second}); };
    const auto provide = [&] {
        provision({.lifetime = 86400, .documents = second_server(second.uri()) + kSecureServer});
    };
    const auto reset = [&] {
        EXPECT_TRUE(are_registered());
        lwm2m_client::raise(LWM2M_FACTORY_RESET_IND);
        // The old registration has to be seen to end first. Otherwise are_registered() could be
        // satisfied by the state from before the reset.
        EXPECT_TRUE(within(10, [] { return status_of(101) != STATE_REGISTERED; }));
        EXPECT_TRUE(are_registered());
    };
    cut(provide, reset, are_registered);
}

// Only the key file is removed and the accounts stay as they are. The next life must end with both
// registrations and the key, which registers() asks for.
TEST(Accounts, ComeFromTheFactoryAgainWhenAKeyIsLost) {
    Manager second, first;
    const auto are_registered = [&] { return registers({&first, &second}); };
    const testing_flash::Folder folder;
    const auto lose_key = [&] {
        provision({.lifetime = 86400, .documents = second_server(second.uri()) + kSecureServer});
        lwm2m_client_start();
        EXPECT_TRUE(are_registered());
        EXPECT_EQ(dxi_Net_SSL_Cert_Delete("103_psk.bin", ssl::kPskTable), 0);
    };
    ASSERT_EQ(folder.start([&] { live(lose_key); }), 0);
    EXPECT_TRUE(lives_on(folder, are_registered));
}

// The module gets another owner, who does not know that the client is just starting.
TEST(Accounts, AreThoseOfTheNextOwnerAlsoWhenTheClientWasStarting) {
    Manager next, former;
    const testing_flash::Folder folder;
    const auto hand_on = [&] {
        start({.uri = former.uri(), .lifetime = 86400});
        EXPECT_TRUE(former.next(30).starts_with("POST /rd?"));
    };
    ASSERT_EQ(folder.start([&] { live(hand_on); }), 0);
    // Static, because the functions below capture nothing and still need the address.
    static std::string uri;
    uri = next.uri();
    const auto order = [] {
        // The hook serves as the moment to interfere: the new owner's files are written while the
        // client is in the middle of its start.
        lwm2m_client::client_hooks.load_rebootstrap_request = [](bool*) {  // they are loaded
            provision({.uri = uri});
            put("/datatx/lwm2m/security_obj_pr", "x");
            return 0;
        };
        lwm2m_client_start();
        sleep_s(30);
    };
    ASSERT_EQ(folder.start([&] { live(order); }), 0);
    // Only the life after that one is judged, and it has to turn to the new owner's server.
    EXPECT_TRUE(lives_on(folder, [&] { return next.next(30).starts_with("POST /rd?"); }));
}

// The former owner's server has refused the module, and its client was to bootstrap an hour later.
TEST(Accounts, OfTheNextOwnerDoNotWaitForTheFormersBootstrap) {
    Manager next, former, server;
    const testing_flash::Folder folder;
    const auto hand_on = [&] {
        put(lwm2m_client::kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nBS_IF_REG_FAILS=1\n;");
        provision({.config = "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=3600;"});
        put("/datatx/bootstrap.ini", bootstrap_server(former.uri(), 0));
        lwm2m_client_start();
        EXPECT_TRUE(former.next(30).starts_with("POST /bs?"));
        lead_to(server.uri(), former);
        EXPECT_EQ(server.receive(30).path, "/rd");
        server.answer(coap::kForbidden);
        // The silence shows that the hour's wait has begun. Without it, the last check would not
        // prove that the wait is dropped.
        EXPECT_EQ(former.next(60), "");
        provision({});
        put("/datatx/bootstrap.ini", bootstrap_server(next.uri(), 0));
        put("/datatx/lwm2m/security_obj_pr", "x");
    };
    ASSERT_EQ(folder.start([&] { live(hand_on); }), 0);
    // 60 seconds are far less than the 3600 that the former owner's bootstrap would have waited.
    EXPECT_TRUE(lives_on(folder, [&] { return next.next(60).starts_with("POST /bs?"); }));
}

// A server, and the one that knows it.
struct Servers {
    // Some commands may be refused.
    void lead() {
        for (const std::string& command : {"delete /"s, "put /0/1 11542 0x" + account(server.uri()),
                                           "put /1/0 11542 0x" + kServer, "post /bs"s}) {
            bootstrap.ask(command);
        }
    }
    bool lead_and_register() {
        while (bootstrap.receive(0) || server.receive(0)) continue;  // of the life before
        bool is_led = false;
        // A registration alone may be that of the old account. While the file still asks for
        // another bootstrap, it counts only if this call has led the client through one.
        const auto is_done = [&] {
            return status_of(101) == STATE_REGISTERED &&
                   (is_led || !lwm2m_client::file_exists(lwm2m_client::kRebootstrapFile));
        };
        for (int turn = 0; turn < 300 && !is_done() && !has_ended(); ++turn) {
            if (bootstrap.next(1).starts_with("POST /bs")) {
                lead();
                is_led = true;
            }
            // Served in each turn, also without a bootstrap, since a client that kept its account
            // registers directly.
            server.next(1);
        }
        return is_done();
    }
    void provide() {
        provision({.config = "REG_RETRY_TIMEOUT=10;"});
        put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0));
    }

    Manager server, bootstrap;
};

TEST(Accounts, OutlastPowerCutsInABootstrap) {
    Servers servers;
    // The same function drives the life that is cut and judges the one that recovers.
    const auto is_registered = [&] { return servers.lead_and_register(); };
    cut([&] { servers.provide(); }, [&] { EXPECT_TRUE(is_registered()); }, is_registered);
}

TEST(Accounts, OutlastPowerCutsInAnotherBootstrap) {
    Servers servers;
    const auto is_registered = [&] { return servers.lead_and_register(); };
    // The request is read from the file each time, so a life after a cut is asked to bootstrap
    // again for as long as the file is there.
    lwm2m_client::client_hooks.load_rebootstrap_request = [](bool* is_requested) {
        *is_requested = lwm2m_client::file_exists(lwm2m_client::kRebootstrapFile);
        return 0;
    };
    // A complete first bootstrap belongs to the preparation, so that the cuts fall into the
    // replacement of existing accounts.
    const auto provide = [&] {
        servers.provide();
        lwm2m_client_start();
        EXPECT_TRUE(is_registered());
        put(lwm2m_client::kRebootstrapFile, "");
    };
    cut(
        provide, [&] { EXPECT_TRUE(is_registered()); }, is_registered);
}

TEST(Accounts, OutlastAFullDiskInTheFirstStart) {
    Manager second, first;
    const auto are_registered = [&] { return registers({&first, &second}); };
    const auto provide = [&] {
        provision({.lifetime = 86400, .documents = second_server(second.uri()) + kSecureServer});
    };
    // The life's own answer is dropped here: with a full disk it need not register. Only the life
    // after it, which has room again, must.
    fill(provide, are_registered, are_registered);
}

TEST(Accounts, OutlastAFullDiskInABootstrap) {
    Servers servers;
    const auto is_registered = [&] { return servers.lead_and_register(); };
    // Here too only the recovery is judged, either with the account that was stored or through
    // another bootstrap.
    fill([&] { servers.provide(); }, is_registered, is_registered);
}

}  // namespace
