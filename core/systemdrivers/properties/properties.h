// Device properties: the board's data, which drivers read at their start.
//
// They are written in one readable file a device, `NAME.device`, in the folder of its driver; the
// build makes one read-only blob of all files below core/:
//
//     device "SystemTimer"                  or: device 0x2000070
//     HTIMER_INTVECTNUM = 38                a number
//     label = "timer"                       a text
//     ports = words 1, 0x20                 32-bit words
//     key = bytes 1, 2, 255                 bytes
//     map = struct core/a/b/map.h kMap      an `inline constexpr` object of that header
//     version 0x0200                        what follows holds for that chip version only and is
//     HTIMER_INTVECTNUM = 39                found before the lines above
//
// `#` starts a comment. Device 0 holds the global properties.
#pragma once

#include <cstdint>

#include "core/systemdrivers/dal/dal.h"

struct DalPropStruct {
    std::uint32_t size;
    const void* data;
};

struct DALPROP_PropsInfo {
    const std::uint8_t* blob;
    const DalPropStruct* structures;
    std::uint32_t named_count;
    const DalStringDevice* named;
};

// The blobs by chip; a record without a blob ends the table.
struct DalPropChip {
    std::uint32_t chip_id;
    const DALPROP_PropsInfo* info;
    std::uint32_t unused[2];
};

struct DalPropHandle {
    const DALPROP_PropsInfo* info;  // null: no device
    std::uint32_t block;            // offset in the blob
};

enum class DalPropType : std::uint32_t {
    kNumber = 0x02,
    kText = 0x10,
    kBytes = 0x11,
    kWordsOrStructure = 0x12,
};

struct DalPropVar {
    DalPropType type;
    std::uint32_t size;  // 4; length of the text; elements + 1; bytes of the structure
    union {
        std::uint32_t number;
        const char* text;
        const std::uint8_t* bytes;
        const std::uint32_t* words;
        const void* structure;
    };
};
static_assert(sizeof(DalPropVar) == 12);

// 0, or -1 with the handle cleared.
int DalSys_GetPropertyHandle(std::uint32_t device, DalPropHandle* handle);
int DalSys_GetPropertyHandleByName(const char* device, DalPropHandle* handle);

// 0 and the value, or -1. Without a name the property is looked up by `id`.
int DalSys_GetPropertyValue(const DalPropHandle& handle, const char* name, std::uint32_t id,
                            DalPropVar* value);

// The number with that name, or `missing`.
std::uint32_t dal_property_number(const DalPropHandle& handle, const char* name,
                                  std::uint32_t missing);

// 0: the blob that fits the chip, null when none does. Nothing else exists.
const DALPROP_PropsInfo* DalSys_GetPropInfo(std::uint32_t which);

// Gets the reason of every look-up that fails; null in this image.
extern void (*dal_property_debug)(const char* reason);
