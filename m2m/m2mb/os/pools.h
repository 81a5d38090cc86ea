// Memory pools, and the one that is the heap.
#pragma once

#include "m2m/m2mb/os/handles.h"

struct M2MB_OS_MEMPOOL_ATTR_T : os::Attributes {
    static constexpr os::AttributeKind kKind = {
        os::tag("TA_P"),
        {os::Width::kWord, os::Width::kWord, os::Width::kTwoBits, os::Width::kWord,
         os::Width::kWord, os::Width::kWord}};
};

struct M2MB_OS_MEMPOOL_T {
    static constexpr std::uint32_t kTag = os::tag("LOOP");

    std::uint32_t tag;
    union {
        kernel::BytePool bytes;
        kernel::BlockPool blocks;
    };
    const char* name;
    const char* user_data;
    void* region;
    std::uint32_t region_size;
    std::uint32_t block_size;  // 0: blocks of any size
    M2MB_OS_RESULT_E last_error;
    bool owns_region;  // it and this record came from the heap

    bool is_byte_pool() const { return block_size == 0; }
    // What the kernel keeps of the region for itself, at each end.
    std::uint32_t margin() const { return is_byte_pool() ? 8 : 4; }
    std::uint32_t usable() const { return region_size - 2 * margin(); }
};
static_assert(M2MB_OS_MEMPOOL_T::kTag == 0x504F4F4C);

namespace os {

// Without touching the heap when the attributes bring an area.
M2MB_OS_RESULT_E create_pool(M2MB_OS_MEMPOOL_T** out, const M2MB_OS_MEMPOOL_ATTR_T& attr);

extern M2MB_OS_MEMPOOL_T* heap;  // null before `m2mb_os_memInit`

}  // namespace os
