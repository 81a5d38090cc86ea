// An interface and a host that take turns at an instance.
#include <gtest/gtest.h>

#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::host;
using testing_kernel::sleep_ms;

const std::string kOk = "\r\nOK\r\n";

struct Interface {
    Interface() {
        const M2MB_ATI_CALLBACK ignore = [](auto...) {};
        EXPECT_EQ(1, m2mb_ati_init(&ati, 0, ignore, nullptr));
    }
    ~Interface() { EXPECT_EQ(1, m2mb_ati_deinit(ati)); }

    std::string talk(std::string_view text) const {
        EXPECT_EQ(1, m2mb_ati_send_cmd(ati, text.data(), text.size()));
        sleep_ms(200);
        char answer[500];
        return {answer, m2mb_ati_rcv_resp(ati, answer, sizeof answer)};
    }

    M2MB_ATI_T* ati = nullptr;
};

TEST(AtInterface, FindsAndLeavesAnInstanceThatDoesNothing) {
    testing_atp::run([](M2MB_ATP_T* parser) {
        m2mb_ati_start();
        const M2MB_ATP_CALLBACK slow = [](auto...) {};
        ASSERT_EQ(1, m2mb_atp_register(parser, "#SLOW", 3, slow, nullptr));
        ASSERT_EQ(1, m2mb_atp_at_command_conf(parser, 0, "E0", 0, nullptr));
        // What one of them leaves behind, and how its answer ends.
        const std::pair<const char*, const char*> kLeft[] = {
            {"AT+CS", ""}, {"AT+CMGF=1;+CMGS=\"123\"\r", "> "}, {"ATD*99#\r", "CONNECT\r\n"}};
        for (const auto& [line, answer] : kLeft) {
            SCOPED_TRACE(line);
            EXPECT_TRUE(host.talk(line).ends_with(answer));
            {
                const Interface interface;
                EXPECT_EQ(kOk, interface.talk("AT\r"));
                EXPECT_TRUE(interface.talk(line).ends_with(answer));
            }
            EXPECT_EQ(kOk, host.talk("AT\r"));
        }
        {
            const Interface interface;
            EXPECT_EQ("", host.talk("AT\r"));
        }
        EXPECT_EQ(kOk, host.talk("")) << "what was typed meanwhile";
        {
            const Interface interface;
            EXPECT_EQ("", interface.talk("AT#SLOW\r"));
        }
        EXPECT_EQ("", host.talk("AT\r"));
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        EXPECT_EQ(kOk, host.talk("")) << "the host's own";
    });
}

int runs, ends;
M2MB_ATI_T* open_counting() {
    const M2MB_ATI_CALLBACK count = [](M2MB_ATI_T*, std::uint32_t event, auto...) {
        runs += event == M2MB_ATI_RUNNING;
        ends += event == M2MB_ATI_IDLE;
    };
    m2mb_ati_start();
    M2MB_ATI_T* ati = nullptr;
    EXPECT_EQ(1, m2mb_ati_init(&ati, 1, count, nullptr));
    sleep_ms(50);
    runs = ends = 0;
    return ati;
}
void send(M2MB_ATI_T* ati, std::string_view text) {
    EXPECT_EQ(1, m2mb_ati_send_cmd(ati, text.data(), text.size()));
    sleep_ms(200);
}

TEST(AtInterface, HearsWhenItsOwnCommandHasEnded) {
    testing_atp::run([](M2MB_ATP_T*) {
        M2MB_ATI_T* ati = open_counting();
        send(ati, "AT+CMGF=1\r");
        send(ati, "AT+CMGS=\"123\"\r");
        EXPECT_EQ(2, runs);
        EXPECT_EQ(1, ends);
        EXPECT_TRUE(host.talk("AT+CSQ\r").ends_with(kOk));
        EXPECT_EQ(1, ends) << "it still asks for the text";
        send(ati, "text\x1A");
        EXPECT_EQ(2, ends);
    });
}

TEST(AtInterface, GivesAHandlerAllItsTextThoughItReadsAPieceAtATime) {
    testing_atp::run([](M2MB_ATP_T* parser) {
        M2MB_ATI_T* ati = open_counting();
        static std::string read;
        const M2MB_ATP_CALLBACK serve = [](M2MB_ATP_T*, std::uint32_t event, auto...) {
            char piece[3];
            if (event != M2MB_ATP_DATA) return;
            const int count = m2mb_atp_rx(nullptr, 1, piece, sizeof piece);
            read += count > 0 ? std::string(piece, count) : "an event without data";
        };
        ASSERT_EQ(1, m2mb_atp_register(parser, "#TAKE", 3, serve, nullptr));
        send(ati, "AT#TAKE\r");
        m2mb_atp_change_input_mode(parser, 1, M2MB_ATP_INPUT_PROMPT);
        sleep_ms(50);
        send(ati, "milk: 27 litres");
        EXPECT_EQ("milk: 27 litres", read);
    });
}

TEST(AtInterface, RunsCommandsWhoseAnswersNobodyReads) {
    testing_atp::run([](M2MB_ATP_T*) {
        M2MB_ATI_T* ati = open_counting();
        for (int i = 0; i < 600 && ends == i; ++i) send(ati, "ATS0=1\r");
        EXPECT_EQ(600, ends);
        std::string answers(5000, '\0');
        answers.resize(m2mb_ati_rcv_resp(ati, answers.data(), answers.size()));
        EXPECT_TRUE(answers.starts_with("ATS0=1\r" + kOk));
        send(ati, "ATS0?\r");
        char answer[100];
        EXPECT_EQ("ATS0?\r\r\n001\r\n" + kOk,
                  std::string(answer, m2mb_ati_rcv_resp(ati, answer, sizeof answer)));
    });
}

}  // namespace
