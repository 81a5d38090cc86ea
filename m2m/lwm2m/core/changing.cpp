// PUT with a payload, POST and DELETE. What they change goes to the files once, at their end.
#include <algorithm>
#include <vector>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/methods.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/core/tree_files.h"
#include "m2m/lwm2m/core/writing.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

// Null when the payload is not understood.
NodePtr tree_of(const Call& call) {
    const Request& request = call.request;
    // A request without a payload names no format; for a resource it is an empty text.
    const bool is_bare = request.payload.empty() && request.content_format == kNoFormat;
    const int format = is_bare ? kPlainText : request.content_format;
    NodePtr tree;
    if (Lwm2mCore_Deserialise(&tree, format, call.context, call.path, request.payload) >= 0) {
        return tree;
    }
    AGENT_TRACE(ERROR, "Failed to deserialise content type %d, len %d\n", request.content_format,
                static_cast<int>(request.payload.size()));
    return nullptr;
}

bool comes_too_late_or_early(const Call& call) {
    if (call.requester != kBootstrapServer || call.context->status == kBootstrapPending) {
        return false;
    }
    AGENT_TRACE(ERROR, "Operation not allowed. BS Condition violated. ");
    return true;
}

int check_node(const Call& call, Requester requester, const Lwm2mPathNode& tree) {
    const auto [object, instance, resource] = call.path;
    switch (tree.kind) {
        case kResourceNode:
            return check_resource_node(call.context, requester, object, instance, tree, false);
        case kInstanceNode:
            return check_instance_node(call.context, requester, object, tree, false);
        case kObjectNode:
            return check_object_node(call.context, requester, tree, false);
        default:
            AGENT_TRACE(ERROR, "Internal Error\n");
            return kInternalError;
    }
}

// A list that a PUT gives is the whole list.
void mark_as_replacing(Lwm2mPathNode& node) {
    if (node.kind == kResourceNode) node.replace = true;
    for (Lwm2mPathNode& child : children(node)) mark_as_replacing(child);
}

// An account that is not the bootstrap server's.
bool is_devices_account(int object, const Lwm2mPathNode& node) {
    const Lwm2mPathNode* flag = Lwm2mPathNode_FindChild(&node, security::kBootstrapServer);
    const Lwm2mPathNode* value = Lwm2mPathNode_FirstChild(flag);
    return object == kSecurityObject && value != nullptr && value->value != nullptr &&
           !is_true({value->value, value->length});
}

int bootstrap_instance(const Call& call, const Lwm2mPathNode& node) {
    if (is_devices_account(call.path.object, node)) Lwm2mSecurity_MakeWay(call.context, node.id);
    // Nobody keeps a right of the record that had the number before. Without naming its object, the
    // payload only adds to a record.
    if (call.path.object == kAccessControlObject &&
        Lwm2mPathNode_FindChild(&node, access_control::kObject) != nullptr) {
        Lwm2mCore_Delete(call.context, kInternal, kAccessControlObject, node.id, -1, -1, true);
    }
    int instance = -1;
    const int result = write_instance_node(call.context, call.path.object, node, &instance);
    if (instance >= 0) Lwm2mCore_PersistInstance(call.context, call.path.object, instance);
    return result;
}

// ---- POST

int execute(const Call& call) {
    const auto [object, instance, resource] = call.path;
    const int access = call.check_access(kMayExecute);
    if (access != kOk) return access;
    if (!Lwm2mCore_InstanceExists(call.context, object, instance, resource)) return kNotFound;
    AGENT_TRACE(LOG, "EXECUTE: %s\n", call.path_text.c_str());
    const auto payload = call.request.payload;
    const int done =
        Lwm2mCore_Execute(call.context, object, instance, resource, payload.data(), payload.size());
    return done < 0 ? kNotAllowed : kChanged;
}

// Those that a bootstrap server has just given stay: it may delete the instance to write it anew.
void forget_rights(Lwm2mCoreContext* context, int object, int instance) {
    const int record = Lwm2mACL_FindInstance(context, object, instance);
    if (is_bootstrapped(context, {kAccessControlObject, record})) return;
    if (Lwm2mACL_RemoveInstance(context, object, instance) == kDeleted) {
        Lwm2mCore_PersistInstance(context, kAccessControlObject, record);
    }
}

bool give_rights(const Call& call, int instance) {
    const int object = call.path.object;
    if (call.requester != kManagementServer) return true;
    // A power cut may have left those of another server's instance.
    const int owner =
        Lwm2mACL_OwnerOf(call.context, Lwm2mACL_FindInstance(call.context, object, instance));
    if (owner >= 0 && owner != call.short_server_id && owner != kNoId) {
        forget_rights(call.context, object, instance);
    }
    const int record = Lwm2mACL_CreateInstance(call.context, object, instance, kInstanceRights,
                                               call.short_server_id);
    // Without room for its rights nobody could use or delete it, unless there is one server.
    return record < 0 ? call.check_access(kMayDelete, instance) == kOk
                      : Lwm2mCore_PersistInstance(call.context, kAccessControlObject, record);
}

// The rights go to their file first: an instance comes back from a restart as soon as it has custom
// values. An access record has its own owner.
int create_instance(const Call& call, const Lwm2mPathNode& node, int instance) {
    const int object = call.path.object;
    const bool is_record = object == kAccessControlObject;
    if (!is_record && !give_rights(call, instance)) return kInternalError;
    const int result = write_instance_node(call.context, object, node, &instance);
    if (result != kChanged) return result;
    if (is_record && !Lwm2mACL_MayAddRecord(call.context, call.short_server_id, instance)) {
        return kUnauthorized;
    }
    return Lwm2mCore_PersistInstance(call.context, object, instance) ? kCreated : kInternalError;
}

int create(const Call& call, const Lwm2mPathNode& tree) {
    Lwm2mCoreContext* context = call.context;
    const int object = call.path.object;
    const int first = Lwm2mPathNode_GetId(Lwm2mPathNode_FirstChild(&tree));
    if (first >= 0) {
        AGENT_TRACE(LOG, "CREATE (Instance ID in payload): /%d/%d\n", object, first);
    } else {
        AGENT_TRACE(LOG, "CREATE (no Instance ID in payload): /%d\n", object);
    }
    int result = call.check_access(kMayCreate, first);
    if (result == kOk) result = check_object_node(context, call.requester, tree, true);
    if (result != kOk) return result;

    std::vector<int> made;  // all of them or none
    for (const Lwm2mPathNode& node : children(tree)) {
        made.push_back(node.id >= 0 ? node.id : Lwm2mCore_FreeInstanceId(context, object, 0));
        result = create_instance(call, node, made.back());
        if (result == kCreated) continue;
        for (const int instance : made) {
            Lwm2mCore_Delete(context, kInternal, object, instance, -1, -1, true);
            Lwm2mCore_AfterDeleting(context, object, instance);
        }
        return result;
    }
    call.answer_with(text_of("/%d/%d", object, made.front()));
    Lwm2mServer_RequestUpdate(context, kNoServer, kUpdateObjects);
    return kCreated;
}

int update(const Call& call, const Lwm2mPathNode& tree) {
    const auto [object, instance, resource] = call.path;
    AGENT_TRACE(LOG, "WRITE (partial update): %s\n", call.path_text.c_str());
    int result = call.check_access(kMayWrite);
    if (result == kOk) result = check_node(call, call.requester, tree);
    if (result != kOk) return result;
    if (!Lwm2mCore_InstanceExists(call.context, object, instance)) return kNotFound;
    return update_instance(call.context, object, instance, tree);
}

// ---- DELETE

// The instances that a delete of this path may take, or change.
std::vector<Path> instances_at(const Call& call) {
    std::vector<Path> found;
    const auto add = [&](const Path& one) {
        if ((call.path.object < 0 || one.object == call.path.object) &&
            (call.path.instance < 0 || one.instance == call.path.instance)) {
            found.push_back(one);
        }
    };
    for (int object = -1; (object = Lwm2mCore_NextObjectId(call.context, object)) >= 0;) {
        for (int id = -1; (id = Lwm2mCore_NextInstanceId(call.context, object, id)) >= 0;) {
            add({object, id});
        }
    }
    if (call.requester != kBootstrapServer) return found;
    // Behind a failed bootstrap only the files may still know the accounts.
    const char* directory = call.context->working_dir;
    const auto list = read_object_list(directory, Lwm2mCore_CheckWorkingDir(directory));
    for (const Path& one : list.value_or(std::vector<Path>{})) {
        if (one.object <= kServerObject) add(one);
    }
    return found;
}

}  // namespace

// A power cut must not bring the instance back without its rights. Custom values do bring it back,
// so they go first.
void Lwm2mCore_AfterDeleting(Lwm2mCoreContext* context, int object, int instance,
                             bool keeps_rights) {
    // A bootstrap clears the module's own objects only until its finish.
    if (context->status != kBootstrapPending) {
        forget_custom_values(peek_agent_id(context->task), object, instance);
    }
    Lwm2mCore_PersistInstance(context, object, instance);
    if (!keeps_rights) forget_rights(context, object, instance);
    Lwm2mServer_RequestUpdate(context, kNoServer, kUpdateObjects);
}

int Lwm2mCore_HandleWriteReplace(const Call& call) {
    const auto [object, instance, resource] = call.path;
    AGENT_TRACE(LOG, "WRITE (replace): %s\n", call.path_text.c_str());
    const int access = call.check_access(kMayWrite);
    if (access != kOk) return access;
    if (instance < 0) {
        AGENT_TRACE(ERROR, "Cannot replace a whole object using PUT\n");
        return kBadRequest;
    }
    const NodePtr tree = tree_of(call);
    if (tree == nullptr) return kBadRequest;
    mark_as_replacing(*tree);
    const int allowed = check_node(call, kManagementServer, *tree);
    if (allowed != kOk) return allowed;
    if (!Lwm2mCore_InstanceExists(call.context, object, instance, resource)) return kNotFound;
    return tree->kind == kResourceNode ? update_instance(call.context, object, instance, *tree)
                                       : replace_instance(call.context, object, tree.get());
}

int Lwm2mCore_HandleBootstrapWrite(const Call& call) {
    if (call.context->status != kBootstrapPending) return kBadRequest;
    AGENT_TRACE(LOG, "BOOTSTRAP WRITE: %s\n", call.path_text.c_str());
    const NodePtr tree = tree_of(call);
    if (tree == nullptr) return kBadRequest;
    Lwm2mCore_SetBootstrapTime(call.context, Lwm2mCore_GetTickCountMs());
    const int allowed = check_node(call, kBootstrapServer, *tree);
    if (allowed != kOk) return allowed;

    if (tree->kind == kResourceNode) {
        const auto [object, instance, resource] = call.path;
        const int result = write_resource_node(call.context, object, instance, *tree);
        if (result == kChanged) Lwm2mCore_PersistInstance(call.context, object, instance);
        return result;
    }
    if (tree->kind == kInstanceNode) return bootstrap_instance(call, *tree);
    for (const Lwm2mPathNode& node : children(*tree)) {
        const int result = bootstrap_instance(call, node);
        if (result != kChanged) return result;
    }
    return kChanged;
}

int Lwm2mCore_HandlePost(const Call& call) {
    if (comes_too_late_or_early(call)) return kBadRequest;
    if (definition_is_executable(call.context->definitions, call.path.object, call.path.resource) ==
        1) {
        return execute(call);
    }
    const NodePtr tree = tree_of(call);
    if (tree == nullptr) return kBadRequest;
    return call.path.depth() == 1 ? create(call, *tree) : update(call, *tree);
}

int Lwm2mCore_HandleDelete(const Call& call) {
    Lwm2mCoreContext* context = call.context;
    const auto [object, instance, resource] = call.path;
    AGENT_TRACE(LOG, "Issued DELETE of %s", call.path_text.c_str());
    if (comes_too_late_or_early(call)) return kBadRequest;
    const int access = call.check_access(kMayDelete);
    if (access != kOk) return access;

    const std::vector<Path> before = instances_at(call);
    const int result =
        Lwm2mCore_Delete(context, call.requester, object, instance, resource, -1, false);
    for (const Path& one : before) {
        if (!Lwm2mCore_InstanceExists(context, one.object, one.instance)) {
            Lwm2mCore_AfterDeleting(context, one.object, one.instance);
        } else if (result == kDeleted && resource >= 0) {
            Lwm2mCore_PersistInstance(context, one.object, one.instance);
        }
    }
    if (context->status != kBootstrapPending) return result;
    return result == kDeleted || result == kNotFound ? kDeleted : kBadRequest;
}
