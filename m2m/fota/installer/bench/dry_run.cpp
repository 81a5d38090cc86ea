// A dry run over an image of 10 MB with a hundred scattered changes, in 3 MB of RAM. With IMAGES=F
// in the environment the two images are left in the folder F, for a peer such as bspatch.
#include <benchmark/benchmark.h>
#include <zlib.h>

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
        // Takes out 0 to 39 bytes and puts in 0 to 39 others, so what lies behind a change mostly
        // moves.
        after.replace(random() % before.size(), random() % 40, random_bytes(random() % 40, change));
    }
    if (const char* const folder = std::getenv("IMAGES")) {
        std::ofstream(std::string(folder) + "/old.bin") << before;
        std::ofstream(std::string(folder) + "/new.bin") << after;
    }
    MemoryDevice device(before, fota::write_delta(before, after, kBlock, 4), kBlock, 90);
    state.counters["delta"] = device.delta.size();
    // Read before the next line sets 3 MB, so the counter shows the size that the device came
    // with.
    state.counters["ram"] = device.ram_size;
    device.ram_size = 3 << 20;
    // The same device serves every round, which works only because a dry run leaves the old image
    // in place.
    for (auto _ : state) {
        if (device.run(installer::kDryRun) != installer::kOk) state.SkipWithError("refused");
    }
    // One real run outside the timing proves that the delta gives the new image, and fills the
    // counters of written blocks read below.
    if (device.run() != installer::kOk || !device.holds(after)) state.SkipWithError("not updated");
    state.counters["sectors"] = device.image.blocks_written;
    state.counters["buffers"] = device.backups.blocks_written - device.backup_count;
}
BENCHMARK(dry_run)->Unit(benchmark::kMillisecond)->Iterations(3);

// 10 MB in deflated blocks of 64 KB, of which the first changes; and what zlib takes for them.
struct Blocks {
    Blocks() {
        // 160 blocks of 65,536 bytes are 10,485,760 bytes of plain text.
        for (int block = 0; block < 160; ++block) {
            std::string text = random_text(kPlain, block);
            before.add(fota::delta::deflated(text, 6));
            if (block == 0) text.replace(100, 50, random_bytes(50, 1));
            // The block just added to the old image is the last one there, so the substring from
            // its start is exactly that block. Copying it keeps the 159 unchanged blocks identical
            // without deflating them twice.
            after.add(block == 0 ? fota::delta::deflated(text, 6)
                                 : before.bytes.substr(before.blocks.back().start));
        }
    }
    static constexpr std::uint32_t kPlain = 64 * 1024;
    BlockImage before, after;
};

void dry_run_of_blocks(benchmark::State& state) {
    const auto [before, after] = Blocks();
    MemoryDevice device(
        before.bytes,
        fota::write_delta(before.bytes, after.bytes, kBlock, 4,
                          {.old_blocks = before.blocks, .new_blocks = after.blocks}),
        kBlock, 90);
    state.counters["delta"] = device.delta.size();
    for (auto _ : state) {
        if (device.run(installer::kDryRun) != installer::kOk) state.SkipWithError("refused");
    }
}
BENCHMARK(dry_run_of_blocks)->Unit(benchmark::kMillisecond)->Iterations(2);

// A yardstick for the run above: each old block is inflated and deflated again at level 6, with no
// installer around it.
void zlib_on_blocks(benchmark::State& state) {
    const BlockImage image = Blocks().before;
    std::string plain(Blocks::kPlain, '\0');
    for (auto _ : state) {
        for (const auto& [start, length] : image.blocks) {
            z_stream stream{};
            // Negative window bits mean raw deflate data, without the zlib header and checksum.
            inflateInit2(&stream, -MAX_WBITS);
            stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(&image.bytes[start]));
            stream.avail_in = length;
            stream.next_out = reinterpret_cast<Bytef*>(plain.data());
            // The buffer has the size of a whole plain block, so a single call with Z_FINISH can
            // take it to the end.
            stream.avail_out = plain.size();
            inflate(&stream, Z_FINISH);
            inflateEnd(&stream);
            benchmark::DoNotOptimize(fota::delta::deflated(plain, 6));
        }
    }
}
BENCHMARK(zlib_on_blocks)->Unit(benchmark::kMillisecond)->Iterations(2);

}  // namespace
