// Records that a server's requests leave behind, such as observations. They come from the
// firmware's own heap: the module layer's may have little more than what the firmware needs there,
// and customer modules hold the rest.
#pragma once

#include <new>

#include "core/memory/heap.h"
#include "core/memory/reserve.h"

namespace lwm2m {

// Null, also while the heap has little left: the server is to be refused. For `heap::free`.
template <typename Record>
Record* keep_record() {
    void* block = heap::spares_reserve(sizeof(Record)) ? heap::calloc(1, sizeof(Record)) : nullptr;
    return block != nullptr ? new (block) Record{} : nullptr;
}

}  // namespace lwm2m
