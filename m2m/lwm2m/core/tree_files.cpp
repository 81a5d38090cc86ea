#include "m2m/lwm2m/core/tree_files.h"

#include <algorithm>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/persistence.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/m2mb/fs/fs.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr const char* kTreeNames[] = {"DEF", "BST", "CUR"};
// A tree has this behind its name while it is being made or removed.
constexpr char kScaffold[] = ".tmp";
// While several files of a tree change, a copy of the tree has this behind its name.
constexpr char kCopy[] = ".old";
// Lies in BST/ until the accounts do.
constexpr char kUnfinishedFile[] = "unfinished";
constexpr std::uint32_t kDirectoryMode = 0666;

std::string tree_path(std::string_view directory, TreeKind tree) {
    return std::string(directory) + kTreeNames[tree];
}

bool is_directory(const std::string& path) { return brant_lwm2m_utils_is_dir(path.c_str()) == 0; }

bool has_tree(const char* directory, TreeKind tree) {
    return is_directory(tree_path(directory, tree));
}

bool has_file(const char* directory, TreeKind tree, const char* name) {
    return brant_lwm2m_utils_is_file(path_in(directory, tree, name).c_str()) == 0;
}

bool is_unfinished(const char* directory) {
    return has_file(directory, kBootstrapTree, kUnfinishedFile);
}

void remove_directory(const std::string& path) {
    if (is_directory(path)) brant_lwm2m_utils_files_removeDirFromEfs(path.c_str());
}

void remove_at_once(const std::string& path) {
    const std::string scaffold = path + kScaffold;
    if (!is_directory(path)) return;
    remove_directory(scaffold);
    remove_directory(m2mb_fs_rename(path.c_str(), scaffold.c_str()) == 0 ? scaffold : path);
}

void remove_tree(const char* directory, TreeKind tree) {
    remove_at_once(tree_path(directory, tree));
}

// ---- Copies

bool is_left_to_bootstrap(const char* name) {
    const std::optional<Path> instance = instance_of_file(name);
    if (!instance) {
        AGENT_TRACE(DEBUG, "## Matches (%d): objectId and ObjectInstId not found", 0);
        return false;
    }
    if (instance->object > kServerObject ||
        (instance->instance == kDiagnosticsInstance && peek_agent_id() == kAgentVzw)) {
        return false;
    }
    AGENT_TRACE(DEBUG, "skipping file '%s' from copy", name);
    return true;
}

bool copy_file(const std::string& from, const std::string& to) {
    const FileContent content = read_whole_file(from.c_str());
    if (!content) {
        const bool is_there = brant_lwm2m_utils_is_file(from.c_str()) == 0;
        AGENT_TRACE(ERROR, is_there ? "not enough space for file stream alloc" : "open Src fail");
        return false;
    }
    AGENT_TRACE(DEBUG, "...copying %d bytes", static_cast<int>(content.size));
    if (replace_file(to.c_str(), content.data.get(), content.size)) return true;
    AGENT_TRACE(ERROR, "open Dst fail");
    return false;
}

bool copy_files(const std::string& from, const std::string& to, bool is_for_bootstrap) {
    ListHead* files = brant_lwm2m_utils_files_scan(from.c_str(), true);
    if (files == nullptr) {
        AGENT_TRACE(ERROR, " directory could not be managed for FS problems");
        return false;
    }
    bool is_whole = true;
    for (const ScanEntry& file : entries<ScanEntry>(*files)) {
        if (is_for_bootstrap && is_left_to_bootstrap(file.path)) continue;
        is_whole &= copy_file(from + '/' + file.path, to + '/' + file.path);
    }
    brant_lwm2m_utils_files_deleteScanInfo(files);
    return is_whole;
}

// Whole or not at all: a tree is in use as soon as it has its name, so it gets that last.
template <typename Fill>
bool make_directory(const std::string& path, Fill fill) {
    const std::string scaffold = path + kScaffold;
    remove_directory(scaffold);
    if (m2mb_fs_mkdir(scaffold.c_str(), kDirectoryMode) == 0 && fill(scaffold) &&
        m2mb_fs_rename(scaffold.c_str(), path.c_str()) == 0) {
        return true;
    }
    remove_directory(scaffold);
    return false;
}

// `complete` adds to a new tree.
template <typename Complete>
bool copy_tree(const char* directory, TreeKind source, TreeKind target, Complete complete) {
    const std::string from = tree_path(directory, source), to = tree_path(directory, target);
    const bool is_for_bootstrap = target == kBootstrapTree;
    AGENT_TRACE(LOG, "Lwm2mCore_fileCopyToUltimateDirectory: %s -> %s", from.c_str(), to.c_str());
    if (is_directory(to)) return copy_files(from, to, is_for_bootstrap);

    return make_directory(to, [&](const std::string& tree) {
        return copy_files(from, tree, is_for_bootstrap) && complete(tree + '/');
    });
}

// ---- The list

// "3_0", with numbers in range. `matches` gets how many of the two there were.
std::optional<Path> take_instance(std::string_view* text, int* matches) {
    const auto object = take_number(text);
    const auto instance = object && take(text, "_") ? take_number(text) : std::nullopt;
    *matches = object.has_value() + instance.has_value();
    if (!instance || *object < 0 || *object > kNoId || *instance < 0 ||
        *instance > kLastInstanceId) {
        return std::nullopt;
    }
    return Path{static_cast<int>(*object), static_cast<int>(*instance)};
}

struct ObjectList {
    std::vector<Path> instances;
    std::string rest;  // from the first malformed line on

    static std::optional<ObjectList> read(const std::string& path) {
        const FileContent file = read_whole_file(path.c_str());
        if (!file) return std::nullopt;
        ObjectList list;
        for (std::string_view text = file.text(); !text.empty();) {
            const std::string_view from_here = text;
            std::string_view line = take_line(&text);
            int matches = 0;
            const std::optional<Path> instance = take_instance(&line, &matches);
            if (!instance) {
                AGENT_TRACE(ERROR, "## Matches (%d) not correct; file possibly malformed!",
                            matches);
                list.rest = from_here;
                break;
            }
            list.instances.push_back(*instance);
        }
        return list;
    }

    bool write(const std::string& path) const {
        std::string text;
        for (const Path& instance : instances) text += file_name_of(instance) + "\r\n";
        text += rest;
        if (replace_file(path.c_str(), text.data(), text.size())) return true;
        AGENT_TRACE(ERROR, "Can't open file: %s \n", path.c_str());
        return false;
    }
};

// ---- Making

// In place of those that the tree has. The new files come before the list, and the old ones go
// behind it.
bool put_accounts(Lwm2mCoreContext* context, const std::string& tree) {
    std::vector<Path> own;
    for (const int object : {kSecurityObject, kServerObject, kAccessControlObject}) {
        for (int id = -1; (id = Lwm2mCore_NextInstanceId(context, object, id)) >= 0;) {
            if (!write_instance_file(context, tree, {object, id})) return false;
            own.push_back({object, id});
        }
    }
    ObjectList list = ObjectList::read(tree + kListFile).value_or(ObjectList{});
    std::vector<Path> old = std::exchange(list.instances, own);
    for (const Path& one : old) {
        if (one.object > kAccessControlObject) list.instances.push_back(one);
    }
    if (!list.write(tree + kListFile)) return false;
    for (const Path& one : old) {
        if (std::ranges::count(list.instances, one) != 0) continue;
        brant_lwm2m_utils_files_removeFileFromEfs((tree + file_name_of(one)).c_str());
    }
    return true;
}

bool copy_to_bootstrap_tree(const char* directory) {
    return copy_tree(directory, kDefaultTree, kBootstrapTree, [](const std::string& tree) {
        return replace_file((tree + kUnfinishedFile).c_str(), "", 0);
    });
}

template <typename Complete>
bool copy_to_current_tree(const char* directory, Complete complete) {
    const bool is_bootstrapped = has_tree(directory, kBootstrapTree) && !is_unfinished(directory);
    return copy_tree(directory, is_bootstrapped ? kBootstrapTree : kDefaultTree, kCurrentTree,
                     complete);
}

void go_back_to_copies(const char* directory) {
    for (const TreeKind tree : {kCurrentTree, kBootstrapTree}) {
        const std::string path = tree_path(directory, tree), copy = path + kCopy;
        if (!is_directory(copy)) continue;
        remove_tree(directory, tree);
        m2mb_fs_rename(copy.c_str(), path.c_str());
    }
}

void drop_copies(const char* directory) {
    for (const TreeKind tree : {kCurrentTree, kBootstrapTree})
        remove_at_once(tree_path(directory, tree) + kCopy);
}

// False: there is nothing to copy, or it did not succeed.
template <typename Copy>
bool make_tree(Lwm2mCoreContext* context, TreeKind tree, Copy copy) {
    const char* directory = context->working_dir;
    if (!has_tree(directory, tree)) {
        if (Lwm2mCore_CheckWorkingDir(directory) == kNoTree) return false;
        AGENT_TRACE(LOG, "Copying the files...");
        if (!copy(directory)) {
            AGENT_TRACE(ERROR, "...copy fails!");
            return false;
        }
        AGENT_TRACE(LOG, "...done!");
    }
    context->tree_kind = tree;
    return true;
}

}  // namespace

namespace lwm2m {

std::string path_in(std::string_view directory, TreeKind tree, std::string_view name) {
    return (tree_path(directory, tree) + '/').append(name);
}

std::string file_name_of(const Path& instance) {
    return text_of("%d_%d", instance.object, instance.instance);
}

std::optional<Path> instance_of_file(std::string_view name) {
    int matches = 0;
    const std::optional<Path> instance = take_instance(&name, &matches);
    return name.empty() ? instance : std::nullopt;
}

std::optional<std::vector<Path>> read_object_list(std::string_view directory, TreeKind tree) {
    if (tree == kNoTree) return std::nullopt;
    std::optional<ObjectList> list = ObjectList::read(path_in(directory, tree, kListFile));
    if (!list) return std::nullopt;
    return std::move(list->instances);
}

void drop_instance(const char* directory, const Path& instance) {
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(directory);
    if (tree == kNoTree) return;
    const std::string path = path_in(directory, tree, kListFile);
    std::optional<ObjectList> list = ObjectList::read(path);
    if (list && std::erase(list->instances, instance) != 0) list->write(path);
    brant_lwm2m_utils_files_removeFileFromEfs(
        path_in(directory, tree, file_name_of(instance)).c_str());
}

bool begins_resource(std::string_view line) {
    const auto take_digits = [&] {
        line = trimmed(line);
        if (!take(&line, "-")) take(&line, "+");
        const std::size_t digits = std::min(line.find_first_not_of("0123456789"), line.size());
        line.remove_prefix(digits);
        return digits != 0;
    };
    return take_digits() && take(&line, "_") && take_digits() && take(&line, "=");
}

Listing list_instance(const char* directory, const Path& instance) {
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(directory);
    if (tree == kNoTree) return Listing::kNotWritten;
    const std::string path = path_in(directory, tree, kListFile);
    std::optional<ObjectList> list = ObjectList::read(path);
    if (!list || std::ranges::count(list->instances, instance) != 0) return Listing::kThere;
    list->instances.push_back(instance);
    return list->write(path) ? Listing::kAdded : Listing::kNotWritten;
}

void begin_bootstrap_tree(Lwm2mCoreContext* context) {
    make_tree(context, kBootstrapTree, copy_to_bootstrap_tree);
}

bool keep_copy(const char* directory) {
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(directory);
    const bool is_in_use =
        tree == kCurrentTree || (tree == kBootstrapTree && !is_unfinished(directory));
    if (!is_in_use) return true;
    const std::string path = tree_path(directory, tree);
    return make_directory(path + kCopy,
                          [&](const std::string& copy) { return copy_files(path, copy, false); });
}

void complete_bootstrap_tree(const char* directory) {
    drop_copies(directory);
    brant_lwm2m_utils_files_removeFileFromEfs(
        path_in(directory, kBootstrapTree, kUnfinishedFile).c_str());
}

bool make_current_tree(Lwm2mCoreContext* context) {
    const char* directory = context->working_dir;
    const auto put = [=](const std::string& tree) {
        return !context->has_unsaved_accounts || put_accounts(context, tree);
    };
    const bool is_there = has_tree(directory, kCurrentTree);
    if (!make_tree(context, kCurrentTree,
                   [&](const char* from) { return copy_to_current_tree(from, put); })) {
        return false;
    }
    if (is_there && context->has_unsaved_accounts) {
        if (!keep_copy(directory) || !put(path_in(directory, kCurrentTree))) {
            go_back_to_copies(directory);
            return false;
        }
        drop_copies(directory);
    }
    context->has_unsaved_accounts = false;
    return true;
}

}  // namespace lwm2m

TreeKind Lwm2mCore_CheckWorkingDir(const char* directory) {
    if (directory == nullptr || std::string_view(directory).find("lwm2m/") == std::string::npos) {
        return kNoTree;
    }
    for (const TreeKind tree : {kCurrentTree, kBootstrapTree, kDefaultTree}) {
        if (has_tree(directory, tree)) return tree;
    }
    if (is_directory(directory)) {
        AGENT_TRACE(WARNING, "Valid directory structure not find.\n");
    } else {
        AGENT_TRACE(WARNING, "dir \"%s\" not existent!", directory);
    }
    return kNoTree;
}

TreeKind Lwm2mCore_UseWorkingDir(Lwm2mCoreContext* context, const char* directory) {
    if (context == nullptr) return kNoTree;
    return context->tree_kind = Lwm2mCore_CheckWorkingDir(directory);
}

int Lwm2mCore_fileCopyToUltimateDirectory(const char* directory, const char* target) {
    if (directory == nullptr || target == nullptr) return kFailed;
    if (target == path_in("", kBootstrapTree)) {
        AGENT_TRACE(DEBUG, "*** entering here only in bootstrap case");
        return copy_to_bootstrap_tree(directory) ? 0 : kFailed;
    }
    if (target != path_in("", kCurrentTree)) return kFailed;
    AGENT_TRACE(DEBUG, "*** directory verify");
    return copy_to_current_tree(directory, [](const std::string&) { return true; }) ? 0 : kFailed;
}

TreeKind Lwm2mCore_RemoveTrees(const char* directory) {
    if (directory == nullptr) return kNoTree;
    // In this order a power cut does not bring older values back.
    remove_tree(directory, kBootstrapTree);
    remove_tree(directory, kCurrentTree);
    return Lwm2mCore_CheckWorkingDir(directory);
}

void Lwm2mCore_DropUnfinishedBootstrap(const char* directory) {
    if (directory == nullptr) return;
    go_back_to_copies(directory);
    if (is_unfinished(directory)) remove_tree(directory, kBootstrapTree);
    // Whoever deletes a tree's files may leave its folder. That must not hide the factory's.
    for (const TreeKind tree : {kBootstrapTree, kCurrentTree}) {
        if (!has_file(directory, tree, kListFile)) remove_tree(directory, tree);
    }
}

void Lwm2mCore_RemoveBootstrapTree(Lwm2mCoreContext* context) {
    if (context == nullptr || !has_tree(context->working_dir, kBootstrapTree)) return;
    context->has_unsaved_accounts |=
        Lwm2mCore_CheckWorkingDir(context->working_dir) == kBootstrapTree;
    remove_tree(context->working_dir, kBootstrapTree);
}

bool Lwm2mCore_UpdateObjectList(const char* directory, int object, int instance) {
    if (directory != nullptr)
        return list_instance(directory, {object, instance}) == Listing::kThere;
    AGENT_TRACE(ERROR, "UPDATE NOT POSSIBLE\n");
    return false;
}
