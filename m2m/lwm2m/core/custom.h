// Values that the host keeps for resources. A resource on the white list is read from here, not
// from its object. The list has a part for each agent and a common one (`kAgentCommon`, and every
// id above it), each with a directory "custom/" of raw values. Common items are never removed. Any
// task may call; the calls that need a client are in `client/host.h`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/model/definitions.h"

namespace lwm2m {

struct WhiteListItem;

enum class ValueSlot : std::uint8_t { kDefault, kCurrent };

enum StoreMode : std::uint8_t {
    kInMemory = 0,
    kInFileToo = 2,    // where the file cannot be written, the value still changes
    kInFileFirst = 3,  // then it does not
};

enum StoreResult : int {
    kStored = 0,
    kWrongSize = 2,
    kNotInMemory = 3,  // but in the file
    kNotInFile = 4,    // but in memory
    kNoDirectory = 5,  // in neither
    kNoItem = 6,
};

constexpr bool has_taken_effect(int result) {
    return result == kStored || result == kNotInMemory || result == kNotInFile;
}

inline constexpr int kNoCustomValue = -3;
inline constexpr int kDefaultTaken = -100;

inline constexpr char kWhiteListFile[] = "white_listed";
inline constexpr char kDefaultFilePrefix[] = "def_";
inline constexpr std::size_t kCustomDirSize = 33;

// "lwm2m/BRN/custom/"
void custom_directory(int agent, char (&out)[kCustomDirSize]);
std::string custom_file_name(const ResourcePath& path);  // "3303_0_5700_0"
// The paths of a file `kWhiteListFile`, without the lines that are none.
std::vector<ResourcePath> listed_custom_paths(std::string_view text);

// What the agent itself has in memory for an instance that goes, or many of them would fill it.
// Only in the agent's task, which alone uses its items.
void drop_custom_items(int agent, int object, int instance);

// Of an instance that has been deleted: with them it would come back at the next start, and one
// that is created in its place must not show them. The items stay, with their defaults.
void forget_custom_values(int agent, int object, int instance);

// The item that the host sets and gets: the common one, else that of the module maker's agent.
WhiteListItem* find_hosts_item(const ResourcePath& path);

// Whether somebody has set a value for this path, and it is kept.
bool has_custom_file(int agent, const ResourcePath& path);

// Puts a copy of the value that the agent's servers see into `out`. Answers like
// `brant_lwm2m_get_custom`, but 0 for an item without bytes.
int copy_custom_value(int agent, const ResourcePath& path, Buffer* out);

}  // namespace lwm2m

bool checkResourseTypeForNewValue(lwm2m::ResourceType type, std::size_t size);

// The value becomes the item's default, and in memory the current value of a new item, unless that
// has one in its file. A null `data` changes no value. Answers a `StoreResult`.
int brant_lwm2m_whitelist_add(int agent, const lwm2m::ResourcePath* path, const void* data,
                              std::size_t length, lwm2m::ResourceType type, lwm2m::StoreMode mode);
// The agent's own item, else the common one. A resource instance of `kNoId` also finds instance 0.
lwm2m::WhiteListItem* brant_lwm2m_whitelist_find(int agent, const lwm2m::ResourcePath* path);
int brant_lwm2m_is_whitelisted(int agent, const lwm2m::ResourcePath* path);  // 0, or `kNoItem`

// Answers a `StoreResult`; a value that is refused leaves the old one. Length 0 is an empty value,
// a null `data` none.
int brant_lwm2m_obj_if_store_value(lwm2m::WhiteListItem* item, const void* data, std::size_t length,
                                   lwm2m::ValueSlot slot, lwm2m::StoreMode mode);
int brant_lwm2m_obj_if_read_value(lwm2m::WhiteListItem* item, lwm2m::ValueSlot slot);  // its file

// Of the host's item. 0, or `kDefaultTaken` when the default
// has just become the current value; `kNoCustomValue`, -2 or -1. The bytes stay the item's, and are
// good until it is set.
int brant_lwm2m_get_custom(const lwm2m::ResourcePath* path, const void** data, std::size_t* length);
