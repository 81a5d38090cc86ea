// What all parts of a run share. A step that fails leaves its code in `vcmG.last_error` and answers
// false; the first code stays.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "m2m/fota/installer/device.h"

namespace installer {

using Bytes = std::span<std::uint8_t>;

inline constexpr char kVersionText[] = "10.6.2.1";
inline constexpr std::uint32_t kProtocolVersion = 0x106101;
inline constexpr std::uint32_t kScoutVersion = 0x104000;
inline constexpr std::uint8_t kBlank = 0xFF;

enum RunFlag : std::uint32_t {
    kCompressionType = 0x1F,
    kSeveralSections = 0x40,
    kMarks = 0x80,
    kSkipTargetWrites = 0x200,
    kSkipBackupWrites = 0x400,
    kNoProgress = 0x800,
    kNoScout = 0x1000,
    kVerbose = 0x2000,
    kTraceDeltaSignature = 0x4000,
    kTraceSectorChecks = 0x8000,
    kTraceDeltaReads = 0x10000,
    kTraceSourceReads = 0x20000,
    kTraceBackupReads = 0x40000,
    kTraceTargetWrites = 0x80000,
    kTraceBackupWrites = 0x100000,
    kTraceFiles = 0x200000,
    kTraceArena = 0x800000,
    kTraceWorkers = 0x1000000,
    kVerifyBackups = 0x2000000,
    kDeviceBits = 0x7FFFF00,  // these stay from one header to the next
    kStreamsFrontToBack = 0x8000000,
    kVerifyUnchanged = 0x10000000,
    kFailSafe = 0x20000000,
    kLittleEndian = 0x80000000,
};

enum DeltaFlag : std::uint32_t {
    kReverseDelta = 0x1,
    kFileTree = 0x80,
    kLastPart = 0x100,
    kSeveralPartitions = 0x200,
    kKickWhileSigning = 0x400,
    kWatchdogOption2 = 0x800,
    kKickWhilePlanning = 0x1000,
    kStoredBody = 0x4000,
    kCastagnoli = 0x8000,
    kNoBackups = 0x20000,
    kOffsetsInSectors = 0x40000,
    kFileSystemImageDelta = 0x80000,
};

struct Context {
    Device device;
    Result last_error = kOk;
    std::uint32_t operation = kCheckRun;
    std::uint32_t run_flags = 0;
    std::uint32_t delta_flags = 0;

    std::uint32_t block_size = 0;
    std::uint32_t sector_size = 0;
    std::uint32_t num_sections = 1;
    std::uint32_t current_section = 0;

    bool uses_backups = false;
    std::span<const std::uint32_t> backup_table;  // the device's blocks
    FileHandle backup_file = kNoFile;             // or the file that stands for them
    bool is_first_write = true;
};

extern Context vcmG;
extern std::uint64_t delta_base;  // where the delta of the current partition begins

inline bool is_set(RunFlag flag) { return (vcmG.run_flags & flag) != 0; }
inline bool is_set(DeltaFlag flag) { return (vcmG.delta_flags & flag) != 0; }
inline bool ok() { return vcmG.last_error == kOk; }

bool fail(Result code);
[[gnu::format(printf, 2, 3)]] bool fail(Result code, const char* format, ...);  // and traces
inline Result take_error() { return std::exchange(vcmG.last_error, kOk); }  // to try another way
inline bool check(Result answer) { return answer == kOk || fail(answer); }

[[gnu::format(printf, 1, 2)]] void trace(const char* format, ...);
[[gnu::format(printf, 2, 3)]] void trace_if(RunFlag flag, const char* format, ...);

bool kick_watchdog();
inline bool kick_watchdog_if(DeltaFlag option) { return !is_set(option) || kick_watchdog(); }

// From `delta_base` on. After a failure nothing is read any more.
[[nodiscard]] bool read_delta(std::uint64_t offset, Bytes out);

constexpr std::uint32_t pieces(std::uint32_t size, std::uint32_t piece) {  // that cover `size`
    return size / piece + (size % piece != 0);
}

}  // namespace installer
