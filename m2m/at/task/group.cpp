#include "m2m/at/task/group.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atptask", TC_ATI);

namespace at_group {
namespace {

constexpr std::uint32_t kPriority = 231;
constexpr std::uint32_t kStackSize = 0x8000;
constexpr std::uint32_t kMessageWords = sizeof(Message) / 4;

Failure create_queue(const Setup& setup, M2MB_OS_Q_T** out) {
    M2MB_OS_Q_ATTR_T* attr = nullptr;
    M2MB_OS_RESULT_E error =
        m2mb_os_q_setAttrItem(&attr, 1, M2MB_OS_Q_SEL_CMD_CREATE_ATTR, nullptr);
    if (error != M2MB_OS_SUCCESS) return {"Create queue attributes", int(error)};
    const char* step = "Set queue attributes";
    error = m2mb_os_q_setAttrItem(&attr, 3, M2MB_OS_Q_SEL_CMD_NAME, M2MB_OS_Q_SEL_CMD_MSG_WORDS,
                                  M2MB_OS_Q_SEL_CMD_SIZE, "ATPTASKQueue", kMessageWords,
                                  setup.messages * sizeof(Message));
    if (error == M2MB_OS_SUCCESS) {
        step = "Queue init";
        error = m2mb_os_q_init(out, &attr);
    }
    if (error == M2MB_OS_SUCCESS) return {};
    m2mb_os_q_setAttrItem(&attr, 1, M2MB_OS_Q_SEL_CMD_DEL_ATTR, nullptr);
    return {step, int(error)};
}

Failure create_task(const Setup& setup, M2MB_OS_TASK_T** out) {
    const std::uint32_t priority = setup.priority != 0 ? setup.priority : kPriority;
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    M2MB_OS_RESULT_E error = m2mb_os_taskSetAttrItem(
        &attr, 7, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR, M2MB_OS_TASK_SEL_CMD_NAME,
        M2MB_OS_TASK_SEL_CMD_USER_DATA, M2MB_OS_TASK_SEL_CMD_STACK_SIZE,
        M2MB_OS_TASK_SEL_CMD_PRIORITY, M2MB_OS_TASK_SEL_CMD_THRESHOLD,
        M2MB_OS_TASK_SEL_CMD_AUTO_START, nullptr, setup.name, setup.label,
        setup.stack_size != 0 ? setup.stack_size : kStackSize, priority,
        std::min(priority, kPriority), 1);
    if (error == M2MB_OS_SUCCESS) {
        error = m2mb_os_taskCreate(out, &attr, setup.entry, setup.argument);
    }
    if (error == M2MB_OS_SUCCESS) return {};
    if (attr != nullptr) {
        m2mb_os_taskSetAttrItem(&attr, 1, M2MB_OS_TASK_SEL_CMD_DEL_ATTR, nullptr);
    }
    return {"Thread creation", int(error)};
}

// For the command's task; the parser is not held up.
bool post(const Command& command, M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t size,
          const void* data) {
    m2mb::Ptr<std::uint8_t[]> copy(static_cast<std::uint8_t*>(m2mb_os_malloc(size)));
    if (copy == nullptr) return false;
    std::memcpy(copy.get(), data, size);
    const Message message = {parser,
                             static_cast<std::uint8_t>(event),
                             static_cast<std::uint16_t>(size),
                             copy.get(),
                             {&command}};
    const M2MB_OS_RESULT_E error =
        m2mb_os_q_tx(command.group.queue, &message, M2MB_OS_NO_WAIT, false);
    if (error != M2MB_OS_SUCCESS) {
        TRACE(ERROR, "Send message to ATP queue failed; error %d", int(error));
        return false;
    }
    copy.release();
    return true;
}

// In the parser's task. A command that cannot run must end, or its port would wait for ever.
void on_event(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t size, const void* data,
              void* command) {
    if (post(*static_cast<const Command*>(command), parser, event, size, data)) return;
    if (event == M2MB_ATP_COMMAND) {
        m2mb_atp_release(parser, *static_cast<const std::uint16_t*>(data), M2MB_ATP_ERROR, 0);
    }
}

}  // namespace

Failure create(const Setup& setup, atptask_ctx* out) {
    if (const Failure failure = create_queue(setup, &out->queue); failure.step != nullptr) {
        return failure;
    }
    const Failure failure = create_task(setup, &out->thread);
    if (failure.step != nullptr) m2mb_os_q_deinit(std::exchange(out->queue, nullptr));
    return failure;
}

void serve(M2MB_OS_Q_T* queue, void (*handle)(const Message& message)) {
    for (;;) {
        Message message;
        if (m2mb_os_q_rx(queue, &message, M2MB_OS_WAIT_FOREVER) != M2MB_OS_SUCCESS) continue;
        const m2mb::Ptr<void> data(message.data);
        handle(message);
    }
}

int add(M2MB_ATP_T* parser, const char* name, std::uint32_t flags, const Command& command) {
    auto kept = m2mb::make<Command>();
    if (kept == nullptr) return 0;
    *kept = command;
    const int result = m2mb_atp_register(parser, name, flags, on_event, kept.get());
    if (result == 1) kept.release();
    return result;
}

}  // namespace at_group
