// 64 pages of a partition against the same bytes by `pread` from a plain file.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <vector>

#include "platform/flash/nand/nand.h"
#include "platform/hw/reset.h"

namespace {

constexpr std::uint32_t kBlocks = 96;

// Both hold the same data, in one temporary folder.
struct Flash {
    std::string path = std::filesystem::temp_directory_path() / "flash.XXXXXX";
    nand::Partition* apps;
    int plain;

    Flash() {
        if (::mkdtemp(path.data()) == nullptr) std::abort();
        hw::flash_folder(path);
        apps = nand::open("apps");
        plain = ::open((path + "/plain").c_str(), O_RDWR | O_CREAT, 0600);
        // Written page by page, as the host's cache then holds both in the same pieces.
        const std::vector<char> page(nand::kPageSize, 'x');
        for (std::uint32_t i = 0; i < kBlocks * nand::kBlockPages; ++i) {
            if (apps->program(i, 1, page.data()) != nand::Result::kDone ||
                ::write(plain, page.data(), page.size()) != nand::kPageSize) {
                std::abort();
            }
        }
    }
    ~Flash() { std::filesystem::remove_all(path); }
};

Flash& flash() {
    static Flash all;
    return all;
}

template <typename Read>
void blocks(benchmark::State& state, Read read) {
    flash();
    std::vector<char> buffer(nand::kBlockSize);
    std::uint32_t block = 0;
    for (auto _ : state) {
        read(block, buffer.data());
        benchmark::DoNotOptimize(buffer.data());
        block = (block + 1) % kBlocks;
    }
    state.SetBytesProcessed(state.iterations() * nand::kBlockSize);
}

void partition(benchmark::State& state) {
    blocks(state, [](std::uint32_t block, char* buffer) {
        static_cast<void>(flash().apps->read(block * nand::kBlockPages, nand::kBlockPages, buffer));
    });
}
BENCHMARK(partition);

void plain_pread(benchmark::State& state) {
    blocks(state, [](std::uint32_t block, char* buffer) {
        if (::pread(flash().plain, buffer, nand::kBlockSize, block * nand::kBlockSize) < 0) {
            std::abort();
        }
    });
}
BENCHMARK(plain_pread);

}  // namespace
