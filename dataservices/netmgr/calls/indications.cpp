// What the modem reports about a call: its addresses, its end, its counters and non-IP data.
#include <algorithm>
#include <cstring>

#include "dataservices/netmgr/calls/exec.h"

using namespace netmgr;

namespace {

template <std::size_t Size>
bool take(dss_address& to, bool present, const std::uint8_t (&bytes)[Size]) {
    if (!present) return false;
    to = {.valid = 1, .bytes = {}};
    std::ranges::copy(bytes, to.bytes);
    return true;
}

bool take(dss_address& to, std::uint32_t& prefix, bool present, const wds_ipv6_address& address) {
    if (present) prefix = address.prefix;
    return take(to, present, address.address);
}

bool take_address(netmgr_addr_info& to, Family family, const wds_packet_service_ind& in,
                  const std::optional<wds_ipv6_address>& queried) {
    if (family == kIpv4) return take(to.interface, in.address_present, in.address);
    return take(to.interface, to.mask, in.address6_present, in.address6) ||
           (queried && take(to.interface, to.mask, true, *queried));
}

bool take_gateway(netmgr_addr_info& to, Family family, const wds_packet_service_ind& in) {
    if (family == kIpv6)
        return take(to.gateway, to.gateway_prefix, in.gateway6_present, in.gateway6);
    if (in.mask_present) std::memcpy(&to.mask, in.mask, sizeof to.mask);
    return take(to.gateway, in.gateway_present, in.gateway);
}

void take_name_servers(netmgr_link_info& link, Family family, const wds_packet_service_ind& in) {
    netmgr_addr_info& to = link.calls[family].addresses;
    if (!take(to.primary_dns, in.primary_dns_present, in.primary_dns) &&
        !take(to.primary_dns, in.primary_dns6_present, in.primary_dns6)) {
        MSG(kMsgHigh, "Primary DNS address undefined for link info[%p]", &link);
    }
    if (!take(to.secondary_dns, in.secondary_dns_present, in.secondary_dns) &&
        !take(to.secondary_dns, in.secondary_dns6_present, in.secondary_dns6)) {
        MSG(kMsgHigh, "Secondary DNS address undefined for link info[%p]", &link);
    }
}

bool has_changed(const wds_packet_service_ind& in, wds_changed what) {
    return in.changed_present && (in.changed & what) != 0;
}

bool take_settings(netmgr_link_info& link, Family family, const wds_packet_service_ind& in) {
    Call& call = link.calls[family];
    std::optional<wds_ipv6_address> queried;
    if (family == kIpv6 && !query_ipv6_address(link, call.wds, &queried)) {
        MSG(kMsgError, "Failed to query the modem information for link_id[%d]!", link.id);
    }
    if (has_changed(in, kWdsMtuChanged)) {
        call.mtu = in.mtu_present ? in.mtu : 0;
        if (!in.mtu_present) {
            MSG(kMsgError, "MTU size information undefined for link info[%p]", &link);
            return false;
        }
    }
    if (has_changed(in, kWdsFamilyChanged) && !in.family_present) {
        MSG(kMsgError, "IP family information undefined for link info[%p]", &link);
        return false;
    }
    if (has_changed(in, kWdsAddressChanged) && !take_address(call.addresses, family, in, queried)) {
        MSG(kMsgError, "Modem iface IP address undefined for link info[%p]", &link);
        return false;
    }
    if (has_changed(in, kWdsGatewayChanged) && !take_gateway(call.addresses, family, in)) {
        MSG(kMsgError, "Gateway IP address undefined for link info[%p]", &link);
        return false;
    }
    if (has_changed(in, kWdsDnsChanged)) take_name_servers(link, family, in);
    return true;
}

bool take_non_ip_mtu(netmgr_link_info& link, const wds_packet_service_ind& in) {
    const std::uint32_t most = query_non_ip_size(link);
    if (!has_changed(in, kWdsMtuChanged) || !in.mtu_present) {
        MSG(kMsgError,
            "NIPD MTU not available since MTU mask is not set for link id[%d], link info [0x%x]",
            link.id, err_word(&link));
        return false;
    }
    link.calls[kNonIp].mtu = std::min(in.mtu, most);
    return true;
}

// The modem tells every user of a call. Who knows it from another user already needs no command.
bool connected(netmgr_link_info& link, Family family, wds_packet_service_ind& in) {
    Call& call = link.calls[family];
    if (!call.is_user()) return false;
    const auto [mtu, addresses] = std::pair(call.mtu, call.addresses);
    const bool is_taken =
        family == kNonIp ? take_non_ip_mtu(link, in) : take_settings(link, family, in);
    if (!is_taken || !call.is_user()) return false;  // it may have been ended meanwhile
    link.technology = in.technology_present ? in.technology : kUnknownTechnology;
    const bool is_up = link.is_up(family);
    if (is_up && !in.connection.reconfigured && mtu == call.mtu && addresses == call.addresses) {
        return true;
    }
    // The interface's address may come in a report of its own, behind that of the name servers.
    if (family != kNonIp && !call.addresses.interface.valid) return true;
    in.connection.reconfigured = is_up;
    for (netmgr_link_info* user : users(link.id, family)) take_settings_of(*user, link, family);
    Command command = new_input(NETMGR_WDS_CONNECTED_EV, link, family);
    if (command != nullptr) command->status = in;
    return post(std::move(command));
}

bool disconnected(netmgr_link_info& link, Family family, const wds_packet_service_ind& in) {
    if (in.reason_present) store_reason(*link.owner, family, in.reason);
    if (!link.is_up(other(family))) link.technology = kUnknownTechnology;
    link.calls[family].mtu = 0;
    return end_call(link, family);
}

bool status_changed(netmgr_link_info& link, pcx_client_handle client, wds_packet_service_ind& in) {
    const auto family = family_of(link, client);
    // A client serves one start, so an end that overtakes its answer is the end of that start.
    const bool is_early =
        family && link.calls[*family].start && in.connection.status != kWdsDisconnected;
    if (!family || is_early ||
        (*family != kNonIp && in.family_present && in.family != kVersions[*family])) {
        MSG(kMsgHigh, "Invalid handle in packet status indication for link[%d]/handle[%p]", link.id,
            client);
        return false;
    }
    if (in.connection.status == kWdsDisconnected) return disconnected(link, *family, in);
    if (in.connection.status == kWdsConnected) return connected(link, *family, in);
    MSG(kMsgHigh, "Ignoring connection status[%d] received for link_id[%d]", in.connection.status,
        link.id);
    return true;
}

// Every user of a call is told its totals; they are kept when the last one is.
void counters_reported(const netmgr_link_info& link, pcx_client_handle client,
                       const wds_event_report_ind& in) {
    const auto family = family_of(link, client);
    if (family && link.calls[*family].is_user() && netmgr_link_refs(link.id, *family) == 1) {
        save_statistics(link, *family, statistics_of(in));
    }
}

}  // namespace

int netmgr_pcx_wds_ind(netmgr_cmd& command) {
    netmgr_link_info& link = *command.link;
    if (command.message == kWdsEventReport) {
        counters_reported(link, command.client, command.report);
    } else if (command.message != kWdsPacketService) {
        MSG(kMsgHigh, "Ignoring WDS indication[%d] received for link_info[%p]", command.message,
            &link);
    } else if (!status_changed(link, command.client, command.status)) {
        MSG(kMsgError,
            "Net manager packet service indication processing failed for link info[%p]/handle[%p]!",
            &link, command.client);
        return -1;
    }
    return 0;
}

int netmgr_pcx_nipd_ind(netmgr_cmd& command) {
    if (command.message != kNipdDownlink) {
        MSG(kMsgHigh, "Ignoring NIPD indication[%d] received for link info[%p]", command.message,
            command.link);
        return 0;
    }
    queue_event(*command.link->owner, DSS_EVT_NIPD_DL_DATA_E, std::exchange(command.downlink, {}));
    return 0;
}
