// What the core calls in the layers above it: records of functions, the same for all agents. Their
// owners register them before an agent runs. What an owner leaves out keeps the answer that stands
// here.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "m2m/lwm2m/base/address.h"
#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/core/request.h"

namespace lwm2m {

struct CoapLayer;
struct Server;

// A function of any form that does nothing but answer `kAnswer`.
template <auto kAnswer>
inline constexpr auto answers = [](auto...) { return kAnswer; };
inline constexpr auto does_nothing = [](auto...) {};

inline constexpr int kLastNotification = -1;

// CoAP and DTLS. A call without a layer means the calling agent's.
struct TransportHooks {
    CoapLayer* (*coap_Init)(const char* address, int port,
                            bool is_secure) = answers<static_cast<CoapLayer*>(nullptr)>;
    void (*coap_Destroy)(CoapLayer* layer) = does_nothing;
    void (*coap_SetAgentContext)(CoapLayer* layer, Lwm2mCoreContext* context) = does_nothing;
    void (*coap_SetRequestCallback)(CoapLayer* layer, RequestHandler callback) = does_nothing;
    int (*coap_RunOnce)(int delay_ms) = [](int delay_ms) { return delay_ms; };
    bool (*coap_ClearTransactions)() = answers<false>;
    bool (*coap_SetCid)(int cid) = answers<false>;
    // Answers the message id; 0: not sent, and the core tries again in its next pass. The sequence
    // `kLastNotification` sends 5.00 without a payload, which ends the observation.
    int (*coap_SendNotify)(const char* uri, std::span<const std::uint8_t> token, int content_format,
                           std::span<const std::uint8_t> payload, int sequence,
                           bool is_confirmable) = answers<0>;
    // Whether that notification still waits for its acknowledgement.
    bool (*coap_IsNotifying)(int message_id) = answers<false>;
    // Whether a message has yet to leave or to be answered, or a server's name to be found.
    bool (*coap_IsWaiting)() = answers<false>;
    // Whether the look-up of its name is still under way; it is begun if need be. Until then the
    // next call answers false.
    bool (*coap_IsResolving)(const char* uri) = answers<false>;
    bool (*coap_ResolveUriAddress)(const char* uri, Address* out) = answers<false>;
    int (*coap_AddEndpointPath)(const char* path) = answers<0>;
    int (*coap_RemoveEndpointPath)(const char* path) = answers<0>;
    void (*coap_SetTraceLevel)(int level) = does_nothing;

    // Over all sessions of the calling agent.
    int (*DtlsLevel_GetAlertCount)() = answers<0>;
    void (*DtlsLevel_ResetAlertCount)() = does_nothing;
    void (*DtlsLevel_FreeTaskSessions)() = does_nothing;

    void (*Lwm2mCore_FormatUriOfAddress)(char* out, std::size_t size,
                                         const Address* address) = does_nothing;
    const char* (*Lwm2mCore_FormatAddressText)(const Address* address) = [](const Address*) {
        return "";
    };
};

// An account as the factory gives it.
struct BootstrapInformation {
    char uri[256];
    bool is_bootstrap_server;
    std::int32_t security_mode;
    char identity[129];
    std::uint8_t secret_key[128];
    std::int32_t secret_key_length;
    std::int32_t server_id;  // for the Security object
    std::int32_t hold_off_seconds;
    std::int32_t short_server_id;
    std::int32_t lifetime;
    std::int32_t default_min_period;
    std::int32_t default_max_period;
    std::int32_t disable_timeout;
    std::uint8_t notification_storing;
    char binding[10];
};

// Registration and bootstrap.
struct ServerHooks {
    int (*Lwm2m_UpdateRegistrationState)(Lwm2mCoreContext* context) = answers<0>;
    void (*Lwm2m_BootstrapProcess)(Lwm2mCoreContext* context) = does_nothing;
    // -1, with the flag clear, when there is no server.
    int (*Lwm2m_IsAnyServerActive)(Lwm2mCoreContext* context, bool* is_active) = answers<kFailed>;
    void (*Lwm2m_RegisterBootstrapEndpoint)(Lwm2mCoreContext* context) = does_nothing;
    // `failures` is for `Lwm2mCore_CheckDirectoryStructure`.
    int (*BootstrapInformation_Apply)(Lwm2mCoreContext* context,
                                      const BootstrapInformation* information,
                                      ListHead* failures) = answers<0>;
    int (*brant_lwm2m_utils_urc_srv)(const char* text, int short_server_id) = answers<0>;
};

// What `kSrvInfoInd` and `kDeregisteredInd` tell of a server.
enum ServerEvent : std::uint8_t {
    kNoServerEvent = 0,
    kBootstrappingEvent = 1,
    kBootstrappedEvent = 2,
    kRegisteringEvent = 3,
    kRegisteredEvent = 4,
    kDeregisteringEvent = 5,
    kDeregisteredEvent = 6,
    kSuspendingEvent = 7,
    kSuspendedEvent = 8,
    kReregisterEvent = 9,
    kUpdateDueEvent = 10,
};
// Their record.
struct ServerNotice {
    std::uint16_t event;
    std::uint16_t short_server_id;
};
static_assert(sizeof(ServerNotice) == 4);

// The record of `kInfoInd`.
struct InfoNotice {
    enum Kind : std::uint8_t { kReboot = 1, kExecuted = 2 };
    std::uint8_t kind = 0;
    std::uint32_t value = 0;  // of the kinds 0 and 1; a reboot's delay in milliseconds
    ResourcePath path = {};   // of `kExecuted`
    std::uint32_t unused = 0;
};
static_assert(sizeof(InfoNotice) == 20);

enum SessionParameter : int {
    kSessionApnClass = 0,
    kSessionLeadSeconds = 1,  // how long before it is due a message is announced to the host
};

// The calling agent's state machine.
struct SessionHooks {
    bool (*brant_lwm2m_sm_exists)() = answers<false>;
    bool (*brant_lwm2m_sm_may_run)() = answers<true>;
    bool (*brant_lwm2m_sm_dereg_pending)() = answers<false>;
    bool (*brant_lwm2m_sm_can_transmit)() = answers<true>;
    int (*brant_lwm2m_sm_get_param)(int parameter, int* out) = answers<kFailed>;
    // `server` may be null.
    int (*brant_lwm2m_send_srv_info)(const Server* server, ServerEvent event) = answers<kFailed>;
};

// Keeps the accounts' secret keys, so that their files only name them.
struct KeyHooks {
    // Answers the name, which begins with `prefix`; "" when it fails. Null: there is no store.
    std::string (*store)(const std::string& prefix, std::span<const std::uint8_t> key) = nullptr;
    std::string (*load)(const std::string& name) = [](const std::string&) {
        return std::string();
    };  // "": there is none
    // False: the key is gone for good. One that cannot be read just now is still there.
    bool (*has)(const std::string& name) = [](const std::string&) { return true; };
    // Removes the others that begin with `prefix`.
    void (*keep_only)(const std::string& prefix,
                      const std::vector<std::string>& names) = does_nothing;
};

void register_transport(const TransportHooks& hooks);
void register_servers(const ServerHooks& hooks);
void register_session(const SessionHooks& hooks);

void register_keys(const KeyHooks& hooks);

const TransportHooks& transport();
const ServerHooks& servers();
const SessionHooks& session();
const KeyHooks& keys();

// Posts the primitive, without a record, to the calling agent. False also when that has no state
// machine or no queue.
bool tell_session(std::uint8_t primitive);

}  // namespace lwm2m
