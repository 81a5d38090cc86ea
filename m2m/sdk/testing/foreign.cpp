// Wants results in memory that is not its own.
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

// Gets a handle from the application manager and passes it as the destination of a clock reading,
// a backup reading and an item query. The three results go into one trace line, which shows how
// each call took it.
TRACE_SOURCE("foreign", TC_M2M_USER);

void module_main() {
    M2MB_APPMNG_HANDLE_T* foreign = m2mb_appMng_getHandle(0);
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    const int read = m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIMEVAL, foreign);
    m2mb_rtc_close(clock);
    M2MB_BACKUP_T* backup = nullptr;
    m2mb_backup_init(&backup, nullptr, nullptr);
    const int got = m2mb_backup_get(backup, reinterpret_cast<std::uint8_t*>(foreign));
    m2mb_backup_deinit(backup);
    // Here the handle is both the object asked and the place for the answer.
    const std::uint32_t named = m2mb_appMng_getItem(foreign, M2MB_APPMNG_NAME, foreign);
    TRACE(LOG, "foreign: %d, %d, %u", read, got, unsigned(named));
}
