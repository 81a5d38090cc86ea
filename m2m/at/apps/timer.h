// A timer whose function runs in the group's task.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "m2m/at/apps/apps.h"
#include "m2m/m2mb/os/making.h"

namespace at_apps {

// One shot; made when it is first needed, and kept.
class Timer {
  public:
    constexpr Timer(const char* name, std::uint32_t ms, void (*expired)())
        : name_(name), ms_(ms), job_{expired} {}

    [[nodiscard]] bool make() {
        if (timer_ != nullptr) return true;
        const M2MB_OS_TMR_CALLBACK post = [](M2MB_OS_TMR_T*, void* job) {
            atptask_post(m2mapps_group(), static_cast<atptask_job*>(job));
        };
        timer_ = m2mb::make_timer(name_, ms_, post, &job_);
        return timer_ != nullptr;
    }
    void restart() {
        stop();
        m2mb_os_tmr_start(timer_);
    }
    void stop() { m2mb_os_tmr_stop(timer_); }
    bool runs() const {
        std::uint32_t state = M2MB_OS_TMR_STOPPED;
        m2mb_os_tmr_getItem(timer_, M2MB_OS_TMR_SEL_CMD_STATE, &state, sizeof state);
        return state == M2MB_OS_TMR_RUNNING;
    }

  private:
    const char* name_;
    std::uint32_t ms_;
    atptask_job job_;
    M2MB_OS_TMR_T* timer_ = nullptr;
};

// The time-out of an upload. A host that has restarted asks again and again for the module, and
// each question looks like a piece: lines that begin with "AT" count for nothing, and the time
// begins anew only when the rest has made progress.
class StallTimer : public Timer {
  public:
    constexpr StallTimer(const char* name, void (*expired)()) : Timer(name, 20'000, expired) {}

    void begin() {
        progress_ = 0;
        matched_ = kData;
        restart();
    }
    void note(std::span<const std::uint8_t> received) {
        for (const std::uint8_t octet : received) {
            if (octet == '\r' || octet == '\n') {
                matched_ = 0;
            } else if (matched_ < kQuestion.size()) {
                matched_ = (octet & ~0x20) == kQuestion[matched_] ? matched_ + 1 : kData;
            }
            progress_ += matched_ == kData;
        }
        if (progress_ < kLeastProgress) return;
        progress_ = 0;
        restart();
    }

  private:
    static constexpr std::uint32_t kLeastProgress = 256;  // 300 baud bring 600
    static constexpr std::string_view kQuestion = "AT";
    static constexpr std::size_t kData = kQuestion.size() + 1;  // the line is no question

    std::uint32_t progress_ = 0;
    std::size_t matched_ = kData;  // of the question, by this line
};

}  // namespace at_apps
