// Whether a delta is one for this installer, and whole.
#pragma once

#include "m2m/fota/installer/format.h"

namespace installer {

// Of the delta at `delta_base`. A delta with any device bit among its flags asks for a test of the
// free memory, and gets it with `may_test_ram`.
[[nodiscard]] bool kv_check_versions(const kv_delta_header& header, bool may_test_ram,
                                     std::uint32_t operation);

// Reads the header at `delta_base`, and makes all checks.
[[nodiscard]] bool read_checked_header(std::uint32_t operation, Header* header);

// A whole file system as one image cannot be installed.
[[nodiscard]] bool refuse_file_system_image(const kv_delta_header& header);

inline bool is_image_delta(const kv_delta_header& header) {
    return (header.runtype_flags & (kFileTree | kLastPart | kSeveralPartitions)) == 0;
}

// The last part of a delta with several may be no more than the names of their partitions.
inline constexpr std::uint32_t kNameListOffset = 48;
inline bool is_name_list(const kv_delta_header& header) {
    return (header.runtype_flags & (kFileTree | kLastPart)) == kLastPart;
}

}  // namespace installer
