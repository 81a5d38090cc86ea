/*
 * Keeps records in two places, a linked list in memory for each folder and one file per id.
 * Loading walks the names in a folder, reads and checks each record and adds it to the list.
 * Writing or removing a single file leaves the list alone, so the caller has to bring it in line
 * afterwards. The lists and their byte counts are shared state that must change together. The
 * share check is separate from adding: a caller bound by it asks first, and loading does not ask.
 */
#include "m2m/m2mb/secure_ms/folders.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <string_view>

#include "core/kernel/module/serving.h"
#include "core/memory/reserve.h"
#include "core/storage/efs/efs.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_secure_ms", TC_GENERIC);

namespace secure_ms {
namespace {

constexpr const char* kNames[kFolders] = {"TSD",  "CSD",  "OSD",  "USD0",  "USD1",
                                          "USD2", "USD3", "USD4", "USD5",  "USD6",
                                          "USD7", "USD8", "USD9", "USD10", "USD11"};

// The lists take the firmware's heap, and customer modules fill them. Full user files leave the
// system file its own share, of which the last part is the firmware's. The first bytes of each user
// file do not count, so it has room when the others are full.
constexpr std::uint32_t kShareBytes = 512 * 1024;
constexpr std::uint32_t kSystemBytesForFirmware = 64 * 1024;
constexpr std::uint32_t kFreeBytesOfUserFile = 3 * 1024;
constexpr std::uint32_t kHeapBytesPerBlock = 24;  // its header, and what it is rounded up by

constexpr std::uint32_t kNoSuchFile = 2;

// For each folder, `bytes_used` is the sum of cost_of over its list.
struct {
    Item* lists[kFolders];
    std::uint32_t bytes_used[kFolders];
} g;

// One block is the item, the other holds the bytes of its record. A listed record must keep its
// size, or drop_item subtracts another amount than add_item has added.
std::uint32_t cost_of(const Record& record) {
    return sizeof(Item) + record.size() + 2 * kHeapBytesPerBlock;
}

// The lists run from high ids to low. The result is the link to the item with this id or, without
// one, the link where it belongs, so it serves finding, inserting and unlinking alike. With 9, 5
// and 2 in the list, id 4 gives the `next` of item 5.
Item** place_of(Folder folder, std::uint16_t id) {
    Item** place = &g.lists[folder];
    while (*place != nullptr && (*place)->record.id() > id) place = &(*place)->next;
    return place;
}

struct Path {
    explicit Path(Folder folder) {
        std::snprintf(text, sizeof text, "%s/%s", kArea, kNames[folder]);
    }
    Path(Folder folder, std::uint16_t id) {
        std::snprintf(text, sizeof text, "%s/%s/%d", kArea, kNames[folder], id);
    }
    // The precision keeps the path whole: "/SDA/USD11/" takes 11 bytes, the name at most 255 and
    // the end 1, which is 267 of 272.
    Path(Folder folder, const char* name) {
        std::snprintf(text, sizeof text, "%s/%s/%.255s", kArea, kNames[folder], name);
    }

    char text[272];
};

// Ask right after the call that failed, before another one can change the error value.
bool was_missing() { return m2mb_fs_get_errno_value() == kNoSuchFile; }

// 0: it is no item's name.
std::uint16_t id_of(std::string_view name) {
    // "12" gives 12. "12a" stops early, "70000" overflows and leaves 0, and "007" is refused
    // because its id would lead to the path of "7".
    std::uint16_t id = 0;
    const char* end = std::from_chars(name.begin(), name.end(), id).ptr;
    return end == name.end() && !name.starts_with('0') ? id : 0;
}

// `visit` gets each name, and answers an error; the last one counts. A missing folder is empty.
template <typename Visit>
Error for_each_name(Folder folder, Visit visit) {
    M2MB_FS_DIR_T* directory = m2mb_fs_opendir(Path(folder).text);
    if (directory == nullptr) return was_missing() ? kNoError : M2MB_SECURE_MS_FILE_FAILURE;
    Error last = kNoError;
    while (const M2MB_FS_DIRENT_T* entry = m2mb_fs_readdir(directory)) {
        const std::string_view name = entry->name;
        if (name == "." || name == "..") continue;
        // An error does not end the walk, so the remaining names still get their visit.
        if (const Error error = visit(entry->name)) last = error;
    }
    m2mb_fs_closedir(directory);
    return last;
}

Error load_item(Folder folder, std::uint16_t id) {
    if (id == 0) return M2MB_SECURE_MS_BAD_RECORD;
    Record record;
    if (const Error error = read_record(folder, id, &record)) return error;
    return add_item(folder, std::move(record)) != nullptr ? kNoError : M2MB_SECURE_MS_NO_SPACE;
}

}  // namespace

Item* first_item(Folder folder) { return g.lists[folder]; }

Item* find_item(Folder folder, std::uint16_t id) {
    Item* item = *place_of(folder, id);
    return item != nullptr && item->record.id() == id ? item : nullptr;
}

// User files share one limit, the generations of the system file another. A module that is being
// served gets 448 KB of the system's 512 KB.
bool has_share_for(Folder folder, const Record& record) {
    const bool is_of_user = folder >= kGenerations;
    const bool is_limited = !is_of_user && kron_served_module() != 0;
    const std::uint32_t share = kShareBytes - (is_limited ? kSystemBytesForFirmware : 0);
    const std::uint32_t free = is_of_user ? kFreeBytesOfUserFile : 0;
    std::uint32_t taken = 0;
    for (Folder one = 0; one < kFolders; ++one) {
        if ((one >= kGenerations) != is_of_user) continue;
        const std::uint32_t bytes = g.bytes_used[one] + (one == folder ? cost_of(record) : 0);
        // User files that hold 5 KB and 2 KB count as 2 KB and 0. Subtracting the smaller of the
        // two keeps the unsigned difference from wrapping.
        taken += bytes - std::min(bytes, free);
    }
    return taken <= share;
}

Item* add_item(Folder folder, Record record) {
    void* memory = heap::malloc_data(sizeof(Item));
    if (memory == nullptr) return nullptr;
    // This has to come before the record is moved away. The id must be new to the folder, because
    // drop_item finds the link by id alone.
    g.bytes_used[folder] += cost_of(record);
    Item** place = place_of(folder, record.id());
    return *place = new (memory) Item{*place, folder, std::move(record)};
}

// Handles point straight at items, so no handle may use this one afterwards.
void drop_item(Item* item) {
    if (item == nullptr) return;
    *place_of(item->folder, item->record.id()) = item->next;
    g.bytes_used[item->folder] -= cost_of(item->record);
    item->~Item();
    heap::free(item);
}

void drop_items(Folder folder) {
    while (Item* item = first_item(folder)) drop_item(item);
}

void make_folder(Folder folder) {
    // Results are ignored, since an existing folder fails too. A folder that is really missing
    // shows when the file is written.
    m2mb_fs_mkdir(kArea, kFolderMode);
    m2mb_fs_mkdir(Path(folder).text, kFolderMode);
}

Error read_record(Folder folder, std::uint16_t id, Record* out) {
    const Path path(folder, id);
    M2MB_FS_STAT_T status;
    if (m2mb_fs_stat(path.text, &status) != 0) {
        return was_missing() ? M2MB_SECURE_MS_NOT_FOUND : M2MB_SECURE_MS_FILE_FAILURE;
    }
    // The lower bound ensures that there is a head to read the id and length from, the upper one
    // limits the allocation below.
    if (status.is_directory() || status.size < Record::kSmallest ||
        status.size > Record::kLargest) {
        return M2MB_SECURE_MS_BAD_RECORD;
    }
    Record record{crypto::Secret(status.size)};
    if (!record) return M2MB_SECURE_MS_NO_SPACE;
    if (efs_get(path.text, record.bytes().data(), record.size()) < 0) {
        return M2MB_SECURE_MS_FILE_FAILURE;
    }
    // A file under another item's name is refused, and so is a length that does not fit the file's
    // size. `out` is set only after the signature has been verified too.
    if (record.id() != id || icrypto::record_size(record.length()) != record.size()) {
        return M2MB_SECURE_MS_BAD_RECORD;
    }
    if (const Error error = record.verify()) return error;
    *out = std::move(record);
    return kNoError;
}

Error write_record(Folder folder, const Record& record) {
    make_folder(folder);
    const int failed = efs_put(Path(folder, record.id()).text, record.bytes().data(), record.size(),
                               kEfsWrite | kEfsCreate, kFileMode);
    return failed == 0 ? kNoError : M2MB_SECURE_MS_FILE_FAILURE;
}

Error remove_record(Folder folder, std::uint16_t id) {
    // A missing file counts as removed, which lets an item be deleted that was never written to
    // its file.
    const bool is_gone = m2mb_fs_unlink(Path(folder, id).text) == 0 || was_missing();
    return is_gone ? kNoError : M2MB_SECURE_MS_FILE_FAILURE;
}

Error load_folder(Folder folder, Error& rejected) {
    drop_items(folder);
    return for_each_name(folder, [&](const char* name) {
        const Error error = load_item(folder, id_of(name));
        // A secure world or a heap that fails for a while says nothing about the item.
        if (error != M2MB_SECURE_MS_BAD_RECORD && error != M2MB_SECURE_MS_FILE_FAILURE) {
            return error;
        }
        TRACE(ERROR, "%s is rejected: %d", Path(folder, name).text, error);
        // The file stays where it is, only the list lacks it. Without a rejected file the caller's
        // value is left as it was.
        rejected = error;
        return kNoError;
    });
}

Error remove_folder(Folder folder) {
    const Error error = for_each_name(folder, [=](const char* name) {
        if (m2mb_fs_unlink(Path(folder, name).text) != 0) return M2MB_SECURE_MS_FILE_FAILURE;
        // The item goes only after its file, so a failed unlink leaves both. A name that is no id
        // gives 0, for which no item is loaded.
        drop_item(find_item(folder, id_of(name)));
        return kNoError;
    });
    if (error != kNoError) return error;
    // Takes the items that had no file.
    drop_items(folder);
    m2mb_fs_rmdir(Path(folder).text);
    return kNoError;
}

Error remove_enciphered(Folder folder) {
    return for_each_name(folder, [=](const char* name) {
        const std::uint16_t id = id_of(name);
        Record record;
        const Error error = id != 0 ? read_record(folder, id, &record) : M2MB_SECURE_MS_BAD_RECORD;
        if (error == M2MB_SECURE_MS_BAD_RECORD) return kNoError;  // no load takes it
        return error == kNoError && record.has(kEnciphered) ? remove_record(folder, id) : error;
    });
}

Error remove_files_except(Folder folder, bool (*stays)(const char* path)) {
    return for_each_name(folder, [=](const char* name) {
        const Path path(folder, name);
        M2MB_FS_STAT_T status;
        // If the status cannot be had, the unlink decides whether this is an error.
        if (stays(path.text) || (m2mb_fs_stat(path.text, &status) == 0 && status.is_directory())) {
            return kNoError;
        }
        return m2mb_fs_unlink(path.text) == 0 ? kNoError : M2MB_SECURE_MS_FILE_FAILURE;
    });
}

}  // namespace secure_ms
