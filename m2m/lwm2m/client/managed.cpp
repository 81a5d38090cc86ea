#include "m2m/lwm2m/client/managed.h"

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/values.h"
#include "m2m/lwm2m/core/context.h"

TRACE_SOURCE("brant_lwm2m_static", TC_LWM2M);

using namespace lwm2m;

namespace {

ListHead g_clients;

template <typename Record>
Record* find_id(const ListHead& list, int id) {
    return find_entry<Record>(list, [&](const Record& record) { return record.id == id; });
}

// Null: no memory.
template <typename Record>
Record* append(ListHead* list) {
    Record* record = m2mb::make<Record>().release();
    if (record != nullptr) ListHead_AddTail(record, list);
    return record;
}

template <typename Record>
void drop(Record* record) {
    ListHead_Remove(record);
    m2mb_os_free(record);
}

TarnStaticClient* or_own(TarnStaticClient* client) {
    return client != nullptr ? client : brant_lwm2m_appconfig_get_client_info();
}

void drop_instance(ManagedObject* object, ManagedInstance* instance) {
    for (DynamicValues& values : entries<DynamicValues>(instance->values)) {
        for (Buffer& slot : values.slots) brant_lwm2m_utils_generic_free(&slot);
        drop(&values);
    }
    if (instance->data != nullptr) m2mb_os_free(instance->data);
    drop(instance);
    --object->instance_count;
}

void drop_object(ManagedObject* object) {
    for (auto& instance : entries<ManagedInstance>(object->instances)) {
        drop_instance(object, &instance);
    }
    for (auto& resource : entries<ManagedResource>(object->resources)) drop(&resource);
    drop(object);
}

void set_limit(TarnStaticClient* client, ManagedObject* object, int limit) {
    if (limit >= object->instance_count) {
        object->instance_limit = limit;
        return;
    }
    AGENT_TRACE(ERROR,
                "MGMTData: Failed to assing instances limit on Object %d data for client %x. Value "
                "shall be greater than %d. ",
                object->id, word(client), object->instance_count);
}

void set_kind(ManagedObject* object, ObjectKind kind) {
    if (object->kind == kKindNotSet) object->kind = kind;
    if (object->kind == kind) return;
    AGENT_TRACE(ERROR, "MGMTData: Failed to assing object type to %d, already defined as %d. ",
                kind, object->kind);
}

ManagedInstance* add_instance(TarnStaticClient* client, ManagedObject* object, int id) {
    const bool has_room = object->instance_count < object->instance_limit;
    ManagedInstance* instance = has_room ? append<ManagedInstance>(&object->instances) : nullptr;
    if (instance == nullptr) {
        AGENT_TRACE(ERROR,
                    "MGMTData: Failed to create instance %d on Object %d for client %x. %s. ", id,
                    object->id, word(client), has_room ? "HEAP ERR" : "Instances limit reached");
        return nullptr;
    }
    instance->id = id;
    ++object->instance_count;
    return instance;
}

// -1 when there is none left that is not being removed already.
int next_to_remove(TarnStaticClient* client, int object) {
    const Guard guard(brant_lwm2m_common_mutex());
    const ManagedObject* record = MGMTData_DefineObject(client, object, false);
    if (record == nullptr) return -1;
    const auto* instance = find_entry<ManagedInstance>(
        record->instances, [](const ManagedInstance& one) { return !one.is_removing; });
    return instance != nullptr ? instance->id : -1;
}

}  // namespace

ManagedClient* MGMTData_CreateClientData(TarnStaticClient* client, bool create) {
    client = or_own(client);
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return nullptr;
    ManagedClient* record = find_entry<ManagedClient>(
        g_clients, [&](const ManagedClient& one) { return one.client == client; });
    if (record != nullptr || !create) return record;
    record = append<ManagedClient>(&g_clients);
    if (record == nullptr) {
        AGENT_TRACE(ERROR, "MGMTData: Failed to create data for client %x. HEAP ERR. ",
                    word(client));
        return nullptr;
    }
    record->client = client;
    return record;
}

ManagedObject* MGMTData_DefineObject(TarnStaticClient* client, int object, bool create,
                                     int instance_limit, ObjectKind kind) {
    if (object < 1 || object >= kNoId) return nullptr;
    const Guard guard(brant_lwm2m_common_mutex());
    ManagedClient* owner = MGMTData_CreateClientData(client, create);
    if (owner == nullptr) return nullptr;
    ManagedObject* record = find_id<ManagedObject>(owner->objects, object);
    if (record == nullptr) {
        if (!create) return nullptr;
        record = append<ManagedObject>(&owner->objects);
        if (record == nullptr) {
            AGENT_TRACE(ERROR,
                        "MGMTData: Failed to create Object %d data for client %x. HEAP ERR. ",
                        object, word(client));
            return nullptr;
        }
        record->id = object;
    }
    if (instance_limit != 0) set_limit(client, record, instance_limit);
    if (kind != kKindNotSet) set_kind(record, kind);
    return record;
}

ManagedResource* MGMTData_DefineResource(TarnStaticClient* client, int object,
                                         const ResourceDescription& description, bool create) {
    const Guard guard(brant_lwm2m_common_mutex());
    ManagedObject* owner = MGMTData_DefineObject(client, object, create);
    if (owner == nullptr) return nullptr;
    ManagedResource* record = find_id<ManagedResource>(owner->resources, description.id);
    if (record != nullptr || !create) return record;
    record = append<ManagedResource>(&owner->resources);
    if (record == nullptr) {
        AGENT_TRACE(ERROR,
                    "MGMTData: Failed to define resource %d for Object %d. Client %x. HEAP ERR. ",
                    description.id, object, word(client));
        return nullptr;
    }
    static_cast<ResourceDescription&>(*record) = description;
    return record;
}

ManagedInstance* MGMTData_CreateInstance(TarnStaticClient* client, int object, int instance,
                                         int* count, bool create) {
    const Guard guard(brant_lwm2m_common_mutex());
    ManagedObject* owner = MGMTData_DefineObject(client, object, create);
    ManagedInstance* record = nullptr;
    if (owner != nullptr && instance >= 0 && instance <= kLastInstanceId) {
        record = find_id<ManagedInstance>(owner->instances, instance);
        if (record == nullptr && create) record = add_instance(client, owner, instance);
    }
    if (count != nullptr) *count = owner != nullptr ? owner->instance_count : 0;
    return record;
}

int MGMTData_RemoveInstance(TarnStaticClient* client, TerminateFn remove, int object,
                            int instance) {
    client = or_own(client);
    Guard marking(brant_lwm2m_common_mutex());
    if (!marking) return kFailed;
    ManagedInstance* record = MGMTData_CreateInstance(client, object, instance, nullptr, false);
    if (record == nullptr || record->is_removing) return 0;
    AGENT_TRACE(DEBUG, "MGMTData: Removing instance %d", instance);
    record->is_removing = true;
    marking.release();
    if (remove != nullptr) remove(client, object, instance);

    const Guard guard(brant_lwm2m_common_mutex());
    record = MGMTData_CreateInstance(client, object, instance, nullptr, false);
    if (record != nullptr) drop_instance(MGMTData_DefineObject(client, object, false), record);
    return 0;
}

int MGMTData_RemoveObject(TarnStaticClient* client, TerminateFn remove, int object) {
    AGENT_TRACE(DEBUG, "MGMTData: Removing object %d", object);
    for (int instance; (instance = next_to_remove(client, object)) >= 0;) {
        if (MGMTData_RemoveInstance(client, remove, object, instance) != 0) return kFailed;
    }
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return kFailed;
    if (ManagedObject* record = MGMTData_DefineObject(client, object, false)) drop_object(record);
    return 0;
}

void MGMTData_RemoveClientData(TarnStaticClient* client) {
    const Guard guard(brant_lwm2m_common_mutex());
    ManagedClient* record = MGMTData_CreateClientData(client, false);
    if (record == nullptr) return;
    for (ManagedObject& object : entries<ManagedObject>(record->objects)) drop_object(&object);
    drop(record);
}

int MGMTData_IsDynamic(TarnStaticClient* client, int object) {
    const Guard guard(brant_lwm2m_common_mutex());
    const ManagedObject* record = MGMTData_DefineObject(client, object, false);
    return record != nullptr && record->kind == kDynamicObject ? 0 : kFailed;
}
