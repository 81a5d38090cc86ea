/*
 * Builds, fills, reads and splits chains of buffer items linked through pkt_ptr, and lends out one
 * static buffer for gathering a chain. An item's size is what it can hold, and used is what it
 * holds now. The gather buffer has one holder at a time and must be returned before it can be
 * taken again.
 */
#include <algorithm>
#include <utility>

#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"

namespace hsu {
namespace {

struct {
    alignas(32) std::uint8_t bytes[kGatherSize];
    std::uint32_t free = 1;
    std::uint32_t lowest_free = 1;
} gather;

}  // namespace

// Rounds up to whole items: 2500 bytes from a pool of 1024 take 3. Zero bytes give null, just as a
// failure does.
dsm_item_type* allocate_chain(dsm_pool_mgmt_type* pool, std::uint32_t bytes) {
    HSU_ASSERT(pool->item_size != 0);
    dsm_item_type* chain = nullptr;
    for (std::uint32_t got = 0; got < bytes; got += pool->item_size) {
        dsm_item_type* item = dsm_new_buffer(pool);
        if (item == nullptr) {
            // Gives back the items got so far, which nobody else knows of.
            dsm_free_packet(&chain);
            return nullptr;
        }
        item->pkt_ptr = std::exchange(chain, item);
    }
    return chain;
}

std::uint32_t chain_capacity(const dsm_item_type* chain) {
    std::uint32_t bytes = 0;
    for (; chain != nullptr; chain = chain->pkt_ptr) bytes += chain->size;
    return bytes;
}

dsm_item_type* peek(dsm_watermark_type* queue) {
    return static_cast<dsm_item_type*>(q_check(queue->queue));
}

bool copy_to_chain(dsm_item_type* item, std::span<const std::uint8_t> data) {
    // Checked before anything is written, so a refused chain is unchanged.
    if (chain_capacity(item) < data.size()) return false;
    for (; !data.empty(); item = item->pkt_ptr) {
        HSU_ASSERT(item->data_ptr != nullptr && item->used == 0);
        item->used = std::min<std::size_t>(item->size, data.size());
        std::copy_n(data.begin(), item->used, item->data_ptr);
        data = data.subspan(item->used);
    }
    return true;
}

std::uint32_t copy_from_chain(std::span<std::uint8_t> to, const dsm_item_type* chain) {
    HSU_ASSERT(to.size() >= dsm_length_packet(chain));
    std::uint32_t count = 0;
    for (; chain != nullptr; chain = chain->pkt_ptr) {
        std::copy_n(chain->data_ptr, chain->used, to.begin() + count);
        count += chain->used;
    }
    return count;
}

dsm_item_type* split_chain(dsm_item_type* chain, std::uint32_t bytes) {
    HSU_ASSERT(chain->used <= bytes);
    std::uint32_t kept = chain->used;
    // Items are not cut: 1024, 1024 and 500 bytes with a limit of 2048 keep the first two and
    // return the third. If everything fits, null is returned.
    while (chain->pkt_ptr != nullptr && kept + chain->pkt_ptr->used <= bytes) {
        chain = chain->pkt_ptr;
        kept += chain->used;
    }
    return std::exchange(chain->pkt_ptr, nullptr);
}

std::uint8_t* take_gather_buffer() {
    // Keeps the test and the decrement together; otherwise two callers could both get the buffer.
    const kernel::InterruptLock lock;
    if (gather.free == 0) return nullptr;
    gather.lowest_free = --gather.free;
    return gather.bytes;
}

void return_gather_buffer(const std::uint8_t* buffer) {
    HSU_ASSERT(buffer == gather.bytes);
    gather.free = 1;
}

std::uint32_t free_gather_buffers() { return gather.free; }

}  // namespace hsu
