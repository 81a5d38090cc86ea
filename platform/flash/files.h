// The file store: the tree that `DIR/files` holds, where `DIR` is the flash folder. A call that
// changes something returns when the change is on the disk; after a power cut a change is there
// whole or not at all. The store opens itself at the first call.
//
// Whoever runs in the firmware may call: no call waits for another task.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/flash/fs_error.h"
#include "platform/flash/path.h"

namespace flash {

// Space is counted in these.
inline constexpr std::uint32_t kFileBlock = 2048;
constexpr std::uint32_t file_blocks(std::uint64_t size) {
    return (size + kFileBlock - 1) / kFileBlock;
}

// How much the files may hold together; 64 MiB unless it is set before the first call.
void file_capacity(std::uint32_t bytes);

// The last `kFileReserve` bytes are the firmware's: files do not grow into them while
// `served_module` names a customer module for which the calling thread works; 0 is none. But what a
// module has just given back, up to a sixteenth of them, it may take again, whoever has grown
// meanwhile: else one that writes a file anew would lose it.
// Modules make no more files than they have blocks, also empty ones.
inline constexpr std::uint32_t kFileReserve = 2 << 20;
void keep_file_reserve(std::uint32_t (*served_module)());
void forget_module(std::uint32_t module);  // it has ended

// While one lives, files grow into them all the same: for the little that a service notes about a
// module, whose own files may have taken all the rest.
class FileReserve {
  public:
    FileReserve();
    ~FileReserve();
    FileReserve(const FileReserve&) = delete;
};

// Opens the store now. False, after a log line, when nothing can be written: the folder is not
// writable, or another image uses it.
[[nodiscard]] bool open_store();

// From now on the log is emptied half a second after a change. A start after a forced end then does
// not do old changes again, over what the user has changed by hand meanwhile.
void settle_when_idle();

inline constexpr std::uint16_t kDirectoryMode = 0x4000;
inline constexpr std::uint16_t kFileMode = 0x8000;
inline constexpr std::uint16_t kPermissions = 0x0FFF;

// Kept and reported, never enforced.
struct Attributes {
    std::uint16_t mode = 0;  // what it is, and the permissions
    std::uint16_t owner = 0;
    std::uint16_t group = 0;
};

struct Status {
    std::uint32_t inode = 0;
    Attributes attributes;
    std::uint32_t size = 0;
    std::uint32_t accessed = 0, modified = 0, changed = 0;  // seconds since 1970
    bool is_directory() const { return (attributes.mode & kDirectoryMode) != 0; }
    std::uint32_t blocks() const { return file_blocks(size); }
};

// What to do about a file that is not there, or is.
struct Create {
    bool missing = false;
    bool exclusive = false;    // with `missing`: the file must be a new one
    bool directories = false;  // with `missing`: the missing directories too, all with 0777
    std::uint16_t permissions = 0;
};

// ---- Whole files

[[nodiscard]] fs_error::Number replace(const Path& path, const void* data, std::uint32_t size,
                                       const Create& create);

// ---- Open files. A file that is removed meanwhile lives on until it is closed.

class File;
struct CloseFile {
    void operator()(File* file) const;
};
using FilePtr = std::unique_ptr<File, CloseFile>;

[[nodiscard]] fs_error::Number open(const Path& path, const Create& create, FilePtr* out);
// `*done` is less than `size` at the end of the file.
[[nodiscard]] fs_error::Number read(File& file, std::uint32_t position, void* buffer,
                                    std::uint32_t size, std::uint32_t* done);
// All of it, or nothing. Beyond the end, what lies between reads as zero.
[[nodiscard]] fs_error::Number write(File& file, std::uint32_t position, const void* data,
                                     std::uint32_t size);
[[nodiscard]] fs_error::Number truncate(File& file, std::uint32_t size);
[[nodiscard]] fs_error::Number status(File& file, Status* out);

// ---- Names

[[nodiscard]] fs_error::Number truncate(const Path& path, std::uint32_t size);
[[nodiscard]] fs_error::Number status(const Path& path, Status* out);
[[nodiscard]] fs_error::Number remove_file(const Path& path);
// Replaces a file of that name, and an empty directory by a directory.
[[nodiscard]] fs_error::Number rename(const Path& from, const Path& to);
[[nodiscard]] fs_error::Number make_directory(const Path& path, std::uint16_t permissions);
[[nodiscard]] fs_error::Number remove_directory(const Path& path);
[[nodiscard]] fs_error::Number change_mode(const Path& path, std::uint16_t permissions);
[[nodiscard]] fs_error::Number change_owner(const Path& path, int owner, int group);  // -1: keep

struct Entry {
    std::string name;
    Status status;
};
// Sorted by name.
[[nodiscard]] fs_error::Number list(const Path& directory, std::vector<Entry>* out);

struct Usage {
    std::uint32_t blocks, free_blocks;  // free: what the caller may take
    std::uint32_t files, free_files;    // directories are files, too; each free block may be one
};
Usage usage();

}  // namespace flash
