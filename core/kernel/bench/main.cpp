// The benchmarks run in a thread of the kernel.
#include <benchmark/benchmark.h>

#include "core/kernel/testing.h"

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    testing_kernel::run([] { benchmark::RunSpecifiedBenchmarks(); });
}
