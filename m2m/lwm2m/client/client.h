// The handle by which an agent's task makes, starts and runs its core, and gives it objects:
//
//     Create; SetEndpoint, SetListenAddress, SetBsUri, SetWorkingDir; CheckWorkingDir;
//     SetApplicationContext, which is the start; ApplyFactoryBootstrap; AddObject ...;
//     then CheckSrvBootstrapStatus and Run in every turn; Shutdown; Release.
//
// Beside it, `managed.h` keeps the books of the objects that are written in code, `dynamic.h`
// serves those that the host describes, and `host.h` is the host's way to the values.
//
// A call answers a `lwm2m::client::Status` unless it says otherwise, and belongs to the client's
// own task, but for the marks.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/config.h"
#include "m2m/lwm2m/core/core.h"

namespace lwm2m::client {

enum Status : int {
    kSuccess = 0,
    kMissingArgument = 1,
    kNoSuchPath = 2,
    kRefused = 3,  // by the core
    kNoRoom = 4,   // no memory, or a text that is too long
    kUndefinedObject = 7,
    kAlreadyStarted = 9,
    kCreateFailed = 17,
    kDeleteFailed = 18,
    kBadDefinition = 19,
    kInvalidInput = 31,  // a null client
    kNotConfigured = 32,
    kNotStarted = 33,
    kBadLogLevel = 34,
};

inline constexpr int kNoWorkingDir = -5;

}  // namespace lwm2m::client

struct TarnStaticClient {
    Lwm2mCoreContext* core = nullptr;  // null again after a shutdown
    lwm2m::CoapLayer* coap = nullptr;
    bool is_started = false;
    bool is_running = false;       // its first pass has begun
    bool is_deregistered = false;  // a shutdown has nothing to wait for any more
    const char* bootstrap_uri = nullptr;
    int bootstrap_instance = 0;
    char listen_address[50] = "";
    int listen_port = 0;
    BrantApplicationContext* application = nullptr;
};

// ---- Life

TarnStaticClient* TarnStaticClient_Create();  // null: no memory
void TarnStaticClient_Release(TarnStaticClient** client);
// Deregisters. The core is freed, and the task's action becomes `kClientDestroyed`, when no server
// is active any more: at once, or in a pass whose registration step calls the task's hook.
void TarnStaticClient_Shutdown(TarnStaticClient* client);

int TarnStaticClient_SetTraceLevel(int level);  // -1 to 3, for all agents
// Before the start. The URI is not copied.
int TarnStaticClient_SetBsUri(TarnStaticClient* client, const char* uri);
int TarnStaticClient_SetBootstrapInstance(TarnStaticClient* client, int instance);
int TarnStaticClient_SetEndpoint(TarnStaticClient* client, const char* name);
int TarnStaticClient_SetListenAddress(TarnStaticClient* client, const char* address, int port);

// The start: it becomes the task's client, and has CoAP and the objects 0, 1 and 2. Of the short
// server ids only ACL_TEST_ACTIVE needs the first; null stands for 101.
int TarnStaticClient_SetApplicationContext(TarnStaticClient* client, const int* short_server_ids);
// Between the start and the first pass. Loads the tree of files; those that did not load are added
// to `failures` as `ScanEntry`.
int TarnStaticClient_ApplyFactoryBootstrap(TarnStaticClient* client,
                                           const lwm2m::ServerInformation* information,
                                           ListHead* failures);

// One pass of the core and one of CoAP. Answers the milliseconds until the next, or -1.
int TarnStaticClient_Run(TarnStaticClient* client);
int TarnStaticClient_Register(TarnStaticClient* client);
int TarnStaticClient_Deregister(TarnStaticClient* client);
int TarnStaticClient_RegistrationStep(TarnStaticClient* client);
// Whether anything is going on with a server. 0, -2, or -1 when there is no server.
int TarnStaticClient_IsRegistered(TarnStaticClient* client, bool* is_registered);
int TarnStaticClient_IsBootstrapping(TarnStaticClient* client, bool* is_bootstrapping);

// After too many DTLS alerts or bootstraps.
bool TarnStaticClient_ClientRunOutState(TarnStaticClient* client);
void TarnStaticClient_ClearRunOutCounters(TarnStaticClient* client);

// Null for null.
Lwm2mCoreContext* TarnStaticClient_GetCore(const TarnStaticClient* client);
BrantApplicationContext* TarnStaticClient_GetAppContext(const TarnStaticClient* client);

// ---- The calling task's client, which it has from the start on

lwm2m::CoapLayer* TarnStaticClient_GetCoapContext();
void TarnStaticClient_SetCoapContext(lwm2m::CoapLayer* coap);
int TarnStaticClient_GetDefaultFormat();
int TarnStaticClient_SetDefaultFormat(int format);
int TarnStaticClient_ClearTransactions(bool really);  // 0 or -1
bool TarnStaticClient_SetCid(int cid);                // true: the sockets are bound to it

// ---- Definitions, after the start. The minimum comes before the maximum.

int TarnStaticClient_AddObject(TarnStaticClient* client, int object, const char* name, int minimum,
                               int maximum);
int TarnStaticClient_SetObjectHandler(TarnStaticClient* client, int object, lwm2m::Handler handler);
int TarnStaticClient_DefineResourceFull(TarnStaticClient* client, const char* name, int object,
                                        int resource, lwm2m::ResourceType type, int minimum,
                                        int maximum, lwm2m::Operations operations,
                                        lwm2m::Handler handler, const lwm2m::DataBinding& binding);
// Without a handler yet.
int TarnStaticClient_AddResourceDefinition(TarnStaticClient* client, int object, int resource,
                                           const char* name, lwm2m::ResourceType type, int minimum,
                                           int maximum, lwm2m::Operations operations);
int TarnStaticClient_BindResource(TarnStaticClient* client, int object, int resource,
                                  lwm2m::Handler handler, const lwm2m::DataBinding& binding);
int TarnStaticClient_SetResourceHandler(TarnStaticClient* client, int object, int resource,
                                        lwm2m::Handler handler);
// The values lie in the caller's memory, one element for each resource instance; all instances of
// the object share them.
int TarnStaticClient_BindResourceData(TarnStaticClient* client, int object, int resource,
                                      void* base, std::size_t element_size, std::size_t stride);
int TarnStaticClient_BindResourcePointers(TarnStaticClient* client, int object, int resource,
                                          void** pointers, std::size_t element_size);
// The resource is neither written to a file nor loaded from one: its write is an action, or the
// module keeps the value itself.
int TarnStaticClient_SetResourceNotStored(TarnStaticClient* client, int object, int resource);

// The handler of such memory, and of an object until it is given another.
int TarnStaticClient_DataHandler(TarnStaticClient* client, lwm2m::HandlerOperation operation,
                                 int object, int instance, int resource, int resource_instance,
                                 const void** value, std::size_t* length, bool* changed);

// ---- Instances and values. None of these writes a file.

int TarnStaticClient_AddInstance(TarnStaticClient* client, int object, int instance);
int TarnStaticClient_RemoveInstance(TarnStaticClient* client, int object, int instance);
// `kCreateFailed` also for a mandatory resource, which came with its instance.
int TarnStaticClient_AddResource(TarnStaticClient* client, int object, int instance, int resource);
int TarnStaticClient_RemoveResource(TarnStaticClient* client, int object, int instance,
                                    int resource);
int TarnStaticClient_PathExists(TarnStaticClient* client, int object, int instance, int resource);
int TarnStaticClient_ListInstances(TarnStaticClient* client, int object, int* out, int capacity,
                                   int* count);

// These three answer as the calls of `core/operations.h` do.
int TarnStaticClient_ReadValue(TarnStaticClient* client, int object, int instance, int resource,
                               int resource_instance, const void** value, std::size_t* length);
int TarnStaticClient_WriteValue(TarnStaticClient* client, int object, int instance, int resource,
                                int resource_instance, const void* value, std::size_t length);
int TarnStaticClient_Execute(TarnStaticClient* client, int object, int instance, int resource,
                             const void* payload, std::size_t length);

int TarnStaticClient_CountResourceInstances(TarnStaticClient* client, int object, int instance,
                                            int resource);  // the count
lwm2m::ResourceType TarnStaticClient_GetResourceType(TarnStaticClient* client, int object,
                                                     int resource);
bool TarnStaticClient_IsWritable(TarnStaticClient* client, int object, int resource);
bool TarnStaticClient_IsReadable(TarnStaticClient* client, int object, int resource);
bool TarnStaticClient_IsExecutable(TarnStaticClient* client, int object, int resource);

int TarnStaticClient_WriteServerValue(TarnStaticClient* client, int instance, int resource,
                                      std::int32_t value);
int TarnStaticClient_updateVZWRegistrationField(TarnStaticClient* client, int instance,
                                                std::uint8_t value);
// Of the account that `TarnStaticClient_SetBootstrapInstance` names.
int TarnStaticClient_SetBootstrapCredentials(TarnStaticClient* client, const char* identity,
                                             const void* key, std::size_t key_length);
int TarnStaticClient_WriteBootstrapUri(TarnStaticClient* client, const char* uri);

// ---- Marks: a value may have changed without a write. Any task may call, but for the first; the
// mark of another task than the client's is carried out by that client's next pass.

int TarnStaticClient_MarkAllChanged(TarnStaticClient* client);  // but for dynamic objects
int TarnStaticClient_MarkChanged(TarnStaticClient* client, int object, int instance, int resource);
int TarnStaticClient_MarkChangedIfListed(TarnStaticClient* client, int object, int instance,
                                         int resource);
int TarnStaticClient_MarkChangedAllAgents(int object, int instance, int resource);

// ---- Files and bootstrap; `core/persistence.h` tells more

// The decision at the start, by the client's working directory or else the task's. 1: a bootstrap
// is required, and `information` has its URI; 0: none is; or `kNoWorkingDir`. Fills `bootstrapDet`.
int TarnStaticClient_CheckWorkingDir(TarnStaticClient* client,
                                     lwm2m::ServerInformation* information);
bool TarnStaticClient_setBootstrapRequired(TarnStaticClient* client, bool is_required);
bool TarnStaticClient_isBootstrapRequired(TarnStaticClient* client);
int TarnStaticClient_CheckSrvBootstrapStatus(TarnStaticClient* client);  // 0 or -2
void TarnStaticClient_ResetPendingBootstrap(TarnStaticClient* client);
// True when it failed.
bool TarnStaticClient_ParseBootstrapUrlList(TarnStaticClient* client, const char* text,
                                            std::size_t length);

int TarnStaticClient_SetWorkingDir(TarnStaticClient* client, const char* directory);
const char* TarnStaticClient_GetWorkingDir(TarnStaticClient* client);
lwm2m::TreeKind TarnStaticClient_CheckPath(const char* directory);
lwm2m::TreeKind TarnStaticClient_UseWorkingDir(TarnStaticClient* client, const char* directory);
int TarnStaticClient_WriteToFileEnable(TarnStaticClient* client, bool is_on);
bool TarnStaticClient_KeepsPersistence(TarnStaticClient* client);

int TarnStaticClient_fileCopyToUltimateDirectory(const char* directory, const char* target);
int TarnStaticClient_StoreChange(TarnStaticClient* client, const char* directory, int object,
                                 int instance);
bool TarnStaticClient_UpdateObjectList(const char* directory, int object, int instance);
int TarnStaticClient_LoadValuesFile(TarnStaticClient* client, const char* path);
