// The receive task: it takes what the servers send, and the statuses of power saving, out of the
// tasks that deliver them. receive.cpp is its queue, and packets.cpp one request and its answer.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/coap/dxi_coap.h"
#include "dataservices/iot_app/lwm2m/engine/context.h"
#include "dataservices/iot_app/psm/psm.h"

// ---- Rows of the start-up table

void lwm2m_pkt_task_init();
void lwm2m_rx_task_entry();

[[noreturn]] void lwm2m_signal_wait();  // the task, once it has reported that it is ready

// ---- Callbacks. They only queue.

// Takes the message. 0; 1 for a missing argument; `coap::kOutOfMemory`.
std::uint8_t lwm2m_handle_packet(coap_session_id session, coap_message* message, void* context);
void lwm2m_psm_client_cb(psm_daemon_status* status);

namespace lwm2m_client {

// In the task, with the engine's lock. False when the message was ignored.
bool serve_packet(lwm2m_context* context, coap_session_id session, coap_message& message);

}  // namespace lwm2m_client
