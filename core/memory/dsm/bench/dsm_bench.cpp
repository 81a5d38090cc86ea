// A buffer of a pool against a block of the heap.
#include <benchmark/benchmark.h>

#include "core/kernel/bench/main.cpp"
#include "core/memory/dsm/dsm.h"
#include "core/memory/heap.h"

namespace {

void dsm_buffer(benchmark::State& state) {
    dsm_init();
    for (auto _ : state) dsm_free_buffer(dsm_new_buffer(&dsm_large_pool));
}
BENCHMARK(dsm_buffer);

void heap_block(benchmark::State& state) {
    for (auto _ : state) heap::free(heap::malloc(1024));
}
BENCHMARK(heap_block);

}  // namespace
