#include "m2m/m2mb/sim/family/family.h"

#include <gtest/gtest.h>

#include <optional>

#include "m2m/m2mb/rm/testing.h"
#include "m2m/m2mb/sim/family/records.h"
#include "m2m/m2mb/sim/sim.h"
#include "m2m/m2mb/testing/testing.h"
#include "platform/modem/services/remote_card.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

std::optional<testing_m2mb::Module> card;

void with_family(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true, .starts = {m2mb_sim_register}}, body);
}

void with_card(const std::function<void()>& body) {
    with_family([&] {
        card.emplace(SLOW_CARD_IMAGE);
        testing_kernel::sleep_ms(2000);
        body();
        card.reset();
    });
}

// The result and the answer.
std::pair<int, std::string> ask(const std::string& data) {
    testing_m2mb::put("/data", data);
    std::uint8_t answer[M2MB_SIM_LONGEST_ANSWER], length = 0;
    const int result =
        m2mb_sim_sendCrypto("data", data.size(), false, nullptr, nullptr, answer, &length);
    return {result, std::string(answer, answer + length)};
}

TEST(SimOfModule, AnswersTheModemsCommands) {
    with_card([] {
        EXPECT_EQ(modem::remote_card().response, (Bytes{0x00, 0xA4, 0x00, 0x0C, 0x02, 0x3F, 0x00}));
        testing_m2mb::script("apdu 00B0000001");
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(modem::remote_card().answered, 2u);
        EXPECT_EQ(modem::remote_card().response, (Bytes{0x00, 0xB0, 0x00, 0x00, 0x01}));
    });
}

TEST(SimOfModule, ACryptoAnswerIsCopied) {
    with_card([] {
        EXPECT_EQ(ask("abc"), std::pair(1, std::string("abc")));
        EXPECT_EQ(ask(std::string(256, 'a')), std::pair(0, std::string())) << "too long";
        EXPECT_EQ(ask("!"), std::pair(7, std::string()));
    });
}

TEST(SimOfModule, ARequestIsAnsweredAlsoWhileTheModuleOpensItsHandle) {
    with_family([] {
        // Other threads run whenever a request of the module has been served.
        modules::set_request_hook([](auto... arguments) {
            const std::int32_t result = dxi_module_request_hook(arguments...);
            testing_kernel::sleep_ms(300);
            return result;
        });
        card.emplace(SLOW_CARD_IMAGE);
        std::pair<int, std::string> answer;
        for (int i = 0; i < 1000 && answer.first == 0; ++i) {
            testing_kernel::sleep_ms(10);
            answer = ask("abc");
        }
        EXPECT_EQ(answer, std::pair(1, std::string("abc")));
        EXPECT_LT(m2mb_os_getSysTicks(), 2000u) << "none has run into the limit";
        card.reset();
    });
}

TEST(SimOfModule, AContextThatCannotBeOpenedReplacesNone) {
    with_family([] {
        testing_rm::Client client = testing_rm::new_client();
        M2MB_REQUEST_T request{sizeof request, 0, 7};
        EXPECT_EQ(client.ask(M2MB_FAMILY_SIM, M2MB_SIM_REQ_INIT, request).byte, 1);
        EXPECT_EQ(client.ask(M2MB_FAMILY_SIM, M2MB_SIM_REQ_INIT, request).byte, 0);
        EXPECT_EQ(m2mb_sim_send_state_ind(1), 1);
    });
}

TEST(SimOfModule, ARequestWaitsTwentySecondsForItsAnswer) {
    with_card([] {
        const std::uint32_t start = m2mb_os_getSysTicks();
        EXPECT_EQ(ask("?"), std::pair(0, std::string()));
        EXPECT_NEAR(m2mb_os_getSysTicks() - start, m2mb_os_ms2ticks(20'000), 10);
        EXPECT_EQ(ask("abc"), std::pair(1, std::string("abc")));
    });
}

TEST(SimOfModule, ALateAnswerIsNotTheNextRequests) {
    with_card([] {
        EXPECT_EQ(ask("~late").first, 0);
        EXPECT_EQ(ask("abc"), std::pair(1, std::string("abc")));
    });
}

TEST(SimOfModule, ItsStopEndsTheRequestThatWaitsForIt) {
    with_card([] {
        static std::optional<int> result;
        testing_os::task("asker", 100, [](void*) { result = ask("?").first; });
        testing_kernel::sleep_ms(10'000);
        EXPECT_EQ(result, std::nullopt);
        card.reset();
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(result, 0);
        EXPECT_EQ(ask("abc").first, 0);
        EXPECT_EQ(m2mb_sim_send_state_ind(1), 0);
    });
}

}  // namespace
