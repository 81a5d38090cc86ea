/*
 * Connects the host to a data call when it comes up and detaches it when it ends. share enters the
 * call's name servers on its link, updates the DNS proxy, then sets NAT for IPv4 or the bridge for
 * IPv6; stop_sharing undoes this but lets the entered servers stay. Both read the calls' present
 * addresses, so they must run after the call's state has changed.
 */
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/mobileap/manager/inner.h"
#include "dataservices/netservice/dns/dns.h"
#include "dataservices/netservice/dnsproxy/dnsproxy.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/nat/nat.h"

namespace mobap {
namespace {

// Equality covers the link and the whole text array, so the array starts zeroed and the same
// address on another link is a different server.
struct Server {
    const net_if* link = nullptr;  // null: none
    std::array<char, net::kIpv6TextSize + net::kNameSize> text{};

    bool operator==(const Server&) const = default;
};
using Servers = std::array<Server, 2>;

// Only what is recorded here is ever deleted, so servers set by others stay.
std::array<Servers, 2> added;  // IPv4 first

sock::Family stack_family(mobap_family family) {
    return family == kMobapIpv4 ? sock::kInet : sock::kInet6;
}

// Callers use the result unchecked and rely on rmnet_data0 being there.
net_if* link_of(mobap_family family) {
    char name[net::kNameSize] = "";
    dxi_DSS_Get_Device_Name(call_of(family), name, sizeof name);
    net_if* link = net_if_find_by_name(name);
    return link != nullptr ? link : net_if_find_by_name("rmnet_data0");
}

Server server_at(const dss_address& address, mobap_family family, const net_if* link) {
    Server server;
    char* text = server.text.data();
    if (!address.valid ||
        !net::inet_ntop(stack_family(family), address.bytes, text, net::kIpv6TextSize)) {
        return {};
    }
    // A link-local address means nothing without its link, so the text becomes, for example,
    // fe80::1%rmnet_data0.
    if (family == kMobapIpv6 && std::bit_cast<ip6_addr>(address.bytes).is_link_local()) {
        std::strcat(std::strcat(text, "%"), link->name);
    }
    server.link = link;
    return server;
}

void delete_server(const Server& server) {
    // Slots are looked up anew by text, since none is remembered.
    std::uint32_t slot;
    if (server.link != nullptr &&
        dxi_Net_DNSc_Get_Server_Index(server.text.data(), &slot, server.link->name) == 0) {
        dxi_Net_DNSc_Del_Server_on_iface(slot, server.link->name);
    }
}

// For clients that resolve names without servers of their own. They stay after their call, since
// such clients may have come to rely on them, and go when others want their places.
void mobap_add_dns_servers(mobap_family family, const net_if* link, const Servers& wanted) {
    Servers& ours = added[family == kMobapIpv6];
    // With A and B recorded and B and C wanted, A goes first and frees the place that C then
    // takes.
    for (Server& old : ours) {
        if (std::ranges::count(wanted, old) == 0) delete_server(std::exchange(old, {}));
    }
    for (const Server& server : wanted) {
        if (server.link == nullptr) continue;
        // Recorded servers are added again too, as others may have taken their places since the
        // last call.
        const int result =
            dxi_Net_DNSc_Add_Server_on_iface(server.text.data(), dns::kAnySlot, link->name);
        const bool is_there = result == 0 || result == dns::kAlreadyThere;
        // There is a free entry: after the loop above, ours holds only wanted servers, at most
        // two, and this one is not among them.
        if (is_there && std::ranges::count(ours, server) == 0) {
            *std::ranges::find(ours, Server{}) = server;
        }
    }
}

void leave_servers(mobap_family family) {
    for (const Server& server : added[family == kMobapIpv6]) {
        if (server.link != nullptr) dns_leave_server(server.text.data(), server.link->name);
    }
}

bool has_servers(mobap_family family, const net_if* link) {
    dxi_ip_address all[DNS_SLOTS] = {};
    dxi_Net_DNSc_Get_Server_List_on_iface(all, link->index());
    return std::ranges::count(all, stack_family(family), &dxi_ip_address::family) != 0;
}

std::optional<netmgr_addr_info> addresses_of(mobap_family family) {
    netmgr_addr_info info{};
    const std::uint8_t version = family == kMobapIpv4 ? kDssIpv4 : kDssIpv6;
    if (dxi_DSS_Get_IP_Addr_per_family(call_of(family), &info, version) != kDssOk) return {};
    return info;
}

// The first ones of each family, then the second ones.
dns::Servers servers_of(std::initializer_list<mobap_family> families) {
    dns::Servers all;
    for (const auto server : {&netmgr_addr_info::primary_dns, &netmgr_addr_info::secondary_dns}) {
        for (const mobap_family family : families) {
            const dss_address one = addresses_of(family).value_or(netmgr_addr_info{}).*server;
            if (one.valid) all.add(stack_family(family), one.bytes);
        }
    }
    return all;
}

// The host's names are looked up with the calls' own servers, whatever others have set for the
// link. Those of either family know the addresses of both: a network may name only the ones, and
// the others may be silent.
void serve_names(mobap_family family, mobap_family other) {
    const net_if* link = link_of(family);
    // If the call names no server of its family but the link has one, the proxy is enabled with an
    // empty list. Without either, the other family's servers serve.
    const bool takes_links = servers_of({family}).empty() && has_servers(family, link);
    const dns::Servers servers = takes_links ? dns::Servers() : servers_of({family, other});
    addresses_of(family) && (takes_links || !servers.empty())
        ? dns_proxy_enable(stack_family(family), link->index(), servers)
        : dns_proxy_disable(stack_family(family));
}

// Both are renewed, because each list also holds the other family's servers.
void serve_names() {
    serve_names(kMobapIpv4, kMobapIpv6);
    serve_names(kMobapIpv6, kMobapIpv4);
}

}  // namespace

void share(mobap_family family) {
    net_if* link = link_of(family);
    const netmgr_addr_info info = addresses_of(family).value_or(netmgr_addr_info{});
    // Comes before serve_names, which looks at the link's servers.
    mobap_add_dns_servers(
        family, link,
        {server_at(info.primary_dns, family, link), server_at(info.secondary_dns, family, link)});
    serve_names();
    if (family == kMobapIpv4) return nat_config_ifaces(true, net::kEcmIndex, link->index());
    const net::Locked lock;
    // The link is set before the solicitation, so that the bridge can already pass the answer on.
    ip6_ecm_bridge_set_rmnet(true, link->index());
    if (ip6_ecm_bridge_is_on()) ip6_send_router_solicit(link);
}

void stop_sharing(mobap_family family) {
    // The ended call has no addresses now, so its proxy goes off and its servers leave the other
    // family's list.
    serve_names();
    leave_servers(family);
    if (family == kMobapIpv4) return nat_pause();
    const net::Locked lock;
    ip6_ecm_bridge_set_rmnet(false);
    // Tells the host to give up addresses whose prefix went with the call.
    if (ip6_ecm_bridge_is_on()) ip6_ecm_withdraw_prefix();
}

}  // namespace mobap
