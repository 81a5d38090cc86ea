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

void change(std::span<std::uint8_t> address, Subnet subnet, std::uint8_t host,
            std::span<std::uint8_t> port, std::uint16_t to) {
    if (address.size() == 4) std::ranges::copy(subnet.ipv4(host), address.begin());
    if (address.size() == 16) std::ranges::copy(subnet.ipv6(host), address.begin());
    ByteWriter(port).be16(to);
}

}  // namespace

void Detour::send(std::span<std::uint8_t> packet) {
    const auto query = Segment::find(packet);
    if (!query) return;
    const bool is_internet = is_host(kInternet, kGatewayHost, query->target);
    const Target meant{is_internet ? kInternet : subnet_, query->target.back(),
                       number(query->target_port)};
    std::uint16_t to = is_internet ? meant.port : 0;
    if (meant.port == kNameServerPort && is_host(subnet_, subnet_.name_server(), query->target)) {
        to = detours_.name_server;
    } else if (is_host(meant.subnet, kGatewayHost, query->target)) {
        const auto found = detours_.gateway.find({query->protocol, meant.port});
        if (found != detours_.gateway.end()) to = found->second;
    }
    if (to == 0) return;
    taken_[{query->protocol, number(query->source_port), to}] = meant;
    change(query->target, subnet_, kGatewayHost, query->target_port, to);
    query->seal();
}

void Detour::receive(std::span<std::uint8_t> packet) const {
    if (taken_.empty()) return;
    const auto answer = Segment::find(packet);
    if (!answer || !is_host(subnet_, kGatewayHost, answer->source)) return;
    const auto meant =
        taken_.find({answer->protocol, number(answer->target_port), number(answer->source_port)});
    if (meant == taken_.end()) return;
    const auto& [subnet, host, port] = meant->second;
    change(answer->source, subnet, host, answer->source_port, port);
    answer->seal();
}

}  // namespace modem
