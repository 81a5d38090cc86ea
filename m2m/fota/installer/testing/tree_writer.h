// Makes the delta between two folders of the host (docs/delta-format.md).
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace testing_delta {

struct TreeOptions {
    std::uint32_t chunk_size = 512;
    bool stores_bodies = false;
    bool uses_castagnoli = false;
    std::uint32_t run_flags = 0;
    std::uint32_t kinds = 0x180;  // a tree, and the last part
    int callback_after = -1;
    std::set<std::string> optional = {};
    std::set<std::string> deflated = {};              // files that are one stream of level 6
    std::map<std::string, std::string> renamed = {};  // changed files: new name to old
    std::map<std::string, std::uint32_t> unsigned_head = {};  // so many first bytes may be anything
};

// Names are as "folder/file".
std::string write_tree_delta(const std::filesystem::path& before,
                             const std::filesystem::path& after, const TreeOptions& options = {});

// The data of one updated file, as the tree's delta holds them.
std::string write_file_delta(std::string_view before, std::string_view after,
                             const TreeOptions& options, const std::string& name);

// The last part of a delta for several partitions.
std::string write_name_list(const std::vector<std::string>& names);

}  // namespace testing_delta
