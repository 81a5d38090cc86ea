/*
 * Creates and removes the task and queue of a command group, registers commands for it, and gives
 * the group's code two services: writing a line to a port with patience, and queuing work that no
 * command started. A group has to be created before commands or jobs can name it, because both use
 * its handles. Setup and removal report their errors to the trace.
 */
#include "m2m/at/task/atptask.h"

#include <utility>

#include "m2m/at/task/group.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atptask", TC_ATI);

int atptask_init(atptask_ctx** out, std::uint32_t priority, std::uint32_t stack_size) {
    constexpr std::uint32_t kMessages = 400;
    const at_group::Setup setup = {
        .name = "ATPTaskItem",
        .messages = kMessages,
        .priority = priority,
        .stack_size = stack_size,
    };
    // The result is the name of the step that failed, or null on success.
    const char* const failed = at_group::create(setup, out);
    if (failed == nullptr) return 1;
    TRACE(ERROR, "ATPTASK : %s failed; error %d", failed, M2MB_OS_NO_MEMORY);
    return 0;
}

int atptask_deinit(atptask_ctx* group) {
    // The task goes before its queue, so that it can't be using the queue when that is removed.
    // The group is freed last, as its handles are needed until then; an error on the way is traced
    // but doesn't stop the rest.
    m2mb_os_taskTerminate(group->thread);
    if (const int error = m2mb_os_taskDelete(group->thread); error != 0) {
        TRACE(ERROR, "ATPTASK : Thread deletion failed; error %d", error);
    }
    if (const int error = m2mb_os_q_deinit(group->queue); error != 0) {
        TRACE(ERROR, "ATPTASK : Queue deinit failed; error %d", error);
    }
    m2mb_os_free(group);
    return 1;
}

int atptask_cmd_register(M2MB_ATP_T* parser, const char* name, std::uint32_t flags,
                         atptask_command command, atptask_delegation delegation,
                         const atptask_ctx* group) {
    return at_group::add(parser, flags, {name, *group, command, delegation, nullptr, nullptr});
}

// The wait has an end because the other ports' commands need this task, too. A line that was cut
// off has taken all of it, and does not begin again.
bool atptask_say(std::uint16_t instance, std::string_view line) {
    constexpr std::uint32_t kRetryDelayTicks = 2, kPatienceTicks = 6000;
    const std::uint32_t begun = m2mb_os_getSysTicks();
    // The unsigned difference stays right when the tick counter wraps: from 0xFFFFFFF0 to 0x10 it
    // is 32.
    while (m2mb_os_getSysTicks() - begun < kPatienceTicks) {
        const int result = m2mb_atp_msgout_bytes(instance, line.data(), line.size());
        // Only `kFailed` leads to another attempt; any other result ends the call.
        if (result != m2mb::kFailed) return result == m2mb::kDone;
        if (m2mb_atp_tx(nullptr, instance, nullptr, -1) < 0) return false;  // no port
        m2mb_os_taskSleep(kRetryDelayTicks);
    }
    return false;
}

void atptask_post(const atptask_ctx* group, atptask_job* job) {
    // Set before the message is sent, since the task may take the job before the send returns.
    // Setting it afterwards could mark a finished job as queued and block later posts.
    if (std::exchange(job->is_queued, true)) return;
    at_group::Message message{};
    message.event = at_group::kJob;
    message.job = job;
    if (const int error = m2mb_os_q_tx(group->queue, &message, M2MB_OS_NO_WAIT, false)) {
        // Nothing was queued, so a later post must be able to try again.
        job->is_queued = false;
        TRACE(ERROR, "Send message to ATP queue failed; error %d", error);
    }
}
