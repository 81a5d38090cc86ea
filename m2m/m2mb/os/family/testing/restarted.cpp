// Stops and restarts a timer while an expiry of it waits behind the callback of another one.
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

namespace {

M2MB_HWTMR_T* start(M2MB_HWTMR_CALLBACK callback, std::uint32_t periodic) {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    m2mb_hwTmr_setAttrItem(&attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_PERIOD, M2MB_HWTMR_SEL_CMD_AUTO_RESTART,
                           M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr, callback, 10'000, periodic, 1);
    M2MB_HWTMR_T* timer = nullptr;
    m2mb_hwTmr_init(&timer, &attr);
    return timer;
}

std::uint32_t expiries;

// Tells the test how many came: 1 has the timer stopped, 2 started anew, 0 left alone.
void count_after(std::uint32_t step) {
    expiries = 0;
    start([](M2MB_HWTMR_T*, void*) { kernel::thread_sleep(20); }, 0);
    kernel::thread_sleep(3);
    M2MB_HWTMR_T* timer = start([](M2MB_HWTMR_T*, void*) { ++expiries; }, step != 0);
    kernel::thread_sleep(10);
    if (step != 0) m2mb_hwTmr_stop(timer);
    if (step == 2) {
        m2mb_hwTmr_setItem(timer, M2MB_HWTMR_SEL_CMD_PERIOD, 100'000'000u);
        m2mb_hwTmr_start(timer);
    }
    kernel::thread_sleep(30);
    module::kernel_call(0x10000, expiries, 0, 0);
}

}  // namespace

void module_main() {
    for (std::uint32_t step = 0; step < 3; ++step) count_after(step);
}
