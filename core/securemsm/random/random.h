// Random numbers from the secure world: the firmware's only source of them.
//
// For any thread, at any time of the start-up. A draw waits for a secure call that is under way.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t kLongestRandomDraw = 512;

[[nodiscard]] int ssl_tz_prng_get(std::uint32_t length, void* buffer);  // 0 or -1

std::uint32_t secure_random_u32();  // 0 when the secure call fails
std::uint32_t secure_random_range(std::uint32_t low, std::uint32_t high);  // both included
