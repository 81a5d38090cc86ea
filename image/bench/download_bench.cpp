// #M2MWRITE from its prompt to its result, against writing the same file in the same pieces.
#include <benchmark/benchmark.h>

#include <string>

#include "image/testing/module.h"
#include "m2m/m2mb/fs/fs.h"
#include "platform/hw/reset.h"

namespace {

constexpr std::uint32_t kFileSize = 1 << 20, kPieceSize = 2048;

void file_by_calls(benchmark::State& state) {
    const testing_image::Folder folder;
    hw::flash_folder(folder.path);
    const std::string piece(kPieceSize, 'x');
    for (auto _ : state) {
        const int file = m2mb_fs_open("/data", M2MB_O_WRONLY | M2MB_O_CREAT | M2MB_O_TRUNC, 0777);
        for (std::uint32_t done = 0; done < kFileSize; done += kPieceSize) {
            if (m2mb_fs_write(file, piece.data(), kPieceSize) != kPieceSize) {
                return state.SkipWithError("not written");
            }
        }
        m2mb_fs_close(file);
    }
}

void file_by_command(benchmark::State& state) {
    const testing_image::Folder folder;
    testing_image::Module module(folder);
    if (!module.knows("AT#M2MRAM")) return state.SkipWithError("no answer");
    const std::string file(kFileSize, 'x');
    for (auto _ : state) {
        state.PauseTiming();
        module.line().talk_until("AT#M2MWRITE=data," + std::to_string(kFileSize) + '\r',
                                 [](const std::string& text) { return text.ends_with(">>>"); });
        state.ResumeTiming();
        if (module.talk(file, 6) != "\r\nOK\r\n") return state.SkipWithError("not written");
    }
}

BENCHMARK(file_by_calls)->Iterations(5)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(file_by_command)->Iterations(5)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
