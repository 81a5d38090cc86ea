#include "m2m/fota/installer/tree_tables.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/file_update.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/stream.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

constexpr std::uint32_t kInfoSize = 100;
constexpr std::uint32_t kMostOfAKind = 0xFFFF;  // the backup record has 16 bits for an index
constexpr std::int64_t kNoData = 0x3FFFFFFF'FFFFFFFF;
constexpr std::int64_t kSamePath = 1, kOptional = 2;

using Names = std::span<const std::uint8_t>;

bool is_separator(char letter) { return letter == '/' || letter == '\\'; }

// Null when it has no end.
const char* text_at(Names names, std::size_t offset) {
    if (offset >= names.size() ||
        std::memchr(&names[offset], 0, names.size() - offset) == nullptr) {
        return nullptr;
    }
    return reinterpret_cast<const char*>(&names[offset]);
}

bool stays_below(std::string_view name, std::size_t root_length) {
    if (root_length + 1 + name.size() + sizeof kBesideSuffix > sizeof(Path)) return false;
    bool names_something = false;
    while (!name.empty()) {
        const std::string_view component = name.substr(0, name.find_first_of("/\\"));
        if (component == "..") return false;
        names_something = names_something || (!component.empty() && component != ".");
        name.remove_prefix(std::min(name.size(), component.size() + 1));
    }
    return names_something;
}

bool is_same_path(const char* a, const char* b) {
    while (*a != '\0' || *b != '\0') {
        if (is_separator(*a) && is_separator(*b)) {
            while (is_separator(*a)) ++a;
            while (is_separator(*b)) ++b;
        } else if (*a++ != *b++) {
            return false;
        }
    }
    return true;
}

std::span<Entry> between(const Tree& tree, Tree::List first, Tree::List last) {
    return {tree.lists[first].data(), tree.lists[last].data() + tree.lists[last].size()};
}

bool make_lists(Tree* tree) {
    const TreeInfo& info = tree->info;
    const std::uint32_t counts[Tree::kListCount] = {
        info.num_diff, info.num_copy,     info.num_insert, info.num_dirs,
        info.num_link, info.num_del_link, info.num_delete, info.num_del_dirs};
    std::uint32_t total = 0;
    for (const std::uint32_t count : counts) {
        if (count > kMostOfAKind) return fail(kBadFormat);
        total += count;
    }
    if (total > info.dic_sz) return fail(kBadFormat);
    if (!allocate(&tree->all, total)) return false;
    for (std::uint32_t index = 0; index < total; ++index) tree->all[index].index = index;
    for (std::uint32_t list = 0, first = 0; list < Tree::kListCount; first += counts[list++]) {
        tree->lists[list] = tree->all.subspan(first, counts[list]);
    }
    return true;
}

bool read_signatures(const Tree& tree, std::uint32_t size) {
    const ArenaScope scope;
    Stream in;
    if (!in.open({kInfoSize, size})) return false;
    for (Entry& entry : between(tree, Tree::kUpdated, Tree::kInserted)) {
        if (entry.index < tree.info.num_diff) entry.source_sig = in.le32();
        entry.sig = in.le32();
    }
    return ok();
}

// Until the names are read, a file with two has an empty second one.
bool read_sizes(const Tree& tree, Stream& in) {
    for (Entry& entry : between(tree, Tree::kUpdated, Tree::kInserted)) {
        const std::int64_t word = in.z64();
        if (word < 0) return fail(kBadFormat);
        entry.has_data = word != kNoData;
        entry.size = entry.has_data ? word / 4 : 0;
        entry.is_optional = (word & kOptional) != 0;
        const bool has_old_name = entry.index < tree.info.num_diff + tree.info.num_copy;
        if (has_old_name && (word & kSamePath) == 0) entry.other_name = "";
    }
    for (Entry& entry : tree.lists[Tree::kUpdated]) {
        entry.source_size = entry.size - static_cast<std::uint64_t>(in.z64());
        if (entry.has_data && entry.source_size > kNoData / 4) return fail(kBadFormat);
    }
    return ok();
}

bool read_attributes(const Tree& tree, Stream& in, Names names) {
    for (Entry& entry : between(tree, Tree::kCopied, Tree::kLinks)) {
        const std::uint32_t offset = in.le32();
        if (offset == 0) continue;
        const char* const text = offset < names.size() ? text_at(names, offset + 1) : nullptr;
        if (text == nullptr) return fail(kBadFormat);
        entry.attribute = text - 1;
    }
    return ok();
}

bool read_places(const Tree& tree, Stream& in, std::uint64_t position, std::uint64_t end) {
    for (const Tree::List list : {Tree::kUpdated, Tree::kInserted}) {
        for (Entry& entry : tree.lists[list]) {
            const std::uint64_t length = in.z64();
            if (length > end - position) return fail(kBadFormat);
            entry.position = position;
            entry.length = length;
            position += length;
        }
    }
    return ok();
}

bool read_names(const Tree& tree, Names names, std::size_t root_length) {
    std::size_t at = 0;
    const auto next = [&](const char** name, bool is_path) {
        *name = text_at(names, at);
        if (*name == nullptr) return fail(kBadFormat);
        at += std::strlen(*name) + 1;
        return !is_path || stays_below(*name, root_length) || fail(kBadParameter);
    };
    for (int list = 0; list < Tree::kListCount; ++list) {
        for (Entry& entry : tree.lists[list]) {
            if (!next(&entry.name, true)) return false;
            if (list != Tree::kLinks && entry.other_name == nullptr) {
                entry.other_name = entry.name;
            } else if (!next(&entry.other_name, list != Tree::kLinks)) {
                return false;
            }
        }
    }
    return true;
}

bool read_extension(Tree* tree) {
    std::uint8_t word[2];
    if (tree->info.ext_info_sz < sizeof word) return true;
    if (!check(KV_ReadDeltaFile(tree->info.delta_size - tree->info.ext_info_sz, word)))
        return false;
    tree->callback_after = ByteReader(word, sizeof word).le16();
    return true;
}

}  // namespace

bool read_tree_info(TreeInfo* info) {
    std::uint8_t bytes[kInfoSize];
    if (!check(KV_ReadDeltaFile(0, bytes))) return false;
    ByteReader in(bytes, sizeof bytes);
    using I = TreeInfo;
    const auto words = [&](std::initializer_list<std::uint32_t I::*> fields) {
        for (const auto field : fields) info->*field = in.le32();
    };
    words({&I::delta_sig, &I::delta_size, &I::ver, &I::scout_ver, &I::flags, &I::runtype_flags});
    in.skip(16);
    words({&I::sector_size, &I::ram_size, &I::dic_sz, &I::compress_sz});
    info->min_alloc_ram_use = in.le16();
    info->ext_info_sz = in.le16();
    words({&I::num_copy, &I::num_diff, &I::num_insert, &I::num_delete, &I::num_del_dirs,
           &I::num_dirs, &I::num_del_link, &I::num_link, &I::num_critical_update,
           &I::num_critical_insert});
    info->runtype_flags &= ~0x2u;
    return true;
}

bool kv_fs_tables_load(Tree* tree, std::size_t root_length) {
    const TreeInfo& info = tree->info;
    if (!make_lists(tree)) return false;
    const std::uint32_t signatures = 4 * (2 * info.num_diff + info.num_copy + info.num_insert);
    const std::uint64_t data = std::uint64_t{kInfoSize} + signatures + info.compress_sz;
    if (data + info.ext_info_sz > info.delta_size) return fail(kBadFormat);

    Stream in;
    if (!read_signatures(*tree, signatures) ||
        !in.open_whole({kInfoSize + signatures, info.compress_sz, StreamPlace::kLzma}) ||
        !in.skip(info.dic_sz)) {
        return false;
    }
    const Names names = in.whole().first(info.dic_sz);
    return read_sizes(*tree, in) && read_attributes(*tree, in, names) &&
           read_places(*tree, in, data, info.delta_size - info.ext_info_sz) &&
           read_names(*tree, names, root_length) && read_extension(tree);
}

void kv_fs_delta_dump(const TreeInfo& info) {
    using I = TreeInfo;
    static constexpr struct {
        const char* name;
        std::uint32_t I::*field;
        bool is_hex = false;
    } kFields[] = {
        {"delta_sig", &I::delta_sig, true},
        {"delta_size", &I::delta_size},
        {"ver", &I::ver, true},
        {"scout_ver", &I::scout_ver, true},
        {"flags", &I::flags, true},
        {"runtype_flags", &I::runtype_flags, true},
        {"ram_size", &I::ram_size, true},
        {"sector_size", &I::sector_size, true},
        {"dic_sz", &I::dic_sz, true},
        {"compress_sz", &I::compress_sz, true},
        {"min_alloc_ram_use", &I::min_alloc_ram_use, true},
        {"ext_info_sz", &I::ext_info_sz},
        {"num_copy", &I::num_copy},
        {"num_diff", &I::num_diff},
        {"num_insert", &I::num_insert},
        {"num_delete", &I::num_delete},
        {"num_del_dirs", &I::num_del_dirs},
        {"num_dirs", &I::num_dirs},
        {"num_del_link", &I::num_del_link},
        {"num_link", &I::num_link},
        {"num_critical_update", &I::num_critical_update},
        {"num_critical_insert", &I::num_critical_insert},
    };
    trace("FS partition delta dump\n");
    for (const auto& [name, field, is_hex] : kFields) {
        trace(is_hex ? "Kivra: Delta Info: %s - 0x%x\n" : "Kivra: Delta Info: %s - %d\n", name,
              info.*field);
    }
}

Result kv_fs_find_entry(Tree* tree, const char* path) {
    const auto found = std::ranges::find_if(
        tree->all, [&](const Entry& entry) { return is_same_path(entry.name, path); });
    if (found == tree->all.end()) {
        trace("Kivra: %s not found in delta\n", path);
        return kNotInDelta;
    }
    for (std::span<Entry>& list : tree->lists) {
        const bool has_it = list.data() <= &*found && &*found < list.data() + list.size();
        list = {&*found, has_it ? 1u : 0u};
    }
    return kOk;
}

}  // namespace installer
