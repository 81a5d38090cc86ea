/*
 * Lends pieces of varying size from one area. The pieces lie end to end, each led by its size, so
 * a walk adds sizes from one to the next. Releasing only clears a bit; neighbouring free pieces
 * are joined later, by the walks that look for room or count it. Requests that find none wait with
 * a Request on their own stack, which serve fills in when memory comes back or the order of
 * waiters changes.
 */
#include <algorithm>

#include "platform/kernel/pools.h"

namespace kernel {
namespace {

// Before every piece of the area. The caller may overwrite it, so each step is checked.
struct Piece {
    std::uint32_t size;  // with this; the lowest bit says that it is in use
    std::uint32_t mark;
};
// Sizes are multiples of 4, which leaves this bit free.
constexpr std::uint32_t kUsed = 1;
// 16 bytes: a smaller remainder is not split off but stays with the block. It is also the smallest
// area that makes a pool.
constexpr std::uint32_t kSmallestRest = sizeof(Piece) + 8;

struct BytePoolRecord final : Record {
    static constexpr Kind kKind = Kind::kBytePool;

    // With another waiter in front, its request may fit where the former one did not.
    void waiters_changed() override { serve(); }

    Piece* at(std::uint32_t offset) const { return reinterpret_cast<Piece*>(area + offset); }

    // The size of the piece there; 0 when it cannot be one.
    std::uint32_t size_at(std::uint32_t offset) const {
        // A result other than 0 is at least 8, so every walk moves on, and it ends within the
        // area. At offset 96 of 128 bytes, a size of 40 is refused because only 32 are left. The
        // offset must not exceed the pool's bytes, or the subtraction wraps.
        const std::uint32_t size = at(offset)->size & ~kUsed;
        const bool sound = size >= sizeof(Piece) && size % 4 == 0 && size <= bytes - offset;
        return sound ? size : 0;
    }

    // Joins the free pieces that follow each other from there on.
    std::uint32_t join(std::uint32_t offset) {
        // Only for a free piece, since the size is written back without the used bit. Free pieces
        // of 24 and 16 bytes before a used one become one of 40. If a later size is unsound, the
        // result is 0 and the first header stays unchanged.
        std::uint32_t size = size_at(offset);
        while (size != 0 && offset + size < bytes && !(at(offset + size)->size & kUsed)) {
            const std::uint32_t next = size_at(offset + size);
            if (next == 0) return 0;
            size += next;
        }
        if (size != 0) at(offset)->size = size;
        return size;
    }

    void* take(std::uint32_t offset, std::uint32_t size, std::uint32_t wanted) {
        // The size must be at least what is wanted, or this wraps. From 40 bytes, 24 leave 16,
        // which become a free piece; 28 would leave 12, so all 40 are given.
        if (size - wanted >= kSmallestRest) {
            at(offset + wanted)->size = size - wanted;
            size = wanted;
        }
        *at(offset) = {size | kUsed, pool_mark(*this)};
        return at(offset) + 1;
    }

    // The first piece that fits, or null. So what is kept for long gathers at the area's beginning,
    // and its end stays in one piece for large requests.
    void* allocate(std::uint32_t wanted) {
        for (std::uint32_t offset = first_free; offset < bytes;) {
            const bool used = at(offset)->size & kUsed;
            const std::uint32_t size = used ? size_at(offset) : join(offset);
            // Without a sound size the next piece cannot be found, so the search ends here.
            if (size == 0) return nullptr;
            if (!used && size >= wanted) return take(offset, size, wanted);
            // Moves on only over used pieces that follow each other from first_free. No free piece
            // may lie before it: the search would miss that piece, and a join from there could
            // swallow the piece at which first_free stands.
            if (used && offset == first_free) first_free += size;
            offset += size;
        }
        return nullptr;
    }

    void release(std::uint32_t offset) {
        at(offset)->size &= ~kUsed;
        first_free = std::min(first_free, offset);
        serve();
    }

    void serve();

    std::byte* area = nullptr;
    std::uint32_t bytes = 0;
    std::uint32_t first_free = 0;  // or a piece before it
    bool serving = false;
};

struct Request {
    std::uint32_t size;
    void* block;
};

// Strictly in turn: a large request is not overtaken for ever by small ones that wait behind it.
void BytePoolRecord::serve() {
    // Ending a wait can lead back here through waiters_changed. The inner call returns at once,
    // and the loop goes on with whoever is first by then.
    if (serving) return;
    serving = true;
    while (ThreadRecord* waiter = waiters.first()) {
        auto& request = *static_cast<Request*>(waiter->request);
        request.block = allocate(request.size);
        if (request.block == nullptr) break;
        end_wait(*waiter, kSuccess);
    }
    serving = false;
}

// Null unless the block lies in the area, has a sound size and is in use. The bounds come first
// because size_at relies on an offset inside the pool. A second release is refused as long as the
// bit that the first one cleared is still clear.
BytePoolRecord* pool_of(const void* block) {
    auto* record = find_pool<BytePoolRecord>(block);
    if (record == nullptr) return nullptr;
    const auto* start = static_cast<const std::byte*>(block) - sizeof(Piece);
    const bool inside = start >= record->area && start < record->area + record->bytes;
    if (!inside || record->size_at(start - record->area) == 0) return nullptr;
    return (static_cast<const Piece*>(block)[-1].size & kUsed) != 0 ? record : nullptr;
}

}  // namespace

Status byte_pool_create(BytePool* pool, const char* name, void* area, std::uint32_t bytes,
                        std::size_t block_size) {
    const KernelCall call;
    if (area == nullptr) return kNullArgument;
    const auto words = whole_words(area, bytes);
    const std::uint32_t size = words.size_bytes();
    if (size < kSmallestRest) return kBadSize;

    auto record = std::make_unique<BytePoolRecord>();
    record->area = reinterpret_cast<std::byte*>(words.data());
    record->bytes = size;
    // Taken before the record is moved away; it refers to the caller's area, so it outlives the
    // move. The header is written only after success, which leaves the area untouched when
    // creation is refused.
    Piece& whole = *record->at(0);
    const Status status = enter(pool, std::move(record), name, block_size);
    if (status == kSuccess) whole = {size, 0};
    return status;
}

Status byte_pool_delete(BytePool* pool) {
    const KernelCall call;
    // The end of one wait must not give the next waiter memory of this pool.
    if (auto* record = find<BytePoolRecord>(pool)) record->serving = true;
    return remove_object<BytePoolRecord>(pool);
}

Status byte_allocate(BytePool* pool, void** block, std::uint32_t bytes, Ticks wait) {
    const KernelCall call;
    auto* record = find<BytePoolRecord>(pool);
    if (record == nullptr) return not_found(pool);
    if (block == nullptr) return kNullArgument;
    *block = nullptr;
    if (bytes == 0) return kBadSize;
    // Refuses at once what even an empty pool could not hold, instead of waiting for it. It also
    // keeps the sum below from overflowing.
    if (bytes > record->bytes - sizeof(Piece)) return kNoMemory;

    // The header is included and the sum rounded up to 4: 10 bytes give 21, rounded down to 20, of
    // which 12 are the caller's.
    Request request{(bytes + 3 + std::uint32_t{sizeof(Piece)}) & ~3u, nullptr};
    request.block = record->allocate(request.size);
    const Status status =
        request.block != nullptr ? kSuccess : wait_for(*record, wait, kNoMemory, &request);
    if (status == kSuccess) *block = request.block;
    return status;
}

Status byte_release(void* block) {
    const KernelCall call;
    BytePoolRecord* record = pool_of(block);
    if (record == nullptr) return not_found(block);
    record->release(static_cast<std::byte*>(block) - sizeof(Piece) - record->area);
    return kSuccess;
}

std::uint32_t byte_block_size(const void* block) {
    if (pool_of(block) == nullptr) return 0;
    return (static_cast<const Piece*>(block)[-1].size & ~kUsed) - sizeof(Piece);
}

Status byte_pool_prioritise(BytePool* pool) {
    const KernelCall call;
    const Status status = prioritise_waiters<BytePoolRecord>(pool);
    // The new first waiter may ask for less than the old one. The lookup cannot fail, as the same
    // pool was just found.
    if (status == kSuccess) find<BytePoolRecord>(pool)->serve();
    return status;
}

Status byte_pool_info(const BytePool* pool, ObjectInfo* info) {
    const KernelCall call;
    auto* record = find<BytePoolRecord>(pool);
    if (record == nullptr) return not_found(pool);
    std::uint32_t free = 0;
    std::uint32_t pieces = 0;
    for (std::uint32_t offset = 0; offset < record->bytes; ++pieces) {
        const bool used = record->at(offset)->size & kUsed;
        // Counting joins free pieces on the way, so the total is that of the joined ones. An
        // unsound piece ends the count, and what came before it is reported.
        const std::uint32_t size = used ? record->size_at(offset) : record->join(offset);
        if (size == 0) break;
        if (!used) free += size - sizeof(Piece);
        offset += size;
    }
    const Status status = describe(*record, free, info);
    if (status == kSuccess) info->total = pieces;
    return status;
}

}  // namespace kernel
