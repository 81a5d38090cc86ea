// Cyclic redundancy checks. Lengths are in bits, but for the two 16-bit step forms. The result of a
// step is the seed of the next, so data in several buffers is checked piece by piece.
#pragma once

#include <cstdint>

std::uint16_t crc_16_calc(const void* data, std::uint16_t bits);
std::uint16_t crc_16_l_calc(const void* data, std::uint16_t bits);  // reflected
std::uint32_t crc_30_calc(const void* data, std::uint16_t bits);
std::uint32_t crc_30_step(std::uint32_t seed, const void* data, std::uint16_t bits);
std::uint16_t crc_16_step(std::uint16_t seed, const void* data, std::uint16_t bytes);
std::uint16_t crc_16_l_step(std::uint16_t seed, const void* data, std::uint32_t bytes);
std::uint32_t crc_32_calc(const void* data, std::uint16_t bits,
                          std::uint32_t seed);  // no inversion
