// The numbers of the property blob, common to the build step and the look-up.
#pragma once

#include <cstdint>

namespace property_blob {

// Stored types.
inline constexpr std::uint32_t kNumber = 0x02;
inline constexpr std::uint32_t kInlineBytes = 0x08;
inline constexpr std::uint32_t kText = 0x11;
inline constexpr std::uint32_t kStructure = 0x12;
inline constexpr std::uint32_t kWords = 0x14;
inline constexpr std::uint32_t kBytes = 0x18;

inline constexpr std::uint32_t kEndOfBlock = 0xFF00FF00;

// First record of a block with variants: words of {chip version, offset of the variant's block from
// the start of the device's}.
inline constexpr char kVariants[] = "DevCfgVersionInfo";

}  // namespace property_blob
