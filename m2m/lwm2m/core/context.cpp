#include "m2m/lwm2m/core/context.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/observation.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/core/store_handlers.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kPassPeriodMs = 1000;

int g_log_level = 3;

const char* truth(bool value) { return value ? "TRUE" : "FALSE"; }

// Makes the object's endpoint and its place in the tree, once `define` has succeeded.
template <typename Define>
int define_object(Lwm2mCoreContext* context, int object, Define define) {
    if (context == nullptr || define() != 0) return kFailed;
    object_tree_add_object(context->tree, object);
    const int result = Lwm2mCore_AddEndpoint(context, text_of("/%d", object).c_str(),
                                             Lwm2mCore_HandleObjectRequest);
    Lwm2m_SetLastError(result == 0 ? kOk : kOutOfMemory);
    return result;
}

}  // namespace

// ---- Life

Lwm2mCoreContext* Lwm2mCore_New() {
    Lwm2mCoreContext* context = m2mb::make<Lwm2mCoreContext>().release();
    if (context != nullptr) {
        context->task = m2mb_os_taskSelf();
        context->store_object_handlers = kStoreObjectHandlers;
        context->store_resource_handlers = kStoreResourceHandlers;
        context->store = object_store_new();
        context->definitions = definition_new_registry();
        context->attributes = Lwm2mAttributes_NewStore();
        if (context->store != nullptr && context->definitions != nullptr &&
            context->attributes != nullptr && object_tree_new(&context->tree) == 0 &&
            Lwm2mCore_AddEndpoint(context, "/", Lwm2mCore_HandleObjectRequest) == 0) {
            return context;
        }
    }
    AGENT_TRACE(ERROR, "Lwm2mCore_New fails - HEAP ERR");
    Lwm2mCore_Destroy(context);
    return nullptr;
}

Lwm2mCoreContext* Lwm2mCore_New(CoapLayer* coap, const char* endpoint_name) {
    Lwm2mCoreContext* context = Lwm2mCore_New();
    if (context == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2mCore_New fails");
        return nullptr;
    }
    Lwm2mCore_SetEndpointName(context, endpoint_name);
    Lwm2mCore_AttachCoap(context, coap);
    return context;
}

void Lwm2mCore_AttachCoap(Lwm2mCoreContext* context, CoapLayer* coap) {
    if (context == nullptr || coap == nullptr) return;
    context->coap = coap;
    transport().coap_SetAgentContext(coap, context);
    transport().coap_SetRequestCallback(coap, Lwm2mCore_HandleCoapRequest);
    servers().Lwm2m_RegisterBootstrapEndpoint(context);
}

void Lwm2mCore_Destroy(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    if (context->coap != nullptr) transport().coap_SetAgentContext(context->coap, nullptr);
    Lwm2m_RemoveAllObservers(context);
    Lwm2mACL_ObjectDeleteHandler(context);
    Lwm2mServer_ObjectDeleteHandler(context);
    Lwm2mSecurity_DestroyList(context);
    for (Account& of_bootstrap : entries<Account>(context->accounts)) FreeSecret()(&of_bootstrap);
    Lwm2mCore_ResetBootstrapped(context);
    Lwm2mEndpoint_FreeList(&context->endpoints);
    Lwm2mAttributes_FreeStore(context->attributes);
    brant_lwm2m_utils_generic_free(&context->custom_value);
    object_tree_free(context->tree);
    object_store_free(context->store);
    definition_free_registry(context->definitions);
    m2mb_os_free(context);
}

int Lwm2mCore_Process(Lwm2mCoreContext* context) {
    if (context == nullptr || !session().brant_lwm2m_sm_may_run()) return kPassPeriodMs;
    if (context->status == kBootstrapped || context->status == kTryExistingServers) {
        servers().Lwm2m_UpdateRegistrationState(context);
    }
    if (context->status != kBootstrapped) servers().Lwm2m_BootstrapProcess(context);
    Lwm2m_ObserverProcess(context);
    brant_lwm2m_utils_generic_free(&context->custom_value);
    return kPassPeriodMs;
}

void Lwm2mCore_EndSession(Lwm2mCoreContext* context) {
    if (context == nullptr) return;
    context->is_bootstrap_announced = false;
    for (Server& server : entries<Server>(context->servers)) server.is_event_announced = false;
    for (Observation& observation : entries<Observation>(context->observations)) {
        observation.is_asked_for = false;
    }
}

void Lwm2m_SetLogLevel(int level) {
    constexpr int kLevels[] = {0, 3, 4, 6, 7};
    if (level < -1 || level > 3) {
        AGENT_TRACE(ERROR, "Unknown Tarn LogLevel: %d\n", level);
        return;
    }
    g_log_level = kLevels[level + 1];
}

int Lwm2m_GetLogLevel() { return g_log_level; }

// ---- Bootstrap

BootstrapStatus Lwm2mCore_GetBootstrapStatus(const Lwm2mCoreContext* context) {
    return context != nullptr ? context->status : kNotBootstrapped;
}

BootstrapStatus Lwm2mCore_SetBootstrapStatus(Lwm2mCoreContext* context, BootstrapStatus status) {
    if (context == nullptr) return kNotBootstrapped;
    if (status == kStopped && context->status == kBootstrapped) {
        AGENT_TRACE(LOG, "Skip update bootstrap status from %d to %d", context->status, status);
        return context->status;
    }
    const BootstrapStatus before = std::exchange(context->status, status);
    if (before == kBootstrapPending && status != kBootstrapped) Lwm2mCore_GiveUpBootstrap(context);
    // Until a first bootstrap has ended, the factory's rights are safe in their files: its server,
    // which deletes all that it finds, does not mean them.
    if (status == kBootstrapPending && !context->writes_to_file) {
        Lwm2mACL_ObjectDeleteHandler(context);
    }
    if (status == kBootstrapFailed) ++context->bootstrap_failures;
    if (status == kBootstrapped) {
        AGENT_TRACE(LOG,
                    "[*****#*****#*****#*****#*****#*****#*****#*****#*****#***** BOOTSTRAPPED "
                    "*****#*****#*****#*****#*****#*****#*****#*****#*****#*****]");
        ++context->bootstrap_count;
        context->bootstrap_failures = 0;
        Lwm2mCore_ForgetFailedStarts(context);
        setTaskLwm2mApnProfileFlag(nullptr, false);
    }
    return before;
}

bool Lwm2mCore_IsBootstrapping(const Lwm2mCoreContext* context) {
    const BootstrapStatus status = Lwm2mCore_GetBootstrapStatus(context);
    return status == kBootstrapRequested || status == kBootstrapPending;
}

std::uint32_t Lwm2mCore_GetBootstrapAttempts(const Lwm2mCoreContext* context) {
    return context != nullptr ? std::max(context->bootstrap_count, context->bootstrap_failures) : 0;
}

void Lwm2mCore_ResetBootstrapCounters(Lwm2mCoreContext* context) {
    if (context != nullptr) context->bootstrap_count = context->bootstrap_failures = 0;
}

std::uint64_t Lwm2mCore_GetBootstrapTime(const Lwm2mCoreContext* context) {
    return context != nullptr ? context->bootstrap_time_ms : 0;
}

void Lwm2mCore_SetBootstrapTime(Lwm2mCoreContext* context, std::uint64_t time_ms) {
    if (context != nullptr) context->bootstrap_time_ms = time_ms;
}

void Lwm2mCore_setBootstrapRequired(Lwm2mCoreContext* context, bool is_required) {
    if (context == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2mCore_setBootstrapRequired called with invalid context!");
        return;
    }
    context->is_bootstrap_required = is_required;
    AGENT_TRACE(LOG, "New BS Required Status %s", truth(is_required));
}

bool Lwm2mCore_isBootstrapRequired(const Lwm2mCoreContext* context) {
    if (context != nullptr) return context->is_bootstrap_required;
    AGENT_TRACE(WARNING, "Get default value (FALSE) for BS Required Status. Invalid Context.");
    return false;
}

bool Lwm2mCore_GetFactoryBootstrapFlag(const Lwm2mCoreContext* context) {
    return context != nullptr && context->has_factory_bootstrap;
}

void Lwm2mCore_SetBootstrapServerFlag(Lwm2mCoreContext* context, bool is_bootstrap_server) {
    if (context != nullptr) context->is_bootstrap_server = is_bootstrap_server;
}

int Lwm2mCore_SetPostBootstrapMark(Lwm2mCoreContext* context) {
    if (context == nullptr) return kBadArgument;
    context->finish_phase = kFinishSave;
    return 0;
}

int Lwm2mCore_GetBsConfigStatus(const Lwm2mCoreContext* context, bool* is_settled) {
    if (context == nullptr || is_settled == nullptr) return kBadArgument;
    *is_settled = context->finish_phase == kFinishIdle;
    return 0;
}

// ---- Settings

int Lwm2mCore_SetEndpointName(Lwm2mCoreContext* context, const char* name) {
    if (context == nullptr || name == nullptr || std::strlen(name) >= kEndpointNameSize) return 0;
    return copy_text(name, context->endpoint_name, kEndpointNameSize);
}

int Lwm2mCore_GetEndpointName(const Lwm2mCoreContext* context, char* out, std::size_t size) {
    return context != nullptr && out != nullptr ? copy_text(context->endpoint_name, out, size) : 0;
}

int Lwm2mCore_WriteToFileEnable(Lwm2mCoreContext* context, bool is_on) {
    if (context == nullptr) return kFailed;
    AGENT_TRACE(LOG, "Lwm2mCore_WriteToFileEnable %s", truth(is_on));
    context->writes_to_file = is_on;
    return 0;
}

bool Lwm2mCore_IsWriteToFileEnabled(const Lwm2mCoreContext* context) {
    return context != nullptr && context->writes_to_file;
}

void Lwm2mCore_SetWorkingDir(Lwm2mCoreContext* context, const char* directory) {
    if (context == nullptr || directory == nullptr) return;
    copy_text(directory, context->working_dir, kCoreDirSize);
}

const char* Lwm2mCore_GetWorkingDir(const Lwm2mCoreContext* context) {
    return context != nullptr ? context->working_dir : nullptr;
}

TreeKind Lwm2mCore_GetCurrentWorkingDir(const Lwm2mCoreContext* context) {
    if (context != nullptr) return context->tree_kind;
    AGENT_TRACE(ERROR, "Lwm2mCore_GetCurrentWorkingDir called with invalid context.");
    return kNoTree;
}

void Lwm2mCore_SetCurrentWorkingDir(Lwm2mCoreContext* context, TreeKind kind) {
    if (context != nullptr) context->tree_kind = kind;
}

// ---- Definitions

int Lwm2mCore_DefineObject(Lwm2mCoreContext* context, const char* name, int object, int maximum,
                           int minimum, const ObjectHandlers* handlers) {
    return define_object(context, object, [&] {
        return definition_define_object(context->definitions, name, object, maximum, minimum,
                                        handlers);
    });
}

int Lwm2mCore_DefineObjectWithHandler(Lwm2mCoreContext* context, const char* name, int object,
                                      int maximum, int minimum, Handler handler) {
    return define_object(context, object, [&] {
        return definition_new_object(context->definitions, name, object, maximum, minimum, handler);
    });
}

int Lwm2mCore_DefineResource(Lwm2mCoreContext* context, const char* name, int object, int resource,
                             ResourceType type, int maximum, int minimum, Operations operations,
                             const ResourceHandlers* handlers, const Lwm2mPathNode* default_value) {
    if (context == nullptr) return kFailed;
    return definition_check_resource(context->definitions, name, object, resource, type, maximum,
                                     minimum, operations, handlers, default_value);
}

// ---- What exists

bool Lwm2mCore_InstanceExists(const Lwm2mCoreContext* context, int object, int instance,
                              int resource, int resource_instance) {
    return context != nullptr && object >= 0 &&
           object_tree_exists(context->tree, object, instance, resource, resource_instance);
}

int Lwm2mCore_GetObjectNumInstances(const Lwm2mCoreContext* context, int object) {
    if (context != nullptr) return object_tree_count_instances(context->tree, object);
    AGENT_TRACE(ERROR, "Lwm2mCore_GetObjectNumInstances called with invalid context");
    return 0;
}

int Lwm2mCore_GetNumResources(const Lwm2mCoreContext* context, int object, int instance) {
    if (context != nullptr) return object_tree_count_resources(context->tree, object, instance);
    AGENT_TRACE(ERROR, "Lwm2mCore_GetNumResources called with invalid context");
    return 0;
}

int Lwm2mCore_GetNumResourceInstances(const Lwm2mCoreContext* context, int object, int instance,
                                      int resource) {
    if (context != nullptr) {
        return object_tree_count_resource_instances(context->tree, object, instance, resource);
    }
    AGENT_TRACE(ERROR, "Lwm2mCore_GetNumResourceInstances called with invalid context");
    return 0;
}

int Lwm2mCore_NextObjectId(const Lwm2mCoreContext* context, int previous) {
    return context != nullptr ? object_tree_next_object(context->tree, previous) : -1;
}

int Lwm2mCore_NextInstanceId(const Lwm2mCoreContext* context, int object, int previous) {
    return context != nullptr ? object_tree_next_instance(context->tree, object, previous) : -1;
}

int Lwm2mCore_NextResourceId(const Lwm2mCoreContext* context, int object, int instance,
                             int previous) {
    if (context == nullptr) return -1;
    return object_tree_next_resource(context->tree, object, instance, previous);
}

int Lwm2mCore_NextResourceInstanceId(const Lwm2mCoreContext* context, int object, int instance,
                                     int resource, int previous) {
    if (context == nullptr) return -1;
    return object_tree_next_resource_instance(context->tree, object, instance, resource, previous);
}

int Lwm2mCore_FreeInstanceId(const Lwm2mCoreContext* context, int object, int first) {
    for (int id = first; id <= kLastInstanceId; ++id) {
        if (!Lwm2mCore_InstanceExists(context, object, id)) return id;
    }
    return -1;
}

int Lwm2mCore_GetInstanceList(const Lwm2mCoreContext* context, int object, int* out, int capacity,
                              int* count) {
    if (out == nullptr || count == nullptr) return kInternalError;
    *count = Lwm2mCore_GetObjectNumInstances(context, object);
    if (*count == 0 || *count > capacity) return kInternalError;
    for (int id = -1; (id = Lwm2mCore_NextInstanceId(context, object, id)) >= 0;) *out++ = id;
    return kOk;
}
