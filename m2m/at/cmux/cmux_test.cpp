/*
 * Plays the host of the multiplexer and compares what comes back, byte for byte or channel by
 * channel. `run` starts the parser with the command groups, `multiplex` types +CMUX and opens
 * channels, and `deliver` sends frames and feeds the answer to `module`, which sorts it by channel
 * until `heard` takes it out. Tests that call `host.talk` directly see the raw frames, and these
 * do not reach `module`. Waiting is part of many cases, because the engine counts its limits in
 * passes of 10 ms.
 */
#include "m2m/at/cmux/cmux.h"

#include <gtest/gtest.h>

#include "core/buses/uart/uart.h"
#include "dataservices/tethering/cmux/testing.h"
#include "m2m/at/apps/apps.h"
#include "m2m/at/base/base.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/uart/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_cmux;
using testing_atp::host;
using testing_kernel::sleep_ms;

testing_atp::Host& usb = testing_atp::hosts[1];
M2MB_ATP_T* parser;
Demultiplexer module;

constexpr int kHungUp = 0x09;  // without RTC
const std::string kOk = "\r\nOK\r\n";
const std::string kCloseDown = hex("f9 03 ef 05 c3 01 f2 f9");
const std::string kUa0 = hex("f9 03 73 01 d7 f9");

void run(const std::function<void()>& body) {
    testing_atp::run([&](M2MB_ATP_T* started) {
        // The callbacks and test bodies use this global, so it is set before anything else runs.
        parser = started;
        app_init_atbase(parser);
        app_init_atamp(parser);
        atcmux_app_init();
        body();
    });
}

// An empty `frames` just waits for `ms` and collects what the module sends by itself.
void deliver(std::string_view frames, std::uint32_t ms = 200) {
    module.take(host.talk(frames, ms));
    EXPECT_TRUE(module.is_sound);
}
// Taking the text also empties it, so the next call returns only what has come since.
std::string heard(int dlci) { return std::exchange(module.data[dlci], ""); }
// The result also holds whatever the channel had received and nobody had taken before; tests that
// compare it exactly clear that first.
std::string ask(int dlci, std::string_view text) {
    deliver(uih(dlci, text));
    return heard(dlci);
}

// The channels are opened with a ready status, as the AT channels send only while the host is
// ready. The last line discards the messages of the opening, so that a test finds only its own on
// the control channel.
void multiplex(std::initializer_list<int> channels, const std::string& command = "AT+CMUX=0\r") {
    ASSERT_TRUE(host.talk(command).ends_with(kOk));
    deliver(sabm(0));
    for (const int dlci : channels) deliver(sabm(dlci) + msc(dlci, kReady));
    heard(0);
}

TEST(Cmux, OpensCarriesAndClosesOnEitherPort) {
    constexpr struct {
        const char *host, *module;
    } kDialogue[] = {
        {"f9 03 3f 01 1c f9", "f9 03 73 01 d7 f9"},
        {"f9 07 3f 01 de f9", "f9 07 73 01 15 f9 f9 01 ef 09 e3 05 07 0d 9a f9"},
        {"f9 03 ef 09 e3 05 07 0d fb f9", "f9 01 ef 09 e1 05 07 0d 9a f9"},
        {"f9 07 ef 07 41 54 0d d3 f9",
         "f9 05 ef 07 41 54 0d b2 f9 f9 05 ef 0d 0d 0a 4f 4b 0d 0a 5f f9"},
        {"f9 17 3f 01 54 f9", "f9 17 1f 01 7e f9"},
        {"f9 03 ef 05 c3 01 f2 f9", "f9 03 73 01 d7 f9"},
    };
    run([&] {
        for (testing_atp::Host& line : testing_atp::hosts) {
            EXPECT_EQ("AT+CMUX=0\r" + kOk, line.talk("AT+CMUX=0\r"));
            for (const auto& one : kDialogue) {
                EXPECT_EQ(hex(one.module), line.talk(hex(one.host))) << one.host;
            }
            // Channel 1 carries instance 0 whichever port the multiplexer runs on. In the second
            // round the port and the instance therefore belong to different hosts, and both must
            // work again after the close down.
            for (auto& any : testing_atp::hosts) EXPECT_EQ("AT\r" + kOk, any.talk("AT\r"));
        }
    });
}

TEST(Cmux, CommandChecksItsParameters) {
    // Leaving the size out means 127, not the last one: it follows 200 in the third case.
    // 4294967423 is 2^32 + 127 and would pass as 127 if it were cut to 32 bits.
    constexpr struct {
        const char* typed;
        int frame_size;  // 0: refused
    } kCases[] = {
        {"=0,0", 127},
        {"=0,0,,200", 200},
        {"=0,0,6", 127},
        {"=0,0,1,1500", 1500},
        {"=0,0,5,64", 64},
        {"=1", 0},
        {"=0,1", 0},
        {"=0,", 0},
        {"=0,0,7", 0},
        {"=0,0,0", 0},
        {"=0,0,5,1501", 0},
        {"=0,0,5,0", 0},
        {"=0,0,5,", 0},
        {"=0,0,5,31,10", 0},
        {"=0,0,5,4294967423", 0},
        {"", 0},
    };
    run([&] {
        host.talk("ATE0+CMEE=1\r");
        EXPECT_EQ("\r\n+CMUX: (0),(0),(2-5),(1-1500)\r\n" + kOk, host.talk("AT+CMUX=?\r"));
        // Follows the size that the read command should show: 122 before the first start, then the
        // last accepted one. After the 64, all refused cases must leave 64 in place.
        int size = 122;
        for (const auto& one : kCases) {
            SCOPED_TRACE(one.typed);
            EXPECT_EQ("\r\n+CMUX: 0,0,11," + std::to_string(size) + "\r\n" + kOk,
                      host.talk("AT+CMUX?\r"));
            const std::string answer = host.talk(std::string("AT+CMUX") + one.typed + "\r");
            EXPECT_EQ(one.frame_size != 0 ? kOk : "\r\n+CME ERROR: 4\r\n", answer);
            if (one.frame_size == 0) continue;
            size = one.frame_size;
            // A second start from the other port fails while the multiplexer runs. The `disc` then
            // ends it, without which the next read command would be taken for frame data.
            EXPECT_EQ("AT+CMUX=0\r\r\n+CME ERROR: 3\r\n", usb.talk("AT+CMUX=0\r"));
            EXPECT_EQ(kUa0, host.talk(disc(0)));
        }
    });
}

TEST(Cmux, AnswersMessagesAndDropsBadFrames) {
    const std::string test = uih(0, hex("23 03 55")), tested = frame(1, 0xEF, hex("21 03 55"));
    // With the three bytes in front, 197 characters make 200, the frame size set below. The case
    // with one more `x` makes 201 and gets no answer.
    const std::string pattern(197, 'x');
    // Each case is followed by a good test message, whose answer proves that the receiver has
    // found its way back. "shared flag" sends three messages in all and expects two answers: the
    // flag that closes one frame does not open the next. In the long answer the first eight bytes
    // are written out, replacing those that `frame` built around the three dots.
    const struct {
        const char* what;
        std::string sent, answer;
    } kCases[] = {
        {"power saving", uih(0, hex("43 01")), frame(1, 0xEF, hex("41 03 01"))},
        {"not supported", uih(0, hex("11 03 93")), frame(1, 0xEF, hex("11 03 11"))},
        {"two length octets", uih(0, hex("23 8a 03") + pattern),
         hex("f9 01 ef 90 01 21 8a 03") + frame(1, 0xEF, "..." + pattern).substr(8)},
        {"above the frame size", uih(0, hex("23 8c 03") + pattern + "x"), ""},
        {"unknown message", uih(0, hex("93 01")), ""},
        {"empty message", uih(0, ""), ""},
        {"short message", uih(0, hex("23 05 55")), ""},
        {"short status", uih(0, hex("e3 03 07")), ""},
        {"close down with a value", uih(0, hex("c3 05 07 0d")), ""},
        {"close down with more behind it", uih(0, hex("c3 01 07 0d")), ""},
        {"status of channel 5", msc(5, kReady), ""},
        {"no command", frame(1, 0xEF, hex("23 03 55")), ""},
        {"wrong checksum", hex("f9 03 3f 01 1d f9"), ""},
        {"no closing flag", hex("f9 03 3f 01 1c 00"), ""},
        {"shared flag", test + test.substr(1), tested},
        {"closed channel", uih(2, "AT\r"), ""},
        {"channel 63", uih(63, "AT\r"), ""},
        {"closing a closed one", disc(2), frame(0x0B, 0x73)},
        {"closing channel 5", disc(5), frame(0x17, 0x1F)},
    };
    run([&] {
        multiplex({1}, "AT+CMUX=0,0,,200\r");
        for (const auto& one : kCases) {
            EXPECT_EQ(one.answer + tested, host.talk(one.sent + test)) << one.what;
        }
        EXPECT_EQ("AT\r" + kOk, usb.talk("AT\r")) << "channel 2 has never taken that instance";
        // 400 ms are 40 passes, within the 50 that a frame may pause, so its two halves still
        // belong together. The 600 ms below are too long.
        host.talk(test.substr(0, 5), 400);
        EXPECT_EQ(tested, host.talk(test.substr(5)));
        host.talk(hex("f9 03 ef f1"), 600);
        EXPECT_EQ(tested, host.talk("x" + test)) << "half a frame is forgotten after half a second";
        // 100 ms are ten passes: more than `kPausePasses`, so a second receiver starts with the
        // next frame, but too few for the first to forget its broken one.
        host.talk(hex("f9 03 ef e3 05 07 0d fb f9"), 100);
        EXPECT_EQ(tested, host.talk(test, 100)) << "the frame before had lost its length";
        deliver(uih(0, hex("e3 07 07 0d 03")));
        EXPECT_EQ("+++", heard(1)) << "the echo of a break";
    });
}

TEST(Cmux, GivesUpWhenNoHostOpensIt) {
    run([] {
        host.talk("AT+CMUX=0\r");
        EXPECT_EQ(1, m2mb_atp_unsolicited_instance(parser, 0, "RING", 0));
        // 49 rounds of a second stay below the 5000 passes, or 50 s, that a host has for opening
        // the control channel; the two seconds after them go beyond. The typed text is no frame
        // and does not prolong the time.
        for (int i = 0; i < 49; ++i) EXPECT_EQ("", host.talk("AT\r", 1000));
        sleep_ms(2000);
        EXPECT_EQ("AT\r" + kOk, host.talk("AT\r"));
        // Once the control channel is open the guard no longer counts, so an idle minute must not
        // end the session.
        multiplex({});
        sleep_ms(60'000);
        EXPECT_EQ(1, Cmux_Active());
    });
}

// The line of a port without a host says nothing, as all other tests show.
TEST(Cmux, EndsWhenItsHostHasGoneBehindTheCommand) {
    run([] {
        testing_uart::Host dtr(0);
        uart_init();
        sleep_ms(100);
        // The hang-up comes before +CMUX, when the engine's callback is not yet on the port.
        // CmuxInit must ask for the state of the line itself.
        dtr.hang_up();
        sleep_ms(100);
        host.send("AT+CMUX=0\r");
        sleep_ms(100);
        EXPECT_EQ(0, Cmux_Active()) << "before the next host types anything";
        host.send(sabm(0) + sabm(2));
        sleep_ms(100);
        EXPECT_EQ(0, Cmux_Active());
        EXPECT_EQ("AT\r" + kOk, usb.talk("AT\r"));
        testing_uart::Host next(0);
        sleep_ms(100);
        // Takes out what the port has sent meanwhile, so that it does not mix with the new
        // dialogue.
        host.received();
        multiplex({1});
        EXPECT_EQ("AT\r" + kOk, ask(1, "AT\r"));
    });
}

TEST(Cmux, TakesInstancesFromTheirPortsAndBringsThemBack) {
    run([] {
        // Echo off marks the instance of this port. Channel 2 then answers without an echo, and so
        // does the port afterwards: the setting moves with the instance.
        usb.talk("ATE0\r");
        multiplex({2});
        EXPECT_EQ("", usb.talk("\r"));
        EXPECT_EQ(kOk, ask(2, "AT\r"));
        deliver(sabm(3));
        EXPECT_EQ("AT\r" + kOk, ask(3, "AT\r")) << "not every host tells its line status";
        EXPECT_TRUE(ask(3, "ATD*99#\r").ends_with("CONNECT\r\n"));
        for (const int status : {kHungUp, kReady}) deliver(msc(3, status));
        EXPECT_TRUE(ask(3, "AT\r").ends_with("AT\r" + kOk)) << "its first status ends data mode";
        deliver(disc(2));
        EXPECT_EQ("", ask(2, "AT\r"));
        EXPECT_EQ(kUa0, host.talk(kCloseDown));
        EXPECT_EQ(kOk, usb.talk("AT\r"));
        EXPECT_EQ("AT\r" + kOk, host.talk("AT\r"));
    });
}

TEST(Cmux, SharesInstancesWithApplications) {
    run([] {
        m2mb_ati_start();
        const M2MB_ATI_CALLBACK ignore = [](auto...) {};
        const auto has = [](M2MB_ATI_T* ati) { return m2mb_ati_send_cmd(ati, "AT\r", 3) == 1; };
        M2MB_ATI_T *first = nullptr, *second = nullptr;
        ASSERT_EQ(1, m2mb_ati_init(&second, 1, ignore, nullptr));
        // Channel 2 takes instance 1 from an application that had it first, while further down an
        // application takes instance 0 from the open channel 1. The later claim wins in both
        // cases, and the close down leaves each application with its instance.
        multiplex({1, 2});
        EXPECT_FALSE(has(second)) << "its instance is on a channel";
        ASSERT_EQ(1, m2mb_ati_init(&first, 0, ignore, nullptr));
        EXPECT_EQ("", ask(1, "AT\r"));
        EXPECT_EQ(kUa0, host.talk(kCloseDown));
        EXPECT_TRUE(has(first) && has(second));
        for (M2MB_ATI_T* ati : {first, second}) EXPECT_EQ(1, m2mb_ati_deinit(ati));
        for (auto& any : testing_atp::hosts) EXPECT_EQ("AT\r" + kOk, any.talk("AT\r"));

        // Now the applications let go while the multiplexer still runs, one with its channel open
        // and one after its channel was closed. Neither may leave an instance without its port at
        // the end.
        ASSERT_EQ(1, m2mb_ati_init(&second, 1, ignore, nullptr));
        multiplex({1, 2});
        EXPECT_EQ(1, m2mb_ati_deinit(second));
        EXPECT_EQ("AT\r" + kOk, ask(2, "AT\r")) << "the channel keeps the instance";
        ASSERT_EQ(1, m2mb_ati_init(&first, 0, ignore, nullptr));
        deliver(disc(1));
        EXPECT_EQ(1, m2mb_ati_deinit(first));
        EXPECT_EQ(kUa0, host.talk(kCloseDown));
        for (auto& any : testing_atp::hosts) EXPECT_EQ("AT\r" + kOk, any.talk("AT\r"));
    });
}

TEST(Cmux, LetsTheFormerHostsCommandEndUnheard) {
    run([] {
        static int calls = 0;
        const M2MB_ATP_CALLBACK slow = [](auto...) { ++calls; };
        ASSERT_EQ(1, m2mb_atp_register(parser, "#SLOW", 3, slow, nullptr));
        multiplex({1});
        // The handler never releases the command, so the first #SLOW is still running when the
        // channel is closed and opened again. Its late output must not reach the new host, the
        // second #SLOW must not start, and the new host's AT waits until the release.
        ask(1, "AT#SLOW;#SLOW\r");
        deliver(disc(1) + sabm(1) + msc(1, kReady));
        EXPECT_EQ("", ask(1, "AT\r"));
        EXPECT_EQ(1, m2mb_atp_msgout(parser, 0, "late"));
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        deliver("");
        EXPECT_EQ("AT\r" + kOk, heard(1));
        EXPECT_EQ(1, calls);

        // These lines leave the instance in data mode or at a prompt. Opening the channel again
        // without closing it must bring it back to commands.
        for (const char* line : {"ATD*99#\r", "AT+CMGF=1;+CMGS=\"123\"\r", "ATD*99#\r"}) {
            const std::string answer = ask(1, line);
            EXPECT_TRUE(answer.ends_with("CONNECT\r\n") || answer.ends_with("> ")) << answer;
            deliver(sabm(1) + msc(1, kReady));
            EXPECT_EQ("AT\r" + kOk, ask(1, "AT\r")) << line;
        }
        ask(1, "ATD*99#\r");
        EXPECT_EQ(kUa0, host.talk(kCloseDown));
        EXPECT_EQ("AT\r" + kOk, host.talk("AT\r"));
    });
}

TEST(Cmux, GivesAHandlerAllItsDataThoughItReadsAPieceAtATime) {
    run([] {
        static std::string read;
        const M2MB_ATP_CALLBACK serve = [](M2MB_ATP_T*, std::uint32_t event, auto...) {
            if (event == M2MB_ATP_COMMAND) return;
            // Three bytes at a time are fewer than a frame brings: the 12 of the first need four
            // events and the 10 of the second four more. The parser has to call again while data
            // is left, but not once there is none.
            char piece[3];
            const int count = m2mb_atp_rx(parser, 0, piece, sizeof piece);
            EXPECT_GT(count, 0) << "an event without data, behind " << read;
            read.append(piece, count);
            if (read.ends_with('.')) m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        };
        ASSERT_EQ(1, m2mb_atp_register(parser, "#TAKE", 3, serve, nullptr));
        multiplex({1});
        for (const auto mode : {M2MB_ATP_INPUT_PROMPT, M2MB_ATP_INPUT_ONLINE}) {
            ask(1, "AT#TAKE\r");
            m2mb_atp_change_input_mode(parser, 0, mode);
            // `read` is static and still holds the text of the former mode.
            read.clear();
            deliver("");
            deliver(uih(1, "a brown cow "));
            deliver(uih(1, "of 612 kg."));
            EXPECT_EQ("a brown cow of 612 kg.", read);
            EXPECT_TRUE(heard(1).ends_with(kOk));
        }
    });
}

TEST(Cmux, RepeatsAChangedStatusUntilTheHostAnswers) {
    run([] {
        const M2MB_ATP_CALLBACK slow = [](auto...) {};
        ASSERT_EQ(1, m2mb_atp_register(parser, "#SLOW", 3, slow, nullptr));
        multiplex({1});
        ask(1, "AT#SLOW\r");
        // The busy command keeps the parser from reading. After 34 frames the ring holds 4080
        // bytes, and the 35th makes 4200, which passes the high water mark of 4095 and takes RTR
        // back.
        for (int i = 0; i < 35; ++i) deliver(uih(1, std::string(120, ' ')), 1);
        deliver("", 180);
        const std::string stop = hex("e3 05 07 07"), go_on = hex("e3 05 07 0d");
        EXPECT_EQ(stop + stop, heard(0)) << "while the channel still has room for 2 KB";
        // A timer that ran at each pass would wake the module 6000 times in this minute.
        const std::uint32_t before = hw::clock_waits();
        deliver("", 60'000);
        EXPECT_LT(hw::clock_waits() - before, 100u)
            << "the host may be asleep, and so may the module";
        heard(0);
        deliver("", 60'000);
        EXPECT_EQ(stop, heard(0)) << "noise may last for a minute";
        deliver("", 240'000);
        heard(0);
        deliver("", 600'000);
        EXPECT_EQ("", heard(0)) << "the host answers no status";
        // The parser now reads the spaces, the ring falls below its low water mark and RTR comes
        // back. This new status is repeated afresh, although the repeats of the old one had
        // ceased.
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
        deliver("", 400);
        EXPECT_EQ(go_on + go_on, heard(0));
        deliver(uih(0, hex("e1 05 07 0d")), 5000);
        EXPECT_EQ("", heard(0));
        ask(1, "ATD*99#\r");
        deliver("");
        const std::string carrier = hex("e3 05 07 8d");
        EXPECT_EQ(carrier + carrier, heard(0));
    });
}

TEST(Cmux, ReturnsAllDataOnceThoughTheHostPauses) {
    run([] {
        multiplex({1, 2});
        ASSERT_TRUE(ask(2, "ATD*99#\r").ends_with("CONNECT\r\n"));
        std::string data(256 * 1024, 0);
        // `i * 7` alone repeats after 256 bytes; `i / 251` shifts the pattern, so that a lost or
        // doubled block of that length shows.
        for (std::size_t i = 0; i < data.size(); ++i) data[i] = char(i * 7 + i / 251);
        std::size_t sent = 0;
        const auto send_for = [&](int turns) {
            for (; turns != 0 && module.data[2].size() < data.size(); --turns) {
                std::string frames;
                // Like a well-behaved host, it stops as soon as the module withdraws its readiness
                // on channel 2.
                for (int i = 0; i < 32 && module.takes_data[2] && sent < data.size(); ++i) {
                    frames += uih(2, data.substr(sent, 127));
                    sent += 127;
                }
                deliver(frames, 20);
            }
        };
        send_for(5);
        deliver(msc(2, kStopped));
        const std::size_t before = module.data[2].size();
        // Nothing may arrive while the host is stopped, yet it goes on sending. The data piles up
        // in the module until that withdraws its own readiness.
        send_for(60);
        EXPECT_EQ(before, module.data[2].size());
        EXPECT_FALSE(module.takes_data[2]);
        EXPECT_EQ("AT\r" + kOk, ask(1, "AT\r"));
        host.stop_reading();  // now the port's own queue fills
        deliver(msc(2, kReady));
        send_for(10);
        host.go_on_reading();
        send_for(1000);
        deliver("");
        // Compared inside EXPECT_TRUE, as a failing EXPECT_EQ would print both texts of 256 KB.
        EXPECT_TRUE(heard(2) == data);
    });
}

TEST(Cmux, LosesNoAnswerToAHostThatReadsLate) {
    run([] {
        multiplex({});
        std::string tests, answers;
        for (int i = 0; i < 300; ++i) {
            // The filling changes from message to message, so a lost, doubled or misplaced answer
            // shows in the comparison.
            tests += uih(0, hex("23 c9") + std::string(100, char(i)));
            answers += frame(1, 0xEF, hex("21 c9") + std::string(100, char(i)));
        }
        host.stop_reading();
        const std::string first = host.talk(tests, 15'000);
        host.go_on_reading();
        EXPECT_TRUE(first + host.talk("") == answers);
    });
}

TEST(Cmux, CutsOnlyALineThatIsLongerThanTheRing) {
    run([] {
        multiplex({1});
        const std::string echoed(100, '\n');
        // The stopped host keeps the ring from emptying. The echo's 200 bytes and the first line
        // with its line ends, 1604, make 1804 and fit into 2047; the second line would not fit
        // even into an empty ring.
        deliver(msc(1, kStopped) + uih(1, echoed) + uih(1, echoed));
        for (const int length : {1600, 3000}) {
            m2mb_atp_unsolicited_instance(parser, 0, std::string(length, 'x').c_str(), 0);
        }
        deliver("");
        deliver(msc(1, kReady));
        EXPECT_EQ(echoed + echoed + "\r\n" + std::string(1600, 'x') + "\r\n\r\n" +
                      std::string(1785, 'x') + "\r\n\r\n",
                  heard(1));
    });
}

TEST(Cmux, AnswersOnOneChannelSoonWhileAnotherSendsMuch) {
    run([] {
        multiplex({1, 2});
        host.stop_reading();
        // The loop below ends when the ring of channel 2 takes nothing more; its pauses let the
        // engine move bytes on to the port, so that both are full when the AT comes.
        const std::string much(2000, 'x');
        while (CMux_Tx(2, much.data(), much.size(), false) != 0) sleep_ms(20);
        host.talk(uih(1, "AT\r"));
        host.go_on_reading();
        // If there is no OK at all, `find` returns the largest number and the check fails too.
        EXPECT_LT(host.talk("").find("OK"), 2500u) << "bytes: at 9600 bit/s two and a half seconds";
    });
}

TEST(Cmux, LetsTheModuleSleepWhileItsHostDoes) {
    run([] {
        multiplex({1, 2});
        // Half a frame keeps the 10 ms timer going, but for little more than 50 passes. Then the
        // receiver forgets it and the timer stops, which keeps the count below 100.
        host.talk(hex("f9 07 ef"));  // and goes in the middle of a frame
        const std::uint32_t before = hw::clock_waits();
        sleep_ms(60'000);
        EXPECT_LT(hw::clock_waits() - before, 100u);
        EXPECT_EQ("AT\r" + kOk, ask(1, "AT\r"));
    });
}

TEST(Cmux, NeverRunsLaterWhatAHostTypedAtASilentPort) {
    run([] {
        static int calls = 0;
        const M2MB_ATP_CALLBACK count = [](M2MB_ATP_T* own, std::uint32_t, std::uint32_t,
                                           const void* data, void*) {
            ++calls;
            m2mb_atp_release(own, *static_cast<const std::uint16_t*>(data), M2MB_ATP_OK, 0);
        };
        ASSERT_EQ(1, m2mb_atp_register(parser, "#COUNT", 3, count, nullptr));
        multiplex({2});
        // Channel 2 has the instance of this port, so the line finds no parser. It must be dropped
        // and not kept for the moment when `disc` brings the instance back.
        EXPECT_EQ("", usb.talk("AT#COUNT\r", 10'000));
        host.talk(disc(0));
        EXPECT_EQ("", usb.talk("", 1000));
        EXPECT_EQ(0, calls);
        EXPECT_TRUE(usb.talk("AT#COUNT\r").ends_with(kOk));
    });
}

TEST(Cmux, LeavesAPortToTheUploadThatHasIt) {
    run([] {
        static int heard_data = 0;
        const auto read = [] {
            ++heard_data;
            char data[64];
            HW_ASC_Rx(HW_ASC_USB0, data, sizeof data);
        };
        const M2MB_ATP_CALLBACK nothing = [](auto...) {};
        ASSERT_EQ(1, m2mb_atp_register(parser, "#UPLOAD", 7, nothing, nullptr));
        usb.talk("AT#UPLOAD\r");
        m2mapps_port port;
        // From here the port's data goes to `read` and not to instance 1. Channel 2 takes that
        // instance and returns it, and neither move may redirect the port, so the count rises with
        // both pieces of data.
        ASSERT_TRUE(deactivate_VSD_switch(1, read, &port));
        multiplex({2});
        usb.talk("data");
        EXPECT_EQ(1, heard_data);
        host.talk(disc(0));
        usb.talk("data");
        EXPECT_EQ(2, heard_data);
        // The port is given back before the command is released, so that its OK can be heard
        // there.
        EXPECT_TRUE(reactivate_VSD_switch(port));
        m2mb_atp_release(parser, 1, M2MB_ATP_OK, 0);
        EXPECT_EQ(kOk, usb.talk(""));
        EXPECT_EQ("AT\r" + kOk, usb.talk("AT\r"));
    });
}

TEST(Cmux, TellsAChannelsUserWhatHappens) {
    run([] {
        static std::string events;
        VSD_SetIndication(VSD_UPORT_TRACE,
                          [](std::uint32_t, std::uint32_t event, std::uint32_t value) {
                              events += std::to_string(event) + ":" + std::to_string(value) + " ";
                          });
        const std::string much(3000, 'x');
        EXPECT_EQ(3000, CMux_Tx(4, much.data(), 3000, false)) << "closed";
        EXPECT_EQ(-1, CMux_Tx(5, much.data(), 1, false));
        multiplex({4});
        // The ring keeps one byte free, hence 2047. That is more than `kRatherFull`, so CMUX_SPACE
        // follows as well as the completion that was asked for.
        EXPECT_EQ(2047, VSD_TxCompletion(VSD_UPORT_TRACE, much.data(), 3000));
        deliver("");
        EXPECT_EQ(much.substr(0, 2047), heard(4));
        EXPECT_EQ("4:1 3:0 1:0 ", std::exchange(events, ""));

        VSD_Configure(VSD_UPORT_TRACE, {.sent_indication = true});
        VSD_Tx(VSD_UPORT_TRACE, "x", 1);
        // The character is looked for only in online mode, so this has to come before the frames.
        VSD_SetOnline(VSD_UPORT_TRACE, true);
        CMUX_SetFOC(4, true, '!');
        // The ring of this channel holds 127 bytes: all 100 of the first frame and 27 of the
        // second, the `!` among them. The second brings no CMUX_RECEIVED, as nobody has emptied
        // the ring in between.
        deliver(uih(4, much.substr(0, 100)) + uih(4, "!" + much.substr(0, 99)), 100);
        EXPECT_EQ("3:0 0:100 5:0 ", std::exchange(events, ""));
        EXPECT_EQ(hex("e3 05 13 8d"), heard(0)) << "its carrier";
        EXPECT_EQ(127, CMux_RxQue(4));
        VSD_RxFlush(VSD_UPORT_TRACE);
        EXPECT_EQ(0, CMux_RxQue(4));

        CMUX_SetLines(4, 0, 2, 2, 2);
        deliver("", 100);
        EXPECT_EQ(hex("e3 05 13 87"), heard(0)) << "without RTR it also tells FC";
        CMUX_SetLines(4, 1, 0, 1, 2);
        deliver(disc(4));
        EXPECT_EQ(hex("e3 05 13 89"), heard(0));
        EXPECT_EQ("4:0 ", events);
    });
}

TEST(Cmux, MutatedFramesAndLinesLeaveTheOtherPortAnswering) {
    run([] {
        const std::vector<std::string> samples = {
            "AT+CMUX=0,0,5,64\r", "ATE1V1Q0S3?S7=30;&K3&D0&V\r", "AT+CMEE=2;+CGMI;+IFC=?\rA/",
            sabm(0) + sabm(1) + msc(1, kReady) + uih(1, "AT\r") + disc(1),
            uih(0, hex("83 11 01 00 07 0a 1f 00 03 02")) + uih(0, hex("23 05 01 02")) + kCloseDown};
        // All inputs run within one start of the parser, so what one of them leaves behind, such
        // as a running multiplexer or a changed setting, is where the next begins.
        testing_mutate::run(
            samples,
            [](std::string_view input) {
                host.talk(input.substr(0, 2000), 50);
                EXPECT_EQ("AT\r" + kOk, usb.talk("AT\r"));
            },
            500);
    });
}

}  // namespace
