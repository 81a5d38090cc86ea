// The manager's side of five modem services: WDS (calls), NIPD (non-IP data), DFS (filters), WDA
// (the links' data format) and DPM (the data port). A request that fails is logged here and answers
// false. Indications and the answers to a start or stop come back as commands (exec.h).
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "core/mproc/pcx/client.h"
#include "dataservices/netmgr/calls/records.h"
#include "platform/modem/idl/wds.h"

struct netmgr_link_info;

int netmgr_dpm_init();  // the port and its data format follow, also after each restart
int netmgr_pcx_init();

namespace netmgr {

struct Call;
using Link = netmgr_link_info;

// ---- Clients. Closing takes one that is not open too.

bool open_wds_client(Link& link, Call& call);
bool open_dfs_client(Link& link, Call& call, std::uint32_t wait_ms);
bool open_nipd_client(Link& link);
// Without its service a client's call has ended; the modem tells nobody.
void end_with_service(const pcx::Client& client, Link& link);
void close_client(pcx::Client& client, int link);
void close_dfs_client(pcx::Client& client, int link);

// ---- Calls

// Both note their transaction in the call.
bool send_start(Link& link, Call& call, wds_start_req& request);
bool send_stop(Link& link, Call& call);
void abort_start(Link& link, Call& call);  // its answer counts no longer

bool query_statistics(int link, const pcx::Client& wds, dss_statistics* out);
bool query_profile(const pcx::Client& wds, std::uint16_t index, wds_read_profile_resp* out);
bool query_bearer(int link, const pcx::Client& wds, std::uint32_t* number);
bool query_ipv6_address(const Link& link, const pcx::Client& wds,
                        std::optional<wds_ipv6_address>* first);
bool send_transfer_status(int link, const pcx::Client& wds, unsigned status);

// Of a report or an answer; what it lacks is 0.
template <class Message>
dss_statistics statistics_of(const Message& in) {
    return {in.packets_sent,   in.packets_received, in.bytes_sent,
            in.bytes_received, in.sent_dropped,     in.received_dropped};
}

// ---- Filters and non-IP data

bool bind_dfs(const Link& link, const Call& call, std::uint32_t version);
// The service forgets them when it restarts.
bool add_filters(Link& link, Call& call, const dss_add_filters& request,
                 dss_added_filters* response);
bool remove_filters(Link& link, Call& call, const dss_remove_filters& request);

bool register_for_downlink(const Link& link);
bool bind_nipd(const Link& link);
std::uint32_t query_non_ip_size(
    const Link& link);  // what a message holds, when the modem is silent
// 0, -1 or `kNetmgrFlowSuspended`.
int send_uplink(int link, const pcx::Client& nipd, std::span<const std::uint8_t> data,
                bool is_exception);

// ---- The format of the links' data

// False when the modem has not opened the port, or not set its format, in time.
bool await_ports(std::uint32_t timeout_ms);

}  // namespace netmgr
