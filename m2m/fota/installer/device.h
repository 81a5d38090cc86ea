// All that the installer knows of the device on which it runs.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <span>

#include "m2m/fota/installer/results.h"

namespace installer {

using FileHandle = std::int32_t;
inline constexpr FileHandle kNoFile = -1;
using ProcessHandle = std::uint32_t;

enum class Access : std::uint32_t {
    kRead = 0,
    kWrite = 1,  // this and the next make a file that is missing, and keep what one holds
    kReadWrite = 2,
};

// The device's side of the file services. As it stands, it supports nothing.
//
// One that does answers `kNoSuchFile` when nothing of the right kind has the name, and
// `kAlreadyThere` for a folder or link that exists. It follows no link, since a delta can make
// links that point anywhere. A write is whole or absent, and a file that is moved over another
// takes on that one's attributes.
class FileDevice {
  public:
    virtual ~FileDevice() = default;

    using Path = const char*;
    virtual Result open(Path, Access, FileHandle*) { return kFailure; }
    virtual Result close(FileHandle) { return kFailure; }
    virtual Result sync(FileHandle) { return kFailure; }
    virtual Result read(FileHandle, std::uint64_t, void*, std::uint32_t) { return kFailure; }
    virtual Result write(FileHandle, std::uint64_t, const void*, std::uint32_t) { return kFailure; }
    virtual Result resize(FileHandle, std::uint64_t) { return kFailure; }
    virtual Result size(FileHandle, std::uint64_t*) { return kFailure; }
    virtual Result copy(Path /*from*/, Path /*to*/) { return kFailure; }
    virtual Result move(Path /*from*/, Path /*to*/) { return kFailure; }
    virtual Result remove(Path) { return kFailure; }
    virtual Result unlink(Path) { return kFailure; }
    virtual Result link(Path, Path /*target*/) { return kFailure; }
    virtual Result make_folder(Path) { return kFailure; }
    virtual Result remove_folder(Path) { return kFailure; }
    virtual Result set_attributes(Path, std::uint8_t /*kind*/, const char*) { return kFailure; }
    virtual Result free_space(Path, std::uint64_t*) { return kFailure; }
    virtual Result sync_all(Path) { return kFailure; }

    // A worker is a process that calls `kv_fs_worker_request` with these arguments.
    virtual std::uint32_t max_workers() { return 0; }
    virtual std::uint32_t worker_ram() { return 0; }  // for all of them together
    virtual Result run_process(std::span<const char* const>, ProcessHandle*) { return kFailure; }
    // For the first of them to end, and what it has answered.
    virtual Result wait_for_process(std::span<const ProcessHandle>, ProcessHandle*, Result*) {
        return kFailure;
    }
    // It is the caller's until the next call.
    virtual std::span<std::uint8_t> memory(std::uint32_t /*size*/) { return {}; }
};

// Each answers 0 or `kFailure`. A write erases and programs one whole block.
struct Services {
    using Read = Result (*)(void* user, std::uint32_t offset, void* buffer, std::uint32_t size);
    using Write = Result (*)(void* user, std::uint32_t offset, const void* data,
                             std::uint32_t size);
    using Size = Result (*)(void* user, std::uint32_t* bytes);

    Read read_backup;
    Write write_backup;
    Write write_block;
    Read read_image;
    Read read_target;  // null: as `read_image`
    Size block_size;
    Size partition_size;
    Result (*read_delta)(void* user, std::uint64_t offset, void* buffer, std::uint32_t size);
    Result (*progress)(void* user, std::uint32_t percent);
    Result (*watchdog)(void* user);
    Result (*trace)(void* user, const char* format, std::va_list values);
    // Told by `kPlanOnly` what an update would write to the partition, from front to back, and then
    // which internal buffers it would blank.
    // Null: nobody wants to know.
    Write preview = nullptr;
};

struct Device {
    const Services* services = nullptr;
    void* user = nullptr;
    FileDevice* files = nullptr;  // null: it has none
};

enum Operation : std::uint32_t {
    kUpdate = 0,
    kVerifyOld = 1,
    kDryRun = 2,
    kUpdateWithoutScout = 3,  // for an image that is known to be the old one
    kReverseUpdate = 4,       // refused
    kPlanOnly = 5,            // builds and checks every plan; the image is not touched
    kFinishBackground = 5,    // the same number, for a file tree
    kVerifyNew = 6,
    kCheckRun = 100,  // of a file tree: proves the data of every file, and changes nothing
    kVerifySource = 101,
    kDump = 300,
};

enum PartitionKind : std::uint8_t { kRawImage = 0, kFileSystem = 1, kFileSystemImage = 2 };

}  // namespace installer

struct kv_partition_data {
    const char* name = nullptr;
    std::uint32_t start_address = 0;
    const char* source_root = nullptr;  // of a file system
    const char* target_root = nullptr;  // null: the same
    std::uint32_t reserved[2] = {};
    installer::PartitionKind kind = installer::kRawImage;
};
static_assert(sizeof(kv_partition_data) == 28);

struct kv_device_data {
    std::uint32_t operation = installer::kUpdate;
    std::uint8_t* ram = nullptr;  // all the memory that a run uses
    std::uint32_t ram_size = 0;
    std::uint32_t backup_count = 0;
    const std::uint32_t* backup_blocks = nullptr;  // their offsets, for the backup services
    std::uint32_t partition_count = 0;
    const kv_partition_data* partitions = nullptr;
    const char* temporary_path = nullptr;  // with one, the backups live in a file there
    installer::Device device = {};
};
