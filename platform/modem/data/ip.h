// What the modem looks at in IP packets, and what it changes.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

namespace modem {

inline constexpr std::uint8_t kIcmp = 1, kTcp = 6, kUdp = 17, kIcmpv6 = 58;

// 4 or 6; 0 for an empty packet.
std::uint8_t ip_version(std::span<const std::uint8_t> packet);

// The Internet checksum of all of them together, each of an even length but the last.
std::uint16_t ip_checksum(std::initializer_list<std::span<const std::uint8_t>> parts);

// An echo reply with a code other than 0 comes from a host that could not send the request.
bool is_failed_echo(std::span<const std::uint8_t> packet);

// The ends of a whole UDP or TCP packet, in place.
struct Segment {
    std::uint8_t protocol = 0;
    std::span<std::uint8_t> source, target;            // addresses
    std::span<std::uint8_t> source_port, target_port;  // big-endian

    // Nothing for other packets, fragments among them.
    static std::optional<Segment> find(std::span<std::uint8_t> packet);
    // After a change of any of them.
    void seal() const;

  private:
    std::span<std::uint8_t> header_;  // of IPv4; empty with IPv6, which has no checksum
    std::span<std::uint8_t> header_checksum_;
    std::span<std::uint8_t> payload_;
    std::span<std::uint8_t> checksum_;
};

}  // namespace modem
