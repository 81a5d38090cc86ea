// Small named records in shared memory, common to the chip's processors, and register mapping.
#pragma once

#include <cstdint>

// A record begins with this header; its data follows. `size` counts both.
struct DalGlbCtxtRecord {
    std::uint32_t size;
    char name[12];       // padded with NULs; 11 characters count
    std::uint32_t lock;  // of the whole area, in the first record only
    std::uint32_t rest[3];
};
static_assert(sizeof(DalGlbCtxtRecord) == 32);

// 0, or -1 when the area or its lock cannot be had. What the first call has set up stays.
int dal_context_init();
int dal_context_find(const char* name, DalGlbCtxtRecord** record);
// Finds the record or makes one of `size` bytes, header included, rounded up to 16.
int dal_context_allocate(const char* name, std::uint32_t size, DalGlbCtxtRecord** record);

// The address at which a register block is reached: its physical address, for the access functions
// of platform/hw/registers.h, never a pointer. 0, or the memory layer's error.
int DalSys_MemRegionMap(std::uint32_t physical, std::uint32_t size, bool is_static,
                        std::uint32_t ignored, std::uint32_t* address);
