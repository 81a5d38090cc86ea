// The commands up to the restart. What follows it is in image/update_test.cpp.
#include "m2m/at/update/update.h"

#include "m2m/at/apps/apps.h"
#include "m2m/fota/api/area_writer.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/testing.h"
#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::host;
using testing_atp::hosts;
using testing_fota::noise;
using testing_kernel::sleep_ms;

const std::string kOk = "\r\nOK\r\n", kError = "\r\nERROR\r\n", kConnect = "\r\nCONNECT\r\n";

std::string ask(const std::string& command, testing_atp::Host& at = host) {
    return at.talk(command + '\r', 900);
}
std::string line(const std::string& text) { return "\r\n" + text + "\r\n"; }

void run(const std::function<void()>& body) {
    nand::geometry.block_pages = 2;  // the package area has 580 KB
    const testing_m2mb::Ground ground{
        .modem = true, .device = &flash_driver, .starts = {testing_atp::start_services}};
    testing_m2mb::run(ground, [&] {
        M2MB_ATP_T* const parser = testing_atp::start_parser();
        ASSERT_EQ(1, init_m2mapps_AT_cmd({register_OTAUPW, register_OTAUP}));
        for (const int instance : {0, 1})
            m2mb_atp_at_command_conf(parser, instance, "E0", 0, nullptr);
        body();
    });
}

TEST(UpdateCommands, AnswerWithoutAPackage) {
    const std::pair<std::string, std::string> kDialogue[] = {
        {"AT#OTAUP=1", line("#OTAUP: error 10") + kError},
        {"AT#OTAUP=0,1", line("#OTAUP: error 10") + kError},
        {"AT#OTAUP=3,3", line("#OTAUP: partition [0x03], ret 10\r\n#OTAUP: error 10") + kError},
        {"AT#OTAUP=?", kOk},
        {"AT#OTAUPW=?", kOk},
    };
    run([&] {
        for (const auto& [typed, received] : kDialogue) EXPECT_EQ(received, ask(typed)) << typed;
        for (const char* rest :
             {"=1,4", "=4", "=x", "=,1", "=1,1,1", "", "?", "W=2", "W=1,1", "W?"}) {
            EXPECT_EQ(kError, ask(std::string("AT#OTAUP") + rest)) << rest;
        }
    });
}

TEST(UpdateCommands, StoreAPackageAndCheckIt) {
    run([] {
        const std::string apps = noise(300'000, 1);
        const std::string package =
            fota::Package{.images = {fota::raw_image(1, apps).from("\xFF")}}.bytes();
        ASSERT_EQ(kConnect, ask("AT#OTAUPW=1", hosts[1]));
        for (std::size_t at = 0; at < package.size(); at += 4096) {
            const std::string piece = package.substr(at, 4096);
            ASSERT_EQ(piece.size() == 4096 ? "#" : "", hosts[1].talk(piece)) << at;
        }
        sleep_ms(2000);
        EXPECT_EQ("", hosts[1].talk("+", 19'000));
        EXPECT_EQ(kOk, hosts[1].talk("++"));

        const std::string answer = host.talk("AT#OTAUP=1,3\r", 5000);
        const std::string source =
            "#OTAUP: [0x01] A8100AE6AA1940D0B663BB31CD466142EBBDBD5187131B92D93818987832EB89\r\n";
        EXPECT_TRUE(answer.starts_with("\r\n#OTAUP: [0x03] ")) << answer;
        EXPECT_EQ(source + source + kOk, answer.substr(2 + 2 * source.size()));
        EXPECT_EQ(line("#OTAUP: partition [0x01], ret 21\r\n#OTAUP: error 21") + kError,
                  ask("AT#OTAUP=3,2"));
    });
}

// As a download for a server does.
TEST(UpdateCommands, TellTheHostThatAnotherPackageHasReplacedItsOwn) {
    run([] {
        const std::string package =
            fota::Package{.images = {fota::raw_image(1, noise(3000, 1))}}.bytes();
        ASSERT_EQ(kConnect, ask("AT#OTAUPW"));
        host.talk(package, 2000);
        EXPECT_EQ(kOk, host.talk("+++"));
        EXPECT_EQ(kOk, host.talk("AT#OTAUP=1\r", 5000));
        fota::AreaWriter writer;
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(package.data());
        EXPECT_EQ(fota::AreaWriter::Result::kDone, writer.write({bytes, package.size()}));
        EXPECT_EQ(fota::AreaWriter::Result::kDone, writer.finish());
        EXPECT_EQ(line("#OTAUP: error 10") + kError, host.talk("AT#OTAUP=0\r", 5000));
        EXPECT_EQ(kOk, host.talk("AT#OTAUP=1\r", 5000));
    });
}

TEST(UpdateCommands, APieceThatPassesTheCountdownIsAcknowledged) {
    run([] {
        ASSERT_EQ(kConnect, ask("AT#OTAUPW=1"));
        std::string marks;
        for (int i = 0; i < 6; ++i) marks += host.talk(std::string(1500, '+')) + '.';
        EXPECT_EQ("..#...#.", marks);
    });
}

TEST(UpdateCommands, ATransferThatGoesWrongGivesThePortBack) {
    const struct {
        std::string data, after_pause;
        std::uint32_t wait_ms;
    } kCases[] = {
        {"", "", 20'000},
        {"data", "abc", 100},
        {"data", "++++", 100},
        {"data", "++", 21'000},
        {std::string(145 * 4096 + 1, 'x'), "+++", 100},
        {std::string(145 * 4096 + 2048, 'x'), "", 21'000},
    };
    run([&] {
        for (const auto& c : kCases) {
            SCOPED_TRACE(&c - kCases);
            ASSERT_EQ(kConnect, ask("AT#OTAUPW"));
            std::string received = c.data.empty() ? "" : host.talk(c.data, 2000);
            if (!c.after_pause.empty()) host.send(c.after_pause);
            sleep_ms(c.wait_ms);
            EXPECT_EQ(kError, received + host.received());
            EXPECT_EQ(kOk, ask("AT#OTAUP=?"));
        }
        ASSERT_EQ(kConnect, ask("AT#OTAUPW"));
        host.send(std::string(5000, 'x'));
        std::string answers;  // of a host that has restarted
        for (int i = 0; i < 100; ++i) answers += host.talk("AT\r\n", 250);
        EXPECT_TRUE(answers.starts_with(kError) && answers.ends_with(kOk)) << answers;

        ASSERT_EQ(kConnect, ask("AT#OTAUPW"));
        EXPECT_EQ(kConnect, ask("AT#OTAUPW", hosts[1]));
        EXPECT_EQ(kError, host.received());
    });
}

}  // namespace
