// BSD sockets on packet data contexts, for customer modules and for any task of the firmware.
//
//     const int s = m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_STREAM, 0);
//     m2mb_socket_set_cid(s, 1);
//     if (m2mb_socket_bsd_connect(s, &server, sizeof server) != 0) ... m2mb_socket_errno() ...
//
// A call answers -1 for a failure. Each one on a socket sets the calling task's error, also to 0.
// In a customer module a socket's number is from 1 to 63.
#pragma once

#include <cstdint>

#include "dataservices/netservice/socket/dxi_socket.h"

struct dxi_ip_address;

enum M2MB_SOCKET_FAMILY : std::uint8_t { M2MB_SOCKET_INET = 2, M2MB_SOCKET_INET6 = 10 };
enum M2MB_SOCKET_TYPE : int { M2MB_SOCKET_STREAM = 1, M2MB_SOCKET_DGRAM = 2, M2MB_SOCKET_RAW = 3 };

enum M2MB_SOCKET_ERROR : int {
    M2MB_SOCKET_UNKNOWN_ERROR = -1,  // also: that was no socket
    M2MB_SOCKET_NO_ERROR = 0,
    M2MB_SOCKET_EADDRINUSE = 3,
    M2MB_SOCKET_EADDRNOTAVAIL = 4,  // of a lookup: the context has no interface
    M2MB_SOCKET_EAFNOSUPPORT = 5,
    M2MB_SOCKET_EALREADY = 6,
    M2MB_SOCKET_ENOTCONN = 7,
    M2MB_SOCKET_ECONNABORTED = 8,
    M2MB_SOCKET_ECONNREFUSED = 9,
    M2MB_SOCKET_ECONNRESET = 10,
    M2MB_SOCKET_EDESTADDRREQ = 11,
    M2MB_SOCKET_EINTERNAL = 12,
    M2MB_SOCKET_EINPROGRESS = 15,
    M2MB_SOCKET_EINVAL = 17,
    M2MB_SOCKET_EISCONN = 18,
    M2MB_SOCKET_EMSGSIZE = 20,
    M2MB_SOCKET_ENETUNREACH = 23,
    M2MB_SOCKET_ENOBUFS = 24,  // also of a send that finds no room in time: it may be tried again
    M2MB_SOCKET_ENOPROTOOPT = 25,
    M2MB_SOCKET_EHOSTUNREACH = 26,
    M2MB_SOCKET_ENOTSOCK = 27,
    M2MB_SOCKET_EOPNOTSUPP = 28,
    M2MB_SOCKET_ESHUTDOWN = 32,
    M2MB_SOCKET_ETIMEDOUT = 34,
    M2MB_SOCKET_EWOULDBLOCK = 35,
    M2MB_SOCKET_HOST_NOT_FOUND = 210,
    M2MB_SOCKET_BUFFER_TOO_SMALL = 214,
};

inline constexpr int M2MB_SOCKET_SOL_SOCKET = 0xFFFF;  // the only level

// The value is a 32-bit word unless the line says otherwise; a set takes no other length.
enum M2MB_SOCKET_OPTION : int {
    M2MB_SOCKET_SO_REUSEADDR = 0x0004,
    M2MB_SOCKET_SO_KEEPALIVE = 0x0008,
    M2MB_SOCKET_SO_LINGER = 0x0080,    // dxi_linger
    M2MB_SOCKET_SO_DONTLINGER = -129,  // always refused
    M2MB_SOCKET_SO_OOBINLINE = 0x0100,
    M2MB_SOCKET_SO_SNDTIMEO = 0x1005,  // set as M2MB_SOCKET_TIMEVAL_T, here and in the next
    M2MB_SOCKET_SO_RCVTIMEO = 0x1006,
    M2MB_SOCKET_SO_ERROR = 0x1007,          // a `sock::Error`
    M2MB_SOCKET_SO_BYTES_TO_SEND = 0x1009,  // as `sock::kBytesToSend`
    M2MB_SOCKET_SO_BYTES_TO_RECEIVE = 0x1010,
};

inline constexpr int M2MB_SOCKET_FIONBIO = 1;  // the only command of `m2mb_socket_bsd_ioctl`

// Ports and addresses are in network order. An address has one of these two lengths.
struct M2MB_SOCKADDR_IN_T {
    std::uint8_t unused = 0;
    std::uint8_t family = M2MB_SOCKET_INET;
    std::uint16_t port = 0;
    std::uint32_t address = 0;
    std::uint8_t zero[8] = {};
};
struct M2MB_SOCKADDR_IN6_T {
    std::uint8_t unused = 0;
    std::uint8_t family = M2MB_SOCKET_INET6;
    std::uint16_t port = 0;
    std::uint32_t flow = 0;
    std::uint8_t address[16] = {};
    std::uint32_t scope = 0;
};
static_assert(sizeof(M2MB_SOCKADDR_IN_T) == 16 && sizeof(M2MB_SOCKADDR_IN6_T) == 28);

using M2MB_SOCKET_FD_SET_T = dxi_fdset;
using M2MB_SOCKET_TIMEVAL_T = dxi_timeval;

struct M2MB_SOCKET_HOSTENT_T {
    char* name;
    char** aliases;  // none
    std::int32_t family;
    std::int32_t length;
    std::uint8_t** addresses;  // one, then null
};
static_assert(sizeof(M2MB_SOCKET_HOSTENT_T) == 20);

// Every family but M2MB_SOCKET_INET6 means IPv4; the protocol follows from the type.
int m2mb_socket_bsd_socket(int family, int type, int protocol);
int m2mb_socket_bsd_bind(int s, const void* address, int length);
// Binds it to the context's address; one for datagrams follows the context to its next address.
int m2mb_socket_set_cid(int s, std::uint8_t cid);
int m2mb_socket_bsd_connect(int s, const void* address, int length);
int m2mb_socket_bsd_listen(int s, int backlog);
int m2mb_socket_bsd_close(int s);

// Here and in `m2mb_socket_bsd_recv_from`, `address` must have room for one of the socket's family,
// and `length` is only written. Both may be null.
int m2mb_socket_bsd_accept(int s, void* address, int* length);
int m2mb_socket_bsd_get_peer_name(int s, void* address, int* length);
int m2mb_socket_bsd_get_sock_name(int s, void* address, int* length);

// The flags are those of `sock::MessageFlag`. Not for sockets that TLS has taken over, nor for a
// length of 0.
int m2mb_socket_bsd_recv(int s, void* buffer, int length, int flags);
int m2mb_socket_bsd_recv_from(int s, void* buffer, int length, int flags, void* address,
                              int* address_length);
int m2mb_socket_bsd_send(int s, const void* buffer, int length, int flags);
int m2mb_socket_bsd_send_to(int s, const void* buffer, int length, int flags, const void* address,
                            int address_length);

// An unknown level or name leaves the task's error as it is.
int m2mb_socket_bsd_get_sock_opt(int s, int level, int name, void* value, int* length);
int m2mb_socket_bsd_set_sock_opt(int s, int level, int name, const void* value, int length);
int m2mb_socket_bsd_ioctl(int s, int command, const std::uint32_t* argument);

// Without a time-out it waits for ever. `count` is not used.
int m2mb_socket_bsd_select(int count, M2MB_SOCKET_FD_SET_T* read, M2MB_SOCKET_FD_SET_T* write,
                           M2MB_SOCKET_FD_SET_T* exceptions, const M2MB_SOCKET_TIMEVAL_T* timeout);
void m2mb_socket_bsd_fd_zero(M2MB_SOCKET_FD_SET_T* set);
void m2mb_socket_bsd_fd_set(int s, M2MB_SOCKET_FD_SET_T* set);
void m2mb_socket_bsd_fd_clr(int s, M2MB_SOCKET_FD_SET_T* set);  // also when it has been closed
int m2mb_socket_bsd_fd_isset(int s, const M2MB_SOCKET_FD_SET_T* set);  // 0 or 1

int m2mb_socket_errno();  // an M2MB_SOCKET_ERROR

constexpr std::uint16_t m2mb_socket_bsd_htons(std::uint16_t value) { return sock::swap16(value); }
constexpr std::uint16_t m2mb_socket_bsd_ntohs(std::uint16_t value) { return sock::swap16(value); }
constexpr std::uint32_t m2mb_socket_bsd_htonl(std::uint32_t value) { return sock::swap32(value); }
constexpr std::uint32_t m2mb_socket_bsd_ntohl(std::uint32_t value) { return sock::swap32(value); }

// `buffer`, or null when the text does not fit. Every family but M2MB_SOCKET_INET means IPv6.
char* m2mb_socket_bsd_inet_ntop(int family, const void* address, char* buffer, std::uint32_t size);
int m2mb_socket_bsd_inet_pton(int family, const char* text, void* address);  // 0: it is none

// Asks the context's name servers, unless the name is an address. All that `entry` points to lies
// in `buffer`, which needs 17 bytes more than the name has characters, for IPv6 29. `*result`
// becomes `entry` or null, `*error` an M2MB_SOCKET_ERROR.
int m2mb_socket_bsd_get_host_by_name_2_r_cid(const char* name, int family,
                                             M2MB_SOCKET_HOSTENT_T* entry, char* buffer,
                                             std::uint32_t length, M2MB_SOCKET_HOSTENT_T** result,
                                             int* error, std::uint8_t cid);
// The same for the firmware, with the wanted family in `address`: 0, an M2MB_SOCKET_ERROR, or the
// negative `dns::Result`, which tells a silent name server from a wrong name.
int m2mb_socket_find_address(const char* name, std::uint8_t cid, dxi_ip_address& address);
// The same with a family that suits the context and the host: IPv4 where both have it.
int m2mb_socket_find_host(const char* name, std::uint8_t cid, dxi_ip_address& address);
