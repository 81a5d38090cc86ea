// A section's image and backup buffers, on the device's blocks. Positions count from the section's
// first byte.
#pragma once

#include <cstdint>

#include "m2m/fota/installer/format.h"

namespace installer {

// The last bytes of the last buffer, when the delta has marks: the tag, and the section's number.
inline constexpr std::uint8_t kMarkTag[] = {'K', 'V', 'L', 'T'};
inline constexpr std::uint32_t kMarkSize = 6;

// Reads leave the last error alone: what cannot be read is mostly what a power cut has left.
// `out` lies in a buffer of `allocate_buffer`.
[[nodiscard]] bool read_source(const Section& section, std::uint32_t position, Bytes out);
[[nodiscard]] bool read_target(const Section& section, std::uint32_t position, Bytes out);
// It may go on into the next buffer. A dry run reads nothing.
[[nodiscard]] bool read_backup(const Section& section, std::uint32_t buffer, std::uint32_t offset,
                               Bytes out);

// Those of its blocks that begin inside the new image.
[[nodiscard]] bool write_sector(const Section& section, std::uint32_t sector, Bytes data);
// A whole sector. The mark is put into `data`.
[[nodiscard]] bool write_backup(const Section& section, std::uint32_t buffer, Bytes data);

// `scratch` has a sector's size.
[[nodiscard]] bool blank_backup_blocks(Bytes scratch, std::uint32_t buffers);
[[nodiscard]] bool blank_internal_buffers(const Section& section, Bytes scratch);

}  // namespace installer
