// CoAP sessions, for the firmware and for customer modules (`m2m/sdk` has the same calls).
//
//     dxi_Coap_Create_Session(&session, &config);
//     region.offer(session, net::kRegionCoap);  // a module: its messages lie in this pool
//     dxi_Coap_Create_Connection(session, &request);
//     dxi_Coap_Init_Message(session, &message, coap::kConfirmable, coap::kGet);
//     dxi_Coap_Set_Header(session, message, coap::Header::kUriPath, "/time", 0);
//     dxi_Coap_Send_Message(session, message, &parameters);  // their callback gets the answer
//
// A callback owns the messages that it is given, and frees them with `dxi_Coap_Free_Message`; that
// works while it runs, even if the session has been destroyed. Callbacks of the firmware run in the
// task `coap`, or in the thread that reconnects, without a lock of this library: they may call
// anything here. Destroying a session does not wait for them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "dataservices/iot_app/coap/message.h"
#include "dataservices/netservice/socket/dxi_socket.h"
#include "dataservices/netservice/ssl/ssl.h"

enum : std::uint32_t {
    kDxiCoapCreateSession = dxi::kCoapIds.first,  // and the module's dispatcher
    kDxiCoapDestroySession,
    kDxiCoapCloseConnection,
    kDxiCoapCreateConnection,
    kDxiCoapInitMessage,
    kDxiCoapSendMessage,  // and the module's dispatcher
    kDxiCoapFreeMessage,
    kDxiCoapSetHeader,
    kDxiCoapGetHeader,
    kDxiCoapSetPayload,
    kDxiCoapGetExchangeLifetime,
    kDxiCoapSetExtendedConfigOption,
};
static_assert(kDxiCoapSetExtendedConfigOption == 66369);

using coap_session_id = std::uint32_t;  // random; 0 is none

namespace coap {

// What the calls answer.
enum Result : int {
    kOk = 0,
    kFailed = -1,
    kIncompleteRequest = 1,  // of a connection
    kInvalid = 28,           // a missing argument, or memory that is not the module's
    kNoMemory = 100,
    kUnknownSession = 101,  // also: somebody else's, or a module's without a pool
    kSocketFailed = 103,
    kSecurityFailed = 104,
    kResumptionFailed = 105,
    kNotSent = 160,
};

enum SecurityMode : std::uint8_t { kPreSharedKey = 0, kCertificate = 2, kNoSecurity = 3 };

// What `value` points to when it is set; and when it is read.
enum class Header : std::uint8_t {
    kUriPath,        // a text; -
    kUriQuery,       // a text; -
    kContentFormat,  // 16 bits; nothing: the format, or -1, is the result
    kToken,          // bytes; a pointer
    kObserve,        // 32 bits
    kLocationPath,   // a text; -
    kCode,           // a byte; -
    kUriPathText,    // -; a pointer to a new text, which the caller frees in its pool or the heap
    kBlock1,         // a `coap_block`, set without its offset
    kBlock2,
    kEtag,           // bytes; a pointer
    kLocationQuery,  // a text that stays until the message is sent; a pointer
    kMaxAge,         // 32 bits; 60 when it is absent
    kAccept,         // 16 bits, added; a pointer to the formats, whose count is the result
    kUriHost,        // as `kLocationQuery`
    kSize1,          // 32 bits
    kSize2,
};

// Of a module.
inline constexpr std::uint32_t kMostSessions = 16;
inline constexpr std::uint32_t kMostTransactions = 64;  // open in one session

}  // namespace coap

// For what answers no open transaction: requests, notifications and resets. Nothing has
// acknowledged the message. The result is only logged.
using coap_request_callback = std::uint8_t (*)(coap_session_id session, coap_message* message,
                                               void* user_data);

struct coap_session_config {
    void* user_data;
    std::uint32_t max_retransmissions;  // its low 8 bits
    std::uint32_t ack_timeout_s;
    alignas(8) double ack_random_factor;  // these two only count for the exchange lifetime
    std::uint32_t max_latency_s;
    std::uint32_t unused;
    coap_request_callback callback;  // null: such messages are dropped
};
static_assert(sizeof(coap_session_config) == 40 &&
              offsetof(coap_session_config, ack_random_factor) == 16);

// Valid during the callback.
struct coap_transaction_info {
    std::uint16_t message_id;
    coap_message* message;  // the one that was sent
    std::uint32_t unused;
    void* user_data;
    std::uint16_t unused_length;
    std::uint8_t acknowledged;
    std::uint32_t reserved;
    std::uint8_t send_count;     // one more than its transmissions
    std::uint32_t next_time_ms;  // time of day
};
static_assert(sizeof(coap_transaction_info) == 32 &&
              offsetof(coap_transaction_info, acknowledged) == 18);

// Called once. `answer` is the response, a reset, or the acknowledgement of a message that is no
// request; null when the message was given up.
using coap_transaction_callback = void (*)(coap_session_id session, coap_transaction_info* info,
                                           coap_message* answer);

struct coap_send_parameters {
    std::uint16_t* message_id;  // gets that of a message that is not confirmable; may be null
    const std::uint8_t* token;  // null: the message's own; a confirmable one without gets a new one
    std::uint8_t token_length;  // 0 means 4, but leaves a confirmable message its own token
    coap_transaction_callback callback;  // null: message and answer are freed
    void* user_data;
};
static_assert(sizeof(coap_send_parameters) == 20);

// Names in the TLS layer's store; null or empty for none.
struct coap_credentials {
    const char* certificate;
    const char* ca_list;
    const char* pre_shared_key;
    const char* device_identity;  // counts only without a CA list
};

struct coap_connection_request {
    std::uint8_t security_mode;  // `coap::SecurityMode`
    std::uint8_t reserved;
    std::uint32_t data_call;    // for data without IP, and to resolve a device identity's name
    const char* local_address;  // null: it is not bound
    std::uint16_t local_port;
    const char* peer_address;  // no name
    std::uint16_t peer_port;
    std::uint16_t family;  // `sock::Family`
    std::uint8_t is_resumed;
    // After so long without a packet, the next message makes the connection anew. 0: never.
    std::uint32_t resumption_timeout_s;
    const ssl_config* security;  // without this or the next there is no DTLS
    const coap_credentials* credentials;
    std::uint8_t no_close_notify;
};
static_assert(sizeof(coap_connection_request) == 44);

int dxi_Coap_Create_Session(coap_session_id* out, const coap_session_config* config);
// Open transactions and their messages are freed without a callback.
int dxi_Coap_Destroy_Session(coap_session_id session);

// Waits for the handshake. It replaces the session's connection; open transactions move to it.
int dxi_Coap_Create_Connection(coap_session_id session, const coap_connection_request* request);
int dxi_Coap_Close_Connection(coap_session_id session);

int dxi_Coap_Init_Message(coap_session_id session, coap_message** out, std::uint8_t type,
                          std::uint8_t code);
// A confirmable message for which this succeeds belongs to its transaction; any other stays the
// caller's.
int dxi_Coap_Send_Message(coap_session_id session, coap_message* message,
                          const coap_send_parameters* parameters);
int dxi_Coap_Free_Message(coap_session_id session, coap_message* message);

// `length` counts for bytes only; a text is terminated.
int dxi_Coap_Set_Header(coap_session_id session, coap_message* message, coap::Header kind,
                        const void* value, std::uint32_t length);
// `length`, if given, gets 0 when the option is absent.
int dxi_Coap_Get_Header(coap_session_id session, coap_message* message, coap::Header kind,
                        void* value, std::uint32_t* length);
int dxi_Coap_Set_Payload(coap_session_id session, coap_message* message, const void* bytes,
                         std::uint32_t length);  // copies at most 65535

int dxi_Coap_Get_Exchange_Lifetime(coap_session_id session, std::uint32_t* seconds);
// No option changes anything.
int dxi_Coap_Set_Extended_Config_Option(coap_session_id session, std::uint8_t option, void* value);
