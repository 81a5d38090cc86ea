// The network families and their commands in the running image, against real servers.
#include <gtest/gtest.h>

#include <ctime>
#include <optional>
#include <random>

#include "image/testing/module.h"
#include "platform/testing/server.h"

namespace {

using namespace std::string_literals;
using testing_host::certified_by, testing_host::Server;

// Keeps one folder for the whole test while the module may be started several times on it, with
// another image or to see what outlasts a restart.
class NetworkFamilies : public testing::Test {
  protected:
    void start(const char* image, const char* command, const std::string& script = "") {
        // The old module ends before the image is installed into its folder.
        module.reset();
        testing_image::install(folder, {image});
        module.emplace(folder, testing_image::Start{script});
        // Without the echo an answer begins with its line end, which `ask` relies on.
        module->ask("ATE0");
        ASSERT_TRUE(module->knows(command));
    }
    void start_networker() { start(NETWORKER_IMAGE, "AT#TRY=heard"); }

    // The first line of the answer.
    std::string ask(const std::string& command) {
        const std::string answer = module->ask(command);
        // Skips the leading line end and stops at the next one: of "\r\nOK\r\n" it gives "OK".
        // Further lines are dropped.
        return answer.substr(2, answer.find('\r', 2) - 2);
    }
    std::string step(const std::string& name) { return ask("AT#TRY=" + name); }

    const testing_image::Folder folder;
    std::optional<testing_image::Module> module;
};

TEST_F(NetworkFamilies, TheSampleFetchesAPageFromAServerThatItTrusts) {
    constexpr char kKey[] = "ec -pkeyopt ec_paramgen_curve:P-256";
    // Two servers whose certificates come from different roots. The module is given only the first
    // root, as mod/ca.pem.
    const Server web(testing_host::nginx(certified_by(folder.path / "root", kKey)));
    const Server stranger(testing_host::nginx(certified_by(folder.path / "other", kKey)));
    const Server names(testing_host::dnsmasq("--local=/test/ --host-record=web.test,10.0.2.2"));
    // One MiB, 1048576 bytes. The generator has its default seed, so the page is the same in each
    // run.
    std::string page(1 << 20, 0);
    std::ranges::generate(page, std::minstd_rand());
    web.put("www/a", page);
    testing_image::put(folder, "mod/ca.pem", testing_host::read_file(folder.path / "root.pem"));
    start(FETCH_IMAGE, "AT", "set dns " + std::to_string(names.port()));
    const auto fetch = [&](const std::string& name, const Server& server) {
        return ask("AT#FETCH=\"" + name + "\"," + std::to_string(server.port(2)) + ",\"/a\"");
    };
    // Tried again until the name is what fails; before that the module may not be ready to look
    // one up.
    ASSERT_TRUE(testing_host::eventually(
        [&] { return fetch("nowhere.test", web) == "#FETCH: failed at resolve"; }));
    // Name and address are those of the good server and only the port differs, so the refusal is
    // due to the certificate.
    EXPECT_EQ(fetch("web.test", stranger), "#FETCH: failed at handshake");
    EXPECT_EQ(fetch("web.test", web), "#FETCH: 200," + std::to_string(page.size()));
    // Compared outside the macro, so that a failure does not print both pages.
    EXPECT_TRUE(module->file("mod/page") == page);
}

TEST_F(NetworkFamilies, TwoHandlesShareAContext) {
    start_networker();
    EXPECT_EQ(step("literal,2"), "0 0 10.0.0.1=1 .");
    EXPECT_EQ(step("literal,10"), "-1 17 .");
    EXPECT_EQ(step("up,0"), "a:0,1 .");
    EXPECT_EQ(step("up,1"), "b:0,1 .");
    EXPECT_EQ(step("down,0"), "a:1,1 .");
    // The first handle is down, but the second still holds the context: the address stays. After
    // `down,1` it is gone.
    EXPECT_EQ(step("status"), "1 10.0.2.15 1 .");
    EXPECT_EQ(step("echo"), "-1 1 -1 0:28 28 45 from 2 type 0 1 .");
    EXPECT_EQ(step("down,1"), "b:1,1 .");
    EXPECT_EQ(step("status"), "0 0.0.0.0 0 .");
}

TEST_F(NetworkFamilies, AnApnSurvivesARestart) {
    start_networker();
    EXPECT_EQ(step("apn,1"), "1 1 own.apn .");
    // A fresh process on the same folder. It only asks for the name that the first one has set.
    start_networker();
    EXPECT_EQ(step("apn,0"), "1 own.apn .");
    EXPECT_NE(module->ask("AT+CGDCONT?").find(R"(2,"IPV4V6","own.apn")"), std::string::npos);
}

TEST_F(NetworkFamilies, ASharedKeyServesForTlsAndDtls) {
    start_networker();
    ASSERT_EQ(step("up,0"), "a:0,1 .");
    for (const std::string kind : {"tls", "dtls"}) {
        const std::string port = std::to_string(testing_host::free_port());
        const std::string input = folder.path / kind, log = input + ".log";
        // The pipe is opened for reading and writing, so opening does not block and the server's
        // input never ends. The pong waits in it before the server starts and goes to whoever
        // connects. Unbuffered output lets the log be read while the server runs.
        const testing_host::Program peer(
            {"sh", "-c",
             "mkfifo " + input + " && exec 0<>" + input + " && echo pong >&0 && exec stdbuf -o0 " +
                 "openssl s_server -nocert -psk 0A0B0C0D -psk_identity id1 -" + kind +
                 "1_2 -accept 127.0.0.1:" + port},
            {.log = log});
        const auto prints = [&](const char* text) {
            return testing_host::eventually(
                [&] { return testing_host::read_file(log).find(text) != std::string::npos; });
        };
        // The server must listen before the module connects.
        ASSERT_TRUE(prints("ACCEPT"));
        // Five bytes, because echo has added a line feed to pong.
        ASSERT_EQ(step(kind + "," + port), "0 0 5 pong .") << testing_host::read_file(log);
        EXPECT_TRUE(prints("ping"));
    }
}

TEST_F(NetworkFamilies, AHostExchangesDataWithoutIp) {
    start_networker();
    EXPECT_EQ(ask("AT#NIPDCFG=0,5"), "OK");
    EXPECT_EQ(ask("AT#NIPDCONN=1"), "OK");
    EXPECT_EQ(ask("AT#NIPDCONN?"), "#NIPDCONN: 1");
    for (const std::string data : {"0123456789", "abcdefghijklmnopqrst"}) {
        // What is sent comes back, and its arrival is reported after the OK. Hence the exact
        // length is awaited, not just the OK.
        const std::string answer =
            "\r\nOK\r\n\r\n#NIPDSRING: " + std::to_string(data.size()) + "\r\n\r\n";
        EXPECT_EQ(module->talk("AT#NIPDSEND=0," + data + "\r", answer.size()), answer);
    }
    // Received, read and unread bytes: 10 and 20 make 30.
    EXPECT_EQ(ask("AT#NIPDRECV=0"), "#NIPDRECV: 30,0,30");
    // The 15 bytes, in hexadecimal, run across both messages: the ten digits, then abcde. The last
    // query shows 15 read and 15 left.
    EXPECT_EQ(ask("AT#NIPDRECV=15,1"), "#NIPDRECV: 15,303132333435363738396162636465");
    EXPECT_EQ(ask("AT#NIPDRECV=0"), "#NIPDRECV: 30,15,15");
}

TEST_F(NetworkFamilies, AHostSetsTheClockFromATimeServer) {
    const Server clock({
        .command = "chronyd -x -U -u {user} -d -f {folder}/conf",
        .files = {{"conf",
                   "port {port}\nbindaddress 127.0.0.1\nlocal stratum 8\nallow 127.0.0.1\n"
                   "cmdport 0\nbindcmdaddress /\npidfile {folder}/pid\n"}},
        .datagram = "\x23"s + std::string(47, 1),
    });
    // The last parameter is the time zone in quarters of an hour: 4 is one hour, the 3600 seconds
    // expected below.
    const std::string query = "AT#NTP=\"10.0.2.2\"," + std::to_string(clock.port()) + ",1,10,4";
    start_networker();
    EXPECT_EQ(ask("AT+CMEE=1"), "OK");
    // Refused while the context is down; the same query works after `up,0`.
    EXPECT_EQ(ask(query), "+CME ERROR: 4");
    ASSERT_EQ(step("up,0"), "a:0,1 .");

    const std::string answer = module->ask(query);
    std::tm told{};
    ASSERT_NE(::strptime(answer.c_str(), " #NTP: %y/%m/%d, %T+04 OK", &told), nullptr) << answer;
    // `timegm` takes the local time as if it were UTC, which leaves it an hour ahead. The module's
    // own clock, checked next, has no such shift.
    EXPECT_NEAR(::timegm(&told), std::time(nullptr) + 3600, 20);
    EXPECT_NEAR(std::stod(step("clock")), std::time(nullptr), 20);
}

}  // namespace
