// Data calls and device information in the running image, with real servers behind the modem.
#include <gtest/gtest.h>

#include <list>

#include "image/testing/module.h"
#include "platform/testing/server.h"

namespace {

using namespace testing_host;

// The form of an answer without echo: "#NETSTOP: 2" becomes that line between line breaks,
// followed by the OK.
std::string answer(const std::string& line) { return "\r\n" + line + "\r\n\r\nOK\r\n"; }

struct Online {
    // The customer image has to be in the folder before the module starts, which is why module is
    // an optional that is filled here.
    explicit Online(const std::string& script) {
        testing_image::install(folder, {ONLINE_IMAGE});
        module.emplace(folder, testing_image::Start{script});
        // This command is itself still echoed: 5 bytes of echo and 6 of OK make the 11. The
        // answers after it have no echo, and the comparisons in the tests rely on that.
        EXPECT_EQ(module->talk("ATE0\r", 11), "ATE0\r\r\nOK\r\n");
        EXPECT_TRUE(module->knows("AT#NETINFO=1"));
    }
    // Puts the common beginning before a command, so ask("STOP") sends AT#NETSTOP.
    std::string operator()(const std::string& command) { return module->ask("AT#NET" + command); }

    const testing_image::Folder folder;
    std::optional<testing_image::Module> module;
};

TEST(Calls, TheSampleFetchesAFileByName) {
    const Server web(nginx()), names(dnsmasq("--host-record=web.test,10.0.2.2,2001:db8:0:2::2"));
    std::string file;
    // The first term repeats after 256 bytes and the second shifts it slowly: byte 0 is 0, but
    // byte 256 is 1792 + 1, which leaves 1. A block that is missing or comes twice therefore
    // changes the content.
    for (unsigned i = 0; i < 1'000'000; ++i) file += static_cast<char>(i * 7 + i / 251);
    web.put("www/file", file);
    web.put("www/check", "123456789");
    // A compressed file ends with the CRC-32 and the size of its content.
    const std::string crc = shell("gzip < " + (web.folder() / "www/file").string() +
                                  " | tail -c 8 | od -An -N4 -tx4 | tr -d ' \\n' | tr a-f A-F");
    // The beginning that all downloads share; each use adds its path.
    const std::string get = R"(GET="web.test",)" + std::to_string(web.port());

    Online ask("set dns " + std::to_string(names.port()));
    // Without a call the download is refused. The lines below depend on their order: an unknown
    // name brings no call, the next one does, and while that stands another is refused.
    EXPECT_EQ(ask(get + R"(,"/file")"), "\r\nERROR\r\n");
    EXPECT_EQ(ask(R"(CALL="nowhere",4)"), answer(R"(#NETCALL: 2,"","")"));
    ASSERT_EQ(ask(R"(CALL="internet",4)"), answer(R"(#NETCALL: 1,"rmnet_data0","10.0.2.15")"));
    EXPECT_EQ(ask(R"(CALL="app",4)"), "\r\nERROR\r\n");
    EXPECT_TRUE(ask(R"(PING="10.0.2.2")").starts_with("\r\n#NETPING: 0,\"Ping Reply\""));
    EXPECT_EQ(ask(get + R"(,"/file")"), answer("#NETGET: 1000000," + crc));
    EXPECT_EQ(ask(get + R"(,"/missing")"), "\r\nERROR\r\n");
    EXPECT_EQ(ask("STOP"), answer("#NETSTOP: 2"));
    // The call is already gone, so a second stop is an error.
    EXPECT_EQ(ask("STOP"), "\r\nERROR\r\n");

    // The name has an IPv4 and an IPv6 address, so the same request works over this call too.
    ASSERT_EQ(ask(R"(CALL="internet",6)"),
              answer(R"(#NETCALL: 1,"rmnet_data0","2001:DB8::2:0:0:0:16")"));
    // CBF43926 is the well-known CRC-32 check value of the nine digits.
    EXPECT_EQ(ask(get + R"(,"/check")"), answer("#NETGET: 9,CBF43926"));
}

TEST(Calls, TheHostReachesTheSampleThroughACall) {
    const std::string port = std::to_string(free_port());
    Online ask("forward tcp " + port + " 7");
    ASSERT_TRUE(ask(R"(CALL="internet",4)").starts_with("\r\n#NETCALL: 1"));
    // Four clients get their greeting back and then stay connected without a word. Waiting for
    // each file makes sure that the server has served one client before the next comes.
    std::list<Program> silent;  // as if they were gone
    for (const char* name : {"one", "two", "three", "four"}) {
        const std::filesystem::path heard = ask.folder.path / name;
        silent.emplace_back(std::vector<std::string>{
            "socat", "SYSTEM:echo hello; exec cat > " + heard.string(), "TCP:127.0.0.1:" + port});
        ASSERT_TRUE(eventually([&] { return read_file(heard) == "hello\n"; }));
    }
    // The four connections are still open here, and new clients must be served all the same.
    EXPECT_EQ(ask(R"(ECHO="127.0.0.1",7,1,9)"), answer("#NETECHO: 9,0"));
    // The input ends at once. Without -t 30 socat would wait just half a second for the echo after
    // that.
    EXPECT_EQ(shell("printf 'one\\ntwo\\n' | socat -t 30 - TCP:127.0.0.1:" + port), "one\ntwo\n");
}

TEST(Calls, AModuleThatWantsIpv4AloneLeavesTheOthersTheirIpv6) {
    const testing_image::Folder folder;
    testing_image::install(folder, {NETWORKER_IMAGE, ONLINE_IMAGE});
    testing_image::Module module(folder, {"call only ipv6"});
    module.ask("ATE0");
    ASSERT_TRUE(module.knows("AT#NETINFO=1") && module.knows("AT#TRY=status"));
    EXPECT_EQ(module.ask("AT#TRY=up,0"), answer("a:1,1 .")) << "there is no IPv4";
    // The failed attempt with IPv4 must leave the shared profile at IPV4V6, or the IPv6 call below
    // would have no address.
    EXPECT_NE(module.ask("AT+CGDCONT?").find(R"(1,"IPV4V6","internet")"), std::string::npos);
    EXPECT_EQ(module.ask(R"(AT#NETCALL="internet",6)"),
              answer(R"(#NETCALL: 1,"rmnet_data0","2001:DB8::2:0:0:0:15")"));
}

TEST(Calls, TheSampleReadsDeviceInformation) {
    Online ask("");
    EXPECT_EQ(ask("INFO=1"), answer(R"(#NETINFO: 0,"490154203237518")"));
    EXPECT_EQ(ask("INFO=17"), answer("#NETINFO: 0,27447297"));
    EXPECT_EQ(ask("INFO=10"), answer("#NETINFO: 0,-65"));
    // Here the answer carries a negative result and no value behind it.
    EXPECT_EQ(ask("INFO=20"), answer("#NETINFO: -2"));
    EXPECT_TRUE(ask("INFO=32").starts_with("\r\n#NETINFO: 0,\"")) << "the chip's name";
}

TEST(Calls, TheSampleReadsTheBatteryOnlyBehindACharger) {
    {
        // The block ends the first module before the second one starts with another script.
        Online ask("adc VBATT 3700000\n");
        EXPECT_EQ(ask("INFO=6"), answer("#NETINFO: 0,3"));
        EXPECT_EQ(ask("INFO=7"), answer("#NETINFO: 0,50"));
    }
    Online ask("charger none\n");
    // Without a charger the first question still gets a value, but the second one fails with -1.
    EXPECT_EQ(ask("INFO=6"), answer("#NETINFO: 0,2"));
    EXPECT_EQ(ask("INFO=7"), answer("#NETINFO: -1"));
}

TEST(Calls, TheSampleServesAgainAfterARestartWhileAnEarlierClientIsSilent) {
    const testing_image::Folder folder;
    testing_image::install(folder, {NETWORKER_IMAGE, ONLINE_IMAGE});
    const std::string port = std::to_string(free_port());
    testing_image::Module module(folder, {"forward tcp " + port + " 7"});
    module.ask("ATE0");
    ASSERT_TRUE(module.knows("AT#NETINFO=1") && module.knows("AT#TRY=status"));
    module.ask("AT#TRY=up,0");  // its call outlasts the sample
    const std::filesystem::path heard = folder.path / "heard";
    // With ignoreeof, socat keeps its side open even when the server's side has ended, so this
    // client outlasts the run that served it.
    const Program silent({"socat", "SYSTEM:echo hello; exec cat > " + heard.string(),
                          "TCP:127.0.0.1:" + port + ",ignoreeof"});
    ASSERT_TRUE(eventually([&] { return read_file(heard) == "hello\n"; }));
    for (const char* step : {"3", "4"}) {
        const std::string command = std::string("AT#M2MRUN=") + step;
        EXPECT_EQ(module.ask(command + ",\"online.bin\""), "\r\nOK\r\n");
    }
    // The command has to be known again before the echo is tried. The new run must then serve port
    // 7 although the old client has never closed.
    ASSERT_TRUE(module.knows("AT#NETINFO=1"));
    EXPECT_EQ(module.ask(R"(AT#NETECHO="127.0.0.1",7,1,9)"), answer("#NETECHO: 9,0"));
}

}  // namespace
