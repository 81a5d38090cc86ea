// The benchmarks run in a thread of the kernel, on files of their own.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "core/kernel/testing.h"
#include "platform/hw/reset.h"

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const auto folder = std::filesystem::temp_directory_path() / "module_bench";
    hw::flash_folder(folder);
    testing_kernel::run([] { benchmark::RunSpecifiedBenchmarks(); });
    std::filesystem::remove_all(folder);
}
