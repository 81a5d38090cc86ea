// Flash partitions as runs of good blocks: pages and blocks are numbered as if no block were bad.
//
// A block that fails is given up, and everything from it on moves up by one block: see move.cpp.
// That needs two blocks of the partition's reserve; without them the operation answers -5.
#pragma once

#include <cstdint>

enum fota_flash_result : int {
    kFotaFlashOk = 0,
    kFotaFlashFailure = -1,         // of the device; also: three other partitions are open
    kFotaFlashNotInitialised = -2,  // no partition is open
    kFotaFlashBadArgument = -3,
    kFotaFlashNoMemory = -4,
    kFotaFlashNoBlock = -5,  // too many bad ones
};

struct fota_flash_info {
    char name[32];  // as opened; without an end when it fills the field
    std::uint32_t device_words[2];
    std::uint32_t usable_pages;
    std::uint32_t page_kb;
    std::uint32_t usable_blocks;
    std::uint32_t block_kb;
};
static_assert(sizeof(fota_flash_info) == 56);

using fota_flash = struct fota_flash_partition*;

// Whoever opens the same partition shares its handle. Names match without "0:" and in any case.
int fota_flash_open(fota_flash* out, const char* name);
int fota_flash_close(fota_flash* flash);  // and clears it
int fota_flash_get_info(fota_flash flash, fota_flash_info* out);
int fota_flash_read_pages(fota_flash flash, std::uint32_t first, std::uint32_t count, void* buffer);
int fota_flash_write_pages(fota_flash flash, std::uint32_t first, std::uint32_t count,
                           const void* data);
int fota_flash_erase_blocks(fota_flash flash, std::uint32_t first, std::uint32_t count);
int fota_flash_read_bytes(fota_flash flash, std::uint32_t offset, std::uint32_t length,
                          void* buffer);

// The same for the module layer, with other results: 0, -1 the device, -2 a bad argument, -3 no
// memory, -170000 nothing is open, -170001 too many bad blocks.
int m2mb_fota_base_flash_open(fota_flash* out, const char* name);
int m2mb_fota_base_flash_close(fota_flash* flash);
int m2mb_fota_base_flash_get_info(fota_flash flash, fota_flash_info* out);
int m2mb_fota_base_flash_read_pages(fota_flash flash, std::uint32_t first, std::uint32_t count,
                                    void* buffer);
int m2mb_fota_base_flash_write_pages(fota_flash flash, std::uint32_t first, std::uint32_t count,
                                     const void* data);
int m2mb_fota_base_flash_erase_blocks(fota_flash flash, std::uint32_t first, std::uint32_t count);
int m2mb_fota_base_flash_result_map(int result);
