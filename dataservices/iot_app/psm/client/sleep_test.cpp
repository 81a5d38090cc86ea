// The daemon as its clients and the board see it.
#include <gtest/gtest.h>

#include <sstream>

#include "core/services/time/time.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "dataservices/iot_app/psm/rtc.h"
#include "platform/hw/board.h"
#include "platform/hw/pins.h"
#include "platform/hw/pmic.h"
#include "platform/hw/registers.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/services/testing.h"

namespace {

using testing_kernel::sleep_ms;
using testing_psm::script;

// Plays whole lives of the module, with the real daemon, a scripted modem and clients on a
// simulated clock, and compares what the clients and the board saw with a short expected story. A
// test's body joins, votes and scripts the modem; note logs the statuses, and life condenses the
// log. The cases of kCases each start on a fresh flash folder, while many later tests run several
// lives on one folder, where the order counts: settings, known clients and alarms carry over. This
// flag is what note consults; bodies clear it to play silent clients and do not set it again.
bool answers_checks = true;

// Health checks are answered or ignored here but never logged, so they do not show in a story. A
// reason of 0 is left out: status 6 of client 0 gives "0:6", status 1 with reason 3 gives "0:1/3".
void note(psm_daemon_status* message) {
    if (message->status != kPsmHealthCheck) {
        // The temporary string behind c_str() lives until the whole call has ended, so the pointer
        // holds while the line is written.
        log_line("> %d:%u%s", message->client_id, message->status,
                 message->reason != 0 ? ("/" + std::to_string(message->reason)).c_str() : "");
    } else if (answers_checks) {
        psm_client_health_check_ack(message->client_id);
    }
}

// The pause lets the first status arrive before the body goes on, which keeps the order of a story
// stable. Numbers are given from 0 upwards, and bodies rely on that when they write 0 or 1 instead
// of keeping the result.
std::int32_t join() {
    std::int32_t id = -1;
    psm_client_register(&id, note);
    sleep_ms(10);
    return id;
}

// Without an end, or with one before the start, the window shrinks to its start: vote(id, 30, 600)
// stays active for 30 s and asks to wake at exactly 600 s, while vote(0, 0, 100, 200) allows 100
// to 200 s. The result of the call is dropped, as refusals are to be seen in the story.
void vote(std::int32_t id, std::int32_t active_s, std::uint32_t start_s, std::uint32_t end_s = 0,
          bool needs_modem = true) {
    psm_vote_window window{active_s, psm_in(start_s), psm_in(std::max(start_s, end_s)),
                           needs_modem};
    psm_client_enter_psm_with_range(id, &window);
    sleep_ms(10);
}

// Each "CLIENT:STATUS[/REASON]", then what the modem was asked for, and how the life ended.
std::string life(const testing_flash::Folder& folder, const std::string& steps,
                 const std::function<void()>& body) {
    const std::string log = testing_psm::live(folder, steps, [&] {
        body();
        // Time for the daemon to act on the last step. If the module goes off meanwhile, the life
        // ends here; if not, the story has no "off".
        sleep_ms(40'000);
    });
    constexpr std::pair<std::string_view, const char*> kLines[] = {
        {"> ", ""},
        {"modem: power saving for ", "modem "},
        {"power off for ", "off "},
        {"hibernation for ", "hibernation "},
    };
    std::string story;
    // The log is read once for each prefix, so a story is grouped by kind and not by time: all
    // statuses come first, then the modem's requests, then the end. In "0:4 0:3 modem 600" the
    // modem may well have been asked before the 0:4.
    for (const auto& [start, word] : kLines) {
        std::istringstream lines(log);
        for (std::string line; std::getline(lines, line);) {
            if (!line.starts_with(start)) continue;
            line.erase(0, start.size());
            // Only the first word after the prefix is kept, which drops units and details.
            // Whatever a test logs itself must therefore contain no space.
            story += (story.empty() ? "" : " ") + (word + line.substr(0, line.find(' ')));
        }
    }
    return story;
}

std::string file(const testing_flash::Folder& folder, const char* name) {
    return testing_host::read_file(folder.path() + "/files/ril/psm/" + name);
}

// The steps run after "set psm 1", so a case can undo that with "set psm 0". The config becomes
// the server_config file. The body is a plain function pointer, which a lambda converts to only if
// it captures nothing.
struct Case {
    const char* name;
    const char *steps, *config;
    void (*body)();
    const char* story;
};

// The numbers follow from the votes. With 30 s active and a wake at 600 s, the modem is asked for
// 570 s, and the module is off for 556: one second goes by with the modem and 13 are kept for the
// boot. An own delay of 100 gives 600 - 100 - 1 = 499. An inactivity timer of 4294968 s exceeds 32
// bits of milliseconds by 704, so a wrapped one would fire within a second and spoil the empty
// story.
constexpr Case kCases[] = {
    {"Cancelled", "", "",
     [] {
         vote(join(), 30, 600);
         sleep_ms(20'000);
         psm_cancel_power_save(0);
     },
     "0:6 0:2 0:3"},
    {"AfterTheActiveTime", "", "", [] { vote(join(), 30, 600); }, "0:6 0:2 0:4 modem 570 off 556"},
    {"Refusals", "", "",
     [] {
         join();
         vote(join(), 60, 30);
         vote(1, 0, 0);
         vote(1, 0, 10);
         vote(1, 0, 20);
         sleep_ms(11'000);
         vote(1, 0, 20);
         // Months outside 1 to 12: each of the two votes adds one "0:1/3" to the end of the story.
         for (const std::uint16_t month : {0, 13}) {
             const psm_vote_times times{0, 1, {kPsmCalendar, {2030, month, 1, 0, 0, 0, 0}, 0}};
             psm_client_enter_power_save(0, &times);
         }
     },
     "0:6 1:6 1:1/3 1:1/4 0:1/3 0:1/3"},
    // Who is at work still answers the health checks, and is not voted for.
    {"RefusedAsIfItWereSwitchedOff", "", "",
     [] {
         join();
         script("psm rejected 1");
     },
     "0:6 0:1/2"},
    {"BoundedByTheAbsentClientWhichDoesNotSleepAlone", "", "",
     [] {
         const psm_vote_window absent{0, psm_in(300), psm_in(400), 1};
         psm_client_announce(&absent);
         // Alone, the absent client's vote does not put the module to sleep in these 20 s. They
         // still count: its window's end at 400 s is 380 s away when the other votes for 600, and
         // bounds the sleep.
         sleep_ms(20'000);
         vote(join(), 0, 600);
     },
     "0:6 0:2 0:4 modem 380 off 366"},
    {"AbsentNoMoreIsNoChangeOfMind", "", "",
     [] {
         const psm_vote_window absent{0, psm_in(300), psm_in(400), 1};
         psm_client_announce(&absent);
         vote(join(), 30, 600);
         join();
         psm_client_announce(nullptr);
         // Client 0 voted first and has 30 s of active time, so the sleep begins when those are
         // over, with 570 s left.
         vote(1, 0, 600);
     },
     "0:6 0:2 1:6 1:2 0:2 1:4 0:4 modem 570 off 556"},
    {"CancelledOnTheWay", "", "",
     [] {
         vote(join(), 0, 600);
         // Half a second is before status 4 is sent, the 1050 ms of the next case are just after
         // it. Both cancellations come in time, so neither story has an "off".
         sleep_ms(500);
         psm_cancel_power_save(0);
     },
     "0:6 0:2 0:3 modem 600"},
    {"CancelledAtTheFarewell", "", "",
     [] {
         vote(join(), 0, 600);
         sleep_ms(1050);
         psm_cancel_power_save(0);
     },
     "0:6 0:2 0:4 0:3 modem 600"},
    {"JoinedOnTheWay", "", "", [] { vote(join(), 0, 600), join(); },
     "0:6 0:2 1:6 1:3 0:3 modem 600"},
    {"AnnouncedAgain", "", "",
     [] {
         vote(join(), 0, 14);
         // The first vote of 14 s leaves nothing after the second with the modem and the 13 for
         // the boot, so the module stays on. After those 14 s have passed, the same client can
         // vote anew.
         sleep_ms(15'000);
         vote(0, 0, 600);
     },
     "0:6 0:2 0:3 0:2 0:4 modem 14 modem 600 off 586"},
    {"RefusedByTheModem", "fail dms 97 23", "",
     [] {
         vote(join(), 0, 600);
         // The modem is asked again after a minute, when 540 of the 600 s are left. The 40 s that
         // life adds would not reach that far.
         sleep_ms(60'000);
     },
     "0:6 0:2 0:4 modem 540 off 526"},
    {"RejectedByTheModem", "", "",
     [] {
         vote(join(), 0, 600);
         script("psm rejected 2");
         sleep_ms(60'000);
     },
     "0:6 0:2 0:1/2 0:4 modem 600 modem 540 off 526"},
    {"NotYetRegistered", "fail dms 3 93", "", [] { vote(join(), 30, 600); },
     "0:6 0:2 0:4 modem 570 off 556"},
    {"WhileItsServiceRestarts", "", "",
     [] {
         vote(join(), 30, 600);
         script("down dms\nat 20 up dms");
     },
     "0:6 0:2 0:4 modem 570 off 556"},
    {"ItsServiceForgetsTheRequest", "", "",
     [] {
         vote(join(), 0, 600);
         // Three seconds without the service and a minute until the next request make 63, hence
         // the second request for 537 s.
         script("down dms\nat 3 up dms");
         sleep_ms(60'000);
     },
     "0:6 0:2 0:4 modem 600 modem 537 off 523"},
    {"ReadyForOlderVotesOnly", "", "",
     [] {
         join();
         script("psm ready 7200");
         sleep_ms(1000);
         // The modem became ready a second before this vote, and that readiness does not serve it:
         // the modem is not asked and the module stays on.
         vote(0, 60, 600);
     },
     "0:6 0:3 0:2"},
    {"ActiveTimesRunFromTheirVotes", "", "",
     [] {
         join(), join();
         vote(0, 1860, 86'400);
         // Client 0's active time of 1860 s has 10 s left when client 1 votes. Counted from its
         // own vote, it leaves 86400 - 1860 = 84540 s, which is sooner than client 1's 86390.
         sleep_ms(1'850'000);
         vote(1, 0, 86'400);
     },
     "0:6 1:6 1:2 0:2 1:4 0:4 modem 84540 off 3587"},
    {"SilentDuringALongActiveTime", "", "",
     [] {
         answers_checks = false;
         join();
         vote(join(), 180, 86'400);
         sleep_ms(200'000);
     },
     "0:6 1:6 1:2 0:2 1:2 0:2 1:4 0:4 modem 80 off 66"},
    {"SwitchedOnLater", "set psm 0", "INACTIVITY_TIMER=30", [] { script("set psm 1"); },
     "modem 120 off 106"},
    {"SwitchedOnBeforeTheModemReportsIt", "set psm 0\nfail dms 3 93\nat 0.5 set psm 1", "",
     [] {
         sleep_ms(5000);
         vote(join(), 30, 600);
     },
     "0:6 0:2 0:4 modem 570 off 556"},
    {"ByTheCalendar", "", "",
     [] {
         // The clock of a fresh folder begins at midnight of this day, so one o'clock is 3600 s
         // away.
         const psm_vote_times times{0, 1, {kPsmCalendar, {2024, 1, 1, 1, 0, 0, 0}, 0}};
         psm_client_enter_power_save(join(), &times);
     },
     "0:6 0:2 0:4 modem 3600 off 3586"},
    {"ByTheTimeOfDay", "", "",
     [] {
         time_init();
         time_init_conf();
         const auto wish = [](std::uint16_t hour) {
             const time_julian_type moment{2070, 1, 1, hour, 0, 0, 0};
             const psm_vote_times times{0, 1, {kPsmCalendar, moment, 0}};
             psm_client_enter_power_save(0, &times);
         };
         const time_julian_type now{2070, 1, 1, 12, 0, 0, 0};
         time_set_julian(&now);
         join();
         // The clock stands at 12: the hour 11 is past and refused with "0:1/3", the hour 13 is
         // accepted and gives 3600 s.
         for (const std::uint16_t hour : {11, 13}) wish(hour);
     },
     "0:6 0:1/3 0:2 0:4 modem 3600 off 3586"},
    {"NotEnabled", "set psm 0", "INACTIVITY_TIMER=1",
     [] {
         // Three grounds for sleep are tried in turn: a vote, a client that does not answer, and
         // an inactivity timer of one second once the client has left. With power saving off, none
         // may lead to an "off".
         answers_checks = false;
         vote(join(), 0, 600);
         sleep_ms(60'000);
         psm_client_unregister(0);
     },
     "0:1/1 0:6 0:1/1"},
    {"SwitchedOffAndOn", "", "",
     [] {
         join();
         vote(join(), 0, 600);
         script("set psm 0\nat 1 set psm 1");
         sleep_ms(2000);
         // Client 1's vote was dropped when power saving went off. Client 0's new vote therefore
         // stands alone and must not put the module to sleep.
         vote(0, 0, 600);
     },
     "0:6 1:6 1:12 0:12 1:11 0:11"},
    {"Silent", "", "",
     [] {
         answers_checks = false;
         join();
     },
     "0:6 0:2 0:4 modem 120 off 106"},
    {"WhoVotesIsNotSilent", "", "",
     [] {
         answers_checks = false;
         const std::int32_t id = join();
         sleep_ms(15'000);
         // The vote comes while the client has not yet been given up as silent. Its own 600 s
         // apply then, and not the 120 of the case before.
         vote(id, 30, 600);
     },
     "0:6 0:2 0:4 modem 570 off 556"},
    {"SilentAgainAfterACancelledVote", "", "",
     [] {
         answers_checks = false;
         join(), join();
         vote(1, 120, 600);
         sleep_ms(30'000);
         psm_cancel_power_save(1);
         sleep_ms(150'000);
     },
     "0:6 1:6 1:2 0:2 1:3 0:3 1:2 0:2 1:4 0:4 modem 120 off 106"},
    {"SilentWhileRequestsPileUp", "", "",
     [] {
         answers_checks = false;
         join();
         sleep_ms(9500);
         script("lose dms 96\nset psm 0\nset psm 1");  // the daemon waits for the modem
         sleep_ms(100);
         // These pile up while the daemon is stuck waiting. However many there are, the daemon
         // must go on afterwards and still find the client silent, since it answers no later
         // check.
         for (int i = 0; i < 60; ++i) psm_client_health_check_ack(0);
     },
     "0:6 0:12 0:11 0:2 0:4 modem 120 off 106"},
    {"AskedAgainWhenEnabled", "set psm 0", "",
     [] {
         join();
         script("set psm 1");
     },
     "0:1/1 0:6 0:11"},
    {"TheLastUndecidedLeaves", "", "",
     [] {
         join();
         vote(join(), 0, 600);
         // Client 1's vote was waiting for client 0 only. With that one gone it takes effect at
         // once, and the story has no further status for client 0.
         psm_client_unregister(0);
     },
     "0:6 1:6 1:2 1:4 modem 600 off 586"},
    {"PulledToTheWindowsEnd", "", "",
     [] {
         for (int i = 0; i < 3; ++i) join();
         // The earliest end decides: 200 s is the latest moment that keeps client 0's window, it
         // lies in client 1's, and client 2 would have slept on until 500.
         vote(0, 0, 100, 200), vote(1, 0, 150, 400), vote(2, 0, 500, 900);
     },
     "0:6 1:6 2:6 2:2 1:2 0:2 2:4 1:4 0:4 modem 200 off 186"},
    {"NotPulled", "", "PSM_PULL_DEFAULT_DURATION=120",
     [] {
         join(), join();
         // With this setting the wake stays at client 0's start of 150 s, although its window
         // reaches to 200.
         vote(0, 0, 150, 200), vote(1, 0, 500, 900);
     },
     "0:6 1:6 1:2 0:2 1:4 0:4 modem 150 off 136"},
    {"Hibernation", "", "HIBERNATION_THRESHOLD=586", [] { vote(join(), 0, 600); },
     "0:6 0:2 0:4 modem 600 hibernation 586000"},
    {"TooShortForTheBoot", "", "", [] { vote(join(), 0, 14); }, "0:6 0:2 0:3 modem 14"},
    {"OwnBootDelay", "", "BOOTUP_DELAY=100", [] { vote(join(), 0, 600); },
     "0:6 0:2 0:4 modem 600 off 499"},
    // The clock begins at 1,388,102,400, which leaves 17 after a division by 53.
    {"TheModemsDelayAndWindow", "set psm_boot 5\nset psm_window 53", "BOOTUP_DELAY=100",
     [] { vote(join(), 0, 600); }, "0:6 0:2 0:4 modem 600 off 611"},
    {"TheModemsShorterTimer", "", "", [] { vote(join(), 0, 9000); },
     "0:6 0:2 0:4 modem 9000 off 3587"},
    {"OutOfServiceWithClients", "", "",
     [] {
         join(), join();
         script("psm out\npsm rejected 2\nsend dms 98 01040006000000\nsend dms 98 0104000000");
         sleep_ms(10);
         // Who joins while there is no service is told so as well: its 6 is followed by an 8.
         join();
     },
     "0:6 1:6 1:8 0:8 1:1/2 0:1/2 2:6 2:8"},
    {"OutOfServiceAlone", "", "", [] { script("psm limited"); }, "modem 120 off 106"},
    {"Inactive", "", "INACTIVITY_TIMER=30", [] {}, "modem 120 off 106"},
    {"InactiveAgainAfterARejection", "", "INACTIVITY_TIMER=30",
     [] {
         // The 200 ms beyond the inactivity timer let the first request for 120 s reach the modem,
         // but not yet the switching off, so the rejection falls in between.
         sleep_ms(30'200);
         script("psm rejected 2\nfail dms 97 23");
         sleep_ms(60'000);
     },
     "modem 120 modem 120 off 106"},
    {"InactiveForLong", "", "INACTIVITY_TIMER=4294968", [] {}, ""},
    {"AClientStopsTheInactivityTimer", "", "INACTIVITY_TIMER=30", [] { join(); }, "0:6"},
    {"ReadyEndsTheActiveTime", "", "",
     [] {
         vote(join(), 120, 600);
         // The modem's readiness ends the active time of 120 s early; otherwise the life would be
         // over before it, as it lasts only 40 s more. It also bounds the sleep to 300 s, off for
         // 286.
         script("psm ready 300");
     },
     "0:6 0:2 0:4 modem 300 off 286"},
    {"AutoReadyWithoutATimer", "", "",
     [] {
         vote(join(), 120, 600);
         script("send dms 98 01040005000000");
     },
     "0:6 0:2"},
    {"TheModemSetsTheAlarm", "set psm_version 2", "",
     [] {
         vote(join(), 0, 600);
         // The modem takes 10 s to be ready, so 590 are left. As it sets the alarm itself, only
         // the one second goes off that and nothing for the boot: 589. If its answer is lost, as
         // in the next case, the margin of 14 is back: 576.
         script("at 10 psm ready 3600");
     },
     "0:6 0:4 modem 590 off 589"},
    {"TheModemsAnswerIsLost", "set psm_version 2", "",
     [] {
         vote(join(), 0, 600);
         script("at 10 lose dms 97\nat 10 psm ready 3600");
     },
     "0:6 0:4 modem 590 off 576"},
    {"TheModemsVoteHasExpired", "", "",
     [] {
         join();
         script("psm ready 600");
         // Longer than the 600 s the modem was ready for, so the new vote has the modem asked once
         // more.
         sleep_ms(700'000);
         vote(0, 0, 600);
     },
     "0:6 0:3 0:2 0:4 modem 600 off 586"},
    {"TheModemsVoteHasGoneWithPowerSaving", "", "",
     [] {
         join();
         script("psm ready 7200\nat 1 set psm 0\nat 3 set psm 1");
         sleep_ms(10'000);
         vote(0, 0, 600);
     },
     "0:6 0:3 0:12 0:11 0:2 0:4 modem 600 off 586"},
    {"AChangeNeedNotTellTheSwitch", "", "",
     [] {
         join();
         script("fail dms 96 94\nsend dms 103 10010000");
         sleep_ms(1000);
         script("send dms 103 1104000A000000");
         sleep_ms(1000);
         vote(0, 0, 600);
     },
     "0:6 0:12 0:11 0:2 0:4 modem 600 off 586"},
    {"TheModemAsksTooEarly", "set psm_version 2", "",
     [] {
         join();
         script("psm ready 3600");
     },
     "0:6 0:3"},
    {"TheModemAloneSwitchesItOnForThePeriodicUpdate", "set psm_version 2", "",
     [] { script("psm ready 3600"); }, "modem 4294967295 off 3599"},
    {"NoModeMeansOnline", "fail dms 45 94", "", [] { vote(join(), 0, 600); },
     "0:6 0:2 0:4 modem 600 off 586"},
    {"AModemThatIsNotOnlineIsNotAsked", "", "",
     [] {
         // Without a request to the modem its second is saved too: 600 - 13 = 587.
         script("send dms 1 14040001000000");
         vote(join(), 0, 600);
     },
     "0:6 0:2 0:4 off 587"},
};

class Daemon : public testing::TestWithParam<Case> {};

TEST_P(Daemon, Decides) {
    const testing_flash::Folder folder;
    testing_psm::put(folder, "server_config", GetParam().config);
    EXPECT_EQ(life(folder, std::string("set psm 1\n") + GetParam().steps, GetParam().body),
              GetParam().story);
}
// GoogleTest finds this by the argument's type, and PrintToStringParamName turns its output into
// the test's name. The names must therefore be unique and made of letters, digits and underscores.
void PrintTo(const Case& one, std::ostream* out) { *out << one.name; }
INSTANTIATE_TEST_SUITE_P(, Daemon, testing::ValuesIn(kCases), testing::PrintToStringParamName());

TEST(Sleep, ComesWhateverTheModemsServiceDoes) {
    for (const auto& mishap : testing_modem::mishaps("dms", kDmsService)) {
        const testing_flash::Folder folder;
        const std::string story = life(folder, "set psm 1", [&] {
            vote(join(), 30, 600);
            script(mishap.first);
            sleep_ms(60'000);
        });
        // How often the modem is asked and for how long depends on the mishap, so only the
        // essentials are compared. As statuses precede requests in a story, "0:4 modem" means that
        // 4 was the client's last status and that the modem was asked.
        EXPECT_NE(story.find("0:4 modem"), story.npos) << mishap.first << story;
        EXPECT_NE(story.find(" off "), story.npos) << mishap.first << story;
    }
}

void tell_start() {
    std::uint8_t reason = 0;
    pm_comm_read_byte(hw::kPmicSlave, hw::kPmicPowerOn + hw::kPowerOnReason, &reason);
    // Commas instead of spaces keep this one word for life. The clock's last five digits are
    // enough to compare the lives: 1,388,102,400 gives 2400.
    log_line("> at-%u,by-%x,boot-%u", psm::now() % 100'000, reason, hw::read32(hw::kBootReason));
}

TEST(Sleep, TheNextLifeBeginsAtTheAlarmAndNeedsNoModem) {
    const testing_flash::Folder folder;
    const auto one_vote = [] {
        tell_start();
        vote(join(), 0, 600);
    };
    EXPECT_EQ(life(folder, "set psm 1", one_vote),
              "at-2400,by-40,boot-0 0:6 0:2 0:4 modem 600 off 586");
    // The explicit length makes the terminating zero a part of the comparison.
    EXPECT_EQ(file(folder, "modem_flag"), std::string("1\0", 2));
    EXPECT_EQ(file(folder, "psm_nv_backup.txt"),
              "PSM_ENABLED=1\nPSM_THRESHOLD=60\nPSM_OOS_DURATION=120\nPSM_RANDOMIZATION_WINDOW=0\n"
              "PSM_PERIODIC_TAU_TIMER=0\nPSM_PERIODIC_TAU_RCVD_TIME=0\nPSM_APP_ACTIVE_TIME=0\n"
              "PSM_BOOTUP_DELAY=-1\nPSM_MODEM_CAP_VERSION=1\nPSM_JOINED=1\n");

    // Sleeps up to this threshold become hibernation, as 587 s do here; the log gives those in
    // milliseconds.
    testing_psm::put(folder, "server_config", "HIBERNATION_THRESHOLD=700");
    // Nothing in these steps switches power saving on, and the modem's service is down: the daemon
    // has only the backup file of the life before. This life begins at 2400 + 1 + 586 = 2987, and
    // the next one at 2987 + 11 + 587 = 3585.
    EXPECT_EQ(life(folder, "down dms",
                   [] {
                       tell_start();
                       sleep_ms(11'000);
                       vote(join(), 0, 600, 0, false);
                   }),
              "at-2987,by-4,boot-200 0:7 0:2 0:4 hibernation 587000");
    EXPECT_EQ(file(folder, "modem_flag"), std::string("0\0", 2));
    EXPECT_EQ(life(folder, "", tell_start), "at-3585,by-4,boot-100");
}

// An application may be set to start up to a minute late, and the module wakes for it, too.
TEST(Sleep, WhoWasThereBeforeMayJoinLate) {
    const testing_flash::Folder folder;
    const auto second_joins_after = [&](std::uint32_t seconds) {
        return life(folder, "set psm 1", [=] {
            // In the first life the 30 s of active time keep the module on until the second client
            // has joined.
            vote(join(), seconds == 0 ? 30 : 0, 3000);
            if (seconds != 0) sleep_ms(seconds * 1000);
            vote(join(), 0, 600);
        });
    };
    EXPECT_EQ(second_joins_after(0), "0:6 0:2 1:6 1:2 0:2 1:4 0:4 modem 570 off 556");
    EXPECT_EQ(second_joins_after(60), "0:6 1:6 1:2 0:2 1:4 0:4 modem 600 off 586");
    // The daemon waits 90 s for the second client and then sleeps with 3000 - 90 = 2910 s left,
    // before that client comes.
    EXPECT_EQ(second_joins_after(200), "0:6 0:2 0:4 modem 2910 off 2896") << "it may be no more";
    // The life before ended with one client, so nobody is waited for now, and the first vote takes
    // effect at once.
    EXPECT_EQ(second_joins_after(60), "0:6 0:2 0:4 modem 3000 off 2986");
}

// The modem alone would let the module sleep.
TEST(Sleep, TheOnlyOneMayJoinLate) {
    for (const std::string version : {"1", "2"}) {
        for (const char* news : {"psm ready 3600", "psm limited"}) {
            const testing_flash::Folder folder;
            const auto joins_after = [&](std::uint32_t seconds) {
                return life(folder, "set psm 1\nset psm_version " + version, [=] {
                    if (seconds != 0) script(news);
                    sleep_ms(seconds * 1000);
                    vote(join(), 0, 600);
                    script("at 10 psm ready 3600");
                });
            };
            // The order matters: the life with 0 leaves a known client in the folder, for which
            // the one with 60 must wait in spite of the modem's news.
            for (const std::uint32_t seconds : {0, 60}) {
                const std::string story = joins_after(seconds);
                EXPECT_NE(story.find("0:4 modem"), story.npos) << version << news << ": " << story;
            }
        }
    }
}

TEST(Sleep, WhoNeverJoinsAgainIsWaitedForOnce) {
    const testing_flash::Folder folder;
    constexpr char kSteps[] = "set psm 1\nset psm_threshold 30";
    const auto without_network = [&] {
        return life(folder, kSteps, [] {
            script("psm limited");
            sleep_ms(60'000);
        });
    };
    life(folder, kSteps, [] { vote(join(), 0, 600); });
    // The client of the first life is still expected here, which leaves 10 s less than in the life
    // after it, where it is forgotten.
    EXPECT_EQ(without_network(), "modem 50 off 36");
    EXPECT_EQ(without_network(), "modem 60 off 46");
}

// The silent one's vote pauses the health check for two hours.
TEST(Sleep, WhoLeavesBesideASilentOneKeepsItOnForAMomentOnly) {
    const testing_flash::Folder folder;
    const auto third_leaves_after = [&](std::uint32_t seconds) {
        return life(folder, "set psm 1\nset psm_threshold 3600", [=] {
            answers_checks = false;
            join();
            vote(join(), 60, 9000);
            vote(join(), 0, 9000);
            // After 70 s client 1's active time of 60 s is over, and client 2 still hears the
            // status 4. After 45 s it leaves within that time and hears none.
            sleep_ms(seconds * 1000);
            psm_client_unregister(2);
            sleep_ms(60'000);
        });
    };
    EXPECT_EQ(third_leaves_after(70), "0:6 1:6 2:6 2:2 1:2 0:2 2:4 1:4 0:4 modem 7160 off 3587");
    EXPECT_EQ(third_leaves_after(45),
              "0:6 1:6 2:6 2:2 1:2 0:2 1:2 0:2 1:4 0:4 modem 7200 off 3587");
}

// The minutes are not carried into the hour, so the sum must stay below 60. Callers use it near
// the start of the simulated hour or with few minutes.
void set_alarm(std::uint16_t minutes) {
    pm_rtc_julian record;
    pm_rtc_rw_in_mode(kRtc24Hours, kRtcRead, &record);
    record.minute += minutes;
    EXPECT_EQ(pm_rtc_alarm_rw_in_mode(kRtc24Hours, kRtcWrite, 1, &record), kPmOk);
}

TEST(Sleep, SomebodysAlarmWakesItOverAllSleeps) {
    const testing_flash::Folder folder;
    EXPECT_EQ(life(folder, "set psm 1",
                   [&] {
                       EXPECT_NE(psm_rtc_set_alarm(UINT32_MAX), 0) << "the chip refuses it";
                       EXPECT_FALSE(psm_rtc_has_lent_alarm());
                       set_alarm(15);
                       vote(join(), 0, 600);
                       flash::fill_disk_at(1);
                   }),
              "0:6 0:2 0:4 modem 600 off 586");
    // The alarm is set for 900 s. The first life took 1 + 586 of them, so 313 remain, less the
    // second with the modem: 312. The third life finds the alarm spent and sleeps its full 586.
    EXPECT_EQ(life(folder, "", [] { vote(join(), 0, 600); }), "0:6 0:2 0:4 modem 600 off 312");
    EXPECT_EQ(life(folder, "", [] { vote(join(), 0, 600); }), "0:6 0:2 0:4 modem 600 off 586");
}

TEST(Sleep, SomebodysAlarmWakesItAlsoWhereTheModemSetsTheAlarm) {
    const testing_flash::Folder folder;
    const auto one_life = [&](const std::function<void()>& first) {
        return life(folder, "set psm 1\nset psm_version 2", [&] {
            first();
            vote(join(), 0, 600);
            script("at 10 psm ready 3600");
        });
    };
    const auto cancelled = [] {
        set_alarm(15);
        vote(join(), 0, 300);
        script("psm ready 3600");
        sleep_ms(500);
        psm_cancel_power_save(0);
        sleep_ms(1000);
        psm_client_unregister(0);
    };
    EXPECT_EQ(one_life(cancelled), "0:6 0:3 0:6 0:2 0:4 modem 300 modem 899 modem 600 off 599");
    // About 299 s remain until the alarm at 900, and the modem is ready only after 10 of them: 289
    // s are asked for and 288 spent off.
    EXPECT_EQ(one_life([] {}), "0:6 0:4 modem 289 off 288");
    EXPECT_EQ(one_life([] {}), "0:6 0:4 modem 590 off 589");
}

TEST(Sleep, AnAlarmAtTheVotesEndWakesItOnce) {
    const testing_flash::Folder folder;
    // Ten minutes are the very 600 s of the vote. Somebody's alarm is kept to the second, without
    // the 13 s for the boot, and the next life must not meet it again.
    EXPECT_EQ(life(folder, "set psm 1", [] { set_alarm(10), vote(join(), 0, 600); }),
              "0:6 0:2 0:4 modem 600 off 599");
    EXPECT_EQ(life(folder, "", [] { vote(join(), 0, 600); }), "0:6 0:2 0:4 modem 600 off 586");
}

// Who votes first and sets the alarm then has it all the same, and the vote holds.
TEST(Sleep, AnAlarmThatIsSetWhileTheModemFallsAsleepStands) {
    for (const char* version : {"1", "2"}) {
        const testing_flash::Folder folder;
        const auto seconds_off = [&](void (*last)()) {
            const std::string story =
                life(folder, "set psm 1\nset psm_version " + std::string(version), [&] {
                    vote(join(), 0, 600);
                    script("psm ready 3600");
                    // Half a second after the vote the modem has been asked but the module is
                    // still on, so the alarm changes in the middle of falling asleep.
                    sleep_ms(500);
                    last();
                });
            const std::size_t off = story.find("off ");
            // Skips the four characters of "off " and reads the number; -1 says that the module
            // stayed on, which no expectation accepts.
            return off != story.npos ? std::atoi(&story[off + 4]) : -1;
        };
        EXPECT_NEAR(seconds_off([] { set_alarm(15); }), 586, 1) << version;
        // The lives build on each other: this one wakes for the alarm that the one before has set
        // for 900 s, the next sets one that precedes its vote, and the last takes it away again.
        EXPECT_NEAR(seconds_off([] {}), 312, 1) << version;
        EXPECT_NEAR(seconds_off([] { set_alarm(5); }), 299, 1) << version;
        EXPECT_NEAR(seconds_off([] { pm_rtc_disable_alarm1(); }), 586, 1) << version;
    }
}

// What an earlier life would have left behind. With the modem's service down, nothing else tells
// the daemon that power saving is on.
constexpr char kEnabled[] = "PSM_ENABLED=1\nPSM_THRESHOLD=50";

TEST(Sleep, AModemThatIsAwaySetsNoAlarm) {
    const testing_flash::Folder folder;
    testing_psm::put(folder, "psm_nv_backup.txt",
                     std::string(kEnabled) + "\nPSM_MODEM_CAP_VERSION=2");
    EXPECT_EQ(life(folder, "down dms",
                   [] {
                       // By now the daemon has stopped looking for the modem, and the client is
                       // greeted with 7 instead of 6. The module then sets its own alarm, with 13
                       // s for the boot, although the file names a modem of version 2.
                       sleep_ms(13'000);
                       vote(join(), 0, 600);
                   }),
              "0:7 0:2 0:4 off 587");
}

TEST(Sleep, TwentyClientsHearAllStatuses) {
    const testing_flash::Folder folder;
    testing_psm::put(folder, "psm_nv_backup.txt", kEnabled);
    std::string expected;
    for (int i = 0; i < 20; ++i) expected += std::to_string(i) + ":7 ";
    for (const char* status : {":2 ", ":4 "}) {
        // Statuses go out from the highest number down, and not before the last of the twenty has
        // voted.
        for (int i = 19; i >= 0; --i) expected += std::to_string(i) + status;
    }
    EXPECT_EQ(life(folder, "down dms",
                   [] {
                       sleep_ms(13'000);
                       for (int i = 0; i < 20; ++i) join();
                       for (int i = 0; i < 20; ++i) vote(i, 0, 600);
                   }),
              expected + "off 587");
}

TEST(Sleep, WhatTheDaemonDoesNotHearOfIsNoSuccess) {
    const testing_flash::Folder folder;
    testing_psm::put(folder, "psm_nv_backup.txt", kEnabled);
    const std::string story = life(folder, "down dms", [] {
        // The daemon takes no requests yet: it is still looking for the modem.
        std::int32_t id = 0;
        while (psm_client_register(&id, note) == kPsmOk) psm_client_health_check_ack(id);
        // The refused call has written its number too, so 12 means that clients 0 to 11 are
        // registered and the thirteenth is not.
        EXPECT_EQ(id, 12);
        EXPECT_EQ(psm_client_unregister(0), kPsmOk);
        sleep_ms(1000);
        // Client 0 has left and number 12 never got in, so these eleven votes must be enough to
        // sleep. Were either still counted, the module would stay on.
        for (int i = 1; i < 12; ++i) vote(i, 0, 600);
    });
    EXPECT_TRUE(story.ends_with(" off 587")) << story;
}

TEST(Sleep, AModemThatComesLateIsFound) {
    const testing_flash::Folder folder;
    testing_psm::put(folder, "psm_nv_backup.txt", kEnabled);
    EXPECT_EQ(life(folder, "down dms\nset psm 1\nat 25 up dms",
                   [] {
                       sleep_ms(13'000);
                       psm_client_load_modem(join());
                       // This passes the 25 s at which the service comes up, so the back-off meets
                       // a modem that has been found.
                       sleep_ms(15'000);
                       psm_client_enter_backoff(0);
                   }),
              "0:7 0:6 0:2 0:4 modem 120 off 106");
}

TEST(Sleep, ThePinIsHighAndTheCableWakesUntilTheModuleGoesOff) {
    const testing_flash::Folder folder;
    testing_psm::put(folder, "server_config", "GPIO_ENABLED=1\nGPIO_PIN_NUMBER=-3\nPON_SUPPRESS=7");
    // Static, so that the handler below can use it without a capture: at_quick_exit takes a plain
    // function pointer.
    static constexpr auto tell = [] {
        std::uint8_t triggers = 0;
        pm_comm_read_byte(hw::kPmicSlave, hw::kPmicPowerOn + hw::kPowerOnTriggers, &triggers);
        log_line("> pin-%d,triggers-%x", hw::pin_is_high(10), triggers);
    };
    EXPECT_EQ(life(folder, "set psm 1",
                   [] {
                       tell();
                       // Runs when the life's process ends, which shows the pin and the triggers
                       // at the very last. The story has this before "modem 600" only because it
                       // groups its lines by kind.
                       std::at_quick_exit([] { tell(); });
                       vote(join(), 0, 600);
                   }),
              "pin-1,triggers-7f 0:6 0:2 0:4 pin-0,triggers-6f modem 600 off 586");
}

}  // namespace
