#include "m2m/lwm2m/model/store.h"

#include <cstring>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/model/paths.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_object_store", TC_LWM2M);

using namespace lwm2m;

struct ObjectStore : Lwm2mPathNode {};

namespace {

int answer(int value, Result result) {
    Lwm2m_SetLastError(result);
    return value;
}

int refuse(Result result) { return answer(kFailed, result); }

int lowest_free_id(const Lwm2mPathNode& object) {
    int id = 0;
    for (const Lwm2mPathNode& instance : children(object)) {
        if (instance.id == id) ++id;
    }
    return id;
}

// Traces the first level that is missing.
Lwm2mPathNode* find_resource(ObjectStore* store, int object, int instance, int resource) {
    if (Lwm2mPathNode* node = node_of(store, {object, instance, resource})) return node;
    if (node_of(store, {object}) == nullptr) {
        AGENT_TRACE(ERROR, "Failed to lookup object %d\n", object);
    } else if (node_of(store, {object, instance}) == nullptr) {
        AGENT_TRACE(ERROR, "Failed to lookup object %d instance %d\n", object, instance);
    } else {
        AGENT_TRACE(ERROR, "Failed to lookup object %d instance %d resource %d\n", object, instance,
                    resource);
    }
    return nullptr;
}

// Zeros but for the piece. The piece may lie in the old value, which is therefore freed last.
bool replace_value(Lwm2mPathNode& node, std::size_t total, const void* data, std::size_t offset,
                   std::size_t count) {
    std::uint8_t* value = copy_bytes(nullptr, total);
    if (value == nullptr) return false;
    if (count != 0) std::memcpy(value + offset, data, count);
    m2mb_os_free(node.value);
    node.value = value;
    node.length = static_cast<std::uint16_t>(total);
    return true;
}

bool add_value(Lwm2mPathNode& resource, int id, std::size_t total, const void* data,
               std::size_t offset, std::size_t count) {
    NodePtr node = make_node(kResourceInstanceNode, id);
    return node != nullptr && replace_value(*node, total, data, offset, count) &&
           Lwm2mPathNode_AttachChild(&resource, node.release()) == 0;
}

}  // namespace

ObjectStore* object_store_new() {
    ObjectStore* store = m2mb::make<ObjectStore>().release();
    Lwm2mPathNode_SetKind(store, kRootNode);
    Lwm2m_SetLastError(store != nullptr ? kOk : kOutOfMemory);
    return store;
}

void object_store_free(ObjectStore* store) { Lwm2mPathNode_Free(store); }

int object_store_create_instance(ObjectStore* store, int object, int instance, int maximum) {
    Lwm2mPathNode* parent = child_of(store, object);
    if (parent == nullptr) {
        AGENT_TRACE(ERROR, "Failed to create object\n");
        return refuse(kOutOfMemory);
    }
    if (maximum >= 0 && Lwm2mPathNode_ChildCount(parent) >= maximum) {
        AGENT_TRACE(ERROR,
                    "Cannot create object instance: object %d already contains a maximum number of "
                    "instances\n",
                    object);
        return refuse(kNotAllowed);
    }
    if (instance == -1) {
        instance = lowest_free_id(*parent);
        AGENT_TRACE(DEBUG, "Object instance ID not given, generated %d\n", instance);
    } else if (Lwm2mPathNode_FindChild(parent, instance) != nullptr) {
        AGENT_TRACE(ERROR, "Object instance already exists %d\n", instance);
        return refuse(kNotAllowed);
    }
    AGENT_TRACE(DEBUG, "CreateObjectInstance %d %d\n", object, instance);
    if (child_of(parent, instance) == nullptr) {
        AGENT_TRACE(ERROR, "Failed to create object instance\n");
        return refuse(kOutOfMemory);
    }
    AGENT_TRACE(DEBUG, "Created new object instance ID: %d for object %d\n", instance, object);
    return answer(instance, kOk);
}

int object_store_create_resource(ObjectStore* store, int object, int instance, int resource) {
    Lwm2mPathNode* parent = node_of(store, {object, instance});
    if (parent == nullptr) {
        AGENT_TRACE(ERROR, "Failed to lookup object instance\n");
        return refuse(kNotFound);
    }
    if (child_of(parent, resource) == nullptr) return refuse(kOutOfMemory);
    AGENT_TRACE(DEBUG, "Created new resource ID: %d for object %d instance %d\n", resource, object,
                instance);
    return answer(resource, kOk);
}

int object_store_set_value(ObjectStore* store, int object, int instance, int resource,
                           int resource_instance, std::size_t total, const void* data,
                           std::size_t offset, std::size_t count, bool* changed) {
    if (changed != nullptr) *changed = false;
    Lwm2mPathNode* parent = find_resource(store, object, instance, resource);
    if (parent == nullptr) return refuse(kNotFound);
    // Checked first: a piece that is refused must not cost the old value.
    const bool fits = (offset < total || offset == 0) && count <= total - offset;
    if (!fits || total > kValueLimit || (data == nullptr && count != 0)) return refuse(kBadRequest);

    Lwm2mPathNode* node = Lwm2mPathNode_FindChild(parent, resource_instance);
    if (node == nullptr) {
        if (!add_value(*parent, resource_instance, total, data, offset, count)) {
            AGENT_TRACE(ERROR, "Failed to allocate memory\n");
            return refuse(kOutOfMemory);
        }
    } else if (node->length != total) {
        if (!replace_value(*node, total, data, offset, count)) {
            AGENT_TRACE(ERROR, "Failed to realloc memory\n");
            return refuse(kOutOfMemory);
        }
    } else if (count != 0 && std::memcmp(node->value + offset, data, count) != 0) {
        std::memmove(node->value + offset, data, count);
    } else {
        return answer(count, kOk);
    }
    if (changed != nullptr) *changed = true;
    return answer(count, kOk);
}

int object_store_get_value(const ObjectStore* store, int object, int instance, int resource,
                           int resource_instance, const void** value, std::size_t* length) {
    if (value == nullptr || length == nullptr) {
        AGENT_TRACE(ERROR, "ValueBuffer or ValueBufferSize is NULL\n");
        return refuse(kInternalError);
    }
    const Lwm2mPathNode* node = node_of(store, {object, instance, resource, resource_instance});
    *value = Lwm2mPathNode_GetValue(node, length);
    return node != nullptr ? answer(node->length, kOk) : refuse(kNotFound);
}

int object_store_delete(ObjectStore* store, int object, int instance, int resource,
                        int resource_instance) {
    Lwm2mPathNode* node = deepest_node(store, {object, instance, resource, resource_instance});
    if (node == nullptr) return refuse(kNotFound);
    if (node->kind != kObjectNode) return Lwm2mPathNode_Free(node);
    for (Lwm2mPathNode& child : children(*node)) Lwm2mPathNode_Free(&child);
    return 0;
}

int object_store_count_instances(const ObjectStore* store, int object) {
    const Lwm2mPathNode* node = node_of(store, {object});
    return node != nullptr ? Lwm2mPathNode_ChildCount(node) : 0;
}

bool object_store_exists(const ObjectStore* store, int object, int instance, int resource,
                         int resource_instance) {
    return deepest_node(store, {object, instance, resource, resource_instance}) != nullptr;
}
