// For tests: packets as another host would make them, without any code of the stack.
#pragma once

#include <cstdint>
#include <vector>

#include "dataservices/netservice/port/protocols.h"

namespace testing_net {

using Bytes = std::vector<std::uint8_t>;

// Packets are built from the inside out: each builder joins its fields as big-endian bytes, fills
// in the checksum where there is one, and becomes the payload of the next layer. `join` appends
// its parts in the order of its arguments, so that order is the layout on the wire. Checksum
// fields go in as 0 and are filled by `sealed` once the bytes they cover are complete.
template <typename... Parts>
Bytes join(const Parts&... parts) {
    Bytes all;
    const auto add = [&](const auto& part) {
        for (const std::uint8_t byte : part) all.push_back(byte);
    };
    (add(parts), ...);
    return all;
}
inline Bytes be16(unsigned value) { return {std::uint8_t(value >> 8), std::uint8_t(value)}; }
inline Bytes be32(std::uint32_t value) { return join(be16(value >> 16), be16(value)); }
// An `ip_addr` holds its bytes in network order in little-endian memory: 0x0100A8C0 is swapped to
// 0xC0A80001 and gives 192, 168, 0, 1.
inline Bytes bytes_of(ip_addr address) { return be32(__builtin_bswap32(address)); }

// Up to its end, when there is no count.
inline Bytes part(const Bytes& bytes, std::size_t from, std::size_t count = SIZE_MAX) {
    // A start past the end gives no bytes. The count is limited by what is left, not added to
    // `from`, so SIZE_MAX can't overflow.
    from = std::min(from, bytes.size());
    return {bytes.begin() + from, bytes.begin() + from + std::min(count, bytes.size() - from)};
}

inline Bytes pattern(std::size_t size) {
    Bytes bytes(size);
    // The second term moves each run of 256 bytes on by one, so data that is off by 256 is
    // noticed: byte 0 is 0, byte 256 is 1.
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 7 + i / 256);
    return bytes;
}

// 0 over bytes whose checksum is right.
inline std::uint16_t checksum(const Bytes& bytes) {
    std::uint32_t sum = 0;
    // An odd last byte counts as the high half of a word, as if a 0 followed.
    for (std::size_t i = 0; i < bytes.size(); ++i) sum += i % 2 == 0 ? bytes[i] << 8 : bytes[i];
    while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<std::uint16_t>(~sum);
}

// Fills the checksum field at that offset, which holds 0.
inline Bytes sealed(Bytes bytes, std::size_t field, const Bytes& pseudo_header = {}) {
    // The pseudo header is summed but not returned. Its length must be even, or the bytes after it
    // would change halves.
    const std::uint16_t sum = checksum(join(pseudo_header, bytes));
    bytes.at(field) = static_cast<std::uint8_t>(sum >> 8);
    bytes.at(field + 1) = static_cast<std::uint8_t>(sum);
    return bytes;
}

struct Ip4Fields {
    std::uint16_t fragment = 0;  // flags and offset
    std::uint8_t ttl = 64;
    std::uint16_t id = 7;
};
inline Bytes ip4_packet(ip_addr from, ip_addr to, std::uint8_t protocol, const Bytes& payload,
                        const Ip4Fields& fields = {}) {
    // 0x4500 is version 4 with a header of five words, so 20 bytes without options. The checksum
    // at offset 10 covers this header alone.
    const Bytes header =
        join(be16(0x4500), be16(20 + payload.size()), be16(fields.id), be16(fields.fragment),
             Bytes{fields.ttl, protocol, 0, 0}, bytes_of(from), bytes_of(to));
    return join(sealed(header, 10), payload);
}

inline Bytes icmp(std::uint8_t type, std::uint8_t code, std::uint32_t word, const Bytes& body) {
    return sealed(join(Bytes{type, code, 0, 0}, be32(word), body), 2);
}

inline Bytes ip6_packet(const ip6_addr& from, const ip6_addr& to, std::uint8_t next_header,
                        const Bytes& payload, std::uint8_t hop_limit = 255) {
    // The length leaves out the 40 bytes of the header, unlike that of IPv4.
    return join(be32(0x6000'0000), be16(payload.size()), Bytes{next_header, hop_limit}, from.bytes,
                to.bytes, payload);
}

// A whole packet.
inline Bytes icmp6(const ip6_addr& from, const ip6_addr& to, std::uint8_t type, std::uint8_t code,
                   std::uint32_t word, const Bytes& body, std::uint8_t hop_limit = 255) {
    const Bytes message = join(Bytes{type, code, 0, 0}, be32(word), body);
    // Unlike ICMP for IPv4, the checksum covers the addresses too, with length and protocol as
    // 32-bit words.
    const Bytes pseudo_header = join(from.bytes, to.bytes, be32(message.size()), be32(net::kIcmp6));
    return ip6_packet(from, to, net::kIcmp6, sealed(message, 2, pseudo_header), hop_limit);
}

inline Bytes frame(const net::MacAddress& to, const net::MacAddress& from, std::uint16_t type,
                   const Bytes& packet) {
    return join(to, from, be16(type), packet);
}

// The packet must begin with its IP header, so a link header has to be cut off first.
inline net::Ip4Header header4(const Bytes& packet) {
    net::Ip4Header header;
    ByteReader in(packet);
    header.read(in);
    return header;
}

inline net::Ip6Header header6(const Bytes& packet) {
    net::Ip6Header header;
    ByteReader in(packet);
    header.read(in);
    return header;
}

}  // namespace testing_net
