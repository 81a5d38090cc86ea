/*
 * Keeps one arena for the whole process as four addresses, of which the inner two bound the free
 * bytes. Allocating moves one of these towards the other, and a request that does not fit moves
 * nothing. mal_create has to come first, as there is no room until then, and it drops all that an
 * earlier run had. The fixed region lies apart with a cursor of its own.
 */
#include "m2m/fota/installer/arena.h"

#include <algorithm>

namespace installer {
namespace {

constexpr std::uint32_t kGrain = 8;

struct {
    std::uintptr_t start, free_start, free_finish, finish;
    std::uint32_t creates;
    std::uintptr_t fixed_start, fixed_cursor, fixed_end;
} g;

template <typename Number>
Number round_up(Number value) {
    return (value + kGrain - 1) / kGrain * kGrain;
}

std::uintptr_t number(const void* address) { return reinterpret_cast<std::uintptr_t>(address); }
std::uint8_t* pointer(std::uintptr_t address) { return reinterpret_cast<std::uint8_t*>(address); }

bool fits(const char* caller, std::uint64_t size) {
    const std::uint32_t room = g.free_finish - g.free_start;
    if (size <= room) return true;
    const long missing = std::min<std::uint64_t>(size - room, INT32_MAX);
    return fail(kNoRam, "Kivra: %s, Not enough memory, missing %ld [Error 0x%x]\n", caller, missing,
                kNoRam);
}

}  // namespace

void mal_create(void* address, std::uint32_t size) {
    g.start = round_up(number(address));
    // Both ends are rounded inwards: address 1003 with size 20 gives 1008 to 1016, a single grain.
    // The maximum keeps a tiny window empty instead of turned round.
    g.finish = std::max(g.start, (number(address) + size) / kGrain * kGrain);
    // The only place that rewinds the fixed region for a new run; mal_free_all and ArenaScope
    // leave its cursor alone.
    g.fixed_cursor = g.fixed_start;
    ++g.creates;
    mal_free_all();
    trace_if(kTraceArena, "Kivra: mal_create size 0x%x memory_position 0x%x\n", size, g.start);
}

void* mal_allocate(std::uint64_t size) {
    size = round_up(size);
    if (!fits("mal_allocate", size)) return nullptr;
    g.free_start += size;
    return pointer(g.free_start - size);
}

void* mal_allocate_from_end(std::uint64_t size) {
    size = round_up(size);
    if (!fits("mal_allocate_from_end", size)) return nullptr;
    g.free_finish -= size;
    return pointer(g.free_finish);
}

void mal_free_all() {
    mal_free_to_start();
    mal_free_to_finish();
}

void mal_free_to_start() { g.free_start = g.start; }
void mal_free_to_finish() { g.free_finish = g.finish; }
void mal_free_start(void* address) { mal_set_free_start(address); }

int mal_set_free_start(void* address) {
    if (number(address) > g.free_finish) return 0;
    // Rounding up after the test cannot pass free_finish, which is itself a multiple of 8.
    g.free_start = round_up(number(address));
    return 1;
}

void mal_set_free_finish(void* address) {
    if (number(address) >= g.free_start) g.free_finish = round_up(number(address));
}

Bytes free_memory() { return {pointer(g.free_start), pointer(g.free_finish)}; }

void* kv_arena_alloc_fixed(std::uint32_t size) {
    const std::uint64_t rounded = round_up(std::uint64_t{size});
    if (size == 0 || rounded > g.fixed_end - g.fixed_cursor) return mal_allocate(size);
    g.fixed_cursor += rounded;
    return pointer(g.fixed_cursor - rounded);
}

void set_fixed_region(Bytes region) {
    g.fixed_start = g.fixed_cursor = round_up(number(region.data()));
    g.fixed_end = std::max(g.fixed_start, number(region.data()) + region.size());
}

bool allocate_buffer(Bytes* out, std::uint64_t size) {
    // A size of 100 takes 120 bytes, but the span shows 100; the spare ones lie behind it.
    auto* const bytes = static_cast<std::uint8_t*>(mal_allocate_from_end(size + kSpareBytes));
    if (bytes != nullptr) *out = {bytes, static_cast<std::size_t>(size)};
    return bytes != nullptr;
}

}  // namespace installer
