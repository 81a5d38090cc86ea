// A host on the USB cable of the running image, with real servers behind the modem.
#include <gtest/gtest.h>

#include <future>

#include "dataservices/mobileap/dhcp/testing.h"
#include "dataservices/netservice/start/testing_transport.h"
#include "image/testing/linux_host.h"
#include "platform/testing/server.h"
#include "platform/usb/testing.h"

namespace {

using namespace testing_net;
using testing_host::eventually;
using testing_host::Server;
using testing_image::on_linux_host;

// The seven lines that both configurations in these tests begin with. They are written to the
// module's file and also compared with it, so their order and the last line break count.
const std::string kSeven =
    "Tech=Lte\nProfile=1\nGateway_IP=192.168.225.1\nSubnet=255.255.255.0\n"
    "DHCP_Start=192.168.225.20\nDHCP_End=192.168.225.60\nDHCP_Lease=43200\n";

// Every other one has an IPv6 address, too.
std::string all_names() {
    // Odd numbers go to aliases[1] and so to both.test, even ones to aliases[0] and web.test:
    // host_1 has both kinds of address, host_2 just 10.0.2.2. The list ends in a comma, after
    // which the target's name is appended.
    std::string aliases[] = {"--cname=", "--cname="};
    for (int i = 1; i <= 20; ++i) aliases[i % 2] += "host_" + std::to_string(i) + ".test,";
    return "--host-record=web.test,10.0.2.2 --host-record=both.test,10.0.2.2,2001:db8:0:2::2 " +
           aliases[0] + "web.test " + aliases[1] + "both.test";
}

// Keeps the module's folder and a dnsmasq for the names. The module is declared last, so it is
// stopped before the name server and the folder go away.
class Tethering : public testing::Test {
  protected:
    // Stops the earlier module before it touches the folder that the next one will use. The
    // composition must be stored before the start. It returns once `usb/device` exists, so that a
    // host has something to plug into.
    void start(const char* composition, const std::string& script = "") {
        module.reset();
        testing_image::put(folder, "nv/item_files/hsusb/device_composition", composition);
        module.emplace(
            folder, testing_image::Start{"set dns " + std::to_string(names.port()) + '\n' + script,
                                         {"--usb", folder.path / "usb"}});
        ASSERT_TRUE(
            eventually([&] { return std::filesystem::exists(folder.path / "usb/device"); }));
    }
    void start_with_autoconnect(const std::string& script = "") {
        testing_image::put(folder, "datatx/mobap_config", kSeven + "Autoconnect=1\n");
        start("\x83", script);
    }
    // The answer has a line for each context, ending in its state: `+CGACT: 1,1` counts as a call,
    // `+CGACT: 1,0` does not.
    bool has_a_call() { return module->ask("AT+CGACT?").find(",1\r") != std::string::npos; }

    const testing_image::Folder folder;
    const Server names{testing_host::dnsmasq(all_names())};
    std::optional<testing_image::Module> module;
};

// Sends its frame again and again until one comes back that has `mark` at that offset.
Bytes exchange(const testing_usb::Plug& plug, std::uint16_t type, const Bytes& packet,
               std::size_t offset, const Bytes& mark) {
    // Stays empty if the wait runs out, which also fails the test.
    Bytes found;
    EXPECT_TRUE(eventually([&] {
        plug.send(frame(net::kLinkBroadcast, kHostMac, type, packet));
        while (const auto back = plug.next(500)) {
            // The comma expression keeps the frame and then ends the wait with true. Frames
            // without the mark are passed over; when no more come, the lambda returns false and
            // the frame is sent again.
            if (part(*back, offset, mark.size()) == mark) return found = *back, true;
        }
        return false;
    }));
    return found;
}

TEST_F(Tethering, ServesAHostThatWritesItsOwnFrames) {
    start_with_autoconnect();
    for (int round = 0; round < 2; ++round) {
        {
            // Lives in the inner block, so that the cable is pulled before the check that the call
            // has ended. The second round then shows that the module can serve a host again.
            const testing_usb::Plug plug(folder.path / "usb");
            // The UDP ports begin at 34, after 14 bytes of Ethernet and 20 of IPv4. A reply has
            // them swapped: what went from 68 to 67 is answered with the mark 0, 67, 0, 68.
            const auto datagram = [&](At from, At to, const Bytes& payload) {
                return exchange(plug, net::kTypeIpv4, udp4(from, to, payload), 34,
                                join(be16(to.port), be16(from.port)));
            };
            // The DHCP message begins at 42, after another 8 bytes of UDP header, and the offered
            // address stands 16 bytes into it.
            const Bytes offer = datagram({0, 68}, {net::kBroadcast, 67}, dhcp_message(1));
            EXPECT_EQ(part(offer, 42 + 16, 4), bytes_of(kHost));

            const Bytes client = {2, 0, 0, 0, 0, 1};
            // An ARP request for the module's address. In the reply the operation stands at 14 + 6
            // = 20, where 2 means a reply, and the sender's hardware address follows at 22.
            const Bytes who = join(be32(0x10800), Bytes{6, 4}, be16(1), client, bytes_of(kHost),
                                   Bytes(6), bytes_of(kModuleOnCable));
            EXPECT_EQ(part(exchange(plug, net::kTypeArp, who, 20, be16(2)), 22, 6),
                      (Bytes{0x02, 0xB7, 0xE4, 0xB3, 0xC4, 0xCF}));

            // A DNS query with recursion desired and one question: the name web.test, its labels
            // preceded by their lengths, then type A and class IN.
            const Bytes question =
                join(be32(0x100), be16(1), Bytes(6), text("\3web\4test"), Bytes{0}, be32(0x10001));
            // The question goes once to the module's own name service and once through the module
            // to dnsmasq. The address is the last field of an A record, hence the last four bytes
            // of the answer.
            for (const At server : {At{kModuleOnCable, 53}, At{kGateway, names.port()}}) {
                const Bytes answer = datagram({kHost, 4000}, server, question);
                EXPECT_EQ(part(answer, answer.size() - 4), bytes_of(kGateway));
            }
            EXPECT_TRUE(has_a_call());
        }
        EXPECT_TRUE(eventually([&] { return !has_a_call(); }));
    }
}

class TetheringLinux : public Tethering {
  protected:
    // Skips where a namespace cannot be had. Otherwise it gives the web server and the file `sent`
    // the same 4 MiB, which fetch_from compares. The seed is fixed, so the bytes are the same in
    // each run.
    void SetUp() override {
        if (!testing_image::can_have_linux_host()) {
            GTEST_SKIP() << "this machine grants no network namespace with a TAP device";
        }
        std::string data(4 << 20, 0);
        std::uint32_t seed = 1;
        for (char& byte : data)
            byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
        web.put("www/a", data);
        testing_host::write_file(folder.path / "sent", data);
    }
    // Prints `whole` only if the download equals `sent`; a failure leaves that line out of the
    // output. The retries bridge the time until the call is up. An IPv6 address must come in
    // brackets, because the port is appended after a colon.
    std::string fetch_from(const std::string& address) const {
        return "curl -s --noproxy '*' --retry 20 --retry-delay 1 --retry-all-errors "
               "--connect-timeout 5 -o got http://" +
               address + ':' + std::to_string(web.port()) + "/a && cmp got sent && echo whole\n";
    }

    const Server web{testing_host::nginx()};
};

TEST_F(TetheringLinux, GetsAnAddressWithoutACall) {
    start("\x83");
    // The lease shows the first address of the range in kSeven, its mask, its gateway and its
    // 43200 seconds; the 0 is the exit status of a ping that was answered.
    EXPECT_EQ(
        on_linux_host(folder, "plug; cat lease; ping -qc1 -w30 192.168.225.1 >/dev/null; echo $?"),
        "192.168.225.20 255.255.255.0 192.168.225.1 192.168.225.1 43200\n0\n");
    // This test stores no configuration, so the file shows the defaults. Autoconnect is 0 among
    // them, and no call comes up.
    EXPECT_EQ(module->file("datatx/mobap_config"), kSeven + "Autoconnect=0\nRoaming=0\n");
    EXPECT_FALSE(has_a_call());
}

TEST_F(TetheringLinux, ResolvesAndDownloadsBesideTheModuleAndAgainAfterReplugging) {
    testing_image::install(folder, {ONLINE_IMAGE});
    start_with_autoconnect();
    ASSERT_TRUE(module->knows("AT#NETCALL=\"internet\",4"));
    // In a line of dig's answer the fifth field is the address, after name, lifetime, class and
    // type.
    const std::string dig =
        "dig +noall +answer +tries=20 +time=1 @192.168.225.1 web.test | "
        "awk '/^web/ {print $5}'\n";
    // The host works in another thread while this one keeps asking the module, so that both use
    // the network at the same time.
    auto printed = std::async(std::launch::async, [&] {
        const std::string round = "plug\n" + dig + fetch_from("10.0.2.2") + "pull\n";
        return on_linux_host(folder, round + round);
    });
    web.put("www/b", "hello");
    // The body runs before the first look at the host, so at least one download by the module is
    // checked. The 5 is the length of `hello`.
    do {
        const std::string own =
            module->ask("AT#NETGET=\"web.test\"," + std::to_string(web.port()) + ",\"/b\"");
        EXPECT_NE(own.find("#NETGET: 5,3610A686"), std::string::npos) << own;
    } while (printed.wait_for(std::chrono::seconds(1)) != std::future_status::ready);
    EXPECT_EQ(printed.get(), "10.0.2.2\nwhole\n10.0.2.2\nwhole\n");
}

TEST_F(TetheringLinux, OpensTwentyNamesAtOnceWhileAModuleLooksUpItsOwn) {
    testing_image::install(folder, {ONLINE_IMAGE});
    start_with_autoconnect();
    ASSERT_TRUE(module->knows("AT#NETCALL=\"internet\",4"));
    web.put("www/b", "hello");
    // A C library asks for both families, and again after five seconds.
    auto printed = std::async(std::launch::async, [&] {
        // Waits for web.test first, so that the time for setting up the call is not measured.
        // getent prints an address once per socket type, and counting the STREAM lines gives one
        // for each name: 20. `fast` means less than five seconds, so no lookup had to wait for the
        // second asking.
        return on_linux_host(folder, R"(plug
use_names 192.168.225.1
until getent ahosts web.test >/dev/null; do sleep 0.1; done
start=$(date +%s)
for i in $(seq 20); do
    getent ahosts host_$i.test >found$i &
    lookups="$lookups $!"
done
wait $lookups
cat found* | grep -c '^10.0.2.2 *STREAM'
[ $(($(date +%s) - start)) -ge 5 ] || echo fast
)" + fetch_from("web.test"));
    });
    do {
        const std::string own =
            module->ask("AT#NETGET=\"web.test\"," + std::to_string(web.port()) + ",\"/b\"");
        EXPECT_NE(own.find("#NETGET: 5,3610A686"), std::string::npos) << own;
    } while (printed.wait_for(std::chrono::seconds(1)) != std::future_status::ready);
    EXPECT_EQ(printed.get(), "20\nfast\nwhole\n");
}

TEST_F(TetheringLinux, ResolvesNamesWhileTheServersOfOneIpFamilyAreSilent) {
    const std::string port = std::to_string(testing_host::free_port());
    const auto serve_names_at = [&](const std::string& loopback) {
        // With exec the program's process is dnsmasq itself, not a shell around it. -z binds just
        // the given address, which leaves the other family at this port without a server.
        return std::vector<std::string>{"sh", "-c",
                                        "exec dnsmasq -d -C /dev/null -R -h -z -a " + loopback +
                                            " -p " + port + ' ' + all_names()};
    };
    std::optional<testing_host::Program> names_of_one(serve_names_at("127.0.0.1"));
    start_with_autoconnect("set dns " + port);
    auto printed = std::async(std::launch::async, [&] {
        // look_up 1 waits for host_1 and then times host_2 to host_6; look_up 11 does so with
        // host_11 to host_16. No name is asked for in both halves, so an answer remembered from
        // the first cannot help the second.
        return on_linux_host(folder, R"(plug
use_names 192.168.225.1
look_up() {
    until getent ahosts host_$1.test >/dev/null; do sleep 0.1; done
    start=$(date +%s)
    for i in 1 2 3 4 5; do getent ahosts host_$(($1 + i)).test; done | grep -c '^10.0.2.2 *STREAM'
    [ $(($(date +%s) - start)) -ge 10 ] || echo fast
}
look_up 1
touch first
until [ -e other ]; do sleep 0.1; done
look_up 11
)");
    });
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(folder.path / "first"); }));
    // The files `first` and `other` order the two sides: the host is done with the IPv4 server
    // before it goes, and does not go on until the IPv6 one has been started.
    names_of_one.reset();
    names_of_one.emplace(serve_names_at("::1"));
    testing_host::write_file(folder.path / "other", "");
    EXPECT_EQ(printed.get(), "5\nfast\n5\nfast\n");
}

// The mobile network's routers name none, and the host has no IPv4.
TEST_F(TetheringLinux, LearnsItsNameServerByDhcpv6) {
    start_with_autoconnect("call only ipv6");
    // Without IPv4 on usb0, dig has to reach the server over IPv6. In the reply sed looks for 0017
    // 0010, option 23 for name servers with a length of 16 bytes, takes the 32 hex digits behind
    // it and sets a colon after each four.
    EXPECT_EQ(on_linux_host(folder, R"(plug
ip -4 address flush dev usb0
ask() {
    printf '\013\1\2\3\0\1\0\012\0\3\0\1\2\0\0\0\0\1\0\6\0\2\0\027\0\010\0\2\0\0' |
        socat -t 2 - UDP6-DATAGRAM:[ff02::1:2%usb0]:547,bind=[::]:546 2>/dev/null |
        od -An -v -tx1 | tr -d ' \n' | sed -n 's/.*00170010\(.\{32\}\).*/\1/;s/..../&:/g;s/:$//p'
}
for i in $(seq 30); do
    server=$(ask)
    [ -z "$server" ] || break
    sleep 0.2  # nothing leaves before the host has made sure of its address
done
echo "$server"
dig +short +tries=20 +time=1 "@$server" both.test AAAA
)"),
              "2001:0db8:0000:0002:0000:0000:0000:0003\n2001:db8:0:2::2\n");
}

TEST_F(TetheringLinux, DownloadsOnANetworkThatHasOnlyIpv6AndAgainAfterAnOutage) {
    start_with_autoconnect();
    // Changes the context to IPv6 before the host is plugged in, which is what brings up the call.
    ASSERT_TRUE(module->ask("AT+CGDCONT=1,\"IPV6\",\"internet\"").ends_with("OK\r\n"));
    auto printed = std::async(std::launch::async, [&] {
        const std::string fetch = fetch_from("[2001:db8:0:2::2]");
        return on_linux_host(
            folder,
            "plug\n" + fetch + "touch first\nuntil [ -e back ]; do sleep 0.1; done\n" + fetch);
    });
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(folder.path / "first"); }));
    EXPECT_TRUE(module->ask("AT+CFUN=4").ends_with("OK\r\n"));
    // The old call must be gone before the radio is switched on again and `back` is written;
    // otherwise the second download could still run over it.
    EXPECT_TRUE(eventually([&] { return !has_a_call(); }));
    EXPECT_TRUE(module->ask("AT+CFUN=1").ends_with("OK\r\n"));
    testing_host::write_file(folder.path / "back", "");
    EXPECT_EQ(printed.get(), "whole\nwhole\n");
}

TEST_F(TetheringLinux, UsesTheModemsOwnNetworkInTheDefaultComposition) {
    start("\x80");
    // The first seven characters, `10.0.9.`, tell the network and leave out the host's own number.
    EXPECT_EQ(on_linux_host(folder, "plug; cut -c1-7 lease\n" + fetch_from("10.0.9.2")),
              "10.0.9.\nwhole\n");
}

}  // namespace
