// The objects of the platform's LwM2M client. A constructor gives an object, or null without
// memory; `lwm2m_client::free_object` is its end. Cleaning frees memory and leaves flash alone.
// Stores and loads answer 0 or -1; a load that fails leaves the object empty. Callers hold the
// engine's lock.
//
// Beside this file: connectivity.h, objects 4, 6, 7 and 10; parts.h, what an object is made of;
// secrets.h, passwords at rest.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/iot_app/lwm2m/engine/engine.h"

// ---- 0, Security

lwm2m_object* create_security_object();
// Hands the keys to the credential store, once the client has its context, and releases them. A
// bootstrap's stay in memory until it ends with this.
int store_security_persistent_info(security_instance* instance, bool in_use);
// A file of another format makes the client forget all that it has stored.
int load_security_persistent_info(lwm2m_object* object);
void clean_security_object(lwm2m_object* object);
// Stores every instance. False when one or its keys could not be stored.
bool update_security_credential(const lwm2m_context* context);

// ---- 1, Server

lwm2m_object* create_server_object();
int store_server_persistent_info(server_instance* instance, bool in_use);
int load_server_persistent_info(lwm2m_object* object);
void clean_server_object(lwm2m_object* object);

// ---- 2, Access Control

lwm2m_object* create_acl_object();
int store_acl_persistent_info(acl_instance* instance, bool in_use);
int load_acl_persistent_info(lwm2m_object* object);
void clean_acl_object(lwm2m_object* object);

// ---- 3, Device. It asks the framework's modem clients, which must be open.

lwm2m_object* create_device_object();  // with its instance, unless that is marked as deleted
void free_object_device(lwm2m_object* object);
// Takes a value that has changed on the device: 2.04, 4.00 (also for an unchanged one) or 4.05.
std::uint8_t device_change(const lwm2m_value* value, lwm2m_object* object);
void device_remove_ext_link(std::uint16_t object_id, std::uint16_t instance_id);

// ---- 11, APN Connection Profile

namespace lwm2m_client {

// Which resources of a profile have been written.
enum ApnWritten : std::uint8_t {
    kApnProfileName = 0x01,
    kApnName = 0x02,
    kApnAutoSelect = 0x04,
    kApnAuthentication = 0x08,
    kApnUserName = 0x10,
    kApnSecret = 0x20,
    kApnSchedule = 0x40,
    kApnPdnType = 0x80,
};

enum ApnEvent : std::uint8_t {
    kApnCallRegistered = 0,
    kApnCallReleased = 1,
    kApnCallAttempted = 2,
    kApnCallConnected = 3,
    kApnCallStopped = 4,
    kApnCallDisconnected = 5,
    kApnCallReconfigured = 6,
    kApnCallFailed = 7,
};

}  // namespace lwm2m_client

// Only what `written` names is filled.
struct apn_profile_params {
    std::uint8_t written;  // `lwm2m_client::ApnWritten`
    char apn[lwm2m_client::kLongestApn + 1];
    std::uint8_t authentication;  // as the modem counts: 0 none, 1 PAP, 2 CHAP, 3 either
    char user_name[lwm2m_client::kLongestCredential + 1];
    char secret[lwm2m_client::kLongestCredential + 1];
    std::uint32_t retry_count;
    std::uint32_t* retry_list;  // the caller's, for `lwm2m_free`
    std::uint8_t family;        // `lwm2m_client::Family`
};

lwm2m_object* create_apn_conn_object();
int load_apn_conn_persistent_info(lwm2m_object* object);
void clean_apn_conn_object(lwm2m_object* object);

// 0; -1 without memory; -2 for a link to another object, or without a context; -7 when there is no
// such instance, or its APN has never been written.
int apn_conn_profile_action(std::uint32_t link, apn_profile_params* out);
// Tells a profile about its data call. `instance_id` counts for a new call only; `kNoId` means 0.
void apn_conn_event_cb(dss_handle call, std::uint16_t instance_id, std::uint8_t event,
                       std::uint8_t family);

// ---- 5, Firmware Update; 9, Software Management; 15, Device Capability Management. They keep
// the state, and hand what a server writes or executes to the applications that observe it.

lwm2m_object* create_firmware_object();  // with its instance, unless that is marked as deleted
void free_object_firmware(lwm2m_object* object);

lwm2m_object* get_object_softwaremgnt();
int load_software_mgnt_persistent_info(lwm2m_object* object);
void free_object_softwaremgnt(lwm2m_object* object);

lwm2m_object* get_object_devicecap();
int load_devicecap_persistent_info(lwm2m_object* object);
void free_object_devicecap(lwm2m_object* object);

// ---- The factory

// Makes the instances that "/datatx/bootstrap.ini" describes. 1; or 0, and none of them is left.
int bootstrap_info_read(lwm2m_object* security, lwm2m_object* servers, lwm2m_object* access,
                        lwm2m_object* profiles);
// Takes all instances of the four from memory and flash, with the profiles' passwords.
void lwm2m_forget_accounts(lwm2m_object* security, lwm2m_object* servers, lwm2m_object* access,
                           lwm2m_object* profiles);

// For a factory reset: the passwords that objects keep in the credential store.
void lwm2m_delete_object_secrets();
