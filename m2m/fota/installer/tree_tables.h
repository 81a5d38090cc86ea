// The delta of a file tree, as the installer holds it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "m2m/fota/installer/context.h"

namespace installer {

struct TreeInfo {
    std::uint32_t delta_sig, delta_size, ver, scout_ver, flags, runtype_flags;
    std::uint32_t sector_size, ram_size;
    std::uint32_t dic_sz, compress_sz;  // of the names, and of the stored table block
    std::uint32_t min_alloc_ram_use, ext_info_sz;
    std::uint32_t num_copy, num_diff, num_insert, num_delete;
    std::uint32_t num_del_dirs, num_dirs, num_del_link, num_link;
    std::uint32_t num_critical_update, num_critical_insert;
};

struct Entry {
    enum State : std::uint8_t { kNone, kInProgress, kDoneSuccess, kDoneFailure };

    const char* name;
    const char* other_name;  // a file's old one, or a link's target
    const char* attribute;
    std::uint64_t size, source_size;
    std::uint64_t position;
    std::uint32_t length;
    std::uint32_t source_sig, sig;
    std::uint32_t index;  // among all entries
    bool has_data = true, is_optional;
    State state;
    Result result;
};

struct Tree {
    // In the order of their names in the delta.
    enum List {
        kUpdated,
        kCopied,
        kInserted,
        kFolders,
        kLinks,
        kDeletedLinks,
        kDeletedFiles,
        kDeletedFolders,
        kListCount,
    };

    TreeInfo info;
    std::span<Entry> all;
    std::array<std::span<Entry>, kListCount> lists;
    std::uint32_t callback_after = UINT32_MAX;  // an updated file's index
};

[[nodiscard]] bool read_tree_info(TreeInfo* info);
// Into the arena. Every name is fit to stand behind a root of `root_length` characters.
[[nodiscard]] bool kv_fs_tables_load(Tree* tree, std::size_t root_length);
void kv_fs_delta_dump(const TreeInfo& info);
// Leaves that one entry in the lists.
Result kv_fs_find_entry(Tree* tree, const char* path);

}  // namespace installer
