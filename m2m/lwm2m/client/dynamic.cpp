#include "m2m/lwm2m/client/dynamic.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/client/values.h"
#include "m2m/m2mb/os/system.h"

TRACE_SOURCE("brant_dynamic_object", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::size_t kNameLimit = 49;
constexpr std::size_t kWriteLimit = 254;  // bytes
constexpr int kHostAsOwner = 0xFFFF;

struct Limits {
    int minimum, maximum;
};

Limits limited(int minimum, int maximum, int most) {
    minimum = std::clamp(minimum, 0, 1);
    return {minimum, std::clamp(maximum, minimum, most)};
}

bool can_define(const TarnStaticClient* client, int object, const char* name) {
    const char* fault = client == nullptr                    ? "NULL client pointer"
                        : name == nullptr || name[0] == '\0' ? "Empty name"
                                                             : nullptr;
    if (fault != nullptr) AGENT_TRACE(ERROR, "Not able to define object %d. %s.", object, fault);
    return fault == nullptr;
}

int refuse_for_memory(int object) {
    AGENT_TRACE(ERROR, "Not able to define object %d. HEAP ERR.", object);
    return kFailed;
}

// ---- Instances

// The host cannot reach it by a server's way, or a server not by the host's.
bool is_custom(const ResourceDescription& resource) {
    return resource.operations == kRead || resource.operations == kWrite;
}

std::uint32_t first_size_of(ResourceType type) {
    switch (type) {
        case kOpaque:
            return 1;
        case kBoolean:
            return sizeof(std::int32_t);
        case kFloat:
        case kInteger:
        case kTime:
            return sizeof(std::int64_t);
        default:
            return 0;
    }
}

DynamicValues* find_values(const ManagedInstance& instance, int resource) {
    return find_entry<DynamicValues>(instance.values,
                                     [&](const DynamicValues& one) { return one.id == resource; });
}

void prepare_slot(TarnStaticClient* client, const Path& path, DynamicValues* values, int index) {
    Buffer& slot = values->slots[index];
    const auto [object, instance, resource] = path;
    if (brant_lwm2m_utils_generic_resize(&slot, first_size_of(values->type)) != 0) {
        AGENT_TRACE(WARNING, "WARNING: failed preparing data for /%d/%d/%d/%d.", object, instance,
                    resource, index);
    }
    const ResourcePath custom = resource_path(path, index);
    if (is_custom(*values) &&
        brant_lwm2m_whitelist_add(brant_lwm2m_appconfig_get_agent_kind(client), &custom, slot.data,
                                  slot.length, values->type, kInFileToo) != kStored) {
        AGENT_TRACE(WARNING, "WARNING: failed adding /%d/%d/%d/%d to whitelist.", object, instance,
                    resource, index);
    }
}

bool is_servable(const ResourceDescription& resource) {
    return resource.id != kNoId && resource.type >= kNone && resource.type <= kObjectLink &&
           resource.operations <= kExecute;
}

// The values come before the core's resources, which observers may read at once. Also adds what has
// been defined since to an instance that exists.
bool complete_instance(TarnStaticClient* client, int object, ManagedInstance* instance) {
    const ListHead& resources = MGMTData_DefineObject(client, object, false)->resources;
    for (const ManagedResource& resource : entries<ManagedResource>(resources)) {
        if (!is_servable(resource) || find_values(*instance, resource.id) != nullptr) continue;
        DynamicValues* values = m2mb::make<DynamicValues>().release();
        if (values == nullptr) return false;
        static_cast<ResourceDescription&>(*values) = resource;
        ListHead_AddTail(values, &instance->values);
        for (int index = 0; index < values->maximum_instances; ++index) {
            prepare_slot(client, {object, instance->id, resource.id}, values, index);
        }
    }
    if (TarnStaticClient_AddInstance(client, object, instance->id) != client::kSuccess)
        return false;
    for (const DynamicValues& values : entries<DynamicValues>(instance->values)) {
        TarnStaticClient_AddResource(client, object, instance->id, values.id);
    }
    return true;
}

bool make_instance(TarnStaticClient* client, int object, int id) {
    const Guard guard(brant_lwm2m_common_mutex());
    const bool is_new = MGMTData_CreateInstance(client, object, id, nullptr, false) == nullptr;
    ManagedInstance* instance = MGMTData_CreateInstance(client, object, id, nullptr, true);
    if (instance == nullptr) return false;
    addTerminateFn(nullptr, TarnStaticClient_RemoveInstance, object);
    if (complete_instance(client, object, instance)) return true;
    if (is_new) MGMTData_RemoveInstance(client, TarnStaticClient_RemoveInstance, object, id);
    return false;
}

// Answers the access record, or -1. One that is there already holds, as from the factory, a
// bootstrap or a server.
int give_rights(Lwm2mCoreContext* core, int object, int instance) {
    constexpr int kOfServers = kMayRead | kMayWrite | kMayExecute;
    const int given = Lwm2mACL_FindInstance(core, object, instance);
    if (given >= 0) return given;
    const int record =
        Lwm2mACL_CreateInstance(core, object, instance, kInstanceRights, kHostAsOwner);
    return record >= 0 ? Lwm2mACL_CreateInstance(core, object, instance, kOfServers, kAnyServer)
                       : record;
}

// The rights go to their file first: custom values bring the instance back at a start. During a
// bootstrap they would take the place of others that come back, so its end gives them.
bool prepare_rights(Lwm2mCoreContext* core, int object, int instance) {
    if (Lwm2mCore_AwaitsBootstrapEnd(core)) return true;
    const bool has_record = Lwm2mACL_FindInstance(core, object, instance) >= 0;
    const int record =
        has_record || Lwm2mACL_HasRoomForHost(core) ? give_rights(core, object, instance) : -1;
    return record >= 0 && Lwm2mCore_PersistInstance(core, kAccessControlObject, record);
}

void init_instance(TarnStaticClient* client, int object, int instance) {
    if (MGMTData_IsDynamic(client, object) == 0) make_instance(client, object, instance);
}

// ---- Values

template <typename Number>
std::string raw(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

// As the slot holds it; nothing for a size that the type does not have.
std::optional<std::string> converted(ResourceType type, std::string_view data) {
    const bool is_wide = data.size() == sizeof(std::int64_t);
    const bool is_narrow = data.size() == sizeof(std::int32_t);
    const auto as = [&](auto number) {
        std::memcpy(&number, data.data(), sizeof number);
        return number;
    };
    if (type == kBoolean) {
        if (data.empty()) return std::nullopt;
        return raw<std::int32_t>(as(std::uint8_t{}));
    }
    if (type == kInteger && is_narrow) return raw<std::int64_t>(as(std::int32_t{}));
    if (type == kFloat && is_narrow) return raw<double>(as(float{}));
    const char* name = type == kInteger ? "integer"
                       : type == kFloat ? "float"
                       : type == kTime  ? "Time"
                                        : nullptr;
    if (name == nullptr || is_wide) return std::string(data);
    AGENT_TRACE(ERROR, "Wrong %s byte size: %d", name, static_cast<int>(data.size()));
    return std::nullopt;
}

int write_slot(TarnStaticClient* client, const Path& path, DynamicValues* values, int index,
               std::string_view data) {
    if (data.size() > kWriteLimit || values->type == kNone) return kInternalError;
    const std::optional<std::string> value = converted(values->type, data);
    if (!value) return kInternalError;
    // The last part is for the requests of the host, not for what a server stores.
    const bool grows = value->size() > values->slots[index].length && !client->core->is_restoring;
    if (grows && os::heap_free() < os::kHeapReserve / 4) return kInternalError;
    if (is_custom(*values)) {
        const ResourcePath custom = resource_path(path, index);
        const int stored = brant_lwm2m_obj_if_store_value(
            brant_lwm2m_whitelist_find(brant_lwm2m_appconfig_get_agent_kind(client), &custom),
            value->data(), value->size(), ValueSlot::kCurrent, kInFileFirst);
        if (!has_taken_effect(stored)) return kInternalError;
    }
    Buffer& slot = values->slots[index];
    if (slot.length == value->size()) {
        std::ranges::copy(*value, slot.data);
        return kChanged;
    }
    const int result =
        brant_lwm2m_utils_set_generic_data(&slot, value->data(), value->size(), false);
    return result == 0 ? kChanged : kInternalError;
}

// The host reads the slots, whether a server's list still has them or not, and hears what has gone.
// What only the host sets stays.
void clear_slots(TarnStaticClient* client, const Path& path, DynamicValues* values, int only) {
    if (values->operations == kRead) return;
    const auto [object, instance, resource] = path;
    const std::string first(first_size_of(values->type), '\0');
    for (int index = 0; index < values->maximum_instances; ++index) {
        if (only >= 0 && only != index) continue;
        // What servers alone write is only in the custom values after a restart, not in the slots.
        const void* last = nullptr;
        std::size_t length = 0;
        const int read =
            TarnStaticClient_ReadValue(client, object, instance, resource, index, &last, &length);
        if (read >= 0 && std::string_view(static_cast<const char*>(last), length) == first)
            continue;
        const ResourcePath cleared = resource_path(path, index);
        if (write_slot(client, path, values, index, first) == kChanged) {
            brant_lwm2m_monitor_notify(&cleared);
        }
    }
}

// The host carries it out.
int tell_host(const ResourcePath& path) {
    const InfoNotice notice{.kind = InfoNotice::kExecuted, .path = path};
    const AgentId agent = peek_agent_id();
    const bool is_told = session().brant_lwm2m_sm_exists() && brant_lwm2m_news_have_room(agent) &&
                         send_news(agent, kInfoInd, notice) == 0;
    return is_told ? kOk : kInternalError;
}

}  // namespace

int Brant_DynamicObject_DefineObject(TarnStaticClient* client,
                                     const DynamicObjectDescription* description) {
    if (description == nullptr) return kFailed;
    const int object = description->object;
    if (client != nullptr && MGMTData_IsDynamic(client, object) == 0) return 0;
    // An object that is served by code stays so.
    if (!can_define(client, object, description->name) ||
        TarnStaticClient_PathExists(client, object, -1, -1) == client::kSuccess ||
        MGMTData_DefineObject(client, object, false) != nullptr) {
        return kFailed;
    }
    const auto [minimum, maximum] = limited(description->minimum_instances,
                                            description->maximum_instances, kDefaultInstanceLimit);
    if (MGMTData_DefineObject(client, object, true, maximum, kDynamicObject) == nullptr) {
        return refuse_for_memory(object);
    }
    if (TarnStaticClient_AddObject(client, object, description->name, minimum, maximum) != 0 ||
        TarnStaticClient_SetObjectHandler(client, object, Brant_DynamicObject_Handler) != 0) {
        MGMTData_RemoveObject(client, nullptr, object);
        return kFailed;
    }
    return addInitFn(nullptr, init_instance, object);
}

int Brant_DynamicObject_DefineResource(TarnStaticClient* client,
                                       const DynamicResourceDescription* description) {
    if (description == nullptr) return kFailed;
    const auto [object, id, type, operations, name, least, most] = *description;
    if (!can_define(client, object, name) || MGMTData_IsDynamic(client, object) != 0 || id < 0 ||
        id >= kNoId) {
        return kFailed;
    }
    const auto [minimum, maximum] = limited(least, most, kMostValueSlots);
    const ResourceDescription resource{static_cast<std::uint16_t>(id), type, operations, maximum};
    if (const ManagedResource* known = MGMTData_DefineResource(client, object, resource, false)) {
        return known->type == type ? 0 : kOtherType;
    }
    const std::string short_name(name, strnlen(name, kNameLimit));
    // A resource that cannot be served must not be mandatory, or no instance could be read.
    if (TarnStaticClient_DefineResourceFull(client, short_name.c_str(), object, id, type,
                                            is_servable(resource) ? minimum : 0, maximum,
                                            operations, Brant_DynamicObject_Handler, {}) != 0) {
        return kFailed;
    }
    if (MGMTData_DefineResource(client, object, resource, true) == nullptr) {
        return refuse_for_memory(object);
    }
    return 0;
}

int Brant_DynamicObject_CreateInstance(TarnStaticClient* client, int object, int instance) {
    if (client == nullptr || MGMTData_IsDynamic(client, object) != 0) return kFailed;
    Lwm2mCoreContext* core = TarnStaticClient_GetCore(client);
    // A new one would take the place, and the values, of one that comes back when a bootstrap ends.
    if (MGMTData_CreateInstance(client, object, instance, nullptr, false) != nullptr ||
        Lwm2mCore_ComesBack(core, object, instance)) {
        AGENT_TRACE(ERROR, "Create Instance /%d/%d failed. Already exist.", object, instance);
        return kFailed;
    }
    const bool had_rights = Lwm2mACL_FindInstance(core, object, instance) >= 0;
    if (prepare_rights(core, object, instance) && make_instance(client, object, instance) &&
        Lwm2mCore_PersistInstance(core, object, instance)) {
        Lwm2mServer_RequestUpdate(core, kNoServer, kUpdateObjects);
        return 0;
    }
    AGENT_TRACE(ERROR, "Create Instance /%d/%d failed.", object, instance);
    TarnStaticClient_RemoveInstance(client, object, instance);
    Lwm2mCore_AfterDeleting(core, object, instance, had_rights);
    return kFailed;
}

void Brant_DynamicObject_ReplaceRights(TarnStaticClient* client) {
    Lwm2mCoreContext* core = TarnStaticClient_GetCore(client);
    for (int object = -1; (object = Lwm2mCore_NextObjectId(core, object)) >= 0;) {
        if (MGMTData_IsDynamic(client, object) != 0) continue;
        for (int id = -1; (id = Lwm2mCore_NextInstanceId(core, object, id)) >= 0;) {
            give_rights(core, object, id);
        }
    }
}

int Brant_DynamicObject_Handler(TarnStaticClient* client, HandlerOperation operation, int object,
                                int instance, int resource, int resource_instance,
                                const void** value, std::size_t* length, bool* changed) {
    BrantApplicationContext* application = TarnStaticClient_GetAppContext(client);
    if (application == nullptr) return kInternalError;
    MGMTData_ResetTmp(application);
    ManagedInstance* record = MGMTData_CreateInstance(client, object, instance, nullptr, false);
    if (operation == kCreateInstance) {
        if (record != nullptr) return kCreated;
        // A server's takes its memory at each start from now on. The host has to stop earlier.
        const bool has_room = os::heap_free() >= os::kHeapReserve / 2;
        return has_room && make_instance(client, object, instance) ? kCreated : kInternalError;
    }
    if (record == nullptr) return kInternalError;
    if (operation == kDeleteInstance) {
        AGENT_TRACE(LOG, "Dynamic Delete Instance %d Required.", instance);
        // A bootstrap clears the module's own objects only until its finish.
        if (Lwm2mCore_GetBootstrapStatus(TarnStaticClient_GetCore(client)) != kBootstrapPending) {
            drop_custom_items(brant_lwm2m_appconfig_get_agent_kind(client), object, instance);
        }
        return MGMTData_RemoveInstance(client, nullptr, object, instance) == 0 ? kDeleted
                                                                               : kInternalError;
    }
    if (operation == kCreateResource) return kCreated;

    const Path path{object, instance, resource};
    const int index = std::max(resource_instance, 0);
    if (operation == kExecuteResource) return tell_host(resource_path(path, index));
    DynamicValues* values = find_values(*record, resource);
    if (operation == kDeleteResource) {
        if (values != nullptr) clear_slots(client, path, values, resource_instance);
        return kDeleted;
    }
    if (values == nullptr || index >= values->maximum_instances || value == nullptr ||
        length == nullptr) {
        return kInternalError;
    }
    if (operation == kReadValue) {
        *value = values->slots[index].data;
        *length = values->slots[index].length;
        return kContent;
    }
    if (operation != kWriteValue || *value == nullptr || changed == nullptr) return kInternalError;
    const int result =
        write_slot(client, path, values, index, {static_cast<const char*>(*value), *length});
    *changed = result == kChanged;
    return result;
}
