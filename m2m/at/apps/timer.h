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

// The time-out of an upload. A host that has restarted, or has waited in vain because the wire lost
// a byte, asks again and again for the module, and each question looks like a piece: lines that
// begin with "AT" count for nothing, and the time begins anew only when the rest has made progress.
class StallTimer : public Timer {
  public:
    constexpr StallTimer(const char* name, void (*expired)()) : Timer(name, 20'000, expired) {}

    void begin() {
        progress_ = 0;
        matched_ = kData;
        heard_at_ = 0;
        has_content_ = true;
        restart();
    }
    void note(std::span<const std::uint8_t> received) {
        const std::uint32_t now = m2mb_os_getSysTicks();
        if (heard_at_ != 0 && now - heard_at_ >= kPauseTicks) {
            matched_ = 0;
            has_asked_ = has_content_ = false;
        }
        heard_at_ = now;
        for (const std::uint8_t octet : received) {
            if (octet == '\r' || octet == '\n' || octet == kEscape) {
                matched_ = 0;
            } else if (matched_ < kQuestion.size()) {
                matched_ = (octet & ~0x20) == kQuestion[matched_] ? matched_ + 1 : kData;
            } else {
                has_content_ = true;
            }
            progress_ += matched_ == kData;
            has_content_ |= matched_ == kData;
            has_asked_ |= matched_ == 1 || octet == kEscape;
        }
        if (progress_ < kLeastProgress) return;
        progress_ = 0;
        restart();
    }
    // Since the last pause only a bare "AT" has come, or its beginning: this is no end of a file.
    bool only_asks() const { return has_asked_ && !has_content_; }

  private:
    static constexpr std::uint32_t kPauseTicks = 100;  // a second
    static constexpr std::uint8_t kEscape = 27;        // before the first question, to end a prompt
    static constexpr std::uint32_t kLeastProgress = 256;  // 300 baud bring 600
    static constexpr std::string_view kQuestion = "AT";
    static constexpr std::size_t kData = kQuestion.size() + 1;  // the line is no question

    std::uint32_t progress_ = 0;
    std::size_t matched_ = kData;                  // of the question, by this line
    std::uint32_t heard_at_ = 0;                   // in ticks; 0: nothing yet
    bool has_asked_ = false, has_content_ = true;  // since the last pause
};

}  // namespace at_apps
