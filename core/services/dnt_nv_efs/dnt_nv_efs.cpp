#include "core/services/dnt_nv_efs/dnt_nv_efs.h"

#include <cstdio>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"

namespace {

constexpr char kSource[] = "dnt_nv_efs";
constexpr std::uint32_t kFlags = kEfsReadWrite | kEfsCreate | kEfsDirectories;
constexpr int kMode = 0777;
constexpr char kConfPrefix[] = "dnt_err";  // of group 0

struct Path {
    char text[120];
    std::int32_t length;
};

// An item's path; one that does not fit is a fault of the client's table.
Path dnt_nv_efs_item_path(const dnt_nv_item& item, const char* directory, std::uint16_t site) {
    Path path;
    path.length = std::snprintf(path.text, sizeof path.text, "/nv/item_files/dnt/%s/%s", directory,
                                item.name);
    if (path.length >= static_cast<std::int32_t>(sizeof path.text)) {
        err_fatal({site, kErrFatalFormat, kSource}, 0, 0, 0);
    }
    return path;
}

Path conf_path(std::uint32_t index) {
    Path path;
    path.length = std::snprintf(path.text, sizeof path.text, "%s%s%u%s", "/nv/item_files/conf/",
                                kConfPrefix, unsigned(index), ".conf");
    return path;
}

// The list file holds the item's path and nothing else.
bool list_item(std::uint32_t index, const Path& item) {
    const Path conf = conf_path(index);
    char listed[sizeof item.text];
    if (efs_get(conf.text, listed, item.length) == item.length &&
        std::memcmp(listed, item.text, item.length) == 0) {
        return true;
    }
    if (efs_put(conf.text, item.text, item.length, kFlags, kMode) == 0) return true;
    MSG_ERROR("item %u cannot be listed, error %d", index, *efs_errno_ptr());
    return false;
}

dnt_nv_group only_group;

}  // namespace

int dnt_nv_efs_register(std::uint32_t group, std::uint8_t first, std::uint8_t last,
                        const dnt_nv_item* items, const char* directory) {
    if (items == nullptr || last < first) return 0;
    if (group != 0) {
        MSG_ERROR("there is no group %u", group);
        return 0;
    }
    dnt_nv_group wanted{first, last, {}, items};
    std::snprintf(wanted.directory, sizeof wanted.directory, "%s", directory);

    bool all_listed = true;
    for (std::uint32_t index = 0; index <= std::uint32_t{last} - first; ++index) {
        all_listed &= list_item(index, dnt_nv_efs_item_path(items[index], wanted.directory, 212));
    }
    if (all_listed) only_group = wanted;
    return all_listed;
}

int dnt_nv_efs_create_item(std::uint32_t index, const dnt_nv_item* items, const char* directory,
                           std::uint8_t value) {
    if (items == nullptr) return 0;
    const Path path = dnt_nv_efs_item_path(items[index], directory, 294);
    std::uint8_t present;
    if (efs_get(path.text, &present, 1) == 1) return 1;
    if (efs_put(path.text, &value, 1, kFlags, kMode) == 0) return 1;
    MSG_ERROR("item %u cannot be created, error %d", index, *efs_errno_ptr());
    return 0;
}

int dnt_nv_efs_read_item(std::uint32_t id, std::uint32_t size, void* to) {
    const dnt_nv_group* group = dnt_nv_efs_find_group(id);
    if (group == nullptr) {
        MSG_ERROR("no group has item %u", id);
        return kDntNoItem;
    }
    const dnt_nv_item& item = group->items[id - group->first];
    if (size != item.size) {
        MSG_ERROR("item %u has %u bytes, not %u", id, item.size, size);
        return kDntNoItem;
    }
    const Path path = dnt_nv_efs_item_path(item, group->directory, 212);
    const auto wanted = static_cast<std::int32_t>(size);
    if (efs_get(path.text, to, wanted) != wanted) {
        MSG_ERROR("item %u cannot be read, error %d", id, *efs_errno_ptr());
        return kDntReadFailed;
    }
    MSG(kMsgLow, "item %u is read", id);
    return kDntRead;
}

const dnt_nv_group* dnt_nv_efs_find_group(std::uint32_t id) {
    const bool has_it =
        only_group.items != nullptr && only_group.first <= id && id <= only_group.last;
    return has_it ? &only_group : nullptr;
}
