/*
 * Serves the firmware's general allocations from one heap, set up by the first call that needs it.
 * Calls reach it through `record`, which runs `prepare` until the mutex exists; the heap itself is
 * created once. `malloc`, `calloc` and `malloc_data` first ask whether the request would cut into
 * a reserve kept while a module is served, and return null if so; `realloc` and `free` do not ask.
 * Requests that find no room are counted in `g_failures`.
 */
#include "core/debugtools/err.h"
#include "core/memory/blocks.h"
#include "core/memory/calls.h"
#include "core/memory/debug_table.h"
#include "core/memory/heap.h"
#include "core/memory/reserve.h"
#include "platform/hw/memory.h"
#include "platform/log/log.h"

namespace {

constexpr memheap::Keys kKeys = {.free = 0xCCCC, .used = 0xAAAA};

// `kHalfReady` is a heap without its mutex: it is handed out already, and the next call tries the
// mutex again.
enum class State { kNone, kHalfReady, kReady };

memheap_type g_heap;
State g_state = State::kNone;

// Read from a RAM dump: the heap as it was at its first failures.
struct {
    std::uint32_t count;
    struct {
        memheap_stats_type stats;
        std::uint32_t largest_free[64];
    } first[2];
} g_failures;

void allocation_failed(memheap_type* heap, std::size_t size) {
    // The hook is told which heap failed; failures of other heaps are not counted here.
    if (heap != &g_heap) return;
    if (g_failures.count < std::size(g_failures.first)) {
        auto& failure = g_failures.first[g_failures.count];
        memheap_get_stats(heap, &failure.stats);
        memheap_get_largest_free(heap, std::size(failure.largest_free), failure.largest_free);
    }
    ++g_failures.count;
    log_line("heap: no room for %u bytes, failure %u", unsigned(size), unsigned(g_failures.count));
}

// Until `keep_reserve` installs a function, no request is refused for the reserve.
bool (*g_serves_module)() = [] { return false; };

std::uint32_t bytes_left() { return g_heap.usable + memheap::kHeader - g_heap.used_with_overhead; }

// Asked of the module layer only when it matters.
bool meets_reserve(std::uint64_t size) {
    return bytes_left() < size + heap::kReserve && g_serves_module();
}

bool is_reserved(std::uint64_t size) { return size > heap::kSmall && meets_reserve(size); }

void create() {
    const auto region = hw::heap_region();
    memheap::create(&g_heap, region.data(), region.size(), nullptr, kKeys);
    g_heap.mode |= memheap::kDebugTable;
    heap_debug_init();
    memheap_failed = allocation_failed;
}

void prepare() {
    if (g_state == State::kNone) create();
    const std::uint32_t status = kron_pimutex_init(&g_heap.mutex);
    g_state = status == 0 ? State::kReady : State::kHalfReady;
    if (status != 0) return log_line("heap: no mutex, status %u", unsigned(status));
    memheap_stats_type stats;
    memheap_get_stats(&g_heap, &stats);  // checks every block
}

}  // namespace

namespace heap {

memheap_type& record() {
    if (g_state != State::kReady) prepare();
    return g_heap;
}

void* malloc(std::size_t size) {
    if (is_reserved(size)) return nullptr;
    return memheap::allocate(&record(), size, __builtin_return_address(0));
}

void* calloc(std::size_t count, std::size_t size) {
    // Multiplied in 64 bits: 0x10000 times 0x10000 would be 0 in 32 bits and pass as small.
    if (is_reserved(std::uint64_t{count} * size)) return nullptr;
    return memheap::allocate_zeroed(&record(), count, size, __builtin_return_address(0));
}

void* realloc(void* block, std::size_t size) {
    return memheap::reallocate(&record(), block, size, __builtin_return_address(0));
}

void free(void* block) { memheap_free(&record(), block); }

void* malloc_data(std::size_t size) {
    // Small sizes are no exception here, unlike in `malloc`.
    if (meets_reserve(size)) return nullptr;
    return memheap::allocate(&record(), size, __builtin_return_address(0));
}

// Half the reserve must stay free; `malloc_spare` then still has to pass the test in `malloc`.
bool spares_reserve(std::size_t size) { return bytes_left() >= std::uint64_t{size} + kReserve / 2; }

void* malloc_spare(std::size_t size) { return spares_reserve(size) ? malloc(size) : nullptr; }

void keep_reserve(bool (*serves_module)()) { g_serves_module = serves_module; }

void out_of_memory(std::size_t size) { ERR_FATAL("heap", __LINE__, size, 0, 0); }

}  // namespace heap
