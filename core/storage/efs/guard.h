// What stands between the files and a caller from outside: it reaches only what the registry of
// protected paths allows, and by handle only what it opened itself.
#pragma once

#include <cstdint>

#include "core/storage/efs/protected_paths.h"
#include "platform/flash/path.h"

class FsGuard {
  public:
    explicit FsGuard(FsCaller caller) : caller_(caller) {}

    // 0 or the error number.
    int check(const char* path, FsAccess access = FsAccess::kOne) const {
        return fs_protected_paths_check(path, caller_, access);
    }
    // Asks the registry again: a path may have become protected since it was opened.
    int check_handle(std::uint32_t handle) const;

    void opened(std::uint32_t handle, const char* path);
    void closed(std::uint32_t handle);
    void close_all(void (*close)(std::uint32_t handle));
    // Of those that are open beyond so many, the one that was opened first; 0: there are no more.
    std::uint32_t oldest_beyond(std::size_t most) const;

  private:
    struct Open {
        bool is_open = false;
        std::uint32_t number = 0;  // of all that were ever opened
        flash::Path path;
    };
    FsCaller caller_;
    std::uint32_t last_number_ = 0;
    Open handles_[129];  // by handle: descriptors and listings run from 1
};
