// The Kcf store: the partition "ico", with the factory record, a backup of the modem's items in
// five profiles, and the operator's items. It is made of containers, each with a magic word.
#pragma once

#include <cstdint>

#include "m2m/fota/package/package.h"

enum XKCF_CONTAINER : std::uint32_t {
    XKCF_HEADER,  // the factory record
    XKCF_FACTORY_LIST,
    XKCF_PROFILES,
    XKCF_EXTENSION,
    XKCF_OPERATOR_ITEMS,
};

enum XKCF_RESULT : int {
    XKCF_OK = 0,
    XKCF_NULL = 1,
    XKCF_WRONG_MAGIC = 2,
    XKCF_NO_CONTAINER = 3,  // or an empty one
    XKCF_NO_ITEM = 4,       // or not in this version of the header
    XKCF_BAD_VALUE = 5,
    XKCF_NO_PROFILES = 6,
};

// ---- Items. `base` is the container's first byte in memory.

bool xkcf_item_check(std::uint32_t container, std::uint32_t id, std::uint32_t value);
int xkcf_item_locate(std::uint8_t* base, std::uint32_t container, std::uint32_t id,
                     std::uint8_t** out);
// For items of up to 32 bits. The header's magic and version can be set in a header that is
// damaged.
int xkcf_item_set(std::uint8_t* base, std::uint32_t container, std::uint32_t id,
                  std::uint32_t value);

// ---- The store in the flash

int xkcf_store_valid();  // 1: all containers are, those of the operator apart
// The profiles up to the first that is empty. 0, or -1 when the store cannot be read.
int xkcf_profile_count(std::uint32_t* count);

// Reads `size` bytes of the operator's container, from its magic word on, and tells how many items
// it has and how long each is. 0; -1 no buffer, -2 no partition, -3 it cannot be read, -4 it holds
// no items, -5 a null pointer for a result.
int XKCF_ico_oe_items_read(void* buffer, std::uint32_t size, std::uint32_t* item_count,
                           std::uint32_t* item_size);

// ---- Agents. Each copies the store into a working backup, rewrites it from there and erases the
// backup. The status block knows the step, so a power cut loses nothing.
//
// 0; -1 and -9 the status block (read, write), -2 to -4 the partitions, -5 the copy, -6 the change,
// -7 the erasing, -8 an unknown step.

int xkcf_erase_agent(int first_profile);  // empties the profiles from that one on; 5: none
// The payload becomes the profile whose number is the image's `partition`.
int xkcf_cust_agent(const upd_pkg_image_header* image);
