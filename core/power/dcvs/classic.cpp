/*
 * Averages the load over a period and moves the level by at most one step once enough samples in a
 * row agree. A period consists of windows, each closed when the clock or a request changes, so
 * that busy time is weighted with the speed it ran at. Sampling closes the last window, compares
 * the average with the level's two thresholds and begins the next period.
 */
#include "core/power/dcvs/classic.h"

#include <algorithm>

#include "core/kernel/time_counts.h"

namespace dcvs {
namespace {

constexpr std::uint32_t kHighSample = 1;
constexpr std::uint32_t kLowSample = 2;

// Thresholds are in tenths of MIPS.
std::uint32_t high_threshold(std::uint32_t level) { return levels()[level].mips * 9; }

// The wider the step down, the lower the threshold. From 400 to 200 the step is 50 %, giving 4000
// * 40 / 100 = 1600, or 160 MIPS: 80 % of the lower level.
std::uint32_t low_threshold(std::uint32_t level) {
    if (level == 0) return 0;
    const std::uint32_t mips = levels()[level].mips;
    const std::uint32_t step = (mips - levels()[level - 1].mips) * 100 / mips;
    return mips * 10 * (90 - std::min(step, 90u)) / 100;
}

}  // namespace

// Two low samples give mask 1111 and pattern 1010 in binary; 32 bits have room for sixteen
// samples.
Classic::Run Classic::run_of(std::uint32_t samples, std::uint32_t kind) {
    Run run{};
    while (samples-- != 0) run = {run.mask << 2 | 3, run.pattern << 2 | kind};
    return run;
}

void Classic::start(const Parameters& parameters, ULogHandle log, timer_func1 due) {
    log_ = log;
    period_ms_ = parameters.period_ms;
    down_ = run_of(parameters.samples_to_lower, kLowSample);
    up_ = run_of(parameters.samples_to_raise, kHighSample);
    timer_def_osal(&timer_, nullptr, kTimerNotifyFunc1, due, 0);  // deferrable
    jump_to_highest();
}

void Classic::sample() {
    const Reading delta = close_window();
    const std::uint32_t average = time_ != 0 ? work_ * 10 / time_ : 0;
    const std::uint32_t before = mips();
    // A sample between the thresholds stays 00 and so breaks a run of either kind.
    history_ <<= 2;
    if (low_threshold(level_) >= average) {
        history_ |= kLowSample;
    } else if (high_threshold(level_) < average) {
        history_ |= kHighSample;
    }
    if (level_ > 0 && down_.is_in(history_)) {
        --level_;
    } else if (level_ + 1 < levels().size() && up_.is_in(history_)) {
        ++level_;
    }
    ulog_print(log_,
               "CLASSIC_ALGO (AvgMipsWPrec: %d) (SysTime: %llu) (SleepTime: %llu) (DeltaTime: %d) "
               "(DeltaSleep: %d) (CurMips: %d) (NewMips: %d)",
               average, window_start_.time, window_start_.sleep, std::uint32_t(delta.time),
               std::uint32_t(delta.sleep), before, mips());
    // The old samples were judged by the old level's thresholds and must not count towards another
    // step.
    if (mips() != before) history_ = 0;
    begin_period();
}

void Classic::something_changed() {
    const std::uint64_t elapsed_ms = (read_counters().time - period_start_) / kKronCountsPerMs;
    // Close to the end the sample is taken at once: with a period of 50 ms the margin is 50 / 16 =
    // 3, so from 47 ms on.
    if (elapsed_ms + period_ms_ / 16 >= period_ms_) return sample();
    close_window();  // the timer runs on for the rest of the period
}

void Classic::jump_to_highest() {
    level_ = levels().size() - 1;
    history_ = 0;
    window_start_ = read_counters();
    window_mips_ = mips();
    begin_period();
}

Reading Classic::close_window() {
    const Reading now = read_counters();
    const Reading delta = {now.time - window_start_.time, now.sleep - window_start_.sleep};
    window_start_ = now;
    if (const auto khz = present_khz()) {
        // Charged at the speed noted when the window began; the present one is for the next
        // window. The minimum keeps the unsigned difference from wrapping when the sleep count
        // runs ahead.
        work_ += (delta.time - std::min(delta.sleep, delta.time)) * window_mips_;
        time_ += delta.time;
        window_mips_ = mips_of(*khz);
    }
    return delta;
}

void Classic::begin_period() {
    work_ = time_ = 0;
    // Starts where the last window ended, so no time is lost between periods.
    period_start_ = window_start_.time;
    timer_set(&timer_, period_ms_, 0, units::kMilliseconds);
}

}  // namespace dcvs
