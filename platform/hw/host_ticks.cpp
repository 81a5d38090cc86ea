/*
 * Turns two host signals into flags that other code polls. The timer and each registered socket
 * direct their signal at the thread that set them up; the handler notes which kind came, sets the
 * processor's `attention` and calls the hook, if there is one. The `_came` functions read a flag
 * and clear it. Times pass between the host's nanoseconds and counts at 12 counts to 625 ns.
 */
#include "platform/hw/host_ticks.h"

#include <fcntl.h>
#include <signal.h>
#include <ucontext.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <ctime>

#include "platform/hw/clock.h"
#include "platform/hw/processor.h"
#include "platform/log/log.h"

namespace hw {
namespace {

// Ignored by default, so that one on its way into the next image or a child does no harm.
constexpr int kTickSignal = SIGURG;
constexpr int kInputSignal = SIGWINCH;

constexpr long kTickNanoseconds = 10'000'000;

// The handler may write these between any two steps of the thread. Several signals before the next
// look count as one.
volatile std::sig_atomic_t tick_came, input_came;
void (*hook)(void* context, bool is_tick);

// Runs in the middle of whatever the thread was doing, so a hook may do only what is allowed in a
// signal handler. The flags are set before it is called.
void signalled(int signal, siginfo_t*, void* context) {
    const bool is_tick = signal == kTickSignal;
    (is_tick ? tick_came : input_came) = 1;
    processor.attention = 1;
    if (hook != nullptr) hook(context, is_tick);
}

void handle(int signal) {
    struct sigaction action {};
    action.sa_sigaction = host_handler<signalled>;
    // Host calls that were interrupted go on instead of failing with EINTR, and the handler uses
    // the thread's alternate signal stack if it has one.
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
    // The hook must see the code that was interrupted, not the other handler.
    ::sigaddset(&action.sa_mask, kTickSignal);
    ::sigaddset(&action.sa_mask, kInputSignal);
    ::sigaction(signal, &action, nullptr);
}

// The handler is installed before the timer exists. Ticks go to the calling thread and not to just
// any thread of the process.
timer_t create_timer() {
    handle(kTickSignal);
    sigevent event{};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = kTickSignal;
    event._sigev_un._tid = ::gettid();
    timer_t timer{};
    if (::timer_create(CLOCK_MONOTONIC, &event, &timer) != 0) {
        log_line("clock: the host gives no timer");
        std::exit(EXIT_FAILURE);
    }
    return timer;
}

// The timer is made on the first call and kept, so the thread of that call gets the ticks from
// then on.
void set(const itimerspec& time) {
    static const timer_t timer = create_timer();
    ::timer_settime(timer, TIMER_ABSTIME, &time, nullptr);
}

bool take(volatile std::sig_atomic_t& came) {
    if (!came) return false;
    came = 0;
    return true;
}

std::uint64_t counts(clockid_t clock) {
    timespec time;
    ::clock_gettime(clock, &time);
    // Whole steps of 625 ns and the rest are converted apart, as nanoseconds times 12 would not
    // fit 32 bits. 1000 ns give 12 and 375 * 12 / 625 = 7, so 19 counts.
    return static_cast<std::uint64_t>(time.tv_sec) * kCountsPerSecond +
           static_cast<std::uint32_t>(time.tv_nsec) / 625u * 12u +
           static_cast<std::uint32_t>(time.tv_nsec) % 625u * 12u / 625u;
}

}  // namespace

std::uint64_t host_clock() { return counts(CLOCK_MONOTONIC); }

std::uint64_t host_processor_time() { return counts(CLOCK_PROCESS_CPUTIME_ID); }

// `due` must not be 0, which would disarm the timer. One count, 52.08 ns, becomes 53 ns.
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

// A time of all zeros disarms the timer.
void host_ticks_stop() { set({}); }

bool host_tick_came() { return take(tick_came); }

void host_signal_input(int socket) {
    // Handler, signal and owner are in place before O_ASYNC lets the first signal come.
    [[maybe_unused]] static const bool handled = (handle(kInputSignal), true);
    const f_owner_ex owner{F_OWNER_TID, ::gettid()};
    // The default signal would end the process. Where the host refuses, the tick has to do.
    if (::fcntl(socket, F_SETSIG, kInputSignal) != 0 || ::fcntl(socket, F_SETOWN_EX, &owner) != 0) {
        return;
    }
    ::fcntl(socket, F_SETFL, ::fcntl(socket, F_GETFL) | O_ASYNC);
}

bool host_input_came() { return take(input_came); }

void host_tick_hook(void (*wanted)(void* context, bool is_tick)) { hook = wanted; }

// The older copy is as `fnsave` writes it, the other behind it as `fxsave` does.
void host_keep_x87(void* context) {
    _libc_fpstate* old = static_cast<ucontext_t*>(context)->uc_mcontext.fpregs;
    constexpr unsigned kNoOtherCopy = 0xFFFF;
    // Without the second copy there is nothing to fill.
    if (old == nullptr || old->status >> 16 == kNoOtherCopy) return;
    struct {
        std::uint16_t control, status;
        std::uint8_t in_use, unused[27];
        struct {
            _libc_fpreg value;
            std::uint8_t unused[6];
        } registers[8];
    } other;
    // Copied out, changed and copied back, so that the parts called unused keep their bytes.
    std::memcpy(&other, old + 1, sizeof other);
    other.control = static_cast<std::uint16_t>(old->cw);
    other.status = static_cast<std::uint16_t>(old->sw);
    other.in_use = 0;
    for (unsigned i = 0; i < 8; ++i) {
        constexpr unsigned kEmpty = 3;
        // The older format has two bits a register, 3 for empty; the newer has one, set when in
        // use. A tag of 0x3FFF, with only register 7 filled, becomes 0x80.
        if ((old->tag >> 2 * i & kEmpty) != kEmpty) other.in_use |= 1u << i;
        other.registers[i].value = old->_st[i];
    }
    std::memcpy(static_cast<void*>(old + 1), &other, sizeof other);
}

}  // namespace hw
