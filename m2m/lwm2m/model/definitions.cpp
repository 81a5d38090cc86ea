#include "m2m/lwm2m/model/definitions.h"

#include <cstring>
#include <iterator>
#include <memory>

#include "m2m/lwm2m/base/text.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/model/node.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_definition", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr struct {
    const char* name;
    int default_length;  // -1: it has no default
} kTypes[] = {
    {"Invalid", -1}, {"None", -1},   {"String", 0}, {"Integer", 8},    {"Float", 4},
    {"Boolean", 1},  {"Opaque", -1}, {"Time", 8},   {"ObjectLink", 4},
};

struct FreeDefinition {
    void operator()(ObjectDefinition* object) const { definition_free_object(object); }
    void operator()(ResourceDefinition* resource) const {
        Lwm2mPathNode_Free(resource->default_value);
        m2mb_os_free(resource->name);
        m2mb_os_free(resource);
    }
};
template <typename T>
using Owned = std::unique_ptr<T, FreeDefinition>;

bool is_id(int id) { return id >= 0 && id <= 0xFFFF; }
bool is_type(int type) { return type >= 0 && type < static_cast<int>(std::size(kTypes)); }

int refuse(Result result) {
    Lwm2m_SetLastError(result);
    return kFailed;
}

int refuse(Result result, const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return refuse(result);
}

template <typename T>
Owned<T> make_definition(const char* name, int id, int maximum, int minimum) {
    Owned<T> made(m2mb::make<T>().release());
    if (made == nullptr) return nullptr;
    made->is_resource = std::is_same_v<T, ResourceDefinition>;
    made->name = brant_lwm2m_strdup(name != nullptr ? name : "");
    made->id = id;
    made->maximum_instances = static_cast<std::uint16_t>(maximum);
    made->minimum_instances = static_cast<std::uint16_t>(minimum);
    return made->name != nullptr ? std::move(made) : nullptr;
}

// All that a resource has besides its name, id and counts.
struct Serving {
    ResourceType type;
    Operations operations;
    ResourceHandlers handlers;
    Handler handler;
    const Lwm2mPathNode* default_value;
};

Owned<ResourceDefinition> make_resource(const char* name, int id, int maximum, int minimum,
                                        const Serving& serving) {
    auto made = make_definition<ResourceDefinition>(name, id, maximum, minimum);
    if (made == nullptr) return nullptr;
    made->type = serving.type;
    made->operations = serving.operations;
    made->handlers = serving.handlers;
    made->handler = serving.handler;
    made->default_value = Lwm2mPathNode_Clone(serving.default_value);
    if (serving.default_value != nullptr && made->default_value == nullptr) return nullptr;
    return made;
}

bool has_same_shape(const Definition& present, const char* name, int maximum, int minimum) {
    return std::strcmp(present.name, name) == 0 &&
           present.maximum_instances == static_cast<std::uint16_t>(maximum) &&
           present.minimum_instances == static_cast<std::uint16_t>(minimum);
}

int add_object(DefinitionRegistry* registry, const char* name, int id, int maximum, int minimum,
               const ObjectHandlers& handlers, Handler handler) {
    if (registry == nullptr) return refuse(kBadRequest, "registry is NULL\n");
    if (name == nullptr) return refuse(kBadRequest, "objName is NULL\n");
    if (!is_id(id)) return refuse(kBadRequest, "object ID out of range\n");
    if (const ObjectDefinition* present = definition_lookup_object(registry, id)) {
        const bool is_same = has_same_shape(*present, name, maximum, minimum);
        return refuse(is_same ? kAlreadyDefined : kDefinedDifferently);
    }
    auto object = make_definition<ObjectDefinition>(name, id, maximum, minimum);
    if (object == nullptr) return refuse(kOutOfMemory);
    object->handlers = handlers;
    object->handler = handler;
    AGENT_TRACE(DEBUG, "New object defined:\n");
    AGENT_TRACE(DEBUG, "  ID : %d  Name : %s  Instances: Min=%d Max=%d\n", id, name,
                object->minimum_instances, object->maximum_instances);
    ListHead_AddTail(object.release(), &registry->objects);
    Lwm2m_SetLastError(kOk);
    return 0;
}

int add_resource(DefinitionRegistry* registry, const char* name, int object_id, int id, int maximum,
                 int minimum, const Serving& serving) {
    if (registry == nullptr) return refuse(kBadRequest, "registry is NULL\n");
    if (!is_id(id)) return refuse(kBadRequest, "resource ID out of range\n");
    const bool is_executable = (serving.operations & kExecute) != 0;
    if (is_executable && serving.type != kNone) {
        return refuse(kBadRequest, "Executable resource must be type None\n");
    }
    if (is_executable && static_cast<std::uint16_t>(maximum) > 1) {
        return refuse(kBadRequest, "Executable resource must be single-instance\n");
    }
    ObjectDefinition* object = definition_lookup_object(registry, object_id);
    if (definition_lookup_resource_of_object(object, id) != nullptr) {
        return refuse(kAlreadyDefined, "Resource is already defined\n");
    }
    if (object == nullptr) return refuse(kNotFound, "Failed to retrieve object definition\n");
    auto resource = make_resource(name, id, maximum, minimum, serving);
    if (resource == nullptr) return refuse(kOutOfMemory, "Unable to allocate memory\n");
    AGENT_TRACE(DEBUG, "New resource defined for object %d:  ID : %d  Name : %s\n", object_id, id,
                resource->name);
    AGENT_TRACE(DEBUG, "  Instances: Min=%d Max=%d  Type : %d  Operation : %d\n",
                resource->minimum_instances, resource->maximum_instances, serving.type,
                serving.operations);
    ListHead_AddTail(resource.release(), &object->resources);
    Lwm2m_SetLastError(kOk);
    return 0;
}

// `previous` is the list's head for the first, and null when it was not found.
int id_behind(const ListHead& list, const ListHead* previous) {
    if (previous == nullptr || previous->next == &list) return -1;
    return static_cast<const Definition*>(previous->next)->id;
}

const Definition* object_or_resource(const DefinitionRegistry* registry, int object, int resource) {
    if (resource == -1) return definition_lookup_object(registry, object);
    return definition_lookup_resource(registry, object, resource);
}

int allows(const DefinitionRegistry* registry, int object, int resource, Operations operation) {
    const ResourceDefinition* definition = definition_lookup_resource(registry, object, resource);
    if (definition == nullptr) return kFailed;
    return Operations_AreAllowed(definition->operations, operation);
}

}  // namespace

DefinitionRegistry* definition_new_registry() { return m2mb::make<DefinitionRegistry>().release(); }

int definition_free_registry(DefinitionRegistry* registry) {
    if (registry == nullptr) return kFailed;
    for (auto& object : entries<ObjectDefinition>(registry->objects))
        definition_free_object(&object);
    m2mb_os_free(registry);
    return 0;
}

int definition_define_object(DefinitionRegistry* registry, const char* name, int object,
                             int maximum, int minimum, const ObjectHandlers* handlers) {
    return add_object(registry, name, object, maximum, minimum,
                      handlers != nullptr ? *handlers : ObjectHandlers{}, nullptr);
}

int definition_new_object(DefinitionRegistry* registry, const char* name, int object, int maximum,
                          int minimum, Handler handler) {
    return add_object(registry, name, object, maximum, minimum, {}, handler);
}

int definition_set_object_handler(ObjectDefinition* definition, Handler handler) {
    if (definition == nullptr) return refuse(kBadRequest, "objectDefinition is NULL\n");
    definition->handler = handler;
    return 0;
}

int definition_check_resource(DefinitionRegistry* registry, const char* name, int object,
                              int resource, ResourceType type, int maximum, int minimum,
                              Operations operations, const ResourceHandlers* handlers,
                              const Lwm2mPathNode* default_value) {
    return add_resource(registry, name, object, resource, maximum, minimum,
                        {type, operations, handlers != nullptr ? *handlers : ResourceHandlers{},
                         nullptr, default_value});
}

int definition_define_resource(DefinitionRegistry* registry, const char* name, int object,
                               int resource, ResourceType type, int maximum, int minimum,
                               Operations operations, Handler handler,
                               const Lwm2mPathNode* default_value) {
    return add_resource(registry, name, object, resource, maximum, minimum,
                        {type, operations, {}, handler, default_value});
}

ObjectDefinition* definition_copy_object(const ObjectDefinition* definition) {
    if (definition == nullptr) return nullptr;
    auto copy = make_definition<ObjectDefinition>(definition->name, definition->id,
                                                  definition->maximum_instances,
                                                  definition->minimum_instances);
    if (copy == nullptr) return nullptr;
    copy->handlers = definition->handlers;
    copy->handler = definition->handler;
    for (const auto& from : entries<ResourceDefinition>(definition->resources)) {
        auto resource = make_resource(
            from.name, from.id, from.maximum_instances, from.minimum_instances,
            {from.type, from.operations, from.handlers, from.handler, from.default_value});
        if (resource == nullptr) return nullptr;
        resource->binding = from.binding;
        resource->is_stored = from.is_stored;
        ListHead_AddTail(resource.release(), &copy->resources);
    }
    return copy.release();
}

void definition_free_object(ObjectDefinition* definition) {
    if (definition == nullptr) return;
    ListHead_Remove(definition);
    for (auto& resource : entries<ResourceDefinition>(definition->resources)) {
        FreeDefinition()(&resource);
    }
    m2mb_os_free(definition->name);
    m2mb_os_free(definition);
}

ObjectDefinition* definition_lookup_object(const DefinitionRegistry* registry, int object) {
    if (registry == nullptr) return nullptr;
    return find_entry<ObjectDefinition>(registry->objects,
                                        [&](const Definition& one) { return one.id == object; });
}

// Resources are mostly asked for one after the other, so the search goes round from the last hit.
ResourceDefinition* definition_lookup_resource_of_object(const ObjectDefinition* definition,
                                                         int resource) {
    if (definition == nullptr) return nullptr;
    ListHead* link = definition->last_found;
    do {
        if (link != &definition->resources && static_cast<Definition*>(link)->id == resource) {
            definition->last_found = link;
            return static_cast<ResourceDefinition*>(link);
        }
        link = link->next;
    } while (link != definition->last_found);
    return nullptr;
}

ResourceDefinition* definition_lookup_resource(const DefinitionRegistry* registry, int object,
                                               int resource) {
    return definition_lookup_resource_of_object(definition_lookup_object(registry, object),
                                                resource);
}

int definition_next_object_id(const DefinitionRegistry* registry, int previous) {
    if (registry == nullptr) return -1;
    return id_behind(registry->objects, previous == -1
                                            ? &registry->objects
                                            : definition_lookup_object(registry, previous));
}

int definition_next_resource_id(const ObjectDefinition* definition, int previous) {
    if (definition == nullptr) return -1;
    return id_behind(definition->resources,
                     previous == -1 ? &definition->resources
                                    : definition_lookup_resource_of_object(definition, previous));
}

int definition_next_resource_id(const DefinitionRegistry* registry, int object, int previous) {
    return definition_next_resource_id(definition_lookup_object(registry, object), previous);
}

ResourceType definition_get_resource_type(const DefinitionRegistry* registry, int object,
                                          int resource) {
    const ResourceDefinition* definition = definition_lookup_resource(registry, object, resource);
    Lwm2m_SetLastError(definition != nullptr ? kOk : kNotFound);
    return definition != nullptr ? definition->type : kInvalidType;
}

int definition_is_executable(const DefinitionRegistry* registry, int object, int resource) {
    return allows(registry, object, resource, kExecute);
}

int definition_is_writable(const DefinitionRegistry* registry, int object, int resource) {
    return allows(registry, object, resource, kWrite);
}

int definition_is_readable(const DefinitionRegistry* registry, int object, int resource) {
    return allows(registry, object, resource, kRead) == 1;
}

bool definition_is_optional(const DefinitionRegistry* registry, int object, int resource) {
    const Definition* definition = definition_lookup_resource(registry, object, resource);
    return definition != nullptr && definition->is_optional();
}

int definition_is_multiple_instance(const DefinitionRegistry* registry, int object, int resource) {
    const Definition* definition = object_or_resource(registry, object, resource);
    return definition != nullptr ? definition->is_multiple() : refuse(kNotFound);
}

int definition_get_name(const DefinitionRegistry* registry, int object, int resource,
                        const char** name) {
    const Definition* definition = object_or_resource(registry, object, resource);
    if (definition == nullptr || name == nullptr) return kFailed;
    *name = definition->name;
    return static_cast<int>(std::strlen(definition->name));
}

int definition_get_default_value(const ResourceDefinition* definition, const void** value,
                                 std::size_t* length) {
    static constexpr std::int64_t kZeros = 0;
    const ResourceType type = definition != nullptr ? definition->type : kInvalidType;
    if (type == kInvalidType || !is_type(type))
        AGENT_TRACE(ERROR, "Invalid resource type %d\n", type);
    const bool has_default = is_type(type) && kTypes[type].default_length >= 0;
    *value = has_default ? &kZeros : nullptr;
    *length = has_default ? kTypes[type].default_length : 0;
    return 0;
}

const char* definition_type_name(int type) {
    return is_type(type) ? kTypes[type].name : "Unknown ResourceType";
}

ResourceType definition_type_of_name(const char* name) {
    for (int type = 0; name != nullptr && is_type(type); ++type) {
        if (std::strcmp(name, kTypes[type].name) == 0) return static_cast<ResourceType>(type);
    }
    return kInvalidType;
}
