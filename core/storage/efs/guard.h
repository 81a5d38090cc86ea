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

  private:
    struct Open {
        bool is_open = false;
        flash::Path path;
    };
    FsCaller caller_;
    Open handles_[129];  // by handle: descriptors and listings run from 1
};
