// For tests with damaged packets: their lengths and checksums are mended, so that the damage is not
// refused at the door. An input is a row of packets.
#pragma once

#include <algorithm>
#include <utility>

#include "dataservices/netservice/start/testing_packets.h"
#include "platform/testing/mutate/mutate.h"

namespace testing_net {

inline std::string row(std::initializer_list<Bytes> packets) {
    std::string all;
    for (const Bytes& packet : packets)
        all = testing_mutate::row({all, {packet.begin(), packet.end()}});
    return all;
}

inline constexpr std::uint8_t kHopByHop = 0, kRouting = 43, kOptions = 60;

inline void put16(Bytes& packet, std::size_t at, unsigned value) {
    if (at + 2 <= packet.size()) std::ranges::copy(be16(value), packet.begin() + at);
}

inline void mend_transport(Bytes& packet, std::size_t at, std::uint8_t protocol,
                           const Bytes& addresses) {
    const std::size_t size = packet.size() - at;
    const std::size_t field = at + (protocol == net::kTcp ? 16 : protocol == net::kUdp ? 6 : 2);
    const Bytes pseudo_header =
        protocol == net::kIcmp ? Bytes{} : join(addresses, be16(protocol), be16(size));
    put16(packet, field, 0);
    put16(packet, field, checksum(join(pseudo_header, part(packet, at))));
}

inline void mend4(Bytes& packet, bool fits_length) {
    const std::size_t header = (packet[0] & 15) * 4;
    if (packet.size() < std::max<std::size_t>(header, 20)) return;
    if (fits_length) put16(packet, 2, packet.size());
    put16(packet, 10, 0);
    put16(packet, 10, checksum(part(packet, 0, header)));
    if (!header4(packet).is_fragment())
        mend_transport(packet, header, packet[9], part(packet, 12, 8));
}

inline void mend6(Bytes& packet, bool fits_length) {
    if (packet.size() < 40) return;
    if (fits_length) put16(packet, 4, packet.size() - 40);
    std::size_t at = 40;
    std::uint8_t next = packet[6];
    while ((next == kHopByHop || next == kRouting || next == kOptions) && at + 2 <= packet.size()) {
        next = packet[at];
        at += 8 + 8 * packet[at + 1];
    }
    if (at <= packet.size() && (next == net::kIcmp6 || next == net::kUdp || next == net::kTcp)) {
        mend_transport(packet, at, next, part(packet, 8, 32));
    }
}

// Its link type.
inline std::uint16_t mend(Bytes& packet, bool fits_length) {
    if (packet[0] == 0) return net::kTypeArp;
    const bool is_six = packet[0] >> 4 == 6;
    (is_six ? mend6 : mend4)(packet, fits_length);
    return is_six ? net::kTypeIpv6 : net::kTypeIpv4;
}

// Each with its link type.
inline std::vector<std::pair<std::uint16_t, Bytes>> mended_packets(std::string_view input,
                                                                   bool fits_length) {
    std::vector<std::pair<std::uint16_t, Bytes>> packets;
    for (const std::string_view bytes : testing_mutate::packets_of(input)) {
        Bytes packet = part(join(bytes), 0, 1500);
        const std::uint16_t type = mend(packet, fits_length);
        packets.emplace_back(type, std::move(packet));
    }
    return packets;
}

}  // namespace testing_net
