#include "dataservices/netservice/nat/inner.h"

namespace nat {
namespace {

constexpr std::size_t kIpChecksum = 10, kIpSource = 12, kIpDestination = 16;
constexpr std::size_t kSourcePort = 0, kDestinationPort = 2;
constexpr std::size_t kIcmpChecksum = 2, kEchoId = 4, kUdpChecksum = 6, kTcpChecksum = 16;

using Bytes = std::span<std::uint8_t>;

std::uint16_t get16(Bytes bytes, std::size_t at) { return ByteReader(bytes.subspan(at)).be16(); }

// Both return what was there.
std::uint16_t put16(Bytes bytes, std::size_t at, std::uint16_t value) {
    const std::uint16_t before = get16(bytes, at);
    ByteWriter(bytes.subspan(at)).be16(value);
    return before;
}
std::uint32_t put32(Bytes bytes, std::size_t at, std::uint32_t value) {
    return put16(bytes, at, value >> 16) << 16 | put16(bytes, at + 2, value);
}

std::size_t checksum_place(std::uint8_t protocol) {
    if (protocol == net::kIcmp) return kIcmpChecksum;
    return protocol == net::kUdp ? kUdpChecksum : kTcpChecksum;
}

// RFC 1624: the checksum when one word that it covers has changed.
std::uint16_t mended(std::uint16_t checksum, std::uint32_t before, std::uint32_t after) {
    return net::Checksum()
        .add16(~checksum)
        .add16(~before >> 16)
        .add16(~before)
        .add16(after >> 16)
        .add16(after)
        .result();
}

}  // namespace

Datagram::Datagram(std::span<std::uint8_t> bytes) : bytes_(bytes) {
    ByteReader in(bytes);
    ip_.read(in);
}

bool Datagram::has_transport(std::size_t bytes) const {
    return ip_.size() >= net::Ip4Header::kSize && ip_.size() + bytes <= bytes_.size() &&
           ip_.offset() == 0;
}

End Datagram::source() const {
    return {ip_.source, get16(transport(), ip_.protocol == net::kIcmp ? kEchoId : kSourcePort)};
}

End Datagram::destination() const {
    return {ip_.destination,
            get16(transport(), ip_.protocol == net::kIcmp ? kEchoId : kDestinationPort)};
}

bool Datagram::is_icmp_error() const {
    return ip_.protocol == net::kIcmp && has_transport(net::IcmpHeader::kSize) &&
           net::is_icmp_error(icmp_type());
}

void Datagram::translate(Direction direction, End to) {
    set_end(direction == kOut, to);
    if (!is_icmp_error()) return;
    const Bytes quotation = transport().subspan(net::IcmpHeader::kSize);
    const std::uint16_t before = net::Checksum().add(quotation).sum();
    quoted().set_end(direction != kOut, to);
    const std::uint16_t after = net::Checksum().add(quotation).sum();
    put16(transport(), kIcmpChecksum, mended(get16(transport(), kIcmpChecksum), before, after));
}

void Datagram::replace_in_tcp(std::size_t offset, std::uint32_t word) {
    mend_transport_checksum(put32(transport(), offset, word), word);
}

void Datagram::set_end(bool is_source, End to) {
    const std::uint32_t address = __builtin_bswap32(to.address);
    const std::uint32_t before = put32(bytes_, is_source ? kIpSource : kIpDestination, address);
    put16(bytes_, kIpChecksum, mended(get16(bytes_, kIpChecksum), before, address));
    (is_source ? ip_.source : ip_.destination) = to.address;
    const bool is_icmp = ip_.protocol == net::kIcmp;
    const bool has_port = is_icmp || ip_.protocol == net::kTcp || ip_.protocol == net::kUdp;
    if (ip_.offset() != 0 || !has_port || is_icmp_error()) return;
    if (!is_icmp) mend_transport_checksum(before, address);
    const std::size_t port = is_icmp ? kEchoId : is_source ? kSourcePort : kDestinationPort;
    mend_transport_checksum(put16(transport(), port, to.port), to.port);
}

// A quotation may end before the checksum. For UDP, 0 says that there is none.
void Datagram::mend_transport_checksum(std::uint32_t before, std::uint32_t after) {
    const bool is_udp = ip_.protocol == net::kUdp;
    const std::size_t at = checksum_place(ip_.protocol);
    if (!has_transport(at + 2) || (is_udp && get16(transport(), at) == 0)) return;
    const std::uint16_t checksum = mended(get16(transport(), at), before, after);
    put16(transport(), at, is_udp && checksum == 0 ? 0xFFFF : checksum);
}

}  // namespace nat
