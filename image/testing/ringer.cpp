// Tells the host when its timers ring: one of each kind, every 20 seconds.
#include "core/services/timer/dxi_timer.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/samples/commands.h"

namespace {

// Starts four timers of different kinds with the same period, each of which passes its own name to
// tell(). They differ in how they go on: the OS timer is started again by its callback, the
// hardware and service timers are set to repeat, and the last is a task that sleeps in a loop. If
// one cannot start, those after it are not tried and NEVER is told, though the earlier ones may
// still ring.
constexpr std::uint32_t kPeriodMs = 20'000;

void tell(const char* timer) { sample::announce(sample::Line().add("#RINGS: %s", timer)); }

bool start_os_timer() {
    M2MB_OS_TMR_T* const timer = m2mb::make_timer(
        "ringer", kPeriodMs,
        [](M2MB_OS_TMR_T* self, void*) {
            // Started again before the telling, so that the time this takes does not add to the
            // period.
            m2mb_os_tmr_start(self);
            tell("OS");
        },
        nullptr);
    return timer != nullptr && m2mb_os_tmr_start(timer) == M2MB_OS_SUCCESS;
}

bool start_hardware_timer() {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    M2MB_HWTMR_T* timer;
    const M2MB_HWTMR_CALLBACK ring = [](M2MB_HWTMR_T*, void*) { tell("HW"); };
    // The 5 counts the selectors, and the values follow in the same order. The period is in
    // microseconds here: 20,000 ms become 20,000,000.
    return m2mb_hwTmr_setAttrItem(&attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR,
                                  M2MB_HWTMR_SEL_CMD_CALLBACK, M2MB_HWTMR_SEL_CMD_PERIOD,
                                  M2MB_HWTMR_SEL_CMD_AUTO_RESTART, M2MB_HWTMR_SEL_CMD_AUTO_START,
                                  nullptr, ring, kPeriodMs * 1000, 1, 1) == M2MB_HWTMR_SUCCESS &&
           m2mb_hwTmr_init(&timer, &attr) == M2MB_HWTMR_SUCCESS;
}

bool start_service_timer() {
    constexpr std::uint32_t kMilliseconds = 2;  // the unit
    constexpr dxi_timer_times kTimes{.time = kPeriodMs, .reload = kPeriodMs, .unit = kMilliseconds};
    const timer_func1 ring = [](std::uint32_t) { tell("DXI"); };
    // The attribute holds the callback as a 32-bit number, hence the cast; a lambda without
    // captures converts to a plain function pointer.
    const dxi_timer_attr attr{0, kDxiTimerCallback, reinterpret_cast<std::uint32_t>(ring), 0};
    timer_type* timer;
    return dxi_timer_define(&timer, &attr) == 0 && dxi_timer_start(timer, &kTimes) == 0;
}

bool start_sleeper() {
    constexpr std::uint32_t kPriority = 210, kStackSize = 8192;
    const auto sleep = [](void*) {
        for (;;) {
            // The sleep begins anew after each telling, so this one's period is 20 seconds plus
            // the time the telling takes.
            m2mb_os_taskSleep(m2mb_os_ms2ticks(kPeriodMs));
            tell("SLEEP");
        }
    };
    return m2mb::make_task("ringer", kPriority, kStackSize, sleep, nullptr) != nullptr;
}

}  // namespace

void module_main() {
    const bool rings = sample::offer({}) && start_os_timer() && start_hardware_timer() &&
                       start_service_timer() && start_sleeper();
    if (!rings) tell("NEVER");
}
