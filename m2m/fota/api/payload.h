// A raw or packed payload as the blocks that it makes of its partition. The check proves what the
// agents install, so both read through this.
#pragma once

#include <cstdint>
#include <optional>

#include "m2m/fota/base.h"
#include "m2m/fota/package/package.h"
#include "m2m/fota/package/sha256.h"

namespace fota {

class Payload {
  public:
    enum class Fault {
        kNone,
        kEmpty,
        kNoTarget,
        kNoLibrary,
        kMagicUnreadable,
        kWrongMagic,
        kChunkHeadUnreadable,  // also: it lies behind the payload's end, here and below
        kUnreadable,
        kNoChunkMemory,
        kNoBlockMemory,
        kNotUnpacked,  // also: it is more than a block
        kNoPlace,      // behind the partition's end, or behind a chunk that was less than a block
    };

    struct Block {
        const std::uint8_t* bytes;                 // a whole block, filled up with 0xFF
        std::uint32_t size;                        // without these
        std::uint32_t offset;                      // in the image's partition
        std::uint32_t source_offset, source_size;  // what was read of the package area
    };

    explicit Payload(const upd_pkg_image_header& image);

    // False at the end, and after a fault. The block is good until the next call.
    [[nodiscard]] bool next(Block* block);
    Fault fault() const { return fault_; }
    std::uint32_t block_size() const { return target_.block_size(); }

  private:
    Fault open();
    Fault next_raw(Block* block);
    Fault next_packed(Block* block);
    bool take(void* out, std::uint32_t size);

    const upd_pkg_image_header image_;
    const Partition area_{kPackageArea}, target_;
    Buffer block_;
    std::uint32_t taken_ = 0, made_ = 0;
    Fault fault_;
};

// A partition as it will be when `image`, a raw or packed one, has been installed. Without an image
// it is the partition as it is.
class FuturePartition {
  public:
    explicit FuturePartition(std::uint32_t partition,
                             std::optional<upd_pkg_image_header> image = std::nullopt)
        : partition_(partition), image_(std::move(image)) {}

    [[nodiscard]] bool read(std::uint32_t offset, void* out, std::uint32_t size);
    bool is_future() const { return image_.has_value(); }

  private:
    const Payload::Block* block_at(std::uint32_t offset);  // null: behind the payload

    const std::uint32_t partition_;
    const std::optional<upd_pkg_image_header> image_;
    std::optional<Payload> payload_;
    Payload::Block block_{};
};

// A delta's payload is judged by its installer, which also foretells the digest of the partition's
// first `length` bytes; none: it cannot. Until it has registered, no delta passes the check.
using DeltaCheck = bool (*)(const upd_pkg_image_header& image, FuturePartition& content,
                            std::uint32_t length, std::optional<Digest>* target);
void register_delta_check(DeltaCheck can_install);

}  // namespace fota
