/*
 * The calls that modules and the firmware make on a session. Each checks its arguments, finds the
 * session by its ID and does its work in a lambda, for the most part under the session's mutex. A
 * message lies in the memory of its module, so the calls work on a copy and write it back with
 * `put`. Sending checks the type, chooses a token and then starts a transaction for a confirmable
 * message, or sends any other at once. The later calls answer the firmware's questions about a
 * connection and keep contents that travel in blocks.
 */
#include "dataservices/iot_app/coap/dxi_coap.h"

#include "dataservices/iot_app/coap/calls.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/coap/transaction.h"
#include "dataservices/iot_app/lwm2m/support/support.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("dxi_coap");

using namespace coap;

namespace {

constexpr std::uint8_t kUsualTokenLength = 4;

// The pairs of type and code that CoAP allows. A request is confirmable or not, never an
// acknowledgement or a reset. An empty message may be anything but non-confirmable, and a response
// anything but a reset. So a GET as an acknowledgement fails, while an empty reset passes.
bool suits_its_type(const coap_message& message) {
    if (message.code >= kGet && message.code <= kDelete) {
        return message.type != kAcknowledgement && message.type != kReset;
    }
    return message.type != (message.code == kEmpty ? kNonConfirmable : kReset);
}

// False when the token's bytes are not the module's.
bool choose_token(coap_message& message, const coap_send_parameters& parameters,
                  const Memory& memory) {
    // A length of 0 stands for the usual 4, and one above `kLongestToken` is cut to it.
    const std::uint32_t length =
        parameters.token_length != 0
            ? std::min<std::uint32_t>(parameters.token_length, kLongestToken)
            : kUsualTokenLength;
    // Acknowledgements, resets and empty messages go out with what they have; CoAP gives an empty
    // message no token.
    if (message.type > kNonConfirmable || message.code == kEmpty) return true;
    const bool is_confirmable = message.type == kConfirmable, has_own = message.token.length != 0;
    if (parameters.token != nullptr) {
        // A confirmable message that already has a token keeps it, unless the caller also states a
        // length.
        if (is_confirmable && has_own && parameters.token_length == 0) return true;
        // The pointer comes from the module, so its bytes are checked before they are read.
        return memory.holds(parameters.token, length) &&
               coap_set_token(&message, parameters.token, length) != 0;
    }
    // A response without a token answers a request that had none.
    if (is_confirmable && !has_own && is_request(message.code)) {
        // The ID fills two bytes and the time four, low bytes first. ID 0x1234 at time 0x00015678
        // gives 34 12 78 56 for the usual length of 4. A length above six adds zeros.
        std::uint8_t made[kLongestToken] = {};
        ByteWriter out(made);
        out.le16(message.id);
        out.le32(lwm2m_gettime());
        coap_set_token(&message, made, length);
    }
    return true;
}

Result send(Session& session, const Memory& memory, coap_message* message, coap_message& copy,
            const coap_send_parameters& parameters) {
    if (!suits_its_type(copy)) return invalid_parameters();
    IOTAPP_LOG(HIGH, "COAP: DXI COAP SEND MESSAGE CALLED for Message  %d ID\n", copy.id);
    if (copy.type > kReset) return kFailed;
    // The copy goes back to the module before anything is sent, so that the module can read the
    // token that was chosen and match the answer by it.
    if (!choose_token(copy, parameters, memory) || put(memory, message, copy) != kOk)
        return kInvalid;
    // Remembered for `coap_was_response`. An acknowledgement is left out, and so is a
    // notification, which has the Observe option. The ID picks its own slot, so a newer one with
    // the same remainder replaces the older.
    if (is_response(copy.code) && copy.type != kAcknowledgement && !copy.has(kObserve))
        session.responses[copy.id % session.responses.size()] = copy.id;
    if (copy.type == kConfirmable) {
        IOTAPP_LOG(HIGH, "COAP:Sending CON Message\n");
        return start_transaction(session, memory, message, copy, parameters);
    }
    IOTAPP_LOG(HIGH, "COAP:Message type:%d Send Called\n", copy.type);
    // Written before the message leaves: if the module's pointer is not usable, nothing is sent.
    if (parameters.message_id != nullptr && put(memory, parameters.message_id, copy.id) != kOk) {
        return kInvalid;
    }
    return coap_send_message(session, copy, memory);
}

// The key under which a whole content is kept: its path, and whether the first accepted format is
// 40, the registered number of link format. Keeping and taking must both use it, or later blocks
// would not find their content.
std::uint32_t content_of(const coap_message& request) {
    constexpr std::uint16_t kLinkFormat = 40;
    const heap::Ptr<char> path(coap_path_text(request.uri_path));
    return coap_kit::sum_of_read(path ? path.get() : "",
                                 request.accept_count != 0 && request.accept[0] == kLinkFormat);
}

// Turns the connection's own codes into those of the public calls. `kConnected` and
// `kMissingArgument` pass unchanged. The plus signs make every branch an `int`, since the
// enumerations differ.
int answer(ConnectionResult result) {
    return result == kNoDtls ? +kSecurityFailed : result == kNoSocket ? +kSocketFailed : +result;
}

}  // namespace

Result coap::invalid_parameters() {
    IOTAPP_LOG(ERROR, "COAP:COAP:Invalid Params Passed\n");
    return kInvalid;
}

Result coap::unknown_session(coap_session_id id) {
    IOTAPP_LOG(ERROR, "COAP: No session %u\n", id);
    return kUnknownSession;
}

int dxi_Coap_Create_Session(coap_session_id* out, const coap_session_config* config) {
    if (out == nullptr || config == nullptr) return invalid_parameters();
    return create_session(out, *config, 0);
}

int dxi_Coap_Destroy_Session(coap_session_id id) {
    IOTAPP_LOG(HIGH, "COAP:dxi_Coap_Destroy_Session \n");
    return with_locked_session(id, [](Session& session) {
        coap_close(session);
        return kOk;
    });
}

int dxi_Coap_Create_Connection(coap_session_id id, const coap_connection_request* request) {
    IOTAPP_LOG(HIGH, "COAP:dxi_Coap_Create_Connection\n");
    if (request == nullptr) return invalid_parameters();
    return with_locked_session(id, [&](Session& session) {
        const ConnectionResult result = connection_create(session, *request);
        if (result == kNoDtls)
            IOTAPP_LOG(ERROR, "COAP:Failed create CoAP Connection failed at SSL\n");
        if (result == kNoSocket) {
            IOTAPP_LOG(ERROR, "COAP:Failed create CoAP Connection failed at TCP\n");
        }
        return answer(result);
    });
}

int dxi_Coap_Close_Connection(coap_session_id id) {
    IOTAPP_LOG(HIGH, "COAP: dxi_Coap_Close_Connection\n");
    return with_locked_session(id, [](Session& session) {
        const std::optional<Target>& target = session.connection.target;
        // With a resumption time a later message can remake the connection, and the kept object
        // lets it resume the DTLS session. Without one, or without a target, the object is freed
        // too.
        close_connection(session, target && target->resumption_timeout_s != 0);
        return kOk;
    });
}

int dxi_Coap_Init_Message(coap_session_id id, coap_message** out, std::uint8_t type,
                          std::uint8_t code) {
    IOTAPP_LOG(HIGH, "COAP:dxi_Coap_Init_Message\n");
    if (out == nullptr) return invalid_parameters();
    return with_session(id, [&](Session& session) {
        const Memory memory = session.memory_to_allocate();
        if (!memory.is_there()) return kUnknownSession;
        coap_message fresh;
        // The message takes the session's next ID, so each one uses up an ID even if it is never
        // sent.
        coap_message_init(&fresh, type, code, session.next_message_id++);
        *out = memory.copy_of(fresh);
        // `*out` has been written by now, so the caller finds null there after this failure.
        if (*out == nullptr) {
            IOTAPP_LOG(ERROR, "COAP: dxi_Coap_Init_Message Failed with NOMEM as NULL\n");
            return kNoMemory;
        }
        LWM2M_LOG(HIGH, "dxi_Coap_Init_Message Message Type %d and Message Code and MID  %d\n",
                  type, fresh.id);
        return kOk;
    });
}

int dxi_Coap_Send_Message(coap_session_id id, coap_message* message,
                          const coap_send_parameters* parameters) {
    if (message == nullptr || parameters == nullptr) return invalid_parameters();
    // The mutex is held through the whole send, including a handshake when the connection has to
    // be remade first.
    const int result = with_locked_session(id, [&](Session& session) {
        return with_message(session, message, [&](coap_message& copy, const Memory& memory) {
            return send(session, memory, message, copy, *parameters);
        });
    });
    if (result == kResumptionFailed) IOTAPP_LOG(ERROR, "COAP:Failed as DTLS Resumption Failed\n");
    return result;
}

int dxi_Coap_Free_Message(coap_session_id id, coap_message* message) {
    if (id == 0 || message == nullptr) return invalid_parameters();
    // `find_record`, as a module may still free its messages after it has destroyed the session.
    const Held session = find_record(id);
    if (!session) return unknown_session(id);
    const Memory memory = session->memory();
    if (!session->is_destroyed && !memory.is_there()) return kUnknownSession;
    const auto copy = memory.read(message);
    // The message is read into a copy and its pointers are checked there, before any of them is
    // freed.
    if (!copy || !coap_message_can_be_freed(&*copy, memory)) return invalid_parameters();
    IOTAPP_LOG(HIGH, "COAP: dxi_Coap_Free_Message for Message ID %d\n", copy->id);
    coap_message_free(message, memory);
    return kOk;
}

int dxi_Coap_Set_Payload(coap_session_id id, coap_message* message, const void* bytes,
                         std::uint32_t length) {
    // `bytes` may not be null even when `length` is 0, which removes the payload. The most is
    // 65535 bytes.
    if (message == nullptr || bytes == nullptr || length > UINT16_MAX) return invalid_parameters();
    const auto set = [&](coap_message& copy, const Memory& memory) {
        // The old payload is about to be given up, so it has to be the module's.
        if (!memory.holds(copy.payload, copy.payload_length)) return invalid_parameters();
        // Allocated before the old payload is touched: without memory the message stays as it was.
        const void* const payload = length != 0 ? memory.allocate(length, bytes) : nullptr;
        if (payload == nullptr && length != 0) return kNoMemory;
        IOTAPP_LOG(HIGH, "COAP:dxi_Coap_Set_Payload for Packet Message ID  %d\n", copy.id);
        coap_replace_payload(&copy, payload, length, memory);
        return put(memory, message, copy);
    };
    return with_session(id, [&](Session& session) { return with_message(session, message, set); });
}

int dxi_Coap_Get_Exchange_Lifetime(coap_session_id id, std::uint32_t* seconds) {
    IOTAPP_LOG(HIGH, "COAP: dxi_Coap_Get_Exchange_Lifetime\n");
    if (seconds == nullptr) return invalid_parameters();
    return with_locked_session(id, [&](const Session& session) {
        *seconds = session.exchange_lifetime_s;
        LWM2M_LOG(HIGH, "dxi_Coap_Get_Exchange_Lifetime exchange value %d\n",
                  static_cast<int>(*seconds));
        return kOk;
    });
}

int dxi_Coap_Set_Extended_Config_Option(coap_session_id id, std::uint8_t, void*) {
    IOTAPP_LOG(HIGH, "COAP: dxi_Coap_Set_Extended_Config_Option\n");
    return with_locked_session(id, [](const Session&) { return kOk; });
}

int coap_prepare_connection(coap_session_id id, const coap_connection_request* request) {
    // `request` must not be null; it is read without a check.
    return with_locked_session(
        id, [=](Session& session) { return answer(connection_create(session, *request, true)); });
}

bool coap_session_exists(coap_session_id id) { return static_cast<bool>(find_session(id)); }

bool coap_needs_handshake(coap_session_id id) {
    const Held session = find_session(id);
    if (!session) return false;
    const Connection& connection = session->connection;
    // `dtls` is only set on a connection that was made from a target, which `has_been_idle` needs.
    // An open connection without DTLS gives false however long it has been quiet.
    return connection.is_prepared || (connection.dtls != 0 && has_been_idle(connection));
}

bool coap_was_response(coap_session_id id, std::uint16_t message_id) {
    const Held session = find_session(id);
    // The slot is shared by all IDs with the same remainder, so the full ID is compared. For ID 0
    // the result is false.
    return session && message_id != 0 &&
           session->responses[message_id % session->responses.size()] == message_id;
}

bool coap_may_be_forgotten(coap_session_id id) {
    constexpr std::uint32_t kLongSilenceS = 600;
    const Held session = find_session(id);
    if (!session) return false;
    // A peer last heard at 1000 counts as silent from 1601 on.
    return lwm2m_gettime() > session->connection.last_heard_s + kLongSilenceS;
}

bool coap_may_have_moved(coap_session_id id, std::uint32_t quiet_s) {
    const Held session = find_session(id);
    if (!session || !session->connection.target || session->connection.target->security)
        return false;
    // Added in 64 bits, so that a very large `quiet_s` does not wrap to a time in the past.
    return lwm2m_gettime() > session->connection.last_packet_s + std::uint64_t{quiet_s};
}

int coap_shake_hands(coap_session_id id) {
    return with_locked_session(id, [](Session& session) {
        // Checked here, since `coap_session_resumption` takes a target for granted.
        if (!session.connection.target) return kFailed;
        // The connection is closed and made again even if it is open and in use.
        return coap_session_resumption(session) == kConnected ? kOk : kResumptionFailed;
    });
}

int dxi_Coap_Reconnect(coap_session_id id, const char* local_address,
                       std::uint32_t resumption_timeout_s) {
    IOTAPP_LOG(HIGH, "COAP:dxi_Coap_Reconnect\n");
    if (local_address == nullptr) return invalid_parameters();
    // The session is not locked here: `coap_reconnect` takes the mutex itself and must be able to
    // release it around the callbacks.
    return with_session(id, [&](Session& session) {
        const ConnectionResult result =
            coap_reconnect(session, local_address, resumption_timeout_s);
        if (result == kNoDtls)
            IOTAPP_LOG(ERROR, "COAP:Failed create CoAP Connection failed in SSL\n");
        if (result == kNoSocket) {
            IOTAPP_LOG(ERROR, "COAP:Failed create CoAP Connection failed in TCP\n");
        }
        return answer(result);
    });
}

void coap_forget_request(coap_session_id id, std::uint16_t message_id) {
    with_locked_session(id, [=](Session& session) {
        session.answers.forget(message_id);
        return kOk;
    });
}

void coap_keep_whole(coap_session_id id, const coap_message& request, const coap_message& response,
                     std::uint32_t end) {
    if (request.code != kGet) return;
    with_locked_session(id, [&](Session& session) {
        // The third argument says whether blocks remain after this one. For a payload of 3000
        // bytes it is true with `end` at 1024, and false with `end` at 3000.
        session.answers.keep_whole(
            content_of(request),
            {response.content_format, {response.payload, response.payload_length}},
            end < response.payload_length, lwm2m_gettime());
        return kOk;
    });
}

bool coap_take_whole(coap_session_id id, const coap_message& request, coap_message& response) {
    // Block 0 begins a new content and is never served from a kept one. Only the later blocks of a
    // GET are.
    if (request.code != kGet || !request.has(kBlock2) || request.block2.number == 0) return false;
    return with_locked_session(id, [&](Session& session) {
               const auto whole = session.answers.find_whole(content_of(request), lwm2m_gettime());
               if (!whole) return kFailed;
               // A copy, since `response` takes over its payload while the kept content has to
               // stay for the blocks that follow.
               const void* const copy =
                   Memory().allocate(whole->content.size(), whole->content.data());
               if (copy == nullptr) return kNoMemory;
               coap_replace_payload(&response, copy, whole->content.size());
               coap_set_content_format(&response, whole->format);
               return kOk;
           }) == kOk;
}

void coap_forget_wholes(coap_session_id id) {
    with_locked_session(id, [](Session& session) {
        session.answers.forget_wholes();
        return kOk;
    });
}

std::uint8_t coap_join_block(coap_session_id id, const coap_message& request,
                             std::span<const std::uint8_t>* whole) {
    // This stays the answer when there is no such session, because the lambda does not run then.
    std::uint8_t code = kInternalError;
    with_locked_session(id, [&](Session& session) {
        code = block1_handler(session.block1, request, whole);
        // Only tells that the session was found. What became of the block is in `code`, and that
        // is what the caller gets.
        return kOk;
    });
    return code;
}
