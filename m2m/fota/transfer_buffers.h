// Memory that the flash device sees. There are four: a page for each open partition, and one for a
// block that moves.
#pragma once

#include <cstdint>
#include <memory>

void* fota_flash_dma_alloc(std::uint32_t size);  // null: all are used, or there is no memory
void fota_flash_dma_free(void* buffer);          // others are ignored

struct TransferBufferFree {
    void operator()(std::uint8_t* buffer) const { fota_flash_dma_free(buffer); }
};
using TransferBuffer = std::unique_ptr<std::uint8_t, TransferBufferFree>;
inline TransferBuffer transfer_buffer(std::uint32_t size) {
    return TransferBuffer(static_cast<std::uint8_t*>(fota_flash_dma_alloc(size)));
}
