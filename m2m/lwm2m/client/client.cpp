// The client's life, and what it passes on to the core's files. Objects are in `objects.cpp`.
#include "m2m/lwm2m/client/client.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/client/managed.h"

TRACE_SOURCE("lwm2m_static", TC_LWM2M);

using namespace lwm2m;
using namespace lwm2m::client;

namespace {

constexpr int kTestedObject = 16;  // by ACL_TEST_ACTIVE

template <std::size_t kSize, std::size_t kFromSize>
void copy_field(char (&to)[kSize], const char (&from)[kFromSize]) {
    const std::size_t length = strnlen(from, std::min(kSize - 1, kFromSize));
    brant_lwm2m_utils_copy_n(to, from, length);
}

Status check_settable(const TarnStaticClient* client, bool has_argument = true) {
    if (client == nullptr || !has_argument) return kInvalidInput;
    return client->is_started ? kAlreadyStarted : kSuccess;
}

TarnStaticClient* own_client() { return brant_lwm2m_appconfig_get_client_info(); }

// Another task may be about to mark it, and holds the mutex for that.
void destroy_core(TarnStaticClient* client) {
    const Guard guard(brant_lwm2m_common_mutex());
    Lwm2mCore_Destroy(std::exchange(client->core, nullptr));
}

// The registration step goes on with the core, so it is freed behind the pass.
void note_if_deregistered(Lwm2mCoreContext* context) {
    bool is_active = false;
    servers().Lwm2m_IsAnyServerActive(context, &is_active);
    if (!is_active) context->client->is_deregistered = true;
}

void finish_shutdown(TarnStaticClient* client) {
    if (!std::exchange(client->is_deregistered, false)) return;
    setDestroyCB(nullptr, nullptr);
    destroy_core(client);
    setTaskLwm2mCurrentAction(nullptr, kClientDestroyed);
}

void define_accounts(TarnStaticClient* client, int first_server) {
    Lwm2mCoreContext* core = client->core;
    Lwm2mSecurity_Define(core);
    if (Lwm2mCore_isBootstrapRequired(core)) {
        Lwm2mSecurity_CreateBootstrapInstance(core, client->bootstrap_instance,
                                              client->bootstrap_uri);
    }
    Lwm2mServer_Define(core);
    Lwm2mACL_Define(core);
    if (!brant_lwm2m_appconfig_get_acl_test_active()) return;
    for (const int instance : {0, 1}) {
        Lwm2mACL_CreateInstance(core, kTestedObject, instance, kInstanceRights,
                                first_server + instance);
    }
}

BootstrapInformation bootstrap_record_of(const ServerInformation& from) {
    BootstrapInformation to{};
    copy_field(to.uri, from.uri);
    to.security_mode = from.security_mode;
    copy_field(to.identity, from.identity);
    std::memcpy(to.secret_key, from.secret_key, sizeof to.secret_key);
    to.secret_key_length = std::clamp<int>(from.secret_key_length, 0, sizeof to.secret_key);
    to.server_id = to.short_server_id = from.short_server_id;
    to.lifetime = from.lifetime;
    to.default_min_period = from.default_min_period;
    to.default_max_period = from.default_max_period;
    to.disable_timeout = from.disable_timeout;
    to.notification_storing = from.notification_storing;
    copy_field(to.binding, from.binding);
    return to;
}

// ---- The decision at the start

int go_without_bootstrap(BootstrapDetails* details, const char* directory) {
    if (brant_lwm2m_appconfig_get_operator_profile() == kForVzw) {
        details->has_key = Lwm2mCore_ReadBootstrapSecretKey(details->key, directory) == 0;
    }
    return 0;
}

int go_with_bootstrap(TarnStaticClient* client, BootstrapDetails* details,
                      ServerInformation* information, const char (&uri)[kUriSize]) {
    copy_field(information->uri, uri);
    Lwm2mCore_setBootstrapRequired(client->core, true);
    details->is_bootstrap_required = true;
    return 1;
}

int decide_by_defaults(TarnStaticClient* client, BootstrapDetails* details,
                       ServerInformation* information, const char* directory) {
    char uri[kUriSize] = "";
    bool is_bootstrap_server = false;
    const int status = Lwm2mCore_ReadStsFile(client->core, uri, &is_bootstrap_server);
    if (status == 0) {
        details->fromSTS = is_bootstrap_server;
        return is_bootstrap_server ? go_with_bootstrap(client, details, information, uri) : 0;
    }
    AGENT_TRACE(DEBUG, "lRet is (%d) and bootstrapDet.fromSTS is (%d)", status, details->fromSTS);
    if (Lwm2mCore_LoadDefaultObjectList(uri, &is_bootstrap_server, directory) ==
        kSeveralBootstrapServers) {
        AGENT_TRACE(ERROR, "ERROR: More than one Bootstrap server is present. Client Shutdown");
        return 0;
    }
    if (!is_bootstrap_server) return go_without_bootstrap(details, directory);
    AGENT_TRACE(LOG, "found bootstrap to be done and setting values...");
    return go_with_bootstrap(client, details, information, uri);
}

}  // namespace

// ---- Life

TarnStaticClient* TarnStaticClient_Create() {
    m2mb::Ptr<TarnStaticClient> client = m2mb::make<TarnStaticClient>();
    if (client == nullptr || (client->core = Lwm2mCore_New()) == nullptr) return nullptr;
    client->core->client = client.get();
    register_object_remover(MGMTData_RemoveObject);
    return client.release();
}

void TarnStaticClient_Release(TarnStaticClient** reference) {
    if (reference == nullptr || *reference == nullptr) return;
    TarnStaticClient* client = *reference;
    const bool is_tasks = own_client() == client;
    destroy_core(client);
    if (client->coap != nullptr) {
        transport().DtlsLevel_FreeTaskSessions();
        transport().coap_Destroy(client->coap);
    }
    MGMTData_RemoveClientData(client);
    BrantApplicationContext_Free(client->application);

    const Guard guard(brant_lwm2m_common_mutex());
    if (is_tasks) {
        setDestroyCB(nullptr, nullptr);
        brant_lwm2m_appconfig_set_client_info(nullptr);
    }
    *reference = nullptr;
    m2mb_os_free(client);
}

void TarnStaticClient_Shutdown(TarnStaticClient* client) {
    if (TarnStaticClient_GetCore(client) == nullptr) return;
    Lwm2mCore_DeregisterAllServers(client->core);
    setDestroyCB(nullptr, note_if_deregistered);
    note_if_deregistered(client->core);
    finish_shutdown(client);
}

int TarnStaticClient_SetTraceLevel(int level) {
    if (level < -1 || level > 3) return kBadLogLevel;
    Lwm2m_SetLogLevel(level);
    transport().coap_SetTraceLevel(Lwm2m_GetLogLevel());
    return kSuccess;
}

int TarnStaticClient_SetBsUri(TarnStaticClient* client, const char* uri) {
    if (const Status refusal = check_settable(client, uri != nullptr)) return refusal;
    client->bootstrap_uri = uri;
    return kSuccess;
}

int TarnStaticClient_SetBootstrapInstance(TarnStaticClient* client, int instance) {
    if (const Status refusal = check_settable(client)) return refusal;
    client->bootstrap_instance = instance;
    return kSuccess;
}

int TarnStaticClient_SetEndpoint(TarnStaticClient* client, const char* name) {
    if (const Status refusal = check_settable(client, name != nullptr)) return refusal;
    const bool is_set = name[0] != '\0' && Lwm2mCore_SetEndpointName(client->core, name) != 0;
    return is_set ? kSuccess : kNoRoom;
}

int TarnStaticClient_SetListenAddress(TarnStaticClient* client, const char* address, int port) {
    if (const Status refusal = check_settable(client, address != nullptr)) return refusal;
    if (std::strlen(address) >= sizeof client->listen_address) return kNoRoom;
    std::strcpy(client->listen_address, address);
    client->listen_port = port;
    return kSuccess;
}

int TarnStaticClient_SetApplicationContext(TarnStaticClient* client, const int* short_server_ids) {
    if (const Status refusal = check_settable(client)) return refusal;
    if (brant_lwm2m_appconfig_set_client_info(client) != 0 ||
        client->core->endpoint_name[0] == '\0' || client->listen_address[0] == '\0' ||
        client->bootstrap_uri == nullptr) {
        return kNotConfigured;
    }
    const Config* config = brant_lwm2m_appconfig_get_config();
    client->coap = transport().coap_Init(client->listen_address, client->listen_port,
                                         config != nullptr && config->dtls_enabled);
    if (client->coap == nullptr) return kRefused;
    transport().coap_SetTraceLevel(Lwm2m_GetLogLevel());
    client->application = BrantApplicationContext_New();
    const Status stored = client->application != nullptr ? kSuccess : kNoRoom;
    AGENT_TRACE(DEBUG, "SetBrantApplicationContextResult %d", stored);
    if (stored != kSuccess) return stored;

    client->core->application = client->application;
    Lwm2mCore_AttachCoap(client->core, client->coap);
    define_accounts(client, short_server_ids != nullptr
                                ? short_server_ids[0]
                                : client->application->default_short_server_id);
    Lwm2mCore_SetBootstrapTime(client->core, 0);
    client->is_started = true;
    return kSuccess;
}

int TarnStaticClient_ApplyFactoryBootstrap(TarnStaticClient* client,
                                           const ServerInformation* information,
                                           ListHead* failures) {
    if (TarnStaticClient_GetCore(client) == nullptr || information == nullptr) return kInvalidInput;
    if (!client->is_started || client->is_running) return kAlreadyStarted;
    if (information->short_server_id == 0 || information->short_server_id == kNoServer) {
        return kInvalidInput;
    }
    const BootstrapInformation record = bootstrap_record_of(*information);
    servers().BootstrapInformation_Apply(client->core, &record, failures);
    client->core->has_factory_bootstrap = !client->core->is_bootstrap_server;
    return kSuccess;
}

int TarnStaticClient_Run(TarnStaticClient* client) {
    if (TarnStaticClient_GetCore(client) == nullptr || client->coap == nullptr) return kFailed;
    client->is_running = true;
    const int delay_ms = transport().coap_RunOnce(Lwm2mCore_Process(client->core));
    finish_shutdown(client);
    return delay_ms;
}

int TarnStaticClient_Register(TarnStaticClient* client) {
    if (client == nullptr) return kInvalidInput;
    Lwm2mCore_BringAccountsBack(client->core);
    Lwm2mCore_SetBootstrapStatus(client->core, kNotBootstrapped);
    Lwm2mCore_UpdateAllServers(client->core, Lwm2mRegistrationState::kRegister);
    return kSuccess;
}

int TarnStaticClient_Deregister(TarnStaticClient* client) {
    if (client == nullptr) {
        AGENT_TRACE(ERROR, "TarnStaticClient_Deregister fails. ARG ERR");
        return kInvalidInput;
    }
    Lwm2mCore_DeregisterAllServers(client->core);
    Lwm2mCore_SetBootstrapStatus(client->core, kStopped);
    return kSuccess;
}

int TarnStaticClient_RegistrationStep(TarnStaticClient* client) {
    if (client == nullptr) return kInvalidInput;
    if (Lwm2mCore_GetBootstrapStatus(client->core) == kBootstrapped) {
        servers().Lwm2m_UpdateRegistrationState(client->core);
        finish_shutdown(client);
    }
    return kSuccess;
}

int TarnStaticClient_IsRegistered(TarnStaticClient* client, bool* is_registered) {
    if (TarnStaticClient_GetCore(client) == nullptr || is_registered == nullptr) {
        return kBadArgument;
    }
    const BootstrapStatus status = Lwm2mCore_GetBootstrapStatus(client->core);
    *is_registered = status != kStopped && status != kBootstrapped;
    if (status != kBootstrapped) return 0;
    return servers().Lwm2m_IsAnyServerActive(client->core, is_registered);
}

int TarnStaticClient_IsBootstrapping(TarnStaticClient* client, bool* is_bootstrapping) {
    if (client == nullptr || is_bootstrapping == nullptr) return kRefused;
    *is_bootstrapping = Lwm2mCore_IsBootstrapping(client->core);
    return kSuccess;
}

bool TarnStaticClient_ClientRunOutState(TarnStaticClient* client) {
    const int alerts = transport().DtlsLevel_GetAlertCount();
    const int alert_limit = brant_lwm2m_appconfig_get_dtls_max_alerts();
    const int attempts = Lwm2mCore_GetBootstrapAttempts(TarnStaticClient_GetCore(client));
    const int attempt_limit = brant_lwm2m_appconfig_get_boot_max_attempts();
    if ((alert_limit == 0 || alerts < alert_limit) && attempts <= attempt_limit) return false;
    AGENT_TRACE(ERROR,
                "***** TarnStaticClient_ClientRunOutState DTLS alerts %d/%d - bootstrap attempts "
                "%d/%d *****",
                alerts, alert_limit, attempts, attempt_limit);
    return true;
}

void TarnStaticClient_ClearRunOutCounters(TarnStaticClient* client) {
    Lwm2mCore_ResetBootstrapCounters(TarnStaticClient_GetCore(client));
    transport().DtlsLevel_ResetAlertCount();
}

Lwm2mCoreContext* TarnStaticClient_GetCore(const TarnStaticClient* client) {
    return client != nullptr ? client->core : nullptr;
}

BrantApplicationContext* TarnStaticClient_GetAppContext(const TarnStaticClient* client) {
    return client != nullptr ? client->application : nullptr;
}

// ---- The calling task's client

CoapLayer* TarnStaticClient_GetCoapContext() {
    const TarnStaticClient* client = own_client();
    return client != nullptr ? client->coap : nullptr;
}

void TarnStaticClient_SetCoapContext(CoapLayer* coap) {
    TarnStaticClient* client = own_client();
    if (client == nullptr) return;
    client->coap = coap;
    if (client->core != nullptr) client->core->coap = coap;
}

int TarnStaticClient_GetDefaultFormat() {
    return Lwm2mCore_GetDefaultContentType(TarnStaticClient_GetCore(own_client()));
}

int TarnStaticClient_SetDefaultFormat(int format) {
    const int result =
        Lwm2mCore_SetDefaultContentType(TarnStaticClient_GetCore(own_client()), format);
    return result == 0 ? kSuccess : kNotStarted;
}

int TarnStaticClient_ClearTransactions(bool really) {
    if (really && transport().coap_ClearTransactions()) return 0;
    AGENT_TRACE(ERROR, "TarnStaticClient_ClearTransactions fails.");
    return kFailed;
}

bool TarnStaticClient_SetCid(int cid) { return transport().coap_SetCid(cid); }

// ---- Files and bootstrap

int TarnStaticClient_CheckWorkingDir(TarnStaticClient* client, ServerInformation* information) {
    if (TarnStaticClient_GetCore(client) == nullptr || information == nullptr) return kNoWorkingDir;
    const char* directory = client->core->working_dir;
    if (directory[0] == '\0') {
        Lwm2mCore_SetWorkingDir(client->core, getTaskLwm2mPersistencePath(nullptr));
    }
    if (std::strstr(directory, "lwm2m/") == nullptr) return kNoWorkingDir;
    Lwm2mCore_DropUnfinishedBootstrap(directory);
    Lwm2mCore_DropAccountsWithoutKeys(directory);
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(directory);
    AGENT_TRACE(DEBUG, "-working dir found is %d\n", tree);
    BootstrapDetails* details = &bootstrapDet[peek_agent_id()];
    *details = {};

    if (tree == kNoTree) return kNoWorkingDir;
    if (tree == kDefaultTree) return decide_by_defaults(client, details, information, directory);
    AGENT_TRACE(LOG, "Bootstrap not necessary.");
    return go_without_bootstrap(details, directory);
}

bool TarnStaticClient_setBootstrapRequired(TarnStaticClient* client, bool is_required) {
    if (client == nullptr) {
        AGENT_TRACE(ERROR, "TarnStaticClient_setBootstrapRequired called with invalid context!");
        return false;
    }
    Lwm2mCore_setBootstrapRequired(client->core, is_required);
    return true;
}

bool TarnStaticClient_isBootstrapRequired(TarnStaticClient* client) {
    if (client != nullptr) return Lwm2mCore_isBootstrapRequired(client->core);
    AGENT_TRACE(ERROR, "TarnStaticClient_isBootstrapRequired called with invalid context!");
    return false;
}

int TarnStaticClient_CheckSrvBootstrapStatus(TarnStaticClient* client) {
    if (client == nullptr) {
        AGENT_TRACE(ERROR, "TarnStaticClient_CheckSrvBootstrapStatus called with invalid context!");
        return kBadArgument;
    }
    Lwm2mCore_MarkBootstrapped(client->core);
    if (client->core != nullptr && std::exchange(client->core->may_lack_rights, false)) {
        Brant_DynamicObject_ReplaceRights(client);
    }
    return 0;
}

void TarnStaticClient_ResetPendingBootstrap(TarnStaticClient* client) {
    Lwm2mCore_ResetBootstrapped(TarnStaticClient_GetCore(client));
}

bool TarnStaticClient_ParseBootstrapUrlList(TarnStaticClient* client, const char* text,
                                            std::size_t length) {
    return Lwm2mCore_ParseBootstrapUrlList(TarnStaticClient_GetCore(client), text, length) != 0;
}

int TarnStaticClient_SetWorkingDir(TarnStaticClient* client, const char* directory) {
    if (client == nullptr || directory == nullptr) return kInvalidInput;
    if (std::strlen(directory) >= kCoreDirSize) return kNoRoom;
    Lwm2mCore_SetWorkingDir(client->core, directory);
    return kSuccess;
}

const char* TarnStaticClient_GetWorkingDir(TarnStaticClient* client) {
    return Lwm2mCore_GetWorkingDir(TarnStaticClient_GetCore(client));
}

TreeKind TarnStaticClient_CheckPath(const char* directory) {
    return Lwm2mCore_CheckWorkingDir(directory);
}

TreeKind TarnStaticClient_UseWorkingDir(TarnStaticClient* client, const char* directory) {
    return Lwm2mCore_UseWorkingDir(TarnStaticClient_GetCore(client), directory);
}

int TarnStaticClient_WriteToFileEnable(TarnStaticClient* client, bool is_on) {
    return Lwm2mCore_WriteToFileEnable(TarnStaticClient_GetCore(client), is_on) == 0 ? kSuccess
                                                                                     : kRefused;
}

bool TarnStaticClient_KeepsPersistence(TarnStaticClient* client) {
    return Lwm2mCore_IsWriteToFileEnabled(TarnStaticClient_GetCore(client));
}

int TarnStaticClient_fileCopyToUltimateDirectory(const char* directory, const char* target) {
    if (Lwm2mCore_fileCopyToUltimateDirectory(directory, target) == 0) return kSuccess;
    AGENT_TRACE(WARNING, "Warning! TarnStaticClient_fileCopyToUltimateDirectory fails! ");
    return kRefused;
}

int TarnStaticClient_StoreChange(TarnStaticClient* client, const char* directory, int object,
                                 int instance) {
    Lwm2mCoreContext* core = TarnStaticClient_GetCore(client);
    return Lwm2mCore_storeObjResourceChange(directory, core, object, instance) == 0 ? kSuccess
                                                                                    : kRefused;
}

bool TarnStaticClient_UpdateObjectList(const char* directory, int object, int instance) {
    return Lwm2mCore_UpdateObjectList(directory, object, instance);
}

int TarnStaticClient_LoadValuesFile(TarnStaticClient* client, const char* path) {
    return Lwm2mCore_LoadObjectsFromFile(TarnStaticClient_GetCore(client), path, nullptr)
               ? kSuccess
               : kRefused;
}
