#include "dataservices/iot_app/lwm2m/client/receive.h"

#include "core/kernel/rcinit/rcinit.h"
#include "core/services/utils/queue.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"

IOTAPP_LOG_SOURCE("lwm2m_rx");

using namespace lwm2m_client;

namespace {

constexpr std::uint32_t kWakeUp = 0x1;
// A sender that is faster than the task must not use the heap up. Servers repeat what is dropped.
constexpr std::int32_t kMostWaitingPackets = 64;

enum CommandType : std::uint8_t { kPacket = 0, kPowerSaving = 3 };

struct Command {
    q_link_type link;
    CommandType type;
    coap_session_id session;
    coap_message* message;  // owned
    void* context;
    psm_status status;
    psm_reason reason;
};

struct {
    bool is_ready;
    kron_signal_t signal;
    q_type queue;
} task;

void lwm2m_cmdq_init() {
    LWM2M_LOG(HIGH, "lwm2m_cmdq_init ");
    q_init(&task.queue);
    kron_signal_init(&task.signal);
    task.is_ready = true;
}

Command* lwm2m_get_cmd_buffer() {
    LWM2M_LOG(HIGH, "lwm2m_get_cmd_buffer ");
    auto* const buffer =
        static_cast<Command*>(task.is_ready ? lwm2m_malloc(sizeof(Command)) : nullptr);
    if (buffer == nullptr) LWM2M_LOG(ERROR, "Command buffer allocation failed");
    return buffer;
}

bool post(const Command& command) {
    Command* const buffer = lwm2m_get_cmd_buffer();
    if (buffer == nullptr) return false;
    *buffer = command;
    q_put(&task.queue, &buffer->link);
    kron_signal_set(&task.signal, kWakeUp);
    return true;
}

void carry_out(const Command& command) {
    const Message message(command.message);
    const EngineLock lock;
    if (command.type == kPowerSaving)
        return lwm2m_psm_handle_event(context(), command.status, command.reason);
    // The session, or that life of the client, may have ended while the packet waited.
    if (command.context != context() || !coap_session_exists(command.session))
        return LWM2M_LOG(ERROR, "COAP:LWM2M: LWM2M Process Packet Received Corrupt Packet\n");
    if (!serve_packet(context(), command.session, *message))
        coap_forget_request(command.session, message->id);
}

void lwm2m_rx_process_packet() {
    while (const heap::Ptr<Command> command{static_cast<Command*>(q_get(&task.queue))})
        carry_out(*command);
}

}  // namespace

void lwm2m_pkt_task_init() {
    LWM2M_LOG(HIGH, "lwm2m_pkt_task_init ");
    lwm2m_cmdq_init();
}

void lwm2m_rx_task_entry() {
    LWM2M_LOG(HIGH, "lwm2m_rx_task_entry ");
    rcinit_task_ready();
    lwm2m_signal_wait();
}

void lwm2m_signal_wait() {
    LWM2M_LOG(HIGH, "lwm2m_signal_wait ");
    for (;;) {
        // The bit goes first, so that what is posted meanwhile wakes the task again.
        kron_signal_wait(&task.signal, kWakeUp, kSignalClear);
        lwm2m_rx_process_packet();
    }
}

std::uint8_t lwm2m_handle_packet(coap_session_id session, coap_message* message, void* context) {
    Message owned(message);
    if (session == 0 || message == nullptr || context == nullptr) return 1;
    LWM2M_LOG(HIGH, "COAP:LWM2M Enqueuing Packed for Processing by LWM2M RX Thread %d ",
              message->id);
    if (task.is_ready && q_cnt(&task.queue) >= kMostWaitingPackets) return coap::kOutOfMemory;
    if (!post({{}, kPacket, session, message, context, {}, {}})) return coap::kOutOfMemory;
    owned.release();
    return 0;
}

void lwm2m_psm_client_cb(psm_daemon_status* status) {
    // At once: the engine may be busy, or not yet there.
    if (status->status == kPsmHealthCheck) dxi_PSM_Client_Hc_Ack(status->client_id);
    if (!post({{}, kPowerSaving, 0, nullptr, nullptr, status->status, status->reason}))
        LWM2M_LOG(ERROR, "Memory allocation failure.");
}
