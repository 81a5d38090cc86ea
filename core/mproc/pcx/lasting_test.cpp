/*
 * Puts lasting clients through stops, restarts, lost, late and refused answers, and checks that
 * what they insist on comes back without help from the owner. A `Listener` registers for
 * indications in its `opened` callback, counts what its callbacks see, and proves that it still
 * hears by changing the network. A script brings about the mishap, and the sleep after it gives
 * the client time to recover. The callbacks capture nothing, so they reach their state through the
 * data pointer or through statics.
 */
#include "core/mproc/pcx/lasting.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/testing.h"
#include "core/mproc/pcx/testing.h"
#include "platform/hw/clock.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/nas.h"

namespace {

using pcx::LastingClient;
using testing_kernel::sleep_ms;
using testing_pcx::run;
using testing_pcx::script;

std::uint64_t now_ms() { return hw::clock_now() / 19'200; }

// Wants to hear of the network, as long as it lives.
struct Listener {
    LastingClient nas;
    int opened = 0, gone = 0, agreed = 0, heard = 0;

    // `this` goes out as the callbacks' data, so a listener must stay at its address while the
    // client is open.
    Listener() {
        EXPECT_EQ(kPcxOk, nas.open(kNasService, {.opened = renew,
                                                 .gone = [](void* self) { ++of(self).gone; },
                                                 .indication = hear,
                                                 .data = this}));
    }
    static Listener& of(void* self) { return *static_cast<Listener*>(self); }
    static void renew(void* self) {
        ++of(self).opened;
        nas_indication_register_req request{};
        request.system_info_present = request.system_info = 1;
        // After the increment `agreed` is at least 1, so this returns true and the first agreement
        // ends the asking until the next start.
        of(self).nas.insist(kNasRegisterIndications, request,
                            [](void* owner, const auto&) { return ++of(owner).agreed > 0; });
    }
    static void hear(pcx_client_handle, std::uint32_t, void*, std::uint32_t, void* self) {
        ++of(self).heard;
    }
    // At least one of the two steps changes the network, whatever its state was: if it is at none
    // already, the second still does.
    bool hears() {
        const int before = heard;
        script("net none");
        sleep_ms(100);
        script("net home");
        sleep_ms(100);
        return heard > before;
    }
};

TEST(Lasting, HearsAgainWhateverTheServiceDoes) {
    // `at` counts in seconds, the limits in milliseconds with 100 to spare: `at 25 up nas` has to
    // be made good by 25'100.
    static constexpr struct {
        const char* steps;
        std::uint32_t within_ms;
    } kCases[] = {
        {"down nas\nat 1 up nas", 1100},
        {"down nas\nat 25 up nas", 25'100},
        {"down nas\nup nas", 100},
        {"down nas\nup nas\ndown nas\nat 1 up nas", 1100},
        {"down nas\nlose nas 3\nup nas", 6100},
        {"down nas\nlate nas 3 1500\nup nas", 1600},
        {"down nas\nlate nas 3 6000\nup nas", 6100},
        {"down nas\nfail nas 3 93\nup nas", 1100},
        {"down nas\nfail nas 3 3\nup nas\nat 0.5 fail nas 3 52", 3100},
        {"down nas\nlose nas 3\nat 1 up nas\nat 2 down nas\nat 3 up nas", 3100},
    };
    run([] {
        script("down nas");
        Listener early;
        EXPECT_FALSE(early.nas.is_up());
        EXPECT_FALSE(early.nas.wait_until_up(1000));
        pcx_result_resp response;
        EXPECT_EQ(kPcxNoServer, early.nas.ask(kNasRegisterIndications,
                                              nas_indication_register_req{}, &response, 1000));
        script("at 25 up nas");
        EXPECT_TRUE(early.nas.wait_until_up(30'000));
        for (const auto& c : kCases) {
            SCOPED_TRACE(c.steps);
            Listener late;
            script(c.steps);
            sleep_ms(c.within_ms);
            EXPECT_TRUE(early.hears());
            EXPECT_TRUE(late.hears());
            // The scripts end with the service up, so the last `opened` has no `gone` yet.
            EXPECT_EQ(late.opened, late.gone + 1);
            const int agreed = late.agreed;
            // Twice the longest pause between requests, so one that is still repeated would be
            // answered meanwhile and raise `agreed`.
            sleep_ms(60'000);
            EXPECT_EQ(agreed, late.agreed) << "and is not asked any more";
        }
    });
}

TEST(Lasting, ASilentServiceDelaysNobodyElse) {
    run([] {
        LastingClient dms;
        static bool is_renewed;
        ASSERT_EQ(kPcxOk,
                  dms.open(kDmsService,
                           {.opened =
                                [](void* self) {
                                    static_cast<LastingClient*>(self)->insist<dms_model_resp>(
                                        kDmsGetModel,
                                        [](void*, const auto&) { return is_renewed = true; });
                                },
                            .data = &dms}));
        Listener listener;
        sleep_ms(100);
        // The first start has set it by now; below, only the renewal after the restart may count.
        is_renewed = false;
        // `dms` comes up first and loses its answer. If its renewal held up the common callback
        // thread, the listener would be renewed too late.
        script("down nas\ndown dms\nlose dms 34\nup dms\nup nas");
        sleep_ms(100);
        EXPECT_TRUE(listener.hears());
        // About 300 ms after the restart, as `hears` takes 200 itself: the listener was served
        // while `dms` still had no answer.
        EXPECT_FALSE(is_renewed);
        sleep_ms(6000);
        EXPECT_TRUE(is_renewed);
    });
}

TEST(Lasting, EndsWhatIsRefusedForGoodReplacedOrForgotten) {
    run([] {
        static int answers, models;
        LastingClient dms;
        ASSERT_EQ(kPcxOk, dms.open(kDmsService, {}));
        const auto count = [](void*, const dms_model_resp&) { return ++answers > 0; };
        // Asking again does not help against error 94, so the refusal itself goes to `count`,
        // whose true ends the insistence.
        script("fail dms 34 94");
        dms.insist<dms_model_resp>(kDmsGetModel, count);
        sleep_ms(60'000);
        EXPECT_EQ(1, answers) << "with the refusal";

        // Error 93 is a refusal for now: `take` returns false without calling `count`. The next
        // `insist` with key 0 replaces this one during the pause, while key 7 stands beside it, so
        // `answers` goes from 1 to 2 only.
        script("fail dms 34 93");
        dms.insist<dms_model_resp>(kDmsGetModel, count);
        sleep_ms(100);
        dms.insist<dms_model_resp>(kDmsGetModel,
                                   [](void*, const dms_model_resp&) { return ++models == 3; });
        dms.insist<dms_model_resp>(kDmsGetModel, count, 7);
        sleep_ms(60'000);
        EXPECT_EQ(2, answers) << "only the one with another key";
        EXPECT_EQ(3, models) << "until the owner is content";

        // The answer is due after 1000 ms, but the request is forgotten after 100, so `count` must
        // not see it.
        script("late dms 34 1000");
        dms.insist<dms_model_resp>(kDmsGetModel, count);
        sleep_ms(100);
        dms.forget(kDmsGetModel);
        sleep_ms(60'000);
        EXPECT_EQ(2, answers);
    });
}

TEST(Lasting, MayEndAtEveryMoment) {
    run([] {
        // `ms` is a case number, not a time. Case 6 waits 30 ms before the second restart, case 7
        // waits 30 ms after it, just before the listener is destroyed. The waits reach 190 ms, to
        // hit different stages of the renewal.
        for (int ms = 0; ms < 40; ++ms) {
            script(ms % 4 < 2 ? "down nas\nfail nas 3 93\nup nas"
                              : "down nas\nlate nas 3 20\nup nas");
            Listener listener;
            if (ms % 2 == 0) sleep_ms(ms / 2 * 10);
            script("down nas\nup nas");
            if (ms % 2 != 0) sleep_ms(ms / 2 * 10);
        }
        // From each of its callbacks.
        static LastingClient client;
        static int ended;
        // Closes the client from within its own callback, where waiting for the running callback
        // to return would never end.
        static constexpr auto kEnd = [](void*) {
            client.close();
            ++ended;
        };
        ASSERT_EQ(kPcxOk, client.open(kDmsService, {.opened = kEnd}));
        sleep_ms(100);
        EXPECT_EQ(1, ended);
        ASSERT_EQ(kPcxOk, client.open(kDmsService, {.gone = kEnd}));
        sleep_ms(100);
        script("down dms\nup dms");
        sleep_ms(100);
        EXPECT_EQ(2, ended);
        ASSERT_EQ(kPcxOk, client.open(kDmsService, {}));
        // False asks for a repeat, but the close comes first and must win: a repeat within the 5 s
        // would raise `ended` to 4.
        client.insist<dms_model_resp>(kDmsGetModel, [](void*, const auto&) {
            kEnd(nullptr);
            return false;
        });
        sleep_ms(5000);
        EXPECT_EQ(3, ended);
        EXPECT_FALSE(client.is_open());
    });
}

TEST(Requests, AreLostAfterTheirTime) {
    run([] {
        // `after_ms` holds the start time until the callback replaces it with the time taken, so
        // it is set before `send`.
        struct Asked {
            dms_model_resp response;
            std::uint64_t after_ms = 0;
            int answers = 0;
            std::int32_t error = 1;
        };
        static Asked usual, longer, sooner;
        const auto answered = [](pcx_client_handle, std::uint32_t, void* response, std::uint32_t,
                                 void* data, std::int32_t error) {
            auto& asked = *static_cast<Asked*>(data);
            asked.after_ms = now_ms() - asked.after_ms;
            asked.error = error;
            ++asked.answers;
            EXPECT_EQ(response != nullptr, error == kPcxOk);
        };
        pcx::Client dms;
        ASSERT_EQ(kPcxOk, dms.open(kDmsService, 1000));
        // The delay of 40 s lies between the first two limits: `usual` gives up at 30 s, `longer`
        // still gets its answer.
        struct {
            Asked& asked;
            std::uint32_t limit_ms;
            const char* mishap;
        } const kRequests[] = {{usual, kPcxAnswerMs, "late dms 34 40000"},
                               {longer, 60'000, "late dms 34 40000"},
                               {sooner, 500, "lose dms 34"}};
        for (const auto& [asked, limit_ms, mishap] : kRequests) {
            script(mishap);
            asked.after_ms = now_ms();
            ASSERT_EQ(kPcxOk,
                      dms.send(kDmsGetModel, &asked.response, answered, &asked, nullptr, limit_ms));
            sleep_ms(20);
        }
        // Also covers the late answer to `usual`, 10 s after its timeout; a second callback for it
        // would make the sum below 4.
        sleep_ms(100'000);
        EXPECT_EQ(kPcxTimeout, usual.error);
        EXPECT_NEAR(30'000, usual.after_ms, 20);
        EXPECT_EQ(kPcxOk, longer.error);
        EXPECT_EQ(kPcxTimeout, sooner.error);
        EXPECT_NEAR(500, sooner.after_ms, 20);
        EXPECT_EQ(3, usual.answers + longer.answers + sooner.answers);
    });
}

}  // namespace
