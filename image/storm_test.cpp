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

#include "image/testing/users.h"

namespace {

using testing_image::kServices;
using testing_kernel::sleep_ms;

// What a host switches off, and on again.
struct Switch {
    const char *off, *on;
    const char *question, *answer;  // while it is on
};
constexpr Switch kSwitches[] = {
    {"AT+CFUN=4", "AT+CFUN=1", "AT+CFUN?", "+CFUN: 1"},
    {"AT+CGATT=0", "AT+CGATT=1", "AT+CGATT?", "+CGATT: 1"},
    {"AT+COPS=2", "AT+COPS=0", "AT+COPS?", "+COPS: 0"},
    {"AT#LWM2MENA=0", "AT#LWM2MENA=1", "AT#LWM2MENA?", "#LWM2MENA: 1"},
};

// ---- The mishaps

struct Step {
    int ms;
    std::string what;  // of the modem's script, or of `Storm::happens`
};

class Sky {
  public:
    explicit Sky(unsigned seed) : random_(seed * 2654435761u + 1) {
        for (int& one : moments_) one = between(0, kStormMs);
    }

    std::vector<Step> storm() {
        for (int mishaps = between(10, 40); mishaps > 0; --mishaps) add_mishap();
        std::ranges::stable_sort(steps_, {}, &Step::ms);
        return std::move(steps_);
    }

  private:
    static constexpr int kStormMs = 120'000;

    int between(int least, int most) { return least + int(random_() % (most - least + 1)); }
    const auto& one_of(const auto& choices) { return choices[between(0, std::size(choices) - 1)]; }
    std::string one_of(std::initializer_list<const char*> choices) {
        return choices.begin()[between(0, choices.size() - 1)];
    }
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
    void answer_badly() {
        const auto& [name, service] = one_of(kServices);
        const auto& message = one_of(service->messages);
        if (message.kind != kPcxRequest) return;
        const std::string how = one_of({"lose", "late", "fail"}),
                          value = how == "late"   ? ' ' + std::to_string(duration())
                                  : how == "fail" ? " 93"
                                                  : "";
        for (int times = between(1, 5), ms = moment(); times > 0; --times, ms += 1000)
            steps_.push_back({ms, how + ' ' + name + ' ' + std::to_string(message.id) + value});
    }

    void add_mishap() {
        switch (between(0, 15)) {
            case 0:
            case 1:
            case 2: {
                const std::string name = one_of(kServices).first;
                return for_a_while("down " + name, "up " + name);
            }
            case 3: {
                const auto& [name, service] = one_of(kServices);
                return once(one_of(testing_modem::mishaps(name, service)).first);
            }
            case 4:
                return answer_badly();
            case 5:
                return lose_all_services();
            case 6:
                return for_a_while("net " + one_of({"none", "roaming", "limited", "denied"}),
                                   "net home");
            case 7:
                return once("set cell " + std::to_string(between(1, 1000)));
            case 8:
                if (between(0, 5) == 0) return for_a_while("sim out", "sim in");
                if (between(0, 3) == 0) return once("call refuse 26");
                return once("call drop " + std::to_string(between(0, 3)) + " 36");
            case 9:
                return once("clock " + std::to_string(between(-90'000, 90'000)));
            case 10:
            case 11: {
                const std::string who = one_of({"agent ", "client "});
                if (between(0, 1) == 0) return for_a_while(who + "silent", who + "speaks");
                return once(who + one_of({"restarts", "reads", "writes"}));
            }
            case 12: {
                const std::string name = one_of({"witness", "reporter"});
                return for_a_while("at AT#M2MRUN=3,\"" + name + ".bin\"",
                                   "at AT#M2MRUN=4,\"" + name + ".bin\"");
            }
            case 13:
                if (between(0, 1) == 0) return for_a_while("cable out", "cable in");
                return once("sms 123 hello");
            case 14:
                return once("at AT#ASK");
            default:
                if (between(0, 1) == 0) {
                    const Switch& one = one_of(kSwitches);
                    return for_a_while(std::string("at ") + one.off, std::string("at ") + one.on);
                }
                return once("at AT" + one_of({"+CSQ", "+CGATT?", "+CGACT?", "+IPR?", "+COPS?",
                                              "+CCLK?", "#M2MRUN?", "+CMGL=4"}));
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
            users_.expect_sleep("the storm", 900);
        });
    }

  private:
    void happens(const std::string& step) {
        const std::size_t space = step.find(' ');
        const std::string who = step.substr(0, space), what = step.substr(space + 1);
        if (who == "at") {
            users_.uart->send(what + '\r');
        } else if (who == "cable") {
            what == "in" ? users_.cable.come() : users_.cable.leave();
        } else if (who == "clock") {
            time_julian_type time;
            time_jul_from_secs(time_get_secs() + std::stoi(what), &time);
            EXPECT_TRUE(time_set_julian(&time));
        } else if (who == "agent" || who == "client") {
            scripted::Manager& server = who == "agent" ? users_.agent_server : users_.client_server;
            if (what == "silent" || what == "speaks") server.is_silent = what == "silent";
            if (what == "restarts") server.restart();
            if (what == "reads") server.read();
            if (what == "writes") server.write();
        } else {
            testing_modem::run(step);
        }
    }

    // What has lost its end. No news of it for anybody else, who might need them.
    void end_all_mishaps() {
        for (const auto& [name, service] : kServices) {
            // In the place of what the next answer was to suffer.
            for (const pcx_idl::Message& each : service->messages) {
                if (each.kind != kPcxRequest) continue;
                happens(std::string("late ") + name + ' ' + std::to_string(each.id) + " 1");
            }
            happens(std::string("up ") + name);
        }
        users_.agent_server.is_silent = users_.client_server.is_silent = false;
        if (modem::state().offered != modem::Registration::kHome) happens("net home");
        happens("sim in");
        sleep_ms(5000);
        for (const Switch& each : kSwitches) {
            for (int i = 0; i < 20 && !users_.says(each.question, each.answer); ++i)
                users_.say(each.on);  // the network may need a while
        }
        for (const char* name : {"reporter", "witness"}) {
            users_.say(std::string("AT#M2MRUN=4,\"") + name + ".bin\"");
        }
        users_.say("AT+CMGD=1,4");
    }

    const std::vector<Step> steps_;
    const bool is_early_;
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
    ADD_FAILURE() << "seed " << seed;
    for (const Step& step : fewest(steps, is_early))
        std::printf("    seed %d: %6d ms: %s\n", seed, step.ms, step.what.c_str());
    std::fflush(stdout);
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
