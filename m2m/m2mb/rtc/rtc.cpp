#include "m2m/m2mb/rtc/rtc.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iterator>
#include <string_view>

#include "core/services/time/time.h"
#include "core/systemdrivers/pm/rtc.h"
#include "m2m/m2mb/list/handles.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/rtc/items.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("m2mb_rtc", TC_LWM2M);  // tools look for its line in this class

namespace {

using rtc::Items;

constexpr std::uint32_t kAlarmSize = 45;  // of its item
constexpr std::uint32_t kAlarm1 = 1;
constexpr std::uint8_t kNotGiven = 255;

struct Clock {  // an open handle
    Items items;
    std::uint32_t users = 1;  // operations under way, and the list while it is open
};

m2mb::HandleList<Clock> g_clocks;

struct {
    m2mb::StaticMutex mutex;         // never held during a wait
    std::uint32_t armed = 0;         // the alarm of this service, in the chip's time; 0: none
    std::int64_t unfollowed_ms = 0;  // of corrections, less than the second that it can follow

    m2mb::StaticMutex alarm;  // of whoever changes it, also while the modem is asked
} g;

bool is_leap(std::uint32_t year) { return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0; }

bool is_valid(const M2MB_RTC_TIME_T& time) {
    constexpr std::uint8_t kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    constexpr int kMostQuarters = 96;
    if (time.month < 1 || time.month > std::size(kDays)) return false;
    const int days = kDays[time.month - 1] + (time.month == 2 && is_leap(time.year) ? 1 : 0);
    return time.day >= 1 && time.day <= days && time.hour <= 23 && time.minute <= 59 &&
           time.second <= 59 && time.time_zone >= -kMostQuarters &&
           time.time_zone <= kMostQuarters &&
           (time.daylight_saving < 3 || time.daylight_saving == kNotGiven);
}

time_julian_type to_julian(const M2MB_RTC_TIME_T& time) {
    return {time.year, time.month, time.day, time.hour, time.minute, time.second, 0};
}

bool get_time(Items& items, M2MB_RTC_TIME_T& out) {
    std::uint8_t zone[2], daylight_saving[1];
    if (!items.read(M2MB_NV_TIME_ZONE, zone) ||
        !items.read(M2MB_NV_DAYLIGHT_SAVING, daylight_saving)) {
        return false;
    }
    time_julian_type now;  // after the modem's answers, which may take seconds
    time_get_julian(&now);
    out = {static_cast<std::uint8_t>(now.second),
           static_cast<std::uint8_t>(now.minute),
           static_cast<std::uint8_t>(now.hour),
           static_cast<std::uint8_t>(now.day),
           static_cast<std::uint8_t>(now.month),
           0,
           now.year,
           static_cast<std::int16_t>(ByteReader(zone).le16()),
           daylight_saving[0]};
    return true;
}

// Who only changes the zone gives the present second back, whose beginning is behind by now.
bool set_clock(const time_julian_type& wanted) {
    time_julian_type now;
    time_get_julian(&now);
    return pm_rtc_app_rtc_julian_to_secs(&wanted) == pm_rtc_app_rtc_julian_to_secs(&now) ||
           time_set_julian(&wanted);
}

bool set_time(Items& items, const M2MB_RTC_TIME_T& time) {
    if (!is_valid(time) || !set_clock(to_julian(time))) return false;
    std::uint8_t zone[2];
    ByteWriter(zone).le16(static_cast<std::uint16_t>(time.time_zone));
    if (!items.write(M2MB_NV_TIME_ZONE, zone)) return false;
    return time.daylight_saving == kNotGiven ||
           items.write(M2MB_NV_DAYLIGHT_SAVING, {&time.daylight_saving, 1});
}

bool disarm() {
    const ::Lock lock(g.mutex);
    g.armed = 0;
    return pm_rtc_disable_alarm(kAlarm1) == kPmOk;
}

bool clear_alarm(Items& items) {
    constexpr std::uint8_t kNone[kAlarmSize] = {};
    return items.write(M2MB_NV_ALARM, kNone) && disarm();
}

bool store_alarm(Items& items, std::uint32_t time, std::uint32_t seconds_left) {
    std::uint8_t alarm[kAlarmSize];
    ByteWriter out(alarm);
    out.le32(time);
    out.le32(seconds_left);
    out.le32(0xFFFFFFFF);
    out.fill(1, 3);
    out.fill(0, kAlarmSize - out.size());
    return items.write(M2MB_NV_ALARM, alarm);
}

std::uint32_t seconds_until(std::uint32_t due) {
    const std::uint32_t now = time_get_secs();
    return due > now ? due - now : 0;
}

// 0: the chip does not tell.
std::uint32_t chip_time() {
    pm_rtc_julian time;
    return pm_rtc_rw_in_mode(kRtc24Hours, kRtcRead, &time) == kPmOk
               ? pm_rtc_app_rtc_julian_to_secs(&time)
               : 0;
}

bool arm_at(std::uint32_t chip_time) {
    pm_rtc_julian time;
    const bool is_armed = pm_rtc_app_rtc_secs_to_julian(chip_time, &time) == kPmOk &&
                          pm_rtc_alarm_rw_in_mode(kRtc24Hours, kRtcWrite, kAlarm1, &time) == kPmOk;
    g.armed = is_armed ? chip_time : 0;
    return is_armed;
}

// The chip's clock need not show the time of day.
bool arm(std::uint32_t due) {
    const ::Lock lock(g.mutex);
    const std::uint32_t now = chip_time(), left = seconds_until(due);
    return now != 0 && left != 0 && arm_at(now + left);
}

// The alarm is for a time of day, which a correction brings nearer or moves away. It stays as it is
// where it would ring at once, perhaps before the device is off and can be woken, and where the
// clock was not just corrected but set. Others may have set the chip's only alarm since.
void time_of_day_changed(std::uint32_t, std::int64_t delta_ms) {
    const ::Lock lock(g.mutex);
    if (g.armed == 0) return;
    const std::uint32_t now = chip_time();
    pm_rtc_julian time;
    if (g.armed <= now || pm_rtc_alarm_rw_in_mode(kRtc24Hours, kRtcRead, kAlarm1, &time) != kPmOk ||
        pm_rtc_app_rtc_julian_to_secs(&time) != g.armed) {
        return;
    }
    constexpr std::int64_t kDay = 24 * 60 * 60;
    const std::int64_t moved_ms = g.unfollowed_ms + delta_ms;
    g.unfollowed_ms = moved_ms % 1000;
    const std::int64_t delta = moved_ms / 1000, due = g.armed - delta;
    if (due > now && std::abs(delta) < kDay) arm_at(static_cast<std::uint32_t>(due));
}

bool set_alarm(Items& items, const M2MB_RTC_TIME_T& time) {
    if (!is_valid(time)) return false;
    const time_julian_type wanted = to_julian(time);
    const std::uint32_t due = pm_rtc_app_rtc_julian_to_secs(&wanted);
    if (seconds_until(due) == 0 || !clear_alarm(items) || !arm(due)) return false;
    if (store_alarm(items, due, seconds_until(due))) return true;
    disarm();
    return false;
}

void get_timeval(M2MB_RTC_TIMEVAL_T& out) {
    std::uint64_t ms;
    time_get_ms(&ms);
    out = {static_cast<std::uint32_t>(ms / 1000) + kTimeEpochFrom1970,
           static_cast<std::uint32_t>(ms % 1000)};
}

bool set_timeval(const M2MB_RTC_TIMEVAL_T& time) {
    TRACE(DEBUG, "Timeval: %d %d", int(time.seconds), int(time.milliseconds));
    if (time.seconds < kTimeEpochFrom1970) return false;
    // Who only means the second may leave anything in the other field.
    const std::uint32_t ms = time.milliseconds < 1000 ? time.milliseconds : 0;
    return time_set_ms(std::uint64_t{time.seconds - kTimeEpochFrom1970} * 1000 + ms);
}

bool run(Items& items, std::uint32_t request, void* record, std::uint32_t flag) {
    if (request == M2MB_RTC_CLEAR_ALARM) {
        const ::Lock lock(g.alarm);
        return flag == 1 && clear_alarm(items);
    }
    if (record == nullptr) return false;
    auto& time = *static_cast<M2MB_RTC_TIME_T*>(record);
    auto& value = *static_cast<M2MB_RTC_TIMEVAL_T*>(record);
    switch (request) {
        case M2MB_RTC_GET_TIME:
            return get_time(items, time);
        case M2MB_RTC_SET_TIME:
            return set_time(items, time);
        case M2MB_RTC_SET_ALARM: {
            const ::Lock lock(g.alarm);
            return flag == 1 && set_alarm(items, time);
        }
        case M2MB_RTC_GET_TIMEVAL:
            get_timeval(value);
            return true;
        case M2MB_RTC_SET_TIMEVAL:
            return set_timeval(value);
        default:
            return false;
    }
}

bool is_clock(std::string_view path) {
    constexpr std::string_view kPrefix = "/dev/rtc";
    return path.starts_with(kPrefix) &&
           path.find_first_not_of('0', kPrefix.size()) == std::string_view::npos;
}

void release(Clock* clock) {
    {
        const ::Lock lock(g_clocks.mutex);
        if (--clock->users != 0) return;
    }
    clock->items.close();
    m2mb_os_free(clock);
}

Clock* use(int handle) {
    auto* clock = reinterpret_cast<Clock*>(handle);
    const ::Lock lock(g_clocks.mutex);
    if (!g_clocks.has(clock)) return nullptr;
    ++clock->users;
    return clock;
}

}  // namespace

void m2mb_rtc_init() {
    time_genoff_add_update_cb(time_genoff_get_base(kTimeBaseTod), time_of_day_changed, 0);
}

int m2mb_rtc_open(const char* path, std::uint32_t) {
    if (path == nullptr || !is_clock(path)) return m2mb::kDeviceError;
    auto clock = m2mb::make<Clock>();
    if (clock == nullptr || !clock->items.open()) return m2mb::kDeviceError;
    {
        const ::Lock lock(g_clocks.mutex);
        if (g_clocks.add(clock.get())) return reinterpret_cast<int>(clock.release());
    }
    release(clock.release());
    return m2mb::kDeviceError;
}

// An operation that is under way ends first, but nobody waits for it.
int m2mb_rtc_close(int handle) {
    auto* clock = reinterpret_cast<Clock*>(handle);
    {
        const ::Lock lock(g_clocks.mutex);
        if (!g_clocks.remove(clock)) return m2mb::kDeviceError;
    }
    release(clock);
    return m2mb::kDeviceOk;
}

int m2mb_rtc_ioctl(int handle, std::uint32_t request, void* record, std::uint32_t flag) {
    Clock* clock = use(handle);
    if (clock == nullptr) return m2mb::kDeviceError;
    const bool is_done = run(clock->items, request, record, flag);
    release(clock);
    return is_done ? m2mb::kDeviceOk : m2mb::kDeviceError;
}
