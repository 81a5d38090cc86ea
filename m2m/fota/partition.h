// One open partition, under the layer's mutex. Blocks are "logical" when bad ones are not counted,
// else "physical". Results are `fota_flash_result`.
#pragma once

#include <cstdint>

#include "core/memory/heap.h"
#include "core/storage/flash/flash_device.h"
#include "m2m/fota/flash.h"
#include "m2m/fota/transfer_buffers.h"

namespace fota {
class Move;
}

struct fota_flash_partition {
    DalDeviceHandle* device = nullptr;
    fota_flash_info info{};
    std::uint32_t users = 0;   // 0: not open
    std::uint32_t blocks = 0;  // physical ones
    std::uint32_t block_pages = 0;
    std::uint32_t page_size = 0;  // bytes
    heap::Ptr<std::uint8_t> bad;  // a bit for each physical block
    TransferBuffer page;
    bool is_moving = false;  // a move could not be finished: blocks are not where the mapping says

    int fota_flash_attach(const char* name);
    void fota_flash_detach();

    // The ranges lie inside the partition.
    int read(std::uint32_t first, std::uint32_t count, std::uint8_t* buffer);
    int write(std::uint32_t first, std::uint32_t count, const std::uint8_t* data);
    int fota_flash_erase_good_blocks(std::uint32_t first, std::uint32_t count);

  private:
    friend class fota::Move;

    int fota_flash_scan_bad_blocks();
    bool is_bad(std::uint32_t block) const;
    void fota_flash_mark_bad(std::uint32_t block);
    bool fota_flash_map_block(std::uint32_t logical, std::uint32_t* physical) const;

    // move.cpp. The physical block is given up; of its pages, those in `lost` are not kept.
    int fota_flash_relocate_block(std::uint32_t block, FlashRange lost);
    int finish_move();  // one that a power cut has interrupted

    int read_device(std::uint32_t first, std::uint32_t count, std::uint8_t* buffer);
    int write_device(std::uint32_t first, std::uint32_t count, const std::uint8_t* data);
    int erase_device(std::uint32_t block);
};
