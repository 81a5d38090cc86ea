/*
 * Runs memory pools on top of the kernel's byte pools, which give blocks of any size, and block
 * pools, which give blocks of one size. A record per pool holds the kernel object, the region it
 * hands out and the last error. The record lies at the front of the caller's area or, like the
 * region, comes from the heap. Creation fills the record, makes the kernel pool and sets the tag
 * last; deletion goes the other way. Calls that hand out, take back or measure memory put the heap
 * in place of a null pool, while deinit, getItem and setItem do not.
 */
#include "m2m/m2mb/os/pools.h"

#include "m2m/m2mb/os/system.h"

namespace {

using Pool = M2MB_OS_MEMPOOL_T;

// Compared with the size as the caller gave it, before alignment and the record take their share.
// Pools from the heap have no such minimum.
constexpr std::uint32_t kSmallestArea = 128;

// The caller's area: the record lies before the region.
M2MB_OS_RESULT_E divide_area(std::uintptr_t area, std::uint32_t size, Pool** pool) {
    if (size < kSmallestArea) return M2MB_OS_TOO_SMALL;
    // Rounds up to a word boundary: 0x1002 becomes 0x1004.
    const std::uintptr_t start = (area + 3) & ~std::uintptr_t{3};
    // Takes off a whole word even when fewer bytes were skipped, so a size that is a multiple of 4
    // stays one. 398 bytes at an address 2 past a boundary become 394.
    if (start != area) size -= 4;
    *pool = reinterpret_cast<Pool*>(start);
    // The caller's area may hold anything. Zeroing also leaves owns_region false, which keeps
    // return_memory from freeing an area that isn't ours.
    std::memset(static_cast<void*>(*pool), 0, sizeof(Pool));
    (*pool)->region = *pool + 1;
    (*pool)->region_size = size - sizeof(Pool);
    return M2MB_OS_SUCCESS;
}

// Takes region and record from the heap as two separate blocks, so both must be had or neither is
// kept. The region is a little larger than asked for.
M2MB_OS_RESULT_E take_memory(std::uint32_t size, std::uint32_t block_size, Pool** pool) {
    // A block size of 0 means a byte pool here; create_pool has already refused the other
    // combinations.
    const std::uint32_t room = block_size == 0 ? 8 : 4;
    // Without this the sum could wrap: 0xFFFFFFFC + 8 gives 4, and a tiny region would pass for a
    // huge one.
    if (size > UINT32_MAX - room) return M2MB_OS_NO_MEMORY;
    void* region = m2mb_os_calloc(size + room);
    if (region == nullptr) return M2MB_OS_NO_MEMORY;
    *pool = static_cast<Pool*>(m2mb_os_calloc(sizeof(Pool)));
    if (*pool == nullptr) {
        m2mb_os_free(region);
        return M2MB_OS_NO_MEMORY;
    }
    (*pool)->region = region;
    (*pool)->region_size = size + room;
    (*pool)->owns_region = true;
    return M2MB_OS_SUCCESS;
}

// The tag goes first, while the record is still ours to write. The region goes before the record,
// because its address is read from there.
void return_memory(Pool* pool) {
    pool->tag = 0;
    if (!pool->owns_region) return;
    m2mb_os_free(pool->region);
    m2mb_os_free(pool);
}

// Needs region, region_size and block_size to be filled in already.
kernel::Status create_kernel_pool(Pool& pool, const char* label) {
    if (pool.is_byte_pool()) {
        return kernel::byte_pool_create(&pool.bytes, label, pool.region, pool.region_size,
                                        sizeof pool.bytes);
    }
    return kernel::block_pool_create(&pool.blocks, label, pool.block_size, pool.region,
                                     pool.region_size, sizeof pool.blocks);
}

// The heap is read again after want_heap, which may have set it. It can still be null, so callers
// check the result.
Pool* or_heap(Pool* pool) {
    if (pool != nullptr) return pool;
    if (os::heap == nullptr) os::want_heap();
    return os::heap;
}

// Tells whether an address lies in the region, with the end itself outside. It does not look for
// the start of a block, so callers must pass what the pool handed out.
bool contains(const Pool& pool, const void* block) {
    const auto* start = static_cast<const char*>(pool.region);
    return block >= start && block < start + pool.region_size;
}

kernel::Status allocate(Pool& pool, void** block, std::uint32_t bytes) {
    if (pool.is_byte_pool()) {
        return kernel::byte_allocate(&pool.bytes, block, bytes, kernel::kNoWait);
    }
    // The kernel's block pool is not told the size wanted, so too large a request must be stopped
    // here: 65 bytes would otherwise get a block of 64.
    if (bytes > pool.block_size) return kernel::kBadSize;
    return kernel::block_allocate(&pool.blocks, block, kernel::kNoWait);
}

}  // namespace

namespace os {

M2MB_OS_MEMPOOL_T* heap;

// Writes the handle only on success, so a failure leaves the caller's pointer as it was.
M2MB_OS_RESULT_E create_pool(M2MB_OS_MEMPOOL_T** out, const M2MB_OS_MEMPOOL_ATTR_T& attr) {
    const bool byte_pool = attr.value(M2MB_OS_MEMPOOL_SEL_CMD_TYPE) == 0;
    const std::uint32_t block_size = attr.value(M2MB_OS_MEMPOOL_SEL_CMD_BLOCK_SIZE);
    if (byte_pool && block_size != 0) return M2MB_OS_BYTE_POOL;
    if (!byte_pool && block_size == 0) return M2MB_OS_TOO_SMALL;

    const std::uint32_t size = attr.value(M2MB_OS_MEMPOOL_SEL_CMD_SIZE);
    const std::uint32_t area = attr.value(M2MB_OS_MEMPOOL_SEL_CMD_AREA);
    Pool* pool = nullptr;
    const M2MB_OS_RESULT_E taken =
        area != 0 ? divide_area(area, size, &pool) : take_memory(size, block_size, &pool);
    if (taken != M2MB_OS_SUCCESS) return taken;

    pool->name = attr.address(M2MB_OS_MEMPOOL_SEL_CMD_NAME);
    pool->user_data = attr.address(M2MB_OS_MEMPOOL_SEL_CMD_USER_DATA);
    pool->block_size = block_size;
    const kernel::Status status = create_kernel_pool(*pool, attr.label());
    if (status != kernel::kSuccess) {
        // Frees what take_memory took; an area of the caller's just loses its tag.
        return_memory(pool);
        return result(status);
    }
    // Set last, so that the record counts as a pool only once the kernel has made its part.
    pool->tag = Pool::kTag;
    *out = pool;
    return M2MB_OS_SUCCESS;
}

}  // namespace os

// The count covers the selectors alone. As many values must follow them, since nothing in a
// variable argument list tells where it ends.
M2MB_OS_RESULT_E m2mb_os_memPool_setAttrItem(M2MB_OS_MEMPOOL_ATTR_T** attr, std::uint32_t count,
                                             ...) {
    std::va_list items;
    va_start(items, count);
    const M2MB_OS_RESULT_E result = os::set_items(attr, count, items);
    va_end(items);
    return result;
}

M2MB_OS_RESULT_E m2mb_os_memPool_init(M2MB_OS_MEMPOOL_T** out, M2MB_OS_MEMPOOL_ATTR_T** attr) {
    if (out == nullptr) return M2MB_OS_NULL_ARGUMENT;
    // Success is 0, so the branch is taken on an error and hands that error on. The other calls
    // below use the same form.
    if (const auto wrong = os::check_attributes(attr)) return wrong;
    const M2MB_OS_RESULT_E created = os::create_pool(out, **attr);
    if (created == M2MB_OS_SUCCESS) os::consume(attr);
    return created;
}

// Memory is returned only after the kernel has deleted its pool. If that fails, the record keeps
// its tag and the pool stays in place.
M2MB_OS_RESULT_E m2mb_os_memPool_deinit(M2MB_OS_MEMPOOL_T* pool) {
    if (const auto wrong = os::check(pool)) return wrong;
    const kernel::Status status = pool->is_byte_pool() ? kernel::byte_pool_delete(&pool->bytes)
                                                       : kernel::block_pool_delete(&pool->blocks);
    if (status == kernel::kSuccess) return_memory(pool);
    return os::result(status);
}

void* m2mb_os_memPool_malloc(M2MB_OS_MEMPOOL_T* pool, std::uint32_t bytes) {
    pool = or_heap(pool);
    if (os::check(pool) != M2MB_OS_SUCCESS) return nullptr;
    void* block = nullptr;
    const kernel::Status status = allocate(*pool, &block, bytes);
    // A success doesn't reset the error, so it tells of the last failure and not of the last call.
    if (status != kernel::kSuccess) pool->last_error = os::result(status);
    return block;
}

void* m2mb_os_memPool_calloc(M2MB_OS_MEMPOOL_T* pool, std::uint32_t bytes) {
    void* block = m2mb_os_memPool_malloc(pool, bytes);
    // Clears the bytes asked for; in a block pool the rest of a larger block keeps what it held.
    if (block != nullptr) std::memset(block, 0, bytes);
    return block;
}

// Moves the contents to a new block, even when the old one might have been large enough. Old and
// new exist side by side for a moment, so the pool needs room for both.
void* m2mb_os_memPool_realloc(M2MB_OS_MEMPOOL_T* pool, void* block, std::uint32_t bytes) {
    pool = or_heap(pool);
    if (block == nullptr) return m2mb_os_memPool_malloc(pool, bytes);
    if (os::check(pool) != M2MB_OS_SUCCESS) return nullptr;
    // Found out first, because the size of a byte pool's block is asked from the block itself and
    // must not be sought at a foreign address.
    const bool known = contains(*pool, block);
    const std::uint32_t old =
        pool->is_byte_pool() && known ? kernel::byte_block_size(block) : pool->block_size;
    if (!known || old == 0) {
        pool->last_error = M2MB_OS_NULL_ARGUMENT;
        return nullptr;
    }
    // A failure here leaves the old block untouched. Going from 100 to 90 bytes in a full pool
    // then answers with the old block, though last_error is set all the same; going from 100 to
    // 1000 answers null, and the caller still owns the old block.
    void* moved = m2mb_os_memPool_malloc(pool, bytes);
    // Callers take for granted that a smaller block can be had.
    if (moved == nullptr) return bytes != 0 && bytes <= old ? block : nullptr;
    // The smaller of the two sizes, so that neither block is overrun.
    std::memcpy(moved, block, bytes < old ? bytes : old);
    m2mb_os_memPool_free(pool, block);
    return moved;
}

M2MB_OS_RESULT_E m2mb_os_memPool_free(M2MB_OS_MEMPOOL_T* pool, void* block) {
    pool = or_heap(pool);
    if (const auto wrong = os::check(pool)) return wrong;
    // A null block ends here too, as it lies in no region.
    if (!contains(*pool, block)) return M2MB_OS_NULL_ARGUMENT;
    // Must come before the release, after which the block may already belong to another task.
    if (pool == os::heap) os::clear_block(block);
    return os::result(pool->is_byte_pool() ? kernel::byte_release(block)
                                           : kernel::block_release(block));
}

M2MB_OS_RESULT_E m2mb_os_memPool_lastError(M2MB_OS_MEMPOOL_T* pool) {
    pool = or_heap(pool);
    if (const auto wrong = os::check(pool)) return wrong;
    // Reading the error doesn't clear it. A new record starts zeroed, which reads as success.
    return pool->last_error;
}

M2MB_OS_RESULT_E m2mb_os_memPool_info(M2MB_OS_MEMPOOL_T* pool, std::uint32_t selector,
                                      std::uint32_t* out) {
    pool = or_heap(pool);
    if (const auto wrong = os::check(pool, out)) return wrong;
    // Answered from the record for both kinds of pool, without asking the kernel.
    if (selector == M2MB_OS_MEMPOOL_USABLE) return os::give(out, pool->usable());
    kernel::ObjectInfo info;
    const bool byte_pool = pool->is_byte_pool();
    const kernel::Status status = byte_pool ? kernel::byte_pool_info(&pool->bytes, &info)
                                            : kernel::block_pool_info(&pool->blocks, &info);
    if (status != kernel::kSuccess) return os::result(status);
    // The kernel's two numbers change meaning with the kind: total is pieces or blocks, value is
    // free bytes or free blocks.
    if (byte_pool && selector == M2MB_OS_MEMPOOL_PIECES) return os::give(out, info.total);
    if (byte_pool && selector == M2MB_OS_MEMPOOL_FREE_BYTES) return os::give(out, info.value);
    // Ends byte pools here, so the selectors below are for block pools. Selectors 0 and 1 on a
    // block pool fall through to the last line.
    if (byte_pool) return M2MB_OS_INVALID;
    if (selector == M2MB_OS_MEMPOOL_FREE_BLOCKS) return os::give(out, info.value);
    if (selector == M2MB_OS_MEMPOOL_BLOCK_SIZE) return os::give(out, pool->block_size);
    if (selector == M2MB_OS_MEMPOOL_BLOCKS) return os::give(out, info.total);
    return M2MB_OS_INVALID;
}

M2MB_OS_RESULT_E m2mb_os_memPool_getItem(M2MB_OS_MEMPOOL_T* pool, std::uint32_t selector, void* out,
                                         std::uint32_t length) {
    if (const auto wrong = os::check(pool, out)) return wrong;
    const char* label = pool->user_data != nullptr ? pool->user_data : pool->name;
    switch (selector) {
        case M2MB_OS_MEMPOOL_SEL_CMD_NAME:
        case M2MB_OS_MEMPOOL_SEL_CMD_USER_DATA:
            return os::give_text(out, length, label);
        case M2MB_OS_MEMPOOL_SEL_CMD_TYPE:
            // Reads back as 0 or 1, whatever other number the type was created with.
            return os::give(out, std::uint32_t{!pool->is_byte_pool()});
        case M2MB_OS_MEMPOOL_SEL_CMD_BLOCK_SIZE:
            return pool->is_byte_pool() ? M2MB_OS_INVALID : os::give(out, pool->block_size);
        case M2MB_OS_MEMPOOL_SEL_CMD_SIZE:
            return os::give(out, pool->usable());
        case M2MB_OS_MEMPOOL_SEL_CMD_AREA:
            // The start of the usable part, which for a caller's area lies behind the record and
            // so differs from the address given at creation.
            return os::give(out, static_cast<char*>(pool->region) + pool->margin());
        default:
            return M2MB_OS_INVALID;
    }
}

M2MB_OS_RESULT_E m2mb_os_memPool_setItem(M2MB_OS_MEMPOOL_T* pool, std::uint32_t selector,
                                         M2MB_OS_VALUE value) {
    if (const auto wrong = os::check(pool)) return wrong;
    if (selector == M2MB_OS_MEMPOOL_SEL_CMD_NAME) {
        // The new name stays hidden while user data is set, because getItem prefers that for both
        // selectors.
        pool->name = value.address<const char>();
    } else if (selector == M2MB_OS_MEMPOOL_SEL_CMD_USER_DATA) {
        pool->user_data = value.address<const char>();
    } else {
        return M2MB_OS_INVALID;
    }
    return M2MB_OS_SUCCESS;
}
