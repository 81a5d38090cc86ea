/*
 * Finds and changes instances of Security, Server and Access Control for the engine. A caller
 * passes the object; the instance is looked up by its own id or by short server id, changed in
 * memory and, for what has to last, handed to the object's `store`. Carrier values and access
 * rights are both lists of 16-bit values by id, which `set_entry` keeps within a given size. The
 * context also holds two pointers into the access control list, so a change to that list has to be
 * followed by `refresh_acl_shortcuts`.
 */
#include "dataservices/iot_app/lwm2m/engine/instances.h"

#include <bit>

IOTAPP_LOG_SOURCE("objects");

using namespace lwm2m_client;

namespace {

// A missing entry reads as 0: an account that was never marked is not bootstrapped, and a server
// without a hold-off entry has a time of 0. Callers cannot tell a missing entry from a stored 0.
std::uint16_t entry_or_zero(lwm2m_resinst_u16* list, std::uint16_t id) {
    const lwm2m_resinst_u16* const entry = lwm2m_resinst_list_find(list, id);
    return entry != nullptr ? entry->value : 0;
}

// The mark is an entry of the carrier list, so it is stored with the instance, and
// `get_serverobj_isbootstrapped` reads it back from there.
void mark_bootstrapped(lwm2m_object& security, security_instance& instance) {
    set_entry(&instance.carrier, kSecurityBootstrappedEntry, 1, kMostCarrierEntries);
    security.store(&instance);
}

}  // namespace

char* get_server_uri(lwm2m_object* security, std::uint16_t instance_id) {
    if (security == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return nullptr;
    }
    const auto* const instance = security->find<security_instance>(instance_id);
    return instance != nullptr ? lwm2m_strdup(instance->uri) : nullptr;
}

bool get_serverobj_isbootstrapped(lwm2m_object* security, std::uint16_t instance_id) {
    const auto* const instance =
        security != nullptr ? security->find<security_instance>(instance_id) : nullptr;
    if (instance == nullptr) {
        LWM2M_LOG(ERROR, "NO INSTANCE FOUND FOR secObjInstID -> %d ", instance_id);
        return false;
    }
    return entry_or_zero(instance->carrier, kSecurityBootstrappedEntry) != 0;
}

void update_isbootstrap_feild_for_security_instance(lwm2m_object* security,
                                                    std::uint16_t instance_id) {
    auto* const instance =
        security != nullptr ? security->find<security_instance>(instance_id) : nullptr;
    if (instance == nullptr) {
        LWM2M_LOG(ERROR, "In fun [%s] instance list is NULL", __func__);
        return;
    }
    mark_bootstrapped(*security, *instance);
}

void update_security_isbootstrap_flag(lwm2m_object* security) {
    if (security == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return;
    }
    for (security_instance& instance : security->all<security_instance>()) {
        if (instance.uri != nullptr && !instance.is_bootstrap)
            mark_bootstrapped(*security, instance);
    }
}

void update_isRegistered_for_server(lwm2m_object* servers, std::uint16_t short_id,
                                    bool is_registered) {
    server_instance* const instance = find_server_instance(servers, short_id);
    // Covers a null `servers` too, for which the search finds nothing, so the object is there for
    // the store below.
    if (instance == nullptr) return;
    // The end of a registration writes 0 and leaves the entry in its place.
    set_entry(&instance->carrier, kServerRegisteredEntry, is_registered, kMostCarrierEntries);
    servers->store(instance);
}

std::uint32_t get_serverobj_hold_off_time(lwm2m_object* servers, std::uint16_t instance_id) {
    const auto* const instance =
        servers != nullptr ? servers->find<server_instance>(instance_id) : nullptr;
    return instance != nullptr ? entry_or_zero(instance->carrier, kServerHoldOffEntry) : 0;
}

acl_instance* acc_ctrl_add_instance(lwm2m_object* access, std::uint16_t instance_id,
                                    std::uint16_t object_id, std::uint16_t object_instance_id,
                                    std::uint16_t owner, bool with_entry, std::uint16_t rights) {
    if (access == nullptr || access->find(instance_id) != nullptr) return nullptr;
    auto* const instance = access->add<acl_instance>(instance_id);
    if (instance == nullptr) return nullptr;
    instance->object_id = object_id;
    instance->object_instance_id = object_instance_id;
    instance->owner = owner;
    // Without `with_entry` there is nothing to add, so nothing can fail here. The rights go in
    // before the store, so that the first write already has them.
    const bool is_whole = !with_entry || prv_add_ac_val(instance, owner, rights);
    // A failure must not leave an instance in memory that flash does not have. The entries are a
    // list of their own and are freed first, while `instance` can still be read.
    if (!is_whole || access->store(instance) != 0) {  // there is nothing on flash to delete
        lwm2m_idlist_free(instance->entries);
        lwm2m_free(access->take(instance_id));
        return nullptr;
    }
    // The new instance may now be the head of the list, or the first in it that governs an
    // instance.
    refresh_acl_shortcuts(context(), access);
    return instance;
}

int prv_add_ac_val(acl_instance* instance, std::uint16_t short_id, std::uint16_t rights) {
    if (instance == nullptr) return 0;
    return set_entry(&instance->entries, short_id, rights, kMostAccessEntries);
}

int prv_remove_ac_val(acl_instance* instance, std::uint16_t short_id) {
    return instance != nullptr ? lwm2m_resinst_list_remove(&instance->entries, short_id) : 0;
}

// Each of the four bits counts 1, whichever it is: 19, which is read, write and create, gives 2.
int acc_ctrl_count_rights(std::uint16_t rights) {
    return std::popcount<unsigned>(rights &
                                   (kRightRead | kRightWrite | kRightExecute | kRightDelete));
}

server_instance* lwm2m_client::find_server_instance(lwm2m_object* servers, std::uint16_t short_id) {
    if (servers == nullptr) return nullptr;
    // The short id is a value inside the instance and not the id it is listed under, so `find`
    // cannot be used. The first match wins.
    for (server_instance& instance : servers->all<server_instance>()) {
        if (instance.short_id == short_id) return &instance;
    }
    return nullptr;
}

int lwm2m_client::count_accounts(const lwm2m_object& security, std::uint16_t short_id) {
    int count = 0;
    for (const security_instance& account : security.all<security_instance>()) {
        count += !account.is_bootstrap && account.short_id == short_id;
    }
    return count;
}

void lwm2m_client::refresh_acl_shortcuts(lwm2m_context* context, lwm2m_object* access) {
    if (context == nullptr) return;
    context->acl_head = access != nullptr ? static_cast<acl_instance*>(access->instances) : nullptr;
    // Stays null when the list has only rules for creating. If instances 0 and 1 are such rules
    // and 2 governs an instance, `acl_head` points to 0 and this one to 2.
    context->acl_instance_head = nullptr;
    for (acl_instance& instance : each(context->acl_head)) {
        if (instance.object_instance_id == kNoId) continue;
        context->acl_instance_head = &instance;
        return;
    }
}

int lwm2m_client::set_entry(lwm2m_resinst_u16** list, std::uint16_t id, std::uint16_t value,
                            std::uint16_t most) {
    // Only a new id needs room. With 4 of 4 places taken, a fifth id is refused, while the value
    // of one already listed can still be changed.
    if (lwm2m_idlist_find(*list, id) == nullptr && lwm2m_idlist_count(*list) >= most) return 0;
    return lwm2m_resinst_list_set_u16(list, id, value);
}
