// The items in memory, a list for each folder of "/SDA", and their files. The caller holds the
// record mutex.
#pragma once

#include "m2m/m2mb/secure_ms/record.h"

namespace secure_ms {

// The generations of the system file, then the user files.
using Folder = std::uint8_t;
inline constexpr Folder kGenerations = 3;
inline constexpr Folder kFolders = kGenerations + M2MB_SECURE_MS_USER_FILES;
inline constexpr Folder kVolatileFolder = kGenerations;  // user file 0, which has no files

inline constexpr char kArea[] = "/SDA";
inline constexpr std::uint32_t kFileMode = 0660;
inline constexpr std::uint32_t kFolderMode = 0770;

struct Item {
    Item* next = nullptr;  // with a lower id
    Folder folder;
    Record record;
    bool has_writer = false;
    bool is_deleted = false;  // until its writer closes
    std::uint8_t failed_compares = 0;
    std::uint32_t readers = 0;
};

Item* first_item(Folder folder);
Item* find_item(Folder folder, std::uint16_t id);
// Whether one more item of that size keeps to what the caller may store in the file.
bool has_share_for(Folder folder, const Record& record);
// Null: there is no memory. The folder has no item with that id.
Item* add_item(Folder folder, Record record);
void drop_item(Item* item);  // null is ignored
void drop_items(Folder folder);

void make_folder(Folder folder);  // when it is missing

// With a verified signature. Error 4: there is no such file.
[[nodiscard]] Error read_record(Folder folder, std::uint16_t id, Record* out);
[[nodiscard]] Error write_record(Folder folder, const Record& record);  // in one step
[[nodiscard]] Error remove_record(Folder folder, std::uint16_t id);     // there may be none

// Replaces the list by what the files hold. The result tells whether all of them could be judged;
// `rejected` gets the error of a file that is left out.
[[nodiscard]] Error load_folder(Folder folder, Error& rejected);
// After a failure the list has the items whose files are left.
[[nodiscard]] Error remove_folder(Folder folder);
// Before the folder is loaded: the items that need the transport key.
[[nodiscard]] Error remove_enciphered(Folder folder);
// Before the folder is loaded. Directories stay.
[[nodiscard]] Error remove_files_except(Folder folder, bool (*stays)(const char* path));

}  // namespace secure_ms
