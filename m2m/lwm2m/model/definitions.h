// The objects and resources that an agent can serve, and who serves them. A definition is never
// replaced, and lives as long as its registry.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/result.h"

struct Lwm2mPathNode;

namespace lwm2m {

enum ResourceType : std::uint8_t {
    kInvalidType = 0,
    kNone = 1,  // of an executable resource
    kString = 2,
    kInteger = 3,
    kFloat = 4,
    kBoolean = 5,
    kOpaque = 6,
    kTime = 7,
    kObjectLink = 8,
};

struct ObjectLink {
    std::uint16_t object;
    std::uint16_t instance;
};

// Bits
using Operations = std::uint8_t;
inline constexpr Operations kNoOperations = 0;
inline constexpr Operations kRead = 1;
inline constexpr Operations kWrite = 2;
inline constexpr Operations kReadWrite = kRead | kWrite;
inline constexpr Operations kExecute = 4;

inline constexpr int kAnyNumber = 0xFFFF;  // of instances; -1 is the same

// Own handlers, one for each operation; any may be null. A negative answer is a failure.
struct ObjectHandlers {
    int (*remove)(Lwm2mCoreContext* context, int object, int instance, int resource,
                  int resource_instance) = nullptr;
    // Answers the new instance's id.
    int (*create_instance)(Lwm2mCoreContext* context, int object, int instance) = nullptr;
};
struct ResourceHandlers {
    int (*write)(Lwm2mCoreContext* context, int object, int instance, int resource,
                 int resource_instance, const void* value, std::size_t length,
                 bool* changed) = nullptr;
    // The value stays the handler's.
    int (*read)(Lwm2mCoreContext* context, int object, int instance, int resource,
                int resource_instance, const void** value, std::size_t* length) = nullptr;
    int (*execute)(Lwm2mCoreContext* context, int object, int instance, int resource,
                   const void* payload, std::size_t length) = nullptr;
    int (*create)(Lwm2mCoreContext* context, int object, int instance, int resource) = nullptr;
};

// Behind each stands the result that means success.
enum HandlerOperation : int {
    kCreateInstance = 0,   // kCreated
    kDeleteInstance = 1,   // kDeleted
    kReadValue = 2,        // kContent
    kWriteValue = 3,       // kChanged
    kExecuteResource = 4,  // kOk
    kCreateResource = 5,   // kCreated
    kDeleteResource = 6,   // kDeleted
};
// Serves every operation that has no own handler, and answers a `Result`. A read sets `*value` and
// `*length`; a write and an execute find their bytes there.
using Handler = int (*)(TarnStaticClient* client, HandlerOperation operation, int object,
                        int instance, int resource, int resource_instance, const void** value,
                        std::size_t* length, bool* changed);

// Where a resource's values lie, when they are plain memory.
struct DataBinding {
    void* base = nullptr;
    bool is_pointer_array = false;
    std::size_t element_size = 0;
    std::size_t stride = 0;
};

// What objects and resources have in common.
struct Definition : ListHead {
    bool is_resource = false;
    char* name = nullptr;  // owned
    int id = 0;
    std::uint16_t maximum_instances = 0;
    std::uint16_t minimum_instances = 0;

    bool is_multiple() const { return maximum_instances > 1; }
    bool is_optional() const { return minimum_instances == 0; }
};

}  // namespace lwm2m

struct ResourceDefinition : lwm2m::Definition {
    lwm2m::ResourceType type = lwm2m::kInvalidType;
    lwm2m::Operations operations = lwm2m::kNoOperations;
    lwm2m::ResourceHandlers handlers;
    lwm2m::Handler handler = nullptr;
    Lwm2mPathNode* default_value = nullptr;  // owned; its children are a new resource's instances
    lwm2m::DataBinding binding;
    bool is_stored = true;  // false where loading the value must not write it again
};

struct ObjectDefinition : lwm2m::Definition {
    ListHead resources;  // of `ResourceDefinition`, in the order of their definition
    lwm2m::ObjectHandlers handlers;
    lwm2m::Handler handler = nullptr;
    mutable ListHead* last_found = &resources;  // where the next search for a resource begins
};

struct DefinitionRegistry {
    ListHead objects;  // of `ObjectDefinition`, in the order of their definition
};

DefinitionRegistry* definition_new_registry();  // null: no memory
int definition_free_registry(DefinitionRegistry* registry);

// ---- Defining: 0 or -1, and the last result tells why. Names, handlers and values are copied.

// An id that is taken fails with `kAlreadyDefined` or `kDefinedDifferently`. `handlers` may be
// null.
int definition_define_object(DefinitionRegistry* registry, const char* name, int object,
                             int maximum, int minimum, const lwm2m::ObjectHandlers* handlers);
int definition_new_object(DefinitionRegistry* registry, const char* name, int object, int maximum,
                          int minimum, lwm2m::Handler handler);
int definition_set_object_handler(ObjectDefinition* definition, lwm2m::Handler handler);

// `handlers` and `default_value` may be null.
int definition_check_resource(DefinitionRegistry* registry, const char* name, int object,
                              int resource, lwm2m::ResourceType type, int maximum, int minimum,
                              lwm2m::Operations operations, const lwm2m::ResourceHandlers* handlers,
                              const Lwm2mPathNode* default_value);
int definition_define_resource(DefinitionRegistry* registry, const char* name, int object,
                               int resource, lwm2m::ResourceType type, int maximum, int minimum,
                               lwm2m::Operations operations, lwm2m::Handler handler,
                               const Lwm2mPathNode* default_value = nullptr);

// With all its resources, and in no registry. Null: no memory.
ObjectDefinition* definition_copy_object(const ObjectDefinition* definition);
void definition_free_object(ObjectDefinition* definition);

// ---- Looking up: null or -1 when there is none

ObjectDefinition* definition_lookup_object(const DefinitionRegistry* registry, int object);
ResourceDefinition* definition_lookup_resource_of_object(const ObjectDefinition* definition,
                                                         int resource);
ResourceDefinition* definition_lookup_resource(const DefinitionRegistry* registry, int object,
                                               int resource);

// In the order of their definition.
int definition_next_object_id(const DefinitionRegistry* registry, int previous);
int definition_next_resource_id(const ObjectDefinition* definition, int previous);
int definition_next_resource_id(const DefinitionRegistry* registry, int object, int previous);

// Sets the last result: `kOk`, or `kNotFound` with `kInvalidType`.
lwm2m::ResourceType definition_get_resource_type(const DefinitionRegistry* registry, int object,
                                                 int resource);
// 1 or 0. Without a definition: -1, -1, 0, false.
int definition_is_executable(const DefinitionRegistry* registry, int object, int resource);
int definition_is_writable(const DefinitionRegistry* registry, int object, int resource);
int definition_is_readable(const DefinitionRegistry* registry, int object, int resource);
bool definition_is_optional(const DefinitionRegistry* registry, int object, int resource);
// Resource -1 asks for the object, here and in the next. 1, 0, or -1 with `kNotFound`.
int definition_is_multiple_instance(const DefinitionRegistry* registry, int object, int resource);
int definition_get_name(const DefinitionRegistry* registry, int object, int resource,
                        const char** name);  // its length

// ---- Types

// Zeros of the type's width, or an empty text. `*value` is null for a type without a default.
// Always 0.
int definition_get_default_value(const ResourceDefinition* definition, const void** value,
                                 std::size_t* length);
const char* definition_type_name(int type);
lwm2m::ResourceType definition_type_of_name(const char* name);

constexpr bool Operations_AreAllowed(lwm2m::Operations allowed, lwm2m::Operations requested) {
    return (requested & (lwm2m::kReadWrite | lwm2m::kExecute) & ~allowed) == 0;
}
constexpr bool Operations_IsWritable(lwm2m::Operations operations) {
    return Operations_AreAllowed(operations, lwm2m::kWrite);
}
