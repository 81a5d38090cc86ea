// What a host's program reads for what it types.
#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "core/kernel/module/serving.h"
#include "m2m/m2mb/atp/power.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/system.h"

namespace {

using namespace std::string_literals;
using testing_atp::host;
using testing_atp::hosts;
using testing_atp::script;

std::string talk(std::string_view text) { return host.talk(text); }

// A command with a task of its own.
struct Handler {
    const char* name;
    std::uint32_t flags;
    void (*handle)(M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input);
    // on_event() calls this without a check, so a command that asks for input must have one.
    void (*take)(M2MB_ATP_T* parser, std::uint32_t instance) = nullptr;  // input for the command
};

void on_event(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t size, const void* data,
              void* user) {
    // `user` is an entry of kHandlers, which lives as long as the program. The task below may
    // therefore keep a reference to it.
    const auto& handler = *static_cast<const Handler*>(user);
    if (event == M2MB_ATP_DATA) {
        EXPECT_EQ(size, sizeof(M2MB_ATP_DATA_T));
        return handler.take(parser, static_cast<const M2MB_ATP_DATA_T*>(data)->instance);
    }
    EXPECT_EQ(size, 4u);
    const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
    // The parser's task makes this call and reads for all hosts. A handler that waits, such as
    // +SLOW with its 5 seconds, would hold up both of them here.
    testing_kernel::spawn("handler", 231, [=, &handler] {
        M2MB_ATP_PARAM_T* input;
        EXPECT_EQ(1, m2mb_atp_get_input_data(parser, instance, &input));
        handler.handle(parser, instance, *input);
    });
}

// With these a command also runs without a SIM or with a locked one. +NEEDSSIM has neither, which
// DependsOnTheSim builds on.
constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_SIM | M2MB_ATP_WITHOUT_PIN;

// "e" is in lower case on purpose: it is found for "ATE0" all the same, and the list shows it as
// "E".
constexpr Handler kHandlers[] = {
    {"e", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         // "ATE" without a number counts as "ATE0".
         const std::string setting = "E"s + (input.count != 0 ? input.parameters[0] : "0");
         const int set = m2mb_atp_at_command_conf(parser, instance, setting.c_str(), 0, nullptr);
         // The 4 shows up as "+CME ERROR: 4" after AT+CMEE=1 and as "operation not supported"
         // after AT+CMEE=2.
         m2mb_atp_release(parser, instance, set == 1 ? M2MB_ATP_OK : M2MB_ATP_CME_ERROR, 4);
     }},
    {"+IFC", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         const bool reads = input.type == M2MB_ATP_READ, tests = input.type == M2MB_ATP_TEST;
         if (reads) m2mb_atp_msgout(parser, instance, "+IFC: 0,0");
         if (tests) m2mb_atp_msgout(parser, instance, "+IFC: (0,2),(0,2)");
         m2mb_atp_release(parser, instance, reads || tests ? M2MB_ATP_OK : M2MB_ATP_CME_ERROR, 4);
     }},
    // Answers with what it got: "type:text|first|second".
    {"#SHOW", kAlways | M2MB_ATP_HIDDEN,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         // The type comes out as a digit: 0 for "=" with values, 1 for "?", 2 for "=?", 3 for the
         // bare name and 4 for "=" with nothing behind it.
         std::string line =
             std::to_string(input.type) + ":" + std::string(input.text, input.length);
         for (int i = 0; i < input.count; ++i) line += "|"s + input.parameters[i];
         m2mb_atp_msgout(parser, instance, line.c_str());
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
    {"#SIZE", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         m2mb_atp_msgout(parser, instance, std::to_string(input.length).c_str());
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
    {"+NEEDSSIM", 0,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T&) {
         // Does nothing of its own. What counts is whether the parser lets it run at all.
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
    // Asks for data in the wanted mode, and shows it. "." is the last of it.
    {"+ASK", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         m2mb_atp_change_input_mode(parser, instance, *input.text - '0');
     },
     [](M2MB_ATP_T* parser, std::uint32_t instance) {
         char data[100];
         const int size = m2mb_atp_rx(parser, instance, data, sizeof data);
         // The brackets show where each read began and ended, so a test sees how the input was cut
         // up.
         const std::string got = "<" + std::string(data, size) + ">";
         m2mb_atp_tx(parser, instance, got.data(), static_cast<std::int32_t>(got.size()));
         // Released only after the data have been written, so the result follows what is shown.
         if (got.ends_with(".>")) m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
         if (got.ends_with("!>")) m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0);
     }},
    // Writes until the port has only that much room.
    {"+FILL", kAlways | M2MB_ATP_HIDDEN,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         const int room = std::atoi(input.parameters[0]);
         // A size of -1 asks for the free room. With 100 free and 12 wanted, 88 go out and the
         // loop ends. The host must have stopped reading, or the room comes back and the loop goes
         // on.
         for (int more; (more = m2mb_atp_tx(parser, instance, nullptr, -1) - room) > 0;) {
             m2mb_atp_tx(parser, instance, std::string(more, 'x').data(), more);
             testing_kernel::sleep_ms(10);
         }
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
    // One line of that length.
    {"+LONG", kAlways | M2MB_ATP_HIDDEN,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         const std::string line(std::atoi(input.parameters[0]), 'y');
         const bool is_whole = m2mb_atp_msgout(parser, instance, line.c_str()) == 1;
         // The result tells the test whether the whole line was taken.
         m2mb_atp_release(parser, instance, is_whole ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
     }},
    // Ends without a result, and the line with it unless there is a value.
    {"+QUIET", kAlways | M2MB_ATP_HIDDEN,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T& input) {
         m2mb_atp_release(parser, instance, M2MB_ATP_NO_RESULT, input.count != 0 ? -1 : 0);
     }},
    {"+TWICE", kAlways | M2MB_ATP_HIDDEN,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T&) {
         // Two ends in a row must give one result. Nothing is expected of their return values,
         // since the second may come before the first has been dealt with.
         for (int i = 0; i < 2; ++i) m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
         testing_kernel::sleep_ms(50);
         // By now the command is over, so a late end is refused and cannot end some later line.
         EXPECT_EQ(0, m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0));
     }},
    {"+SLOW", kAlways,
     [](M2MB_ATP_T* parser, std::uint32_t instance, const M2MB_ATP_PARAM_T&) {
         // Tests that wait for the end of this command let 5000 ms pass.
         testing_kernel::sleep_ms(5000);
         m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
     }},
};

void run(std::function<void(M2MB_ATP_T* parser)> body) {
    testing_atp::run([&](M2MB_ATP_T* parser) {
        for (const Handler& handler : kHandlers) {
            EXPECT_EQ(1, m2mb_atp_register(parser, handler.name, handler.flags, on_event,
                                           const_cast<Handler*>(&handler)));
        }
        // Without echo the expected texts hold only answers. A test that wants echo switches it on
        // itself.
        for (const int instance : {0, 1}) {
            EXPECT_EQ(1, m2mb_atp_at_command_conf(parser, instance, "E0", 0, nullptr));
        }
        body(parser);
    });
}

constexpr char kOk[] = "\r\nOK\r\n";
constexpr char kError[] = "\r\nERROR\r\n";

TEST(Dialogue, OfAHostAndTheModule) {
    run([](M2MB_ATP_T* parser) {
        EXPECT_EQ(1, m2mb_atp_at_command_conf(parser, 0, "E1", 0, nullptr));
        EXPECT_EQ(talk("AT\r"), "AT\r\r\nOK\r\n");
        // The line that switches echo off is still echoed itself, and the next one is not.
        EXPECT_EQ(talk("ATE0\r"), "ATE0\r\r\nOK\r\n");
        EXPECT_EQ(talk("AT\r"), kOk);
        // Two commands in a line give two answers but one "OK".
        const std::string both = "\r\n+IFC: 0,0\r\n\r\n+IFC: (0,2),(0,2)\r\n\r\nOK\r\n";
        EXPECT_EQ(talk("AT+IFC?;+IFC=?\r"), both);
        EXPECT_EQ(talk("A/"), both);
        EXPECT_EQ(talk("AT+IFC=1,1\r"), kError);
        EXPECT_EQ(talk("AT+CMEE=2\r"), kOk);
        EXPECT_EQ(talk("AT+IFC=1,1\r"), "\r\n+CME ERROR: operation not supported\r\n");
        // A line that cannot be taken apart gives the plain "ERROR", although AT+CMEE=2 still
        // holds.
        EXPECT_EQ(talk("AT+IFC?x\r"), kError);
        EXPECT_EQ(talk("AT+CMEE=1\r"), kOk);
        EXPECT_EQ(talk("AT+IFC=1,1\r"), "\r\n+CME ERROR: 4\r\n");
    });
}

// Programs wait for one result, and take a second one for that of their next line.
TEST(Dialogue, EndsALineWithOneResultWhoeverAnswersIt) {
    // The cases run in this order on one instance and lean on each other. "OK\x1A" is the text for
    // the prompt before it, a line with E1 puts the echo into the next answer, and one with E0
    // takes it out again. The last case leaves the host in data mode, so nothing can follow it.
    const struct {
        std::string typed, received;
    } kCases[] = {
        {"AT+CMEE=1;+CREG=0", kOk},
        {"AT+CSQ;+IFC?", "\r\n+CSQ: 24,99\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"AT+IFC?;+CSQ;", "\r\n+IFC: 0,0\r\n\r\n+CSQ: 24,99\r\n\r\nOK\r\n"},
        {"AT+CSQ;+NOBODY;+CSQ", "\r\n+CSQ: 24,99\r\n\r\nERROR\r\n"},
        {"AT+CSQ;+IFC=1", "\r\n+CSQ: 24,99\r\n\r\n+CME ERROR: 4\r\n"},
        {"AT+CMGF=1;+CMGS=\"123\";+CSQ", "\r\n> "},
        {"OK\x1A", "\r\n+CMGS: 1\r\n\r\n+CSQ: 24,99\r\n\r\nOK\r\n"},
        // Basic commands need no semicolon: some are ours, and keep their place.
        {"ATQ0V1E1S0=0&C1&D2", kOk},
        {"AT", "AT\r\r\nOK\r\n"},
        {"AT S7=45 S0=0 V1 e0 Q0", "AT S7=45 S0=0 V1 e0 Q0\r\r\nOK\r\n"},
        {"ATS7?E0S0?+IFC?", "\r\n045\r\n\r\n000\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"ATV1E1", kOk},
        {"AT&FE0", "AT&FE0\r\r\nOK\r\n"},
        // A telephone call keeps its semicolon, without which it is one for data.
        {"ATD123", kError},
        {"ATD123;", kOk},
        {"ATX3DT123;+IFC?", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"ATX3DT*99#", "\r\nCONNECT\r\n"},
    };
    run([&](M2MB_ATP_T*) {
        // "\x1A" ends the text for a prompt by itself, and the other cases get an Enter.
        for (const auto& [typed, received] : kCases)
            EXPECT_EQ(talk(typed + (typed.ends_with('\x1A') ? "" : "\r")), received) << typed;
    });
}

// A line of its own that had to wait for a command follows right behind the result, which a message
// may look like, too.
TEST(Dialogue, TellsAResultFromWhatTheModemSaysElse) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("AT+CMGF=1;+CMGW=\"123\";+CSQ\r"), "\r\n> ");
        // The modem says this while its prompt is open, so it has to come out behind the answer to
        // +CMGW and before that of +CSQ.
        script("text 1025 RING");
        EXPECT_EQ(talk("OK\x1A"), "\r\n+CMGW: 0\r\n\r\nRING\r\n\r\n+CSQ: 24,99\r\n\r\nOK\r\n");
        // The stored text is "OK" and has to stay. The modem's own result behind it goes, because
        // the line has another command.
        EXPECT_EQ(talk("AT+CMGR=0;+CSQ\r"),
                  "\r\n+CMGR: \"STO UNSENT\",\"123\",\r\nOK\r\n\r\n+CSQ: 24,99\r\n\r\nOK\r\n");
    });
}

TEST(Dialogue, TakesLinesApart) {
    std::string many = "1";
    // 33 values are one more than are taken apart. The last of the 32 parameters keeps the rest,
    // "32,33", which is why `split` stops at 32 and gets ",33" added.
    for (int i = 2; i <= 33; ++i) many += "," + std::to_string(i);
    std::string split = "|1";
    for (int i = 2; i <= 32; ++i) split += "|" + std::to_string(i);
    const auto shown = [](const std::string& line) { return "\r\n" + line + "\r\n\r\nOK\r\n"; };
    // Spaces go away around the name, but stay in the values: "1 , 2" becomes "1 " and " 2".
    // Commas and semicolons in quotes separate nothing. A mistake counts only when its turn comes,
    // so "+IFC?;+IFC?x;+IFC?" answers the first command, then gives "ERROR" and leaves the third
    // alone.
    const struct {
        std::string typed, received;
    } kCases[] = {
        {"at", kOk},
        {"AT ; ;", kOk},
        {"AT#SHOW", shown("3:")},
        {"at # show = 1 , 2", shown("0:1 , 2|1 | 2")},
        {"AT#SHOW ?", shown("1:")},
        {"AT#SHOW=?", shown("2:")},
        {"AT#SHOW=", shown("4:")},
        {"AT#SHOW=1,\"a,;b\",3", shown("0:1,\"a,;b\",3|1|\"a,;b\"|3")},
        {"AT#SHOW=,", shown("0:,||")},
        {"AT#SHOW=" + many, shown("0:" + many + split + ",33")},
        {"AT+IFC=", kError},
        {"AT#SHOW=\"a;#SHOW", kError},
        {"AT#SHOW==1", kError},
        {"AT#SHOW?=", kError},
        {"AT#SHOW? x", kError},
        {"AT+", kError},
        {"AT&", kError},
        {"AT+" + std::string(1024, 'N'), kError},
        {"AT+IFC?;+IFC?x;+IFC?", "\r\n+IFC: 0,0\r\n\r\nERROR\r\n"},
        {"AT+CSQ;", "\r\n+CSQ: 24,99\r\n\r\nOK\r\n"},
        {"AT+CMEE=0;+CSQ", "\r\n+CSQ: 24,99\r\n\r\nOK\r\n"},
        {"AT+NOBODY;+IFC?", kError},
        // A semicolon in quotes separates nothing on its way to the modem either.
        {"AT+CGDCONT=7,\"IP\",\"a;b\"", kOk},
    };
    run([&](M2MB_ATP_T*) {
        for (const auto& [typed, received] : kCases)
            EXPECT_EQ(talk(typed + "\r"), received) << typed;
        // Asks the modem what it has stored, since its "OK" alone would not show a text cut at the
        // semicolon.
        EXPECT_NE(talk("AT+CGDCONT?\r").find("\"a;b\""), std::string::npos);
    });
}

TEST(Dialogue, TakesWhateverIsTyped) {
    // These cases build on each other too: "A/" and "AT#/" repeat whatever line was finished last.
    // In the third case four backspaces remove "#SHO" and the fifth the T, so the next T starts
    // the line again, and five more remove "wrong". "AT##" has no Enter, so the "\r" of the next
    // case ends it.
    const struct {
        // The literals with `s` keep their null bytes. "\0005" is a null and then a 5, so the
        // handler sees "215".
        std::string typed, received;
    } kCases[] = {
        {"A/", kOk},  // nothing has run yet
        {"noise AT#SHOW?x\b\r", "\r\n1:\r\n\r\nOK\r\n"},
        {"AT#SHO\b\b\b\b\bTwrong\b\b\b\b\b+IFC?\r", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"AT\b\b\b\b\b", ""},
        {"A/", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"AT#/", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
        {"AT##", ""},
        {"\r", kError},
        {"A\0T#SHOW=21\0005\0\r"s, "\r\n0:215|215\r\n\r\nOK\r\n"},
        {"\0\0\xFF\x80\r"s, ""},
        {"AT\rAT\rAT\r", "\r\nOK\r\n\r\nOK\r\n\r\nOK\r\n"},
        {"AT#SHOW\rAT#SHOW\r", "\r\n3:\r\n\r\nOK\r\n"},  // the rest came too early
        {"AT\r", kOk},
    };
    run([&](M2MB_ATP_T*) {
        for (const auto& [typed, received] : kCases) EXPECT_EQ(talk(typed), received) << typed;
        // The line keeps 4096 bytes behind "AT". "#SIZE=" takes 6 of them, 4090 are left for the
        // value, and the other 910 are dropped.
        EXPECT_EQ(talk("AT#SIZE=" + std::string(5000, 'x') + "\r"), "\r\n4090\r\n\r\nOK\r\n");
        // A line that was cut must not spoil the one after it.
        EXPECT_EQ(talk("AT\r"), kOk);
    });
}

// A host that repeats a command too early has it carried out twice.
TEST(Dialogue, RunsTheFirstLineThatCameDuringACommand) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("AT+SLOW\r"), "");
        EXPECT_EQ(talk("AT+IFC?\r"), "");
        // Both lines wait in the port and are then read together. +IFC? runs in a task of its own,
        // so what stands behind it in that read is lost.
        EXPECT_EQ(talk("AT+IFC=?\r"), "");
        EXPECT_EQ(host.talk("", 5000), "\r\nOK\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n");
    });
}

// Text for a prompt and data are no commands, whatever they look like.
TEST(Dialogue, KeepsTextForTheModemOutOfItsLines) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("AT+CMGF=1\r"), kOk);
        EXPECT_EQ(talk("AT+CMGS=\"123\"\r"), "\r\n> ");
        // The Enter and the "A/" belong to the text, which goes on to the "\x1A".
        EXPECT_EQ(talk("AT+IFC?\rA/\x1A"), "\r\n+CMGS: 1\r\n\r\nOK\r\n");
        // Repeats +CMGS, so the text has not taken the place of the last line.
        EXPECT_EQ(talk("A/"), "\r\n> ");
        // Escape gives up the message, and the line still ends with one result.
        EXPECT_EQ(talk("\x1B"), kOk);

        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        EXPECT_EQ(talk("AT+IFC?\r"), "AT+IFC?\r") << "the modem sends back what it gets";
        // More than the port can hold, so both directions have to stop and go on many times.
        std::string much(300'000, '\0');
        for (std::size_t i = 0; i < much.size(); ++i) {
            much[i] = static_cast<char>(i * 7 >> 4);
            // Without a plus in the data, no "+++" can come up by chance and end data mode.
            if (much[i] == '+') much[i] = '-';
        }
        host.send(much);
        std::string back;
        // Gives up after 1000 rounds, so lost bytes make the test fail and not hang.
        for (int i = 0; i < 1000 && back.size() < much.size(); ++i) back += host.talk("", 10);
        EXPECT_TRUE(back == much) << back.size();
        EXPECT_EQ(talk("+++"), kOk);
        EXPECT_EQ(talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
    });
}

TEST(Dialogue, LeavesDataModeWhenTheHostGoes) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        // The other port's host hangs up, which must not end this one's data.
        m2m_vsd_set_dtr(1, false);
        EXPECT_EQ(talk("AT\r"), "AT\r") << "it was another one";
        m2m_vsd_set_dtr(0, false);
        // After the hang-up data mode is over, and the line of ATD gets its result.
        EXPECT_EQ(talk(""), kOk);
        m2m_vsd_set_dtr(0, true);
        EXPECT_EQ(talk("AT\r"), kOk);
    });
}

TEST(Dialogue, NeverRunsWhatWasSentAsDataOrText) {
    // If only one of these lines ran, S0 would read 009 and not 000. There are too many of them
    // for the port, so some are still on their way when the data end.
    std::string flood;
    while (flood.size() < 200'000) flood += "ATS0=9\r";
    run([&](M2MB_ATP_T*) {
        const auto is_untouched = [] { return talk("ATS0?\r") == "\r\n000\r\n\r\nOK\r\n"; };

        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        // The modem sends back what it gets. With nobody reading, that backs up, and much of the
        // flood is still unread at the hang-up.
        host.stop_reading();
        host.talk(flood, 2000);
        m2m_vsd_set_dtr(0, false);
        host.go_on_reading();
        EXPECT_TRUE(host.talk("", 2000).ends_with(kOk));
        m2m_vsd_set_dtr(0, true);
        EXPECT_TRUE(is_untouched()) << "after a hang-up";

        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        // What follows the "+++" was sent as data as well and must not run. One result is all that
        // may come back.
        EXPECT_EQ(host.talk("+++" + flood, 2000), kOk);
        EXPECT_TRUE(is_untouched()) << "after an escape";

        EXPECT_EQ(talk("AT+CMGS=10\r"), "\r\n> ");
        // Here the flood follows the escape that closes a prompt, without any data mode.
        EXPECT_EQ(host.talk("\x1B" + flood, 2000), kOk);
        EXPECT_TRUE(is_untouched()) << "after a prompt";
    });
}

TEST(Dialogue, StartsNoLineBeforeTheModemHasLeftDataMode) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        // 10 ms are too short for the modem to leave data mode, so there is no result yet.
        EXPECT_EQ(host.talk("+++", 10), "");
        // The line is typed in that gap. It waits in the port and runs only after the "OK" that
        // ends the data.
        EXPECT_EQ(talk("ATS0?\r"), "\r\nOK\r\n\r\n000\r\n\r\nOK\r\n");
    });
}

// A slow host has not yet read the end of its data, and types on.
TEST(Dialogue, TakesTheEndOfDataForThatOfNoOtherCommand) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        // The data come back to a host that does not read, so their end is held up behind them.
        host.stop_reading();
        host.talk(std::string(10'000, 'x'));
        host.talk("+++");
        host.take();
        // +SLOW starts while the end of the data may still be unread. That end must not count as
        // the end of +SLOW.
        talk("AT+SLOW\r");
        host.go_on_reading();
        // Longer than the 5 seconds of +SLOW, so its own result is in here too.
        const std::string all = host.talk("", 6000);
        // Behind the last x come two results: one for the data and one for +SLOW.
        EXPECT_EQ(all.substr(all.rfind('x') + 1), kOk + std::string(kOk));
    });
}

TEST(Dialogue, EndsWithOneResultOrWithNone) {
    run([](M2MB_ATP_T*) {
        // The whole line ends here in silence, and +IFC? does not run. The "AT" below shows that
        // the instance is free again.
        EXPECT_EQ(talk("AT+QUIET;+IFC?\r"), "");
        EXPECT_EQ(talk("AT\r"), kOk);
        EXPECT_EQ(talk("AT+QUIET=1\r"), "");
        EXPECT_EQ(talk("AT+QUIET=1;+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        // Neither the second "OK" nor the late "ERROR" may reach the host.
        EXPECT_EQ(talk("AT+TWICE\r"), kOk);
    });
}

TEST(Dialogue, DependsOnTheSim) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("AT+CMEE=1;+NEEDSSIM\r"), kOk);
        script("sim pin");
        // The same command gives 11 with a locked SIM and 10 without one.
        EXPECT_EQ(talk("AT+NEEDSSIM\r"), "\r\n+CME ERROR: 11\r\n");
        script("sim out");
        // The refusal ends the line, so +IFC? behind it does not run.
        EXPECT_EQ(talk("AT+NEEDSSIM;+IFC?\r"), "\r\n+CME ERROR: 10\r\n");
        // A command that needs no SIM still works while it is out.
        EXPECT_EQ(talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        EXPECT_EQ(talk("AT+CMEE=2;+NEEDSSIM\r"), "\r\n+CME ERROR: SIM not inserted\r\n");
        EXPECT_EQ(talk("AT+CMEE=0;+NEEDSSIM\r"), kError);
    });
}

TEST(Dialogue, GoesOnWhenTheModemDoesNotAnswer) {
    run([](M2MB_ATP_T*) {
        // With AT+CMEE=2 a refusal would come as text, so the plain results below can be told from
        // one.
        EXPECT_EQ(talk("AT+CMEE=2;+NEEDSSIM\r"), kOk);
        script("lose uim 47");
        // When no answer about the SIM comes, the command is let through.
        EXPECT_EQ(host.talk("AT+NEEDSSIM\r", 1500), kOk);
        script("lose dms 99");
        // The handler ends with a +CME error, but without the modem's answer only the plain
        // "ERROR" is left.
        EXPECT_EQ(host.talk("AT+IFC=9\r", 1500), kError);
        script("fail dms 99 94");
        EXPECT_EQ(talk("AT+IFC=9\r"), kError);
        script("down uim\ndown dms");
        // Now the services are gone altogether, and the outcome is the same as with single answers
        // missing.
        EXPECT_EQ(host.talk("AT+NEEDSSIM\r", 5000), kOk);
        EXPECT_EQ(host.talk("AT+IFC=9\r", 5000), kError);
        script("up uim\nup dms\nsim out");
        // Once the services are back, the SIM counts again and errors have their text.
        EXPECT_EQ(talk("AT+NEEDSSIM\r"), "\r\n+CME ERROR: SIM not inserted\r\n");
    });
}

TEST(Dialogue, OfTwoHostsAtOnce) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("AT+SLOW\r"), "");
        // A command that runs for one host must not hold up the other, whether a handler or the
        // modem answers.
        EXPECT_EQ(hosts[1].talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        EXPECT_EQ(hosts[1].talk("AT+CSQ\r"), "\r\n+CSQ: 24,99\r\n\r\nOK\r\n");
        EXPECT_EQ(talk("AT+IFC?\r"), "") << "waits in the port";
        EXPECT_EQ(host.talk("", 5000), "\r\nOK\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n");
    });
}

// Thousands of lines, and the host reads no answer before it has sent them all.
TEST(Dialogue, LosesNoAnswer) {
    run([](M2MB_ATP_T* parser) {
        constexpr int kLines = 5000;
        host.stop_reading();
        std::string lines, answers;
        // 15,000 bytes of lines ask for 30,000 bytes of results, which the port cannot hold at
        // once. Reading has to pause until there is room.
        for (int i = 0; i < kLines; ++i) {
            lines += "AT\r";
            answers += kOk;
        }
        host.send(lines);
        testing_kernel::sleep_ms(1000);
        // The other host is served while the first one is stuck.
        EXPECT_EQ(hosts[1].talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        host.go_on_reading();
        testing_kernel::sleep_ms(1000);
        EXPECT_TRUE(host.received() == answers);

        // The result takes 6 bytes and the line behind it 20, together 26. Rooms from 0 to 29
        // therefore make the port run full at each place in them, and also let both fit.
        for (int room = 0; room < 30; ++room) {
            host.stop_reading();
            host.talk("AT+FILL=" + std::to_string(room) + '\r');
            m2mb_atp_unsolicited_instance(parser, 0, "#WEIGHT: 12345", 0);
            testing_kernel::sleep_ms(20);
            host.go_on_reading();
            const std::string all = host.talk("");
            EXPECT_TRUE(all.ends_with("xx\r\nOK\r\n\r\n#WEIGHT: 12345\r\n\r\n"))
                << room << all.substr(all.rfind('x'));
        }

        // Long ones that have waited for a slow host. The third is longer than what the port holds.
        host.stop_reading();
        std::string long_lines;
        for (const char letter : {'a', 'b', 'c', 'd', 'e'}) {
            const std::string line(letter == 'c' ? 9000 : 3000, letter);
            EXPECT_EQ(1, m2mb_atp_unsolicited_instance(parser, 0, line.c_str(), 0));
            // Of the 9000 characters 7930 are told, while lines of 3000 come out whole.
            long_lines += line.substr(0, 7930) + "\r\n\r\n";
        }
        testing_kernel::sleep_ms(1000);
        host.go_on_reading();
        EXPECT_TRUE(host.talk("", 1000) == long_lines);

        // One that finds just enough room does not wait for more, which may never come.
        for (const int room : {85, 86}) {
            host.stop_reading();
            // If +LONG waited here for more room and gave up during these 70 seconds, it would
            // answer "ERROR".
            host.talk("AT+FILL=" + std::to_string(room) + ";+LONG=79\r", 70'000);
            host.go_on_reading();
            const std::string all = host.talk("");
            EXPECT_EQ(all.substr(all.rfind('x') + 1), "\r\n" + std::string(79, 'y') + "\r\n" + kOk);
        }

        // A host that reads a little now and then gets a long line whole.
        host.stop_reading();
        host.send("AT+LONG=100000\r");
        for (int i = 0; i < 3; ++i) {
            // Two minutes pass for one line. Each read brings it forward a little, and that has to
            // be enough to keep it going.
            testing_kernel::sleep_ms(40'000);
            host.go_on_reading();
            host.stop_reading();
        }
        host.go_on_reading();
        EXPECT_TRUE(host.talk("", 1000) == "\r\n" + std::string(100'000, 'y') + "\r\n" + kOk);

        // The modem's answers are longer than what the port holds.
        EXPECT_EQ(talk("AT+CMGF=1\r"), kOk);
        for (int i = 0; i < 100; ++i) script(("sms 123 " + std::string(100, 'x')).c_str());
        testing_kernel::sleep_ms(1000);
        // Clears away what has come so far, so `all` holds only the lists and what follows them.
        host.received();
        host.stop_reading();
        const std::string list = "+CMGL=\"ALL\";";
        host.send("AT" + list + list + list + list + "+IFC?\r");
        testing_kernel::sleep_ms(1000);
        host.go_on_reading();
        testing_kernel::sleep_ms(1000);
        const std::string all = host.received();
        // Makes sure that the port really had to run full.
        EXPECT_GT(all.size(), 8192u);
        EXPECT_TRUE(all.ends_with("xx\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n"))
            << all.substr(all.size() - 100);
    });
}

// A slow host has read half of the modem's line, and there is room again.
TEST(Dialogue, TellsTheModemsLineToItsEnd) {
    run([](M2MB_ATP_T* parser) {
        const auto begin_line = [] {
            host.stop_reading();
            // Of the 12 bytes left, "OK" with its line ends takes 6. The modem's line needs 12 and
            // finds only the other 6, so half of it goes out.
            host.talk("AT+FILL=12\r");
            script("text 1025 +CMTI: 1");
            testing_kernel::sleep_ms(20);
            host.take();
            talk("");
        };
        const auto read_on = [] {
            // What stands behind the last x is everything since +FILL.
            host.go_on_reading();
            const std::string all = host.talk("");
            return all.substr(all.rfind('x') + 1);
        };
        begin_line();
        // Finds room again in the middle of the modem's line, but has to wait for its second half.
        m2mb_atp_unsolicited_instance(parser, 0, "#JOB", 0);
        testing_kernel::sleep_ms(20);
        EXPECT_EQ(read_on(), "\r\nOK\r\n\r\n+CMTI: 1\r\n\r\n#JOB\r\n\r\n");
        begin_line();
        // The same for a command: its result may not break into the modem's line.
        EXPECT_EQ(talk("AT\r"), "");
        EXPECT_EQ(read_on(), "\r\nOK\r\n\r\n+CMTI: 1\r\n" + std::string(kOk));
    });
}

// Its output is relayed in pieces, and the host has held back all of it.
TEST(Dialogue, HidesAResultOfTheModemAlsoWhereAPieceEndsInIt) {
    run([](M2MB_ATP_T*) {
        constexpr std::size_t kPiece = 1024;
        EXPECT_EQ(talk("AT+CMGF=1\r"), kOk);
        for (int i = 0; i < 15; ++i) script(("sms 123 " + std::string(100, 'x')).c_str());
        testing_kernel::sleep_ms(1000);
        host.talk("AT+CMGL=\"ALL\"\r");
        // Listing turns messages from unread to read, which changes the text. Only this second
        // list is as long as the later ones.
        const std::string list = host.talk("AT+CMGL=\"ALL\"\r");
        const std::size_t size = list.size() - std::string_view(kOk).size();
        EXPECT_GT(size, kPiece);
        // Tries a cut behind each byte of the result but the last.
        for (std::size_t split = 1; split < std::string_view(kOk).size(); ++split) {
            host.stop_reading();
            // The first piece fills the room, and the others are 1024 long. With a list of 2500
            // and a split of 2, the room is 2502 % 1024 = 454, and 454 + 2 * 1024 = 2502 ends two
            // bytes into the result.
            const std::size_t room = (size + split) % kPiece;
            host.talk("AT+FILL=" + std::to_string(room) + ";+CMGL=\"ALL\";+IFC?\r", 1000);
            host.go_on_reading();
            const std::string all = host.talk("", 1000);
            // No part of the modem's "OK" may be left between the list and +IFC.
            EXPECT_TRUE(all.ends_with("xx\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n"))
                << split << all.substr(all.rfind('x'));
        }
    });
}

TEST(Dialogue, ShowsUnsolicitedLinesBetweenCommands) {
    run([](M2MB_ATP_T* parser) {
        const auto tell = [parser](const char* line) {
            EXPECT_EQ(1, m2mb_atp_unsolicited_instance(parser, 0, line, 0));
        };
        for (const char* line : {"one", "two", "three"}) tell(line);
        testing_kernel::sleep_ms(20);
        EXPECT_EQ(host.received(), "\r\none\r\n\r\ntwo\r\n\r\nthree\r\n\r\n");

        host.send("AT+IFC");
        testing_kernel::sleep_ms(20);
        // Has to wait, because half a line has been typed and would be torn apart on the host's
        // screen.
        tell("typed");
        EXPECT_EQ(host.talk("?;+SLOW\r", 1000), "\r\n+IFC: 0,0\r\n");
        tell("ran");
        script("text 1025 modem");
        // The modem's line comes first, then the others in the order in which they were told.
        EXPECT_EQ(host.talk("", 5000), "\r\nOK\r\n\r\nmodem\r\n\r\ntyped\r\n\r\nran\r\n\r\n");

        EXPECT_EQ(talk("AT+ASK=4\r"), "\r\nCONNECT\r\n");
        tell("kept");
        script("text 1025 modem");
        EXPECT_EQ(talk(""), "") << "that is no data";
        // With a last argument of 1 the line is dropped when it cannot be told at once. The call
        // still returns 1.
        EXPECT_EQ(1, m2mb_atp_unsolicited_instance(parser, 0, "dropped", 1));
        EXPECT_EQ(talk("."), "<.>\r\nOK\r\n\r\nmodem\r\n\r\nkept\r\n\r\n");
        // An empty line is refused.
        EXPECT_EQ(0, m2mb_atp_unsolicited_instance(parser, 0, "", 0));

        tell(std::string(20'000, 'x').c_str());
        EXPECT_GT(talk("").size(), 7'000u) << "more than the port can hold";
        EXPECT_EQ(talk("AT\r"), kOk);

        // A host that has gone in the middle of a line does not fill the memory.
        host.send("AT");
        testing_kernel::sleep_ms(20);
        // A line that is told once and still waits is not added again, so these hundred count as
        // one.
        for (int i = 0; i < 100; ++i) m2mb_atp_unsolicited_once("again");
        for (int i = 0; i < 2000; ++i) m2mb_atp_unsolicited_once(std::to_string(i).c_str());
        int kept = 0;
        while (kept < 1000 && m2mb_atp_unsolicited_instance(parser, 0, "x", 0) == 1) ++kept;
        EXPECT_EQ(kept, 100) << "beside those that are told once";
        host.send("\r");
        const std::string all = host.talk("", 5000);
        EXPECT_NE(all.find("again\r\n\r\n0\r\n\r\n1\r\n"), all.npos);
        // "again" and the numbers from 0 to 998 make 1000 lines. The later numbers found no place,
        // and the first "x" follows directly.
        EXPECT_NE(all.find("\n998\r\n\r\nx\r"), all.npos);

        // Memory that others have taken leaves an idle host its lines.
        void* others = m2mb_os_malloc(os::heap_free() - os::kHeapReserve / 2 + 100);
        m2mb_atp_unsolicited_once("short");
        EXPECT_TRUE(talk("").ends_with("short\r\n\r\n"));
        host.send("AT");
        testing_kernel::sleep_ms(20);
        // Now memory is short and the host is in the middle of a line. Only the first hundred, 0
        // to 99, are kept.
        for (int i = 0; i < 2000; ++i) m2mb_atp_unsolicited_once(std::to_string(i).c_str());
        // Given back before the host ends its line. The numbers beyond 99 have been refused by
        // then and do not come back.
        m2mb_os_free(others);
        const std::string few = host.talk("\r", 1000);
        EXPECT_NE(few.find("\n99\r"), few.npos);
        EXPECT_EQ(few.find("\n100\r"), few.npos);
    });
}

TEST(Dialogue, LeavesPlacesToTheLinesOfOtherModules) {
    run([](M2MB_ATP_T* parser) {
        const auto waiting_of = [parser](std::uint32_t module) {
            // Calls made while this exists count as that module's.
            const kron_serving serving(module);
            int count = 0;
            while (m2mb_atp_unsolicited_instance(parser, 0, "again and again", 0) == 1) ++count;
            return count;
        };
        host.send("AT");
        testing_kernel::sleep_ms(20);
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(waiting_of(1), 50);
            EXPECT_EQ(waiting_of(2), 1);
            EXPECT_EQ(waiting_of(3), 1);
            // 50 + 1 + 1 + 48 are the 100 places for such lines. One module cannot take them all,
            // and each of the others still gets one.
            EXPECT_EQ(waiting_of(0), 48) << "the firmware";
            // The Enter lets the waiting lines out and frees their places. The new "AT" holds back
            // those of the next round.
            host.talk("\rAT", 5000);
        }
    });
}

TEST(Dialogue, ListsTheCommands) {
    run([](M2MB_ATP_T* parser) {
        const auto list = [] {
            char bytes[200];
            const int file = m2mb_fs_open("clac.txt", M2MB_O_RDONLY);
            const int size = m2mb_fs_read(file, bytes, sizeof bytes);
            m2mb_fs_close(file);
            // A failed read gives an empty list, and the comparison fails.
            return std::string(bytes, size < 0 ? 0 : size);
        };
        m2mb_atp_clac_list_init();
        // The newest command comes first, and hidden ones such as #SHOW are missing.
        EXPECT_EQ(list(), "+SLOW\r\n+ASK\r\n+NEEDSSIM\r\n#SIZE\r\n+IFC\r\nE\r\n");
        // The name is taken, whatever its case. A missing callback gives 0 instead, and a handle
        // that does not own the command cannot remove it.
        EXPECT_EQ(-1, m2mb_atp_register(parser, "+slow", 0, on_event, nullptr));
        EXPECT_EQ(0, m2mb_atp_register(parser, "+NEW", 0, nullptr, nullptr));
        EXPECT_EQ(-1, m2mb_atp_deregister(nullptr, "+SLOW"));

        // The command that runs may go.
        EXPECT_EQ(talk("AT+SLOW\r"), "");
        // The instance is still a user of the command, so it goes from the list, but its memory
        // stays.
        EXPECT_EQ(1, m2mb_atp_deregister(parser, "+Slow"));
        EXPECT_EQ(list(), "+ASK\r\n+NEEDSSIM\r\n#SIZE\r\n+IFC\r\nE\r\n");
        // The running command still ends with its result, and the same name is unknown in the next
        // line.
        EXPECT_EQ(host.talk("", 5000), kOk);
        EXPECT_EQ(talk("AT+SLOW\r"), kError);
    });
}

TEST(Dialogue, GivesAHandlerItsData) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(talk("AT+ASK=1\r"), "\r\n> ");
        // At a prompt even a whole command line is text for the handler, with its Enter.
        EXPECT_EQ(talk("AT+IFC?\r"), "<AT+IFC?\r>");
        EXPECT_EQ(talk("end."), "<end.>\r\nOK\r\n");
        EXPECT_EQ(talk("AT+ASK=1\r"), "\r\n> ");
        EXPECT_EQ(talk("!"), "<!>\r\nERROR\r\n");
        EXPECT_EQ(talk("AT+ASK=4;+IFC?\r"), "\r\nCONNECT\r\n");
        EXPECT_EQ(talk("data"), "<data>");
        // When the data have ended, the rest of the line runs, and there is one result for both
        // commands.
        EXPECT_EQ(talk("."), "<.>\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        EXPECT_EQ(talk("AT+ASK=5\r"), "\r\n");
        EXPECT_EQ(talk("."), "<.>\r\nOK\r\n");
        // Also behind a long answer.
        for (const auto& [mode, prompt] : {std::pair("1", "\r\n> "), {"4", "\r\nCONNECT\r\n"}}) {
            host.stop_reading();
            // +FILL=0 leaves no room at all, so the prompt or "CONNECT" has to wait until the host
            // reads.
            host.talk("AT+FILL=0;+ASK="s + mode + '\r');
            host.go_on_reading();
            EXPECT_TRUE(host.talk("").ends_with("x"s + prompt)) << mode;
            EXPECT_EQ(talk("."), "<.>\r\nOK\r\n");
        }
        EXPECT_EQ(talk("AT+ASK=3\r"), "\r\n>>> ");
    });
}

// What the modem tells of a channel: its index, the state and a value.
void tell_state(int index, int state, int value = 0) {
    char line[60];
    // Each number is sent with its low byte first, so 6 becomes "06000000". Two digits are enough
    // up to 255.
    std::snprintf(line, sizeof line, "send m2m 6 010C00%02X000000%02X000000%02X000000", index,
                  state, value);
    script(line);
    testing_kernel::sleep_ms(20);
}

TEST(Dialogue, FollowsTheModemsParser) {
    constexpr int kFirst = 6, kSecond = 11;
    constexpr int kIdle = 0, kRunning = 1, kMultiplexer = 6, kNoMultiplexer = 7;
    run([](M2MB_ATP_T*) {
        // What ends at one port ends nothing at another.
        tell_state(kFirst, kRunning);
        tell_state(kSecond, kRunning);
        // The modem is busy on this host's channel, so the line gets its result only when that
        // channel is idle again.
        EXPECT_EQ(talk("AT\r"), "");
        EXPECT_EQ(hosts[1].talk("AT\r"), "");
        tell_state(kSecond, kIdle);
        EXPECT_EQ(host.received(), "");
        EXPECT_EQ(hosts[1].received(), kOk);
        tell_state(kFirst, kIdle);
        EXPECT_EQ(host.received(), kOk);

        // The other instance works on while this one's channel carries a multiplexer.
        tell_state(kFirst, kMultiplexer);
        // Idle does not end the multiplexer. Only kNoMultiplexer does.
        tell_state(kFirst, kIdle);
        EXPECT_EQ(talk("AT+IFC?\r"), kError) << "goes to the modem, which does not know it";
        EXPECT_EQ(hosts[1].talk("AT+CSQ;+IFC?\r"),
                  "\r\n+CSQ: 24,99\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        tell_state(kFirst, kNoMultiplexer);
        EXPECT_EQ(talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        // An unknown state or channel must change nothing.
        tell_state(kFirst, 99);
        tell_state(99, kIdle);
        EXPECT_EQ(talk("AT\r"), kOk);
    });
}

TEST(Dialogue, OutlivesTheModemsService) {
    constexpr int kFirst = 6, kRunning = 1;
    const auto back = [] {
        script("up m2m");
        testing_kernel::sleep_ms(50);
    };
    run([&](M2MB_ATP_T*) {
        tell_state(kFirst, kRunning);
        EXPECT_EQ(talk("AT\r"), "") << "the modem's command runs";
        script("down m2m");
        // The modem's command can no longer end by itself, so it gets an "ERROR". The "AT" that
        // waited for it then runs.
        EXPECT_EQ(talk(""), kError + std::string(kOk));
        EXPECT_EQ(talk("AT+CSQ\r"), kError) << "nobody would tell how it ends";
        // Commands with a handler need no modem and go on working.
        EXPECT_EQ(talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        back();
        EXPECT_EQ(talk("AT+CSQ\r"), "\r\n+CSQ: 24,99\r\n\r\nOK\r\n");

        // The service goes away 0 to 9 ms after the line was sent. Whatever was said by then is
        // thrown away, and only the lines after it have to be right.
        for (int ms = 0; ms < 10; ++ms) {  // at any moment of a command
            host.talk("AT+CSQ\r", ms);
            script("down m2m");
            talk("");
            EXPECT_EQ(talk("AT\r"), kOk) << ms;
            back();
            EXPECT_EQ(talk("AT+CSQ\r"), "\r\n+CSQ: 24,99\r\n\r\nOK\r\n") << ms;
        }

        // Data go on, and their end becomes known later.
        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        script("down m2m");
        EXPECT_EQ(talk("data"), "data");
        // The host gets its result although the service that would tell the end is still down.
        EXPECT_EQ(talk("+++"), kOk);
        back();
        EXPECT_EQ(talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n");
        EXPECT_EQ(talk("ATD*99#\r"), "\r\nCONNECT\r\n");
        // A second call shows that the end of the first one, learnt late, does not break into it.
        EXPECT_EQ(talk("data"), "data");
    });
}

TEST(Dialogue, WakesTheHostWhileTheModuleSavesPower) {
    run([](M2MB_ATP_T* parser) {
        host.level = 5;
        host.power = 0;
        m2mb_atp_unsolicited_instance(parser, 0, "one", 0);
        testing_kernel::sleep_ms(5);
        EXPECT_EQ(host.received(), "\r\none\r\n\r\n");
        // Telling a line has to leave the host's power setting as it was found.
        EXPECT_EQ(host.power, 0u) << "as before";
        host.power = 1;

        EXPECT_EQ(1, m2mb_atp_set_flow_ctrl(parser, 0, 1));
        host.listening = 0;
        m2mb_atp_unsolicited_instance(parser, 0, "two", 0);
        EXPECT_EQ(talk(""), "");
        // A change to 0 wakes nobody, so the line goes on waiting for the 1.
        atp::m2mb_atp_process_dtr(0);
        EXPECT_EQ(talk(""), "");
        atp::m2mb_atp_process_dtr(1);
        EXPECT_EQ(talk(""), "two\r\n\r\n");

        // It sleeps on while somebody else ends the power saving; or it has no DTR.
        m2mb_atp_unsolicited_instance(parser, 0, "three", 0);
        EXPECT_EQ(talk(""), "");
        host.level = 1;
        atp::m2mb_atp_process_dtr(1);
        EXPECT_EQ(talk(""), "three\r\n\r\n");
        host.level = 5;
        m2mb_atp_unsolicited_instance(parser, 0, "four", 0);
        EXPECT_EQ(talk(""), "");
        host.listening = 1;
        // The line that has waited comes out before the result of the host's own command.
        EXPECT_EQ(talk("AT\r"), "four\r\n\r\n\r\nOK\r\n");
        host.listening = 0;

        // What the modem has said for hours: the latest counts.
        for (int i = 0; i < 1000; ++i) {
            script(("text 1025 number " + std::to_string(i)).c_str());
            testing_kernel::sleep_ms(20);
        }
        atp::m2mb_atp_process_dtr(1);
        const std::string all = talk("");
        EXPECT_TRUE(all.ends_with("number 999\r\n"));
        EXPECT_LT(all.size(), 8192u);
    });
}

}  // namespace
