// The first byte of every item: a major type in three bits, additional information in five.
#pragma once

#include <cstdint>

namespace tcbor {

enum MajorType : std::uint8_t {
    kMajorUnsigned = 0,
    kMajorNegative = 1,
    kMajorBytes = 2,
    kMajorText = 3,
    kMajorArray = 4,
    kMajorMap = 5,
    kMajorTag = 6,
    kMajorSimple = 7,
};

constexpr unsigned kMajorShift = 5;
constexpr std::uint8_t kInfoMask = 0x1F;

// Additional information below these is the argument itself.
constexpr std::uint8_t kOneByteFollows = 24;
constexpr std::uint8_t kTwoBytesFollow = 25;
constexpr std::uint8_t kFourBytesFollow = 26;
constexpr std::uint8_t kEightBytesFollow = 27;

}  // namespace tcbor
