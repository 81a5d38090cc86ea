#include "m2m/fota/partition.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::uint32_t kMostPages = 64;  // of one request to the device

// About three percent and one more are held in reserve for blocks that fail.
std::uint32_t usable_of(std::uint32_t blocks) {
    return static_cast<std::uint32_t>(static_cast<float>(blocks) / 1.03125f + 1.0f - 2.0f);
}

}  // namespace

int fota_flash_partition::fota_flash_attach(const char* name) {
    if (DalSys_DeviceAttach(kFlashId, &device) != kDalOk) return kFotaFlashFailure;
    int result = kFotaFlashFailure;
    if (dal_call(device, &FlashInterface::open_partition, name) == kDalOk)
        result = fota_flash_scan_bad_blocks();
    if (result == kFotaFlashOk) result = finish_move();
    if (result != kFotaFlashOk) fota_flash_detach();
    return result;
}

void fota_flash_partition::fota_flash_detach() {
    dal_call(device, &FlashInterface::close_partition);
    DalSys_DeviceDetach(device);
    *this = {};
}

int fota_flash_partition::fota_flash_scan_bad_blocks() {
    FlashPartition found;
    if (dal_call(device, &FlashInterface::information, &found) != kDalOk) return kFotaFlashFailure;
    blocks = found.block_count;
    block_pages = found.pages_per_block;
    page_size = found.page_size;
    bad.reset(static_cast<std::uint8_t*>(heap::calloc(1, blocks / 8 + 1)));
    if (bad == nullptr) return kFotaFlashNoMemory;
    std::uint32_t bad_blocks = 0;
    for (std::uint32_t block = 0; block < blocks; ++block) {
        std::uint32_t state = kFlashBlockBad;
        dal_call(device, &FlashInterface::block_state, block, &state);
        if (state == kFlashBlockGood) continue;
        bad.get()[block / 8] |= 1 << block % 8;
        ++bad_blocks;
    }
    if (bad_blocks == blocks) return kFotaFlashNoBlock;
    const std::uint32_t usable = usable_of(blocks);
    if (blocks - usable < bad_blocks) return kFotaFlashNoBlock;

    std::memcpy(info.name, found.name, sizeof info.name);
    std::copy_n(found.unused, 2, info.device_words);
    info.usable_blocks = usable;
    info.usable_pages = usable * block_pages;
    info.page_kb = page_size / 1024;
    info.block_kb = info.page_kb * block_pages;
    page = transfer_buffer(page_size);
    return page != nullptr ? kFotaFlashOk : kFotaFlashNoMemory;
}

bool fota_flash_partition::is_bad(std::uint32_t block) const {
    return (bad.get()[block / 8] & 1 << block % 8) != 0;
}

// From now on every logical block from this one on lies one good block further on.
void fota_flash_partition::fota_flash_mark_bad(std::uint32_t block) {
    dal_call(device, &FlashInterface::set_block_state, block, kFlashBlockBad);
    bad.get()[block / 8] |= 1 << block % 8;
}

bool fota_flash_partition::fota_flash_map_block(std::uint32_t logical,
                                                std::uint32_t* physical) const {
    if (is_moving) return false;
    for (std::uint32_t block = 0; block < blocks; ++block) {
        if (is_bad(block) || logical-- != 0) continue;
        *physical = block;
        return true;
    }
    return false;
}

int fota_flash_partition::read(std::uint32_t first, std::uint32_t count, std::uint8_t* buffer) {
    while (count != 0) {
        std::uint32_t block;
        if (!fota_flash_map_block(first / block_pages, &block)) return kFotaFlashNoBlock;
        const std::uint32_t in_block = first % block_pages;
        const std::uint32_t pages = std::min({count, block_pages - in_block, kMostPages});
        if (read_device(block * block_pages + in_block, pages, buffer) != kDalOk) {
            return kFotaFlashFailure;
        }
        first += pages;
        count -= pages;
        buffer += pages * page_size;
    }
    return kFotaFlashOk;
}

int fota_flash_partition::write(std::uint32_t first, std::uint32_t count,
                                const std::uint8_t* data) {
    while (count != 0) {
        std::uint32_t block;
        if (!fota_flash_map_block(first / block_pages, &block)) return kFotaFlashNoBlock;
        const std::uint32_t in_block = first % block_pages;
        const std::uint32_t pages = std::min({count, block_pages - in_block, kMostPages});
        const int result = write_device(block * block_pages + in_block, pages, data);
        if (result == kFlashFailure) {
            if (const int failed = fota_flash_relocate_block(block, {in_block, pages}))
                return failed;
            continue;  // the same pages, in the new block
        }
        if (result != kDalOk) return kFotaFlashFailure;
        first += pages;
        count -= pages;
        data += pages * page_size;
    }
    return kFotaFlashOk;
}

int fota_flash_partition::fota_flash_erase_good_blocks(std::uint32_t first, std::uint32_t count) {
    while (count != 0) {
        std::uint32_t block;
        if (!fota_flash_map_block(first, &block)) return kFotaFlashNoBlock;
        const int result = erase_device(block);
        if (result == kFlashFailure) {
            if (const int failed = fota_flash_relocate_block(block, {0, block_pages}))
                return failed;
            continue;
        }
        if (result != kDalOk) return kFotaFlashFailure;
        ++first;
        --count;
    }
    return kFotaFlashOk;
}

int fota_flash_partition::read_device(std::uint32_t first, std::uint32_t count,
                                      std::uint8_t* buffer) {
    const FlashRange pages{first, count};
    const FlashBuffer into{buffer, count * page_size};
    const int result = dal_call(device, &FlashInterface::read_pages, {&into, 1}, {&pages, 1});
    return result == kFlashCorrected ? kDalOk : result;
}

int fota_flash_partition::write_device(std::uint32_t first, std::uint32_t count,
                                       const std::uint8_t* data) {
    const FlashRange pages{first, count};
    const FlashBuffer from{const_cast<std::uint8_t*>(data), count * page_size};
    return dal_call(device, &FlashInterface::write_pages, {&from, 1}, {&pages, 1});
}

int fota_flash_partition::erase_device(std::uint32_t block) {
    const FlashRange blocks_range{block, 1};
    return dal_call(device, &FlashInterface::erase_blocks, {&blocks_range, 1});
}
