// An image with its deflated blocks laid open.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "m2m/fota/make_package/delta_writer.h"

namespace fota::delta {

class OpenImage {
  public:
    // A block that no level of zlib gives back, but for a few bytes, stays closed.
    OpenImage(std::string_view image, const std::vector<DeltaOptions::Range>& blocks);

    // What is made or read in one go: a block, or what one sector has between blocks.
    struct Unit {
        std::uint32_t left;  // bytes, from the position asked for
        std::uint32_t first_sector, last_sector;
    };
    Unit unit_at(std::uint32_t position, std::uint32_t sector_size) const;

    std::string table() const;
    std::uint32_t ram() const;  // that the installer takes for the table and a block

    std::string bytes;

  private:
    struct Block {
        DeltaOptions::Range stored, open;
        int level;
    };

    std::vector<Block> blocks_;
    std::string patches_;
};

}  // namespace fota::delta
