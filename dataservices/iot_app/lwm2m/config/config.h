// The two configuration files of the platform's LwM2M client. Both are optional.
//
//     /datatx/lwm2m_cfg        {KEY=value;KEY=value;}
//     /datatx/carrier_apn_cfg  entries of KEY=value lines, each entry ended by ";"
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

struct iot_dss_call;

namespace lwm2m_client {

inline constexpr char kConfigFile[] = "/datatx/lwm2m_cfg";
inline constexpr char kCarrierFile[] = "/datatx/carrier_apn_cfg";

inline constexpr float kVersion10 = 1.0f;
inline constexpr float kVersion11 = 1.1f;

enum Family : std::uint8_t {
    kIpv4 = 2,
    kIpv6 = 3,
    kDualIp = 4,
    kNonIp = 11,
    kIpAndNonIp = 255,  // only as a PDN type
};

inline constexpr std::size_t kLongestApn = 150;
inline constexpr std::size_t kLongestCredential = 127;  // an APN's user name or password

inline constexpr std::int32_t kFactoryApnLink = -1;
inline constexpr std::uint8_t kPrimaryApnClass = 2;
inline constexpr std::uint8_t kSecondaryApnClass = 3;

enum CallState : std::uint32_t {
    kCallIdle = 0,
    kCallExhausted = 1,  // its retries are used up
    kCallConnected = 3,  // these three wait for the client's thread
    kCallDisconnected = 5,
    kCallFailed = 7,
};

}  // namespace lwm2m_client

// A field is its key in lower case. Times are seconds.
struct lwm2m_cfg_info {
    char apn[150];
    char ip_family_text[16];
    char version_text[16];
    char bindings[16];
    char apn_secret[64];  // of a new APN profile; never logged

    bool reg_update_on_reconnect;
    bool roaming_feat;
    bool per_regstatus_feat;
    bool per_bootstrap_feat;
    bool enable_location;
    bool enable_location_after_lte;
    bool enable_dtls_close_notify;
    bool enable_psm;
    bool awake_after_pmin;
    bool use_10_digit_msisdn;

    std::uint8_t startup_mode;
    std::uint8_t carrier_type;  // not 0: carrier mode
    std::uint8_t reg_ep_name;
    std::uint8_t bootstrap_ep_name;
    std::uint32_t retry_timeout;
    std::uint32_t retry_exponent_val;
    std::uint32_t max_retry_timeout;
    std::uint32_t max_no_retries;
    std::uint32_t reg_retry_timeout;
    std::uint32_t reg_retry_exponent;
    std::uint32_t reg_retry_maxtimeout;
    std::uint32_t ack_timeout;
    std::uint32_t boot_up_sleep_time;
    std::uint8_t max_bootstrap_wait_time;
    std::uint32_t wait_time_to_trigger_next_reg_cycle;
    std::uint8_t lwm2m_rootca_support_mode;  // ROOTCA_SUPPORT_MODE
    std::uint32_t session_timeout;
    std::uint32_t gps_min_interval;  // milliseconds
    std::uint32_t gps_min_distance;
    std::uint8_t lifetime_delta;  // these three in percent
    std::uint8_t pmin_delta;
    std::uint8_t pmax_delta;
    std::uint32_t transport_guard;
    std::uint32_t default_psm_delta;
    std::uint16_t max_no_of_factory_reset_per_hour_by_sms;
    std::uint16_t max_no_of_reg_update_per_hour_by_sms;
    std::uint32_t rebootstrap_reg_fails_max_no_attempts;
    std::uint8_t battery_level_threshold;
    std::uint8_t notifications_store;
    std::uint8_t connection_count;

    // What follows from the above.
    float version;
    std::uint8_t ip_family;  // `lwm2m_client::Family`
    bool ip_allowed;
    bool non_ip_allowed;
    std::uint32_t* retry_list;
    std::uint32_t retry_count;
};

extern lwm2m_cfg_info cfg_info;

// Ties a server to its APN and its data calls. Made with `lwm2m_calloc`.
struct apn_cfg {
    apn_cfg* next;
    std::uint16_t id;       // the short server id
    std::int32_t apn_link;  // an instance of object 11, or `kFactoryApnLink`
    bool is_bootstrap;      // for the bootstrap server, else for one that registers the client

    std::uint8_t given;  // by the server's profile, instance of object 11: bits of `ApnWritten`
    std::uint8_t authentication;
    char apn[lwm2m_client::kLongestApn + 1];
    char user_name[lwm2m_client::kLongestCredential + 1];
    char password[lwm2m_client::kLongestCredential + 1];

    iot_dss_call* ipv4_call;  // also without IP
    iot_dss_call* ipv6_call;
    iot_dss_call* retiring_ipv4_call;  // released when the new one connects
    iot_dss_call* retiring_ipv6_call;

    std::uint8_t apn_class;
    bool bootstrap_if_registration_fails;
    std::uint8_t ip_family;
    bool non_ip_allowed;
    bool ip_allowed;
    std::uint8_t transport_family;  // of the call in use
    std::uint32_t* retry_list;      // a carrier entry borrows the configured one
    std::uint32_t retry_count;
    bool profile_changed;
    bool update_needed;
    std::uint8_t service_type;  // when the entry was made
    lwm2m_client::CallState ipv4_state;
    lwm2m_client::CallState ipv6_state;
};

// Fills `cfg_info` anew; what is missing or bad takes its default. -1 only when no retry list can
// be made, else 0.
int lwm2m_read_cfg();

namespace lwm2m_client {

inline bool is_carrier_mode() { return cfg_info.carrier_type != 0; }

void log_config();       // a line for each value but the secret
void free_retry_list();  // the configured one

// The entries of the carrier's file, for `lwm2m_idlist_free`. None when one of them is bad.
[[nodiscard]] apn_cfg* read_carrier_file();
// An entry from the configuration, for a server that has none. Null without memory.
[[nodiscard]] apn_cfg* new_carrier_apn(std::uint16_t short_id, bool is_bootstrap);
// The first other entry with the same name, or null.
apn_cfg* find_duplicate_apn(apn_cfg* list, const apn_cfg* entry);

}  // namespace lwm2m_client
