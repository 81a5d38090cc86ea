#include "m2m/m2mb/gpio/task.h"

#include <utility>

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_gpio", TC_GENERIC);

namespace gpio {
namespace {

constexpr std::uint32_t kQueueBytes = 160;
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

bool make_queue() {
    M2MB_OS_Q_ATTR_T* attr = nullptr;
    if (const auto error =
            m2mb_os_q_setAttrItem(&attr, 4, M2MB_OS_Q_SEL_CMD_CREATE_ATTR, M2MB_OS_Q_SEL_CMD_SIZE,
                                  M2MB_OS_Q_SEL_CMD_MSG_WORDS, M2MB_OS_Q_SEL_CMD_NAME, nullptr,
                                  kQueueBytes, 1, "tskGpioSupport_Q")) {
        TRACE(ERROR, "gpio_task_callback_init m2mb_os_q_setAttrItem failed; error %d", int(error));
        return false;
    }
    if (m2mb_os_q_init(&g.queue, &attr) == M2MB_OS_SUCCESS) return true;
    TRACE(ERROR, "gpio_task_callback_init m2mb_os_q_init error EXIT");
    m2mb_os_q_setAttrItem(&attr, 1, M2MB_OS_Q_SEL_CMD_DEL_ATTR, nullptr);
    return false;
}

bool make_task() {
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    if (const auto error = m2mb_os_taskSetAttrItem(
            &attr, 6, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR, M2MB_OS_TASK_SEL_CMD_STACK_SIZE,
            M2MB_OS_TASK_SEL_CMD_NAME, M2MB_OS_TASK_SEL_CMD_PRIORITY,
            M2MB_OS_TASK_SEL_CMD_THRESHOLD, M2MB_OS_TASK_SEL_CMD_AUTO_START, nullptr, kStackSize,
            "TskGpioISR", kPriority, kPriority, 1)) {
        TRACE(ERROR, "gpio_task_callback_init m2mb_os_taskSetAttrItem failed; error %d",
              int(error));
        return false;
    }
    const auto error = m2mb_os_taskCreate(&g.task, &attr, gpioCbTask, nullptr);
    if (error == M2MB_OS_SUCCESS) return true;
    TRACE(ERROR, "gpio_task_callback_init Thread creation failed; error %d", int(error));
    m2mb_os_taskSetAttrItem(&attr, 1, M2MB_OS_TASK_SEL_CMD_DEL_ATTR, nullptr);
    return false;
}

void delete_queue() { m2mb_os_q_deinit(std::exchange(g.queue, nullptr)); }

}  // namespace

bool gpio_task_callback_init(void (*deliver)(int handle)) {
    if (g.task != nullptr) {
        TRACE(LOG, "gpio_task_callback_init gpiotaskHandle already created");
        return true;
    }
    g.deliver = deliver;
    if (!make_queue()) return false;
    if (make_task()) return true;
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

void on_interrupt(std::uint32_t handle) { m2mb_os_q_tx(g.queue, &handle, M2MB_OS_NO_WAIT, 0); }

}  // namespace gpio
