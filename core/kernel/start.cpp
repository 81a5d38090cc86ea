#include "core/kernel/start.h"

#include "core/debugtools/err.h"
#include "core/kernel/fault.h"
#include "core/kernel/start_thread.h"

namespace {

void (*g_root)() = nullptr;
void (*g_idle)() = kernel::wait_for_interrupt;

void idle(void*) {
    for (;;) {
        kron_thread_reap();
        if (!kernel::serve_at_idle()) g_idle();
    }
}

void root(void*) { g_root(); }

void create(const char* name, std::uint16_t priority, std::uint32_t stack_size,
            void (*entry)(void*)) {
    kron_thread_t thread;
    const int result = start_thread(&thread, name, priority, stack_size, entry);
    if (result != 0) ERR_FATAL("start", __LINE__, result, 0, 0);
}

void create_first_threads() {
    kron_tls_init();
    create("Idle", kernel::kLowestPriority, 2048, idle);
    create("kernel_root", 1, 4096, root);
}

}  // namespace

int kron_start(void (*root_function)()) {
    g_root = root_function;
    kron_catch_faults();
    return kernel::run(
        {.before_scheduling = create_first_threads, .at_switch = kron_thread_switch_hook});
}

void kron_idle_hook(void (*idle_function)()) { g_idle = idle_function; }
