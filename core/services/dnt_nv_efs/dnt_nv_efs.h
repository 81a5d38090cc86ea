// Small configuration items, a file each: "/nv/item_files/dnt/DIRECTORY/NAME". For each there is a
// list file in "/nv/item_files/conf/" that names it to backup tools.
//
// A client registers its group, creates the missing items, and then reads them by id.
#pragma once

#include <cstdint>

struct dnt_nv_item {
    char name[60];
    std::uint32_t size;  // bytes
    std::uint32_t reserved;
};
static_assert(sizeof(dnt_nv_item) == 68);

struct dnt_nv_group {
    std::uint8_t first;
    std::uint8_t last;
    char directory[10];
    const dnt_nv_item* items;  // null: not registered
};
static_assert(sizeof(dnt_nv_group) == 16);

// The only group is 0. `items` has one entry an id and stays in use; of the directory's name nine
// characters are kept. 1, or 0 when nothing is registered.
int dnt_nv_efs_register(std::uint32_t group, std::uint8_t first, std::uint8_t last,
                        const dnt_nv_item* items, const char* directory);
// `index` counts from the table's start. 1 when the item exists now.
int dnt_nv_efs_create_item(std::uint32_t index, const dnt_nv_item* items, const char* directory,
                           std::uint8_t value);

enum : int { kDntRead = 0, kDntReadFailed = 1, kDntNoItem = 3 };
int dnt_nv_efs_read_item(std::uint32_t id, std::uint32_t size, void* to);

const dnt_nv_group* dnt_nv_efs_find_group(std::uint32_t id);  // null when no group has it
