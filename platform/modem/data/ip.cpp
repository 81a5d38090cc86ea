#include "platform/modem/data/ip.h"

#include "platform/bytes/bytes.h"

namespace modem {
namespace {

constexpr std::size_t kIpv6Header = 40;

struct Ip {
    std::uint8_t version = 0;
    std::uint8_t protocol = 0;
    bool fragment = false;
    std::size_t header = 0;  // lengths
    std::size_t total = 0;

    // False unless the whole packet is there.
    bool read(std::span<const std::uint8_t> packet) {
        ByteReader in(packet);
        const std::uint8_t first = in.u8();
        version = first >> 4;
        if (version == 4) {
            constexpr std::uint16_t kMoreOrLater = 0x3FFF;
            header = std::size_t{4} * (first & 0x0F);
            in.skip(1);
            total = in.be16();
            in.skip(2);
            fragment = (in.be16() & kMoreOrLater) != 0;
            in.skip(1);
            protocol = in.u8();
        } else if (version == 6) {
            in.skip(3);
            total = kIpv6Header + in.be16();
            protocol = in.u8();
            header = kIpv6Header;
        }
        return in.ok() && header >= 20 && header <= total && total <= packet.size();
    }
};

void write(std::span<std::uint8_t> to, std::uint16_t value) { ByteWriter(to).be16(value); }

}  // namespace

std::uint8_t ip_version(std::span<const std::uint8_t> packet) {
    return ByteReader(packet).u8() >> 4;
}

std::uint16_t ip_checksum(std::initializer_list<std::span<const std::uint8_t>> parts) {
    std::uint64_t sum = 0;
    for (const auto part : parts) {
        ByteReader in(part);
        while (in.left() > 1) sum += in.be16();
        if (in.left() == 1) sum += std::uint32_t{in.u8()} << 8;
    }
    while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<std::uint16_t>(~sum);
}

bool is_failed_echo(std::span<const std::uint8_t> packet) {
    Ip ip;
    if (!ip.read(packet) || ip.fragment) return false;
    constexpr std::uint8_t kReply = 0, kReply6 = 129;
    ByteReader in(packet.subspan(ip.header));
    const std::uint8_t type = in.u8();
    const std::uint8_t code = in.u8();
    const bool reply =
        (ip.protocol == kIcmp && type == kReply) || (ip.protocol == kIcmpv6 && type == kReply6);
    return in.ok() && reply && code != 0;
}

std::optional<Segment> Segment::find(std::span<std::uint8_t> packet) {
    Ip ip;
    if (!ip.read(packet) || ip.fragment) return std::nullopt;
    if (ip.protocol != kTcp && ip.protocol != kUdp) return std::nullopt;
    const std::size_t head = ip.protocol == kTcp ? 20 : 8;
    if (ip.total - ip.header < head) return std::nullopt;

    Segment segment;
    segment.protocol = ip.protocol;
    if (ip.version == 4) {
        segment.header_ = packet.first(ip.header);
        segment.header_checksum_ = packet.subspan(10, 2);
        segment.source = packet.subspan(12, 4);
        segment.target = packet.subspan(16, 4);
    } else {
        segment.source = packet.subspan(8, 16);
        segment.target = packet.subspan(24, 16);
    }
    segment.payload_ = packet.subspan(ip.header, ip.total - ip.header);
    segment.source_port = segment.payload_.first(2);
    segment.target_port = segment.payload_.subspan(2, 2);
    segment.checksum_ = segment.payload_.subspan(ip.protocol == kTcp ? 16 : 6, 2);
    return segment;
}

void Segment::seal() const {
    if (!header_.empty()) {
        write(header_checksum_, 0);
        write(header_checksum_, ip_checksum({header_}));
    }
    std::uint8_t pseudo[4];
    ByteWriter out(pseudo);
    out.be16(protocol);
    out.be16(static_cast<std::uint16_t>(payload_.size()));
    write(checksum_, 0);
    const std::uint16_t sum = ip_checksum({source, target, pseudo, payload_});
    // Of a datagram 0 would say that it has none.
    write(checksum_, sum == 0 && protocol == kUdp ? 0xFFFF : sum);
}

}  // namespace modem
