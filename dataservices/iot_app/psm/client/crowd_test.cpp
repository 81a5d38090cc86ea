// Ten clients, four of them in customer modules, vote, change their minds, hang, leave and are
// stopped at random, and the modem refuses, forgets and restarts. The module must go off soon when
// all agree, only then, and come back in time for each of them. Each life is a seed of its own.
#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <random>

#include "core/kernel/module/testing.h"
#include "core/mproc/pcx/client.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "dataservices/iot_app/psm/rtc.h"
#include "platform/hw/clock.h"
#include "platform/modem/idl/dms.h"

namespace {

using testing_kernel::sleep_ms;

constexpr int kLives = 5;
constexpr std::uint32_t kDay = 86'400;
constexpr std::uint32_t kLongestDelayS = 300;  // with a hung client and a modem that refuses

std::mt19937 g_random;
std::uint32_t any(std::uint32_t least, std::uint32_t most) {
    return std::uniform_int_distribution<std::uint32_t>(least, most)(g_random);
}

std::uint32_t up_s() { return hw::clock_now() / 19'200'000; }

// One client and what the test expects of it: in a module if `guest` is set, in the firmware
// otherwise. `vote` and `hangs` record its last vote and whether it still answers, and
// `check_agreement` judges by them.
struct User {
    struct Vote {
        std::uint32_t time, active_s, end_s;
    };

    bool is_registered() const { return id && *id >= 0; }

    void join() {
        if (guest != nullptr) {
            id = guest->put(-1);
            message = guest->put(psm_daemon_status{});
            EXPECT_EQ(guest->ask(kDxiPsmRegister, id, guest->memory->other_routine, message,
                                 guest->memory->routine),
                      0);
        } else {
            EXPECT_EQ(psm_client_register(id, hear), kPsmOk);
        }
        hangs = false;
    }
    // Goes through the module's request or the direct call. Either has to succeed, so users ask
    // only for what their state allows.
    template <typename... Arguments>
    void ask(dxi_psm_request request, psm_result (*call)(std::int32_t, Arguments...),
             Arguments... arguments) {
        EXPECT_EQ(
            guest != nullptr ? guest->ask(request, *id, arguments...) : call(*id, arguments...), 0);
    }
    void leave() {
        ask(kDxiPsmUnregister, psm_client_unregister);
        forget();
    }
    void stop() {
        // The daemon votes for what the module left, so this user counts as unregistered until it
        // joins again.
        guest->stop();
        guest->start();
        forget();
    }
    void forget() {
        *id = -1;
        vote.reset();
    }
    void cancel() {
        ask(kDxiPsmCancel, psm_cancel_power_save);
        vote.reset();
    }
    void agree(std::uint32_t start_s, std::uint32_t end_s) {
        cancel();
        hangs = false;
        // An even number from 0 to 62 lies in the first range of allowed active times, so the vote
        // is not refused for it.
        vote = {psm::now(), 2 * any(0, 31), end_s};
        psm_vote_window window{std::int32_t(vote->active_s), psm_in(start_s), psm_in(end_s), 1};
        ask(kDxiPsmVoteWindow, psm_client_enter_psm_with_range,
            guest != nullptr ? guest->put(window) : &window);
    }
    static void hear(psm_daemon_status* status);

    std::unique_ptr<testing_module::Guest> guest;  // none: a client in the firmware
    std::int32_t own_id = -1;
    std::int32_t* id = &own_id;
    psm_daemon_status* message = nullptr;
    bool hangs = false;
    std::optional<Vote> vote;
};
User g_users[10];

void User::hear(psm_daemon_status* status) {
    for (const User& user : g_users) {
        // Guests answer in their own `on_call`. A user that hangs gives no answer, which is all
        // that hanging means here.
        if (user.guest != nullptr || *user.id != status->client_id || user.hangs) continue;
        if (status->status == kPsmHealthCheck) psm_client_health_check_ack(status->client_id);
    }
}

std::uint32_t g_started;

// When the power has gone: the real-time clock shows when it comes back.
void check_agreement() {
    std::uint32_t wakes = 0;
    pm_rtc_get_armed_alarm(&wakes);
    const std::uint32_t now = g_started + up_s();
    log_line("> off at %u until %u", now, wakes);
    if (wakes <= now) log_line("> bad: nothing wakes it");
    for (const User& user : g_users) {
        const int index = &user - g_users;
        // A hung user without a vote is passed over, since the daemon votes for it; if it voted
        // before it hung, that vote still counts.
        if (!user.is_registered() || (user.hangs && !user.vote)) continue;
        // For a vote at 1000 with 10 active seconds and an end after 500, going off before 1010 is
        // too early, and going off at 1200 needs an alarm no later than 1500. Once 1500 has
        // passed, the vote asks for nothing more.
        if (!user.vote) {
            log_line("> bad: %d has not agreed", index);
        } else if (now < user.vote->time + user.vote->active_s) {
            log_line("> bad: %d was still busy", index);
        } else if (now < user.vote->time + user.vote->end_s &&
                   wakes > user.vote->time + user.vote->end_s) {
            log_line("> bad: too late for %d", index);
        }
    }
}

void do_something(User& user) {
    if (!user.is_registered()) return user.join();
    switch (any(0, 6)) {
        case 0:
            return user.leave();
        case 1:
            return user.guest != nullptr ? user.stop() : user.cancel();
        case 2:
            // Lasts until the user joins or agrees again, for both clear it.
            user.hangs = true;
            return;
        case 3:
            return user.cancel();
        default:
            // Draws 4, 5 and 6 come here. The latest start equals the earliest end, 1000, so the
            // window is never upside down.
            return user.agree(any(100, 1000), any(1000, 5000));
    }
}

void have_a_mishap() {
    constexpr const char* kMishaps[] = {"fail dms 97 23",  "lose dms 97",
                                        "psm rejected 1",  "psm rejected 2",
                                        "fail dms 102 23", "down dms\nat 5 up dms"};
    testing_psm::script(kMishaps[any(0, std::size(kMishaps) - 1)]);
}

void live() {
    // The real-time second at which the hardware clock stood at 0, so that `check_agreement` can
    // tell the time from `up_s()`.
    g_started = psm::now() - up_s();
    std::at_quick_exit(check_agreement);
    pcx::Client dms;  // whose own timer would end each sleep after an hour
    dms_set_psm_config_req request{};
    request.periodic_timer_s_present = 1;
    // Longer than the votes here, which end after 3 days at most.
    request.periodic_timer_s = 30 * kDay;
    pcx_result_resp done;
    EXPECT_EQ(dms.open(kDmsService, 1000), kPcxOk);
    EXPECT_EQ(dms.ask(kDmsSetPsmConfig, request, &done, 1000), kPcxOk);

    for (int i = 0; i < 4; ++i) {
        User& user = g_users[i];
        user.guest = std::make_unique<testing_module::Guest>();
        user.guest->on_call = [&user] {
            if (user.message->status == kPsmHealthCheck && !user.hangs) {
                user.guest->request(kDxiPsmAcknowledge, *user.id);
            }
        };
    }
    for (User& user : g_users) user.join();
    // The power may go before the twenty steps are done, once all have agreed; `check_agreement`
    // judges that as well.
    for (int i = 0; i < 20; ++i) {
        do_something(g_users[any(0, 9)]);
        if (any(0, 9) == 0) have_a_mishap();
        // Half of the pauses stay under the 5 seconds between health checks; the others can span
        // up to six of them.
        sleep_ms(any(0, 1) == 0 ? any(0, 1500) : any(0, 30'000));
    }
    // Hung users stay silent for the daemon to vote for. The rest agree to a start one or two days
    // off, so the power has to go within `kLongestDelayS`.
    for (User& user : g_users) {
        if (user.is_registered() && !user.hangs) user.agree(any(1, 2) * kDay, 3 * kDay);
    }
    sleep_ms(kLongestDelayS * 1000);
    log_line("> bad: it stays on though all agree");
    // `_Exit` skips the `at_quick_exit` handlers, so the agreement is not judged as if the power
    // had gone.
    std::_Exit(0);
}

TEST(Crowd, IsServedTogether) {
    const testing_flash::Folder folder;
    const std::string path = folder.path() + "/life";
    for (int seed = 1; seed <= kLives; ++seed) {
        std::filesystem::remove(path);
        // A life ends its process, so it runs in one of its own and leaves its verdict in the
        // file.
        folder.start([&] {
            log_to_file(path.c_str());
            g_random.seed(seed);
            testing_kernel::run([&] {
                constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
                kron_dxi_init(kNone);
                testing_module::admit();
                testing_psm::start("set psm 1");
                live();
            });
        });
        const std::string log = testing_host::read_file(path);
        // Both conditions are needed: a life that broke down before going off may write no bad
        // line, but it lacks the first.
        ASSERT_TRUE(log.find("> off at ") != log.npos && log.find("> bad") == log.npos)
            << "seed " << seed << "\n"
            << log;
    }
}

}  // namespace
