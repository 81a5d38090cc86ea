// The client record of the calling task, and the operator's keys.
#include "m2m/lwm2m/base/config.h"

#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/base/table.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_appconfig", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kBootTimeoutFallback = 120000;
constexpr int kDmTimeoutFallback = 30000;
constexpr int kAtInstanceFallback = 2;
constexpr char kNoCoapSettings[] = "Error. Not able to find client coap configuration. ";

struct {
    char operator_psk[kPskSize];
    char diag_psk[kPskSize];
    char diag_identity[kDiagIdentitySize];
} g;

// The calling task's record, if it has settings.
brant_lwm2m_client_record* configured_client() {
    brant_lwm2m_client_record* client = brant_lwm2m_task_get_client(nullptr);
    return client != nullptr && client->config != nullptr ? client : nullptr;
}

brant_lwm2m_client_record* client_or_trace(const char* complaint) {
    brant_lwm2m_client_record* client = configured_client();
    if (client == nullptr) AGENT_TRACE(ERROR, "%s", complaint);
    return client;
}

int setting(std::uint8_t Config::*field, int fallback, const char* complaint) {
    const auto* client = client_or_trace(complaint);
    return client != nullptr ? client->config->*field : fallback;
}

int coap_port() {
    const int index = brant_lwm2m_task_index(nullptr);
    if (index < kTaskRecords) return kFirstCoapPort + index;
    return kFirstCoapPort + word(brant_lwm2m_task_self()) % kFirstCoapPort;
}

// Never another task's record, which its owner still uses.
brant_lwm2m_client_record* unbind_own_client() {
    const LockedRecord record(nullptr);
    return record ? std::exchange(record->client, nullptr) : nullptr;
}

template <std::size_t Size>
void save(char (&store)[Size], const char* text) {
    std::memset(store, 0, Size);
    if (text != nullptr) std::memcpy(store, text, strnlen(text, Size - 1));
}

template <std::size_t Size>
void hand_out(const char (&store)[Size], char* out) {
    if (out != nullptr) std::memcpy(out, store, Size);
}

}  // namespace

brant_lwm2m_client_record* brant_lwm2m_appconfig_get_client_record() {
    brant_lwm2m_client_record* client = brant_lwm2m_task_get_client(nullptr);
    if (client != nullptr && client->config != nullptr) return client;

    auto config = make_secret<Config>();
    auto fresh = client == nullptr ? make_secret<brant_lwm2m_client_record>() : nullptr;
    if (client == nullptr) client = fresh.get();
    if (config == nullptr || client == nullptr) return nullptr;
    client->coap_port = coap_port();
    if (brant_lwm2m_task_set_client(nullptr, client) != 0) return nullptr;
    client->config = config.release();
    fresh.release();
    return client;
}

int brant_lwm2m_appconfig_remove_client_record() {
    // The objects' terminate functions still need the client and its settings.
    TerminateTask(nullptr);
    if (const SecretPtr<brant_lwm2m_client_record> client{unbind_own_client()}) {
        AGENT_TRACE(LOG, "Removing task data. ");
        const SecretPtr<Config> config(client->config);
    }
    return brant_lwm2m_reset_task(nullptr);
}

Config* brant_lwm2m_appconfig_get_config() {
    const auto* client = client_or_trace("Error. Not able to find client configuration. ");
    return client != nullptr ? client->config : nullptr;
}

int brant_lwm2m_appconfig_get_dtls_max_alerts() {
    return setting(&Config::dtls_max_alerts, 0,
                   "Error. Not able to find client dtls configuration. ");
}

int brant_lwm2m_appconfig_get_boot_max_attempts() {
    return setting(&Config::boot_max_attempts, 0,
                   "Error. Not able to find client bootstrap configuration. ");
}

int brant_lwm2m_appconfig_get_boot_attempt_timeout() {
    return setting(&Config::boot_attempt_timeout, kBootTimeoutFallback,
                   "Error. Not able to find client ootstrap timeout configuration. ");
}

int brant_lwm2m_appconfig_get_dm_max_attempts() {
    return setting(&Config::dm_max_attempts, 0,
                   "Error. Not able to find client DM configuration. ");
}

int brant_lwm2m_appconfig_get_dm_attempt_timeout() {
    return setting(&Config::dm_attempt_timeout, kDmTimeoutFallback,
                   "Error. Not able to find client DM timeout configuration. ");
}

int brant_lwm2m_appconfig_get_atcmd_skip_echo() {
    return setting(&Config::misc_atcmd_skip_eco, 0,
                   "Error. Not able to find client ATCommand configuration. ");
}

int brant_lwm2m_appconfig_get_atcmd_instance() {
    if (const auto* client = configured_client()) return client->config->misc_atcmd_instance;
    AGENT_TRACE(
        ERROR,
        "Error. Not able to find client ATCommand configuration. Return default instance %d. ",
        kAtInstanceFallback);
    return kAtInstanceFallback;
}

int brant_lwm2m_appconfig_get_acl_active() {
    return setting(&Config::acl_active, 0, "Error. Not able to find client acl configuration. ");
}

int brant_lwm2m_appconfig_get_acl_test_active() {
    return setting(&Config::acl_test_active, 0,
                   "Error. Not able to find client aclTest configuration. ");
}

int brant_lwm2m_appconfig_get_write_test() {
    return setting(&Config::lwm2mw_test_active, 0,
                   "Error. Not able to find client lwm2mWTest configuration. ");
}

int brant_lwm2m_appconfig_get_coap_port() {
    const auto* client = client_or_trace(kNoCoapSettings);
    return client != nullptr ? client->coap_port : kFirstCoapPort;
}

Customization brant_lwm2m_appconfig_get_operator_profile() {
    const auto* client = client_or_trace("Error. Not able to find client customization. ");
    return client != nullptr ? client->config->customization : kForBrant;
}

const char* brant_lwm2m_appconfig_get_ini_path() {
    const auto* client = client_or_trace(kNoCoapSettings);
    return client != nullptr ? client->ini_path : nullptr;
}

ServerInformation* brant_lwm2m_appconfig_get_bootstrap_info() {
    auto* client = client_or_trace("Error. Not able to find bootstrap info. ");
    return client != nullptr ? &client->bootstrap_info : nullptr;
}

TarnStaticClient* brant_lwm2m_appconfig_get_client_info() {
    const auto* client = client_or_trace("Error. Not able to find client info. ");
    return client != nullptr ? client->client_info : nullptr;
}

bool brant_lwm2m_appconfig_get_sm_cmd_available() {
    const auto* client = client_or_trace("Error. Not able to retrieve the SM command availability");
    return client != nullptr && client->sm_cmd_available != 0;
}

int brant_lwm2m_appconfig_get_pdp_by_user(bool* out) {
    const auto* client = configured_client();
    if (client == nullptr || out == nullptr) {
        AGENT_TRACE(ERROR, "Error. Not able to report the required info");
        return kFailed;
    }
    *out = client->pdp_by_user != 0;
    return 0;
}

int brant_lwm2m_appconfig_set_ini_path(const char* path) {
    auto* client = configured_client();
    if (client == nullptr || path == nullptr || std::strlen(path) >= sizeof client->ini_path) {
        return kFailed;
    }
    std::memmove(client->ini_path, path, std::strlen(path) + 1);
    return 0;
}

int brant_lwm2m_appconfig_set_client_info(TarnStaticClient* client_info) {
    auto* client = configured_client();
    if (client == nullptr) return kFailed;
    client->client_info = client_info;
    return 0;
}

int brant_lwm2m_appconfig_set_sm_cmd_available(bool is_available) {
    auto* client = client_or_trace("Error. Not able to set the SM command availability");
    if (client == nullptr) return kFailed;
    client->sm_cmd_available = is_available;
    return 0;
}

int brant_lwm2m_appconfig_set_pdp_by_user(bool by_user) {
    auto* client = client_or_trace("Error. Not able to find task details");
    if (client == nullptr) return kFailed;
    AGENT_TRACE(LOG, "Change PDP managed by user from %d to %d", client->pdp_by_user, by_user);
    client->pdp_by_user = by_user;
    return 0;
}

AgentId brant_lwm2m_appconfig_get_agent_kind(const TarnStaticClient* client_info) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard || client_info == nullptr) return kAgentCommon;
    for (const Record& record : records()) {
        const bool has_it = record.client != nullptr && record.client->client_info == client_info;
        if (has_it && record.is_live() && is_agent(record.agent)) return record.agent;
    }
    return kAgentCommon;
}

TarnStaticClient** brant_lwm2m_appconfig_get_running_clients(int* count) {
    if (count == nullptr) return nullptr;
    *count = 0;
    const Guard guard(brant_lwm2m_task_table_mutex());  // no record goes meanwhile
    int running = 0;
    const m2mb::Ptr<brant_lwm2m_client_record*[]> owners(
        brant_lwm2m_running_client_records(&running));
    if (owners == nullptr) return nullptr;
    m2mb::Ptr<TarnStaticClient*[]> clients(
        static_cast<TarnStaticClient**>(m2mb_os_malloc(running * sizeof(TarnStaticClient*))));
    for (int index = 0; clients != nullptr && index < running; ++index) {
        if (TarnStaticClient* one = owners[index]->client_info) clients[(*count)++] = one;
    }
    return *count != 0 ? clients.release() : nullptr;
}

void savePskForVerizon(const char* psk) {
    AGENT_TRACE(DEBUG, "savePskForVerizon is saving data");
    save(g.operator_psk, psk);
}

void getPskForSpecificOperator(char* out) {
    AGENT_TRACE(DEBUG, "getPskForSpecificOperator is getting data");
    hand_out(g.operator_psk, out);
}

void savePskForDiagSrvVzw(const char* psk, const char* identity) {
    AGENT_TRACE(DEBUG, "savePskForDiagSrvVzw is saving data");
    save(g.diag_psk, psk);
    save(g.diag_identity, identity);
}

void getPskForDiagSrvVzw(char* out) {
    AGENT_TRACE(DEBUG, "getPskForDiagSrvVzw is getting data data");
    hand_out(g.diag_psk, out);
}

void getIdentityForDiagSrvVzw(char* out) {
    AGENT_TRACE(DEBUG, "getIdentityForDiagSrvVzw is getting data data");
    hand_out(g.diag_identity, out);
}
