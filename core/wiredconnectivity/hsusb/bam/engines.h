// What the two ends of the trace connection know of each other.
#pragma once

#include <cstdint>

namespace hsu {

inline constexpr std::uint32_t kUsbBamBase = 0x01B04000;
inline constexpr std::uint32_t kPeerBamBase = 0x06064000;
inline constexpr std::uint32_t kThreshold = 16;

}  // namespace hsu
