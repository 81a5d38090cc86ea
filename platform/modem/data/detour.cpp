#include "platform/modem/data/detour.h"

#include <algorithm>

#include "platform/bytes/bytes.h"
#include "platform/modem/data/ip.h"

namespace modem {
namespace {

constexpr std::uint16_t kNameServerPort = 53;

std::uint16_t number(std::span<const std::uint8_t> port) { return ByteReader(port).be16(); }

bool is_host(Subnet subnet, std::uint8_t host, std::span<const std::uint8_t> address) {
    return address.size() == 4 ? std::ranges::equal(address, subnet.ipv4(host))
                               : std::ranges::equal(address, subnet.ipv6(host));
}

// The host is the last byte of an address of either kind.
void change(std::span<std::uint8_t> address, std::uint8_t host, std::span<std::uint8_t> port,
            std::uint16_t to) {
    address.back() = host;
    ByteWriter(port).be16(to);
}

}  // namespace

void Detour::port(std::uint16_t port) {
    port_ = port;
    askers_.clear();
}

void Detour::send(std::span<std::uint8_t> packet) {
    if (port_ == 0) return;
    const auto query = Segment::find(packet);
    if (!query || number(query->target_port) != kNameServerPort) return;
    if (!is_host(subnet_, kNameServerHost, query->target)) return;
    askers_.emplace(query->protocol, number(query->source_port));
    change(query->target, kGatewayHost, query->target_port, port_);
    query->seal();
}

void Detour::receive(std::span<std::uint8_t> packet) const {
    if (askers_.empty()) return;
    const auto answer = Segment::find(packet);
    if (!answer || number(answer->source_port) != port_) return;
    if (!askers_.contains({answer->protocol, number(answer->target_port)})) return;
    if (!is_host(subnet_, kGatewayHost, answer->source)) return;
    change(answer->source, kNameServerHost, answer->source_port, kNameServerPort);
    answer->seal();
}

}  // namespace modem
