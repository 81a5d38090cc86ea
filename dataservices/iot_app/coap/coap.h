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

// As `dxi_Coap_Create_Connection`, but nothing is sent before the first message.
int coap_prepare_connection(coap_session_id session, const coap_connection_request* request);
// Such a first message, and one after a long silence, begins with a DTLS handshake, for which its
// sender waits. Whether the next one does; and the handshake alone.
bool coap_needs_handshake(coap_session_id session);
int coap_shake_hands(coap_session_id session);
// A peer that has lost its DTLS session is silent whatever it gets, and so is many a one that knows
// no token any more. Whether this one has been, for so long that the next message should ask for an
// acknowledgement.
bool coap_may_be_forgotten(coap_session_id session);
// Whether a NAT may have given the client another port: without DTLS, after so many quiet seconds.
bool coap_may_have_moved(coap_session_id session, std::uint32_t quiet_s);

// The same peer from a new local address and any port. Open transactions are told, in this thread,
// that they were given up.
int dxi_Coap_Reconnect(coap_session_id session, const char* local_address,
                       std::uint32_t resumption_timeout_s);

// Each request comes once: the library repeats the answer to a confirmable one. One that was not
// carried out is to be forgotten, so that it comes again.
void coap_forget_request(coap_session_id session, std::uint16_t message_id);

// Whether that recent message of ours was the response to a request, and no notification. Peers
// reset one that they have heard before, or beside another response to the same request.
bool coap_was_response(coap_session_id session, std::uint16_t message_id);

// A content that leaves in blocks is kept whole, so that all of them are from one moment. The first
// call is for a response that has yet to be cut: `end` is where the block ends that leaves now. The
// second gives a response the content, and is false unless the peer has had an earlier block of it.
void coap_keep_whole(coap_session_id session, const coap_message& request,
                     const coap_message& response, std::uint32_t end);
bool coap_take_whole(coap_session_id session, const coap_message& request, coap_message& response);
// Once the peer has the first block of another content, whose request is not known.
void coap_forget_wholes(coap_session_id session);

// Joins the blocks of a request, up to 4095 bytes. 0 when `*whole` is complete; it stays until the
// session's next first block, or its end. Else `kContinue`, `kIncomplete` (also for a later block
// of another path), `kTooLarge` or `kInternalError`.
std::uint8_t coap_join_block(coap_session_id session, const coap_message& request,
                             std::span<const std::uint8_t>* whole);
