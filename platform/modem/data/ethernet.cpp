#include "platform/modem/data/ethernet.h"

#include <algorithm>
#include <array>

#include "platform/bytes/bytes.h"
#include "platform/modem/data/ip.h"

namespace modem {
namespace {

constexpr std::uint16_t kIpv4Type = 0x0800, kArpType = 0x0806, kIpv6Type = 0x86DD;
constexpr std::size_t kFrameHeader = 14;

using HardwareAddress = std::array<std::uint8_t, 6>;

constexpr HardwareAddress kModule{0x02, 0, 0, 0, 0, 0x15};

HardwareAddress gateway(Subnet subnet) {
    const Ipv4Address address = subnet.ipv4(kGatewayHost);
    return {0x52, 0x55, address[0], address[1], address[2], address[3]};
}

void write_header(ByteWriter& out, Subnet subnet, std::uint16_t type) {
    out.bytes(gateway(subnet));
    out.bytes(kModule);
    out.be16(type);
}

template <typename Address>
bool is_refused(Subnet subnet, std::span<const std::uint8_t> packet, std::size_t at) {
    Address source;
    if (packet.size() < at + source.size()) return true;
    std::ranges::copy(packet.subspan(at, source.size()), source.begin());
    return subnet.refuses(source);
}

}  // namespace

std::vector<std::uint8_t> EthernetPort::frame(std::span<const std::uint8_t> packet) const {
    const std::uint8_t version = ip_version(packet);
    if (version != 4 && version != 6) return {};
    if (version == 4 ? is_refused<Ipv4Address>(subnet_, packet, 12)
                     : is_refused<Ipv6Address>(subnet_, packet, 8)) {
        return {};
    }
    std::vector<std::uint8_t> frame(kFrameHeader + packet.size());
    ByteWriter out(frame);
    write_header(out, subnet_, version == 4 ? kIpv4Type : kIpv6Type);
    out.bytes(packet);
    return frame;
}

EthernetPort::Received EthernetPort::receive(std::span<const std::uint8_t> frame) const {
    ByteReader in(frame);
    in.skip(2 * sizeof(HardwareAddress));
    const std::uint16_t type = in.be16();
    const auto content = in.rest();
    if (type == kArpType) return {{}, answer_arp(content)};
    if (type != kIpv4Type && type != kIpv6Type) return {};
    auto answer = answer_neighbour(content);
    if (!answer.empty()) return {{}, std::move(answer)};
    return {content, {}};
}

std::vector<std::uint8_t> EthernetPort::answer_arp(std::span<const std::uint8_t> question) const {
    constexpr std::uint16_t kRequest = 1, kReply = 2;
    ByteReader in(question);
    const auto kinds = in.bytes(6);  // of the addresses, and their lengths
    const bool asks = in.be16() == kRequest;
    const auto asker = in.bytes(10);  // both its addresses
    in.skip(sizeof(HardwareAddress));
    const auto wanted = in.bytes(4);
    if (!in.ok() || !asks || !std::ranges::equal(wanted, subnet_.module4())) return {};

    std::vector<std::uint8_t> frame(kFrameHeader + 28);
    ByteWriter out(frame);
    write_header(out, subnet_, kArpType);
    out.bytes(kinds);
    out.be16(kReply);
    out.bytes(kModule);
    out.bytes(wanted);
    out.bytes(asker);
    return frame;
}

// The whole prefix is the module's, with the hosts behind it.
std::vector<std::uint8_t> EthernetPort::answer_neighbour(
    std::span<const std::uint8_t> packet) const {
    constexpr std::uint8_t kSolicitation = 135, kAdvertisement = 136, kMostHops = 255;
    if (ip_version(packet) != 6) return {};
    ByteReader in(packet);
    in.skip(6);
    const bool icmp = in.u8() == kIcmpv6;
    in.skip(1);
    const auto asker = in.bytes(16);
    in.skip(16);
    const bool asks = in.u8() == kSolicitation;
    in.skip(7);
    const auto wanted = in.bytes(16);
    if (!in.ok() || !icmp || !asks) return {};

    constexpr std::uint32_t kSolicitedAndOverrides = 0x6000'0000;
    constexpr std::uint8_t kTargetAddressOption = 2;
    std::uint8_t answer[32];
    ByteWriter message(answer);
    message.u8(kAdvertisement);
    message.u8(0);
    message.be16(0);
    message.be32(kSolicitedAndOverrides);
    message.bytes(wanted);
    message.u8(kTargetAddressOption);
    message.u8(1);  // times 8 bytes
    message.bytes(kModule);
    const std::uint8_t pseudo[] = {0, sizeof answer, 0, kIcmpv6};
    const std::uint16_t checksum = ip_checksum({wanted, asker, pseudo, answer});
    ByteWriter(std::span(answer).subspan(2, 2)).be16(checksum);

    std::vector<std::uint8_t> frame(kFrameHeader + 40 + sizeof answer);
    ByteWriter out(frame);
    write_header(out, subnet_, kIpv6Type);
    out.be32(0x6000'0000);
    out.be16(sizeof answer);
    out.u8(kIcmpv6);
    out.u8(kMostHops);
    out.bytes(wanted);
    out.bytes(asker);
    out.bytes(answer);
    return frame;
}

}  // namespace modem
