// The platform's LwM2M client in the running image, as docs/lwm2m-client.md tells it.
#include <gtest/gtest.h>

#include <optional>
#include <regex>

#include "dataservices/iot_app/coap/testing/testing.h"
#include "image/testing/module.h"
#include "platform/bytes/testing.h"

namespace {

using namespace testing_host;

// Starts the module once for the bootstrap file that it writes itself, then points that file at
// the test's server and switches the client on. Each test starts the module again on the prepared
// folder.
class Lwm2mClient : public testing::Test {
  protected:
    // The first start leaves the factory's files; the client is off.
    Lwm2mClient() {
        module.emplace(folder);
        EXPECT_TRUE(module->knows("AT"));
        factory = module->file("datatx/bootstrap.ini");
        // The module must have ended before its files are changed.
        module.reset();
        EXPECT_FALSE(std::filesystem::exists(folder.path / "flash/files/datatx/lwm2m"));
        replace(":5683", ":" + std::to_string(peer.port()));
        // The file is empty: it is there to switch the client on, and the next start finds it.
        testing_image::put(folder, "datatx/lwm2m_app_autostart", "");
    }

    // `old` is a regular expression and `text` may refer to its groups. Changes add up in
    // `factory`, and the whole file is written each time. The module reads it at a start, so call
    // this before one.
    void replace(const char* old, const std::string& text) {
        factory = std::regex_replace(factory, std::regex(old), text);
        testing_image::put(folder, "datatx/bootstrap.ini", factory);
    }

    const Folder folder;
    testing_coap::Peer peer;
    std::string factory;
    std::optional<testing_image::Module> module;
};

TEST_F(Lwm2mClient, RegistersOnceItIsSwitchedOn) {
    module.emplace(folder);
    const std::string line = peer.next_line("device");
    EXPECT_TRUE(line.starts_with(
        "device POST /rd?ep=urn:imei:490154203237518&lwm2m=1.0&sms=15550001111&b=UQ&lt=200 "
        R"(</>;rt="oma.lwm2m",</1/0>,</2>,</3/0>,)"))
        << line;
}

TEST_F(Lwm2mClient, StaysRegisteredWhenTheImageIsKilled) {
    replace(R"("v":200)", R"("v":20)");
    testing_image::put(folder, "datatx/lwm2m_cfg", "{BOOT_UP_SLEEP_TIME=1;}");
    module.emplace(folder);
    ASSERT_TRUE(peer.next_line("device").starts_with("device POST /rd?"));
    // The kill has to wait until the registration's path is in the file, or the next process would
    // have nothing to go on with.
    ASSERT_TRUE(eventually([&] {
        return module->file("datatx/lwm2m/m2m_regstatus").find("/rd/5a") != std::string::npos;
    }));
    // SIGKILL cannot be caught, so the client has no chance to take leave of the server.
    module->program().end(SIGKILL);
    module.emplace(folder);
    // A path of its own, /rd/5a, means an update of the old registration; a new one would go to
    // /rd with parameters.
    EXPECT_EQ(peer.next_line("device"), "device POST /rd/5a");
}

// ---- Managed by its server

class Lwm2mManaged : public Lwm2mClient {
  protected:
    // `config` is a run of KEY=value; pairs that goes inside the braces. A module that still runs
    // is ended by `emplace` before the new one starts.
    void start(const std::string& config = "", const std::string& script = "") {
        testing_image::put(folder, "datatx/lwm2m_cfg", "{BOOT_UP_SLEEP_TIME=1;" + config + "}");
        module.emplace(folder, testing_image::Start{script});
    }
    // A failed assertion leaves only this function; the test goes on.
    void await_registration() {
        ASSERT_TRUE(peer.next_line("device").starts_with("device POST /rd?"));
    }
};

TEST_F(Lwm2mManaged, AServerReadsWritesAndRestartsTheModule) {
    start("PER_REGSTATUS_FEAT=0;", "fix 48.137 11.575 520");
    await_registration();
    EXPECT_EQ(peer.ask("get /3/0/0"), "answer 2.05 Brant");
    EXPECT_EQ(peer.ask("get /4/0/4 11542"), "answer 2.05 0x88040c48000931302e302e322e3135");
    EXPECT_EQ(peer.ask("get /0/0"), "answer 4.01");
    EXPECT_EQ(peer.ask("put /1/0/1 0 120"), "answer 2.04");
    // The new lifetime is reported to the server at once, as an update with lt=120.
    EXPECT_EQ(peer.next_line("device"), "device POST /rd/5a?lt=120");
    EXPECT_EQ(peer.ask("put /1/0/1?pmin=10&pmax=60"), "answer 2.04");
    EXPECT_NE(peer.ask("get /1/0 40").find("</1/0/1>;pmin=10;pmax=60,"), std::string::npos);
    // The latitude is that of the fix in the script.
    EXPECT_EQ(peer.ask("get /6/0/0"), "answer 2.05 48.137");
    // Resource 4 of object 3 is the reboot. With PER_REGSTATUS_FEAT=0 the module registers anew
    // afterwards instead of updating.
    EXPECT_EQ(peer.ask("post /3/0/4"), "answer 2.04");
    await_registration();
}

TEST_F(Lwm2mManaged, AnObservationOutlastsTheImage) {
    start("REG_UPDATE_ON_RECONNECT=1;");
    await_registration();
    EXPECT_EQ(peer.ask("observe /1/0/5"), "answer 2.05 0");
    module->program().end(SIGKILL);
    start("REG_UPDATE_ON_RECONNECT=1;");
    ASSERT_EQ(peer.next_line("device"), "device POST /rd/5a");
    // Nobody has observed again since the kill, so a notification shows that the observation was
    // kept.
    EXPECT_EQ(peer.ask("put /1/0/5 0 13"), "answer 2.04");
    EXPECT_TRUE(peer.next_line("notify").ends_with(" 13"));
}

TEST_F(Lwm2mManaged, ABootstrapBringsAServerWithAKey) {
    testing_coap::Peer secure({"--psk", "0123456789abcdef"});
    const std::string uri = "coaps://10.0.2.2:" + std::to_string(secure.secure_port());
    // The length byte is computed because the port varies in digits: with five of them the URI has
    // 22 characters.
    const std::string account = std::string{'\xc8', 0, char(uri.size())} + uri +
                                testing_bytes::from_hex("c10100 c10200 c10a65 c203 6d65 c80510") +
                                "0123456789abcdef";
    // In the replacement $01 is the first group and 100 is plain text, so the entry's 101 becomes
    // 100 and another entry follows. The pattern's tail swallows the rest of the file, line breaks
    // included.
    replace(R"("bv":false(.*)101\}\]\}[\s\S]*)", R"("bv":true$01100},{"n":"11","v":1}]})");
    start();
    ASSERT_EQ(peer.next_line("device"),
              "device POST /bs?ep=urn:imei-msisdn:490154203237518-15550001111");
    // The server clears the old accounts, writes its own two objects and ends the bootstrap with a
    // post to /bs. Only then does the client register, at the secure server.
    EXPECT_EQ(peer.ask("delete /"), "answer 2.02");
    EXPECT_EQ(peer.ask("put /0/1 11542 0x" + testing_bytes::to_hex(account)), "answer 2.04");
    EXPECT_EQ(peer.ask("put /1/0 11542 0xc10065c20100c8c10601c10755"), "answer 2.04");
    EXPECT_EQ(peer.ask("post /bs"), "answer 2.04");
    EXPECT_NE(secure.next_line("device POST /rd?").find("</3/0>,</4>,"), std::string::npos);
    EXPECT_EQ(secure.ask("get /1/0/1"), "answer 2.05 200");
}

}  // namespace
