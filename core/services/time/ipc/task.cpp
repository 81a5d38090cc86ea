/*
 * Runs the time service's task: it registers with the watchdog, then waits for signal bits in an
 * endless loop and hands each set to `serve`. The watchdog timer raises its bit in the signal that
 * `start` returned, so a single wait covers both.
 */
#include "core/debugtools/dog/dog.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/services/time/ipc/client.h"
#include "core/services/time/ipc/ipc.h"
#include "core/services/timer/timer.h"

namespace {

constexpr std::uint32_t kWatchdogTimeoutMs = 60'000;

timer_type report_timer;

}  // namespace

void time_ipc() {
    using namespace time_client;
    kron_signal_t& signal = start();
    rcinit_task_ready();

    const std::uint32_t dog =
        dog_register(reinterpret_cast<std::uintptr_t>(kron_thread_get_id()), kWatchdogTimeoutMs);
    const std::uint32_t period_ms = dog_report_get_period(dog);
    if (period_ms != 0) {
        timer_def_osal(&report_timer, nullptr, kTimerNotifySignal, &signal, kReportToWatchdog);
        timer_set(&report_timer, period_ms, 0, units::kMilliseconds);
    }
    for (;;) {
        const std::uint32_t bits = kron_signal_wait(&signal, ~0u, kSignalClear);
        if ((bits & kReportToWatchdog) != 0) {
            dog_report(dog);
            // The timer does not repeat, so each report has to start the next period.
            timer_set(&report_timer, period_ms, 0, units::kMilliseconds);
        }
        serve(bits);
    }
}
