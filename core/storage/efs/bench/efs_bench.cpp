// File calls beside the plain host calls that write and flush the same bytes in the same folder.
#include <benchmark/benchmark.h>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "core/storage/efs/efs.h"
#include "platform/hw/reset.h"

namespace {

// On the disk, not in memory, and for all benchmarks of a run.
const std::string& folder() {
    // Made on the first call and removed with its contents when the program ends. mkdtemp writes
    // the final name over the X's in path itself, so flash_folder must come after it.
    static const struct Folder {
        std::string path = std::filesystem::temp_directory_path() / "efs_bench.XXXXXX";
        Folder() {
            if (::mkdtemp(path.data()) == nullptr) std::abort();
            hw::flash_folder(path);
        }
        ~Folder() { std::filesystem::remove_all(path); }
    } made;
    return made.path;
}

int host_open(const char* name) {
    return ::open((folder() + '/' + name).c_str(), O_RDWR | O_CREAT | O_TRUNC, 0644);
}

void host_write(int file, const std::string& data) {
    // fdatasync waits for the data and the size needed to read it back, but not for the file
    // times.
    if (::write(file, data.data(), data.size()) < 0 || ::fdatasync(file) != 0) std::abort();
}

void efs_put_100(benchmark::State& state) {
    // Called before the loop so that the storage is in place for the first efs call and making the
    // folder isn't timed.
    folder();
    const std::string data(100, 'x');
    for (auto _ : state) {
        // The same path each time, so from the second round on this replaces an existing file.
        if (efs_put("/nv/item", data.data(), data.size(), 0x80042, 0777) != 0) std::abort();
    }
}
void host_put_100(benchmark::State& state) {
    const std::string data(100, 'x');
    for (auto _ : state) {
        const int file = host_open("item");
        host_write(file, data);
        ::close(file);
    }
}

// range(0) pieces of range(1) bytes, each flushed.
void efs_append(benchmark::State& state) {
    folder();
    const std::string data(state.range(1), 'x');
    for (auto _ : state) {
        const int file = efs_open("records", 0x641, 0644);
        // One open and one close are shared by all the pieces, so with many pieces the appends
        // make up most of the time.
        for (int i = 0; i < state.range(0); ++i) {
            if (efs_write(file, data.data(), data.size()) < 0) std::abort();
        }
        efs_close(file);
    }
}
void host_append(benchmark::State& state) {
    const std::string data(state.range(1), 'x');
    for (auto _ : state) {
        const int file = host_open("records");
        for (int i = 0; i < state.range(0); ++i) host_write(file, data);
        ::close(file);
    }
}

void efs_list_1000(benchmark::State& state) {
    folder();
    // Fills the folder before timing starts. host_list_1000 reads these same files.
    for (int i = 0; i < 1000; ++i) {
        efs_put(("/list/" + std::to_string(i)).c_str(), "", 0, 0x80042, 0777);
    }
    for (auto _ : state) {
        efs_dir* directory = efs_opendir("/list");
        while (efs_readdir(directory) != nullptr) {
        }
        efs_closedir(directory);
    }
}
// An entry of ours comes with its status.
void host_list_1000(benchmark::State& state) {
    for (auto _ : state) {
        // efs keeps /list under files/list in the host folder. It must have been filled by
        // efs_list_1000 earlier in the same run.
        DIR* directory = ::opendir((folder() + "/files/list").c_str());
        struct stat64 status;
        while (const dirent64* entry = ::readdir64(directory)) {
            ::fstatat64(::dirfd(directory), entry->d_name, &status, 0);
        }
        ::closedir(directory);
    }
}

// Real time, because waiting for the disk hardly shows in processor time.
BENCHMARK(efs_put_100)->UseRealTime();
BENCHMARK(host_put_100)->UseRealTime();
// Many small pieces, 1000 * 96 = 96000 bytes, against few large ones, 64 * 32768 = 2 MiB. The host
// benchmark needs the same pairs to be comparable.
BENCHMARK(efs_append)->Args({1000, 96})->Args({64, 32768})->UseRealTime();
BENCHMARK(host_append)->Args({1000, 96})->Args({64, 32768})->UseRealTime();
// Has to stay ahead of host_list_1000, which lists what this one creates.
BENCHMARK(efs_list_1000)->UseRealTime();
BENCHMARK(host_list_1000)->UseRealTime();

}  // namespace
