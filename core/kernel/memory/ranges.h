// Which address ranges the kernel maps, and how.
#pragma once

#include <cstdint>

struct MappedRange {
    std::uint32_t start;  // both in whole pages
    std::uint32_t size;
    std::uint32_t cache;
    std::uint32_t permissions;
    std::uint32_t users;  // who mapped it besides its region
    MappedRange* next;
};

// The smallest run of pages around the bytes.
MappedRange pages_around(std::uint32_t address, std::uint32_t size, std::uint32_t cache,
                         std::uint32_t permissions);

void range_add(MappedRange& range);
void range_remove(MappedRange& range);

enum class RangeMatch { kNone, kOther, kFits };
// `found` gets the range that fits, or one that holds the first byte.
RangeMatch range_find(const MappedRange& wanted, MappedRange** found);
