#include "platform/hw/host_ticks.h"

#include <signal.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>

#include "platform/hw/clock.h"
#include "platform/hw/processor.h"
#include "platform/log/log.h"

namespace hw {
namespace {

// Ignored by default, so that one on its way into the next image or a child does no harm.
constexpr int kSignal = SIGURG;

constexpr long kTickNanoseconds = 10'000'000;

volatile std::sig_atomic_t came;
void (*hook)(void* context);

// Some emulators give a signal a stack without the alignment that vector instructions need.
[[gnu::force_align_arg_pointer]] void tick(int, siginfo_t*, void* context) {
    came = 1;
    processor.attention = 1;
    if (hook != nullptr) hook(context);
}

timer_t create_timer() {
    struct sigaction action {};
    action.sa_sigaction = tick;
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
    ::sigaction(kSignal, &action, nullptr);

    sigevent event{};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = kSignal;
    event._sigev_un._tid = ::gettid();
    timer_t timer{};
    if (::timer_create(CLOCK_MONOTONIC, &event, &timer) != 0) {
        log_line("clock: the host gives no timer");
        std::exit(EXIT_FAILURE);
    }
    return timer;
}

void set(const itimerspec& time) {
    static const timer_t timer = create_timer();
    ::timer_settime(timer, TIMER_ABSTIME, &time, nullptr);
}

std::uint64_t counts(clockid_t clock) {
    timespec time;
    ::clock_gettime(clock, &time);
    return static_cast<std::uint64_t>(time.tv_sec) * kCountsPerSecond +
           static_cast<std::uint32_t>(time.tv_nsec) / 625u * 12u +
           static_cast<std::uint32_t>(time.tv_nsec) % 625u * 12u / 625u;
}

}  // namespace

std::uint64_t host_clock() { return counts(CLOCK_MONOTONIC); }

std::uint64_t host_processor_time() { return counts(CLOCK_PROCESS_CPUTIME_ID); }

void host_ticks_start(std::uint64_t due) {
    itimerspec time{};
    time.it_interval.tv_nsec = kTickNanoseconds;
    time.it_value.tv_sec = static_cast<std::time_t>(due / kCountsPerSecond);
    // Rounded up: a signal before the time would be for nothing.
    time.it_value.tv_nsec = static_cast<long>((due % kCountsPerSecond * 625 + 11) / 12);
    if (time.it_value.tv_nsec >= 1'000'000'000) {
        ++time.it_value.tv_sec;
        time.it_value.tv_nsec = 0;
    }
    set(time);
}

void host_ticks_stop() { set({}); }

void host_tick_hook(void (*wanted)(void* context)) { hook = wanted; }

bool host_tick_came() {
    if (!came) return false;
    came = 0;
    return true;
}

}  // namespace hw
