#include "m2m/lwm2m/client/client.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/coap/coap.h"
#include "m2m/lwm2m/credentials/wiped.h"
#include "m2m/lwm2m/formats/formats.h"
#include "m2m/lwm2m/objects/apn/apn.h"
#include "m2m/lwm2m/objects/application_data/application_data.h"
#include "m2m/lwm2m/objects/at_command/at_command.h"
#include "m2m/lwm2m/objects/cellular/cellular.h"
#include "m2m/lwm2m/objects/device/device.h"
#include "m2m/lwm2m/objects/extension/extension.h"
#include "m2m/lwm2m/objects/firmware/firmware.h"
#include "m2m/lwm2m/objects/identity/identity.h"
#include "m2m/lwm2m/objects/location/location.h"
#include "m2m/lwm2m/objects/management/management.h"
#include "m2m/lwm2m/objects/monitoring/monitoring.h"
#include "m2m/lwm2m/objects/statistics/statistics.h"
#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/start/task.h"
#include "m2m/m2mb/info/identity.h"

TRACE_SOURCE("lwm2m_client", TC_LWM2M);

using namespace lwm2m;

namespace {

// ---- The objects

constexpr unsigned kVzw = 1 << kForVzw, kAtt = 1 << kForAtt, kTmo = 1 << kForTmo,
                   kBrant = 1 << kForBrant, kTests = 1 << kForTestfest | 1 << kForCustom;
constexpr unsigned kAll = kVzw | kAtt | kTmo | kBrant | kTests;

constexpr struct Object {
    void (*define)(TarnStaticClient* client);
    void (*start)(TarnStaticClient* client);  // makes its first instances
    unsigned customizations;
    std::uint8_t Config::*setting = nullptr;  // while that is set, also these:
    unsigned by_setting = 0;

    bool is_for(const Config& config) const {
        const bool is_set = setting != nullptr && config.*setting != 0;
        return (customizations | (is_set ? by_setting : 0)) >> config.customization & 1;
    }
} kObjects[] = {
    {Brant_DeviceObject_Define, Brant_DeviceObject_Start, kAll},
    {Brant_ConnMonObject_Define, Brant_ConnMonObject_Start, kAll},
    {Brant_LocationObject_Define, Brant_LocationObject_Start, kAll},
    {Brant_FirmwareObject_Define, Brant_FirmwareObject_Start, kVzw | kBrant | kTests},
    {Brant_PortfolioObject_Define, Brant_PortfolioObject_Start, kAtt | kTests,
     &Config::acl_test_active, kAll},
    {Brant_HostDevInfoObject_Define, Brant_HostDevInfoObject_Start, 0, &Config::agent_dev_info,
     kVzw | kTests},
    {Brant_CellNetConnObject_Define, Brant_CellNetConnObject_Start, kTmo | kBrant | kTests},
    {Brant_ConnStatsObject_Define, Brant_ConnStatsObject_Start, kAtt | kTmo | kBrant},
    {Brant_ApnConnProfileObject_Define, Brant_ApnConnProfileObject_Start, kAtt | kTmo | kBrant},
    {Brant_ApplicationDataObject_Define, Brant_ApplicationDataObject_Start, kBrant},
    {Brant_ATCommandObject_Define, Brant_ATCommandObject_Start, kBrant},
    {Brant_CellBasedLocObject_Define, Brant_CellBasedLocObject_Start, kBrant},
    {Brant_IDsObject_Define, Brant_IDsObject_Start, kBrant},
    {Brant_ServiceMgmtObject_Define, Brant_ServiceMgmtObject_Start, kBrant},
    {Brant_AttConnExtObject_Define, Brant_AttConnExtObject_Start, kAtt | kBrant},
};

void add_objects(TarnStaticClient* client, const Config& config) {
    for (const auto pass : {&Object::define, &Object::start}) {
        for (const Object& object : kObjects) {
            if (object.is_for(config)) (object.*pass)(client);
        }
    }
}

// ---- The first server

constexpr std::uint32_t kDefaultMinPeriod = 1, kDefaultMaxPeriod = 60;
constexpr int kHighestLogLevel = 3;

template <typename... Texts>
int print(char* out, std::size_t size, const char* format, Texts... texts) {
    return std::size_t(std::snprintf(out, size, format, texts...)) < size ? 0 : kFailed;
}

void decide_on_bootstrap(TarnStaticClient* client, Config& config, ServerInformation& server) {
    const int is_required = TarnStaticClient_CheckWorkingDir(client, &server);
    if (is_required != client::kNoWorkingDir) config.use_factory_bs = is_required == 0;
    if (!config.use_factory_bs) TarnStaticClient_setBootstrapRequired(client, true);
    if (bootstrapDet[peek_agent_id()].has_key ||
        (brant_lwm2m_utils_get_root_mode() &&
         TarnStaticClient_UseWorkingDir(client, TarnStaticClient_GetWorkingDir(client)) ==
             kDefaultTree)) {
        std::strcpy(config.boot_server_uri, server.uri);
    }
}

void build_uri(const Config& config, char (&uri)[kUriSize]) {
    const std::string_view address = config.boot_server_uri;
    const bool is_uri = address.starts_with("coaps:") || address.starts_with("coap:");
    AGENT_TRACE(DEBUG, is_uri ? "New address configuration management"
                              : "old address configuration management");
    const char* of_host = config.dtls_enabled ? "coaps://%s:5684" : "coap://%s:5683";
    print(uri, sizeof uri, is_uri ? "%s" : of_host, config.boot_server_uri);
    AGENT_TRACE(LOG, "Server: %s", uri);
}

void brant_lwm2m_server_addr_config(TarnStaticClient* client, const char* default_identity,
                                    Config& config, ServerInformation& server) {
    decide_on_bootstrap(client, config, server);
    Wiped<PskInfo> psk;
    brant_get_psk_info(default_identity, &psk.value);
    build_uri(config, server.uri);

    server.security_mode = config.boot_security_mode;
    std::strcpy(server.identity, psk.value.identity);
    server.secret_key_length = std::strlen(psk.value.key) / 2;
    brant_lwm2m_utils_hex2bin(server.secret_key, psk.value.key, 2 * server.secret_key_length);
    server.short_server_id = std::atoi(config.boot_short_server_id);
    server.lifetime = config.dm_lifetime;
    server.default_min_period = kDefaultMinPeriod;
    server.default_max_period = kDefaultMaxPeriod;
    server.disable_timeout = kOneDaySeconds;
    server.notification_storing = 1;
    std::strcpy(server.binding, config.dm_binding_mode);
    coap_SetSecurityMaterial();
    TarnStaticClient_SetBootstrapInstance(client, config.boot_server_inst);
    TarnStaticClient_SetBsUri(client, server.uri);
}

// Either the stored accounts, or that of the bootstrap server alone.
void give_accounts(TarnStaticClient* client, const Config& config, const ServerInformation& server,
                   ListHead* value_files) {
    const TreeKind tree =
        TarnStaticClient_UseWorkingDir(client, TarnStaticClient_GetWorkingDir(client));
    if (tree == kNoTree) AGENT_TRACE(WARNING, "Error in path resolving");
    const bool has_accounts =
        tree == kNoTree ? config.use_factory_bs
                        : tree != kDefaultTree || !TarnStaticClient_isBootstrapRequired(client);
    if (has_accounts) {
        TarnStaticClient_ApplyFactoryBootstrap(client, &server, value_files);
        TarnStaticClient_WriteToFileEnable(client, true);
        return;
    }
    TarnStaticClient_ResetPendingBootstrap(client);
    TarnStaticClient_SetBootstrapCredentials(client, server.identity, server.secret_key,
                                             server.secret_key_length);
    TarnStaticClient_WriteBootstrapUri(client, server.uri);
}

bool start_client(TarnStaticClient* client, const char* endpoint_name, const char* directory,
                  brant_lwm2m_client_record& record) {
    TarnStaticClient_SetTraceLevel(
        std::min<int>(record.config->lwm2m_debug_level, kHighestLogLevel));
    if (TarnStaticClient_SetEndpoint(client, endpoint_name) != client::kSuccess) return false;
    if (directory == nullptr || directory[0] == '\0' ||
        TarnStaticClient_SetWorkingDir(client, directory) != client::kSuccess) {
        AGENT_TRACE(WARNING, "Working path not set: impossible to save for data persistence");
    }
    brant_lwm2m_server_addr_config(client, endpoint_name, *record.config, record.bootstrap_info);
    TarnStaticClient_SetListenAddress(client, "0.0.0.0", record.coap_port);
    return TarnStaticClient_SetApplicationContext(client, nullptr) == client::kSuccess &&
           TarnStaticClient_SetDefaultFormat(kTlv) == client::kSuccess;
}

}  // namespace

int brant_lwm2m_endpoint_name(char* out, std::size_t size) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (out == nullptr || config == nullptr) return kFailed;
    const Customization customization = config->customization;
    if (customization == kForTmo) return print(out, size, "%s", "Brant_Client");
    if (config->ep_name[0] != '\0' && (config->ep_id || customization >= kForTestfest)) {
        return print(out, size, "%s", config->ep_name);
    }
    if (customization >= kForBrant) {
        const char* id = _m2mb_info_getDerivedId();
        return id != nullptr ? print(out, size, "%s", id) : kFailed;
    }
    char imei[16], msisdn[50];
    if (brant_lwm2m_utils_get_imei(imei, sizeof imei) != 0) return kFailed;
    if (customization == kForAtt) return print(out, size, "%s", imei);
    if (!config->ep_name_mode) return print(out, size, "urn:imei:%s", imei);
    if (brant_lwm2m_utils_get_msisdn(msisdn, sizeof msisdn, true) != 0) return kFailed;
    return print(out, size, "urn:imei-msisdn:%s-%s", imei, msisdn);
}

int brant_lwm2m_set_working_path(TarnStaticClient** out, const char* endpoint_name,
                                 const char* directory, ListHead* value_files) {
    brant_lwm2m_client_record* record = brant_lwm2m_appconfig_get_client_record();
    if (record == nullptr || (*out = TarnStaticClient_Create()) == nullptr) return kFailed;
    if (!start_client(*out, endpoint_name, directory, *record)) {
        TarnStaticClient_Release(out);
        return kFailed;
    }
    give_accounts(*out, *record->config, record->bootstrap_info, value_files);
    add_objects(*out, *record->config);
    return 0;
}
