// The command thread, its state machines, and what they call.
#pragma once

#include <optional>

#include "dataservices/netmgr/calls/state.h"
#include "dataservices/netmgr/util/ds_cmdq.h"
#include "platform/modem/idl/nipd.h"

// Of a call at the modem, a family of one of its four links. Each of its users has a state of its
// own, `netmgr::Call::state`.
enum netmgr_state : int {
    NETMGR_STATE_INITED = 0,
    NETMGR_STATE_COMING_UP = 1,
    NETMGR_STATE_UP = 2,
    NETMGR_STATE_GOING_DOWN = 3,
};

enum netmgr_event : std::uint8_t {
    NETMGR_PCX_MSG_CMD = 0,
    NETMGR_CALL_CONNECT_CMD = 1,
    NETMGR_CALL_DISCONNECT_CMD = 2,
    NETMGR_WDS_CONNECTED_EV = 3,
    NETMGR_WDS_DISCONNECTED_EV = 4,
};

struct netmgr_cmd {
    enum Type : std::uint8_t {
        kWdsIndication = 1,
        kResponse = 2,
        kNipdIndication = 3,
        kLeave = 4,        // ends a family of this link object alone; the link's state stays
        kServiceGone = 5,  // the client's server has gone, and the call with it
    };

    ds_cmd header;
    netmgr_cmd* self;
    netmgr_event event;
    std::uint8_t link_id;
    std::uint8_t instance;
    Type type;  // of a `NETMGR_PCX_MSG_CMD`
    // The object may be gone when the command runs; the command is dropped then.
    netmgr_link_info* link;
    std::uint32_t link_serial;
    pcx_client_handle client;
    std::uint32_t message;
    union {
        wds_event_report_ind report;
        wds_packet_service_ind status;
        wds_start_resp started;
        pcx_result_resp answered;
    };
    dss_payload downlink;         // non-IP data; freed with the command
    std::uint32_t charged_bytes;  // its share of the room for waiting non-IP data
};

// These answer 0 or -1, and need no lock.
int netmgr_exec_init();
netmgr_cmd* netmgr_exec_get_cmd();
int netmgr_exec_put_cmd(netmgr_cmd* command);  // takes it over, unless it fails
void netmgr_exec_release_cmd(netmgr_cmd* command);
int netmgr_exec_deinit();
int netmgr_exec_wait();

// The transitions' work; they answer the next state. `client` is the WDS client of a family.
int netmgr_iface_config_bringup(pcx_client_handle client, netmgr_link_info* link);
int netmgr_iface_reconfig_bringup(pcx_client_handle client, netmgr_link_info* link);
int netmgr_iface_config_bringdown(pcx_client_handle client, netmgr_link_info* link, bool clear);

// A message of the modem; 0 or -1.
int netmgr_pcx_wds_ind(netmgr_cmd& command);
int netmgr_pcx_async_ind(netmgr_cmd& command);
int netmgr_pcx_nipd_ind(netmgr_cmd& command);

namespace netmgr {

struct ReleaseCommand {
    void operator()(netmgr_cmd* command) const { netmgr_exec_release_cmd(command); }
};
using Command = std::unique_ptr<netmgr_cmd, ReleaseCommand>;

// Both are null without memory. A message needs no lock; an input goes to the family's machine.
Command new_message(netmgr_cmd::Type type, netmgr_link_info& link, pcx_client_handle client,
                    std::uint32_t message);
Command new_input(netmgr_event event, netmgr_link_info& link, Family family);
bool post(Command command);

// False when too much non-IP data waits: the network may send faster than a client takes it.
bool make_room_for_downlink(netmgr_cmd& command, std::uint32_t length);

// A call that has not settled by then is ended without the modem's word.
void limit(Call& call, std::uint32_t seconds);
void watch_limits();  // after a call has settled

// The family that this client of WDS or NIPD serves, while it is called.
std::optional<Family> family_of(const netmgr_link_info& link, pcx_client_handle client);

// Keeps the modem's reason for the handle, unless it is of an unknown type.
void store_reason(netmgr_hndl& handle, Family family, const wds_end_reason& reason);

// `link` takes over what `source` knows of their common call.
void take_settings_of(netmgr_link_info& link, const netmgr_link_info& source, Family family);
// The same, and its client hears that the call is up.
void share_call(netmgr_link_info& link, const netmgr_link_info& source, Family family,
                bool reconfigured);

}  // namespace netmgr
