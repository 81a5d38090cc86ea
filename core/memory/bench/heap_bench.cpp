// The default heap against the host's allocator.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "core/kernel/bench/main.cpp"
#include "core/memory/heap.h"

namespace {

struct Firmware {
    static void* get(std::size_t size) { return heap::malloc(size); }
    static void put(void* block) { heap::free(block); }
};
struct Host {
    static void* get(std::size_t size) { return std::malloc(size); }
    static void put(void* block) { std::free(block); }
};

template <class Allocator>
void same_size(benchmark::State& state) {
    for (auto _ : state) {
        void* block = Allocator::get(100);
        // Keeps the compiler from dropping the pair of calls, whose result is otherwise unused.
        benchmark::DoNotOptimize(block);
        Allocator::put(block);
    }
}
BENCHMARK(same_size<Firmware>);
BENCHMARK(same_size<Host>);

// Blocks of all sizes live for a random time; so many live at once.
template <class Allocator>
void mixed_sizes(benchmark::State& state) {
    // A fixed seed gives both allocators the same sizes and places.
    std::mt19937 random(1);
    std::vector<void*> blocks(state.range(0));
    std::vector<std::uint32_t> sizes(4096);
    // About one size in 16 is drawn from 1 to 2000, the others from 1 to 200.
    for (std::uint32_t& size : sizes) size = 1 + random() % (random() % 16 == 0 ? 2000 : 200);
    // 65537 and 4096 have no common factor, so the two tables fall into step again only after
    // 65537 * 4096 turns.
    std::vector<std::uint32_t> places(65537);
    for (std::uint32_t& place : places) place = random() % blocks.size();
    std::size_t turn = 0;
    for (auto _ : state) {
        void*& block = blocks[places[turn % places.size()]];
        // Slots start out null, so the first use of a place frees null.
        Allocator::put(block);
        block = Allocator::get(sizes[turn % sizes.size()]);
        ++turn;
    }
    for (void* block : blocks) Allocator::put(block);
}
BENCHMARK(mixed_sizes<Firmware>)->Arg(1000)->Arg(15000);
BENCHMARK(mixed_sizes<Host>)->Arg(1000)->Arg(15000);

}  // namespace
