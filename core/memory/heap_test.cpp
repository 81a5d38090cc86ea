/*
 * Tests heaps built over a static area and the default heap behind `heap::malloc`. `small_heap`
 * makes a new heap for a test, and `stats` reads its totals, which also walks the blocks and
 * checks their headers. Heaps from `small_heap` share one record and one area, so a reference to
 * one is good only until the next call. Misuse must end in a fatal error with the expected text. A
 * random run keeps its own list of what is held and compares it with the heap.
 */
#include "core/memory/heap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "core/kernel/testing.h"
#include "core/memory/blocks.h"
#include "core/memory/debug_table.h"
#include "platform/hw/clock.h"
#include "platform/log/log.h"
#include "platform/testing/fatal.h"

namespace {

// The two lengths are one byte apart, on either side of the limit in `create`: up to 0x1FFFF a
// heap searches first fit, from 0x20000 on it has bins.
constexpr std::size_t kFirstFitSize = 0x1FFFF;
constexpr std::size_t kBinsSize = 0x20000;

alignas(16) std::uint8_t area[kBinsSize];

memheap_type& small_heap(std::size_t length = 4096, memheap_callback out_of_memory = nullptr) {
    static memheap_type heap;
    // Without this `memheap_init` would leave a live heap as it is. The slot of the former heap
    // stays taken, so each call uses up another of the 31.
    heap = {};
    memheap_init(&heap, area, length, out_of_memory);
    return heap;
}

memheap_stats_type stats(memheap_type& heap) {
    memheap_stats_type result;
    memheap_get_stats(&heap, &result);
    return result;
}

// 1 byte and the 12 of the header round up to 16, which leaves 3 of padding. 5 bytes make 17, so
// they get a block of 32 with 15 of padding. The second block counted is the free rest.
TEST(Heap, ABlockHoldsItsRequestItsHeaderAndPadding) {
    memheap_type& heap = small_heap();
    EXPECT_EQ(memheap_malloc(&heap, 0), nullptr);
    ASSERT_NE(memheap_malloc(&heap, 1), nullptr);
    const memheap_stats_type one = stats(heap);
    EXPECT_EQ(one.used, 1u);
    EXPECT_EQ(one.padding, 3u);
    EXPECT_EQ(one.header_overhead, 12u);
    EXPECT_EQ(one.total, 4096u - 64);
    EXPECT_EQ(one.free, one.total - 16);
    EXPECT_EQ(one.largest_free, one.free);
    EXPECT_EQ(one.blocks, 2u);

    ASSERT_NE(memheap_malloc(&heap, 5), nullptr);
    EXPECT_EQ(stats(heap).padding, 3u + 15);
}

TEST(Heap, TheUsableSizeCanBeHadAtOnceButNotMore) {
    memheap_type& heap = small_heap();
    EXPECT_EQ(memheap_malloc(&heap, heap.usable + 1), nullptr);
    // Rounded up together with its header, this size would wrap to a block of 0 bytes, so it must
    // be refused before the rounding.
    EXPECT_EQ(memheap_malloc(&heap, SIZE_MAX - 20), nullptr);
    void* all = memheap_malloc(&heap, heap.usable);
    ASSERT_NE(all, nullptr);
    EXPECT_EQ(memheap_malloc(&heap, 1), nullptr);
    memheap_free(&heap, all);
    EXPECT_NE(memheap_malloc(&heap, heap.usable), nullptr);
}

TEST(Heap, CallocRefusesAProductThatWraps) {
    EXPECT_EQ(heap::calloc(0x10000, 0x10000), nullptr);
    auto* words = static_cast<std::uint32_t*>(heap::malloc(400));
    // Dirty memory is given back first, so that the zeros found later are the work of `calloc`.
    std::memset(words, 0xFF, 400);
    heap::free(words);
    words = static_cast<std::uint32_t*>(heap::calloc(100, 4));
    EXPECT_EQ(std::count(words, words + 100, 0u), 100);
    heap::free(words);
}

struct Refused {
    const char* why;
    void* area;
    std::size_t length;
};
std::ostream& operator<<(std::ostream& out, const Refused& refused) { return out << refused.why; }
class HeapInit : public testing::TestWithParam<Refused> {};
TEST_P(HeapInit, IsFatal) {
    EXPECT_FATAL(
        {
            memheap_type heap{};
            memheap_init(&heap, GetParam().area, GetParam().length, nullptr);
        },
        "memheap");
}
// The first block begins 64 bytes past the first multiple of 16, and 16 bytes must still fit
// there. From `area` that takes 80 bytes, so 79 fail. From `area + 1` the alignment adds 15, so 95
// are needed and 94 fail.
INSTANTIATE_TEST_SUITE_P(, HeapInit,
                         testing::Values(Refused{"no area", nullptr, 4096},
                                         Refused{"no length", area, 0},
                                         Refused{"below 31 bytes", area, 30},
                                         Refused{"no block after the skipped bytes", area, 79},
                                         Refused{"nor after alignment", area + 1, 94}));

// Needs all 31 slots, so no heap may have been made earlier in the process. The second call for
// heap 0 must change nothing: its usable size stays 52.
TEST(Heap, ThereAre31Heaps) {
    static memheap_type heaps[32];
    for (int i = 0; i < 31; ++i) memheap_init(&heaps[i], area + 128 * i, 128, nullptr);
    memheap_init(&heaps[0], area, 4096, nullptr);  // is live: stays as it is
    EXPECT_EQ(heaps[0].usable, 128u - 64 - 12);
    EXPECT_FATAL(memheap_init(&heaps[31], area + 128 * 31, 128, nullptr), "memheap");
}

// Damage and misuse that a later `free` must not build upon.
struct Damage {
    const char* what;
    void (*act)(memheap_type& heap);
};
std::ostream& operator<<(std::ostream& out, const Damage& damage) { return out << damage.what; }
class HeapDamage : public testing::TestWithParam<Damage> {};
TEST_P(HeapDamage, IsFatal) {
    memheap_type& heap = small_heap(kBinsSize);
    EXPECT_FATAL(GetParam().act(heap), "memheap");
}

// As broken code does it, sanitiser or not.
__attribute__((no_sanitize_address)) void overwrite(void* at, std::uint32_t value) {
    *static_cast<volatile std::uint32_t*>(at) = value;
}
// Touches headers, which are poisoned for the sanitiser. The volatile writes keep the loop from
// being turned into a `memcpy`, which the sanitiser would check.
__attribute__((no_sanitize_address)) void copy_raw(std::uint8_t* to, const std::uint8_t* from,
                                                   std::size_t size) {
    for (std::size_t i = 0; i < size; ++i) const_cast<volatile std::uint8_t*>(to)[i] = from[i];
}

INSTANTIATE_TEST_SUITE_P(
    , HeapDamage,
    testing::Values(
        Damage{"header",
               [](memheap_type& heap) {
                   auto* block = static_cast<std::uint32_t*>(memheap_malloc(&heap, 20));
                   overwrite(block - 2, 4096);
                   memheap_free(&heap, block);
               }},
        Damage{"header behind the block",
               [](memheap_type& heap) {
                   auto* block = static_cast<std::uint32_t*>(memheap_malloc(&heap, 20));
                   memheap_malloc(&heap, 20);
                   // 20 bytes and the header fill a block of 32 exactly, so word 5 is the first of
                   // the next header.
                   overwrite(block + 5, 0);
                   memheap_free(&heap, block);
               }},
        Damage{"freed twice",
               [](memheap_type& heap) {
                   void* block = memheap_malloc(&heap, 20);
                   memheap_free(&heap, block);
                   memheap_free(&heap, block);
               }},
        Damage{"freed again after it joined a free neighbour",
               [](memheap_type& heap) {
                   void* first = memheap_malloc(&heap, 20);
                   void* second = memheap_malloc(&heap, 20);
                   memheap_free(&heap, first);
                   memheap_free(&heap, second);
                   memheap_free(&heap, second);
               }},
        Damage{"not a block",
               [](memheap_type& heap) {
                   // 16 bytes further on, the address is still aligned like that of a real block,
                   // so alignment alone cannot give it away.
                   memheap_free(&heap, static_cast<std::uint8_t*>(memheap_malloc(&heap, 99)) + 16);
               }},
        Damage{"another heap's", [](memheap_type& heap) { memheap_free(&heap, heap::malloc(20)); }},
        Damage{"a record that was overwritten", [](memheap_type& heap) {
                   heap.magic = 1;
                   memheap_malloc(&heap, 20);
               }}));

// What a caller writes at the end of its block may look exactly like a free block.
TEST(Heap, TheCallersDataIsNeverTakenForAFreeBlock) {
    memheap_type& heap = small_heap();
    auto* model = static_cast<std::uint8_t*>(memheap_malloc(&heap, 64 - 12));
    auto* data = static_cast<std::uint8_t*>(memheap_malloc(&heap, 128 - 12));
    void* behind = memheap_malloc(&heap, 20);
    memheap_free(&heap, model);
    // `model` is now a genuine free block of 64 bytes. Its image, header included, goes into the
    // last 64 bytes of the block that `data` belongs to.
    copy_raw(data + 128 - 12 - 64, model - 12, 64);
    const std::vector<std::uint8_t> before(data, data + 128 - 12);

    // If the image were believed, the freed block would join it, and bytes of `data` would be
    // overwritten or counted as free.
    memheap_free(&heap, behind);
    EXPECT_EQ(std::vector<std::uint8_t>(data, data + 128 - 12), before);
    EXPECT_EQ(stats(heap).used, 128u - 12);
}

// Random work in both modes against a model that knows what each block must hold.
class HeapWork : public testing::TestWithParam<std::size_t> {};
TEST_P(HeapWork, KeepsEveryBlockWhole) {
    memheap_type& heap = small_heap(GetParam());
    EXPECT_EQ((heap.mode & memheap::kBins) != 0, GetParam() == kBinsSize);
    const memheap_stats_type empty = stats(heap);

    std::mt19937 random(GetParam());
    struct Held {
        std::uint8_t* data;
        std::size_t size;
        std::uint8_t fill;
    };
    std::vector<Held> held;
    std::size_t used = 0;
    const auto check = [](const Held& block) {
        for (std::size_t i = 0; i < block.size; ++i) ASSERT_EQ(block.data[i], block.fill);
    };
    for (int turn = 0; turn < 20000; ++turn) {
        // About seven sizes in eight are at most 200 bytes and the others go up to 6000, so small
        // gaps and large requests meet.
        const std::size_t size = 1 + (random() % 8 == 0 ? random() % 6000 : random() % 200);
        const auto fill = static_cast<std::uint8_t>(random());
        const unsigned what = random() % 16;
        // Of the 16 values 8 allocate, 3 resize and 5 free. More comes than goes, so the heap
        // fills up and refusals are tried too.
        if (held.empty() || what < 8) {
            auto* data = static_cast<std::uint8_t*>(memheap_malloc(&heap, size));
            if (data == nullptr) continue;
            std::memset(data, fill, size);
            held.push_back({data, size, fill});
            used += size;
            continue;
        }
        Held& block = held[random() % held.size()];
        check(block);
        if (what < 11) {
            auto* data = static_cast<std::uint8_t*>(memheap_realloc(&heap, block.data, size));
            // A refused resize must leave the old block as it was. It stays in `held`, where its
            // bytes are checked again later.
            if (data == nullptr) continue;
            check({data, std::min(size, block.size), block.fill});
            std::memset(data, fill, size);
            // The unsigned difference wraps when the block shrinks, but the sum still comes out
            // right.
            used += size - block.size;
            block = {data, size, fill};
        } else {
            memheap_free(&heap, block.data);
            used -= block.size;
            block = held.back();
            held.pop_back();
        }
        if (turn % 64 == 0) {
            ASSERT_EQ(stats(heap).used, used);
        }
    }
    for (const Held& block : held) {
        check(block);
        memheap_free(&heap, block.data);
    }
    // With everything freed, the neighbours must have joined into the single block of the start.
    const memheap_stats_type end = stats(heap);
    EXPECT_EQ(end.blocks, 1u);
    EXPECT_EQ(end.free, empty.free);
    EXPECT_EQ(heap.used_with_overhead, 0u);
}
INSTANTIATE_TEST_SUITE_P(, HeapWork, testing::Values(kFirstFitSize, kBinsSize));

TEST(Heap, AsksForRoomOnceBeforeItGivesUp) {
    static void* spare;
    static int calls;
    memheap_type& heap = small_heap(4096, [](memheap_type* full, std::size_t) {
        ++calls;
        EXPECT_EQ(memheap_malloc(full, full->usable), nullptr);  // does not call again
        // On the second call `spare` is null, which `memheap_free` ignores. Nothing is gained
        // then, and the request fails for good.
        memheap_free(full, std::exchange(spare, nullptr));
    });
    spare = memheap_malloc(&heap, heap.usable);
    EXPECT_NE(memheap_malloc(&heap, 100), nullptr);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(memheap_malloc(&heap, heap.usable), nullptr);
    EXPECT_EQ(calls, 2);
}

TEST(Heap, TheLargestFreeBlocksAreListed) {
    memheap_type& heap = small_heap();
    void* blocks[6];
    // Makes blocks of exactly 16, 32 and so on up to 96 bytes, 336 together, and the request after
    // the loop takes the rest. The blocks left in use keep the freed 32, 64 and 96 from joining.
    for (std::size_t i = 0; i < 6; ++i) blocks[i] = memheap_malloc(&heap, 16 * (i + 1) - 12);
    memheap_malloc(&heap, heap.usable - 16 * 21 - 12);
    for (const int i : {1, 3, 5}) memheap_free(&heap, blocks[i]);
    std::uint32_t sizes[4];
    memheap_get_largest_free(&heap, 4, sizes);
    EXPECT_EQ(std::vector<std::uint32_t>(sizes, sizes + 4),
              (std::vector<std::uint32_t>{96, 64, 32, 0}));
}

TEST(DefaultHeap, KnowsWhoAllocatedABlock) {
    testing_kernel::run([] {
        for (int i = 0; i < 16; ++i) heap::malloc(1);
        void* block = heap::malloc(77);
        const auto find = [&] {
            return std::find_if(std::begin(heap_debug_table), std::end(heap_debug_table),
                                [&](const heap_debug_entry& entry) {
                                    return entry.block == reinterpret_cast<std::uintptr_t>(block);
                                });
        };
        const heap_debug_entry* entry = find();
        ASSERT_NE(entry, std::end(heap_debug_table));
        EXPECT_EQ(entry->size, 77u);
        EXPECT_EQ(entry->thread, reinterpret_cast<std::uintptr_t>(kron_thread_get_id()));
        heap::free(block);
        EXPECT_EQ(find(), std::end(heap_debug_table));
    });
}

// Blocks beyond the table's room must be served all the same. Every entry must be empty once they
// are freed, so nothing else may hold a noted block here. The last allocation shows that the table
// takes entries again.
TEST(DefaultHeap, ServesMoreBlocksThanTheDebugTableHolds) {
    std::vector<void*> blocks;
    for (std::uint32_t i = 0; i < kHeapDebugEntries + 10; ++i) blocks.push_back(heap::malloc(8));
    EXPECT_EQ(std::count(blocks.begin(), blocks.end(), nullptr), 0);
    for (void* block : blocks) heap::free(block);
    for (const heap_debug_entry& entry : heap_debug_table) ASSERT_EQ(entry.block, 0u);
    blocks[0] = heap::malloc(8);
    EXPECT_NE(std::count_if(std::begin(heap_debug_table), std::end(heap_debug_table),
                            [](const heap_debug_entry& entry) { return entry.block != 0; }),
              0);
}

TEST(DefaultHeap, SaysWhenItHasNoRoom) {
    // While this block is held, a request for all usable bytes passes the size check but finds no
    // room.
    heap::malloc(8);
    std::string lines;
    log_capture(&lines);
    EXPECT_EQ(heap::malloc(heap::record().usable), nullptr);
    EXPECT_EQ(heap::malloc(heap::record().usable), nullptr);
    log_capture(nullptr);
    EXPECT_EQ(lines,
              "heap: no room for 8388532 bytes, failure 1\n"
              "heap: no room for 8388532 bytes, failure 2\n");
}

TEST(DefaultHeap, IsNotForInterrupts) {
    EXPECT_FATAL(testing_kernel::run([] {
                     // The alarm allocates in an interrupt, where the heap's mutex cannot be
                     // taken. The sleep gives it time to fire.
                     hw::Alarm alarm{.fire = [](void*) { heap::malloc(8); }};
                     hw::alarm_set(alarm, hw::clock_now() + 1);
                     testing_kernel::sleep_ms(20);
                 }),
                 "kron_pimutex");
}

#ifdef __SANITIZE_ADDRESS__
TEST(DefaultHeap, TheSanitiserSeesOverrunsAndLateUse) {
    auto* block = static_cast<volatile char*>(heap::malloc(21));
    block[20] = 1;
    EXPECT_DEATH(block[21] = 1, "use-after-poison");
    // Index -5 is the nearest header byte that is sure to be noticed. The data begins 12 bytes
    // into a unit of 16 and the sanitiser marks granules of 8, so the 4 bytes just before the data
    // share a granule with it.
    EXPECT_DEATH(block[-5] = 1, "use-after-poison");
    heap::free(const_cast<char*>(block));
    EXPECT_DEATH(block[0] = 1, "use-after-poison");
}
#endif

}  // namespace
