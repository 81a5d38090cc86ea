/*
 * Serves requests from a caller's area: each is rounded up to a block of whole 16-byte units, and
 * the caller gets the bytes after its 12-byte header. The `memheap_` calls pass their work to
 * `create`, `allocate` and `reallocate`, which build on the block helpers `take`, `resize` and
 * `release`. Once a heap is set up, its counters and free blocks change under its lock, while
 * callbacks and the debug table are called outside it. `require_usable` stops work on a record
 * that is not live before its lock is touched.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "core/debugtools/err.h"
#include "core/memory/blocks.h"
#include "core/memory/calls.h"
#include "core/memory/debug_table.h"
#include "core/memory/heap.h"
#include "platform/hw/memory.h"

memheap_callback memheap_failed = nullptr;

namespace {

using namespace memheap;

constexpr std::uint32_t kMagic = 0xABCDDCBA;
constexpr std::uint16_t kKey = 0xABCD;
constexpr std::size_t kLeastLength = 31;
constexpr std::size_t kSkipped = 64;
constexpr std::size_t kLongestFirstFit = 0x1FFFF;

// A heap is live while its own magic word and that of its slot agree.
std::uint32_t magic_slots[31];

// The minus binds first and gives the distance up to the next multiple of 16: an address ending in
// 0x1 moves by 15, an aligned one by 0.
std::uint8_t* aligned(std::uint8_t* at) { return at + -err_word(at) % kUnit; }

// Fatal in an interrupt. `site` tells the two pairs of calls apart.
void lock_at(const char* site, memheap_type* heap) {
    const std::uint32_t status = kron_pimutex_lock(&heap->mutex);
    if (status != 0) err_fatal({1, kErrFatalFormat, site}, err_word(heap), status, 0);
}
void unlock_at(const char* site, memheap_type* heap) {
    const std::uint32_t status = kron_pimutex_unlock(&heap->mutex);
    if (status != 0) err_fatal({2, kErrFatalFormat, site}, err_word(heap), status, 0);
}

// Both pairs use the same mutex and differ in the name that a fatal error reports, so a lock taken
// through one pair may be released through the other.
void lock(memheap_type* heap) { lock_at("memheap_lock", heap); }
void unlock(memheap_type* heap) { unlock_at("memheap_lock", heap); }
void alt_lock(memheap_type* heap) { lock_at("memheap_alt_lock", heap); }
void alt_unlock(memheap_type* heap) { unlock_at("memheap_alt_lock", heap); }

class HeapLock {
  public:
    explicit HeapLock(memheap_type* heap) : heap_(heap) { heap->lock(heap); }
    ~HeapLock() { heap_->unlock(heap_); }
    HeapLock(const HeapLock&) = delete;
    HeapLock& operator=(const HeapLock&) = delete;

  private:
    memheap_type* heap_;
};

// The slot number may come from a damaged record, so its range is checked before it serves as an
// index.
bool is_live(const memheap_type* heap) {
    return heap->magic == kMagic && heap->magic_slot < std::size(magic_slots) &&
           magic_slots[heap->magic_slot] == kMagic;
}

void require_usable(const memheap_type* heap) {
    if (heap == nullptr) ERR_FATAL("memheap", __LINE__, 0, 0, 0);
    if (!is_live(heap)) ERR_FATAL("memheap", __LINE__, heap, heap->magic, 0);
}

void count_used(memheap_type& heap, std::uint32_t request, std::uint32_t block_size) {
    heap.used += request;
    heap.used_with_overhead += block_size;
    // One block can hold `usable` bytes at most and every further block costs a header, so a
    // larger sum means damage.
    if (heap.used > heap.usable) ERR_FATAL("memheap", __LINE__, &heap, heap.used, 0);
    heap.highest_used = std::max(heap.highest_used, heap.used);
    heap.largest_request = std::max(heap.largest_request, request);
}

// Reads the size and the padding from the header, so it needs the header as it was before a
// release or resize.
void count_freed(memheap_type& heap, const memheap_block* block) {
    heap.used -= request(block);
    heap.used_with_overhead -= block->size;
}

// Blocks of the default heap are found in the debug table, others name their caller themselves.
void note_caller(memheap_type& heap, memheap_block* block, std::size_t size, const void* caller) {
    // With the debug table, `caller` holds what `heap_debug_take` returned, and that value must go
    // back through `heap_debug_give` when the block is freed or resized.
    block->caller = (heap.mode & kDebugTable) != 0 ? heap_debug_take(caller, size, user_area(block))
                                                   : err_word(caller);
}

// 20 bytes make 32 and 21 make 48. A size near the top of the range would wrap, so callers compare
// it with `usable` first.
std::uint32_t block_size(std::size_t size) { return (size + kHeader + kUnit - 1) & -kUnit; }

// The unused bytes at the end are kept in the `kPad` bits, so that the request can be worked out
// again later: 5 bytes in a block of 32 leave 15. The flags must be final before the block is
// sealed. Poisoning the whole block and then opening the request leaves header and padding closed
// to the sanitiser.
void hand_out(memheap_type& heap, memheap_block* block, std::uint32_t size) {
    block->flags = (block->flags & ~kPad) | (block->size - kHeader - size);
    count_used(heap, size, block->size);
    seal_used(heap, block);
    hw::poison(block, block->size);
    hw::unpoison(user_area(block), size);
}

memheap_block* try_allocate(memheap_type& heap, std::uint32_t size) {
    const HeapLock locked(&heap);
    memheap_block* block = take(heap, block_size(size));
    if (block == nullptr) return nullptr;
    hand_out(heap, block, size);
    auto* end = reinterpret_cast<std::uint32_t*>(block) + block->size / 4;
    // In a block of 16 bytes the first of these two words is still header, at bytes 8 to 11.
    // `allocate` notes the caller after this.
    end[-1] = end[-2] = 0;
    return block;
}

// The callback may free something. It is detached meanwhile, so that it can allocate itself.
bool make_room(memheap_type& heap, std::size_t size) {
    // An allocation that fails while the callback is detached gets no second try, whichever thread
    // makes it.
    const memheap_callback callback = std::exchange(heap.out_of_memory, nullptr);
    if (callback == nullptr) return false;
    callback(&heap, size);
    heap.out_of_memory = callback;
    return true;
}

}  // namespace

namespace memheap {

// Does not initialise the mutex: that is left to the caller and must happen before the heap is
// first locked. The `release` at the end therefore runs without the lock.
void create(memheap_type* heap, void* area, std::size_t length, memheap_callback out_of_memory,
            Keys keys) {
    if (heap == nullptr || area == nullptr || length < kLeastLength) {
        ERR_FATAL("memheap", __LINE__, heap, area, length);
    }
    auto* start = static_cast<std::uint8_t*>(area);
    std::uint8_t* first = aligned(aligned(start) + kSkipped);
    const std::size_t skipped = first - start;
    if (length < skipped + kUnit) ERR_FATAL("memheap", __LINE__, heap, length, skipped);

    const auto slot = std::find(std::begin(magic_slots), std::end(magic_slots), 0u);
    if (slot == std::end(magic_slots)) ERR_FATAL("memheap", __LINE__, heap, 0, 0);
    *slot = kMagic;

    *heap = {};
    heap->magic = kMagic;
    heap->magic_slot = slot - std::begin(magic_slots);
    heap->first = heap->rover = reinterpret_cast<memheap_block*>(first);
    heap->blocks = 1;
    heap->out_of_memory = out_of_memory;
    heap->lock = lock;
    heap->unlock = unlock;
    heap->area = area;
    heap->mode = length > kLongestFirstFit ? kBins : 0;
    heap->skipped = skipped;
    heap->free_key = keys.free;
    heap->used_key = keys.used;

    hw::poison(area, length);
    *heap->first = {};
    // Odd bytes at the end stay unused. An aligned area of 4096 bytes gives a block of 4032 and a
    // usable size of 4020.
    heap->first->size = (length - skipped) & -kUnit;
    heap->first->flags = kLast;
    heap->usable = heap->first->size - kHeader;
    release(*heap, heap->first);
}

void* allocate(memheap_type* heap, std::size_t size, const void* caller) {
    require_usable(heap);
    // A request refused here neither asks for room nor reaches `memheap_failed`.
    if (size == 0 || size > heap->usable) return nullptr;

    memheap_block* block = try_allocate(*heap, size);
    if (block == nullptr && make_room(*heap, size)) block = try_allocate(*heap, size);
    if (block == nullptr) {
        if (memheap_failed != nullptr) memheap_failed(heap, size);
        return nullptr;
    }
    note_caller(*heap, block, size, caller);
    return user_area(block);
}

void* allocate_zeroed(memheap_type* heap, std::size_t count, std::size_t size, const void* caller) {
    const std::uint64_t bytes = std::uint64_t{count} * size;
    if (bytes > UINT32_MAX) return nullptr;
    void* user = allocate(heap, bytes, caller);
    return user == nullptr ? nullptr : std::memset(user, 0, bytes);
}

void* reallocate(memheap_type* heap, void* user, std::size_t size, const void* caller) {
    if (user == nullptr) return allocate(heap, size, caller);
    if (size == 0) {
        memheap_free(heap, user);
        return nullptr;
    }
    require_usable(heap);
    if (size > heap->usable) return nullptr;

    memheap_block* block;
    std::uint32_t kept;
    bool in_place;
    {
        const HeapLock locked(heap);
        block = used_block(*heap, user);
        kept = std::min<std::uint32_t>(size, request(block));
        // `resize` may change the size in the header, and the old one is needed to take the block
        // off the counters.
        const memheap_block before = *block;
        in_place = resize(*heap, block, block_size(size));
        if (in_place) {
            // The old request must go before the new one is counted. With 4020 usable bytes,
            // shrinking 3000 to 2900 would otherwise bring `used` to 5900, which is fatal.
            count_freed(*heap, &before);
            hand_out(*heap, block, size);
        }
    }
    if (in_place) {
        if ((heap->mode & kDebugTable) != 0) heap_debug_give(block->caller);
        note_caller(*heap, block, size, caller);
        return user;
    }
    // `allocate` takes the lock itself, so it must not be held here. If there is no room, the old
    // block stays valid with its contents.
    void* moved = allocate(heap, size, caller);
    if (moved == nullptr) return nullptr;
    std::memcpy(moved, user, kept);
    memheap_free(heap, user);
    return moved;
}

}  // namespace memheap

void memheap_init(memheap_type* heap, void* area, std::size_t length,
                  memheap_callback out_of_memory) {
    if (heap != nullptr && is_live(heap)) return;
    memheap::create(heap, area, length, out_of_memory, {kKey, kKey});
    const std::uint32_t status = kron_pimutex_init(&heap->mutex);
    if (status != 0) ERR_FATAL("memheap", __LINE__, heap, status, 0);
}

void* memheap_malloc(memheap_type* heap, std::size_t size) {
    // Read here, because further down it could name a place in this file instead of the code that
    // asked for memory.
    return allocate(heap, size, __builtin_return_address(0));
}

void* memheap_calloc(memheap_type* heap, std::size_t count, std::size_t size) {
    return allocate_zeroed(heap, count, size, __builtin_return_address(0));
}

void* memheap_realloc(memheap_type* heap, void* user, std::size_t size) {
    return reallocate(heap, user, size, __builtin_return_address(0));
}

void memheap_free(memheap_type* heap, void* user) {
    if (user == nullptr) return;
    require_usable(heap);
    std::uint32_t caller;
    {
        const HeapLock locked(heap);
        memheap_block* block = used_block(*heap, user);
        // Read before the release, because the block may belong to someone else as soon as the
        // lock is gone.
        caller = block->caller;
        count_freed(*heap, block);
        hw::poison(block, block->size);
        release(*heap, block);
    }
    if ((heap->mode & kDebugTable) != 0) heap_debug_give(caller);
}

void memheap_get_stats(memheap_type* heap, memheap_stats_type* out) {
    require_usable(heap);
    const HeapLock locked(heap);
    *out = {};
    for (memheap_block* block = heap->first; block != nullptr; block = following(block)) {
        check(*heap, block);
        out->total += block->size;
        ++out->blocks;
        if (is_free(block)) {
            out->free += block->size;
            out->largest_free = std::max(out->largest_free, block->size);
        } else {
            ++out->used_blocks;
            out->header_overhead += kHeader;
            out->used += request(block);
            out->padding += block->flags & kPad;
        }
    }
    // The walk counts afresh what the record keeps step by step, so a difference shows damage that
    // the check of each header did not.
    if (out->blocks != heap->blocks || out->used != heap->used) {
        ERR_FATAL("memheap", __LINE__, heap, out->blocks, out->used);
    }
    out->highest_used = heap->highest_used;
    out->largest_request = heap->largest_request;
}

void memheap_get_largest_free(memheap_type* heap, std::size_t count, std::uint32_t* sizes) {
    require_usable(heap);
    const HeapLock locked(heap);
    std::fill_n(sizes, count, 0);
    for (memheap_block* block = heap->first; block != nullptr; block = following(block)) {
        if (!is_free(block)) continue;
        std::uint32_t size = block->size;
        // A larger size takes the place, and the one it pushes out moves on: with 96, 32, 0 a new
        // 64 gives 96, 64, 32. The 0 pushed out last ends the loop.
        for (std::size_t i = 0; i < count && size != 0; ++i) {
            if (size > sizes[i]) std::swap(size, sizes[i]);
        }
    }
}

int memheap_set_alt_lock(memheap_type* heap) {
    if (heap == nullptr) return 0;
    // Must come after the initialisation, because `create` installs the plain pair.
    heap->lock = alt_lock;
    heap->unlock = alt_unlock;
    return 1;
}
