/*
 * Decides whether the current server may carry out an operation on a path, using two lists of
 * Access Control instances: acl_instance_head for rights on object instances, and acl_head for the
 * right to create and for may_govern. The may_ and check_ functions ask is_access_checked first,
 * and the helpers behind them depend on that. Where no matching Access Control instance exists,
 * the operation is mostly allowed. validate_ex_object_permissions maps a message type to the right
 * it needs and answers for a single instance or a whole object.
 */
#include "dataservices/iot_app/lwm2m/engine/access.h"

#include "dataservices/iot_app/lwm2m/engine/applications.h"

IOTAPP_LOG_SOURCE("objects");

using namespace lwm2m_client;

namespace {

constexpr std::uint16_t kOpenCarrierObject = 10255;  // every server may read it

bool is_always_readable(std::uint16_t object_id) {
    return object_id == kAccessControlObject || object_id == kOpenCarrierObject;
}

// The server of the first Security instance manages the accounts of all.
bool manages_accounts(const lwm2m_context& context, const lwm2m_uri& path) {
    // LwM2M numbers the Security object 0 and the Server object 1, so the comparison takes in
    // both.
    return path.object_id <= kServerObject && context.current_server->security_instance_id == 0;
}

// The owner has every right unless it has an entry of its own, which then binds it. Say server 5
// is the owner: with an entry {5: read} its write is refused, but with only a kOtherServers entry,
// or none, the write passes. Other servers get just what the entry found for them says.
bool grants(lwm2m_context& context, acl_instance& instance, Right right) {
    const bool is_owner = context.current_server->id == instance.owner;
    const lwm2m_resinst_u16* const entry = get_acc_cl_resourceinst(&context, &instance);
    if (entry == nullptr) return is_owner;
    return (entry->value & right) != 0 || (entry->id == kOtherServers && is_owner);
}

bool has_right(lwm2m_context& context, const lwm2m_uri& path, Right right) {
    acl_instance* const instance = get_acc_cl_objectinst(&context, &path);
    if (instance != nullptr) return grants(context, *instance, right);
    LWM2M_LOG(
        HIGH,
        " ACL instance for this object instance is not found, hence allowing %soperation with "
        "full permission",
        right == kRightWrite     ? "write "
        : right == kRightExecute ? "execute "
        : right == kRightDelete  ? "delete "
                                 : "");
    return true;
}

// Stricter than grants: only an entry under the server's own id counts. Neither a kOtherServers
// entry nor ownership gives the right to create.
bool has_right_to_create(lwm2m_context& context, const lwm2m_uri& path) {
    const acl_instance* const instance = get_acc_cl_object(&context, &path);
    if (instance == nullptr) {
        LWM2M_LOG(HIGH,
                  "Access Control Object Instance on Object is not found, hence allowing operation "
                  "with full permission.");
        return true;
    }
    // A null entry means the server is not listed, which is a refusal here, unlike the missing
    // instance above.
    const auto* const entry = lwm2m_idlist_find(instance->entries, context.current_server->id);
    if (entry != nullptr && (entry->value & kRightCreate) != 0) return true;
    LWM2M_LOG(ERROR, "No ACL instance or not support Create");
    return false;
}

// kEmpty is CoAP code 0, the same value the check functions return directly for "allowed".
std::uint8_t verdict(bool is_allowed) { return is_allowed ? coap::kEmpty : coap::kUnauthorized; }

// An Access Control instance is its owner's to change.
std::uint8_t check_owner(lwm2m_context& context, std::uint16_t instance_id) {
    const lwm2m_object* const access = lwm2m_idlist_find(context.objects, kAccessControlObject);
    const auto* const instance =
        access != nullptr ? access->find<acl_instance>(instance_id) : nullptr;
    if (instance == nullptr) return coap::kNotFound;
    // The entries are not consulted, so a write right listed there does not let another server
    // change the instance.
    return verdict(instance->owner == context.current_server->id);
}

// Without an Access Control instance every right is allowed, delete included; delete merely goes
// unlogged.
std::uint8_t check_application_object(lwm2m_context& context, const lwm2m_uri& path, Right right) {
    acl_instance* const instance = get_acc_cl_objectinst(&context, &path);
    if (instance != nullptr) return verdict(grants(context, *instance, right));
    if (right != kRightDelete) {
        LWM2M_LOG(HIGH,
                  "Object instance[%d] ACL not found, allowing operation with full permission",
                  path.instance_id);
    }
    return 0;
}

// A path without an instance reaches all of them.
std::uint8_t check_application_path(lwm2m_context& context, const lwm2m_uri& path, Right right) {
    if (path.has(LWM2M_URI_INSTANCE)) return check_application_object(context, path, right);
    // One refusal refuses the whole request. If instances 0 and 1 of an object are listed and only
    // 1 denies the right, the answer is still 4.01. Instances without an entry in this list do not
    // count, so an object with none passes.
    for (acl_instance& instance : each(context.acl_instance_head)) {
        // An instance with kNoId speaks for the object itself, not for one of its instances, so it
        // has no say here.
        if (instance.object_id != path.object_id || instance.object_instance_id == kNoId) continue;
        if (!grants(context, instance, right)) return coap::kUnauthorized;
    }
    return 0;
}

}  // namespace

// A true result also proves that current_server is set. manages_accounts, grants and check_owner
// dereference it without a test, so they must stay behind this call.
bool lwm2m_client::is_access_checked(const lwm2m_context& context) {
    return context.current_server != nullptr && lwm2m_server_count(&context) > 1;
}

bool lwm2m_client::may_read(lwm2m_context& context, const lwm2m_uri& instance) {
    return !is_access_checked(context) || is_always_readable(instance.object_id) ||
           has_right(context, instance, kRightRead);
}

bool lwm2m_client::may_list(lwm2m_context& context, const lwm2m_uri& instance) {
    // With several servers, Access Control instances can be read one by one through may_read but
    // are left out of a read of the whole object.
    if (is_access_checked(context) && instance.object_id == kAccessControlObject) return false;
    return may_read(context, instance);
}

bool lwm2m_client::may_execute(lwm2m_context& context, const lwm2m_uri& instance) {
    return !is_access_checked(context) || has_right(context, instance, kRightExecute);
}

bool lwm2m_client::may_create(lwm2m_context& context, const lwm2m_uri& object) {
    // Any server may create an Access Control instance as far as this test goes; which target it
    // may name is the question may_govern answers.
    return !is_access_checked(context) || object.object_id == kAccessControlObject ||
           manages_accounts(context, object) || has_right_to_create(context, object);
}

bool lwm2m_client::may_govern(lwm2m_context& context, const lwm2m_uri& instance) {
    if (!is_access_checked(context)) return true;
    // A target has at most one Access Control instance, so one that is already governed is
    // refused, even to the owner of the existing instance.
    for (const acl_instance& known : each(context.acl_head)) {
        if (known.object_id == instance.object_id &&
            known.object_instance_id == instance.instance_id) {
            return false;
        }
    }
    // A server's account is its own, also without an instance that says so.
    const lwm2m_object* const object = lwm2m_idlist_find(context.objects, instance.object_id);
    // Security instances can never be governed. Other objects can, and so can a Server path while
    // the Server object is not registered.
    if (object == nullptr || instance.object_id != kServerObject)
        return instance.object_id != kSecurityObject;
    const auto* const account = object->find<server_instance>(instance.instance_id);
    // An account that does not exist yet belongs to nobody and may be governed; an existing one
    // only by the server whose short id it holds.
    return account == nullptr || account->short_id == context.current_server->id;
}

std::uint8_t lwm2m_client::check_write(lwm2m_context& context, const lwm2m_uri& instance) {
    // The account manager passes before any lookup, so Access Control instances cannot lock it out
    // of the Security and Server objects.
    if (!is_access_checked(context) || manages_accounts(context, instance)) return 0;
    if (instance.object_id != kAccessControlObject) {
        return verdict(has_right(context, instance, kRightWrite));
    }
    // During bootstrap the instances may be written whoever owns them. check_delete has no such
    // exception.
    return context.is_bootstrapping() ? 0 : check_owner(context, instance.instance_id);
}

std::uint8_t lwm2m_client::check_delete(lwm2m_context& context, const lwm2m_uri& instance) {
    if (!is_access_checked(context) || manages_accounts(context, instance)) return 0;
    if (instance.object_id == kAccessControlObject)
        return check_owner(context, instance.instance_id);
    return verdict(has_right(context, instance, kRightDelete));
}

// The result points into the context's own list, so it is good only while that instance stays
// there.
acl_instance* get_acc_cl_objectinst(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return nullptr;
    }
    for (acl_instance& instance : each(context->acl_instance_head)) {
        if (instance.object_id == path->object_id &&
            instance.object_instance_id == path->instance_id) {
            return &instance;
        }
    }
    return nullptr;
}

acl_instance* get_acc_cl_object(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return nullptr;
    }
    for (acl_instance& instance : each(context->acl_head)) {
        // The kNoId test matters because this list can also hold instances for a single object
        // instance, which say nothing about creation.
        if (instance.object_id == path->object_id && instance.object_instance_id == kNoId) {
            return &instance;
        }
    }
    return nullptr;
}

lwm2m_resinst_u16* get_acc_cl_resourceinst(lwm2m_context* context, acl_instance* instance) {
    if (context == nullptr || context->current_server == nullptr || instance == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return nullptr;
    }
    lwm2m_resinst_u16* const own =
        lwm2m_idlist_find(instance->entries, context->current_server->id);
    // The server's own entry hides the kOtherServers entry even when it grants less; the two are
    // never combined.
    return own != nullptr ? own : lwm2m_idlist_find(instance->entries, kOtherServers);
}

// Success is kChanged here, not 0 as in the other checks, so callers must not test the result
// against 0.
std::uint8_t checkAuthForRead(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return coap::kBadRequest;
    }
    if (path->has(LWM2M_URI_INSTANCE)) {
        return may_read(*context, *path) ? coap::kChanged : coap::kUnauthorized;
    }
    // Without an instance in the path, every instance must be readable. An object that is unknown
    // or has no instances passes, so its absence has to be noticed elsewhere.
    if (const lwm2m_object* const object = lwm2m_idlist_find(context->objects, path->object_id)) {
        for (const lwm2m_instance& instance : object->all()) {
            if (!may_read(*context, path_of(object->id, instance.id))) return coap::kUnauthorized;
        }
    }
    return coap::kChanged;
}

std::uint8_t validate_ex_object_permissions(lwm2m_context* context, const lwm2m_uri* path,
                                            std::uint8_t operation) {
    if (context == nullptr || path == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return coap::kBadRequest;
    }
    // This comes before the switch, so an unknown operation is reported as a bad request only when
    // access is checked.
    if (!is_access_checked(*context)) return 0;
    switch (operation) {
        case LWM2M_MSG_READ:
        case LWM2M_MSG_OBSERVE:
        // Ending an observation needs the same read right as starting one.
        case LWM2M_MSG_CANCEL_OBSERVE:
            if (is_always_readable(path->object_id)) return 0;
            return check_application_path(*context, *path, kRightRead);
        case LWM2M_MSG_WRITE:
        case LWM2M_MSG_PARTIAL_WRITE:
            return check_application_path(*context, *path, kRightWrite);
        case LWM2M_MSG_EXECUTE:
            return check_application_path(*context, *path, kRightExecute);
        case LWM2M_MSG_DELETE:
            return check_application_path(*context, *path, kRightDelete);
        case LWM2M_MSG_CREATE:
            // Creation is judged on the object alone; an instance id in the path plays no part.
            return verdict(has_right_to_create(*context, *path));
        default:
            return coap::kBadRequest;
    }
}
