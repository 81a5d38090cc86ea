// Storing a package of 10 MB against synchronous writes of a plain file in the same folder, as
// `dd bs=2048 oflag=dsync` makes them; and a partition's digest against that of bytes in memory.
// Time is virtual, so the digest's pauses cost nothing.
#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <chrono>

#include "m2m/fota/api/area_writer.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/package/sha256.h"
#include "m2m/fota/testing.h"

namespace {

constexpr std::uint32_t kSize = 10 << 20, kPiece = 2048;

// The kernel runs once a process, so each iteration is a life. `prepare` is not timed.
void measure(benchmark::State& state, void (*prepare)(), void (*work)()) {
    static auto* const seconds = static_cast<double*>(
        ::mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    for (auto _ : state) {
        const int result = testing_flash::Folder().start([=] {
            testing_kernel::run([=] {
                testing_os::start_with(flash_driver);
                prepare();
                const auto begin = std::chrono::steady_clock::now();
                work();
                *seconds =
                    std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
            });
        });
        if (result != 0) state.SkipWithError("the life has failed");
        state.SetIterationTime(*seconds);
    }
    state.SetBytesProcessed(state.iterations() * kSize);
}

const std::string kBytes = testing_fota::noise(kSize, 1);

void open_area() { EXPECT_TRUE(fota::Partition(fota::kPackageArea).ok()); }
void fill_area() { testing_fota::fill(fota::kPackageArea, kBytes); }

void write_area() {
    fota::AreaWriter writer;
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(kBytes.data());
    for (std::uint32_t at = 0; at < kSize; at += kPiece) {
        ASSERT_EQ(fota::AreaWriter::Result::kDone, writer.write({bytes + at, kPiece}));
    }
}

void write_file() {
    const int file =
        ::open((hw::flash_folder() + "/plain").c_str(), O_WRONLY | O_CREAT | O_DSYNC, 0600);
    for (std::uint32_t at = 0; at < kSize; at += kPiece)
        ASSERT_GT(::write(file, &kBytes[at], kPiece), 0);
}

void digest_area() {
    fota::Digest digest;
    EXPECT_EQ(1, m2mb_fota_partition_sha256(fota::kPackageArea, kSize, 0, digest.data()));
}

void digest_memory() { benchmark::DoNotOptimize(fota::sha256(kBytes.data(), kSize)); }

BENCHMARK_CAPTURE(measure, write_area, open_area, write_area)->UseManualTime()->Iterations(3);
BENCHMARK_CAPTURE(measure, write_file, open_area, write_file)->UseManualTime()->Iterations(3);
BENCHMARK_CAPTURE(measure, digest_area, fill_area, digest_area)->UseManualTime()->Iterations(5);
BENCHMARK_CAPTURE(measure, digest_memory, fill_area, digest_memory)->UseManualTime()->Iterations(5);

}  // namespace
