// For tests of everything that uses the IP stack: the stack on the modem's links, a tap in the
// place of a link's network, and two queues in the place of the USB cable.
//
//     net::hooks.udp_input = ...;  // before the start
//     testing_net::run([] {
//         testing_net::Tap network;  // link 0 in virtual time, with its addresses applied
//         network.send(testing_net::ip4_packet(kGateway, kModule, net::kIcmp, ...));
//         EXPECT_EQ(network.take().size(), 1u);
//     });
//
// With NET_CAPTURE=FILE in the environment, what the module sends to a tap or into the cable is
// appended to that file, for a packet analyser.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "core/kernel/testing.h"
#include "core/mproc/bam_dmux/bam_dmux.h"
#include "core/services/timer/testing.h"
#include "dataservices/netmgr/rmnet/rmnet.h"
#include "dataservices/netservice/iface/iface.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/start/start.h"
#include "dataservices/netservice/start/testing_packets.h"
#include "platform/flash/testing.h"
#include "platform/hw/clock.h"
#include "platform/modem/data/links.h"

namespace testing_net {

// ---- Addresses

constexpr ip_addr address_on(unsigned link, std::uint8_t host) {
    return net::ipv4(10, 0, static_cast<std::uint8_t>(2 + link), host);
}
constexpr ip6_addr address6_on(unsigned link, std::uint16_t host) {
    return net::ipv6({0x2001, 0xDB8, 0, static_cast<std::uint16_t>(2 + link), 0, 0, 0, host});
}
inline constexpr ip_addr kModule = address_on(0, 15);
inline constexpr ip_addr kGateway = address_on(0, 2);
inline constexpr ip6_addr kModule6 = address6_on(0, 0x15);
inline constexpr ip6_addr kGateway6 = address6_on(0, 2);

// On the cable.
inline constexpr net::MacAddress kHostMac = {0x00, 0x11, 0x22, 0x33, 0x44, 0x56};
inline constexpr net::MacAddress kModuleMac = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55};
inline constexpr ip_addr kModuleOnCable = net::ipv4(192, 168, 225, 1);
inline constexpr ip_addr kHost = net::ipv4(192, 168, 225, 20);
inline constexpr ip6_addr kModuleOnCable6 =
    net::ipv6({0xFE80, 0, 0, 0, 0x211, 0x22FF, 0xFE33, 0x4455});
inline constexpr ip6_addr kHost6 = net::ipv6({0xFE80, 0, 0, 0, 0x211, 0x22FF, 0xFE33, 0x4456});

// ---- The two ends

// Lets everything run that can run now.
inline void settle() { testing_kernel::sleep_ms(10); }

inline void capture(const Bytes& frame) {
    const char* path = std::getenv("NET_CAPTURE");
    if (path == nullptr) return;
    std::uint8_t headers[40];
    ByteWriter out(headers);
    if (!std::filesystem::exists(path)) {
        for (const std::uint32_t word : {0xA1B2C3D4u, 0x0004'0002u, 0u, 0u, 65535u, 1u})
            out.le32(word);
    }
    const std::uint64_t microseconds = hw::clock_now() * 10 / 192;
    out.le32(static_cast<std::uint32_t>(microseconds / 1'000'000));
    out.le32(static_cast<std::uint32_t>(microseconds % 1'000'000));
    out.le32(frame.size());
    out.le32(frame.size());
    const Bytes record = join(Bytes(headers, headers + out.size()), frame);
    std::ofstream(path, std::ios::binary | std::ios::app)
        .write(reinterpret_cast<const char*>(record.data()), record.size());
}

// Puts a link's addresses on its interface, as a data call does.
inline void configure_link(unsigned link = 0, std::uint32_t mtu = 1500) {
    const std::string name = "rmnet_data" + std::to_string(link);
    const net_if_ipv4_config config{address_on(link, 15), net::ipv4(255, 255, 255, 0),
                                    address_on(link, 2), mtu};
    EXPECT_EQ(net_if_apply_ipv4(name.c_str(), config), 0);
    EXPECT_EQ(net_if_apply_ipv6(name.c_str(), address6_on(link, 0x15), mtu), 0);
}

// The link's real network, whose gateway is this computer's loopback. For the real clock.
inline void open_link(unsigned link = 0) {
    modem::link_open(link, kWdsIpv4);
    modem::link_open(link, kWdsIpv6);
    configure_link(link);
}

class Tap : public modem::LinkTap {
  public:
    explicit Tap(unsigned link = 0, std::uint32_t mtu = 1500) : LinkTap(link) {
        configure_link(link, mtu);
    }

    // What the module has sent since the last call.
    std::vector<Bytes> take() {
        settle();
        return std::exchange(packets_, {});
    }

    // When it is set, it gets the packets instead. It runs as an interrupt: it may only `send`.
    std::function<void(const Bytes& packet)> on_packet;

  private:
    void received(std::span<const std::uint8_t> bytes) override {
        const Bytes packet(bytes.begin(), bytes.end());
        capture(frame({}, {}, packet.at(0) >> 4 == 6 ? net::kTypeIpv6 : net::kTypeIpv4, packet));
        on_packet ? on_packet(packet) : packets_.push_back(packet);
    }

    std::vector<Bytes> packets_;
};

// The host's end. It is plugged in at the start, unless `net::hooks.ecm_register` is set.
class Cable {
  public:
    static void plug_in() {
        net::hooks.ecm_register = [](net::EcmReceive receive, net::EcmReceiveDone* receive_done,
                                     net::EcmTransmit* transmit,
                                     net::EcmTransmitDone transmit_done) {
            to_module_ = receive;
            transmit_done_ = transmit_done;
            *receive_done = [](void*) { ++returned_; };
            *transmit = [](void* data, void* packet, std::uint32_t length) {
                const auto* bytes = static_cast<const std::uint8_t*>(data);
                capture(frames_.emplace_back(bytes, bytes + length));
                transmit_done_(packet);
            };
            return 1;
        };
    }

    // Gives both ends their hardware addresses, unless the test does so later.
    explicit Cable(bool has_addresses = true) {
        EXPECT_EQ(has_addresses ? rmnet_ecm_set_mac(kHostMac) : 0, 0);
    }

    void send_frame(Bytes bytes) {
        const unsigned before = returned_;
        to_module_(bytes.data(), bytes.size());
        EXPECT_EQ(returned_, before + 1) << "the frame was not handed back";
    }
    void send(std::uint16_t type, const Bytes& packet, const net::MacAddress& to = kModuleMac) {
        send_frame(frame(to, kHostMac, type, packet));
    }
    // The frames that the module has sent since the last call.
    std::vector<Bytes> take() {
        settle();
        return std::exchange(frames_, {});
    }

  private:
    static inline net::EcmReceive to_module_;
    static inline net::EcmTransmitDone transmit_done_;
    static inline std::vector<Bytes> frames_;
    static inline unsigned returned_;
};

// ---- Starting

// Inside `testing_kernel::run`, for a test that has a flash folder and the timer service already.
inline void start_stack() {
    if (net::hooks.ecm_register == nullptr) Cable::plug_in();
    modem::link_traffic(0, kWdsIpv4);  // the modem's end of the channel comes to life
    bam_dmux_init();
    EXPECT_EQ(data_nichestackinit(), 0);
    testing_kernel::sleep_ms(20);
}

inline void run(const std::function<void()>& body, hw::ClockMode clock = hw::ClockMode::kVirtual) {
    const testing_flash::Folder folder;
    hw::clock_mode(clock);
    testing_kernel::run([&] {
        testing_timer::start();
        start_stack();
        body();
    });
}

inline testing::AssertionResult pools_are_full() {
    for (unsigned i = 0; i < kPacketClasses; ++i) {
        const pk_pool_state pool = pk_pool(i);
        if (pool.free == pool.count) continue;
        return testing::AssertionFailure()
               << pool.name << " has " << pool.free << " of " << pool.count;
    }
    return testing::AssertionSuccess();
}

}  // namespace testing_net
