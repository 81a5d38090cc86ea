// One open partition, under the layer's mutex. Blocks are "logical" when bad ones are not counted,
// else "physical". Results are `fota_flash_result`.
#pragma once

#include <cstdint>

#include "core/memory/heap.h"
#include "core/storage/flash/flash_device.h"
#include "m2m/fota/flash.h"
#include "m2m/fota/transfer_buffers.h"

struct fota_flash_partition {
    DalDeviceHandle* device = nullptr;
    fota_flash_info info{};
    std::uint32_t users = 0;   // 0: not open
    std::uint32_t blocks = 0;  // physical ones
    std::uint32_t block_pages = 0;
    std::uint32_t page_size = 0;  // bytes
    heap::Ptr<std::uint8_t> bad;  // a bit for each physical block
    TransferBuffer page;

    int attach(const char* name);
    void detach();

    // The ranges lie inside the partition.
    int read(std::uint32_t first, std::uint32_t count, std::uint8_t* buffer);
    int write(std::uint32_t first, std::uint32_t count, const std::uint8_t* data);
    int erase(std::uint32_t first, std::uint32_t count);

  private:
    int scan();
    bool is_bad(std::uint32_t block) const;
    void mark_bad(std::uint32_t block);
    bool map(std::uint32_t logical, std::uint32_t* physical) const;
    int relocate(std::uint32_t logical, std::uint32_t page_count);
    int copy(std::uint32_t from, std::uint32_t to, std::uint32_t page_count, std::uint8_t* page);

    int read_device(std::uint32_t first, std::uint32_t count, std::uint8_t* buffer);
    int write_device(std::uint32_t first, std::uint32_t count, const std::uint8_t* data);
    int erase_device(std::uint32_t block);
};
