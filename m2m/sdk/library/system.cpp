// What the OS layer asks of its surroundings: in a module, memory of its own range.
#include "m2m/m2mb/os/system.h"

#include "core/services/timer/requests/requests.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"
#include "platform/modules/services.h"

namespace os {
namespace {

std::uint32_t ask(modules::Service service, std::uint32_t p0, std::uint32_t p1 = 0) {
    return module::kernel_call(static_cast<std::uint32_t>(service), p0, p1, 0);
}

}  // namespace

void* take_region(std::uint32_t bytes) {
    return reinterpret_cast<void*>(ask(modules::Service::kMemoryTake, bytes));
}

void give_region(void* region) {
    ask(modules::Service::kMemoryGive, reinterpret_cast<std::uint32_t>(region));
}

// Two of its tasks may want it at once. One that needs more than usual has called
// `m2mb_os_memInit` before.
void want_heap() {
    const kernel::InterruptLock masked;
    m2mb_os_init();
}

void clear_block(void*) {}

std::uint64_t counter() {
    std::uint64_t ticks = 0;
    module::request(kDxiCounterRead, &ticks);
    return ticks;
}

SystemMemory system_memory() {
    SystemMemory memory{};
    ask(modules::Service::kMemoryInfo, reinterpret_cast<std::uint32_t>(&memory.total),
        reinterpret_cast<std::uint32_t>(&memory.available));
    return memory;
}

}  // namespace os
