/*
 * Runs the calls of a handle against a simulated location service and checks what its callback was
 * given. Handle opens and enables, stores copies of the reports and releases at its end; run_gnss
 * supplies the modem and the clock. Scripts make the service go away, refuse a request or lose an
 * answer, and the tests then count the reports of a time window. Such a count only holds if the
 * stores are cleared just before the window begins.
 */
#include "m2m/m2mb/gnss/gnss.h"

#include <deque>

#include "core/mproc/pcx/client.h"
#include "dataservices/location/engine/testing.h"
#include "m2m/m2mb/testing/testing.h"

namespace {

using namespace testing_location;

// The object's own address is the callback's user data, so it has to stay where it is until
// release has waited for the last callback.
struct Handle {
    explicit Handle(std::initializer_list<std::uint8_t> services) {
        EXPECT_EQ(m2mb_gnss_init(&gnss, on_event, this), 1);
        for (const std::uint8_t service : services) EXPECT_EQ(m2mb_gnss_enable(gnss, service), 1);
    }
    ~Handle() { m2mb_gnss_release(gnss); }

    // Copies the bytes, since the data is good for the call only.
    static void on_event(M2MB_GNSS_T* gnss, std::uint32_t event, std::uint32_t size,
                         const void* data, void* user) {
        Handle& self = *static_cast<Handle*>(user);
        const auto* bytes = static_cast<const char*>(data);
        (event == 0 ? self.positions : self.sentences).emplace_back(bytes, size);
        // The size of a sentence leaves out its NUL, so bytes[size] is still inside the buffer: at
        // most index 299 of 300.
        EXPECT_TRUE(event == 0 || bytes[size] == '\0');
        // From within the callback both calls have to answer 0, as the buffer they would free is
        // in use. This is tried at each report.
        EXPECT_EQ(m2mb_gnss_disable(gnss, event) + m2mb_gnss_deinit(gnss), 0);
    }

    M2MB_GNSS_T* gnss = nullptr;
    std::vector<std::string> positions, sentences;
};

// Whether no session runs at the modem.
bool receiver_rests() {
    // Static, because a lambda without captures can reach it and still serve as a plain callback.
    static std::uint32_t backoff_s;
    const auto decode = [](pcx_client_handle from, std::uint32_t id, void* bytes,
                           std::uint32_t length, void*) {
        loc_backoff_ind answer{};
        if (pcx::decode(from, id, bytes, length, &answer) == kPcxOk) backoff_s = answer.backoff_s;
    };
    pcx::Client client;
    pcx_result_resp response;
    EXPECT_EQ(client.open(kLocService, 1000, decode), kPcxOk);
    EXPECT_EQ(client.ask(kLocGetBackoff, loc_transaction_req{}, &response, 1000), kPcxOk);
    // The response only says that the question was taken. The value comes in an indication of its
    // own, which gets 100 ms.
    sleep_ms(100);
    return backoff_s != 0;
}

void run_gnss(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true, .starts = {set_clock}}, body);
}

TEST(Gnss, EachHandleGetsEachReportOnce) {
    run_gnss([] {
        Handle both{0, 1}, second{0, 1};
        EXPECT_EQ(m2mb_gnss_start(both.gnss) + m2mb_gnss_start(second.gnss), 2);
        sleep_ms(500);
        // Starting a running handle answers 1 and must not double its reports; the counts below
        // would show it.
        EXPECT_EQ(m2mb_gnss_start(both.gnss), 1);
        sleep_ms(100);
        both.positions.clear(), both.sentences.clear();
        sleep_ms(6000);
        // Six seconds at one fix a second, with four sentences each, make 24; positions come every
        // 3 s, which makes 2.
        EXPECT_EQ(both.sentences.size(), 24u);
        ASSERT_EQ(both.positions.size(), 2u);
        // 144 bytes are 18 words of 8. Each flag takes the word before its value, so latitude is
        // word 1 (byte 8), longitude word 3, altitude word 5 and uncertainty word 7.
        double fields[18];
        ASSERT_EQ(both.positions[0].copy(reinterpret_cast<char*>(fields), 999), 144u);
        EXPECT_EQ(std::tuple(fields[1], fields[3], fields[5], fields[7]),
                  std::tuple(45.5, 9.25, 120.0, 5.0));
        // The bytes of the flags for latitude, longitude, altitude, uncertainty, speed and time.
        for (const int valid : {0, 16, 32, 48, 64, 96})
            EXPECT_EQ(both.positions[0][valid], 1) << valid;

        // Handles ask for session 1, so a report of session 99 must reach none of them.
        loc_position_ind foreign{};
        foreign.session = 99;
        send(kLocPosition, foreign);
        send_sentence(std::string(400, 'x'));
        sleep_ms(100);
        EXPECT_EQ(both.positions.size(), 2u);
        EXPECT_EQ(both.sentences.back(), std::string(299, 'x'));

        EXPECT_EQ(m2mb_gnss_stop(both.gnss), 1);
        EXPECT_EQ(m2mb_gnss_deinit(both.gnss) + m2mb_gnss_deinit(second.gnss), 2);
        // A closed handle is refused. The destructors still release both, so release meets closed
        // handles, too.
        EXPECT_EQ(m2mb_gnss_deinit(both.gnss), 0);
    });
}

TEST(Gnss, ThreeHundredHandlesHaveASessionEach) {
    run_gnss([] {
        // A deque leaves its elements in place when it grows at the end; the callbacks hold their
        // addresses.
        std::deque<Handle> all;
        // More handles than an 8-bit session number could tell apart. They all use session 1, each
        // with a client of its own.
        for (int i = 0; i < 300; ++i) {
            all.emplace_back(std::initializer_list<std::uint8_t>{0});
            ASSERT_EQ(m2mb_gnss_start(all.back().gnss), 1) << i;
        }
        all.front().positions.clear(), all.back().positions.clear();
        sleep_ms(6000);
        EXPECT_EQ(all.front().positions.size(), 2u);
        EXPECT_EQ(all.back().positions.size(), 2u);
    });
}

TEST(Gnss, SessionsGoOnWhenTheModemsServiceRestarts) {
    run_gnss([] {
        Handle first{0}, second{0}, idle{0};
        EXPECT_EQ(m2mb_gnss_start(first.gnss) + m2mb_gnss_start(second.gnss), 2);
        // The first round only restarts the service. In the others a request of the renewal is
        // refused or lost as well, and has to be repeated.
        for (const char* mishap : {"", "\nfail loc 33 93", "\nfail loc 34 93", "\nlose loc 34"}) {
            script(std::string("down loc\nat 1 up loc") + mishap);
            sleep_ms(500);
            // The service is still away, so this start fails. It must not cancel the session that
            // ran before, which the renewal brings back.
            EXPECT_EQ(m2mb_gnss_start(first.gnss), 0);
            sleep_ms(12'000);
            for (Handle* each : {&first, &second}) each->positions.clear();
            sleep_ms(6000);
            // Exactly two in 6 s: the session neither stayed away nor runs twice.
            EXPECT_EQ(first.positions.size(), 2u) << mishap;
            EXPECT_EQ(second.positions.size(), 2u) << mishap;
        }
        EXPECT_EQ(idle.positions.size(), 0u);
    });
}

TEST(Gnss, AFailedStartLeavesNothingRunning) {
    run_gnss([] {
        Handle handle{};
        EXPECT_EQ(m2mb_gnss_start(handle.gnss), 0);
        EXPECT_EQ(m2mb_gnss_enable(handle.gnss, 2), 0);
        script("fail loc 33 23");
        // The refused registration takes the buffer back, so the start finds no enabled service
        // and fails, too.
        EXPECT_EQ(m2mb_gnss_enable(handle.gnss, 0) + m2mb_gnss_start(handle.gnss), 0);
        configure("LOCATION_ENABLED=0\n");
        EXPECT_EQ(m2mb_gnss_enable(handle.gnss, 0) + m2mb_gnss_enable(handle.gnss, 1), 2);
        EXPECT_EQ(m2mb_gnss_start(handle.gnss), 0);
        handle.positions.clear();
        // Longer than two intervals of 3 s, so a position session left over by the failed start
        // would show.
        sleep_ms(7000);
        EXPECT_EQ(handle.positions.size(), 0u);

        EXPECT_EQ(m2mb_gnss_disable(handle.gnss, 1), 1);
        script("lose loc 34");
        // The answer to the start is lost though the modem may have begun the session. The stop
        // sent afterwards has to end it.
        EXPECT_EQ(m2mb_gnss_start(handle.gnss), 0);
        EXPECT_TRUE(receiver_rests());
        handle.positions.clear();
        EXPECT_EQ(m2mb_gnss_enable(handle.gnss, 1), 1);

        script("fail loc 35 23");
        // The refused stop makes deinit fail, and the handle stays usable.
        EXPECT_EQ(m2mb_gnss_deinit(handle.gnss), 0);
        script("down loc\nat 1 up loc");
        sleep_ms(2000);
        EXPECT_EQ(m2mb_gnss_disable(handle.gnss, 1) + m2mb_gnss_start(handle.gnss), 2);
        sleep_ms(500);
        // The one position is that of the new start. A renewal that had revived the old session
        // would have added more.
        EXPECT_EQ(handle.positions.size(), 1u);
    });
}

TEST(Gnss, AServiceThatWasNotDisabledGoesOn) {
    run_gnss([] {
        Handle handle{0};
        script("lose loc 33");
        // The request to drop the event gets no answer, so the service counts as enabled and its
        // event is registered again. Otherwise the session started next would report nothing.
        EXPECT_EQ(m2mb_gnss_disable(handle.gnss, 0), 0);
        EXPECT_EQ(m2mb_gnss_start(handle.gnss), 1);
        sleep_ms(7000);
        EXPECT_FALSE(handle.positions.empty());
    });
}

TEST(Gnss, AStopEndsPositionsAlsoWhereSentencesWereOnlyEnabled) {
    run_gnss([] {
        Handle handle{0};
        EXPECT_EQ(m2mb_gnss_start(handle.gnss) + m2mb_gnss_enable(handle.gnss, 1), 2);
        // The sentences have no running client here, for which m2mb_gnss_location_stop alone
        // answers a failure.
        EXPECT_EQ(m2mb_gnss_stop(handle.gnss), 1);
        EXPECT_TRUE(receiver_rests());
    });
}

TEST(Gnss, AStartThatTheEngineRefusesFails) {
    run_gnss([] {
        Handle handle{1};
        // A refusal and a late answer fail the start. With the service away for 4 s the wait of 3
        // s ends without an answer, and the start counts.
        for (const char* mishap : {"fail loc 34 23", "late loc 34 1200", "down loc\nat 4 up loc"}) {
            script(mishap);
            const bool is_held = mishap[0] == 'd';
            EXPECT_EQ(m2mb_gnss_start(handle.gnss), is_held) << mishap;
        }
        sleep_ms(10'000);
        EXPECT_FALSE(handle.sentences.empty());

        script("down loc\nat 10 up loc");
        Handle early{1};
        EXPECT_EQ(m2mb_gnss_start(early.gnss), 1);
        sleep_ms(20'000);
        EXPECT_FALSE(early.sentences.empty());
        EXPECT_EQ(m2mb_gnss_enable(early.gnss, 0) + m2mb_gnss_start(early.gnss), 2);
    });
}

TEST(Gnss, AStartThatWasAcceptedBeforeTheServiceCameIsInsistedOn) {
    run_gnss([] {
        for (const char* refusal : {"fail loc 34 93", "lose loc 34"}) {
            // The service comes after 4 s, when the start has already answered 1. The refusal or
            // loss that follows can no longer be told to the caller, so the request must be
            // repeated.
            script(std::string("down loc\nat 4 up loc\n") + refusal);
            Handle handle{1};
            EXPECT_EQ(m2mb_gnss_start(handle.gnss), 1);
            sleep_ms(20'000);
            EXPECT_FALSE(handle.sentences.empty()) << refusal;
        }
    });
}

}  // namespace
