// Who inherits the access rights of a server that has been removed.
#include <optional>

#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"

IOTAPP_LOG_SOURCE("servers");

using namespace lwm2m_client;

namespace {

// Rights to create are weighed by that one bit, so they count 0 or 1. Rights to an instance count
// how many of read, write, execute and delete are set: 15 gives 4 for an instance, but 0 for
// creating.
int count_rights(const acl_instance& instance, std::uint16_t rights) {
    const bool is_for_creating = instance.object_instance_id == kNoId;
    return is_for_creating ? (rights & kRightCreate) != 0 : acc_ctrl_count_rights(rights);
}

// The first server with the most rights. Where only the entry for all the others has any, that is
// any that is left, or that entry's id; none when there are no rights.
std::optional<std::uint16_t> find_heir(const lwm2m_context& context, const acl_instance& instance,
                                       std::uint16_t removed_id) {
    std::optional<std::uint16_t> heir;
    int most = 0;
    bool is_open = false;
    for (const lwm2m_resinst_u16& entry : each(instance.entries)) {
        const int rights = count_rights(instance, entry.value);
        if (entry.id == kOtherServers) is_open = rights != 0;
        // Only a higher count displaces the heir so far, so the first of equals stays: with 2, 3
        // and 3 rights, the second entry inherits. As `most` starts at 0, an entry without rights
        // is never chosen.
        if (entry.id == kOtherServers || rights <= most) continue;
        most = rights;
        heir = entry.id;
    }
    if (heir || !is_open) return heir;
    // The removed server may still be in the context's list, so it is passed over.
    for (const lwm2m_server& server : each(context.servers)) {
        if (server.id != removed_id) return server.id;
    }
    return kOtherServers;
}

void delete_object_instance(lwm2m_context* context, std::uint16_t object_id,
                            std::uint16_t instance_id) {
    const lwm2m_uri path = path_of(object_id, instance_id);
    if (is_client_object(object_id)) {
        // When the client's own object refuses, neither observers nor applications are told, as
        // the instance is still there. For an application's object, the message below is all that
        // is done here.
        if (delete_instance(context, object_id, instance_id) != coap::kDeleted) return;
        observe_delete(context, &path);
    }
    lwm2m_info message{};
    message.msg_type = LWM2M_MSG_DELETE;
    message.obj_mask = path.flags;
    message.object_id = object_id;
    message.instance_id = instance_id;
    tell_applications(&message);
    LWM2M_LOG(HIGH, "REMOVED object\t%d instance %d", object_id, instance_id);
}

// A bootstrap may have given the place of the server's account to another one.
bool is_others_account(const lwm2m_context& context, const acl_instance& instance,
                       std::uint16_t short_id) {
    const bool is_for_creating = instance.object_instance_id == kNoId;
    if (instance.object_id != kServerObject || is_for_creating) return false;
    const server_instance* const own =
        find_server_instance(lwm2m_idlist_find(context.objects, kServerObject), short_id);
    // Without an account of its own, the server has no claim to the instance either. If its rights
    // name instance 1 but its account is now instance 3, instance 1 belongs to another server.
    return own == nullptr || own->id != instance.object_instance_id;
}

void remove_from_acl(lwm2m_context* context, lwm2m_object& access, acl_instance& instance,
                     std::uint16_t short_id) {
    // The entry has to go before `find_heir` looks through the list, or the server that leaves
    // could inherit from itself.
    const bool had_entry = prv_remove_ac_val(&instance, short_id) != 0;
    if (had_entry) LWM2M_LOG(HIGH, "REMOVED ACL resource instance %d", short_id);
    const bool was_owner = instance.owner == short_id;
    if (was_owner) {
        const auto heir = find_heir(*context, instance, short_id);
        if (!heir) {
            // Copied first, so that nothing is read from `instance` once the deletion below has
            // run.
            const std::uint16_t id = instance.id;
            // With nobody to inherit, the governed instance goes together with its access control.
            // Rights for creating name no instance to delete, and an account that is now another
            // server's has to stay.
            if (instance.object_instance_id != kNoId &&
                !is_others_account(*context, instance, short_id)) {
                delete_object_instance(context, instance.object_id, instance.object_instance_id);
            }
            return delete_object_instance(context, kAccessControlObject, id);
        }
        instance.owner = *heir;
    }
    // Instances in which the server had neither an entry nor the ownership are not written again.
    if (had_entry || was_owner) call(access.store, &instance);
}

}  // namespace

void update_acl_for_removed_server(lwm2m_context* context, std::uint16_t short_id, bool has_moved) {
    lwm2m_object* const access = lwm2m_idlist_find(context->objects, kAccessControlObject);
    if (access == nullptr) return;
    // By id, since any of them may be deleted on the way.
    for (lwm2m_instance* instance = access->instances; instance != nullptr;) {
        const std::uint16_t id = instance->id;
        acl_instance& rights = *static_cast<acl_instance*>(instance);
        // With `has_moved` the server lives on, so it loses only what it owns over a Server
        // instance that is no longer its account. Without it, each instance is cleared of the
        // server.
        const bool is_left =
            rights.owner == short_id && is_others_account(*context, rights, short_id);
        if (!has_moved || is_left) remove_from_acl(context, *access, rights, short_id);
        // Starts again from the head and stops at the first id above the last one, which needs the
        // list in ascending order. After 3, if 4 has been deleted meanwhile, it goes on with 5.
        for (instance = access->instances; instance != nullptr && instance->id <= id;) {
            instance = instance->next;
        }
    }
    // The context's two shortcuts may still point to instances that were deleted above.
    refresh_acl_shortcuts(context, access);
}
