// What it costs to update a file of 20 MB in place, with a hundred small changes.
#include <benchmark/benchmark.h>

#include "m2m/fota/installer/testing.h"
#include "m2m/fota/installer/testing/folder_device.h"
#include "m2m/fota/installer/testing/tree_writer.h"
#include "platform/testing/host.h"

namespace {

using namespace testing_delta;

// With the argument 1 the changes insert and remove bytes, so all behind them moves.
void file_in_place(benchmark::State& state) {
    const std::string before = random_bytes(20 << 20, 1);
    std::string after = before;
    std::mt19937 random(2);
    for (int change = 0; change < 100; ++change) {
        const std::size_t removed = state.range(0) == 1 ? random() % 40 : 20;
        // A change removes at most 39 bytes and inserts 20, so a hundred of them shorten the file
        // by 1900 at most. Staying 4000 bytes clear of the old end therefore keeps each position,
        // and the bytes removed there, inside the string.
        after.replace(random() % (before.size() - 4000), removed, random_bytes(20, change));
    }
    std::string name = std::filesystem::temp_directory_path() / "file.XXXXXX";
    // mkdtemp writes the folder's final name over the X's, so it needs a string that it may
    // change.
    const std::filesystem::path folder = ::mkdtemp(name.data());
    testing_host::write_file(folder / "a/file", before);
    testing_host::write_file(folder / "b/file", after);
    std::filesystem::create_directory(folder / "temp");

    FolderDevice files(folder);
    files.room = 0;
    MemoryDevice device("", write_tree_delta(folder / "a", folder / "b", {.chunk_size = 16384}));
    device.ram_size = 3 << 20;
    device.files = &files;
    device.temporary_path = "/temp";
    device.partition = {.source_root = "/a", .kind = installer::kFileSystem};
    for (auto _ : state) {
        if (device.run() != installer::kOk) state.SkipWithError("refused");
    }
    state.counters["written"] = files.bytes_written;
    state.counters["temporary"] = files.largest_temporary;
    std::filesystem::remove_all(folder);
}
// A single iteration, because the run updates the file in place and a second one would not start
// from the old content.
BENCHMARK(file_in_place)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
