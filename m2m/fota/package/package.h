// The update package: a header, a header for each image, and the images' payloads. Offsets count
// from the package's first byte. docs/update.md has the layout.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "m2m/fota/package/partitions.h"
#include "m2m/fota/package/sha256.h"

namespace fota {

enum AgentType : std::uint16_t {
    kRawAgent = 0,
    kPackedAgent = 1,
    kDeltaAgent = 2,
    kCustomisationAgent = 3,
    kSpecialAgent = 5,
    kNoAgent = 1000,
};

inline constexpr int kKcfProfiles = 5;

inline constexpr char kPackageTag[8] = "UPD_PKG";
inline constexpr std::uint16_t kLoadUpdatedApps = 0xAABB;
inline constexpr std::uint16_t kSkipBackupRestore = 0xCCDD;

// A packed payload: the magic, four bytes that are not read, then chunks. Each has its unpacked and
// its packed length in 32 bits and then the bytes, as LZO1X; two lengths of 0 are the end.
inline constexpr char kPackedMagic[12] = "CompressorX";
inline constexpr std::uint32_t kPackedHeadSize = 16;
inline constexpr std::uint32_t kChunkHeadSize = 8;

}  // namespace fota

struct upd_pkg_header {
    static constexpr std::uint32_t kSize = 480;
    static constexpr std::uint32_t kCheckedFrom = 446;

    char tag[8];  // none of the three texts need have an end
    char source_baseline[64];
    char target_baseline[64];
    fota::Digest sha256;  // of `checked_length` bytes from `kCheckedFrom` on
    std::uint32_t checked_length;
    std::uint16_t image_count;

    bool has_tag() const { return std::ranges::equal(tag, fota::kPackageTag); }

    static upd_pkg_header decode(std::span<const std::uint8_t, kSize> bytes);
    void encode(std::span<std::uint8_t, kSize> bytes) const;  // leaves the gaps as they are
};

// Its switches are on when they are 1.
struct upd_pkg_image_header {
    static constexpr std::uint32_t kSize = 256;
    static constexpr std::uint32_t offset(std::uint32_t index) {
        return upd_pkg_header::kSize + kSize * index;
    }

    std::uint16_t partition;
    // The partition's first bytes, before and after the update.
    std::uint32_t source_length;
    std::uint32_t target_length;
    fota::Digest source_sha256;
    fota::Digest target_sha256;
    std::uint32_t payload_length;
    std::uint32_t payload_offset;
    std::uint16_t agent_type;
    std::uint16_t check_source;
    std::uint16_t check_target;
    std::uint16_t install;
    std::uint16_t reboot_after;
    std::uint16_t keep_kcf;        // 0: the special-case agent erases profiles
    std::uint16_t apps_marker;     // fota::kLoadUpdatedApps
    std::int16_t kcf_erase_from;   // the first of these; fota::kKcfProfiles: none
    std::uint16_t restore_marker;  // fota::kSkipBackupRestore

    static upd_pkg_image_header decode(std::span<const std::uint8_t, kSize> bytes);
    void encode(std::span<std::uint8_t, kSize> bytes) const;

    bool writes_partition() const { return agent_type <= fota::kDeltaAgent; }
};
