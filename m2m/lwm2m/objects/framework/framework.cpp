#include "m2m/lwm2m/objects/framework/framework.h"

#include "m2m/lwm2m/client/managed.h"

TRACE_SOURCE("brant_objects", TC_LWM2M);

namespace lwm2m::objects {
namespace {

Instance instance_of(TarnStaticClient* client, int object, const ManagedInstance& record) {
    return {client, object, record.id, record.data};
}

// Finds the instance's record, or makes it with its data. Null: no room, or no memory.
ManagedInstance* provide(TarnStaticClient* client, const Object& object, int id, Origin origin) {
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) {
        AGENT_TRACE(ERROR, "Not able to get the mutex to init the %d object", object.id);
        return nullptr;
    }
    if (auto* known = MGMTData_CreateInstance(client, object.id, id, nullptr, false)) return known;
    ManagedInstance* record = MGMTData_CreateInstance(client, object.id, id, nullptr, true);
    if (record == nullptr || object.new_data == nullptr) return record;
    record->data = object.new_data();
    if (record->data == nullptr) {
        AGENT_TRACE(ERROR, "Not able to create the resources for %d object", object.id);
        MGMTData_RemoveInstance(client, nullptr, object.id, id);
        return nullptr;
    }
    if (object.set_up != nullptr) object.set_up(instance_of(client, object.id, *record), origin);
    return record;
}

void define_resource(TarnStaticClient* client, const Object& object, const Resource& resource) {
    TarnStaticClient_AddResourceDefinition(client, object.id, resource.id, resource.name,
                                           resource.type, resource.minimum, resource.maximum,
                                           resource.operations);
    const Handler handler = resource.handler != nullptr ? resource.handler : object.handler;
    if (TarnStaticClient_SetResourceHandler(client, object.id, resource.id, handler) != 0) {
        AGENT_TRACE(ERROR, "Not able to set resource operation handler for object %d, resource %d.",
                    object.id, resource.id);
    }
    if (resource.storage == kNotStored) {
        TarnStaticClient_SetResourceNotStored(client, object.id, resource.id);
    }
}

void define_anew(TarnStaticClient* client, const Object& object) {
    if (MGMTData_DefineObject(client, object.id, true, object.maximum, kStaticObject) == nullptr) {
        AGENT_TRACE(ERROR, "Not able to define object %d. HEAP ERR.", object.id);
        return;
    }
    TarnStaticClient_AddObject(client, object.id, object.name, object.minimum, object.maximum);
    for (const Resource& resource : object.resources) {
        if (resource.is_offered()) define_resource(client, object, resource);
    }
    TarnStaticClient_SetObjectHandler(client, object.id, object.handler);
}

// ---- Operations

// The maximum is the core's to enforce.
int create(const Object& object, const Request& request, int count) {
    if (!object.is_made_by_servers) return kInternalError;
    if (count >= object.maximum) return kCreated;
    return provide(request.client, object, request.instance, Origin::kServer) != nullptr
               ? kCreated
               : kInternalError;
}

int remove(const Object& object, const Instance& instance) {
    brant_lwm2m_debug_print(object.trace_source, __LINE__, kTraceClass, M2MB_TRACE_LOG,
                            object.delete_trace, instance.instance);
    if (object.is_permanent) return kNotAllowed;
    const Guard guard(brant_lwm2m_common_mutex());
    if (object.tear_down != nullptr) object.tear_down(instance);
    MGMTData_RemoveInstance(instance.client, nullptr, object.id, instance.instance);
    return kDeleted;
}

int read(const Object& object, const Request& request, Call& call) {
    if (request.value == nullptr || request.length == nullptr) return kInternalError;
    const int result = object.read(call);
    if (result != kContent) {
        MGMTData_ResetTmp(request.client->application);
        return result;
    }
    *request.value = call.answer;
    *request.length = call.answer_length;
    return kContent;
}

int write(const Object& object, const Request& request, Call& call) {
    if (object.write == not_allowed) return kNotAllowed;
    if (request.value == nullptr || *request.value == nullptr || request.length == nullptr ||
        request.changed == nullptr || *request.length > object.value_limit) {
        return kInternalError;
    }
    call.value = {static_cast<const char*>(*request.value), *request.length};
    const int result = object.write(call);
    *request.changed = result == kChanged;
    return result;
}

int answer_without_instance(const Object& object, const Request& request, int count) {
    switch (request.operation) {
        case kCreateInstance:
            return create(object, request, count);
        case kDeleteInstance:
            return count == 0 ? kNotAllowed : kInternalError;
        case kReadValue:
            return object.without_instance;
        case kWriteValue:
            return object.write_without_instance;
        default:
            return kInternalError;
    }
}

}  // namespace

void make_instance(TarnStaticClient* client, const Object& object, int id, Origin origin) {
    if (client == nullptr || id == kNoId) return;
    addTerminateFn(nullptr, TarnStaticClient_RemoveInstance, object.id);
    const ManagedInstance* record = provide(client, object, id, origin);
    if (record == nullptr) return;
    const Instance instance = instance_of(client, object.id, *record);
    TarnStaticClient_AddInstance(client, object.id, id);
    for (const Resource& resource : object.resources) {
        if (resource.is_offered()) TarnStaticClient_AddResource(client, object.id, id, resource.id);
    }
    if (object.finish != nullptr) object.finish(instance);
}

void define(TarnStaticClient* client, const Object& object, InitFn init) {
    if (client == nullptr) {
        AGENT_TRACE(ERROR, "Not able to define object %d. NULL client pointer.", object.id);
    } else if (MGMTData_DefineObject(client, object.id, false) == nullptr) {
        define_anew(client, object);
    }
    addInitFn(nullptr, init, object.id);
}

int handle(const Object& object, const Request& request) {
    BrantApplicationContext* application = TarnStaticClient_GetAppContext(request.client);
    if (request.object != object.id || application == nullptr) return kInternalError;
    int count = 0;
    const ManagedInstance* record =
        MGMTData_CreateInstance(request.client, object.id, request.instance, &count, false);
    if (count > object.maximum) return kInternalError;
    if (MGMTData_ResetTmp(application) != 0) {
        AGENT_TRACE(ERROR, "Error resetting application TMP variables.");
    }
    if (record == nullptr) return answer_without_instance(object, request, count);

    Call call{instance_of(request.client, object.id, *record),
              request.resource,
              request.resource_instance,
              {},
              application->tmp};
    switch (request.operation) {
        case kCreateInstance:
        case kCreateResource:
            return kCreated;
        case kDeleteInstance:
            return remove(object, call);
        case kDeleteResource:
            return kDeleted;
        case kReadValue:
            return read(object, request, call);
        case kWriteValue:
            return write(object, request, call);
        case kExecuteResource:
            return object.execute(call);
    }
    return kInternalError;
}

std::optional<Instance> only_instance(TarnStaticClient* client, int object) {
    // To the books, a null client is the calling task's.
    const ManagedObject* record =
        client != nullptr ? MGMTData_DefineObject(client, object, false) : nullptr;
    if (record == nullptr || record->instances.empty()) return std::nullopt;
    return instance_of(client, object, static_cast<ManagedInstance&>(*record->instances.next));
}

}  // namespace lwm2m::objects
