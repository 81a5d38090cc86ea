// The time as customer modules ask for it; the form for callers inside the image.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t kDxiTimeStamp = 16;   // 64 bits
inline constexpr std::uint32_t kDxiTimeMs = 17;      // 64 bits
inline constexpr std::uint32_t kDxiTimeSecs = 18;    // 32 bits
inline constexpr std::uint32_t kDxiTimeJulian = 19;  // a calendar record

// Writes the value of that type and nothing behind it. 0, or -2 for a null pointer or another type.
std::int32_t dxi_time_get_kernel(std::uint32_t type, void* out);
