// A timer whose function runs in the group's task.
#pragma once

#include <cstdint>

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
// each question looks like a piece: the time begins anew only when the upload has made progress.
class StallTimer : public Timer {
  public:
    constexpr StallTimer(const char* name, void (*expired)()) : Timer(name, 20'000, expired) {}

    void begin() {
        counted_ = 0;
        restart();
    }
    void note(std::uint32_t received) {  // in all
        if (received - counted_ < kLeastProgress) return;
        counted_ = received;
        restart();
    }

  private:
    static constexpr std::uint32_t kLeastProgress = 256;  // 300 baud bring 600
    std::uint32_t counted_ = 0;
};

}  // namespace at_apps
