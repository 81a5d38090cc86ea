// What the bootstrap server says: discover, write, delete and finish.
#include <span>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/bootstrap.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/hooks.h"
#include "dataservices/iot_app/lwm2m/engine/reading.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/retries.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("bootstrap");

using namespace lwm2m_client;

namespace {

// These two pass over the server whose command is being served, whatever id it shares.
void prv_tagServer(lwm2m_context* context, std::uint16_t short_id) {
    for (lwm2m_server* list : {context->bootstrap_servers, context->servers}) {
        lwm2m_server* const server = lwm2m_idlist_find(list, short_id);
        if (server != nullptr && server != context->current_server) server->is_tagged = true;
    }
}

void prv_tagAllServer(lwm2m_context* context, const lwm2m_server* kept) {
    for (lwm2m_server* list : {context->bootstrap_servers, context->servers}) {
        for (lwm2m_server& server : each(list)) server.is_tagged = &server != kept;
    }
}

// ---- Writing

std::uint8_t write_instances(lwm2m_context* context, const lwm2m_uri& path, std::uint16_t format,
                             const coap_message& request) {
    if (request.payload_length == 0) return coap::kBadRequest;
    lwm2m_value* instances = nullptr;
    const int count =
        value_parse(&path, request.payload, request.payload_length, format, &instances);
    if (count == 0) return coap::kInternalError;

    std::uint8_t result = coap::kChanged;
    for (const lwm2m_value& instance : std::span(instances, count)) {
        lwm2m_uri made = path;
        result = object_createInstance(context, &made, &instance, true);
        if (result == coap::kCreated) result = coap::kChanged;
        if (result != coap::kChanged) break;
    }
    value_array_free(count, instances);
    return result;
}

bool has_bootstrap_flag(std::span<const lwm2m_value> resources) {
    constexpr std::uint16_t kIsBootstrap = 1;
    return std::ranges::any_of(resources, [](const lwm2m_value& value) {
        bool is_bootstrap = false;
        return value.id == kIsBootstrap && value_get_bool(&value, &is_bootstrap) == 1 &&
               is_bootstrap;
    });
}

// What a write to the accounts is about.
struct Accounts {
    bool has_own;     // that of the bootstrap server itself
    bool has_second;  // for bootstrap; the client cannot start with two of them
};

Accounts accounts_in(const lwm2m_context& context, const lwm2m_uri& path, std::uint16_t format,
                     const coap_message& request) {
    if (path.object_id != kSecurityObject) return {};
    const std::uint16_t own = context.current_server->security_instance_id;
    Accounts found{path.has(LWM2M_URI_INSTANCE) && path.instance_id == own, false};
    lwm2m_value* values = nullptr;
    const int count = value_parse(&path, request.payload, request.payload_length, format, &values);
    for (const lwm2m_value& value : std::span(values, count)) {
        const bool is_instance = value.type == LWM2M_TYPE_OBJECT_INSTANCE;
        const std::uint16_t id = is_instance ? value.id : path.instance_id;
        const std::span resources =
            is_instance ? std::span(value.value.children.array, value.value.children.count)
                        : std::span(&value, 1);
        found.has_own |= is_instance && id == own;
        found.has_second |= id != own && has_bootstrap_flag(resources);
    }
    value_array_free(count, values);
    return found;
}

std::uint8_t write(lwm2m_context* context, const lwm2m_uri& path, const coap_message& request) {
    const std::uint16_t format = utils_acceptContentType(request.content_format);
    if (format == LWM2M_CONTENT_UNSUPPORTED) return coap::kUnsupportedFormat;
    const Accounts accounts = accounts_in(*context, path, format, request);
    if (accounts.has_second) return coap::kBadRequest;
    // Until the finish, a restart would no longer find the way back to the bootstrap server.
    if (accounts.has_own && !replace_file(kUnfinishedFile, {})) return coap::kInternalError;
    if (!path.has(LWM2M_URI_INSTANCE)) return write_instances(context, path, format, request);
    return object_write(context, &path, format, &request, request.payload, request.payload_length,
                        coap::kPut, true);
}

// ---- Deleting

// Deletes the instances that do not stay, until one fails.
template <class Instance, class Stays>
std::uint8_t delete_others(lwm2m_context* context, const lwm2m_object& object, Stays stays) {
    for (;;) {
        auto* instance = static_cast<const Instance*>(object.instances);
        while (instance && stays(*instance)) instance = static_cast<Instance*>(instance->next);
        if (instance == nullptr) return coap::kDeleted;
        const lwm2m_uri path = path_of(object.id, instance->id);
        const std::uint8_t result = object_delete_bootstrap(context, &path);
        if (result != coap::kDeleted) return result;
    }
}

std::uint8_t delete_other_accounts(lwm2m_context* context, const lwm2m_object& security) {
    const lwm2m_server* const own = context->current_server;
    const std::uint8_t result = delete_others<security_instance>(
        context, security, [=](const auto& one) { return one.id == own->security_instance_id; });
    prv_tagAllServer(context, own);
    return result;
}

std::uint8_t delete_account(lwm2m_context* context, const lwm2m_uri& path) {
    const lwm2m_object* const security = lwm2m_idlist_find(context->objects, kSecurityObject);
    if (security == nullptr) return coap::kNotFound;
    if (!path.has(LWM2M_URI_INSTANCE)) return delete_other_accounts(context, *security);
    if (path.instance_id == context->current_server->security_instance_id)
        return coap::kMethodNotAllowed;
    const auto* const account = security->find<security_instance>(path.instance_id);
    if (account == nullptr) return coap::kNotFound;
    const std::uint16_t short_id = account->short_id;
    const std::uint8_t result = object_delete_bootstrap(context, &path);
    if (result == coap::kDeleted) prv_tagServer(context, short_id);
    return result;
}

std::uint8_t remove(lwm2m_context* context, const lwm2m_uri& path, const coap_message& request) {
    if (path.has(LWM2M_URI_RESOURCE)) return coap::kBadRequest;
    if (!is_client_object(path.object_id)) {
        lwm2m_info message =
            describe_request(LWM2M_MSG_DELETE, path, *context->current_server, request);
        // Without applications nobody would answer, and there is nothing to delete.
        if (hooks.send_to_applications == nullptr) return coap::kDeleted;
        return tell_applications(&message) == 0 ? kAnswerLater : +coap::kInternalError;
    }
    const std::uint8_t result = path.object_id == kSecurityObject
                                    ? delete_account(context, path)
                                    : object_delete_bootstrap(context, &path);
    prv_refreshServerList(context);
    return result;
}

std::uint8_t empty_object(lwm2m_context* context, const lwm2m_object& object, bool has_failed) {
    if (object.id == kSecurityObject) return delete_other_accounts(context, object);
    if (object.id == kServerObject) {
        if (has_failed) return coap::kDeleted;
        const std::uint16_t own = context->current_server->id;
        return delete_others<server_instance>(context, object,
                                              [=](const auto& one) { return one.short_id == own; });
    }
    const lwm2m_uri path = path_of(object.id);
    const std::uint8_t result = object_delete_bootstrap(context, &path);
    return result == coap::kMethodNotAllowed ? +coap::kDeleted : result;
}

// ---- Finishing

// Whom the client can turn to afterwards. An account in the bootstrap server's place has no record.
struct Aims {
    bool has_server, has_bootstrap_server;
};

Aims find_aims(lwm2m_object* security, lwm2m_object* servers) {
    Aims found{};
    for (const security_instance& account : security->all<security_instance>()) {
        found.has_bootstrap_server |= account.is_bootstrap;
        const lwm2m_instance* const instance = prv_findServerInstance(servers, account.short_id);
        lwm2m_server described{};
        found.has_server |= !account.is_bootstrap && instance != nullptr &&
                            prv_getMandatoryInfo(servers, instance->id, &described) == 0;
    }
    return found;
}

// Bootstraps in a row that have given no server. The bootstrap server is asked again at once, as it
// may be another one by now, but only so often within `longest_pause`.
constexpr int kMostVainBootstraps = 3;
struct {
    int count;
    std::uint32_t last_time;
} vain;

bool may_ask_at_once(std::uint32_t now) {
    if (now >= later(vain.last_time, longest_pause())) vain.count = 0;
    return vain.count < kMostVainBootstraps;
}

// A record that is older than the bootstrap learns what was written over its instances, or in their
// place, and its server hears what is new of it.
void follow_instances(lwm2m_context* context) {
    lwm2m_object* const security = lwm2m_idlist_find(context->objects, kSecurityObject);
    lwm2m_object* const servers = lwm2m_idlist_find(context->objects, kServerObject);
    for (lwm2m_server& server : each(context->servers)) {
        const auto* const account = security->find<security_instance>(server.security_instance_id);
        const lwm2m_instance* const instance = prv_findServerInstance(servers, server.id);
        const std::uint32_t old_lifetime = server.lifetime;
        const std::uint8_t old_binding = server.binding;
        if (account == nullptr || account->short_id != server.id || instance == nullptr ||
            prv_getMandatoryInfo(servers, instance->id, &server) != 0 ||
            prv_getDefMinMaxPeriod(servers, instance->id, &server) != 0) {
            server.is_tagged = true;
        }
        if (server.lifetime != old_lifetime) server.changes |= kLifetimeChanged | kUpdateNeeded;
        if (server.binding != old_binding) server.changes |= kBindingChanged | kUpdateNeeded;
    }
    lwm2m_client_data.pending_short_id = 0;
}

std::uint8_t carry_out(lwm2m_context* context, const lwm2m_uri& path, const coap_message& request,
                       coap_message* response) {
    if (request.code == coap::kPut) return write(context, path, request);
    if (request.code == coap::kDelete) return remove(context, path, request);
    if (request.code != coap::kGet || path.has(LWM2M_URI_INSTANCE) || !asks_for_links(request))
        return coap::kBadRequest;
    return bootstrap_discover(context, path.object_id, response);
}

// One that was made in this life is for the next start: the bootstrap that ends now has not known
// its object.
void conclude_rebootstrap_request() {
    const Lock lock(application_mutex);
    if (!lwm2m_client_data.applications.has_asked_for_rebootstrap) efs_unlink(kRebootstrapFile);
}

}  // namespace

std::uint8_t bootstrap_handleCommand(lwm2m_context* context, lwm2m_uri* path, lwm2m_server* server,
                                     const coap_message* request, coap_message* response) {
    if (!context || !path || !server || !request || !response) {
        LWM2M_LOG(ERROR, "   Passed  Argument  for bootstrap_handleCommand is NULL");
        return coap::kInternalError;
    }
    if (const std::uint8_t refusal = prv_checkServerStatus(server)) return refusal;
    const Serving serving(context, server);
    acknowledge(server);

    const std::uint8_t result = carry_out(context, *path, *request, response);
    if (result != coap::kDeleted && result != coap::kChanged) return result;
    if (server->status != STATE_BS_PENDING) {
        server->status = STATE_BS_PENDING;
        set_state(context, STATE_BOOTSTRAPPING);
    }
    return result;
}

std::uint8_t bootstrap_handleDeleteAll(lwm2m_context* context, coap_session_id session) {
    lwm2m_server* const server = utils_bootstrapServerBySession(context, session);
    if (server == nullptr) return kNoAnswer;
    if (const std::uint8_t refusal = prv_checkServerStatus(server)) return refusal;
    lwm2m_info message{};
    message.msg_type = LWM2M_MSG_DELETE_ALL;
    if (tell_applications(&message) != 0) return coap::kInternalError;

    const Serving serving(context, server);
    acknowledge(server);
    std::uint8_t result = coap::kDeleted;  // or the first failure
    for (const lwm2m_object& object : each(context->objects)) {
        const std::uint8_t own = empty_object(context, object, result != coap::kDeleted);
        if (result == coap::kDeleted) result = own;
    }
    vote(context, server);
    prv_refreshServerList(context);
    return result;
}

std::uint8_t bootstrap_handleFinish(lwm2m_context* context, coap_session_id session) {
    LWM2M_LOG(HIGH, " Bootstrap FINISH");
    lwm2m_server* const server = utils_bootstrapServerBySession(context, session);
    if (server == nullptr || server->status != STATE_BS_PENDING) return kNoAnswer;

    lwm2m_object* const security = lwm2m_idlist_find(context->objects, kSecurityObject);
    const Aims aims = find_aims(security, lwm2m_idlist_find(context->objects, kServerObject));
    const std::uint32_t now = lwm2m_gettime();
    if (!aims.has_server && !(aims.has_bootstrap_server && may_ask_at_once(now)))
        return acknowledge(server), coap::kNotAcceptable;
    vain = {aims.has_server ? 0 : vain.count + 1, now};
    for (lwm2m_instance& account : security->all()) {
        if (security->store(&account) != 0) return coap::kInternalError;  // its keys, above all
    }
    update_isbootstrap_feild_for_security_instance(security, server->security_instance_id);
    server->is_bootstrapped = aims.has_server && get_serverobj_isbootstrapped(
                                                     security, server->security_instance_id) != 0;
    follow_instances(context);
    prv_refreshServerList(context);
    registration_update(context, 0, true);  // to those that have stayed
    conclude_rebootstrap_request();
    // Or a restart would forget these accounts too.
    if (aims.has_server) efs_unlink(kUnfinishedFile);
    server->status = STATE_BS_FINISHED;
    acknowledge(server);
    for (lwm2m_server& other : each(context->servers)) {
        if (!cfg_info.per_regstatus_feat) break;
        other.is_bootstrapped = get_serverobj_isbootstrapped(security, other.security_instance_id);
        persist_status(&other);
    }
    // The account may have become another server's, whose record is made when this one has gone.
    const auto* const own = security->find<security_instance>(server->security_instance_id);
    server->is_tagged = own == nullptr || !own->is_bootstrap;
    raise(LWM2M_STEP_IND);
    return coap::kChanged;
}

std::uint8_t prv_checkServerStatus(lwm2m_server* server) {
    if (server == nullptr) {
        LWM2M_LOG(ERROR, "  Passed  Argument for prv_checkServerStatus  is NULL");
        return coap::kInternalError;
    }
    if (server->status == STATE_BS_HOLD_OFF || server->status == STATE_BS_INITIATED)
        server->status = STATE_BS_PENDING;
    return server->status == STATE_BS_PENDING || server->status == STATE_DEREGISTERED ? 0
                                                                                      : kNoAnswer;
}

void lwm2m_client::acknowledge(lwm2m_server* server) {
    server->acknowledgement_time = lwm2m_gettime();
    persist_status(server);
}

std::uint8_t lwm2m_client::bootstrap_discover(lwm2m_context* context, std::uint16_t object_id,
                                              coap_message* response) {
    LWM2M_LOG(HIGH, " Discover for %d", object_id);
    std::uint8_t* links = nullptr;
    std::size_t length = 0;
    std::uint8_t result = object_bs_discover(context, object_id, &links, &length);
    if (result == coap::kEmpty) result = coap::kInternalError;  // too many links
    LWM2M_LOG(HIGH, " Response %u.%02u recieved for discover", result >> 5, result & 31);
    if (result != coap::kContent) return result;
    coap_set_content_format(response, LWM2M_CONTENT_LINK);
    coap_set_payload(response, links, length);
    return result;
}
