// A client's objects: their definitions, values in plain memory, instances and marks.
#include <cstring>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/client/managed.h"

TRACE_SOURCE("lwm2m_static", TC_LWM2M);

using namespace lwm2m;
using namespace lwm2m::client;

namespace {

Lwm2mCoreContext* core_of(const TarnStaticClient* client) {
    return TarnStaticClient_GetCore(client);
}

Status check_started(const TarnStaticClient* client) {
    if (client == nullptr) {
        AGENT_TRACE(ERROR, "client is NULL\n");
        return kInvalidInput;
    }
    return client->is_started && client->core != nullptr ? kSuccess : kNotStarted;
}

bool has_object(const TarnStaticClient* client, int object) {
    if (definition_lookup_object(client->core->definitions, object) != nullptr) return true;
    AGENT_TRACE(ERROR, "objFormat is NULL\n");
    return false;
}

// Null, too, where there is no core.
ResourceDefinition* find_resource(const TarnStaticClient* client, int object, int resource) {
    if (core_of(client) == nullptr) return nullptr;
    return definition_lookup_resource(client->core->definitions, object, resource);
}

template <typename Change>
Status change_resource(TarnStaticClient* client, int object, int resource, Change change) {
    if (const Status refusal = check_started(client)) return refusal;
    if (!has_object(client, object)) return kBadDefinition;
    ResourceDefinition* definition = find_resource(client, object, resource);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "resourceDefinition is NULL\n");
        return kBadDefinition;
    }
    change(definition);
    return kSuccess;
}

int bind_memory(TarnStaticClient* client, int object, int resource, const DataBinding& binding) {
    if (client != nullptr && (binding.base == nullptr || binding.element_size == 0)) {
        return kBadDefinition;
    }
    return TarnStaticClient_BindResource(client, object, resource, TarnStaticClient_DataHandler,
                                         binding);
}

bool allows(const TarnStaticClient* client, int object, int resource, Operations operation) {
    const ResourceDefinition* definition = find_resource(client, object, resource);
    return definition != nullptr && Operations_AreAllowed(definition->operations, operation);
}

int status_of(const TarnStaticClient* client, bool is_done, Status failure) {
    return client == nullptr ? kInvalidInput : is_done ? kSuccess : failure;
}

bool write_account(TarnStaticClient* client, int resource, const void* value, std::size_t length) {
    return Lwm2mCore_WriteResourceValue(client->core, kSecurityObject, client->bootstrap_instance,
                                        resource, 0, value, length) == 0;
}

// ---- Plain memory

// Null when there is no such element.
void* element_of(const ResourceDefinition& definition, int index) {
    const DataBinding& binding = definition.binding;
    if (binding.base == nullptr || index < 0 || index >= definition.maximum_instances) {
        return nullptr;
    }
    if (binding.is_pointer_array) return static_cast<void**>(binding.base)[index];
    return static_cast<char*>(binding.base) + index * binding.stride;
}

// A number that is shorter than its element keeps its value.
void set_element(const ResourceDefinition& definition, void* element, const void* value,
                 std::size_t length) {
    const std::size_t size = definition.binding.element_size;
    std::int64_t whole = 0;
    double real = 0;
    if ((definition.type == kInteger || definition.type == kTime) && size <= sizeof whole &&
        brant_lwm2m_utils_widen(&whole, value, length) == 0) {
        value = &whole;
        length = size;
    } else if (definition.type == kFloat && length == sizeof(float) && size == sizeof real) {
        float single = 0;
        std::memcpy(&single, value, sizeof single);
        value = &(real = single);
        length = size;
    }
    std::memmove(element, value, length);
    std::memset(static_cast<char*>(element) + length, 0, size - length);
}

// ---- Marks

bool is_dynamic(Lwm2mCoreContext* context, int object) {
    if (MGMTData_IsDynamic(context->client, object) != 0) return false;
    AGENT_TRACE(DEBUG, "Object /%d is dynamic. Skipping", object);
    return true;
}

int refuse_mark() {
    AGENT_TRACE(ERROR, "Invalid inner parameters");
    return kRefused;
}

}  // namespace

// ---- Definitions

int TarnStaticClient_AddObject(TarnStaticClient* client, int object, const char* name, int minimum,
                               int maximum) {
    if (const Status refusal = check_started(client)) return refusal;
    if (name == nullptr || maximum < minimum) return kBadDefinition;
    if (Lwm2mCore_DefineObjectWithHandler(client->core, name, object, maximum, minimum,
                                          TarnStaticClient_DataHandler) == 0) {
        return kSuccess;
    }
    return Lwm2m_GetLastError() == kOutOfMemory ? kNoRoom : kRefused;
}

int TarnStaticClient_SetObjectHandler(TarnStaticClient* client, int object, Handler handler) {
    if (const Status refusal = check_started(client)) return refusal;
    if (handler == nullptr) return kBadDefinition;
    ObjectDefinition* definition = definition_lookup_object(client->core->definitions, object);
    if (definition == nullptr) return kUndefinedObject;
    return definition_set_object_handler(definition, handler) == 0 ? kSuccess : kRefused;
}

int TarnStaticClient_DefineResourceFull(TarnStaticClient* client, const char* name, int object,
                                        int resource, ResourceType type, int minimum, int maximum,
                                        Operations operations, Handler handler,
                                        const DataBinding& binding) {
    if (const Status refusal = check_started(client)) return refusal;
    if (name == nullptr || maximum < minimum) {
        AGENT_TRACE(ERROR, "One or more Define parameters are invalid\n");
        return kBadDefinition;
    }
    if (!has_object(client, object)) return kBadDefinition;
    if (definition_define_resource(client->core->definitions, name, object, resource, type, maximum,
                                   minimum, operations, handler) != 0) {
        AGENT_TRACE(ERROR, "resourceDefinition is NULL\n");
        return kBadDefinition;
    }
    return TarnStaticClient_BindResource(client, object, resource, handler, binding);
}

int TarnStaticClient_AddResourceDefinition(TarnStaticClient* client, int object, int resource,
                                           const char* name, ResourceType type, int minimum,
                                           int maximum, Operations operations) {
    return TarnStaticClient_DefineResourceFull(client, name, object, resource, type, minimum,
                                               maximum, operations, nullptr, {});
}

int TarnStaticClient_BindResource(TarnStaticClient* client, int object, int resource,
                                  Handler handler, const DataBinding& binding) {
    return change_resource(client, object, resource, [&](ResourceDefinition* definition) {
        definition->handler = handler;
        definition->binding = binding;
    });
}

int TarnStaticClient_SetResourceHandler(TarnStaticClient* client, int object, int resource,
                                        Handler handler) {
    if (client != nullptr && handler == nullptr) return kBadDefinition;
    return TarnStaticClient_BindResource(client, object, resource, handler, {});
}

int TarnStaticClient_BindResourceData(TarnStaticClient* client, int object, int resource,
                                      void* base, std::size_t element_size, std::size_t stride) {
    return bind_memory(client, object, resource, {base, false, element_size, stride});
}

int TarnStaticClient_BindResourcePointers(TarnStaticClient* client, int object, int resource,
                                          void** pointers, std::size_t element_size) {
    return bind_memory(client, object, resource, {pointers, true, element_size, 0});
}

int TarnStaticClient_SetResourceNotStored(TarnStaticClient* client, int object, int resource) {
    return change_resource(client, object, resource,
                           [](ResourceDefinition* definition) { definition->is_stored = false; });
}

int TarnStaticClient_DataHandler(TarnStaticClient* client, HandlerOperation operation, int object,
                                 int instance, int resource, int resource_instance,
                                 const void** value, std::size_t* length, bool* changed) {
    if (!Lwm2mCore_InstanceExists(core_of(client), object) || instance < 0) return kBadRequest;
    if (operation == kCreateInstance || operation == kCreateResource) return kCreated;
    if (operation == kDeleteInstance || operation == kDeleteResource) return kDeleted;
    if (operation == kExecuteResource) return kNotAllowed;

    const ResourceDefinition* definition = find_resource(client, object, resource);
    void* element = definition != nullptr ? element_of(*definition, resource_instance) : nullptr;
    if (element == nullptr) return kBadRequest;
    const std::size_t size = definition->binding.element_size;
    if (operation == kReadValue) {
        *value = element;
        *length = definition->type == kString ? strnlen(static_cast<char*>(element), size) : size;
        return kContent;
    }
    if (*length > size) return kBadRequest;
    set_element(*definition, element, *value, *length);
    *changed = true;
    return kChanged;
}

// ---- Instances and values

int TarnStaticClient_AddInstance(TarnStaticClient* client, int object, int instance) {
    const int made = Lwm2mCore_CreateObjectInstance(core_of(client), object, instance);
    return status_of(client, made >= 0, kCreateFailed);
}

int TarnStaticClient_RemoveInstance(TarnStaticClient* client, int object, int instance) {
    return TarnStaticClient_RemoveResource(client, object, instance, -1);
}

int TarnStaticClient_AddResource(TarnStaticClient* client, int object, int instance, int resource) {
    const int result = Lwm2mCore_CreateResource(core_of(client), object, instance, resource);
    return status_of(client, result == 0, kCreateFailed);
}

int TarnStaticClient_RemoveResource(TarnStaticClient* client, int object, int instance,
                                    int resource) {
    const int result =
        Lwm2mCore_Delete(core_of(client), kInternal, object, instance, resource, -1, true);
    return status_of(client, result == kDeleted, kDeleteFailed);
}

int TarnStaticClient_PathExists(TarnStaticClient* client, int object, int instance, int resource) {
    return status_of(client, Lwm2mCore_InstanceExists(core_of(client), object, instance, resource),
                     kNoSuchPath);
}

int TarnStaticClient_ListInstances(TarnStaticClient* client, int object, int* out, int capacity,
                                   int* count) {
    if (client == nullptr || out == nullptr || count == nullptr) return kMissingArgument;
    return Lwm2mCore_GetInstanceList(client->core, object, out, capacity, count) == kOk ? kSuccess
                                                                                        : kRefused;
}

int TarnStaticClient_ReadValue(TarnStaticClient* client, int object, int instance, int resource,
                               int resource_instance, const void** value, std::size_t* length) {
    return Lwm2mCore_Read(core_of(client), object, instance, resource, resource_instance, value,
                          length);
}

int TarnStaticClient_WriteValue(TarnStaticClient* client, int object, int instance, int resource,
                                int resource_instance, const void* value, std::size_t length) {
    return Lwm2mCore_WriteResourceValue(core_of(client), object, instance, resource,
                                        resource_instance, value, length);
}

int TarnStaticClient_Execute(TarnStaticClient* client, int object, int instance, int resource,
                             const void* payload, std::size_t length) {
    return Lwm2mCore_Execute(core_of(client), object, instance, resource, payload, length);
}

int TarnStaticClient_CountResourceInstances(TarnStaticClient* client, int object, int instance,
                                            int resource) {
    return Lwm2mCore_GetNumResourceInstances(core_of(client), object, instance, resource);
}

ResourceType TarnStaticClient_GetResourceType(TarnStaticClient* client, int object, int resource) {
    if (core_of(client) == nullptr) return kInvalidType;
    return definition_get_resource_type(client->core->definitions, object, resource);
}

bool TarnStaticClient_IsWritable(TarnStaticClient* client, int object, int resource) {
    return allows(client, object, resource, kWrite);
}

bool TarnStaticClient_IsReadable(TarnStaticClient* client, int object, int resource) {
    return allows(client, object, resource, kRead);
}

bool TarnStaticClient_IsExecutable(TarnStaticClient* client, int object, int resource) {
    return allows(client, object, resource, kExecute);
}

int TarnStaticClient_WriteServerValue(TarnStaticClient* client, int instance, int resource,
                                      std::int32_t value) {
    const int result = TarnStaticClient_WriteValue(client, kServerObject, instance, resource, 0,
                                                   &value, sizeof value);
    return result == 0 ? kSuccess : kRefused;
}

int TarnStaticClient_updateVZWRegistrationField(TarnStaticClient* client, int instance,
                                                std::uint8_t value) {
    AGENT_TRACE(LOG, "TarnStaticClient_updateVZWRegistrationField /1/%d/30000-0 to %d", instance,
                value);
    return Lwm2mCore_WriteRegistrationField(core_of(client), instance, value) == 0 ? kSuccess
                                                                                   : kRefused;
}

int TarnStaticClient_SetBootstrapCredentials(TarnStaticClient* client, const char* identity,
                                             const void* key, std::size_t key_length) {
    if (client == nullptr || !client->is_started || identity == nullptr || key == nullptr) {
        return kMissingArgument;
    }
    const bool is_written =
        write_account(client, security::kIdentity, identity, std::strlen(identity)) &&
        write_account(client, security::kSecretKey, key, key_length);
    return is_written ? kSuccess : kRefused;
}

int TarnStaticClient_WriteBootstrapUri(TarnStaticClient* client, const char* uri) {
    if (client == nullptr || uri == nullptr) return kMissingArgument;
    return write_account(client, security::kUri, uri, std::strlen(uri)) ? kSuccess : kRefused;
}

// ---- Marks

int TarnStaticClient_MarkAllChanged(TarnStaticClient* client) {
    if (client == nullptr) return kRefused;
    Lwm2mCore_MarkAllChanged(client->core, is_dynamic);
    return kSuccess;
}

int TarnStaticClient_MarkChanged(TarnStaticClient* client, int object, int instance, int resource) {
    if (client == nullptr) {
        AGENT_TRACE(ERROR, "client not defined");
        return kRefused;
    }
    Lwm2mCore_MarkChanged(client->core, {object, instance, resource});
    return kSuccess;
}

int TarnStaticClient_MarkChangedIfListed(TarnStaticClient* client, int object, int instance,
                                         int resource) {
    if (client == nullptr || object < 0) return refuse_mark();
    return TarnStaticClient_MarkChanged(client, object, instance, resource);
}

int TarnStaticClient_MarkChangedAllAgents(int object, int instance, int resource) {
    // The mutex keeps the other agents' clients from being freed. The caller's own comes behind it:
    // its handlers run, and may wait.
    Guard guard(brant_lwm2m_common_mutex());
    int count = 0;
    const m2mb::Ptr<TarnStaticClient*[]> clients(brant_lwm2m_appconfig_get_running_clients(&count));
    if (count == 0 || object < 0) return refuse_mark();
    TarnStaticClient* own = nullptr;
    for (TarnStaticClient* client : std::span(clients.get(), count)) {
        if (core_of(client) == nullptr) continue;
        if (client->core->task == m2mb_os_taskSelf()) {
            own = client;
        } else {
            TarnStaticClient_MarkChangedIfListed(client, object, instance, resource);
        }
    }
    guard.release();
    if (own != nullptr) TarnStaticClient_MarkChangedIfListed(own, object, instance, resource);
    return kSuccess;
}
