// For tests: whole UDP and TCP packets as another host would make them, and that host on the cable.
#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

#include "dataservices/netservice/start/testing.h"

namespace testing_net {

// Builds IPv4 packets with UDP or TCP inside, and plays the host that exchanges them with the
// module over a cable. `udp4` and `tcp4` lay out what follows the ports, and `with_ports` adds
// ports, checksum and IP header. `Host` puts packets into frames and takes the module's out of
// them, answering ARP on the way. Ports are plain numbers, while addresses are in network order.
struct At {
    ip_addr address;
    std::uint16_t port;
};

inline Bytes text(std::string_view letters) { return {letters.begin(), letters.end()}; }

// `checksum_field` counts from the start of the segment, so it includes the 4 bytes of the ports
// that `rest` lacks.
inline Bytes with_ports(At from, At to, std::uint8_t protocol, const Bytes& rest,
                        std::size_t checksum_field, const Ip4Fields& fields) {
    const Bytes segment = join(be16(from.port), be16(to.port), rest);
    const Bytes pseudo_header =
        join(bytes_of(from.address), bytes_of(to.address), be16(protocol), be16(segment.size()));
    return ip4_packet(from.address, to.address, protocol,
                      sealed(segment, checksum_field, pseudo_header), fields);
}

inline Bytes udp4(At from, At to, const Bytes& payload = {1, 2, 3}, const Ip4Fields& fields = {}) {
    return with_ports(from, to, net::kUdp, join(be16(8 + payload.size()), be16(0), payload), 6,
                      fields);
}

inline Bytes tcp4(At from, At to, std::uint8_t flags, std::uint32_t sequence = 1,
                  std::uint32_t acknowledged = 1, std::string_view payload = "") {
    // 0x50 is a header of five words, without options. The last zeros are the checksum, at offset
    // 16, and the urgent pointer.
    const Bytes rest = join(be32(sequence), be32(acknowledged), Bytes{0x50, flags}, be16(8192),
                            be32(0), text(payload));
    return with_ports(from, to, net::kTcp, rest, 16, {});
}

// It speaks IPv4 packets, and answers the module's ARP requests.
class Host {
  public:
    void send(const Bytes& packet) { cable.send(net::kTypeIpv4, packet); }

    std::vector<Bytes> take() {
        std::vector<Bytes> packets;
        // An ARP answer may release packets that waited for it, so the cable is emptied until
        // nothing more comes.
        for (auto frames = cable.take(); !frames.empty(); frames = cable.take()) {
            for (const Bytes& one : frames) {
                const Bytes body = part(one, 14);
                if (part(one, 12, 2) == be16(net::kTypeArp)) answer_arp(body);
                if (part(one, 12, 2) != be16(net::kTypeIpv4)) continue;
                // The length in the header cuts off the padding of short frames.
                packets.push_back(part(body, 0, header4(body).total_length));
            }
        }
        return packets;
    }

    Cable cable;
    // An empty list is different: then no request is answered.
    std::optional<std::vector<ip_addr>> addresses;  // nothing: it has any

  private:
    void answer_arp(const Bytes& request) {
        const auto is_asked_for = [&](ip_addr one) {
            return bytes_of(one) == part(request, 24, 4);
        };
        if (addresses && std::ranges::none_of(*addresses, is_asked_for)) return;
        // The first 6 bytes describe the address types and stay. The asked address becomes the
        // sender's, and the 10 bytes of the old sender, MAC and IP, become the target.
        cable.send(net::kTypeArp, join(part(request, 0, 6), be16(2), kHostMac, part(request, 24, 4),
                                       part(request, 8, 10)));
    }
};

}  // namespace testing_net
