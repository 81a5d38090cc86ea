// The file engine rebuilds one file from its old version and its own delta, region by region.
#pragma once

#include <cstdint>

#include "m2m/fota/installer/file_io.h"
#include "m2m/fota/installer/stream.h"
#include "m2m/fota/package/delta_header.h"

namespace installer {

inline constexpr std::uint32_t kUpdateUnchecked = 400;  // as `kUpdateWithoutScout`

struct FileDelta {
    kv_delta_header header;  // with the flag `kNoBackups`, the target is another file
    StreamPlace rest;        // what follows it
    std::uint32_t source_sig, target_sig;
};

// The operations that verify look at the one file that they name, and `kDump` at none. A file that
// is the target already is left alone. The caller cuts a file that has shrunk.
[[nodiscard]] bool kv_update_engine(const FilePair& files, const FileDelta& delta,
                                    std::uint32_t operation, std::uint64_t available_slots);

}  // namespace installer
