// The framing of the GDB remote serial protocol: `$data#sum`, answered by `+` or `-`.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "core/mproc/rspcom/rspcom.h"

namespace rspcom {

inline constexpr std::uint8_t kAccepted = '+';
inline constexpr std::uint8_t kRefused = '-';

class PacketReader {
  public:
    enum class Found {
        kNothing,
        kPacket,
        kBadPacket,  // wrong check sum, or too long
        kRefusal,    // of the packet sent last
    };
    Found take(std::uint8_t byte);
    std::span<const std::uint8_t> packet() const { return {data_.data(), length_}; }

  private:
    enum class State { kOutside, kData, kSum };

    Found finish();

    State state_ = State::kOutside;
    std::array<std::uint8_t, kRspcomLongestPacket> data_;
    std::size_t length_ = 0;  // beyond the longest too
    std::uint8_t sum_ = 0;
    std::array<char, 2> digits_;
    std::size_t digit_count_ = 0;
};

// At most twice the data, and the frame around it.
using Framed = std::array<std::uint8_t, 2 * kRspcomLongestPacket + 4>;
std::size_t frame(std::span<const std::uint8_t> data, Framed& out);

}  // namespace rspcom
