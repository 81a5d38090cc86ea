// Four ordinary applications live side by side, and are stopped and started at random. Each does in
// its time what it does alone, and answers its command, also when it has had to replace the task
// that serves it.
//
// LONG_RUN=1 makes it a whole day; without it, it is half an hour.
#include <random>

#include "image/testing/living.h"

namespace {

using namespace testing_image;
using testing_kernel::sleep_ms;

class Crew {
  public:
    Crew() {
        std::string list = "[m2m]\nrun=1\n";
        for (int i = 0; i < kApplications; ++i) {
            put(folder_, "mod/" + name(i), testing_host::read_file(CREW_IMAGE));
            list += "[exe]\nname=" + name(i) + "\nrun=0\n";
        }
        put(folder_, "mod/appcfg.ini", list);
    }

    void live() {
        live_in(folder_, host_, [this] {
            sleep_ms(60'000);
            const int minutes = std::getenv("LONG_RUN") != nullptr ? 24 * 60 : 30;
            for (int minute = 0; minute < minutes;) {
                const int pause = 1 + random_() % 5;
                sleep_ms(pause * 60'000);
                minute += pause;
                change(random_() % kApplications);
                crash(random_() % kApplications);
                for (int i = 0; i < kApplications; ++i) expect_its_rounds(i);
            }
        });
    }

  private:
    static constexpr int kApplications = 4;

    static std::string name(int application) {
        return "crew" + std::to_string(application) + ".bin";
    }

    void change(int application) {
        int& number = numbers_[application];
        ask(*host_, (number != 0 ? "AT#M2MRUN=3,\"" : "AT#M2MRUN=4,\"") + name(application) + '"');
        if (std::exchange(number, 0) != 0) return;
        // It takes the first name that is free.
        while (std::ranges::count(numbers_, ++number) > 1) continue;
        sleep_ms(1000);
    }

    void crash(int application) {
        if (const int number = numbers_[application]; number != 0) {
            ask(*host_, "AT#CREW" + std::to_string(number) + "=1", "\nERROR\r\n");
        }
    }

    void expect_its_rounds(int application) {
        const int number = numbers_[application];
        if (number == 0) return;
        const std::string command = "#CREW" + std::to_string(number);
        const std::string heard = ask(*host_, "AT" + command);
        int seconds = 0, rounds = 0, expiries = 0, sent = 0;
        std::sscanf(heard.c_str() + std::min(heard.find(command + ':'), heard.size()),
                    "%*s %d,%d,%d,%d", &seconds, &rounds, &expiries, &sent);
        // A round takes a little more than its minute.
        const int most = seconds / 60 + 1, least = seconds / 61;
        EXPECT_TRUE(rounds >= 8 * least && rounds <= 8 * most) << heard;
        EXPECT_TRUE(expiries >= 5 * (least - 1) && expiries <= 5 * most) << heard;
        EXPECT_GE(sent, least) << heard;
    }

    const Folder folder_;
    std::optional<testing_uart::Host> host_;
    std::minstd_rand random_{93};
    int numbers_[kApplications] = {};  // of their commands; 0: it does not run
};

TEST(Crew, OfFourApplicationsIsAsBusyAsEachAlone) { Crew().live(); }

}  // namespace
