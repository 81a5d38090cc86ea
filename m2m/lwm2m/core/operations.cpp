// Writing, reading, executing and creating; deleting is in `removal.cpp`.
#include "m2m/lwm2m/core/operations.h"

#include <algorithm>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/scan.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

// One resource instance.
struct Target {
    Lwm2mCoreContext* context;
    int object, instance, resource, resource_instance;

    ResourcePath path() const {
        return resource_path({object, instance, resource}, resource_instance);
    }
    bool resource_exists() const {
        return Lwm2mCore_InstanceExists(context, object, instance, resource);
    }
};

// Leaves `result` as the last one, and answers `on_success` or -1.
int conclude(int result, int on_success) {
    Lwm2m_SetLastError(result);
    return Lwm2m_IsSuccess(result) ? on_success : kFailed;
}

// An own handler only says that it failed; why, it may have left as the last result.
template <typename Call>
int ask_own_handler(int success, int failure, Call call) {
    Lwm2m_SetLastError(failure);
    if (call() >= 0) return success;
    const int reason = Lwm2m_GetLastError();
    return Lwm2m_IsSuccess(reason) ? failure : reason;
}

// A default handler has succeeded only with the one result that belongs to the operation.
int ask_default_handler(const Target& at, Handler handler, HandlerOperation operation,
                        const char* name, int expected, const void** value, std::size_t* length,
                        bool* changed) {
    if (handler == nullptr) return kNotFound;
    const int result = handler(at.context->client, operation, at.object, at.instance, at.resource,
                               at.resource_instance, value, length, changed);
    if (result == expected) return result;
    AGENT_TRACE(ERROR, "%s %d/%d/%d failed, handler returned %d (expected %d)\n", name, at.object,
                at.instance, at.resource, result, expected);
    return result >= kBadRequest ? result : kInternalError;
}

// Null when the resource is not defined, or the path cannot be.
const ResourceDefinition* definition_of(const Target& at) {
    if (at.context == nullptr) return nullptr;
    const ResourceDefinition* definition =
        definition_lookup_resource(at.context->definitions, at.object, at.resource);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "No resource definition for object ID %d resource ID %d\n", at.object,
                    at.resource);
        return nullptr;
    }
    const int last = definition->is_multiple() ? kNoId : 0;
    return at.instance >= 0 && at.resource_instance <= last ? definition : nullptr;
}

bool has_instance(const Target& at) {
    return Lwm2mCore_InstanceExists(at.context, at.object, at.instance);
}

// ---- Values

void announce_change(const Target& at) {
    Lwm2m_MarkObserversChanged(at.context, at.object, at.instance, at.resource, false);
    const ResourcePath path = at.path();
    const int result = brant_lwm2m_monitor_notify(&path);
    if (result != 0) {
        AGENT_TRACE(DEBUG, "Impossible to send Primitive for monitoring; cause(%d)", result);
    }
}

int write_value(const Target& at, const void* value, std::size_t length) {
    const ResourceDefinition* definition = definition_of(at);
    if (definition == nullptr || !has_instance(at)) return kNotFound;
    const auto [context, object, instance, resource, resource_instance] = at;
    const bool is_new = !at.resource_exists();
    if (is_new && Lwm2mCore_CreateResource(context, object, instance, resource) != 0) {
        return Lwm2m_GetLastError();
    }

    bool changed = false;
    const auto own = [&] {
        return definition->handlers.write(at.context, at.object, at.instance, at.resource,
                                          at.resource_instance, value, length, &changed);
    };
    const int result = definition->handlers.write != nullptr
                           ? ask_own_handler(kChanged, kBadRequest, own)
                           : ask_default_handler(at, definition->handler, kWriteValue, "Write on",
                                                 kChanged, &value, &length, &changed);
    if (result != kChanged) {
        if (is_new) forget_path(context, {object, instance, resource});
        return result;
    }
    if (object_tree_add_resource_instance(context->tree, object, instance, resource,
                                          resource_instance) != 0) {
        return kOutOfMemory;
    }
    if (changed) announce_change(at);
    return kChanged;
}

int read_value(const Target& at, const void** value, std::size_t* length) {
    const ResourceDefinition* definition = definition_of(at);
    if (definition == nullptr || !at.resource_exists()) return kNotFound;

    Buffer& copy = at.context->custom_value;
    const int custom = copy_custom_value(peek_agent_id(at.context->task), at.path(), &copy);
    if (custom != kNoCustomValue) {
        if (custom != 0 && custom != kDefaultTaken) return kInternalError;
        return hand_out({copy.data, copy.length}, value, length);
    }
    if (definition->handlers.read != nullptr) {
        return ask_own_handler(kContent, kInternalError, [&] {
            return definition->handlers.read(at.context, at.object, at.instance, at.resource,
                                             at.resource_instance, value, length);
        });
    }
    bool changed = false;
    return ask_default_handler(at, definition->handler, kReadValue, "Read on", kContent, value,
                               length, &changed);
}

int execute(const Target& at, const void* payload, std::size_t length) {
    const ResourceDefinition* definition = definition_of(at);
    if (definition == nullptr || !at.resource_exists()) return kNotFound;
    if (definition->handlers.execute != nullptr) {
        return ask_own_handler(kOk, kInternalError, [&] {
            return definition->handlers.execute(at.context, at.object, at.instance, at.resource,
                                                payload, length);
        });
    }
    bool changed = false;
    return ask_default_handler(at, definition->handler, kExecuteResource, "Execute on", kOk,
                               &payload, &length, &changed);
}

// ---- Instances

// An own handler may choose another id.
int ask_for_instance(Lwm2mCoreContext* context, const ObjectDefinition& definition, int* instance) {
    const int object = definition.id;
    if (definition.handlers.create_instance != nullptr) {
        const int made = definition.handlers.create_instance(context, object, *instance);
        if (made < 0) {
            AGENT_TRACE(ERROR, "Could not create Object /%d/%d\n", object, *instance);
            return kInternalError;
        }
        *instance = made;
        return kCreated;
    }
    if (definition.handler == nullptr) {
        AGENT_TRACE(ERROR, "No hander defined for Object ID %d\n", object);
        return kNotFound;
    }
    const void* value = nullptr;
    std::size_t length = 0;
    bool changed = false;
    const int result = definition.handler(context->client, kCreateInstance, object, *instance, 0, 0,
                                          &value, &length, &changed);
    if (result == kCreated) return result;
    AGENT_TRACE(ERROR, "Create object /%d/%d failed, handler returned %d (expected %d)\n", object,
                *instance, result, kCreated);
    return result >= kBadRequest ? result : kInternalError;
}

int create_mandatory_resources(Lwm2mCoreContext* context, const ObjectDefinition& definition,
                               int instance) {
    const int object = definition.id;
    int result = kCreated;
    for (const auto& resource : entries<ResourceDefinition>(definition.resources)) {
        if (resource.is_optional() ||
            Lwm2mCore_InstanceExists(context, object, instance, resource.id) ||
            Lwm2mCore_CreateResource(context, object, instance, resource.id) == 0) {
            continue;
        }
        AGENT_TRACE(ERROR,
                    "Failed to create optional resource for object %d instance %d resource %d\n",
                    object, instance, resource.id);
        result = kInternalError;
    }
    return result;
}

int create_instance(Lwm2mCoreContext* context, int object, int* instance) {
    if (context == nullptr || *instance < 0 || *instance > kLastInstanceId) {
        AGENT_TRACE(ERROR, "Create object instance /%d/%d failed. Invalid Instance ID", object,
                    *instance);
        return kInternalError;
    }
    if (Lwm2mCore_InstanceExists(context, object, *instance)) return kCreated;
    const ObjectDefinition* definition = definition_lookup_object(context->definitions, object);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "No definition for object ID %d\n", object);
        return kNotFound;
    }
    const int result = ask_for_instance(context, *definition, instance);
    if (result != kCreated) return result;

    // The handler may have come here for the same instance already.
    object_tree_add_instance(context->tree, object, *instance);
    if (!Lwm2mCore_InstanceExists(context, object, *instance)) {
        // No delete could find what the handler has made.
        if (const auto remove = definition->handlers.remove)
            remove(context, object, *instance, -1, -1);
        return kOutOfMemory;
    }
    if (Lwm2mCore_AddEndpoint(context, text_of("/%d/%d", object, *instance).c_str(),
                              Lwm2mCore_HandleObjectRequest) != 0) {
        return kOutOfMemory;
    }
    Lwm2m_MarkObserversChanged(context, object, *instance, -1, false);
    Lwm2m_SetUpdateRegistration(context);
    return create_mandatory_resources(context, *definition, *instance);
}

// ---- Resources

int ask_for_resource(const Target& at, const ResourceDefinition& definition) {
    if (definition.handlers.create != nullptr) {
        return ask_own_handler(kCreated, kInternalError, [&] {
            return definition.handlers.create(at.context, at.object, at.instance, at.resource);
        });
    }
    if (definition.handler == nullptr) {
        AGENT_TRACE(ERROR,
                    "Resource definition for object ID %d resource ID %d does not have a handler\n",
                    at.object, at.resource);
        return kNotFound;
    }
    const void* value = nullptr;
    std::size_t length = 0;
    bool changed = false;
    return ask_default_handler(at, definition.handler, kCreateResource, "Create resource", kCreated,
                               &value, &length, &changed);
}

// Whether all its instances are there from the beginning, without having been written.
bool starts_full(const Target& at, const ResourceDefinition& definition) {
    if (definition.is_optional()) return false;
    if (definition.handlers.create == nullptr) return true;
    return at.object == kServerObject && at.resource == kVzwResource &&
           brant_lwm2m_appconfig_get_operator_profile() == kForVzw;
}

int enter_resource(const Target& at, const ResourceDefinition& definition) {
    const auto [context, object, instance, resource, unused] = at;
    // The node comes first: a handler may write the defaults.
    if (object_tree_add_resource(context->tree, object, instance, resource) != 0) {
        return kOutOfMemory;
    }
    const int result = ask_for_resource(at, definition);
    if (result != kCreated) return result;
    if (Lwm2mCore_AddEndpoint(context, text_of("/%d/%d/%d", object, instance, resource).c_str(),
                              Lwm2mCore_HandleObjectRequest) != 0) {
        return kOutOfMemory;
    }
    const int instances = starts_full(at, definition) ? definition.maximum_instances : 0;
    for (int id = 0; id < instances; ++id) {
        if (object_tree_add_resource_instance(context->tree, object, instance, resource, id) != 0) {
            return kOutOfMemory;
        }
    }
    return kCreated;
}

int create_resource(const Target& at) {
    const ResourceDefinition* definition = definition_of(at);
    if (definition == nullptr) return kNotFound;
    if (at.resource_exists()) {
        AGENT_TRACE(DEBUG, "Resource already exists %d/%d/%d\n", at.object, at.instance,
                    at.resource);
        return kNotAllowed;
    }
    if (!has_instance(at)) {
        AGENT_TRACE(ERROR, "Object instance %d/%d does not exist for resource %d \n", at.object,
                    at.instance, at.resource);
        return kNotAllowed;
    }
    const int result = enter_resource(at, *definition);
    if (result != kCreated) {
        forget_path(at.context, {at.object, at.instance, at.resource});
    } else if (definition->type != kNone) {
        Lwm2m_MarkObserversChanged(at.context, at.object, at.instance, at.resource, false);
    }
    return result;
}

}  // namespace

int Lwm2mCore_WriteResourceValue(Lwm2mCoreContext* context, int object, int instance, int resource,
                                 int resource_instance, const void* value, std::size_t length) {
    if (value == nullptr && length != 0) return conclude(kBadRequest, 0);
    const Target at{context, object, instance, resource, std::max(resource_instance, 0)};
    return conclude(write_value(at, value != nullptr ? value : "", length), 0);
}

int Lwm2mCore_WriteRegistrationField(Lwm2mCoreContext* context, int instance, std::uint8_t value) {
    return Lwm2mCore_WriteResourceValue(context, kServerObject, instance, kVzwResource, 0, &value,
                                        sizeof value);
}

int Lwm2mCore_Read(Lwm2mCoreContext* context, int object, int instance, int resource,
                   int resource_instance, const void** value, std::size_t* length) {
    if (value == nullptr || length == nullptr) return conclude(kInternalError, 0);
    *value = nullptr;
    *length = 0;
    const Target at{context, object, instance, resource, std::max(resource_instance, 0)};
    const int result = read_value(at, value, length);
    if (result != kContent) *value = nullptr;
    if (*value == nullptr) *length = 0;
    return conclude(result, static_cast<int>(*length));
}

int Lwm2mCore_Execute(Lwm2mCoreContext* context, int object, int instance, int resource,
                      const void* payload, std::size_t length) {
    return conclude(execute({context, object, instance, resource, 0}, payload, length), 1);
}

int Lwm2mCore_CreateObjectInstance(Lwm2mCoreContext* context, int object, int instance) {
    const int result = create_instance(context, object, &instance);
    return conclude(result, instance);
}

int Lwm2mCore_CreateResource(Lwm2mCoreContext* context, int object, int instance, int resource) {
    return conclude(create_resource({context, object, instance, resource, 0}), 0);
}
