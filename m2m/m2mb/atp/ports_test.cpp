// A line, a text and data belong to the port, the moment and the command that they were meant for.
#include "core/kernel/dxi/testing.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/vsd/vsd.h"

namespace {

using testing_atp::Host;
using testing_atp::host;
using testing_atp::hosts;
using testing_atp::script;

constexpr char kOk[] = "\r\nOK\r\n", kError[] = "\r\nERROR\r\n";
constexpr char kSignal[] = "\r\n+CSQ: 24,99\r\n\r\nOK\r\n";
constexpr char kNever[] = "\r\n000\r\n\r\nOK\r\n", kNine[] = "\r\n009\r\n\r\nOK\r\n";  // S0

void run(std::function<void(M2MB_ATP_T* parser)> body) {
    testing_atp::run([&](M2MB_ATP_T* parser) {
        for (const int instance : {0, 1}) {
            EXPECT_EQ(1, m2mb_atp_at_command_conf(parser, instance, "E0", 0, nullptr));
        }
        body(parser);
    });
}

TEST(Ports, KeepTheRestOfALineOutOfAMessage) {
    run([](M2MB_ATP_T*) {
        EXPECT_EQ(kOk, host.talk("AT+CMGF=1\r"));
        EXPECT_EQ("\r\n> ", host.talk("AT+CMGW=\"123\";S0=9\r"));
        EXPECT_EQ(kSignal, hosts[1].talk("AT+CSQ\r"));
        EXPECT_EQ(kError, hosts[1].talk("AT+NOBODY\r"));
        host.talk("text\x1A");
        EXPECT_EQ(kNine, host.talk("ATS0?\r"));
        const std::string stored = hosts[1].talk("AT+CMGR=0\r");
        EXPECT_NE(std::string::npos, stored.find("\r\ntext\r\n")) << stored;
    });
}

TEST(Ports, NeverRunTheRestOfALineThatFailed) {
    run([](M2MB_ATP_T* parser) {
        EXPECT_EQ(kError, host.talk("AT+NOBODY;S0=9\r"));
        EXPECT_EQ(1, m2mb_atp_forward_parser(parser, 0, "+CSQ"));
        EXPECT_EQ(kSignal, host.talk(""));
        EXPECT_EQ(kNever, hosts[1].talk("ATS0?\r"));
    });
}

TEST(Ports, KeepHalfALineWhileAModuleForwardsACommand) {
    run([](M2MB_ATP_T* parser) {
        EXPECT_EQ("", host.talk("AT+CS"));
        EXPECT_EQ(1, m2mb_atp_forward_parser(parser, 0, "S0=9"));
        EXPECT_EQ(kOk, host.talk(""));
        EXPECT_EQ(kSignal, host.talk("Q\r"));
        EXPECT_EQ(kNine, host.talk("ATS0?\r"));
    });
}

TEST(Ports, SetTheirRateAsSoonAsTheModemIsReadyForIt) {
    const auto body = [](M2MB_ATP_T* parser) {
        const auto set_rate = [=] { return m2mb_atp_forward_parser(parser, 0, "+IPR=9600"); };
        for (int start = 0; start < 2; ++start) {
            EXPECT_EQ(0, set_rate());
            EXPECT_EQ("", host.talk(""));
            script("up at");
            while (set_rate() == 0) testing_kernel::sleep_ms(10);
            EXPECT_EQ(kOk, host.talk(""));
            script("down at");
            testing_kernel::sleep_ms(10);
        }
    };
    testing_atp::run(body, {[] { script("down at"); }});
}

void hang_up_and_return() {
    for (const std::uint32_t dtr : {0, 1}) VSD_Indicate(VSD_UPORT_AT0, VSD_DTR, dtr);
}

TEST(Ports, ForgetHalfALineWithItsHost) {
    run([](M2MB_ATP_T* parser) {
        for (const char* half : {"A", "AT", "AT#", "ATS0=9"}) {
            EXPECT_EQ("", host.talk(half));
            EXPECT_EQ(1, m2mb_atp_unsolicited_instance(parser, 0, "#RING", 0));
            EXPECT_EQ("", host.talk("")) << half;
            hang_up_and_return();
            EXPECT_EQ("\r\n#RING\r\n\r\n", host.talk("")) << half;
            host.send(half);
            hang_up_and_return();
            EXPECT_EQ("", host.talk("")) << half;
            EXPECT_EQ(kNever, host.talk("ATS0?\r")) << half;
        }
        EXPECT_EQ("", host.talk("ATS0"));
        host.send("=9\r");
        hang_up_and_return();
        EXPECT_EQ(kOk, host.talk("")) << "it has ended its line";
        EXPECT_EQ(kNine, host.talk("ATS0?\r"));
    });
}

void fail_with_data(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data,
                    void*) {
    const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
    testing_kernel::spawn("handler", 231, [=] {
        if (event == M2MB_ATP_COMMAND) {
            m2mb_atp_change_input_mode(parser, instance, M2MB_ATP_INPUT_ONLINE);
            return;
        }
        char byte;
        if (m2mb_atp_rx(parser, instance, &byte, 1) == 1 && byte == '!')
            m2mb_atp_release(parser, instance, M2MB_ATP_CME_ERROR, 4);
    });
}

TEST(Ports, NeverRunDataThatComeBeforeTheResult) {
    run([](M2MB_ATP_T* parser) {
        EXPECT_EQ(1, m2mb_atp_register(parser, "#DATA", 3, fail_with_data, nullptr));
        EXPECT_EQ(kOk, host.talk("AT+CMEE=1\r"));
        EXPECT_EQ("\r\nCONNECT\r\n", host.talk("AT#DATA\r"));
        script("late dms 99 300");  // the answer to the question how to show an error
        EXPECT_EQ("", host.talk("!", 50));
        EXPECT_EQ("", host.talk("ATS0=9\r", 50));
        EXPECT_EQ("\r\n+CME ERROR: 4\r\n", host.talk("", 1000));
        EXPECT_EQ(kNever, hosts[1].talk("ATS0?\r"));
    });
}

TEST(Ports, TellNoHostOfAnErrorOfTheOneBefore) {
    run([](M2MB_ATP_T* parser) {
        const M2MB_ATP_CALLBACK nothing = [](auto...) {};
        EXPECT_EQ(1, m2mb_atp_register(parser, "#DATA", 3, fail_with_data, nullptr));
        EXPECT_EQ(1, m2mb_atp_register(parser, "#OWN", 3, nothing, nullptr));
        EXPECT_EQ("\r\nCONNECT\r\n", host.talk("AT#DATA\r"));
        script("late dms 99 300");
        EXPECT_EQ("", host.talk("!", 50));
        EXPECT_EQ(1, move_instance(0, HW_ASC0));
        EXPECT_EQ("", host.talk("AT#OWN\r", 1000));
        EXPECT_EQ(1, m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0));
        EXPECT_EQ(kOk, host.talk(""));
    });
}

// The host may also give up before data mode begins.
TEST(Ports, AnswerTheNextHostWhenOneHangsUpInAHandlersDataMode) {
    static bool connects = false;
    const M2MB_ATP_CALLBACK connect_late = [](M2MB_ATP_T* parser, std::uint32_t event,
                                              std::uint32_t, const void* data, void*) {
        if (event != M2MB_ATP_COMMAND) return;
        const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
        testing_kernel::spawn("handler", 231, [=] {
            while (!connects) testing_kernel::sleep_ms(10);
            char bytes[99];
            m2mb_atp_rx(parser, instance, bytes, sizeof bytes);  // an LF behind the command
            m2mb_atp_change_input_mode(parser, instance, M2MB_ATP_INPUT_ONLINE);
            m2mb_atp_rx(parser, instance, bytes, sizeof bytes);
        });
    };
    run([&](M2MB_ATP_T* parser) {
        EXPECT_EQ(1, m2mb_atp_register(parser, "#DATA", 3, connect_late, nullptr));
        for (const bool begins : {true, false}) {
            connects = begins;
            EXPECT_EQ(begins ? "\r\nCONNECT\r\n" : "", host.talk("AT#DATA\r"));
            host.send("ATS0=9\r");
            hang_up_and_return();
            connects = true;
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(kNever, host.talk("ATS0?\r")) << begins;
        }
        host.send("AT#DATA\r");
        hang_up_and_return();
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(kNever, host.talk("ATS0?\r")) << "gone at once";
        connects = false;
        EXPECT_EQ("", host.talk("AT#DATA\r"));
        host.send("ATS0=9\r");
        hang_up_and_return();
        EXPECT_EQ("", host.talk("ATS0?\r"));
        connects = true;
        EXPECT_EQ(kNever, host.talk("")) << "typed while the handler had not connected yet";
        connects = false;
        EXPECT_EQ("", host.talk("AT#DATA\r"));
        EXPECT_EQ(1, move_instance(0, HW_ASC0));
        EXPECT_EQ("", host.talk("ATS0?\r"));
        connects = true;
        EXPECT_EQ(kNever, host.talk("")) << "typed at the instance's new port";
    });
}

// What a host has typed counts after it has gone, but not as the next one's.
TEST(Ports, TellWhoseInputWaitsBehindACommand) {
    run([](M2MB_ATP_T* parser) {
        const M2MB_ATP_CALLBACK nothing = [](auto...) {};
        const M2MB_ATP_CALLBACK connect = [](M2MB_ATP_T* own, std::uint32_t event, std::uint32_t,
                                             const void*, void*) {
            if (event == M2MB_ATP_COMMAND)
                m2mb_atp_change_input_mode(own, 0, M2MB_ATP_INPUT_ONLINE);
        };
        EXPECT_EQ(1, m2mb_atp_register(parser, "#SLOW", 3, nothing, nullptr));
        EXPECT_EQ(1, m2mb_atp_register(parser, "#DATA", 3, connect, nullptr));
        const auto type_behind = [](const char* last, const char* next) {
            EXPECT_EQ("", host.talk("AT#SLOW\r"));
            host.send(last);
            hang_up_and_return();
            EXPECT_EQ("", host.talk(next));
        };
        type_behind("AT#DATA\r", "ATS0?\r");
        EXPECT_EQ(1, m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0));
        EXPECT_EQ(kOk + std::string(kNever), host.talk(""))
            << "no data mode for a host that is gone";
        for (const auto& [last, begun] : {std::pair("ATD*99#\r", "\r\nCONNECT\r\n"),
                                          std::pair("AT+CMGF=1;+CMGS=\"123\"\r", "\r\n> ")}) {
            type_behind(last, "ATS0?\r");
            EXPECT_EQ(1, m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0));
            EXPECT_EQ(std::string(kOk) + begun + kNever, host.talk("")) << "the modem's ends";
        }

        type_behind("data", "ATS0?\r");
        char bytes[99];
        EXPECT_EQ(4, m2mb_atp_rx(parser, 0, bytes, sizeof bytes));
        EXPECT_EQ(-1, m2mb_atp_rx(parser, 0, bytes, sizeof bytes));
        EXPECT_EQ(1, m2mb_atp_change_input_mode(parser, 0, M2MB_ATP_INPUT_SCRIPT));
        EXPECT_EQ(6, m2mb_atp_rx(parser, 0, bytes, sizeof bytes)) << "a script is for all hosts";
        EXPECT_EQ(1, m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0));
        EXPECT_EQ("\r\n>>> \r\nOK\r\n", host.talk(""));

        type_behind("\n", "AT#DATA\r");
        EXPECT_EQ(1, m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0));
        EXPECT_EQ("\r\nOK\r\n\r\nCONNECT\r\n", host.talk(""));

        EXPECT_EQ(1, move_instance(0, HW_ASC0));
        EXPECT_EQ("", host.talk("AT#SLOW\r"));
        EXPECT_EQ(1, move_instance(0, HW_ASC0));
        host.send("AT#DATA\r");
        hang_up_and_return();
        EXPECT_EQ("", host.talk("ATS0?\r"));
        EXPECT_EQ(1, m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0));
        EXPECT_EQ(kNever, host.talk("")) << "the port is new, but not its first host";
    });
}

TEST(Ports, AnswerErrorsAsBeforeWhileTheModemIsAway) {
    run([](M2MB_ATP_T* parser) {
        const M2MB_ATP_CALLBACK refuse = [](M2MB_ATP_T* own, std::uint32_t, std::uint32_t,
                                            const void* data, void*) {
            const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
            testing_kernel::spawn("handler", 231,
                                  [=] { m2mb_atp_release(own, instance, M2MB_ATP_CME_ERROR, 4); });
        };
        EXPECT_EQ(1, m2mb_atp_register(parser, "#NO", 3, refuse, nullptr));
        EXPECT_EQ(1, m2mb_atp_register(parser, "#SIM", 0, refuse, nullptr));
        EXPECT_EQ(kOk, host.talk("AT+CMEE=1\r"));
        EXPECT_EQ("\r\n+CME ERROR: 4\r\n", host.talk("AT#NO\r"));
        script("down dms\ndown uim");
        testing_kernel::sleep_ms(50);
        for (int i = 0; i < 2; ++i) {
            for (const char* line : {"AT#NO\r", "AT#SIM\r"})
                EXPECT_EQ("\r\n+CME ERROR: 4\r\n", host.talk(line, 30)) << line;
        }
    });
}

TEST(Ports, HoldUpNoModuleThatHasToEnd) {
    run([](M2MB_ATP_T* parser) {
        testing_dxi::pretend_module();
        host.stop_reading();
        testing_kernel::spawn("ends it", 99, [] {
            testing_kernel::sleep_ms(1000);
            testing_dxi::end_callers();
        });
        const std::uint32_t start = m2mb_os_getSysTicks();
        EXPECT_EQ(m2mb::kFailed, m2mb_atp_msgout(parser, 0, std::string(9999, 'x').c_str()));
        EXPECT_LT(m2mb_os_getSysTicks() - start, 110u);
    });
}

TEST(Ports, ReachAModemThatStartsLate) {
    testing_m2mb::run({.modem = true, .starts = {testing_atp::start_services}}, [&] {
        script("down m2m");
        const std::uint32_t start = m2mb_os_getSysTicks();
        M2MB_ATP_T* parser = testing_atp::start_parser();
        EXPECT_LT(m2mb_os_getSysTicks() - start, 20u) << "nobody waits for it";
        EXPECT_EQ(1, m2mb_atp_at_command_conf(parser, 0, "E0", 0, nullptr));
        EXPECT_EQ(kError, host.talk("AT+CSQ\r"));
        script("up m2m");
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(kSignal, host.talk("AT+CSQ\r"));
        for (const char* line : {"ATZ\r", "AT&F\r", "AT&F1\r"}) EXPECT_EQ(kOk, host.talk(line));
    });
}

TEST(Ports, HaveUartsThatAreWokenOneByOne) {
    testing_m2mb::run({.modem = true, .starts = {testing_atp::start_services}}, [&] {
        testing_m2mb::put("/nv/item_files/brant/portcfg", "\x03");
        static tal_io_driver uarts = Host::device("/dev/tty");
        uarts.open = [](const char* path, std::uint32_t) -> int { return path[8] - '0'; };
        ASSERT_TRUE(TalIoRegister(&uarts));
        M2MB_ATP_T* parser = nullptr;
        ASSERT_EQ(1, m2mb_atp_init(
                         &parser, [](auto...) {}, nullptr));
        for (Host& one : hosts) one.level = 5, one.power = 0;
        host.stop_reading();  // the first line is still on its way
        for (const int instance : {0, 1})
            EXPECT_EQ(1, m2mb_atp_unsolicited_instance(parser, instance, "#RING", 0));
        testing_kernel::sleep_ms(20);
        host.go_on_reading();
        testing_kernel::sleep_ms(1000);
        for (Host& one : hosts) EXPECT_EQ("\r\n#RING\r\n\r\n", one.received());
    });
}

}  // namespace
