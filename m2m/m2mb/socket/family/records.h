// Requests of customer modules to the socket family. The response's word is the call's result.
#pragma once

#include "m2m/m2mb/rm/records.h"
#include "m2m/m2mb/socket/socket.h"

// A record holds for the lines below it, too.
enum M2MB_SOCKET_SUBFUNCTION : std::uint16_t {
    M2MB_SOCKET_SOCKET = 0,  // M2MB_SOCKET_NEW_T
    M2MB_SOCKET_BIND = 1,    // M2MB_SOCKET_ADDRESS_T
    M2MB_SOCKET_CONNECT = 2,
    M2MB_SOCKET_LISTEN = 3,         // M2MB_SOCKET_PLAIN_T
    M2MB_SOCKET_ACCEPT = 4,         // M2MB_SOCKET_ACCEPT_T
    M2MB_SOCKET_CLOSE = 5,          // M2MB_SOCKET_PLAIN_T
    M2MB_SOCKET_GET_PEER_NAME = 6,  // M2MB_SOCKET_ADDRESS_T
    M2MB_SOCKET_GET_SOCK_NAME = 7,
    M2MB_SOCKET_RECV = 8,  // M2MB_SOCKET_TRANSFER_T; without an address up to `flags`
    M2MB_SOCKET_RECV_FROM = 9,
    M2MB_SOCKET_SEND = 10,
    M2MB_SOCKET_SEND_TO = 11,
    M2MB_SOCKET_GET_SOCK_OPT = 12,  // M2MB_SOCKET_OPTION_T
    M2MB_SOCKET_SET_SOCK_OPT = 13,
    M2MB_SOCKET_IOCTL = 14,    // `name` is the command
    M2MB_SOCKET_SELECT = 15,   // M2MB_SOCKET_SELECT_T
    M2MB_SOCKET_FD_ZERO = 16,  // M2MB_SOCKET_SET_T
    M2MB_SOCKET_FD_SET = 17,
    M2MB_SOCKET_FD_CLR = 18,
    M2MB_SOCKET_FD_ISSET = 19,
    M2MB_SOCKET_ERRNO = 20,  // M2MB_SOCKET_PLAIN_T
    M2MB_SOCKET_HTONS = 21,  // M2MB_SOCKET_SWAP_T
    M2MB_SOCKET_NTOHS = 22,
    M2MB_SOCKET_HTONL = 23,
    M2MB_SOCKET_NTOHL = 24,
    M2MB_SOCKET_INET_NTOP = 25,  // M2MB_SOCKET_TEXT_T
    M2MB_SOCKET_INET_PTON = 26,
    M2MB_SOCKET_GET_HOST = 27,  // M2MB_SOCKET_HOST_T
    M2MB_SOCKET_SET_CID = 28,   // M2MB_SOCKET_PLAIN_T
    M2MB_SOCKET_UNSERVED = 29,
};

struct M2MB_SOCKET_NEW_T {
    M2MB_REQUEST_T about;
    std::int32_t family, type, protocol;
};
static_assert(sizeof(M2MB_SOCKET_NEW_T) == 20);

#pragma pack(push, 1)
struct M2MB_SOCKET_PLAIN_T {
    M2MB_REQUEST_T about;
    std::int32_t backlog;
    std::uint8_t cid;
};
#pragma pack(pop)
static_assert(sizeof(M2MB_SOCKET_PLAIN_T) == 13);

// An address that the firmware writes has its length told twice: in `length` and `*length_out`.
struct M2MB_SOCKET_ADDRESS_T {
    M2MB_REQUEST_T about;
    std::int32_t length;
    void* address;
    std::uint32_t unused;
    int* length_out;
};
static_assert(sizeof(M2MB_SOCKET_ADDRESS_T) == 24);

struct M2MB_SOCKET_ACCEPT_T {
    M2MB_REQUEST_T about;  // the new socket
    std::uint32_t listening;
    std::int32_t length;
    void* address;
    std::uint32_t unused;
    int* length_out;
};
static_assert(sizeof(M2MB_SOCKET_ACCEPT_T) == 28);

struct M2MB_SOCKET_TRANSFER_T {
    M2MB_REQUEST_T about;
    std::int32_t count;
    void* buffer;
    std::int32_t flags;
    std::int32_t length;
    void* address;
    std::uint32_t unused;
    int* length_out;
};
static_assert(sizeof(M2MB_SOCKET_TRANSFER_T) == 36);
inline constexpr std::uint16_t M2MB_SOCKET_TRANSFER_SIZE = 20;  // without an address

struct M2MB_SOCKET_OPTION_T {
    M2MB_REQUEST_T about;
    std::int32_t level, name;
    std::int32_t length;  // of a set
    void* value;
    std::uint32_t unused;
    int* room;  // of a get
};
static_assert(sizeof(M2MB_SOCKET_OPTION_T) == 32);

struct M2MB_SOCKET_SELECT_T {
    M2MB_REQUEST_T about;
    std::int32_t count;
    std::uint32_t unused_12;
    M2MB_SOCKET_FD_SET_T* read;
    std::uint32_t unused_20;
    M2MB_SOCKET_FD_SET_T* write;
    std::uint32_t unused_28;
    M2MB_SOCKET_FD_SET_T* exceptions;
    std::uint32_t unused_36;
    const M2MB_SOCKET_TIMEVAL_T* timeout;
};
static_assert(sizeof(M2MB_SOCKET_SELECT_T) == 44);

struct M2MB_SOCKET_SET_T {
    M2MB_REQUEST_T about;
    std::uint32_t unused;
    M2MB_SOCKET_FD_SET_T* set;
};
static_assert(sizeof(M2MB_SOCKET_SET_T) == 16);

// The result replaces the value.
struct M2MB_SOCKET_SWAP_T {
    std::uint16_t size;
    std::uint16_t half;
    std::uint32_t word;
};

struct M2MB_SOCKET_TEXT_T {
    std::uint16_t size;
    std::int32_t family;
    std::uint32_t unused;
    void* address;
    std::uint32_t room;
    char* text;  // becomes null when the text does not fit
};
static_assert(sizeof(M2MB_SOCKET_TEXT_T) == 24);

struct M2MB_SOCKET_HOST_T {
    M2MB_REQUEST_T about;
    const char* name;
    std::int32_t family;
    std::uint32_t unused_16;
    M2MB_SOCKET_HOSTENT_T* entry;
    std::uint32_t length;
    char* buffer;
    std::uint32_t unused_32;
    M2MB_SOCKET_HOSTENT_T** result;
    std::uint32_t unused_40;
    int* error;
    std::uint8_t cid;
};
static_assert(offsetof(M2MB_SOCKET_HOST_T, cid) == 48);
inline constexpr std::uint16_t M2MB_SOCKET_HOST_SIZE = 49;
