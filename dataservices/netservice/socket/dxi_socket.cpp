#include "dataservices/netservice/socket/dxi_socket.h"

#include <algorithm>
#include <cstring>

#include "dataservices/netservice/socket/layer.h"

using namespace sock;

namespace {

template <auto kOperation, typename... Arguments>
int forward(int s, Arguments... arguments) {
    const net_sock_ops* operations = net_sock_ops_of(s);
    return operations != nullptr ? (operations->*kOperation)(s, arguments...) : kFailed;
}

// Null also for a raw socket that is not ready for use.
net_sock* usable_socket(int s) {
    net_sock* so = net_sock_of(s);
    if (so == nullptr) return nullptr;
    return so->so_proto->pr_refused != nullptr && so->so_proto->pr_refused(so) ? nullptr : so;
}

bool is_set(const dxi_fdset* set) { return set != nullptr && set->count <= kSetSize; }

}  // namespace

int dxi_socket(int family, int type, int protocol) {
    if (type < kStream || type > kNonIpData) return kFailed;
    if (family == kNonIp ? type != kNonIpData : family != kInet && family != kInet6) return kFailed;
    return operations_of(family)->socket(type, protocol, nullptr);
}

int dxi_bind(int s, const void* address, int length) {
    if (address == nullptr || length == 0) return kFailed;
    return forward<&net_sock_ops::bind>(s, address, length);
}

int dxi_listen(int s, int backlog) { return forward<&net_sock_ops::listen>(s, backlog); }

int dxi_accept(int s, void* address, int* length) {
    if (address != nullptr && length == nullptr) return kFailed;
    dxi_sockaddr_in6 peer;
    const int accepted = forward<&net_sock_ops::accept>(s, &peer);
    if (accepted == kFailed || address == nullptr) return accepted;
    *length = std::clamp<int>(*length, 0, sockaddr_size(static_cast<Family>(peer.family)));
    std::memcpy(address, &peer, *length);
    return accepted;
}

int dxi_connect(int s, const void* address, int length) {
    if (address == nullptr || length == 0) return kFailed;
    return forward<&net_sock_ops::connect>(s, address, length);
}

int dxi_setsockopt(int s, int level, int name, const void* value, int length) {
    return forward<&net_sock_ops::setsockopt>(s, level, name, value, length);
}

int dxi_getsockopt(int s, int level, int name, void* value, int length) {
    return forward<&net_sock_ops::getsockopt>(s, level, name, value, length);
}

int dxi_socketclose(int s) { return forward<&net_sock_ops::close>(s); }

int dxi_errno(int s) { return forward<&net_sock_ops::last_error>(s); }

int dxi_recvfrom(int s, void* buffer, int length, int flags, void* from, int* from_length) {
    const net_sock* so = usable_socket(s);
    if (buffer == nullptr || length < 1 || so == nullptr) return kFailed;
    if (so->so_ssl != nullptr || so->so_dtls != nullptr || so->so_sslconn != nullptr)
        return kFailed;
    return forward<&net_sock_ops::recvfrom>(s, buffer, length, flags, from, from_length);
}

int dxi_recv(int s, void* buffer, int length, int flags) {
    return dxi_recvfrom(s, buffer, length, flags, nullptr, nullptr);
}

int dxi_sendto(int s, const void* buffer, int length, int flags, const void* to, int to_length) {
    const net_sock* so = usable_socket(s);
    if (buffer == nullptr || length < 1 || so == nullptr || so->so_sslconn != nullptr) {
        return kFailed;
    }
    return forward<&net_sock_ops::sendto>(s, buffer, length, flags, to, to_length);
}

int dxi_send(int s, const void* buffer, int length, int flags) {
    return dxi_sendto(s, buffer, length, flags, nullptr, 0);
}

int dxi_select(dxi_fdset* read, dxi_fdset* write, dxi_fdset* exceptions, int timeout_ms) {
    return select_among([](int) { return true; }, read, write, exceptions, timeout_ms);
}

int dxi_fd_zero(dxi_fdset* set) {
    if (set == nullptr) return kFailed;
    set->count = 0;
    return 0;
}

// A socket that was closed before has no descriptor any more: all such go.
int dxi_fd_clr(int s, dxi_fdset* set) {
    if (!is_set(set)) return kFailed;
    const net_sock* so = net_sock_of(s);
    const auto has_to_go = [=](void* one) {
        return one == so || !net_sock_is_open(static_cast<net_sock*>(one));
    };
    set->count = std::remove_if(set->sockets, set->sockets + set->count, has_to_go) - set->sockets;
    return so != nullptr ? 0 : kFailed;
}

int dxi_fd_set(int s, dxi_fdset* set) {
    net_sock* so = usable_socket(s);
    if (so == nullptr || !is_set(set)) return kFailed;
    if (set->count < kSetSize) set->sockets[set->count++] = so;
    return 0;
}

int dxi_fd_isset(int s, const dxi_fdset* set) {
    const void* so = net_sock_of(s);
    if (so == nullptr || !is_set(set)) return kFailed;
    return std::count(set->sockets, set->sockets + set->count, so) != 0;
}

int dxi_getsockname(int s, void* address, int* length) {
    if (address == nullptr || length == nullptr) return kFailed;
    return forward<&net_sock_ops::getsockname>(s, address, length);
}

int dxi_getpeername(int s, void* address, int* length) {
    if (address == nullptr || length == nullptr) return kFailed;
    return forward<&net_sock_ops::getpeername>(s, address, length);
}

int dxi_shutdown(int s, int how) { return forward<&net_sock_ops::shutdown>(s, how); }
