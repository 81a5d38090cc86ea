#include "dataservices/netservice/start/start.h"

#include "core/kernel/dxi/ids.h"
#include "dataservices/netmgr/rmnet/rmnet.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/ping/ping.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/raw/raw.h"
#include "dataservices/netservice/regions/regions.h"
#include "dataservices/netservice/start/inner.h"

using net::hooks;
using net::kOk;

namespace {

constexpr net::TcpSettings kTcpSettings{.segment_lifetime = 4, .parameters = {5, 1000, 64000, -1}};
constexpr std::uint32_t kSockets = 24;
constexpr std::uint32_t kTraceLogBytes = 8096;
constexpr bool kTracesReceived = false;

constexpr pk_class kLargePools[] = {{16, 128}, {30, 512}, {32, 2020}};
constexpr pk_class kSmallPools[] = {{4, 128}, {8, 512}, {6, 1520}};
constexpr pk_class kSmallestPools[] = {{4, 128}, {8, 512}};
constexpr std::span<const pk_class> kProfiles[] = {kLargePools, kSmallPools, kSmallestPools};

struct net_if_init_row {
    int (*prepare)(int index);
    ip_addr address = 0, mask = 0, gateway = 0;
    std::uint32_t flags = 0;
};
constexpr net_if_init_row kInterfaces[net::kMostInterfaces] = {
    {rmnet_prepare},
    {rmnet_prepare},
    {rmnet_prepare},
    {rmnet_prepare},
    {rmnet_loopback_prepare, net::kLoopback, net::ipv4(255, 0, 0, 0)},
    {rmnet_ecm_prepare, net::ipv4(192, 168, 225, 1), net::ipv4(255, 255, 255, 0)},
};

template <typename... Arguments>
int call(int (*hook)(Arguments...), std::type_identity_t<Arguments>... arguments) {
    return hook != nullptr ? hook(arguments...) : kOk;
}

// ---- The stack's modules

int netmain_pre_init() {
    net::forget_tasks();
    rcvdq = {};
    hooks.raw_input = ip_raw_input;
    hooks.raw6_input = ip6_raw_input;
    hooks.echo_reply_input = ping_echo_reply_input;
    return kOk;
}

int start_ipv4() {
    if (const int failed = arp_init()) return failed;
    if (const int failed = ip_init()) return failed;
    if (const int failed = call(hooks.tcp_start, kTcpSettings)) return failed;
    for (net_if* iface : net::interfaces()) {
        if (!(iface->flags & net::kIfMulticast) || ip_mcast_find(net::kAllHosts, iface)) continue;
        if (ip_mcast_join(&net::kAllHosts, iface) == nullptr) return net::kFailed;
    }
    return kOk;
}

int netmain_init() {
    const int created = net::create_signals() ? net::create_tasks() : net::kFailed;
    if (created != kOk) {
        net::forget_tasks();
        return created;
    }
    if (const int failed = start_ipv4()) return failed;
    // Without memory, say, TLS is off until the next start; all else is of use without it.
    return call(hooks.ssl_init) == kOk ? call(hooks.httpc_init) : kOk;
}

int netmain_post_init() {
    net::resume_tasks();
    return kOk;
}

int ipv6_init() {
    const int result = ip6_init();
    if (result != kOk) MSG(kMsgError, "\n***  Unable to initialize IPv6 ***\n\n");
    return result;
}

void ipv6_shut_down() { ip6_if_defaults(net_if_get_by_index(0)); }

void nat_shut_down() {
    if (hooks.nat_db_clear != nullptr) hooks.nat_db_clear();
}

int dhcp_post_init() {
    return hooks.dhcp_open == nullptr || hooks.dhcp_open() ? kOk : net::kNoEntry;
}

void dhcp_shut_down() {
    if (hooks.dhcp_close != nullptr) hooks.dhcp_close();
}

struct net_module {
    static constexpr int kAgain = 3;  // from `init`: all are to be called once more

    const char* name;
    const char* version;
    int (*pre_init)();
    int (*init)();
    int (*post_init)();
    void (*shut_down)();  // the stack runs until the power goes: nothing calls it yet
};
constexpr net_module kModules[] = {
    {"netmain", "4.1BETA", netmain_pre_init, netmain_init, netmain_post_init, net::forget_tasks},
    {"ipv6", "4.1BETA", nullptr, ipv6_init, nullptr, ipv6_shut_down},
    {"NAT", "4.1", nullptr, nullptr, nullptr, nat_shut_down},
    {"DHCP server", "4.01", nullptr, nullptr, dhcp_post_init, dhcp_shut_down},
};

int run_slot(int (*net_module::*slot)()) {
    for (const net_module& module : kModules) {
        if (const int failed = call(module.*slot)) return failed;
    }
    return kOk;
}

// ---- The steps. A negative result ends the start-up.

int prepare() {
    const int result = run_slot(&net_module::pre_init);
    net::create_locks();
    return result;
}

int set_up_interfaces() {
    for (const net_if_init_row& row : kInterfaces) {
        net_if* iface = net::add_interface();
        if (const int result = row.prepare(iface->index()); result < 0) return result;
        iface->address = row.address;
        iface->mask = row.mask;
        iface->gateway = row.gateway;
        iface->flags |= row.flags;
    }
    return kOk;
}

int create_pools() {
    for (const pk_class& pool : net::pool_profile(net::kPoolProfile)) {
        if (pk_init(pool.size, pool.count) != 0) return net::kNoMemory;
    }
    return kOk;
}

int init_modules() {
    for (bool again = true; again;) {
        again = false;
        for (const net_module& module : kModules) {
            const int result = call(module.init);
            if (result < 0) return result;
            again |= result == net_module::kAgain;
        }
    }
    return kOk;
}

// A block whose service is not in the image is claimed all the same, and answers -1.
int register_requests() {
    constexpr kron_dxi_handler kNobody = dxi::handler<dxi::always<dxi::kFailed>>;
    const std::pair<dxi::Ids, kron_dxi_handler> blocks[] = {
        {dxi::kNetworkUtilityIds, net_utils_dxi_handler},
        {dxi::kNetworkIds, dxi_net_dispatch},
        {dxi::kSocketIds, hooks.socket_requests},
        {dxi::kDnsIds, hooks.dns_requests},
        {dxi::kSslIds, hooks.ssl_requests},
        {dxi::kFlashLoggerIds, kron_dxi_unsupported},
        {dxi::kMoreFlashLoggerIds, kron_dxi_unsupported},
    };
    for (const auto& [ids, handler] : blocks) {
        if (kron_dxi_register(ids, handler != nullptr ? handler : kNobody) != 0)
            return net::kFailed;
    }
    return kOk;
}

int create_socket_tables() { return call(hooks.socket_tables, kSockets); }

int create_trace_logs() {
    ULogFront_CreateLog(&net::sent_log, "NET_TX_INFO", kTraceLogBytes, 0, 0);
    if (kTracesReceived)
        ULogFront_CreateLog(&net::received_log, "NET_RX_INFO", kTraceLogBytes, 0, 0);
    return kOk;
}

int create_region_list() {
    if (net_utils_shm_init() != 0)
        MSG(kMsgError, "Intialization of user space address list failed\n");
    return kOk;
}

int greet() {
    net::open_console();
    netcon_printf("NICHESTACKINIT done\n");
    return kOk;
}

int start_dns() { return call(hooks.dns_start); }

int finish_modules() {
    const int result = run_slot(&net_module::post_init);
    if (result >= 0 && hooks.install_udp_rx_hook != nullptr) hooks.install_udp_rx_hook();
    return result;
}

// The protocols walk the interfaces, and the drivers deliver into the pools: hence this order.
constexpr int (*kSteps[])() = {
    prepare,
    set_up_interfaces,
    create_pools,
    net_if_finish,
    init_modules,
    rmnet_bam_open,
    rmnet_ecm_register,
    register_requests,
    create_socket_tables,
    create_trace_logs,
    rmnet_create_receive_pool,
    create_region_list,
    rmnet_create_log_pool,
    greet,
    start_dns,
    finish_modules,
};

}  // namespace

std::span<const pk_class> net::pool_profile(std::uint32_t number) { return kProfiles[number - 1]; }

int data_nichestackinit() {
    int result = kOk;
    for (const auto step : kSteps) {
        result = step();
        if (result < 0) break;
    }
    if (result != kOk) MSG_ERROR("the IP stack did not start: %d", result);
    call(hooks.dns_proxy_start);
    net::release_netmain();
    return result;
}
