/*
 * Reads all names and their status at opening and then serves them from memory, so later changes
 * to the directory don't show.
 */
#include "core/storage/efs/listing.h"

#include <cstring>

#include "core/storage/efs/results.h"

fs_error::Number EfsListing::open(const char* path) {
    next_ = 0;
    flash::Path directory;
    flash::Entry self{".", {}};
    flash::Entry above{"..", {}};
    fs_error::Number error = flash::Path::parse(path, &directory);
    if (error == fs_error::kNone) error = flash::list(directory, &entries_);
    if (error == fs_error::kNone) error = flash::status(directory, &self.status);
    if (error == fs_error::kNone) error = flash::status(directory.parent(), &above.status);
    // Put in front only when every step has worked.
    if (error == fs_error::kNone) entries_.insert(entries_.begin(), {self, above});
    return error;
}

bool EfsListing::next(efs_dirent* entry) {
    if (next_ == entries_.size()) return false;
    const flash::Entry& from = entries_[next_++];
    entry->status = efs_to_stat_buf(from.status);
    // The extra byte is the closing zero: 255 characters just fill the 256 of `name`.
    std::memcpy(entry->name, from.name.c_str(), from.name.size() + 1);
    return true;
}
