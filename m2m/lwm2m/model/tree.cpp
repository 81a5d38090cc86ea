#include "m2m/lwm2m/model/tree.h"

#include <algorithm>

#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/model/paths.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_object_tree", TC_LWM2M);

using namespace lwm2m;

struct ObjectTree : Lwm2mPathNode {};

namespace {

int add(ObjectTree* tree, Ids ids) {
    if (std::ranges::any_of(ids, [](int id) { return id < 0 || id > 0xFFFF; })) return kFailed;
    Lwm2mPathNode* node = tree;
    for (const int id : ids) node = child_of(node, id);
    return node != nullptr ? 0 : kFailed;
}

int add_new(ObjectTree* tree, Ids ids) {
    return node_of(tree, ids) == nullptr ? add(tree, ids) : kFailed;
}

int next_id(const Lwm2mPathNode* parent, int previous) {
    return Lwm2mPathNode_GetId(
        previous == -1
            ? Lwm2mPathNode_FirstChild(parent)
            : Lwm2mPathNode_NextChild(parent, Lwm2mPathNode_FindChild(parent, previous)));
}

}  // namespace

int object_tree_new(ObjectTree** out) {
    if (out == nullptr) return kFailed;
    *out = m2mb::make<ObjectTree>().release();
    return Lwm2mPathNode_SetKind(*out, kRootNode);
}

int object_tree_free(ObjectTree* tree) { return Lwm2mPathNode_Free(tree); }

int object_tree_add_object(ObjectTree* tree, int object) { return add_new(tree, {object}); }

int object_tree_add_instance(ObjectTree* tree, int object, int instance) {
    return add_new(tree, {object, instance});
}

int object_tree_add_resource(ObjectTree* tree, int object, int instance, int resource) {
    return add_new(tree, {object, instance, resource});
}

int object_tree_add_resource_instance(ObjectTree* tree, int object, int instance, int resource,
                                      int resource_instance) {
    return add(tree, {object, instance, resource, resource_instance});
}

int object_tree_delete(ObjectTree* tree, int object, int instance, int resource,
                       int resource_instance) {
    return Lwm2mPathNode_Free(deepest_node(tree, {object, instance, resource, resource_instance}));
}

bool object_tree_exists(const ObjectTree* tree, int object, int instance, int resource,
                        int resource_instance) {
    return deepest_node(tree, {object, instance, resource, resource_instance}) != nullptr;
}

int object_tree_next_object(const ObjectTree* tree, int previous) {
    return next_id(tree, previous);
}

int object_tree_next_instance(const ObjectTree* tree, int object, int previous) {
    return next_id(node_of(tree, {object}), previous);
}

int object_tree_next_resource(const ObjectTree* tree, int object, int instance, int previous) {
    return next_id(node_of(tree, {object, instance}), previous);
}

int object_tree_next_resource_instance(const ObjectTree* tree, int object, int instance,
                                       int resource, int previous) {
    return next_id(node_of(tree, {object, instance, resource}), previous);
}

int object_tree_count_instances(const ObjectTree* tree, int object) {
    if (const auto* node = node_of(tree, {object})) return Lwm2mPathNode_ChildCount(node);
    AGENT_TRACE(ERROR,
                "Could not count object instances for object %d: the object does not exists.",
                object);
    return 0;
}

int object_tree_count_resources(const ObjectTree* tree, int object, int instance) {
    if (const auto* node = node_of(tree, {object, instance})) return Lwm2mPathNode_ChildCount(node);
    AGENT_TRACE(
        ERROR,
        "Could not count resources for object instance %d/&d: the object instance does not exists.",
        object);
    return 0;
}

int object_tree_count_resource_instances(const ObjectTree* tree, int object, int instance,
                                         int resource) {
    const auto* node = node_of(tree, {object, instance, resource});
    if (node != nullptr) return Lwm2mPathNode_ChildCount(node);
    AGENT_TRACE(
        ERROR,
        "Could not count resource instances for resource %d/&d/%d: the resource does not exists.",
        object, resource);
    return 0;
}
