// For tests of what moves over the links: the module's end, and packets as its IP stack makes them.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/bytes/bytes.h"
#include "platform/hw/clock.h"
#include "platform/modem/data/ip.h"
#include "platform/modem/data/subnet.h"
#include "platform/modem/mux/packet.h"
#include "platform/modem/mux/pipes.h"

namespace testing_data {

using Bytes = std::vector<std::uint8_t>;

// Waits, in the clock's own time. A computer may be slow: the limit is generous.
inline bool until(const std::function<bool()>& happened) {
    // The condition is looked at before the limit, so it is tried at least once, then about every
    // millisecond for up to 20 seconds.
    const std::uint64_t end = hw::clock_now() + 20 * hw::kCountsPerSecond;
    while (!happened()) {
        if (hw::clock_now() >= end) return false;
        hw::busy_wait(hw::kCountsPerSecond / 1000);
    }
    return true;
}

// The firmware's end of a channel of the data multiplexer.
class Module {
  public:
    explicit Module(std::uint8_t channel = 0) : channel_(channel) {
        // The opening comes first, and next() removes the modem's answer to it, so that a test's
        // own first next() does not meet that packet.
        put(mux::Command::kOpen, {});
        next();  // the modem has opened it too
    }
    ~Module() {
        hw::busy_wait(1);
        while (!modem::mux_take_back().empty()) sent_.pop_front();
    }

    void send(const Bytes& frame) { put(mux::Command::kData, frame); }

    // The next frame; empty when none comes.
    Bytes next() {
        // A packet with nothing behind its header gives an empty result too, just like a wait that
        // ran out.
        if (!until([] { return !modem::mux_peek().empty(); })) return {};
        ByteReader in(modem::mux_peek());
        mux::Header header;
        header.read(in);
        const auto frame = in.rest();
        const Bytes taken(frame.begin(), frame.end());
        modem::mux_drop();
        return taken;
    }
    // Waits the full time and looks once at the end; a packet found there stays for next().
    bool silent(std::uint32_t ms) const {
        hw::busy_wait(std::uint64_t{ms} * (hw::kCountsPerSecond / 1000));
        return modem::mux_peek().empty();
    }

  private:
    void put(mux::Command command, const Bytes& frame) {
        while (!modem::mux_take_back().empty()) sent_.pop_front();
        // A deque leaves its other elements in place when one is added at the back, so packets
        // that the modem still holds do not move. One goes from the front for each that is taken
        // back, which relies on the modem returning them in the order sent.
        Bytes& packet = sent_.emplace_back(mux::Header::kSize + frame.size());
        ByteWriter out{std::span(packet)};
        mux::Header{.command = command,
                    .channel = channel_,
                    .length = static_cast<std::uint16_t>(frame.size())}
            .write(out);
        out.bytes(frame);
        modem::mux_send(packet);
    }

    const std::uint8_t channel_;
    std::deque<Bytes> sent_;  // the modem's until it gives them back
};

// A frame of channel 0.
inline Bytes on_link(unsigned link, const Bytes& packet) {
    const auto length = static_cast<std::uint16_t>(packet.size());
    // The link's number goes in one higher, and the length high byte first: 300 bytes on link 0
    // begin with 0, 1, 1, 44.
    Bytes frame{0, static_cast<std::uint8_t>(link + 1), static_cast<std::uint8_t>(length >> 8),
                static_cast<std::uint8_t>(length)};
    frame.insert(frame.end(), packet.begin(), packet.end());
    return frame;
}

// Seen from the module in both directions: udp_packet sends to `host` and `port`, read_udp fills
// them from the sender. An echo of the same text therefore compares equal to what was sent.
struct Datagram {
    std::uint8_t host = 0;  // the last byte of the other end's address
    std::uint16_t port = 0;
    std::uint16_t own_port = 0;
    std::string text;

    bool operator==(const Datagram&) const = default;
};

// From the module.
inline Bytes udp_packet(modem::Subnet subnet, const Datagram& datagram, bool ipv6 = false) {
    const std::size_t header = ipv6 ? 40 : 20;
    // The 8 bytes of the UDP header and the text: "abc" gives 11, so a packet of 31 bytes over
    // IPv4 and 51 over IPv6.
    const auto length = static_cast<std::uint16_t>(8 + datagram.text.size());
    Bytes packet(header + length);
    ByteWriter out{std::span(packet)};
    if (ipv6) {
        out.be32(0x6000'0000);
        out.be16(length);
        out.u8(modem::kUdp);
        out.u8(64);
        out.bytes(subnet.module6());
        out.bytes(subnet.ipv6(datagram.host));
    } else {
        out.be16(0x4500);
        out.be16(static_cast<std::uint16_t>(packet.size()));
        out.be32(0);
        out.u8(64);
        out.u8(modem::kUdp);
        out.be16(0);
        out.bytes(subnet.module4());
        out.bytes(subnet.ipv4(datagram.host));
    }
    out.be16(datagram.own_port);
    out.be16(datagram.port);
    out.be16(length);
    out.be16(0);
    out.text(datagram.text);
    // Comes last, when addresses, ports and text are in place; until here the checksum fields hold
    // 0.
    modem::Segment::find(packet)->seal();
    return packet;
}

// What came to the module; port 0 when it is no datagram.
inline Datagram read_udp(Bytes packet) {
    const auto segment = modem::Segment::find(packet);
    if (!segment || segment->protocol != modem::kUdp) return {};
    // Fixed sizes: the text is taken to start 8 bytes behind a header without IPv4 options or IPv6
    // extensions.
    const std::size_t header = packet[0] >> 4 == 6 ? 40 : 20;
    return {segment->source.back(), ByteReader(segment->source_port).be16(),
            ByteReader(segment->target_port).be16(),
            std::string(packet.begin() + static_cast<std::ptrdiff_t>(header + 8), packet.end())};
}

// A program on a UDP port of the loopback.
class Program {
  public:
    explicit Program(bool ipv6 = false)
        : file_(::socket(ipv6 ? AF_INET6 : AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        sockaddr_in6 address6{};
        address6.sin6_family = AF_INET6;
        address6.sin6_addr = in6addr_loopback;
        socklen_t size = ipv6 ? sizeof address6 : sizeof address;
        auto* own =
            ipv6 ? reinterpret_cast<sockaddr*>(&address6) : reinterpret_cast<sockaddr*>(&address);
        // The port was left 0, so bind picks a free one and getsockname reads back which. A socket
        // that could not be made fails here too, and able() tells it.
        able_ = ::bind(file_, own, size) == 0 && ::getsockname(file_, own, &size) == 0;
        port_ = ntohs(ipv6 ? address6.sin6_port : address.sin_port);
    }
    ~Program() { ::close(file_); }

    bool able() const { return able_; }
    std::uint16_t port() const { return port_; }

    // The next datagram, and keeps who sent it.
    std::string receive() {
        char text[2000];
        ssize_t size = -1;
        until([&] {
            // recvfrom takes this as the room for the address and overwrites it with the address's
            // length, so each try sets it again.
            size_ = sizeof from_;
            size = ::recvfrom(file_, text, sizeof text, 0, reinterpret_cast<sockaddr*>(&from_),
                              &size_);
            return size >= 0;
        });
        // Empty when the wait ran out, and for an empty datagram; what is longer than 2000 bytes
        // is cut.
        return size < 0 ? "" : std::string(text, static_cast<std::size_t>(size));
    }
    // Goes to the sender of the datagram that receive() took last, so one must have come before.
    void answer(std::string_view text) {
        ::sendto(file_, text.data(), text.size(), 0, reinterpret_cast<sockaddr*>(&from_), size_);
    }
    void send_to(std::uint16_t port, std::string_view text) {
        sockaddr_in to{};
        to.sin_family = AF_INET;
        to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        to.sin_port = htons(port);
        ::sendto(file_, text.data(), text.size(), 0, reinterpret_cast<sockaddr*>(&to), sizeof to);
    }

  private:
    const int file_;
    bool able_ = false;
    std::uint16_t port_ = 0;
    sockaddr_storage from_{};
    socklen_t size_ = 0;
};

}  // namespace testing_data
