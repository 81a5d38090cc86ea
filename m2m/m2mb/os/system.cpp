#include "m2m/m2mb/os/system.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/module/module.h"
#include "core/kernel/module/serving.h"
#include "core/kernel/threads.h"
#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

namespace os {

// Texts in it are handed out to customer modules and come back as arguments.
void* take_region(std::uint32_t bytes) {
    serves_module = [] { return kron_served_module() != 0; };
    void* region = heap::calloc(1, bytes);
    kron_module_share(region, region != nullptr ? bytes : 0);
    return region;
}

void give_region(void* region) {
    kron_module_share(nullptr, 0);
    heap::free(region);
}

void want_heap() {}

void clear_block(void* block) { std::memset(block, 0, kernel::byte_block_size(block)); }

std::uint64_t counter() { return kron_sysclock_get_ticks(); }

SystemMemory system_memory() {
    const memheap_type& heap = heap::record();
    const kernel::InterruptLock masked;
    // Headers count as used, but the first one not as usable.
    return {heap.usable, heap.usable - std::min(heap.usable, heap.used_with_overhead)};
}

}  // namespace os
