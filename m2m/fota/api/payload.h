// A raw or packed payload as the blocks that it makes of its partition. The check proves what the
// agents install, so both read through this.
#pragma once

#include <cstdint>
#include <optional>

#include "m2m/fota/base.h"
#include "m2m/fota/package/package.h"
#include "m2m/fota/package/sha256.h"
#include "m2m/m2mb/os/owned.h"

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
    std::uint32_t most_blocks() const { return target_.size() / block_size(); }

    // To read a block again: how much of the payload lies before it.
    std::uint32_t taken() const { return taken_; }
    void go_to(std::uint32_t block, std::uint32_t taken);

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
                             const std::optional<upd_pkg_image_header>& image = std::nullopt);

    [[nodiscard]] bool read(std::uint32_t offset, void* out, std::uint32_t size);

  private:
    const Payload::Block* block_at(std::uint32_t offset);  // null: behind the payload

    const std::uint32_t partition_;
    std::optional<Payload> payload_;
    Payload::Block block_{};                 // without bytes, none is at hand
    m2mb::Ptr<std::uint32_t[]> beginnings_;  // of blocks in the payload
    std::uint32_t last_known_ = 0;           // of these
    std::uint32_t end_ = 0;                  // of the payload in the partition, as far as is known
};

// A delta's payload is judged by its installer, which also foretells the digest of the partition's
// first `length` bytes; none: it cannot. Until it has registered, no delta passes the check.
using DeltaCheck = bool (*)(const upd_pkg_image_header& image, FuturePartition& content,
                            std::uint32_t length, std::optional<Digest>* target);
void register_delta_check(DeltaCheck can_install);

}  // namespace fota
