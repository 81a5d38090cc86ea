// Walks through directories: "." and ".." first, then the names in order.
#pragma once

#include <cstdint>
#include <vector>

#include "core/storage/efs/efs.h"
#include "platform/flash/files.h"

// What a directory held when it was opened.
class EfsListing {
  public:
    fs_error::Number open(const char* path);
    bool next(efs_dirent* entry);

  private:
    std::vector<flash::Entry> entries_;
    std::size_t next_ = 0;
};

// For services with a limit of their own. Handles run from 1.
template <std::uint32_t Count>
class EfsListings {
  public:
    fs_error::Number open(const char* path, std::uint32_t* handle) {
        for (std::uint32_t i = 0; i < Count; ++i) {
            if (slots_[i].is_open) continue;
            const fs_error::Number error = slots_[i].listing.open(path);
            slots_[i].is_open = error == fs_error::kNone;
            *handle = slots_[i].is_open ? i + 1 : 0;
            return error;
        }
        return fs_error::kTooManyOpen;
    }
    EfsListing* get(std::uint32_t handle) {
        const bool is_handle = handle >= 1 && handle <= Count && slots_[handle - 1].is_open;
        return is_handle ? &slots_[handle - 1].listing : nullptr;
    }
    bool close(std::uint32_t handle) {
        if (get(handle) == nullptr) return false;
        slots_[handle - 1] = {};
        return true;
    }

  private:
    struct {
        bool is_open = false;
        EfsListing listing;
    } slots_[Count];
};
