// The multiplexer's own items: a frame takes three, more than the system's pools could give.
#pragma once

#include <cstdint>

#include "core/memory/dsm/dsm.h"

namespace ds_mux {

void pools_init();

// For the frames that a DLCI sends. Each has its own, so one that is stopped starves no other.
inline constexpr std::uint16_t kItemsOfFrame = 3;  // header, a share of the data, trailer
dsm_pool_mgmt_type* frame_pool(std::uint8_t dlci);

dsm_pool_mgmt_type* split_pool();     // shares of what was received
dsm_pool_mgmt_type* assembly_pool();  // holds a frame that comes in many pieces
dsm_pool_mgmt_type* waiting_pool();   // holds received data that cannot go on yet

// Copies what of the packet does not lie in that pool yet. False, and nothing has changed, when
// there is no room.
bool move_into(dsm_pool_mgmt_type* pool, dsm_item_type** packet);

}  // namespace ds_mux
