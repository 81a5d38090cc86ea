// Gets events and never comes back from them. Its main task goes on.
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("deaf", TC_M2M_USER);

void module_main() {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    const auto sleep = [](M2MB_HWTMR_T*, void*) {
        TRACE(LOG, "event");
        m2mb_os_taskSuspend(m2mb_os_taskSelf());
    };
    m2mb_hwTmr_setAttrItem(&attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_PERIOD, M2MB_HWTMR_SEL_CMD_AUTO_RESTART,
                           M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr,
                           static_cast<M2MB_HWTMR_CALLBACK>(sleep), 10'000, 1, 1);
    M2MB_HWTMR_T* timer = nullptr;
    m2mb_hwTmr_init(&timer, &attr);
    M2MB_ATI_T* ati = nullptr;
    m2mb_ati_init(
        &ati, 0,
        [](M2MB_ATI_T*, std::uint32_t, std::uint16_t, void*, void*) {
            m2mb_os_taskSuspend(m2mb_os_taskSelf());
        },
        nullptr);
    // More than a module may leave open.
    for (int i = 0; i < 2; ++i) _m2mb_trace_openPort(1);
    for (int i = 0; i < 10; ++i) m2mb_fs_fopen("/left", "w");
    m2mb_fs_opendir("/");
    m2mb_fs_open("/left", M2MB_O_RDONLY);
    m2mb_os_taskSleep(5);
    // Each is an event, and in the end there is no place for another one.
    for (int i = 0; i < 10; ++i) m2mb_atp_msgout(nullptr, 0, "line");
    TRACE(LOG, "slept");
}
