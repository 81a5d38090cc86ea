// The records that all parts of the client share. Times are seconds of `lwm2m_gettime`.
#pragma once

#include <cstdint>

#include "core/kernel/signals.h"
#include "core/kernel/static_mutex.h"
#include "core/services/timer/timer.h"
#include "dataservices/iot_app/coap/dxi_coap.h"
#include "dataservices/iot_app/lwm2m/config/config.h"
#include "dataservices/iot_app/lwm2m/support/support.h"

struct acl_instance;
struct lwm2m_object;
struct lwm2m_observed;
struct lwm2m_pending_notify;
struct lwm2m_psm_context;
struct registered_extobj_info;

enum lwm2m_client_state : std::uint8_t {
    STATE_INITIAL,
    STATE_BOOTSTRAP_REQUIRED,
    STATE_BOOTSTRAPPING,
    STATE_REGISTER_REQUIRED,
    STATE_REGISTERING,
    STATE_READY,
};

enum lwm2m_server_status : std::uint8_t {
    STATE_DEREGISTERED,
    STATE_REG_PENDING,
    STATE_REGISTERED,
    STATE_REG_FAILED,
    STATE_REG_UPDATE_PENDING,
    STATE_DEREG_PENDING,
    STATE_BS_HOLD_OFF,
    STATE_BS_INITIATED,
    STATE_BS_PENDING,
    STATE_BS_FINISHED,
    STATE_BS_FAILED,
    STATE_REG_CONN_RETRYING,
    STATE_REG_RETRYING,
    STATE_BS_CONN_RETRYING,
    STATE_BS_REG_RETRING,
};

// Bits of the client's signal.
enum : std::uint32_t {
    LWM2M_DATACALL_MAX_RETRY_IND = 0x1,
    LWM2M_DETACH_IND = 0x2,
    LOCATION_FETCH = 0x4,
    LWM2M_PRI_V4_CONNECTED = 0x10,
    LWM2M_PRI_V4_FAILED = 0x20,
    LWM2M_SEC_V4_CONNECTED = 0x40,
    LWM2M_SEC_V4_FAILED = 0x80,
    LWM2M_PRI_V6_CONNECTED = 0x100,
    LWM2M_PRI_V6_FAILED = 0x200,
    LWM2M_SEC_V6_CONNECTED = 0x400,
    LWM2M_SEC_V6_FAILED = 0x800,
    LWM2M_STEP_IND = 0x1000,
    LWM2M_DISABLE_IND = 0x2000,
    LWM2M_STEP_TIMER_IND = 0x4000,
    LWM2M_SMS_IND = 0x8000,
    NAS_IN_ROAMING_IND = 0x10000,
    NAS_OUT_OF_ROAMING_IND = 0x20000,
    LWM2M_CONN_MONI_CLASS6_APN_CHANGE = 0x40000,
    LWM2M_CONN_MONI_SCND_APN_CHANGE = 0x80000,
    LWM2M_BATTERY_LEVEL_IND = 0x100000,
    LWM2M_REBOOT_IND = 0x200000,
    LWM2M_FACTORY_RESET_IND = 0x400000,
    LWM2M_SERVICE_UP_IND = 0x800000,
    LWM2M_START_IND = 0x1000000,
    LWM2M_LOCATION_READ_IND = 0x2000000,
    LOCATION_PMIN_UPDATED = 0x4000000,  // observations or their periods have changed
    LWM2M_CONN_MONI_CLASS7_APN_CHANGE = 0x8000000,
    LWM2M_NO_SERVICE_IND = 0x10000000,
    LWM2M_RESTART_IND = 0x20000000,
    LWM2M_ATTACH_IND = 0x40000000,
};

namespace lwm2m_client {

inline constexpr std::uint16_t kNoId = 0xFFFF;
inline constexpr std::uint32_t kNoLink = 0xFFFFFFFF;
inline constexpr std::uint32_t kUnixTimeOffset = 315964800;  // from 1970 to the client's 1980-01-06

// What is to be done about a server.
enum Change : std::uint8_t {
    kLifetimeChanged = 0x01,
    kBindingChanged = 0x02,
    kDisableRequested = 0x04,
    kUpdateNeeded = 0x08,
    kUpdateWithObjects = 0x10,
    kApnChanged = 0x20,  // connect anew
};

// A connection that takes long is made in a thread of its own, so that the other servers are
// served.
enum class Linking : std::uint8_t { kIdle, kUnderWay, kDone, kFailed };

// The network refuses the server's APN, and the factory's stands in for it.
struct RefusedApn {
    bool has_stand_in() const { return due != 0; }

    std::uint32_t due;  // when the server's own is tried again
    bool is_repeated;   // refused before, since the server was last heard: the longer pause
    bool needs_ip;      // the refused one was the factory's, without IP
};

struct ActiveApn {
    char name[kLongestApn + 1];
    std::uint8_t uses;  // 0: the slot is free
};

}  // namespace lwm2m_client

// One for each Security instance. Made with `lwm2m_calloc`.
struct lwm2m_server {
    bool is_connected() const { return session != 0; }

    lwm2m_server* next;
    std::uint16_t id;  // the short server id
    std::uint16_t security_instance_id;
    bool is_tagged;  // goes at the next refresh of the lists

    // As its Server instance has it.
    std::uint32_t lifetime;  // of a bootstrap server: the hold-off time
    std::uint8_t binding;    // bits of `lwm2m_binding`
    std::uint32_t default_pmin;
    std::uint32_t default_pmax;
    std::uint32_t disable_timeout;  // 0 means a day
    bool stores_notifications;

    // The connection.
    coap_session_id session;  // 0: there is none
    bool has_connected;       // since the start
    lwm2m_client::Linking linking;
    std::uint32_t linking_since;           // when it was last begun
    bool has_new_call;                     // since then: a failure was the last one's
    std::uint8_t address[32];              // as it was when the connection was made
    std::uint16_t ip_family;               // `lwm2m_client::Family`
    std::uint32_t ipv6_failed;             // 1: of a dual call's families, IPv4 comes first now
    bool bootstrap_if_registration_fails;  // as its APN's entry says, from its first address on
    lwm2m_client::RefusedApn refused_apn;

    // The registration.
    lwm2m_server_status status;
    float version;
    char* location;                   // owned
    std::uint32_t registration_time;  // or that of the last update
    std::uint32_t registrations;      // that it has accepted since the start
    // The update that is due before the lifetime ends has left; the next request is a registration.
    bool update_sent;
    std::uint32_t hold_off_end;  // before the first one
    bool registered_mirror;      // carrier mode: the Server instance says "registered"
    registered_extobj_info* registered_objects;   // of applications: what the server has seen
    registered_extobj_info* registering_objects;  // and what it is being told

    // What it is still to hear.
    std::uint8_t changes;             // `lwm2m_client::Change`
    std::uint8_t changes_on_the_way;  // those that the pending message tells
    std::uint32_t update_due;         // when a lost update is repeated; 0: none is put off
    std::uint32_t update_pause_s;     // before that; 0: none is lost
    std::uint32_t objects_due;        // until then applications may bring more of them
    bool updated_for_notifications;   // they are held until it has answered an update
    bool knows_old_address;           // of the client, perhaps: an update precedes notifications
    bool trigger_registration;        // it is registered, and has to be anew
    bool is_doubted;                  // it is to be asked whether it knows the client
    std::uint32_t doubt_time;         // when it was last asked that
    bool application_update;          // an SMS asks for one, which waits for the data call

    // Until the next attempt: `due_time` tells which of them count in which status.
    std::uint32_t retry_start;      // when this wait has begun; also that of a disabled server
    std::uint32_t retry_timeout;    // 0: no retry yet
    std::uint32_t next_cycle_time;  // 0: none

    // The bootstrap.
    bool is_bootstrapped;
    std::uint32_t bootstrap_pause_s;     // after one that has failed
    std::uint32_t acknowledgement_time;  // when its server was last heard
};

struct lwm2m_context {
    bool is_bootstrapping() const {
        return state == STATE_BOOTSTRAP_REQUIRED || state == STATE_BOOTSTRAPPING;
    }

    lwm2m_client_state state;
    char* endpoint_name;  // these four are owned
    char* bootstrap_endpoint_name;
    char* msisdn;
    char* alternate_path;
    lwm2m_server* bootstrap_servers;
    lwm2m_server* servers;
    lwm2m_object* objects;
    lwm2m_observed* observed;                     // the most recent first
    lwm2m_pending_notify* pending_notifications;  // the oldest first
    struct {  // the file of the observations, as it was last written
        bool is_known;
        std::uint8_t* bytes;
        std::size_t size;
    } stored_observations;
    std::uint64_t stored_position_time;  // of the fix in its file; 0: there is none
    acl_instance* acl_head;              // see `lwm2m_client::refresh_acl_shortcuts`
    acl_instance* acl_instance_head;     // the first that governs an instance
    lwm2m_server* current_server;        // whose request is being served, or null
    std::uint16_t shared_apn_server_id;  // who uses the bootstrap APN too, or 0
    lwm2m_client::ActiveApn active_apns[4];
    apn_cfg* apns;  // the active ones
    apn_cfg* carrier_apns;
    void* user_data;
    std::uint32_t bootstrap_wait_until;
    lwm2m_psm_context* psm;
};

// `lwm2m_client_data = {}` begins a life of the client.
struct lwm2m_client_data_type {
    std::uint8_t state = 0;            // 1 once the client is initialised
    lwm2m_context* context = nullptr;  // null while it does not run

    bool is_asleep = false;
    bool is_roaming = false;
    std::uint32_t last_activity = 0;  // its last message, connection or start
    std::uint32_t last_message = 0;   // 0: none came or went in this life

    // The client's place among the voters for power saving; negative: it has none. It lasts from
    // life to life, or the module would go off between two of them when the others are ready.
    static inline std::int32_t power_saving_id = -1;
    // Lasts too: the service tells it only to who takes a place, and on a change.
    static inline bool has_power_saving = true;
    bool has_slept = false;                   // with nothing left to do, and no key has called it
    std::uint32_t next_turn = 0;              // by the last vote; 0: it has come
    std::uint32_t without_network_since = 0;  // 0: the client does not wait for one
    std::uint32_t away_since = 0;      // the first vote for want of a network since any other vote
    std::uint32_t unsteady_until = 0;  // the network has ended each data call soon for minutes

    // Whom a write or execute on the Server object was about, for `object_UpdateServerList`.
    std::uint16_t pending_short_id = 0;

    // Of the write to object 5 or 9 that is being served: no further block of the package follows.
    bool is_last_block = false;

    // Under `lwm2m_client::application_mutex`.
    struct {
        std::uint16_t next_id = 100;
        bool is_device_active = false;
        bool has_begun_bootstrap = false;
        bool has_no_bootstrap_server = false;
        bool has_begun_object_file = false;  // in this life, like the next
        bool has_asked_for_rebootstrap = false;
        lwm2m_client_state engine_state = STATE_INITIAL;
    } applications;
};

extern lwm2m_client_data_type lwm2m_client_data;

kron_signal_t* lwm2m_client_sig();  // made at its first use, and never destroyed

std::uint16_t lwm2m_server_count(const lwm2m_context* context);  // 0 without a context
lwm2m_server* utils_serverBySession(lwm2m_context* context, coap_session_id session);
lwm2m_server* utils_bootstrapServerBySession(lwm2m_context* context, coap_session_id session);

// Makes `carrier_apns`: the file's entries, one for the bootstrap server and, when the file gave
// none, one for each server. 0 or -1.
int lwm2m_read_carrier_apn_cfg(lwm2m_context* context);

namespace lwm2m_client {

extern timer_group_type timer_group;
// Taken after the engine's lock, and before those of CoAP.
extern StaticMutex application_mutex;

inline lwm2m_context* context() { return lwm2m_client_data.context; }
inline void raise(std::uint32_t bits) { kron_signal_set(lwm2m_client_sig(), bits); }

// It changes with the accounts.
std::uint16_t bootstrap_short_id(const lwm2m_context& context);

// Among the servers of the running client; null also while it does not run.
lwm2m_server* find_server(std::uint16_t short_id);

// Holds the engine's lock for a scope. Its holder may take it again.
class EngineLock {
  public:
    EngineLock();
    ~EngineLock();
    EngineLock(const EngineLock&) = delete;
    EngineLock& operator=(const EngineLock&) = delete;
};

// Gives it up for a long wait, however often this thread holds it. Any record may be gone
// afterwards.
class EngineUnlock {
  public:
    EngineUnlock();
    ~EngineUnlock();
    EngineUnlock(const EngineUnlock&) = delete;
    EngineUnlock& operator=(const EngineUnlock&) = delete;

  private:
    std::uint32_t depth_;
};

}  // namespace lwm2m_client

// What a call logs when an argument is missing.
#define LWM2M_LOG_NULL_ARGUMENT() \
    LWM2M_LOG(ERROR, "fun [%s] file [%s]  Passed  Argument is NULL", __func__, kIotappLogName)
