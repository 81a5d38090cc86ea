// A Linux host's download through cable, NAT and modem, beside the same by the module itself.
#include <benchmark/benchmark.h>

#include "image/testing/linux_host.h"
#include "platform/testing/server.h"

namespace {

using testing_host::Server;

// Shifting 50 left by 20 bits gives 52,428,800 bytes, which is 50 MiB.
constexpr std::size_t kFileSize = 50 << 20;

void tethered_download(benchmark::State& state) {
    if (!testing_image::can_have_linux_host()) return state.SkipWithError("no network namespace");
    const testing_image::Folder folder;
    // Gives web.test the address 10.0.2.2. The module asks for the server by this name, while curl
    // on the host uses the address itself.
    const Server names(testing_host::dnsmasq("--host-record=web.test,10.0.2.2"));
    const Server web(testing_host::nginx());
    web.put("www/a", std::string(kFileSize, 'x'));
    testing_image::put(folder, "nv/item_files/hsusb/device_composition", "\x83");
    testing_image::put(folder, "datatx/mobap_config",
                       "Gateway_IP=192.168.225.1\nSubnet=255.255.255.0\nDHCP_Start=192.168.225.20\n"
                       "DHCP_End=192.168.225.60\nDHCP_Lease=43200\nAutoconnect=1\n");
    testing_image::install(folder, {ONLINE_IMAGE});
    testing_image::Module module(
        folder, {"set dns " + std::to_string(names.port()), {"--usb", folder.path / "usb"}});
    if (!module.knows("AT#NETCALL=\"internet\",4")) return state.SkipWithError("no call");

    const std::string port = std::to_string(web.port());
    for (auto _ : state) {
        const auto begin = testing_image::Clock::now();
        // The module fetches first and the host afterwards, so the two downloads do not compete
        // for the modem.
        if (!module.ask("AT#NETGET=\"web.test\"," + port + ",\"/a\"").ends_with("OK\r\n")) {
            return state.SkipWithError("the module got nothing");
        }
        const std::chrono::duration<double> own = testing_image::Clock::now() - begin;
        // With -w30, ping goes on until one reply has come or 30 seconds are over, which keeps the
        // setting up of the link out of curl's time. Both commands throw away their normal output,
        // so the text that stod reads is curl's time_total in seconds.
        const double hosts = std::stod(testing_image::on_linux_host(
            folder,
            "plug; ping -qc1 -w30 10.0.2.2 >/dev/null\n"
            "curl -s --noproxy '*' -o /dev/null -w '%{time_total}' http://10.0.2.2:" +
                port + "/a"));
        // Manual timing makes the host's download the result of the benchmark; the module's own
        // time appears as a counter.
        state.SetIterationTime(hosts);
        state.counters["module_s"] = own.count();
        state.counters["host_s"] = hosts;
    }
}

BENCHMARK(tethered_download)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
