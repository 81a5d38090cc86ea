// The platform's LwM2M client in the running image, as docs/lwm2m-client.md tells it.
#include <gtest/gtest.h>

#include <optional>
#include <regex>

#include "dataservices/iot_app/coap/testing/testing.h"
#include "image/testing/module.h"

namespace {

using namespace testing_host;

class Lwm2mClient : public testing::Test {
  protected:
    // The first start leaves the factory's files; the client is off.
    Lwm2mClient() {
        module.emplace(folder);
        EXPECT_TRUE(module->knows("AT"));
        factory = module->file("datatx/bootstrap.ini");
        module.reset();
        EXPECT_FALSE(std::filesystem::exists(folder.path / "flash/files/datatx/lwm2m"));
        replace(":5683", ":" + std::to_string(peer.port()));
        testing_image::put(folder, "datatx/lwm2m_app_autostart", "");
    }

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
    ASSERT_TRUE(eventually([&] {
        return module->file("datatx/lwm2m/m2m_regstatus").find("/rd/5a") != std::string::npos;
    }));
    module->program().end(SIGKILL);
    module.emplace(folder);
    EXPECT_EQ(peer.next_line("device"), "device POST /rd/5a");
}

}  // namespace
