#include "platform/hw/watchdog.h"

#include <signal.h>
#include <sys/time.h>

#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/host_ticks.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/processor.h"
#include "platform/hw/registers.h"
#include "platform/hw/reset.h"

namespace hw {
namespace {

enum Register : std::uint32_t {
    kPet = 0x04,
    kEnable = 0x08,
    kStatus = 0x0C,
    kBarkTime = 0x10,
    kBiteTime = 0x14,
};
constexpr std::uint32_t kExpired = 1 << 1;

// The registers count at 32,768 Hz.
std::uint64_t counts(std::uint32_t ticks) {
    return std::uint64_t{ticks} * kCountsPerSecond / 32'768;
}

constexpr unsigned kLooks = 12;  // at a thread within the time after which it is hung
std::uint64_t hung_after = 60ull * kCountsPerSecond;

// A thread that makes no kernel call takes no interrupt either, so the host's signal has to bring
// it. Runs in the hung thread: first the bark, whose handler does not return, then the bite. One
// finding alone is not believed, the signal may have come while the kernel call was noted.
void look_at_thread(int, siginfo_t*, void*) {
    static unsigned findings;
    if (clock_since_kernel_call() < hung_after) {
        findings = 0;
        return;
    }
    if (++findings == 1) return;
    if (findings == 2 && interrupts_open()) {
        interrupt_raise(kWatchdogLine);
        take_lines();
    } else {
        reset(ResetReason::kWatchdog);
    }
}

void look_for_hung_thread(bool on) {
    if (clock_mode() != ClockMode::kHost) return;
    struct sigaction action {};
    action.sa_sigaction = host_handler<look_at_thread>;
    action.sa_flags = SA_SIGINFO | SA_RESTART;
    ::sigaction(SIGPROF, &action, nullptr);

    const std::uint64_t microseconds = on ? hung_after / kLooks * 10 / 192 : 0;
    itimerval time{};
    time.it_interval.tv_sec = microseconds / 1'000'000;
    time.it_interval.tv_usec = microseconds % 1'000'000;
    time.it_value = time.it_interval;
    ::setitimer(ITIMER_PROF, &time, nullptr);
}

class Watchdog : public Device {
  public:
    Watchdog() {
        alarm_.fire = [](void* watchdog) { static_cast<Watchdog*>(watchdog)->update(); };
        alarm_.context = this;
    }

    std::uint32_t read(std::uint32_t offset) override {
        switch (offset) {
            case kEnable:
                return enabled_;
            case kStatus:
                return barked_ ? kExpired : 0;
            case kBarkTime:
                return bark_time_;
            case kBiteTime:
                return bite_time_;
            default:
                return 0;
        }
    }

    void write(std::uint32_t offset, std::uint32_t value) override {
        switch (offset) {
            case kPet:
                restart();
                break;
            case kEnable:
                enabled_ = value & 1;
                restart();
                look_for_hung_thread(enabled_ != 0);
                break;
            case kBarkTime:
                bark_time_ = value;
                break;
            case kBiteTime:
                bite_time_ = value;
                break;
            default:
                return;
        }
        update();
    }

  private:
    void restart() {
        petted_ = clock_served();
        barked_ = false;
        interrupt_lower(kWatchdogLine);
    }

    void bark() {
        barked_ = true;
        interrupt_raise(kWatchdogLine);
    }

    // Times are counted in what the kernel could serve, the alarm in all that passes: it may come
    // too early, and is then set again for what is left.
    void update() {
        alarm_clear(alarm_);
        if (enabled_ == 0) return;
        const std::uint64_t silence = clock_served() - petted_;
        if (bite_time_ <= 1 || silence >= counts(bite_time_)) reset(ResetReason::kWatchdog);
        if (!barked_ && silence >= counts(bark_time_)) bark();
        const std::uint64_t next = counts(barked_ ? bite_time_ : bark_time_);
        alarm_set(alarm_, clock_now() + next - silence);
    }

    std::uint32_t enabled_ = 0;
    std::uint32_t bark_time_ = 0x3FFF;
    std::uint32_t bite_time_ = 0x7FFF;
    std::uint64_t petted_ = 0;
    bool barked_ = false;
    Alarm alarm_;
};

}  // namespace

void watchdog_hung_after(std::uint64_t counts) { hung_after = counts; }

void claim_watchdog() {
    static Watchdog watchdog;
    claim(kWatchdogBase, 0x1000, watchdog);
}

}  // namespace hw
