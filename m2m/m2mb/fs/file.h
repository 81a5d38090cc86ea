// An open file that is closed with its owner.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "m2m/m2mb/fs/fs.h"

namespace m2mb {

class File {
  public:
    File(const char* path, std::uint32_t flags, std::uint32_t mode = 0)
        : descriptor_(m2mb_fs_open(path, flags, mode)) {}
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() { close(); }

    bool is_open() const { return descriptor_ != -1; }
    int descriptor() const { return descriptor_; }

    // All of it, or false.
    [[nodiscard]] bool read(std::span<std::uint8_t> bytes) {
        return m2mb_fs_read(descriptor_, bytes.data(), bytes.size()) == std::ssize(bytes);
    }
    // False also when a part was written; of a plain file that part stays.
    [[nodiscard]] bool write(std::span<const std::uint8_t> bytes) {
        return m2mb_fs_write(descriptor_, bytes.data(), bytes.size()) == std::ssize(bytes);
    }
    // The member becomes -1 before the answer is known, so a second close and the destructor do
    // nothing, even after a failed close. A file that is not open answers false.
    bool close() { return is_open() && m2mb_fs_close(std::exchange(descriptor_, -1)) == 0; }

  private:
    int descriptor_;
};

}  // namespace m2mb
