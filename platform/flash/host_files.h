// The host's side of the files: paths below one folder, never through a link.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "platform/flash/path.h"

namespace flash {

class HostFile {
  public:
    HostFile() = default;
    explicit HostFile(int file) : file_(file) {}
    HostFile(HostFile&& other) noexcept : file_(std::exchange(other.file_, -1)) {}
    HostFile& operator=(HostFile&& other) noexcept {
        std::swap(file_, other.file_);
        return *this;
    }
    ~HostFile();

    bool ok() const { return file_ >= 0; }
    int get() const { return file_; }

  private:
    int file_ = -1;
};

// These give false, or a file that is not `ok`, with the reason in the host's `errno`.

// A directory, to name files in or to flush.
HostFile open_directory(int root, const Path& path);
HostFile open_file(int root, const Path& path, int flags);
// Files and directories only: ELOOP for anything else that the host keeps there.
bool host_status(int root, const Path& path, struct stat* out);

struct HostEntry {
    std::string name;
    struct stat status;
};
bool list_entries(int root, const Path& directory, std::vector<HostEntry>* out);

// Shows everything below the directory, however deep.
void walk(int root, const Path& directory,
          const std::function<void(const Path& path, const struct stat& status)>& see);

std::vector<std::uint8_t> read_all(int file);

// What changes the disk. A power cut that a test placed ends the process here.
bool write_at(int file, std::uint32_t position, std::span<const std::uint8_t> data);
bool resize(int file, std::uint32_t size);
bool make_node(int root, const Path& path, bool is_directory);  // an empty one, or what is there
bool remove_node(int root, const Path& path);
bool rename_node(int root, const Path& from, const Path& to);
// A file of that name has the new content in one step, on the disk when this returns true.
bool replace_file(int folder, const std::string& name, std::span<const std::uint8_t> data);
bool flush(int file);
bool flush_data(int file);  // without its times

fs_error::Number host_error();  // `errno` as our own number

}  // namespace flash
