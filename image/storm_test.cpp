// Storms of ordinary mishaps, drawn from a seed, over everybody who uses the module: services that
// go or answer badly, no network, dropped calls, a clock that jumps, silent servers, restarted
// customer modules. Some minutes after it each user knows the truth and gets what it asks for.
//
//     SEED=7          that one; every second seed begins with the start of the module
//     STORMS=100      so many from there on
//     TALK=1          tells each step when it happens
//
// Of a storm by hand that leaves somebody wrong, the fewest steps that still do it are printed.
#include <sys/wait.h>

#include <algorithm>
#include <random>
#include <set>

#include "dataservices/tethering/cmux/testing.h"
#include "image/testing/users.h"
#include "platform/flash/files.h"
#include "platform/flash/power_cut.h"

namespace {

using testing_image::kServices;
using testing_kernel::sleep_ms;

// ---- The mishaps

// Steps are those of the modem's script and of `Storm::happens`.
struct Step {
    int ms;
    std::string what;
};

// What lasts for a while.
constexpr std::pair<const char*, const char*> kSpells[] = {
    {"net none", "net home"},
    {"net roaming", "net home"},
    {"net limited", "net home"},
    {"net denied", "net home"},
    {"rat gsm", "rat lte"},
    {"rat nb1", "rat lte"},
    {"sim out", "sim in"},
    {"fix none", "fix 1 2 3"},
    {"set psm 0", "set psm 1"},
    {"agent silent", "agent speaks"},
    {"client silent", "client speaks"},
    {"agent slow", "agent quick"},
    {"client slow", "client quick"},
    {"agent busy", "agent calm"},
    {"client busy", "client calm"},
    {"cable out", "cable in"},
    {"disk full", "disk free"},
    {"at AT+CMUX=0", "multiplexer ends"},
    {"at AT+CFUN=4", "at AT+CFUN=1"},
    {"at AT+CGATT=0", "at AT+CGATT=1"},
    {"at AT+COPS=2", "at AT+COPS=0"},
    {"at AT#LWM2MENA=0", "at AT#LWM2MENA=1"},
    {"at AT#SELL=0,1", "at AT#SELL=0,0"},
    {"at AT#SELL=1,1", "at AT#SELL=1,0"},
    {"at AT#M2MRUN=3,\"witness.bin\"", "at AT#M2MRUN=4,\"witness.bin\""},
    {"at AT#M2MRUN=3,\"reporter.bin\"", "at AT#M2MRUN=4,\"reporter.bin\""},
};

constexpr const char* kEvents[] = {
    "set cell 2",     "set cell 3",     "call refuse 26", "call drop 0 36",   "call drop 1 36",
    "call drop 2 36", "call drop 3 36", "clock -90000",   "clock -3",         "clock 3",
    "clock 90000",    "agent restarts", "agent reads",    "agent writes",     "client restarts",
    "client reads",   "client writes",  "sms 123 hello",  "a dozen messages", "at AT#ASK",
    "at AT+CSQ",      "at AT+CGATT?",   "at AT+CGACT?",   "at AT+IPR?",       "at AT+COPS?",
    "at AT+CCLK?",    "at AT#M2MRUN?",  "at AT+CMGL=4",
};

class Sky {
  public:
    explicit Sky(unsigned seed) : random_(seed * 2654435761u + 1) {
        for (int& one : moments_) one = between(0, kStormMs);
    }

    std::vector<Step> storm() {
        for (int mishaps = between(10, 40); mishaps > 0; --mishaps) add_mishap();
        // All the while the vending machine is in use, unless a mishap ends that.
        for (const char* use : {"agent busy", "client busy", "at AT#SELL=0,1", "at AT#SELL=1,1"})
            steps_.push_back({between(0, kStormMs / 2), use});
        std::ranges::stable_sort(steps_, {}, &Step::ms);
        return std::move(steps_);
    }

  private:
    static constexpr int kStormMs = 120'000;

    int between(int least, int most) { return least + int(random_() % (most - least + 1)); }
    const auto& one_of(const auto& choices) { return choices[between(0, std::size(choices) - 1)]; }
    // Short ones are as likely as long ones.
    int duration() { return between(1, 10) << between(1, 14); }
    // Mishaps like company: most come within a second of one of these.
    int moment() {
        return between(0, 3) == 0 ? between(0, kStormMs) : one_of(moments_) + between(0, 1000);
    }

    void once(const std::string& what) { steps_.push_back({moment(), what}); }
    void for_a_while(const std::string& begin, const std::string& end) {
        const int from = moment(), until = moment();
        steps_.push_back({from, begin});
        steps_.push_back({until > from ? until : from + duration(), end});
    }
    void lose_all_services() {
        const int from = moment(), until = from + duration();
        for (const auto& [name, _] : kServices) {
            steps_.push_back({from, std::string("down ") + name});
            steps_.push_back({until + between(0, 3000), std::string("up ") + name});
        }
    }
    void answer_badly(const std::string& name, pcx_service_object service) {
        const auto& message = one_of(service->messages);
        if (message.kind != kPcxRequest) return;
        const std::string question = name + ' ' + std::to_string(message.id);
        const std::string ways[] = {"lose " + question, "fail " + question + " 93",
                                    "late " + question + ' ' + std::to_string(duration())};
        const std::string& way = one_of(ways);
        for (int times = between(1, 5), ms = moment(); times > 0; --times, ms += 1000)
            steps_.push_back({ms, way});
    }

    void add_mishap() {
        const auto& [name, service] = one_of(kServices);
        switch (between(0, 15)) {
            case 0:
            case 1:
            case 2:
                return for_a_while(std::string("down ") + name, std::string("up ") + name);
            case 3:
                return once(one_of(testing_modem::mishaps(name, service)).first);
            case 4:
                return answer_badly(name, service);
            case 5:
                return lose_all_services();
            case 6:
            case 7:
            case 8:
            case 9:
            case 10: {
                const auto& [begin, end] = one_of(kSpells);
                return for_a_while(begin, end);
            }
            default:
                return once(one_of(kEvents));
        }
    }

    std::minstd_rand random_;
    int moments_[5];
    std::vector<Step> steps_;
};

// ---- A life with one

class Storm {
  public:
    Storm(std::vector<Step> steps, bool is_early) : steps_(std::move(steps)), is_early_(is_early) {}

    void live() {
        users_.live([this] {
            if (!is_early_) sleep_ms(60'000);
            for (int now = 0; const Step& step : steps_) {
                if (step.ms > now) sleep_ms(step.ms - std::exchange(now, step.ms));
                if (std::getenv("TALK") != nullptr) log_line("storm: %s", step.what.c_str());
                happens(step.what);
            }
            end_all_mishaps();
            users_.expect_all_at_work("the storm", 900);
            if (!testing::Test::HasFailure()) users_.expect_sleep("the storm", 900);
        });
    }

  private:
    void happens(const std::string& step) {
        const std::size_t space = step.find(' ');
        const std::string who = step.substr(0, space), what = step.substr(space + 1);
        for (const auto& [begin, end] : kSpells) {
            if (step == begin) unfinished_.insert(end);
            if (step == end) unfinished_.erase(end);
        }
        if (who == "at") {
            users_.uart->send(what + '\r');
        } else if (who == "multiplexer") {
            users_.uart->send(testing_cmux::uih(0, "\xC3\x01") + '\r');
        } else if (who == "cable") {
            what == "in" ? users_.cable.come() : users_.cable.leave();
        } else if (who == "clock") {
            time_julian_type time;
            time_jul_from_secs(time_get_secs() + std::stoi(what), &time);
            (void)time_set_julian(&time);  // refused until there is a clock
        } else if (who == "disk") {
            if (what == "full" && is_early_) return;  // the first start needs room for its files
            flash::fill_disk_at(what == "full");
            testing_image::Vendor::was_flash_full = true;
            if (what == "free") flash::file_capacity(64 << 20);  // as ever
        } else if (who == "agent" || who == "client") {
            scripted::Manager& server = who == "agent" ? users_.agent_server : users_.client_server;
            if (what == "silent" || what == "speaks") server.is_silent = what == "silent";
            if (what == "slow" || what == "quick") {
                server.delay_s = what == "slow" ? 3 : 0;
                server.loses = what == "slow" ? 30 : 0;
            }
            if (what == "restarts") server.restart();
            if (what == "reads") server.read();
            if (what == "writes") server.write();
            int& orders = who == "agent" ? users_.agent_orders : users_.client_orders;
            if (what == "busy" || what == "calm") orders = what == "busy" ? 3 : 0;
        } else if (step == "a dozen messages") {  // more than there is room for
            for (int i = 0; i < 12; ++i) testing_modem::run("sms 123 hello");
        } else {
            testing_modem::run(step);
        }
    }

    // What has lost its end. There is no news for anybody else, who might need it.
    void end_all_mishaps() {
        for (const auto& [name, service] : kServices) {
            // In the place of what the next answer was to suffer.
            for (const pcx_idl::Message& each : service->messages) {
                if (each.kind != kPcxRequest) continue;
                happens(std::string("late ") + name + ' ' + std::to_string(each.id) + " 1");
            }
            happens(std::string("up ") + name);
        }
        for (const std::string& end : std::set(unfinished_)) happens(end);
        sleep_ms(5000);
        // The port or the modem may not have heard the host.
        constexpr struct {
            const char *question, *answer, *command;
        } kWishes[] = {
            {"AT+CFUN?", "+CFUN: 1", "AT+CFUN=1"},
            {"AT+COPS?", "+COPS: 0", "AT+COPS=0"},
            {"AT+CGATT?", "+CGATT: 1", "AT+CGATT=1"},
            {"AT#LWM2MENA?", "\"ACTIVE\"", "AT#LWM2MENA=1"},  // it may still be leaving its server
        };
        for (const auto& [question, answer, command] : kWishes) {
            for (int i = 0; i < 20 && !users_.says(question, answer); ++i) {
                users_.say(command);
                sleep_ms(3000);
            }
        }
        for (const char* name : {"reporter", "witness"}) {
            users_.say(std::string("AT#M2MRUN=4,\"") + name + ".bin\"");
        }
        users_.say("AT+CMGD=1,4");
        users_.say("AT#SELL=0,0");
        users_.say("AT#SELL=1,0");
    }

    const std::vector<Step> steps_;
    const bool is_early_;
    std::set<std::string> unfinished_;
    testing_image::Users users_;
};

// ---- By hand

// In a process of its own: the firmware starts only once in each.
bool is_survived(const std::vector<Step>& steps, bool is_early) {
    std::fflush(nullptr);
    const pid_t life = ::fork();
    if (life == 0) {
        ::alarm(600);
        Storm(steps, is_early).live();
        std::fflush(nullptr);
        ::_exit(testing::Test::HasFailure());
    }
    int status = -1;
    ::waitpid(life, &status, 0);
    return status == 0;
}

// Leaves out halves, quarters ... and single steps while somebody is still left wrong.
std::vector<Step> fewest(std::vector<Step> steps, bool is_early) {
    for (std::size_t size = steps.size(); size > 0; size /= 2) {
        for (std::size_t at = 0; at < steps.size();) {
            std::vector<Step> fewer = steps;
            fewer.erase(fewer.begin() + at, fewer.begin() + std::min(at + size, steps.size()));
            if (is_survived(fewer, is_early)) {
                at += size;
            } else {
                steps = std::move(fewer);
            }
        }
    }
    return steps;
}

void try_by_hand(int seed) {
    const bool is_early = seed % 2 == 0;
    const std::vector<Step> steps = Sky(seed).storm();
    if (is_survived(steps, is_early)) return;
    std::ostringstream few;
    for (const Step& step : fewest(steps, is_early)) few << '\n' << step.ms << " ms: " << step.what;
    ADD_FAILURE() << "seed " << seed << ':' << few.str();
}

class Storms : public testing::TestWithParam<int> {};

TEST_P(Storms, LeaveEverybodyWithATruePicture) {
    Storm(Sky(GetParam()).storm(), GetParam() % 2 == 0).live();
}
INSTANTIATE_TEST_SUITE_P(, Storms, testing::Range(1, 5));

TEST(StormsByHand, LeaveEverybodyWithATruePicture) {
    const char *const first = std::getenv("SEED"), *const count = std::getenv("STORMS");
    if (first == nullptr) GTEST_SKIP() << "SEED=N is missing";
    for (int i = 0; i < (count != nullptr ? std::atoi(count) : 1); ++i) {
        try_by_hand(std::atoi(first) + i);
    }
}

}  // namespace
