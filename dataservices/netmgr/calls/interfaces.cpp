// A family comes up, changes or goes down: the stack's interface follows, then the clients.
#include <algorithm>
#include <cstring>

#include "dataservices/netmgr/calls/exec.h"
#include "dataservices/netmgr/util/stm2.h"
#include "dataservices/netservice/iface/iface.h"
#include "dataservices/netservice/port/port.h"

using namespace netmgr;

namespace {

// The stack's lock is never awaited with the service lock held: a sender of non-IP data may have
// the one and want the other. Only this thread frees link objects, so they are still there after.
int clear_interface(const netmgr_link_info& link, Family family) {
    if (family == kNonIp) return 0;
    Unlocked unlocked;
    return family == kIpv4 ? net_if_clear_ipv4(link.device_name())
                           : net_if_clear_ipv6(link.device_name());
}

template <class Address>
Address address_in(const dss_address& record) {
    Address address;
    std::memcpy(&address, record.bytes, sizeof address);
    return address;
}

int set_interface(const netmgr_link_info& link, Family family) {
    if (family == kNonIp) return 0;
    const Call& call = link.calls[family];
    const netmgr_addr_info& given = call.addresses;
    if (!given.interface.valid) return net::kBadAddress;
    const char* first = kDeviceNames[order_calls(link.id)];
    Unlocked unlocked;
    net::prefer(first);
    if (family == kIpv6) {
        return net_if_apply_ipv6(link.device_name(), address_in<ip6_addr>(given.interface),
                                 call.mtu);
    }
    return net_if_apply_ipv4(link.device_name(), {address_in<ip_addr>(given.interface), given.mask,
                                                  address_in<ip_addr>(given.gateway), call.mtu});
}

bool configure(const netmgr_link_info& link, Family family, bool again) {
    if (again && clear_interface(link, family) != 0) {
        MSG(kMsgError, "Failed to clear link[%d] to re-configure IP family[%d]", link.id, family);
        return false;
    }
    if (set_interface(link, family) == 0) {
        MSG(kMsgHigh, "Successfully configured the link[%d] to bring-up IP family[%d]", link.id,
            family);
        return true;
    }
    if (again) {
        MSG(kMsgError, "Failed to re-configure link[%d] to bring-up IP family[%d]", link.id,
            family);
    } else {
        MSG(kMsgError, "Failed to configure link[%d] to bring-up IP family[%d]", link.id, family);
    }
    return false;
}

std::optional<Family> called_family(const netmgr_link_info& link, pcx_client_handle client) {
    const auto family = family_of(link, client);
    if (!family) {
        MSG(kMsgError, "Invalid handle[%p] or call mode[%d] for link[%d]", client, link.call_mode(),
            link.id);
    }
    return family;
}

int bring_up(pcx_client_handle client, netmgr_link_info& link, bool again) {
    const auto family = called_family(link, client);
    if (!family) return NETMGR_STATE_INITED;
    // This link's call has ended meanwhile. The interface may be that of the next one already.
    if (!link.calls[*family].is_user()) return kStmSameState;
    if (!again && link.is_up(*family)) return NETMGR_STATE_UP;  // with another user of the call
    if (configure(link, *family, again)) {
        for (netmgr_link_info* user : users(link.id, *family)) {
            share_call(*user, link, *family, again);
        }
        join_family(link.id, *family);
        return NETMGR_STATE_UP;
    }
    // `link` is named apart: it counts as a user no longer once its end has been reported.
    const int id = link.id;
    forget_call(link, *family);
    for (netmgr_link_info* user : users(id, *family)) forget_call(*user, *family);
    return NETMGR_STATE_INITED;
}

}  // namespace

void netmgr::take_settings_of(netmgr_link_info& link, const netmgr_link_info& source,
                              Family family) {
    link.calls[family].mtu = source.calls[family].mtu;
    link.calls[family].addresses = source.calls[family].addresses;
    link.technology = source.technology;
}

void netmgr::share_call(netmgr_link_info& link, const netmgr_link_info& source, Family family,
                        bool reconfigured) {
    take_settings_of(link, source, family);
    Call& call = link.calls[family];
    if (call.state != Call::kGoingDown) call.state = Call::kUp;
    if (!reconfigured) link.was_cut = false;
    watch_limits();
    queue_event(*link.owner, reconfigured                ? DSS_EVT_NET_RECONFIGURED
                             : link.is_up(other(family)) ? DSS_EVT_NET_NEWADDR
                                                         : DSS_EVT_NET_IS_CONN);
}

int netmgr_iface_config_bringup(pcx_client_handle client, netmgr_link_info* link) {
    return bring_up(client, *link, false);
}

int netmgr_iface_reconfig_bringup(pcx_client_handle client, netmgr_link_info* link) {
    return bring_up(client, *link, true);
}

int netmgr_iface_config_bringdown(pcx_client_handle client, netmgr_link_info* link, bool clear) {
    const auto family = called_family(*link, client);
    if (!family) return NETMGR_STATE_INITED;
    if (clear) clear_interface(*link, *family);
    forget_call(*link, *family);
    return NETMGR_STATE_INITED;
}
