// The file "backup" in the temporary folder: an update of this tree by this delta has begun.
#pragma once

#include <cstdint>

#include "m2m/fota/installer/tree_tables.h"

namespace installer {

struct TreeRecord {
    enum Background : std::uint32_t { kNone = 0, kStopped = 1, kTakenOver = 2 };

    std::uint32_t verify_source = 0;  // 1: it is only that of a verifying run
    std::uint32_t bgu_state = kNone;
    std::uint32_t num_updated = 0;  // updated files, then inserted ones
};

// Whether a valid one is there; the optional files that it lists lose their data then. One that is
// not valid is no failure.
bool read_tree_record(const char* folder, const Tree& tree, TreeRecord* record);
// It lists the optional files without data.
[[nodiscard]] bool kv_backup_record_write(const char* folder, const Tree& tree,
                                          const TreeRecord& record);
void remove_tree_record(const char* folder);

}  // namespace installer
