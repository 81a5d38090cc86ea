// The table by which a tool finds its way in a crash dump. It lies at the begin of the trace's
// region of kept RAM: "TRACEMAP", the number of rows, then for each its id, its offset from the
// table and its size, all of 32 bits.
#pragma once

#include <cstdint>
#include <span>

void product_dump_init();  // start-up row `product_buffer_init`; only the first call does anything
std::span<std::uint8_t> product_dump_get_info();  // the region
// False when it lies outside the region or the table is full.
bool product_dump_add_region(std::uint32_t id, std::uint32_t offset, std::uint32_t size);
