// How the platform's LwM2M client reaches its servers.
//
// transport.cpp chooses an APN and a transport for each server, calls.cpp brings the data calls up
// and down, and events.cpp follows them. connect.cpp makes a server's CoAP connection over its
// call, with the keys that credentials.cpp has put into the TLS layer's store.
//
// Callers hold the engine's lock. All but the credentials, `transport_detect_profile_change` and
// `lwm2m_begin_connection` is for the client's thread, and what waits gives the lock up meanwhile.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"
#include "dataservices/netservice/ssl/ssl.h"

// ---- Transport

// `LWM2M_BINDING_U` or `LWM2M_BINDING_N`, in whose bits the arguments are given too; 0 for a
// combination that has none.
std::uint8_t transport_select(std::uint8_t bindings, std::uint8_t preferred, std::uint8_t pdn_type,
                              bool has_trigger, std::uint8_t asked_for);
// Whether the server would now be reached otherwise than its data call was made for.
bool transport_detect_profile_change(std::uint16_t short_id);
// Makes the active APNs anew, or only that server's. The first new entry, or null.
apn_cfg* transport_select_bootstrap(lwm2m_context* context, lwm2m_client::OnlyServer only);
// Whether a server will use the bootstrap server's APN; the context remembers which.
bool transport_check_factory_apn(lwm2m_context* context, const apn_cfg* bootstrap);

// ---- Data calls

// 0; -1 when a primary APN has used its retries up, or the client is told to start anew.
int lwm2m_start_data_calls(lwm2m_context* context, lwm2m_client::CallKind kind,
                           lwm2m_client::OnlyServer only);
// With `keeps_shared` a bootstrap call stays up until a server's call on the same APN replaces it.
void lwm2m_stop_data_call(lwm2m_context* context, lwm2m_client::CallKind kind,
                          lwm2m_client::OnlyServer only, bool keeps_shared);
// For every pass of the main loop, with its bits. False when the client must end.
[[nodiscard]] bool lwm2m_datacall_event(lwm2m_context* context, std::uint32_t bits);
void lwm2m_conn_moni_apn_change(lwm2m_context* context, std::uint32_t bits);

// ---- Connections

// 1 or 0. Find the server again afterwards.
int lwm2m_connect_server(lwm2m_server* server, lwm2m_context* context);
// The same, but what may take long goes on in a thread of its own: 0, and the record says so. A
// connected server gets the handshake that is due after a long silence.
int lwm2m_begin_connection(lwm2m_server* server, lwm2m_context* context);
// For those whose address or profile has changed. What may take long is left to the next step.
void lwm2m_reconnect_servers(lwm2m_context* context);
void lwm2m_reconnect_server(lwm2m_context* context, lwm2m_server* server);

// 0 and two new texts, or 1 and two nulls.
int lwm2m_parse_server_uri(lwm2m_object* security, std::uint16_t instance_id, char** host,
                           char** port);
// Resolves the host on the server's data call, into `kLwm2mAddressTextSize` bytes. 0, -1 or a
// `dns::Result`.
int lwm2m_get_server_iface(apn_cfg* apns, const lwm2m_server* server, const char* host,
                           char* address);

// ---- Credentials

// In the TLS layer's store; empty when it is not needed.
struct lwm2m_credential_names {
    char certificate[64];
    char ca_list[64];
    char pre_shared_key[64];
    char server_certificate[64];
};

// Sees to it that the store has what the instance needs. These two answer 0 or -1.
int lwm2m_read_security_files(security_instance* instance, ssl_config* config,
                              lwm2m_credential_names* names, std::uint16_t short_id);
// From the instance's keys, else from files in "/datatx/ssl/", which are then deleted.
int lwm2m_ssl_security_store(security_instance* instance, std::uint16_t short_id);
// Whether the store has had an account's credential, and lost it.
bool lwm2m_has_lost_credentials(const lwm2m_object* security);
// For a factory reset. What was preloaded stays, and so do CA lists.
void lwm2m_delete_server_credentials(const lwm2m_object* security);

namespace lwm2m_client {

// While one is null, its step is left out.
struct ConnectionHooks {
    // Takes what a server sends unasked; its user data is the context. Null: that is freed.
    coap_request_callback on_packet;
    void (*listen_to_network)();  // so that `LWM2M_SERVICE_UP_IND` is raised
};
extern ConnectionHooks connection_hooks;

void register_connections();             // with the engine
void free_apns(lwm2m_context* context);  // both lists; calls that are left are ended

// ---- Waits of the client's thread, without the engine's lock

inline constexpr std::uint32_t kNewCycleBits = LWM2M_RESTART_IND | LWM2M_FACTORY_RESET_IND;
inline constexpr std::uint32_t kEndingBits = kNewCycleBits | LWM2M_REBOOT_IND;

void pause_ms(std::uint64_t ms);
// Takes the bits that it answers. When the time for it comes meanwhile, it attaches the module.
std::uint32_t await_bits(std::uint32_t bits);
// Whether the network has packet service. If not, `LWM2M_SERVICE_UP_IND` tells when it has.
bool has_service();
// After `has_service` has said no: 0 when it is there, or those of `kNewCycleBits` that came first.
std::uint32_t await_service();
bool attach();  // for `LWM2M_ATTACH_IND`; false when the modem has not agreed

}  // namespace lwm2m_client
