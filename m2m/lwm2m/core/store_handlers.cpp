#include "m2m/lwm2m/core/store_handlers.h"

#include <algorithm>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/operations.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

namespace lwm2m {

namespace {

int remove_path(Lwm2mCoreContext* context, int object, int instance, int resource,
                int resource_instance) {
    return object_store_delete(context->store, object, instance, resource, resource_instance);
}

int create_instance(Lwm2mCoreContext* context, int object, int instance) {
    const ObjectDefinition* definition = definition_lookup_object(context->definitions, object);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "No definition for object ID %d\n", object);
        Lwm2m_SetLastError(kNotFound);
        return kFailed;
    }
    return object_store_create_instance(context->store, object, instance,
                                        definition->maximum_instances);
}

int write_value(Lwm2mCoreContext* context, int object, int instance, int resource,
                int resource_instance, const void* value, std::size_t length, bool* changed) {
    return object_store_set_value(context->store, object, instance, resource, resource_instance,
                                  length, value, 0, length, changed);
}

int read_value(Lwm2mCoreContext* context, int object, int instance, int resource,
               int resource_instance, const void** value, std::size_t* length) {
    return object_store_get_value(context->store, object, instance, resource, resource_instance,
                                  value, length);
}

// Succeeds when it has written the last of them.
int write_sensible_defaults(Lwm2mCoreContext* context, int object, int instance,
                            const ResourceDefinition& definition) {
    const int resource = definition.id;
    const void* value = nullptr;
    std::size_t length = 0;
    definition_get_default_value(&definition, &value, &length);

    int result = kFailed;
    for (int id = 0; id < std::max<int>(definition.minimum_instances, 1); ++id) {
        result = kFailed;
        if (definition.type < kNone || definition.type > kObjectLink) {
            AGENT_TRACE(ERROR, "Failed to set sensible default for /%d/%d/%d-%d\n", object,
                        instance, resource, id);
        } else if (!object_store_exists(context->store, object, instance, resource, id)) {
            result = Lwm2mCore_WriteResourceValue(context, object, instance, resource, id, value,
                                                  length);
        }
    }
    return result;
}

int create_resource(Lwm2mCoreContext* context, int object, int instance, int resource) {
    const ResourceDefinition* definition =
        definition_lookup_resource(context->definitions, object, resource);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "No definition for object ID %d Resource ID %d\n", object, resource);
        Lwm2m_SetLastError(kNotFound);
        return kFailed;
    }
    if (object_store_create_resource(context->store, object, instance, resource) < 0) {
        return kFailed;
    }
    if (definition->default_value != nullptr) {
        for (const Lwm2mPathNode& value : children(*definition->default_value)) {
            Lwm2mCore_WriteResourceValue(context, object, instance, resource, value.id, value.value,
                                         value.length);
        }
        return 0;
    }
    if (definition->maximum_instances != 1 && definition->is_optional()) return 0;
    return write_sensible_defaults(context, object, instance, *definition);
}

}  // namespace

const ObjectHandlers kStoreObjectHandlers{remove_path, create_instance};
const ResourceHandlers kStoreResourceHandlers{write_value, read_value, nullptr, create_resource};

}  // namespace lwm2m
