// CoAP sessions.
#include "dataservices/iot_app/coap/dxi_coap.h"

#include "m2m/sdk/library/module.h"

using module::request;

namespace {

void dispatch_request(coap_request_callback callback, coap_session_id session,
                      coap_message* message, void* user_data) {
    callback(session, message, user_data);
}

void dispatch_answer(coap_transaction_callback callback, coap_session_id session,
                     coap_transaction_info* info, coap_message* answer) {
    callback(session, info, answer);
}

}  // namespace

int dxi_Coap_Create_Session(coap_session_id* out, const coap_session_config* config) {
    return request(kDxiCoapCreateSession, out, config, dispatch_request);
}

int dxi_Coap_Destroy_Session(coap_session_id session) {
    return request(kDxiCoapDestroySession, session);
}

int dxi_Coap_Create_Connection(coap_session_id session, const coap_connection_request* wanted) {
    return request(kDxiCoapCreateConnection, session, wanted);
}

int dxi_Coap_Close_Connection(coap_session_id session) {
    return request(kDxiCoapCloseConnection, session);
}

int dxi_Coap_Init_Message(coap_session_id session, coap_message** out, std::uint8_t type,
                          std::uint8_t code) {
    return request(kDxiCoapInitMessage, session, out, type, code);
}

int dxi_Coap_Send_Message(coap_session_id session, coap_message* message,
                          const coap_send_parameters* parameters) {
    return request(kDxiCoapSendMessage, session, message, parameters, dispatch_answer);
}

int dxi_Coap_Free_Message(coap_session_id session, coap_message* message) {
    return request(kDxiCoapFreeMessage, session, message);
}

int dxi_Coap_Set_Header(coap_session_id session, coap_message* message, coap::Header kind,
                        const void* value, std::uint32_t length) {
    return request(kDxiCoapSetHeader, session, message, kind, value, length);
}

int dxi_Coap_Get_Header(coap_session_id session, coap_message* message, coap::Header kind,
                        void* value, std::uint32_t* length) {
    return request(kDxiCoapGetHeader, session, message, kind, value, length);
}

int dxi_Coap_Set_Payload(coap_session_id session, coap_message* message, const void* bytes,
                         std::uint32_t length) {
    return request(kDxiCoapSetPayload, session, message, bytes, length);
}

int dxi_Coap_Get_Exchange_Lifetime(coap_session_id session, std::uint32_t* seconds) {
    return request(kDxiCoapGetExchangeLifetime, session, seconds);
}

int dxi_Coap_Set_Extended_Config_Option(coap_session_id session, std::uint8_t option, void* value) {
    return request(kDxiCoapSetExtendedConfigOption, session, option, value);
}
