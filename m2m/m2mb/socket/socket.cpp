#include "m2m/m2mb/socket/socket.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <optional>
#include <utility>

#include "core/kernel/threads.h"
#include "dataservices/netservice/socket/socket.h"
#include "dataservices/netservice/udp/udp.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/rm/records.h"

namespace {

constexpr int kFailed = -1;

// ---- Errors

constexpr int kHostUnreachable = 31;

constexpr std::pair<int, M2MB_SOCKET_ERROR> kErrors[] = {
    {0, M2MB_SOCKET_NO_ERROR},
    {sock::kNoBuffers, M2MB_SOCKET_ENOBUFS},
    {sock::kTimedOut, M2MB_SOCKET_ETIMEDOUT},
    {sock::kAlreadyConnected, M2MB_SOCKET_EISCONN},
    {sock::kNotSupported, M2MB_SOCKET_EOPNOTSUPP},
    {sock::kAborted, M2MB_SOCKET_ECONNABORTED},
    {sock::kWouldBlock, M2MB_SOCKET_EWOULDBLOCK},
    {sock::kRefused, M2MB_SOCKET_ECONNREFUSED},
    {sock::kReset, M2MB_SOCKET_ECONNRESET},
    {sock::kNotConnected, M2MB_SOCKET_ENOTCONN},
    {sock::kAlreadyDisconnecting, M2MB_SOCKET_EALREADY},
    {sock::kInvalid, M2MB_SOCKET_EINVAL},
    {sock::kMessageTooLong, M2MB_SOCKET_EMSGSIZE},
    {sock::kAddressRequired, M2MB_SOCKET_EDESTADDRREQ},
    {sock::kShutDown, M2MB_SOCKET_ESHUTDOWN},
    {sock::kNoSuchOption, M2MB_SOCKET_ENOPROTOOPT},
    {sock::kAddressNotAvailable, M2MB_SOCKET_EADDRNOTAVAIL},
    {sock::kAddressInUse, M2MB_SOCKET_EADDRINUSE},
    {sock::kFamilyNotSupported, M2MB_SOCKET_EAFNOSUPPORT},
    {sock::kInProgress, M2MB_SOCKET_EINPROGRESS},
    {sock::kNotASocket, M2MB_SOCKET_ENOTSOCK},
    {sock::kOtherInternal, M2MB_SOCKET_EINTERNAL},
    {sock::kUnreachable, M2MB_SOCKET_ENETUNREACH},
    {kHostUnreachable, M2MB_SOCKET_EHOSTUNREACH},
};

// The module layer keeps errors for its own tasks only, so each thread has a slot as well.
int error_key() {
    static int key = -1;
    if (key < 0) kron_tls_create_key(&key, nullptr);
    return key;
}

void set_error(M2MB_SOCKET_ERROR error) {
    m2mb_os_taskSetErrno(M2MB_FAMILY_SOCKET, error);
    kron_tls_set_specific(error_key(), error);
}

int fail(M2MB_SOCKET_ERROR error) {
    set_error(error);
    return kFailed;
}

// Passes on the result of a call on that socket. To ask for the error also takes one that came
// meanwhile, and that the next call has to tell: so after a success it is only looked at.
int finish(int s, int result) {
    if (s == kFailed) return result;
    const net_sock* so = result != kFailed ? net_sock_of(s) : nullptr;
    const int error = so != nullptr ? so->so_error : dxi_errno(s);
    const auto* row = std::ranges::find(kErrors, error, [](auto one) { return one.first; });
    set_error(row != std::end(kErrors) ? row->second : M2MB_SOCKET_UNKNOWN_ERROR);
    return result;
}

// ---- Addresses. The two layouts differ in their first two bytes only.

using StackAddress = dxi_sockaddr_in6;  // has room for either family

bool to_stack(const void* address, int length, StackAddress& out) {
    if (address == nullptr) return false;
    if (length != sizeof(M2MB_SOCKADDR_IN_T) && length != sizeof(M2MB_SOCKADDR_IN6_T)) return false;
    M2MB_SOCKADDR_IN6_T given;
    std::memcpy(static_cast<void*>(&given), address, length);
    std::memcpy(static_cast<void*>(&out), &given, sizeof out);
    out.family = given.family == M2MB_SOCKET_INET6 ? sock::kInet6 : sock::kInet;
    return true;
}

void from_stack(const StackAddress& in, void* address, int* length) {
    const bool is_ipv6 = in.family == sock::kInet6;
    const int size = is_ipv6 ? sizeof(M2MB_SOCKADDR_IN6_T) : sizeof(M2MB_SOCKADDR_IN_T);
    M2MB_SOCKADDR_IN6_T out;
    std::memcpy(static_cast<void*>(&out), &in, sizeof out);
    out.unused = 0;
    out.family = is_ipv6 ? M2MB_SOCKET_INET6 : M2MB_SOCKET_INET;
    if (address != nullptr) std::memcpy(address, &out, size);
    if (length != nullptr) *length = size;
}

int with_address(int (*call)(int, const void*, int), int s, const void* address, int length) {
    StackAddress converted;
    if (!to_stack(address, length, converted)) return fail(M2MB_SOCKET_EINVAL);
    return finish(s, call(s, &converted, length));
}

int for_address(int (*call)(int, void*, int*), int s, void* address, int* length) {
    StackAddress found;
    int size = sizeof found;
    const int result = call(s, &found, &size);
    if (result != kFailed) from_stack(found, address, length);
    return finish(s, result);
}

// ---- Contexts

std::optional<sock::Address> address_of(std::uint8_t cid, sock::Family family) {
    sock::Address own{family};
    const auto version = family == sock::kInet6 ? M2MB_PDP_IPV6 : M2MB_PDP_IPV4;
    if (m2mb_pdp_get_my_ip(nullptr, cid, version, own.bytes.data()) != m2mb::kDone) return {};
    return own;
}

void move_sockets(std::uint8_t cid) {
    for (const sock::Family family : {sock::kInet, sock::kInet6}) {
        if (const auto address = address_of(cid, family)) udp_move_context(cid, *address);
    }
}

// The stack takes a buffer for one of its own packets when a flag says so, and on a socket that
// TLS has taken over.
bool moves_bytes(int s, int flags) {
    const net_sock* so = net_sock_of(s);
    const bool is_secured = so != nullptr && (so->so_ssl != nullptr || so->so_dtls != nullptr ||
                                              so->so_sslconn != nullptr);
    return (flags & sock::kPacketChain) == 0 && !is_secured;
}

// ---- Options

struct Option {
    M2MB_SOCKET_OPTION name;
    int in_stack;
    int size = sizeof(std::uint32_t);  // when it is set
};
constexpr Option kOptions[] = {
    {M2MB_SOCKET_SO_REUSEADDR, sock::kReuseAddress},
    {M2MB_SOCKET_SO_KEEPALIVE, sock::kKeepAlive},
    {M2MB_SOCKET_SO_LINGER, sock::kLinger, sizeof(dxi_linger)},
    {M2MB_SOCKET_SO_DONTLINGER, ~sock::kLinger},
    {M2MB_SOCKET_SO_OOBINLINE, sock::kOutOfBandInline},
    {M2MB_SOCKET_SO_SNDTIMEO, sock::kSendTimeout, sizeof(dxi_timeval)},
    {M2MB_SOCKET_SO_RCVTIMEO, sock::kReceiveTimeout, sizeof(dxi_timeval)},
    {M2MB_SOCKET_SO_ERROR, sock::kPendingError},
    {M2MB_SOCKET_SO_BYTES_TO_SEND, sock::kBytesToSend},
    {M2MB_SOCKET_SO_BYTES_TO_RECEIVE, sock::kBytesToReceive},
};

const Option* option_of(int level, int name) {
    const Option* option = std::ranges::find(kOptions, name, &Option::name);
    return level == M2MB_SOCKET_SOL_SOCKET && option != std::end(kOptions) ? option : nullptr;
}

int milliseconds_of(const M2MB_SOCKET_TIMEVAL_T* timeout) {
    if (timeout == nullptr) return sock::kForever;
    return std::min<std::uint64_t>(timeout->seconds * 1000ull + timeout->microseconds / 1000,
                                   INT_MAX);
}

}  // namespace

int m2mb_socket_bsd_socket(int family, int type, int) {
    const int s = dxi_socket(family == M2MB_SOCKET_INET6 ? sock::kInet6 : sock::kInet, type, 0);
    return finish(s, s);
}

int m2mb_socket_bsd_bind(int s, const void* address, int length) {
    return with_address(dxi_bind, s, address, length);
}

int m2mb_socket_set_cid(int s, std::uint8_t cid) {
    StackAddress own;
    int length = sizeof own;
    if (dxi_getsockname(s, &own, &length) != 0) return finish(s, kFailed);
    const auto address = address_of(cid, own.family == sock::kInet6 ? sock::kInet6 : sock::kInet);
    if (!address) return fail(M2MB_SOCKET_EADDRNOTAVAIL);
    std::uint8_t name[sizeof own];
    const int result = dxi_bind(s, name, sock::write_sockaddr({*address}, name));
    if (result == 0) {
        m2mb_pdp_address_hook = move_sockets;
        udp_follow_context(s, cid);
    }
    return finish(s, result);
}

int m2mb_socket_bsd_connect(int s, const void* address, int length) {
    return with_address(dxi_connect, s, address, length);
}

int m2mb_socket_bsd_listen(int s, int backlog) { return finish(s, dxi_listen(s, backlog)); }

// The descriptor is not asked for its error: it names no socket now, or already another task's.
int m2mb_socket_bsd_close(int s) {
    const int result = dxi_socketclose(s);
    if (s != kFailed) set_error(M2MB_SOCKET_UNKNOWN_ERROR);
    return result;
}

int m2mb_socket_bsd_accept(int s, void* address, int* length) {
    return for_address(dxi_accept, s, address, length);
}

int m2mb_socket_bsd_get_peer_name(int s, void* address, int* length) {
    return for_address(dxi_getpeername, s, address, length);
}

int m2mb_socket_bsd_get_sock_name(int s, void* address, int* length) {
    return for_address(dxi_getsockname, s, address, length);
}

int m2mb_socket_bsd_recv(int s, void* buffer, int length, int flags) {
    if (!moves_bytes(s, flags)) return fail(M2MB_SOCKET_EINVAL);
    return finish(s, dxi_recv(s, buffer, length, flags));
}

int m2mb_socket_bsd_recv_from(int s, void* buffer, int length, int flags, void* address,
                              int* address_length) {
    if (!moves_bytes(s, flags)) return fail(M2MB_SOCKET_EINVAL);
    StackAddress from;
    from.family = sock::kInet;
    int size = sizeof from;
    const int count = dxi_recvfrom(s, buffer, length, flags, &from, &size);
    if (count > 0) from_stack(from, address, address_length);
    return finish(s, count);
}

int m2mb_socket_bsd_send(int s, const void* buffer, int length, int flags) {
    if (!moves_bytes(s, flags)) return fail(M2MB_SOCKET_EINVAL);
    return finish(s, dxi_send(s, buffer, length, flags));
}

int m2mb_socket_bsd_send_to(int s, const void* buffer, int length, int flags, const void* address,
                            int address_length) {
    if (address == nullptr) return m2mb_socket_bsd_send(s, buffer, length, flags);
    StackAddress to;
    if (!moves_bytes(s, flags) || !to_stack(address, address_length, to)) {
        return fail(M2MB_SOCKET_EINVAL);
    }
    return finish(s, dxi_sendto(s, buffer, length, flags, &to, address_length));
}

int m2mb_socket_bsd_get_sock_opt(int s, int level, int name, void* value, int* length) {
    const Option* option = option_of(level, name);
    if (option == nullptr) return kFailed;
    if (length == nullptr || *length < int{sizeof(std::uint32_t)}) return fail(M2MB_SOCKET_EINVAL);
    return finish(s, dxi_getsockopt(s, sock::kSocketLevel, option->in_stack, value, *length));
}

int m2mb_socket_bsd_set_sock_opt(int s, int level, int name, const void* value, int length) {
    const Option* option = option_of(level, name);
    if (option == nullptr) return kFailed;
    if (length != option->size) return fail(M2MB_SOCKET_EINVAL);
    return finish(s, dxi_setsockopt(s, sock::kSocketLevel, option->in_stack, value, length));
}

int m2mb_socket_bsd_ioctl(int s, int command, const std::uint32_t* argument) {
    if (command != M2MB_SOCKET_FIONBIO) return kFailed;
    const std::uint32_t is_on = argument != nullptr && *argument != 0;
    return finish(
        s, dxi_setsockopt(s, M2MB_SOCKET_SOL_SOCKET, sock::kNonBlocking, &is_on, sizeof is_on));
}

int m2mb_socket_bsd_select(int, M2MB_SOCKET_FD_SET_T* read, M2MB_SOCKET_FD_SET_T* write,
                           M2MB_SOCKET_FD_SET_T* exceptions, const M2MB_SOCKET_TIMEVAL_T* timeout) {
    return dxi_select(read, write, exceptions, milliseconds_of(timeout));
}

void m2mb_socket_bsd_fd_zero(M2MB_SOCKET_FD_SET_T* set) { dxi_fd_zero(set); }
void m2mb_socket_bsd_fd_set(int s, M2MB_SOCKET_FD_SET_T* set) { finish(s, dxi_fd_set(s, set)); }
void m2mb_socket_bsd_fd_clr(int s, M2MB_SOCKET_FD_SET_T* set) { finish(s, dxi_fd_clr(s, set)); }

int m2mb_socket_bsd_fd_isset(int s, const M2MB_SOCKET_FD_SET_T* set) {
    return finish(s, dxi_fd_isset(s, set) == 1);
}

int m2mb_socket_errno() { return static_cast<int>(kron_tls_get_specific(error_key())); }
