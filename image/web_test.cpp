// HTTP and MQTT from customer modules in the running image, against real servers.
#include <gtest/gtest.h>

#include <csignal>
#include <future>
#include <optional>
#include <random>
#include <thread>

#include "image/testing/module.h"
#include "platform/testing/server.h"

namespace {

using namespace std::string_literals;
using testing_host::eventually;
using testing_host::Program;
using testing_host::read_file;
using testing_host::Server;

// Keeps one folder across the module starts of a test, so what one run stores meets the next. ask
// gives the direct answer to a command, heard gathers what callbacks report later, and listen with
// expect_received watches the broker from outside the module.
class Web : public testing::Test {
  protected:
    void start(const std::vector<std::filesystem::path>& images) {
        // The running module has to end before the images in its folder are replaced. The ATE0
        // below matters too, as ask cuts answers by position and can't cope with an echo.
        module.reset();
        testing_image::install(folder, images);
        module.emplace(folder);
        module->ask("ATE0");
    }
    void start_user(const std::vector<std::filesystem::path>& images = {WEB_USER_IMAGE}) {
        start(images);
        // A failed ASSERT leaves only this helper, not the test. Awaiting "call 1;" also takes
        // that event away, so later exact comparisons don't see it.
        ASSERT_TRUE(module->knows("AT#HEARD"));
        ASSERT_TRUE(module->knows("AT#UP"));
        ASSERT_EQ(heard("call"), "call 1;");
    }

    // The first line of the answer.
    std::string ask(const std::string& command) {
        const std::string answer = module->ask(command);
        if (answer.size() < 2) return {};  // none in time
        // Skips the leading line break and stops at the next: in "\r\nOK\r\n" the second \r is at
        // 4, so 4 - 2 characters from position 2 give "OK".
        return answer.substr(2, answer.find('\r', 2) - 2);
    }
    // What the module's callbacks have heard, once this is among it.
    std::string heard(const std::string& awaited) {
        std::string all;
        EXPECT_TRUE(eventually([&] {
            const std::string line = ask("AT#HEARD");
            // Each answer holds only what is new since the last asking, so the pieces are joined,
            // without the first and last character of each line.
            if (line.size() >= 2) all += line.substr(1, line.size() - 2);
            return all.find(awaited) != all.npos;
        }));
        return all;
    }

    // Plain on the first port and TLS on the second; on the third "me" logs in with "secret".
    testing_host::Recipe broker_recipe() const {
        const std::string at = folder.path;
        testing_host::shell(
            "cd " + at +
            " && openssl req -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -x509 "
            "-subj /CN=10.0.2.2 -keyout key -out cert 2>/dev/null");
        Program({"mosquitto_passwd", "-c", "-b", at + "/users", "me", "secret"}).end();
        // per_listener_settings limits the password file to {port3} and anonymous access to the
        // other two. The -v is needed because listen searches the log for the SUBACK.
        return {"mosquitto -v -c {folder}/conf",
                {{"conf",
                  "user {user}\nper_listener_settings true\n"
                  "listener {port3} 127.0.0.1\npassword_file " +
                      at +
                      "/users\n"
                      "listener {port2} 127.0.0.1\nallow_anonymous true\n"
                      "certfile " +
                      at + "/cert\nkeyfile " + at +
                      "/key\n"
                      "listener {port} 127.0.0.1\nallow_anonymous true\n"}}};
    }
    void listen(const Server& broker, const std::string& topic) {
        listener.emplace(std::vector<std::string>{"mosquitto_sub", "-h", "127.0.0.1", "-p",
                                                  std::to_string(broker.port()), "-i", "listener",
                                                  "-q", "2", "-t", topic},
                         Program::Files{.log = folder.path / "received"});
        ASSERT_TRUE(eventually(
            [&] { return broker.log().find("SUBACK to listener") != std::string::npos; }));
    }
    void expect_received(const std::string& lines) const {
        // The file is never emptied between calls, so the expected text must include the lines of
        // earlier ones.
        EXPECT_TRUE(
            eventually([&] { return read_file(folder.path / "received").size() >= lines.size(); }));
        EXPECT_EQ(read_file(folder.path / "received"), lines);
    }

    // Members are destroyed in reverse order, so the listener and the module end before their
    // folder.
    const testing_image::Folder folder;
    std::optional<testing_image::Module> module;
    std::optional<Program> listener;
};

TEST_F(Web, AModuleDownloadsIntoItsPoolOrHearsThatThisIsFull) {
    // With SSI on, nginx can't know the length beforehand and sends the page in chunks, so the
    // same file is fetched with and without a Content-Length.
    const Server web(
        testing_host::nginx("location /chunked/ { alias www/; ssi on; ssi_types *; }"));
    std::string page(100'000, 0);
    std::ranges::generate(page, std::minstd_rand());
    web.put("www/a", page);
    start_user();
    const std::string get = "AT#GET=" + std::to_string(web.port());
    for (const std::string path : {"/a", "/chunked/a"}) {
        ASSERT_EQ(ask(get + ",\"" + path + "\",1"), "OK");
        EXPECT_EQ(heard("end"), "HTTP/1.1 200;end 0;");
        EXPECT_TRUE(module->file("mod/page") == page);
    }
    ASSERT_EQ(ask(get + ",\"/a\",0"), "OK");
    EXPECT_TRUE(heard("end").ends_with("end -3;"));
}

TEST_F(Web, TheSamplePublishesAtEachQosPlainAndOverTls) {
    const Server broker(broker_recipe());
    listen(broker, "a/b");
    const auto publish = [&](int port, const std::string& text, int qos) {
        return ask("AT#PUBLISH=\"10.0.2.2\"," + std::to_string(broker.port(port)) + ",\"a/b\",\"" +
                   text + "\"," + std::to_string(qos));
    };
    std::string sent;
    for (const int port : {1, 2}) {
        start({PUBLISH_IMAGE});
        // Port 3 wants a login that this command doesn't give, so the attempt is refused at
        // connect. It tells when the sample is ready without adding to what the listener receives.
        ASSERT_TRUE(
            eventually([&] { return publish(3, "x", 0) == "#PUBLISH: failed at connect"; }));
        // By this clock the new certificate isn't valid yet, and the TLS round has to publish all
        // the same.
        ask("AT+CCLK=\"80/01/07,00:00:00+00\"");  // as where nobody tells the time
        for (const int qos : {0, 1, 2}) {
            const std::string text = "text " + std::to_string(10 * port + qos);
            EXPECT_EQ(publish(port, text, qos), "OK");
            expect_received(sent += text + "\n");
        }
        // Serves the second round, which uses TLS: a self-signed certificate is its own CA.
        testing_image::put(folder, "mod/ca.pem", read_file(folder.path / "cert"));
    }
}

TEST_F(Web, TheSamplePublishesOverItsOwnContextAlsoBesideAnEarlierCall) {
    const std::string port = std::to_string(testing_host::free_port());
    const std::filesystem::path steps = folder.path / "steps";
    const Program broker({"mosquitto", "-p", port});
    testing_image::install(folder, {ONLINE_IMAGE, PUBLISH_IMAGE});
    module.emplace(folder, testing_image::Start{"follow " + steps.string()});
    module->ask("ATE0");
    ASSERT_TRUE(module->knows("AT#NETINFO=1"));
    ASSERT_TRUE(ask(R"(AT#NETCALL="app",4)").starts_with("#NETCALL: 1"));
    const auto publish = [&] { return ask("AT#PUBLISH=\"10.0.0.2\"," + port + R"(,"a","x",1)"); };
    ASSERT_TRUE(eventually([&] { return publish() == "OK"; }));

    ::kill(broker.id(), SIGSTOP);
    // The stopped broker can't acknowledge, so ask blocks and needs its own thread while the test
    // drops the call.
    auto published = std::async(std::launch::async, publish);
    std::this_thread::sleep_for(std::chrono::seconds(1));  // it waits for the broker's answer
    testing_host::write_file(steps, "call drop 0 36\n");
    // The drop must show before the broker goes on, or the publish could finish first. EXPECT lets
    // the SIGCONT come even after a failure.
    EXPECT_TRUE(module->logs("call drop"));
    ::kill(broker.id(), SIGCONT);
    EXPECT_EQ(published.get(), "OK");
}

TEST_F(Web, ASubscriptionSurvivesARestartAndMessagesKeepTheirOrder) {
    const Server broker(broker_recipe());
    const std::string connect = "AT#BROKER=" + std::to_string(broker.port(3));
    const std::string publish =
        "mosquitto_pub -h 127.0.0.1 -q 1 -p " + std::to_string(broker.port());
    start_user();
    EXPECT_EQ(ask(connect + ",\"wrong\""), "-20031");
    EXPECT_EQ(heard("reason"), "reason 8;");
    ASSERT_EQ(ask(connect + ",\"secret\""), "0");
    ASSERT_EQ(ask("AT#SUB=\"a/+/c\""), "OK");
    EXPECT_EQ(heard("subscribed"), "reason 0;subscribed 1 a/+/c 5 1 0;");

    start_user();
    ASSERT_EQ(ask(connect + ",\"secret\""), "0");
    // No AT#SUB was sent since the restart: the subscription comes from the earlier run and is
    // reported ahead of the connection's reason 0.
    EXPECT_EQ(heard("reason"), "subscribed 1 a/+/c 5 1 0;reason 0;");
    testing_host::shell(publish + " -t a/b/c -m hi");
    EXPECT_EQ(heard("message"), "message 1 2 a/b/c 5 hi 2 1 0;");

    // Messages reach the module through a/+/c and come out again on echo, where 1 to 50 must
    // arrive in order.
    listen(broker, "echo");
    testing_host::shell("seq 50 | " + publish + " -t a/echo/c -l");
    expect_received(testing_host::shell("seq 50"));
}

// What comes while the module is off: for an application that listens to more each time, is the
// first of the list or the second, and has a broker with two addresses.
TEST_F(Web, NothingThatABrokerHasKeptIsLost) {
    const Server broker(broker_recipe());
    // Each life awaits what was published after the one before: the second hears the message for
    // one, the third that for two. The first has nothing waiting and only awaits its connection.
    const struct {
        std::vector<std::filesystem::path> images;
        const char *net, *topic, *kept;
    } lives[] = {{{PUBLISH_IMAGE, WEB_USER_IMAGE}, "2", "one", "reason 0;"},
                 {{WEB_USER_IMAGE}, "0", "two", "message 1 2 one 3 kept"},
                 {{PUBLISH_IMAGE, WEB_USER_IMAGE}, "2", "three", "message 1 2 two 3 kept"}};
    for (const auto& life : lives) {
        start_user(life.images);
        ASSERT_EQ(ask("AT#NET="s + life.net), "OK");
        ASSERT_EQ(ask("AT#BROKER=" + std::to_string(broker.port(3)) + ",\"secret\""), "0");
        heard(life.kept);
        ASSERT_EQ(ask("AT#SUB=\""s + life.topic + '"'), "OK");
        heard("subscribed 1 "s + life.topic);
        // The module must be off before the publish, and QoS 1 makes the broker queue the message
        // for its session.
        module.reset();
        testing_host::shell("mosquitto_pub -h 127.0.0.1 -q 1 -m kept -p " +
                            std::to_string(broker.port()) + " -t " + life.topic);
    }
}

}  // namespace
