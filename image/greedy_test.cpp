// A customer module takes everything that it gets, from the start of the system on. The LwM2M
// clients, the other modules and an update find what they need, and when it stops all is back.
#include "image/testing/in_use.h"
#include "image/testing/living.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/sdk/testing/lines.h"

namespace {

using namespace testing_image;
using testing_kernel::sleep_ms;

// Answers every request with an update package.
struct Packages {
    static inline const std::string package =
        fota::Package{.images = {fota::raw_image(1, std::string(50'000, 'a'))}}.bytes();

    std::string answer(std::string_view received) {
        request += received;
        if (!request.ends_with("\r\n\r\n")) return "";
        request.clear();
        return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(package.size()) + "\r\n\r\n" +
               package;
    }
    std::string request;
};

template <typename Condition>
bool comes(Condition condition) {
    for (int second = 0; second < 300 && !condition(); ++second) sleep_ms(1000);
    return condition();
}

// How much of each kind a taker has got, once it gets nothing more.
std::map<std::string, int> await_taker() {
    const auto lines = [] { return std::exchange(testing_module::lines, {}); };
    EXPECT_TRUE(comes([] {
        return !testing_module::lines.empty() && testing_module::lines.back() == "took everything";
    }));
    std::map<std::string, int> taken;
    for (const std::string& line : lines()) taken[line.substr(line.find(' ') + 1)] = atoi(&line[0]);
    return taken;
}

void live(Living& image, std::function<void(testing_uart::Host& host)> body) {
    image.live([&image, body = std::move(body)] {
        sleep_ms(100);
        testing_module::keep_lines();
        body(*image.uart);
    });
}

TEST(GreedyModule, KeepsNobodyFromWorking) {
    constexpr int kReportIntervalS = 30;
    Living image(kReportIntervalS, {TAKER_IMAGE, UPDATER_IMAGE});
    const scripted::Listener<Packages> web;
    live(image, [&](testing_uart::Host& host) {
        await_taker();
        EXPECT_TRUE(comes([&] { return image.agent_server.notifications > 0; }));
        EXPECT_TRUE(comes([&] { return image.client_server.notifications > 0; }));
        EXPECT_TRUE(comes(
            [reports = scripted::Broker::reports] { return scripted::Broker::reports > reports; }));
        ask(host, "AT#UPDCALL=1", "#UPDCALL: 0");
        ask(host, "AT#UPDHTTP=\"10.0.2.2\"," + std::to_string(web.port()) + ",\"/u.bin\",0",
            "#UPDATE: 0,0");
        ask(host, "AT#UPDCHECK", "#UPDCHECK: 1");
    });
}

// The rest has one holder each, or so few places that one module may have them all.
constexpr const char* kShared[] = {
    "AT names",        "forwarded AT names",
    "regions",         "streams",
    "files",           "folders",
    "timers",          "platform's files",
    "iterators",       "platform's timers",
    "contexts",        "context handles",
    "network handles", "raw packets",
    "waits",           "TLS connections",
    "CoAP sessions",   "TLS configurations",
    "updates",         "agent's handles",
    "messages",        "device information",
    "trackings",       "power saving",
    "secure objects",  "voltages",
    "temperatures",    "sockets",
    "digests",         "ciphers",
    "signatures",      "secure buffers",
    "data calls",
};

TEST(GreedyModule, LeavesSomethingToTheNextOneAndEverythingAtItsEnd) {
    Living image(0);
    put(image.folder, "mod/taker.bin", testing_host::read_file(TAKER_IMAGE));
    put(image.folder, "mod/second.bin", testing_host::read_file(TAKER_IMAGE));
    put(image.folder, "mod/appcfg.ini",
        "[m2m]\nrun=1\n[exe]\nname=taker.bin\nrun=1\n[exe]\nname=second.bin\nrun=0\n");
    live(image, [](testing_uart::Host& host) {
        const auto by_first = await_taker();
        ask(host, "AT#M2MRUN=4,\"second.bin\"");
        const auto by_second = await_taker();
        for (const char* kind : kShared) {
            EXPECT_GT(by_first.at(kind), 0) << kind;
            EXPECT_GT(by_second.at(kind), 0) << kind;
        }
        const auto left = [&] {
            ask(host, "AT#M2MRUN=3");
            sleep_ms(60'000);
            return least_in_use();
        };
        const Counts before = left();
        ask(host, "AT#M2MRUN=4,\"taker.bin\"");
        await_taker();
        // The location service keeps some blocks and timers for its next use.
        const std::map<std::string, int> slack{{"heap, bytes", 8192}, {"heap, blocks", 8},
                                               {kModuleHeap, 64},     {kModulePieces, 8},
                                               {"timers", 2},         {kHostsHeap, 1 << 20}};
        for (const auto& [name, count] : left()) {
            EXPECT_LE(count, before.at(name) + (slack.contains(name) ? slack.at(name) : 0)) << name;
        }
    });
}

}  // namespace
