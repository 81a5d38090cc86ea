// All that one agent's core knows, and the questions that are asked of it. For a null context a
// getter answers 0, false or null, an iteration -1, and a setter does nothing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/address.h"
#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/core/endpoints.h"
#include "m2m/lwm2m/model/model.h"

struct BrantApplicationContext;

namespace lwm2m {

struct CoapLayer;  // the transport's

inline constexpr int kSecurityObject = 0;
inline constexpr int kServerObject = 1;
inline constexpr int kAccessControlObject = 2;
inline constexpr int kDeviceObject = 3;
inline constexpr int kLastInstanceId = 0xFFFE;  // of an object or a resource

inline constexpr std::size_t kEndpointNameSize = 128;  // with the terminator
inline constexpr std::size_t kCoreDirSize = 12;        // likewise

// The client's state.
enum BootstrapStatus : std::uint8_t {
    kNotBootstrapped = 0,
    kBootstrapRequested = 1,
    kTryExistingServers = 2,
    kBootstrapRequired = 3,  // it is asked for after the hold-off
    kBootstrapPending = 4,   // the bootstrap server is at work
    kBootstrapped = 5,
    kBootstrapFailed = 6,
    kStopped = 7,
};

// What is left to do after the bootstrap server has finished.
enum FinishPhase : std::uint8_t {
    kFinishIdle = 0,
    kFinishSave = 2,
    kFinishReload = 3,
};

// The trees of files in an agent's directory.
enum TreeKind : std::uint8_t {
    kDefaultTree = 0,    // DEF/
    kBootstrapTree = 1,  // BST/
    kCurrentTree = 2,    // CUR/
    kNoTree = 3,
};

// The changes that other tasks have told of since the last pass.
struct NotedChanges {
    static constexpr int kRoom = 16;
    Path paths[kRoom];
    int count = 0;
    bool has_lost_some = false;
};

}  // namespace lwm2m

struct Lwm2mCoreContext {
    lwm2m::BootstrapStatus status = lwm2m::kNotBootstrapped;
    std::uint32_t bootstrap_count = 0;
    std::uint32_t bootstrap_failures = 0;
    std::uint64_t bootstrap_time_ms = 0;

    ListHead servers;         // of `lwm2m::Server`
    ListHead accounts;        // of `lwm2m::Account`
    ListHead access_records;  // of `lwm2m::AccessRecord`
    ListHead observations;
    ListHead* attributes = nullptr;
    lwm2m::NotedChanges noted;

    DefinitionRegistry* definitions = nullptr;
    ObjectTree* tree = nullptr;
    ObjectStore* store = nullptr;
    // For objects whose values live in `store`.
    lwm2m::ObjectHandlers store_object_handlers;
    lwm2m::ResourceHandlers store_resource_handlers;
    lwm2m::Buffer custom_value;  // the one that was read last

    lwm2m::EndpointList endpoints;
    lwm2m::CoapLayer* coap = nullptr;
    char endpoint_name[lwm2m::kEndpointNameSize] = "";

    lwm2m::Task task = nullptr;                      // that made it
    TarnStaticClient* client = nullptr;              // that it belongs to
    BrantApplicationContext* application = nullptr;  // the client's

    bool has_factory_bootstrap = false;
    bool is_bootstrap_server = false;  // of one of the accounts
    bool is_bootstrap_required = false;
    lwm2m::FinishPhase finish_phase = lwm2m::kFinishIdle;
    ListHead bootstrapped;  // the instances that the bootstrap server has written or deleted
    bool is_bootstrap_announced = false;  // to the session, and not asked for yet
    bool may_lack_rights = false;         // what a bootstrap had cleared and is back
    std::int64_t failed_starts = 0;       // in a row, with this one; 0: it has not failed yet
    bool has_judged_starts = false;
    // Whom the agent has asked. It stays the bootstrap server until the finish, whatever it writes
    // about itself.
    lwm2m::Address bootstrap_peer;

    bool is_restoring = false;  // what a refused write has changed: nothing may refuse that
    bool writes_to_file = false;
    bool awaits_restart = false;        // for another server: a new tree would hide that
    bool has_unsaved_accounts = false;  // memory has others than the tree
    char working_dir[lwm2m::kCoreDirSize] = "";
    lwm2m::TreeKind tree_kind = lwm2m::kNoTree;
};

// ---- Life

// It belongs to the calling task. Null: no memory.
Lwm2mCoreContext* Lwm2mCore_New();
Lwm2mCoreContext* Lwm2mCore_New(lwm2m::CoapLayer* coap, const char* endpoint_name);
// From now on that layer's requests come here.
void Lwm2mCore_AttachCoap(Lwm2mCoreContext* context, lwm2m::CoapLayer* coap);
void Lwm2mCore_Destroy(Lwm2mCoreContext* context);

// One pass of registration, bootstrap and notifications. Answers the milliseconds until the next.
int Lwm2mCore_Process(Lwm2mCoreContext* context);

// The host has to be woken again for what this one was begun for and has not sent.
void Lwm2mCore_EndSession(Lwm2mCoreContext* context);

// One level for all agents. -1 to 3 become 0, 3, 4, 6 and 7; it starts at 3.
void Lwm2m_SetLogLevel(int level);
int Lwm2m_GetLogLevel();

// ---- Bootstrap

lwm2m::BootstrapStatus Lwm2mCore_GetBootstrapStatus(const Lwm2mCoreContext* context);
// Counts successes and failures. A client that is bootstrapped does not become `kStopped`. Answers
// the status before.
lwm2m::BootstrapStatus Lwm2mCore_SetBootstrapStatus(Lwm2mCoreContext* context,
                                                    lwm2m::BootstrapStatus status);
bool Lwm2mCore_IsBootstrapping(const Lwm2mCoreContext* context);  // requested or pending
std::uint32_t Lwm2mCore_GetBootstrapAttempts(const Lwm2mCoreContext* context);  // the larger count
void Lwm2mCore_ResetBootstrapCounters(Lwm2mCoreContext* context);
// Of `Lwm2mCore_GetTickCountMs`.
std::uint64_t Lwm2mCore_GetBootstrapTime(const Lwm2mCoreContext* context);
void Lwm2mCore_SetBootstrapTime(Lwm2mCoreContext* context, std::uint64_t time_ms);

void Lwm2mCore_setBootstrapRequired(Lwm2mCoreContext* context, bool is_required);
bool Lwm2mCore_isBootstrapRequired(const Lwm2mCoreContext* context);
bool Lwm2mCore_GetFactoryBootstrapFlag(const Lwm2mCoreContext* context);
void Lwm2mCore_SetBootstrapServerFlag(Lwm2mCoreContext* context, bool is_bootstrap_server);

// The bootstrap server has finished; `Lwm2mCore_MarkBootstrapped` does the rest. Until then
// `*is_settled` is false. Both answer 0, or -2 for null.
int Lwm2mCore_SetPostBootstrapMark(Lwm2mCoreContext* context);
int Lwm2mCore_GetBsConfigStatus(const Lwm2mCoreContext* context, bool* is_settled);

// ---- Settings

// Both answer the name's length; a name of 128 characters and more is refused with 0.
int Lwm2mCore_SetEndpointName(Lwm2mCoreContext* context, const char* name);
int Lwm2mCore_GetEndpointName(const Lwm2mCoreContext* context, char* out, std::size_t size);

int Lwm2mCore_WriteToFileEnable(Lwm2mCoreContext* context, bool is_on);
bool Lwm2mCore_IsWriteToFileEnabled(const Lwm2mCoreContext* context);
void Lwm2mCore_SetWorkingDir(Lwm2mCoreContext* context, const char* directory);  // "lwm2m/ATT/"
const char* Lwm2mCore_GetWorkingDir(const Lwm2mCoreContext* context);
lwm2m::TreeKind Lwm2mCore_GetCurrentWorkingDir(const Lwm2mCoreContext* context);  // null: `kNoTree`
void Lwm2mCore_SetCurrentWorkingDir(Lwm2mCoreContext* context, lwm2m::TreeKind kind);

// ---- Definitions: 0 or -1, and the last result tells why. The others are asked of `definitions`.

// The object gets its endpoint, and counts as existing.
int Lwm2mCore_DefineObject(Lwm2mCoreContext* context, const char* name, int object, int maximum,
                           int minimum, const lwm2m::ObjectHandlers* handlers);
int Lwm2mCore_DefineObjectWithHandler(Lwm2mCoreContext* context, const char* name, int object,
                                      int maximum, int minimum, lwm2m::Handler handler);
int Lwm2mCore_DefineResource(Lwm2mCoreContext* context, const char* name, int object, int resource,
                             lwm2m::ResourceType type, int maximum, int minimum,
                             lwm2m::Operations operations, const lwm2m::ResourceHandlers* handlers,
                             const Lwm2mPathNode* default_value = nullptr);

// ---- What exists. An iteration starts and ends with -1.

bool Lwm2mCore_InstanceExists(const Lwm2mCoreContext* context, int object, int instance = -1,
                              int resource = -1, int resource_instance = -1);
int Lwm2mCore_GetObjectNumInstances(const Lwm2mCoreContext* context, int object);
int Lwm2mCore_GetNumResources(const Lwm2mCoreContext* context, int object, int instance);
int Lwm2mCore_GetNumResourceInstances(const Lwm2mCoreContext* context, int object, int instance,
                                      int resource);
int Lwm2mCore_NextObjectId(const Lwm2mCoreContext* context, int previous);
int Lwm2mCore_NextInstanceId(const Lwm2mCoreContext* context, int object, int previous);
int Lwm2mCore_NextResourceId(const Lwm2mCoreContext* context, int object, int instance,
                             int previous);
int Lwm2mCore_NextResourceInstanceId(const Lwm2mCoreContext* context, int object, int instance,
                                     int resource, int previous);
// The lowest id from `first` on that the object does not use; -1 when there is none.
int Lwm2mCore_FreeInstanceId(const Lwm2mCoreContext* context, int object, int first);
// `kOk`; `kInternalError` when there is no instance, or no room for all.
int Lwm2mCore_GetInstanceList(const Lwm2mCoreContext* context, int object, int* out, int capacity,
                              int* count);
