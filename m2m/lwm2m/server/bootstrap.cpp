// From having no server that answers to having been given some.
#include <algorithm>
#include <string>

#include "m2m/fota/api/awake.h"
#include "m2m/lwm2m/coap/coap.h"
#include "m2m/lwm2m/server/requests.h"
#include "m2m/lwm2m/server/server.h"
#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/services/urc.h"

TRACE_SOURCE("lwm2m_bootstrap", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::uint32_t kBootstrapTimeoutS = 180;
constexpr int kRecentS = 5, kPatienceS = 30;  // since the server's last message

bool has_waited(const Lwm2mCoreContext* context, std::int64_t seconds) {
    const std::uint64_t passed_ms =
        Lwm2mCore_GetTickCountMs() - Lwm2mCore_GetBootstrapTime(context);
    return static_cast<std::int64_t>(passed_ms) >= seconds * 1000;
}

bool is_hold_off_over(const Lwm2mCoreContext* context) {
    return has_waited(context, Lwm2m_GetClientHoldOffTime(context, kBootstrapServerId)) &&
           has_waited(context, kBootstrapTimeoutS) && brant_lwm2m_get_network_ready();
}

void enter_now(Lwm2mCoreContext* context, BootstrapStatus status) {
    Lwm2mCore_SetBootstrapStatus(context, status);
    Lwm2mCore_SetBootstrapTime(context, Lwm2mCore_GetTickCountMs());
}

// Servers that still have attempts go on with them: the request was an early one, or a server has
// sent a short message or a late answer meanwhile.
BootstrapStatus status_after_refusal(const Lwm2mCoreContext* context) {
    const Server* hopeful = find_entry<Server>(context->servers, [](const Server& server) {
        return server.has_server() && server.state != State::kRegisterFailed &&
               server.state != State::kNotRegistered;
    });
    return hopeful != nullptr ? kTryExistingServers : kBootstrapFailed;
}

// ---- Messages

void take_answer(Lwm2mCoreContext* context, int, const CoapAnswer& answer) {
    if (context->status != kBootstrapRequested) return;  // stopped, or given up, meanwhile
    if (answer.code == kChanged) {
        AGENT_TRACE(LOG, "Waiting for bootstrap to finish\n");
        enter_now(context, kBootstrapPending);
    } else {
        Lwm2mCore_SetBootstrapStatus(context, status_after_refusal(context));
    }
}

// Some operators' bootstrap servers know a module by its SIM. The account may be of the last one.
// An identity or a key of the settings stays.
void follow_sim(Lwm2mCoreContext* context) {
    constexpr std::string_view kWithNumber = "urn:imei-msisdn:";
    constexpr std::size_t kImsiLength = 7;  // as a key
    const Account* account = Lwm2mSecurity_FindAccount(context, kBootstrapServerId);
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (account == nullptr || config == nullptr) return;
    const auto write = [=, instance = account->instance](int resource, const void* value,
                                                         std::size_t length) {
        Lwm2mCore_WriteResourceValue(context, kSecurityObject, instance, resource, 0, value,
                                     length);
    };
    const Key& key = account->secret_key;
    const auto is_decimal = [](std::uint8_t byte) { return byte >> 4 <= 9 && (byte & 15) <= 9; };
    std::string identity(reinterpret_cast<const char*>(account->identity.bytes),
                         account->identity.length);
    char text[50] = "";
    if (is_for(kForVzw) && !config->ep_id_name && identity.starts_with(kWithNumber)) {
        if (brant_lwm2m_utils_get_msisdn(text, sizeof text, false) != 0) return;
        identity.replace(identity.rfind('-') + 1, identity.npos, text);
        write(security::kIdentity, identity.data(), identity.size());
    } else if (is_for(kForAtt) && !config->ep_id_value && key.length == kImsiLength &&
               std::all_of(key.bytes, key.bytes + key.length, is_decimal)) {
        std::uint8_t imsi[sizeof text / 2 + 1];
        if (brant_lwm2m_utils_get_imsi(text, sizeof text) != 0) return;
        brant_lwm2m_utils_hex2bin(imsi, text, 2 * kImsiLength);
        write(security::kSecretKey, imsi, kImsiLength);
    }
}

void send_request(Lwm2mCoreContext* context, int short_server_id) {
    char server_uri[kUriSize] = "";
    Lwm2m_GetServerURI(context, short_server_id, server_uri, sizeof server_uri);
    const std::string uri = std::string(server_uri) + "/bs?ep=" + context->endpoint_name;
    AGENT_TRACE(LOG, "Bootstrap with %s", uri.c_str());
    if (!IsNetworkAddressRevolved(context, short_server_id)) return;
    context->bootstrap_peer = Lwm2mSecurity_FindAccount(context, short_server_id)->address;
    coap_CloseSessionByUri(server_uri);
    coap_CancelRequests(short_server_id);
    coap_SendRequest({.method = Method::kPost,
                      .uri = uri,
                      .callback = take_answer,
                      .short_server_id = short_server_id});
}

int finish_bootstrap(const Request& request) {
    if (!Lwm2mSecurity_IsBootstrapServer(request.context, &request.source)) return kUnauthorized;
    if (request.method != Method::kPost && request.method != Method::kPut) return kNotAllowed;
    AGENT_TRACE(LOG, "POST to /bs\n");
    if (request.context->status != kBootstrapPending) return kBadRequest;
    AGENT_TRACE(LOG, "Bootstrap finished");
    Lwm2mCore_SetBootstrapStatus(request.context, kBootstrapped);
    Lwm2mCore_SetPostBootstrapMark(request.context);
    return kChanged;
}

// ---- Steps

void choose(Lwm2mCoreContext* context) {
    const bool is_provided = Lwm2m_BootstrapFromSmartCard() || Lwm2m_BootstrapFromFactory(context);
    if (!is_provided) AGENT_TRACE(LOG, "Try existing server entries\n");
    Lwm2mCore_SetBootstrapStatus(context, is_provided ? kBootstrapped : kTryExistingServers);
    Lwm2mCore_UpdateAllServers(context, State::kRegister);
}

void tell_host_of_bootstrap() {
    const ForcedLines forced;
    brant_lwm2m_utils_urc_srv("BOOTSTRAPPING", kBootstrapServerId);
}

// Once in each session, since a host may have to allow the request first.
void announce(Lwm2mCoreContext* context) {
    if (context->is_bootstrap_announced) return;
    context->is_bootstrap_announced =
        session().brant_lwm2m_send_srv_info(nullptr, kBootstrappingEvent) == 0;
}

void begin(Lwm2mCoreContext* context) {
    if (!is_hold_off_over(context)) return;
    announce(context);
    if (!session().brant_lwm2m_sm_can_transmit() ||
        Lwm2mSecurity_IsLookingUp(context, kBootstrapServerId)) {
        return;
    }
    context->is_bootstrap_announced = false;
    AGENT_TRACE(LOG, "Hold Off expired - attempt client-initiated bootstrap");
    Lwm2mCore_setBootstrapRequired(context, true);
    follow_sim(context);
    enter_now(context, kBootstrapRequested);
    send_request(context, kBootstrapServerId);
    if (is_for(kForBrant)) tell_host_of_bootstrap();
}

void recover(Lwm2mCoreContext* context) {
    if (!is_hold_off_over(context)) return;  // a server that is back is heard meanwhile
    AGENT_TRACE(LOG, "Hold Off Expired - Re-attempt bootstrap\n");
    if (is_for(kForBrant)) {
        // The rights stay: their files do, and a new instance's would take the number of others.
        Lwm2mServer_ObjectDeleteHandler(context);
        Lwm2mSecurity_DestroyList(context);
    }
    Lwm2mCore_SetBootstrapStatus(context, kNotBootstrapped);
    Lwm2mCore_RemoveBootstrapTree(context);
}

}  // namespace

void Lwm2m_BootstrapProcess(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    switch (context->status) {
        case kNotBootstrapped:
            return choose(context);
        case kBootstrapRequired:
            return begin(context);
        case kBootstrapRequested:
            if (!has_waited(context, kBootstrapTimeoutS)) return;
            AGENT_TRACE(WARNING, "No response to client initiated bootstrap\n");
            return enter_now(context, status_after_refusal(context));
        case kBootstrapPending:
            // A bootstrap that power saving cuts off begins anew at each start. So does one that
            // its server never finishes, and that is not to empty the battery.
            if (!has_waited(context, kRecentS)) fota::stay_awake(kPatienceS);
            if (!has_waited(context, kBootstrapTimeoutS)) return;
            AGENT_TRACE(WARNING, "No bootstrap finished after %d seconds, retrying...",
                        kBootstrapTimeoutS);
            Lwm2mCore_SetBootstrapStatus(context, kBootstrapFailed);
            return;
        case kBootstrapFailed:
            return recover(context);
        case kTryExistingServers:
        case kBootstrapped:
        case kStopped:
            return;
    }
    AGENT_TRACE(ERROR, "Unhandled bootstrap state %d\n", context->status);
}

bool Lwm2m_BootstrapFromSmartCard() {
    AGENT_TRACE(DEBUG, "Lwm2m_BootstrapFromSmartCard\n");
    return false;
}

bool Lwm2m_BootstrapFromFactory(const Lwm2mCoreContext* context) {
    const bool is_provided = Lwm2mCore_GetFactoryBootstrapFlag(context);
    AGENT_TRACE(DEBUG, "Lwm2m_BootstrapFromFactory: %s\n", is_provided ? "True" : "False");
    return is_provided;
}

void Lwm2m_RegisterBootstrapEndpoint(Lwm2mCoreContext* context) {
    Lwm2mCore_AddEndpoint(context, "/bs", [](const Request& request, Response* response) {
        response->code = finish_bootstrap(request);
        return kFailed;  // as for every code but 200
    });
}
