// The algorithm that follows the load: one level up when the processor is busy for more than 90 %,
// one down when the load would fit the level below. Its caller holds the lock of "/core/cpu".
#pragma once

#include <cstdint>

#include "core/power/dcvs/load.h"
#include "core/power/dcvs/parameters.h"
#include "core/services/timer/timer.h"

namespace dcvs {

class Classic {
  public:
    // `due` runs in a timer's task, and is to call `sample` under the lock.
    void start(const Parameters& parameters, ULogHandle log, timer_func1 due);
    void sample();
    void something_changed();  // a request or the clock, between two samples
    void jump_to_highest();

    std::uint32_t mips() const { return levels()[level_].mips; }

  private:
    // The last so many samples were all of one kind.
    struct Run {
        std::uint32_t mask, pattern;
        bool is_in(std::uint32_t history) const { return (history & mask) == pattern; }
    };
    static Run run_of(std::uint32_t samples, std::uint32_t kind);

    Reading close_window();
    void begin_period();

    ULogHandle log_;
    timer_type timer_;
    std::uint32_t period_ms_;
    Run down_, up_;
    std::uint32_t history_;  // two bits a sample
    std::uint32_t level_;
    std::uint64_t period_start_;
    Reading window_start_;
    std::uint32_t window_mips_;
    std::uint64_t work_, time_;  // of the period's closed windows: busy counts times MIPS, counts
};

}  // namespace dcvs
