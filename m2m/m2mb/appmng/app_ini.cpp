#include "m2m/m2mb/appmng/app_ini.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/ini/ini.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"

namespace {

using Entry = M2MB_APP_INI_ENTRY_T;

constexpr char kPath[] = "/mod/appcfg.ini";
constexpr std::uint32_t kLongestDelay = 60;
// Modules can write the file, too: a long one must not take the heap at each start.
constexpr int kMostEntries = 255;

struct Settings {
    std::uint32_t run_mode;
    std::uint32_t delay;
    M2MB_LIST_T* entries;
};

struct {
    m2mb::StaticMutex mutex;
    Settings settings;
} g;

M2MB_LIST_OPS_T g_by_name = {
    .compare =
        [](const void* a, const void* b) {
            return std::strcmp(static_cast<const Entry*>(a)->name,
                               static_cast<const Entry*>(b)->name);
        },
    .free = nullptr,
};

// ---- The list

int index_of(M2MB_LIST_T* entries, const char* name) {
    if (!ini_app_is_name(name)) return -1;
    Entry key{};
    std::strcpy(key.name, name);
    return m2mb_FindItemInList(entries, &key);
}

Entry* find(M2MB_LIST_T* entries, const char* name) {
    return static_cast<Entry*>(m2mb_GetItemFromList(entries, index_of(entries, name)));
}

bool takes(M2MB_LIST_T* entries, const char* name) {
    return ini_app_is_name(name) && m2mb_GetCountList(entries) < kMostEntries;
}

Entry* add(M2MB_LIST_T*& entries, const char* name) {
    if (!takes(entries, name)) return nullptr;
    if (entries == nullptr) {
        entries = m2mb_CreateList(M2MB_LIST_OWNER | M2MB_LIST_UNIQUE, &g_by_name);
    }
    auto entry = m2mb::make<Entry>();
    if (entry == nullptr) return nullptr;
    std::strcpy(entry->name, name);
    return m2mb_AddItemIntoList(entries, entry.get()) >= 0 ? entry.release() : nullptr;
}

// Equal delays keep their order.
void sort(M2MB_LIST_T* entries) {
    if (entries == nullptr) return;
    const auto delay = [](const M2MB_LIST_NODE_T* node) {
        return static_cast<const Entry*>(node->item)->delay;
    };
    for (const M2MB_LIST_NODE_T* end = nullptr; end != entries->first;) {
        M2MB_LIST_NODE_T* node = entries->first;
        for (; node->next != end; node = node->next) {
            if (delay(node) > delay(node->next)) std::swap(node->item, node->next->item);
        }
        end = node;
    }
}

// ---- Reading

// 0 when the text is anything else.
std::uint32_t number(std::string_view text, int base = 10) {
    std::uint32_t value = 0;
    const char* const end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, value, base);
    return read.ec == std::errc{} && read.ptr == end ? value : 0;
}

std::uint32_t address(std::string_view text) {
    return text.starts_with("0x") ? number(text.substr(2), 16) : number(text);
}

struct Reading {
    Settings settings;
    Entry* entry;  // that the lines are for
    bool lacks_memory;
};

bool read_application(Reading& reading, std::string_view key, const char* value) {
    if (key == "name") {
        Entry* known = find(reading.settings.entries, value);
        reading.entry = known != nullptr ? known : add(reading.settings.entries, value);
        reading.lacks_memory |= reading.entry == nullptr && takes(reading.settings.entries, value);
        return reading.entry != nullptr;
    }
    Entry* entry = reading.entry;
    if (entry == nullptr) return false;
    if (key == "address") entry->address = address(value);
    if (key == "delay") entry->delay = number(value);
    if (key == "run") entry->run = number(value);
    if (key == "args") {
        if (!ini_app_are_arguments(value)) return false;
        std::strcpy(entry->arguments, value);
    }
    return true;
}

bool read_line(void* user_data, const char* section, const char* key, const char* value) {
    Reading& reading = *static_cast<Reading*>(user_data);
    const std::string_view in(section), name(key);
    if (in == "exe") return read_application(reading, name, value);
    if (in == "m2m" && name == "run") reading.settings.run_mode = number(value);
    if (in == "m2m" && name == "delay") reading.settings.delay = number(value);
    return true;
}

// ---- Writing

int text_of(const Settings& settings, char* out, std::size_t size) {
    return std::snprintf(out, size, "\r\n[m2m]\r\nrun=%u\r\ndelay=%u\r\n",
                         unsigned(settings.run_mode), unsigned(settings.delay));
}

int text_of(const Entry& entry, char* out, std::size_t size) {
    return std::snprintf(
        out, size, "\r\n[exe]\r\nname=%s\r\naddress=0x%x\r\nargs=%s\r\ndelay=%u\r\nrun=%u\r\n",
        entry.name, unsigned(entry.address), entry.arguments, unsigned(entry.delay),
        unsigned(entry.run));
}

bool save(const Settings& settings) {
    constexpr std::size_t kMostText = 400;  // of an entry
    const int count = m2mb_GetCountList(settings.entries);
    const std::size_t size = (count + 1) * kMostText;
    const m2mb::Ptr<char[]> text(static_cast<char*>(m2mb_os_malloc(size)));
    if (text == nullptr) return false;
    int used = text_of(settings, text.get(), size);
    for (int i = 0; i < count; ++i) {
        const auto* entry = static_cast<const Entry*>(m2mb_GetItemFromList(settings.entries, i));
        used += text_of(*entry, text.get() + used, size - used);
    }
    return efs_put(kPath, text.get(), used, kEfsCreate | kEfsDirectories, 0660) == 0;
}

bool exists(const char* path) {
    M2MB_FS_STAT_T status;
    return m2mb_fs_stat(path, &status) == 0 && !status.is_directory();
}

// ---- Changing

// What the file says now. Without a file nothing is listed, and the mode stays as it was.
bool read(Settings& out) {
    Reading reading{};
    if (!exists(kPath)) {
        out = {g.settings.run_mode, g.settings.delay, nullptr};
        return true;
    }
    if (m2mb_ini_parse_path(kPath, read_line, &reading) < 0 || reading.lacks_memory) {
        m2mb_DestroyList(&reading.settings.entries);
        return false;
    }
    sort(reading.settings.entries);
    out = reading.settings;
    return true;
}

void keep(const Settings& settings) {
    m2mb_DestroyList(&g.settings.entries);
    g.settings = settings;
}

// `edit(settings)` changes what the file says and stores it. Only then does it count in memory.
template <typename Edit>
bool change(Edit edit) {
    const ::Lock lock(g.mutex);
    Settings settings;
    if (!read(settings)) return false;
    if (!edit(settings)) {
        m2mb_DestroyList(&settings.entries);
        return false;
    }
    keep(settings);
    return true;
}

bool survives(std::string_view text) {
    if (text.empty()) return true;
    if (text.front() == ' ' || text.back() == ' ' || text.find(" ;") != text.npos) return false;
    return std::ranges::none_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

}  // namespace

bool ini_app_is_name(const char* name) {
    if (name == nullptr) return false;
    const std::string_view text(name, strnlen(name, kAppNameSize));
    return !text.empty() && text.size() < kAppNameSize && text.find('/') == text.npos &&
           survives(text);
}

bool ini_app_are_arguments(const char* arguments) {
    const std::string_view text(arguments, strnlen(arguments, kAppArgumentsSize));
    return text.size() < kAppArgumentsSize && survives(text);
}

bool ini_app_has_image(const char* name) {
    if (!ini_app_is_name(name)) return false;
    char path[sizeof kAppFolder + kAppNameSize];
    std::snprintf(path, sizeof path, "%s%s", kAppFolder, name);
    return exists(path);
}

int ini_app_load() {
    const ::Lock lock(g.mutex);
    Settings settings;
    if (!read(settings)) return 0;
    keep(settings);
    return exists(kPath);
}

void ini_app_unload() {
    const ::Lock lock(g.mutex);
    m2mb_DestroyList(&g.settings.entries);
}

std::uint32_t ini_app_get_run_mode() { return g.settings.run_mode; }
std::uint32_t ini_app_get_delay_mode() { return g.settings.delay; }
M2MB_LIST_T* ini_app_get_list() { return g.settings.entries; }

int ini_app_add(const char* name, bool run) {
    return ini_app_has_image(name) && change([=](Settings& settings) {
               Entry* entry = find(settings.entries, name);
               if (entry == nullptr) entry = add(settings.entries, name);
               if (entry == nullptr) return false;
               entry->run = run;
               sort(settings.entries);
               return save(settings);
           });
}

int ini_app_del(const char* name) {
    return change([=](Settings& settings) {
        const int index = index_of(settings.entries, name);
        if (index < 0) return false;
        m2mb_DeleteItemFromList(settings.entries, index);
        const bool is_last = m2mb_DestroyEmptyList(&settings.entries) == 0;
        // The run mode is the host's, and holds for the next application, too.
        if (!is_last || settings.run_mode != M2MB_APP_RUN_NONE) return save(settings);
        return efs_unlink(kPath) == 0;
    });
}

int ini_app_mod_m2m_fields(std::uint32_t delay, std::uint32_t run_mode) {
    const bool is_mode = run_mode == M2MB_APP_RUN_NONE || run_mode == M2MB_APP_RUN_AT_ONCE ||
                         run_mode == M2MB_APP_RUN_DELAYED;
    if (delay > kLongestDelay || !is_mode) return 0;
    return change([=](Settings& settings) {
        settings.run_mode = run_mode;
        settings.delay = delay;
        return save(settings);
    });
}

int ini_app_get(const char* name, M2MB_APP_INI_ENTRY_T* out) {
    const ::Lock lock(g.mutex);
    const Entry* entry = find(g.settings.entries, name);
    if (entry == nullptr) return 0;
    *out = *entry;
    return 1;
}

int ini_app_edit(const char* name, bool (*edit)(Entry& entry, void* given), void* given) {
    return change([=](Settings& settings) {
        bool is_found = false;
        for (int i = 0; void* item = m2mb_GetItemFromList(settings.entries, i); ++i) {
            Entry& entry = *static_cast<Entry*>(item);
            if (name != nullptr && std::strcmp(entry.name, name) != 0) continue;
            if (!edit(entry, given)) return false;
            is_found = true;
        }
        return is_found && save(settings);
    });
}
