// Something that the modem does later, in interrupt context.
//
//     modem::Timer report_{[this] { report(); }};
//     report_.start(1000);
#pragma once

#include <cstdint>
#include <functional>

#include "platform/hw/clock.h"

namespace modem {

class Timer {
  public:
    explicit Timer(std::function<void()> action) : action_(std::move(action)) {
        alarm_.fire = [](void* timer) { static_cast<Timer*>(timer)->action_(); };
        alarm_.context = this;
    }
    ~Timer() { stop(); }
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    // Once; starting again moves it.
    void start(std::uint32_t ms) { start_at(hw::clock_now() + ms * kCountsPerMs); }
    void start_at(std::uint64_t due) { hw::alarm_set(alarm_, due); }
    // From now on it also ends as soon as no thread of the firmware is ready.
    void end_at_idle() { alarm_.at_idle = true; }
    void stop() { hw::alarm_clear(alarm_); }
    bool running() const { return alarm_.due != hw::kNever; }

    static constexpr std::uint64_t kCountsPerMs = hw::kCountsPerSecond / 1000;

  private:
    std::function<void()> action_;
    hw::Alarm alarm_;
};

}  // namespace modem
