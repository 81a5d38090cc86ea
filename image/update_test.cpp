// Updates in the running image: over the AT port, and by a customer module from real servers.
// PACKAGE_KB in the environment asks for a package of another size.
#include <gtest/gtest.h>

#include <fstream>
#include <optional>
#include <random>
#include <thread>

#include "image/testing/module.h"
#include "m2m/fota/make_package/delta_writer.h"
#include "m2m/fota/make_package/package_writer.h"
#include "platform/testing/server.h"

namespace {

using testing_host::certified_by, testing_host::Server;

constexpr char kRootFile[] = "nv/item_files/brant/ssl_cert/DigiCertGlobalRootCA.crt";
const std::string kOk = "\r\nOK\r\n";

std::string noise(std::size_t size) {
    std::string bytes(size, 0);
    std::ranges::generate(bytes, std::minstd_rand(size));
    return bytes;
}

std::string as_lines(const std::string& text) {  // each with "|" for its ends
    std::string lines;
    for (const char letter : text) {
        const bool is_end = letter == '\r' || letter == '\n';
        if (!is_end || (!lines.empty() && lines.back() != '|')) lines += is_end ? '|' : letter;
    }
    return lines;
}

class Update : public testing::Test {
  protected:
    void start_sample(const std::string& script = "") {
        testing_image::install(folder, {UPDATER_IMAGE});
        module.emplace(folder, testing_image::Start{script});
        ASSERT_TRUE(module->knows("AT"));
        module->ask("ATE0");
    }
    void bring_context_up() {
        ASSERT_TRUE(testing_host::eventually([&] {
            return hear("AT#UPDCALL=1\r", {"#UPDCALL: 0", "#UPDCALL: 1", "ERROR"}) == "#UPDCALL: 0";
        }));
    }

    // Reads until one of the lines comes, and gives that. All that came is added to `heard`.
    std::string hear(const std::string& typed, const std::vector<std::string>& lines) {
        const std::size_t from = heard.size();
        std::string found;
        const auto has_one = [&](const std::string& more) {
            const std::string text = heard.substr(from) + more;
            for (const std::string& line : lines) {
                if (text.find(line + "\r\n") != text.npos) found = line;
            }
            return !found.empty();
        };
        for (std::size_t minutes = 0; minutes <= package.size() >> 19 && found.empty(); ++minutes) {
            heard += module->line().talk_until(minutes == 0 ? typed : "", has_one);
        }
        return found;
    }

    void send(const std::string& bytes) {
        ASSERT_EQ("CONNECT", hear("AT#OTAUPW=1\r", {"CONNECT"}));
        // The marks tell when all has been read, so the silence is one for the module, too.
        const std::string sent = bytes + std::string(4096 - bytes.size() % 4096, '\xFF');
        for (std::size_t at = 0; at < sent.size(); at += 4096) {
            ASSERT_EQ("#", module->talk(sent.substr(at, 4096), 1)) << at;
        }
        std::this_thread::sleep_for(std::chrono::seconds(4));
        ASSERT_EQ("OK", hear("+++", {"OK", "ERROR"}));
    }

    std::string download(const std::string& command) {  // "event,status"
        std::vector<std::string> ends{"ERROR"};
        for (const char* event : {"#UPDATE: 0,", "#UPDATE: 1,"}) {
            for (int status = 0; status <= 8; ++status)
                ends.push_back(event + std::to_string(status));
        }
        const std::string end = hear(command + '\r', ends);
        return end.substr(end.find(' ') + 1);
    }
    std::string fetch(const std::string& host, int port, const std::string& path, int security) {
        return download("AT#UPDHTTP=\"" + host + "\"," + std::to_string(port) + ",\"" + path +
                        "\"," + std::to_string(security));
    }
    void expect_package() { EXPECT_EQ("\r\n#UPDCHECK: 1\r\n" + kOk, module->ask("AT#UPDCHECK")); }

    bool holds(const char* partition, const std::string& content) const {
        std::ifstream file(folder.path / "flash/nand" / partition, std::ios::binary);
        const std::istreambuf_iterator<char> first(file), end;
        return std::mismatch(content.begin(), content.end(), first, end).first == content.end();
    }
    bool is_installed() const { return holds("qdsp", qdsp) && holds("apps", apps); }
    void expect_installation(const std::string& command) {
        const std::string upgraded = "#OTAEV: Module Upgraded To New Fw";
        if (hear(command + '\r', {upgraded}) != upgraded) {  // on a slow machine
            ASSERT_EQ(upgraded, hear("", {upgraded}));
        }
        EXPECT_TRUE(is_installed());
        EXPECT_TRUE(testing_host::eventually(
            [&] { return std::filesystem::exists(folder.path / "flash/files/FOTA_SUCCESS"); }));
    }

    const char* const size_kb = std::getenv("PACKAGE_KB");
    const std::string apps = noise(1024 * (size_kb != nullptr ? std::atoi(size_kb) : 300));
    const std::string qdsp = noise(1000) + std::string(200'000, 'q');
    const std::string package =
        fota::Package{.images = {fota::raw_image(1, apps), fota::packed_image(16, qdsp)}}.bytes();
    const testing_image::Folder folder;
    std::optional<testing_image::Module> module;
    std::string heard;
};

TEST_F(Update, APackageFromTheAtPortIsInstalledAndAnnounced) {
    module.emplace(folder);
    ASSERT_TRUE(module->knows("AT#OTAUP=?"));
    ASSERT_NO_FATAL_FAILURE(send(package));

    heard.clear();
    expect_installation("AT#OTAUP=0,1");
    EXPECT_EQ(
        "AT#OTAUP=0,1|OK|[OTA] FW Update...|[OTA] Ver.3.0, UPI ver.10.6.2.1|[OTA] Update OK|"
        "#OTAEV: Module Upgraded To New Fw|",
        as_lines(heard));
    ASSERT_TRUE(module->knows("AT#OTAUP=?"));
    EXPECT_NE(heard.npos, module->ask("AT#OTAUP=1").find("#OTAUP: error 10"));
}

TEST_F(Update, ADeltaIsInstalledInPlaceThoughTheModuleIsKilled) {
    std::string old_apps = apps;
    old_apps.erase(1000, 77);
    fota::Package both{
        .images = {
            fota::packed_image(16, qdsp), fota::raw_image(1, old_apps),
            fota::delta_image(1, old_apps, apps, fota::write_delta(old_apps, apps, 128 << 10, 4))}};
    both.images[1].header.check_target = both.images[2].header.check_source = 0;
    module.emplace(folder);
    ASSERT_TRUE(module->knows("AT#OTAUP=?"));
    ASSERT_NO_FATAL_FAILURE(send(both.bytes()));

    const std::string agent = "[OTA] Starting agent rb";
    const std::string write = "[OTA] Wr  [0x01] Offset: 0x00020000, Size: 0x00020000\r\n";
    heard = module->line().talk_until("AT#OTAUP=0,3\r", [&](const std::string& text) {
        return text.find(write, text.find(agent)) != text.npos;
    });
    EXPECT_NE(heard.npos, heard.find("[OTA] Wbb [0x04]"));
    module->program().end(SIGKILL);
    module.emplace(folder);
    expect_installation("");
}

TEST_F(Update, TheVersionIsToldAfterARestart) {
    module.emplace(folder);
    ASSERT_TRUE(module->knows("AT#AUTOFWSWITCH=1"));
    EXPECT_TRUE(module->logs("modem: automatic firmware switch 1"));
    ASSERT_TRUE(module->knows("AT#OTAUP=2,1"));
    EXPECT_NE("", hear("", {"[OTA] Ver.3.0, UPI ver.10.6.2.1"}));
}

TEST_F(Update, TheSampleFetchesItsPackageOverHttpAndHasItInstalled) {
    const Server web(testing_host::nginx());
    web.put("www/u.bin", package);
    start_sample();
    bring_context_up();
    ASSERT_EQ("0,0", fetch("10.0.2.2", web.port(), "/u.bin", 0));
    expect_package();
    module->line().send("AT#UPDSTART\r");
    EXPECT_TRUE(testing_host::eventually([&] { return is_installed(); }));
}

TEST_F(Update, OverHttpsOnlyTheServerThatWasMeantIsBelieved) {
    const Server web(testing_host::nginx(certified_by(folder.path / "root")));
    const Server stranger(testing_host::nginx(certified_by(folder.path / "other")));
    const Server names(
        testing_host::dnsmasq("--local=/test/ --host-record=web.test,alias.test,10.0.2.2"));
    for (const Server* server : {&web, &stranger}) server->put("www/u.bin", package);
    testing_image::put(folder, kRootFile, testing_host::read_file(folder.path / "root.pem"));
    start_sample("set dns " + std::to_string(names.port()));
    bring_context_up();
    EXPECT_EQ("0,0", fetch("web.test", web.port(2), "/u.bin", 2));
    expect_package();
    EXPECT_EQ("0,7", fetch("web.test", stranger.port(2), "/u.bin", 2));
    EXPECT_EQ("0,7", fetch("alias.test", web.port(2), "/u.bin", 2));
}

TEST_F(Update, AMissingFileAndAnUnknownHostAreToldApart) {
    const Server web(testing_host::nginx());
    const Server names(testing_host::dnsmasq("--local=/test/ --host-record=web.test,10.0.2.2"));
    start_sample("set dns " + std::to_string(names.port()));
    bring_context_up();
    EXPECT_EQ("0,2", fetch("nowhere.test", web.port(), "/u.bin", 0));
    EXPECT_EQ("0,7", fetch("web.test", web.port(), "/none", 0));
}

TEST_F(Update, WithoutARootOfOnesOwnHttpsWorksOnlyUnchecked) {
    const Server web(testing_host::nginx(certified_by(folder.path / "root")));
    web.put("www/u.bin", "bytes");
    start_sample();
    bring_context_up();
    EXPECT_EQ("0,0", fetch("10.0.2.2", web.port(2), "/u.bin", 1));
    EXPECT_EQ("0,7", fetch("10.0.2.2", web.port(2), "/u.bin", 2));
    EXPECT_EQ(947u, module->file(kRootFile).size());

    module.reset();
    testing_image::put(folder, kRootFile, "no certificate");
    start_sample();
    bring_context_up();
    EXPECT_EQ("0,7", fetch("10.0.2.2", web.port(2), "/u.bin", 2));
}

TEST_F(Update, TheSampleFetchesItsPackageOverFtp) {
    const Server ftp(
        {"vsftpd {folder}/conf",
         {{"conf",
           "listen=YES\nlisten_address=127.0.0.1\nlisten_port={port}\n"
           "run_as_launching_user=YES\nseccomp_sandbox=NO\nanonymous_enable=YES\n"
           "ftp_username={user}\nanon_root={folder}/files\npasv_address=10.0.2.2\n"}}});
    // The client takes 40 KB a second, so this one is small.
    ftp.put("files/new/u.bin",
            fota::Package{.images = {fota::raw_image(1, noise(20'000))}}.bytes());
    start_sample();
    bring_context_up();
    EXPECT_EQ("\r\n#UPDCHECK: 10\r\n\r\nERROR\r\n", module->ask("AT#UPDCHECK"));
    EXPECT_EQ("1,0", download("AT#UPDFTP=\"ftp://10.0.2.2:" + std::to_string(ftp.port()) +
                              "/new/u.bin\",\"anonymous\",\"me\""));
    expect_package();
}

}  // namespace
