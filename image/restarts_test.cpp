// Each service of the modem comes late, restarts, and then answers late, not at all or with a
// refusal. Soon everybody gets again what he had of it, and meanwhile the AT port answers as ever.
#include "image/testing/users.h"
#include "m2m/m2mb/net/net.h"

namespace {

using testing_image::kServices;
using testing_image::Users;
using testing_kernel::sleep_ms;

using Mishaps = std::vector<std::pair<std::string, int>>;

struct Service {
    const char* name;
    Mishaps mishaps;
};
void PrintTo(const Service& service, std::ostream* out) { *out << service.name; }

std::vector<Service> services() {
    // The network goes and comes while the modem still refuses to report it, and nothing happens
    // afterwards that would wake who has missed the news.
    const std::string unheard = "at 0.2 net none\nat 0.6 net home\n";
    std::vector<Service> all;
    Mishaps of_all(6);
    for (const auto& [name, object] : kServices) {
        all.push_back({name, testing_modem::mishaps(name, object)});
        for (std::size_t i = 0; i < of_all.size(); ++i) {
            const auto& [steps, seconds] = all.back().mishaps.at(i);
            of_all[i] = {of_all[i].first + steps, seconds};
        }
        all.back().mishaps.back().first += unheard;
    }
    of_all.back().first += unheard;
    all.push_back({"all", of_all});
    return all;
}

class Restarts : public testing::TestWithParam<Service> {};

TEST_P(Restarts, EndWithEverybodyAtWorkAgain) {
    const Mishaps& mishaps = GetParam().mishaps;
    Users users(mishaps.front().first);
    users.live([&] {
        sleep_ms(5000);
        for (const auto& [steps, seconds] : mishaps) {
            if (&steps != &mishaps.front().first) testing_modem::run(steps);
            for (int second = 0; second < seconds; ++second) users.expect_prompt_answer(steps);
            // With the first answer to every message gone, some operations fail more than once, and
            // the start of a call lasts two minutes.
            const bool has_answers =
                steps.find("lose") == steps.npos && steps.find("fail") == steps.npos;
            users.expect_all_at_work(steps, has_answers ? 60 : 150);
        }
    });
}
INSTANTIATE_TEST_SUITE_P(, Restarts, testing::ValuesIn(services()),
                         testing::PrintToStringParamName());

// Who waits for an answer that was lost keeps nobody else's news.
TEST(AServiceWithoutAnswers, DelaysNoNewsOfTheNetwork) {
    testing_image::Living living(20);
    living.live([] {
        sleep_ms(60'000);
        static int events = 0;
        const auto count = [](M2MB_NET_T*, std::uint32_t, std::uint32_t, const void*, void*) {
            ++events;
        };
        M2MB_NET_T* net;
        ASSERT_EQ(1, m2mb_net_init(&net, count, nullptr));
        ASSERT_EQ(1, m2mb_net_enable_ind(net, M2MB_NET_REGISTRATION_IND, 1));
        for (const auto& [name, object] : kServices) {
            if (object == kNasService) continue;
            const Mishaps mishaps = testing_modem::mishaps(name, object);
            testing_modem::run(mishaps[3].first);  // the first answer to each message is lost
            for (int second = 0; second < 15; ++second) {
                const int before = events;
                testing_modem::run("set cell " + std::to_string(2 + second));
                sleep_ms(100);
                EXPECT_GT(events, before) << second << " s after the restart of " << name;
                sleep_ms(900);
            }
        }
    });
}

}  // namespace
