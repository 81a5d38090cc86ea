#include "m2m/m2mb/os/system.h"

#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

namespace os {

void* take_region(std::uint32_t bytes) { return heap::calloc(1, bytes); }

void give_region(void* region) { heap::free(region); }

SystemMemory system_memory() {
    const memheap_type& heap = heap::record();
    const kernel::InterruptLock masked;
    return {heap.usable, heap.usable - heap.used_with_overhead};
}

}  // namespace os
