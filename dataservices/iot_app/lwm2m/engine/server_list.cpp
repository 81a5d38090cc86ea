// The server records follow the Security and Server objects.
#include <cstring>
#include <utility>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/engine/instances.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("objects");

using namespace lwm2m_client;

namespace {

std::uint8_t flags_of(const char* letters) {
    return utils_bindingToFlags(letters, std::strlen(letters));
}

bool has_record(const lwm2m_context& context, std::uint16_t security_instance_id) {
    for (lwm2m_server* list : {context.bootstrap_servers, context.servers}) {
        for (const lwm2m_server& server : each(list)) {
            if (server.security_instance_id == security_instance_id) return true;
        }
    }
    return false;
}

bool describe_server(lwm2m_object* servers, lwm2m_server& server) {
    const lwm2m_instance* const instance = prv_findServerInstance(servers, server.id);
    if (instance == nullptr || prv_getMandatoryInfo(servers, instance->id, &server) != 0 ||
        prv_getDefMinMaxPeriod(servers, instance->id, &server) != 0) {
        return false;
    }
    lwm2m_load_version(server.id, &server.version);
    return true;
}

bool is_bootstrapped(lwm2m_object* security, const security_instance& account) {
    if (!cfg_info.per_bootstrap_feat) return false;
    if (is_carrier_mode() && !lwm2m_idlist_find(account.carrier, kSecurityBootstrappedEntry)) {
        LWM2M_LOG(HIGH, "No bootstrapped flag for SSID[%d], taken as not bootstrapped",
                  account.short_id);
    }
    return get_serverobj_isbootstrapped(security, account.id);
}

// Whether it was different.
template <class Value>
bool take(Value& to, Value from) {
    return std::exchange(to, from) != from;
}

const server_instance* instance_of(lwm2m_object* servers, std::uint16_t instance_id) {
    return servers != nullptr ? servers->find<server_instance>(instance_id) : nullptr;
}

}  // namespace

int object_update_lifetime(lwm2m_context* context) {
    if (context == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    lwm2m_object* const security = lwm2m_idlist_find(context->objects, kSecurityObject);
    lwm2m_object* const servers = lwm2m_idlist_find(context->objects, kServerObject);
    if (security == nullptr || servers == nullptr) {
        LWM2M_LOG(ERROR, "Cannot find either server [0x%x] or security [0x%x] object information",
                  word(servers), word(security));
        return -1;
    }

    int result = 0;
    for (const security_instance& account : security->all<security_instance>()) {
        if (has_record(*context, account.id)) continue;
        if (account.short_id == 0 && !account.is_bootstrap) return -1;
        heap::Ptr<lwm2m_server> server(
            static_cast<lwm2m_server*>(lwm2m_calloc(1, sizeof(lwm2m_server))));
        if (server == nullptr) return -1;
        server->id = account.short_id;
        server->security_instance_id = account.id;
        server->status = STATE_DEREGISTERED;
        server->version = cfg_info.version;
        server->is_bootstrapped = is_bootstrapped(security, account);

        if (account.is_bootstrap) {
            server->lifetime = account.hold_off_time;
            LWM2M_LOG(HIGH, "Lifetime of SSID[%d] is %d", server->id,
                      static_cast<int>(server->lifetime));
        } else if (!describe_server(servers, *server)) {
            result = -1;
            continue;
        }
        lwm2m_server*& list = account.is_bootstrap ? context->bootstrap_servers : context->servers;
        list = lwm2m_idlist_add(list, server.release());
        lwm2m_psm_node_add(context, {LWM2M_PSM_SERVER, account.short_id});
    }
    return result;
}

int object_UpdateServerList(lwm2m_context* context, std::uint16_t short_id) {
    if (context == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return -1;
    }
    lwm2m_server* const server = lwm2m_idlist_find(context->servers, short_id);
    if (server == nullptr) {
        LWM2M_LOG(ERROR, " ServerList not found in object_UpdateServerList");
        return -1;
    }
    lwm2m_object* const servers = lwm2m_idlist_find(context->objects, kServerObject);
    if (servers == nullptr) {
        LWM2M_LOG(ERROR, " ServerObjP is NULL");
        return -1;
    }

    bool has_changed = server->changes != 0;
    if (const server_instance* const instance = find_server_instance(servers, short_id)) {
        has_changed |= take(server->lifetime, instance->lifetime);
        has_changed |= take(server->disable_timeout, instance->disable_timeout);
        has_changed |= take(server->default_pmin, instance->default_pmin);
        has_changed |= take(server->default_pmax, instance->default_pmax);
        has_changed |= take(server->stores_notifications, instance->stores_notifications);
        raise(LOCATION_PMIN_UPDATED);
    }
    if (has_changed && cfg_info.enable_psm) {
        const int result = vote_for_server(context, short_id);
        LWM2M_LOG(HIGH, " PSM result  %d", result);
    }
    if (cfg_info.per_regstatus_feat) persist_status(server);
    lwm2m_client_data.pending_short_id = 0;
    return 0;
}

lwm2m_instance* prv_findServerInstance(lwm2m_object* servers, std::uint16_t short_id) {
    return find_server_instance(servers, short_id);
}

int prv_getMandatoryInfo(lwm2m_object* servers, std::uint16_t instance_id, lwm2m_server* server) {
    const server_instance* const instance = instance_of(servers, instance_id);
    if (instance == nullptr || server == nullptr) return -1;
    server->lifetime = instance->lifetime;
    LWM2M_LOG(HIGH, " Lifetime of SSID: %d is %d", server->id, static_cast<int>(server->lifetime));
    server->binding = flags_of(instance->binding);
    server->disable_timeout = instance->disable_timeout;
    server->stores_notifications = instance->stores_notifications;
    return server->binding != 0 ? 0 : -1;
}

int prv_getDefMinMaxPeriod(lwm2m_object* servers, std::uint16_t instance_id, lwm2m_server* server) {
    const server_instance* const instance = instance_of(servers, instance_id);
    if (instance == nullptr || server == nullptr) return -1;
    server->default_pmin = instance->default_pmin;
    server->default_pmax = instance->default_pmax;
    return 0;
}
