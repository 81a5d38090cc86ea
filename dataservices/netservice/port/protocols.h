// The headers of IPv4 and IPv6, as all layers of the stack speak of them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "dataservices/netservice/port/addresses.h"
#include "platform/bytes/bytes.h"
#include "platform/packets/packets.h"

// What a socket asks of its multicast packets, in both families.
struct ip_moptions {
    net_if* iface = nullptr;
    std::uint8_t ttl = 1;  // or hop limit
    std::uint8_t loop = 1;
};

// What a socket asks of all its packets.
struct ip_socopts {
    std::uint8_t tos = 0;
    std::uint8_t ttl = 0;           // 0: the default
    std::uint32_t scope_index = 0;  // for link-local IPv6: interface index + 1; 0: the first
    std::int32_t hop_limit = -1;    // below 1: the default
};

namespace net {

// Link types.
inline constexpr std::uint16_t kTypeIpv4 = 0x0800;
inline constexpr std::uint16_t kTypeArp = 0x0806;
inline constexpr std::uint16_t kTypeIpv6 = 0x86DD;

// Protocols and next headers.
inline constexpr std::uint8_t kIcmp = 1;
inline constexpr std::uint8_t kTcp = 6;
inline constexpr std::uint8_t kUdp = 17;
inline constexpr std::uint8_t kIcmp6 = 58;

inline ip6_addr read_ip6(ByteReader& in) {
    ip6_addr address{};
    in.copy(address.bytes.data(), address.bytes.size());
    return address;
}

using MacAddress = std::array<std::uint8_t, 6>;
inline constexpr MacAddress kLinkBroadcast = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

struct EthernetHeader {
    static constexpr std::uint32_t kSize = 14;

    MacAddress destination{};
    MacAddress source{};
    std::uint16_t type = 0;

    bool read(ByteReader& in) {
        in.copy(destination.data(), destination.size());
        in.copy(source.data(), source.size());
        type = in.be16();
        return in.ok();
    }
    void write(ByteWriter& out) const {
        out.bytes(destination);
        out.bytes(source);
        out.be16(type);
    }
};

// The fixed part of the header; options may follow it.
struct Ip4Header {
    static constexpr std::uint32_t kSize = 20;
    static constexpr std::uint32_t kLongest = 60;
    static constexpr std::uint16_t kDontFragment = 0x4000;
    static constexpr std::uint16_t kMoreFragments = 0x2000;
    static constexpr std::uint16_t kOffsetBits = 0x1FFF;

    std::uint8_t version_and_words = 0x45;
    std::uint8_t tos = 0;
    std::uint16_t total_length = 0;
    std::uint16_t id = 0;
    std::uint16_t fragment = 0;  // flags and offset
    std::uint8_t ttl = 0;
    std::uint8_t protocol = 0;
    std::uint16_t checksum = 0;
    ip_addr source = 0;
    ip_addr destination = 0;

    unsigned version() const { return version_and_words >> 4; }
    std::uint32_t size() const { return (version_and_words & 0x0Fu) * 4; }  // with the options
    std::uint32_t offset() const { return (fragment & kOffsetBits) * 8u; }
    bool dont_fragment() const { return (fragment & kDontFragment) != 0; }
    bool more_fragments() const { return (fragment & kMoreFragments) != 0; }
    bool is_fragment() const { return more_fragments() || offset() != 0; }

    bool read(ByteReader& in) {
        version_and_words = in.u8();
        tos = in.u8();
        total_length = in.be16();
        id = in.be16();
        fragment = in.be16();
        ttl = in.u8();
        protocol = in.u8();
        checksum = in.be16();
        source = in.le32();
        destination = in.le32();
        return in.ok();
    }
    void write(ByteWriter& out) const {
        out.u8(version_and_words);
        out.u8(tos);
        out.be16(total_length);
        out.be16(id);
        out.be16(fragment);
        out.u8(ttl);
        out.u8(protocol);
        out.be16(checksum);
        out.le32(source);
        out.le32(destination);
    }
    // Of a packet that begins with its header.
    static Ip4Header of(const net_pkt* packet) {
        Ip4Header header;
        ByteReader in(packet->data, packet->length);
        header.read(in);
        return header;
    }
};

struct Ip6Header {
    static constexpr std::uint32_t kSize = 40;

    std::uint32_t version_and_flow = 0x6000'0000;
    std::uint16_t payload_length = 0;
    std::uint8_t next_header = 0;
    std::uint8_t hop_limit = 0;
    ip6_addr source{};
    ip6_addr destination{};

    unsigned version() const { return version_and_flow >> 28; }

    bool read(ByteReader& in) {
        version_and_flow = in.be32();
        payload_length = in.be16();
        next_header = in.u8();
        hop_limit = in.u8();
        source = read_ip6(in);
        destination = read_ip6(in);
        return in.ok();
    }
    void write(ByteWriter& out) const {
        out.be32(version_and_flow);
        out.be16(payload_length);
        out.u8(next_header);
        out.u8(hop_limit);
        out.bytes(source.bytes);
        out.bytes(destination.bytes);
    }
    static Ip6Header of(const net_pkt* packet) {
        Ip6Header header;
        ByteReader in(packet->data, packet->length);
        header.read(in);
        return header;
    }
};

// The first eight bytes of a message of ICMP or ICMPv6.
struct IcmpHeader {
    static constexpr std::uint32_t kSize = 8;

    std::uint8_t type = 0;
    std::uint8_t code = 0;
    std::uint16_t checksum = 0;
    std::uint32_t word = 0;  // by the type: identifier and sequence, an MTU, a pointer, a gateway

    std::uint16_t echo_id() const { return static_cast<std::uint16_t>(word >> 16); }

    bool read(ByteReader& in) {
        type = in.u8();
        code = in.u8();
        checksum = in.be16();
        word = in.be32();
        return in.ok();
    }
    void write(ByteWriter& out) const {
        out.u8(type);
        out.u8(code);
        out.be16(checksum);
        out.be32(word);
    }
};

}  // namespace net
