#include "m2m/fota/api/payload.h"

#include <lzo/lzo1x.h>

#include <algorithm>

#include "platform/bytes/bytes.h"

namespace fota {

Payload::Payload(const upd_pkg_image_header& image)
    : image_(image), target_(image.partition), fault_(open()) {}

Payload::Fault Payload::open() {
    const bool is_raw = image_.agent_type == kRawAgent;
    if (is_raw && image_.payload_length == 0) return Fault::kEmpty;
    if (is_protected(image_.partition) || !target_.ok()) return Fault::kNoTarget;
    block_ = erased_buffer(block_size());
    if (block_ == nullptr) return Fault::kNoBlockMemory;
    if (is_raw) {  // what cannot be finished is not begun
        if (!area_.holds(image_.payload_offset, image_.payload_length)) return Fault::kUnreadable;
        return target_.holds(0, image_.payload_length) ? Fault::kNone : Fault::kNoPlace;
    }
    if (lzo_init() != LZO_E_OK) return Fault::kNoLibrary;
    char head[kPackedHeadSize];
    if (!take(head, sizeof head)) return Fault::kMagicUnreadable;
    return std::memcmp(head, kPackedMagic, sizeof kPackedMagic) == 0 ? Fault::kNone
                                                                     : Fault::kWrongMagic;
}

bool Payload::take(void* out, std::uint32_t size) {
    const std::uint64_t offset = std::uint64_t{image_.payload_offset} + taken_;
    if (size > image_.payload_length - taken_ || !area_.holds(offset, size)) return false;
    taken_ += size;
    return m2mb_fota_base_partition_data_read(kPackageArea, offset, out, size);
}

bool Payload::next(Block* block) {
    if (fault_ != Fault::kNone) return false;
    *block = {
        .bytes = block_.get(), .size = 0, .offset = made_, .source_offset = 0, .source_size = 0};
    fault_ = image_.agent_type == kRawAgent ? next_raw(block) : next_packed(block);
    if (fault_ != Fault::kNone || block->size == 0) return false;
    if (made_ % block_size() != 0 || !target_.holds(made_, block_size())) {
        fault_ = Fault::kNoPlace;
        return false;
    }
    std::fill(block_.get() + block->size, block_.get() + block_size(), kErased);
    block->source_offset = image_.payload_offset + taken_ - block->source_size;
    made_ += block->size;
    return true;
}

Payload::Fault Payload::next_raw(Block* block) {
    block->size = block->source_size = std::min(block_size(), image_.payload_length - taken_);
    return block->size == 0 || take(block_.get(), block->size) ? Fault::kNone : Fault::kUnreadable;
}

Payload::Fault Payload::next_packed(Block* block) {
    std::uint8_t head[kChunkHeadSize];
    if (!take(head, sizeof head)) return Fault::kChunkHeadUnreadable;
    ByteReader in(head);
    const std::uint32_t size = in.le32(), packed_size = in.le32();
    if (size == 0 && packed_size == 0) return Fault::kNone;
    if (size == 0 || size > block_size() || packed_size == 0) return Fault::kNotUnpacked;
    if (packed_size > image_.payload_length - taken_) return Fault::kUnreadable;
    const Buffer packed = erased_buffer(packed_size);
    if (packed == nullptr) return Fault::kNoChunkMemory;
    if (!take(packed.get(), packed_size)) return Fault::kUnreadable;
    lzo_uint made = size;
    const int result =
        lzo1x_decompress_safe(packed.get(), packed_size, block_.get(), &made, nullptr);
    if (result != LZO_E_OK || made != size) return Fault::kNotUnpacked;
    block->size = size;
    block->source_size = packed_size;
    return Fault::kNone;
}

void Payload::go_to(std::uint32_t block, std::uint32_t taken) {
    made_ = block * block_size();
    taken_ = taken;
    fault_ = Fault::kNone;
}

FuturePartition::FuturePartition(std::uint32_t partition,
                                 const std::optional<upd_pkg_image_header>& image)
    : partition_(partition) {
    if (!image) return;
    payload_.emplace(*image);
    if (payload_->fault() != Payload::Fault::kNone) return;
    const std::uint32_t count = payload_->most_blocks() + 1;
    beginnings_.reset(static_cast<std::uint32_t*>(m2mb_os_malloc(count * sizeof(std::uint32_t))));
    if (beginnings_ == nullptr) return;
    beginnings_[0] = payload_->taken();
    end_ = UINT32_MAX;
}

// A packed payload is unpacked from its front, but never twice to find a block.
const Payload::Block* FuturePartition::block_at(std::uint32_t offset) {
    if (offset >= end_) return nullptr;
    const std::uint32_t size = payload_->block_size(), wanted = offset / size;
    if (block_.size != 0 && block_.offset / size == wanted) return &block_;
    std::uint32_t number = std::min(wanted, last_known_);
    for (payload_->go_to(number, beginnings_[number]); payload_->next(&block_); ++number) {
        beginnings_[number + 1] = payload_->taken();
        last_known_ = std::max(last_known_, number + 1);
        if (number == wanted) return &block_;
    }
    block_.size = 0;
    end_ = number * size;
    return nullptr;
}

bool FuturePartition::read(std::uint32_t offset, void* out, std::uint32_t size) {
    for (auto* to = static_cast<std::uint8_t*>(out); size != 0;) {
        const Payload::Block* const block = block_at(offset);
        if (block == nullptr) {
            return m2mb_fota_base_partition_data_read(partition_, offset, to, size);
        }
        const std::uint32_t from = offset - block->offset;
        const std::uint32_t count = std::min(size, payload_->block_size() - from);
        to = std::copy_n(block->bytes + from, count, to);
        offset += count;
        size -= count;
    }
    return true;
}

}  // namespace fota
