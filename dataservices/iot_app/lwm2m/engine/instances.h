// The instances that the engine reads and changes itself. Their objects own them.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/object.h"
#include "dataservices/iot_app/lwm2m/engine/resources.h"

namespace lwm2m_client {

// Owned, with a zero behind them; null and 0 when there are none.
struct Bytes {
    std::uint8_t* data;
    std::uint16_t length;
};

enum CredentialOrigin : std::uint8_t { kNotStored, kPreloaded, kFromNetwork };

// Resource 30000 of Security and Server, in carrier mode; and the ids in its list.
inline constexpr std::uint16_t kCarrierResource = 30000;
inline constexpr std::uint16_t kSecurityHoldOffEntry = 0;
inline constexpr std::uint16_t kSecurityBootstrappedEntry = 1;
inline constexpr std::uint16_t kServerRegisteredEntry = 0;
inline constexpr std::uint16_t kServerHoldOffEntry = 1;
inline constexpr std::uint16_t kMostCarrierEntries = 10;

enum Right : std::uint16_t {
    kRightRead = 1,
    kRightWrite = 2,
    kRightExecute = 4,
    kRightDelete = 8,
    kRightCreate = 16,
};
inline constexpr std::uint16_t kMostAccessEntries = 4;
inline constexpr std::uint16_t kOtherServers = 0;  // the id of the entry for all without one

}  // namespace lwm2m_client

// ---- Security

struct security_instance : lwm2m_instance {
    char* uri;  // may be null, like the number
    bool is_bootstrap;
    std::uint8_t mode;  // `coap::SecurityMode`
    // The credential store sets the two names; the three keys are then released.
    char credential_name[64];
    char server_certificate_name[64];
    lwm2m_client::Bytes identity;
    lwm2m_client::Bytes server_public_key;
    lwm2m_client::Bytes secret_key;
    std::uint16_t short_id;
    std::uint32_t hold_off_time;
    char* sms_number;
    lwm2m_resinst_u16* carrier;
    lwm2m_client::CredentialOrigin origin;
};

char* get_server_uri(lwm2m_object* security, std::uint16_t instance_id);  // a copy, or null
bool get_serverobj_isbootstrapped(lwm2m_object* security, std::uint16_t instance_id);
// These mark instances as bootstrapped and store them: one, or all servers that have a URI but the
// bootstrap server.
void update_isbootstrap_feild_for_security_instance(lwm2m_object* security,
                                                    std::uint16_t instance_id);
void update_security_isbootstrap_flag(lwm2m_object* security);

// ---- Server

struct server_instance : lwm2m_instance {
    std::uint16_t short_id;
    std::uint32_t lifetime;
    std::uint32_t default_pmin;
    std::uint32_t default_pmax;
    std::uint32_t disable_timeout;
    bool stores_notifications;
    char binding[5];
    std::uint32_t apn_link;
    bool trigger;
    char preferred_transport[2];
    bool has_update_transport;  // the server has asked for an update over this one
    char update_transport;
    lwm2m_resinst_u16* carrier;
};

void update_isRegistered_for_server(lwm2m_object* servers, std::uint16_t short_id,
                                    bool is_registered);  // and stores the instance
std::uint32_t get_serverobj_hold_off_time(lwm2m_object* servers, std::uint16_t instance_id);

// ---- Access Control

struct acl_instance : lwm2m_instance {
    std::uint16_t object_id;
    std::uint16_t object_instance_id;  // `kNoId`: it tells who may create instances
    std::uint16_t owner;
    lwm2m_resinst_u16* entries;  // rights by short server id, or by `kOtherServers`
};

// Stored at once. With `with_entry` the owner gets these rights. Null for an id that is taken, and
// when it cannot be made or stored.
acl_instance* acc_ctrl_add_instance(lwm2m_object* access, std::uint16_t instance_id,
                                    std::uint16_t object_id, std::uint16_t object_instance_id,
                                    std::uint16_t owner, bool with_entry, std::uint16_t rights);
// These two do not store. 1; or 0 without memory or room, and for an entry that is not there.
int prv_add_ac_val(acl_instance* instance, std::uint16_t short_id, std::uint16_t rights);
int prv_remove_ac_val(acl_instance* instance, std::uint16_t short_id);
int acc_ctrl_count_rights(std::uint16_t rights);  // without that to create

// What governs the path's instance; and the creation of instances of its object. Null for none.
acl_instance* get_acc_cl_objectinst(lwm2m_context* context, const lwm2m_uri* path);
acl_instance* get_acc_cl_object(lwm2m_context* context, const lwm2m_uri* path);
// The current server's entry, else that for all the others, else null.
lwm2m_resinst_u16* get_acc_cl_resourceinst(lwm2m_context* context, acl_instance* instance);

namespace lwm2m_client {

server_instance* find_server_instance(lwm2m_object* servers, std::uint16_t short_id);
// The Security instances of that number, but for a bootstrap server's.
int count_accounts(const lwm2m_object& security, std::uint16_t short_id);

// Sets the context's two from the object's list. Either argument may be null.
void refresh_acl_shortcuts(lwm2m_context* context, lwm2m_object* access);

// For lists that a file has only so many places for. 1, or 0 without memory or room.
int set_entry(lwm2m_resinst_u16** list, std::uint16_t id, std::uint16_t value, std::uint16_t most);

}  // namespace lwm2m_client
