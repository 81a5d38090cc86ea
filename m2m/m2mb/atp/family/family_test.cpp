/*
 * Plays hosts that type at the parser while modules loaded from images serve the commands. A
 * module runs as long as its Module object, and the sleep after loading gives it time to register.
 * talk sends a text, waits and returns what came back; with an empty text it only listens. Several
 * tests register #OWN themselves with a callback that does nothing, so an end before the test's
 * own release must come from a module.
 */
#include <optional>
#include <vector>

#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "platform/modules/modules.h"

namespace {

// Without echo.
void run(void (*body)(M2MB_ATP_T* parser)) {
    // Echo goes off at instance 0 only, so that tests can compare whole answers there.
    testing_atp::run(
        [body](M2MB_ATP_T* parser) {
            m2mb_atp_register_family();
            m2mb_atp_at_command_conf(parser, 0, "E0", 0, nullptr);
            body(parser);
        },
        {m2mb_os_register});
}

void hang_up(std::uint32_t pause_ms = 100) {
    EXPECT_EQ(1, move_instance(0, HW_ASC0));
    testing_kernel::sleep_ms(pause_ms);
}

// The parser is more urgent than the module: the second command runs before the release of the
// first one has returned.
TEST(CommandsOfModule, EndWithACrashOrWithItAlsoLaterInALine) {
    testing_atp::run([](M2MB_ATP_T*) {
        m2mb_atp_register_family();
        std::optional<testing_m2mb::Module> module(TWO_COMMANDS_IMAGE);
        testing_kernel::sleep_ms(100);
        // Each line goes twice: the first ERROR must leave the port usable for the second. Echo is
        // on here, so only the end is compared.
        for (const char* line :
             {"AT#CRASH\r", "AT#CRASH\r", "AT#TASK\r", "AT#TASK\r", "AT#HAND\r", "AT#HAND\r"}) {
            EXPECT_TRUE(testing_atp::host.talk(line).ends_with("\r\nERROR\r\n")) << line;
        }
        EXPECT_TRUE(testing_atp::host.talk("AT#HAND=1\r").ends_with("\r\nOK\r\n"));
        // #STUCK does not end by itself, so the line gets no result until the module stops, which
        // ends it with the ERROR below.
        EXPECT_EQ(testing_atp::host.talk("AT#DONE;#STUCK\r"), "AT#DONE;#STUCK\r")
            << "only the echo";
        module.reset();
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(testing_atp::host.received(), "\r\nERROR\r\n");
    });
}

TEST(CommandsOfModule, NeitherReadNorEndAnybodyElses) {
    run([](M2MB_ATP_T* parser) {
        const testing_m2mb::Module module(TWO_COMMANDS_IMAGE);
        const M2MB_ATP_CALLBACK nothing = [](auto...) {};
        ASSERT_EQ(1, m2mb_atp_register(parser, "#OWN", 3, nothing, nullptr));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk("AT#TWICE\r", 100));
        // A second of silence, then exactly one OK from the test's own release: the module has
        // neither shown the argument nor ended the command.
        EXPECT_EQ("", testing_atp::host.talk("AT#OWN=\"secret\"\r", 1000));
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk(""));
    });
}

// The modem's result ends what runs at the port: the module's own command, or nobody's.
TEST(CommandsOfModule, LeaveOnlyTheirOwnEndToTheModem) {
    run([](M2MB_ATP_T* parser) {
        std::optional<testing_m2mb::Module> module(TWO_COMMANDS_IMAGE);
        const M2MB_ATP_CALLBACK nothing = [](auto...) {};
        ASSERT_EQ(1, m2mb_atp_register(parser, "#OWN", 3, nothing, nullptr));
        testing_kernel::sleep_ms(100);
        const std::string signal = testing_atp::host.talk("AT+CSQ\r");
        EXPECT_EQ(signal, testing_atp::host.talk("AT#PASS\r"));
        // #LATER answers OK and forwards afterwards. Now the port is idle by then, and the modem's
        // answer appears; in the next round #OWN runs there, and the forward must fail instead of
        // ending it.
        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk("AT#LATER\r", 100));
        EXPECT_EQ(signal, testing_atp::host.talk("", 1000)) << "nothing runs there";

        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk("AT#LATER\r", 100));
        EXPECT_EQ("", testing_atp::host.talk("AT#OWN\r", 1000));
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk(""));

        // #PASS has ended through the modem, so the module holds nothing here, and stopping it
        // must not end #OWN.
        EXPECT_EQ(signal, testing_atp::host.talk("AT#PASS\r"));
        EXPECT_EQ("", testing_atp::host.talk("AT#OWN\r"));
        module.reset();
        EXPECT_EQ("", testing_atp::host.talk("", 1000));
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk(""));
    });
}

TEST(CommandsOfModule, WaitForOneThatIsSlowAtItsPrompt) {
    run([](M2MB_ATP_T*) {
        const testing_m2mb::Module module(SLOW_PROMPT_IMAGE);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#TEXT\r"));
        EXPECT_EQ("<x>", testing_atp::host.talk("x"));
        // The callback is busy with x for four seconds: y has no answer after 3.5 s, but must not
        // be lost.
        EXPECT_EQ("", testing_atp::host.talk("y", 3500));
        EXPECT_EQ("<y>", testing_atp::host.talk("", 5000));
    });
}

TEST(CommandsOfModule, HearNoMoreOfDataWhenTheyHaveEnded) {
    run([](M2MB_ATP_T*) {
        const testing_m2mb::Module module(SLOW_PROMPT_IMAGE);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#WHOLE\r"));
        // take_whole still has q as its last byte, so one more data event after the release would
        // print a second "whole". The exact answer rules that out.
        EXPECT_EQ("whole\r\n\r\nOK\r\n", testing_atp::host.talk("all the text up to q"));
    });
}

TEST(CommandsOfModule, LeaveAloneWhatTheNextHostRuns) {
    run([](M2MB_ATP_T* parser) {
        const testing_m2mb::Module module(SLOW_PROMPT_IMAGE), other(TWO_COMMANDS_IMAGE);
        const M2MB_ATP_CALLBACK nothing = [](auto...) {};
        ASSERT_EQ(1, m2mb_atp_register(parser, "#OWN", 3, nothing, nullptr));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#TEXT\r"));
        EXPECT_EQ("<q>", testing_atp::host.talk("q"));
        hang_up();
        // The old callback wakes four seconds after its q, writes "over" and releases with ERROR.
        // The five seconds cover that moment, and neither may reach #OWN.
        EXPECT_EQ("", testing_atp::host.talk("AT#OWN\r", 5000));
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk(""));

        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#TEXT\r"));
        EXPECT_EQ("<q>", testing_atp::host.talk("q"));
        hang_up();
        // Here the next host runs the same command of the same module, so comparing module or name
        // would not be enough to tell the two apart.
        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#TEXT\r", 5000)) << "the same again";
        EXPECT_EQ("<q>", testing_atp::host.talk("q"));
        hang_up();
        EXPECT_EQ("", testing_atp::host.talk("AT#STUCK\r", 5000)) << "another module's";
    });
}

// The callback has looked at the parameters, and the next host types before the task reads again,
// before it has ended the command, or when it has forgotten to.
TEST(CommandsOfModule, TellATaskThatReadsThatItsHostHasGone) {
    run([](M2MB_ATP_T*) {
        const testing_m2mb::Module module(SLOW_PROMPT_IMAGE);
        testing_kernel::sleep_ms(100);
        // After a byte the task waits four seconds, reads -1 if the host has gone, and waits four
        // more before its release. So 100 ms falls before the second read, 5000 between that read
        // and the release, and 9000 after both. The only task may need these eight seconds before
        // it prompts the next host, hence the long talk above the echo.
        const std::vector<std::pair<std::string, int>> hosts{
            {"x", 100}, {"x", 100}, {"x", 5000}, {"f", 9000}, {"f", 100}};
        for (const auto& [text, pause_ms] : hosts) {
            EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#HANDED\r", 9000));
            EXPECT_EQ(text, testing_atp::host.talk(text));
            hang_up(pause_ms);
        }
        EXPECT_EQ("\r\nOK\r\n", testing_atp::host.talk("AT#HANDED=1\r", 9000));
        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#HANDED\r", 5000));
        EXPECT_EQ("q\r\nOK\r\n", testing_atp::host.talk("q", 5000));
    });
}

// Several hosts go while the module's tasks are still busy for them.
TEST(CommandsOfModule, AreNotEndedByAnyTaskOfAnEarlierHost) {
    run([](M2MB_ATP_T*) {
        const testing_m2mb::Module module(SLOW_PROMPT_IMAGE);
        testing_kernel::sleep_ms(100);
        for (const char* command : {"AT#POOLED\r", "AT#ANEW\r"}) {
            // Two hosts leave while their tasks sleep. #POOLED has a third task for the last host,
            // while the two others still have a release to come; #ANEW restarts its only task each
            // time. A late release that counted would put an OK before the q.
            for (int host = 0; host < 2; ++host) {
                EXPECT_EQ("\r\n> ", testing_atp::host.talk(command)) << command << host;
                EXPECT_EQ("q", testing_atp::host.talk("q"));
                hang_up();
            }
            EXPECT_EQ("\r\n> ", testing_atp::host.talk(command, 5000));
            EXPECT_EQ("q\r\nOK\r\n", testing_atp::host.talk("q", 5000));
        }
    });
}

// The module takes the name back at the other port's order.
TEST(CommandsOfModule, AreNotEndedByTheTaskOfOneThatWasCutOff) {
    run([](M2MB_ATP_T*) {
        const testing_m2mb::Module module(SLOW_PROMPT_IMAGE);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#POOLED\r"));
        EXPECT_EQ("q", testing_atp::host.talk("q"));
        // Echo is still on at this port. Taking the name back ends the first port's command with
        // ERROR, but its task sleeps on and will release later, when the new #POOLED may run.
        EXPECT_TRUE(testing_atp::hosts[1].talk("AT#RENEW\r").ends_with("\r\nOK\r\n"));
        EXPECT_EQ("\r\nERROR\r\n", testing_atp::host.talk(""));
        EXPECT_EQ("\r\n> ", testing_atp::host.talk("AT#POOLED\r", 5000));
        EXPECT_EQ("q\r\nOK\r\n", testing_atp::host.talk("q", 5000));
    });
}

}  // namespace
