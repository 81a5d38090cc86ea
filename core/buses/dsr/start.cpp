/*
 * Opens the deferred routine queues and starts the tasks that serve them, four for the interrupt
 * level and two for the work loop.
 */
#include "core/buses/dsr/dsr.h"
#include "core/kernel/rcinit/rcinit.h"

namespace {

void serve_interrupt_level(std::uint32_t) {
    rcinit_task_ready();
    dsr_serve(kDsrInterruptLevel);
}

void serve_work_loop(std::uint32_t) {
    rcinit_task_ready();
    dsr_serve(kDsrWorkLoop);
}

constexpr struct {
    const char* name;
    rcinit_entry entry;
} kTasks[] = {
    {"dsr_isr_0", serve_interrupt_level}, {"dsr_isr_1", serve_interrupt_level},
    {"dsr_isr_2", serve_interrupt_level}, {"dsr_isr_3", serve_interrupt_level},
    {"dsr_workloop_0", serve_work_loop},  {"dsr_workloop_1", serve_work_loop},
};

}  // namespace

void dsr_init() {
    // Comes first, since the tasks wait on semaphores that this creates.
    dsr_open();
    for (const auto& task : kTasks) rcinit_start_task(rcinit_lookup(task.name), task.entry);
}
