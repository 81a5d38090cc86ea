// The mobile access point. While a host is on the USB cable it is enabled: the host gets an address
// and, with the setting Autoconnect, a data call of each family with NAT and names.
//
//     task.cpp      the commands, and the cable, which is the one client of this firmware
//     clients.cpp   the clients' requests, and what they are told
//     calls.cpp     enabling, and the two calls with their retries
//     network.cpp   whether the modem has service
//     sharing.cpp   what a call means for NAT, names and the IPv6 pass-through
//
// Everything happens in the task `mobap_task`, and so do the clients' callbacks.
#pragma once

#include <cstdint>

#include "dataservices/netmgr/calls/records.h"

void mobap_enter_hooks();  // of NAT, the DHCP server and the DNS proxy; before the stack starts
void mobap_task_init();    // start-up row `mobap`
void mobap_task_entry();   // start-up row `mobap_task`

// For whoever has opened the USB network function's control stream. True: it is a standard
// Ethernet function, and the manager follows its DTR from now on.
bool mobap_register_ecm_port(std::int16_t stream);

// ---- Clients

enum mobap_command_id : std::uint8_t {
    MOBAP_MOBILEAP_ENABLE_REQ_EVT = 1,
    MOBAP_MOBILEAP_DISABLE_REQ_EVT = 4,
    MOBAP_MOBILEAP_BRING_UP_WWAN_REQ_EVT = 7,  // the value is a `mobap_family`; 0 is IPv4
    MOBAP_MOBILEAP_TEAR_DOWN_WWAN_REQ_EVT = 10,
    MOBAP_MOBILEAP_SET_AUTOCONNECT_REQ_EVT = 25,
    MOBAP_MOBILEAP_GET_AUTOCONNECT_REQ_EVT = 28,
    MOBAP_MOBILEAP_SET_ROAMING_REQ_EVT = 29,
    MOBAP_MOBILEAP_GET_ROAMING_REQ_EVT = 31,
    MOBAP_MOBILEAP_SET_DMZIP_REQ_EVT = 33,  // the value is an `ip_addr` of the DHCP pool
    MOBAP_MOBILEAP_DELETE_DMZIP_REQ_EVT = 35,

    // The manager's own.
    MOBAP_PCX_NAS_IN_SERVICE_EVT = 37,
    MOBAP_HBX_EVT = 38,
    MOBAP_DTR_CHANGE_EVT = 39,
    MOBAP_PCX_NAS_IND_EVT = 40,
    MOBAP_DSS_IND_EVT = 41,
    kMobapRetryIpv4 = 42,
    kMobapRetryIpv6 = 43,
};

enum mobap_family : std::uint32_t { kMobapIpv4 = 1, kMobapIpv6 = 2 };

struct mobap_request {
    std::uint32_t handle = 0;  // from the answer to the enable request; all others need it
    std::uint32_t value = 0;
};

enum mobap_message_id : std::uint8_t {
    kMobapEnableResponse = 2,  // the value is the handle
    kMobapStatus = 3,          // 1 enabled, 2 disabled
    kMobapDisableResponse = 5,
    kMobapBringUpResponse = 8,  // the value of this and the next three is a `mobap_wwan_status`
    kMobapWwanStatus = 9,
    kMobapTearDownResponse = 11,
    kMobapTornDown = 12,  // in place of the status, for the client that has asked for it
    kMobapSetAutoconnectResponse = 26,
    kMobapGetAutoconnectResponse = 27,
    kMobapSetRoamingResponse = 30,
    kMobapGetRoamingResponse = 32,
    kMobapSetDmzResponse = 34,
    kMobapDeleteDmzResponse = 36,
};

// Of IPv4; those of IPv6 are 6 more.
enum mobap_wwan_status : std::uint32_t {
    kMobapConnecting = 1,
    kMobapConnectingFailed,
    kMobapConnected,
    kMobapDisconnecting,
    kMobapDisconnectingFailed,
    kMobapDisconnected,
};

enum mobap_error : std::uint32_t {
    kMobapNoError = 0,
    kMobapInternal = 3,
    kMobapWrongHandle = 9,
    kMobapNoService = 13,  // or roaming, which is not allowed
    kMobapNotNow = 26,
    kMobapWrongFamily = 64,
};

struct mobap_message {
    std::uint32_t result = 0;  // 1: it has failed
    mobap_error error = kMobapNoError;
    std::uint32_t value = 0;
    bool has_reason = false;
    dss_end_reason reason{};
};

using mobap_client_callback = void (*)(mobap_message_id id, const mobap_message& message,
                                       std::uint32_t client);

// For five clients, for good. The first call reads the settings and switches the DHCP server on.
[[nodiscard]] bool mobap_client_reg_cb(mobap_client_callback callback, std::uint32_t* client);

void mobap_send_cmd(mobap_command_id id, const mobap_request& request, std::uint32_t client);
