// One message of a server: its blocks, the handler that it goes to, and the answer.
#include <cstring>

#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/lwm2m/client/receive.h"
#include "dataservices/iot_app/lwm2m/engine/bootstrap.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("lwm2m_rx");

using namespace lwm2m_client;

namespace {

struct Exchange {
    lwm2m_server* server() const { return utils_serverBySession(context, session); }
    lwm2m_server* bootstrap_server() const {
        return utils_bootstrapServerBySession(context, session);
    }

    lwm2m_context* const context;
    const coap_session_id session;
    coap_message& request;
    coap_message& response;
};

std::uint8_t bad_request() {
    LWM2M_LOG(ERROR, "COAP:LWM2M Error\n");
    return coap::kBadRequest;
}

// A reset answers a notification: of an application, or of the client.
void lwm2m_handle_reset(lwm2m_context* context, coap_session_id session,
                        const coap_message& reset) {
    LWM2M_LOG(HIGH, "COAP:LWM2M_LOG: Handling the RST message in application");
    lwm2m_info message{};
    message.msg_type = LWM2M_MSG_CANCEL_OBSERVE;
    message.coap_message_id = reset.id;
    if (const lwm2m_server* const server = utils_serverBySession(context, session)) {
        ByteWriter id(message.msg_id);
        id.le16(server->id);
        message.msg_id_len = id.size();
    }
    if (note_reset(session)) {
        tell_applications(&message);
        observe_cancel(context, reset.id, session, nullptr);
    }
    if (coap_was_response(session, reset.id)) return;  // who has asked knows the client
    if (lwm2m_server* const server = utils_serverBySession(context, session))
        doubt_registration(*server);
}

// ---- Blocks

bool is_package(const lwm2m_uri& path) {
    return path.has(LWM2M_URI_RESOURCE) && takes_packages(path.object_id) &&
           kind_of(path.object_id)->package == path.resource_id;
}

// An application could not tell the blocks of a write from further writes. Only packages go on to
// it one by one, with their numbers.
bool is_joined(const lwm2m_uri& path) { return !is_package(path); }

void confirm_block(const Exchange& exchange) {
    const coap_block& block = exchange.request.block1;
    LWM2M_LOG(HIGH, "COAP:Blockwise: block1 request NUM %u(SZX %u/ SZX Max%u) MORE %u",
              block.number, block.size, kLargestBlock, block.more);
    if (exchange.request.has(coap::kSize1))
        LWM2M_LOG(HIGH, "Blockwise: size1 %u", exchange.request.size1);
    coap_set_block1(&exchange.response, block.number, block.more,
                    std::min(block.size, kLargestBlock));
}

// None when the request now has its whole payload; else the result.
std::optional<std::uint8_t> join_blocks(const Exchange& exchange) {
    coap_message& request = exchange.request;
    std::span<const std::uint8_t> whole;
    const std::uint8_t result = coap_join_block(exchange.session, request, &whole);
    if (result == coap::kContinue) LWM2M_LOG(HIGH, "COAP:LWM2M  COAP_231_CONTINUE %d \n", result);
    if (result != 0) return result;

    void* const copy = lwm2m_malloc(whole.size());
    if (copy == nullptr) return LWM2M_LOG(ERROR, "COAP:LWM2M Malloc failed Block1\n"), kNoAnswer;
    std::memcpy(copy, whole.data(), whole.size());
    coap_replace_payload(&request, copy, whole.size());
    LWM2M_LOG(HIGH, "COAP: Block1 : Complete Buffer Recieved\n");
    return {};
}

// ---- Routing

std::uint8_t to_server(const Exchange& exchange, lwm2m_uri& path, lwm2m_server* server) {
    const bool is_own = is_client_object(path.object_id);
    LWM2M_LOG(HIGH, is_own ? "COAP:LWM2M URI Received for Standard Objects\n"
                           : "COAP:LWM2M URI Received for Extensible Objects\n");
    const std::uint8_t result = (is_own ? dm_handleRequest : dm_handleApplicationRequest)(
        exchange.context, &path, server, &exchange.request, &exchange.response);
    LWM2M_LOG(HIGH, "COAP:LWM2M Result %d\n", result);
    return result;
}

std::uint8_t to_object(const Exchange& exchange, lwm2m_uri& path) {
    LWM2M_LOG(HIGH, "COAP:LWM2M URI Received with DM Flag Set \n");
    lwm2m_server* const server = exchange.server();
    lwm2m_server* const bootstrap = exchange.bootstrap_server();
    if (server == nullptr) {
        LWM2M_LOG(HIGH, "COAP:LWM2M Message for Bootstrap Server\n");
        // Only a session that is still being made has no record. Its server may ask as soon as it
        // has shaken hands, and repeats that.
        if (bootstrap == nullptr)
            return LWM2M_LOG(ERROR, "COAP:LWM2M Could not find BOOTSTRAP SERVER \n"), kNoAnswer;
        if (const std::uint8_t refusal = prv_checkServerStatus(bootstrap)) return refusal;
    }
    // Some servers send the option with each request, also with one that has no payload.
    const coap_block& block = exchange.request.block1;
    const bool is_part = exchange.request.has(coap::kBlock1) && (block.more || block.number != 0);
    if (is_part && is_joined(path)) {
        if (const auto result = join_blocks(exchange)) return *result;
    }
    if (server != nullptr) return to_server(exchange, path, server);
    LWM2M_LOG(HIGH, "COAP:LWM2M Bootstrap Handle Command\n");
    return bootstrap_handleCommand(exchange.context, &path, bootstrap, &exchange.request,
                                   &exchange.response);
}

std::uint8_t to_root(const Exchange& exchange) {
    LWM2M_LOG(HIGH, "COAP:LWM2M_URI_FLAG_ALL_OBJECTS\n");
    if (exchange.request.code == coap::kDelete) {
        LWM2M_LOG(HIGH, "COAP:LWM2M Bootstrap Handle Delete ALL\n");
        return bootstrap_handleDeleteAll(exchange.context, exchange.session);
    }
    if (exchange.request.code != coap::kGet) return bad_request();
    LWM2M_LOG(HIGH, "COAP:LWM2M Bootstrap GET Message\n");
    lwm2m_server* const bootstrap = exchange.bootstrap_server();
    if (bootstrap == nullptr) return bad_request();
    if (!asks_for_links(exchange.request) || prv_checkServerStatus(bootstrap) != 0)
        return kNoAnswer;
    acknowledge(bootstrap);
    return bootstrap_discover(exchange.context, kNoId, &exchange.response);
}

std::uint8_t route(const Exchange& exchange) {
    const lwm2m_server* const server = exchange.server();
    if (server != nullptr && !is_registered(*server)) return kNoAnswer;
    if (coap_take_whole(exchange.session, exchange.request, exchange.response))
        return coap::kContent;
    if (exchange.request.code > coap::kDelete) return coap::kMethodNotAllowed;  // as of RFC 8132
    const heap::Ptr<lwm2m_uri> path(
        uri_decode(exchange.context->alternate_path, exchange.request.uri_path));
    if (path == nullptr) return LWM2M_LOG(ERROR, "COAP:LWM2M NULL URI Received\n"), bad_request();
    LWM2M_LOG(HIGH, "COAP: *********URI FLAG %d\n", path->flags);

    if (path->has(LWM2M_URI_ROOT)) return to_root(exchange);
    if (path->has(LWM2M_URI_BOOTSTRAP)) {
        if (exchange.request.code != coap::kPost) return kNoAnswer;
        LWM2M_LOG(HIGH, "COAP:LWM2M Bootstrap Handle Finish\n");
        return bootstrap_handleFinish(exchange.context, exchange.session);
    }
    if (path->has(LWM2M_URI_REGISTRATION))
        return LWM2M_LOG(HIGH, "COAP:LWM2M Default\n"), kNoAnswer;
    return to_object(exchange, *path);
}

// ---- The answer

Message prepare_response(coap_session_id session, const coap_message& request) {
    const bool is_confirmable = request.type == coap::kConfirmable;
    coap_message* response = nullptr;
    if (dxi_Coap_Init_Message(session, &response,
                              is_confirmable ? coap::kAcknowledgement : coap::kNonConfirmable,
                              coap::kContent) != coap::kOk) {
        return nullptr;
    }
    if (is_confirmable) response->id = request.id;
    coap_set_token(response, request.token.bytes, request.token.length);
    return Message(response);
}

// Only type and id stay.
void strip(coap_message& response) {
    const std::uint8_t type = response.type;
    const std::uint16_t id = response.id;
    coap_message_release(&response);
    coap_message_init(&response, type, coap::kEmpty, id);
}

// The other blocks are to be from the same moment as the one that is cut from it now.
void keep_whole(const Exchange& exchange) {
    const coap_message& request = exchange.request;
    const std::uint32_t end =
        request.has(coap::kBlock2)
            ? request.block2.offset + std::min(request.block2.size, kLargestBlock)
            : +kLongestWhole;
    coap_keep_whole(exchange.session, request, exchange.response, end);
}

// False when nothing is to be sent.
bool complete(const coap_message& request, coap_message& response, std::uint8_t result) {
    LWM2M_LOG(HIGH, "COAP:LWM2M Setting the status of Response Message as %d\n", result);
    if (request.has(coap::kBlock1) && request.block1.more && result != coap::kContinue) {
        // Some servers take any other success for that of the whole, and send no further block.
        const bool is_taken = result == kAnswerLater || result == coap::kChanged;
        if (is_taken) result = coap::kContinue;
        LWM2M_LOG(HIGH, "COAP:LWM2M %s Setting the status of Response Message as %d\n",
                  is_taken ? "BLOCK1 OBJECT" : "OBJECTBLOCK1", result);
    }
    if (result == kNoAnswer) return false;
    if (result == kAnswerLater) {
        strip(response);
        return request.type == coap::kConfirmable;
    }
    const coap_block* const asked = request.has(coap::kBlock2) ? &request.block2 : nullptr;
    if (result == coap::kContent && !cut_block(asked, response)) result = coap::kBadOption;
    if (result >= coap::kBadRequest) {
        strip(response);  // with an Observe option the server would wait for notifications
        coap_set_token(&response, request.token.bytes, request.token.length);
    }
    response.code = result;
    return true;
}

void send(coap_session_id session, coap_message& response) {
    LWM2M_LOG(HIGH, "Sending response to Server %u.%2u\n", response.code >> 5, response.code & 31);
    LWM2M_LOG(HIGH, "COAP:LWM2M Application Sending CoAP Response %d \n", response.code);
    constexpr coap_send_parameters kAsItIs{};
    const int result = dxi_Coap_Send_Message(session, &response, &kAsItIs);
    LWM2M_LOG(HIGH, "COAP:LWM2M Application Return Value of CoAP Response %d \n", result);
}

// An answer that nothing waits for any more. One to it could go back and forth for ever.
void reject(coap_session_id session, const coap_message& late, coap_message& response) {
    if (late.type != coap::kConfirmable) return;
    strip(response);
    response.type = coap::kReset;
    send(session, response);
}

}  // namespace

bool lwm2m_client::serve_packet(lwm2m_context* context, coap_session_id session,
                                coap_message& message) {
    if (!is_valid_message(message))
        return LWM2M_LOG(ERROR, "LWM2M: LWM2M Process Packet Received Corrupt Packet\n"), false;
    LWM2M_LOG(HIGH, "COAP:LWM2M Message Type %d Message Code %d and Message ID %d", message.type,
              message.code, message.id);
    LWM2M_LOG(HIGH, "COAP:LWM2M Begin Processing of COAP Packet\n");
    if (lwm2m_client_data.is_roaming) return false;
    if (lwm2m_client_data.is_asleep)
        return LWM2M_LOG(HIGH, "Client in\tSLEEP STATE ignoring the request in call back \n"),
               false;
    if (message.type == coap::kReset) {
        LWM2M_LOG(HIGH, "COAP: Received the DXI COAP RST message \n");
        return lwm2m_handle_reset(context, session, message), true;
    }

    const Message response = prepare_response(session, message);
    if (!response)
        return LWM2M_LOG(ERROR, "COAP:LWM2M: LWM2M Process Packet Received Corrupt Packet\n"),
               false;
    if (coap::is_response(message.code)) return reject(session, message, *response), true;
    const Exchange exchange{context, session, message, *response};
    if (message.has(coap::kBlock1)) confirm_block(exchange);
    const std::uint8_t result = route(exchange);
    if (result == coap::kContent) keep_whole(exchange);
    const bool is_answered = complete(message, *response, result);
    note_message();
    if (is_answered) send(session, *response);
    return result != kNoAnswer;
}
