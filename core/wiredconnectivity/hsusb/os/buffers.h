// Pools for what is sent and received, and work on chains of their items.
#pragma once

#include <cstdint>
#include <span>

#include "core/memory/dsm/watermark.h"

namespace hsu {

// ---- Pools

inline constexpr std::uint32_t kSerialItemSize = 1024;

extern dsm_pool_mgmt_type serial_pool;         // 60 items, for sending
extern dsm_pool_mgmt_type second_serial_pool;  // 8
extern dsm_pool_mgmt_type network_pool;        // as the settings say

void init_pools();

// ---- Chains

dsm_item_type* allocate_chain(dsm_pool_mgmt_type* pool, std::uint32_t bytes);  // whole, or null
std::uint32_t chain_capacity(const dsm_item_type* chain);
dsm_item_type* peek(dsm_watermark_type* queue);

[[nodiscard]] bool copy_to_chain(dsm_item_type* unused_chain, std::span<const std::uint8_t> data);
std::uint32_t copy_from_chain(std::span<std::uint8_t> to, const dsm_item_type* chain);  // all of it

// Leaves the whole items that fit into `bytes`, which the first one must. Returns the rest.
[[nodiscard]] dsm_item_type* split_chain(dsm_item_type* chain, std::uint32_t bytes);

// ---- The one buffer in which a chain is gathered for a single transfer

inline constexpr std::uint32_t kGatherSize = 2048;

std::uint8_t* take_gather_buffer();  // null: it is in use
void return_gather_buffer(const std::uint8_t* buffer);
std::uint32_t free_gather_buffers();

}  // namespace hsu
