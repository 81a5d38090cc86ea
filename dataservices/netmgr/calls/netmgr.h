// The data-call manager: starts and stops calls at the modem, puts their addresses on the stack's
// interfaces and tells its clients. Its one caller is the DSS service (`dataservices/iot_app/dss`).
//
// The way through the folder: a client's thread sets parameters (parameters.cpp) and sends the
// start or stop (service.cpp, links.cpp). The modem's answers and indications become commands
// (modem_*.cpp) for the thread "netmgr_cmdq" and its state machines (exec.cpp). There they change
// the call (responses.cpp, indications.cpp) and the interface (interfaces.cpp), and the clients
// hear of it (events.cpp). What all of them share stands in state.h.
//
// Who uses a call holds it: handles with the same APN and family share one, and it ends with its
// last user. A start ends in an event, up or down, within two minutes, and a stop within ten
// seconds, whatever the modem does. A start while the handle's call goes down is carried out behind
// that. Counts belong to an APN and family. Of a dual-stack call, a family that the network refuses
// or ends is asked for again while the other one is up.
//
// The calls answer 0 or -1. They may wait for the modem, up to ten seconds a request.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"
#include "core/mproc/pcx/pcx.h"
#include "dataservices/netmgr/calls/records.h"

// The body of the start-up task `netmgr_dss`. It registers `requests` for the data-call requests of
// modules and calls `ready`. A start waits for the modem's data port, ten seconds at most.
void netmgr_dss(kron_dxi_handler requests, void (*ready)());

// Callbacks run in the manager's thread, in the order of their events and with no lock held: they
// may call anything here.
struct dss_client_rec {
    dss_handle handle;  // filled in here
    dss_callback callback;
    void* user_data;
    dss_callback nipd_callback;  // takes the non-IP data when there is one
    void* nipd_user_data;
};
static_assert(sizeof(dss_client_rec) == 20);

struct netmgr_handle_request {
    dss_client_rec* client;  // from the default heap; the manager's when a handle comes of it
    dss_handle handle;       // out
};

inline constexpr unsigned kNetmgrHandles = 20;
inline constexpr unsigned kNetmgrKeptForFirmware = 4;  // customer modules hold the others at most

int netmgr_service_get_data_srvc_hndl(netmgr_handle_request* request);
// Ends the handle's call. No event follows; a callback that runs is waited for, up to two seconds.
int netmgr_service_rel_data_srvc_hndl(dss_handle handle);

int netmgr_service_set_data_call_param(dss_handle handle, unsigned parameter,
                                       const dss_value* value);
// The outcome of both is an event.
int netmgr_service_start_data_call(dss_handle handle);
int netmgr_service_stop_data_call(dss_handle handle);

// ---- Also without a call

// Of all calls to the handle's APN so far.
int netmgr_service_get_pkt_stats(dss_handle handle, dss_statistics* out);

struct netmgr_reason_request {
    dss_end_reason reason;  // out
    unsigned family;        // a `dss_family_index`
};
int netmgr_service_get_call_end_reason(dss_handle handle, netmgr_reason_request* request);

int netmgr_nipd_register_callback(dss_handle handle, dss_callback callback, void* user_data);

// ---- While the call is up. `family` is a `dss_ip_version`.

int netmgr_service_reset_pkt_stats(dss_handle handle);
int netmgr_service_get_current_data_bearer_tech(dss_handle handle, std::uint32_t* out);
int netmgr_service_get_call_tech(dss_handle handle, std::uint8_t* out);
int netmgr_service_get_device_name(dss_handle handle, char* buffer, int length);
int netmgr_service_get_pcx_port_name(dss_handle handle, char* buffer, int length);
int netmgr_service_get_ip_addr_count(dss_handle handle, std::uint32_t* out);
int netmgr_service_get_ip_addr(dss_handle handle, netmgr_addr_info* records, int count);
int netmgr_service_get_ip_addr_per_family(dss_handle handle, netmgr_addr_info* record,
                                          unsigned family);
int netmgr_service_get_link_mtu(dss_handle handle, std::uint32_t* out);
int netmgr_service_get_link_mtu_per_family(dss_handle handle, unsigned family, std::uint32_t* out);
int netmgr_service_add_mo_exception_ipdata_filters(dss_handle handle,
                                                   const dss_add_filters* request,
                                                   dss_added_filters* response);
int netmgr_service_remove_mo_exception_ipdata_filters(dss_handle handle,
                                                      const dss_remove_filters* request);
int netmgr_service_set_data_transfer_status(dss_handle handle, unsigned status);

inline constexpr int kNetmgrFlowSuspended = -2;
int netmgr_service_nipd_send(dss_handle handle, const void* data, std::uint32_t length,
                             unsigned exception);

// ---- For other users of the modem's packet-data service

// A client that is bound to the port's channel of the multiplexer; a `pcx_result`.
std::int32_t pcx_client_wds_init_instance(const char* port, pcx_service_object service,
                                          std::uint32_t instance, pcx_client_ind_cb indication,
                                          void* data, pcx_os_params* params,
                                          std::uint32_t timeout_ms, pcx_client_handle* out);
