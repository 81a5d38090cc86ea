/*
 * Lets applications read, write, create and delete instances of the LwM2M client's objects, and
 * supply or start its accounts. The instance calls look the object up by its id and go through the
 * functions it has registered; a change is then followed by a registration update or a step of the
 * client. Accounts come either from the application's lists or from bootstrap.ini. Both ways store
 * them between begin_accounts() and end_accounts(), then refresh the server list and ask for a
 * bootstrap. Starting, restarting and resetting are only raised here as events.
 */
#include "dataservices/iot_app/lwm2m/client/applications.h"

#include <algorithm>
#include <array>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/client/run.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

// What a bootstrap fills.
constexpr std::uint16_t kAccountIds[] = {kSecurityObject, kServerObject, kAccessControlObject,
                                         kApnProfileObject};

// The functions for applications ask this first, and each turns a false into its own failure code.
bool has_context() {
    if (context() == nullptr) LWM2M_LOG(ERROR, "LwM2M context is NULL.\n");
    return context() != nullptr;
}

// The memory is zeroed, so that the node's pointers and counts start out empty. The caller owns
// it, and gets null when there is no memory.
template <class Node>
Node* new_node(std::uint16_t id) {
    auto* const node = static_cast<Node*>(lwm2m_calloc(1, sizeof(Node)));
    if (node != nullptr) node->id = id;
    return node;
}

// Fills `tree` through the object's app_get. On failure it may be left partly filled, and the
// caller frees it.
int read_into(lwm2m_data& tree, const lwm2m_uri& path) {
    LWM2M_LOG(HIGH, "lwm2m get object id set enum  value %d\n", path.flags);
    if (!path.has(LWM2M_URI_OBJECT)) return -1;
    lwm2m_object* const object = find_object(path.object_id);
    if (object == nullptr) return LWM2M_LOG(ERROR, "OBJECT ID IS NOT EXISTS\n"), -1;
    LWM2M_LOG(HIGH, "object id set , object id is %d\n", path.object_id);
    if (object->app_get == nullptr)
        return LWM2M_LOG(ERROR, "Function to get the value is not registered\n"), -1;

    // Two ids share this word, and the flags tell app_get which. An object alone, say /4, gives
    // 0x00040000. For /4/1 the word becomes 1, and for /4/1/7 it is 0x00070001, with the resource
    // in the upper half. The object's id is no longer needed then, as the object itself is passed.
    std::uint32_t ids = path.object_id << 16;
    if (path.has(LWM2M_URI_INSTANCE)) {
        // Hung into the tree at once, so that it belongs to the tree should the read fail
        // afterwards.
        tree.instances = new_node<lwm2m_instance_info>(path.instance_id);
        if (tree.instances == nullptr) return LWM2M_LOG(ERROR, "Malloc failed\n"), -1;
        tree.instance_count = 1;
        ids = path.instance_id;
    }
    if (path.has(LWM2M_URI_RESOURCE)) {
        LWM2M_LOG(HIGH, "Resource id, Resource id is %d\n", path.resource_id);
        ids |= std::uint32_t{path.resource_id} << 16;
    }
    return object->app_get(path.flags, ids, &tree, object) == 0 ? 0 : -1;
}

// ---- Accounts from an application

int lwm2m_create_bootstrap_obj(lwm2m_object& object, const lwm2m_instance_info& instance) {
    if (instance.resource_count == 0)
        return LWM2M_LOG(ERROR, "lwm2m_create_bootstrap_obj resouce_count=0!!\n"), -1;
    if (instance.id == kNoId) return LWM2M_LOG(ERROR, "Invalid object/Instance id"), -1;
    const FlatValues values(instance);
    if (values.array == nullptr)
        return LWM2M_LOG(ERROR, "lwm2m_create_bootstrap_obj malloc failure!!\n"), -1;
    // The list ended before the stated count. With 5 stated and 3 found, the message names No.4 as
    // the missing one.
    if (values.count < instance.resource_count) {
        LWM2M_LOG(ERROR, "/%d/%d: no_resources is %d but No.%d(base from 1) is empty\n", object.id,
                  instance.id, instance.resource_count, values.count + 1);
        return -1;
    }
    // An instance that is already there is an error, so a list that names the same id twice is
    // refused at the second.
    if (object.find(instance.id) != nullptr) {
        LWM2M_LOG(ERROR, "object instance /%d/%d already exist!! \n", object.id, instance.id);
        return -1;
    }
    if (object.create(instance.id, values.count, values.array, &object, true) != coap::kCreated) {
        LWM2M_LOG(ERROR, "create object instance /%d/%d failed \n", object.id, instance.id);
        return -1;
    }
    LWM2M_LOG(HIGH, "create object /%d/%d success\n", object.id, instance.id);
    return 0;
}

// Stops at the first error and leaves the instances made so far, which configure() then removes.
// An empty list succeeds and creates nothing.
int lwm2m_config_BootstrapInfo(const lwm2m_data* list) {
    for (; list != nullptr; list = list->next) {
        // The check also makes the use of find_object() below possible without a test for null:
        // lwm2m_app_config_bootstrap() has made sure that these objects exist.
        if (std::ranges::count(kAccountIds, list->id) == 0)
            return LWM2M_LOG(ERROR, "lwm2m object is NULL\n"), -1;
        LWM2M_LOG(HIGH, "next object %d(instance:%d)\n", list->id, list->instance_count);
        const lwm2m_instance_info* instance = list->instances;
        // The stated count decides. A shorter list is an error, and what a longer one has beyond
        // the count is ignored.
        for (int number = 1; number <= list->instance_count; ++number, instance = instance->next) {
            if (instance == nullptr) {
                LWM2M_LOG(ERROR, "instance number(%d) but No.%d is empty\n", list->instance_count,
                          number);
                return -1;
            }
            LWM2M_LOG(HIGH, "instance number(%d)\n", number);
            if (lwm2m_create_bootstrap_obj(*find_object(list->id), *instance) != 0) return -1;
        }
    }
    return 0;
}

void forget_accounts() {
    lwm2m_forget_accounts(find_object(kSecurityObject), find_object(kServerObject),
                          find_object(kAccessControlObject), find_object(kApnProfileObject));
    // Removed last, so that a power cut in between leaves the file behind together with the
    // accounts that remain.
    efs_unlink(kUnfinishedFile);
}

// A record that outlives its account would be taken for a later one's.
void forget_servers() {
    // Both lists are marked in full, as none of the accounts is left at this point. The refresh
    // then acts on the marks.
    for (lwm2m_server* list : {context()->bootstrap_servers, context()->servers}) {
        for (lwm2m_server& server : each(list)) server.is_tagged = true;
    }
    prv_refreshServerList(context());
}

// Turns the stored accounts into servers. When that fails it removes accounts and servers itself,
// so the callers only have to return an error.
int set_bootstrap_context() {
    LWM2M_LOG(HIGH, "object_getServers to refresh  server list ");
    if (object_update_lifetime(context()) != 0) {
        LWM2M_LOG(ERROR, "server refresh failure, cleanup bootstrap-info!!");
        forget_accounts();
        forget_servers();
        return -1;
    }
    LWM2M_LOG(HIGH, "set_bootstrap_context");
    // New accounts need a bootstrap even when the server's record says that one has been done.
    lwm2m_apply_rebootstrap_request(context(), true);
    return 0;
}

int configure(const lwm2m_data* objects) {
    // A security instance is the sign that accounts exist. They are refused here and not merged or
    // replaced.
    if (find_object(kSecurityObject)->instances != nullptr) {
        LWM2M_LOG(
            ERROR,
            "Can't configure LwM2M with new configutation without factory reset the old ones");
        return LWM2M_EXISTS;
    }
    LWM2M_LOG(HIGH, "configure bootstrap info");
    if (!begin_accounts()) return LWM2M_FAILED;
    int result = lwm2m_config_BootstrapInfo(objects);
    // Half an account would be started next, or stand in the way of the corrected one.
    if (result != 0) forget_accounts();
    // Only for a complete set of accounts. Either failure ends in LWM2M_BAD_PARAMETER, with the
    // accounts already removed.
    if (result == 0) result = set_bootstrap_context();
    if (result == 0) {
        // The servers exist by now, so a failure here has to undo them along with the accounts.
        if (end_accounts(context())) return LWM2M_OK;
        // The next start would do without them.
        forget_accounts();
        forget_servers();
        return LWM2M_FAILED;
    }
    LWM2M_LOG(ERROR, "lwm2m_config_BootstrapInfo or object_getServers return failure %d", result);
    return LWM2M_BAD_PARAMETER;
}

// Accounts that configure() has stored are used as they are, and bootstrap.ini is read only when
// there are none. A second start is refused.
int start() {
    if (run.is_started) {
        LWM2M_LOG(ERROR, "Can't start LwM2M due to it is already started");
        return LWM2M_WRONG_STATE;
    }
    if (find_object(kSecurityObject)->instances == nullptr) {
        LWM2M_LOG(
            HIGH,
            "start LwM2M without app-configure bootstrap-info, load from bootstrap.ini now!!");
        if (!begin_accounts()) return LWM2M_FAILED;
        if (!bootstrap_info_read(find_object(kSecurityObject), find_object(kServerObject),
                                 find_object(kAccessControlObject),
                                 find_object(kApnProfileObject))) {
            efs_unlink(kUnfinishedFile);
            return LWM2M_LOG(ERROR, "start LwM2M with bootstrap.ini failure"), LWM2M_UNKNOWN;
        }
        if (set_bootstrap_context() != 0) return LWM2M_BAD_PARAMETER;
        end_accounts(context());
    }
    // Set before the event is raised, so that it already holds when the event is handled.
    run.is_started = true;
    LWM2M_LOG(HIGH, "Start LwM2M");
    raise(LWM2M_START_IND);
    return LWM2M_OK;
}

}  // namespace

int lwm2m_app_delete_instance(std::uint16_t object_id, std::uint16_t instance_id) {
    if (!has_context()) return LWM2M_FAILED;
    lwm2m_object* const object = find_object(object_id);
    if (object == nullptr || object->remove == nullptr)
        return LWM2M_LOG(ERROR, "Function to delete the not registered\n"), LWM2M_FAILED;
    const std::uint8_t result = object->remove(instance_id, object);
    // An unknown instance is told apart from a removal that failed.
    if (result != coap::kDeleted) return result == coap::kNotFound ? LWM2M_UNKNOWN : LWM2M_FAILED;
    // Its observations stay, for an application that brings it back: no server would ask again.
    registration_update(context(), 0, true);
    return LWM2M_OK;
}

int lwm2m_app_create_instance(lwm2m_value* values, int count, std::uint16_t object_id,
                              std::uint16_t instance_id) {
    if (!has_context()) return LWM2M_FAILED;
    // Only the client's own objects may be created without values.
    if (values == nullptr && !is_client_object(object_id))
        return LWM2M_LOG(ERROR, "PASSED ARGUMENTS ARE NULL\n"), LWM2M_FAILED;
    lwm2m_object* const object = find_object(object_id);
    if (object == nullptr || object->create == nullptr) {
        LWM2M_LOG(ERROR, "Create function for object ID[%d] is not registered", object_id);
        return LWM2M_FAILED;
    }
    // Asked before create(), so that the existing instance stays untouched and the application
    // gets LWM2M_EXISTS and not a general failure.
    if (object->find(instance_id) != nullptr) {
        LWM2M_LOG(ERROR, "Object instance ID[%d] already exists for object ID[%d]", instance_id,
                  object_id);
        return LWM2M_EXISTS;
    }
    if (object->create(instance_id, count, values, object, false) != coap::kCreated)
        return LWM2M_LOG(ERROR, "CREATE INSTANCE GOT FAILED \n"), LWM2M_FAILED;
    // The list of instances is part of the registration, so the servers have to be told of the new
    // one.
    registration_update(context(), 0, true);
    return LWM2M_OK;
}

int lwm2m_app_set_value(const lwm2m_data* data) {
    if (!has_context()) return -1;
    if (data == nullptr) return LWM2M_LOG(ERROR, "passed arguments are null \n"), -1;
    lwm2m_object* const object = find_object(data->id);
    if (object == nullptr || object->app_set == nullptr)
        return LWM2M_LOG(ERROR, "Function to get the value is not registered\n"), -1;
    // app_set answers 1 for success, unlike app_get, which answers 0.
    if (object->app_set(data, object) != 1) return -1;
    raise(LWM2M_STEP_IND);  // the step notifies the servers that observe it
    return 0;
}

// On success the tree belongs to the caller; on failure `out` is not written. A path without flags
// gives a bare node with the object's id, and no object is asked or even looked for.
int lwm2m_app_get_values(const lwm2m_uri& path, lwm2m_data** out) {
    if (!has_context()) return -1;
    auto* const tree = new_node<lwm2m_data>(path.object_id);
    if (tree == nullptr) return LWM2M_LOG(ERROR, "memory allocation failed\n"), -1;
    if (path.flags != 0 && read_into(*tree, path) != 0) return free_data(tree), -1;
    *out = tree;
    return 0;
}

// `request` must not be null. The startup mode is checked before the type, so in another mode a
// restart or a factory reset is refused here as well.
int lwm2m_app_config_bootstrap(const lwm2m_config_data* request) {
    if (!has_context()) return LWM2M_WRONG_STATE;
    // The functions below use these four objects without a test for null.
    if (!std::ranges::all_of(kAccountIds, find_object))
        return LWM2M_LOG(ERROR, "LwM2M client not initilized"), LWM2M_WRONG_STATE;
    if (cfg_info.startup_mode != kStartByApplication) {
        LWM2M_LOG(ERROR, "Startup Mode is not ByApp(Mode=%d), Reject BootStrap Config",
                  cfg_info.startup_mode);
        return LWM2M_UNSUPPORTED;
    }
    switch (request->type) {
        case LWM2M_CONFIG_ACCOUNTS:
            return configure(request->objects);
        case LWM2M_CONFIG_START:
            return start();
        case LWM2M_CONFIG_DEREGISTER:
            // Deregistering comes first and then shares the restart.
            lwm2m_deregister(context());
            [[fallthrough]];
        case LWM2M_CONFIG_RESTART:
            return raise(LWM2M_RESTART_IND), LWM2M_OK;
        case LWM2M_CONFIG_FACTORY_RESET:
            // The pause before a bootstrap goes with the accounts that have caused it. Those that a
            // reset of the client's own takes come back.
            if (is_ready()) efs_unlink(kBootstrapWaitFile);
            return raise(LWM2M_FACTORY_RESET_IND), LWM2M_OK;
        default:
            LWM2M_LOG(ERROR, "Not supported config type:%d", request->type);
            return LWM2M_UNSUPPORTED;
    }
}

// Works on the first bootstrap server only. Without one, has_no_bootstrap_server is set and
// nothing else happens. Without a request, has_begun_bootstrap takes over the server's
// is_bootstrapped. With a request it is false, and is_bootstrapped is cleared so that the
// bootstrap is done again. The lock covers all of this, the removal of the file included.
void lwm2m_apply_rebootstrap_request(lwm2m_context* context, bool is_requested) {
    const Lock lock(application_mutex);
    lwm2m_server* const server = context->bootstrap_servers;
    auto& applications = lwm2m_client_data.applications;
    applications.has_no_bootstrap_server = server == nullptr;
    applications.has_begun_bootstrap =
        server != nullptr && !is_requested && server->is_bootstrapped;
    if (server == nullptr || !is_requested) return;

    server->is_bootstrapped = false;
    LWM2M_LOG(HIGH, "Application requested re-bootstrap needs to be performed\n");
    // The request itself stays until the bootstrap has finished.
    if (efs_unlink(kApplicationObjectsFile) != 0)
        LWM2M_LOG(ERROR, "DXI_Removing the application object persistence file failed");
}

// Each file is tried whatever became of the one before, and a failure is at most logged.
void lwm2m_forget_application_files() {
    if (efs_unlink(kRebootstrapFile) != 0)
        LWM2M_LOG(ERROR, "DXI_Removing the application re-bootstrap persistence file failed");
    if (efs_unlink(kApplicationObjectsFile) != 0)
        LWM2M_LOG(ERROR, "DXI_Removing the application object persistence file failed");
    efs_unlink(kApplicationWatchersFile);
}

// Copies the linked resources into an array, up to the stated count, so a longer list cannot write
// past its end. A shorter one leaves `count` below resource_count, which
// lwm2m_create_bootstrap_obj() checks. Without memory the list is not walked, and `array` stays
// null.
FlatValues::FlatValues(const lwm2m_instance_info& instance)
    : array(value_array_new(instance.resource_count)) {
    const lwm2m_resource_info* resource = array != nullptr ? instance.resources : nullptr;
    for (; resource != nullptr && count < instance.resource_count; resource = resource->next)
        array[count++] = as_value(*resource);
}
