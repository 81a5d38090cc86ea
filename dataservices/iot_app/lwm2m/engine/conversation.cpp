// The way to a server: the module's own address, the connection, a request and its reply.
#include <cstring>
#include <optional>
#include <utility>

#include "core/memory/heap.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/iot_dss/iot_dss.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"
#include "dataservices/netservice/iface/address.h"

IOTAPP_LOG_SOURCE("servers");

using namespace lwm2m_client;

namespace {

struct Addresses {
    explicit Addresses(iot_dss_call* call) : records(iot_dss_get_ip_addrs(call, &count)) {}

    std::uint32_t count = 0;
    heap::Ptr<netmgr_addr_info> records;
};

bool has_link(iot_dss_call* call) {
    std::uint32_t mtu = 0;
    return dxi_DSS_Get_Link_Mtu(iot_dss_get_dss_handle(call), &mtu) == kDssOk && mtu != 0;
}

// The family, or 0.
std::uint16_t first_address(const Addresses& found, Family family, std::uint16_t short_id,
                            char* text) {
    if (found.count == 0 || found.records->interface.valid == 0) {
        LWM2M_LOG(ERROR, "Valid address not found for SSID[%d]", short_id);
        return 0;
    }
    if (net::inet_ntop(family, found.records->interface.bytes, text, kLwm2mAddressTextSize))
        return family;
    LWM2M_LOG(
        ERROR,
        family == kIpv4 ? "Fetching IPv4 failed for SSID[%d]" : "Fetching IPv6 failed for SSID[%d]",
        short_id);
    return 0;
}

std::uint16_t dual_address(const apn_cfg& apn, const lwm2m_server& server, char* text) {
    const Addresses six(apn.ipv6_call), four(apn.ipv4_call);
    // A connection stays with its family also when the other one comes later.
    const std::uint16_t connected = server.is_connected() ? server.ip_family : 0;
    if (four.records && connected == kIpv4) return first_address(four, kIpv4, server.id, text);
    if (six.records && (connected == kIpv6 || !server.ipv6_failed || !four.records))
        return first_address(six, kIpv6, server.id, text);
    if (six.records) {
        LWM2M_LOG(HIGH,
                  "Dual-IP scenario IPv6 failed to connect to the server...re-try with IPv4 before "
                  "giving-up");
    } else {
        LWM2M_LOG(HIGH, "Retrieving IPv6 information for SSID[%d] failed... trying IPv4 (Dual-IP)",
                  server.id);
    }
    if (four.records) return first_address(four, kIpv4, server.id, text);
    LWM2M_LOG(ERROR, "Retrieving IPv4 information for SSID[%d] failed (Dual-IP)", server.id);
    return 0;
}

std::uint16_t own_address(const apn_cfg& apn, const lwm2m_server& server, char* text) {
    switch (apn.transport_family) {
        case kNonIp:
            return has_link(apn.ipv4_call) ? kNonIp : 0;
        case kIpv4:
            if (const Addresses four(apn.ipv4_call); four.records)
                return first_address(four, kIpv4, server.id, text);
            LWM2M_LOG(ERROR, "Retrieving IPv4 information for SSID[%d] failed", server.id);
            return 0;
        case kIpv6:
            if (const Addresses six(apn.ipv6_call); six.records)
                return first_address(six, kIpv6, server.id, text);
            LWM2M_LOG(ERROR, "Retrieving IPv6 information for SSID[%d] failed", server.id);
            return 0;
        case kDualIp:
            return dual_address(apn, server, text);
        default:
            LWM2M_LOG(ERROR, "Transport binding for SSID[%d] is not valid", server.id);
            return 0;
    }
}

constexpr bool is_known_response(std::uint8_t code) {
    using namespace coap;
    return (code >= kCreated && code <= kContent) || code == kContinue ||
           (code >= kBadRequest && code <= kNotAcceptable) || code == kIncomplete ||
           code == kPreconditionFailed || code == kTooLarge || code == kUnsupportedFormat ||
           (code >= kInternalError && code <= kNoProxy);
}

}  // namespace

std::uint8_t lwm2m_server_connect_info(apn_cfg* apns, lwm2m_server* server, char* address) {
    if (apns == nullptr || server == nullptr || address == nullptr) {
        LWM2M_LOG(ERROR,
                  "Invalid params - server_info[0x%x], server_ip[0x%x], carrier_apn_cfg[0x%x]",
                  word(server), word(address), word(apns));
        return coap::kBadRequest;
    }
    const apn_cfg* apn = lwm2m_idlist_find(apns, server->id);
    if (apn == nullptr) {
        LWM2M_LOG(ERROR, "Unable to find the information associated with server[%d]", server->id);
        return coap::kBadRequest;
    }
    address[0] = '\0';
    const std::uint16_t family = own_address(*apn, *server, address);
    if (family == 0) return coap::kBadRequest;
    LWM2M_LOG(HIGH, "Found IP[%s] associated with APN[%s] for SSID[%d]", address, apn->apn,
              server->id);
    // While a bootstrap is put off, a failed registration does not lead to another one: the last
    // factory reset has found no bootstrap server, and the next would find the same accounts.
    server->bootstrap_if_registration_fails =
        apn->bootstrap_if_registration_fails && lwm2m_gettime() >= context()->bootstrap_wait_until;
    server->ip_family = family;
    return 0;
}

namespace lwm2m_client {

bool has_address(lwm2m_context* context, lwm2m_server* server) {
    char address[kLwm2mAddressTextSize];
    return lwm2m_server_connect_info(context->apns, server, address) == 0;
}

lwm2m_server* open_connection(lwm2m_context* context, lwm2m_server* server) {
    const ServerKey key(context, server);
    call(steps.connect_server, server, context);
    return key.find(context);
}

bool awaits_handshake(lwm2m_context* context, lwm2m_server* server) {
    if (server->is_connected() && coap_needs_handshake(server->session))
        call(steps.connect_server, server, context);
    return server->linking == Linking::kUnderWay;
}

bool cut_block(const coap_block* asked, coap_message& response) {
    if (asked == nullptr && response.payload_length <= kLongestWhole) return true;
    const coap_block block = asked != nullptr ? *asked : coap_block{0, 0, kLargestBlock, 0};
    LWM2M_LOG(HIGH, "COAP:LWM2M:BLOCKWISE block request %u (%u/%u) @ %u bytes", block.number,
              block.size, kLargestBlock, block.offset);
    if (block.offset != 0 && block.offset >= response.payload_length) return false;

    const std::uint16_t size = std::min(block.size, kLargestBlock);
    const std::uint16_t rest = response.payload_length - block.offset;
    coap_set_block2(&response, block.offset / size, rest > size, size);
    response.payload_length = std::min(rest, size);
    if (block.offset != 0) {
        std::memmove(const_cast<std::uint8_t*>(response.payload), response.payload + block.offset,
                     response.payload_length);
    }
    return true;
}

Message new_request(const lwm2m_server* server, coap::Code method) {
    coap_message* message = nullptr;
    if (dxi_Coap_Init_Message(server->session, &message, coap::kConfirmable, method) != coap::kOk)
        return nullptr;
    return Message(message);
}

bool send_request(lwm2m_context* context, lwm2m_server* server, Message request,
                  lwm2m_server_status pending, coap_transaction_callback on_reply) {
    const ServerKey key(context, server);
    const coap_session_id session = server->session;
    const coap_send_parameters parameters{nullptr, nullptr, 0, on_reply, key.user_data()};
    // The reply may be there before the call returns.
    const lwm2m_server_status before = std::exchange(server->status, pending);

    std::optional<EngineUnlock> unlocked;
    if (is_stepping_thread()) unlocked.emplace();
    const bool is_sent = dxi_Coap_Send_Message(session, request.get(), &parameters) == coap::kOk;
    unlocked.reset();

    if (is_sent) return request.release() != nullptr;
    server = key.find(context);
    if (server == nullptr) return false;
    if (server->status == pending) server->status = before;
    change_family(*server);
    return false;
}

Reply::Reply(coap_session_id session, coap_transaction_info* info, coap_message* answer)
    : request_(info != nullptr ? info->message : nullptr), answer_(answer) {
    if (info == nullptr || session == 0) {
        LWM2M_LOG(ERROR, "Invalid input params - transacP[0x%x], hdl[0x%x]", word(info), session);
        return;
    }
    lwm2m_server* const named = ServerKey(info->user_data).find(context());
    if (named == nullptr || named->session != session) return;
    server_ = named;
    if (!answer_) change_family(*named);
}

bool Reply::is_invalid() const { return answer_ != nullptr && !is_valid_message(*answer_); }

bool is_valid_message(const coap_message& message) {
    if (message.code == coap::kEmpty) return message.type != coap::kNonConfirmable;
    if (coap::is_request(message.code)) return message.type <= coap::kNonConfirmable;
    return is_known_response(message.code) && message.type != coap::kReset;
}

}  // namespace lwm2m_client
