// Random numbers that are good for secrets. The secure world is the source of all.
//
// `ssl_tz_prng_get` asks it each time, and so waits for a secure call that is under way: for keys
// and nonces that are kept. The others come from the firmware's own generator, which only their
// first draw seeds there: for whoever holds a lock that others need.
//
// For any thread, at any time of the start-up.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t kLongestRandomDraw = 512;

[[nodiscard]] int ssl_tz_prng_get(std::uint32_t length, void* buffer);  // 0 or -1

[[nodiscard]] int secure_random_bytes(std::uint32_t length, void* buffer);  // 0 or -1
std::uint32_t secure_random_u32();  // 0 while the generator cannot be seeded
std::uint32_t secure_random_range(std::uint32_t low, std::uint32_t high);  // both included
