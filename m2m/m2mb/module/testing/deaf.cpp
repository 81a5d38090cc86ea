// Gets events and never comes back from them.
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/module/library/module.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/trace/trace.h"

void module_main() {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    const auto sleep = [](M2MB_HWTMR_T*, void*) {
        m2mb_trace_printf("deaf", __LINE__, TC_M2M_USER, M2MB_TRACE_LOG, "event");
        m2mb_os_taskSuspend(m2mb_os_taskSelf());
    };
    m2mb_hwTmr_setAttrItem(&attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_PERIOD, M2MB_HWTMR_SEL_CMD_AUTO_RESTART,
                           M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr,
                           static_cast<M2MB_HWTMR_CALLBACK>(sleep), 10'000, 1, 1);
    M2MB_HWTMR_T* timer = nullptr;
    m2mb_hwTmr_init(&timer, &attr);
    // More than a module may leave open.
    for (int i = 0; i < 10; ++i) m2mb_fs_fopen("/left", "w");
    m2mb_fs_opendir("/");
    m2mb_fs_open("/left", M2MB_O_RDONLY);
}
