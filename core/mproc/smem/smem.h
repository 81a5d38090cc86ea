// Memory that the chip's processors share, in numbered items.
#pragma once

#include <cstdint>

int smem_init();  // start-up row

// The item's address, 8-byte aligned; made and zeroed with that size when it does not exist yet.
// Null when there is no room, no such number, or the item is smaller.
void* smem_get_addr(std::uint32_t item, std::uint32_t size);
