#include "core/kernel/testing.h"

#include <cstdlib>
#include <memory>
#include <utility>

#include "core/buses/dsr/dsr.h"
#include "core/debugtools/err.h"
#include "core/kernel/start.h"
#include "core/kernel/start_thread.h"
#include "platform/hw/clock.h"
#include "platform/log/log.h"

namespace testing_kernel {
namespace {

std::function<void()> g_body;
std::uint16_t g_priority;

void run_function(void* argument) {
    const std::unique_ptr<std::function<void()>> body(
        static_cast<std::function<void()>*>(argument));
    (*body)();
}

void start_deferred_work() {
    dsr_open();
    for (int i = 0; i < 4; ++i) spawn("dsr_isr", 4, [] { dsr_serve(kDsrInterruptLevel); });
    for (int i = 0; i < 2; ++i) spawn("dsr_workloop", 147, [] { dsr_serve(kDsrWorkLoop); });
}

void start_body() {
    start_deferred_work();
    spawn("test", g_priority, [] {
        std::exchange(g_body, nullptr)();
        kernel::stop(0);
    });
}

}  // namespace

void run(std::function<void()> body, std::uint16_t priority) {
    static bool started = false;
    if (started) {
        log_line("testing_kernel::run: only once a process; death tests come first");
        std::abort();
    }
    started = true;
    g_body = std::move(body);
    g_priority = priority;
    kron_start(start_body);
}

kron_thread_t spawn(const char* name, std::uint16_t priority, std::function<void()> body) {
    kron_thread_t thread = nullptr;
    auto argument = std::make_unique<std::function<void()>>(std::move(body));
    const int result = start_thread(&thread, name, priority, 1024, run_function, argument.get());
    if (result != 0) ERR_FATAL("testing", __LINE__, result, 0, 0);
    argument.release();
    return thread;
}

void sleep_ms(std::uint32_t ms) {
    kron_thread_sleep_ticks(std::uint64_t{ms} * (hw::kCountsPerSecond / 1000));
}

}  // namespace testing_kernel
