// The CoAP library, as the rest of the firmware sees it beside dxi_coap.h.
//
// The way through this folder: requests.cpp checks what a module asks; dxi_coap.cpp and headers.cpp
// serve the calls; transaction.cpp repeats a confirmable message until it is answered;
// connection.cpp has the socket and DTLS. task.cpp reads the sockets and the clock, and packet.cpp
// decides who gets a datagram. message.h is the record and its bytes, memory.h where they lie.
// `testing/` holds a small LwM2M server.
#pragma once

#include <cstdint>
#include <span>

#include "core/kernel/dxi/dxi.h"
#include "dataservices/iot_app/coap/dxi_coap.h"

// ---- Rows of the start-up table

void coap_init();
void coap_task();

namespace coap {
void serve();  // the task, once it has reported that it is ready
}

extern const kron_dxi_handler dxi_CoAP_Handler;

// ---- For the firmware only

bool coap_session_exists(coap_session_id session);

// The same peer from a new local address and any port. Open transactions are told, in this thread,
// that they were given up.
int dxi_Coap_Reconnect(coap_session_id session, const char* local_address,
                       std::uint32_t resumption_timeout_s);

// Joins the blocks of a request, up to 4095 bytes. 0 when `*whole` is complete; it stays until the
// session's next first block, or its end. Else `kContinue`, `kIncomplete`, `kTooLarge` or
// `kInternalError`.
std::uint8_t coap_join_block(coap_session_id session, const coap_block& block,
                             std::span<const std::uint8_t> payload,
                             std::span<const std::uint8_t>* whole);
