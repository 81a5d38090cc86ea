// What the installer and its device services answer: 0, or a code with the top bit set.
#pragma once

#include <cstdint>

namespace installer {

using Result = std::uint32_t;

inline constexpr Result kOk = 0;
inline constexpr Result kFailure = 0x80000000;  // of a device service; also "not supported"
inline constexpr Result kBadParameter = 0x80000002;
inline constexpr Result kBadFormat = 0x8000000d;
inline constexpr Result kCorruptImage = 0x8000000e;
inline constexpr Result kWrongByteOrder = 0x80000010;
inline constexpr Result kNoRam = 0x8000001e;
inline constexpr Result kBadRam = 0x8000001f;
inline constexpr Result kNoMemory = 0x80000024;  // for blocks, or for a file of its own
inline constexpr Result kNoCallback = 0x8000002b;
inline constexpr Result kBackupUnaligned = 0x8000002c;
inline constexpr Result kStartUnaligned = 0x8000002d;
inline constexpr Result kBadOperation = 0x8000012d;
inline constexpr Result kUnsupportedCompression = 0x8000012e;
inline constexpr Result kTooFewBackupBlocks = 0x80000130;
inline constexpr Result kWrongBlockSize = 0x80000131;
inline constexpr Result kNoReverseUpdate = 0x80000132;
inline constexpr Result kFailSafeCompressed = 0x80000133;
inline constexpr Result kNoRamForDryRun = 0x80000137;
inline constexpr Result kBadFragmentCount = 0x8000013a;
inline constexpr Result kTooManyBuffers = 0x8000013b;
inline constexpr Result kCorruptDelta = 0x8000013c;
inline constexpr Result kNotOldImage = 0x8000013e;
inline constexpr Result kNotNewImage = 0x8000013f;
inline constexpr Result kNoBackupMark = 0x80000140;
inline constexpr Result kWrongVersion = 0x80000141;
inline constexpr Result kWrongScoutVersion = 0x80000142;
inline constexpr Result kNoSuchPartition = 0x80000143;
inline constexpr Result kNoRoom = 0x80000144;
inline constexpr Result kNoSuchFile = 0x80000145;  // this and the next: of a `FileDevice`
inline constexpr Result kAlreadyThere = 0x80000146;
inline constexpr Result kNotInDelta = 0x80010098;
inline constexpr Result kNoBackupSpace = 0x80010015;
inline constexpr Result kUnsupportedPartition = 0x800100f6;

inline constexpr Result kGeneralFailure = 0xFFFFFFFF;
inline constexpr Result kBadBlock = kGeneralFailure;  // compressed data do not give what was said

}  // namespace installer
