// The checksum under which deltas, images, sectors and files stand.
#pragma once

#include <cstdint>
#include <span>

namespace installer {

// The signature of earlier bytes, given as `seed`, is continued.
std::uint32_t kv_signature(std::span<const std::uint8_t> bytes, std::uint32_t seed);
inline std::uint32_t kv_crc(std::span<const std::uint8_t> bytes) { return kv_signature(bytes, 0); }

void kv_crc_select(std::uint32_t selector);  // 0: CRC-32; else CRC-32C

}  // namespace installer
