#include "dataservices/tethering/cmux/pools.h"

#include <utility>

#include "dataservices/tethering/cmux/frames.h"

namespace ds_mux {
namespace {

constexpr std::uint32_t kPoolId = 0x4D5558;

template <std::uint32_t Items, std::uint32_t Size>
struct Pool {
    void init() { dsm_init_pool(&pool, area, sizeof area, Size, 0, kPoolId); }

    dsm_pool_mgmt_type pool;
    alignas(64) std::uint8_t area[Items * (Size + 68) + 12];
};

// Some 200 frames a DLCI. That is fewer than can share one item, and with 8 KB of data for each of
// the three they still fit into the queue to the host.
Pool<576, 32> frames[kDlcis];
Pool<1200, 0> splits;     // 8 KB of the shortest frames
Pool<288, 128> assembly;  // the longest frame
Pool<1024, 64> waiting;

}  // namespace

void pools_init() {
    for (auto& each : frames) each.init();
    splits.init();
    assembly.init();
    waiting.init();
}

dsm_pool_mgmt_type* frame_pool(std::uint8_t dlci) { return &frames[dlci].pool; }
dsm_pool_mgmt_type* split_pool() { return &splits.pool; }
dsm_pool_mgmt_type* assembly_pool() { return &assembly.pool; }
dsm_pool_mgmt_type* waiting_pool() { return &waiting.pool; }

bool move_into(dsm_pool_mgmt_type* pool, dsm_item_type** packet) {
    dsm_item_type** rest = packet;
    while (*rest != nullptr && (*rest)->pool == pool) rest = &(*rest)->pkt_ptr;
    if (dsm_length_packet(*rest) > std::uint32_t{pool->free_count} * pool->item_size) return false;
    dsm_item_type* item = std::exchange(*rest, nullptr);
    for (; item != nullptr; item = dsm_free_buffer(item)) {
        dsm_pushdown_tail(packet, item->data_ptr, item->used, pool);
    }
    return true;
}

}  // namespace ds_mux
