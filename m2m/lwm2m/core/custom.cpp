// The list is under the agents' common mutex, the values under a semaphore. Whoever takes both
// takes the mutex first.
#include "m2m/lwm2m/core/custom.h"

#include <algorithm>
#include <cstdio>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/m2mb/os/making.h"

TRACE_SOURCE("brant_lwm2m_obj_if", TC_LWM2M);

using namespace lwm2m;

#define PATH_IDS(path) (path).object, (path).instance, (path).resource, (path).resource_instance

namespace {

struct Directory {
    char path[kCustomDirSize] = "";  // empty before its first use
    ListHead items;
};

}  // namespace

struct lwm2m::WhiteListItem : ListHead {
    ResourcePath path;
    ResourceType type = kInvalidType;
    Buffer default_value;
    Buffer current_value;
    bool is_loaded = false;  // the current value
    const Directory* directory = nullptr;

    Buffer& at(ValueSlot slot) {
        return slot == ValueSlot::kDefault ? default_value : current_value;
    }
};

namespace {

Directory g_directories[kAgentCommon + 1];
M2MB_OS_SEM_T* g_semaphore;

class ValueLock {
  public:
    ValueLock() {
        if (g_semaphore == nullptr) make_semaphore();
        is_held_ = m2mb_os_sem_get(g_semaphore, M2MB_OS_WAIT_FOREVER) == M2MB_OS_SUCCESS;
    }
    ~ValueLock() {
        if (is_held_) m2mb_os_sem_put(g_semaphore);
    }
    explicit operator bool() const { return is_held_; }

  private:
    static void make_semaphore() {
        const Guard guard(brant_lwm2m_common_mutex());
        if (!guard || g_semaphore != nullptr) return;
        M2MB_OS_SEM_T* made = m2mb::make_semaphore("lwm2mCustomObjSem");
        m2mb_os_sem_put(made);
        g_semaphore = made;
    }

    bool is_held_;
};

int kind_of(int agent) { return is_agent(agent) ? agent : kAgentCommon; }

std::string name_of(const char* prefix, const ResourcePath& path) {
    return text_of("%s%d_%d_%d_%d", prefix, PATH_IDS(path));
}

std::string file_of(const WhiteListItem& item, ValueSlot slot) {
    return item.directory->path +
           name_of(slot == ValueSlot::kDefault ? kDefaultFilePrefix : "", item.path);
}

// ---- The list

WhiteListItem* find_exactly(int kind, const ResourcePath& path) {
    return find_entry<WhiteListItem>(g_directories[kind].items,
                                     [&](const WhiteListItem& item) { return item.path == path; });
}

WhiteListItem* find_in(int kind, ResourcePath path) {
    WhiteListItem* item = find_exactly(kind, path);
    if (item != nullptr || path.resource_instance != kNoId) return item;
    path.resource_instance = 0;
    return find_exactly(kind, path);
}

WhiteListItem* find_either(int first, int second, const ResourcePath* path) {
    if (path == nullptr) return nullptr;
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return nullptr;
    WhiteListItem* item = find_in(kind_of(first), *path);
    return item != nullptr ? item : find_in(kind_of(second), *path);
}

Directory* open_directory(int kind) {
    Directory* directory = &g_directories[kind];
    if (directory->path[0] != '\0') return directory;
    custom_directory(kind, directory->path);
    if (brant_lwm2m_utils_mkdirs(directory->path) != 0) {
        AGENT_TRACE(ERROR, "Error creating dir %s. Persistency of new values could be compromized.",
                    directory->path);
    }
    return directory;
}

bool add_line(const Directory& directory, const ResourcePath& path) {
    const std::string list = std::string(directory.path) + kWhiteListFile, name = name_of("", path);
    const FileContent file = read_whole_file(list.c_str());
    if (!file && brant_lwm2m_utils_is_file(list.c_str()) == 0) return false;
    std::string text(file ? file.text() : "");
    if (!text.empty() && !text.ends_with('\n')) text += "\r\n";
    for (std::string_view rest = text; !rest.empty();) {
        if (take_line(&rest) == name) return true;
    }
    text += name + "\r\n";
    return replace_file(list.c_str(), text.data(), text.size());
}

WhiteListItem* make_item(int kind, const ResourcePath& path) {
    WhiteListItem* item = m2mb::make<WhiteListItem>().release();
    if (item == nullptr) {
        AGENT_TRACE(ERROR, "Not able to create WhiteListItem [%d]->/%d/%d/%d/%d.", kind,
                    PATH_IDS(path));
        return nullptr;
    }
    Directory* directory = open_directory(kind);
    item->path = path;
    item->directory = directory;
    ListHead_AddTail(item, &directory->items);
    if (!add_line(*directory, path)) {
        AGENT_TRACE(ERROR, "Failed to add [%d]->/%d/%d/%d/%d on configuration file.", kind,
                    PATH_IDS(path));
    }
    return item;
}

// ---- Values; the caller holds the semaphore

bool load(WhiteListItem* item, ValueSlot slot) {
    const std::string path = file_of(*item, slot);
    const int size = brant_lwm2m_utils_file_size(path.c_str());
    if (size <= 0) {
        if (size < 0) AGENT_TRACE(DEBUG, "File '%s' not present", path.c_str());
        AGENT_TRACE(DEBUG,
                    "Load %s value of /%d/%d/%d/%d from file: file does not exist or is empty.",
                    slot == ValueSlot::kDefault ? "default" : "current", PATH_IDS(item->path));
        return false;
    }
    if (!checkResourseTypeForNewValue(item->type, size)) return false;
    Buffer value;
    if (brant_lwm2m_utils_read_file(path.c_str(), &value) != 0) {
        AGENT_TRACE(ERROR, "'%s' read failed", path.c_str());
        return false;
    }
    std::swap(item->at(slot), value);
    brant_lwm2m_utils_generic_free(&value);
    item->is_loaded |= slot == ValueSlot::kCurrent;
    return true;
}

// Every start gives each default again, which is no reason to wear the flash.
bool save(const WhiteListItem& item, ValueSlot slot, std::string_view value) {
    const std::string path = file_of(item, slot);
    if (value.empty()) {
        AGENT_TRACE(DEBUG, "Skip to store value for %s. Empty case.", path.c_str());
        return brant_lwm2m_utils_files_removeFileFromEfs(path.c_str()) == 0;
    }
    const FileContent old = read_whole_file(path.c_str());
    if (old && old.text() == value) return true;
    AGENT_TRACE(DEBUG, "Custom set in file %s", path.c_str());
    return replace_file(path.c_str(), value.data(), value.size());
}

StoreResult store(WhiteListItem* item, const void* data, std::size_t length, ValueSlot slot,
                  StoreMode mode) {
    const bool is_current = slot == ValueSlot::kCurrent;
    if (item->type == kInvalidType) return kStored;
    if (data == nullptr) {
        if (is_current && mode == kInFileToo && load(item, slot)) return kStored;
        length = 0;
    } else if (length > kBufferLimit || !checkResourseTypeForNewValue(item->type, length)) {
        return kWrongSize;
    }
    const std::string_view bytes(static_cast<const char*>(data), length);
    if (mode == kInFileFirst && !save(*item, slot, bytes)) return kNoDirectory;
    Buffer& value = item->at(slot);
    const bool is_set =
        (length == 0 ? brant_lwm2m_utils_generic_free(&value)
                     : brant_lwm2m_utils_set_generic_data(&value, data, length, false)) == 0;
    if (is_current) item->is_loaded = is_set && data != nullptr;
    const bool is_saved = mode != kInFileToo || save(*item, slot, bytes);
    if (is_set) return is_saved ? kStored : kNotInFile;
    return is_saved ? kNotInMemory : kNoDirectory;
}

int prepare_current(WhiteListItem* item) {
    if (item->is_loaded || load(item, ValueSlot::kCurrent)) return 0;
    const Buffer& usual = item->default_value;
    if (usual.length == 0) return kNoCustomValue;
    if (store(item, usual.data, usual.length, ValueSlot::kCurrent, kInMemory) == kStored) {
        return kDefaultTaken;
    }
    AGENT_TRACE(ERROR, "Failed preparing data to read new value for /%d/%d/%d/%d",
                PATH_IDS(item->path));
    return kFailed;
}

}  // namespace

void lwm2m::custom_directory(int agent, char (&out)[kCustomDirSize]) {
    std::snprintf(out, sizeof out, "%s%s%scustom/",
                  brant_lwm2m_utils_get_root_mode() ? "lwm2m/" : "",
                  is_agent(agent) ? brant_lwm2m_agent_name(agent) : "", is_agent(agent) ? "/" : "");
}

std::string lwm2m::custom_file_name(const ResourcePath& path) { return name_of("", path); }

std::vector<ResourcePath> lwm2m::listed_custom_paths(std::string_view text) {
    std::vector<ResourcePath> paths;
    while (!text.empty()) {
        std::string_view line = take_line(&text);
        ResourcePath path{};
        const auto take_id = [&](std::uint16_t* id) {
            const auto number = take_number(&line);
            *id = static_cast<std::uint16_t>(number.value_or(0));
            return number == *id;
        };
        if (take_id(&path.object) && take(&line, "_") && take_id(&path.instance) &&
            take(&line, "_") && take_id(&path.resource) && take(&line, "_") &&
            take_id(&path.resource_instance) && trimmed(line).empty()) {
            paths.push_back(path);
        }
    }
    return paths;
}

void lwm2m::drop_custom_items(int agent, int object, int instance) {
    const Guard guard(brant_lwm2m_common_mutex());
    const ValueLock lock;
    if (!guard || !lock) return;
    for (WhiteListItem& item : entries<WhiteListItem>(g_directories[kind_of(agent)].items)) {
        if (item.path.object != object || item.path.instance != instance) continue;
        brant_lwm2m_utils_generic_free(&item.default_value);
        brant_lwm2m_utils_generic_free(&item.current_value);
        ListHead_Remove(&item);
        m2mb_os_free(&item);
    }
}

void lwm2m::forget_custom_values(int agent, int object, int instance) {
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return;
    const auto is_its = [=](const ResourcePath& path) {
        return path.object == object && path.instance == instance;
    };
    for (WhiteListItem& item : entries<WhiteListItem>(g_directories[kind_of(agent)].items)) {
        if (!is_its(item.path)) continue;
        const ValueLock lock;
        brant_lwm2m_utils_generic_free(&item.current_value);
        item.is_loaded = false;
    }

    char directory[kCustomDirSize];
    custom_directory(agent, directory);
    const std::string list = std::string(directory) + kWhiteListFile;
    const FileContent file = read_whole_file(list.c_str());
    std::string kept;
    std::vector<ResourcePath> gone;
    for (std::string_view rest = file ? file.text() : ""; !rest.empty();) {
        const std::string_view line = take_line(&rest);
        const std::vector<ResourcePath> path = listed_custom_paths(line);
        if (!path.empty() && is_its(path[0])) {
            gone.push_back(path[0]);
        } else {
            (kept += line) += "\r\n";
        }
    }
    if (gone.empty() || !replace_file(list.c_str(), kept.data(), kept.size())) return;
    for (const ResourcePath& path : gone) {
        for (const char* prefix : {"", kDefaultFilePrefix}) {
            brant_lwm2m_utils_files_removeFileFromEfs((directory + name_of(prefix, path)).c_str());
        }
    }
}

int lwm2m::copy_custom_value(int agent, const ResourcePath& path, Buffer* out) {
    WhiteListItem* item = find_either(kAgentCommon, agent, &path);
    if (item == nullptr) return kNoCustomValue;
    const ValueLock lock;
    const int result = lock ? prepare_current(item) : kFailed;
    if (result == kFailed) return result;
    const Buffer& value = item->current_value;
    if (result == kNoCustomValue || value.length == 0) return brant_lwm2m_utils_generic_free(out);
    return brant_lwm2m_utils_set_generic_data(out, value.data, value.length, false) == 0 ? result
                                                                                         : kFailed;
}

bool lwm2m::has_custom_file(int agent, const ResourcePath& path) {
    const WhiteListItem* item = brant_lwm2m_whitelist_find(agent, &path);
    return item != nullptr &&
           brant_lwm2m_utils_is_file(file_of(*item, ValueSlot::kCurrent).c_str()) == 0;
}

WhiteListItem* lwm2m::find_hosts_item(const ResourcePath& path) {
    return find_either(kAgentCommon, kAgentBrn, &path);
}

bool checkResourseTypeForNewValue(ResourceType type, std::size_t size) {
    const bool is_word = size == 4 || size == 8;
    if (type == kString || type == kOpaque || type == kObjectLink ||
        ((type == kInteger || type == kFloat) && is_word) ||
        (type == kBoolean && (is_word || size == 1)) || (type == kTime && size == 8)) {
        return true;
    }
    AGENT_TRACE(ERROR, "checkResourseTypeForNewValue: size %d invalid for type %d",
                static_cast<int>(size), type);
    return false;
}

int brant_lwm2m_whitelist_add(int agent, const ResourcePath* path, const void* data,
                              std::size_t length, ResourceType type, StoreMode mode) {
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard || path == nullptr) return kNoItem;
    const int kind = kind_of(agent);
    WhiteListItem* item = find_exactly(kind, *path);
    const bool is_new = item == nullptr;
    if (is_new && (item = make_item(kind, *path)) == nullptr) return kNoItem;
    if (item->type == kInvalidType) item->type = type;
    if (item->type != type) {
        AGENT_TRACE(ERROR,
                    "Not able to change Resource Type to %d to WhiteListItem [%d]->/%d/%d/%d/%d. "
                    "Already %d.",
                    type, kind, PATH_IDS(*path), item->type);
        return kWrongSize;
    }
    if (data == nullptr) return kStored;

    const ValueLock lock;
    if (!lock) return kNoItem;
    const StoreResult result = store(item, data, length, ValueSlot::kDefault, mode);
    if (!is_new || result == kWrongSize || load(item, ValueSlot::kCurrent)) return result;
    return std::max(result, store(item, data, length, ValueSlot::kCurrent, kInMemory));
}

WhiteListItem* brant_lwm2m_whitelist_find(int agent, const ResourcePath* path) {
    return find_either(agent, kAgentCommon, path);
}

int brant_lwm2m_is_whitelisted(int agent, const ResourcePath* path) {
    return brant_lwm2m_whitelist_find(agent, path) != nullptr ? kStored : kNoItem;
}

int brant_lwm2m_obj_if_store_value(WhiteListItem* item, const void* data, std::size_t length,
                                   ValueSlot slot, StoreMode mode) {
    if (item == nullptr) return kNoItem;
    const ValueLock lock;
    if (lock) return store(item, data, length, slot, mode);
    AGENT_TRACE(ERROR, "brant_lwm2m_set_custom(%d, %d, %d, %d). SEM ERR.", PATH_IDS(item->path));
    return kNoItem;
}

int brant_lwm2m_obj_if_read_value(WhiteListItem* item, ValueSlot slot) {
    const ValueLock lock;
    return lock && item != nullptr && load(item, slot) ? 0 : kFailed;
}

int brant_lwm2m_get_custom(const ResourcePath* path, const void** data, std::size_t* length) {
    if (path == nullptr) return kNoCustomValue;
    if (data == nullptr || length == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_get_custom(%d, %d, %d, %d). ARG ERR.", PATH_IDS(*path));
        return kBadArgument;
    }
    *data = nullptr;
    *length = 0;
    WhiteListItem* item = find_hosts_item(*path);
    if (item == nullptr) return kNoCustomValue;
    const ValueLock lock;
    if (!lock) {
        AGENT_TRACE(ERROR, "brant_lwm2m_get_custom(%d, %d, %d, %d). SEM ERR.", PATH_IDS(*path));
        return kFailed;
    }
    const int result = prepare_current(item);
    if (result != 0 && result != kDefaultTaken) return result;
    *data = item->current_value.data;
    *length = item->current_value.length;
    return result;
}
