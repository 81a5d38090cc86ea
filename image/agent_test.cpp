// The LwM2M agent in the running image, with the example's files and the steps of docs/lwm2m.md.
#include <gtest/gtest.h>

#include <cstring>
#include <optional>

#include "dataservices/iot_app/coap/testing/testing.h"
#include "image/testing/module.h"
#include "m2m/fota/make_package/package_writer.h"

namespace {

namespace fs = std::filesystem;

class Agent : public testing::Test {
  protected:
    Agent() {
        fs::create_directories(files);
        fs::copy(AGENT_EXAMPLE, files / "lwm2m", fs::copy_options::recursive);
        change("DEF/0_1", "5683", std::to_string(peer.port()));
    }

    void change(const char* file, const std::string& from, const std::string& to) const {
        const fs::path path = files / "lwm2m/BRN" / file;
        std::string text = testing_host::read_file(path);
        testing_host::write_file(path, text.replace(text.find(from), from.size(), to));
    }

    void start(const std::string& script = "") {
        module.reset();
        module.emplace(folder, testing_image::Start{script});
        ASSERT_TRUE(module->knows("AT+CMEE=1"));
        ASSERT_TRUE(module->knows("AT#LWM2MSTAT"));
    }

    // Types the command, if any, and gives the first line that begins so.
    std::string line(const std::string& command, const std::string& start = "OK") {
        const std::string wanted = "\r\n" + start;
        const std::string all = module->line().talk_until(
            command.empty() ? "" : "AT" + command + '\r', [&](const std::string& text) {
                const bool has_ended = command.empty() || text.find("\nOK\r\n") != text.npos ||
                                       text.find("ERROR") != text.npos;
                return has_ended &&
                       text.find("\r\n", std::min(text.find(wanted), text.size()) + 2) != text.npos;
            });
        const std::size_t first = all.find(wanted);
        return first == all.npos ? all
                                 : all.substr(first + 2, all.find('\r', first + 2) - first - 2);
    }

    testing_coap::Peer peer{{"--psk", "secret"}};
    const testing_image::Folder folder;
    const fs::path files = folder.path / "flash/files";
    std::optional<testing_image::Module> module;
};

TEST_F(Agent, RegistersAndServesHostAndServer) {
    start();
    EXPECT_EQ(line("#LWM2MSTAT", "#"), "#LWM2MGETSTAT: 0,\"DIS\"");
    EXPECT_EQ(line("#LWM2MENA=1,3,,50"), "OK");
    const std::string registration = peer.next_line("device");
    const std::string id = line("#TID", "#").substr(std::strlen("#TID: "), 32);
    EXPECT_TRUE(registration.starts_with("device POST /rd?ep=" + id +
                                         "&lt=200&b=U&lwm2m=1.0&sms=15550001111 "))
        << registration;
    EXPECT_NE(registration.find("</3/0>"), std::string::npos);
    EXPECT_EQ(peer.ask("get /3/0/0 0"), "answer 2.05 Brant");
    EXPECT_EQ(line("#LWM2MENA?", "#"), "#LWM2MENA: 1,3,0,5,5,\"ACTIVE\"");
    EXPECT_EQ(line("#LWM2MR=0,3,0,0,", "#"), "#LWM2MR: \"Brant\"");
    EXPECT_EQ(line("#LWM2MR=0,3,0,9,", "#"), "#LWM2MR: 100");
    EXPECT_EQ(line("#LWM2MR=0,1,1,1,", "+"), "+CME ERROR: 3");
    EXPECT_EQ(line("#LWM2MW=0,3,0,14,,\"+05:30\""), "OK");
    EXPECT_EQ(peer.ask("get /3/0/14 0"), "answer 2.05 +05:30");

    EXPECT_EQ(line("#LWM2MNEWINST=0,3303,0"), "OK");
    EXPECT_EQ(line("#LWM2MSET=1,3303,0,5700,0,21.5"), "OK");
    EXPECT_EQ(line("#LWM2MGET=1,3303,0,5700,0", "#"), "#LWM2MGET: 21.500000");
    EXPECT_TRUE(peer.ask("get /3303/0/5700 0").starts_with("answer 2.05 21.5"));
    EXPECT_EQ(line("#LWM2MMON=1,3303"), "OK");
    EXPECT_EQ(peer.ask("put /3303/0/5705 0 on"), "answer 2.04");
    EXPECT_EQ(line("", "#"), "#LWM2MMON: UPD,\"/3303/0/5705/0\"");
    EXPECT_EQ(line("#LWM2MGET=2,3303,0,5705,0", "#"), "#LWM2MGET: on");
    EXPECT_EQ(line("#LWM2MENA=0"), "OK");
    EXPECT_EQ(peer.next_line("device DELETE"), "device DELETE /rd/5a");

    change("lwm2m_BRN.ini", "APN_CLASS=1", "APN_CLASS=1\nLWM2MW_TEST_ACTIVE=1");
    EXPECT_EQ(line("#LWM2ME=0,3,0,4,", "#"), "#LWM2MINFO: \"GEN\",\"DEVICE REBOOT\"");
    ASSERT_TRUE(module->logs("reset: "));
    ASSERT_TRUE(module->knows("AT#LWM2MSTAT"));
    EXPECT_EQ(line("#LWM2MR=0,1,1,1,", "#"), "#LWM2MR: 200");
    EXPECT_EQ(line("#LWM2MR=0,3303,0,5700,", "#"), "#LWM2MR: 21.500000");
}

TEST_F(Agent, BootstrapsWhereTheHostSays) {
    testing_coap::Peer first;
    std::string steps = testing_coap::bootstrap_commands();
    // The account's URI: its length, and the digits of its port.
    std::string digits;
    for (const char digit : std::to_string(peer.port())) digits += {'3', digit};
    steps.replace(steps.find("c80014"), 6, digits.size() == 8 ? "c80014" : "c80015");
    first.say(steps.replace(steps.find("35363833"), 8, digits));
    start();
    EXPECT_EQ(line("#LWM2MSTS=0,999,\"coap://10.0.2.2:" + std::to_string(first.port()) + "\",1"),
              "OK");
    start();
    EXPECT_EQ(line("#LWM2MENA=1"), "OK");
    EXPECT_TRUE(first.next_line("device").starts_with("device POST /bs?ep="));
    EXPECT_TRUE(peer.next_line("device").starts_with("device POST /rd?ep="));
}

TEST_F(Agent, RegistersByItselfOverDtls) {
    change("lwm2m_BRN.ini", "BRANT\nDTLS_ENABLED=0", "CUSTOM\nDTLS_ENABLED=1");
    testing_image::put(folder, "lwm2m/BRN/DEF/0_1",
                       "0_0=coaps://10.0.2.2:" + std::to_string(peer.secure_port()) +
                           "\n1_0=0\n2_0=0\n5_0=736563726574\n10_0=101\n");
    start();
    EXPECT_TRUE(peer.next_line("device").starts_with("device POST /rd?ep="));
    EXPECT_EQ(peer.ask("get /3/0/0 0"), "answer 2.05 Brant");
}

TEST_F(Agent, ObeysTheSample) {
    testing_image::install(folder, {MANAGED_IMAGE});
    start();
    const std::pair<const char*, const char*> kSteps[] = {
        {"#AGENTSTAT", "8,0,1,0"},
        {"#AGENTON=0", "63,4,101"},
        {"#AGENTREAD=3,0,0", "3,0,2,\"4272616E74\""},
        {"#AGENTWRITE=3,0,14,\"2B30353A3330\"", "4,0,\"2B30353A3330\""},
        {"#AGENTNEW=3303,0", "11,0"},
        {"#AGENTWATCH=3303", "10,0"},
        {"#AGENTLIST", "10,0,3303"},
        {"#AGENTSET=3303,0,5700,\"0000AC41\"", "64,4,3303,0,5700"},
        {"#AGENTGET=3303,0,5700", "7,0,\"0000AC41\""},
        {"#AGENTOFF", "63,0,101"},
        {"#AGENTON=1", "60,1"},
        {"#AGENTACK", "2,0,3"},
        {"#AGENTSERVER=\"coap://10.0.2.2:5693\",1", "9,0"},
    };
    for (const auto& [command, event] : kSteps) {
        const std::string expected = std::string("#AGENT: ") + event;
        ASSERT_EQ(line(command, expected), expected);
    }
    EXPECT_EQ(line("#AGENTREAD=3,0,9;#LWM2MR=0,3,0,0,", "#AGENT: 3"), "#AGENT: 3,0,3,\"64000000\"");
    EXPECT_EQ(line("#AGENTEXEC=3,0,4", "#AGENT: 62"), "#AGENT: 62,1");
}

TEST_F(Agent, TellsOfItsConnectivityAndRunsAServersCommand) {
    start("set rsrp -80\nset tac 4711\nfix 48.125 11.5 520");
    line("#LWM2MENA=1");
    peer.next_line("device POST /rd?");
    const auto comes = [&](const std::string& request, const std::string& answer) {
        return testing_host::eventually(
            [&] { return peer.ask(request) == "answer 2.05 " + answer; });
    };
    EXPECT_EQ(peer.ask("get /4/0/2 0"), "answer 2.05 -80");
    EXPECT_EQ(peer.ask("get /4/0/28000 0"), "answer 2.05 4711");
    EXPECT_EQ(line("#LWM2MR=0,4,0,4,0", "#"), "#LWM2MR: \"10.0.2.15\"");

    EXPECT_EQ(peer.ask("get /6/0/0 0"), "answer 2.05 0.000000");
    EXPECT_EQ(line("#LWM2MW=0,33211,0,0,0,1"), "OK");
    EXPECT_TRUE(comes("get /6/0/0 0", "48.125000"));

    EXPECT_EQ(line("#LWM2MSET=3,33205,0,0,0,\"00FF\""), "OK");
    EXPECT_EQ(peer.ask("get /33205/0/0 42"), "answer 2.05 0x00ff");

    EXPECT_EQ(peer.ask("put /33206/0/0 0 AT+CGMI"), "answer 2.04");
    EXPECT_EQ(peer.ask("post /33206/0/4"), "answer 2.04");
    EXPECT_TRUE(comes("get /33206/0/2 0", "IDLE"));
    const std::string brant = "4272616E74";  // a text with line ends comes as its bytes
    EXPECT_NE(line("#LWM2MR=0,33206,0,1,0", "#").find(brant), std::string::npos);
}

TEST_F(Agent, FetchesAnUpdateOnlyFromAServerThatItsRootHasCertified) {
    using testing_host::certified_by, testing_host::nginx, testing_host::Server;
    const Server web(nginx(certified_by(folder.path / "root")));
    const Server stranger(nginx(certified_by(folder.path / "other")));
    for (const Server* server : {&web, &stranger}) server->put("www/u.bin", "package");
    testing_image::put(folder, "nv/item_files/brant/ssl_cert/DigiCertGlobalRootCA.crt",
                       testing_host::read_file(folder.path / "root.pem"));
    start();
    line("#LWM2MENA=1");
    peer.next_line("device POST /rd?");
    const auto fetch_from = [&](const Server& server) {
        EXPECT_EQ(
            peer.ask("put /5/0/1 0 https://10.0.2.2:" + std::to_string(server.port(2)) + "/u.bin"),
            "answer 2.04");
    };
    const auto was_asked = [](const Server& server) {
        return server.log().find("GET /u.bin") != std::string::npos;
    };
    fetch_from(stranger);
    EXPECT_TRUE(testing_host::eventually([&] { return peer.ask("get /5/0/5 0").ends_with(" 4"); }));
    EXPECT_FALSE(was_asked(stranger));
    fetch_from(web);
    EXPECT_TRUE(testing_host::eventually([&] { return was_asked(web); }));
}

// It takes minutes: --gtest_also_run_disabled_tests
TEST_F(Agent, DISABLED_InstallsAnUpdateAndReportsIt) {
    const testing_host::Server web(testing_host::nginx());
    web.put("www/u.bin",
            fota::Package{.images = {fota::raw_image(1, std::string(50'000, 'a'))}}.bytes());
    start();
    line("#LWM2MENA=1");
    peer.next_line("device POST /rd?");
    EXPECT_EQ(peer.ask("put /5/0/1 0 http://10.0.2.2:" + std::to_string(web.port()) + "/u.bin"),
              "answer 2.04");
    ASSERT_TRUE(testing_host::eventually(
        [&] { return peer.ask("get /5/0/3 0") == "answer 2.05 2"; }, std::chrono::seconds(150)));
    EXPECT_EQ(peer.ask("post /5/0/2"), "answer 2.04");
    EXPECT_EQ(line("", "#LWM2MINFO"), "#LWM2MINFO: \"GEN\",\"FOTA REBOOT\"");
    ASSERT_TRUE(testing_host::eventually(
        [&] { return !peer.next_line("device POST /rd?").empty(); }, std::chrono::seconds(200)));
    EXPECT_EQ(peer.ask("get /5/0/5 0"), "answer 2.05 1");
    EXPECT_FALSE(fs::exists(files / "FOTA_SUCCESS") || fs::exists(files / "FOTA_LWM2M_BRN"));
}

}  // namespace
