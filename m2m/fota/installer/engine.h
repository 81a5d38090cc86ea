// The image engine: one delta, for one raw partition.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/installer/context.h"

namespace installer {

// The delta lies at `delta_base`, the image at `start_address` of its partition. With a
// `backup_file` the buffers live there, and a block is as large as a sector.
Result kv_image_update_start(const Device& device, std::uint32_t start_address, Bytes ram,
                             std::span<const std::uint32_t> backup_blocks, std::uint32_t operation,
                             FileHandle backup_file = kNoFile);

}  // namespace installer
