// The clock, the safety copies, other applications and the power: one function for each, which
// prints what the calls have answered.
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("system", TC_M2M_USER);

namespace {

void use_clock() {
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    M2MB_RTC_TIME_T time{.second = 5,
                         .minute = 30,
                         .hour = 12,
                         .day = 1,
                         .month = 6,
                         .unused = 0,
                         .year = 2030,
                         .time_zone = -8,
                         .daylight_saving = 1};
    const int set = m2mb_rtc_ioctl(clock, M2MB_RTC_SET_TIME, &time);
    time = {};
    const int got = m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIME, &time);
    TRACE(LOG, "clock: set %d, got %d, %u-%u-%u %u:%u, zone %d", set, got, time.year, time.month,
          time.day, time.hour, time.minute, time.time_zone);
    M2MB_RTC_TIMEVAL_T value{};
    const int read = m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIMEVAL, &value);
    time.hour += 1;
    const int alarm = m2mb_rtc_ioctl(clock, M2MB_RTC_SET_ALARM, &time, 1);
    const int closed = m2mb_rtc_close(clock);
    TRACE(LOG, "clock: read %d, %u, alarm %d, closed %d", read, unsigned(value.seconds / 10), alarm,
          closed);
}

void use_backup() {
    M2MB_BACKUP_T* backup = nullptr;
    std::uint8_t is_on = 9;
    const int made = m2mb_backup_init(&backup, nullptr, nullptr);
    const int set = m2mb_backup_set(backup, 1);
    const int got = m2mb_backup_get(backup, &is_on);
    const int deleted = m2mb_backup_deinit(backup);
    TRACE(LOG, "backup: %d, set %d, got %d, %d, deleted %d", made, set, got, is_on, deleted);
}

std::uint32_t state_of(M2MB_APPMNG_HANDLE_T* application) {
    std::uint32_t state = 9;
    m2mb_appMng_getItem(application, M2MB_APPMNG_STATE, &state);
    return state;
}

void use_applications() {
    M2MB_APPMNG_HANDLE_T* other = m2mb_appMng_getHandleByName("other.bin");
    char name[20] = "";
    m2mb_appMng_getItem(m2mb_appMng_getHandle(0), M2MB_APPMNG_NAME, name);
    TRACE(LOG, "applications: %u, %s, none %d", m2mb_appMng_getCount(), name,
          m2mb_appMng_getHandle(2) == nullptr);
    const std::uint32_t started = m2mb_appMng_start(other);
    m2mb_os_taskSleep(m2mb_os_ms2ticks(100));
    const std::uint32_t running = state_of(other);
    const std::uint32_t stopped = m2mb_appMng_stop(other);
    m2mb_os_taskSleep(m2mb_os_ms2ticks(100));
    TRACE(LOG, "other: %u, %u, %u, %u", unsigned(started), unsigned(running), unsigned(stopped),
          unsigned(state_of(other)));
    const auto argument = reinterpret_cast<std::uint32_t>("hello");
    const std::uint32_t set = m2mb_appMng_setItem(other, M2MB_APPMNG_ARGUMENT, argument, 1);
    const std::uint32_t got = m2mb_appMng_getItem(other, M2MB_APPMNG_ARGUMENT, name, 1);
    TRACE(LOG, "argument: %u, %u, %s", unsigned(set), unsigned(got), name);
}

void use_power() {
    M2MB_POWER_T* power = nullptr;
    const int made = m2mb_power_init(&power, nullptr, nullptr);
    const int off = m2mb_power_turn_off(power, M2MB_POWER_SHUTDOWN);
    const int again = m2mb_power_turn_off(power, M2MB_POWER_REBOOT);
    TRACE(LOG, "power: %d, off %d, again %d", made, off, again);
}

}  // namespace

void module_main() {
    use_clock();
    use_backup();
    use_applications();
    use_power();
}
