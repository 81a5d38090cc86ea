// Memory pools, and the one that is the heap.
#pragma once

#include "m2m/m2mb/os/handles.h"

struct M2MB_OS_MEMPOOL_ATTR_T : os::Attributes {
    static constexpr os::AttributeKind kKind = {
        os::tag("TA_P"),
        {os::Width::kWord, os::Width::kWord, os::Width::kTwoBits, os::Width::kWord,
         os::Width::kWord, os::Width::kWord}};
};

namespace os {

// Without touching the heap when the attributes bring an area.
M2MB_OS_RESULT_E create_pool(M2MB_OS_MEMPOOL_T** out, const M2MB_OS_MEMPOOL_ATTR_T& attr);

extern M2MB_OS_MEMPOOL_T* heap;  // null before `m2mb_os_memInit`

}  // namespace os
