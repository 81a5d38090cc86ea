// Two days on which the time of day jumps by an hour, a day and some years, forwards and back. All
// comes as it does without that: what both LwM2M clients tell, positions, a customer module's
// timers, and on the second day the module's wakings. Then days without a backup battery: the time
// begins in 1980 with each of them, and the network comes late.
//
// LONG_RUN=1 makes each of the two the whole day, and of the others a month; without it, it is some
// minutes.
#include <map>
#include <random>

#include "core/services/time/time.h"
#include "image/testing/living.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "platform/flash/testing.h"
#include "platform/hw/rtc.h"
#include "platform/modem/services/clock.h"
#include "platform/modem/services/state.h"

namespace {

using testing_kernel::sleep_ms;
using Counts = std::map<std::string, int>;

bool is_whole() { return std::getenv("LONG_RUN") != nullptr; }

// How many seconds pass between two events of a kind.
class Rhythms {
  public:
    // How often each kind has come by now.
    void note(std::int64_t now_s, const Counts& events) {
        for (const auto& [kind, count] : events) {
            Rhythm& rhythm = all_[kind];
            const bool has_come = count != std::exchange(rhythm.count, count);
            const std::int64_t passed_s = now_s - rhythm.last_s;
            if (is_known_) {
                const bool is_early = has_come && passed_s < rhythm.shortest_s - kSlackS;
                const bool is_late = passed_s > rhythm.longest_s + kSlackS;
                EXPECT_FALSE(is_early || is_late)
                    << kind << ": " << passed_s << " s at " << now_s << " s, before it was "
                    << rhythm.shortest_s << " to " << rhythm.longest_s;
                if (is_late) rhythm.last_s = now_s;  // told once
            } else if (has_come && rhythm.last_s != 0) {
                rhythm.shortest_s = std::min(rhythm.shortest_s, passed_s);
                rhythm.longest_s = std::max(rhythm.longest_s, passed_s);
            }
            if (has_come) rhythm.last_s = now_s;
        }
    }
    // From now on all goes on as it was.
    void expect_no_change() {
        is_known_ = true;
        for (const auto& [kind, rhythm] : all_) EXPECT_NE(0, rhythm.longest_s) << kind;
    }

  private:
    static constexpr int kSlackS = 2;
    struct Rhythm {
        int count = 0;
        std::int64_t last_s = 0, shortest_s = INT32_MAX, longest_s = 0;
    };
    std::map<std::string, Rhythm> all_;
    bool is_known_ = false;
};

constexpr std::uint32_t kVirtualStart = 1'388'102'400;  // where the chip's clock begins in tests

class Day : public testing_image::Living {
  public:
    explicit Day(const std::string& script = "") : Living(30, {RINGER_IMAGE}, script) {}

    // Learns first how things come, and then lets the time of day jump.
    void stay_awake() {
        const int first = is_whole() ? 30 : 3, last = is_whole() ? 24 * 60 : 6;
        std::mt19937 random(1);
        Rhythms rhythms;
        const auto watch = [&](int seconds) {
            for (int second = 0; second < seconds; ++second) {
                sleep_ms(1000);
                rhythms.note(hw::clock_now() / hw::kCountsPerSecond, events());
            }
        };
        sleep_ms(120'000);
        watch(first * 60);
        rhythms.expect_no_change();
        for (int minute = first; minute < last; ++minute) {
            const int before_s = 1 + random() % 55;
            watch(before_s);
            const std::uint32_t wanted = jump(random);
            watch(60 - before_s);
            EXPECT_NEAR(time_get_secs() - wanted, 60 - before_s, 3);
            if (is_whole() && minute % 60 == 0) std::fprintf(stderr, "hour %d\n", minute / 60);
        }
    }

    // One life with power saving: until the module has switched itself off.
    void fall_asleep() {
        std::mt19937 random(time_get_rtc_secs());
        bool has_heard = false;
        for (int second = 0; second < 1000 && !testing::Test::HasFailure(); ++second) {
            sleep_ms(1000);
            if (second % 20 == 19) jump(random);
            if (client_server.notifications != 0 && !std::exchange(has_heard, true)) {
                testing_host::write_file(folder.path / "heard",
                                         std::to_string(time_get_rtc_secs()));
            }
            if (second != 70) continue;
            for (const char* kind : {"agent's notifications", "positions", "#RINGS: SLEEP"}) {
                EXPECT_NE(0, events()[kind]) << kind;
            }
        }
    }

    // One without a battery, until it is switched off.
    void work_until_the_evening(int day, int network_s, int time_s) {
        if (day != 0) client_server.expect_registered();
        sleep_ms(network_s * 1000);
        EXPECT_TRUE(set_alarm());
        sleep_ms((time_s - network_s) * 1000);
        EXPECT_NEAR(time_s, time_get_secs(), 3);
        EXPECT_EQ(0, scripted::Broker::reports) << "its certificate is not yet valid";
        tell_time(day);
        sleep_ms(70'000);
        EXPECT_EQ(day == 0, client_server.registrations);
        EXPECT_EQ(day != 0, client_server.updates);
        for (const auto& [kind, count] : events()) EXPECT_NE(0, count) << kind;
        EXPECT_NEAR(600 - time_s - 70, hw::rtc_until_alarm().value_or(0), 3);
    }

    // How often each kind has come.
    Counts events() {
        heard_ += uart->received();
        for (std::size_t end; (end = heard_.find('\n')) != heard_.npos; heard_.erase(0, end + 1)) {
            if (heard_.starts_with("#RINGS")) ++rings_[heard_.substr(0, end - 1)];
        }
        Counts all = rings_;
        all["positions"] = scripted::Broker::reports;
        all["agent's notifications"] = agent_server.notifications;
        all["client's notifications"] = client_server.notifications;
        return all;
    }

    // Sets the time of day, as the host does or as a module or server, and returns it.
    std::uint32_t jump(std::mt19937& random) {
        constexpr std::uint32_t kDay = 86'400, kYear = 365 * kDay,
                                kJumps[] = {3600, kDay, 3 * kYear};
        const std::uint32_t now = time_get_secs(), step = kJumps[random() % std::size(kJumps)];
        const bool goes_back = now > 60 * kYear || (now > 30 * kYear && random() % 2 != 0);
        const std::uint32_t wanted = goes_back ? now - step : now + step;
        time_julian_type time;
        time_jul_from_secs(wanted, &time);
        if (random() % 2 != 0) {
            EXPECT_TRUE(time_set_julian(&time));
        } else {
            set_as_host(time);
        }
        return wanted;
    }

  private:
    // Ten minutes after the power-on.
    static bool set_alarm() {
        M2MB_RTC_TIME_T due{0, 10, 0, 6, 1, 0, 1980, 0, 0};
        const int clock = m2mb_rtc_open("/dev/rtc0", 0);
        const bool is_set = m2mb_rtc_ioctl(clock, M2MB_RTC_SET_ALARM, &due, 1) == m2mb::kDeviceOk;
        return m2mb_rtc_close(clock) == m2mb::kDeviceOk && is_set;
    }
    // The first day as the network does, then as a host.
    void tell_time(int day) {
        using namespace std::chrono;
        const auto now = modem::network_time() + days(day);
        if (day == 0) {
            EXPECT_TRUE(modem::set_module_time(now));
        } else {
            time_julian_type time;
            time_jul_from_unix_secs(floor<seconds>(now).time_since_epoch().count(), &time);
            set_as_host(time);
        }
    }
    void set_as_host(const time_julian_type& time) {
        char command[48];
        std::snprintf(command, sizeof command, "AT+CCLK=\"%02d/%02d/%02d,%02d:%02d:%02d+00\"\r",
                      time.year % 100, time.month, time.day, time.hour, time.minute, time.second);
        uart->send(command);
    }

    std::string heard_;
    Counts rings_;
};

TEST(Clock, JumpsWhileAllGoesOnAsBefore) {
    Day day;
    day.live([&] { day.stay_awake(); });
}

// The client's server wants to hear from it every 1000 seconds, and the module sleeps meanwhile.
TEST(Clock, JumpsWhileTheModuleWakesInTime) {
    Day day("set psm 1\n");
    testing_image::install_client(day.folder, day.client_server.port(), 86'400, "0123456789abcdef",
                                  "ACK_TIMEOUT=60;");
    day.client_server.attributes = "pmin=1000&pmax=1000";
    const testing_flash::Folder lives;  // only for their processes
    int before_s = 0;
    for (int life = 0; life < (is_whole() ? 90 : 2); ++life) {
        ASSERT_EQ(hw::kResetStatus, lives.start([&] { day.live([&] { day.fall_asleep(); }); }));
        const int heard_s = std::stoi(testing_host::read_file(day.folder.path / "heard"));
        EXPECT_NEAR(940, life != 0 ? heard_s - before_s : 940, 60);
        before_s = heard_s;
    }
}

// The client's server wants to hear each day from it, and the same value.
TEST(Clock, BeginsAnewEachMorning) {
    Day day;
    testing_image::install_client(day.folder, day.client_server.port(), 604'800, day.client_key,
                                  "PER_REGSTATUS_FEAT=1;");
    day.client_server.attributes = "pmin=1&pmax=86400";
    const testing_flash::Folder lives;  // only for their processes
    const std::filesystem::path flash = day.folder.path / "flash";
    std::mt19937 random(3);  // the second day's network is later than the first one's
    for (int number = 0; number < (is_whole() ? 30 : 2) && !HasFailure(); ++number) {
        const int network_s = 10 + random() % 31, time_s = network_s + 1 + random() % 5;
        testing_host::write_file(day.folder.path / "script",
                                 "net none\nat " + std::to_string(network_s) + " net home\n");
        testing_host::write_file(flash / "rtc", "running 1\noffset " +
                                                    std::to_string(-kVirtualStart) +
                                                    "\nstood 0\nadjust 0\narmed 0\nalarm 0\n");
        EXPECT_EQ(0, lives.start([&] {
            day.live([&] { day.work_until_the_evening(number, network_s, time_s); });
        })) << "day "
            << number << ", the network after " << network_s << " s, its time after " << time_s;
    }
}

}  // namespace
