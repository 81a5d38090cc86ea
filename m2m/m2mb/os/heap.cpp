// The module layer's heap: a pool whose region comes from the system.
#include <algorithm>

#include "m2m/m2mb/os/pools.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/os/tasks.h"

namespace {

constexpr std::uint32_t kForRequests = 32 * 1024, kForNewcomers = 32 * 1024;
constexpr std::uint32_t kFewThings = 16;

void* g_region;

// The reserve is compared first, or the subtraction would wrap when less than the reserve is free.
// With a reserve of 1,000 and 1,500 free, a request for 500 fits and one for 501 does not.
bool has_room(std::uint32_t bytes) {
    const std::uint32_t free = os::heap_free();
    return free >= os::heap_reserve && bytes <= free - os::heap_reserve;
}

// The reserve limits a request only while os::serves_module() says so; other requests go straight
// to the pool and may use it up. A refusal sets the task's error here, since checked() is not
// reached then.
bool may_take(std::uint32_t bytes) {
    if (!os::serves_module() || has_room(bytes)) return true;
    if (M2MB_OS_TASK_T* self = m2mb_os_taskSelf()) self->error = M2MB_OS_NO_MEMORY;
    return false;
}

// Tells the calling task why it got nothing.
void* checked(void* block) {
    M2MB_OS_TASK_T* self = block == nullptr ? m2mb_os_taskSelf() : nullptr;
    if (self != nullptr) self->error = m2mb_os_memPool_lastError(os::heap);
    return block;
}

}  // namespace

std::uint32_t os::heap_free() {
    std::uint32_t free = 0;
    m2mb_os_getMemInfo(M2MB_OS_MEMPOOL_FREE_BYTES, &free);
    return free;
}

// Lowers the reserve by what has gone from the heap since free_before, but not below kHeapReserve.
// If 30 bytes went and the reserve is 20 above that floor, it falls by 20. If more is free than
// before, the min makes it 0 instead of a wrapped difference.
void os::shrink_heap_reserve(std::uint32_t free_before) {
    const std::uint32_t taken = free_before - std::min(free_before, heap_free());
    heap_reserve -= std::min(heap_reserve - kHeapReserve, taken);
}

bool os::module_may_keep(std::uint32_t held) {
    // With 15 things held, 32 KiB must be free above the reserve; from 16 on it is 64 KiB.
    return !serves_module() || has_room(kForRequests + (held < kFewThings ? 0 : kForNewcomers));
}

M2MB_OS_RESULT_E m2mb_os_init() { return m2mb_os_memInit(M2MB_OS_HEAP_SIZE); }

M2MB_OS_RESULT_E m2mb_os_memInit(std::uint32_t bytes) {
    // A second call succeeds whatever size it asks for; the first size stays.
    if (os::heap != nullptr) return M2MB_OS_SUCCESS;
    if (bytes == 0) bytes = M2MB_OS_HEAP_SIZE;
    // Keeps the sum in the next line, which adds 7, from wrapping.
    if (bytes > UINT32_MAX - 8) return M2MB_OS_NO_MEMORY;
    // Four bytes more, rounded up to a multiple of four: 100 becomes 104 and 101 becomes 108.
    const std::uint32_t size = (bytes + 4 + 3) & ~3u;
    g_region = os::take_region(size);
    if (g_region == nullptr) return M2MB_OS_NO_MEMORY;

    M2MB_OS_MEMPOOL_ATTR_T attr{};
    attr.set(M2MB_OS_MEMPOOL_SEL_CMD_NAME, M2MB_OS_VALUE("OsHeapPriv").word);
    attr.set(M2MB_OS_MEMPOOL_SEL_CMD_SIZE, size);
    attr.set(M2MB_OS_MEMPOOL_SEL_CMD_AREA, M2MB_OS_VALUE(g_region).word);
    const M2MB_OS_RESULT_E created = os::create_pool(&os::heap, attr);
    if (created != M2MB_OS_SUCCESS) os::give_region(g_region);
    return created;
}

M2MB_OS_RESULT_E m2mb_os_memDeinit() {
    if (os::heap == nullptr) return M2MB_OS_SUCCESS;
    const M2MB_OS_RESULT_E deleted = m2mb_os_memPool_deinit(os::heap);
    // If the pool cannot be deleted, the heap and its region stay as they are. The region may go
    // back only once no pool lies in it.
    if (deleted != M2MB_OS_SUCCESS) return deleted;
    os::heap = nullptr;
    os::give_region(g_region);
    return M2MB_OS_SUCCESS;
}

void* m2mb_os_malloc(std::uint32_t bytes) {
    if (!may_take(bytes)) return nullptr;
    return checked(m2mb_os_memPool_malloc(os::heap, bytes));
}

void* m2mb_os_calloc(std::uint32_t bytes) {
    if (!may_take(bytes)) return nullptr;
    return checked(m2mb_os_memPool_calloc(os::heap, bytes));
}

void* m2mb_os_realloc(void* block, std::uint32_t bytes) {
    // The whole new size must fit, not just the growth: 1,000 bytes that grow to 1,200 need room
    // for 1,200. After a refusal here the old block is untouched and still the caller's.
    if (!may_take(bytes)) return nullptr;
    return checked(m2mb_os_memPool_realloc(os::heap, block, bytes));
}

M2MB_OS_RESULT_E m2mb_os_free(void* block) { return m2mb_os_memPool_free(os::heap, block); }

M2MB_OS_RESULT_E m2mb_os_getMemInfo(std::uint32_t selector, std::uint32_t* out) {
    return m2mb_os_memPool_info(os::heap, selector, out);
}

M2MB_OS_RESULT_E m2mb_os_getRamInfo(std::uint32_t* total, std::uint32_t* available) {
    if (total == nullptr || available == nullptr) return M2MB_OS_NULL_ARGUMENT;
    const os::SystemMemory memory = os::system_memory();
    *total = memory.total;
    *available = memory.available;
    return M2MB_OS_SUCCESS;
}
