// Frames on the wire: flag, address, control, one or two length octets, information, FCS, flag.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "m2m/at/cmux/cmux.h"

namespace cmux {

using Bytes = std::span<const std::uint8_t>;

// Bits of addresses, lengths and the types of control messages
inline constexpr std::uint8_t kLastOctet = 0x01;  // EA
inline constexpr std::uint8_t kCommand = 0x02;    // C/R

enum Control : std::uint8_t { kSabm = 0x3F, kUa = 0x73, kDm = 0x1F, kDisc = 0x53, kUih = 0xEF };

inline constexpr std::uint32_t kMostFraming = 7;  // octets around the information
inline constexpr std::uint32_t kLongestFrame = kCmuxLargestFrame + kMostFraming;

constexpr std::uint8_t address_of(std::uint32_t dlci) {
    return static_cast<std::uint8_t>(dlci << 2 | kLastOctet);
}

struct Frame {
    std::uint8_t address;
    std::uint8_t control;
    Bytes information = {};

    std::uint32_t dlci() const { return address >> 2; }
};

Bytes encode(const Frame& frame, std::span<std::uint8_t, kLongestFrame> to);

// Drops what is no good frame. The flag that closes one frame does not open the next.
class Receiver {
  public:
    void InitCMUXRx() { cmuxRxState = State::kHunt; }
    bool is_in_frame() const { return cmuxRxState != State::kHunt; }
    // The frame that this octet ends; its information is good until the next call.
    std::optional<Frame> take(std::uint8_t octet, std::uint32_t largest_information);

  private:
    enum class State : std::uint8_t { kHunt, kHeader, kSecondLength, kBody, kClosingFlag };

    void start_body(std::uint32_t largest_information);
    std::optional<Frame> checked() const;

    State cmuxRxState = State::kHunt;
    std::array<std::uint8_t, kLongestFrame> octets_{};  // without the flags
    std::uint32_t held_ = 0;
    std::uint32_t header_size_ = 0;
    std::uint32_t length_ = 0;
};

}  // namespace cmux
