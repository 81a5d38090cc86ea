// A dry run over an image of 10 MB with a hundred scattered changes, in 3 MB of RAM. With IMAGES=F
// in the environment the two images are left in the folder F, for a peer such as bspatch.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <fstream>

#include "m2m/fota/installer/testing.h"

namespace {

using namespace testing_delta;

constexpr std::uint32_t kBlock = 128 * 1024;

void dry_run(benchmark::State& state) {
    const std::string before = random_bytes(10 << 20, 1);
    std::string after = before;
    std::mt19937 random(2);
    for (int change = 0; change < 100; ++change) {
        after.replace(random() % before.size(), random() % 40, random_bytes(random() % 40, change));
    }
    if (const char* const folder = std::getenv("IMAGES")) {
        std::ofstream(std::string(folder) + "/old.bin") << before;
        std::ofstream(std::string(folder) + "/new.bin") << after;
    }
    MemoryDevice device(before, fota::write_delta(before, after, kBlock, 4), kBlock, 90);
    state.counters["delta"] = device.delta.size();
    state.counters["ram"] = device.ram_size;
    device.ram_size = 3 << 20;
    for (auto _ : state) {
        if (device.run(installer::kDryRun) != installer::kOk) state.SkipWithError("refused");
    }
    if (device.run() != installer::kOk || !device.holds(after)) state.SkipWithError("not updated");
    state.counters["sectors"] = device.image.blocks_written;
    state.counters["buffers"] = device.backups.blocks_written - device.backup_count;
}
BENCHMARK(dry_run)->Unit(benchmark::kMillisecond)->Iterations(3);

}  // namespace
