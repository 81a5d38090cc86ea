// Sets the clock to 2030-02-28 12:00, once.
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/sdk/library/module.h"

void module_main() {
    if (m2mb_fs_open("/mod/was_set", M2MB_O_CREAT | M2MB_O_EXCL | M2MB_O_WRONLY) < 0) return;
    M2MB_RTC_TIMEVAL_T noon = {1'898'510'400, 0};
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    m2mb_rtc_ioctl(clock, M2MB_RTC_SET_TIMEVAL, &noon);
    m2mb_rtc_close(clock);
}
