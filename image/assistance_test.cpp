// What the location engine asks for, from real servers, on the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"
#include "platform/testing/server.h"

namespace {

using namespace testing_image;
using namespace std::string_literals;
using testing_host::read_file;
using testing_host::Server;

// Plain on the first port; on the second it is "web.test" by TLS, and signs for itself.
class Assistance : public testing::Test {
  protected:
    testing_host::Recipe recipe() const {
        testing_host::shell("cd " + keys.path.string() +
                            " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=web.test "
                            "-keyout key -out cert 2>&1");
        auto made = testing_host::nginx(
            "listen 127.0.0.1:{port2} ssl; ssl_certificate cert; ssl_certificate_key key;"
            "ssl_protocols TLSv1.2; ssl_ciphers AES128-SHA:HIGH:@SECLEVEL=0; error_page 405 =200 "
            "$uri; location /uds/ { alias www/$http_host/; }");
        made.files["cert"] = read_file(keys.path / "cert");
        made.files["key"] = read_file(keys.path / "key");
        return made;
    }
    void put_file(const std::string& path, const std::string& content) const {
        put(folder, path, content);
    }
    std::string script(const std::string& more) const {
        return "set dns " + std::to_string(names.port()) + "\nset port tcp 443 " +
               std::to_string(web.port(2)) + "\n" + more;
    }
    static void switch_on(Module& module) {
        ASSERT_TRUE(module.knows("AT$GPSP?"));
        EXPECT_TRUE(module.ask("AT$GPSP=1").ends_with("OK\r\n"));
    }
    bool has_item(const std::string& file, const std::string& text) const {
        return testing_host::eventually([&] {
            return read_file(folder.path / "flash/files/location/readonly" / file).find(text) !=
                   text.npos;
        });
    }

    const Folder folder, keys;
    const Server web{recipe()};
    const Server names{testing_host::dnsmasq("--host-record=web.test,other.test,10.0.2.2")};
};

TEST_F(Assistance, TheEngineGetsTheFileAndTheTime) {
    const Server clock({
        .command = "chronyd -x -U -u {user} -d -f {folder}/conf",
        .files = {{"conf",
                   "port {port}\nbindaddress 127.0.0.1\nlocal stratum 8\nallow 127.0.0.1\n"
                   "cmdport 0\nbindcmdaddress /\npidfile {folder}/pid\n"}},
        .datagram = "\x23"s + std::string(47, 1),
    });
    std::string file;
    for (int number = 100'000; file.size() < 100'000; ++number)
        file += std::to_string(number) + "....";
    web.put("www/orbd3gr_72h.bin", file);
    put_file("location/location.conf", "NTP_SERVER=10.0.2.2\n");
    Module module(folder,
                  {.script = "set assistance http://10.0.2.2:" + std::to_string(web.port()) +
                             "/orbd3gr.bin\nask assistance\nask time\nset port udp 123 " +
                             std::to_string(clock.port())});
    switch_on(module);
    ASSERT_TRUE(module.logs("location engine: assistance data, 98 parts"));
    EXPECT_TRUE(read_file(folder.path / "flash/modem/assistance") == file);
    EXPECT_TRUE(has_item("orbd_nv_items.db", "orbd_request_rate_num=1\n"));
    const std::string line = "location engine: time ";
    ASSERT_TRUE(module.logs(line));
    const std::string log = module.log();
    EXPECT_NEAR(std::stod(log.substr(log.find(line) + line.size())) / 1000, std::time(nullptr),
                100);
}

TEST_F(Assistance, ASecureServerIsTrustedUnderItsOwnNameOnly) {
    web.put("www/orbd3gr_72h.bin", "orbits");
    put_file("location/security/cacerts/ca_list.bin", read_file(keys.path / "cert"));
    for (const std::string host : {"other.test", "10.0.2.2", "web.test"}) {
        const std::string url = "https://" + host + "/orbd3gr.bin";
        Module module(folder, {.script = script("set assistance " + url + "\nask assistance")});
        switch_on(module);
        ASSERT_TRUE(has_item("orbd_nv_items.db", url + "_num=1"));
        if (host == "web.test") {
            EXPECT_TRUE(module.logs("location engine: assistance data, 1 parts"));
        } else {
            EXPECT_EQ(read_file(web.folder() / "log"), "");
        }
    }
}

TEST_F(Assistance, CellsAreLocatedUntilTheServerRejects) {
    install(folder, {TRACKER_IMAGE});
    put_file("datatx/ca_list.bin", read_file(keys.path / "cert"));
    put_file("location/location.conf", "TERRA_URL=https://web.test\n");
    // It comes in several pieces.
    web.put("www/web.test/v4",
            "\0\0\x81\0\0\x10\2\0\x40\0\0\x20\0\0\x40"s + std::string(10'000, '\0'));
    std::string steps;
    for (int second = 1; second < 200; second += 3)
        steps += "at " + std::to_string(second) + " ask cells\n";
    Module module(folder, {.script = script(steps)});
    ASSERT_TRUE(module.logs("cells, status 0, 45.00000 45.00000"));
    EXPECT_NE(read_file(web.folder() / "log").find("POST /uds/v4?terraclientv4 "), steps.npos);
    web.put("www/web.test/v4", "\0\0\x82\0\0\0\4\0"s);
    EXPECT_TRUE(has_item("terrawwan_nv_items.db", "blacklisttime="));
    EXPECT_TRUE(module.logs("cells, status 1"));
}

}  // namespace
