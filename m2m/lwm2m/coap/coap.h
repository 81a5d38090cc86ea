// An agent's CoAP. It has no task and no timer: `coap_RunOnce` takes what has come, from the SMS
// store and from the socket, and then looks at what waits to be sent again.
//
// A message enters in `engine.cpp`. A request goes on to `coap_HandleRequest` (`adapter.cpp`),
// which calls the core; an answer finds its request in `transactions.cpp`. `peers.cpp` says which
// of the core's accounts a URI, a sender or an SMS number means.
//
// A call without a layer means the calling agent's.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "m2m/lwm2m/core/hooks.h"

struct NetworkAddress;

namespace lwm2m {

// Gives the core this transport. Once, before an agent runs.
void register_coap_transport();

struct CoapAnswer {
    int code = 0;           // 201 for 2.01; 0: none has come, or a reset
    std::string_view path;  // "/" and its Location-Path, else the request's
    int content_format = 0;
    std::span<const std::uint8_t> payload;
};
// Runs within `coap_RunOnce`, and may not send or cancel a request. The server may be gone by then.
using AnswerCallback = void (*)(Lwm2mCoreContext* context, int short_server_id,
                                const CoapAnswer& answer);

struct CoapRequest {
    Method method;                   // one of the first four
    std::string_view uri;            // "coap://host:5683/rd?ep=name"
    int content_format = kNoFormat;  // in a GET, what is accepted
    std::span<const std::uint8_t> payload = {};
    AnswerCallback callback;
    int short_server_id;  // whose account has the credentials
};

}  // namespace lwm2m

// ---- The layer

// A second call answers the same one. Null: no memory, or the port cannot be had.
lwm2m::CoapLayer* coap_Init(const char* address, int port, bool is_secure);
void coap_Destroy(lwm2m::CoapLayer* layer);
void coap_SetAgentContext(lwm2m::CoapLayer* layer, Lwm2mCoreContext* context);
void coap_SetRequestCallback(lwm2m::CoapLayer* layer, lwm2m::RequestHandler callback);
bool coap_SetCid(int cid);       // whenever the context has come up
int coap_RunOnce(int delay_ms);  // answers its argument
bool coap_ClearTransactions();   // no callback follows

// ---- Sending. What is confirmable leaves three times at most.

// False: it is not sent. The callback also stays away when the request could never leave.
bool coap_SendRequest(const lwm2m::CoapRequest& request);
void coap_CancelRequests(int short_server_id);  // no callback follows
// Of more than 512 bytes the first block. Answers the message id, or 0.
int coap_SendNotify(const char* uri, std::span<const std::uint8_t> token, int content_format,
                    std::span<const std::uint8_t> payload, int sequence, bool is_confirmable);

bool coap_IsNotifying(int message_id);  // it has yet to leave, or to be acknowledged
bool coap_IsWaiting();  // a message has yet to leave or to be answered, or a name to be found

// ---- Peers

bool coap_ResolveUriAddress(const char* uri, lwm2m::Address* out);
void coap_CloseSessionByUri(const char* uri);
int coap_GetDtlsAlertCount(const NetworkAddress* peer);  // null: of all sessions, like the next
int coap_ResetDtlsAlertCount(const NetworkAddress* peer);

// ---- Without effect: every request reaches the one callback, the trace has its own switch, and
// credentials come from the accounts.

inline int coap_AddEndpointPath(const char*) { return 0; }
inline int coap_RemoveEndpointPath(const char*) { return 0; }
inline void coap_SetTraceLevel(int) {}
inline void coap_SetSecurityMaterial(const void* = nullptr, int = 0, int = 0) {}
