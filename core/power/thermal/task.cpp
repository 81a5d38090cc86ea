/*
 * Runs the thermal service as a start-up task, from start() until the termination callback sets
 * the stop signal.
 */
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/signals.h"
#include "core/power/thermal/monitor.h"
#include "core/power/thermal/thermal.h"

namespace {

constexpr std::uint32_t kStop = 1;

kron_signal_t signal;

}  // namespace

void thermal_task() {
    kron_signal_init(&signal);
    // The callback sets the signal, which must therefore be initialised first.
    rcinit_term_register(
        rcinit_lookup_group("thermal"), [](void*) { kron_signal_set(&signal, kStop); }, nullptr);
    rcinit_task_ready();
    thermal::start();
    kron_signal_wait(&signal, kStop, kSignalClear);
    thermal::stop();
}
