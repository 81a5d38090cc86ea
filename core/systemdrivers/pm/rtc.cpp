#include "core/systemdrivers/pm/rtc.h"

#include <optional>

#include "core/systemdrivers/pm/log.h"
#include "core/systemdrivers/pm/rtc_hal.h"

namespace {

constexpr std::uint32_t kPmic = 0;

struct Context {
    bool initialised = false;
    std::uint8_t mode = kRtcNoMode;
    bool not_running = false;
    std::optional<std::uint32_t> own_alarm;
};
Context context;

pm_err_flag checked(const char* function, pm_err_flag error) {
    if (error != kPmOk) PM_LOG("ERROR: %s: error=%d", function, error);
    return error;
}

// Hours as people with two half days write them: 12, 1 to 11, then 32, 21 to 31.
constexpr std::uint16_t kNoon = 32;
constexpr std::uint16_t kAfternoon = 20;

std::uint16_t to_half_days(std::uint16_t hour) {
    if (hour == 0) return 12;
    if (hour == 12) return kNoon;
    return hour < 12 ? hour : hour + 8;
}

std::uint16_t from_half_days(std::uint16_t hour) {
    if (hour == 12) return 0;
    if (hour == kNoon) return 12;
    return hour < 12 ? hour : hour - 8;
}

bool hour_exists(std::uint32_t mode, std::uint16_t hour) {
    if (mode == kRtc24Hours) return hour <= 23;
    return (hour >= 1 && hour <= 12) || (hour > kAfternoon && hour <= kNoon);
}

bool valid(std::uint32_t mode, const pm_rtc_julian& record) {
    return record.year >= 1980 && record.year <= 2100 && record.month >= 1 && record.month <= 12 &&
           record.day_of_week <= 6 && record.day >= 1 && record.day <= 31 &&
           hour_exists(mode, record.hour) && record.minute <= 59 && record.second <= 59;
}

void to_record(std::uint32_t secs, pm_rtc_julian* record) {
    time_jul_from_secs(secs, record);
    record->day_of_week = 0;
}

pm_err_flag from_shown(std::uint8_t mode, const pm_rtc_julian& shown, std::uint32_t* secs) {
    if (!valid(mode, shown)) return kPmBadRecord;
    pm_rtc_julian record = shown;
    if (mode == kRtcAmPm) record.hour = from_half_days(record.hour);
    if (!time_jul_has_secs(&record)) return kPmBadRecord;  // the first days of 1980
    *secs = time_jul_to_secs(&record);
    return kPmOk;
}

void to_shown(std::uint8_t mode, std::uint32_t secs, pm_rtc_julian* shown) {
    to_record(secs, shown);
    if (mode == kRtcAmPm) shown->hour = to_half_days(shown->hour);
}

// A time in the chip that is read or written as a record.
struct Clock {
    pm_err_flag (*read)(std::uint32_t* secs);
    pm_err_flag (*write)(std::uint32_t secs);
};
constexpr Clock kTime = {
    [](std::uint32_t* secs) { return pm_dev_hal_rtc_get_time(kPmic, secs); },
    [](std::uint32_t secs) { return pm_rtc_start(kPmic, secs); },
};
constexpr Clock kAlarm = {
    [](std::uint32_t* secs) { return pm_rtc_alarm_read(kPmic, 0, secs); },
    [](std::uint32_t secs) {
        const pm_err_flag error = pm_rtc_alarm_write(kPmic, 0, secs);
        if (error == kPmOk) context.own_alarm = secs;
        return error;
    },
};

pm_err_flag read_or_write(const Clock& clock, std::uint8_t mode, std::uint32_t op,
                          pm_rtc_julian* record) {
    if (!context.initialised) return kPmNoDevice;
    if (op > kRtcRead) return kPmOutOfRange;
    if (record == nullptr) return kPmNullPointer;
    if (mode == kRtcNoMode) return kPmNoDisplayMode;

    std::uint32_t secs;
    if (op == kRtcWrite) {
        const pm_err_flag error = from_shown(mode, *record, &secs);
        return error != kPmOk ? error : clock.write(secs);
    }
    const pm_err_flag error = clock.read(&secs);
    if (error == kPmOk) to_shown(mode, secs, record);
    return error;
}

pm_err_flag missing(const void* pointer) {
    if (!context.initialised) return kPmNoDevice;
    return pointer == nullptr ? kPmNullPointer : kPmOk;
}

}  // namespace

void pm_init() { pm_rtc_app_init(); }

pm_err_flag pm_rtc_app_init() {
    context = {};
    std::uint32_t secs;
    context.not_running = pm_dev_hal_rtc_get_time(kPmic, &secs) == kPmNotRunning;
    context.initialised = true;
    return kPmOk;
}

pm_err_flag pm_set_rtc_display_mode(std::uint32_t mode) {
    if (!context.initialised) return checked(__func__, kPmNoDevice);
    if (mode > kRtc24Hours) return checked(__func__, kPmOutOfRange);
    context.mode = mode;
    return kPmOk;
}

pm_err_flag pm_get_rtc_display_mode(std::uint8_t* mode) {
    if (const auto error = missing(mode)) return checked(__func__, error);
    *mode = context.mode;
    return kPmOk;
}

pm_err_flag pm_rtc_rw_cmd(std::uint32_t op, pm_rtc_julian* record) {
    return pm_rtc_rw_in_mode(context.mode, op, record);
}

pm_err_flag pm_rtc_alarm_rw_cmd(std::uint32_t op, std::uint32_t alarm, pm_rtc_julian* record) {
    return pm_rtc_alarm_rw_in_mode(context.mode, op, alarm, record);
}

pm_err_flag pm_rtc_rw_in_mode(std::uint8_t mode, std::uint32_t op, pm_rtc_julian* record) {
    return checked("pm_rtc_rw_cmd", read_or_write(kTime, mode, op, record));
}

pm_err_flag pm_rtc_alarm_rw_in_mode(std::uint8_t mode, std::uint32_t op, std::uint32_t alarm,
                                    pm_rtc_julian* record) {
    const bool exists = alarm == 1 || !context.initialised;
    return checked("pm_rtc_alarm_rw_cmd",
                   exists ? read_or_write(kAlarm, mode, op, record) : kPmOutOfRange);
}

pm_err_flag pm_rtc_disable_alarm(std::uint32_t mask) {
    if (!context.initialised) return checked(__func__, kPmNoDevice);
    if (mask > 1) return checked(__func__, kPmOutOfRange);
    if (mask == 0) return kPmOk;
    const pm_err_flag error = pm_rtc_alarm_disable(kPmic, 0);
    if (error == kPmOk) context.own_alarm = 0;
    return checked(__func__, error);
}

pm_err_flag pm_rtc_disable_alarm1() { return pm_rtc_disable_alarm(1); }

pm_err_flag pm_rtc_get_alarm_status(std::uint8_t* expired) {
    if (!context.initialised) return checked(__func__, kPmNoDevice);
    if (expired == nullptr) return checked(__func__, kPmNullStatus);
    return checked(__func__, pm_rtc_alarm_status(kPmic, expired));
}

pm_err_flag pm_rtc_get_armed_alarm(std::uint32_t* secs) {
    if (const auto error = missing(secs)) return checked(__func__, error);
    return checked(__func__, pm_rtc_alarm_armed(kPmic, secs));
}

bool pm_rtc_get_own_alarm(std::uint32_t* secs) {
    if (!context.own_alarm) return false;
    *secs = *context.own_alarm;
    return true;
}

// The register counts from 64 on for 0 to 63, and down from 64 for the rest.
pm_err_flag pmapp_rtc_set_time_adjust(std::uint32_t value) {
    if (!context.initialised) return checked(__func__, kPmNoDevice);
    if (value > 127) return checked(__func__, kPmOutOfRange);
    return checked(__func__, pm_rtc_set_time_adjust(kPmic, value > 63 ? 128 - value : value + 64));
}

pm_err_flag pmapp_rtc_get_time_adjust(std::uint8_t* value) {
    if (const auto error = missing(value)) return checked(__func__, error);
    std::uint8_t adjust;
    if (const auto error = pm_rtc_get_time_adjust(kPmic, &adjust)) return checked(__func__, error);
    if (adjust == 0) adjust = 1;
    if (adjust > 127) adjust = 127;
    *value = adjust > 63 ? adjust - 64 : 128 - adjust;
    return kPmOk;
}

pm_err_flag pm_rtc_get_status_field(std::uint8_t* not_running) {
    if (const auto error = missing(not_running)) return checked(__func__, error);
    *not_running = context.not_running;
    return kPmOk;
}

pm_err_flag pm_rtc_app_rtc_secs_to_julian(std::uint32_t secs, pm_rtc_julian* record) {
    if (const auto error = missing(record)) return checked(__func__, error);
    to_record(secs, record);
    return kPmOk;
}

std::uint32_t pm_rtc_app_rtc_julian_to_secs(const pm_rtc_julian* record) {
    if (const auto error = missing(record)) {
        checked(__func__, error);
        return 0;
    }
    return time_jul_to_secs(record);
}

pm_err_flag pm_rtc_julian_is_valid(std::uint32_t mode, const pm_rtc_julian* record) {
    if (const auto error = missing(record)) return checked(__func__, error);
    if (mode > kRtc24Hours) return checked(__func__, kPmOutOfRange);
    return checked(__func__, valid(mode, *record) ? kPmOk : kPmBadRecord);
}

const pm_rtc_operations pm_rtc_ops = {
    pm_set_rtc_display_mode, pm_get_rtc_display_mode, pm_rtc_rw_cmd,
    pm_rtc_julian_is_valid,  time_jul_to_secs,        time_jul_from_secs,
};
