#include "m2m/fota/installer/testing/tree_writer.h"

#include <algorithm>
#include <fstream>
#include <sstream>

#include "m2m/fota/make_package/delta_bytes.h"
#include "platform/bytes/bytes.h"
#include "platform/bytes/crc.h"

namespace testing_delta {
namespace {

using namespace fota::delta;
namespace fs = std::filesystem;
using Kind = fs::file_type;

struct Node {
    Kind kind;
    std::string content, mode;  // a link's content is its target
};
using Nodes = std::map<std::string, Node>;

Nodes read_tree(const fs::path& root) {
    Nodes nodes;
    for (const auto& entry : fs::recursive_directory_iterator(root)) {
        const fs::file_status status = entry.symlink_status();
        std::ostringstream content, mode;
        if (status.type() == Kind::regular) content << std::ifstream(entry.path()).rdbuf();
        if (status.type() == Kind::symlink) content << fs::read_symlink(entry).string();
        if (status.type() != Kind::symlink)
            mode << std::oct << static_cast<int>(status.permissions());
        nodes[entry.path().lexically_relative(root)] = {status.type(), content.str(), mode.str()};
    }
    return nodes;
}

struct Item {
    std::string name, other = {}, mode = {};
    std::string_view before = {}, after = {};
};

class TreeWriter {
  public:
    TreeWriter(const fs::path& before, const fs::path& after, const TreeOptions& options)
        : before_(read_tree(before)), after_(read_tree(after)), options_(options) {
        for (const auto& [name, old_name] : options.renamed) used_.insert(old_name);
        for (const auto& [name, node] : after_) sort_new(name, node);
        for (auto node = before_.rbegin(); node != before_.rend(); ++node) {  // folders come last
            if (used_.contains(node->first)) continue;
            const Kind kind = node->second.kind;
            lists_[kind == Kind::symlink   ? kDeletedLinks
                   : kind == Kind::regular ? kDeletedFiles
                                           : kDeletedFolders]
                .push_back({node->first});
        }
    }

    std::string write() {
        write_names();
        write_sizes();
        write_attributes();
        write_data();
        const std::string block = coded(names_ + tables_.bytes, fota::DeltaOptions::kLzma);
        Output extension;
        if (options_.callback_after >= 0) extension.le16(options_.callback_after);
        const std::string rest = signatures_.bytes + block + data_ + extension.bytes;

        Output out;
        const std::uint32_t ram = 0x20000 + 40 * (names_.size() + tables_.bytes.size());
        for (const std::uint32_t word :
             {0u, 100 + rest.size(), 0x106101u, 0x104000u, 0x80000000 | options_.run_flags,
              options_.kinds | (options_.uses_castagnoli ? 0x8000 : 0), 0u, 0u, 0u, 0u,
              options_.chunk_size, ram, names_.size(), block.size()}) {
            out.le32(word);
        }
        out.le16(most_ram_);
        out.le16(extension.bytes.size());
        for (const List list : {kCopied, kUpdated, kInserted, kDeletedFiles, kDeletedFolders,
                                kFolders, kDeletedLinks, kLinks}) {
            out.le32(lists_[list].size());
        }
        out.bytes += std::string(8, '\0') + rest;  // no file is critical
        fota::sign_delta(out.bytes);
        return out.bytes;
    }

  private:
    enum List {
        kUpdated,
        kCopied,
        kInserted,
        kFolders,
        kLinks,
        kDeletedLinks,
        kDeletedFiles,
        kDeletedFolders
    };

    void sort_new(const std::string& name, const Node& node) {
        const std::string old_name =
            options_.renamed.contains(name) ? options_.renamed.at(name) : name;
        const auto old = before_.find(old_name);
        const bool stays = old != before_.end() && old->second.kind == node.kind &&
                           (node.kind != Kind::symlink || old->second.content == node.content);
        if (stays) used_.insert(old_name);
        if (node.kind == Kind::symlink) {
            if (!stays) lists_[kLinks].push_back({name, node.content});
        } else if (node.kind == Kind::directory) {
            if (!stays || old->second.mode != node.mode)
                lists_[kFolders].push_back({name, "", node.mode});
        } else if (stays) {
            const std::string& was = old->second.content;
            if (was != node.content)
                lists_[kUpdated].push_back({name, old_name, "", was, node.content});
            if (old->second.mode != node.mode)
                lists_[kCopied].push_back({name, name, node.mode, was, was});
        } else {
            sort_new_file(name, node);
        }
    }

    // It is moved there if a file that goes has its content, and nothing has its name before.
    void sort_new_file(const std::string& name, const Node& node) {
        const auto twin = std::ranges::find_if(before_, [&](const auto& old) {
            return old.second.kind == Kind::regular && old.second.content == node.content &&
                   !after_.contains(old.first) && !used_.contains(old.first);
        });
        const bool is_moved = twin != before_.end() && !before_.contains(name);
        if (is_moved) used_.insert(twin->first);
        lists_[is_moved ? kCopied : kInserted].push_back(
            {name, is_moved ? twin->first : name, node.mode, {}, node.content});
    }

    std::uint32_t signature(const Item& item, std::string_view bytes) const {
        if (options_.unsigned_head.contains(item.name))
            bytes.remove_prefix(options_.unsigned_head.at(item.name));
        if (!options_.uses_castagnoli) return crc(bytes);
        return ~ReflectedCrc<std::uint32_t, 0x82F63B78>::run(
            ~0u, reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    }

    void write_names() {
        for (int list = kUpdated; list <= kDeletedFolders; ++list) {
            for (const Item& item : lists_[list]) {
                names_ += item.name + '\0';
                if (list == kLinks || (list <= kCopied && item.other != item.name))
                    names_ += item.other + '\0';
            }
        }
    }

    void write_sizes() {
        for (const List list : {kUpdated, kCopied, kInserted}) {
            for (const Item& item : lists_[list]) {
                tables_.z64(4ll * item.after.size() + 2 * options_.optional.contains(item.name) +
                            (list != kInserted && item.other == item.name));
                if (list == kUpdated) signatures_.le32(signature(item, item.before));
                signatures_.le32(signature(item, item.after));
            }
        }
        for (const Item& item : lists_[kUpdated])
            tables_.z64(0ll + item.after.size() - item.before.size());
    }

    void write_attributes() {
        for (const List list : {kCopied, kInserted, kFolders, kLinks}) {
            for (const Item& item : lists_[list]) {
                tables_.le32(item.mode.empty() ? 0 : names_.size());
                if (!item.mode.empty()) names_ += 'm' + item.mode + '\0';
            }
        }
    }

    void write_data() {
        const auto add = [&](const std::string& data) {
            most_ram_ = std::max(most_ram_, ByteReader(data).le16());
            tables_.z64(data.size());
            data_ += data;
        };
        for (const Item& item : lists_[kUpdated])
            add(write_file_delta(item.before, item.after, options_, item.name));
        for (const Item& item : lists_[kInserted]) {
            const std::string packed = coded(item.after, fota::DeltaOptions::kLzma);
            Output data;
            data.le16((40 * 1024 + std::min(item.after.size(), kLargestDictionary)) >> 16);
            const bool is_stored = options_.stores_bodies || packed.size() >= item.after.size();
            add(data.bytes.append(is_stored ? item.after : packed));
        }
    }

    const Nodes before_, after_;
    const TreeOptions& options_;
    std::set<std::string> used_;  // of the old names
    std::vector<Item> lists_[kDeletedFolders + 1];

    std::string names_, data_;
    Output signatures_, tables_;
    std::uint16_t most_ram_ = 0;
};

}  // namespace

std::string write_tree_delta(const fs::path& before, const fs::path& after,
                             const TreeOptions& options) {
    return TreeWriter(before, after, options).write();
}

std::string write_name_list(const std::vector<std::string>& names) {
    Output list, head;
    list.le32(names.size());
    for (const std::string& name : names) list.le32(name.size());
    for (const std::string& name : names) list.bytes += name;
    list.bytes.resize(std::max(list.bytes.size(), 116u - 48));
    for (const std::uint32_t word :
         {0u, 48 + list.bytes.size(), 0x106101u, 0x104000u, 0x80000000, 0x100u}) {
        head.le32(word);
    }
    head.bytes.resize(48);
    fota::sign_delta(head.bytes += list.bytes);
    return head.bytes;
}

}  // namespace testing_delta
