/*
 * Drives the interface drivers from both ends, with frames on the modem's side and Ethernet frames
 * on the cable's, and checks what comes out, what the interfaces count and what the packet log
 * records. `Channel` keeps whole link frames with their headers, for tests of the framing; the
 * others mostly work with IP packets through `Tap` and `Cable`. Many tests end by checking that
 * the pools are full again, which catches a packet that some path of success or failure forgot to
 * free.
 */
#include "dataservices/netmgr/rmnet/rmnet.h"

#include <gtest/gtest.h>

#include <random>

#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/log/log.h"
#include "dataservices/netservice/ping/dxi_ping.h"
#include "dataservices/netservice/start/testing.h"
#include "platform/modem/mux/mux.h"

namespace {

using namespace testing_net;
using Frames = std::vector<Bytes>;

// In the place of the modem's links.
struct Channel : modem::MuxChannel {
    // Stands at the modem's end of channel 0, so `frames` collects what the module has sent, link
    // header included.
    Channel() : MuxChannel(0) { configure_link(); }
    void received(std::span<const std::uint8_t> bytes) override {
        frames.emplace_back(bytes.begin(), bytes.end());
    }
    Frames frames;
};

// The link header as the modem writes it: no padding, the mux id, and the length with its high
// byte first.
Bytes on_link(std::uint8_t mux_id, const Bytes& packet) {
    return join(Bytes{0, mux_id}, be16(packet.size()), packet);
}

// An echo request to the module. The packet is 28 bytes longer than `size`: 20 of IPv4 header and
// 8 of ICMP header.
Bytes echo(std::size_t size) {
    return ip4_packet(kGateway, kModule, net::kIcmp, icmp(8, 0, 1, pattern(size)));
}

TEST(Rmnet, APacketIsPaddedWithZeros) {
    run([] {
        Channel channel;
        channel.send(on_link(1, echo(72)));  // leaves other bytes in the buffer
        settle();
        dxi_Net_Ping(kGateway, 1);
        const Bytes request =
            ip4_packet(kModule, kGateway, net::kIcmp, icmp(8, 0, 0x10000, {0}), {.id = 2});
        // The reply to the first request has 20 + 8 + 72 = 100 bytes and needs no padding. The
        // ping with one byte of data has 29, so three zeros follow and the header says 0x20.
        ASSERT_EQ(channel.frames.size(), 2u);
        EXPECT_EQ(part(channel.frames[0], 0, 4), (Bytes{0x00, 0x01, 0x00, 100}));
        EXPECT_EQ(channel.frames[1], join(Bytes{0x03, 0x01, 0x00, 0x20}, request, Bytes(3)));
    });
}

TEST(Rmnet, BadFramesAreDroppedAndTheirBuffersReturned) {
    run([] {
        Channel channel;
        Cable cable;
        // More than the multiplexer has buffers for.
        for (int round = 0; round < 20; ++round) {
            // Mux ids 0 and 6 lie outside the valid range, the third frame has nothing behind its
            // header, and the fourth is larger than any packet buffer. `receive` drops these four
            // without counting them. The fifth is well formed and gets as far as interface 1, so
            // only it adds to that interface's discards, once in each round.
            for (const Bytes& bad : {on_link(0, echo(8)), on_link(6, echo(8)), on_link(1, {}),
                                     on_link(1, echo(2000)), on_link(2, echo(8))}) {
                channel.send(bad);
            }
        }
        // A bare Ethernet header without payload and a frame beyond the largest buffer: both fail
        // the `fits` test of `queue_frame`, so they count as errors and not as discards.
        cable.send_frame(Bytes(14));
        cable.send_frame(Bytes(3000));
        // The one sound request comes last. Its answer shows that the bad frames have not used up
        // the buffers.
        channel.send(on_link(1, echo(8)));
        settle();
        EXPECT_EQ(channel.frames.size(), 1u);
        EXPECT_EQ(net_if_get_by_index(1)->mib.ifInDiscards, 20u) << "that link has no call";
        EXPECT_EQ(net_if_get_by_index(5)->mib.ifInErrors, 2u);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Rmnet, APacketThatTheMultiplexerRefusesIsFreed) {
    run([] {
        Channel channel;
        std::vector<net_pkt*> packets;
        while (net_pkt* packet = net::make_packet(0, echo(8))) packets.push_back(packet);
        {
            // With interrupts locked the modem takes nothing, so the multiplexer fills up while
            // the loop still has packets to send. Only the last result is checked, since the first
            // ones are accepted.
            const kernel::InterruptLock modem_is_slow;
            int result = 0;
            for (net_pkt* packet : packets) {
                packet->iface = net_if_get_by_index(0);
                result = net::transmit(packet);
            }
            EXPECT_EQ(result, net::kNoBuffer) << "a sender may try again";
        }
        settle();
        // Covers both ways out of `rmnet_transmit`: refused packets are freed at once, accepted
        // ones when their transmission is reported.
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Rmnet, AHostThatSendsFasterThanTheNetworkTakesLeavesRoomForTheModule) {
    run([] {
        Tap network;
        Cable cable;
        modem::mux_uplink_rate(125'000);
        const Bytes upload = ip4_packet(kHost, kGateway, net::kUdp, pattern(1400));
        for (int i = 0; i < 100; ++i) cable.send(net::kTypeIpv4, upload);
        for (int i = 0; i < 10; ++i) EXPECT_TRUE(network.send(echo(1000)));
        testing_kernel::sleep_ms(1000);
        const Frames sent = network.take();
        // Ten of these frames are the echo replies, so more than 15 have to be the host's uploads.
        EXPECT_GT(sent.size(), 10u + 15u) << "the host's share";
        EXPECT_EQ(std::ranges::count(sent, net::kIcmp,
                                     [](const Bytes& one) { return header4(one).protocol; }),
                  10);

        const auto send_own = [](const Bytes& packet) {
            net_pkt* own = net::make_packet(0, packet);
            own->iface = net_if_get_by_index(0);
            EXPECT_EQ(net::transmit(own), 0);
        };
        // Now the module's own packets come first and take up the large buffers. Three of the
        // host's ten still pass, because `take_in` refuses a packet only when more than a few of
        // the host's are already under way.
        for (int i = 0; i < 22; ++i) send_own(upload);
        for (int i = 0; i < 10; ++i) cable.send(net::kTypeIpv4, upload);
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(network.take().size(), 22u + 3u) << "nor does the module shut the host out";

        const Bytes small = ip4_packet(kHost, kGateway, net::kUdp, pattern(20));
        modem::mux_uplink_rate(1000);
        // Small packets don't use up the large buffers, so here the number under way is the limit.
        // The total is 59 in both rounds: with none of the module's own, 49 are the host's; with
        // 40 of them, the host gets only the 9 places left. The ten echo replies come on top, as
        // the limit binds the host alone.
        for (const int own : {0, 40}) {
            for (int i = 0; i < own; ++i) send_own(small);
            for (int i = 0; i < 100; ++i) cable.send(net::kTypeIpv4, small);
            for (int i = 0; i < 10; ++i) EXPECT_TRUE(network.send(echo(20)));
            testing_kernel::sleep_ms(5000);
            EXPECT_EQ(network.take().size(), 1u + 48u + 10u) << "the first has left at once";
        }

        modem::mux_uplink_rate(0);
        std::vector<net::Packet> unread;
        while (pk_free_count() > 6) unread.emplace_back(pk_alloc(pk_largest_size()));
        // Few large buffers are free now, but none of the host's packets is under way, so this one
        // has to pass.
        cable.send(net::kTypeIpv4, upload);
        EXPECT_EQ(network.take().size(), 1u);
        // These buffers belong to the test and must go back before the pools are checked.
        unread.clear();
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Rmnet, TheCablesDevicesReachTheModuleWhileALaptopsCallFillsTheWayToTheNetwork) {
    run([] {
        Tap network;
        Cable cable;
        // An ARP answer that tells the module the host's hardware address beforehand, so that its
        // first echo reply needn't wait for a resolution.
        const Bytes answer = join(be32(0x10800), Bytes{6, 4}, be16(2), kHostMac, bytes_of(kHost),
                                  kModuleMac, bytes_of(kModuleOnCable));
        cable.send(net::kTypeArp, answer);
        modem::mux_uplink_rate(1000);
        // Each size meets another limit of `take_in`: 20 bytes the number of packets under way,
        // 1400 the free large buffers. The questions are for the module's own network on the
        // cable, so the limit on packets under way doesn't apply to them and they may use more of
        // the buffers.
        for (const std::size_t size : {20, 1400}) {
            const Bytes call = ip4_packet(kHost, kGateway, net::kUdp, pattern(size));
            const Bytes question =
                ip4_packet(kHost, kModuleOnCable, net::kIcmp, icmp(8, 0, 1, pattern(size)));
            std::size_t answers = 0;
            for (int i = 0; i < 100; ++i) {
                cable.send(net::kTypeIpv4, call);
                cable.send(net::kTypeIpv4, question);
                answers += cable.take().size();
            }
            EXPECT_EQ(answers, 100u) << size;
        }
    });
}

TEST(Rmnet, NobodyOnTheCableHearsTheModuleBeforeItHasAnAddressThere) {
    run([] {
        Cable cable(false);
        const auto answers = [&] {
            // Throws away what the module has sent on its own account, so that only the answer to
            // this request is counted.
            cable.take();
            cable.send(net::kTypeArp,
                       join(be32(0x10800), Bytes{6, 4}, be16(1), kHostMac, bytes_of(kHost),
                            Bytes(6), bytes_of(kModuleOnCable)),
                       net::kLinkBroadcast);
            return cable.take().size();
        };
        // The module does form an answer, but `ecm_transmit` drops it while the module's own
        // hardware address is still null.
        EXPECT_EQ(answers(), 0u);
        EXPECT_EQ(rmnet_ecm_set_mac(kHostMac), 0);
        EXPECT_EQ(answers(), 1u);
        EXPECT_TRUE(pools_are_full());
    });
}

TEST(Rmnet, ABurstFromTheModemIsAnsweredWhole) {
    run([] {
        Tap network;
        const Bytes request = echo(1400);
        {
            // Holds the stack back until all 200 requests have arrived, so they have to wait in
            // the queue together.
            const kernel::InterruptLock at_once;
            for (int i = 0; i < 200; ++i) ASSERT_TRUE(network.send(request));
        }
        EXPECT_EQ(network.take().size(), 200u);
        EXPECT_EQ(pk_failures(), 0u);
    });
}

TEST(Rmnet, TheLoopbackHearsItself) {
    // Static, because the hook is a lambda without captures and couldn't reach a local variable
    // otherwise.
    static int received;
    net::hooks.udp6_input = [](net_pkt* packet, const net::Ip6Header&, std::uint32_t) {
        EXPECT_STREQ(packet->iface->name, "lo");
        // 40 bytes of IPv6 header and 9 of payload. The driver pads the packet to 52 on its way,
        // so this also shows that the padding is gone before the hook sees it.
        EXPECT_EQ(packet->total_length, 49u);
        return net::drop(packet, ++received);
    };
    run([] {
        net_pkt* packet =
            net::make_packet(0, ip6_packet(net::kLoopback6, net::kLoopback6, 17, pattern(9)));
        packet->iface = net_if_find_by_name("lo");
        EXPECT_EQ(net::transmit(packet), 0);
        settle();
        EXPECT_EQ(received, 1);
        EXPECT_TRUE(pools_are_full());
    });
}

// What follows the header of each log record that was sent.
Frames logged() {
    EXPECT_EQ(diagbuf_drain(0), 0);
    const Bytes sent = std::exchange(testing_diagbuf::port.sent, {});
    Frames records;
    // Each record lies between one leading and one closing byte, with a 16-bit length after the
    // leading one. The failing `skip` at the end of the bytes ends the loop.
    for (ByteReader in(sent); in.skip(1);) {
        const auto payload = in.bytes(in.le16());
        in.skip(1);
        const Bytes packet(payload.begin(), payload.end());
        EXPECT_EQ(part(packet, 6, 2), (Bytes{0xEB, 0x11}));
        // Cuts off the four bytes before the log header and that header itself. The driver's own 8
        // bytes and the piece of the packet remain.
        records.push_back(part(packet, 4 + sizeof(log_header)));
    }
    return records;
}

TEST(Rmnet, PacketsAreLoggedInChunks) {
    run([] {
        Tap network(1);
        const Bytes packet = ip4_packet(kGateway, address_on(1, 15), net::kUdp, pattern(580));
        testing_diagbuf::start();
        diag_heaps_init();
        log_init();
        network.send(packet);  // not logged, but counted
        settle();
        const std::uint8_t all_on[] = {115, 4, 0, 0, 1, 0, 0, 0};
        diagpkt_free(log_mask_command(all_on, sizeof all_on));

        // Four bytes follow the packet, but its IP header claims 600, so the pieces are 256, 256
        // and 88 without the extra. The sequence is already 1 because of the packet sent before
        // the log was on.
        network.send(join(packet, Bytes(4)));
        settle();
        const Bytes link = {0x00, 0x01, 0x70, 0x01};
        EXPECT_EQ(logged(), (Frames{join(link, Bytes{1, 0, 0, 0x00}, part(packet, 0, 256)),
                                    join(link, Bytes{1, 0, 1, 0x00}, part(packet, 256, 256)),
                                    join(link, Bytes{1, 0, 2, 0x80}, part(packet, 512, 88))}));

        // Here the header claims 600 bytes and only 30 are there, so the log must stop at what
        // came.
        network.send(part(packet, 0, 30));  // its header claims more
        settle();
        EXPECT_EQ(logged(), Frames{join(link, Bytes{2, 0, 0, 0x80}, part(packet, 0, 30))});
    });
}

// ---- Damaged packets of every kind

Frames sound_packets() {
    // 8 bytes of header and 200 of data. The fragments below split these 208 in the middle: 104
    // bytes are 13 units of 8, hence the offset 13 in IPv4, and 104 in the IPv6 field, whose
    // offset starts above three lower bits.
    const Bytes message = icmp(8, 0, 1, pattern(200));
    // Built as a whole packet and then stripped of its 40-byte IPv6 header, because the ICMPv6
    // checksum also covers the addresses.
    const Bytes message6 = part(icmp6(kGateway6, kModule6, 128, 0, 1, pattern(200)), 40);
    // This and the next one go from the module to the gateway: they are what the ICMP errors below
    // quote as the packet that caused them.
    const Bytes udp = ip4_packet(kModule, kGateway, net::kUdp, pattern(8));
    const Bytes udp6 = ip6_packet(kModule6, kGateway6, net::kUdp, pattern(8));
    const Bytes prefix = join(Bytes{3, 4, 64, 0xC0}, be32(900), be32(90), be32(0), kGateway6.bytes);
    const auto v4 = [](ip_addr to, const Bytes& payload, std::uint16_t fragment = 0) {
        return ip4_packet(kGateway, to, net::kIcmp, payload, {fragment});
    };
    const auto v6 = [](std::uint8_t next, const Bytes& payload) {
        return ip6_packet(kGateway6, kModule6, next, payload);
    };
    return {
        v4(kModule, message),
        v4(kHost, message),
        v4(kModule, part(message, 0, 104), 0x2000),
        v4(kModule, part(message, 104), 13),
        v4(kModule, icmp(3, 3, 0, udp)),
        v4(kModule, icmp(5, 1, 0x0A000209, udp)),
        v6(58, message6),
        v6(41, v6(58, message6)),
        v6(0, join(Bytes{43, 0, 1, 4, 0, 0, 0, 0, 58, 0, 0, 0, 0, 0, 0, 0}, message6)),
        v6(44, join(Bytes{58, 0, 0, 1, 0, 0, 0, 9}, part(message6, 0, 104))),
        v6(44, join(Bytes{58, 0, 0, 104, 0, 0, 0, 9}, part(message6, 104))),
        icmp6(kGateway6, kModule6, 2, 0, 1400, udp6),
        icmp6(kHost6, net::kAllNodes, 134, 0, 1800, join(Bytes(8), Bytes{1, 1}, kHostMac, prefix)),
        icmp6(kHost6, kModuleOnCable6, 135, 0, 0,
              join(kModuleOnCable6.bytes, Bytes{1, 1}, kHostMac)),
        icmp6(kHost6, kModuleOnCable6, 136, 0, 0x6000'0000,
              join(kHost6.bytes, Bytes{2, 1}, kHostMac)),
        join(Bytes{0, 1, 8, 0, 6, 4, 0, 1}, kHostMac, bytes_of(kHost), Bytes(6),
             bytes_of(kModuleOnCable)),
    };
}

// With right checksums, so that the damage gets behind their checks.
Bytes resealed(Bytes packet) {
    if (packet.size() >= 24 && packet[0] == 0x45) {
        packet[10] = packet[11] = packet[22] = packet[23] = 0;
        return join(sealed(part(packet, 0, 20), 10), part(packet, 20));
    }
    // 48 bytes are the IPv6 header and the first 8 of ICMPv6, all of which the rebuilding reads.
    // Anything shorter or of another protocol stays as it is.
    if (packet.size() < 48 || header6(packet).next_header != net::kIcmp6) return packet;
    const net::Ip6Header header = header6(packet);
    // Damage to the addresses, the hop limit and the message is carried over, while the other
    // header fields are made anew to fit.
    return icmp6(header.source, header.destination, packet[40], packet[41],
                 ByteReader(part(packet, 44, 4)).be32(), part(packet, 48), header.hop_limit);
}

// NET_DAMAGED=COUNT in the environment asks for a longer run.
TEST(Rmnet, DamagedPacketsLeaveThePoolsFull) {
    run([] {
        Tap network;
        Cable cable;
        const Frames sound = sound_packets();
        const char* wanted = std::getenv("NET_DAMAGED");
        const int count = wanted != nullptr ? std::atoi(wanted) : 20000;
        // The fixed seed makes each run of the same length repeat the same packets, so a failure
        // can be reproduced.
        std::minstd_rand random(1);
        for (int i = 0; i < count; ++i) {
            Bytes packet = sound[random() % sound.size()];
            // Read before the damage, so the cable announces the type of the sound packet even if
            // its first byte changes. ARP starts with a zero byte and so falls to 0x0806.
            const unsigned version = packet[0] >> 4;
            // None, one or two bytes change, within the first 96, where the headers are. Half of
            // the new values are below 10, which are more often meaningful as types, codes and
            // lengths than random bytes.
            for (unsigned changes = random() % 3; changes-- > 0;) {
                const std::size_t at = random() % std::min<std::size_t>(packet.size(), 96);
                packet[at] =
                    static_cast<std::uint8_t>(random() % 2 == 0 ? random() % 10 : random());
            }
            // One packet in eight is cut to between one byte and its full length, never to
            // nothing.
            if (random() % 8 == 0) packet.resize(1 + random() % packet.size());
            if (random() % 4 != 0) packet = resealed(packet);
            if (random() % 2 == 0) {
                network.send(packet);
            } else {
                cable.send(version == 4 ? 0x0800 : version == 6 ? 0x86DD : 0x0806, packet);
            }
            // Empties both ends now and then, so that the answers don't pile up over a long run.
            if (i % 50 != 0) continue;
            network.take();
            cable.take();
        }
        testing_kernel::sleep_ms(200'000);  // three solicitations with the longest pauses
        EXPECT_TRUE(pools_are_full());
    });
}

}  // namespace
