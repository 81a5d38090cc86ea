// The table of descriptors, and the operation tables of the two families.
#include <algorithm>
#include <array>
#include <utility>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/dxi/places.h"
#include "dataservices/netservice/socket/layer.h"

using namespace sock;

namespace {

constexpr int kIpv4Flag = 0x4000;
constexpr int kIpv6Flag = 0x8000;
constexpr unsigned kKeptForFirmware = 8;  // two agents, a client and an update by FTP need five
constexpr unsigned kMostOfModule = 8;     // one that closes none leaves as many to the others

// Entry 0 is never used. Changed under the descriptor lock, each entry in one step.
std::array<net_sock*, kDescriptors + 1> net_sock_desc;
std::array<std::uint32_t, kDescriptors + 1> g_served_module;  // in whose name a service has it
unsigned g_entries;

unsigned index_of(int s) { return s & ~(kIpv4Flag | kIpv6Flag); }

template <Family kFamily>
int open_descriptor(int type, int protocol, net_sock* existing) {
    const net::Locked locked(net::kDescriptorLock);
    const auto entries = std::span(net_sock_desc).subspan(1, g_entries);
    const auto entry = std::ranges::find(entries, nullptr);
    if (entry == entries.end()) return kFailed;
    net_sock* so = existing != nullptr ? existing : net_sock_create(kFamily, type, protocol);
    if (so == nullptr) return kFailed;
    so->so_descriptor = (entry - entries.begin() + 1) | (kFamily == kInet ? kIpv4Flag : kIpv6Flag);
    g_served_module[index_of(so->so_descriptor)] = 0;
    *entry = so;
    return so->so_descriptor;
}

// The hold keeps another socket from taking this one's address while the call waits for the lock.
template <auto Function, typename... Arguments>
int by_descriptor(int s, Arguments... arguments) {
    const Hold hold(net_sock_of(s));
    return hold.get() != nullptr ? Function(hold.get(), arguments...) : kFailed;
}

int accept(net_sock* listening, void* address) {
    net_sock* so = net_sock_accept(listening, address);
    if (so == nullptr) return kFailed;
    const int s = operations_of(so->so_domain)->socket(so->so_type, 0, so);
    if (s != kFailed) return s;
    soclose(so, false);
    return Call(listening).finish(kNoBuffers);
}

template <bool kPeer>
int name(net_sock* so, void* address, int* length) {
    return net_sock_name(so, address, length, kPeer);
}

template <Family kFamily>
constexpr net_sock_ops kOperations = {
    .socket = open_descriptor<kFamily>,
    .bind = by_descriptor<net_sock_bind>,
    .listen = by_descriptor<net_sock_listen>,
    .accept = by_descriptor<accept>,
    .connect = by_descriptor<net_sock_connect>,
    .setsockopt = by_descriptor<net_sock_setopt>,
    .getsockopt = by_descriptor<net_sock_getopt>,
    .close = [](int s) { return close_descriptor(s, true); },
    .recvfrom = by_descriptor<net_sock_recv>,
    .sendto = by_descriptor<net_sock_send>,
    .last_error = by_descriptor<net_sock_errno>,
    .getpeername = by_descriptor<name<true>>,
    .getsockname = by_descriptor<name<false>>,
    .shutdown = by_descriptor<net_sock_shutdown>,
};

}  // namespace

namespace sock {

const dxi::Owned kModuleSockets{[](std::uint32_t s) { close_descriptor(s, false); }};

bool module_may_open() {
    const auto module_of = [](const net_sock* so) -> std::uint32_t {
        if (so == nullptr) return 0;
        const std::uint32_t served = g_served_module[index_of(so->so_descriptor)];
        return served != 0 ? served : kModuleSockets.owner(so->so_descriptor).value_or(0);
    };
    const dxi::Places of_modules{.most = kMostOfModule, .of_all = g_entries - kKeptForFirmware};
    return of_modules.has_room_for(dxi_calling_module(), net_sock_desc, module_of);
}

int open_for_caller(Family family, Type type) {
    const int s = module_may_open() ? dxi_socket(family, type, 0) : kFailed;
    if (s != kFailed) g_served_module[index_of(s)] = dxi_calling_module();
    return s;
}

const net_sock_ops* operations_of(int domain) {
    return domain == kInet6 ? &kOperations<kInet6> : &kOperations<kInet>;
}

int close_descriptor(int s, bool may_linger) {
    Hold hold;
    {
        // Not held while the socket lingers: nobody could open or close another one.
        const net::Locked locked(net::kDescriptorLock);
        hold.reset(net_sock_of(s));
        if (hold.get() == nullptr) return kFailed;
        net_sock_desc[index_of(s)] = nullptr;
        hold.get()->so_descriptor = 0;
        kModuleSockets.forget(s);
    }
    return soclose(hold.get(), may_linger);
}

}  // namespace sock

int net_sock_tables_init(std::uint32_t sockets) {
    if (sockets > kDescriptors) return kFailed;
    g_entries = sockets;
    return 0;
}

net_sock* net_sock_of(int s) {
    net_sock* so = index_of(s) <= g_entries ? net_sock_desc[index_of(s)] : nullptr;
    return so != nullptr && so->so_descriptor == s ? so : nullptr;
}

const net_sock_ops* net_sock_ops_of(int s) {
    const net_sock* so = net_sock_of(s);
    return so != nullptr ? operations_of(so->so_domain) : nullptr;
}
