#include "m2m/lwm2m/core/writing.h"

#include <vector>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/persistence.h"
#include "m2m/lwm2m/core/servers.h"
#include "m2m/lwm2m/core/trees.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

namespace lwm2m {

namespace {

int refuse_writing(const Path& path, int code) {
    AGENT_TRACE(ERROR, "Permissions do not allow writing to %d/%d/%d\n", path.object, path.instance,
                path.resource);
    return code;
}

int refuse_further_instance(int object) {
    AGENT_TRACE(ERROR,
                "Cannot create object instance: object %d already contains a maximum number of "
                "instances\n",
                object);
    return kNotAllowed;
}

bool has_instance(const Lwm2mCoreContext* context, int object, int instance) {
    return instance >= 0 && Lwm2mCore_InstanceExists(context, object, instance);
}

bool has_resource(const Lwm2mCoreContext* context, const Path& path) {
    return path.instance >= 0 &&
           Lwm2mCore_InstanceExists(context, path.object, path.instance, path.resource);
}

int check_resource_instances(const Lwm2mCoreContext* context, const Path& path,
                             const ResourceDefinition& definition, const Lwm2mPathNode& node) {
    const auto [object, instance, resource] = path;
    const bool keeps_old = !node.replace && has_resource(context, path);
    int count =
        keeps_old ? Lwm2mCore_GetNumResourceInstances(context, object, instance, resource) : 0;
    int previous = -1;
    for (const Lwm2mPathNode& value : children(node)) {
        if (!definition.is_multiple() && value.id != 0) {
            AGENT_TRACE(ERROR,
                        "Permissions do not allow for creation of multiple instances of "
                        "%d/%d/%d/%d\n",
                        object, instance, resource, value.id);
            return kNotAllowed;
        }
        if (value.id > kLastInstanceId) return kBadRequest;
        const bool is_old =
            keeps_old && Lwm2mCore_InstanceExists(context, object, instance, resource, value.id);
        if (!is_old && value.id != previous) ++count;
        previous = value.id;
    }
    if (count > definition.maximum_instances) {
        AGENT_TRACE(ERROR, "Too many resource instances for resource %d/%d/%d\n", object, instance,
                    resource);
        return kNotAllowed;
    }
    if (count < definition.minimum_instances) {
        AGENT_TRACE(ERROR, "Not enough resource instances for resource %d/%d/%d\n", object,
                    instance, resource);
        return kNotAllowed;
    }
    return kOk;
}

int delete_resource(Lwm2mCoreContext* context, const Path& path, int resource_instance = -1) {
    return Lwm2mCore_Delete(context, kInternal, path.object, path.instance, path.resource,
                            resource_instance, true);
}

// The instances of a multiple resource that the node does not have.
void delete_others(Lwm2mCoreContext* context, const Path& path, const Lwm2mPathNode& node) {
    if (definition_is_multiple_instance(context->definitions, path.object, path.resource) != 1) {
        return;
    }
    const auto after = [&](int id) {
        return Lwm2mCore_NextResourceInstanceId(context, path.object, path.instance, path.resource,
                                                id);
    };
    for (int next = after(-1); next >= 0;) {
        const int id = next;
        next = after(id);
        if (Lwm2mPathNode_FindChild(&node, id) == nullptr) delete_resource(context, path, id);
    }
}

// What the resources of one instance held before they were written.
class Backup {
  public:
    Backup(Lwm2mCoreContext* context, int object, int instance)
        : context_(context), object_(object), instance_(instance) {}

    int write(const Lwm2mPathNode& node) {
        Before before{{object_, instance_, node.id}};
        before.existed = has_resource(context_, before.path);
        if (before.existed) {
            tree_builder_build_path(&before.values, context_, kInternal, before.path, Access::kAny);
        }
        const int result = write_resource_node(context_, object_, instance_, node);
        // A single value that was refused has changed nothing, and writing it again may be an
        // action.
        const bool is_untouched =
            result != kChanged && before.existed && Lwm2mPathNode_ChildCount(&node) == 1;
        if (!is_untouched) steps_.push_back(std::move(before));
        return result;
    }

    // From the last to the first, since one value may limit another. `subject` is for the trace.
    void restore(const char* kind, const Path& subject) {
        bool is_complete = true, is_restored = true;
        context_->is_restoring = true;
        for (; !steps_.empty(); steps_.pop_back()) {
            const Before& before = steps_.back();
            if (!before.existed) {
                delete_resource(context_, before.path);
            } else if (before.values == nullptr) {
                is_complete = false;
            } else {
                delete_others(context_, before.path, *before.values);
                is_restored &=
                    write_resource_node(context_, object_, instance_, *before.values) == kChanged;
            }
        }
        context_->is_restoring = false;
        if (is_complete && is_restored) return;
        AGENT_TRACE(ERROR, "Write on %s /%s failed and could not %s the previous values", kind,
                    Lwm2m_PathToText(subject.object, subject.instance, subject.resource),
                    is_complete ? "restore" : "backup");
    }

  private:
    struct Before {
        Path path;
        bool existed = false;
        NodePtr values = nullptr;  // none where they could not be read
    };

    Lwm2mCoreContext* context_;
    int object_, instance_;
    std::vector<Before> steps_;
};

// Of one instance. A minimum period may stand before the maximum that makes room for it.
template <typename Write>
int write_resources(int object, const Lwm2mPathNode& node, Write write) {
    const Lwm2mPathNode* delayed = nullptr;
    for (const Lwm2mPathNode& resource : children(node)) {
        const int result = write(resource);
        if (result == kChanged) continue;
        if (object != kServerObject || resource.id != server::kDefaultMinPeriod) return result;
        delayed = &resource;
    }
    return delayed != nullptr ? write(*delayed) : kChanged;
}

NodePtr default_node(const ResourceDefinition& definition) {
    NodePtr node = make_node(kResourceNode, definition.id, &definition);
    if (node == nullptr) return nullptr;
    node->replace = true;
    if (definition.default_value != nullptr) {
        for (const Lwm2mPathNode& value : children(*definition.default_value)) {
            if (Lwm2mPathNode_AttachChild(node.get(), Lwm2mPathNode_Clone(&value)) != 0) return {};
        }
    } else if (!definition.is_multiple()) {
        const void* value = nullptr;
        std::size_t length = 0;
        definition_get_default_value(&definition, &value, &length);
        Lwm2mPathNode* only =
            Lwm2mPathNode_FindOrAddChild(node.get(), 0, kResourceInstanceNode, nullptr, false);
        if (Lwm2mPathNode_SetValue(only, length != 0 ? value : "", length) != 0) return nullptr;
    }
    return node;
}

// What a server may not write it cannot put into its payload either, so that is never missing.
bool is_left_out(const ResourceDefinition& resource, const Lwm2mPathNode* node) {
    return Operations_IsWritable(resource.operations) &&
           Lwm2mPathNode_FindChild(node, resource.id) == nullptr;
}

// Setting a clock, say, needs no file.
bool has_stored_value(const Lwm2mPathNode& node) {
    if (node.kind != kResourceNode) {
        return find_entry<Lwm2mPathNode>(node.children, has_stored_value) != nullptr;
    }
    const ResourceDefinition* definition = resource_definition(&node);
    return definition == nullptr || definition->is_stored;
}

}  // namespace

// ---- Checks

int check_resource_node(const Lwm2mCoreContext* context, Requester requester, int object,
                        int instance, const Lwm2mPathNode& node, bool is_creating) {
    const Path path{object, instance, node.id};
    const bool is_limited = requester == kManagementServer;
    if (is_limited && object == kSecurityObject) return refuse_writing(path, kUnauthorized);
    const ResourceDefinition* definition =
        definition_lookup_resource(context->definitions, object, node.id);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "Resource definition not found for object ID %d, resource ID %d\n",
                    object, node.id);
        // A bootstrap server may know a newer version of the object.
        return requester == kBootstrapServer ? kOk : kNotFound;
    }
    if (node.create && has_resource(context, path)) {
        AGENT_TRACE(ERROR, "Cannot create resource /%d/%d/%d: resource already exists\n", object,
                    instance, node.id);
        return kBadRequest;
    }
    if (is_limited && !is_creating && !node.create &&
        !Operations_IsWritable(definition->operations)) {
        return refuse_writing(path, kNotAllowed);
    }
    return check_resource_instances(context, path, *definition, node);
}

int check_instance_node(const Lwm2mCoreContext* context, Requester requester, int object,
                        const Lwm2mPathNode& node, bool is_creating) {
    const ObjectDefinition* definition = definition_lookup_object(context->definitions, object);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "definition not found\n");
        return kNotFound;
    }
    is_creating |= node.create;
    const bool exists = has_instance(context, object, node.id);
    if (is_creating && exists) {
        AGENT_TRACE(ERROR, "Cannot create object instance /%d/%d: Already exists\n", object,
                    node.id);
        return kBadRequest;
    }
    if (!is_creating && !definition->is_multiple() && node.id > 0) {
        AGENT_TRACE(ERROR, "Permissions do not allow for creation of multiple instances of %d\n",
                    object);
        return kNotAllowed;
    }
    const bool adds_one = is_creating || (requester == kBootstrapServer && !exists);
    if (adds_one &&
        Lwm2mCore_GetObjectNumInstances(context, object) >= definition->maximum_instances) {
        return refuse_further_instance(object);
    }
    if (adds_one && node.id > kLastInstanceId) return kBadRequest;
    // Not only at each value, or an account without any would pass.
    if (requester == kManagementServer &&
        (object == kSecurityObject || (adds_one && object == kServerObject))) {
        return refuse_writing({object, node.id}, kUnauthorized);
    }
    for (const Lwm2mPathNode& resource : children(node)) {
        const int result =
            check_resource_node(context, requester, object, node.id, resource, is_creating);
        if (result != kOk) return result;
    }
    return kOk;
}

int check_object_node(const Lwm2mCoreContext* context, Requester requester,
                      const Lwm2mPathNode& node, bool is_creating) {
    const int object = node.id;
    int count = Lwm2mCore_GetObjectNumInstances(context, object);
    int previous = -1;
    for (const Lwm2mPathNode& instance : children(node)) {
        const int result = check_instance_node(context, requester, object, instance, is_creating);
        if (result != kOk) return result;
        if (instance.id >= 0 && instance.id == previous) return kBadRequest;
        previous = instance.id;
        if (has_instance(context, object, instance.id)) continue;
        if (++count > definition_lookup_object(context->definitions, object)->maximum_instances) {
            return refuse_further_instance(object);
        }
    }
    return Lwm2mPathNode_HasChildren(&node) ? kOk : kBadRequest;
}

// ---- Writes

int write_resource_node(Lwm2mCoreContext* context, int object, int instance,
                        const Lwm2mPathNode& node) {
    const Path path{object, instance, node.id};
    if (!has_resource(context, path) &&
        Lwm2mCore_CreateResource(context, object, instance, node.id) != 0) {
        const int reason = Lwm2m_GetLastError();
        AGENT_TRACE(ERROR, "Failed to create optional resource: /%d/%d/%d\n", object, instance,
                    node.id);
        return reason;
    }
    for (const Lwm2mPathNode& value : children(node)) {
        AGENT_TRACE(DEBUG, "Writing resource /%d/%d/%d-%d\n", object, instance, node.id, value.id);
        // Letters in place of a number leave a node without a value.
        Lwm2m_SetLastError(kBadRequest);
        if (value.value != nullptr &&
            Lwm2mCore_WriteResourceValue(context, object, instance, node.id, value.id, value.value,
                                         value.length) == 0) {
            continue;
        }
        const int reason = Lwm2m_GetLastError();
        AGENT_TRACE(ERROR, "Failed to set resource /%d/%d/%d-%d value\n", object, instance, node.id,
                    value.id);
        return reason;
    }
    if (node.replace) delete_others(context, path, node);
    return kChanged;
}

int write_instance_node(Lwm2mCoreContext* context, int object, const Lwm2mPathNode& node,
                        int* instance) {
    *instance = node.id >= 0 ? node.id : Lwm2mCore_FreeInstanceId(context, object, 0);
    if (*instance < 0) {
        AGENT_TRACE(ERROR, "Object instance ID is -1\n");
        return kBadRequest;
    }
    const int made = Lwm2mCore_CreateObjectInstance(context, object, *instance);
    if (made < 0) {
        AGENT_TRACE(ERROR, "Failed to create object instance\n");
        // The instance may be there, without one of its resources.
        Lwm2mCore_Delete(context, kInternal, object, *instance, -1, -1, true);
        *instance = -1;
        return kBadRequest;
    }
    *instance = made;
    return write_resources(object, node, [&](const Lwm2mPathNode& resource) {
        return resource.definition != nullptr ? write_resource_node(context, object, made, resource)
                                              : kChanged;
    });
}

int update_instance(Lwm2mCoreContext* context, int object, int instance,
                    const Lwm2mPathNode& node) {
    Backup backup(context, object, instance);
    const bool is_resource = node.kind == kResourceNode;
    const auto write = [&](const Lwm2mPathNode& resource) { return backup.write(resource); };
    int result = is_resource ? write(node) : write_resources(object, node, write);
    if (result == kChanged && has_stored_value(node) &&
        !Lwm2mCore_PersistInstance(context, object, instance)) {
        result = kInternalError;
    }
    if (result != kChanged) {
        backup.restore(is_resource ? "resource" : "object instance",
                       {object, instance, is_resource ? node.id : -1});
    }
    return result;
}

int replace_instance(Lwm2mCoreContext* context, int object, Lwm2mPathNode* node) {
    const ListHead& resources = definition_lookup_object(context->definitions, object)->resources;
    for (const auto& resource : entries<ResourceDefinition>(resources)) {
        if (resource.is_optional() || !is_left_out(resource, node)) continue;
        if (Lwm2mPathNode_AttachChild(node, default_node(resource).release()) != 0) {
            return kOutOfMemory;
        }
    }
    const int result = update_instance(context, object, node->id, *node);
    if (result != kChanged) return result;

    // Only now that nothing can be refused any more: a delete also ends observations.
    bool has_deleted = false;
    for (const auto& resource : entries<ResourceDefinition>(resources)) {
        const Path path{object, node->id, resource.id};
        if (is_left_out(resource, node)) has_deleted |= delete_resource(context, path) == kDeleted;
    }
    if (has_deleted) Lwm2mCore_PersistInstance(context, object, node->id);
    return kChanged;
}

}  // namespace lwm2m
