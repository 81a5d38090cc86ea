/*
 * Lends out 16 slots, with the slot's address as the handle. Opening fills the listing of a free
 * slot, each read copies the next name into that slot's one entry, and closing resets the slot for
 * reuse.
 */
#include <algorithm>

#include "core/storage/efs/listing.h"
#include "core/storage/efs/results.h"

struct efs_dir {
    bool is_open = false;
    EfsListing listing;
    efs_dirent entry;
};

namespace {

efs_dir g_directories[16];

// Compares addresses before it reads the flag, so null or a foreign pointer is refused without
// being followed.
bool is_open(const efs_dir* directory) {
    return std::any_of(std::begin(g_directories), std::end(g_directories),
                       [&](const efs_dir& one) { return &one == directory && one.is_open; });
}

}  // namespace

efs_dir* efs_opendir(const char* path) {
    efs_dir* free = std::find_if(std::begin(g_directories), std::end(g_directories),
                                 [](const efs_dir& one) { return !one.is_open; });
    const bool is_full = free == std::end(g_directories);
    const fs_error::Number error = is_full ? fs_error::kTooManyOpen : free->listing.open(path);
    if (efs_result(error) != 0) return nullptr;
    // Set only after the listing could be opened, so a failure leaves the slot free.
    free->is_open = true;
    return free;
}

int efs_free_directories() { return std::ranges::count(g_directories, false, &efs_dir::is_open); }

efs_dirent* efs_readdir(efs_dir* directory) {
    if (!is_open(directory)) {
        efs_fail(fs_error::kBadDescriptor);
        return nullptr;
    }
    return directory->listing.next(&directory->entry) ? &directory->entry : nullptr;
}

int efs_closedir(efs_dir* directory) {
    if (!is_open(directory)) return efs_fail(fs_error::kBadDescriptor);
    *directory = {};
    return 0;
}
