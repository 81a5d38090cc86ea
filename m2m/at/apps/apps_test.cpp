// Files and the list of applications, as a host manages them. Applications that really start are in
// image/apps_test.cpp.
#include "m2m/at/apps/apps.h"

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <vector>

#include "core/buses/uart/uart.h"
#include "core/storage/efs/protected_paths.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/sdk/testing/probe.h"
#include "platform/flash/testing_changes.h"
#include "platform/hw/uart/testing.h"

namespace {

using testing_atp::host;
using testing_atp::hosts;
using testing_kernel::sleep_ms;
using testing_m2mb::put;

const std::string kOk = "\r\nOK\r\n", kError = "\r\nERROR\r\n", kPrompt = "\r\n>>>";
constexpr char kList[] = "/mod/appcfg.ini";

std::string line(const std::string& text) { return "\r\n" + text + "\r\n" + kOk; }

std::string ask(const std::string& command, testing_atp::Host& at = host) {
    return at.talk(command + '\r', 400);
}

struct Exchange {
    std::string typed, received;
};
void expect(const std::vector<Exchange>& dialogue) {
    for (const auto& [typed, received] : dialogue) EXPECT_EQ(received, ask(typed)) << typed;
}

std::string content(const char* path) {
    const int file = m2mb_fs_open(path, M2MB_O_RDONLY);
    if (file < 0) return "(none)";
    std::string text(65536, '\0');
    text.resize(m2mb_fs_read(file, text.data(), text.size()));
    m2mb_fs_close(file);
    return text;
}

void install(const std::string& name, int run = 1) {
    EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=\"" + name + "\",5," + std::to_string(run)));
    EXPECT_EQ(kOk, host.talk("image"));
}

M2MB_FS_STATVFS_T space_now() {
    M2MB_FS_STATVFS_T space{};
    EXPECT_EQ(0, m2mb_fs_statvfs("/", &space));
    return space;
}

void leave_free(std::uint32_t blocks) {
    const M2MB_FS_STATVFS_T space = space_now();
    flash::file_capacity((space.blocks - space.free_blocks + blocks) * space.block_size);
}

void run(const std::function<void()>& body, std::vector<std::function<void()>> starts = {}) {
    const auto start = [&](M2MB_ATP_T* parser) {
        ASSERT_EQ(0, m2mb_fs_mkdir("/mod", 0660));
        ASSERT_EQ(1, init_m2mapps_AT_cmd());
        for (const int instance : {0, 1})
            m2mb_atp_at_command_conf(parser, instance, "E0", 0, nullptr);
        body();
    };
    testing_atp::run(start, starts);
}

TEST(AppsGroup, RefusesWhatDoesNotFit) {
    const std::string kRefused[] = {
        "+M2M",
        "+M2M=2",
        "+M2M=-1",
        "+M2M=4,5",
        "+M2M=4,61",
        "+M2M=04,10",
        "+M2M=1,10",
        "+M2M=4,10,1",
        "#M2MRUN",
        "#M2MRUN=",
        "#M2MRUN=6",
        "#M2MRUN=2",
        "#M2MRUN=5",
        "#M2MRUN=3",
        "#M2MRUN=4",
        "#M2MRUN=1,\"none.bin\"",
        "#M2MRUN=0,\"\",61",
        "#M2MWRITE=a",
        "#M2MWRITE=a,x",
        "#M2MWRITE=a,",
        "#M2MWRITE=a,4294967296",
        "#M2MWRITE=12-3,1",
        "#M2MWRITE=\"\",1",
        "#M2MWRITE=none/a,1",
        "#M2MWRITE=/mod,1",
        "#M2MWRITE=a.txt,1,1",
        "#M2MWRITE=a.bin,1,2",
        "#M2MWRITE=/a.bin,1,1",
        "#M2MWRITE=/mod/../a.bin,1,1",
        "#M2MWRITE=" + std::string(61, 'n') + ".bin,1,1",
        "#M2MWRITE=" + std::string(123, 'n') + ",1",
        "#M2MMKDIR=\"\"",
        "#M2MMKDIR=a,b",
        "#M2MCHDIR=none",
        "#M2MDEL=none",
        "#M2MDEL=/datatx/kept",
        "#M2MDEL=../datatx/kept",
        "#M2MLIST=none",
        "#M2MLIST?",
        "#M2MREAD=none",
        "#M2MREAD=/mod",
        "#M2MREAD=/safe/keys",
        "#M2MREAD=/datatx/private/key",
        "#M2MWRITE=/SDA/TSD/2,1",
        "#M2MDEL=/firmware/image/own.mbn",
        "#M2MWRITE=/firmware/image/own.mbn,1",
        "#M2MRAM=1",
    };
    run([&] {
        fs_firmware_file_register("/firmware/image/own.mbn");
        for (const char* path : {"/datatx/kept", "/safe/keys", "/datatx/private/key", "/SDA/TSD/1",
                                 "/firmware/image/own.mbn"}) {
            put(path, "x");
        }
        for (const std::string& typed : kRefused) EXPECT_EQ(kError, ask("AT" + typed)) << typed;
        EXPECT_EQ("(none)", content(kList));
        expect({{"AT+M2M=?", line("+M2M: (0,1,4),(0,10-60)")},
                {"AT#M2MRUN=?", line("#M2MRUN: (0-5),(...),(1-60)")},
                {"AT#M2MWRITE=?", kOk},
                {"AT#M2MRUN=0", kOk}});
    });
}

TEST(Files, EachPortWalksThroughDirectories) {
    run([] {
        expect({{"AT#M2MMKDIR=\"logs\"", kOk},
                {"AT#M2MMKDIR=logs", kError},
                {"AT#M2MCHDIR=logs", kOk},
                {"AT#M2MCHDIR=.", kOk},
                {"AT#M2MCHDIR?", line("#M2MCHDIR: \"/mod/logs\"")}});
        EXPECT_EQ(line("#M2MCHDIR: \"/mod\""), ask("AT#M2MCHDIR", hosts[1]));
        put("/mod/logs/a", "123");
        leave_free(0);
        expect({{"AT#M2MLIST", line("#M2MLIST: <.>\r\n#M2MLIST: <..>\r\n#M2MLIST: \"a\",3\r\n"
                                    "#M2MLIST: free bytes: 0")},
                {"AT#M2MRMDIR=/mod/logs", kError},
                {"AT#M2MDEL=a", kOk},
                {"AT#M2MDEL=.", kError},  // the list has it, too
                {"AT#M2MRMDIR=/mod/logs/.", kError},
                {"AT#M2MCHDIR=\"..\"", kOk},
                {"AT#M2MRMDIR=logs", kOk},
                {"AT#M2MCHDIR=\"..\"", kOk},
                {"AT#M2MCHDIR=\"..\"", kError}});
        const std::string root = ask("AT#M2MLIST");
        EXPECT_NE(root.npos, root.find("#M2MLIST: <mod>\r\n"));
        EXPECT_EQ(root.npos, root.find("<.>"));
        EXPECT_EQ(root.npos, root.find("<..>"));
        EXPECT_TRUE(ask("AT#M2MRAM").starts_with("\r\n#M2MRAM: "));
    });
}

TEST(Files, ASlowHostLosesNoByteOfALongAnswer) {
    run([] {
        std::string file, answer = "\r\n";
        for (int i = 0; i < 200; ++i) {
            file += std::string(127, char(i));
            answer += std::string(127, char(i)) + "\r\n";
        }
        put("/mod/long", file + "end");
        host.stop_reading();
        std::string first = host.talk("AT#M2MREAD=long\r", 5000);
        EXPECT_TRUE(ask("AT#M2MRAM", hosts[1]).ends_with(kOk)) << "another port does not wait";
        first += host.talk("", 5000);
        host.go_on_reading();
        EXPECT_TRUE(answer + "end\r\n" + kOk == first + host.talk("", 10'000));
    });
}

TEST(Files, AnAnswerIsTheFileThatWasAskedForOrAnError) {
    static constexpr char kLog[] = "/mod/log";
    const std::string whole(127, 'x'), all = whole + "\r\n" + std::string(46, 'x') + "\r\n" + kOk;
    const struct {
        const char* name;
        std::function<void()> change;
        std::string rest;
    } kMeanwhile[] = {
        {"it grows",
         [] {
             const int log = m2mb_fs_open(kLog, M2MB_O_WRONLY | M2MB_O_APPEND);
             EXPECT_EQ(100, m2mb_fs_write(log, std::string(100, 'y').data(), 100));
             m2mb_fs_close(log);
         },
         all},
        {"another takes its place",
         [] {
             put("/mod/new", std::string(100, 'y'));
             EXPECT_EQ(0, m2mb_fs_rename("/mod/new", kLog));
         },
         all},
        {"it is deleted", [] { EXPECT_EQ(0, m2mb_fs_unlink(kLog)); }, all},
        {"it shrinks", [] { EXPECT_EQ(0, m2mb_fs_truncate(kLog, 200)); },
         std::string(73, 'x') + "\r\n" + kError},
    };
    run([&] {
        for (const auto& [name, change, rest] : kMeanwhile) {
            put(kLog, std::string(300, 'x'));
            const std::string first = host.talk("AT#M2MREAD=log\r", 10);
            change();
            EXPECT_EQ("\r\n" + whole + "\r\n" + rest, first + host.talk("", 1000)) << name;
        }
    });
}

TEST(Files, ALongAnswerEndsWithItsHost) {
    run([] {
        put("/mod/long", std::string(100'000, 'x'));
        const std::function<void()> kEnds[] = {
            [] { VSD_Indicate(VSD_UPORT_AT0, VSD_DTR, 0); },
            [] { activate_instance_port(0, VSD_UPORT_AT0, HW_ASC0); },
            [] {  // asks for the module without a pause
                for (int i = 0; i < 25; ++i) host.talk("AT\r", 100);
            },
        };
        for (const auto& end : kEnds) {
            EXPECT_EQ(2, host.talk("AT#M2MREAD=long\r", 1000).find("xxx"));
            end();
            host.talk("", 1000);
            EXPECT_EQ(kOk, host.talk("AT\r"));
        }
    });
}

TEST(Download, TakesExactlyTheAnnouncedBytes) {
    run([] {
        std::string file;
        for (int i = 0; i < 20'000; ++i) file += char(i * 7);
        for (testing_atp::Host& at : hosts) {
            put("/mod/data", std::string(30'000, 'o'));
            EXPECT_EQ("", at.talk("AT#M2MWRITE=data,20000\r", 50));
            EXPECT_EQ(kPrompt, at.talk("\n", 400));
            EXPECT_EQ(kOk + line("+M2M: 0"), at.talk(file + "AT+M2M?\r"));
            EXPECT_TRUE(file == content("/mod/data"));
        }
        EXPECT_EQ(kPrompt + kOk, ask("AT#M2MWRITE=data,0"));
        EXPECT_EQ("", content("/mod/data"));
    });
}

TEST(Download, EndsAfter20SecondsWithoutProgress) {
    run([] {
        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=slow,2401"));
        for (int i = 0; i < 8; ++i) EXPECT_EQ("", host.talk(std::string(300, 'x'), 15'000));
        EXPECT_EQ(kError, ask("AT#M2MWRITE=other,1", hosts[1]));
        EXPECT_EQ(kOk, ask("AT#M2MMKDIR=meanwhile", hosts[1]));
        EXPECT_EQ(kOk, host.talk("x"));

        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=austria.csv,3240"));
        std::string rows;  // at 1200 baud
        while (rows.size() < 108) rows += "AT-1010;\n";
        for (int i = 0; i < 29; ++i) EXPECT_EQ("", host.talk(rows, 900));
        EXPECT_EQ(kOk, host.talk(rows));

        put("/mod/b.bin", "old");
        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=b.bin,6000,1"));
        EXPECT_EQ("", host.talk(std::string(300, 'x')));
        std::string answers;  // of a host that has restarted
        for (int i = 0; i < 100; ++i) answers += host.talk("AT\r\n", 250);
        EXPECT_TRUE(answers.starts_with(kError) && answers.ends_with(kOk)) << answers;
        EXPECT_EQ("old", content("/mod/b.bin"));

        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=a.bin,9,1"));
        EXPECT_EQ("", host.talk("x", 19'800));
        EXPECT_EQ(kError, host.talk("", 3000));
        EXPECT_EQ(kOk, ask("AT"));
        EXPECT_EQ("(none)", content(kList));
    });
}

TEST(Download, ACommandAfterAPauseIsNoEndOfAFile) {
    run([] {
        put("/mod/data", "old");
        // The host has restarted before the last bytes, or the wire has lost some and it waits.
        for (const auto& [missing, first] :
             {std::pair{1, "\x1B"}, {1, "AT\r"}, {9, "\x1B"}, {4, "ATE0\r"}}) {
            EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=data,900"));
            EXPECT_EQ("", host.talk(std::string(900 - missing, 'x'), 2500));
            std::string answers = host.talk(first);
            for (int i = 0; i < 4; ++i) answers += host.talk("AT\r", 300);
            EXPECT_TRUE(answers.starts_with(kError) && answers.ends_with(kOk)) << answers;
            EXPECT_EQ("old", content("/mod/data")) << missing;
        }
        const struct {
            std::string begin;
            std::uint32_t pause_ms;
            std::string end;
        } kSlowFiles[] = {
            {"", 2500, "AT&F\rAT\r"},
            {"AT&F\r", 1500, "AT\r"},
            {"banan", 1500, "a"},
            {"hello", 2500, "\r"},
            {"retries=3\r", 2500, "attempts=3\rwait=9"},
        };
        for (const auto& [begin, pause_ms, end] : kSlowFiles) {
            const std::string file = begin + end;
            EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=data," + std::to_string(file.size())));
            EXPECT_EQ("", host.talk(begin, pause_ms));
            EXPECT_EQ(kOk, host.talk(end));
            EXPECT_EQ(file, content("/mod/data"));
        }
    });
}

TEST(Download, AFileThatDoesNotFitIsNotRunAndCostsNoOldOne) {
    run([] {
        put("/mod/large", "old");
        for (const auto& [free_blocks, size] : {std::pair{2u, 50'000}, {0u, 2049}}) {
            leave_free(free_blocks);
            std::string file;
            while (std::ssize(file) < size) file += "AT+M2M?\r";
            EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=large," + std::to_string(file.size())));
            EXPECT_EQ("", host.talk(file.substr(0, 2000)));
            EXPECT_EQ(free_blocks, space_now().free_blocks) << "others need them meanwhile";
            EXPECT_EQ(kError, host.talk(file.substr(2000), 1000));
            EXPECT_EQ(kOk, ask("AT"));
            EXPECT_EQ("old", content("/mod/large")) << size;
        }
    });
}

TEST(Download, EndsWhenAnotherProgramHasThePort) {
    static std::optional<testing_uart::Host> line;  // for DTR
    const auto open_anew = [] {
        line->hang_up();
        sleep_ms(100);
        line.emplace(0);
        sleep_ms(100);
    };
    run(
        [=] {
            EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=data,9000"));
            open_anew();  // for the data
            EXPECT_EQ("", host.talk(std::string(5000, 'x')));
            open_anew();
            EXPECT_EQ(kError, host.received());
            EXPECT_EQ(kOk, ask("AT"));
        },
        {[] {
            line.emplace(0);
            uart_init();
        }});
}

TEST(Download, KeepsTheOldFileUntilTheNewOneIsWhole) {
    run([] {
        put("/mod/a.bin", "old");
        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=a.bin,9,1"));
        EXPECT_EQ("", host.talk("x"));
        EXPECT_EQ("old", content("/mod/a.bin"));
        EXPECT_EQ(kError, host.talk("", 21'000));
        EXPECT_EQ("old", content("/mod/a.bin"));
        EXPECT_EQ("(none)", content("/m2mwrite.part"));

        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=a.bin,9"));
        EXPECT_EQ("", host.talk("1234"));
        EXPECT_EQ(kOk, ask("AT#M2MDEL=/m2mwrite.part", hosts[1])) << "somebody makes room";
        EXPECT_EQ(kError, host.talk("56789"));
        EXPECT_EQ("old", content("/mod/a.bin"));

        constexpr std::uint32_t kLarge = M2MB_O_WRONLY | M2MB_O_CREAT | M2MB_O_LARGEFILE;
        EXPECT_EQ(0, m2mb_fs_close(m2mb_fs_open("/mod/film", kLarge, 0660)));
        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=film,3"));
        EXPECT_EQ(kOk, host.talk("new"));
        EXPECT_EQ("new", content("/mod/film"));

        leave_free(1);  // none for both: the old file is emptied first
        const int reader = m2mb_fs_open("/mod/a.bin", M2MB_O_RDONLY);
        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=a.bin,9"));
        EXPECT_EQ("", content("/mod/a.bin"));
        char old[4];
        EXPECT_EQ(3, m2mb_fs_read(reader, old, sizeof old)) << "but who reads it gets all of it";
        EXPECT_EQ(0, m2mb_fs_close(reader));
        EXPECT_EQ(kOk, host.talk("123456789"));
        EXPECT_EQ("123456789", content("/mod/a.bin"));
        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=a.bin,9"));
        EXPECT_EQ("", host.talk("1234"));
        EXPECT_EQ(kError, host.talk("", 21'000));
        EXPECT_EQ("", content("/mod/a.bin")) << "nobody takes a part for the file";
    });
}

TEST(Download, LeavesThePortToItsInstanceThoughAnApplicationHasThatNow) {
    run([] {
        m2mb_ati_start();
        EXPECT_EQ(kPrompt, ask("AT#M2MWRITE=data,5"));
        M2MB_ATI_T* ati = nullptr;
        ASSERT_EQ(1, m2mb_ati_init(
                         &ati, 0, [](auto...) {}, nullptr));
        EXPECT_EQ("", host.talk("12345"));
        EXPECT_EQ(1, m2mb_ati_deinit(ati));
        EXPECT_EQ(kOk, ask("AT"));
    });
}

TEST(Download, NeedsASerialPort) {
    run([] {
        ASSERT_EQ(0, VSD_Attach(VSD_UPORT_AT2, HW_ASC_CMUX1));
        m2mapps_port port;
        for (const int instance : {2, 3})
            EXPECT_FALSE(deactivate_VSD_switch(
                instance, [] {}, &port));
    });
}

TEST(Applications, AnImageIsListedBeforeTheOk) {
    run([] {
        put("/mod/a.bin", "a longer image");
        install("a.bin", 0);
        EXPECT_EQ("image", content("/mod/a.bin"));
        EXPECT_TRUE(
            content(kList).ends_with("name=a.bin\r\naddress=0x0\r\nargs=\r\ndelay=0\r\n"
                                     "run=0\r\n"));
        install("b.bin");
        install("/mod/c.bin");
        EXPECT_EQ(line("#M2MRUN: <b.bin,0> <c.bin,0> "), ask("AT#M2MRUN?"));
    });
}

TEST(Applications, TheFileSaysWhatWasAnsweredOk) {
    const struct {
        std::string typed, answer, enabled;
    } kSteps[] = {
        {"#M2MRUN=1,\"b.bin\",7", kOk, "<a.bin,0> <b.bin,7> "},
        {"#M2MRUN=1,\"b.bin\",61", kError, "<a.bin,0> <b.bin,7> "},
        {"#M2MRUN=2,\"b.bin\"", kOk, "<b.bin,7> "},
        {"#M2MRUN=1,a.bin", kError, "<b.bin,7> "},
        {"#M2MRUN=0", kOk, ""},
        {"#M2MRUN=3", kError, ""},
        {"#M2MRUN=4,\"a.bin\"", kError, ""},
        {"#M2MRUN=1,\"\",3", kOk, "<a.bin,3> <b.bin,3> "},
        {"#M2MRUN=0,\"a.bin\"", kOk, "<b.bin,3> "},
        {"#M2MDEL=\"appcfg.ini\"", kOk, ""},
        {"#M2MRUN=2,\"a.bin\"", kError, ""},
        {"#M2MRUN=1", kError, ""},
        {"#M2MRUN=1,\"a.bin\"", kOk, "<a.bin,0> "},
        {"#M2MRUN=1,\"b.bin\"", kOk, "<a.bin,0> <b.bin,0> "},
        {"#M2MDEL=\"a.bin\"", kOk, "<b.bin,0> "},
    };
    run([&] {
        install("a.bin");
        put("/mod/b.bin", "image");
        for (const auto& step : kSteps) {
            EXPECT_EQ(step.answer, ask("AT" + step.typed)) << step.typed;
            EXPECT_EQ(line("#M2MRUN: " + step.enabled), ask("AT#M2MRUN?")) << step.typed;
        }
    });
}

TEST(Applications, AListThatCannotBeWrittenIsAnError) {
    run([] {
        put("/mod/a.bin", "image");
        leave_free(0);
        expect({{"AT#M2MRUN=1,\"a.bin\"", kError},
                {"AT+M2M=1", kError},
                {"AT#M2MRUN?", line("#M2MRUN: ")},
                {"AT+M2M?", line("+M2M: 0")}});
    });
}

TEST(Applications, OneThatIsBeingStoppedStartsAgain) {
    run([] {
        static int lives;
        modules::set_request_hook([](auto...) {
            if (lives++ == 0) sleep_ms(1500);  // its stop takes that long
            return static_cast<std::int32_t>(probe::Order::kSleep);
        });
        put("/mod/a.bin", testing_host::read_file(PROBE_IMAGE));
        put(kList, "[m2m]\nrun=1\n[exe]\nname=a.bin\nrun=1\n");
        ASSERT_EQ(0u, m2mb_appMng_init());
        sleep_ms(100);
        EXPECT_EQ(0u, m2mb_appMng_stop(m2mb_appMng_getHandle(0)));
        EXPECT_EQ(kOk, ask("AT#M2MRUN=4"));
        sleep_ms(3000);
        EXPECT_EQ(2, lives);
    });
}

TEST(Applications, TellsOnlySettingsThatAreValidAndFit) {
    run([] {
        const Exchange kFiles[] = {{"run=1\ndelay=5\n", line("+M2M: 1,0")},
                                   {"run=4\ndelay=60\n", line("+M2M: 4,60")},
                                   {"run=4\ndelay=9\n", kError},
                                   {"run=2\n", kError}};
        for (const auto& [settings, answer] : kFiles) {
            put(kList, "[m2m]\n" + settings);
            EXPECT_EQ(answer, ask("AT+M2M?")) << settings;
        }
        const auto entry = [](const std::string& name) {
            return "[exe]\nname=" + name + "\nrun=1\n";
        };
        const std::string a(117, 'a'), b(117, 'b');  // 253 characters
        put(kList, entry(a) + entry(b));
        EXPECT_EQ(line("#M2MRUN: <" + a + ",0> <" + b + ",0> "), ask("AT#M2MRUN?"));
        put(kList, entry(a) + entry(b + 'b'));
        EXPECT_EQ(kError, ask("AT#M2MRUN?"));
    });
}

// ---- Power cuts and full disks

struct Change {
    std::string typed, sent, then;  // what is listed then
};
const Change kChanges[] = {
    {"#M2MWRITE=a.bin,3,1", "one", "a.bin(1,0)=one "},
    {"#M2MWRITE=b.bin,3,0", "two", "a.bin(1,0)=one b.bin(0,0)=two "},
    {"#M2MWRITE=a.bin,5,1", "three", "a.bin(1,0)=three b.bin(0,0)=two "},
    {"#M2MRUN=2,\"b.bin\",7", "", "a.bin(0,0)=three b.bin(1,7)=two "},
    {"#M2MRUN=1,\"\",3", "", "a.bin(1,3)=three b.bin(1,3)=two "},
    {"#M2MRUN=0", "", "a.bin(0,3)=three b.bin(0,3)=two "},
    {"#M2MDEL=a.bin", "", "b.bin(0,3)=two "},
    {"#M2MDEL=b.bin", "", ""},
};

bool make(const Change& change) {
    std::string answer = ask("AT" + change.typed);
    if (answer == kPrompt) answer = host.talk(change.sent);
    EXPECT_TRUE(answer == kOk || answer == kError) << change.typed << answer;
    return answer == kOk;
}

std::string listed() {
    std::string all;
    ini_app_load();
    for (int i = 0; const void* item = m2mb_GetItemFromList(ini_app_get_list(), i); ++i) {
        const auto& entry = *static_cast<const M2MB_APP_INI_ENTRY_T*>(item);
        const std::string name = entry.name;
        all += name + '(' + std::to_string(entry.run) + ',' + std::to_string(entry.delay) +
               ")=" + content(("/mod/" + name).c_str()) + ' ';
    }
    return all;
}

testing_flash::Changes changes_of_applications() {
    testing_flash::Changes changes{
        .run = [](const std::function<void()>& body) { run(body); },
        .prepare = [] { ASSERT_EQ(0, m2mb_fs_mkdir("/mod", 0660)); },
        .make = [](std::size_t change) { return make(kChanges[change]); },
        .state = listed,
        .states = {""},
    };
    for (const Change& change : kChanges) changes.states.push_back(change.then);
    return changes;
}

TEST(Applications, ChangeWhollyOrNotAtAllInPowerCuts) {
    expect_whole_after_power_cuts(changes_of_applications());
}

TEST(Applications, ChangeWhollyOrNotAtAllOnFullDisks) {
    expect_whole_on_full_disks(changes_of_applications());
}

}  // namespace
