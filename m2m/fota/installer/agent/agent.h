// The delta installer on this module: its flash, its RAM window and the package that it reads.
//
// A payload is three words (the RAM for the run, the partition's block size, the number of backup
// blocks) and then the delta.
#pragma once

#include <cstdint>

#include "core/kernel/memory/memory.h"
#include "m2m/fota/package/package.h"

// After a power cut it is simply called again. 0, or: -1 the three words cannot be read, -2 more
// than ten backup blocks, -3 no place for them, -4 another block size, -5 no RAM, -6 the installer.
int fota_agent_start_rb(const upd_pkg_image_header* image);

// From now on the package check rehearses each delta, without writing its partition.
void fota_agent_rb_register();

// 0, or: -1 no size, -2 no place for the answer, -3 no pool, -4 no region, -5 no address.
int fota_pool_create(kron_mem_region_t* region, std::uint32_t size, std::uint8_t** address);
int fota_pool_delete(kron_mem_region_t region);
