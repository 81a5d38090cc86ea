// An image with deflated blocks has two forms: as it is stored, and laid open, with each block's
// plain bytes in its place. Sectors and signatures are those of the first, segments count in the
// second. Without blocks the two are the same.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "m2m/fota/installer/codec.h"
#include "m2m/fota/installer/format.h"

namespace installer {

// A deflate stream: a whole block of the table, or one chunk of it.
struct Block {
    Range stored, open;
    TypeWord type;
};

class BlockTable {
  public:
    using Form = Range Block::*;

    explicit BlockTable(std::uint32_t stored_size) : stored_size_(stored_size) {}
    [[nodiscard]] bool load(Stream& in, bool is_wrapped);  // into the arena

    // A position of one form in the other. One inside a block gives that block's beginning.
    std::uint32_t to_open(std::uint32_t at) const {
        return convert(at, &Block::stored, &Block::open);
    }
    std::uint32_t to_stored(std::uint32_t at) const {
        return convert(at, &Block::open, &Block::stored);
    }
    std::uint32_t open_size() const { return to_open(stored_size_); }
    std::uint32_t largest(Form form) const;

    // Calls `visit(piece, block)` along `bytes`; the block is null for what lies between blocks.
    template <typename Visit>
    bool each_piece(Form form, Range bytes, const Visit& visit) const {
        for (const Block* block = first_behind(bytes.begin, form); !bytes.empty();) {
            const bool has_block = block != blocks_.data() + blocks_.size();
            const Range next = has_block ? block->*form : Range{UINT32_MAX, UINT32_MAX};
            const bool is_inside = next.begin <= bytes.begin;
            const Range piece = bytes & (is_inside ? next : Range{0, next.begin});
            if (!visit(piece, is_inside ? block++ : nullptr)) return false;
            bytes.begin = piece.end;
        }
        return true;
    }

    // What has to be made of the open form, and read of the stored one, for such a piece.
    Range open_of(Range stored, const Block* block) const;
    Range stored_of(Range open, const Block* block) const;

    // Puts right the bytes that deflate does not give as they are stored.
    void patch(const Block& block, Bytes stored) const;

  private:
    const Block* first_behind(std::uint32_t at, Form form) const;  // the first that ends behind it
    std::uint32_t convert(std::uint32_t at, Form from, Form to) const;
    bool load_patches(Stream& in);

    std::uint32_t stored_size_;
    std::span<Block> blocks_;
    Bytes patches_;
};

// The memory in which blocks are opened and closed. It remembers the last of each image.
struct BlockWorkshop {
    [[nodiscard]] bool allocate_for(const BlockTable& old_blocks, const BlockTable& new_blocks);

    Codec codec;
    Bytes old_stored, old_open, new_open, new_stored;
    const Block* opened = nullptr;  // in `old_open`
    const Block* made = nullptr;    // in `new_stored`
};

}  // namespace installer
