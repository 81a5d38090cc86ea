// A timer whose function runs in the group's task.
#pragma once

#include <algorithm>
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
// a byte, asks again and again for the module, and each command looks like a piece: the time begins
// anew only when there is progress, and lines that begin with "AT" count for little. But a file may
// have many of them, and brings them faster than any host asks.
class StallTimer : public Timer {
  public:
    constexpr StallTimer(const char* name, void (*expired)()) : Timer(name, 20'000, expired) {}

    void begin() {
        progress_ = heard_at_ = 0;
        matched_ = most_matched_ = kData;
        restart();
    }
    void note(std::span<const std::uint8_t> received) {
        const std::uint32_t now = m2mb_os_getSysTicks();
        if (heard_at_ != 0 && now - heard_at_ >= kPauseTicks) matched_ = most_matched_ = 0;
        heard_at_ = now;
        for (const std::uint8_t octet : received) {
            if (octet == '\r' || octet == '\n' || octet == kEscape) {
                matched_ = 0;
            } else if (matched_ < kCommand.size()) {
                matched_ = (octet & ~0x20) == kCommand[matched_] ? matched_ + 1 : kData;
            }
            progress_ += matched_ == kData ? kDataWeight : 1;
            most_matched_ = std::max(most_matched_, octet == kEscape ? 1 : matched_);
        }
        if (progress_ < kLeastProgress) return;
        progress_ = 0;
        restart();
    }
    // Only such lines have come since the last pause, or the beginning of one: no end of a file.
    bool ends_in_command() const { return most_matched_ != 0 && most_matched_ != kData; }

  private:
    static constexpr std::uint32_t kPauseTicks = 200;                   // two seconds
    static constexpr std::uint32_t kDataWeight = 8;                     // of an octet
    static constexpr std::uint32_t kLeastProgress = 256 * kDataWeight;  // 300 baud bring 600 octets
    static constexpr std::uint8_t kEscape = 27;  // before a host's first command, to end a prompt
    static constexpr std::string_view kCommand = "AT";
    static constexpr std::size_t kData = kCommand.size() + 1;  // the line is no command

    std::uint32_t progress_ = 0;
    std::uint32_t heard_at_ = 0;        // in ticks; 0: nothing yet
    std::size_t matched_ = kData;       // of a command's beginning, by this line
    std::size_t most_matched_ = kData;  // by any line since the last pause
};

}  // namespace at_apps
