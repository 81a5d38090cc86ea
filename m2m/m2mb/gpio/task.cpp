#include "m2m/m2mb/gpio/task.h"

#include <utility>

#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_gpio", TC_GENERIC);

namespace gpio {
namespace {

constexpr std::uint32_t kPlaces = 50, kForOtherPins = 10;
constexpr std::uint32_t kStackSize = 2048;
constexpr std::uint32_t kPriority = 231;

struct {
    M2MB_OS_Q_T* queue;
    M2MB_OS_TASK_T* task;
    void (*deliver)(int handle);
    bool is_delivering;
} g;

void gpioCbTask(void*) {
    for (;;) {
        int handle = 0;
        m2mb_os_q_rx(g.queue, &handle, M2MB_OS_WAIT_FOREVER);
        g.is_delivering = true;
        if (handle != 0) {
            g.deliver(handle);
        } else {
            TRACE(ERROR, "gpioCbTask h_num == 0");
        }
        g.is_delivering = false;
    }
}

void delete_queue() { m2mb_os_q_deinit(std::exchange(g.queue, nullptr)); }

}  // namespace

bool gpio_task_callback_init(void (*deliver)(int handle)) {
    if (g.task != nullptr) {
        TRACE(LOG, "gpio_task_callback_init gpiotaskHandle already created");
        return true;
    }
    g.deliver = deliver;
    g.queue = m2mb::make_queue("tskGpioSupport_Q", 1, kPlaces * sizeof(int));
    if (g.queue == nullptr) {
        TRACE(ERROR, "gpio_task_callback_init m2mb_os_q_init error EXIT");
        return false;
    }
    g.task = m2mb::make_task("TskGpioISR", kPriority, kStackSize, gpioCbTask, nullptr);
    if (g.task != nullptr) return true;
    TRACE(ERROR, "gpio_task_callback_init Thread creation failed; error %d", M2MB_OS_NO_MEMORY);
    delete_queue();
    return false;
}

void terminate_dynamic_app_task() {
    if (g.task == nullptr) {
        TRACE(ERROR, "terminate_dynamic_app_task apptaskHandle INVALID ");
        return;
    }
    if (g.is_delivering) return;
    m2mb_os_taskTerminate(g.task);
    if (const auto error = m2mb_os_taskDelete(std::exchange(g.task, nullptr))) {
        TRACE(ERROR, "terminate_dynamic_app_task m2mb_os_taskDelete ERROR %d", int(error));
    } else {
        TRACE(LOG, "terminate_dynamic_app_taskm2mb_os_taskDelete %d", int(error));
    }
    delete_queue();
}

bool on_interrupt(std::uint32_t handle, bool has_one_waiting) {
    std::uint32_t free = 0;
    m2mb_os_q_getItem(g.queue, M2MB_OS_Q_SEL_CMD_FREE, &free, sizeof free);
    return free > (has_one_waiting ? kForOtherPins : 0) &&
           m2mb_os_q_tx(g.queue, &handle, M2MB_OS_NO_WAIT, 0) == M2MB_OS_SUCCESS;
}

}  // namespace gpio
