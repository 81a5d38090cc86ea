// A segment's header and options, as they are on the wire.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "dataservices/netservice/socket/transport.h"

namespace tcp {

// A sequence number. Comparisons are right across the wrap.
struct Seq {
    std::uint32_t value;

    Seq operator+(std::uint32_t count) const { return {value + count}; }
    Seq operator-(std::uint32_t count) const { return {value - count}; }
    Seq& operator+=(std::uint32_t count) { return *this = *this + count; }
    std::int32_t operator-(Seq other) const {
        return static_cast<std::int32_t>(value - other.value);
    }
    bool operator==(const Seq&) const = default;
    auto operator<=>(Seq other) const { return *this - other <=> 0; }
};

struct Range {
    Seq start, end;

    std::uint32_t size() const { return end - start; }
};

enum Flag : std::uint8_t {
    kFin = 0x01,
    kSyn = 0x02,
    kRst = 0x04,
    kPsh = 0x08,
    kAck = 0x10,
    kUrg = 0x20
};

inline constexpr std::uint32_t kHeaderSize = 20;
inline constexpr std::uint32_t kLongestHeader = 60;
inline constexpr std::uint32_t kLargestWindow = 65535;

struct Options {
    static constexpr unsigned kMostBlocks = 4;  // no more fit into a header

    std::uint16_t segment_size = 0;  // 0: not told
    std::optional<std::uint8_t> window_shift{};
    bool permits_blocks = false;
    std::uint8_t block_count = 0;
    std::array<Range, kMostBlocks> blocks{};

    std::uint32_t size() const;  // on the wire: a multiple of four
};

struct Header {
    sock::Endpoint source{}, destination{};
    Seq seq{}, ack{};
    std::uint8_t flags = 0;
    std::uint16_t window = 0;
    std::uint16_t urgent = 0;
    Options options{};

    bool has(std::uint8_t flag) const { return (flags & flag) != 0; }
};

// The header of a received segment, and in `size` how long it is. Nothing, and it is counted, when
// the segment is damaged.
std::optional<Header> read_header(const sock::Arrival& arrival, std::uint32_t* size);

// Sends the header with `length` bytes of `data` from `offset` on, and the options of the socket,
// which may be null. Nothing when there is no packet buffer; else the result of IP.
std::optional<int> transmit(const net_sock* so, const Header& header, const mbuf* data = nullptr,
                            std::uint32_t offset = 0, std::uint32_t length = 0);

}  // namespace tcp
