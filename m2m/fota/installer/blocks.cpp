/*
 * Reads the table of deflated blocks from a delta and converts positions between the stored and
 * the open form of an image. `load` turns the entries into `Block`s that ascend and do not overlap
 * in either form, and the lookups rely on that order for their binary search. Between blocks both
 * forms have the same length, so the end of the nearest block before a position is enough to
 * convert it. `load_patches` checks the patch records once, and `patch` walks them again for a
 * single block. `BlockWorkshop` sizes its buffers by the largest blocks of both tables, so these
 * have to be loaded first.
 */
#include "m2m/fota/installer/blocks.h"

#include "m2m/fota/installer/arena.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

// The top bit of an entry's size word: 0x800003E8 means 1000 plain bytes in one stream, 0x000001F4
// means 500 bytes in chunks.
constexpr std::uint32_t kWholeBlock = 0x80000000;
constexpr std::uint32_t kLargestImage = 0x7FFFFFFF;

struct Entry {
    TypeWord type;
    std::uint32_t gap, plain_size, stored_size;
    std::uint32_t chunk_size;  // the plain size, for one piece
    bool is_chunked;

    std::uint32_t chunks() const { return pieces(plain_size, chunk_size); }
};

bool read_entry(Stream& in, std::uint32_t chunk_size, Entry* entry) {
    entry->type = {in.le16()};
    entry->gap = in.le32();
    const std::uint32_t size = in.le32();
    entry->stored_size = in.le32();
    entry->plain_size = size & ~kWholeBlock;
    entry->is_chunked = (size & kWholeBlock) == 0;
    entry->chunk_size = entry->is_chunked ? chunk_size : entry->plain_size;
    if (!ok() || entry->plain_size == 0 || entry->chunk_size == 0 ||
        entry->type.level() > Z_BEST_COMPRESSION) {
        return fail(kBadFormat);
    }
    return handlers_of(entry->type) != nullptr ||
           fail(kUnsupportedCompression, "Kivra: Unsupported compression type %d\n",
                entry->type.type());
}

// Which chunks are marked means nothing to this installer.
bool skip_marks(Stream& in, std::uint64_t chunks) {
    // The runs have to add up to exactly the number of chunks: for three chunks, 1 and 2 fit, but
    // 1 and 3 are refused. Chunks that were left plain count too, whole blocks do not.
    while (ok() && chunks != 0) {
        const std::uint32_t run = in.u();
        if (run > chunks) return fail(kBadFormat);
        chunks -= run;
    }
    return ok();
}

// Calls `visit(position, bytes)`. Whether the records are whole.
template <typename Visit>
bool each_patch(Bytes records, const Visit& visit) {
    ByteReader in(records);
    while (in.ok() && in.left() != 0) {
        const std::uint32_t position = in.le32();
        visit(position, in.bytes(in.le16()));
    }
    return in.ok();
}

}  // namespace

bool BlockTable::load(Stream& in, bool is_wrapped) {
    std::span<Entry> entries;
    const std::uint32_t count = in.le16();
    const std::uint32_t chunk_size = in.le32();
    if (!allocate(&entries, count)) return false;
    std::uint64_t chunks = 0, whole_blocks = 0;
    for (Entry& entry : entries) {
        if (!read_entry(in, chunk_size, &entry)) return false;
        if (is_wrapped) entry.type.word |= TypeWord::kWrapped;
        (entry.is_chunked ? chunks : whole_blocks) += entry.chunks();
    }
    // Bounds the allocation by what the stream can still describe: a chunk has its stored size
    // there unless it is the last of its entry, and `count` allows for those last ones. Otherwise
    // a few bytes could ask for billions of blocks.
    if (chunks > in.left() / 2 + count) return fail(kBadFormat);
    if (!allocate(&blocks_, chunks + whole_blocks)) return false;

    std::size_t used = 0;
    std::uint64_t stored = 0, open = 0;
    for (const Entry& entry : entries) {
        stored += entry.gap;
        open += entry.gap;
        std::uint32_t stored_left = entry.stored_size;
        for (std::uint32_t plain_left = entry.plain_size; plain_left != 0;) {
            const std::uint32_t plain = std::min(plain_left, entry.chunk_size);
            // The last chunk has no size in the stream and takes what remains of the entry: 300
            // stored bytes with sizes 50 and 200 leave 50. If nothing remains, the zero is
            // refused.
            const std::uint32_t size = plain == plain_left ? stored_left : in.w();
            // The test of `stored + size` has to come before the subtraction, which would wrap
            // otherwise. What follows this piece is counted as plain to get the least open size.
            if (size == 0 || size > stored_left || stored + size > stored_size_ ||
                open + plain + (stored_size_ - stored - size) > kLargestImage) {
                return fail(kBadFormat);
            }
            // Such a chunk gets no block and merges into the plain stretch around it, since its
            // length is the same in both forms. A shorter last chunk gets a block even if its two
            // sizes are equal.
            const bool is_left_plain = entry.is_chunked && size == chunk_size && size == plain;
            if (!is_left_plain) {
                blocks_[used++] = {{std::uint32_t(stored), std::uint32_t(stored + size)},
                                   {std::uint32_t(open), std::uint32_t(open + plain)},
                                   entry.type};
            }
            stored += size;
            open += plain;
            stored_left -= size;
            plain_left -= plain;
        }
    }
    blocks_ = blocks_.first(used);
    return skip_marks(in, chunks) && load_patches(in);
}

bool BlockTable::load_patches(Stream& in) {
    const std::uint32_t size = in.le32();
    if (size > in.left()) return fail(kBadFormat);
    // Walking the records with an empty visitor finds a truncated one now, so `patch` need not
    // look at the result.
    return allocate(&patches_, size) && in.read(patches_) &&
           (each_patch(patches_, [](auto, auto) {}) || fail(kBadFormat));
}

std::uint32_t BlockTable::largest(Form form) const {
    std::uint32_t size = 0;
    for (const Block& block : blocks_) size = std::max(size, (block.*form).size());
    return size;
}

Range BlockTable::open_of(Range stored, const Block* block) const {
    if (block != nullptr) return block->open;
    const std::uint32_t begin = to_open(stored.begin);
    return {begin, begin + stored.size()};
}

Range BlockTable::stored_of(Range open, const Block* block) const {
    if (block != nullptr) return block->stored;
    const std::uint32_t begin = to_stored(open.begin);
    return {begin, begin + open.size()};
}

void BlockTable::patch(const Block& block, Bytes stored) const {
    each_patch(patches_, [&](std::uint32_t position, std::span<const std::uint8_t> bytes) {
        // Records carry positions in the stored image and may miss the block or cross its edge.
        // For a block stored at 100 to 400, four bytes at 398 give their first two.
        const Range part = block.stored & Range{position, position + bytes.size()};
        if (part.empty()) return;
        std::ranges::copy(bytes.subspan(part.begin - position, part.size()),
                          slice(stored, block.stored.begin, part).begin());
    });
}

const Block* BlockTable::first_behind(std::uint32_t at, Form form) const {
    // A position equal to a block's end already belongs to what follows that block.
    return std::upper_bound(
        blocks_.data(), blocks_.data() + blocks_.size(), at,
        [=](std::uint32_t position, const Block& block) { return position < (block.*form).end; });
}

std::uint32_t BlockTable::convert(std::uint32_t at, Form from, Form to) const {
    const Block* const next = first_behind(at, from);
    // With a block stored at 100 to 400 and open at 100 to 1100, stored position 250 gives 100,
    // and 450 gives 1100 + 50 = 1150. Before the first block nothing has shifted yet.
    if (next != blocks_.data() + blocks_.size() && (next->*from).begin <= at) {
        return (next->*to).begin;
    }
    return next == blocks_.data() ? at : (next[-1].*to).end + (at - (next[-1].*from).end);
}

bool BlockWorkshop::allocate_for(const BlockTable& old_blocks, const BlockTable& new_blocks) {
    const std::uint32_t old_size = old_blocks.largest(&Block::open);
    const std::uint32_t new_size = new_blocks.largest(&Block::open);
    if (old_size == 0 && new_size == 0) return true;
    Bytes ram;
    // One codec serves both directions. The memory for deflating is the larger of the two, so it
    // is taken as soon as there are new blocks to make.
    if (allocate(&ram, new_size != 0 ? Codec::kDeflateRam : Codec::kInflateRam) &&
        allocate_buffer(&old_stored, old_blocks.largest(&Block::stored)) &&
        allocate_buffer(&old_open, old_size) && allocate_buffer(&new_open, new_size) &&
        allocate_buffer(&new_stored, new_blocks.largest(&Block::stored))) {
        codec.use(ram);
        return true;
    }
    return false;
}

}  // namespace installer
