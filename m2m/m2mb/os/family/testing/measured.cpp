// The module of the benchmarks: repeats a request, and counts events.
#include "m2m/m2mb/os/family/records.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/sdk/library/client.h"
#include "m2m/sdk/library/module.h"

namespace {

constexpr std::uint32_t kReport = 0x20000;

// With a record of that size.
void ask(std::uint32_t count, std::uint32_t size) {
    for (std::uint32_t i = 0; i < count; ++i) {
        module::ask(M2MB_FAMILY_OS, M2MB_OS_GET_TICK_DURATION, M2MB_REQUEST_T{}, 0,
                    static_cast<std::uint16_t>(size));
    }
}

}  // namespace

void module_main() {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    m2mb_hwTmr_setAttrItem(&attr, 3, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_PERIOD, nullptr,
                           static_cast<M2MB_HWTMR_CALLBACK>([](M2MB_HWTMR_T*, void*) {}), 1000);
    M2MB_HWTMR_T* timer = nullptr;
    m2mb_hwTmr_init(&timer, &attr);
    module::kernel_call(kReport, reinterpret_cast<std::uint32_t>(ask),
                        reinterpret_cast<std::uint32_t>(timer), 0);
}
