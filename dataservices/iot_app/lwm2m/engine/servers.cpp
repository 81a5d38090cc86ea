// The lists of server records, and their sessions.
#include "dataservices/iot_app/lwm2m/engine/servers.h"

#include <utility>

#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"

IOTAPP_LOG_SOURCE("servers");

using namespace lwm2m_client;

Steps lwm2m_client::steps;

namespace {

// Of a `ServerKey`, above the short server id. One of them is set, so that its word is never null.
constexpr std::uintptr_t kManagementKey = 0x10000, kBootstrapKey = 0x20000;

// Out of the list; null when none is left.
lwm2m_server* take_tagged(lwm2m_server** link) {
    while (*link != nullptr && !(*link)->is_tagged) link = &(*link)->next;
    return *link != nullptr ? std::exchange(*link, (*link)->next) : nullptr;
}

// Also one that a bootstrap has written beside the old one, or in another's place.
bool has_account(const lwm2m_context& context, std::uint16_t short_id) {
    const lwm2m_object* const security = lwm2m_idlist_find(context.objects, kSecurityObject);
    lwm2m_object* const servers = lwm2m_idlist_find(context.objects, kServerObject);
    return security != nullptr && find_server_instance(servers, short_id) != nullptr &&
           count_accounts(*security, short_id) != 0;
}

}  // namespace

int prv_refreshServerList(lwm2m_context* context) {
    if (context == nullptr) {
        LWM2M_LOG(ERROR, "Invalid input paramters - contextP[0x%x]", 0);
        return -1;
    }
    while (lwm2m_server* server = take_tagged(&context->bootstrap_servers)) {
        LWM2M_LOG(HIGH, "Deleting the boot strap server");
        prv_deleteServer(server, context);
    }
    for (lwm2m_server& server : each(context->bootstrap_servers)) server.version = cfg_info.version;
    while (lwm2m_server* server = take_tagged(&context->servers)) {
        const std::uint16_t short_id = server->id;
        LWM2M_LOG(HIGH, "Deleting the server with short id -> %d", short_id);
        prv_deleteServer(server, context);
        update_acl_for_removed_server(context, short_id, has_account(*context, short_id));
    }
    // A Security instance that makes no record does not keep the others from their servers.
    object_update_lifetime(context);
    return 0;
}

void prv_deleteServer(lwm2m_server* server, lwm2m_context* context) {
    if (server == nullptr || context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    LWM2M_LOG(HIGH, "GOT DELETE for SERVER ID %d", server->id);
    prv_closeServerSession(server);
    remove_observed_for_server(context, server);
    lwm2m_psm_node_remove(context, {LWM2M_PSM_SERVER, server->id});
    if (context->current_server == server) context->current_server = nullptr;
    free_server(server);
}

void prv_closeServerSession(lwm2m_server* server) {
    if (server == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    if (server->linking == Linking::kDone) server->linking = Linking::kIdle;
    const coap_session_id session = std::exchange(server->session, 0);
    if (session == 0) return;
    dxi_Coap_Close_Connection(session);
    dxi_Coap_Destroy_Session(session);

    if (server->status != STATE_REGISTERED && may_know_client(*server)) {
        server->status = STATE_REGISTERED;
        server->changes |= kUpdateNeeded | server->changes_on_the_way;
    } else if (server->status == STATE_REG_PENDING || server->status == STATE_DEREG_PENDING) {
        server->status = STATE_DEREGISTERED;
    }
}

void lwm2m_close_servers_context(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    for (lwm2m_server& server : each(context->servers)) {
        if (!server.is_connected()) continue;
        LWM2M_LOG(HIGH, "Closing COAP connection to shortID %d", server.id);
        prv_closeServerSession(&server);
    }
    delete_all_observations(context);
}

std::uint8_t clear_servers_registration(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), coap::kBadRequest;
    for (lwm2m_server& server : each(context->servers)) {
        if (server.status != STATE_REG_CONN_RETRYING && server.status != STATE_REG_RETRYING)
            continue;
        server.status = STATE_REG_FAILED;
    }
    for (lwm2m_server& server : each(context->bootstrap_servers)) server.is_bootstrapped = false;
    lwm2m_deregister(context);
    lwm2m_close_servers_context(context);
    if (context->bootstrap_servers == nullptr) return 0;
    LWM2M_LOG(HIGH, "BOOT Servere list is NULL %s", __func__);
    return coap::kBadRequest;
}

namespace lwm2m_client {

ServerKey::ServerKey(const lwm2m_context* context, const lwm2m_server* server)
    : word_(server->id | kManagementKey) {
    for (const lwm2m_server& other : each(context->bootstrap_servers)) {
        if (&other == server) word_ = server->id | kBootstrapKey;
    }
}

lwm2m_server* ServerKey::find(const lwm2m_context* context) const {
    if (context == nullptr) return nullptr;
    return lwm2m_idlist_find(
        (word_ & kBootstrapKey) != 0 ? context->bootstrap_servers : context->servers,
        static_cast<std::uint16_t>(word_));
}

lwm2m_server* find_record(const lwm2m_context* context, std::uint16_t short_id) {
    lwm2m_server* const bootstrap = lwm2m_idlist_find(context->bootstrap_servers, short_id);
    return bootstrap != nullptr ? bootstrap : lwm2m_idlist_find(context->servers, short_id);
}

void free_server(lwm2m_server* server) {
    free_object_lists(server);
    lwm2m_free(server->location);
    lwm2m_free(server);
}

const char* status_name(std::uint8_t status) {
    constexpr const char* kNames[] = {
        "STATE_DEREGISTERED",
        "STATE_REG_PENDING",
        "STATE_REGISTERED",
        "STATE_REG_FAILED",
        "STATE_REG_UPDATE_PENDING",
        "STATE_DEREG_PENDING",
        "STATE_BS_HOLD_OFF",
        "STATE_BS_INITIATED",
        "STATE_BS_PENDING",
        "STATE_BS_FINISHED",
        "STATE_BS_FAILED",
        "STATE_REG_CONN_RETRYING",
        "Unknown",
        "STATE_BS_CONN_RETRYING",
    };
    return status < std::size(kNames) ? kNames[status] : "Unknown";
}

void persist_status(lwm2m_server* server) { lwm2m_carrier_update_regstatus(server); }

void vote(lwm2m_context* context, const lwm2m_server* server) {
    if (!cfg_info.enable_psm) return;
    const int result = vote_for_server(context, server->id);
    LWM2M_LOG(HIGH, "PSM result  %d", result);
}

int note_message() {
    note_activity();
    lwm2m_client_data.last_message = lwm2m_client_data.last_activity;
    return vote_for_all(context());
}

void doubt_registration(lwm2m_server& server) {
    constexpr std::uint32_t kPauseSeconds = 600;
    const std::uint32_t now = lwm2m_gettime();
    const bool is_again = server.doubt_time != 0 && now - server.doubt_time < kPauseSeconds;
    server.is_doubted = is_again;
    if (is_again || !is_registered(server)) return;
    server.doubt_time = now;
    want_update(server, kUpdateNeeded);
}

}  // namespace lwm2m_client
