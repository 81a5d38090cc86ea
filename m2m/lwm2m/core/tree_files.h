// The names in an agent's directory, and the lines of its files.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "m2m/lwm2m/core/context.h"

namespace lwm2m {

inline constexpr char kListFile[] = "object_list";
inline constexpr std::size_t kLineLimit = 3000;  // of a value file, without the line's end
// Begins a text or an opaque value that does not fit a line as it is; its digits follow.
inline constexpr char kInHex[] = "hex:";
// The account of the operator VZW's diagnostics server, and its Server instance.
inline constexpr int kDiagnosticsInstance = 2;

// "lwm2m/ATT/CUR/" and the name.
std::string path_in(std::string_view directory, TreeKind tree, std::string_view name = {});
std::string file_name_of(const Path& instance);  // "3_0"
std::optional<Path> instance_of_file(std::string_view name);

// Up to the first line that is malformed. Nothing when the tree has no list.
std::optional<std::vector<Path>> read_object_list(std::string_view directory, TreeKind tree);
// Into the tree in use: its file and its line, or out of it when the instance exists no more.
[[nodiscard]] bool save_instance(Lwm2mCoreContext* context, const Path& instance);
// Only the file, in a directory that ends in "/".
[[nodiscard]] bool write_instance_file(Lwm2mCoreContext* context, const std::string& directory,
                                       const Path& instance);
// The instance's line, then its file, from the tree in use.
void drop_instance(const char* directory, const Path& instance);

// Whether the line begins like "5_0=", whatever its numbers.
bool begins_resource(std::string_view line);

// The line that its tree's list needs. A tree without a list is left as it is.
enum class Listing { kThere, kAdded, kNotWritten };
Listing list_instance(const char* directory, const Path& instance);

// The first write of a bootstrap makes BST/. Its finish writes the accounts into the tree in use,
// of which a copy is kept until it declares them whole; Lwm2mCore_DropUnfinishedBootstrap goes
// back.
void begin_bootstrap_tree(Lwm2mCoreContext* context);
// Whether the bootstrap server has written or deleted the instance since.
bool is_bootstrapped(const Lwm2mCoreContext* context, const Path& instance);
[[nodiscard]] bool keep_copy(const char* directory);
void complete_bootstrap_tree(const char* directory);
// With the accounts, servers and rights of memory, if the source has others.
[[nodiscard]] bool make_current_tree(Lwm2mCoreContext* context);

}  // namespace lwm2m
