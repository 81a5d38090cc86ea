#include "m2m/m2mb/atp/task.h"

#include <utility>

#include "m2m/m2mb/atp/collector.h"
#include "m2m/m2mb/atp/host.h"
#include "m2m/m2mb/atp/modem_parser.h"
#include "m2m/m2mb/atp/power.h"
#include "m2m/m2mb/atp/restart.h"
#include "m2m/m2mb/atp/results.h"
#include "m2m/m2mb/atp/unsolicited.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "platform/modem/idl/m2m.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace atp {
namespace {

constexpr std::uint32_t kQueueSize = 100 * sizeof(M2MB_ATP_MESSAGE_T);

M2MB_OS_TASK_T* task;
M2MB_OS_Q_T* queue;

// What the task tells itself while it works on a message comes next.
class OwnMessages {
  public:
    bool add(const M2MB_ATP_MESSAGE_T& message) {
        if (count_ == messages_.size()) return false;
        messages_[count_++] = message;
        return true;
    }
    template <typename Use>
    void use_all(Use use) {
        for (std::size_t i = 0; i < count_; ++i) use(M2MB_ATP_MESSAGE_T(messages_[i]));
        count_ = 0;
    }

  private:
    std::array<M2MB_ATP_MESSAGE_T, 32> messages_;
    std::size_t count_ = 0;
};
OwnMessages own_messages;

std::array<std::uint32_t, kAtpInstances> told;  // a bit for each kind

// ---- Messages

// The modem's result will not come.
void end_lost_command(M2MB_ATP_INSTANCE_T& instance) {
    instance.after_output = Answer::kNext;
    _extatp_tx_data(instance);
    instance.after_output.reset();
    if (instance.state != State::kRunning) return;
    m2mb_atp_send_message(instance, M2MB_ATP_ERROR, 0, nullptr);
    ATP_SetState(instance, Answer::kAbort);
}

void take_modem_state(M2MB_ATP_INSTANCE_T& instance, std::uint32_t state, bool failed) {
    restart_without_host(instance, state == kM2mOnline || state == kM2mPromptOpen);
    switch (state) {
        case kM2mIdle:
            instance.after_output = failed ? Answer::kEndWithoutResult : Answer::kNext;
            return pass_on_output(instance);
        case kM2mRunning:
            return ATP_SetState(instance, Answer::kRunning);
        case kM2mCommand:
            pass_on_output(instance);  // the last of the data
            instance.suppress_final = true;
            return ATP_SetState(instance, Answer::kCommandMode);
        case kM2mOnline:
            return ATP_SetState(instance, Answer::kOnline);
        case kM2mPromptOpen:
            return set_prompt(instance, true);
        case kM2mPromptClosed:
            if (instance.prompt_open) drop_input(instance);  // more of its text
            return set_prompt(instance, false);
        case kModemLeavesData:
        case kModemTakesLines:
            instance.modem_leaves_data = state == kModemLeavesData;
            instance.look_at_port = true;
            return;
        case M2M_PCX_AT_GONE:
            return end_lost_command(instance);
        default:
            return;
    }
}

void handle(const M2MB_ATP_MESSAGE_T& message) {
    M2MB_ATP_INSTANCE_T* instance = find_instance(message.instance);
    if (instance == nullptr) return;
    told[message.instance] &= ~(1U << message.kind);
    switch (message.kind) {
        case M2MB_ATP_CHAR_IND:
            let_go(*instance);
            instance->look_at_port = true;
            return;
        case M2MB_ATP_CHANGE_STATE_IND:
            if (message.value > kHighestAnswer || is_multiplexed(message.instance)) return;
            if (instance->state < State::kRunning) return;  // its command was released twice
            return ATP_SetState(*instance, static_cast<Answer>(message.value));
        case M2MB_ATP_COMPLETE_IND:
            return flush_unsolicited(*instance);
        case M2MB_ATP_OUTPUT_IND:
            _m2mb_atp_mu_tx_is_on(*instance);
            return pass_on_output(*instance);
        case M2MB_ATP_SENT_IND:
            release_uart(*instance);
            instance->waits_for_room = true;
            return;
        case M2MB_ATP_EXT_ATP_IND:
            return take_modem_state(*instance, message.value, message.flag != 0);
        default:
            TRACE(ERROR, "m2mb_atp_thread : unhandled message %u", unsigned(message.kind));
    }
}

// ---- The loop

std::uint32_t longest_wait() {
    std::uint32_t ticks = M2MB_OS_WAIT_FOREVER;
    for (const M2MB_ATP_INSTANCE_T& instance : instances) {
        if (instance.look_at_port) return M2MB_OS_NO_WAIT;
        if (instance.waits_for_room || instance.restarts) ticks = 1;
    }
    return ticks;
}

void look_at_ports() {
    for (M2MB_ATP_INSTANCE_T& instance : instances) {
        const bool may_have_room = std::exchange(instance.waits_for_room, false);
        if (may_have_room) {
            pass_on_output(instance);
            flush_unsolicited(instance);
        }
        if (instance.restarts) go_on_restarting(instance);
        if (std::exchange(instance.look_at_port, false) || may_have_room) take_input(instance);
    }
}

void m2mb_atp_thread(void*) {
    for (;;) {
        M2MB_ATP_MESSAGE_T message;
        const std::uint32_t ticks = longest_wait();
        // Much input must not keep the commands' tasks, which are as urgent, from running.
        if (ticks == M2MB_OS_NO_WAIT) m2mb_os_taskYield();
        if (m2mb_os_q_rx(queue, &message, ticks) == M2MB_OS_SUCCESS) handle(message);
        own_messages.use_all(handle);
        look_at_ports();
        own_messages.use_all(handle);
    }
}

}  // namespace

bool start_task() {
    constexpr std::uint32_t kPriority = 231, kStackSize = 32768;
    if (queue == nullptr) {
        queue = m2mb::make_queue("ATPQueue", sizeof(M2MB_ATP_MESSAGE_T) / 4, kQueueSize);
    }
    if (queue == nullptr) {
        TRACE(ERROR, "ATP : Queue init failed; error %d", M2MB_OS_NO_MEMORY);
        return false;
    }
    if (task != nullptr) return true;
    task = m2mb::make_task("myATPTask", kPriority, kStackSize, m2mb_atp_thread, nullptr);
    if (task == nullptr) {
        TRACE(ERROR, "atp : Thread creation failed; error %d", M2MB_OS_NO_MEMORY);
    }
    return task != nullptr;
}

void tell(std::uint32_t instance, M2MB_ATP_MESSAGE_KIND kind) {
    const std::uint32_t bit = 1U << kind;
    if (instance >= kAtpInstances || queue == nullptr || (told[instance] & bit) != 0) return;
    told[instance] |= bit;
    const std::uint32_t result = m2m_send_message_to_ATP({.kind = kind, .instance = instance});
    if (result != M2MB_OS_SUCCESS) told[instance] &= ~bit;
}

void ATP_ChangeState(std::uint32_t instance, Answer answer) {
    m2m_send_message_to_ATP({.kind = M2MB_ATP_CHANGE_STATE_IND,
                             .value = static_cast<std::uint16_t>(answer),
                             .instance = instance});
}

}  // namespace atp

std::uint32_t m2m_send_message_to_ATP(const M2MB_ATP_MESSAGE_T& message) {
    std::uint32_t result;
    if (atp::task != nullptr && m2mb_os_taskSelf() == atp::task) {
        result = atp::own_messages.add(message) ? M2MB_OS_SUCCESS : M2MB_OS_NO_MEMORY;
    } else {
        result = m2mb_os_q_tx(atp::queue, &message, M2MB_OS_WAIT_FOREVER, 0);
    }
    if (result != M2MB_OS_SUCCESS) {
        TRACE(ERROR, "Send message to ATP queue failed; error %u", result);
    }
    return result;
}
