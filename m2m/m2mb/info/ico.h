// The factory record: what the factory has written into the flash partition "ico". It is read at
// the first use, and kept once it was sound.
#pragma once

#include <cstdint>

// Items 2, 4, 5, 6, 8, 9 (up to version 3) and 10 have no meaning here.
enum ICO_ITEM : std::uint32_t {
    ICO_MARK = 0,          // 2 bytes
    ICO_VERSION = 1,       // 1 byte
    ICO_IDENTIFIER = 3,    // 8 bytes
    ICO_HARDWARE = 7,      // 25 bytes; the second is the variant code
    ICO_TERMINAL_ID = 11,  // 8 bytes, from version 4 on
    ICO_MASKED_IMEI = 12,  // 32 bytes, from version 3 on
};

enum ICO_RESULT : int {
    ICO_OK = 0,
    ICO_FAILED = 1,  // a wrong length or argument, or no record
    ICO_ABSENT = 3,  // not in this version
};

// Room for the item, from the module layer's heap. Null: no such item, or no memory.
void* ico_item_alloc(std::uint32_t item, std::uint32_t* length);
void ico_item_free(void* buffer);
// `length` is exactly the item's. Of a record with a wrong mark only the mark can be read.
int ico_item_get(std::uint32_t item, void* out, std::uint32_t length);

inline constexpr std::uint8_t ICO_UNKNOWN_VARIANT = 255;
std::uint8_t ico_get_hw_variant();
// Field 0: bits 0 to 3 of that code; 1: bits 4 to 6; others give 255.
std::uint8_t ico_get_hw_variant_field(std::uint32_t field);
