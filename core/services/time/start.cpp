/*
 * Brings the time services up in two steps and saves their state at the end. `time_init` reads the
 * configuration and fixes the start of the uptime; `time_init_conf` then sets up the 13 bases, all
 * but base 0 with a file name and a link to base 0, and announces them. After that a timer logs
 * statistics each second, and an exit callback writes the offsets.
 */
#include <cstdio>

#include "core/debugtools/err.h"
#include "core/debugtools/ulog/ulog.h"
#include "core/kernel/rcinit/rcecb.h"
#include "core/services/time/ages.h"
#include "core/services/time/bases.h"
#include "core/services/time/config.h"
#include "core/services/time/items.h"
#include "core/services/time/uptime.h"
#include "core/services/timer/timer.h"
#include "core/systemdrivers/pm/rtc.h"
#include "platform/log/log.h"

namespace {

constexpr std::int64_t kPersistThresholdMs = 10;
constexpr std::uint32_t kFirstSynced = 7;  // this and all later bases set the time of day too
constexpr std::uint32_t kStatisticsBytes = 1024;

timer_type statistics_timer;
ULogHandle statistics;

struct ItemName {
    explicit ItemName(std::uint32_t base) { std::snprintf(text, sizeof text, "ats_%d", int(base)); }
    char text[16];
};

void load_rtc(time_genoff* base) {
    time_julian_type record;
    const pm_rtc_operations& rtc = pm_rtc_ops;
    // The order counts: `&&` stops at the first failure, so the record is checked only after a
    // successful read. On failure the base's offset is left as it was.
    const bool valid = rtc.set_display_mode(kRtc24Hours) == kPmOk &&
                       rtc.rw_cmd(kRtcRead, &record) == kPmOk &&
                       rtc.is_valid(kRtc24Hours, &record) == kPmOk;
    if (!valid) {
        log_line("time: the real-time clock gives no time");
        return;
    }
    time_genoff_apply_offset(base, std::int64_t{rtc.to_secs(&record)} * 1000);
}

// At an orderly end there is no task left to write what waits.
void save_all(void*) {
    if (time_outlet.put_file == nullptr) {
        log_line("time: no file service to keep the time bases");
        return;
    }
    // What waits goes first, so that the current offsets written below replace an older value of
    // the same file.
    time_write_items();
    for (std::uint32_t id = 0; id < kTimeBases; ++id) {
        item_write(ItemName(id).text, time_genoff_get_offset(id));
    }
}

void log_statistics(std::uint32_t) {
    ULogFront_Printf(statistics, 3, "time of day %u s, uptime %u s, set %u times", time_get_secs(),
                     time_get_uptime_secs(), time_set_count());
}

}  // namespace

void time_init() {
    // A second call must not reach `uptime_start`, which would move the origin and begin the
    // uptime anew.
    static bool started;
    if (started) return;
    started = true;
    config_read();
    uptime_start();
}

void time_init_conf() {
    // Base 0 comes first, as it is the parent of all others.
    for (std::uint32_t id = 0; id < kTimeBases; ++id) {
        time_genoff* base = time_genoff_get_base(id);
        base->base_id = id;
        base->remote_flags[1] = 1;
        // Bases 7 to 12 pass their offset on to base 1; 0 to 6 pass on none.
        time_genoff_set_sync(base, id >= kFirstSynced ? kTimeBaseTod : kTimeNoSync);
        if (id == kTimeBaseRtc) {
            time_genoff_set_init_cb(base, load_rtc);
        } else {
            time_genoff_set_parent(base, kTimeBaseRtc);
            time_genoff_set_persistence(base, ItemName(id).text, kPersistThresholdMs);
        }
        base_initialise(*base);
    }
    ages_start();
    if (time_outlet.bases_ready != nullptr) time_outlet.bases_ready();
    err_set_clock(time_get_ts);
    rcecb_register("termgroups", save_all, nullptr);

    ULogFront_CreateLog(&statistics, "Time Services", kStatisticsBytes, 0, 0);
    timer_def_osal(&statistics_timer, nullptr, kTimerNotifyFunc1, log_statistics, 0);
    timer_set(&statistics_timer, 1, 1, units::kSeconds);
}
