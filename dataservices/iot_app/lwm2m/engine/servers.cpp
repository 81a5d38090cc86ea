// The lists of server records, their sessions and their waits.
#include "dataservices/iot_app/lwm2m/engine/servers.h"

#include <optional>
#include <utility>

#include "core/securemsm/random/random.h"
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

constexpr std::uint32_t kHour = 3600;

// Out of the list; null when none is left.
lwm2m_server* take_tagged(lwm2m_server** link) {
    while (*link != nullptr && !(*link)->is_tagged) link = &(*link)->next;
    return *link != nullptr ? std::exchange(*link, (*link)->next) : nullptr;
}

void delete_object_instance(lwm2m_context* context, std::uint16_t object_id,
                            std::uint16_t instance_id) {
    const lwm2m_uri path = path_of(object_id, instance_id);
    if (!is_client_object(object_id)) {
        lwm2m_info message{};
        message.msg_type = LWM2M_MSG_DELETE;
        message.obj_mask = path.flags;
        message.object_id = object_id;
        message.instance_id = instance_id;
        tell_applications(&message);
    } else if (delete_instance(context, object_id, instance_id) == coap::kDeleted) {
        observe_delete(context, &path);
    }
    LWM2M_LOG(HIGH, "REMOVED object\t%d instance %d", object_id, instance_id);
}

// By how much the pauses grow.
std::uint32_t growth() {
    const bool is_set = cfg_info.reg_retry_maxtimeout != 0 && cfg_info.reg_retry_exponent != 0;
    return is_set ? cfg_info.reg_retry_exponent : 2;
}

// None when the next cycle is to bring the next attempt, or a bootstrap.
std::optional<std::uint32_t> next_retry(lwm2m_server& server, lwm2m_server_status waiting) {
    const std::uint32_t last_s = server.retry_timeout;
    if (cfg_info.reg_retry_maxtimeout != 0) {
        if (last_s >= cfg_info.reg_retry_maxtimeout) return {};
        if (last_s != 0)
            return std::min<std::uint64_t>(std::uint64_t{last_s} * growth(), UINT32_MAX);
        return cfg_info.reg_retry_timeout != 0 ? cfg_info.reg_retry_timeout : next_pause(0);
    }
    if (waiting != STATE_REG_RETRYING) return {};
    const std::uint32_t next_s = next_pause(last_s), longest_s = longest_pause();
    if (server.bootstrap_if_registration_fails && next_s >= std::min(longest_s, kHour)) {
        if (longest_s <= kHour) return {};
        // The bootstrap is a long cycle away, and the server may be back before.
        const std::uint32_t now = lwm2m_gettime();
        if (server.next_cycle_time == 0) server.next_cycle_time = later(now, longest_s);
        if (later(now, next_s) >= server.next_cycle_time) return {};
    }
    if (next_s < longest_s) return next_s;
    // A fleet would come back together after each pause that a short cycle cuts.
    return secure_random_range(longest_s - longest_s / 2, longest_s);
}

constexpr std::uint16_t kOtherServers = 0;  // the id of their entry

// The first server with the most rights. Where only the entry for all the others has any, that is
// any that is left, or that entry's id; none when there are no rights.
std::optional<std::uint16_t> find_heir(const lwm2m_context& context, const acl_instance& instance,
                                       std::uint16_t removed_id) {
    std::optional<std::uint16_t> heir;
    int most = 0;
    bool is_open = false;
    for (const lwm2m_resinst_u16& entry : each(instance.entries)) {
        const int rights = acc_ctrl_count_rights(entry.value);
        if (entry.id == kOtherServers) is_open = rights != 0;
        if (entry.id == kOtherServers || rights <= most) continue;
        most = rights;
        heir = entry.id;
    }
    if (heir || !is_open) return heir;
    for (const lwm2m_server& server : each(context.servers)) {
        if (server.id != removed_id) return server.id;
    }
    return kOtherServers;
}

void remove_from_acl(lwm2m_context* context, lwm2m_object& access, acl_instance& instance,
                     std::uint16_t short_id) {
    const bool had_entry = prv_remove_ac_val(&instance, short_id) != 0;
    if (had_entry) LWM2M_LOG(HIGH, "REMOVED ACL resource instance %d", short_id);
    const bool was_owner = instance.owner == short_id;
    if (was_owner) {
        const auto heir = find_heir(*context, instance, short_id);
        if (!heir) {
            const std::uint16_t id = instance.id;
            delete_object_instance(context, instance.object_id, instance.object_instance_id);
            return delete_object_instance(context, kAccessControlObject, id);
        }
        instance.owner = *heir;
    }
    if (had_entry || was_owner) call(access.store, &instance);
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
        LWM2M_LOG(HIGH, "Deleting the server with short id -> %d", server->id);
        prv_deleteServer(server, context);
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
    update_acl_for_removed_server(context, server->id);
    lwm2m_psm_node_remove(context, {LWM2M_PSM_SERVER, server->id});
    if (context->current_server == server) context->current_server = nullptr;
    free_server(server);
}

void update_acl_for_removed_server(lwm2m_context* context, std::uint16_t short_id) {
    lwm2m_object* const access = lwm2m_idlist_find(context->objects, kAccessControlObject);
    if (access == nullptr) return;
    // By id, since any of them may be deleted on the way.
    for (lwm2m_instance* instance = context->acl_instance_head; instance != nullptr;) {
        const std::uint16_t id = instance->id;
        remove_from_acl(context, *access, *static_cast<acl_instance*>(instance), short_id);
        for (instance = access->instances; instance != nullptr && instance->id <= id;) {
            instance = instance->next;
        }
    }
    refresh_acl_shortcuts(context, access);
}

void prv_closeServerSession(lwm2m_server* server) {
    if (server == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    if (server->linking == Linking::kDone) server->linking = Linking::kIdle;
    const coap_session_id session = std::exchange(server->session, 0);
    if (session == 0) return;
    dxi_Coap_Close_Connection(session);
    dxi_Coap_Destroy_Session(session);

    if (server->status == STATE_REG_PENDING || server->status == STATE_DEREG_PENDING) {
        server->status = STATE_DEREGISTERED;
    } else if (server->status == STATE_REG_UPDATE_PENDING) {
        server->status = STATE_REGISTERED;
        server->changes |= kUpdateNeeded | server->changes_on_the_way;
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

void doubt_registration(lwm2m_server& server) {
    constexpr std::uint32_t kPauseSeconds = 600;
    const std::uint32_t now = lwm2m_gettime();
    const bool is_again = server.doubt_time != 0 && now - server.doubt_time < kPauseSeconds;
    server.is_doubted = is_again;
    if (is_again || !is_registered(server)) return;
    server.doubt_time = now;
    want_update(server, kUpdateNeeded);
}

std::uint32_t due_time(const lwm2m_server& server) {
    constexpr std::uint32_t kLeastLeadSeconds = 5;
    switch (server.status) {
        case STATE_DEREGISTERED:  // by its own wish, for a time
            return later(server.retry_start, disable_seconds(server));
        case STATE_REGISTERED: {
            const std::uint32_t end = registration_end(server);
            if (server.update_due > lwm2m_gettime()) return std::min(server.update_due, end);
            // One that has failed in the last tenth is followed by a new registration.
            if (server.update_sent) return end;
            return end - std::min(end, std::max(server.lifetime / 10, kLeastLeadSeconds));
        }
        case STATE_REG_FAILED:
        case STATE_BS_FAILED:  // only a module that sleeps between has reason to wait for a cycle
            if (context() == nullptr || may_sleep(*context())) return server.next_cycle_time;
            return std::min(server.next_cycle_time, later(server.retry_start, kHour));
        case STATE_BS_HOLD_OFF:
            return server.next_cycle_time;
        default:
            return later(server.retry_start, server.retry_timeout);
    }
}

std::uint32_t longest_pause() {
    const std::uint32_t cycle_s = cfg_info.wait_time_to_trigger_next_reg_cycle;
    return may_sleep(*context()) ? cycle_s : std::min(cycle_s, kHour);
}

std::uint32_t next_pause(std::uint32_t last_s) {
    constexpr std::uint32_t kShortestSeconds = 30;
    const std::uint64_t next_s = 2ull * last_s;
    if (next_s < kShortestSeconds)
        return secure_random_range(kShortestSeconds, 2 * kShortestSeconds - 1);
    return std::min<std::uint64_t>(next_s, UINT32_MAX);
}

bool schedule_retry(lwm2m_server* server, lwm2m_server_status waiting) {
    const std::optional<std::uint32_t> pause_s = next_retry(*server, waiting);
    if (!pause_s) return false;
    server->status = waiting;
    server->retry_start = lwm2m_gettime();
    server->retry_timeout = *pause_s;
    raise(LWM2M_STEP_IND);  // which lowers its time-out to the end of this wait
    return true;
}

void retry_at_once(lwm2m_server& server) {
    const std::uint32_t now = lwm2m_gettime();
    const bool has_failed = server.status == STATE_BS_FAILED;
    const bool is_waiting =
        has_failed || server.status == STATE_REG_RETRYING || server.status == STATE_BS_REG_RETRING;
    if (!is_waiting || due_time(server) <= now) return;
    if (has_failed) {
        server.update_pause_s /= 2;
        server.next_cycle_time = now;
    } else {
        server.retry_timeout /= growth();
        server.retry_start = now - std::min(now, server.retry_timeout);
    }
}

void fail_server(lwm2m_server* server, lwm2m_server_status failed) {
    server->retry_timeout = server->retry_start = 0;
    // Without a data call the server has not failed. It is asked again over the next one.
    if (!has_address(context(), server)) return void(server->status = STATE_DEREGISTERED);
    server->status = failed;
    const std::uint32_t now = lwm2m_gettime();
    // A fleet that was refused together comes back apart.
    server->retry_start = now - std::min(now, secure_random_range(0, kHour / 2));
    const bool is_second = server->next_cycle_time != 0 && failed == STATE_REG_FAILED;
    if (is_second && now < server->next_cycle_time) return;  // it was asked before its time
    // Without another cycle the bootstrap comes at once.
    server->next_cycle_time = is_second && server->bootstrap_if_registration_fails
                                  ? 0
                                  : later(now, cfg_info.wait_time_to_trigger_next_reg_cycle);
}

}  // namespace lwm2m_client
