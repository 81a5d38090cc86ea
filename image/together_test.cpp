// Everything at the same time in the running image, against real servers: a customer module reports
// its positions to a broker over TLS, the LwM2M agent and the platform's client are registered over
// DTLS and observed, a host on the USB cable downloads through the module, AT commands run on two
// ports, and a diagnostic tool reads all messages. Then a fault, after which all of it works again.
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <future>
#include <optional>
#include <thread>

#include "dataservices/iot_app/coap/testing/testing.h"
#include "image/testing/diag.h"
#include "image/testing/linux_host.h"
#include "image/testing/lwm2m.h"
#include "m2m/fota/make_package/package_writer.h"

namespace {

namespace fs = std::filesystem;
using namespace testing_host;
using testing_coap::Peer;

constexpr char kAgentPath[] = "/3/0/14", kClientPath[] = "/1/0/5";
constexpr auto kPatience = std::chrono::minutes(5);

// A broker with TLS on its second port, and a listener that writes down what is reported.
class Broker {
  public:
    Broker() {
        shell("cd " + folder_.path.string() +
              " && openssl req -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -x509 "
              "-subj /CN=10.0.0.2 -keyout key -out cert 2>/dev/null");
        const std::string at = folder_.path;
        server_.emplace(Recipe{"mosquitto -v -c {folder}/conf",
                               {{"conf",
                                 "user {user}\nallow_anonymous true\nlistener {port} 127.0.0.1\n"
                                 "listener {port2} 127.0.0.1\ncertfile " +
                                     at + "/cert\nkeyfile " + at + "/key\n"}}});
        listener_.emplace(
            std::vector<std::string>{"mosquitto_sub", "-h", "127.0.0.1", "-p",
                                     std::to_string(server_->port()), "-t", "positions"},
            Program::Files{.log = folder_.path / "received"});
    }
    std::string port() const { return std::to_string(server_->port(2)); }
    std::string authority() const { return read_file(folder_.path / "cert"); }
    std::string received() const { return read_file(folder_.path / "received"); }
    std::string log() const { return server_->log(); }

  private:
    const Folder folder_;
    std::optional<Server> server_;
    std::optional<Program> listener_;
};

// Reads all diagnostic messages, and opens the port again when the module has restarted.
class DiagnosticTool {
  public:
    explicit DiagnosticTool(const fs::path& port)
        : thread_([this, port] {
              while (!has_ended_) read_port(port);
          }) {}
    ~DiagnosticTool() {
        has_ended_ = true;
        thread_.join();
    }
    std::size_t bytes() const { return bytes_; }

  private:
    void read_port(const fs::path& port) {
        const int file = ::open(port.c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC);
        if (file < 0) return std::this_thread::sleep_for(std::chrono::milliseconds(100));
        testing_image::Line line(file);
        line.send(testing_image::diag_frame(std::string("\x7D\x05\0\0\xFF\xFF\xFF\xFF", 8)));
        char part[4096];
        for (pollfd input{file, POLLIN, 0}; !has_ended_;) {
            if (::poll(&input, 1, 100) != 1) continue;
            const ssize_t count = ::read(file, part, sizeof part);
            if (count <= 0) return;
            bytes_ += static_cast<std::size_t>(count);
        }
    }

    std::atomic<bool> has_ended_ = false;
    std::atomic<std::size_t> bytes_ = 0;
    std::thread thread_;
};

class Together : public testing::Test {
  protected:
    Together() {
        install_reporter();
        testing_image::install_agent(folder, agent_server.secure_port(), 20);  // an update in 10 s
        testing_image::install_client(
            folder, client_server.secure_port(), 200, "0123456789abcdef",
            "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=5;REG_UPDATE_ON_RECONNECT=1;");
        put("nv/item_files/hsusb/device_composition", "\x83");  // the module serves the cable
        put("datatx/mobap_config",
            "Tech=Lte\nProfile=1\nGateway_IP=192.168.225.1\nSubnet=255.255.255.0\n"
            "DHCP_Start=192.168.225.20\nDHCP_End=192.168.225.60\nDHCP_Lease=43200\n"
            "Autoconnect=1\n");
        web.put("www/a", std::string(200'000, 'a'));
        start();
        if (has_host) host = std::async(std::launch::async, [this] { return download_forever(); });
    }
    ~Together() override {
        write_file(folder.path / "ended", "");
        const std::string printed = has_host ? host.get() : "";
        if (HasFailure()) {
            std::fprintf(stderr, "host: %s\nbroker: %s\nagent's server: %s\nclient's server: %s\n",
                         printed.c_str(), broker.log().c_str(), agent_server.errors().c_str(),
                         client_server.errors().c_str());
        }
    }

    void put(const char* path, const std::string& content) {
        testing_image::put(folder, path, content);
    }
    void install_reporter() {
        testing_image::install(folder, {REPORTER_IMAGE, UPDATER_IMAGE});
        put("mod/broker.port", broker.port());
        put("mod/broker.pem", broker.authority());
    }
    void start() {
        module.emplace(folder, testing_image::Start{"follow " + (folder.path / "steps").string(),
                                                    {"--usb", folder.path / "usb"}});
    }

    // Tells the modem what happens to it.
    void happens(const std::string& step) {
        const fs::path pipe = folder.path / "steps";
        ASSERT_TRUE(eventually([&] { return fs::is_fifo(pipe); }, kPatience));
        write_file(pipe, step + '\n');
        EXPECT_TRUE(module->logs("modem: " + step));
    }

    // At the pace of a slow network. Each download adds a byte to the file.
    std::string download_forever() const {
        return testing_image::on_linux_host(
            folder,
            "until [ -e ended ]; do\n"
            "kill -0 $cable || { plug; echo $cable >cable; }\n"
            "curl -s --noproxy '*' --connect-timeout 5 --speed-time 5 --limit-rate 100k -o got "
            "http://10.0.2.2:" +
                std::to_string(web.port()) + "/a && printf x >>downloads || sleep 0.1\ndone");
    }

    void SetUp() override {
        observe();
        expect_all();
    }

    // ---- Each of them does something that it has not done before.

    void expect_report() {
        const std::string latitude = std::to_string(++place);
        const auto is_reported = [&] {
            return broker.received().find("45" + latitude + " 9000\n") != std::string::npos;
        };
        // Again if need be: under an emulator, a signal can zero a number on its way to the modem.
        const auto is_told_and_reported = [&] {
            happens("fix 45." + latitude + " 9 120");
            return eventually(is_reported, std::chrono::seconds(30));
        };
        EXPECT_TRUE(eventually(is_told_and_reported, kPatience)) << broker.received();
    }

    // A value that its server writes, and which comes back to it as an observer.
    bool is_told(Peer& server, const char* path, const std::string& value) {
        if (server.ask(std::string("put ") + path + " 0 " + value) != "answer 2.04") return false;
        for (std::string line; !(line = server.next_line(std::string("notify ") + path)).empty();) {
            if (line.ends_with(" " + value)) return true;
        }
        return false;
    }
    void expect_notifications() {
        const auto next_zone = [&] {
            constexpr const char* kMinutes[] = {"00", "15", "30", "45"};
            const int hours = ++values / 4 % 10;
            return "+0" + std::to_string(hours) + ':' + kMinutes[values % 4];
        };
        EXPECT_TRUE(
            eventually([&] { return is_told(agent_server, kAgentPath, next_zone()); }, kPatience));
        EXPECT_TRUE(eventually(
            [&] { return is_told(client_server, kClientPath, std::to_string(++values)); },
            kPatience));
    }
    void expect_downloads() {
        if (!has_host) return;
        const auto count = [&] { return read_file(folder.path / "downloads").size(); };
        const std::size_t before = count();  // one of them may have begun earlier
        EXPECT_TRUE(eventually([&] { return count() >= before + 2; }, kPatience));
    }
    void expect_commands() {
        testing_image::Line usb(folder.path / "usb/MDM");
        for (testing_image::Line* line : {&usb, &module->line()}) {
            EXPECT_NE(ask(*line, "AT+CSQ", "+CSQ: 24,99\r\n"), "");
        }
    }
    void expect_messages() {
        const std::size_t before = tool.bytes();
        EXPECT_TRUE(eventually([&] { return tool.bytes() > before; }, kPatience));
    }
    void expect_all() {
        expect_commands();
        expect_report();
        expect_notifications();
        expect_downloads();
        expect_messages();
    }
    void observe() {
        const auto observes = [](Peer& server, const std::string& what) {
            return eventually(
                [&] { return server.ask("observe " + what).starts_with("answer 2.05"); },
                kPatience);
        };
        EXPECT_TRUE(observes(agent_server, std::string(kAgentPath) + " 0"));
        EXPECT_TRUE(observes(client_server, kClientPath));
    }
    bool has_a_call() {
        return ask(module->line(), "AT+CGACT?", "+CGACT: ").find(",1\r") != std::string::npos;
    }

    // All that has come when the text and the OK are there, in whatever order; else nothing.
    // Customers' modules may say something at any time.
    static std::string ask(testing_image::Line& line, const std::string& command,
                           const std::string& text) {
        std::string heard, typed = command + '\r';
        const auto is_whole = [&](const std::string& more) {
            const std::string all = heard + more;
            return all.find(text) != all.npos && all.find("\nOK\r\n") != all.npos;
        };
        const auto has_come = [&] {
            heard += line.talk_until(std::exchange(typed, ""), is_whole);
            return is_whole("");
        };
        return eventually(has_come, kPatience) ? heard : "";
    }

    const Folder folder;
    const Broker broker;
    const Server web{nginx()};
    const bool has_host = testing_image::can_have_linux_host();
    std::future<std::string> host;
    int values = 0;
    Peer agent_server{{"--psk", "secret"}};
    Peer client_server{{"--psk", "0123456789abcdef"}};
    std::optional<testing_image::Module> module;
    int place = 100;
    const DiagnosticTool tool{folder.path / "usb/DIAG"};
};

TEST_F(Together, TheNetworkGoesAndReturns) {
    happens("net none");
    EXPECT_TRUE(eventually([&] { return !has_a_call(); }));
    happens("net home");
    expect_all();
}

TEST_F(Together, TheModemsServicesGoAndReturn) {
    const char* const kServices[] = {"at",   "dfs", "dms",  "dpm", "dsd", "loc", "m2m", "nas",
                                     "nipd", "pdc", "time", "tmd", "uim", "wda", "wds", "wms"};
    for (const std::string service : kServices) happens("down " + service);
    EXPECT_NE(ask(module->line(), "AT", ""), "");
    for (const std::string service : kServices) happens("up " + service);
    expect_all();
}

TEST_F(Together, TheCableIsPulledAndTheCustomersModulesRestart) {
    if (has_host) shell("kill " + read_file(folder.path / "cable"));
    expect_all();
    for (const char* command : {"AT#M2MRUN=3", "AT#M2MRUN=4"}) {
        EXPECT_NE(ask(module->line(), command, ""), "");
    }
    expect_all();
}

TEST_F(Together, AnUpdateIsInstalledThoughTheModuleIsKilled) {
    const std::string apps(1'000'000, 'a');
    web.put("www/u.bin", fota::Package{.images = {fota::raw_image(1, apps)}}.bytes());
    const std::string fetch =
        "AT#UPDHTTP=\"10.0.2.2\"," + std::to_string(web.port()) + ",\"/u.bin\",0";
    ASSERT_NE(ask(module->line(), "AT#UPDCALL=1", "#UPDCALL: 0"), "");
    ASSERT_NE(ask(module->line(), fetch, "#UPDATE: 0,0"), "");
    ASSERT_NE(ask(module->line(), "AT#UPDCHECK", "#UPDCHECK: 1"), "");
    module->line().send("AT#UPDSTART\r");
    // Read in small pieces: under an emulator many large blocks end the sanitiser.
    const auto installed = [&] {
        std::ifstream partition(folder.path / "flash/nand/apps", std::ios::binary);
        std::size_t bytes = 0;
        while (partition.get() == 'a') ++bytes;
        return bytes;
    };
    EXPECT_TRUE(eventually([&] { return installed() >= 1000; }, kPatience));
    // A killed module leaves this link, and another one's terminal soon has the number that it
    // names: the tool would read there.
    fs::remove(folder.path / "usb/DIAG");
    module->program().end(SIGKILL);
    start();
    EXPECT_TRUE(eventually([&] { return installed() == apps.size(); }, kPatience));
    observe();
    expect_all();
}

}  // namespace
