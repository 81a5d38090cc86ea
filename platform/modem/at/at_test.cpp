#include "platform/modem/at/at.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/flash/testing.h"
#include "platform/log/log.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/idl/at.h"
#include "platform/modem/idl/m2m.h"
#include "platform/modem/idl/time.h"
#include "platform/modem/services/testing.h"

namespace {

using testing_modem::Bytes;
using testing_modem::run;

constexpr std::uint64_t kMs = hw::kCountsPerSecond / 1000;

// A host at the firmware's end of a channel.
class Host {
  public:
    explicit Host(std::uint16_t port = 1025) : end_(modem::channel(port).firmware) {
        end_.attach();
        end_.drive(modem::kDtr, true);
    }
    ~Host() { end_.detach(); }

    void type(std::string_view text) {
        end_.write({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
        hw::busy_wait(kMs);
    }
    // What has come within 30 ms of silence.
    std::string read() {
        std::string all;
        for (int silent = 0; silent < 30; ++silent) {
            std::uint8_t bytes[4096];
            const std::size_t count = end_.read(bytes);
            if (count != 0) silent = 0;
            all.append(bytes, bytes + count);
            hw::busy_wait(kMs);
        }
        return all;
    }
    std::string ask(const std::string& line) {
        type(line + "\r");
        return read();
    }

    modem::ChannelEnd& end() { return end_; }

  private:
    modem::ChannelEnd& end_;
};

struct At : testing::Test {
    At() {
        modem::services_start();
        modem::at_start();
    }
};

constexpr char kOk[] = "\r\nOK\r\n", kError[] = "\r\nERROR\r\n";

std::string answer(const std::string& lines) { return "\r\n" + lines + "\r\n" + kOk; }

TEST_F(At, CommandsOfOneLine) {
    Host host;
    const std::pair<const char*, std::string> kCases[] = {
        {"AT", kOk},
        {"at+csq", answer("+CSQ: 24,99")},
        {"AT+CSQ;+CREG?", "\r\n+CSQ: 24,99\r\n" + answer("+CREG: 0,1")},
        {"AT+CSQ;+NOSUCH;+CREG?", "\r\n+CSQ: 24,99\r\n" + std::string(kError)},
        {"AT+NOSUCH", kError},
        {"ATI", answer("Brant\r\nNX510\r\n1.0.0")},
        {"AT&C1&D2S0=2+CGSN", answer("490154203237518")},
        {"ATS0?", answer("002")},
        {"ATQ0 V1 E1 S0=0 &C1 &D2", kOk},
        {"ATE0S3=13S7=45S7?", answer("045")},
        {"AT+CNMI=2,1,0,2,1;+CNMI?", answer("+CNMI: 2,1,0,2,1")},
        {"AT+CSCS=\"GSM\";+CSCS?", answer("+CSCS: \"GSM\"")},
        {"AT+CSCS=\"UCS2\"", kError},
        {"ATV0", kError},
        {"ATQ1", kError},
        {"ATD*99***15#", kError},
        {"ATD123", kError},
        {"ATD123;", kOk},
        {"AT+CFUN=4;D*99#", kError},
        {"AT+CFUN=1", kOk},
        {"ATZ", kError},  // the firmware does not answer
        {"AT+CGMM=1", kError},
        {"AT+CMEE=3", kError},
        {"AT+CSQ extra", kError},
        {"AT+CSCA=\"+1", kError},
    };
    for (const auto& [line, expected] : kCases) EXPECT_EQ(expected, host.ask(line)) << line;
    EXPECT_EQ("", host.ask("no command"));
    EXPECT_EQ(kError, host.ask("AT" + std::string(2047, ' ')));
    EXPECT_EQ(kOk, host.ask("AT" + std::string(2046, ' ')));
}

// The modem on a flash folder that has these files.
struct Flash : testing_flash::Folder {
    explicit Flash(std::initializer_list<std::pair<const char*, std::string>> files) {
        std::filesystem::create_directory(file(""));
        for (const auto& [name, content] : files) std::ofstream(file(name)) << content;
        modem::services_start();
        modem::at_start();
    }
    std::string file(const std::string& name) const { return path() + "/modem/" + name; }
};

TEST(AtFiles, WhatIsDamagedIsLeftOut) {
    using namespace std::string_literals;
    const Flash flash({
        {"profiles", "\1\x09\0\0\0\1a\0\0\0"s + "\2\0\0\0\0\1b\0\0\0"s},  // type 9, then 0
        {"messages", "\0\x09\6\1\0"s + "\1\0\6\1\0"s},                    // tag 9, then 0
        {"selection", std::string(200, '\0')},                            // no technology
    });
    Host host;
    EXPECT_EQ(answer("+CGDCONT: 2,\"IP\",\"b\",\"\",0,0"), host.ask("AT+CGDCONT?"));
    EXPECT_EQ("\r\n+CMS ERROR: 321\r\n", host.ask("AT+CMGF=1;+CMGR=0"));
    EXPECT_EQ(answer("+CMGD: (1),(0-4)"), host.ask("AT+CMGD=?"));
    EXPECT_EQ(answer("+WS46: 28"), host.ask("AT+WS46?"));
}

TEST(AtFiles, WhatCannotBeStoredIsRefusedAndStoredLater) {
    const Flash flash({});
    Host host;
    host.ask("AT+CMGF=1");
    const struct {
        const char *file, *change, *text, *question;
    } kCases[] = {
        {"at_settings", "ATS0=7", "", "ATS0?"},
        {"at_settings", "AT+CNMI=2,1", "", "AT+CNMI?"},
        {"profiles", "AT+CGDCONT=7,\"IP\",\"new\"", "", "AT+CGDCONT?"},
        {"profiles", "AT+CGDCONT=1", "", "AT+CGDCONT?"},
        {"messages", "AT+CMGW=\"1\"", "x\x1A", "AT+CMGD=?"},
        {"messages", "AT+CMGD=0", "", "AT+CMGD=?"},
        {"message_centre", "AT+CSCA=\"1\"", "", "AT+CSCA?"},
        {"selection", "AT+WS46=12", "", "AT+WS46?"},
    };
    for (const auto& one : kCases) {
        SCOPED_TRACE(one.change);
        const auto change = [&] {
            const std::string asked = host.ask(one.change);
            host.type(one.text);
            return asked + host.read();
        };
        const std::string before = host.ask(one.question);
        const std::string in_the_way = flash.file(one.file) + ".new";
        std::filesystem::create_directory(in_the_way);
        EXPECT_NE(change().find("ERROR"), std::string::npos);
        EXPECT_EQ(before, host.ask(one.question));
        std::filesystem::remove(in_the_way);
        EXPECT_TRUE(change().ends_with(kOk));
        EXPECT_NE(before, host.ask(one.question));
    }
}

TEST_F(At, NetworkAndClock) {
    Host host;
    const std::pair<const char*, std::string> kCases[] = {
        {"AT+COPS?", answer("+COPS: 0,0,\"Test Network\",7")},
        {"AT+COPS=3,2;+COPS?", answer("+COPS: 0,2,\"00101\",7")},
        {"AT+COPS=2;+COPS=?;+COPS=0",
         answer("+COPS: (1,\"Test Network\",\"Test Network\",\"00101\",7),,(0-4),(0-2)")},
        {"AT+CEREG=2;+CEREG?", answer("+CEREG: 2,1,\"0001\",\"1A2D001\",7")},
        {"AT+CGATT=0", "\r\nOK\r\n\r\n+CEREG: 0\r\n"},
        {"AT+CGATT?", answer("+CGATT: 0")},
        {"AT+CEREG=0;+CGATT=1;+CGATT?", answer("+CGATT: 1")},
        {"AT+CCLK?", answer("+CCLK: \"24/01/01,00:00:00+00\"")},
        {"AT+CCLK=\"30/02/28,23:00:00+04\";+CCLK?", answer("+CCLK: \"30/02/28,23:00:00+04\"")},
        {"AT+CMEE=1;+CCLK=\"30/02/30,23:00:00\"", "\r\n+CME ERROR: 50\r\n"},
        {"AT+WS46=12;+WS46?;#WS46=2;#WS46?", "\r\n+WS46: 12\r\n" + answer("#WS46: 2")},
        {"AT+CFUN=4;+CFUN?;+CSQ", "\r\n+CFUN: 4\r\n" + answer("+CSQ: 99,99")},
        {"AT+CMEE=1;+CFUN=1,1", "\r\n+CME ERROR: 4\r\n"},  // the firmware is not there to do it
        {"AT+CMEE=2;+CGATT=1", "\r\n+CME ERROR: no network service\r\n"},
    };
    for (const auto& [line, expected] : kCases) EXPECT_EQ(expected, host.ask(line)) << line;
}

TEST_F(At, TheClockIsTheFirmwaresToo) {
    testing_modem::Client time(kTimeService);
    time.ask(0x21, {0x01, 4, 0, 1, 0, 0, 0});
    Host host;
    const auto offset_ms = [&] { return time.indication<time_base_ind>(0x27).offset; };
    host.ask("AT+CCLK=\"24/01/01,01:00:00+00\"");
    EXPECT_NEAR(3'600'000, offset_ms(), 100);
    host.ask("AT+CCLK=\"24/01/01,01:00:00+04\"");
    EXPECT_NEAR(0, offset_ms(), 100) << "an hour earlier in UTC";
    run("set nv 2843 E0FF");  // as the firmware writes it
    EXPECT_EQ(answer("+CCLK: \"23/12/31,16:00:00-32\""), host.ask("AT+CCLK?"));
    run("set zone 22");  // the network's
    EXPECT_EQ(answer("+CCLK: \"24/01/01,05:30:00+22\""), host.ask("AT+CCLK?"));
    host.ask("AT+CCLK=\"24/01/01,05:30:00\"");
    EXPECT_NEAR(0, offset_ms(), 1000) << "without a zone, that one holds";
    // As a clock that nobody has set shows it.
    constexpr std::int64_t kFrom1980To2024 = 1'388'102'400;
    host.ask("AT+CCLK=\"80/01/05,16:00:00-32\"");
    EXPECT_NEAR(-kFrom1980To2024 * 1000, offset_ms(), 1000);
    EXPECT_EQ(host.ask("AT+CCLK=\"80/01/05,23:59:59+00\""), "\r\nERROR\r\n");
}

TEST_F(At, TheCardAndItsPin) {
    Host host;
    run("sim pin");
    EXPECT_EQ(answer("+CPIN: SIM PIN"), host.ask("AT+CMEE=1;+CPIN?"));
    EXPECT_EQ("\r\n+CME ERROR: 11\r\n", host.ask("AT+CIMI"));
    EXPECT_EQ("\r\n+CME ERROR: 16\r\n", host.ask("AT+CPIN=\"0000\""));
    EXPECT_EQ(kOk, host.ask("AT+CPIN=\"1234\""));
    EXPECT_EQ(answer("001010123456789"), host.ask("AT+CIMI"));
    run("sim out");
    EXPECT_EQ("\r\n+CME ERROR: 10\r\n", host.ask("AT+CPIN?"));
}

TEST_F(At, Contexts) {
    Host host;
    const std::pair<const char*, std::string> kCases[] = {
        {"AT+CGDCONT=7,\"IP\",\"fleet\"", kOk},
        {"AT+CGDCONT=8,\"IP\",\"Fleet\"", kError},
        {"AT+CGDCONT=17,\"IP\",\"x\"", kError},
        {"AT+CGDCONT=2;+CGDCONT=3;+CGDCONT=4;+CGDCONT=5;+CGDCONT?",
         answer("+CGDCONT: 1,\"IPV4V6\",\"internet\",\"\",0,0\r\n"
                "+CGDCONT: 7,\"IP\",\"fleet\",\"\",0,0")},
        {"AT+CGACT=1,7;+CGACT?", answer("+CGACT: 1,0\r\n+CGACT: 7,1")},
        {"AT+CGACT=1,1;+CGPADDR",
         answer("+CGPADDR: 1,\"10.0.3.15\",\"32.1.13.184.0.0.0.3.0.0.0.0.0.0.0.21\"\r\n"
                "+CGPADDR: 7,\"10.0.2.15\"")},
        {"AT+CGACT=0,7;+CGPADDR=?", answer("+CGPADDR: (1)")},
        {"AT+CGPADDR=7", answer("+CGPADDR: 7")},
        {"AT+CGATT=0;+CGPADDR=1", answer("+CGPADDR: 1")},
        {"AT+CMEE=1;+CGACT=1,1", "\r\n+CME ERROR: 30\r\n"},
        {"AT+CGACT=1,9", "\r\n+CME ERROR: 21\r\n"},
    };
    for (const auto& [line, expected] : kCases) EXPECT_EQ(expected, host.ask(line)) << line;
}

TEST_F(At, SendsAndListsMessages) {
    Host host;
    EXPECT_EQ(kOk, host.ask("AT+CMGF=1"));
    EXPECT_EQ("\r\n> ", host.ask("AT+CMGS=\"123\""));
    std::string log;
    log_capture(&log);
    host.type("first\rsecond\x1A");
    EXPECT_EQ(answer("+CMGS: 1"), host.read());
    log_capture(nullptr);
    EXPECT_EQ("modem: message sent to 123, length 12\n", log);
    EXPECT_EQ("\r\n> ", host.ask("AT+CMGS=\"123\""));
    host.type("no\x1B");
    EXPECT_EQ(kOk, host.read());

    run("sms 123 hello");
    EXPECT_EQ(answer("+CMGL: 0,\"REC UNREAD\",\"123\",,\"24/01/01,00:00:00+00\"\r\nhello"),
              host.ask("AT+CMGL"));
    EXPECT_EQ(kOk, host.ask("AT+CMGL"));
    EXPECT_EQ(answer("+CMGR: \"REC READ\",\"123\",,\"24/01/01,00:00:00+00\"\r\nhello"),
              host.ask("AT+CMGR=0"));
    EXPECT_EQ(answer("+CPMS: \"ME\",1,20,\"ME\",1,20,\"ME\",1,20"), host.ask("AT+CPMS?"));
    EXPECT_EQ("\r\n> ", host.ask("AT+CMGW=\"123\",129,\"STO SENT\""));
    host.type("x\x1A");
    EXPECT_EQ(answer("+CMGW: 1"), host.read());
    EXPECT_EQ(answer("+CMGL: 1,\"STO SENT\",\"123\",\r\nx"), host.ask("AT+CMGL=\"STO SENT\""));
    EXPECT_EQ(kOk, host.ask("AT+CMGD=1"));

    host.ask("AT+CMGF=0;+CNMI=2,1");
    EXPECT_EQ("\r\n> ", host.ask("AT+CMGW=10"));
    host.type("0001000381214300000161\x1A");
    EXPECT_EQ(answer("+CMGW: 1"), host.read());
    EXPECT_EQ(answer("+CMGL: 1,2,,10\r\n0001000381214300000161"), host.ask("AT+CMGL=2"));
    EXPECT_EQ("\r\n> ", host.ask("AT+CMGS=9"));
    host.type("0001000381214300000161\x1A");
    EXPECT_EQ("\r\n+CMS ERROR: 304\r\n", host.read()) << "another length";

    run("sms 123 x");
    EXPECT_EQ("\r\n+CMTI: \"ME\",2\r\n", host.read());
    EXPECT_EQ(kOk, host.ask("AT+CMGD=0"));
    EXPECT_EQ("\r\n+CMS ERROR: 321\r\n", host.ask("AT+CMGD=0"));
    EXPECT_EQ(answer("+CMGD: (1,2),(0-4)"), host.ask("AT+CMGD=?"));
}

// The firmware ends its own line on these.
TEST_F(At, TellsWhenTheAnswerHasBeenTaken) {
    testing_modem::Client m2m(kM2mService);
    m2m.ask(0, {0x01, 4, 0, 8, 0, 0, 0});
    const auto state = [&](std::uint32_t ms = 100) { return m2m.indication(6, ms); };
    const auto told = [](std::uint8_t port, std::uint8_t now, std::uint8_t value = 0) {
        return Bytes{0x01, 12, 0, port, 0, 0, 0, now, 0, 0, 0, value, 0, 0, 0};
    };
    Host host(1045);
    host.type("AT+NOSUCH\r");
    EXPECT_EQ(told(11, kM2mRunning), state());
    EXPECT_EQ(Bytes{}, state(1000)) << "the answer still lies in the channel";
    host.read();
    EXPECT_EQ(told(11, kM2mIdle, 1), state());

    host.ask("AT+CMGF=1");
    state(), state();
    host.ask("AT+CMGS=\"1\"");
    EXPECT_EQ(told(11, kM2mRunning), state());
    EXPECT_EQ(told(11, kM2mPromptOpen), state());
    host.type("x\x1A");
    EXPECT_EQ(told(11, kM2mPromptClosed), state());
    host.read();
    EXPECT_EQ(told(11, kM2mIdle), state());
}

TEST_F(At, DataModeReturnsEveryByte) {
    Host host;
    EXPECT_EQ(kError, host.ask("ATD*99"));
    EXPECT_EQ(kError, host.ask("ATD*99***17#"));
    EXPECT_EQ("\r\nCONNECT\r\n", host.ask("ATD*99***1#"));
    EXPECT_EQ(modem::kCd, host.end().lines() & modem::kCd);
    const std::string much(3000, 'x');
    host.type("AT\r1+1++2" + much);
    EXPECT_EQ("AT\r1+1++2" + much, host.read());
    host.type("++");
    EXPECT_EQ("", host.read());
    hw::busy_wait(1000 * kMs);
    EXPECT_EQ("++", host.read());
    host.type("+");
    host.type("++");
    EXPECT_EQ(kOk, host.read());
    EXPECT_EQ(0, host.end().lines() & modem::kCd);

    EXPECT_EQ("\r\nCONNECT\r\n", host.ask("ATDT*99#"));
    host.end().drive(modem::kDtr, false);
    EXPECT_EQ(kOk, host.read());
    EXPECT_EQ(kOk, host.ask("AT"));
}

// A program that writes a line and closes the port at once is gone before the modem reads it.
TEST_F(At, TheNextProgramIsHeardBehindOneThatLeftTooSoon) {
    Host host;
    host.ask("AT+CMGF=1");
    for (const char* line : {"ATD*99#", "AT+CMGS=\"123\""}) {
        host.end().drive(modem::kDtr, false);
        host.ask(line);
        host.end().drive(modem::kDtr, true);
        host.read();
        EXPECT_EQ(kOk, host.ask("AT")) << line;
    }
}

TEST_F(At, AHangUpAlsoEndsAMessage) {
    Host host;
    host.ask("AT+CMGF=1");
    EXPECT_EQ("\r\n> ", host.ask("AT+CMGS=\"1\""));
    host.type("half a mess");
    host.end().drive(modem::kDtr, false);
    EXPECT_EQ(kOk, host.read());
    EXPECT_EQ(kOk, host.ask("AT"));
}

TEST_F(At, HandsRegisteredNamesToTheFirmware) {
    testing_modem::Client firmware(kAtService);
    Bytes names{0x01, 45, 0, 2, 0};
    for (const std::string_view name : {"+CMUX", "+CFUN"}) {
        if (name == "+CFUN") names.push_back(0);
        names.insert(names.end(), name.begin(), name.end());
        names.resize(names.size() + 21 - name.size());
    }
    EXPECT_EQ((Bytes{0x02, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x10, 1, 0, 0}),
              firmware.ask(0x25, names));

    Host host(1035);
    host.type("AT+cmux=0,\"b,c\",;+CSQ\r");
    Bytes expected{0x01, 14, 0, 7, 0, 0, 0, 11, 0, 0, 0, 5, '+', 'C', 'M', 'U', 'X', 0x10, 10, 0};
    for (const char byte : std::string_view("0\0\"b,c\"\0\0\0", 10)) expected.push_back(byte);
    EXPECT_EQ(expected, firmware.indication(0x26));
    EXPECT_EQ("", host.read()) << "waits for the firmware";

    const auto reply = [&](std::uint8_t success, std::uint8_t part, std::string_view text) {
        Bytes elements{
            0x01, static_cast<std::uint8_t>(10 + text.size()), 0, 7, 0, 0, 0, success, 0, 0, 0,
            part, static_cast<std::uint8_t>(text.size())};
        elements.insert(elements.end(), text.begin(), text.end());
        firmware.ask(0x22, elements);
    };
    reply(1, kAtFirst, "\n\rpart one");
    reply(1, kAtLast, ", two\n\r");
    EXPECT_EQ("\n\rpart one, two\n\r\r\n+CSQ: 24,99\r\n" + std::string(kOk), host.read());

    EXPECT_EQ(answer("+CFUN: 1"), host.ask("AT+CFUN?")) << "not forwarded";
    host.type("AT+CFUN=1,1\r");
    EXPECT_NE(Bytes{}, firmware.indication(0x26));
    reply(0, kAtWhole, "");
    EXPECT_EQ(kError, host.read());

    firmware.ask(0x24, {0x01, 7, 0, kAtWhole, 5, 'h', 'e', 'l', 'l', 'o'});
    EXPECT_EQ("hello", host.read());
}

TEST_F(At, HandsOverOneCommandOfANameAtATime) {
    testing_modem::Client firmware(kAtService);
    for (const std::uint8_t letter : {'X', 'Y'}) {
        Bytes names{0x01, 23, 0, 1, 0, '+', letter};
        names.resize(names.size() + 19);
        firmware.ask(0x25, names);
    }
    const auto asked_by = [](std::uint8_t port, std::uint8_t letter = 'X') {
        return Bytes{0x01, 11, 0, port, 0, 0, 0, 1, 0, 0, 0, 2, '+', letter};
    };

    Host first(1035), second(1036), third(1037);
    first.type("AT+X\r");
    EXPECT_EQ(asked_by(7), firmware.indication(0x26));
    second.type("AT+X\r");
    EXPECT_EQ("", second.read());
    EXPECT_EQ(Bytes{}, firmware.indication(0x26));
    third.type("AT+Y\r");
    EXPECT_EQ(asked_by(9, 'Y'), firmware.indication(0x26));

    // A first part without text is all.
    firmware.ask(0x22, {0x01, 10, 0, 7, 0, 0, 0, 1, 0, 0, 0, kAtFirst, 0});
    EXPECT_EQ(kOk, first.read());
    EXPECT_EQ(asked_by(8), firmware.indication(0x26));
    firmware.ask(0x22, {0x01, 10, 0, 8, 0, 0, 0, 0, 0, 0, 0, kAtWhole, 0});
    EXPECT_EQ(kError, second.read());
}

TEST_F(At, AFirmwareThatGoesLeavesNoCommandOpen) {
    Host host;
    {
        testing_modem::Client firmware(kAtService);
        Bytes names{0x01, 23, 0, 1, 0, '+', 'X'};
        names.resize(names.size() + 19);
        firmware.ask(0x25, names);
        host.type("AT+X\r");
        EXPECT_EQ("", host.read());
    }
    EXPECT_EQ(kError, host.read());
    EXPECT_EQ(kError, host.ask("AT+X"));
}

TEST_F(At, UnsolicitedLinesWaitForTheAnswer) {
    Host host, other(1036);
    host.ask("AT+CMGF=1");
    host.ask("AT+CMGS=\"1\"");
    run("text 1025 RING\ntext 1036 NOTE");
    EXPECT_EQ("\r\nNOTE\r\n", other.read());
    EXPECT_EQ("", host.read());
    host.type("x\x1A");
    EXPECT_EQ(answer("+CMGS: 1") + "\r\nRING\r\n", host.read());
}

TEST_F(At, ACommandBetweenItsPartsCutsNoUnsolicitedLine) {
    testing_modem::Client firmware(kAtService);
    Host host;
    firmware.ask(0x24, {0x01, 4, 0, kAtFirst, 2, 'n', 'o'});  // and then it has restarted
    firmware.ask(0x24, {0x01, 5, 0, kAtFirst, 3, 'o', 'n', 'e'});
    EXPECT_EQ(kOk, host.ask("AT"));
    firmware.ask(0x24, {0x01, 4, 0, kAtMiddle, 2, ',', ' '});
    firmware.ask(0x24, {0x01, 5, 0, kAtLast, 3, 't', 'w', 'o'});
    EXPECT_EQ("one, two", host.read());
}

TEST_F(At, UnsolicitedLinesDoNotFillTheMemory) {
    Host host;
    for (int i = 0; i < 200; ++i) run("text 1025 " + std::string(1000, 'x'));
    EXPECT_LT(host.read().size(), 100'000u);
    EXPECT_EQ(kOk, host.ask("AT"));
}

}  // namespace
