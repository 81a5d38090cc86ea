// Devices 0x2000050 and 0x200013F: the flash, by partitions.
//
//     DalDeviceHandle* flash;
//     DalSys_DeviceAttach(kFlashId, &flash);
//     dal_call(flash, &FlashInterface::open_partition, "0:APPS");
//     const FlashRange page = {70, 1};
//     const FlashBuffer into = {buffer, 2048};
//     dal_call(flash, &FlashInterface::read_pages, {&into, 1}, {&page, 1});
#pragma once

#include <cstdint>
#include <span>

#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kFlashId = 0x2000050;
inline constexpr std::uint32_t kSecondFlashId = 0x200013F;

inline constexpr int kFlashFailure = -1;  // the flash failed: callers mark the block bad
// No block is to blame: a wrong argument, no open partition, or the host's disk failed.
inline constexpr int kFlashRefused = -2;
inline constexpr int kFlashCorrected = -5;  // all is read, with errors that could be corrected

inline constexpr std::uint32_t kFlashBlockGood = 1;
inline constexpr std::uint32_t kFlashBlockBad = 2;

struct FlashPartition {
    char name[32];  // as opened; without an end when it fills the field
    std::uint32_t unused[2];
    std::uint32_t block_count;
    std::uint32_t pages_per_block;
    std::uint32_t page_size;  // bytes
};
static_assert(sizeof(FlashPartition) == 52);

struct FlashRange {  // of blocks or of pages
    std::uint32_t first;
    std::uint32_t count;
};

struct FlashBuffer {
    void* data;
    std::uint32_t size;  // a multiple of the page size
};
using FlashBuffers = std::span<const FlashBuffer>;
using FlashRanges = std::span<const FlashRange>;

// A handle has one partition open at a time. The buffers of a transfer hold its pages one after
// the other and are as long as these. Ranges are checked before the first is touched; the first
// failure ends the operation.
struct FlashInterface {
    DalDeviceInterface common;
    int (*open_partition)(DalDeviceHandle*, const char* name);  // names: platform/flash/nand/nand.h
    int (*information)(DalDeviceHandle*, FlashPartition* partition);
    int (*block_state)(DalDeviceHandle*, std::uint32_t block, std::uint32_t* state);
    int (*set_block_state)(DalDeviceHandle*, std::uint32_t block, std::uint32_t state);
    int (*erase_blocks)(DalDeviceHandle*, FlashRanges blocks);
    int (*write_pages)(DalDeviceHandle*, FlashBuffers data, FlashRanges pages);
    int (*read_pages)(DalDeviceHandle*, FlashBuffers data, FlashRanges pages);
    int (*close_partition)(DalDeviceHandle*);
};
static_assert(offsetof(FlashInterface, open_partition) == 9 * sizeof(void*));

extern const DalDriverInfo flash_driver;
