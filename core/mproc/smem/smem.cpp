/*
 * Starts the shared memory, maps it at its own address and looks up its items with interrupts
 * masked.
 */
#include "core/mproc/smem/smem.h"

#include "core/kernel/memory/memory.h"
#include "platform/hw/pages.h"
#include "platform/kernel/kernel.h"
#include "platform/modem/smem/items.h"

int smem_init() {
    smem::start();
    // Uncached, so that the processors see each other's writes without cache upkeep.
    const auto area = reinterpret_cast<std::uintptr_t>(hw::shared_memory().data());
    return kron_mapping_create(area, area, hw::shared_memory().size(), kCacheUncached,
                               kPermitReadWrite);
}

void* smem_get_addr(std::uint32_t item, std::uint32_t size) {
    kernel::InterruptLock lock;
    return smem::item(item, size);
}
