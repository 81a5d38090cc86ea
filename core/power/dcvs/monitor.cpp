/*
 * Logs at a fixed period how idle the processor was and how many MIPS that amounts to, without
 * influencing the clock. Each timer expiry compares the counters with those of the one before,
 * which are kept in `last`.
 */
#include "core/power/dcvs/monitor.h"

#include <algorithm>
#include <utility>

#include "core/power/dcvs/load.h"
#include "core/services/timer/timer.h"

namespace dcvs {
namespace {

constexpr int kIdleOverride = 100;  // the most idle time that counts, in percent
constexpr std::uint32_t kUnknownClock = 0xFFFF;

ULogHandle log;
timer_type timer;
Reading last;

int idle_percent(const Reading& from, const Reading& to) {
    // With no time passed there is nothing to divide by: 0 if the sleep count stood still too,
    // otherwise -1.
    if (to.time == from.time) return to.sleep == from.sleep ? 0 : -1;
    return (to.sleep - from.sleep) * 100 / (to.time - from.time);
}

void sample(std::uint32_t) {
    const Reading now = read_counters();
    const Reading start = std::exchange(last, now);
    const int idle = idle_percent(start, now);
    const std::uint32_t khz = present_khz().value_or(kUnknownClock);
    // At 1305 MIPS and 30 % idle this gives 913. An idle figure above 100 would turn it negative,
    // which the limited variant in the log avoids.
    const auto used = [mips = int(mips_of(khz))](int percent) {
        return mips * (100 - percent) / 100;
    };
    ulog_print(log,
               "CPU_MONITOR (sysStartTick: %llu) (sysStopTick: %llu) (sysIdlePct: %d) "
               "(idleOverride: %d) (clock state: %d) (mipsWithIdleOverride: %d) (mips: %d)",
               start.time, now.time, idle, kIdleOverride, khz, used(std::min(idle, kIdleOverride)),
               used(idle));
}

}  // namespace

void start_monitor(const Parameters& parameters) {
    // A log size of zero switches the monitor off.
    if (parameters.monitor_log_bytes == 0) return;
    log = open_log("CPUMon0", "Content-Type: text/tagged-log-1.0; title=CPU Monitor",
                   parameters.monitor_log_bytes);
    // Read before the timer starts, so the first line covers only the time since this point.
    last = read_counters();
    timer_def_osal(&timer, nullptr, kTimerNotifyFunc1, sample, 0);  // deferrable
    timer_set(&timer, parameters.monitor_period_ms, parameters.monitor_period_ms,
              units::kMilliseconds);
}

}  // namespace dcvs
