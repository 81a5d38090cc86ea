// An agent's settings: its INI file, and the record that a task keeps them in.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/agent.h"

namespace lwm2m {

// A field is named like its key, and starts with the key's default.
struct Config {
    // [GENERAL]
    std::uint8_t agent_id = kAgentUnset;
    std::uint8_t agent_run_out = 0;  // set: the agent is disabled
    std::uint8_t reserved = 10;      // no key
    std::uint8_t agent_dev_info = 0;
    std::uint8_t apn_class = 2;
    std::uint8_t apn_class_brn_vzw = 3;
    std::uint8_t dtls_enabled = 1;
    char operator_name[11] = "VZW";         // OPERATOR
    Customization customization = kForVzw;  // no key: follows from OPERATOR
    char ep_name[129] = "";
    std::uint8_t ep_id = 0;  // set: the text above is used; likewise the next two
    char identity[129] = "";
    std::uint8_t ep_id_name = 0;
    char secret[65] = "";
    std::uint8_t ep_id_value = 0;
    std::uint8_t use_factory_bs = 1;
    std::uint8_t skip_vzw_repo = 0;
    std::uint8_t ep_name_mode = 0;
    std::uint8_t sms_in_reg = 1;
    std::uint8_t force_dm_lifetime = 0;
    std::uint8_t coap_debug_level = 0;
    std::uint8_t lwm2m_debug_level = 0;
    std::uint8_t dtls_debug_level = 0;
    std::uint8_t lwm2m_debug_file = 0;
    std::uint8_t dtls_max_alerts = 12;
    std::uint8_t acl_active = 1;
    std::uint8_t acl_test_active = 0;
    std::uint8_t lwm2mw_test_active = 0;
    // [SECURITY_OBJECT]
    std::uint16_t boot_server_inst = 0;
    char boot_server_uri[256] = "";  // no key: filled when the agent starts
    std::uint8_t boot_security_mode = 0;
    char dm_server_sms_num[32] = "";
    char boot_short_server_id[10] = "102";
    std::uint8_t boot_is_bootstrapped = 0;
    std::uint8_t boot_max_attempts = 2;
    std::uint8_t boot_attempt_timeout = 120;
    std::uint8_t dm_short_server_id = 0;
    // [SERVER_OBJECT]
    std::uint32_t dm_lifetime_lower_bound = 12;
    std::uint32_t dm_lifetime = 300;
    std::uint32_t dm_default_min_period = 0;
    std::uint32_t dm_default_max_period = 86400;
    std::uint32_t dm_disable_timeout = 86400;
    std::uint8_t dm_notification_storing = 1;
    std::uint8_t dm_max_attempts = 5;
    std::uint8_t dm_attempt_timeout = 30;
    char dm_binding_mode[10] = "UQ";
    // [MISC_OBJECTS]
    char misc_dev_type[32] = "Cellular module";
    std::uint8_t misc_atcmd_skip_eco = 0;
    std::uint8_t misc_atcmd_instance = 2;
    // [POWER]
    std::uint16_t pw_advance_time = 7;
    std::uint16_t pw_release_time = 20;

    std::uint32_t external_observations_period = 1800;  // seconds; no key

    bool operator==(const Config&) const = default;
};

// A server's account, for the factory bootstrap.
struct ServerInformation {
    std::uint16_t short_server_id;
    char uri[256];
    std::uint8_t security_mode;
    char identity[256];  // 128 are used
    std::uint8_t secret_key[128];
    std::int32_t secret_key_length;
    std::uint32_t lifetime;
    std::uint32_t default_min_period;
    std::uint32_t default_max_period;
    std::uint32_t disable_timeout;
    std::uint8_t notification_storing;
    char binding[10];
};

inline constexpr int kFirstCoapPort = 6001;
inline constexpr std::size_t kPskSize = 65;
inline constexpr std::size_t kDiagIdentitySize = 33;

}  // namespace lwm2m

// One for each agent task; it belongs to that task, and has no lock.
struct brant_lwm2m_client_record {
    int coap_port;
    char ini_path[80];
    lwm2m::Config* config;  // owned
    lwm2m::ServerInformation bootstrap_info;
    TarnStaticClient* client_info;
    std::uint8_t sm_cmd_available = 1;
    std::uint8_t pdp_by_user = 0;
};

// ---- The file

// What the file does not set, or sets to nonsense, has its default; so has all when it is missing.
void brant_lwm2m_appconfig_load(lwm2m::Config* config, const char* path);
// What differs from the defaults, but for [MISC_OBJECTS] and [POWER]. -2: it cannot be written.
int brant_lwm2m_appconfig_write(const lwm2m::Config* config, const char* path);
int brant_lwm2m_appconfig_remove(const char* path);
void brant_lwm2m_appconfig_blank(lwm2m::Config* config);       // every key 0 or empty
void brant_lwm2m_appconfig_dump(const lwm2m::Config* config);  // to the trace, without SECRET

// ---- The calling task's record

// Made with the defaults when the task has none. Null: no memory, or no place in the table.
brant_lwm2m_client_record* brant_lwm2m_appconfig_get_client_record();
// Resets the task, too.
int brant_lwm2m_appconfig_remove_client_record();

// None of these makes the record. Behind each stands its answer without one.
lwm2m::Config* brant_lwm2m_appconfig_get_config();                     // null
int brant_lwm2m_appconfig_get_dtls_max_alerts();                       // 0
int brant_lwm2m_appconfig_get_boot_max_attempts();                     // 0
int brant_lwm2m_appconfig_get_boot_attempt_timeout();                  // 120000
int brant_lwm2m_appconfig_get_dm_max_attempts();                       // 0
int brant_lwm2m_appconfig_get_dm_attempt_timeout();                    // 30000
int brant_lwm2m_appconfig_get_atcmd_skip_echo();                       // 0
int brant_lwm2m_appconfig_get_atcmd_instance();                        // 2
int brant_lwm2m_appconfig_get_acl_active();                            // 0
int brant_lwm2m_appconfig_get_acl_test_active();                       // 0
int brant_lwm2m_appconfig_get_write_test();                            // 0
int brant_lwm2m_appconfig_get_coap_port();                             // 6001
lwm2m::Customization brant_lwm2m_appconfig_get_operator_profile();     // kForBrant
const char* brant_lwm2m_appconfig_get_ini_path();                      // null
lwm2m::ServerInformation* brant_lwm2m_appconfig_get_bootstrap_info();  // null
TarnStaticClient* brant_lwm2m_appconfig_get_client_info();             // null
bool brant_lwm2m_appconfig_get_sm_cmd_available();                     // false
int brant_lwm2m_appconfig_get_pdp_by_user(bool* out);                  // -1

int brant_lwm2m_appconfig_set_ini_path(const char* path);  // at most 79 characters
int brant_lwm2m_appconfig_set_client_info(TarnStaticClient* client);
int brant_lwm2m_appconfig_set_sm_cmd_available(bool is_available);
int brant_lwm2m_appconfig_set_pdp_by_user(bool by_user);

// ---- All agents

// The live agent that has this client; else `kAgentCommon`.
lwm2m::AgentId brant_lwm2m_appconfig_get_agent_kind(const TarnStaticClient* client);
// The clients of the running agents: an array for `m2mb_os_free`; null and 0 when there is none.
TarnStaticClient** brant_lwm2m_appconfig_get_running_clients(int* count);

// The operator's keys, as texts. Without a lock: they are saved before anybody reads them. What is
// saved is cut to `kPskSize` or `kDiagIdentitySize`, and an output has that size.
void savePskForVerizon(const char* psk);
void getPskForSpecificOperator(char* out);
void savePskForDiagSrvVzw(const char* psk, const char* identity);
void getPskForDiagSrvVzw(char* out);
void getIdentityForDiagSrvVzw(char* out);
