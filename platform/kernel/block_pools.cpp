/*
 * Cuts the caller's area into blocks of one size, each led by a mark word, and lends them out.
 * Free blocks are kept as a stack of indices, with a used bit for every block beside it. A thread
 * waits only when that stack is empty, and a released block goes straight to the first waiter, so
 * the stack stays empty while anybody waits.
 */
#include <vector>

#include "platform/kernel/pools.h"

namespace kernel {
namespace {

struct BlockPoolRecord final : Record {
    static constexpr Kind kKind = Kind::kBlockPool;

    std::uint32_t* area = nullptr;
    std::uint32_t words = 0;  // of a block, its mark included
    std::vector<std::uint32_t> free;
    std::vector<bool> used;

    // Needs a free block: the caller checks that first. The address returned lies one word behind
    // the mark, which is why block_release steps back by one word.
    void* take() {
        const std::uint32_t index = free.back();
        free.pop_back();
        used[index] = true;
        std::uint32_t* start = area + index * words;
        *start = pool_mark(*this);
        return start + 1;
    }
};

}  // namespace

Status block_pool_create(BlockPool* pool, const char* name, std::uint32_t bytes, void* area,
                         std::uint32_t area_bytes, std::size_t block_size) {
    const KernelCall call;
    if (area == nullptr) return kNullArgument;
    if (bytes == 0 || bytes > area_bytes) return kBadSize;

    auto record = std::make_unique<BlockPoolRecord>();
    const auto words = whole_words(area, area_bytes);
    record->area = words.data();
    // Rounds up to whole words and adds one for the mark: 10 bytes give 13 / 4 + 1 = 4 words, so
    // 16 words of area hold 4 blocks.
    record->words = (bytes + 3) / 4 + 1;
    const std::uint32_t count = words.size() / record->words;
    if (count == 0) return kBadSize;
    record->used.resize(count);
    // Pushed from the highest down, so that index 0 is on top and the blocks are first handed out
    // from the area's beginning.
    for (std::uint32_t index = count; index-- > 0;) record->free.push_back(index);
    return enter(pool, std::move(record), name, block_size);
}

Status block_pool_delete(BlockPool* pool) {
    const KernelCall call;
    return remove_object<BlockPoolRecord>(pool);
}

Status block_allocate(BlockPool* pool, void** block, Ticks wait) {
    const KernelCall call;
    auto* record = find<BlockPoolRecord>(pool);
    if (record == nullptr) return not_found(pool);
    if (block == nullptr) return kNullArgument;
    *block = nullptr;
    // The caller's own pointer is the request: block_release writes the block there. It is already
    // null, in case the wait fails.
    if (record->free.empty()) return wait_for(*record, wait, kNoMemory, block);
    *block = record->take();
    return kSuccess;
}

Status block_release(void* block) {
    const KernelCall call;
    auto* record = find_pool<BlockPoolRecord>(block);
    if (record == nullptr) return not_found(block);
    const auto* start = static_cast<std::uint32_t*>(block) - 1;
    // The division rounds down, so an address inside a block gives that block's index too. With 4
    // words a block, word 6 gives index 1, but block 1 starts at word 4: the comparison below
    // refuses it.
    const std::uint32_t index = (start - record->area) / record->words;
    const bool is_block = start >= record->area && index < record->used.size() &&
                          start == record->area + index * record->words;
    if (!is_block || !record->used[index]) return kBadObject;

    // The block changes hands without touching the free stack: its used bit and its mark stay as
    // they are.
    if (ThreadRecord* waiter = record->waiters.first()) {
        *static_cast<void**>(waiter->request) = block;
        end_wait(*waiter, kSuccess);
    } else {
        record->used[index] = false;
        record->free.push_back(index);
    }
    return kSuccess;
}

Status block_pool_prioritise(BlockPool* pool) {
    const KernelCall call;
    return prioritise_waiters<BlockPoolRecord>(pool);
}

Status block_pool_info(const BlockPool* pool, ObjectInfo* info) {
    const KernelCall call;
    const auto* record = find<BlockPoolRecord>(pool);
    if (record == nullptr) return not_found(pool);
    const Status status = describe(*record, record->free.size(), info);
    if (status == kSuccess) info->total = record->used.size();
    return status;
}

}  // namespace kernel
