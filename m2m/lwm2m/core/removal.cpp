// Who may delete what, and what goes with it.
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/fields.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

int check_limits(const Lwm2mCoreContext* context, Requester requester,
                 const ObjectDefinition& definition) {
    const int object = definition.id;
    if (object == kDeviceObject) return kNotAllowed;
    if (requester != kManagementServer) return kOk;
    if (!definition.is_optional() &&
        Lwm2mCore_GetObjectNumInstances(context, object) <= definition.minimum_instances) {
        return kNotAllowed;
    }
    return object == kSecurityObject || object == kServerObject ? kUnauthorized : kOk;
}

bool ask_handler(Lwm2mCoreContext* context, const ObjectDefinition& definition, const Path& path,
                 int resource_instance) {
    const auto [object, instance, resource] = path;
    if (definition.handlers.remove != nullptr) {
        return definition.handlers.remove(context, object, instance, resource, resource_instance) >=
               0;
    }
    if (definition.handler == nullptr) return false;
    const void* value = nullptr;
    std::size_t length = 0;
    bool changed = false;
    const int result = definition.handler(
        context->client, resource < 0 ? kDeleteInstance : kDeleteResource, object, instance,
        resource, resource_instance, &value, &length, &changed);
    if (result == kDeleted) return true;
    AGENT_TRACE(ERROR, "Delete failed, handler returned %d (expected %d)\n", result, kDeleted);
    return false;
}

// An instance, or something in it. The handler may have taken it out of the tree already.
int remove_path(Lwm2mCoreContext* context, Requester requester, const ObjectDefinition& definition,
                const Path& path, int resource_instance) {
    const auto [object, instance, resource] = path;
    if (!ask_handler(context, definition, path, resource_instance)) return kNotFound;
    if (resource >= 0 && resource_instance >= 0) {
        object_tree_delete(context->tree, object, instance, resource, resource_instance);
    } else {
        forget_path(context, path);
        Lwm2m_RemoveObserversOfPath(context, path);
        Lwm2mAttributes_RemovePath(context->attributes, path);
    }
    if (resource < 0 && requester != kBootstrapServer) Lwm2m_SetUpdateRegistration(context);
    Lwm2m_MarkObserversChanged(context, object, instance, resource, false);
    return kDeleted;
}

// One instance at a time, as the handlers know it. The bootstrap server's account stays.
int remove_instances(Lwm2mCoreContext* context, Requester requester,
                     const ObjectDefinition& definition) {
    const int object = definition.id;
    int result = kDeleted;
    for (int next = Lwm2mCore_NextInstanceId(context, object, -1); next >= 0;) {
        const int instance = next;
        next = Lwm2mCore_NextInstanceId(context, object, instance);
        if (object == kSecurityObject && Lwm2mSecurity_IsBootstrapAccount(context, instance)) {
            continue;
        }
        if (remove_path(context, requester, definition, {object, instance}, -1) != kDeleted) {
            result = kNotFound;
        }
    }
    if (result == kDeleted) Lwm2m_RemoveObserversOfPath(context, {object});
    return result;
}

int remove_all_objects(Lwm2mCoreContext* context, Requester requester, bool is_internal) {
    if (requester != kBootstrapServer) return kUnauthorized;
    for (int object = -1; (object = Lwm2mCore_NextObjectId(context, object)) >= 0;) {
        Lwm2mCore_Delete(context, requester, object, -1, -1, -1, is_internal);
    }
    return kDeleted;
}

int remove(Lwm2mCoreContext* context, Requester requester, const Path& path, int resource_instance,
           bool is_internal) {
    const auto [object, instance, resource] = path;
    const bool is_limited = requester == kManagementServer && !is_internal;
    if (context == nullptr) return kInternalError;
    if (is_limited && resource >= 0) return kNotAllowed;
    if (object < 0) return remove_all_objects(context, requester, is_internal);
    if (is_limited && instance < 0) return kNotAllowed;

    const ObjectDefinition* definition = definition_lookup_object(context->definitions, object);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "No definitions for object ID %d\n", object);
        return kNotFound;
    }
    const int allowed = is_internal ? kOk : check_limits(context, requester, *definition);
    if (allowed != kOk) return allowed;
    if (!Lwm2mCore_InstanceExists(context, object, instance, resource, resource_instance)) {
        return kNotFound;
    }
    if (instance < 0) return remove_instances(context, requester, *definition);
    return remove_path(context, requester, *definition, path, resource_instance);
}

}  // namespace

int Lwm2mCore_Delete(Lwm2mCoreContext* context, Requester requester, int object, int instance,
                     int resource, int resource_instance, bool is_internal) {
    const int result = remove(context, requester, {object, instance, resource}, resource_instance,
                              is_internal || requester == kInternal);
    Lwm2m_SetLastError(result);
    return result;
}
