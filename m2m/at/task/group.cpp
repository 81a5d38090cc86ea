#include "m2m/at/task/group.h"

#include <algorithm>
#include <cstring>

#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atptask", TC_ATI);

namespace at_group {
namespace {

constexpr std::uint32_t kPriority = 231;
constexpr std::uint32_t kStackSize = 0x8000;
constexpr std::uint32_t kMessageWords = sizeof(Message) / 4;

// ---- In the group's task

// A channel of the multiplexer may have started the instance anew. What it runs now is not ours.
bool still_runs(const Command& command, M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    return m2mb_atp_get_input_data(parser, instance, &input) == m2mb::kDone &&
           input->command != nullptr && strcasecmp(input->command, command.name) == 0;
}

void note_in_table(easy_at_ctx* table, M2MB_ATP_T* parser, std::uint16_t instance) {
    if (table == nullptr) return;
    table->parser = parser;
    table->instance = instance;
}

void handle(const Message& message) {
    if (message.event == kJob) {
        message.job->is_queued = false;
        return message.job->run();
    }
    TRACE(DEBUG, "atptask_entry %d", message.event);
    const Command& command = *message.command;
    if (message.event == M2MB_ATP_COMMAND) {
        const auto instance = *static_cast<const std::uint16_t*>(message.data);
        if (!still_runs(command, message.parser, instance)) return;
        note_in_table(command.table, message.parser, instance);
        command.command(message.parser, instance);
    } else if (message.event == M2MB_ATP_DATA) {
        const auto& data = *static_cast<const M2MB_ATP_DATA_T*>(message.data);
        note_in_table(command.table, message.parser, data.instance);
        if (command.delegation != nullptr) {
            command.delegation(message.parser, data.instance, data.value, data.value32);
        }
        if (command.easy_delegation != nullptr) {
            command.easy_delegation(message.parser, data.instance, data.value, data.value16,
                                    data.value32);
        }
    }
}

void atptask_entry(void* group) {
    for (;;) {
        Message message;
        M2MB_OS_Q_T* const queue = static_cast<atptask_ctx*>(group)->queue;
        if (m2mb_os_q_rx(queue, &message, M2MB_OS_WAIT_FOREVER) != M2MB_OS_SUCCESS) continue;
        const m2mb::Ptr<void> data(message.data);
        handle(message);
    }
}

// ---- In the parser's task

// Does not wait. False: the group's task will not hear of it.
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

// A command that cannot run must end, or its port would wait for ever.
void on_event(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t size, const void* data,
              void* command) {
    if (post(*static_cast<const Command*>(command), parser, event, size, data)) return;
    if (event == M2MB_ATP_COMMAND) {
        m2mb_atp_release(parser, *static_cast<const std::uint16_t*>(data), M2MB_ATP_ERROR, 0);
    }
}

}  // namespace

const char* create(const Setup& setup, atptask_ctx** out) {
    auto group = m2mb::make<atptask_ctx>();
    if (group == nullptr) return "Allocation";
    group->queue =
        m2mb::make_queue("ATPTASKQueue", kMessageWords, setup.messages * sizeof(Message));
    if (group->queue == nullptr) return "Queue init";
    group->thread = m2mb::make_task(setup.name, setup.priority != 0 ? setup.priority : kPriority,
                                    setup.stack_size != 0 ? setup.stack_size : kStackSize,
                                    atptask_entry, group.get());
    if (group->thread == nullptr) {
        m2mb_os_q_deinit(group->queue);
        return "Thread creation";
    }
    *out = group.release();
    return nullptr;
}

int add(M2MB_ATP_T* parser, std::uint32_t flags, const Command& command) {
    auto kept = m2mb::make<Command>();
    if (kept == nullptr) return 0;
    *kept = command;
    const int result = m2mb_atp_register(parser, command.name, flags, on_event, kept.get());
    if (result == 1) kept.release();
    return result;
}

}  // namespace at_group
